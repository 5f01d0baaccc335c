#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/to_rgb.h"

// Kernels that convert between formats, with or without scaling.

namespace sim {
namespace {

/// Normalised coordinates in the source for pixels of the target.
class StretchedPicture {
public:
    StretchedPicture(const Arguments& a, const Texture& luma)
        : StretchedPicture(a, luma, a["width_offset"], a["height_offset"], 1) {}
    /// For chroma, whose texels cover two pixels.
    StretchedPicture(const Arguments& a, const Texture& luma, float startX, float startY,
                     float pixelsPerTexel = 2)
        : size_{float(luma.Width()), float(luma.Height())},
          start_{startX, startY},
          step_{a["xScaler"], a["yScaler"]},
          left_(a["dstposX"]),
          top_(a["dstposY"]) {
        const std::array<float, 2> first{a["width_offset"], a["height_offset"]};
        for (size_t i = 0; i < 2; ++i) {
            begin_[i] = first[i] - 0.5f / size_[i];
            end_[i] = begin_[i] + float(a.Items()[i]) * step_[i];
            // The start is the centre of the first texel; move it to the centre of the area that a pixel
            // covers.
            start_[i] += (step_[i] - pixelsPerTexel / size_[i]) / 2;
        }
    }

    /// Coordinates of pixels in one of the source's planes, with an offset of `right` and `down`. They stay
    /// inside the source rectangle, so that nothing bleeds in.
    void Find(const Span& span, const Texture& plane, Coordinates& at, float right = 0,
              float down = 0) const {
        const Axis across = AxisOf(plane.Width(), 0), lines = AxisOf(plane.Height(), 1);
        for (uint32_t i = 0; i < span.count; ++i) {
            at.x[i] = across.PlaceOf(start_[0] + (float(span.x + i) + right) * step_[0]);
            at.y[i] = lines.PlaceOf(start_[1] + (float(span.y) + down) * step_[1]);
        }
    }
    Span TargetOf(const Span& span) const { return span.MovedBy(uint32_t(left_), uint32_t(top_)); }

private:
    /// Columns or rows of a plane, from the centre of the first texel to that of the last one.
    struct Axis {
        float texels;  ///< size of the source; with an odd size, it only includes half of the last chroma
                       ///< sample
        float size, first, last;

        float PlaceOf(float place) const { return std::max(std::min(place * texels, last), first) / size; }
    };
    Axis AxisOf(uint32_t size, size_t axis) const {
        constexpr float kRounding = 0.01f;
        const float texels = float(size) == size_[axis] ? size_[axis] : size_[axis] / 2;
        return {texels, float(size), std::floor(begin_[axis] * texels + kRounding) + 0.5f,
                std::ceil(end_[axis] * texels - kRounding) - 0.5f};
    }

    const std::array<float, 2> size_;  ///< in pixels
    std::array<float, 2> start_, begin_, end_;
    const std::array<float, 2> step_;
    const int32_t left_, top_;
};

/// Converts NV12, P010 or packed 4:2:2. Packed pictures are bound twice: for luma with two components, for
/// chroma in pairs.
template <bool kIsPacked>
class ConvertToRgb {
public:
    explicit ConvertToRgb(const Arguments& a)
        : luma_(a.Sampled("srcY")),
          chroma_(a.Sampled("srcUV")),
          target_(a["dst"]),
          lumaPlace_(a, luma_),
          chromaPlace_(FindChroma(a, luma_)),
          toRgb_(ReadRows(a), a["gamma"]),
          alpha_(a["alpha"]) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, chroma, color;
        lumaPlace_.Find(span, luma_, at);
        luma_.Sample(at, span.count, luma);
        chromaPlace_.Find(span, chroma_, at);
        chroma_.Sample(at, span.count, chroma);
        const Lane& v = kIsPacked ? chroma.w : chroma.y;
        const Lane& u = kIsPacked ? chroma.y : chroma.x;
        toRgb_(luma.x, u, v, span.count, color);
        std::swap(color.x, color.z);  // the target has blue first
        color.w.fill(alpha_);
        target_.Store(lumaPlace_.TargetOf(span), color);
    }

private:
    /// Kernels for ten bits read 16-bit integers, so the factors are scaled.
    static ToRgb::Rows ReadRows(const Arguments& a) {
        ToRgb::Rows rows{a["cscRmatrix"], a["cscGmatrix"], a["cscBmatrix"]};
        if (a.Kernel() != KernelName::P010ToRgb && a.Kernel() != KernelName::P010ToRgbWithGamma) return rows;
        for (auto& row : rows)
            for (size_t i = 0; i < 3; ++i) row[i] /= 65535;
        return rows;
    }
    static StretchedPicture FindChroma(const Arguments& a, const Texture& luma) {
        if constexpr (!kIsPacked) return {a, luma, a["width_offset_UV"], a["height_offset_UV"]};
        const float left = a["width_offset"];  // chroma is sited at the left pixel
        return {a, luma, left + 0.5f / float(luma.Width()), a["height_offset"], 1};
    }

    const Texture luma_, chroma_, target_;
    const StretchedPicture lumaPlace_, chromaPlace_;
    const ToRgb toRgb_;
    const float alpha_;
};

/// Lines that a kernel converts: all, or those of a field.
enum class FieldLines : uint32_t { All, Even, Odd };

template <FieldLines kLines>
class PackedToPlanes {
public:
    explicit PackedToPlanes(const Arguments& a)
        : luma_(a.Sampled("srcY")),
          chroma_(a.Sampled("srcUV")),
          lumaTarget_(a["dstY"]),
          chromaTarget_(a["dstUV"]),
          place_(a, luma_) {}

    void operator()(const Span& span) const {
        constexpr uint32_t kStep = kLines == FieldLines::All ? 1 : 2;  // from one line to the next
        const Span to = place_.TargetOf(span);
        if (kLines != FieldLines::All && to.y % 2 != uint32_t(kLines == FieldLines::Odd)) return;
        Coordinates at;
        Texels texels;
        place_.Find(span, luma_, at);
        luma_.Sample(at, span.count, texels);
        lumaTarget_.Store(to, texels);

        // Vertical subsampling: two lines share their chroma. Horizontally it already is subsampled.
        if (to.y / kStep % 2 != 0) return;
        Texels below, pairs{};
        place_.Find(span, chroma_, at, 0.5f);
        chroma_.Sample(at, span.count, texels);
        place_.Find(span, chroma_, at, 0.5f, float(kStep));
        chroma_.Sample(at, span.count, below);
        // Interlaced 4:2:0: chroma is sited at a quarter or three quarters between two lines of a field.
        constexpr float kBelow = kLines == FieldLines::Even  ? 0.25f
                                 : kLines == FieldLines::Odd ? 0.75f
                                                             : 0.5f;
        uint32_t count = 0;
        for (uint32_t i = to.x % 2; i < span.count; i += 2, ++count) {
            pairs.x[count] = std::lerp(texels.y[i], below.y[i], kBelow);
            pairs.y[count] = std::lerp(texels.w[i], below.w[i], kBelow);
        }
        const uint32_t line = kLines == FieldLines::All ? to.y / 2 : to.y / 4 * 2 + to.y % 2;
        chromaTarget_.Store({(to.x + 1) / 2, line, count}, pairs);
    }

private:
    const Texture luma_, chroma_, lumaTarget_, chromaTarget_;
    const StretchedPicture place_;
};

/// Converts to packed 4:2:2: each pixel writes its luma and one half of the pair's chroma. If only one pixel
/// of a pair is in the picture, the second one determines both halves.
class PlanesToPacked {
public:
    explicit PlanesToPacked(const Arguments& a)
        : luma_(a.Sampled("srcY")),
          chroma_(a.Sampled("srcUV")),
          target_(a["dst"]),
          place_(a, luma_),
          chromaPlace_(a, luma_, a["width_offset_UV"], a["height_offset_UV"]),
          width_(a.Items()[0]) {}

    void operator()(const Span& span) const {
        const Span to = place_.TargetOf(span);
        const uint32_t end = to.x + span.count;
        Coordinates at;
        Texels texels, chroma, beside;
        place_.Find(span, luma_, at);
        luma_.Sample(at, span.count, texels);
        // Both halves are sampled between the two pixels.
        chromaPlace_.Find(span, chroma_, at, 0.5f);
        for (uint32_t i = 1; i < span.count; ++i)
            if ((to.x + i) % 2 != 0) at.x[i] = at.x[i - 1];
        chroma_.Sample(at, span.count, chroma);
        for (uint32_t i = 0; i < span.count; ++i)
            texels.y[i] = (to.x + i) % 2 == 0 ? chroma.x[i] : chroma.y[i];
        if (span.x + span.count == width_ && end % 2 != 0 && end < target_.Width()) {
            target_.Load({end - 1, to.y, 1}, beside);
            texels.y[span.count - 1] = beside.y[0];
        }
        target_.Store(to, texels);
        if (span.x == 0 && to.x % 2 != 0) {
            target_.Load({to.x - 1, to.y, 1}, beside);
            beside.y[0] = chroma.x[0];
            target_.Store({to.x - 1, to.y, 1}, beside);
        }
    }

private:
    const Texture luma_, chroma_, target_;
    const StretchedPicture place_, chromaPlace_;
    const uint32_t width_;
};

constexpr ComputeProgram kLayoutKernels[] = {
    {KernelName::Nv12ToRgb, RunKernel<ConvertToRgb<false>>},
    {KernelName::Nv12ToRgbWithGamma, RunKernel<ConvertToRgb<false>>},
    {KernelName::Yuy2ToNv12, RunKernel<PackedToPlanes<FieldLines::All>>},
    {KernelName::Nv12ToYuy2, RunKernel<PlanesToPacked>},
    {KernelName::Yuy2ToRgb, RunKernel<ConvertToRgb<true>>},
    {KernelName::Yuy2ToRgbWithGamma, RunKernel<ConvertToRgb<true>>},
    {KernelName::Yuy2ToNv12OddLines, RunKernel<PackedToPlanes<FieldLines::Odd>>},
    {KernelName::Yuy2ToNv12EvenLines, RunKernel<PackedToPlanes<FieldLines::Even>>},
    {KernelName::P010ToRgb, RunKernel<ConvertToRgb<false>>},
    {KernelName::P010ToRgbWithGamma, RunKernel<ConvertToRgb<false>>},
};

}  // namespace

const std::span<const ComputeProgram> kConversionKernels = kLayoutKernels;

}  // namespace sim
