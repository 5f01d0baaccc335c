#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d9/dx9_device.h"
#include "mmd/extension_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/families.h"

// Players play, pause, step and seek, faster, slower and backwards. Whichever way led to a picture, it looks
// the same as in steady playback.

namespace mmd::film_walks_test {
namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

constexpr uint32_t kWidth = 96, kHeight = 64;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};

/// A kind of video: interlaced or progressive, and how many frames (`frames`) a display shows for how many of
/// its pictures (`pictures`).
struct VideoKind {
    const char* name;
    HostSampleFormat fields = HostSampleFormat::Progressive;
    int frames = 1;
    int pictures = 1;
    uint32_t conversion = 0;  ///< frame-rate conversion of Direct3D 11

    bool HasFields() const { return fields != HostSampleFormat::Progressive; }
    int PictureAt(int frame) const { return frame * pictures / frames; }
};

/// The luma of a static part beside a moving one, each with lines that differ. The two fields of a picture
/// have different times.
int LumaAt(const VideoKind& film, int picture, uint32_t x, uint32_t y) {
    double time = 2 * picture;
    if (film.HasFields()) time += (y % 2 == 0) == (film.fields == HostSampleFormat::EvenFieldFirst) ? 0 : 1;
    const double across = x + (x < kWidth / 3 ? 0 : 1.5 * time), down = y;
    return int(std::lround(120 + 40 * std::sin(across / 5) * std::cos(down / 3) +
                           40 * std::sin((across + 2 * down) / 11)));
}

template <typename Device>
void Paint(Device& device, sim::SurfaceHandle surface, const VideoKind& film, int picture) {
    const auto view = device.View(surface);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x) view.Row(0, y)[x] = std::byte(LumaAt(film, picture, x, y));
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
}

/// The surfaces with decoded pictures that a player keeps.
template <typename Device>
class DecodedPictures {
public:
    DecodedPictures(Device& device, const VideoKind& film, bool takesTurns)
        : device_(device), film_(film), takesTurns_(takesTurns) {}

    /// Returns surfaces with the pictures from `first` to `last`, and draws those that the player doesn't
    /// hold yet.
    std::vector<sim::SurfaceHandle> Take(int first, int last) {
        std::vector<sim::SurfaceHandle> taken;
        for (int picture = first; picture <= last; ++picture) {
            auto found = std::ranges::find(held_, picture, &Held::picture);
            if (found == held_.end()) {
                // A new picture needs a surface: that of a picture which isn't asked for, if the ring is
                // full.
                const auto isFree = [&](const Held& held) {
                    return held.picture < first || held.picture > last;
                };
                const bool isFull = takesTurns_ && held_.size() >= kSurfaces;
                Held next{};
                if (isFull) {
                    found = std::ranges::find_if(held_, isFree);  // the one that was filled first
                    next = *found;
                    held_.erase(found);
                } else {
                    next.surface =
                        device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12});
                }
                next.picture = picture;
                Paint(device_, next.surface, film_, picture);
                held_.push_back(next);
                found = held_.end() - 1;
            }
            taken.push_back(found->surface);
        }
        return taken;
    }
    /// After a seek, decoders fill their surfaces again.
    void Forget() {
        if (takesTurns_)
            for (Held& held : held_) held.picture = -1;
        else
            held_.clear();
    }

private:
    struct Held {
        int picture = -1;
        sim::SurfaceHandle surface{};
    };
    static constexpr size_t kSurfaces = 10;

    Device& device_;
    const VideoKind& film_;
    const bool takesTurns_;  ///< reuses a ring of surfaces, instead of a new one for each picture
    std::deque<Held> held_;
};

using Picture = std::vector<std::byte>;

template <typename Device>
Picture Read(Device& device, sim::SurfaceHandle screen) {
    Picture picture;
    for (uint32_t y = 0; y < kHeight; ++y) {
        const auto row = device.View(screen).Row(0, y);
        for (uint32_t x = 0; x < kWidth; ++x) picture.push_back(row[4 * x + 1]);
    }
    return picture;
}

/// How players differ from each other.
struct Habits {
    bool takesTurns = true;  ///< reuses a ring of surfaces, instead of a new one for each picture
    int64_t clock = 0;       ///< time of the first picture, in units of 100 ns
    bool hasNext = true;     ///< passes the following pictures as well
    bool isInTiles = false;  ///< the host keeps pictures tiled
};

/// Plays on Direct3D 9.
class Player9 {
public:
    Player9(const sim::Chip& chip, const VideoKind& film, const Settings& settings, const Habits& habits)
        : film_(film),
          habits_(habits),
          bed_({.chip = chip, .settings = settings, .tilesPictures = habits.isInTiles}),
          shelf_(dx9_, film, habits.takesTurns) {
        HostExtensionRequest request{.video = {.width = kWidth,
                                               .height = kHeight,
                                               .extendedFormat = uint32_t(film.fields),
                                               .format = sim::kNv12},
                                     .targetFormat = sim::kXrgb8888};
        const sim::OfferedProcessor offered(dx9_, request);
        request.guid = &offered.guid;
        caps_ = offered.caps;
        // A player without next pictures still passes two previous ones, if the video is interlaced.
        if (!habits.hasNext) caps_ = {.futureSamples = 0, .pastSamples = film.HasFields() ? 2u : 0u};
        blitter_.emplace(dx9_, screen_, request);
    }

    /// Shows a frame `late` frames after its time, or before it if `late` is negative.
    Picture Show(int frame, double late) {
        const int picture = film_.PictureAt(frame);
        // `caps_` says how many previous and next pictures the library wants besides the one that is due.
        const int first = std::max(picture - int(caps_.pastSamples), 0),
                  last = picture + int(caps_.futureSamples);
        std::vector<HostVideoSample> samples;
        const auto timeOf = [&](int which) { return habits_.clock + which * kPicture; };
        for (const sim::SurfaceHandle surface : shelf_.Take(first, last)) {
            const int which = first + int(samples.size());
            samples.push_back({.startTime = timeOf(which),
                               .endTime = timeOf(which + 1),
                               .format = uint32_t(film_.fields),
                               .resource = surface.resource,
                               .subresource = surface.subresource,
                               .source = kWhole,
                               .destination = kWhole});
        }
        const int64_t now =
            habits_.clock + int64_t((frame + late) * kPicture * film_.pictures / film_.frames);
        EXPECT_EQ(blitter_->Blit(samples, {.targetTime = now, .target = kWhole}), 0u);
        // The library decides on another thread which features run.
        AdapterCore& adapter = dx9_.Library()->Adapter();
        adapter.Pool()->Flush(WorkerKind::CapabilityRequests, dx9_.Library());
        return Read(dx9_, screen_);
    }
    void Seek() { shelf_.Forget(); }

private:
    static constexpr int64_t kPicture = 333'667;  ///< duration in units of 100 ns: 29.97 pictures a second

    const VideoKind& film_;
    const Habits habits_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    DecodedPictures<sim::Dx9Device> shelf_;
    HostProcessorCaps caps_;
    const sim::SurfaceHandle screen_ =
        dx9_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    std::optional<sim::VideoBlitter> blitter_;
};

/// Plays on Direct3D 11, where applications pass the number of the frame.
class Player11 {
public:
    using Table = DxxFunctionTable;

    Player11(const sim::Chip& chip, const VideoKind& film, const Settings& settings, const Habits& habits)
        : film_(film),
          habits_(habits),
          bed_({.chip = chip, .settings = settings, .tilesPictures = habits.isInTiles}),
          shelf_(device_, film, habits.takesTurns),
          composer_(device_,
                    {.frameFormat = FormatOf(film),
                     .inputWidth = kWidth,
                     .inputHeight = kHeight,
                     .outputRate = {60, 1}},
                    film.conversion) {
        device_.Call(&Table::GetRateConversion, &composer_.enumerator, film.conversion, &asked_);
        if (!habits.hasNext) asked_.futureFrames = 0;
        composer_.Set(&Table::SetAutoProcessing, 0u, 1);  // lets the library improve the pictures
        composer_.Set(&Table::SetFrameFormat, 0u, FormatOf(film));
        screen_ = device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        output_ = composer_.Output(screen_);
    }
    /// Shows a frame. Applications of Direct3D 11 pass no time, so it can't be late.
    Picture Show(int frame, double) {
        const int picture = film_.PictureAt(frame);
        const int first = std::max(picture - int(asked_.pastFrames), 0),
                  last = picture + int(asked_.futureFrames);
        std::vector<const Ticket*> views;
        for (const sim::SurfaceHandle surface : shelf_.Take(first, last)) views.push_back(ViewOf(surface));
        const auto past = uint32_t(picture - first);
        // The stream lists the pictures before the one that is due, then this one, then the next ones.
        const DxxProcessorStream stream{.isEnabled = 1,
                                        .outputIndex = uint32_t(frame % film_.frames),
                                        .pastFrames = past,
                                        .futureFrames = asked_.futureFrames,
                                        .past = views.data(),
                                        .input = views[past],
                                        .future = views.data() + past + 1};
        // Some players begin to count frames before the video begins.
        EXPECT_EQ(composer_.Blit(output_, std::span(&stream, 1),
                                 uint32_t(habits_.clock != 0 ? 5000 + frame : frame)),
                  0u);
        device_.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, device_.Library());
        return Read(device_, screen_);
    }
    void Seek() { shelf_.Forget(); }

private:
    /// As Direct3D 11 numbers them: 0 progressive, 1 even field first, 2 odd field first.
    static uint32_t FormatOf(const VideoKind& film) {
        return film.fields == HostSampleFormat::EvenFieldFirst  ? 1
               : film.fields == HostSampleFormat::OddFieldFirst ? 2
                                                                : 0;
    }
    const Ticket* ViewOf(sim::SurfaceHandle surface) {
        const auto found =
            std::ranges::find(views_, surface.resource, [](const auto& view) { return view.first; });
        if (found != views_.end()) return found->second;
        views_.emplace_back(surface.resource, composer_.Input(surface));
        return views_.back().second;
    }

    const VideoKind& film_;
    const Habits habits_;
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    DecodedPictures<sim::Dx11Device> shelf_;
    sim::StreamComposer composer_;
    DxxRateConversion asked_;
    sim::SurfaceHandle screen_;
    const Ticket* output_ = nullptr;
    std::vector<std::pair<HostHandle, const Ticket*>> views_;
};

/// The share of pixels that differ by more than two 8-bit steps.
double Difference(const Picture& a, const Picture& b) {
    int count = 0;
    for (size_t i = 0; i < a.size(); ++i)
        count += std::abs(std::to_integer<int>(a[i]) - std::to_integer<int>(b[i])) > 2;
    return count / static_cast<double>(a.size());
}

constexpr VideoKind kVideoKinds[] = {
    {"progressive"},
    {"even field first", HostSampleFormat::EvenFieldFirst, 2},
    {"odd field first", HostSampleFormat::OddFieldFirst, 2},
    {"twice the rate", HostSampleFormat::Progressive, 2, 1, 2},
    {"five frames for two pictures", HostSampleFormat::Progressive, 5, 2, 1}};

/// A set of features that the user has switched on. "CmMode" settings choose a feature's mode, of which 0 is
/// off, and the others switch features on.
struct FeatureSet {
    const char* name;
    Settings settings;
};
const std::array<FeatureSet, 3> kFeatureSets{{{"nothing",
                                               {{"CmMode_Denoise", "0"},
                                                {"CmMode_DetailEnhance", "0"},
                                                {"CmMode_DynamicContrast", "0"},
                                                {"CmMode_ColorVibrance", "0"},
                                                {"CmMode_FleshtoneEnhance", "0"},
                                                {"CmMode_ColorStretch", "0"},
                                                {"CmMode_CameraShake", "0"},
                                                {"CmMode_Pulldown", "0"}}},
                                              {"the defaults", {}},
                                              {"all",
                                               {{"QMXNextVideoSettings_NA", "1"},
                                                {"OverridePowerAllFeatures_DEF", "1"},
                                                {"CmMode_Pulldown", "1"},
                                                {"Denoise_ENABLE_DEF", "1"},
                                                {"Detail_ENABLE_DEF", "1"},
                                                {"Fleshtone_ENABLE_DEF", "1"},
                                                {"ColorVibrance_ENABLE_DEF", "1"},
                                                {"DynamicContrast_ENABLE_DEF", "1"},
                                                {"MosquitoNoiseRemoval_ENABLE_DEF", "1"},
                                                {"Deblocking_ENABLE_DEF", "1"},
                                                {"FalseContour_ENABLE_DEF", "1"}}}}};

/// Plays, pauses, steps and seeks at random, and compares each frame with that of a player that just plays.
template <typename Player>
void PlayAtRandom(const sim::Chip& chip, const VideoKind& film, Settings settings, uint32_t seed) {
    constexpr int kFirst = 8;    // first frame of the random player, so that there are previous pictures
    constexpr int kFrames = 20;  // of the video
    constexpr int kRounds = 6;
    // Frame rate conversion is a setting, too, and the second one replaces the user's choices by settings.
    if (film.conversion != 0)
        for (const char* const name : {"FrameRateConv_ENABLE_DEF", "QMXNextVideoSettings_NA"})
            settings.emplace_back(name, "1");
    std::mt19937 random(seed);
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<uint32_t>(count)); };
    // Times that count from the beginning of the video, from the start of the computer, and from the year
    // 1601.
    constexpr std::array<int64_t, 3> kClocks{0, 86'400'000'000, 134'000'000'000'000'000};
    const Habits habits{.takesTurns = pick(2) == 0,
                        .clock = kClocks[static_cast<size_t>(pick(3))],
                        .hasNext = film.conversion != 0 || pick(2) == 0,
                        .isInTiles = true};
    // The expected frames are those of a player that plays steadily, with a new surface for each picture.
    std::vector<Picture> wanted;
    Player steady(chip, film, settings, {.takesTurns = false, .hasNext = habits.hasNext});
    for (int frame = 0; frame < kFrames; ++frame) wanted.push_back(steady.Show(frame, /*late=*/0));

    // The random player begins in the middle of the video.
    Player player(chip, film, settings, habits);
    int frame = kFirst;
    // Dynamic contrast depends on the previous pictures, of which a new player has none yet.
    for (int i = 0; i < 3; ++i) player.Show(frame++, /*late=*/0);
    // Shows `frame`, in time, slightly early or 0.4 frames late, and compares it. `how` says how the player
    // got there.
    const auto look = [&](const char* how) {
        constexpr std::array kLate{0.0, -0.04, 0.4};  // in frames
        const Picture shown = player.Show(frame, kLate[static_cast<size_t>(pick(3))]);
        // Features that learn from previous pictures may change a few pixels: up to 2 %.
        EXPECT_LT(Difference(shown, wanted[static_cast<size_t>(frame)]), 0.02)
            << how << " to frame " << frame;
    };
    // Each round seeks, plays, pauses, steps back or plays fast.
    for (int round = 0; round < kRounds; ++round) {
        const int way = pick(5), count = 1 + pick(3);
        if (way == 0) {
            frame = kFirst + pick(kFrames - kFirst);
            player.Seek();
            look("a seek");
            continue;
        }
        for (int i = 0; i < count; ++i) {
            // Frames to go on: none for a seek, which was handled above, or for a pause.
            constexpr std::array kSteps{0, 1, 0, -1, 3};
            const int next = frame + kSteps[static_cast<size_t>(way)];
            if (next < kFirst || next >= kFrames) break;
            frame = next;
            look(way == 1 ? "playing" : way == 2 ? "a pause" : way == 3 ? "a step back" : "playing fast");
        }
    }
}

TEST(VideoPlayback, ShowsTheSamePicturesAfterSeeksPausesAndSteps) {
    uint32_t seed = 1;
    for (const sim::Chip& chip : ChipsForWholeVideos())
        for (const FeatureSet& wishes : kFeatureSets)
            for (const VideoKind& film : kVideoKinds) {
                SCOPED_TRACE(testing::Message() << chip.family << " with " << wishes.name << ", " << film.name
                                                << ", seed " << seed);
                // The interfaces alternate, but only applications of Direct3D 11 ask for rate conversion.
                const bool is9 = film.conversion == 0 && seed % 2 == 0;
                (is9 ? PlayAtRandom<Player9> : PlayAtRandom<Player11>)(chip, film, wishes.settings, seed++);
            }
}

}  // namespace
}  // namespace mmd::film_walks_test
