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

/// A picture that a step reads. Most members are those of its `FrameLayer`.
struct ComposeInput {
    VideoSurface* surface = nullptr;
    const HwSurface* chromaOverride = nullptr;  ///< replaces its chroma plane
    PlaneRole view = PlaneRole::Frame;
    bool isVideo = false;  ///< read as YUV, and converted by `matrix`; otherwise RGB with alpha
    float alpha = 1;       ///< of the whole picture
    std::optional<std::array<uint8_t, 2>> key{};
    CscMatrix matrix{};
    Colorimetry colorimetry{};
    uint32_t rotation = 0;
    std::array<float, 2> scale{1, 1};    ///< source pixels for one of the target, horizontally and vertically
    std::array<uint32_t, 2> readSize{};  ///< the columns and rows that filters may read; 0: all

    const HwSurface& Chroma() const;
    /// Returns the luma, from 0 to 1, between which pixels are transparent; 0 and 0 without a key.
    std::array<float, 2> KeyLimits() const;
    TextureSize ReadSizeOf(const HwSurface& plane) const;  ///< `readSize` in elements of a plane
    /// Returns how many pixels texture coordinates from 0 to 1 span: with chroma of odd sizes, one more.
    std::array<float, 2> ExtentOf(const HwSurface& plane) const;
    bool operator==(const ComposeInput&) const = default;
};

inline constexpr size_t kMostComposed = 5;  ///< the most pictures that a program draws at once

/// An area of the target that a step draws, and what it shows there: a source rectangle for each input.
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

/// One pass of composition: reads up to `kMostComposed` pictures, blends them over a background, and writes
/// the result to the target. It does so in one or more regions, which all show the same pictures.
struct ComposeStep {
    programs::ComposedLayers layers{};
    VideoSurface* target = nullptr;
    TargetColors colors{};                            ///< also of `color`
    FixedList<ComposeInput, kMostComposed> inputs{};  ///< the lowest first; it can be the target itself
    uint32_t color = 0;                               ///< ARGB of the background, if `layers` has one
    bool skipsGamma = false;  ///< videos don't get the display's gamma: they have it, or the target is HDR
    bool isCopy = false;      ///< copies a picture's values unchanged, also those beyond black and white
    bool isChroma = false;    ///< only writes the chroma of an NV12 target
    std::vector<ComposeRegion> regions{};

    OutputCurve GetCurve() const;  ///< the gamma curve for videos
    /// Whether only the regions differ, so that both steps can be one. `colors` are alike for a whole frame,
    /// and `ComposePlan` makes no steps with `isChroma`.
    bool DrawsLike(const ComposeStep& other) const {
        return layers == other.layers && target == other.target && color == other.color &&
               skipsGamma == other.skipsGamma && isCopy == other.isCopy &&
               std::ranges::equal(inputs, other.inputs);
    }
    /// Whether it blends with what the target holds.
    bool IsOverTarget() const { return !inputs.empty() && inputs[0].surface == target; }
    bool KeepsColors(const OutputCurve& curve) const;  ///< draws a single video in its own colours
};

/// Returns which kind of program can write this format.
programs::ComposedTarget ComposedTargetOf(SurfaceFormat format);
bool IsRedFirst(const TargetColors& colors, SurfaceFormat format);  ///< red is in the lowest bits

/// Draws steps with shaders or kernels.
class Compositor {
public:
    virtual ~Compositor() = default;

    /// Whether a program can draw all layers of the step at once.
    virtual bool Supports(const ComposeStep& step) const = 0;
    /// Draws all steps. After a failure, it continues with the next one, and returns the first failure.
    virtual Status Draw(std::span<const ComposeStep> steps) = 0;
};

std::unique_ptr<Compositor> MakeCompositor(GpuDevice& device, bool usesKernels);

bool IsAlignedToChroma(const VideoSurface& target, const PixelRect& area);

}  // namespace mmd
