#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// The texts of a frame that are scaled. Filters mix colours whether anybody sees them or not, so these are
/// premultiplied by their alpha before. Programs lay only pictures with straight alpha over each other, so a
/// text becomes two of them: a black one, which darkens what lies below as the text does, and its
/// premultiplied colours. These are hardly opaque, and so much brighter: they are added.
class PremultipliedTexts {
public:
    explicit PremultipliedTexts(GpuDevice& device) : device_(device) {}

    using Layers = std::array<FrameLayer, 2>;
    /// Finds one that knows a text's light.
    using FindCompositor = std::function<Compositor&(const FrameLayer& text)>;

    /// Each frame begins so.
    void Begin() { texts_.clear(); }
    void Add(const FrameLayer& text);
    /// Those that are alike come together on a sheet, which takes hardly more passes than a text alone.
    Status Make(const FindCompositor& findCompositor, const TargetColors& colors, bool isProtected);
    /// The layers of a text, by the order in which they were added. They hold until the next frame.
    Layers LayersOf(size_t index) const;

private:
    using Size = std::array<uint32_t, 2>;
    /// Alpha, and colours.
    using Parts = std::array<OwnedSurface, 2>;
    struct Text {
        FrameLayer shown{};
        PixelRect destination{};
        PixelRect seen{};                ///< what filters see of the picture
        Size halvings{};                 ///< of columns and rows
        std::array<int32_t, 2> place{};  ///< on the sheet at hand
        Size size{};                     ///< of the smallest picture
        const Parts* parts = nullptr;
    };
    struct Sheet {
        OwnedSurface pictures{}, colors{};  ///< before they are premultiplied, and before they are bright
        Parts whole{};
        std::vector<Parts> smaller{};
    };

    static bool AreAlike(const Text& first, const Text& second);
    static void FindSteps(Text& text);
    bool FitOnSheet() const;
    Status Premultiply(Sheet& sheet, Compositor& compositor, const TargetColors& colors, bool isProtected);
    /// Until two taps see all of a text.
    Status Halve(Sheet& sheet, bool isProtected);
    Status Keep(Parts& parts, const Size& size, bool isProtected) const;

    GpuDevice& device_;
    std::vector<Text> texts_;
    std::vector<Text*> alike_;  ///< those of one sheet
    ComposeStep overBlack_{
        .layers = {.hasColor = true, .planesAbove = 1}, .color = 0xFF000000, .keepsGamma = true};
    std::vector<Sheet> sheets_;
};

}  // namespace mmd
