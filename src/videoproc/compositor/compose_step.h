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

/// One picture that a step draws.
struct ComposeInput {
    VideoSurface* surface = nullptr;
    /// In place of its chroma. RGB may be a video, too: of its pixels the first part is luma, the third one
    /// U, the second one V.
    const HwSurface* chromaOverride = nullptr;
    PlaneRole view = PlaneRole::Frame;
    bool isVideo = false;
    float alpha = 1;
    std::optional<std::array<uint8_t, 2>> key{};
    CscMatrix matrix{};
    Colorimetry colorimetry{};
    uint32_t rotation = 0;
    std::array<float, 2> scale{1, 1};  ///< columns and rows of the source for one of the target
    std::array<uint32_t, 2> end{};     ///< pixels of the view from which on programs see nothing; 0 for none

    const HwSurface& Chroma() const;
    /// Luma between these isn't shown; 0 and 0 without a key.
    std::array<float, 2> KeyLimits() const;
    /// What programs see of one of the view's planes.
    TextureSize SizeOf(const HwSurface& plane) const;
    /// The same in pixels of the view: what coordinates count as 1. The last elements of odd sizes cover a
    /// pixel more than there is.
    std::array<float, 2> ExtentOf(const HwSurface& plane) const;
    bool operator==(const ComposeInput&) const = default;
};

/// So many pictures a program draws at once.
inline constexpr size_t kMostComposed = 5;

/// An area of the target, and the part of each input that it shows.
struct ComposePlace {
    PixelRect area{};
    FixedList<SurfaceRect, kMostComposed> sources{};
};

/// How a target shows colours.
struct TargetColors {
    Colorimetry colorimetry{};
    bool tenBitsBeginWithRed = false;                     ///< in pictures that Direct3D 9 begins with blue
    ColorConversion toYuv = ColorConversion::RgbToBt709;  ///< for NV12 targets
};

/// Some layers over each other, in all places where they are seen together.
struct ComposeStep {
    programs::ComposedLayers layers{};
    VideoSurface* target = nullptr;
    TargetColors colors{};                            ///< those below have the same light
    FixedList<ComposeInput, kMostComposed> inputs{};  ///< the lowest first
    uint32_t color = 0;                               ///< below them, if the layers have one
    bool keepsGamma = false;                          ///< it has the display's, or light without any
    bool isCopy = false;    ///< its only picture keeps its codes, also those beyond black and white
    bool isChroma = false;  ///< luma stays as it is
    std::vector<ComposePlace> places{};

    /// With which it draws videos.
    OutputCurve GetCurve() const;
    /// Whether they differ in their places only.
    bool DrawsLike(const ComposeStep& other) const {
        return layers == other.layers && target == other.target && color == other.color &&
               keepsGamma == other.keepsGamma && isCopy == other.isCopy &&
               std::ranges::equal(inputs, other.inputs);
    }
    /// Whether it lies over what the target holds.
    bool IsOverTarget() const { return !inputs.empty() && inputs[0].surface == target; }
    /// Whether it is a video alone that has its colours on the target already.
    bool KeepsColors(const OutputCurve& curve) const;
};

programs::ComposedTarget ComposedTargetOf(SurfaceFormat format);
/// Whether red lies in the lowest bits of a pixel.
bool IsRedFirst(const TargetColors& colors, SurfaceFormat format);

/// Draws steps, by shaders or by kernels.
class Compositor {
public:
    virtual ~Compositor() = default;

    /// Whether a program draws the layers of the step at once.
    virtual bool Knows(const ComposeStep& step) const = 0;
    /// The first failure counts.
    virtual Status Draw(std::span<const ComposeStep> steps) = 0;
};

std::unique_ptr<Compositor> MakeCompositor(GpuDevice& device, bool usesKernels);

/// Whether no pixels beside the area share chroma with its own.
bool HasOwnChroma(const VideoSurface& target, const PixelRect& area);

}  // namespace mmd
