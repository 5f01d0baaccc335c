#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <gtest/gtest.h>
#include <iterator>
#include <limits>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d9/dx9_device.h"
#include "gpu/picture_flags.h"
#include "gpu/video_surface.h"
#include "mmd/extension_records.h"
#include "mmd/overlay_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/composing_application.h"

// Players show videos, slides, stills, loops and pauses in any order. Each picture has a pattern of its own,
// by which the test recognises it in the output. Features may delay a picture, but not for long, and must
// never show an older one after it.

namespace mmd::shows_test {
namespace {

using platform::ms;
using Settings = std::vector<std::pair<std::string, std::string>>;

/// A picture has 3 x 2 blocks, of which each is dark or light.
constexpr uint32_t kBlock = 48, kAcross = 3, kDown = 2, kWidth = kAcross * kBlock, kHeight = kDown * kBlock;
constexpr int kPatterns = (1 << (kAcross * kDown)) - 2;  ///< without all-black and all-white
constexpr HostRect kWhole{0, 0, kWidth, kHeight};
constexpr ms kFrame{20};  ///< refresh period of the displays
constexpr int64_t kTicksPerMs = platform::kTicksPerSecond / 1000;

/// A picture of the application's programme: its pattern, and its start and end in the video's time.
struct Picture {
    int pattern = 0;
    bool hasFields = false;
    ms start{}, end{};
    /// how long it stays on the screen, by the clock; longer than its duration if the player pauses
    ms lasts{};

    ms Duration() const { return end - start; }
    bool IsSecondField(ms at) const { return hasFields && 2 * at >= Duration(); }
};

/// Draws a pattern of dark and light blocks on a background that is the same for all patterns, so that no
/// picture looks like another one that has moved. `moved` shifts everything by so many columns.
template <typename Device>
void Paint(Device& device, sim::SurfaceHandle surface, int pattern, uint32_t moved = 0) {
    const auto view = device.View(surface);
    // The outer quarters of a block belong to the background: a wall of stones, each of 6 x 6 pixels with its
    // own brightness.
    const auto isWall = [](uint32_t place) {
        return place % kBlock < kBlock / 4 || place % kBlock >= kBlock * 3 / 4;
    };
    const size_t bytes = view.Row(0, 0).size() / kWidth;  // ten-bit samples have their upper byte last
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t column = 0; column < kWidth; ++column) {
            const uint32_t x = (column + moved) % kWidth;
            const uint32_t bit = y / kBlock * kAcross + x / kBlock,
                           stone = (x / 6 * 0x9E3779B1 ^ y / 6 * 0x85EBCA77) * 0xC2B2AE3D >> 26;
            view.Row(0, y)[bytes * column + bytes - 1] = std::byte(isWall(x) || isWall(y)     ? 90 + stone
                                                                   : (pattern + 1) >> bit & 1 ? 180
                                                                                              : 60);
        }
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
}

/// The pattern that a frame shows. In `bits`, light blocks are 1; blocks that are neither light nor dark, as
/// in frames interpolated between two pictures, are 0 in `sure`.
struct SeenPattern {
    bool IsOf(const Picture& picture) const { return (((picture.pattern + 1) ^ bits) & sure) == 0; }

    int bits = 0, sure = 0;
};

/// Finds the pattern on a screen by the green value in the centre of each block. A block is light if it is
/// nearer to the lightest one than to the darkest one, and sure if it is clearly nearer.
SeenPattern PatternSeenOn(const sim::SurfaceView& screen) {
    std::array<int, kAcross * kDown> lights{};
    for (uint32_t i = 0; i < lights.size(); ++i) {
        const uint32_t x = i % kAcross * kBlock + kBlock / 2, y = i / kAcross * kBlock + kBlock / 2;
        lights[i] = std::to_integer<int>(screen.Row(0, y)[4 * x + 1]);
    }
    const auto [darkest, lightest] = std::ranges::minmax(lights);
    SeenPattern sight;
    for (uint32_t i = 0; i < lights.size(); ++i) {
        const int light = 2 * lights[i] - darkest - lightest;
        sight.bits |= (light > 0) << i;
        sight.sure |= (4 * std::abs(light) > lightest - darkest) << i;
    }
    return sight;
}

/// How an application passes its pictures to the library.
struct Habits {
    bool tellsTimes = true;
    bool hasOneSurface = false;  ///< reuses it for all pictures
    bool handsNext = false;      ///< passes the next picture as well, if it's decoded already
    uint32_t format = sim::kNv12;
};

/// An interface and output through which a player shows pictures, or single fields.
class Screen {
public:
    virtual ~Screen() = default;
    /// Shows the frame at time `at` since the picture's start. `next` is the following picture, or null.
    virtual SeenPattern Show(const Picture& picture, ms at, const Picture* next = nullptr) = 0;
};

class Screen9 : public Screen {
protected:
    /// The display has the size of the pictures, 32 bits for each pixel, and 60 Hz.
    Screen9(const sim::Chip& chip, const Settings& settings, const Habits& habits, sim::Use use = {})
        : habits_(habits),
          bed_({.chip = chip, .displays = {{kWidth, kHeight, 32, 60, false}}, .settings = settings}) {
        for (sim::SurfaceHandle& surface : surfaces_)
            surface =
                dx9_.CreateSurface({.width = kWidth, .height = kHeight, .format = habits.format, .use = use});
        screen_ = dx9_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    }
    /// Returns the surface with this picture, and draws the picture first if it's a new one.
    sim::SurfaceHandle Take(const Picture& picture) {
        const bool isNew =
            std::exchange(last_, picture.start) != picture.start || pattern_ != picture.pattern;
        if (isNew && !habits_.hasOneSurface) std::ranges::rotate(surfaces_, surfaces_.end() - 1);
        if (isNew) Paint(dx9_, surfaces_[0], pattern_ = picture.pattern);
        return surfaces_[0];
    }
    /// Some applications without a clock pass 0, others the same time for all pictures.
    std::pair<ms, ms> TimesOf(const Picture& picture) const {
        if (habits_.tellsTimes) return {picture.start, picture.end};
        return habits_.hasOneSurface ? std::pair(ms(7000), ms(7040)) : std::pair(ms(0), ms(0));
    }
    /// Waits for the thread on which the library decides which features run.
    void Settle() { dx9_.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, dx9_.Library()); }

    const Habits habits_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    std::array<sim::SurfaceHandle, 5> surfaces_;  ///< the current one first
    sim::SurfaceHandle screen_;
    ms last_{-1};
    int pattern_ = -1;
};

/// Shows pictures in a window.
class Window9 final : public Screen9 {
public:
    Window9(const sim::Chip& chip, const Settings& settings, const Habits& habits)
        : Screen9(chip, settings, habits) {}
    SeenPattern Show(const Picture& picture, ms at, const Picture* next) override {
        const sim::SurfaceHandle surface = Take(picture);
        std::vector<HostVideoSample> samples;
        const auto add = [&](const Picture& added, const sim::SurfaceHandle& in) {
            const auto [from, to] = TimesOf(added);
            const HostSampleFormat fields =
                added.hasFields ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive;
            samples.push_back({.startTime = from.count() * kTicksPerMs,
                               .endTime = to.count() * kTicksPerMs,
                               .format = uint32_t(fields),
                               .resource = in.resource,
                               .subresource = in.subresource,
                               .source = kWhole,
                               .destination = kWhole});
        };
        add(picture, surface);
        const int64_t now = samples[0].startTime + (habits_.tellsTimes ? at.count() * kTicksPerMs : 0);
        // The next picture comes along if the player has decoded it already.
        if (next && habits_.handsNext && habits_.tellsTimes && !habits_.hasOneSurface) {
            Paint(dx9_, surfaces_.back(), next->pattern);
            add(*next, surfaces_.back());
        }
        EXPECT_EQ(blitter_.Blit(samples, {.targetTime = now, .target = kWhole}), 0u);
        Settle();
        return PatternSeenOn(dx9_.View(screen_));
    }

private:
    sim::VideoBlitter blitter_{dx9_, screen_};
};

/// Shows pictures as a layer of a composed frame.
class Composed9 final : public Screen9 {
public:
    Composed9(const sim::Chip& chip, const Settings& settings, const Habits& habits)
        : Screen9(chip, settings, habits) {
        EXPECT_TRUE(app_.Open());
    }
    SeenPattern Show(const Picture& picture, ms at, const Picture* /*next*/) override {
        constexpr CompositionRect kAll{0, 0, kWidth, kHeight};
        const sim::SurfaceHandle surface = Take(picture);
        CompositionStreams streams;
        streams.count = 1;
        CompositionStream& video = streams.views[0][0];
        // Field 1 has the even lines, 2 the odd ones; 0 is the whole frame. A surface of 1 means that it's in
        // the list that `Show` gets.
        video = {.field = picture.hasFields ? 1u + picture.IsSecondField(at) : 0,
                 .surface = 1,
                 .source = kAll,
                 .destination = kAll};
        if (habits_.tellsTimes || habits_.hasOneSurface) {
            const auto [from, to] = TimesOf(picture);
            video.flags = CompositionStream::kHasTimes;
            video.startTime = uint64_t(from.count() * kTicksPerMs);
            video.endTime = uint64_t(to.count() * kTicksPerMs);
        }
        EXPECT_TRUE(app_.Show(screen_, kAll, streams, {surface}));
        Settle();
        return PatternSeenOn(dx9_.View(screen_));
    }

private:
    ComposingApplication app_{dx9_};
};

/// Shows pictures on the display's overlay plane, for which applications pass no times.
class Overlay9 final : public Screen9 {
public:
    Overlay9(const sim::Chip& chip, const Settings& settings, const Habits& habits)
        : Screen9(chip, settings, habits, sim::Use::Overlay) {}

    SeenPattern Show(const Picture& picture, ms at, const Picture* /*next*/) override {
        const sim::SurfaceHandle surface = Take(picture);
        if (overlay_ == Ticket::None) {
            HostCreateOverlayRequest request{.picture = {.resource = surface.resource,
                                                         .subresource = surface.subresource,
                                                         .destination = kWhole,
                                                         .source = kWhole}};
            EXPECT_EQ(dx9_.Call<DeviceEntry::CreateOverlay>(request), 0u);
            overlay_ = request.overlay;
        }
        using Request = HostFlipOverlayRequest;
        Request request{.overlay = overlay_,
                        .resource = surface.resource,
                        .subresource = surface.subresource,
                        .flags = !picture.hasFields          ? 0u
                                 : picture.IsSecondField(at) ? Request::kOddField
                                                             : Request::kEvenField};
        EXPECT_EQ(dx9_.Call<DeviceEntry::FlipOverlay>(request), 0u);
        Settle();
        // Read what the display shows now.
        const auto plane = bed_.displays.Get(dx9_.GraphicsStream());
        const auto view = bed_.allocations.ViewAllocation(plane.allocation);
        return view ? PatternSeenOn(*view) : SeenPattern();
    }

private:
    Ticket overlay_ = Ticket::None;
};

/// Shows pictures in a window on Direct3D 11.
class Window11 final : public Screen {
public:
    using Table = DxxFunctionTable;

    Window11(const sim::Chip& chip, const Settings& settings, const Habits& habits)
        : habits_(habits),
          bed_({.chip = chip, .settings = settings}),
          composer_(device_,
                    {.frameFormat = 1, .inputWidth = kWidth, .inputHeight = kHeight, .outputRate = {50, 1}}) {
        composer_.Set(&Table::SetAutoProcessing, 0u, 1);  // lets the library improve the pictures
        for (auto& [surface, view] : pictures_) {
            surface = device_.CreateSurface({.width = kWidth, .height = kHeight, .format = habits.format});
            view = composer_.Input(surface);
        }
        screen_ = device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        output_ = composer_.Output(screen_);
    }
    SeenPattern Show(const Picture& picture, ms at, const Picture* next) override {
        const bool isNew =
            std::exchange(last_, picture.start) != picture.start || pattern_ != picture.pattern;
        if (isNew && !habits_.hasOneSurface) std::ranges::rotate(pictures_, pictures_.end() - 1);
        if (isNew) Paint(device_, pictures_[0].first, pattern_ = picture.pattern);
        composer_.Set(&Table::SetFrameFormat, 0u, uint32_t{picture.hasFields});
        DxxProcessorStream stream{
            .isEnabled = 1, .outputIndex = picture.IsSecondField(at), .input = pictures_[0].second};
        if (next && habits_.handsNext && !habits_.hasOneSurface) {
            Paint(device_, pictures_.back().first, next->pattern);
            stream.futureFrames = 1;
            stream.future = &pictures_.back().second;
        }
        // Some applications count the frames that they show, others derive the number from the time.
        const uint32_t frame = habits_.hasOneSurface ? frame_++ : uint32_t((picture.start + at) / kFrame);
        EXPECT_EQ(composer_.Blit(output_, std::span(&stream, 1), habits_.tellsTimes ? frame : 0), 0u);
        device_.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, device_.Library());
        return PatternSeenOn(device_.View(screen_));
    }

private:
    const Habits habits_;
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    sim::StreamComposer composer_;
    std::array<std::pair<sim::SurfaceHandle, const Ticket*>, 5> pictures_;  ///< the current one first
    sim::SurfaceHandle screen_;
    const Ticket* output_ = nullptr;
    uint32_t frame_ = 0;
    ms last_{-1};
    int pattern_ = -1;
};

struct FeatureSet {
    const char* name;
    Settings settings;
};
/// Features that delay pictures or depend on earlier ones. "QMXNextVideoSettings_NA" replaces the user's
/// choices by the settings, and "CmMode" settings choose one of a feature's modes: the newer kind of
/// stabilisation (2), and contrast in a program that also removes noise and enhances details (4).
const std::array<FeatureSet, 4> kFeatureSets{
    {{"the defaults", {}},
     {"stabilisation", {{"CmMode_CameraShake", "2"}}},
     {"frame rate conversion", {{"FrameRateConv_ENABLE_DEF", "1"}, {"QMXNextVideoSettings_NA", "1"}}},
     {"contrast", {{"CmMode_DynamicContrast", "4"}}}}};

/// A random programme of videos, slides, loops and stills.
class Show {
public:
    explicit Show(uint32_t seed) : random_(seed) {
        constexpr ms kPicture{40};
        const int parts = 4 + Pick(3);
        for (int part = 0; part < parts; ++part) {
            const bool hasFields = Pick(2) == 0;
            // The user seeks, or another video begins.
            if (Pick(3) == 0) next_ = ms(200 * Pick(500));
            switch (Pick(4)) {
                case 0:  // a video, which may be paused at its end
                    for (int i = 3 + Pick(12); i > 0; --i) Add(kPicture, hasFields);
                    if (Pick(2) == 0) program_.back().lasts += ms(400 + Pick(800));
                    break;
                case 1:  // slides
                    for (int i = 1 + Pick(4); i > 0; --i) Add(ms(400 + 100 * Pick(30)), /*hasFields=*/false);
                    break;
                case 2: {  // a loop
                    const size_t first = program_.size();
                    for (int i = 3 + Pick(6); i > 0; --i) Add(kPicture, hasFields);
                    const std::vector<Picture> loop(program_.begin() + ptrdiff_t(first), program_.end());
                    for (int i = Pick(3); i > 0; --i)
                        program_.insert(program_.end(), loop.begin(), loop.end());
                    break;
                }
                default:  // an interlaced still
                    Add(ms(400 + 100 * Pick(30)), /*hasFields=*/true);
            }
        }
    }
    int Pick(int count) { return int(random_() % uint32_t(count)); }

    /// Plays the programme and checks each shown picture. If `drawsFrames`, the player draws each frame of
    /// the display, else only when a picture or field is due. `drawsOnce`: slides aren't drawn again while
    /// they stay.
    void Run(Screen& screen, bool drawsFrames, bool drawsOnce) {
        // Longest delay of a picture by features, and the time after which players redraw a picture that
        // stays.
        constexpr ms kLongestDelay{420}, kRedrawn{300};
        platform::ManualClock clock;
        ms now{};
        std::vector<ms> ends;  // of the pictures that were shown, by the clock
        size_t last = 0;       // index of the picture that was seen last
        for (size_t i = 0; i < program_.size(); ++i) {
            const Picture& picture = program_[i];
            const ms duration = picture.Duration();
            // `shown` is how long the picture has been on the screen, and `at` the time in the video since
            // its start, which stops when the player pauses.
            for (ms shown{}, at{}; shown < picture.lasts;) {
                // The following picture is only known if the video goes on without a seek.
                const bool goesOn = i + 1 < program_.size() && program_[i + 1].start == picture.end;
                const SeenPattern seen = screen.Show(picture, at, goesOn ? &program_[i + 1] : nullptr);
                // The time of the next draw: at the picture's end, or earlier.
                ms next = picture.lasts;
                if (!drawsOnce || picture.lasts != duration) next = std::min(next, shown + kRedrawn);
                if (picture.hasFields && !picture.IsSecondField(at)) next = std::min(next, duration / 2);
                if (drawsFrames) next = shown + kFrame;
                clock.Advance(next - shown);
                now += next - shown;
                shown = next;
                if (shown < duration) at = shown;
                // `seen` was on the screen until now.
                // Find the latest picture with this pattern. It may be an earlier one than is due, but not
                // for long, and none before the last one that was seen.
                size_t found = i;
                while (found > 0 && !seen.IsOf(program_[found])) --found;
                const bool isInTime =
                    found == i || (seen.IsOf(program_[found]) && now - ends[found] <= kLongestDelay);
                EXPECT_TRUE(isInTime && found >= last)
                    << "picture " << i << " until " << now.count() << " of " << picture.lasts.count()
                    << (picture.hasFields ? " with fields" : "") << ": shown is " << found << " after "
                    << last;
                if (!isInTime || found < last) return;
                while (!seen.IsOf(program_[last])) ++last;
            }
            ends.push_back(now);
        }
    }

private:
    /// Adds a picture of this duration with the next pattern.
    void Add(ms lasts, bool hasFields) {
        program_.push_back({int(count_++ % kPatterns), hasFields, next_, next_ + lasts, lasts});
        next_ += lasts;
    }

    std::mt19937 random_;
    uint32_t count_ = 0;
    ms next_{};
    std::vector<Picture> program_;
};

template <typename Kind>
std::unique_ptr<Screen> Make(const sim::Chip& chip, const Settings& settings, const Habits& habits) {
    return std::make_unique<Kind>(chip, settings, habits);
}

constexpr std::array kChips{sim::kChip130, sim::kChip120, sim::kChip141, sim::kChip146, sim::kChip125};
constexpr std::array<std::pair<const char*, decltype(&Make<Window9>)>, 4> kScreens{
    {{"a window (Direct3D 9)", &Make<Window9>},
     {"a composed frame", &Make<Composed9>},
     {"an overlay", &Make<Overlay9>},
     {"a window (Direct3D 11)", &Make<Window11>}}};

/// MMD_SHOWS sets the number of random programmes, or the range of their seeds, as in 100-200.
TEST(DisplayedPictures, AppearInOrderAndWithoutLongDelays) {
    const char* const wanted = std::getenv("MMD_SHOWS");
    uint32_t seed = 0, end = 20;
    // Of a single number, `sscanf` only sets `seed`. It's the end then, and the first seed is 0.
    if (wanted && std::sscanf(wanted, "%u-%u", &seed, &end) != 2) end = std::exchange(seed, 0);
    for (; seed < end; ++seed) {
        Show show(seed);
        // The seed also chooses the interface, the GPU, the features and the player's habits.
        const auto& [name, make] = kScreens[size_t(show.Pick(kScreens.size()))];
        const sim::Chip& chip = kChips[size_t(show.Pick(kChips.size()))];
        const FeatureSet& wishes = kFeatureSets[size_t(show.Pick(kFeatureSets.size()))];
        const bool isDeep = show.Pick(4) == 0 && make != &Make<Overlay9>;
        const Habits habits{.tellsTimes = show.Pick(3) != 0,
                            .hasOneSurface = show.Pick(3) == 0,
                            .handsNext = show.Pick(2) == 0,
                            .format = isDeep ? sim::kP010 : sim::kNv12};
        // Only these two interfaces take the end of a picture. Without it, the library can't know how long
        // the picture stays, and the player has to draw it again.
        const bool tellsEnds = habits.tellsTimes && (make == &Make<Window9> || make == &Make<Composed9>),
                   drawsFrames = show.Pick(3) == 0, drawsOnce = show.Pick(2) == 0 && tellsEnds;
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << ": " << name << " on " << chip.family << " with " << wishes.name
                     << (habits.tellsTimes ? "" : ", without times")
                     << (habits.hasOneSurface ? ", in one surface" : "")
                     << (habits.handsNext ? ", with the next one" : "") << (isDeep ? ", ten bits" : "")
                     << (drawsFrames ? ", frame by frame"
                         : drawsOnce ? ", drawn once"
                                     : ""));
        show.Run(*make(chip, wishes.settings, habits), drawsFrames, drawsOnce);
    }
}

/// How a player with a ring of surfaces describes its pictures to the library.
struct RingHabits {
    /// The frame's position in the video, a count of the frames that were shown, or always 0.
    enum class Number : uint8_t { FilmsTime, Shown, None };

    int surfaces = 8;  ///< in the ring
    int frames = 1;    ///< output frames for each `pictures` pictures
    int pictures = 1;
    uint32_t conversion = 0;  ///< frame rate conversion of Direct3D 11, by its number; 0: none
    bool hasFields = false;
    Number number{};         ///< what the application passes as the frame's number
    bool countsOn = false;   ///< the output index changes also while a picture is repeated
    bool isDecoded = false;  ///< by the GPU; and pictures come without neighbours
    /// shifts the change of pictures against the output index, in 1/`frames` of a picture
    int early = 0;

    int PictureAt(int frame) const { return (frame * pictures + early) / frames; }
    /// Interpolated frames and fields have numbers of their own. Repeated frames have that of their picture:
    /// the first frame in which it's due.
    int NumberOf(int frame) const {
        return conversion != 0 || hasFields ? frame : (PictureAt(frame) * frames + pictures - 1) / pictures;
    }
    bool TellsTime() const { return number == Number::FilmsTime; }
};

/// Plays on Direct3D 11. Passes as many past and future pictures as the library asks for, as far as the ring
/// has space.
class RingPlayer {
public:
    using Table = DxxFunctionTable;

    RingPlayer(const sim::Chip& chip, const Settings& settings, const RingHabits& habits)
        : habits_(habits),
          bed_({.chip = chip, .settings = settings}),
          composer_(device_,
                    {.frameFormat = habits.hasFields,
                     .inputWidth = kWidth,
                     .inputHeight = kHeight,
                     .outputRate = {50, 1}},
                    habits.conversion) {
        // Asks how many past and future pictures the conversion wants.
        if (!habits.isDecoded)
            device_.Call(&Table::GetRateConversion, &composer_.enumerator, habits.conversion, &asked_);
        composer_.Set(&Table::SetAutoProcessing, 0u, 1);  // lets the library improve the pictures
        composer_.Set(&Table::SetFrameFormat, 0u, uint32_t{habits.hasFields});
        for (int i = 0; i < habits.surfaces; ++i) {
            surfaces_.push_back(
                device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12}));
            views_.push_back(composer_.Input(surfaces_.back()));
        }
        held_.resize(surfaces_.size(), -1);
        screen_ = device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        output_ = composer_.Output(screen_);
        bed_.gpu.Watch([this](const sim::ProgramStart&) { ++programs; });
    }
    /// Pictures that follow each other have different patterns.
    static int PatternOf(int picture) { return picture * 23 % kPatterns; }

    /// `known`: the last picture that the player has decoded. `frame` counts from the beginning of the video.
    SeenPattern Show(int frame, int known = std::numeric_limits<int>::max()) {
        using enum RingHabits::Number;
        // The ring limits how many neighbours there can be. Next pictures come first.
        const int picture = habits_.PictureAt(frame), room = habits_.surfaces - 1,
                  next = std::min({int(asked_.futureFrames), room, known - picture}),
                  before = std::min({int(asked_.pastFrames), room - next, picture});
        std::vector<const Ticket*> views;
        for (int i = picture - before; i <= picture + next; ++i) views.push_back(Take(i));
        const int index = habits_.countsOn ? shown_ : frame;
        // `views` has the previous pictures, the one that is due, and the next ones.
        const DxxProcessorStream stream{.isEnabled = 1,
                                        .outputIndex = uint32_t(habits_.hasFields ? frame % 2 : index),
                                        .pastFrames = uint32_t(before),
                                        .futureFrames = uint32_t(next),
                                        .past = views.data(),
                                        .input = views[size_t(before)],
                                        .future = views.data() + before + 1};
        programs = 0;
        EXPECT_EQ(composer_.Blit(output_, std::span(&stream, 1),
                                 uint32_t(habits_.number == FilmsTime ? habits_.NumberOf(frame)
                                          : habits_.number == Shown   ? shown_
                                                                      : 0)),
                  0u);
        ++shown_;
        device_.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, device_.Library());
        return PatternSeenOn(device_.View(screen_));
    }
    /// The pixels of the last frame.
    std::vector<std::byte> Read() {
        std::vector<std::byte> picture;
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::copy(device_.View(screen_).Row(0, y), std::back_inserter(picture));
        return picture;
    }

    int programs = 0;  ///< programs that the GPU ran for the last frame

private:
    /// Returns the view of the picture's surface in the ring, and draws the picture if another one is there.
    const Ticket* Take(int picture) {
        const size_t place = size_t(picture) % surfaces_.size();
        if (std::exchange(held_[place], picture) == picture) return views_[place];
        if (habits_.isDecoded) {
            // Mark the surface as the decoder would. These pictures all have one pattern, which moves.
            auto& surface = *FindAt<DxxVideoSurface>(device_.PlaceOf(surfaces_[place].resource));
            PictureRecordOf(surface)[kDecodedByte] = std::byte{1};
            surface.MarkWritten();
            Paint(device_, surfaces_[place], /*pattern=*/0, /*moved=*/4 * uint32_t(picture));
        } else {
            Paint(device_, surfaces_[place], PatternOf(picture));
        }
        return views_[place];
    }

    const RingHabits habits_;
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    sim::StreamComposer composer_;
    DxxRateConversion asked_;
    std::vector<sim::SurfaceHandle> surfaces_;
    std::vector<const Ticket*> views_;
    std::vector<int> held_;  ///< the picture in each surface; -1: none
    sim::SurfaceHandle screen_;
    const Ticket* output_ = nullptr;
    int shown_ = 0;  ///< frames so far
};

/// Plays a video from a ring of surfaces, with random pauses, loops and seeks.
class RingShow {
public:
    /// `isSmooth`: the library interpolates frames between the pictures.
    RingShow(RingPlayer& player, const RingHabits& habits, bool isSmooth, std::mt19937& random)
        : player_(player), habits_(habits), isSmooth_(isSmooth), random_(random) {}

    void Run() {
        constexpr int kMoments = 6;
        constexpr int kSeek = 60, kLength = 1000;  // shortest seek, and how much longer it may be, in frames
        frame_ = 2 * kMoments * kLength;           // far enough from the beginning for all seeks back
        for (int moment = 0; moment < kMoments && !testing::Test::HasFailure(); ++moment) {
            // Each moment plays some frames, then pauses, begins a loop or seeks.
            const int begin = frame_;
            const double playing = Play(6 + Pick(20), /*step=*/1);
            const int round =  // frames until the ring's first surface is used again
                habits_.surfaces * habits_.frames;
            switch (Pick(4)) {
                case 0: {
                    // The first frame is still new, and the others repeat it.
                    Play(1, /*step=*/0);
                    changes_ = 0;
                    // A repeated frame may take at most one program more than a new one.
                    const double paused = Play(4 + Pick(20), /*step=*/0);
                    // Delayed features may still change the frame a few times after the pause begins.
                    EXPECT_LE(changes_, 3) << "frame " << due_.size();
                    EXPECT_LE(paused, playing + 1) << "programs, until frame " << due_.size();
                    break;
                }
                case 1:  // a loop
                    // Its last pictures may still be shown when its first ones are due again, so `Judge` must
                    // not treat it as a seek. Only a player that passes no time needs the tolerance of one.
                    frame_ = begin;
                    if (!habits_.TellsTime()) jump_ = due_.size();
                    break;
                case 2:  // a seek by whole rounds of the ring, so that the same surfaces are next
                    frame_ += round * (kSeek / round + 1 + Pick(4));
                    jump_ = due_.size();
                    break;
                default: frame_ += (Pick(2) == 0 ? 1 : -1) * (kSeek + Pick(kLength)); jump_ = due_.size();
            }
        }
    }

private:
    int Pick(int count) { return int(random_() % uint32_t(count)); }

    /// Shows `frames` frames, each `step` after the one before. Returns the mean number of programs that the
    /// GPU ran for a frame.
    double Play(int frames, int step) {
        int programs = 0;
        for (int i = 0; i < frames && !testing::Test::HasFailure(); ++i, frame_ += step) {
            clock_.Advance(kFrame);
            due_.push_back(habits_.PictureAt(frame_));
            Judge(player_.Show(frame_));
            programs += player_.programs;
            std::vector<std::byte> shown = player_.Read();
            changes_ += shown != std::exchange(shown_, shown);
        }
        return double(programs) / frames;
    }
    /// Expects that the frame shows a picture that was due recently, and none from before the last one that
    /// was seen or before the last seek.
    void Judge(const SeenPattern& seen) {
        constexpr size_t kLongestDelay = 21;  // frames of 20 ms: 420 ms, as in `Show::Run`
        // Whether it's this picture, or lies between this one and the next one: then each block that can be
        // told is like that of one of them.
        const auto isSeen = [&](int picture) {
            const int one = RingPlayer::PatternOf(picture) + 1,
                      next = isSmooth_ ? RingPlayer::PatternOf(picture + 1) + 1 : one;
            return ((one ^ seen.bits) & (next ^ seen.bits) & seen.sure) == 0;
        };
        size_t found = due_.size() - 1;
        while (found > 0 && !isSeen(due_[found])) --found;
        const bool isRight = found >= std::max(jump_, last_) && due_.size() - found <= kLongestDelay;
        // Without the video's time, the library can't recognise a seek at once.
        EXPECT_TRUE(isRight || (!habits_.TellsTime() && due_.size() - jump_ <= kLongestDelay))
            << "frame " << due_.size() - 1 << " of picture " << due_.back() << ": shown is that of frame "
            << found << " after " << last_ << ", and the last jump was at " << jump_;
        // A picture may have been due in several frames: the first of them counts.
        if (isRight) last_ = found;
        while (last_ > 0 && due_[last_ - 1] == due_[last_]) --last_;
    }

    RingPlayer& player_;
    const RingHabits& habits_;
    const bool isSmooth_;
    std::mt19937& random_;
    platform::ManualClock clock_;
    int frame_ = 0, changes_ = 0;  // frame of the video; how often the shown pixels have changed
    std::vector<int> due_;         ///< the picture that was due in each frame
    size_t last_ = 0, jump_ = 0;   ///< indexes in `due_`: the last one that was seen, the first after a seek
    std::vector<std::byte> shown_;
};

/// MMD_RINGS sets the number of random players, or the range of their seeds.
TEST(DisplayedPictures, StayInOrderWhenPlayersReuseARingOfSurfaces) {
    using enum RingHabits::Number;
    // Five interpolated or repeated frames for two pictures, two interpolated frames for one, progressive
    // video at its own rate, and both fields of interlaced video.
    constexpr std::array<RingHabits, 5> kRates{{{.frames = 5, .pictures = 2, .conversion = 1},
                                                {.frames = 5, .pictures = 2},
                                                {.frames = 2, .conversion = 2},
                                                {},
                                                {.frames = 2, .hasFields = true}}};
    const char* const wanted = std::getenv("MMD_RINGS");
    uint32_t seed = 0, end = 20;
    // Of a single number, `sscanf` only sets `seed`. It's the end then, and the first seed is 0.
    if (wanted && std::sscanf(wanted, "%u-%u", &seed, &end) != 2) end = std::exchange(seed, 0);
    for (; seed < end && !HasFailure(); ++seed) {
        std::mt19937 random(seed);
        const auto pick = [&](size_t count) { return random() % count; };
        const sim::Chip& chip = kChips[pick(kChips.size())];
        const FeatureSet& wishes = kFeatureSets[pick(kFeatureSets.size())];
        RingHabits habits = kRates[pick(kRates.size())];
        habits.surfaces = 4 + int(pick(9));
        // Without neighbours, only the frame's number shows that a picture is repeated.
        const bool hasToTell = habits.conversion == 0 && habits.pictures > 1;
        habits.number = hasToTell ? FilmsTime : std::array{FilmsTime, Shown, None}[pick(3)];
        habits.countsOn = pick(2) == 0;
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << ": " << chip.family << " with " << wishes.name << ", "
                     << habits.frames << " for " << habits.pictures
                     << (habits.hasFields ? " with fields" : "") << " in " << habits.surfaces
                     << (habits.number == FilmsTime ? " by the film's time"
                         : habits.number == Shown   ? ", counted"
                                                    : ", not counted")
                     << (habits.countsOn ? ", with other phases" : ""));
        RingPlayer player(chip, wishes.settings, habits);
        // Frames are only interpolated if both the application and the user want it (`kFeatureSets[2]`).
        RingShow(player, habits, habits.conversion != 0 && &wishes == &kFeatureSets[2], random).Run();
    }
}

/// Browsers play like this. After a seek, pictures may change earlier than the output index says.
TEST(DisplayedPictures, MoveInEachFrameWhenTheFrameRateIsConverted) {
    constexpr int kSeeks = 3, kFirst = 16, kFrames = 40;  // after a seek, conversion starts within 16 frames
    std::mt19937 random;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141})
        for (const int early : {0, 1})
            for (const RingHabits& habits :
                 {RingHabits{.frames = 5, .pictures = 2, .conversion = 1, .isDecoded = true, .early = early},
                  RingHabits{.frames = 2, .conversion = 2, .isDecoded = true, .early = early}}) {
                platform::ManualClock clock;
                RingPlayer player(chip, kFeatureSets[2].settings, habits);  // with frame rate conversion
                for (int seek = 0; seek < kSeeks; ++seek) {
                    const int begin = int(random() % 10'000);
                    std::vector<std::byte> last;
                    int moved = 0;
                    for (int i = 0; i < kFrames; ++i) {
                        clock.Advance(kFrame);
                        player.Show(begin + i);
                        std::vector<std::byte> shown = player.Read();
                        // A frame that equals the one before would be seen as a judder.
                        moved += i >= kFirst && shown != last;
                        last = std::move(shown);
                    }
                    EXPECT_EQ(moved, kFrames - kFirst)
                        << chip.family << ", " << habits.frames << " for " << habits.pictures << ", " << early
                        << " early, from frame " << begin;
                }
            }
}

/// Features delay pictures, so the last ones of a loop may be shown when the first ones are due again. They
/// must not be skipped.
TEST(DisplayedPictures, OfALoopAreNotSkipped) {
    constexpr int kPictures = 8, kRounds = 4;
    constexpr ms kDuration{40};
    for (const sim::Chip& chip : kChips)
        for (const auto& [name, make] : kScreens)
            for (const FeatureSet& wishes : kFeatureSets) {
                platform::ManualClock clock;
                const std::unique_ptr<Screen> screen = make(chip, wishes.settings, {});
                std::array<int, kPictures> shown{};
                // Play the loop four times, and count how often each of its pictures is seen.
                for (int i = 0; i < kPictures * kRounds; ++i) {
                    const int at = i % kPictures;
                    clock.Advance(kDuration);
                    const SeenPattern seen = screen->Show(
                        {.pattern = 3 * at, .start = at * kDuration, .end = (at + 1) * kDuration}, ms(0));
                    for (int other = 0; other < kPictures; ++other)
                        shown[size_t(other)] += seen.IsOf({.pattern = 3 * other});
                }
                for (int i = 0; i < kPictures; ++i)
                    // The delay may hide the end of the last round.
                    EXPECT_GE(shown[size_t(i)], kRounds - 1) << "picture " << i << ": " << name << " on "
                                                             << chip.family << " with " << wishes.name;
            }
}

TEST(DisplayedPictures, NeverGoBackWhenInterlacedVideoTurnsProgressive) {
    constexpr int kPictures = 20, kFirstWhole = 8, kLastWhole = 10;  // these pictures are progressive
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130})
        for (const auto& [name, make] : kScreens)
            for (const FeatureSet& wishes : kFeatureSets)
                for (const uint32_t format : {sim::kNv12, sim::kP010}) {
                    if (format != sim::kNv12 && make == &Make<Overlay9>) continue;
                    SCOPED_TRACE(testing::Message() << name << " on " << chip.family << " with "
                                                    << wishes.name << ' ' << format);
                    platform::ManualClock clock;
                    const std::unique_ptr<Screen> screen = make(chip, wishes.settings, {.format = format});
                    int last = 0;
                    for (int field = 0; field < 2 * kPictures; ++field) {
                        const int picture = field / 2;
                        clock.Advance(kFrame);
                        const SeenPattern seen =
                            screen->Show({.pattern = picture,
                                          .hasFields = picture < kFirstWhole || picture > kLastWhole,
                                          .start = 2 * picture * kFrame,
                                          .end = 2 * (picture + 1) * kFrame},
                                         field % 2 * kFrame);
                        // Find the latest picture with this pattern. It may be an earlier one than is due.
                        int shown = picture;
                        while (shown > 0 && !seen.IsOf({.pattern = shown})) --shown;
                        EXPECT_GE(shown, last) << "field " << field;
                        last = shown;
                    }
                }
}

/// Two players share a processor, and their times continue as if they showed one video. The library delays
/// pictures, but after a change of players it must not show one of the other player.
TEST(DisplayedPictures, AreNeverThoseOfAnotherPlayerWithTheSameProcessor) {
    platform::ManualClock clock;
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::Clip clip = sim::OpenClip("hevc_main10.hevc");
    std::array<sim::ClipPlayer, 2> players{{{device, clip}, {device, clip}}};
    // the second player is at another position of the video
    for (int i = 0; i < 10; ++i) ASSERT_EQ(players[1].DecodeNext(), 0u);
    const auto width = clip.pictures[0].shownWidth, height = clip.pictures[0].shownHeight;
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = width, .height = height, .format = sim::kXrgb8888});
    sim::VideoBlitter blitter(device, screen);
    const HostRect whole{0, 0, int(width), int(height)};
    for (int i = 0; i < 12; ++i) {
        // The players change after every three pictures.
        sim::ClipPlayer& player = players[size_t(i / 3 % 2)];
        const sim::Clip::Picture& picture = player.Next();
        const sim::SurfaceHandle surface = player.NextTarget();
        ASSERT_EQ(player.DecodeNext(), 0u);
        clock.Advance(kFrame);
        const int64_t duration = kFrame.count() * kTicksPerMs, now = i * duration;
        const HostVideoSample sample{.startTime = now,
                                     .endTime = now + duration,
                                     .format = uint32_t(HostSampleFormat::Progressive),
                                     .resource = surface.resource,
                                     .subresource = surface.subresource,
                                     .source = whole,
                                     .destination = whole};
        ASSERT_EQ(blitter.Blit({sample}, {.targetTime = now, .target = whole}), 0u);
        if (i % 3 != 0) continue;
        // The first picture after a change of players must be the player's own: its luma is compared.
        const sim::Frame frame = player.Read(picture);
        const auto seen = device.View(screen);
        double difference = 0;
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) {
                // Luma of BT.601 in studio range from blue, green and red. The decoded samples have ten bits.
                const auto part = [&](size_t color) { return double(seen.Row(0, y)[4 * x + color]); };
                const double luma = 16 + 0.098 * part(0) + 0.504 * part(1) + 0.257 * part(2);
                difference += std::abs(luma - frame.planes[0][size_t(y) * width + x] / 4.0);
            }
        EXPECT_LT(difference / width / height, 2) << "blit " << i;
    }
}

}  // namespace
}  // namespace mmd::shows_test
