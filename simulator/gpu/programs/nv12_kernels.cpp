
/*
 * Draws a picture on the separate luma and chroma planes of a target, or fills a rectangle. The
 * constructors turn the kernel's arguments into members once, and the call operators then handle
 * one span of pixels at a time. `ComposeNv12` finds the source positions of a span, reads and
 * stores its luma, and then reads a second time at the centres of the 2 x 2 blocks for chroma. The
 * table at the end gives each kernel name one of the two classes.
 */
#include "programs/kernels/nv12_compositions.h"
#include "simulator/gpu/programs/kernel_place.h"
#include "simulator/gpu/programs/layers.h"
#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

/// Draws one picture on an NV12 or P010 target.
class ComposeNv12 {
public:
    // The first two members choose which arguments are read at all, also by `FindPlace`, so they
    // have to stay declared before the textures and `place_`.
    explicit ComposeNv12(const Arguments& a)
        : isPlane_(programs::kPlaneToNv12.Has(a.Kernel())),
          keepsColors_(programs::kNv12ToNv12.Has(a.Kernel())),
          luma_(a["dstY"]),
          chroma_(a[keepsColors_ ? "dstUV" : "dstUV_w"]),
          left_(a["dstposX"]),
          top_(a["dstposY"]),
          place_(FindPlace(a)) {
        const bool hasLight = a.Has("output_nonlinear_type");
        Layer layer{.picture = a.Sampled(isPlane_ ? "src" : "srcY")};
        if (isPlane_ && hasLight) layer.picture = WithBlueFirst(layer.picture);
        place_.Centre(layer.picture);
        for (uint32_t row = 0; row < 3; ++row) rows_[row] = a[programs::kOutputRowNames[row]];
        if (!keepsColors_) layer.alpha = a["alpha"];
        if (!isPlane_) {
            layer.OrderChroma(a.Sampled("srcUV"), programs::kYuy2ToNv12.Has(a.Kernel()));
            layer.toRgb = {a["cscRmatrix"], a["cscGmatrix"], a["cscBmatrix"]};
            if (!keepsColors_ && IsSet(a, "valNv12_P010_src")) layer.CountFromOrigins();
            blend_.SetGamma(a["gamma"], a["approxGamma"]);
        }
        if (hasLight) SetLight(a, layer.light);
        const bool makesDeep = IsSet(a, isPlane_ ? "valNv12_P010" : "valNv12_P010_dst");
        if (keepsColors_) {
            // An 8-bit code of 235 is 235 / 255, but as the upper bits of 16 it is 235 * 256 /
            // 65535, which is smaller by just this factor. If both sides are deep, the two steps
            // cancel out.
            if (IsSet(a, "valNv12_P010_src")) depth_ /= kWholeOfTenBits;
            if (makesDeep) depth_ *= kWholeOfTenBits;
        } else if (makesDeep) {
            // Without the direct path, the depth of the target only changes the offsets of the
            // conversion to YUV.
            for (uint32_t row = 0; row < 3; ++row) rows_[row][3] += programs::kOriginsInTenBits[row];
        }
        blend_.KeepCodes();
        blend_.Add(layer);
    }

    void operator()(const Span& span) const {
        Coordinates at;
        Texels yuv, out{};
        place_.Find(span, at);
        Read(at, span.count, yuv);
        out.x = yuv.x;
        const Span place = MoveTo(span, left_, top_);
        luma_.Store(place, out);
        // The last existing pixel of each 2 x 2 writes their chroma, which is sampled at their centre.
        if (!HasChroma(place.y, luma_.Height())) return;
        const float sine = float(place_.sine), cosine = float(place_.cosine), down = ToMiddle(place.y);
        uint32_t pairs = 0;
        for (uint32_t i = 0; i < span.count; ++i) {
            if (!HasChroma(place.x + i, luma_.Width())) continue;
            const float right = ToMiddle(place.x + i);
            // Goes from the pixel's centre to that of its 2 x 2 block, half a pixel back from an
            // odd pixel and half a pixel on from an even last one, turned and scaled like the
            // picture. `pairs` never exceeds `i`, so the positions can be packed in place without
            // overwriting one that is still needed.
            at.x[pairs] = at.x[i] + (cosine * right - sine * down) * place_.step[0];
            at.y[pairs] = at.y[i] + (sine * right + cosine * down) * place_.step[1];
            ++pairs;
        }
        Read(at, pairs, yuv);
        out.x = yuv.y;
        out.y = yuv.z;
        // Halving the start fits even and odd spans: from pixel 4, the first chroma is written by
        // pixel 5, and from pixel 5 by that pixel itself, both at 2. In a target 7 wide, pixel 6
        // writes the last one at 3.
        chroma_.Store({place.x / 2, place.y / 2, pairs}, out);
    }

private:
    /// Ten-bit samples are the upper bits of 16, so their largest value is less than 1.
    static constexpr float kWholeOfTenBits = 65280.0f / 65535;

    // A flag that the kernel doesn't have counts as not set.
    static bool IsSet(const Arguments& a, std::string_view flag) {
        return a.Has(flag) && int32_t(a[flag]) != 0;
    }
    static bool HasChroma(uint32_t pixel, uint32_t size) { return pixel % 2 != 0 || pixel + 1 == size; }
    static float ToMiddle(uint32_t pixel) { return pixel % 2 != 0 ? -0.5f : 0.5f; }

    KernelPlace FindPlace(const Arguments& a) const {
        KernelPlace place{.step = {a["xScaler"], a["yScaler"]}, .sine = a["sinneg"], .cosine = a["cosneg"]};
        if (isPlane_) {
            place.start = {a["width_offset"], a["height_offset"]};
            return place;
        }
        // Rotated pictures start at the other end of a side.
        const std::array<float, 2> first{a["posXScalar"], a["posYScalar"]},
            size{a["srcwidth"], a["srcheight"]};
        const std::array<int32_t, 2> isFar{a["xpos"], a["ypos"]};
        // A far start is the last texel, not the end of the side: from 0, with a size of 1920 and
        // a step of 1 / 1920, it is 1919 / 1920.
        for (size_t i = 0; i < 2; ++i)
            place.start[i] = first[i] + (isFar[i] != 0 ? (size[i] - 1) * place.step[i] : 0);
        return place;
    }
    void SetLight(const Arguments& a, LightConversion& light) const {
        const int32_t from = a["input_nonlinear_type"], to = a["output_nonlinear_type"];
        light.from = programs::TransferFunction(from);
        light.to = programs::TransferFunction(to);
        for (size_t row = 0; row < 3; ++row) light.gamut[row] = a[programs::kTwistNames[row]];
        if (isPlane_) light.factor = 1 / float(a["norm_factor_in"]);
    }

    void Read(const Coordinates& at, uint32_t count, Texels& yuv) const {
        const Layer& layer = blend_.Layers()[0];
        // Pictures that keep their colours bypass the blend and the matrices. Only the depth is
        // adapted, and the two chroma components trade places.
        if (keepsColors_) {
            Texels chroma;
            layer.picture.Sample(at, count, yuv);
            layer.chroma->Sample(layer.FindChroma(at, count), count, chroma);
            for (uint32_t i = 0; i < count; ++i) {
                yuv.x[i] *= depth_;
                yuv.y[i] = chroma.y[i] * depth_;
                yuv.z[i] = chroma.x[i] * depth_;
            }
            return;
        }
        Texels colors;
        blend_.Compose({&at, 1}, count, colors);
        // Each row gives one of Y, U and V. Its first factor belongs to `z` and its third to `x`,
        // as the composed colours have the reverse order.
        Lane* const parts[] = {&yuv.x, &yuv.y, &yuv.z};
        for (uint32_t row = 0; row < 3; ++row) {
            const auto& [red, green, blue, offset] = rows_[row];
            for (uint32_t i = 0; i < count; ++i)
                (*parts[row])[i] = red * colors.z[i] + green * colors.y[i] + blue * colors.x[i] + offset;
        }
    }

    const bool isPlane_, keepsColors_;
    const Texture luma_, chroma_;
    const int32_t left_, top_;
    std::array<std::array<float, 4>, 3> rows_;
    float depth_ = 1;  // scale from the picture's bit depth to the target's
    KernelPlace place_;
    LayerBlend blend_{std::nullopt};
};

/// Fills a rectangle.
class FillArea {
public:
    explicit FillArea(const Arguments& a)
        : target_(a["dst"]), left_(a["dstposX"]), top_(a["dstposY"]), values_(FilledWith(a["pixel_value"])) {}

    void operator()(const Span& span) const { target_.Store(MoveTo(span, left_, top_), values_); }

private:
    const Texture target_;
    const int32_t left_, top_;
    const Texels values_;
};

// Built at compile time from the list of names, so the table has the same length and order. Any
// name other than `FillPlane` gets `ComposeNv12`.
constexpr auto kNv12Composers = [] {
    std::array<ComputeProgram, std::size(programs::kNv12Kernels)> all{};
    for (size_t i = 0; i < all.size(); ++i) {
        const KernelName kernel = programs::kNv12Kernels[i].name;
        all[i] = {kernel, kernel == KernelName::FillPlane ? RunKernel<FillArea> : RunKernel<ComposeNv12>};
    }
    return all;
}();

}  // namespace

const std::span<const ComputeProgram> kNv12Kernels = kNv12Composers;

}  // namespace sim
