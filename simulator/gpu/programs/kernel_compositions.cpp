#include <algorithm>
#include <cmath>

#include "programs/kernels/compositions.h"
#include "simulator/gpu/programs/layers.h"
#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

/// Where a picture's texels lie for the pixels of the target. The whole picture counts 1 by 1.
struct KernelPlace {
    std::array<float, 2> start{};
    std::array<float, 2> step{};
    int32_t sine = 0;
    int32_t cosine = 1;

    /// The start names the middle of the first texel; a pixel that covers several lies in their middle.
    void Centre(const Texture& picture) {
        const std::array size{float(picture.Width()), float(picture.Height())};
        const std::array moves{float(cosine - sine) * step[0], float(sine + cosine) * step[1]};
        for (size_t i = 0; i < 2; ++i) start[i] += (moves[i] - std::copysign(1 / size[i], moves[i])) / 2;
    }
    void Find(const Span& span, Coordinates& at) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            const float x = float(span.x + i), y = float(span.y);
            at.x[i] = start[0] + (float(cosine) * x - float(sine) * y) * step[0];
            at.y[i] = start[1] + (float(sine) * x + float(cosine) * y) * step[1];
        }
    }
};

/// The target's pixels for a span; those left of the target or above it don't exist.
Span MoveTo(const Span& span, int32_t left, int32_t top) {
    return span.MovedBy(uint32_t(left), uint32_t(top));
}

/// The light of the colour below, or of a picture behind it. Plain kernels know nothing about light.
LightConversion LightOf(const Arguments& a, size_t index) {
    const programs::ComposingKernel& kernel = *programs::FindComposition(a.Kernel());
    if (a.Kernel() != kernel.withLight) return {};
    const int32_t from = a[programs::kCurveNames[index]], to = a[programs::kOutputCurveName];
    LightConversion light{.from = programs::LightCurve(from), .to = programs::LightCurve(to)};
    for (size_t row = 0; row < 3; ++row) light.gamut[row] = a[programs::kGamutNames[index][row]];
    return light;
}

std::optional<std::array<float, 4>> BackgroundOf(const Arguments& a, const programs::ComposedLayers& layers) {
    if (!layers.hasColour) return std::nullopt;
    const std::array<uint8_t, 4> bytes = a["background"];
    Texels colour;
    colour.x[0] = bytes[0] / 255.0f;
    colour.y[0] = bytes[1] / 255.0f;
    colour.z[0] = bytes[2] / 255.0f;
    LightOf(a, 0).Apply(colour, 1);
    return std::array{colour.x[0], colour.y[0], colour.z[0], bytes[3] / 255.0f};
}

/// Any layers on an RGB target.
class ComposeLayers {
public:
    explicit ComposeLayers(const Arguments& a)
        : kernel_(*programs::FindComposition(a.Kernel())),
          shown_(programs::LayersOf(kernel_.mode)),
          blend_(BackgroundOf(a, shown_)),
          target_(a["dst"]),
          left_(a["dstposX"]),
          top_(a["dstposY"]) {
        if (shown_.videos != 0) blend_.SetGamma(a["gamma"], a["approxGamma"]);
        uint32_t video = 0;
        for (uint32_t i = 0; i < shown_.Planes() + shown_.videos; ++i) {
            Layer layer{.picture = a.Sampled(programs::kLumaNames[i]), .alpha = a[programs::kAlphaNames[i]]};
            layer.light = LightOf(a, i + shown_.hasColour);
            const bool hasLight = a.Kernel() == kernel_.withLight;
            if (hasLight && !IsVideo(shown_, i))
                layer.light.factor = 1 / float(a[programs::kPlaneFactorNames[i]]);
            if (hasLight && IsVideo(shown_, i) && (kernel_.planarVideos >> video & 1) != 0)
                layer.light.factor = a[programs::kVideoFactorNames[video]];
            if (IsVideo(shown_, i)) AddVideo(a, i, video++, layer);
            KernelPlace place{{a[programs::kStartNames[i][0]], a[programs::kStartNames[i][1]]},
                              {a[programs::kStepNames[i][0]], a[programs::kStepNames[i][1]]},
                              a["sinneg"],
                              a["cosneg"]};
            place.Centre(layer.picture);
            places_[i] = place;
            blend_.Add(layer);
        }
    }

    void operator()(const Span& span) const {
        std::array<Coordinates, kMostPictures> at;
        for (size_t i = 0; i < blend_.Layers().size(); ++i) places_[i].Find(span, at[i]);
        Texels colours;
        blend_.Compose(at, span.count, colours);
        target_.Store(MoveTo(span, left_, top_), colours);
    }

private:
    static constexpr size_t kMostPictures = 3;

    void AddVideo(const Arguments& a, uint32_t picture, uint32_t video, Layer& layer) const {
        const Texture chroma = a.Sampled(programs::kChromaNames[picture]);
        // Packed pictures have Cb in their second byte and Cr in the last one.
        const bool isPacked = chroma.GetImage().format.bits[2] != 0;
        layer.chroma.emplace(chroma.Selecting(isPacked ? std::array<uint32_t, 4>{3, 1, 2, 3}
                                                       : std::array<uint32_t, 4>{1, 0, 2, 3}));
        for (uint32_t row = 0; row < 3; ++row) layer.toRgb[row] = a[programs::kRowNames[video][row]];
        if (!shown_.HasKeyedVideo() || video + 1 != shown_.videos) return;
        layer.isKeyed = int32_t(a["lumaFlag"]) != 0;
        layer.key = {a["minLumaKey"], a["maxLumaKey"]};
    }

    const programs::ComposingKernel& kernel_;
    const programs::ComposedLayers shown_;
    LayerBlend blend_;
    const Texture target_;
    const int32_t left_, top_;
    std::array<KernelPlace, kMostPictures> places_;
};

/// One RGB picture on an NV12 target. Four pixels share their chroma.
class ConvertToNv12 {
public:
    explicit ConvertToNv12(const Arguments& a)
        : source_(a.Sampled("src")),
          luma_(a["dstY"]),
          chroma_(a["dstUV_w"]),
          rows_{a["cscRmatrix"], a["cscGmatrix"], a["cscBmatrix"]},
          left_(a["dstposX"]),
          top_(a["dstposY"]),
          alpha_(a["alpha"]),
          place_{{a["width_offset"], a["height_offset"]},
                 {a["xScaler"], a["yScaler"]},
                 a["sinneg"],
                 a["cosneg"]} {
        place_.Centre(source_);
    }

    void operator()(const Span& span) const {
        Coordinates at;
        Texels colours, out{};
        place_.Find(span, at);
        source_.Sample(at, span.count, colours);
        Convert(colours, 0, span.count, out.x);
        const Span place = MoveTo(span, left_, top_);
        luma_.Store(place, out);
        if (place.y % 2 != 0) return;
        // Between the four pixels that begin with an even column.
        const uint32_t skipped = place.x % 2, pairs = (span.count - std::min(span.count, skipped)) / 2;
        const float sine = float(place_.sine), cosine = float(place_.cosine);
        const std::array half{(cosine - sine) / 2 * place_.step[0], (sine + cosine) / 2 * place_.step[1]};
        for (uint32_t i = 0; i < pairs; ++i) {
            at.x[i] = at.x[2 * i + skipped] + half[0];
            at.y[i] = at.y[2 * i + skipped] + half[1];
        }
        source_.Sample(at, pairs, colours);
        Convert(colours, 1, pairs, out.x);
        Convert(colours, 2, pairs, out.y);
        chroma_.Store({(place.x + skipped) / 2, place.y / 2, pairs}, out);
    }

private:
    void Convert(const Texels& colours, uint32_t row, uint32_t count, Lane& out) const {
        const auto& [red, green, blue, offset] = rows_[row];
        for (uint32_t i = 0; i < count; ++i)
            out[i] = alpha_ * (red * colours.z[i] + green * colours.y[i] + blue * colours.x[i]) + offset;
    }

    const Texture source_, luma_, chroma_;
    const std::array<std::array<float, 4>, 3> rows_;
    const int32_t left_, top_;
    const float alpha_;
    KernelPlace place_;
};

constexpr auto kComposers = [] {
    std::array<ComputeProgram, programs::kCompositionKernels.size()> all{};
    for (size_t i = 0; i < all.size(); ++i) {
        const uint32_t id = programs::kCompositionKernels[i].id;
        all[i] = {id, id == 97 ? RunKernel<ConvertToNv12> : RunKernel<ComposeLayers>};
    }
    return all;
}();

}  // namespace

const std::span<const ComputeProgram> kCompositionKernels = kComposers;

}  // namespace sim
