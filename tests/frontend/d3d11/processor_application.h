#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"

namespace mmd {

// Arguments of the video processor's `Set...` functions: the number of a stream, counted from the lowest
// layer, and whether the setting is switched on.
constexpr uint32_t kStream0 = 0, kStream1 = 1;
constexpr int32_t kOff = 0, kOn = 1;

/// The colour space of usual desktops: RGB in full range, with the primaries of BT.709.
constexpr uint32_t kSdrRgb = 0;

/// Colour controls of a stream (`SetFilter`).
constexpr uint32_t kBrightnessFilter = 0, kContrastFilter = 1;

/// How a stream's pictures consist of fields.
enum FrameFormat : uint32_t { kProgressive, kTopFieldFirst, kBottomFieldFirst };

/// A simulated computer with a Direct3D 11 device. `isInTiles`: its surfaces are tiled instead of linear.
struct ProcessorComputer {
    ProcessorComputer(const sim::Chip& chip, std::vector<std::pair<std::string, std::string>> settings,
                      bool isInTiles)
        : bed({.chip = chip, .settings = std::move(settings), .tilesPictures = isInTiles}) {}

    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
};

/// A Direct3D 11 application that shows small pictures through a video processor. `Blit` composes a frame
/// from the streams' views (`Input`) on an `Output`, and returns 0 for success. `Set` calls one of the
/// processor's functions, such as `SetAlpha`. `rateConversion` is the index of a conversion that the library
/// offers; 0 shows each picture once.
struct ProcessorApplication : ProcessorComputer, sim::StreamComposer {
    using Color = std::array<int, 3>;  // blue first
    static constexpr uint32_t kWidth = 64, kHeight = 48;

    explicit ProcessorApplication(const sim::Chip& chip = sim::kChip130,
                                  const DxxProcessorContent& content = kContent, uint32_t rateConversion = 0,
                                  std::vector<std::pair<std::string, std::string>> settings = {},
                                  bool isInTiles = false)
        : ProcessorComputer(chip, std::move(settings), isInTiles),
          StreamComposer(device, content, rateConversion) {}

    /// Creates a surface, or an array with `count` slices. All bytes of its luma, or RGB with alpha, are
    /// `value`. Chroma is neutral.
    sim::SurfaceHandle Surface(uint32_t format, uint8_t value, uint32_t count = 1) {
        const sim::SurfaceHandle first =
            device.CreateSurface({.width = kWidth, .height = kHeight, .format = format, .count = count});
        for (uint32_t slice = 0; slice < count; ++slice)
            for (size_t plane = 0; plane < (format == sim::kArgb8888 ? 1 : 2); ++plane)
                for (uint32_t row = 0; row < kHeight / (plane + 1); ++row)
                    std::ranges::fill(device.View({first.resource, slice}).Row(plane, row),
                                      std::byte(plane == 0 ? value : 128));
        return first;
    }
    /// A pixel of a surface with 8-bit RGB.
    Color PixelAt(sim::SurfaceHandle surface, uint32_t x, uint32_t y) {
        const auto row = device.View(surface).Row(0, y);
        const auto part = [&](uint32_t i) { return std::to_integer<int>(row[4 * x + i]); };
        return {part(0), part(1), part(2)};
    }
    /// Shows a video alone, and then under an invisible graphics layer. Calls `look` after each frame.
    template <typename Look>
    void ShowAloneAndUnderLayer(sim::SurfaceHandle screen, sim::SurfaceHandle picture, Look look) {
        Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
        const Ticket *const video = Input(picture), *const layer = Input(Surface(sim::kArgb8888, 0));
        for (const std::vector<const Ticket*>& shown : {std::vector{video}, {video, layer}}) {
            SCOPED_TRACE(testing::Message() << shown.size() << " streams");
            EXPECT_EQ(Blit(Output(screen), shown), 0u);
            look();
        }
    }

    static constexpr DxxProcessorContent kContent{.inputWidth = kWidth, .inputHeight = kHeight};
};

}  // namespace mmd
