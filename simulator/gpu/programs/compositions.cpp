#include "programs/shaders/compositions.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "programs/code_words.h"
#include "simulator/gpu/programs/layers.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Shaders that compose videos and graphics over a background colour.

namespace sim {
namespace {

constexpr size_t kMostLayers = 7;

using ColorRows = std::array<std::array<float, 4>, 3>;

/// The composition mode. Programs of several modes have the same code, and get the mode as a constant.
uint32_t ModeOf(const DrawArguments& a) { return 203 + uint32_t(std::max(a.Constant(9)[0], 0.0f)); }

bool HasYuvTarget(const DrawArguments& a) {
    const uint32_t mode = ModeOf(a);
    return (mode >= 228 && mode <= 254) || mode == 281;
}
/// Modes that draw one layer over the target's contents.
bool IsOverYuvTarget(const DrawArguments& a) { return ModeOf(a) == 228 || ModeOf(a) == 229; }

/// The matrix from RGB to YUV. Only programs with NV12 targets and the mode that only converts get it as
/// constants; the others use BT.709.
ColorRows ToYuvOf(const DrawArguments& a) {
    constexpr uint32_t kConvertsVideo = 281;
    constexpr ColorRows kUsual{{{0.183f, 0.614f, 0.062f, 0.062f},
                                {-0.101f, -0.338f, 0.439f, 0.5f},
                                {0.439f, -0.399f, -0.04f, 0.5f}}};
    if (HasYuvTarget(a) && ModeOf(a) != kConvertsVideo) return kUsual;
    return {a.Constant(10), a.Constant(11), a.Constant(12)};
}

/// The layers of a mode, from its constants and textures.
class Composition {
public:
    explicit Composition(const DrawArguments& a, bool hasPlanes = false)
        : hasPlanes_(hasPlanes),
          shown_(LayersOf(a.Program())),
          blend_(shown_.hasColor ? std::optional(a.Constant(1)) : std::nullopt) {
        const auto gamma = a.Constant(9);
        if (shown_.videos != 0) blend_.SetGamma(gamma[1], gamma[2]);
        blend_.KeepCodes(hasPlanes || a.Target(0).GetImage().format.number == Number::Float);
        for (uint32_t i = 0; i < shown_.graphicsBelow; ++i) AddPlane(a);
        for (uint32_t i = 0; i < shown_.videos; ++i) AddVideo(a, i);
        for (uint32_t i = 0; i < shown_.graphicsAbove; ++i) AddPlane(a);
    }

protected:
    /// `moved`: offset from the position of the span's pixels, for each layer.
    void Compose(const Span& span, std::span<const std::array<float, 2>> moved, Texels& colors) const {
        std::array<Coordinates, kMostLayers> at;
        const auto& layers = blend_.Layers();
        for (size_t i = 0; i < layers.size(); ++i) {
            places_[i].Find(span, layers[i].picture, at[i]);
            if (moved.empty()) continue;
            for (uint32_t k = 0; k < span.count; ++k) {
                at[i].x[k] += moved[i][0];
                at[i].y[k] += moved[i][1];
            }
        }
        blend_.Compose(at, span.count, colors);
    }

private:
    static programs::ComposedLayers LayersOf(uint32_t program) {
        const auto shader = std::ranges::find(
            programs::kCompositionShaders, program,
            [](const programs::DrawnShader& row) { return programs::CodeNumberOf(row.shader); });
        return programs::LayersOf(NumberOf(shader->mode));
    }

    float NextAlpha(const DrawArguments& a) { return a.Constant(0)[nextAlpha_++ & 3]; }

    // Each texture has coordinates of its own.
    void AddPlane(const DrawArguments& a) {
        const bool isTarget = IsOverYuvTarget(a) && nextUnit_ == 0;
        places_[blend_.Layers().size()] = a.PlaceOf(nextUnit_);
        Layer layer{.picture = a.Sampled(nextUnit_++), .alpha = NextAlpha(a), .isYuv = isTarget};
        if (isTarget) layer.toRgb = InverseOf(ToYuvOf(a));
        blend_.Add(layer);
    }
    void AddVideo(const DrawArguments& a, uint32_t number) {
        Layer layer{.picture = a.Sampled(nextUnit_)};
        layer.SetChroma(a.Sampled(nextUnit_ + 1));
        const PicturePlace place = a.PlaceOf(nextUnit_), chroma = a.PlaceOf(nextUnit_ + 1);
        for (size_t i = 0; i < 2; ++i)
            layer.chromaShift[i] = chroma.origin[i] - place.origin[i] * layer.chromaScale[i];
        places_[blend_.Layers().size()] = place;
        if (!hasPlanes_) blend_.KeepChroma(layer, {place.right[0], place.down[1]});
        nextUnit_ += 2;
        for (uint32_t row = 0; row < 3; ++row) layer.toRgb[row] = a.Constant(3 + 3 * number + row);
        layer.isKeyed = shown_.HasKeyedVideo() && number + 1 == shown_.videos;
        if (layer.isKeyed) {
            const auto key = a.Constant(2);
            layer.key = {key[1], key[2]};
            layer.alpha = key[3];
        } else {
            layer.alpha = NextAlpha(a);
        }
        blend_.Add(layer);
    }

    const bool hasPlanes_;
    const programs::ComposedLayers shown_;
    LayerBlend blend_;
    std::array<PicturePlace, kMostLayers> places_;
    uint32_t nextUnit_ = 0;
    uint32_t nextAlpha_ = 0;
};

class ComposeToFrame : Composition {
public:
    explicit ComposeToFrame(const DrawArguments& a)
        : Composition(a), target_(a.Target(0)), isYuv_(HasYuvTarget(a)), toYuv_(ToYuvOf(a)) {}

    void operator()(const Span& span) const {
        Texels colors;
        Compose(span, {}, colors);
        if (isYuv_) ConvertToYuv(span, colors);
        target_.Store(span, colors);
    }

private:
    /// The result is Cr, Cb and luma, from the lowest component up.
    void ConvertToYuv(const Span& span, Texels& colors) const {
        const Texels rgb = colors;
        for (uint32_t row = 0; row < 3; ++row) {
            const auto& [red, green, blue, offset] = toYuv_[row];
            Lane& out = *std::array{&colors.z, &colors.y, &colors.x}[row];
            for (uint32_t i = 0; i < span.count; ++i)
                out[i] = red * rgb.z[i] + green * rgb.y[i] + blue * rgb.x[i] + offset;
        }
    }

    const Texture target_;
    const bool isYuv_;
    const ColorRows toYuv_;
};

/// For NV12: the first target gets two pixels of an even line, the second one two pixels of the odd line, and
/// the third one the chroma of these four.
class ComposeToNv12 : Composition {
public:
    explicit ComposeToNv12(const DrawArguments& a)
        : Composition(a, true),
          targets_{a.Target(0), a.Target(1), a.Target(2)},
          toYuv_(ToYuvOf(a)),
          steps_{a.Constant(13), a.Constant(14)} {}

    void operator()(const Span& span) const {
        for (uint32_t line = 0; line < 2; ++line) {
            Texels luma{};
            const float down = float(line) - 0.5f;
            Convert(span, {-0.5f, down}, 0, luma.x);
            Convert(span, {0.5f, down}, 0, luma.y);
            targets_[line].Store(span, luma);
        }
        Texels chroma{};
        Convert(span, {}, 1, chroma.x);
        Convert(span, {}, 2, chroma.y);
        targets_[2].Store(span, chroma);
    }

private:
    /// `pixels`: offset from the centre of the four pixels.
    void Convert(const Span& span, std::array<float, 2> pixels, uint32_t row, Lane& out) const {
        std::array<std::array<float, 2>, 2> moved;
        for (size_t i = 0; i < moved.size(); ++i) {
            const auto& [acrossX, downY, acrossY, downX] = steps_[i];
            moved[i] = {pixels[0] * acrossX + pixels[1] * downX, pixels[0] * acrossY + pixels[1] * downY};
        }
        Texels colors;
        Compose(span, moved, colors);
        const auto& [red, green, blue, offset] = toYuv_[row];
        for (uint32_t i = 0; i < span.count; ++i)
            out[i] = red * colors.z[i] + green * colors.y[i] + blue * colors.x[i] + offset;
    }

    const std::array<Texture, 3> targets_;
    const ColorRows toYuv_;
    const std::array<std::array<float, 4>, 2> steps_;
};

constexpr auto kCompositions = [] {
    std::array<DrawnProgram, std::size(programs::kCompositionShaders)> list;
    for (size_t i = 0; i < list.size(); ++i) {
        const programs::DrawnShader& shader = programs::kCompositionShaders[i];
        list[i] = {shader.shader, shader.targets == 3 ? RunPixels<ComposeToNv12> : RunPixels<ComposeToFrame>};
    }
    return list;
}();

}  // namespace

const std::span<const DrawnProgram> kCompositionPrograms = kCompositions;

}  // namespace sim
