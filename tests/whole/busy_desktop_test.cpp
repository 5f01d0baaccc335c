#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <source_location>
#include <thread>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "simulator/player/video_encoder.h"

// Everything that a desktop does with video at the same time, in one process. The test bed fails the test if
// the library misuses a callback, if the GPU finds a fault, or if objects are left behind; the sanitizers
// find the rest.

namespace mmd::busy_desktop_test {
namespace {

using Clock = std::chrono::steady_clock;

/// How long the desktop runs: MMD_BUSY_SECONDS, or four seconds.
std::chrono::seconds Duration() {
    const char* const seconds = std::getenv("MMD_BUSY_SECONDS");
    return std::chrono::seconds(seconds ? std::atoi(seconds) : 4);
}

/// While the host refuses callbacks, calls of applications may fail.
std::atomic<bool> hostRefuses = false;

/// Expects that the call succeeded, unless the host refuses callbacks.
void ExpectSuccess(uint32_t result, std::source_location call = std::source_location::current()) {
    if (!hostRefuses) {
        EXPECT_EQ(result, 0u) << "line " << call.line();
    }
}

/// Runs `work` at the end of the scope, also if the application gives up in the middle.
class AtEnd {
public:
    explicit AtEnd(std::function<void()> work) : work_(std::move(work)) {}
    AtEnd(const AtEnd&) = delete;
    AtEnd& operator=(const AtEnd&) = delete;
    ~AtEnd() { work_(); }

private:
    std::function<void()> work_;
};

/// A computer with all picture improvements on, and the applications' threads.
class Desktop {
public:
    Desktop(const sim::Chip& chip)
        // The first setting makes the library use the following ones instead of the user's choices.
        : bed({.chip = chip,
               .settings = {{"QMXNextVideoSettings_NA", "1"},
                            {"MosquitoNoiseRemoval_ENABLE_DEF", "1"},
                            {"Deblocking_ENABLE_DEF", "1"},
                            {"Detail_ENABLE_DEF", "1"},
                            {"DynamicContrast_ENABLE_DEF", "1"},
                            {"FrameRateConv_ENABLE_DEF", "1"},
                            {"W7VideoExperience_ENABLE_DEF", "1"}}}) {}

    /// Calls `work` again and again on a thread of its own, until the desktop's time is over.
    void Start(std::function<void()> work) {
        workers_.emplace_back([this, work = std::move(work)] {
            do {
                try {
                    work();
                } catch (const std::runtime_error& error) {
                    EXPECT_TRUE(hostRefuses) << error.what();  // an application gives up
                }
            } while (Clock::now() < end_);
        });
    }
    void Wait() {
        for (std::thread& worker : workers_) worker.join();
        workers_.clear();
    }

    // Like real hosts, opens and closes one device at a time.
    sim::Dx9Device& OpenDx9() {
        const std::scoped_lock lock(devicesLock_);
        return bed.OpenDx9();
    }
    void Close(sim::Dx9Device& device) {
        const std::scoped_lock lock(devicesLock_);
        bed.CloseDx9(device);
    }
    sim::Dx11Device& OpenDx11() {
        const std::scoped_lock lock(devicesLock_);
        return bed.OpenDx11();
    }
    void Close(sim::Dx11Device& device) {
        const std::scoped_lock lock(devicesLock_);
        bed.CloseDx11(device);
    }

    sim::Testbed bed;

private:
    const Clock::time_point end_ = Clock::now() + Duration();
    std::mutex devicesLock_;
    std::vector<std::thread> workers_;
};

/// Plays a video in a window with a subtitle, and sometimes on an overlay of the display, too.
void WatchVideo(sim::Dx9Device& device, const sim::Clip& clip, const Guid& kind, HostSampleFormat fields) {
    constexpr int32_t kWidth = 480, kHeight = 300;
    constexpr uint32_t kAyuv = sim::Fourcc("AYUV");
    const sim::SurfaceHandle window = device.CreateSurface(
                                 {.width = kWidth, .height = kHeight, .format = sim::kXrgb8888}),
                             text = device.CreateSurface({.width = 160, .height = 16, .format = kAyuv}),
                             shown = device.CreateSurface({.width = 64,
                                                           .height = 32,
                                                           .format = sim::kXrgb8888,
                                                           .use = sim::Use::Overlay});
    const AtEnd close([&] {
        for (const sim::SurfaceHandle surface : {window, text, shown})
            if (surface) device.DestroySurface(surface);
    });
    // Without a surface the application gives up, which is only right while the host refuses callbacks.
    if (!window || !text || !shown) return ExpectSuccess(1);
    sim::VideoBlitter blitter(device, window, {.guid = &kind});
    HostCreateOverlayRequest overlay{
        .picture = {.resource = shown.resource, .destination = {0, 0, 64, 32}, .source = {0, 0, 64, 32}}};
    ExpectSuccess(device.Call<DeviceEntry::CreateOverlay>(overlay));
    // The overlay has the display's only plane, so players repeat the call until it's closed.
    const AtEnd hide([&] {
        if (overlay.overlay == Ticket::None) return;
        uint32_t result = 0;
        do {
            result = device.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{overlay.overlay});
        } while (result != 0 && hostRefuses);
        ExpectSuccess(result);
    });

    sim::ClipPlayer player(device, clip);
    constexpr int64_t kDuration = 400'000;  // of a picture, in units of 100 ns: 25 pictures a second
    std::vector<HostVideoSample> samples;
    for (int64_t time = 0; player.HasNext(); time += kDuration) {
        const sim::SurfaceHandle picture = player.NextTarget();
        const auto width = static_cast<int32_t>(player.Next().shownWidth),
                   height = static_cast<int32_t>(player.Next().shownHeight);
        ExpectSuccess(player.DecodeNext());
        if (!picture) continue;
        samples.assign(1, {.startTime = time,
                           .endTime = time + kDuration,
                           .format = static_cast<uint32_t>(fields),
                           .resource = picture.resource,
                           .subresource = picture.subresource,
                           .source = {0, 0, width, height},
                           // with bars above and below
                           .destination = {0, 15, kWidth, 285}});
        if (time % (2 * kDuration) == 0) {  // every second picture has a subtitle
            samples.push_back(samples.front());
            samples.back().format = static_cast<uint32_t>(HostSampleFormat::Overlay);
            samples.back().resource = text.resource;
            samples.back().subresource = text.subresource;
            samples.back().source = {0, 0, 160, 16};
            samples.back().destination = {160, 250, 320, 266};
        }
        // The background is black, as V, U, Y and alpha of 16 bits.
        ExpectSuccess(blitter.Blit(samples, {.targetTime = time,
                                             .target = {0, 0, kWidth, kHeight},
                                             .background = {0x8000, 0x8000, 0x1000, 0xFFFF}}));
        HostFlipOverlayRequest flip{.overlay = overlay.overlay, .resource = shown.resource};
        ExpectSuccess(device.Call<DeviceEntry::FlipOverlay>(flip));
    }
}

/// Shows ten-bit HDR pictures at twice their frame rate, beside a small copy of the same video.
void WatchHdrVideo(sim::Dx11Device& device, const sim::Clip& clip) {
    using Table = sim::StreamComposer::Table;
    constexpr uint32_t kWidth = 480, kHeight = 300, kTwice = 2;
    constexpr uint32_t kStudioPq = 13;  // colour space of the video, as Direct3D 11 numbers them
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
    if (!screen) return ExpectSuccess(1);
    const AtEnd close([&] { device.DestroySurface(screen); });
    sim::ClipPlayer player(device, clip);
    const sim::Clip::Picture& first = player.Next();
    sim::StreamComposer composer(device, {.inputWidth = first.shownWidth, .inputHeight = first.shownHeight},
                                 kTwice);
    const HostRect corner{300, 20, 460, 110};
    // Stream 0 is the video, stream 1 its small copy.
    composer.Set(&Table::SetAutoProcessing, 0u, 1);  // lets the library improve pictures
    composer.Set(&Table::SetColorSpace, 0u, kStudioPq);
    composer.Set(&Table::SetDestinationRect, 1u, /*isOn=*/1, &corner);
    const Ticket* const output = composer.Output(screen);
    // Each picture is shown in two frames. Only every fourth picture also has its small copy.
    for (uint32_t frame = 0; player.HasNext(); frame += 2) {
        const sim::SurfaceHandle target = player.NextTarget();
        ExpectSuccess(player.DecodeNext());
        if (!target) continue;
        const Ticket* const picture = composer.Input(target);
        for (uint32_t i = 0; i < 2; ++i) {
            const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame + i, .input = picture};
            const std::array both{stream, stream};
            ExpectSuccess(composer.Blit(output, std::span(both).first(frame % 8 == 0 ? 2 : 1), frame + i));
        }
    }
}

/// Encodes twelve pictures.
void Record(sim::Dx9Device& device) {
    constexpr uint32_t kWidth = 320, kHeight = 192;
    const sim::SurfaceHandle surface = device.CreateSurface({.width = kWidth, .height = kHeight});
    if (!surface) return ExpectSuccess(1);
    const AtEnd close([&] { device.DestroySurface(surface); });
    sim::VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
    size_t coded = 0;
    for (int i = 0; i < 12; ++i) {
        ExpectSuccess(encoder.Encode(surface));
        coded += encoder.Take().size();
    }
    encoder.Finish();
    coded += encoder.Take().size();
    if (!hostRefuses) {
        EXPECT_EQ(coded, 12u);
    }
}

/// Changes video settings, displays and the power scheme, as a user may do during playback. Each round
/// chooses other values.
void ChangeSettings(Desktop& desktop, sim::Dx9Device& device, uint32_t round) {
    constexpr uint32_t kVideoSettings = 2, kDisplays = 5;  // types of events
    // The system's setting for the quality of video playback, with two of its values.
    constexpr Guid kPlayback{0x34C7B99F, 0x9A6D, 0x4B3C, {0x8D, 0xC7, 0xB6, 0x69, 0x3B, 0x78, 0xCE, 0xF4}};
    constexpr Guid kLevels[] = {
        {0x16260968, 0xC914, 0x4AA1, {0x87, 0x36, 0xB7, 0xA6, 0xF3, 0xC5, 0xAE, 0x9B}},
        {0x5C67A112, 0xA4C9, 0x483F, {0xB4, 0xA7, 0x1D, 0x47, 0x3B, 0xEC, 0xAF, 0xDC}}};
    // Features in the control panel.
    constexpr const char* kRows[] = {"DeNoise", "EdgeEnhancement", "DynamicContrast", "MosquitoNoise"};
    desktop.bed.driver.Choose(kRows[round % std::size(kRows)], {.isOn = round % 3 == 0});
    std::array<std::byte, 1024> data{};  // of an event, longer than any record
    desktop.bed.Entries().PostEvent(device.Library(), kVideoSettings, data.data());
    data[4] = std::byte(round % 3);  // number of displays
    desktop.bed.Entries().PostEvent(device.Library(), kDisplays, data.data());
    const auto level = std::as_bytes(std::span(&kLevels[round % 2], 1));
    desktop.bed.ChangePower(kPlayback, {level.begin(), level.end()});
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

/// An H.264 video, a ten-bit HEVC video in HDR, and an interlaced MPEG-2 video.
struct Videos {
    sim::Clip film = sim::OpenClip("h264_main.h264"), bright = sim::OpenClip("hevc_main10.hevc"),
              old = sim::OpenClip("mpeg2_main.m2v");
};

/// Video players, a browser, a recorder, a user who changes settings, and short-lived applications, all at
/// the same time.
class Users {
public:
    Users(Desktop& desktop, const Videos& films) : desktop_(desktop), films_(films) {}

    void Work() {
        uint32_t round = 0, visit = 0;
        // Each of these runs on a thread of its own until the desktop's time is over.
        desktop_.Start([&] {
            WatchVideo(player_, films_.film, processor::kProgressive, HostSampleFormat::Progressive);
            WatchVideo(player_, films_.old, processor::kWithNeighbours, HostSampleFormat::EvenFieldFirst);
        });
        desktop_.Start([&] { WatchHdrVideo(browser_, films_.bright); });
        desktop_.Start([&] { Record(encoder_); });
        desktop_.Start([&] { ChangeSettings(desktop_, panel_, round++); });
        desktop_.Start([&] {
            // Short-lived applications of both hosts take turns.
            if (visit++ % 2 == 0) {
                sim::Dx9Device& device = desktop_.OpenDx9();
                const AtEnd close([&] { desktop_.Close(device); });
                Record(device);
            } else {
                sim::Dx11Device& device = desktop_.OpenDx11();
                const AtEnd close([&] { desktop_.Close(device); });
                WatchHdrVideo(device, films_.bright);
            }
        });
        desktop_.Wait();
    }

private:
    Desktop& desktop_;
    const Videos& films_;
    sim::Dx9Device &player_ = desktop_.OpenDx9(), &encoder_ = desktop_.OpenDx9(),
                   &panel_ = desktop_.OpenDx9();
    sim::Dx11Device& browser_ = desktop_.OpenDx11();
};

TEST(BusyDesktop, PlaysRecordsAndChangesSettingsAtOnceWithoutErrors) {
    const Videos films;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        Desktop desktop(chip);
        Users(desktop, films).Work();
    }
}

/// The host refuses each callback once, at every place where the library calls it. Afterwards everything
/// works again.
TEST(BusyDesktop, WorksAgainAfterTheHostRefusedEachCallback) {
    const Videos films;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        Desktop desktop(chip);
        Users users(desktop, films);
        hostRefuses = true;
        desktop.bed.faults.RefuseEverywhere();
        users.Work();
        EXPECT_GT(desktop.bed.faults.RefusedPlaces(), 100u) << "calls of the library that the host refused";
        desktop.bed.faults.RefuseEverywhere(false);
        desktop.bed.gpu.TakeFaults();  // commands may refer to objects that the host refused to create
        hostRefuses = false;
        users.Work();
    }
}

}  // namespace
}  // namespace mmd::busy_desktop_test
