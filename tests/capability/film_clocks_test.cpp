#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <random>
#include <utility>
#include <vector>

#include "capability/engine/deinterlacing.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/event_records.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "power/event_dispatcher.h"
#include "power/frame_rate_tracker.h"
#include "services/bytes.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"

// Each video must get the clocks that it needs, from the first picture after any pause on, and keep its
// features.

namespace mmd::film_clocks_test {
namespace {

using std::chrono::seconds;

/// The interface with which an application shows its videos: a blit for each, or several composed into a
/// frame.
enum class Way { Plain, Composed, Direct3D11 };

struct Film {
    uint32_t width = 1920, height = 1080;
    uint32_t rate = 60;      ///< pictures a second
    bool hasFields = false;  ///< interlaced

    uint64_t Area() const { return uint64_t{width} * height; }
};

/// In MHz.
struct Clocks {
    double engine = 0, memory = 0;

    bool operator==(const Clocks&) const = default;
};

using Features = std::array<uint32_t, kVqFeatureCount>;  ///< the mode of each feature; 0: off

/// The number of features that change pictures. Bob deinterlacing doesn't count.
uint32_t CountRunning(const Features& features) {
    using enum VqFeature;
    uint32_t count = (features[static_cast<size_t>(Deinterlace)] & kAdaptiveDeinterlacing) != 0;
    for (const VqFeature feature :
         {Denoise, DetailEnhance, ColorVibrance, DynamicContrast, FleshtoneEnhance, MosquitoNR, DeBlock,
          FrameRateConv, CameraShake, FalseContour, SuperRes, ColorStretch}) {
        count += features[static_cast<size_t>(feature)] != 0;
    }
    return count;
}

/// A computer whose applications show videos, with a driver that records the clocks that each device
/// requests.
class FilmComputer {
public:
    FilmComputer(const sim::HostDescription& description, Way way)
        : bed_(description), way_(way), description_(description) {}

    /// Opens a device on which an application shows videos.
    GpuDevice& OpenDevice() {
        if (way_ == Way::Direct3D11)
            return *devices_.emplace_back(bed_.OpenDx11().Library());
        else
            return *devices_.emplace_back(bed_.OpenDx9().Library());
    }

    /// Decodes a picture of a registered stream.
    void Decode(GpuDevice& device, uint32_t stream) {
        device.Get<FrameRateTracker>().CountFrame();
        QualityOf(device).NoteDecodedPicture(device, stream);
        Settle(device);
    }

    /// Shows a picture with `count` of these videos.
    void Show(GpuDevice& device, const Film& film, uint32_t count = 1) {
        const PictureDescription picture{film.width, film.height, SurfaceFormat::NV12};
        constexpr uint32_t kFiveFields = 64;  // the best method of deinterlacing
        const uint32_t deinterlacing = film.hasFields ? kFiveFields : 0;
        QualityManager& manager = QualityOf(device);
        if (way_ == Way::Direct3D11) {
            Dx11StreamDescriptor shown;
            shown.enabledCount = shown.streamTotal = count;
            std::fill_n(shown.streams.begin(), count,
                        Dx11StreamDescriptor::Stream{.isEnabled = true,
                                                     .source = {0, 0, float(film.width), float(film.height)},
                                                     .format = picture.format,
                                                     .deinterlaceMode = deinterlacing,
                                                     .isInterlaced = film.hasFields,
                                                     .isAutomatic = true});  // the library may improve it
            manager.SetStreamInfoDX11(device, shown);
        } else {
            StreamDescriptor shown{.deinterlaceMode = deinterlacing, .main = picture, .streamCount = count};
            std::fill_n(shown.streams.begin(), count, picture);
            shown.isShown = way_ == Way::Plain;
            manager.SetStreamInfoDX9(device, shown);
            const auto area = static_cast<float>(film.Area());
            if (way_ == Way::Composed)
                manager.SetStreamInfoPCOM(device, {.usesPcom = true,  // the GPU composes frames
                                                   .isInterlaced = film.hasFields,
                                                   .mainArea = area,
                                                   .substreamArea = area * static_cast<float>(count - 1),
                                                   .mainTarget = 1920 * 1080,
                                                   .substreamTarget = 1920 * 1080});
        }
        Settle(device);
    }

    Features FeaturesOf(GpuDevice& device) const {
        Features features{};
        for (size_t i = 0; i < features.size(); ++i)
            features[i] = QualityOf(device).QueryCurrent(static_cast<VqFeature>(i));
        return features;
    }

    /// The driver grants the highest clocks that any device requests.
    Clocks Given() {
        for (GpuDevice* const device : devices_) Settle(*device);
        // Finds the newest request of each device for the graphics engine, among messages about all engines.
        constexpr uint32_t kEngineMessage = 0x00400160, kGraphics = 0, kClockRequest = 1;
        constexpr size_t kEngine = 36, kKind = 40, kEngineClock = 52, kMemoryClock = 56;  // offsets
        constexpr double kUnitsPerMHz = 100;
        for (const sim::EscapeCall& escape : bed_.journal.escapes) {
            if (escape.command != kEngineMessage || At<uint32_t>(escape.input, kEngine) != kGraphics ||
                At<uint32_t>(escape.input, kKind) != kClockRequest) {
                continue;
            }
            requested_[escape.extras.stream] = {At<uint32_t>(escape.input, kEngineClock) / kUnitsPerMHz,
                                                At<uint32_t>(escape.input, kMemoryClock) / kUnitsPerMHz};
        }
        bed_.journal.escapes.clear();
        bed_.journal.calls.clear();
        Clocks given;
        for (const auto& [stream, clocks] : requested_)
            given = {std::max(given.engine, clocks.engine), std::max(given.memory, clocks.memory)};
        return given;
    }

    /// The least clocks for these videos: displays and pictures are read and written, and each feature
    /// processes each pixel. The videos share one display.
    Clocks CostOf(const std::vector<std::pair<Film, Features>>& films) const {
        constexpr double kDisplay = 1920 * 1080;  // pixels
        // All of these are per second. Displays read four bytes for each pixel, 60 times a second.
        double bytes = 4 * kDisplay * 60 * static_cast<double>(description_.displays.size());
        double cycles = 0, shown = 0;  // of the shader units; pixels that are drawn on the display
        for (const auto& [film, features] : films) {
            const double pixels = static_cast<double>(film.Area()) * film.rate;
            bytes += 1.5 * 2 * pixels;  // NV12 has 1.5 bytes for each pixel, which are written and read
            cycles += pixels * CountRunning(features);
            shown = std::max(shown, kDisplay * film.rate);
        }
        // Clocks in MHz, up to the GPU's highest ones. Memory transfers data twice in a cycle.
        const sim::Clocks& highest = description_.clocks;
        return {std::min((cycles + shown) / highest.units / 1e6, double(highest.engine)),
                std::min((bytes + 4 * shown) / (description_.memoryBusBits / 8 * 2) / 1e6,
                         double(highest.memory))};
    }

    /// Sends an event of the host, whose record has these 32-bit values at these offsets.
    void Post(GpuDevice& device, uint32_t event, std::initializer_list<std::pair<size_t, uint32_t>> words) {
        std::array<std::byte, 1024> data{};
        for (const auto& [offset, word] : words) std::memcpy(&data[offset], &word, sizeof(word));
        bed_.Entries().PostEvent(&device, event, data.data());
        Settle(device);
    }
    void SetDisplays(GpuDevice& device, uint32_t count) {
        description_.displays.assign(count, {1920, 1080, 32, 60, false});
        bed_.ConnectDisplays(description_.displays);
        Post(device, HostEvent::Displays, {{/*offset=*/4, count}});
    }
    /// The user switches a row of the control panel on or off, if the panel has it.
    void Choose(GpuDevice& device, const char* row, bool isOn) {
        if (!bed_.driver.FindFeature(row)) return;
        bed_.driver.Choose(row, {.isOn = isOn});
        Post(device, HostEvent::VideoSettings, {});
    }

    /// Waits until events and requests of the device are handled.
    void Settle(GpuDevice& device) {
        DispatcherOf(device).HandleQueuedEvents(device);
        PoolOf(device)->Flush(WorkerKind::CapabilityRequests, &device);
    }

    platform::ManualClock clock;

private:
    sim::Testbed bed_;
    const Way way_;
    sim::HostDescription description_;
    std::vector<GpuDevice*> devices_;
    std::map<sim::HostHandle, Clocks> requested_;  ///< the newest request of each device
};

struct Gpu {
    sim::Chip chip;
    bool isSlow = false;        ///< has low clocks and few units
    bool asksForClocks = true;  ///< other GPUs choose their clocks automatically
};
constexpr bool kSlow = true, kFast = false, kChoosesItsClocks = false;
/// GPUs by family and revision. Each family has several kinds, which differ by their revision.
constexpr Gpu kGpus[] = {
    // Older ones, whose features are selected by use cases: a table of what may run at the same time.
    {sim::ChipFor(120, 20)},
    {sim::ChipFor(125, 1)},
    {sim::ChipFor(130, 20)},
    {sim::ChipFor(130, 60)},
    {sim::ChipFor(135, 1)},
    // Newer ones, whose features are selected by their memory bandwidth. In the families 130 and 135, these
    // are the revisions from 80 and from 97 on.
    {sim::kChip130},
    {sim::kChip130, kSlow},
    {sim::ChipFor(130, 110)},
    {sim::ChipFor(130, 110), kSlow},
    {sim::kChip135},
    {sim::ChipFor(135, 110)},
    {sim::kChip141},
    {sim::kChip141, kSlow},
    {sim::kChip142},
    {sim::ChipFor(142, 110), kSlow},
    {sim::kChip143, kFast, kChoosesItsClocks},
    {sim::kChip146, kFast, kChoosesItsClocks},
};

sim::HostDescription ComputerWith(const Gpu& gpu) {
    sim::HostDescription description{.chip = gpu.chip};
    if (gpu.isSlow) {
        description.clocks = {.engine = 400, .memory = 800, .units = 4};
        description.memoryBusBits = 64;
        description.memoryChannels = 2;
    }
    return description;
}

/// MMD_FILM_HOURS sets how many hours a test day lasts, and adds more videos.
int Hours() {
    const char* const hours = std::getenv("MMD_FILM_HOURS");
    return hours ? std::atoi(hours) : 0;
}

/// A video on a device of its own.
struct Screening {
    Screening(FilmComputer& theComputer, GpuDevice& theDevice, const Film& theFilm, uint32_t theStream)
        : computer(theComputer), device(theDevice), film(theFilm), stream(theStream) {
        QualityOf(device).RegisterDecodeStream(
            device, {.width = film.width, .height = film.height, .codec = CodecFlag::H264}, stream);
        computer.Settle(device);
    }
    Screening(const Screening&) = delete;
    Screening& operator=(const Screening&) = delete;
    ~Screening() { QualityOf(device).UnregisterDecodeStream(device, stream); }

    /// Decodes and shows so many pictures at the video's rate.
    void Play(int pictures, const std::function<void()>& onEach = {}) {
        for (int i = 0; i < pictures; ++i) {
            computer.clock.Advance(platform::ms(1000 / film.rate));
            computer.Decode(device, stream);
            computer.Show(device, film);
            if (onEach) onEach();
        }
    }

    FilmComputer& computer;
    GpuDevice& device;
    const Film film;
    const uint32_t stream;
};

/// Fails if either clock is lower than the video needs.
void ExpectAtLeast(const Clocks& given, const Clocks& cost) {
    EXPECT_GE(given.engine, cost.engine);
    EXPECT_GE(given.memory, cost.memory);
}

TEST(GpuClocks, SufficeFromTheFirstPictureAndDropAfterTheLast) {
    std::vector<Film> films{{.rate = 24}, {.rate = 60}, {.rate = 25, .hasFields = true}};
    if (Hours() != 0) {
        films.clear();
        for (const uint32_t rate : {15, 24, 25, 30, 48, 50, 60})
            for (const auto& [width, height] :
                 {std::pair{720u, 576u}, {1280, 720}, {1920, 1080}, {3840, 2160}})
                for (const bool hasFields : {false, true})
                    if (!hasFields || (rate <= 30 && height <= 1080))
                        films.push_back({width, height, rate, hasFields});
    }
    for (const Gpu& gpu : kGpus) {
        for (const Way way : {Way::Plain, Way::Composed, Way::Direct3D11}) {
            for (const Film& film : films) {
                SCOPED_TRACE(testing::Message()
                             << gpu.chip.family << '.' << gpu.chip.revision << (gpu.isSlow ? " slow" : "")
                             << ", way " << static_cast<int>(way) << ": " << film.width << " x "
                             << film.height << " at " << film.rate << (film.hasFields ? " with fields" : ""));
                FilmComputer computer(ComputerWith(gpu), way);
                GpuDevice& device = computer.OpenDevice();
                QualityOf(device).AddVideoProcessor();  // clocks are only requested while there is one
                Clocks playing;
                {
                    Screening screening(computer, device, film, 1);
                    screening.Play(60);  // pictures, until the library knows the frame rate
                    const Features look = computer.FeaturesOf(device);
                    playing = computer.Given();
                    if (gpu.asksForClocks) ExpectAtLeast(playing, computer.CostOf({{film, look}}));
                    const auto expectAsBefore = [&] {
                        ASSERT_EQ(computer.FeaturesOf(device), look);
                        ASSERT_EQ(computer.Given(), playing);
                    };
                    // After 2 seconds without a picture the clocks drop, after 30 the decoder counts as idle.
                    for (const auto pause : {seconds(3), seconds(40)}) {
                        computer.clock.Advance(pause);
                        EXPECT_EQ(computer.Given(), Clocks{});
                        screening.Play(45, expectAsBefore);
                    }
                    // During a seek, the player decodes pictures faster than in real time, and shows none.
                    for (int i = 0; i < 100; ++i) {
                        computer.clock.Advance(platform::ms(3));
                        computer.Decode(device, 1);
                    }
                    screening.Play(45, expectAsBefore);
                    if (testing::Test::HasFatalFailure()) return;
                }
                // The stream has ended. A last picture needs no higher clocks, and later there are no
                // requests.
                computer.Show(device, film);
                const Clocks ended = computer.Given();
                EXPECT_LE(ended.engine, playing.engine);
                EXPECT_LE(ended.memory, playing.memory);
                computer.clock.Advance(seconds(3));
                EXPECT_EQ(computer.Given(), Clocks{});
                QualityOf(device).RemoveVideoProcessor();
            }
        }
    }
}

/// Eight videos in a window have the same features as one, also after the window was minimised.
TEST(GpuClocks, RiseWithTheNumberOfVideosInAWindow) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 60), sim::kChip130, sim::kChip135, sim::kChip142}) {
        for (const Way way : {Way::Composed, Way::Direct3D11}) {
            SCOPED_TRACE(testing::Message() << chip.family << '.' << chip.revision << ", way " << int(way));
            FilmComputer computer({.chip = chip}, way);
            GpuDevice& device = computer.OpenDevice();
            QualityOf(device).AddVideoProcessor();
            const Film film;
            std::vector<std::unique_ptr<Screening>> films;
            // Decodes and shows a picture of all videos, and returns the clocks that the driver grants.
            const auto show = [&] {
                computer.clock.Advance(platform::ms(16));
                for (const auto& each : films) computer.Decode(device, each->stream);
                computer.Show(device, film, static_cast<uint32_t>(films.size()));
                return computer.Given();
            };
            // More videos need more clocks, and run the same number of features. After a pause of 12 seconds,
            // which drops the clocks, the same clocks are requested again.
            Clocks before;
            Features look{};
            for (const uint32_t count : {1u, 2u, 8u}) {
                while (films.size() < count)
                    films.push_back(std::make_unique<Screening>(computer, device, film, films.size() + 1));
                const Clocks now = show();
                if (count == 1) look = computer.FeaturesOf(device);
                EXPECT_GT(now.memory, before.memory) << count;
                EXPECT_GE(now.engine, before.engine) << count;
                ExpectAtLeast(now, computer.CostOf({count, {film, look}}));
                EXPECT_EQ(CountRunning(computer.FeaturesOf(device)), CountRunning(look)) << count;
                computer.clock.Advance(seconds(12));
                EXPECT_EQ(computer.Given(), Clocks{});
                EXPECT_EQ(show(), now);
                before = now;
            }
        }
    }
}

/// Players start, stop, pause and resume, while displays change, the computer switches to battery, and the
/// user changes settings.
TEST(GpuClocks, SufficeWhilePlayersDisplaysAndPowerChangeAtRandom) {
    const std::chrono::minutes day{Hours() != 0 ? 60 * Hours() : 10};  // that pass on each simulated computer
    constexpr Film kFilms[] = {
        {.rate = 24},    {}, {.rate = 25, .hasFields = true}, {720, 576, 25, true}, {1280, 720, 50},
        {3840, 2160, 30}};
    int64_t pictures = 0;
    for (const Gpu& gpu : kGpus) {
        if (!gpu.asksForClocks) continue;
        for (const Way way : {Way::Plain, Way::Composed, Way::Direct3D11}) {
            SCOPED_TRACE(testing::Message() << gpu.chip.family << '.' << gpu.chip.revision
                                            << (gpu.isSlow ? " slow" : "") << ", way " << int(way));
            std::minstd_rand random(static_cast<uint32_t>(gpu.chip.family + gpu.chip.revision));
            const auto choose = [&](size_t count) { return static_cast<size_t>(random() >> 8) % count; };
            // Direct3D 11 devices have adapters of their own, so one is enough there.
            FilmComputer computer(ComputerWith(gpu), way);
            std::vector<GpuDevice*> devices;
            for (int i = 0; i < (way == Way::Direct3D11 ? 1 : 2); ++i) {
                devices.push_back(&computer.OpenDevice());
                QualityOf(*devices[0]).AddVideoProcessor();
            }
            std::vector<std::unique_ptr<Screening>> films;
            uint32_t streams = 0;
            // Shows pictures of all videos, and compares the clocks with what the videos need.
            const auto play = [&](size_t count) {
                for (size_t i = 0; i < count; ++i) {
                    computer.clock.Advance(platform::ms(40));
                    std::vector<std::pair<Film, Features>> shown;
                    for (const auto& film : films) {
                        computer.Decode(film->device, film->stream);
                        computer.Show(film->device, film->film);
                        shown.emplace_back(film->film, computer.FeaturesOf(film->device));
                        ++pictures;
                    }
                    if (!films.empty()) ExpectAtLeast(computer.Given(), computer.CostOf(shown));
                    if (testing::Test::HasFailure()) return;
                }
            };
            const auto end = platform::Ticks() + int64_t{60} * day.count() * platform::kTicksPerSecond;
            while (platform::Ticks() < end && !testing::Test::HasFailure()) {
                GpuDevice& device = *devices[choose(devices.size())];
                switch (choose(9)) {
                    case 0:
                    case 1:  // another video begins, up to three
                        if (films.size() < 3)
                            films.push_back(std::make_unique<Screening>(
                                computer, device, kFilms[choose(std::size(kFilms))], ++streams));
                        break;
                    case 2:  // a video ends
                        if (!films.empty())
                            films.erase(films.begin() + static_cast<ptrdiff_t>(choose(films.size())));
                        break;
                    case 3:  // all videos pause for so long that the clocks drop
                        computer.clock.Advance(seconds(2 + choose(60)));
                        EXPECT_EQ(computer.Given(), Clocks{});
                        break;
                    case 4: {  // the computer goes on battery or back
                        constexpr uint32_t kSavingIsValid = 1, kSavesPower = 2;
                        constexpr size_t kTold = 4, kSaving = 8;  // offsets in the event
                        computer.Post(device, HostEvent::Power,
                                      {{kTold, kSavingIsValid}, {kSaving, choose(2) != 0 ? kSavesPower : 0}});
                        break;
                    }
                    case 5: computer.SetDisplays(device, static_cast<uint32_t>(1 + choose(3))); break;
                    case 6:  // all features on battery, or a preset
                        computer.Choose(device, choose(2) != 0 ? "BSAllFeatures" : "Preset", choose(2) != 0);
                        break;
                    default: play(1 + choose(50));
                }
            }
            // In the end no video plays, so no clocks are requested.
            films.clear();
            computer.clock.Advance(seconds(2));
            EXPECT_EQ(computer.Given(), Clocks{});
            if (testing::Test::HasFailure()) return;
        }
    }
    RecordProperty("pictures", std::to_string(pictures));
}

}  // namespace
}  // namespace mmd::film_clocks_test
