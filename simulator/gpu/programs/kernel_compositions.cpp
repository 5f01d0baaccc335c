/*
 * Runs the kernels that compose pictures on an RGB target. The ComposeLayers constructor reads the
 * arguments once and turns each picture into a Layer in blend_ and a KernelPlace in places_. For
 * each span, the call operator finds coordinates with these places, lets the blend mix the colours
 * and stores them at the target position. Layers and places belong together by index, so both must
 * be filled in the same order.
 */
#include "programs/kernels/compositions.h"
#include "simulator/gpu/programs/kernel_place.h"
#include "simulator/gpu/programs/layers.h"
#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

// The table entry of a composition names its variant that converts light, so a kernel does so only
// if that name is its own.
bool HasLight(const Arguments& a) { return a.Kernel() == programs::FindComposition(a.Kernel()).withLight; }

/// Kernels that convert transfer functions get the matrix row for blue first, or last if the target's channel
/// order is red first.
bool AreRowsTurned(const Arguments& a) {
    return HasLight(a) && Texture(a["dst"]).GetImage().channels[0] == Channel::X;
}

/// These kernels also know the channel order of half floats.
Texture PixelsOf(const Arguments& a, const Texture& image) {
    return HasLight(a) ? WithBlueFirst(image) : image;
}

/// Transfer function and gamut of the background colour or of a layer. Other kernels don't convert these.
LightConversion LightOf(const Arguments& a, size_t index) {
    if (!HasLight(a)) return {};
    const int32_t from = a[programs::kCurveNames[index]], to = a[programs::kOutputCurveName];
    LightConversion light{.from = programs::TransferFunction(from), .to = programs::TransferFunction(to)};
    const bool areTurned = AreRowsTurned(a);
    // Reversing the names for a target with red first undoes the turned order, so gamut[0] holds
    // the row for blue either way.
    for (size_t row = 0; row < 3; ++row)
        light.gamut[row] = a[programs::kGamutNames[index][areTurned ? 2 - row : row]];
    return light;
}

std::optional<std::array<float, 4>> BackgroundOf(const Arguments& a, const programs::ComposedLayers& layers) {
    if (!layers.hasColor) return std::nullopt;
    const std::array<uint8_t, 4> bytes = a["background"];
    Texels color;
    color.x[0] = bytes[0] / 255.0f;
    color.y[0] = bytes[1] / 255.0f;
    color.z[0] = bytes[2] / 255.0f;
    LightOf(a, 0).Apply(color, 1);
    return std::array{color.x[0], color.y[0], color.z[0], bytes[3] / 255.0f};
}

/// Composes any layers on an RGB target.
class ComposeLayers {
public:
    explicit ComposeLayers(const Arguments& a)
        : kernel_(programs::FindComposition(a.Kernel())),
          shown_(programs::LayersOf(kernel_.mode)),
          blend_(BackgroundOf(a, shown_)),
          target_(PixelsOf(a, a["dst"])),
          left_(a["dstposX"]),
          top_(a["dstposY"]) {
        if (shown_.videos != 0) blend_.SetGamma(a["gamma"], a["approxGamma"]);
        blend_.KeepCodes(target_.GetImage().format.number == Number::Float);
        uint32_t video = 0;
        // `i` counts all pictures, `video` only the videos, which have their own names for
        // matrices and factors. The sum must not exceed kMostPictures, the size of places_.
        for (uint32_t i = 0; i < shown_.CountGraphics() + shown_.videos; ++i) {
            const Texture picture = a.Sampled(programs::kLumaNames[i]);
            Layer layer{.picture = IsVideo(shown_, i) ? picture : PixelsOf(a, picture),
                        .alpha = a[programs::kAlphaNames[i]]};
            // A background colour takes index 0 of the curve and gamut names. With one, picture 0
            // reads index 1; without, index 0.
            layer.light = LightOf(a, i + shown_.hasColor);
            const bool hasLight = HasLight(a);
            if (hasLight && !IsVideo(shown_, i))
                layer.light.factor = 1 / float(a[programs::kPlaneFactorNames[i]]);
            // A set bit marks a planar video: if planarVideos is 2, video 0 is packed and video 1
            // planar.
            if (hasLight && IsVideo(shown_, i) && (kernel_.planarVideos >> video & 1) != 0)
                layer.light.factor = a[programs::kVideoFactorNames[video]];
            // KeepChroma below needs the chroma texture that AddVideo sets. The count advances
            // here, after it has selected the factor.
            if (IsVideo(shown_, i)) AddVideo(a, i, video++, layer);
            KernelPlace place{{a[programs::kStartNames[i][0]], a[programs::kStartNames[i][1]]},
                              {a[programs::kStepNames[i][0]], a[programs::kStepNames[i][1]]},
                              a["sinneg"],
                              a["cosneg"]};
            if (IsVideo(shown_, i) && place.cosine == 1) blend_.KeepChroma(layer, place.step);
            // With 100 texels and a step of 0.02, the start moves by (0.02 - 0.01) / 2 = 0.005,
            // half a texel. With a step of 0.01 it stays.
            place.Centre(layer.picture);
            places_[i] = place;
            blend_.Add(layer);
        }
    }

    void operator()(const Span& span) const {
        std::array<Coordinates, kMostPictures> at;
        for (size_t i = 0; i < blend_.Layers().size(); ++i) places_[i].Find(span, at[i]);
        Texels colors;
        blend_.Compose(at, span.count, colors);
        target_.Store(MoveTo(span, left_, top_), colors);
    }

private:
    static constexpr size_t kMostPictures = 3;

    void AddVideo(const Arguments& a, uint32_t picture, uint32_t video, Layer& layer) const {
        const bool hasLight = HasLight(a), areTurned = AreRowsTurned(a),
                   isPacked = (kernel_.planarVideos >> video & 1) == 0;
        layer.OrderChroma(a.Sampled(programs::kChromaNames[picture]), isPacked);
        for (uint32_t row = 0; row < 3; ++row)
            layer.toRgb[row] = a[programs::kRowNames[video][areTurned ? 2 - row : row]];
        if (hasLight && !isPacked && int32_t(a[programs::kDepthNames[video]]) != 0) layer.CountFromOrigins();
        // Only the last video can have a key: of two videos, video 0 returns here and keeps the
        // layer's defaults.
        if (!shown_.HasKeyedVideo() || video + 1 != shown_.videos) return;
        layer.isKeyed = int32_t(a["lumaFlag"]) != 0;
        layer.key = {a["minLumaKey"], a["maxLumaKey"]};
    }

    // Members are initialised in the order of declaration: shown_ needs kernel_, and blend_ needs
    // shown_ for its background.
    const programs::ComposingKernel kernel_;
    const programs::ComposedLayers shown_;
    LayerBlend blend_;
    const Texture target_;
    const int32_t left_, top_;
    std::array<KernelPlace, kMostPictures> places_;
};

// All kernels in the list share one program, since ComposeLayers looks up by the kernel's name
// what to compose.
constexpr auto kComposers = [] {
    std::array<ComputeProgram, programs::kCompositionKernels.size()> all{};
    for (size_t i = 0; i < all.size(); ++i)
        all[i] = {programs::kCompositionKernels[i].name, RunKernel<ComposeLayers>};
    return all;
}();

}  // namespace

const std::span<const ComputeProgram> kCompositionKernels = kComposers;

}  // namespace sim
