/*
 * Adjusts the brightness, contrast, hue and saturation of picture planes in two ways, both working
 * a span of pixels at a time. The drawn programs read ready-made factors from shader constants and
 * apply one linear formula to four lanes. The compute kernels derive their factors once from named
 * arguments in the constructor, then sample, adjust and store in each call. The call operators are
 * const and change no members, so spans do not depend on each other. Two tables at the end pair
 * each program name with its template instance.
 */
#include <array>
#include <cmath>
#include <numbers>

#include "programs/code_words.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Brightness, contrast, hue and saturation for luma, chroma and packed planes. In the shaders, each component
// becomes constant 0 * component + constant 1 + constant 2 * its partner.

namespace sim {
namespace {

/// The component that hue mixes in: the other one of a chroma pair, or the second and fourth component of
/// packed pixels.
enum class Partner : uint8_t { None, Neighbour, SecondNext };

template <Partner kPartner>
class Adjust {
public:
    explicit Adjust(const DrawArguments& a)
        : source_(a.Sampled(0)),
          target_(a.Target(0)),
          factors_(a.Constant(0)),
          offsets_(a.Constant(1)),
          partners_(a.Constant(2)),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels source, result;
        place_.Find(span, source_, at);
        source_.Sample(at, span.count, source);
        for (size_t lane = 0; lane < 4; ++lane) {
            const Lane &own = source.*kLanes[lane], &partner = source.*kLanes[PartnerOf(lane)];
            Lane& out = result.*kLanes[lane];
            // The sums go to a separate result because a lane's partner must still hold its
            // sampled value when its own turn comes.
            for (uint32_t i = 0; i < span.count; ++i)
                out[i] = factors_[lane] * own[i] + offsets_[lane] + partners_[lane] * partner[i];
        }
        target_.Store(span, result);
    }

private:
    // Flipping one bit makes the pairing mutual: lane ^ 1 pairs 0 with 1 and 2 with 3, lane ^ 2
    // pairs 0 with 2 and 1 with 3. With None a lane is its own partner, so constant 2 simply adds
    // to constant 0.
    static constexpr size_t PartnerOf(size_t lane) {
        if (kPartner == Partner::Neighbour) return lane ^ 1;
        return kPartner == Partner::SecondNext ? lane ^ 2 : lane;
    }

    const Texture source_, target_;
    const std::array<float, 4> factors_, offsets_, partners_;
    const PicturePlace place_;
};

/// The kernels get brightness, contrast, hue and saturation themselves, and calculate the factors.
enum class Adjusted : uint8_t { Luma, Chroma, Words };

template <Adjusted kPart>
class AdjustByControls {
public:
    explicit AdjustByControls(const Arguments& a)
        : source_(a.Sampled("input")),
          target_(Texture(a["output"]).AsFractions()),
          left_(a["dst_posX"]),
          top_(a["dst_posY"]) {
        const std::array<int32_t, 2> from{a["src_posX"], a["src_posY"]};
        const std::array<int32_t, 2> fromSize{a["src_width"], a["src_height"]};
        const std::array<int32_t, 2> toSize{a["dst_width"], a["dst_height"]};
        for (size_t i = 0; i < 2; ++i) {
            start_[i] = float(from[i]);
            // Source distance per target pixel: 1920 to 960 gives a step of 2, so the first pixel
            // samples at start + 1. The lower bound of 1 prevents division by zero.
            step_[i] = float(fromSize[i]) / float(std::max(toSize[i], 1));
        }
        contrast_ = a["contrast"];
        if constexpr (kPart != Adjusted::Chroma) brightness_ = a["brightness"];
        if constexpr (kPart != Adjusted::Luma) {
            const float angle = float(a["hue"]) * std::numbers::pi_v<float> / 180;
            // Contrast scales chroma along with saturation, so both are folded into the sine and
            // cosine.
            const float strength = contrast_ * float(a["saturation"]);
            sine_ = std::sin(angle) * strength;
            cosine_ = std::cos(angle) * strength;
        }
        if constexpr (kPart == Adjusted::Words) isUyvy_ = int32_t(a["isUyvy"]) != 0;
    }

    void operator()(const Span& span) const {
        Coordinates at;
        for (uint32_t i = 0; i < span.count; ++i) {
            at.x[i] = start_[0] + (float(span.x + i) + 0.5f) * step_[0];
            at.y[i] = start_[1] + (float(span.y) + 0.5f) * step_[1];
        }
        Texels texels;
        source_.SampleTexels(at, span.count, texels);
        if constexpr (kPart == Adjusted::Luma) {
            AdjustLuma(texels.x, span.count);
        } else if constexpr (kPart == Adjusted::Chroma) {
            AdjustChroma(texels.x, texels.y, span.count);
        } else if (isUyvy_) {
            // A packed texel carries two luma values and one chroma pair; the flag only decides
            // which lanes hold them.
            AdjustChroma(texels.x, texels.z, span.count);
            AdjustLuma(texels.y, span.count);
            AdjustLuma(texels.w, span.count);
        } else {
            AdjustLuma(texels.x, span.count);
            AdjustLuma(texels.z, span.count);
            AdjustChroma(texels.y, texels.w, span.count);
        }
        // Sampling used positions relative to the target rectangle; its offset is added only here.
        target_.Store(span.MovedBy(uint32_t(left_), uint32_t(top_)), texels);
    }

private:
    // Contrast pivots on black level 16, and brightness, in 8-bit steps, is added afterwards
    // unscaled. With contrast 2 and brightness 10, 116/255 becomes (116 - 16) * 2 + 16 + 10 =
    // 226/255. Nothing is clamped here.
    void AdjustLuma(Lane& luma, uint32_t count) const {
        constexpr float kBlack = 16.0f / 255;
        const float raised = brightness_ / 255;
        for (uint32_t i = 0; i < count; ++i) luma[i] = (luma[i] - kBlack) * contrast_ + kBlack + raised;
    }
    // Rotates and scales the pair around its neutral point, 128/255, so grey stays grey. At 90
    // degrees and strength 1, offsets (x, y) become (y, -x).
    void AdjustChroma(Lane& u, Lane& v, uint32_t count) const {
        constexpr float kMiddle = 128.0f / 255;
        for (uint32_t i = 0; i < count; ++i) {
            // Both offsets are taken before either write, since the new v also needs the old u.
            const float x = u[i] - kMiddle, y = v[i] - kMiddle;
            u[i] = cosine_ * x + sine_ * y + kMiddle;
            v[i] = cosine_ * y - sine_ * x + kMiddle;
        }
    }

    const Texture source_, target_;
    const int32_t left_, top_;
    std::array<float, 2> start_{}, step_{};
    // Neutral defaults for controls that a variant does not read.
    float brightness_ = 0, contrast_ = 1, sine_ = 0, cosine_ = 1;
    bool isUyvy_ = false;
};

constexpr ComputeProgram kControls[] = {
    {KernelName::AdjustLuma, RunKernel<AdjustByControls<Adjusted::Luma>>},
    {KernelName::AdjustChroma, RunKernel<AdjustByControls<Adjusted::Chroma>>},
    {KernelName::AdjustYuy2, RunKernel<AdjustByControls<Adjusted::Words>>},
};

constexpr DrawnProgram kAdjustments[] = {
    {Shader::AdjustLuma, RunPixels<Adjust<Partner::None>>},
    {Shader::AdjustChroma, RunPixels<Adjust<Partner::Neighbour>>},
    {Shader::AdjustYuy2, RunPixels<Adjust<Partner::SecondNext>>},
};

}  // namespace

const std::span<const DrawnProgram> kAdjustmentPrograms = kAdjustments;
const std::span<const ComputeProgram> kAdjustmentKernels = kControls;

}  // namespace sim
