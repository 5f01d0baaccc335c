/*
 * Runs four pixel shaders over spans of pixels. Each shader object takes its textures and
 * constants from the DrawArguments when it is built; its call operator then computes a span and
 * stores it in target 0. PhaseScaler turns target pixels into source positions, looks up six
 * weights per direction by the position's fraction, and sums 36 weighted samples. Sharpener raises
 * the contrast against four neighbours, for a plane or for packed pairs. The table at the end ties
 * the classes to their Shader values.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Shaders that scale planes with six taps horizontally and vertically, and sharpen the result. A surface
// contains the weights for 64 phases.

namespace sim {
namespace {

constexpr uint32_t kScalerTaps = 6;

/// The taps in one direction. They start two samples before the one at the position.
struct TapRow {
    std::array<Lane, kScalerTaps> weights;
    Lane first;
};

/// Scales a plane. An element of the source has one component; chroma has two, which alternate.
class PhaseScaler {
public:
    PhaseScaler(const DrawArguments& a, uint32_t components)
        : source_(a.Sampled(0)),
          weights_(a.Sampled(1)),
          place_(a.PlaceOf(0)),
          components_(components),
          width_(float(source_.Width()) / float(components)) {}

    // The sum isn't divided by the total of the weights, so the table itself sets the gain.
    void Read(const Span& span, uint32_t component, Lane& out) const {
        TapRow across, down;
        FindTaps(span, 0, across);
        FindTaps(span, 1, down);
        out.fill(0);
        for (uint32_t y = 0; y < kScalerTaps; ++y)
            for (uint32_t x = 0; x < kScalerTaps; ++x) {
                Coordinates at;
                Texels texels;
                for (uint32_t i = 0; i < span.count; ++i) {
                    // Clamped as an element, before the component is added, so that the edge
                    // repeats the same component and not its partner. With two components, element
                    // 3 and component 1 give 3 * 2 + 1 + 0.5 = 7.5, the centre of texel 7.
                    const float column = std::clamp(across.first[i] + float(x), 0.0f, width_ - 1);
                    at.x[i] = column * float(components_) + float(component) + 0.5f;
                    at.y[i] = down.first[i] + float(y) + 0.5f;
                }
                source_.SampleTexels(at, span.count, texels);
                for (uint32_t i = 0; i < span.count; ++i)
                    out[i] += texels.x[i] * across.weights[x][i] * down.weights[y][i];
            }
    }

private:
    void FindTaps(const Span& span, size_t axis, TapRow& taps) const {
        const float size = axis == 0 ? width_ : float(source_.Height());
        const float step = (place_.right[axis] + place_.down[axis]) * size;
        Coordinates at;
        for (uint32_t i = 0; i < span.count; ++i) {
            // A pixel's centre lies half a step on and a sample's half a sample, hence (step - 1)
            // / 2. At half size with no offset, step is 2 and pixel 3 lands on 3 * 2 + 0.5 = 6.5:
            // the taps are samples 4 to 9, three on each side, at phase 32.
            const float place = (place_.origin[axis] + place_.right[axis] * float(span.x + i) +
                                 place_.down[axis] * float(span.y)) *
                                    size +
                                (step - 1) / 2;
            taps.first[i] = std::floor(place) - 2;
            // The fraction is cut down to one of 64 steps; the half then hits the middle of the
            // table's column.
            at.x[i] = std::floor((place - std::floor(place)) * 64) + 0.5f;
            // Rows 0 and 1 serve the horizontal direction, 2 and 3 the vertical one.
            at.y[i] = float(2 * axis) + 0.5f;
        }
        Texels weights;
        weights_.SampleTexels(at, span.count, weights);
        taps.weights[0] = weights.x;
        taps.weights[1] = weights.y;
        taps.weights[2] = weights.z;
        taps.weights[3] = weights.w;
        // A texel holds four weights, so the last two are in the next row, whose z and w go
        // unread.
        for (uint32_t i = 0; i < span.count; ++i) at.y[i] += 1;
        weights_.SampleTexels(at, span.count, weights);
        taps.weights[4] = weights.x;
        taps.weights[5] = weights.y;
    }

    const Texture source_, weights_;
    const PicturePlace place_;
    const uint32_t components_;
    const float width_;
};

template <uint32_t kComponents>
class ScaleByPhases {
public:
    explicit ScaleByPhases(const DrawArguments& a) : scaler_(a, kComponents), target_(a.Target(0)) {}

    void operator()(const Span& span) const {
        Texels result{};
        scaler_.Read(span, 0, result.x);
        if (kComponents == 2) scaler_.Read(span, 1, result.y);
        target_.Store(span, result);
    }

private:
    const PhaseScaler scaler_;
    const Texture target_;
};

/// Adds a part of the difference between a sample and its neighbours.
class Sharpener {
public:
    explicit Sharpener(const DrawArguments& a)
        : source_(a.Sampled(0)),
          texel_(a.Constant(0)),
          strengths_(a.Constant(1)),
          place_(a.PlaceOf(0)),
          next_(a.PlaceOf(1).origin) {}

    void Read(const Span& span, Lane& out, Coordinates& at) const {
        ReadPart(span, 0, place_.right, out, at);
    }
    /// One of several pixels in an element of the target.
    void ReadPart(const Span& span, uint32_t part, Lane& out, Coordinates& at) const {
        ReadPart(span, part, next_, out, at);
    }

private:
    void ReadPart(const Span& span, uint32_t part, const std::array<float, 2>& next, Lane& out,
                  Coordinates& at) const {
        Texels own;
        place_.FindPart(span, source_, part, next, at);
        source_.Sample(at, span.count, own);
        out = own.x;
        // Opposite differences cancel, so flat areas and even slopes stay as they are. At strength
        // 1 across, 0.5 between two samples of 0.4 gets 0.05 from each side and becomes 0.6, if
        // the rows above and below are equal to it.
        for (uint32_t axis = 0; axis < 2; ++axis)
            for (const float side : {-1.0f, 1.0f}) {
                Coordinates beside = at;
                Texels neighbour;
                Lane& lane = axis == 0 ? beside.x : beside.y;
                for (uint32_t i = 0; i < span.count; ++i) lane[i] += side * texel_[axis];
                source_.Sample(beside, span.count, neighbour);
                for (uint32_t i = 0; i < span.count; ++i)
                    out[i] += strengths_[axis] * (own.x[i] - neighbour.x[i]) / 2;
            }
    }

    const Texture source_;
    const std::array<float, 4> texel_, strengths_;
    const PicturePlace place_;
    const std::array<float, 2> next_;
};

class SharpenPlane {
public:
    explicit SharpenPlane(const DrawArguments& a) : sharpener_(a), target_(a.Target(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels result{};
        sharpener_.Read(span, result.x, at);
        target_.Store(span, result);
    }

private:
    const Sharpener sharpener_;
    const Texture target_;
};

/// The same for two pixels, packed with their chroma.
class SharpenToYuy2 {
public:
    explicit SharpenToYuy2(const DrawArguments& a)
        : sharpener_(a), chroma_(a.Sampled(0), a.Sampled(1)), target_(a.Target(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels packed, chroma;
        // Both calls write to the same coordinates, and the chroma is sampled at what the second
        // one leaves, so their order matters.
        sharpener_.ReadPart(span, 0, packed.x, at);
        sharpener_.ReadPart(span, 1, packed.z, at);
        chroma_.Sample(at, span.count, chroma);  // sampled between both pixels
        packed.y = chroma.x;
        packed.w = chroma.y;
        target_.Store(span, packed);
    }

private:
    const Sharpener sharpener_;
    const ChromaPlane chroma_;
    const Texture target_;
};

constexpr DrawnProgram kPhaseScalers[] = {
    {Shader::ScaleLumaByPhases, RunPixels<ScaleByPhases<1>>},
    {Shader::Sharpen, RunPixels<SharpenPlane>},
    {Shader::SharpenToYuy2, RunPixels<SharpenToYuy2>},
    {Shader::ScaleChromaByPhases, RunPixels<ScaleByPhases<2>>},
};

}  // namespace

// The array is private to its unnamed namespace; this span is what others see. It has external
// linkage only through the extern declaration in program_lists.h, as a const at namespace scope is
// otherwise internal, so that include must stay.
const std::span<const DrawnProgram> kPhaseScalerPrograms = kPhaseScalers;

}  // namespace sim
