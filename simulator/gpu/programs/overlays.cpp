#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Programs that put a picture with transparency over another one.

namespace sim {
namespace {

void Blend(Lane& below, const Lane& above, const Lane& alpha, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) below[i] += (above[i] - below[i]) * alpha[i];
}

/// Onto luma or chroma that the target holds. The overlay's texels begin with what belongs there.
class OverlayOnPlane {
public:
    explicit OverlayOnPlane(const DrawArguments& a)
        : below_(a.Sampled(0)), overlay_(a.Sampled(1)), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels colour, above;
        below_.Load(span, colour);
        place_.Find(span, overlay_, at);
        overlay_.Sample(at, span.count, above);
        Blend(colour.x, above.x, above.w, span.count);
        Blend(colour.y, above.y, above.w, span.count);
        target_.Store(span, colour);
    }

private:
    const Texture below_, overlay_, target_;
    const PicturePlace place_;
};

/// Onto packed 4:2:2. The overlay has luma, U, alpha and V.
class OverlayOnWords {
public:
    explicit OverlayOnWords(const DrawArguments& a)
        : below_(a.Sampled(0)), overlay_(a.Sampled(1)), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Texels words, first, second;
        below_.Load(span, words);
        Read(span, 0, first);
        Read(span, 1, second);
        Blend(words.x, first.x, first.z, span.count);
        Blend(words.y, first.y, first.z, span.count);
        Blend(words.z, second.x, second.z, span.count);
        Blend(words.w, first.w, first.z, span.count);
        target_.Store(span, words);
    }

private:
    void Read(const Span& span, uint32_t part, Texels& texels) const {
        Coordinates at;
        place_.FindPart(span, overlay_, part, 2, at);
        overlay_.Sample(at, span.count, texels);
    }

    const Texture below_, overlay_, target_;
    const PicturePlace place_;
};

/// A video and an overlay onto a target that shows neither yet.
class VideoWithOverlay {
public:
    explicit VideoWithOverlay(const DrawArguments& a)
        : luma_(a.Sampled(0)),
          chroma_(a.Sampled(1)),
          overlay_(a.Sampled(2)),
          target_(a.Target(0)),
          rows_{a.Constant(0), a.Constant(1), a.Constant(2)},
          gamma_(a.Constant(3)[0]),
          videoPlace_(a.PlaceOf(0)),
          overlayPlace_(a.PlaceOf(1)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, chroma, above, colour;
        videoPlace_.Find(span, luma_, at);
        luma_.Sample(at, span.count, luma);
        chroma_.Sample(at, span.count, chroma);
        overlayPlace_.Find(span, overlay_, at);
        overlay_.Sample(at, span.count, above);
        constexpr Lane Texels::*kLanes[] = {&Texels::x, &Texels::y, &Texels::z};
        for (size_t row = 0; row < std::size(kLanes); ++row) {
            const auto& r = rows_[row];
            Lane& out = colour.*kLanes[row];
            for (uint32_t i = 0; i < span.count; ++i) {
                const float value = r[0] * luma.x[i] + r[1] * chroma.x[i] + r[2] * chroma.y[i] + r[3];
                out[i] = std::clamp(value, 0.0f, 1.0f);
                if (gamma_ != 0 && gamma_ != 1) out[i] = std::pow(out[i], gamma_);
            }
            Blend(out, above.*kLanes[row], above.w, span.count);
        }
        colour.w.fill(1);
        target_.Store(span, colour);
    }

private:
    const Texture luma_, chroma_, overlay_, target_;
    const std::array<std::array<float, 4>, 3> rows_;
    const float gamma_;
    const PicturePlace videoPlace_, overlayPlace_;
};

constexpr DrawnProgram kOverlays[] = {
    {programs::kFirstShader + 25, RunPixels<OverlayOnPlane>},
    {programs::kFirstShader + 26, RunPixels<OverlayOnPlane>},
    {programs::kFirstShader + 27, RunPixels<OverlayOnWords>},
    {programs::kFirstShader + 46, RunPixels<VideoWithOverlay>},
};

}  // namespace

const std::span<const DrawnProgram> kOverlayPrograms = kOverlays;

}  // namespace sim
