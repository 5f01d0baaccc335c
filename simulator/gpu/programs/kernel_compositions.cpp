#include <cmath>

#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

/// Where a layer's pixels lie for those of the target. Coordinates count the size of the layer's image as 1.
class Placement {
public:
    Placement(const Arguments& a, const Texture& image)
        : left_(a["dstposX"]),
          top_(a["dstposY"]),
          sine_(a["sinneg"]),
          cosine_(a["cosneg"]),
          stepX_(a["xScaler"]),
          stepY_(a["yScaler"]),
          startX_(a["width_offset"]),
          startY_(a["height_offset"]) {
        // The start names the middle of the first texel; a pixel that covers several lies in their middle.
        const float right = float(cosine_ - sine_) * stepX_, down = float(sine_ + cosine_) * stepY_;
        startX_ += (right - std::copysign(1 / float(image.Width()), right)) / 2;
        startY_ += (down - std::copysign(1 / float(image.Height()), down)) / 2;
    }

    void Source(const Span& span, Coordinates& at) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            const float x = float(span.x + i), y = float(span.y);
            at.x[i] = startX_ + (float(cosine_) * x - float(sine_) * y) * stepX_;
            at.y[i] = startY_ + (float(sine_) * x + float(cosine_) * y) * stepY_;
        }
    }
    Span Target(const Span& span) const { return span.MovedBy(uint32_t(left_), uint32_t(top_)); }

private:
    const int32_t left_, top_;
    const int32_t sine_, cosine_;
    const float stepX_, stepY_;
    float startX_, startY_;
};

class ComposeVideo {
public:
    explicit ComposeVideo(const Arguments& a)
        : luma_(a.Sampled("srcY")),
          chroma_(a.Sampled("srcUV")),
          target_(a["dst"]),
          place_(a, luma_),
          alpha_(a["alpha"]),
          rows_{a["cscRmatrix"], a["cscGmatrix"], a["cscBmatrix"]} {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, chroma, colour;
        place_.Source(span, at);
        luma_.Sample(at, span.count, luma);
        chroma_.Sample(at, span.count, chroma);
        constexpr Lane Texels::*kColours[] = {&Texels::x, &Texels::y, &Texels::z};
        for (uint32_t row = 0; row < 3; ++row) {
            const auto& [y, u, v, offset] = rows_[row];
            Lane& out = colour.*kColours[row];
            for (uint32_t i = 0; i < span.count; ++i)
                out[i] = alpha_ * (y * luma.x[i] + u * chroma.x[i] + v * chroma.y[i] + offset);
        }
        colour.w.fill(alpha_);
        target_.Store(place_.Target(span), colour);
    }

private:
    const Texture luma_, chroma_, target_;
    const Placement place_;
    const float alpha_;
    const std::array<std::array<float, 4>, 3> rows_;
};

constexpr ComputeProgram kComposingKernels[] = {{80, RunKernel<ComposeVideo>}};

}  // namespace

const std::span<const ComputeProgram> kCompositionKernels = kComposingKernels;

}  // namespace sim
