#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"

/// Tools for tests with a Direct3D 9 application that shows small pictures through a video processor.
namespace mmd::processor_player {

/// Direct3D 9 numbers of formats.
inline constexpr uint32_t kXrgb = 22, kAyuv = 0x56555941, kYuy2 = 0x32595559;
/// Size of the videos, and a rectangle that covers one.
inline constexpr uint32_t kWidth = 64, kHeight = 32;
inline constexpr HostRect kAll{0, 0, kWidth, kHeight};
/// The whole window, on which videos are shown.
inline constexpr HostRect kWindow{0, 0, 128, 96};

/// Red, green and blue. Grey video with the luma Y appears in RGB as (Y - 16) * 255 / 219: 60 as 51, 100 as
/// 98, 120 as 121, 126 as 128, 200 as 214.
using Color = std::array<int, 3>;

/// An application with a video processor, and a window of 128 x 96 pixels on which it shows videos.
struct Player {
    explicit Player(const sim::Chip& chip, const Guid& kind = processor::kProgressive,
                    uint32_t format = kXrgb, std::vector<std::pair<std::string, std::string>> settings = {})
        : bed({.chip = chip, .settings = std::move(settings)}),
          window(dx9.CreateSurface({.width = 128, .height = 96, .format = format})) {
        HostExtensionRequest request{.guid = &kind};
        EXPECT_EQ(dx9.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
        extension = request.extension;
        HostExtensionTarget target{extension, window.resource, window.subresource};
        EXPECT_EQ(dx9.Call<DeviceEntry::ExtensionSetRenderTarget>(target), 0u);
        blit.extension = extension;
        blit.target = kWindow;
        blit.background = {0x8000, 0x8000, 0x1000, 0xFFFF};  // V, U, Y and alpha: opaque black
    }

    /// Creates a picture with the luma `luma(line)` in each line, and the same chroma everywhere.
    sim::SurfaceHandle MakeVideo(const std::function<int(uint32_t line)>& luma, int u = 128, int v = 128) {
        const sim::SurfaceHandle video = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(dx9.View(video).Row(0, y), std::byte(luma(y)));
        for (uint32_t y = 0; y < kHeight / 2; ++y) {
            const auto row = dx9.View(video).Row(1, y);
            for (size_t x = 0; x < row.size(); ++x) row[x] = std::byte(x % 2 == 0 ? u : v);
        }
        return video;
    }
    /// Adds a video, or a subtitle above it, to the next blit. It is due from time 0 to 400, in units of 100
    /// ns.
    void Add(sim::SurfaceHandle surface, const HostRect& to,
             HostSampleFormat fields = HostSampleFormat::Progressive) {
        samples.push_back({.endTime = 400,
                           .format = static_cast<uint32_t>(fields),
                           .resource = surface.resource,
                           .subresource = surface.subresource,
                           .source = kAll,
                           .destination = to});
    }
    /// Has the processor draw all samples on the window. Returns the host's status code, 0 for success.
    uint32_t Show() {
        blit.samples = samples.data();
        blit.sampleCount = static_cast<uint32_t>(samples.size());
        return dx9.Call<DeviceEntry::ExtensionExecute>(blit);
    }
    /// Red, green and blue of a pixel in the window.
    Color At(uint32_t x, uint32_t y) {
        const auto row = dx9.View(window).Row(0, y);
        const auto byte = [&](uint32_t index) { return std::to_integer<int>(row[4 * x + index]); };
        return {byte(2), byte(1), byte(0)};
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    sim::SurfaceHandle window;
    HostHandle extension = 0;
    HostExtensionBlit blit;
    std::vector<HostVideoSample> samples;
};

/// Fails if a component differs by more than `tolerance`.
inline void ExpectNear(const Color& got, const Color& wanted, int tolerance = 1) {
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got[i], wanted[i], tolerance) << "colour " << i;
}

}  // namespace mmd::processor_player
