/*
 * Converts video planes to RGB or packed formats, splits chroma into planes, and scales pictures
 * with four taps per axis. A program takes its textures, coordinates and constants from the
 * arguments of a draw, and its call operator then handles a span of pixels: it finds coordinates,
 * samples, combines the lanes and stores them. Luma and chroma are sampled separately, since they
 * can differ in planes and positions. The cubic programs share a reader that returns filtered
 * texels together with the coordinates for chroma.
 */
#include <array>
#include <cmath>
#include <span>

#include "programs/code_words.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/to_rgb.h"
#include "simulator/gpu/shading/draw.h"

// Shaders that convert between formats and colour models, with or without scaling.

namespace sim {
namespace {

// Constants 0 to 2 are the rows of the matrix. The register of the power differs: plain conversion
// has it in 3, cubic scaling in 5.
ToRgb ReadMatrix(const DrawArguments& a, uint32_t powerRegister) {
    return {{a.Constant(0), a.Constant(1), a.Constant(2)}, a.Constant(powerRegister)[0]};
}

/// A video with one, two or three planes.
template <uint32_t kPlanes>
class Video {
public:
    explicit Video(const DrawArguments& a, uint32_t chromaUnit = 1)
        : luma_(a.Sampled(0)),
          u_(luma_, a.Sampled(chromaUnit)),
          v_(luma_, a.Sampled(chromaUnit + (kPlanes == 3 ? 1 : 0))) {}

    const Texture& Luma() const { return luma_; }
    // With two planes, one sample has U in `x` and V in `y`. With three, `u` has to be copied
    // before the second sample overwrites `texels`.
    void ReadChroma(const Coordinates& at, uint32_t count, Lane& u, Lane& v) const {
        Texels texels;
        u_.Sample(at, count, texels);
        u = texels.x;
        if (kPlanes == 3) v_.Sample(at, count, texels);
        v = kPlanes == 3 ? texels.x : texels.y;
    }

private:
    // Has to be declared first, since the chroma planes are constructed with it.
    const Texture luma_;
    const ChromaPlane u_, v_;
};

template <uint32_t kPlanes>
class VideoToRgb {
public:
    explicit VideoToRgb(const DrawArguments& a)
        : video_(a),
          toRgb_(ReadMatrix(a, 3)),
          target_(a.Target(0)),
          place_(FindMiddles(a.PlaceOf(0), video_.Luma())),
          chromaShift_(a.PlaceOf(1).origin) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, color;
        Lane u, v;
        place_.Find(span, video_.Luma(), at);
        video_.Luma().Sample(at, span.count, luma);
        // Luma has to be sampled before this, because the same coordinates are now shifted for
        // chroma.
        for (uint32_t i = 0; i < span.count; ++i) {
            at.x[i] += chromaShift_[0];
            at.y[i] += chromaShift_[1];
        }
        video_.ReadChroma(at, span.count, u, v);
        if (kPlanes == 3) std::swap(u, v);  // YV12 has V first
        toRgb_(luma.x, u, v, span.count, color);
        target_.Store(span, color);
    }

private:
    /// For three planes, the library passes coordinates of the first texel's corner, even if the sampler
    /// filters.
    static PicturePlace FindMiddles(PicturePlace place, const Texture& luma) {
        if (kPlanes != 3 || !luma.IsFiltered()) return place;
        // Half a texel leads from the corner to the middle. Coordinates span the whole picture
        // from 0 to 1, so with 1920 columns this is 0.5 / 1920.
        place.origin[0] += 0.5f / float(luma.Width());
        place.origin[1] += 0.5f / float(luma.Height());
        return place;
    }

    const Video<kPlanes> video_;
    const ToRgb toRgb_;
    const Texture target_;
    const PicturePlace place_;
    const std::array<float, 2> chromaShift_;
};

/// Packs luma, U and V of each pixel, with an opaque alpha.
template <uint32_t kPlanes>
class VideoToAyuv {
public:
    explicit VideoToAyuv(const DrawArguments& a) : video_(a), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, packed;
        place_.Find(span, video_.Luma(), at);
        video_.Luma().Sample(at, span.count, luma);
        packed.x = luma.x;
        video_.ReadChroma(at, span.count, packed.y, packed.z);
        packed.w.fill(1);
        target_.Store(span, packed);
    }

private:
    const Video<kPlanes> video_;
    const Texture target_;
    const PicturePlace place_;
};

/// An element of the target contains two pixels.
class Nv12ToYuy2 {
public:
    explicit Nv12ToYuy2(const DrawArguments& a)
        : video_(a), target_(a.Target(0)), place_(a.PlaceOf(0)), next_(a.PlaceOf(1).origin) {}

    void operator()(const Span& span) const {
        Coordinates at, middle;
        Texels first, second, packed;
        place_.FindPart(span, video_.Luma(), 0, next_, middle);
        video_.Luma().Sample(middle, span.count, first);
        place_.FindPart(span, video_.Luma(), 1, next_, at);
        video_.Luma().Sample(at, span.count, second);
        // `middle` has held the coordinates of the first pixel so far. It becomes the mean of
        // both, so that the chroma they share is read between them: 0.25 and 0.75 give 0.5.
        for (uint32_t i = 0; i < span.count; ++i) {
            middle.x[i] = (middle.x[i] + at.x[i]) / 2;
            middle.y[i] = (middle.y[i] + at.y[i]) / 2;
        }
        // The lanes of an element are first luma, U, second luma and V.
        video_.ReadChroma(middle, span.count, packed.y, packed.w);
        packed.x = first.x;
        packed.z = second.x;
        target_.Store(span, packed);
    }

private:
    const Video<2> video_;
    const Texture target_;
    const PicturePlace place_;
    const std::array<float, 2> next_;
};

/// Splits interleaved chroma into planes for V and U, four samples at a time.
class DivideChroma {
public:
    explicit DivideChroma(const DrawArguments& a)
        : source_(a.Sampled(0)),
          v_(a.Target(0)),
          u_(a.Target(1)),
          place_(a.PlaceOf(0)),
          next_(a.PlaceOf(1).origin) {}

    void operator()(const Span& span) const {
        Texels u, v;
        // Each turn reads one pair per element and fills the same lane of both targets, so four
        // turns complete an element of V and one of U.
        for (uint32_t part = 0; part < 4; ++part) {
            Coordinates at;
            Texels pair;
            place_.FindPart(span, source_, part, next_, at);
            source_.Sample(at, span.count, pair);
            u.*kLanes[part] = pair.x;
            v.*kLanes[part] = pair.y;
        }
        u_.Store(span, u);
        v_.Store(span, v);
    }

private:
    const Texture source_, v_, u_;
    const PicturePlace place_;
    const std::array<float, 2> next_;
};

/// Samples with four taps horizontally and vertically. A surface contains the weights of each phase.
class CubicReader {
public:
    /// `channels`: number of channels that the caller needs.
    CubicReader(const Texture& picture, const Texture& weights, const PicturePlace& place, size_t channels)
        : picture_(picture), weights_(weights), place_(place), channels_(channels) {}

    /// `at` gets the coordinates for chroma, which the sampler filters.
    void Read(const Span& span, Texels& out, Coordinates& at) {
        // `x` and `y` are in texels, with 0 at the middle of the first one. The added term leads
        // from the corner of a target pixel to its middle: if 100 texels are scaled to 200 pixels
        // from origin 0, a step is 0.5 texels, and the pixels lie at -0.25, 0.25 and so on. At
        // equal size the term is 0.
        const float width = float(picture_.Width()), height = float(picture_.Height());
        out = {};
        for (uint32_t i = 0; i < span.count; ++i) {
            const float x = PlaceOf(span, i, 0) * width + (Step(0) * width - 1) / 2;
            const float y = PlaceOf(span, i, 1) * height + (Step(1) * height - 1) / 2;
            at.x[i] = (x + 0.5f) / width;
            at.y[i] = (y + 0.5f) / height;
            FindPhase(x, taps_.x[i], phases_.x[i]);
            FindPhase(y, taps_.y[i], phases_.y[i]);
        }
        std::array<Texels, 2> weights;
        for (uint32_t axis = 0; axis < 2; ++axis) ReadWeights(axis, span.count, weights[axis]);
        for (uint32_t tap = 0; tap < 16; ++tap) AddTap(tap % 4, tap / 4, weights, span.count, out);
    }

private:
    // The sum also serves pictures turned by 90 degrees: on each axis one of the two terms is then
    // 0, as it is without a turn.
    float Step(size_t axis) const { return place_.right[axis] + place_.down[axis]; }
    float PlaceOf(const Span& span, uint32_t i, size_t axis) const {
        return place_.origin[axis] + place_.right[axis] * float(span.x + i) +
               place_.down[axis] * float(span.y);
    }
    /// The nearest phase that has weights. After the last phase comes the next texel.
    void FindPhase(float place, float& texel, float& phase) const {
        // With 32 phases, a place of 4.99 is rounded to 160, which is texel 5 with phase 0, since
        // there is no phase 32. A place of -0.25 becomes texel -1 with phase 24, because `floor`
        // rounds down for negative numbers too.
        const float phases = float(weights_.Width()), nearest = std::round(place * phases);
        texel = std::floor(nearest / phases);
        phase = nearest - texel * phases;
    }
    void ReadWeights(uint32_t axis, uint32_t count, Texels& weights) const {
        Coordinates at;
        const Lane& phases = axis == 0 ? phases_.x : phases_.y;
        for (uint32_t i = 0; i < count; ++i) {
            // A column of the surface is a phase. Row 0 has the horizontal weights and row 1 the
            // vertical ones, and the four channels of a texel belong to the four taps. Adding 0.5
            // addresses the middle of the texel.
            at.x[i] = phases[i] + 0.5f;
            at.y[i] = float(axis) + 0.5f;
        }
        weights_.SampleTexels(at, count, weights);
    }
    void AddTap(uint32_t x, uint32_t y, const std::array<Texels, 2>& weights, uint32_t count,
                Texels& out) const {
        Coordinates at;
        Texels texels;
        for (uint32_t i = 0; i < count; ++i) {
            // The taps lie at -1 to 2 texels from the one found. With half a texel added for the
            // middle, the offset is `x - 0.5`, so tap 1 reads the found texel itself.
            at.x[i] = taps_.x[i] + float(x) - 0.5f;
            at.y[i] = taps_.y[i] + float(y) - 0.5f;
        }
        picture_.SampleTexels(at, count, texels);
        const float* const across = (weights[0].*kLanes[x]).data();
        const float* const down = (weights[1].*kLanes[y]).data();
        // Lanes that the caller doesn't need keep the 0 that `Read` has set.
        for (const auto lane : std::span(kLanes).first(channels_)) {
            const float* const texel = (texels.*lane).data();
            float* const sum = (out.*lane).data();
            for (uint32_t i = 0; i < count; ++i) sum[i] += texel[i] * across[i] * down[i];
        }
    }

    const Texture& picture_;
    const Texture& weights_;
    const PicturePlace& place_;
    const size_t channels_;
    Coordinates taps_{}, phases_{};
};

// The reader changes its taps and phases while it runs, so a call makes its own one, and the
// program itself stays constant.
class ScaleCubic {
public:
    explicit ScaleCubic(const DrawArguments& a)
        : source_(a.Sampled(0)), weights_(a.Sampled(1)), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels texels;
        CubicReader(source_, weights_, place_, 4).Read(span, texels, at);
        target_.Store(span, texels);
    }

private:
    const Texture source_, weights_, target_;
    const PicturePlace place_;
};

/// Scales the luma of a video; the sampler does its chroma.
template <bool kToRgb>
class Nv12Cubic {
public:
    explicit Nv12Cubic(const DrawArguments& a)
        : luma_(a.Sampled(0)),
          weights_(a.Sampled(1)),
          chroma_(luma_, a.Sampled(2)),
          toRgb_(ReadMatrix(a, 5)),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, chroma, color;
        // One channel is enough, as just `luma.x` is used below. This has to run before chroma is
        // sampled, because it also fills `at`.
        CubicReader(luma_, weights_, place_, 1).Read(span, luma, at);
        chroma_.Sample(at, span.count, chroma);
        if (kToRgb) {
            toRgb_(luma.x, chroma.x, chroma.y, span.count, color);
        } else {
            color = {luma.x, chroma.x, chroma.y, {}};
            color.w.fill(1);
        }
        target_.Store(span, color);
    }

private:
    const Texture luma_, weights_;
    const ChromaPlane chroma_;
    const ToRgb toRgb_;
    const Texture target_;
    const PicturePlace place_;
};

constexpr DrawnProgram kConversions[] = {
    {Shader::VideoToRgb, RunPixels<VideoToRgb<2>>},
    {Shader::VideoToRgbCubic, RunPixels<Nv12Cubic<true>>},
    {Shader::ScalePlaneByWeights, RunPixels<ScaleCubic>},
    {Shader::VideoToAyuv, RunPixels<VideoToAyuv<2>>},
    {Shader::PlanesToAyuv, RunPixels<VideoToAyuv<3>>},
    {Shader::ScaleRgbByWeights, RunPixels<ScaleCubic>},
    {Shader::VideoToAyuvCubic, RunPixels<Nv12Cubic<false>>},
    {Shader::DivideChroma, RunPixels<DivideChroma>},
    {Shader::Nv12ToYuy2, RunPixels<Nv12ToYuy2>},
    {Shader::PlanesToRgb, RunPixels<VideoToRgb<3>>},
};

}  // namespace

// Takes its length from the array above, so a new row there is enough to add a program to the
// list.
const std::span<const DrawnProgram> kConversionPrograms = kConversions;

}  // namespace sim
