/*
 * Converts HDR or SDR pictures, YUV or RGB, to what a display takes, in one pass over the target
 * rectangle. ConvertLight builds three things from the kernel's arguments: the colour conversion,
 * the picture arguments and the source filtered to the target's size. One lambda then makes a
 * target pixel from them: studio range to full range, matrix to RGB, LightPath, and back to YUV if
 * the target is YUV. Rows go in pairs, because the two share a row of chroma in a YUV target. The
 * kernels share this code and differ in the arguments they have, so a missing argument often
 * selects a path.
 */
#include "programs/kernels/hdr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <vector>

#include "programs/composition.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/programs/program_lists.h"

// HDR conversion: kernels that scale a picture, map its tones and gamut to the display, and encode it for
// that. Linear light is in nits.

namespace sim {
namespace {

using programs::LightControl;
using programs::TransferFunction;
using Color = std::array<float, 3>;  // red, green, blue
using Rows = std::array<std::array<float, 4>, 3>;

// Nits for a value of 1: in PQ, in HLG after the brightening of the scene, and in SDR or linear
// RGB.
constexpr float kPqPeak = 10000, kHlgPeak = 1000, kPlainWhite = 80;

/// A table for a function from 0 to 1, interpolated between its entries.
class Curve {
public:
    // An empty curve returns its input, so a kernel without a certain table skips that step.
    Curve() = default;
    explicit Curve(const Texture& table) : values_(table.Width()) {
        Texels texels;
        // Reads the table in pieces of at most kSpan texels, the last one shorter if the width
        // isn't a multiple of it.
        for (uint32_t x = 0; x < table.Width(); x += kSpan) {
            const uint32_t count = std::min(kSpan, table.Width() - x);
            table.Load({x, 0, count}, texels);
            std::copy_n(texels.x.begin(), count, &values_[x]);
        }
    }

    float operator()(float place) const {
        // Interpolation needs two entries. With fewer, the input comes back as it is, not even
        // clamped.
        if (values_.size() < 2) return place;
        const float at = std::clamp(place, 0.0f, 1.0f) * float(values_.size() - 1);
        // Stops at the last entry but one, so that first + 1 exists. With 1024 entries, a place of
        // 1 gives at = 1023, first = 1022 and a weight of 1, which is the last entry.
        const size_t first = std::min(size_t(at), values_.size() - 2);
        return values_[first] + (at - float(first)) * (values_[first + 1] - values_[first]);
    }

private:
    std::vector<float> values_;
};

// The fourth column is an offset, added after the 3x3 product.
Color Mix(const Rows& rows, const Color& color) {
    Color mixed;
    for (size_t i = 0; i < mixed.size(); ++i)
        mixed[i] = rows[i][0] * color[0] + rows[i][1] * color[1] + rows[i][2] * color[2] + rows[i][3];
    return mixed;
}

/// The conversion of a colour: decodes the transfer function, maps tones and gamut, and encodes for the
/// target. Kernels have different sets of arguments for it.
class LightPath {
public:
    // Takes a table or matrix if the kernel has it. The body then settles the source, target and
    // tone mapping in an order that matters: changesTones_ depends on source_ and fitsColors_, and
    // white_ on changesTones_.
    explicit LightPath(const Arguments& a)
        : control_(uint32_t(int32_t(a["kernelControlFlags"]))),
          fromPq_(Read(a, "DePQLUT")),
          toPq_(Read(a, "PQLUT")),
          tones_(Read(a, "ToneLUT")),
          fromGamma_(Read(a, "DeGammaLUT")),
          toGamma_(Read(a, "GammaLUT")),
          fromHlg_(Read(a, "InvHLGLUT")),
          toHlg_(Read(a, "HLGLUT")),
          // Half-float RGB is linear, with BT.709 primaries.
          toDisplay_(AfterXyz(ReadRows(a, {"pGamutMapMatrix"}),
                              a.Has("inputRGB") && !a.Has("nonLinearType") ? kPlainToXyz : kWideToXyz)),
          toTarget_(ReadRows(
              a, {"pQMXSorTwistMatrix", "pRgbTwistMatrix", "pRGBTwistMatrixBuf", "bufferTwistMatrix"})) {
        // For an RGB target, the control flags choose the encoding, and an output field of 1 gives
        // SDR even if the ten-bit flag is set. For a YUV target, an argument has the transfer
        // function's number.
        if (a.Has("dstImageRGB")) {
            const bool isPlain = (control_ & LightControl::kOutputMask) == 1;
            const bool isPq = (control_ & LightControl::kTenBits) != 0;
            target_ = isPlain ? TransferFunction::Sdr
                      : isPq  ? TransferFunction::Pq
                              : TransferFunction::Linear;
        } else {
            target_ = TransferFunction(int32_t(a["outputGammaType"]));
        }
        // An explicit type comes first, even for RGB input. RGB without one is linear, and YUV
        // without one has its type in a field of the control flags.
        if (a.Has("nonLinearType"))
            source_ = TransferFunction(int32_t(a["nonLinearType"]));
        else if (a.Has("inputRGB"))
            source_ = TransferFunction::Linear;
        else
            source_ = TransferFunction(control_ >> LightControl::kSourceShift & LightControl::kSourceMask);
        fitsColors_ = (control_ & LightControl::kFitsColors) != 0;
        // An RGB target has its own flag for keeping tones. With a YUV target, tones change only
        // along with the gamut, and not for an SDR source.
        changesTones_ = a.Has("dstImageRGB") ? (control_ & LightControl::kKeepsTones) == 0
                                             : fitsColors_ && source_ != TransferFunction::Sdr;
        // Without tone mapping, white remains at 80 nits, whatever the display can show.
        white_ = changesTones_ ? float(a["displayMaxLuminance"]) : kPlainWhite;
    }

    // The order matters: the tone table needs absolute nits of the source, toDisplay_ can make
    // components negative or too great, and the clamp removes these before toTarget_ and the
    // encoding.
    Color operator()(const Color& code) const {
        Color light = Decode(code);
        if (changesTones_) MapTones(light);
        if (fitsColors_) light = Mix(toDisplay_, light);
        // Decides the upper limit of the clamp. Light of 1000 nits stays so for a PQ target if
        // colours aren't fitted, but is cut to white_ if they are, or if the target is SDR.
        const bool isAbsolute = target_ != TransferFunction::Sdr && !fitsColors_;
        for (float& part : light) part = std::clamp(part, 0.0f, isAbsolute ? kPqPeak : white_);
        if (fitsColors_) light = Mix(toTarget_, light);
        return Encode(light);
    }

private:
    static Curve Read(const Arguments& a, std::string_view name) {
        return a.Has(name) ? Curve(Texture(a[name])) : Curve();
    }
    // Kernels name the same matrix differently; the first name found counts. Without one the rows
    // are zero, which would turn a colour black.
    static Rows ReadRows(const Arguments& a, std::initializer_list<std::string_view> names) {
        for (const std::string_view name : names)
            if (a.Has(name)) return FirstOf<Rows>(a[name]);
        return {};
    }

    // Returns nits. A linear code of 1 gives 80 of them, a PQ table value of 1 gives 10,000.
    Color Decode(const Color& code) const {
        Color light;
        for (size_t i = 0; i < light.size(); ++i) {
            switch (source_) {
                case TransferFunction::Sdr: light[i] = fromGamma_(code[i]) * kPlainWhite; break;
                case TransferFunction::Pq: light[i] = fromPq_(code[i]) * kPqPeak; break;
                case TransferFunction::Linear: light[i] = code[i] * kPlainWhite; break;
                case TransferFunction::Hlg: light[i] = fromHlg_(code[i]); break;
            }
        }
        // The HLG table gives light of the scene. BrightenScene takes the three components
        // together, so it has to wait for the loop's end, and only its result is scaled to 1000
        // nits.
        if (source_ == TransferFunction::Hlg) {
            BrightenScene(light, kSceneToDisplay);
            for (float& part : light) part *= kHlgPeak;
        }
        return light;
    }

    // The table is indexed by the tenth root of light, which leaves more entries for the dark: 1
    // nit is at 0.0001^0.1 = 0.40, 100 nits are at 0.63. A negative base would give NaN, hence the
    // max.
    float ToPq(float light) const { return toPq_(std::pow(std::max(light, 0.0f) / kPqPeak, 0.1f)); }

    /// Scales all components by the same factor, which keeps hue and saturation.
    void MapTones(Color& light) const {
        const float greatest = std::max({light[0], light[1], light[2]});
        // Black has no factor, as it would be divided by zero.
        if (greatest <= 0) return;
        // The tone table maps PQ codes to PQ codes, so light goes to PQ and back. If a greatest
        // component of 1000 nits becomes 500, the factor is 0.5 and (1000, 400, 200) becomes (500,
        // 200, 100).
        const float factor = fromPq_(tones_(ToPq(greatest))) * kPqPeak / greatest;
        for (float& part : light) part *= factor;
    }

    // Reverses the scales of Decode, except that 1 in SDR is white_, which may be the display's
    // peak instead of 80 nits.
    Color Encode(Color light) const {
        // Undoes the HLG steps of Decode in reverse order, before the table is applied to single
        // components.
        if (target_ == TransferFunction::Hlg) {
            for (float& part : light) part /= kHlgPeak;
            BrightenScene(light, kDisplayToScene);
        }
        for (float& part : light) {
            switch (target_) {
                case TransferFunction::Sdr: part = toGamma_(part / white_); break;
                case TransferFunction::Pq: part = ToPq(part); break;
                case TransferFunction::Linear: part /= kPlainWhite; break;
                case TransferFunction::Hlg: part = toHlg_(part); break;
            }
        }
        return light;
    }

    const uint32_t control_;
    const Curve fromPq_, toPq_, tones_, fromGamma_, toGamma_, fromHlg_, toHlg_;
    // Used only if fitsColors_ is set: the first before the clamp, the second after it.
    const Rows toDisplay_, toTarget_;
    TransferFunction source_{}, target_{};
    bool fitsColors_ = false, changesTones_ = false;
    // In nits: the light that SDR encodes as 1, and the clamp's limit unless the target takes
    // absolute light.
    float white_ = kPlainWhite;
};

/// The kernel's arguments about pictures and colours. Each kernel only has some of them.
struct LightArguments {
    using Corners = std::array<int32_t, 4>;
    static constexpr uint32_t kPhases = 128;

    // For RGB input, chroma is merely the source again, and for RGB output, targetChroma is the
    // target. Half-size chroma rounds up: a source that ends at column 1919 has 960 chroma
    // columns.
    explicit LightArguments(const Arguments& a)
        : isRgb(a.Has("inputRGB")),
          toRgb(a.Has("dstImageRGB")),
          from(a["rectSrc"]),
          to(a["rectDst"]),
          step(a["scalingRatio"]),
          lines(a.Has("deltaDstY") ? int32_t(a["deltaDstY"]) : 1),
          siting(a["chromaCositing"]),
          taps(a.Has("pScalingCoefBuf") ? ReadFilterTable(a["pScalingCoefBuf"], 4, kPhases) : FilterTable{}),
          source(Texture(a[isRgb ? "inputRGB" : "srcImageY"]).CutTo(Right(), Bottom())),
          chroma(isRgb ? source : Texture(a["srcImageUV"]).CutTo((Right() + 1) / 2, (Bottom() + 1) / 2)),
          target(a[toRgb ? "dstImageRGB" : "dstImageY"]),
          targetChroma(toRgb ? target : Texture(a["dstImageUV"])) {
        // The matrices to and from YUV are read only where that side is YUV. Elsewhere they stay
        // zero and ConvertLight doesn't apply them.
        if (!isRgb) decode = FirstOf<Rows>(a["pCscMatrixBuf"]);
        if (!toRgb) encode = FirstOf<Rows>(a[a.Has("pCSCOutMatrix") ? "pCSCOutMatrix" : "pCscOutMatrixBuf"]);
    }

    // The source ends with its source rectangle.
    uint32_t Right() const { return uint32_t(std::max(from[2], 1)); }
    // At least 1, so a rectangle that ends at 0 or before still leaves a row to read.
    uint32_t Bottom() const { return uint32_t(std::max(from[3], 1)); }

    // The order of these members matters: the initializers of source and chroma use isRgb and,
    // through Right() and Bottom(), from.
    const bool isRgb, toRgb;
    const Corners from, to;
    const std::array<float, 2> step;
    const int32_t lines;
    const float siting;  ///< chroma siting; 0: centred between two columns, else at the first one
    const FilterTable taps;
    const Texture source, chroma, target, targetChroma;
    Rows decode{}, encode{};
};

/// The scaled source picture, in its own colour model.
class ScaledPicture {
public:
    // Filters the whole area in advance, so that At only looks values up. The result has one value
    // per target pixel in both planes, chroma included.
    ScaledPicture(const LightArguments& told, const PixelRect& area) : isRgb_(told.isRgb) {
        const FilterAxis across{float(told.from[0]), told.step[0], uint32_t(area.width)};
        const FilterAxis down{float(told.from[1]), told.step[1], uint32_t(area.height)};
        first_ = FilterPlane(told.source, isRgb_ ? 2 : 1, across, told.taps, down, told.taps);
        if (isRgb_) {
            // The first call yields two components, red and green. Swapping the pairs puts blue
            // first for a second call that yields one.
            rest_ = FilterPlane(told.source.Selecting({2, 3, 0, 1}), 1, across, told.taps, down, told.taps);
        } else {
            // Chroma has half the resolution, so start and step are halved while the count stays.
            // Siting is in luma columns and is subtracted before halving: a start of 8 becomes 4
            // with siting 0, and 3.75 with 0.5.
            const FilterAxis half{(across.start - told.siting) / 2, told.step[0] / 2, across.count};
            rest_ = FilterPlane(told.chroma, 2, half, {}, {down.start / 2, told.step[1] / 2, down.count}, {});
        }
    }

    // The position is relative to the target area's corner, not to the target texture.
    Color At(uint32_t x, uint32_t y) const {
        constexpr float kMost = 65535;  // luma is read as 16-bit integers
        return isRgb_ ? Color{first_.Row(0, y)[x], first_.Row(1, y)[x], rest_.Row(0, y)[x]}
                      : Color{first_.Row(0, y)[x] / kMost, rest_.Row(0, y)[x], rest_.Row(1, y)[x]};
    }

private:
    const bool isRgb_;
    FilteredPlane first_;  ///< luma, or red and green
    FilteredPlane rest_;   ///< chroma, or blue
};

/// Studio-range YUV as planes contain it.
struct StudioCodes {
    // In 16-bit planes, eight-bit codes are in the upper byte: code 16 is 16 * 256 / 65535 =
    // 0.0625 there, but 16 / 255 = 0.0627 in an eight-bit plane.
    explicit StudioCodes(bool hasEightBits) : step(hasEightBits ? 1 / 255.0f : 256 / 65535.0f) {}

    // Luma codes 16 to 235 become 0 to 1. Chroma code 128 becomes kGrey, 128 / 255, not 0.5.
    Color ToFull(const Color& codes) const {
        constexpr float kGrey = 128 / 255.0f;
        return {(codes[0] / step - 16) / 219, (codes[1] / step - 128) / 224 + kGrey,
                (codes[2] / step - 128) / 224 + kGrey};
    }
    // Here neutral chroma is 0.5 and becomes code 128. Luma 1 becomes code 235, which is 0.922 in
    // an eight-bit plane. Nothing is clamped.
    Color FromFull(const Color& yuv) const {
        return {(16 + 219 * yuv[0]) * step, (128 + 224 * (yuv[1] - 0.5f)) * step,
                (128 + 224 * (yuv[2] - 0.5f)) * step};
    }

    float step;
};

/// Adds a row to the subsampled chroma. `before`: value of the pixel on the left. `isBetween`: centred
/// siting.
void ShareChroma(const Lane& line, uint32_t count, bool isBetween, float before, float weight, Lane& sum) {
    // Adds to `sum`, which must start at zero. With two rows the weight is 2, so they add up to
    // their mean. Sited at the first column, neighbours 0.2, 0.4 and 0.4 give (0.2 + 0.8 + 0.4) /
    // 4 = 0.35 before the weight. An odd last pixel serves as its own right neighbour.
    for (uint32_t i = 0; i < count; i += 2) {
        const float here = line[i], next = line[std::min(i + 1, count - 1)];
        const float last = i == 0 ? before : line[i - 1];
        sum[i / 2] += (isBetween ? (here + next) / 2 : (last + 2 * here + next) / 4) / weight;
    }
}

/// Stores one or two rows of pixels, from a position in `area` on, and their common chroma.
template <typename ColorAt>
void StoreRows(const LightArguments& told, const PixelRect& area, uint32_t x, uint32_t y, ColorAt colorAt) {
    const uint32_t count = std::min(kSpan, uint32_t(area.width) - x);
    // One row remains at the end of an area with an odd height, and chroma then comes from it
    // alone.
    const uint32_t rows = std::min(2u, uint32_t(area.height) - y);
    const uint32_t left = uint32_t(area.left) + x, top = uint32_t(area.top) + y;
    const bool isBetween = told.siting == 0;
    // `shared` collects chroma of both rows and is therefore zeroed; `pixels` is overwritten by
    // each row.
    Texels pixels, shared = {};
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t i = 0; i < count; ++i) {
            const Color color = colorAt(x + i, y + row);
            pixels.x[i] = color[0];
            pixels.y[i] = color[1];
            pixels.z[i] = color[2];
            pixels.w[i] = 1;
        }
        told.target.Store({left, top + row, count}, pixels);
        if (told.toRgb) continue;
        // The pixel to the left belongs to the previous span, so it's computed again. At x = 0
        // this is the first pixel itself, which repeats the edge.
        const Color before = isBetween ? Color{} : colorAt(std::max(x, 1u) - 1, y + row);
        ShareChroma(pixels.y, count, isBetween, before[1], float(rows), shared.x);
        ShareChroma(pixels.z, count, isBetween, before[2], float(rows), shared.y);
    }
    // Written once both rows are in. An odd last column gets a chroma texel too: 5 pixels store 3.
    if (!told.toRgb) told.targetChroma.Store({left / 2, top / 2, (count + 1) / 2}, shared);
}

void ConvertLight(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const LightPath path(a);
    const LightArguments told(a);
    // The two constructors above have read the arguments by now, so that this check covers them
    // before anything is filtered or stored.
    if (!a.AreValid()) return;

    // The rectangle has its end, not its size, in the last two numbers.
    const auto& [left, top, right, bottom] = told.to;
    const PixelRect area =
        ClipToReach(dispatch, {left, top, right - left, bottom - top}, 1, uint32_t(told.lines));
    const ScaledPicture picture(told, area);
    const auto control = uint32_t(int32_t(a["kernelControlFlags"]));
    const bool isStudio = !told.isRgb && (control & LightControl::kStudioSource) != 0;
    const bool makesStudio = !told.toRgb && (control & LightControl::kStudioTarget) != 0;
    // Source codes are taken in 16-bit steps in any case; the eight-bit flag concerns the target
    // only.
    const StudioCodes codes(false), targetCodes((control & LightControl::kEightBits) != 0);
    // Must depend on nothing but x and y, because StoreRows also asks for pixels outside its own
    // span.
    const auto colorAt = [&](uint32_t x, uint32_t y) {
        Color had = picture.At(x, y);
        if (isStudio) had = codes.ToFull(had);
        const Color color = path(told.isRgb ? had : Mix(told.decode, had));
        if (told.toRgb) return color;
        const Color yuv = Mix(told.encode, color);
        return makesStudio ? targetCodes.FromFull(yuv) : yuv;
    };
    // Chroma is 4:2:0, so bands have an even number of rows.
    ForEachBand((uint32_t(area.height) + 1) / 2, 2 * uint32_t(area.width), [&](uint32_t begin, uint32_t end) {
        // Bands count pairs of rows. A height of 5 makes 3 pairs, and the last one, from row 4,
        // has a single row.
        for (uint32_t y = 2 * begin; y < std::min(2 * end, uint32_t(area.height)); y += 2)
            for (uint32_t x = 0; x < uint32_t(area.width); x += kSpan) StoreRows(told, area, x, y, colorAt);
    });
}

// One function serves the whole list, as it finds out from the arguments what to do.
constexpr ComputeProgram kLightConverters[] = {
    {KernelName::HdrToRgbByTables, ConvertLight},      {KernelName::HdrToYuvByTables, ConvertLight},
    {KernelName::HdrLightToYuvByTables, ConvertLight}, {KernelName::HdrTenBitsToYuvByTables, ConvertLight},
    {KernelName::HdrToRgbLinear, ConvertLight},        {KernelName::HdrToYuvLinear, ConvertLight},
};

}  // namespace

const std::span<const ComputeProgram> kHdrKernels = kLightConverters;

}  // namespace sim
