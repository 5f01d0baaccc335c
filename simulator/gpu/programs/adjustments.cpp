#include <array>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Brightness, contrast, hue and saturation of luma, chroma and packed pictures: each component becomes
// constant 0 times itself plus constant 1, plus constant 2 times its partner.

namespace sim {
namespace {

/// Partners are neighbours in pairs of chroma, and the second and fourth component of packed pictures.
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
        constexpr Lane Texels::*kLanes[] = {&Texels::x, &Texels::y, &Texels::z, &Texels::w};
        Coordinates at;
        Texels source, result;
        place_.Find(span, source_, at);
        source_.Sample(at, span.count, source);
        for (size_t lane = 0; lane < 4; ++lane) {
            const Lane &own = source.*kLanes[lane], &partner = source.*kLanes[PartnerOf(lane)];
            Lane& out = result.*kLanes[lane];
            for (uint32_t i = 0; i < span.count; ++i)
                out[i] = factors_[lane] * own[i] + offsets_[lane] + partners_[lane] * partner[i];
        }
        target_.Store(span, result);
    }

private:
    static constexpr size_t PartnerOf(size_t lane) {
        if (kPartner == Partner::Neighbour) return lane ^ 1;
        return kPartner == Partner::SecondNext ? lane ^ 2 : lane;
    }

    const Texture source_, target_;
    const std::array<float, 4> factors_, offsets_, partners_;
    const PicturePlace place_;
};

constexpr DrawnProgram kAdjustments[] = {
    {programs::kFirstShader + 36, RunPixels<Adjust<Partner::None>>},
    {programs::kFirstShader + 37, RunPixels<Adjust<Partner::Neighbour>>},
    {programs::kFirstShader + 38, RunPixels<Adjust<Partner::SecondNext>>},
};

}  // namespace

const std::span<const DrawnProgram> kAdjustmentPrograms = kAdjustments;

}  // namespace sim
