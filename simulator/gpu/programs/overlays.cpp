/*
 * Mixes a picture with alpha into video that is stored as planes or as packed 4:2:2, or that is
 * converted to RGB on the way. Some classes run as pixel programs and take numbered inputs, the
 * others run as kernels and take named arguments; both kinds read these in the constructor and
 * then process one span per call. Blending happens on luma and chroma, and the two classes that
 * convert to RGB do so afterwards. Where several pixels share chroma, `MeanOf` first merges their
 * overlay texels. The tables at the end connect programs and classes.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "programs/code_words.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/to_rgb.h"
#include "simulator/gpu/shading/draw.h"

// Programs that blend a translucent overlay, such as a subtitle, over a video.

namespace sim {
namespace {

// Expects colours that aren't multiplied by alpha yet: 0.8 over 0.2 with an alpha of 0.25 gives
// 0.2 + 0.6 * 0.25 = 0.35. An alpha of 0 leaves the value as it is.
void Blend(Lane& below, const Lane& above, const Lane& alpha, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) below[i] += (above[i] - below[i]) * alpha[i];
}

/// Mean of two texels, weighted by their alpha.
Texels MeanOf(const Texels& first, const Texels& second, Lane Texels::*alpha, uint32_t count) {
    // Avoids dividing 0 by 0 where both texels are transparent. Their colour becomes 0, which has
    // no effect, as the alpha is 0 too.
    constexpr float kLeast = 1e-4f;
    Texels mean;
    const Lane &one = first.*alpha, &other = second.*alpha;
    // Alpha itself is skipped here and gets a plain mean below. A colour of 0.8 with an alpha of 1
    // beside a transparent texel stays 0.8 with an alpha of 0.5, so invisible colours don't tint
    // the result.
    for (const auto lane : kLanes)
        for (uint32_t i = 0; lane != alpha && i < count; ++i)
            (mean.*lane)[i] = ((first.*lane)[i] * one[i] + (second.*lane)[i] * other[i]) /
                              std::max(one[i] + other[i], kLeast);
    for (uint32_t i = 0; i < count; ++i) (mean.*alpha)[i] = (one[i] + other[i]) / 2;
    return mean;
}

/// Blends over luma or chroma of the target. The overlay's first components are those of the plane.
class OverlayOnPlane {
public:
    explicit OverlayOnPlane(const DrawArguments& a)
        : below_(a.Sampled(0)), overlay_(a.Sampled(1)), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels color, above;
        // The span starts as a copy of the picture below, so components that aren't blended are
        // stored with their old values.
        below_.Load(span, color);
        place_.Find(span, overlay_, at);
        overlay_.Sample(at, span.count, above);
        Blend(color.x, above.x, above.w, span.count);
        Blend(color.y, above.y, above.w, span.count);
        target_.Store(span, color);
    }

private:
    const Texture below_, overlay_, target_;
    const PicturePlace place_;
};

/// Blends over packed 4:2:2. The overlay's components are luma, U, alpha and V.
class OverlayOnWords {
public:
    explicit OverlayOnWords(const DrawArguments& a)
        : below_(a.Sampled(0)),
          overlay_(a.Sampled(1)),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)),
          next_(a.PlaceOf(3).origin) {}

    void operator()(const Span& span) const {
        Texels words, first, second;
        below_.Load(span, words);
        Read(span, 0, first);
        Read(span, 1, second);
        // An element has one U and one V for two pixels, so these are blended with the mean of
        // both overlay texels. The two luma samples, `x` and `z`, each use the texel of their own
        // pixel.
        const Texels both = MeanOf(first, second, &Texels::z, span.count);
        Blend(words.x, first.x, first.z, span.count);
        Blend(words.y, both.y, both.z, span.count);
        Blend(words.z, second.x, second.z, span.count);
        Blend(words.w, both.w, both.z, span.count);
        target_.Store(span, words);
    }

private:
    // `part` is 0 for the first pixel of each element and 1 for the second, whose position depends
    // on `next_`.
    void Read(const Span& span, uint32_t part, Texels& texels) const {
        Coordinates at;
        place_.FindPart(span, overlay_, part, next_, at);
        overlay_.Sample(at, span.count, texels);
    }

    const Texture below_, overlay_, target_;
    const PicturePlace place_;
    const std::array<float, 2> next_;
};

/// Draws a video with its overlay on a new target.
class VideoWithOverlay {
public:
    // `chroma_` is built from `luma_`, which therefore has to stay declared first.
    explicit VideoWithOverlay(const DrawArguments& a)
        : luma_(a.Sampled(0)),
          chroma_(luma_, a.Sampled(1)),
          overlay_(a.Sampled(2)),
          target_(a.Target(0)),
          toRgb_({a.Constant(0), a.Constant(1), a.Constant(2)}, a.Constant(3)[0]),
          videoPlace_(a.PlaceOf(0)),
          overlayPlace_(a.PlaceOf(1)) {}

    void operator()(const Span& span) const {
        Coordinates at, within;
        Texels luma, chroma, above, color;
        videoPlace_.Find(span, luma_, at);
        // Luma and chroma need limits of their own, since a chroma texel covers two pixels each
        // way. `at` stays unlimited, because the loop below still has to tell which pixels are
        // outside the video.
        KeepApart(at, span.count, 1, within);
        luma_.Sample(within, span.count, luma);
        KeepApart(at, span.count, 2, within);
        chroma_.Sample(within, span.count, chroma);
        for (uint32_t i = 0; i < span.count; ++i) {
            if (!IsOutside(at, i)) continue;
            constexpr float kSteps = 256.0f / 255;  // the border's colour is scaled to 256
            for (float* const part : {&luma.x[i], &chroma.x[i], &chroma.y[i]}) *part *= kSteps;
        }
        // Overwrites the video's positions, so the border has to be dealt with before this.
        overlayPlace_.Find(span, overlay_, at);
        overlay_.Sample(at, span.count, above);
        Blend(luma.x, above.x, above.w, span.count);
        Blend(chroma.x, above.y, above.w, span.count);
        Blend(chroma.y, above.z, above.w, span.count);
        toRgb_(luma.x, chroma.x, chroma.y, span.count, color);
        target_.Store(span, color);
    }

private:
    static bool IsOutside(const Coordinates& at, uint32_t i) {
        return at.x[i] < 0 || at.x[i] > 1 || at.y[i] < 0 || at.y[i] > 1;
    }
    /// Limits coordinates to texel centres, as the sampler would mix the video's edges with its border
    /// colour. A texel covers `pixels` x `pixels`.
    void KeepApart(const Coordinates& at, uint32_t count, uint32_t pixels, Coordinates& within) const {
        const auto limits = [&](uint32_t size) {
            // Odd sizes are rounded up to whole texels. For 1080 and two pixels, the limits are 1
            // / 1080 and 1079 / 1080. For 1081, the last texel reaches beyond the picture, and its
            // centre is at (1082 - 1) / 1081 = 1.
            const uint32_t whole = (size + pixels - 1) / pixels * pixels;
            const float half = float(pixels) / 2;
            return std::array{half / float(size), (float(whole) - half) / float(size)};
        };
        const auto [left, right] = limits(luma_.Width());
        const auto [top, bottom] = limits(luma_.Height());
        for (uint32_t i = 0; i < count; ++i) {
            const bool isOutside = IsOutside(at, i);
            // Both coordinates become -1 even if only one is outside, so that the sample is purely
            // border colour. Coordinates of exactly 0 or 1 still belong to the video.
            within.x[i] = isOutside ? -1 : std::clamp(at.x[i], left, right);
            within.y[i] = isOutside ? -1 : std::clamp(at.y[i], top, bottom);
        }
    }

    const Texture luma_;
    const ChromaPlane chroma_;
    const Texture overlay_, target_;
    const ToRgb toRgb_;
    const PicturePlace videoPlace_, overlayPlace_;
};

/// Blends a substream (AYUV: V, U, luma, alpha) over a plane of a video, whose elements have one or two
/// components.
class SubstreamOnPlane {
public:
    // `isChroma_` looks at the format of `below_`, so the texture has to be declared before it. A
    // format with a second component means chroma.
    explicit SubstreamOnPlane(const Arguments& a)
        : below_(Texture(a["videoSurf_R"]).AsFractions()),
          target_(Texture(a["videoSurf_W"]).AsFractions()),
          substream_(Texture(a["substream"]).AsFractions()),
          left_(a["dstRectLeft"]),
          top_(a["dstRectTop"]),
          fromLeft_(a["srcRectLeft"]),
          fromTop_(a["srcRectTop"]),
          isChroma_(below_.GetImage().format.bits[1] != 0) {}

    void operator()(const Span& span) const {
        const Span at = span.MovedBy(uint32_t(left_), uint32_t(top_));
        Texels color, above;
        below_.Load(at, color);
        Read(span, above);
        // The substream has V before U, while the chroma plane has U first, hence the crossed
        // components.
        Blend(color.x, isChroma_ ? above.y : above.z, above.w, span.count);
        if (isChroma_) Blend(color.y, above.x, above.w, span.count);
        target_.Store(at, color);
    }

private:
    /// Reads the substream; for chroma, the mean of the four pixels that a sample belongs to.
    void Read(const Span& span, Texels& above) const {
        const Span from{uint32_t(fromLeft_), uint32_t(fromTop_), span.count};
        if (!isChroma_) return substream_.Load(from.MovedBy(span.x, span.y), above);
        const auto read = [&](uint32_t right, uint32_t down) {
            Coordinates at;
            for (uint32_t i = 0; i < span.count; ++i) {
                // Chroma sample n belongs to pixels 2n and 2n + 1 of the substream, and 0.5 leads
                // to a texel's centre. With a source rectangle from 10, sample 3 reads at 16.5 and
                // 17.5.
                at.x[i] = float(from.x + 2 * (span.x + i) + right) + 0.5f;
                at.y[i] = float(from.y + 2 * span.y + down) + 0.5f;
            }
            Texels texels;
            substream_.SampleTexels(at, span.count, texels);
            return texels;
        };
        const auto readLine = [&](uint32_t down) {
            return MeanOf(read(0, down), read(1, down), &Texels::w, span.count);
        };
        // The mean of the two line means still weights each pixel by its own alpha, because a
        // line's alpha is the mean of its pixels. If only one of the four is opaque, its colour
        // remains, with an alpha of 0.25.
        above = MeanOf(readLine(0), readLine(1), &Texels::w, span.count);
    }

    const Texture below_, target_, substream_;
    const int32_t left_, top_, fromLeft_, fromTop_;
    const bool isChroma_;
};

/// The same over packed 4:2:2, where an element contains two pixels.
class SubstreamOnWords {
public:
    explicit SubstreamOnWords(const Arguments& a)
        : below_(Texture(a["videoSurf_R"]).AsFractions()),
          target_(Texture(a["videoSurf_W"]).AsFractions()),
          substream_(Texture(a["substream"]).AsFractions()),
          width_(a["substreamWidth"]),
          left_(a["dstLeft"]),
          top_(a["dstTop"]),
          fromLeft_(a["srcLeft"]),
          fromTop_(a["srcTop"]) {}

    void operator()(const Span& span) const {
        // Positions in the target count elements of two pixels. The half that an odd `left_` loses
        // here is made up for in `Read`.
        const Span at = span.MovedBy(left_ / 2, top_);
        Texels words, first, second;
        below_.Load(at, words);
        Read(span, 0, first);
        Read(span, 1, second);
        const Texels both = MeanOf(first, second, &Texels::w, span.count);
        Blend(words.x, first.z, first.w, span.count);
        Blend(words.y, both.y, both.w, span.count);
        Blend(words.z, second.z, second.w, span.count);
        Blend(words.w, both.x, both.w, span.count);
        target_.Store(at, words);
    }

private:
    void Read(const Span& span, uint32_t part, Texels& texels) const {
        Coordinates at;
        Lane isThere;
        for (uint32_t i = 0; i < span.count; ++i) {
            // With `left_` at 5, the first element holds pixels 4 and 5. Pixel 4 would be column
            // -1, which wraps around to a huge number and so fails the comparison with `width_`,
            // like columns past the end; pixel 5 is column 0.
            const uint32_t column = 2 * (span.x + i) + part - left_ % 2;  // may be before the first one
            isThere[i] = column < width_;
            at.x[i] = float(fromLeft_ + column) + 0.5f;
            at.y[i] = float(fromTop_ + span.y) + 0.5f;
        }
        substream_.SampleTexels(at, span.count, texels);
        // Clearing alpha is enough to hide pixels beside the substream. `MeanOf` then takes an
        // edge element's chroma from the covered pixel alone, at half its alpha.
        for (uint32_t i = 0; i < span.count; ++i) texels.w[i] *= isThere[i];
    }

    const Texture below_, target_, substream_;
    const uint32_t width_, left_, top_, fromLeft_, fromTop_;
};

/// A source rectangle at its position in the target, of which the program draws a region. Pixels outside the
/// source rectangle don't bleed in.
struct PlacedPicture {
    std::array<float, 2> start{};  // texel at the region's first pixel
    std::array<float, 2> step{};
    std::array<float, 2> low{};  // position of the picture in the region, in pixels
    std::array<float, 2> high{};

    /// Returns 1 for pixels of the picture.
    Lane Find(const Span& span, Coordinates& at) const {
        Lane isInside;
        const auto y = float(span.y);
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto x = float(span.x + i);
            // Positions are taken at pixel centres: from 0 with a step of 1.5, pixel 0 reads at
            // 0.75 and pixel 1 at 2.25.
            at.x[i] = start[0] + (x + 0.5f) * step[0];
            at.y[i] = start[1] + (y + 0.5f) * step[1];
            // The upper ends don't belong to the picture, so rectangles that touch have no pixel
            // in common.
            isInside[i] = x >= low[0] && x < high[0] && y >= low[1] && y < high[1] ? 1.0f : 0.0f;
        }
        // Pixels outside the picture get a position within it too. The result has to be used to
        // replace or hide them.
        KeepInside(at, span.count, 1);
        return isInside;
    }
    /// Limits coordinates to the source rectangle. `texel`: size of a texel in the coordinates of `Find`. The
    /// first and last texel may only partly belong to it.
    void KeepInside(Coordinates& at, uint32_t count, float texel) const {
        for (size_t axis = 0; axis < 2; ++axis) {
            constexpr float kRounding = 0.01f;
            const float begin = (start[axis] + low[axis] * step[axis]) / texel,
                        end = (start[axis] + high[axis] * step[axis]) / texel;
            // Limits to the centres of the outermost texels that the rectangle touches: from 10.5
            // to 20.25, these are 10.5 and 20.5. `kRounding` keeps an edge at 9.9999, meant as 10,
            // from letting in texel 9.
            const float first = (std::floor(begin + kRounding) + 0.5f) * texel;
            const float last = (std::ceil(end - kRounding) - 0.5f) * texel;
            Lane& places = axis == 0 ? at.x : at.y;
            // The lower limit is applied last and wins if an empty rectangle puts `last` before
            // `first`, a case that `std::clamp` doesn't allow.
            for (uint32_t i = 0; i < count; ++i) places[i] = std::max(std::min(places[i], last), first);
        }
    }
};

/// Draws video and substream on a new target, as a kernel. The first rectangle of each is the source region.
class VideoWithSubstream {
public:
    // `Place` reads the target's position and size from the members, so these have to stay
    // declared before `video_` and `over_`.
    explicit VideoWithSubstream(const Arguments& a)
        : luma_(a.Sampled("videoSurf_R")),
          chroma_(a.Sampled("videoSurfUV_R")),
          substream_(a.Sampled("substream")),
          target_(Texture(a["videoSurf_W"]).AsFractions()),
          toRgb_({{{a["cscRr"], a["cscRg"], a["cscRb"], a["cscRa"]},
                   {a["cscGr"], a["cscGg"], a["cscGb"], a["cscGa"]},
                   {a["cscBr"], a["cscBg"], a["cscBb"], a["cscBa"]}}},
                 a["gamma"]),
          border_{a["PicY"], a["PicV"], a["PicU"]},  // the arguments' names are swapped
          left_(a["tgtLeft"]),
          top_(a["tgtTop"]),
          width_(a["tgtWidth"]),
          height_(a["tgtHeight"]),
          video_(Place({a["srcLeft"], a["srcTop"], a["srcWidth"], a["srcHeight"]},
                       {a["dstLeft"], a["dstTop"], a["dstWidth"], a["dstHeight"]})),
          over_(Place(
              {a["subStreamSrcLeft"], a["subStreamSrcTop"], a["subStreamSrcWidth"], a["subStreamSrcHeight"]},
              {a["subStreamDstLeft"], a["subStreamDstTop"], a["subStreamDstWidth"],
               a["subStreamDstHeight"]})) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels luma, chroma, above, color;
        const Lane isVideo = video_.Find(span, at);
        luma_.SampleTexels(at, span.count, luma);
        // Chroma texels are two luma texels wide, so the positions are limited once more, to the
        // centres of such pairs. This has to come before the halving, as `KeepInside` counts in
        // luma texels.
        video_.KeepInside(at, span.count, 2);
        for (uint32_t i = 0; i < span.count; ++i) {
            at.x[i] /= 2;
            at.y[i] /= 2;
        }
        chroma_.SampleTexels(at, span.count, chroma);
        for (uint32_t i = 0; i < span.count; ++i) {
            // Pixels beside the video were sampled at its edge, and their values are replaced by
            // the border's colour before the substream is blended, so that it can also cover the
            // border.
            if (isVideo[i] != 0) continue;
            luma.x[i] = border_[0];
            chroma.x[i] = border_[1];
            chroma.y[i] = border_[2];
        }
        Lane alpha = over_.Find(span, at);
        substream_.SampleTexels(at, span.count, above);
        // Beside the substream's rectangle, alpha becomes 0, and video or border remain.
        for (uint32_t i = 0; i < span.count; ++i) alpha[i] *= above.w[i];
        Blend(luma.x, above.z, alpha, span.count);
        Blend(chroma.x, above.y, alpha, span.count);
        Blend(chroma.y, above.x, alpha, span.count);
        toRgb_(luma.x, chroma.x, chroma.y, span.count, color);
        std::swap(color.x, color.z);  // the target has blue first
        target_.Store(span.MovedBy(uint32_t(left_), uint32_t(top_)), color);
    }

private:
    using Rect = std::array<int32_t, 4>;

    // Rectangles are left, top, width and height. The source rectangle is spread over the whole
    // target region, while `to` only decides which pixels show it: 1920 texels on a region of 1280
    // give a step of 1.5, whatever the width of `to`. `low` and `high` are relative to the region,
    // like the spans. A region without size counts as 1, which avoids a division by 0.
    PlacedPicture Place(const Rect& from, const Rect& to) const {
        PlacedPicture place;
        const std::array<int32_t, 2> origin{left_, top_}, size{width_, height_};
        for (size_t i = 0; i < 2; ++i) {
            place.start[i] = float(from[i]);
            place.step[i] = float(from[i + 2]) / float(std::max(size[i], 1));
            place.low[i] = float(to[i] - origin[i]);
            place.high[i] = float(to[i] + to[i + 2] - origin[i]);
        }
        return place;
    }

    const Texture luma_, chroma_, substream_, target_;
    const ToRgb toRgb_;
    const std::array<float, 3> border_;
    const int32_t left_, top_, width_, height_;
    const PlacedPicture video_, over_;
};

// Luma and chroma share a class, which tells them apart by the format of the texture below.
constexpr ComputeProgram kSubstreams[] = {
    {KernelName::SubstreamOnLuma, RunKernel<SubstreamOnPlane>},
    {KernelName::SubstreamOnChroma, RunKernel<SubstreamOnPlane>},
    {KernelName::SubstreamOnYuy2, RunKernel<SubstreamOnWords>},
    {KernelName::SubstreamOnNv12ToRgb, RunKernel<VideoWithSubstream>},
};

constexpr DrawnProgram kOverlays[] = {
    {Shader::OverlayOnPlane, RunPixels<OverlayOnPlane>},
    {Shader::OverlayOnYuy2, RunPixels<OverlayOnWords>},
    {Shader::VideoWithOverlay, RunPixels<VideoWithOverlay>},
};

}  // namespace

const std::span<const DrawnProgram> kOverlayPrograms = kOverlays;
const std::span<const ComputeProgram> kOverlayKernels = kSubstreams;

}  // namespace sim
