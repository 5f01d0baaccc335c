#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <functional>
#include <vector>

#include "gpu/surface_layout_policy.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// Whether the format has alpha with enough steps for soft edges; that of 10-bit RGB only has four.
bool HasAlpha(SurfaceFormat format);

/// Finds places for pictures in an atlas, which they share: below each other, and then in further columns.
class AtlasPacker {
public:
    static constexpr uint32_t kMostSide = 4096;  ///< of an atlas with several pictures

    explicit AtlasPacker(uint32_t mostHeight = kMostSide) : mostHeight_(mostHeight) {}

    /// Returns the left and the top edge of the next picture.
    std::array<int32_t, 2> Next(uint32_t width, uint32_t height) {
        if (top_ != 0 && top_ + height > mostHeight_) {
            top_ = 0;
            left_ = size_[0];
        }
        if (left_ + width > SurfaceLayoutPolicy::kLargestSide) {  // there is only room below
            left_ = 0;
            top_ = size_[1];
        }
        const std::array place{static_cast<int32_t>(left_), static_cast<int32_t>(top_)};
        top_ += height;
        size_ = {std::max(size_[0], left_ + width), std::max(size_[1], top_)};
        return place;
    }
    std::array<int32_t, 2> Next(const PixelRect& part) {
        return Next(static_cast<uint32_t>(part.right - part.left),
                    static_cast<uint32_t>(part.bottom - part.top));
    }
    /// Width and height of the atlas so far.
    const std::array<uint32_t, 2>& Size() const { return size_; }

private:
    uint32_t mostHeight_, left_ = 0, top_ = 0;  ///< `left_` and `top_`: where the next picture begins
    std::array<uint32_t, 2> size_{};
};

/// Scales the graphics layers of a frame. Filters would mix the colours of transparent pixels into visible
/// ones, so colours are multiplied by alpha first. Programs can't blend such pictures, so a graphics layer
/// becomes two: a black one with its alpha, which darkens what lies below, and the premultiplied colours,
/// which are added. Programs only blend: colour * alpha + below * (1 - alpha). To add a colour, they get it
/// multiplied by a large gain, with an alpha of 1 / gain (`FrameLayer::kAdditiveGain`).
class PremultipliedGraphics {
public:
    explicit PremultipliedGraphics(GpuDevice& device) : device_(device) {}

    using Layers = std::array<FrameLayer, 2>;
    /// Finds a compositor that can convert the graphics layer's HDR.
    using FindCompositor = std::function<Compositor&(const FrameLayer& graphic)>;

    void Begin() { graphics_.clear(); }  ///< starts a new frame
    void Add(const FrameLayer& graphic);
    /// Prepares the added layers. Alike ones share an atlas, which hardly takes more passes than one alone.
    Status Make(const FindCompositor& findCompositor, const TargetColors& colors, bool isProtected);
    /// Returns both layers of graphic `index`: the black one, and the one to add. Valid until the next frame.
    Layers LayersOf(size_t index) const;

private:
    using Size = std::array<uint32_t, 2>;
    using Planes = std::array<OwnedSurface, 2>;  ///< alpha, and colours
    struct Atlas {
        OwnedSurface sources{}, brightened{};   ///< copies of the graphics, if there are several; the result
        Planes fullSize{};                      ///< premultiplied
        std::vector<Planes> downscaled{};       ///< after each step
        std::array<VideoSurface*, 2> latest{};  ///< the latest alpha and colours, before brightening
        Size size{};                            ///< of `latest`
    };
    struct Graphic {
        FrameLayer layer{};       ///< with a pixel more around it; its source rectangle follows the copies
        PixelRect destination{};  ///< without that pixel
        PixelRect footprint{};    ///< the pixels that filters read
        size_t steps = 0;         ///< of downscaling
        Size firstScale{};        ///< size after the first step, as a multiple of `size`: 1, 2, 4 ...
        std::array<bool, 2> keepsSize{};    ///< width and height, if they aren't scaled
        Size size{};                        ///< after the last step
        std::array<int32_t, 2> position{};  ///< in the latest surfaces of the atlas
        const Atlas* atlas = nullptr;       ///< null: not prepared yet
    };

    static bool CanShareAtlas(const Graphic& first, const Graphic& second);
    static PixelRect WholeOf(const Graphic& graphic);
    static void PlanSteps(Graphic& graphic);
    bool FitAtlas() const;
    Status Premultiply(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);
    Size PackSmallerAtlas();
    Status Downscale(Atlas& atlas, bool isProtected);
    Status Brighten(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);

    GpuDevice& device_;
    std::vector<Graphic> graphics_;
    std::vector<Graphic*> batch_;  ///< the graphics layers of one atlas
    /// Blends the pictures with black, which multiplies them by alpha.
    ComposeStep premultiplyStep_{
        .layers = {.hasColor = true, .graphicsAbove = 1}, .color = 0xFF000000, .skipsGamma = true};
    /// Multiplies colours by the gain. It reads them as video, as only that has a matrix. Its regions are set
    /// before: by `Premultiply`, and again by `Downscale` if there are steps.
    ComposeStep brightenStep_{.layers = {.videos = 1}, .skipsGamma = true};
    std::vector<Atlas> atlases_;
};

}  // namespace mmd
