#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "gpu/hw_surface.h"
#include "programs/composition.h"
#include "services/fixed_list.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/compositor/layer.h"

namespace mmd {

/// A picture that a step reads.
struct ComposeInput {
    VideoSurface* surface = nullptr;
    const HwSurface* chromaOverride = nullptr;  ///< replaces its chroma plane
    PlaneRole view = PlaneRole::Frame;
    bool isVideo = false;
    float alpha = 1;
    std::optional<std::array<uint8_t, 2>> key{};
    CscMatrix matrix{};
    Colorimetry colorimetry{};
    uint32_t rotation = 0;
    std::array<float, 2> scale{1, 1};    ///< source pixels for one of the target, across and down
    std::array<uint32_t, 2> readSize{};  ///< the columns and rows that programs may read; 0 for all

    const HwSurface& Chroma() const;
    /// Luma between these is transparent; 0 and 0 without a key.
    std::array<float, 2> KeyLimits() const;
    /// `readSize` in elements of a plane.
    TextureSize ReadSizeOf(const HwSurface& plane) const;
    /// The pixels that texture coordinates from 0 to 1 span. The last chroma samples of odd sizes cover a
    /// pixel more than there is.
    std::array<float, 2> ExtentOf(const HwSurface& plane) const;
    bool operator==(const ComposeInput&) const = default;
};

/// The most pictures that a program draws at once.
inline constexpr size_t kMostComposed = 5;

/// An area of the target, and the source rectangle of each input.
struct ComposeRegion {
    PixelRect area{};
    FixedList<SurfaceRect, kMostComposed> sources{};
};

/// How a target encodes colours.
struct TargetColors {
    Colorimetry colorimetry{};         ///< transfer function and gamut
    bool tenBitsBeginWithRed = false;  ///< 10-bit RGB has red in the lowest bits; in Direct3D 9, it's blue
    ColorConversion toYuv = ColorConversion::RgbToBt709;  ///< for NV12 targets
};

/// Draws the same layers over each other, in one or more regions.
struct ComposeStep {
    programs::ComposedLayers layers{};
    VideoSurface* target = nullptr;
    TargetColors colors{};                            ///< also of `color`
    FixedList<ComposeInput, kMostComposed> inputs{};  ///< the lowest first
    uint32_t color = 0;                               ///< of the background, if there is one
    bool skipsGamma = false;                          ///< applied already, or not wanted on HDR targets
    bool isCopy = false;    ///< copies values as they are, also those beyond black and white
    bool isChroma = false;  ///< luma isn't written
    std::vector<ComposeRegion> regions{};

    /// The gamma curve for videos.
    OutputCurve GetCurve() const;
    /// Whether only the regions differ.
    bool DrawsLike(const ComposeStep& other) const {
        return layers == other.layers && target == other.target && color == other.color &&
               skipsGamma == other.skipsGamma && isCopy == other.isCopy &&
               std::ranges::equal(inputs, other.inputs);
    }
    /// Whether it blends with what the target holds.
    bool IsOverTarget() const { return !inputs.empty() && inputs[0].surface == target; }
    /// Whether it draws a single video without changing its colours.
    bool KeepsColors(const OutputCurve& curve) const;
};

programs::ComposedTarget ComposedTargetOf(SurfaceFormat format);
/// Whether red lies in the lowest bits of a pixel.
bool IsRedFirst(const TargetColors& colors, SurfaceFormat format);

/// Draws steps with shaders or kernels.
class Compositor {
public:
    virtual ~Compositor() = default;

    /// Whether a program can draw all layers of the step at once.
    virtual bool Supports(const ComposeStep& step) const = 0;
    /// Continues after a failure, and returns the first one.
    virtual Status Draw(std::span<const ComposeStep> steps) = 0;
};

std::unique_ptr<Compositor> MakeCompositor(GpuDevice& device, bool usesKernels);

/// Whether the area's edges cut no chroma samples of the target.
bool IsAlignedToChroma(const VideoSurface& target, const PixelRect& area);

}  // namespace mmd
