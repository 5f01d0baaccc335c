#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "gpu/surface_layout_policy.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// Whether there is alpha with enough steps for soft edges.
bool HasAlpha(SurfaceFormat format);

/// Packs pictures into an atlas: below each other, and then in further columns.
class AtlasPacker {
public:
    static constexpr uint32_t kMostSide = 4096;  ///< of an atlas with several pictures

    explicit AtlasPacker(uint32_t most = kMostSide) : most_(most) {}

    std::array<int32_t, 2> Next(uint32_t width, uint32_t height) {
        if (top_ != 0 && top_ + height > most_) {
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
    const std::array<uint32_t, 2>& Size() const { return size_; }

private:
    uint32_t most_, left_ = 0, top_ = 0;
    std::array<uint32_t, 2> size_{};
};

/// The scaled graphics layers of a frame. Filters would mix in the colours of transparent pixels, so these
/// are premultiplied by alpha first. Programs only blend with straight alpha, so a graphics layer becomes two
/// layers: a black one, which darkens what lies below, and the premultiplied colours, which are added: nearly
/// transparent, and as much brighter.
class PremultipliedGraphics {
public:
    explicit PremultipliedGraphics(GpuDevice& device) : device_(device) {}

    using Layers = std::array<FrameLayer, 2>;
    /// Finds a compositor that can convert the graphics layer's HDR.
    using FindCompositor = std::function<Compositor&(const FrameLayer& graphic)>;

    /// Starts a new frame.
    void Begin() { graphics_.clear(); }
    void Add(const FrameLayer& graphic);
    /// Prepares all graphics layers. Alike ones share an atlas, which takes hardly more passes than one
    /// alone.
    Status Make(const FindCompositor& findCompositor, const TargetColors& colors, bool isProtected);
    /// The layers of a graphics layer, by the order of `Add`. Valid until the next frame.
    Layers LayersOf(size_t index) const;

private:
    using Size = std::array<uint32_t, 2>;
    /// Alpha, and colours.
    using Planes = std::array<OwnedSurface, 2>;
    struct Atlas {
        OwnedSurface sources{}, brightened{};  ///< before premultiplying, and after brightening
        Planes fullSize{};
        std::vector<Planes> downscaled{};
        std::array<VideoSurface*, 2> latest{};  ///< the latest alpha and colours, before brightening
        Size size{};
    };
    struct Graphic {
        FrameLayer layer{};
        PixelRect destination{};
        PixelRect footprint{};              ///< the pixels that filters read
        size_t steps = 0;                   ///< of downscaling
        Size firstScale{};                  ///< size after the first step by the final one
        std::array<bool, 2> keepsSize{};    ///< width and height, if they aren't scaled
        Size size{};                        ///< after the last step
        std::array<int32_t, 2> position{};  ///< in the current atlas
        const Atlas* atlas = nullptr;
    };

    static bool CanShareAtlas(const Graphic& first, const Graphic& second);
    static PixelRect WholeOf(const Graphic& graphic);
    static void PlanSteps(Graphic& graphic);
    bool FitAtlas() const;
    Status Premultiply(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);
    Status Downscale(Atlas& atlas, bool isProtected);
    Status Brighten(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);

    GpuDevice& device_;
    std::vector<Graphic> graphics_;
    std::vector<Graphic*> batch_;  ///< the graphics layers of one atlas
    ComposeStep premultiplyStep_{
        .layers = {.hasColor = true, .graphicsAbove = 1}, .color = 0xFF000000, .skipsGamma = true};
    ComposeStep brightenStep_{.layers = {.videos = 1}, .skipsGamma = true};  ///< only videos have a matrix
    std::vector<Atlas> atlases_;
};

}  // namespace mmd
