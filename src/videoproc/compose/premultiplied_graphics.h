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

/// With enough steps for soft edges.
bool HasAlpha(SurfaceFormat format);

/// Gives places to pictures on a sheet, below each other, and returns its size.
class AtlasPacker {
public:
    static constexpr uint32_t kMostSide = 4096;  ///< of sheets with several pictures

    explicit AtlasPacker(uint32_t most = kMostSide) : most_(most) {}

    std::array<int32_t, 2> Next(uint32_t width, uint32_t height) {
        if (top_ != 0 && top_ + height > most_) {
            top_ = 0;
            left_ = size_[0];
        }
        if (left_ + width > SurfaceLayoutPolicy::kLargestSide) {  // only below there is room for it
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

/// The texts of a frame that are scaled. Filters mix colours whether anybody sees them or not, so these are
/// premultiplied by their alpha before. Programs lay only pictures with straight alpha over each other, so a
/// text becomes two of them: a black one, which darkens what lies below as the text does, and its
/// premultiplied colours. These are hardly opaque, and so much brighter: they are added.
class PremultipliedGraphics {
public:
    explicit PremultipliedGraphics(GpuDevice& device) : device_(device) {}

    using Layers = std::array<FrameLayer, 2>;
    /// Finds one that knows a text's light.
    using FindCompositor = std::function<Compositor&(const FrameLayer& graphic)>;

    /// Each frame begins so.
    void Begin() { graphics_.clear(); }
    void Add(const FrameLayer& graphic);
    /// Those that are alike come together on a sheet, which takes hardly more passes than a text alone.
    Status Make(const FindCompositor& findCompositor, const TargetColors& colors, bool isProtected);
    /// The layers of a text, by the order in which they were added. They hold until the next frame.
    Layers LayersOf(size_t index) const;

private:
    using Size = std::array<uint32_t, 2>;
    /// Alpha, and colours.
    using Parts = std::array<OwnedSurface, 2>;
    struct Atlas {
        OwnedSurface pictures{}, bright{};  ///< before they are premultiplied, and once they are bright
        Parts whole{};
        std::vector<Parts> smaller{};
        std::array<VideoSurface*, 2> made{};  ///< the last ones of both parts, before they are bright
        Size size{};
    };
    struct Graphic {
        FrameLayer shown{};
        PixelRect destination{};
        PixelRect seen{};                ///< what filters see of the picture
        size_t steps = 0;                ///< to its size
        Size times{};                    ///< that size, with the first step
        std::array<bool, 2> areKept{};   ///< columns and rows, with their pixels
        Size size{};                     ///< with the last step
        std::array<int32_t, 2> place{};  ///< on the sheet at hand
        const Atlas* atlas = nullptr;
    };

    static bool AreAlike(const Graphic& first, const Graphic& second);
    static PixelRect WholeOf(const Graphic& graphic);
    static void FindSteps(Graphic& graphic);
    bool FitAtlas() const;
    Status Premultiply(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);
    /// Until two taps see all of a text.
    Status Shrink(Atlas& atlas, bool isProtected);
    Status Brighten(Atlas& atlas, Compositor& compositor, const TargetColors& colors, bool isProtected);

    GpuDevice& device_;
    std::vector<Graphic> graphics_;
    std::vector<Graphic*> alike_;  ///< those of one sheet
    ComposeStep overBlack_{
        .layers = {.hasColor = true, .graphicsAbove = 1}, .color = 0xFF000000, .keepsGamma = true};
    ComposeStep brightening_{.layers = {.videos = 1}, .keepsGamma = true};  ///< only videos have a matrix
    std::vector<Atlas> atlases_;
};

}  // namespace mmd
