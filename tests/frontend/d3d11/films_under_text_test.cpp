// A video must look the same alone and under an invisible graphics layer. All bytes of such a layer are 0,
// and `SetAlpha` makes the alpha channel of its pixels count.

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <optional>
#include <random>
#include <sstream>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/processor_application.h"
#include "module/device_services.h"
#include "services/thread_pool.h"
#include "support/families.h"

namespace mmd::films_under_text_test {
namespace {

using Table = DxxFunctionTable;

constexpr uint32_t kHalfFloat = 113;  // format with 16-bit floats
constexpr uint32_t kWidth = ProcessorApplication::kWidth, kHeight = ProcessorApplication::kHeight;

// Colour spaces, by their numbers in Direct3D 11: RGB, and then YUV.
constexpr uint32_t kLinearRgb = 1, kStudioRgb = 2, kPqRgb = 12;
constexpr uint32_t kBt601 = 6, kFullBt601 = 7, kBt709 = 8, kBt2020 = 10, kStudioPq = 13, kStudioHlg = 18;

/// A format, and a colour space if the application sets one.
struct Kind {
    uint32_t format;
    std::optional<uint32_t> space{};
};
constexpr std::array<Kind, 9> kFilms{{{sim::kNv12},
                                      {sim::kNv12, kBt601},
                                      {sim::kNv12, kBt709},
                                      {sim::kNv12, kFullBt601},
                                      {sim::kYuy2, kBt709},
                                      {sim::kP010, kBt709},
                                      {sim::kP010, kBt2020},
                                      {sim::kP010, kStudioPq},
                                      {sim::kP010, kStudioHlg}}};
constexpr std::array<Kind, 9> kOutputs{{{sim::kArgb8888},
                                        {sim::kArgb8888, kSdrRgb},
                                        {sim::kAbgr8888, kStudioRgb},
                                        {sim::kRgb2101010, kSdrRgb},
                                        {sim::kRgb2101010, kPqRgb},
                                        {kHalfFloat, kLinearRgb},
                                        {sim::kNv12},
                                        {sim::kNv12, kBt709},
                                        {sim::kP010, kStudioPq}}};

/// What is adjusted in the video: contrast by the application, the rest by the user.
enum class Wish : uint8_t { None, Contrast, Colors, Range, Gamma, Detail };
constexpr size_t kWishes = 6;
using Settings = std::vector<std::pair<std::string, std::string>>;

/// The settings by which the user wants this. Brightness (`Colors`) isn't a setting, see `SetState`.
Settings SettingsFor(Wish wish) {
    switch (wish) {
        case Wish::Range: return {{"DynamicRange", "1"}, {"CmMode_ColorRange", "1"}};
        case Wish::Gamma:
            return {{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}, {"CmMode_StaticGamma", "1"}};
        case Wish::Detail: return {{"Detail_ENABLE", "1"}, {"Detail", "60"}, {"CmMode_DetailEnhance", "1"}};
        default: return {};
    }
}

/// The size of a video, and its source rectangle.
struct Size {
    uint32_t width, height;
    std::optional<HostRect> part{};  // the source rectangle; empty: all of it
};
// Shown at its own size, downscaled, upscaled, and cropped.
constexpr std::array<Size, 4> kSizes{{{kWidth, kHeight},
                                      {2 * kWidth, 2 * kHeight},
                                      {kWidth / 2, kHeight / 2},
                                      {kWidth, kHeight, HostRect{8, 6, 40, 30}}}};

constexpr size_t kMixtures = kFilms.size() * kOutputs.size() * kWishes * kSizes.size();

/// One of all combinations of the lists above.
struct Mixture {
    Kind video, output;
    Wish wish;
    Size size;

    explicit Mixture(size_t number) {
        // The number holds an index into each list, like digits with different bases.
        const auto next = [&](size_t count) { return std::exchange(number, number / count) % count; };
        video = kFilms[next(kFilms.size())];
        output = kOutputs[next(kOutputs.size())];
        wish = Wish(next(kWishes));
        size = kSizes[next(kSizes.size())];
    }
};

std::ostream& operator<<(std::ostream& text, const Mixture& mixture) {
    const auto tell = [&](const Kind& kind) {
        text << kind.format << " space " << (kind.space ? int(*kind.space) : -1);
    };
    tell(mixture.video);
    text << ' ' << mixture.size.width << (mixture.size.part ? " in part" : "") << " on ";
    tell(mixture.output);
    return text << " wish " << int(mixture.wish);
}

/// Draws moderate chroma, which every format can hold, and luma from black to white with fine lines. Pictures
/// of a video move to the right.
sim::SurfaceHandle Paint(ProcessorApplication& app, uint32_t format, uint32_t width, uint32_t height,
                         uint32_t moved = 0) {
    const sim::SurfaceHandle video =
        app.device.CreateSurface({.width = width, .height = height, .format = format});
    const auto view = app.device.View(video);
    // Stores an eight-bit value, for P010 in the upper ten bits of 16.
    const auto store = [&](size_t plane, uint32_t row, size_t index, double value) {
        const auto code = uint16_t(std::lround(value * 4));
        const auto to = view.Row(plane, row);
        if (format != sim::kP010) {
            to[index] = std::byte(code / 4);
            return;
        }
        const uint16_t deep = uint16_t(code << 6);
        std::memcpy(&to[2 * index], &deep, sizeof(deep));
    };
    const auto at = [](uint32_t pixel, uint32_t all) { return double(pixel) / all; };
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t column = 0; column < width; ++column) {
            const uint32_t x = (column + width - moved % width) % width;
            // Luma grows from left to right. Two of four bands have vertical lines in it, the others
            // horizontal ones.
            const bool hasLines = y * 4 / height % 2 == 1;
            const double luma = 28 + 180 * at(x, width) + (hasLines ? x % 3 * 8.0 : y % 2 * 4.0);
            // Cb and Cr in turn.
            const double chroma = x % 2 == 0 ? 118 + 12 * at(y, height) : 126 + 10 * at(x, width);
            if (format == sim::kYuy2) {
                store(0, y, 2 * column, luma);
                store(0, y, 2 * column + 1, chroma);
            } else {
                store(0, y, column, luma);
                if (y % 2 == 0) store(1, y / 2, column, chroma);
            }
        }
    return video;
}

/// All values of the output, in 8-bit steps.
std::vector<double> Read(ProcessorApplication& app, sim::SurfaceHandle screen, uint32_t format,
                         uint32_t width = kWidth, uint32_t height = kHeight) {
    const auto view = app.device.View(screen);
    std::vector<double> codes;
    const auto load = [&]<typename T>(size_t plane, uint32_t row, size_t index, T value) {
        std::memcpy(&value, &view.Row(plane, row)[index * sizeof(T)], sizeof(T));
        return value;
    };
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            if (format == kHalfFloat) {
                for (size_t i = 0; i < 3; ++i) {
                    const uint16_t bits = load(0, y, 4 * x + i, uint16_t{});
                    const double light = std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15);
                    // Linear light is compared as people see it.
                    codes.push_back(255 * std::pow(light, 1 / 2.2));
                }
            } else if (format == sim::kRgb2101010) {
                const auto pixel = load(0, y, x, uint32_t{});
                for (const int shift : {0, 10, 20}) codes.push_back((pixel >> shift & 0x3FF) / 4.0);
            } else if (format == sim::kNv12 || format == sim::kP010) {
                // Luma, and in every second line the chroma of two lines.
                for (size_t plane = 0; plane < (y % 2 == 0 ? 2 : 1); ++plane)
                    codes.push_back(format == sim::kNv12
                                        ? load(plane, y / uint32_t(plane + 1), x, uint8_t{})
                                        : load(plane, y / uint32_t(plane + 1), x, uint16_t{}) / 256.0);
            } else {
                for (size_t i = 0; i < 3; ++i) codes.push_back(load(0, y, 4 * x + i, uint8_t{}));
            }
        }
    return codes;
}

/// Sets the state of a stream with a video.
void SetFilm(ProcessorApplication& app, uint32_t stream, Wish wish, const Kind& video,
             const std::optional<HostRect>& part) {
    constexpr int32_t kPercent = 90;  // a little less contrast than usual
    if (wish == Wish::Contrast) app.Set(&Table::SetFilter, stream, kContrastFilter, kOn, kPercent);
    if (video.space) app.Set(&Table::SetColorSpace, stream, *video.space);
    if (part) app.Set(&Table::SetSourceRect, stream, kOn, &*part);
}

/// Sets what the user and the application want of a frame with a video as the lower stream.
void SetState(ProcessorApplication& app, Wish wish, const Kind& video, const Kind& output,
              const std::optional<HostRect>& part) {
    if (wish == Wish::Colors) {
        app.bed.driver.Choose("Brightness", {.value = 12});
        constexpr uint32_t kOwnMixture = 1 << 7;  // the preset for which the brightness applies
        app.bed.driver.Choose("Preset", {.option = kOwnMixture});
        const std::array<std::byte, 128> nothing{};  // the event's record
        constexpr uint32_t kVideoSettings = 2;       // the host's event that tells of changes
        app.bed.Entries().PostEvent(app.device.Library(), kVideoSettings, nothing.data());
        // The library reads the new settings on another thread.
        PoolOf(*app.device.Library())->Flush(WorkerKind::CapabilityRequests, app.device.Library());
    }
    SetFilm(app, kStream0, wish, video, part);
    if (output.space) app.Set(&Table::SetOutputColorSpace, *output.space);
    for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
    app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
}

/// The greatest change of the video by the layer, in 8-bit steps.
double ChangeByText(const sim::Chip& chip, const Mixture& mixture) {
    ProcessorApplication app(chip, ProcessorApplication::kContent, /*rateConversion=*/0,
                             SettingsFor(mixture.wish));
    SetState(app, mixture.wish, mixture.video, mixture.output, mixture.size.part);
    const auto& [width, height, part] = mixture.size;
    const Ticket* const video = app.Input(Paint(app, mixture.video.format, width, height));
    const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 0));
    const auto show = [&](const std::vector<const Ticket*>& shown) {
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = mixture.output.format});
        EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u) << mixture;
        PoolOf(*app.device.Library())->Flush(WorkerKind::CapabilityRequests, app.device.Library());
        return Read(app, screen, mixture.output.format);
    };
    show({video});  // from this frame on, the user's settings apply
    const std::vector<double> alone = show({video}), under = show({video, layer});
    double most = 0;
    for (size_t i = 0; i < alone.size(); ++i) most = std::max(most, std::abs(alone[i] - under[i]));
    return most;
}

class VideosUnderInvisibleLayers : public testing::TestWithParam<sim::Chip> {};

/// Tests a twentieth of all combinations, or as many as MMD_MIXTURES says.
TEST_P(VideosUnderInvisibleLayers, LookTheSameAsWithoutLayers) {
    // Changes in 8-bit steps. One of 200 combinations may exceed the first, and none the second.
    constexpr double kVisible = 3, kMost = 6;
    // The step has no common divisor with the number of combinations, so each one is tried once.
    constexpr size_t kUsual = kMixtures / 20, kStep = 1031;
    const char* const wanted = std::getenv("MMD_MIXTURES");
    const size_t count = wanted ? std::strtoul(wanted, nullptr, 10) : kUsual;
    std::ostringstream changed;
    size_t different = 0;
    for (size_t i = 0; i < count; ++i) {
        const Mixture mixture(i * kStep % kMixtures);
        const double change = ChangeByText(GetParam(), mixture);
        if (change <= kVisible) continue;
        ++different;
        changed << GetParam().family << ": " << mixture << ": " << change << '\n';
        EXPECT_LE(change, kMost) << mixture;
    }
    EXPECT_LE(different, count / 200) << changed.str();
}

/// A random rectangle that covers the middle third of the width and height.
HostRect SomeOf(uint32_t right, uint32_t bottom, std::mt19937& random) {
    const auto left = int32_t(random() % (right / 3)), top = int32_t(random() % (bottom / 3));
    return {left, top, int32_t(right - random() % (right / 3)), int32_t(bottom - random() % (bottom / 3))};
}

/// A video that is shown twice at the same time: alone, and with invisible graphics layers.
struct Sequence {
    Kind video, output;
    Wish wish;
    uint32_t width, height;                   ///< of the video
    uint32_t windowWidth, windowHeight;       ///< of the output
    std::optional<HostRect> part{}, place{};  ///< source and destination rectangle; empty: everything
    bool hasFields;                           ///< whether the video is interlaced
    uint32_t quarters = 0;                    ///< clockwise rotation of the video, in quarter turns
    bool hasProtectedTexts = false;           ///< protected layers over an unprotected video

    /// All sizes are even, as 4:2:0 needs.
    explicit Sequence(std::mt19937& random) {
        // A number below `count`, and an even one from `least` to `most`.
        const auto below = [&](size_t count) { return random() % count; };
        const auto even = [&](uint32_t least, uint32_t most) {
            return least + 2 * uint32_t(below((most - least) / 2 + 1));
        };
        video = kFilms[below(kFilms.size())];
        output = kOutputs[below(kOutputs.size())];
        wish = Wish(below(kWishes));
        windowWidth = even(64, 200);
        windowHeight = even(48, 120);
        width = below(3) == 0 ? windowWidth : even(40, 240);
        height = below(3) == 0 ? windowHeight : even(32, 160);
        if (below(4) == 0) part = SomeOf(width, height, random);
        if (below(3) == 0) place = SomeOf(windowWidth, windowHeight, random);
        hasFields = below(4) == 0;
        if (below(6) == 0) quarters = 1 + uint32_t(below(3));
        hasProtectedTexts = below(6) == 0;
    }
};

std::ostream& operator<<(std::ostream& text, const Sequence& sequence) {
    const auto tell = [&](const Kind& kind) {
        text << kind.format << " space " << (kind.space ? int(*kind.space) : -1);
    };
    const auto tellRect = [&](const char* name, const std::optional<HostRect>& rect) {
        if (rect)
            text << name << rect->left << ' ' << rect->top << ' ' << rect->right << ' ' << rect->bottom
                 << ',';
    };
    tell(sequence.video);
    text << ' ' << sequence.width << " x " << sequence.height << (sequence.hasFields ? " in fields," : ",");
    tellRect(" part ", sequence.part);
    text << " on ";
    tell(sequence.output);
    text << ' ' << sequence.windowWidth << " x " << sequence.windowHeight << ',';
    tellRect(" at ", sequence.place);
    return text << " wish " << int(sequence.wish) << " turned " << sequence.quarters
                << (sequence.hasProtectedTexts ? " beside protected texts" : "");
}

/// One of the two players.
class Screening : ProcessorApplication {
public:
    static constexpr uint32_t kPictures = 8;   ///< of the video, which repeats them
    static constexpr uint32_t kMostTexts = 3;  ///< layers in a frame

    Screening(const sim::Chip& chip, const Sequence& sequence)
        : ProcessorApplication(chip,
                               {.frameFormat = sequence.hasFields,
                                .inputWidth = sequence.width,
                                .inputHeight = sequence.height,
                                .outputRate = {50, 1}},
                               /*rateConversion=*/0, SettingsFor(sequence.wish)),
          sequence_(sequence),
          place_(sequence.place) {
        Resize(sequence.windowWidth, sequence.windowHeight);
        SetState(*this, sequence_.wish, sequence_.video, sequence_.output, sequence_.part);
        for (uint32_t stream = 0; stream <= kMostTexts + 1; ++stream) {
            Set(&Table::SetAutoProcessing, stream, kOn);
            Set(&Table::SetAlpha, stream, kOn, 1.0f);
        }
        SetStream(0, /*isFilm=*/true);
        // How many pictures before and after the shown one the library asks for.
        device.Call(&Table::GetRateConversion, &enumerator, 0u, &neighbours_);
        for (uint32_t i = 0; i < kPictures; ++i)
            pictures_.push_back(
                Input(Paint(*this, sequence.video.format, sequence.width, sequence.height, /*moved=*/3 * i)));
        text_ = Input(device.CreateSurface({.width = kWidth,
                                            .height = kHeight,
                                            .format = sim::kArgb8888,
                                            .isProtected = sequence.hasProtectedTexts}));
    }

    void Resize(uint32_t width, uint32_t height) {
        width_ = width;
        height_ = height;
        screen_ = device.CreateSurface({.width = width,
                                        .height = height,
                                        .format = sequence_.output.format,
                                        .isProtected = sequence_.hasProtectedTexts});
    }
    void Move(const HostRect& place) {
        place_ = place;
        SetStream(film_, /*isFilm=*/true);
    }

    /// From now on, before each frame, the host refuses one call in each place of the library that calls it.
    void Refuse() { refuses_ = true; }

    /// Shows a frame with invisible layers at these rectangles, `below` of which lie below the video. Returns
    /// the values of the output.
    std::vector<double> Show(uint32_t picture, uint32_t field, std::span<const HostRect> layers,
                             uint32_t below) {
        if (below != film_) {
            // The video is moved to another stream, with all of its state.
            SetStream(film_, /*isFilm=*/false);
            SetStream(below, /*isFilm=*/true);
            film_ = below;
        }
        const std::vector past = Neighbours(picture, -int(neighbours_.pastFrames), neighbours_.pastFrames),
                          future = Neighbours(picture, 1, neighbours_.futureFrames);
        std::vector<DxxProcessorStream> streams(layers.size() + 1, {.isEnabled = 1, .input = text_});
        streams[film_] = {.isEnabled = 1,
                          .outputIndex = field,
                          .pastFrames = uint32_t(past.size()),
                          .futureFrames = uint32_t(future.size()),
                          .past = past.data(),
                          .input = pictures_[picture % kPictures],
                          .future = future.data()};
        // The layers are all streams but the video's, so those above it come one later.
        for (uint32_t i = 0; i < layers.size(); ++i)
            Set(&Table::SetDestinationRect, /*stream=*/i + (i >= film_), kOn, &layers[i]);
        if (refuses_) {
            // Each refusal may cost a frame, so show it until it succeeds.
            constexpr int kMostFrames = 500;
            bed.faults.RefuseEverywhere();
            int frames = 0;
            while (frames < kMostFrames && Blit(Output(screen_), streams, frame_) != 0) ++frames;
            bed.faults.RefuseEverywhere(false);
            EXPECT_LT(frames, kMostFrames) << sequence_;
        }
        EXPECT_EQ(Blit(Output(screen_), streams, frame_++), 0u) << sequence_;
        PoolOf(*device.Library())->Flush(WorkerKind::CapabilityRequests, device.Library());
        return Read(*this, screen_, sequence_.output.format, width_, height_);
    }

private:
    void SetStream(uint32_t stream, bool isFilm) {
        // Once a colour space is set, it can't be unset, so layers get one as well.
        const Kind layer{.format = 0, .space = sequence_.video.space ? std::optional(kSdrRgb) : std::nullopt};
        SetFilm(*this, stream, isFilm ? sequence_.wish : Wish::None, isFilm ? sequence_.video : layer,
                isFilm ? sequence_.part : std::nullopt);
        if (!isFilm) {
            constexpr uint32_t kFilters = 4;  // brightness, contrast, hue and saturation
            for (uint32_t filter = 0; filter < kFilters; ++filter)
                Set(&Table::SetFilter, stream, filter, kOff, 0);
            Set(&Table::SetSourceRect, stream, kOff, static_cast<const HostRect*>(nullptr));
        }
        Set(&Table::SetDestinationRect, stream, int{isFilm && place_}, place_ ? &*place_ : nullptr);
        Set(&Table::SetRotation, stream, kOn, isFilm ? sequence_.quarters : 0);
        Set(&Table::SetFrameFormat, stream, uint32_t{isFilm && sequence_.hasFields});
    }

    /// Returns `count` pictures of the video. The first one comes `first` pictures after `picture`.
    std::vector<const Ticket*> Neighbours(uint32_t picture, int first, uint32_t count) const {
        std::vector<const Ticket*> found;
        for (int i = 0; i < int(count); ++i)
            found.push_back(pictures_[uint32_t(int(picture) + first + i) % kPictures]);
        return found;
    }

    const Sequence sequence_;
    std::optional<HostRect> place_;
    uint32_t film_ = 0;                ///< index of the video's stream
    uint32_t width_ = 0, height_ = 0;  ///< of the output
    sim::SurfaceHandle screen_;
    std::vector<const Ticket*> pictures_;
    const Ticket* text_ = nullptr;
    DxxRateConversion neighbours_;
    uint32_t frame_ = 0;
    bool refuses_ = false;
};

/// The greatest change of a frame, in 8-bit steps, by layers that come and go while the video plays, seeks,
/// pauses, moves and gets another window.
double ChangeByTexts(const sim::Chip& chip, const Sequence& sequence, std::mt19937& random,
                     bool hasRefusals = false) {
    constexpr uint32_t kFrames = 10;
    const auto below = [&](uint32_t count) { return int32_t(random() % count); };
    Screening alone(chip, sequence), under(chip, sequence);
    if (hasRefusals) under.Refuse();
    std::vector<HostRect> layers;
    uint32_t lower = 0;  ///< number of layers below the video
    uint32_t picture = Screening::kPictures, width = sequence.windowWidth, height = sequence.windowHeight;
    double most = 0;
    for (uint32_t frame = 0; frame < kFrames; ++frame) {
        // Every third frame has other layers, on average: up to two of any size, and sometimes one over all
        // of the output.
        if (below(3) == 0) {
            layers.clear();
            if (below(3) == 0) layers.push_back({0, 0, int32_t(width), int32_t(height)});
            for (int i = below(Screening::kMostTexts); i > 0; --i) {
                const int32_t left = below(width - 1), top = below(height - 1);
                layers.push_back({left, top, left + 1 + below(width - uint32_t(left)),
                                  top + 1 + below(height - uint32_t(top))});
            }
            lower = below(2) == 0 ? uint32_t(below(uint32_t(layers.size()) + 1)) : 0;
        }
        // Both players show the same frame, or its two fields.
        for (uint32_t field = 0; field < (sequence.hasFields ? 2 : 1); ++field) {
            const std::vector<double> first = alone.Show(picture, field, {}, 0),
                                      second = under.Show(picture, field, layers, lower);
            for (size_t i = 0; i < first.size(); ++i) most = std::max(most, std::abs(first[i] - second[i]));
        }
        // Sometimes the window grows, or the video moves in it.
        if (below(16) == 0) {
            width += 2 * uint32_t(below(20));
            height += 2 * uint32_t(below(20));
            for (Screening* const each : {&alone, &under}) each->Resize(width, height);
        }
        if (below(16) == 0) {
            const HostRect place = SomeOf(width, height, random);
            for (Screening* const each : {&alone, &under}) each->Move(place);
        }
        // The player is paused, seeks, or goes on to the next picture.
        constexpr int32_t kPause = 0, kSeek = 1;  // of eight events; the others go on
        const int32_t event = below(8);
        picture += event == kPause ? 0 : event == kSeek ? 5 : 1;
    }
    return most;
}

constexpr double kMostChange = 6;  // in 8-bit steps

/// MMD_SEQUENCES sets the number of seeds, MMD_FIRST_SEQUENCE the first one.
std::vector<uint32_t> SeedsOr(std::vector<uint32_t> usual) {
    const auto read = [](const char* name) {
        const char* const text = std::getenv(name);
        return text ? uint32_t(std::strtoul(text, nullptr, 10)) : 0;
    };
    const uint32_t count = read("MMD_SEQUENCES");
    if (count == 0) return usual;
    std::vector<uint32_t> seeds(count);
    std::iota(seeds.begin(), seeds.end(), read("MMD_FIRST_SEQUENCE"));
    return seeds;
}

TEST_P(VideosUnderInvisibleLayers, LookTheSameWhileLayersAppearAndDisappear) {
    // These seeds have odd positions on HDR outputs in YUV, the user's gamma, no colour space, a rotated
    // video, and protected layers.
    for (const uint32_t seed : SeedsOr({1, 4, 47, 114, 158, 165, 203})) {
        std::mt19937 random(seed);
        const Sequence sequence(random);
        EXPECT_LE(ChangeByTexts(GetParam(), sequence, random), kMostChange) << seed << ": " << sequence;
    }
}

/// Before each frame, the host refuses one call in each place of the library that calls it. Deinterlacing and
/// sharpening use earlier frames, so they are left out.
TEST_P(VideosUnderInvisibleLayers, AreCorrectRightAfterTheHostRefusedCalls) {
    for (const uint32_t seed : SeedsOr({0, 3, 34})) {
        std::mt19937 random(seed);
        const Sequence sequence(random);
        if (sequence.hasFields || sequence.wish == Wish::Detail) continue;
        EXPECT_LE(ChangeByTexts(GetParam(), sequence, random, /*hasRefusals=*/true), kMostChange)
            << seed << ": " << sequence;
    }
}

INSTANTIATE_TEST_SUITE_P(Families, VideosUnderInvisibleLayers, testing::ValuesIn(ChipsForWholeVideos()),
                         [](const auto& chip) { return std::to_string(chip.param.family); });

}  // namespace
}  // namespace mmd::films_under_text_test
