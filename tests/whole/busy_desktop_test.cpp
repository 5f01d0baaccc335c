#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"

// All that a desktop does with video at the same time, in one process. The test bed watches that nothing is
// misused, that the GPU finds no fault and that nothing is left behind; the sanitizers watch the rest.

namespace mmd::busy_desktop_test {
namespace {

using Clock = std::chrono::steady_clock;

/// A few seconds, or as many as MMD_BUSY_SECONDS tells.
std::chrono::seconds Duration() {
    const char* const seconds = std::getenv("MMD_BUSY_SECONDS");
    return std::chrono::seconds(seconds ? std::atoi(seconds) : 4);
}

class Desktop {
public:
    Desktop(const sim::Chip& chip)
        : bed({.chip = chip,
               .settings = {{"QMXNextVideoSettings_NA", "1"},
                            {"MosquitoNoiseRemoval_ENABLE_DEF", "1"},
                            {"Deblocking_ENABLE_DEF", "1"},
                            {"Detail_ENABLE_DEF", "1"},
                            {"DynamicContrast_ENABLE_DEF", "1"},
                            {"FrameRateConv_ENABLE_DEF", "1"},
                            {"W7VideoExperience_ENABLE_DEF", "1"}}}) {}

    /// Starts something that goes on until the desktop is full; each call of `work` is a round of it.
    void Start(std::function<void()> work) {
        workers_.emplace_back([this, work = std::move(work)] {
            do work();
            while (Clock::now() < end_);
        });
    }
    void Wait() {
        for (std::thread& worker : workers_) worker.join();
        workers_.clear();
    }

    // The host opens and closes one device at a time.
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

/// Plays a film in a window with a subtitle, and sometimes on an overlay of the display as well.
void WatchFilm(sim::Dx9Device& device, const sim::Clip& clip, const Guid& kind, HostSampleFormat fields) {
    constexpr int32_t kWidth = 480, kHeight = 300;
    constexpr uint32_t kAyuv = sim::FourCc("AYUV");
    HostExtensionRequest request{.guid = &kind};
    ASSERT_EQ(device.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
    const sim::SurfaceHandle window =
                                 device.CreateSurface({.width = kWidth, .height = kHeight, .format = 22}),
                             text = device.CreateSurface({.width = 160, .height = 16, .format = kAyuv}),
                             shown = device.CreateSurface({.width = 64,
                                                           .height = 32,
                                                           .format = sim::kXrgb8888,
                                                           .use = sim::Use::Overlay});
    HostExtensionTarget target{request.extension, window.resource, window.subresource};
    EXPECT_EQ(device.Call<DeviceEntry::ExtensionSetRenderTarget>(target), 0u);
    HostCreateOverlayRequest overlay{
        .picture = {.resource = shown.resource, .destination = {0, 0, 64, 32}, .source = {0, 0, 64, 32}}};
    EXPECT_EQ(device.Call<DeviceEntry::CreateOverlay>(overlay), 0u);

    sim::ClipPlayer player(device, clip);
    std::vector<HostVideoSample> samples;
    for (int64_t time = 0; player.HasNext(); time += 400'000) {
        const sim::SurfaceHandle picture = player.NextTarget();
        const auto width = static_cast<int32_t>(player.Next().shownWidth),
                   height = static_cast<int32_t>(player.Next().shownHeight);
        ASSERT_EQ(player.DecodeNext(), 0u);
        samples.assign(1, {.startTime = time,
                           .endTime = time + 400'000,
                           .format = static_cast<uint32_t>(fields),
                           .resource = picture.resource,
                           .subresource = picture.subresource,
                           .source = {0, 0, width, height},
                           .destination = {0, 15, kWidth, 285}});
        if (time % 800'000 == 0) {
            samples.push_back(samples.front());
            samples.back().format = static_cast<uint32_t>(HostSampleFormat::Overlay);
            samples.back().resource = text.resource;
            samples.back().subresource = text.subresource;
            samples.back().source = {0, 0, 160, 16};
            samples.back().destination = {160, 250, 320, 266};
        }
        HostExtensionBlit blt{.targetTime = time, .extension = request.extension};
        blt.target = {0, 0, kWidth, kHeight};
        blt.background = {0x8000, 0x8000, 0x1000, 0xFFFF};
        blt.samples = samples.data();
        blt.sampleCount = static_cast<uint32_t>(samples.size());
        EXPECT_EQ(device.Call<DeviceEntry::ExtensionExecute>(blt), 0u);
        HostFlipOverlayRequest flip{.overlay = overlay.overlay, .resource = shown.resource};
        EXPECT_EQ(device.Call<DeviceEntry::FlipOverlay>(flip), 0u);
    }
    HostDestroyOverlayRequest hide{overlay.overlay};
    EXPECT_EQ(device.Call<DeviceEntry::DestroyOverlay>(hide), 0u);
    device.Call<DeviceEntry::DestroyExtensionDevice>(request.extension);
    for (const sim::SurfaceHandle surface : {window, text, shown}) device.DestroySurface(surface);
}

/// Shows bright pictures of ten bits at twice their rate, beside a small one of the same film.
void WatchBrightFilm(sim::Dx11Device& device, const sim::Clip& clip) {
    using Table = sim::StreamComposer::Table;
    constexpr uint32_t kWidth = 480, kHeight = 300, kTwice = 2, kStudioPq = 13;
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
    {
        sim::ClipPlayer player(device, clip);
        const sim::Clip::Picture& first = player.Next();
        sim::StreamComposer composer(
            device, {.inputWidth = first.shownWidth, .inputHeight = first.shownHeight}, kTwice);
        const HostRect corner{300, 20, 460, 110};
        composer.Set(&Table::SetAutoProcessing, 0u, 1);
        composer.Set(&Table::SetColourSpace, 0u, kStudioPq);
        composer.Set(&Table::SetDestinationRect, 1u, 1, &corner);
        const Ticket* const output = composer.Output(screen);
        for (uint32_t frame = 0; player.HasNext(); frame += 2) {
            const Ticket* const picture = composer.Input(player.NextTarget());
            ASSERT_EQ(player.DecodeNext(), 0u);
            for (uint32_t i = 0; i < 2; ++i) {
                const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame + i, .input = picture};
                const std::array both{stream, stream};
                EXPECT_EQ(composer.Blit(output, std::span(both).first(frame % 8 == 0 ? 2 : 1), frame + i),
                          0u);
            }
        }
    }
    device.DestroySurface(screen);
}

void Record(sim::Dx9Device& device) {
    constexpr uint32_t kWidth = 320, kHeight = 192;
    const sim::SurfaceHandle surface = device.CreateSurface({.width = kWidth, .height = kHeight});
    sim::VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
    size_t coded = 0;
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(encoder.Encode(surface), 0u);
        coded += encoder.Take().size();
    }
    encoder.Finish();
    EXPECT_EQ(coded + encoder.Take().size(), 12u);
    device.DestroySurface(surface);
}

/// The user turns knobs, displays come and go, the computer goes on battery.
void Fidget(Desktop& desktop, sim::Dx9Device& device, uint32_t round) {
    constexpr uint32_t kVideoSettings = 2, kDisplays = 5, kPower = 9;
    constexpr const char* kRows[] = {"DeNoise", "EdgeEnhancement", "DynamicContrast", "MosquitoNoise"};
    desktop.bed.driver.Choose(kRows[round % std::size(kRows)], {.isOn = round % 3 == 0});
    std::array<std::byte, 1024> data{};
    desktop.bed.Entries().PostEvent(device.Library(), kVideoSettings, data.data());
    data[4] = std::byte(round % 3);
    desktop.bed.Entries().PostEvent(device.Library(), kDisplays, data.data());
    data = {};
    data[0] = std::byte(round % 2);
    data[16] = std::byte(1 + round % 3);
    desktop.bed.Entries().PostEvent(device.Library(), kPower, data.data());
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST(BusyDesktop, GoesOn) {
    const sim::Clip film = sim::OpenClip("h264_main.h264"), bright = sim::OpenClip("hevc_main10.hevc"),
                    old = sim::OpenClip("mpeg2_main.m2v");
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        Desktop desktop(chip);
        sim::Dx9Device &player = desktop.OpenDx9(), &encoder = desktop.OpenDx9(), &panel = desktop.OpenDx9();
        sim::Dx11Device& browser = desktop.OpenDx11();
        uint32_t round = 0, visit = 0;
        desktop.Start([&] {
            WatchFilm(player, film, processor::kProgressive, HostSampleFormat::Progressive);
            WatchFilm(player, old, processor::kWithNeighbours, HostSampleFormat::EvenFieldFirst);
        });
        desktop.Start([&] { WatchBrightFilm(browser, bright); });
        desktop.Start([&] { Record(encoder); });
        desktop.Start([&] { Fidget(desktop, panel, round++); });
        desktop.Start([&] {
            if (visit++ % 2 == 0) {
                sim::Dx9Device& device = desktop.OpenDx9();
                Record(device);
                desktop.Close(device);
            } else {
                sim::Dx11Device& device = desktop.OpenDx11();
                WatchBrightFilm(device, bright);
                desktop.Close(device);
            }
        });
        desktop.Wait();
    }
}

}  // namespace
}  // namespace mmd::busy_desktop_test
