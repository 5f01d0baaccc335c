#include "programs/kernels/hdr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <string_view>
#include <vector>

#include "programs/composition.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/programs/program_lists.h"

// Kernels that bring pictures of bright and colourful displays to the display at hand. Light counts in nits.

namespace sim {
namespace {

using programs::LightControl;
using programs::LightCurve;
using Color = std::array<float, 3>;  // red, green, blue
using Rows = std::array<std::array<float, 4>, 3>;

constexpr float kPqPeak = 10000, kHlgPeak = 1000, kPlainWhite = 80;

/// A table of a curve from 0 to 1, read between its entries.
class Curve {
public:
    Curve() = default;
    explicit Curve(const Texture& table) : values_(table.Width()) {
        Texels texels;
        for (uint32_t x = 0; x < table.Width(); x += kSpan) {
            const uint32_t count = std::min(kSpan, table.Width() - x);
            table.Load({x, 0, count}, texels);
            std::copy_n(texels.x.begin(), count, &values_[x]);
        }
    }

    float operator()(float place) const {
        if (values_.size() < 2) return place;
        const float at = std::clamp(place, 0.0f, 1.0f) * float(values_.size() - 1);
        const size_t first = std::min(size_t(at), values_.size() - 2);
        return values_[first] + (at - float(first)) * (values_[first + 1] - values_[first]);
    }

private:
    std::vector<float> values_;
};

Color Mix(const Rows& rows, const Color& color) {
    Color mixed;
    for (size_t i = 0; i < mixed.size(); ++i)
        mixed[i] = rows[i][0] * color[0] + rows[i][1] * color[1] + rows[i][2] * color[2] + rows[i][3];
    return mixed;
}

/// What the kernels do to a colour. Each has its own part of the arguments.
class LightPath {
public:
    explicit LightPath(const Arguments& a)
        : control_(uint32_t(int32_t(a["kernelControlFlags"]))),
          fromPq_(Read(a, "DePQLUT")),
          toPq_(Read(a, "PQLUT")),
          tones_(Read(a, "ToneLUT")),
          fromGamma_(Read(a, "DeGammaLUT")),
          toGamma_(Read(a, "GammaLUT")),
          fromHlg_(Read(a, "InvHLGLUT")),
          toHlg_(Read(a, "HLGLUT")),
          toDisplay_(ReadRows(a, {"pGamutMapMatrix"})),
          toTarget_(ReadRows(
              a, {"pQMXSorTwistMatrix", "pRgbTwistMatrix", "pRGBTwistMatrixBuf", "bufferTwistMatrix"})) {
        if (a.Has("dstImageRGB")) {
            const bool isPlain = (control_ & LightControl::kOutputMask) == 1;
            const bool isPq = (control_ & LightControl::kPq) != 0;
            target_ = isPlain ? LightCurve::Usual : isPq ? LightCurve::Pq : LightCurve::Linear;
        } else {
            target_ = LightCurve(int32_t(a["outputGammaType"]));
        }
        if (a.Has("nonLinearType"))
            source_ = LightCurve(int32_t(a["nonLinearType"]));
        else if (a.Has("inputRGB"))
            source_ = LightCurve::Linear;
        else
            source_ = LightCurve(control_ >> LightControl::kSourceShift & LightControl::kSourceMask);
        fitsColors_ = (control_ & LightControl::kFitsColors) != 0;
        changesTones_ = a.Has("dstImageRGB") ? (control_ & LightControl::kKeepsTones) == 0
                                             : fitsColors_ && source_ != LightCurve::Usual;
        white_ = changesTones_ ? float(a["displayMaxLuminance"]) : kPlainWhite;
    }

    Color operator()(const Color& code) const {
        Color light = Decode(code);
        if (changesTones_) MapTones(light);
        if (fitsColors_) light = Mix(toDisplay_, light);
        const bool isAbsolute = target_ != LightCurve::Usual && !fitsColors_;
        for (float& part : light) part = std::clamp(part, 0.0f, isAbsolute ? kPqPeak : white_);
        if (fitsColors_) light = Mix(toTarget_, light);
        return Encode(light);
    }

private:
    static Curve Read(const Arguments& a, std::string_view name) {
        return a.Has(name) ? Curve(Texture(a[name])) : Curve();
    }
    static Rows ReadRows(const Arguments& a, std::initializer_list<std::string_view> names) {
        for (const std::string_view name : names) {
            if (!a.Has(name)) continue;
            Rows rows{};
            const Buffer buffer = a[name];
            if (buffer.memory.size() >= sizeof(rows)) std::memcpy(&rows, buffer.memory.data(), sizeof(rows));
            return rows;
        }
        return {};
    }

    Color Decode(const Color& code) const {
        Color light;
        for (size_t i = 0; i < light.size(); ++i) {
            switch (source_) {
                case LightCurve::Usual:
                    light[i] = fromGamma_(code[i]) * kPlainWhite;
                    break;
                case LightCurve::Pq:
                    light[i] = fromPq_(code[i]) * kPqPeak;
                    break;
                case LightCurve::Linear:
                    light[i] = code[i] * kPlainWhite;
                    break;
                case LightCurve::Hlg:
                    light[i] = fromHlg_(code[i]);
                    break;
            }
        }
        if (source_ == LightCurve::Hlg) {
            BrightenScene(light, kSceneToDisplay);
            for (float& part : light) part *= kHlgPeak;
        }
        return light;
    }

    float ToPq(float light) const { return toPq_(std::pow(std::max(light, 0.0f) / kPqPeak, 0.1f)); }

    /// All parts of a colour get darker alike, so that it stays as full as it was.
    void MapTones(Color& light) const {
        const float greatest = std::max({light[0], light[1], light[2]});
        if (greatest <= 0) return;
        const float factor = fromPq_(tones_(ToPq(greatest))) * kPqPeak / greatest;
        for (float& part : light) part *= factor;
    }

    Color Encode(Color light) const {
        if (target_ == LightCurve::Hlg) {
            for (float& part : light) part /= kHlgPeak;
            BrightenScene(light, kDisplayToScene);
        }
        for (float& part : light) {
            switch (target_) {
                case LightCurve::Usual:
                    part = toGamma_(part / white_);
                    break;
                case LightCurve::Pq:
                    part = ToPq(part);
                    break;
                case LightCurve::Linear:
                    part /= kPlainWhite;
                    break;
                case LightCurve::Hlg:
                    part = toHlg_(part);
                    break;
            }
        }
        return light;
    }

    const uint32_t control_;
    const Curve fromPq_, toPq_, tones_, fromGamma_, toGamma_, fromHlg_, toHlg_;
    const Rows toDisplay_, toTarget_;
    LightCurve source_{}, target_{};
    bool fitsColors_ = false, changesTones_ = false;
    float white_ = kPlainWhite;
};

/// The colours of a scaled picture.
struct ScaledColors {
    FilteredPlane first;  ///< luma, or red and green
    FilteredPlane rest;   ///< chroma, or blue
};

void ConvertLight(const Dispatch& dispatch) {
    using Corners = std::array<int32_t, 4>;
    constexpr uint32_t kPhases = 128;

    const Arguments a(dispatch);
    const LightPath path(a);
    const bool isRgb = a.Has("inputRGB"), toRgb = a.Has("dstImageRGB");
    const Corners from = a["rectSrc"], to = a["rectDst"];
    const std::array<float, 2> step = a["scalingRatio"];
    const int32_t lines = a.Has("deltaDstY") ? int32_t(a["deltaDstY"]) : 1;
    const float siting = a["chromaCositing"];
    const FilterTable taps =
        a.Has("pScalingCoefBuf") ? ReadFilterTable(a["pScalingCoefBuf"], 4, kPhases) : FilterTable{};
    // They end with the part that is shown.
    const uint32_t right = uint32_t(std::max(from[2], 1)), bottom = uint32_t(std::max(from[3], 1));
    const Texture source = Texture(a[isRgb ? "inputRGB" : "srcImageY"]).AsFractions().CutTo(right, bottom);
    const Texture chroma = isRgb ? source : Texture(a["srcImageUV"]).CutTo((right + 1) / 2, (bottom + 1) / 2);
    const Texture target = a[toRgb ? "dstImageRGB" : "dstImageY"];
    const Texture targetChroma = toRgb ? target : Texture(a["dstImageUV"]);
    const auto readRows = [&](std::string_view name) {
        Rows rows{};
        const Buffer buffer = a[name];
        if (buffer.memory.size() >= sizeof(rows)) std::memcpy(&rows, buffer.memory.data(), sizeof(rows));
        return rows;
    };
    const Rows decode = isRgb ? Rows{} : readRows("pCscMatrixBuf");
    const Rows encode =
        toRgb ? Rows{} : readRows(a.Has("pCSCOutMatrix") ? "pCSCOutMatrix" : "pCscOutMatrixBuf");
    if (!a.AreValid()) return;

    const PixelRect area =
        ClipToReach(dispatch, {to[0], to[1], to[2] - to[0], to[3] - to[1]}, 1, uint32_t(lines));
    const FilterAxis across{float(from[0]), step[0], uint32_t(area.width)};
    const FilterAxis down{float(from[1]), step[1], uint32_t(area.height)};
    ScaledColors scaled;
    if (isRgb) {
        scaled.first = FilterPlane(source, 2, across, taps, down, taps);
        scaled.rest = FilterPlane(source.Selecting({2, 3, 0, 1}), 1, across, taps, down, taps);
    } else {
        const FilterAxis half{(across.start - siting) / 2, step[0] / 2, across.count};
        scaled.first = FilterPlane(source, 1, across, taps, down, taps);
        scaled.rest = FilterPlane(chroma, 2, half, {}, {down.start / 2, step[1] / 2, down.count}, {});
    }
    const auto colorAt = [&](uint32_t x, uint32_t y) -> Color {
        const Color parts =
            isRgb ? Color{scaled.first.Row(0, y)[x], scaled.first.Row(1, y)[x], scaled.rest.Row(0, y)[x]}
                  : Color{scaled.first.Row(0, y)[x], scaled.rest.Row(0, y)[x], scaled.rest.Row(1, y)[x]};
        return path(isRgb ? parts : Mix(decode, parts));
    };
    const auto encodedAt = [&](uint32_t x, uint32_t y) {
        const Color color = colorAt(x, y);
        return toRgb ? color : Mix(encode, color);
    };
    // Chroma lies between two columns, or on the first of them.
    const bool isBetween = siting == 0;
    // Four pixels share their chroma, so bands have an even number of rows.
    ForEachBand((uint32_t(area.height) + 1) / 2, 2 * uint32_t(area.width), [&](uint32_t begin, uint32_t end) {
        Texels out[2], shared;
        for (uint32_t y = 2 * begin; y < std::min(2 * end, uint32_t(area.height)); y += 2)
            for (uint32_t x = 0; x < uint32_t(area.width); x += kSpan) {
                const uint32_t count = std::min(kSpan, uint32_t(area.width) - x);
                const uint32_t rows = std::min(2u, uint32_t(area.height) - y);
                shared = {};
                for (uint32_t row = 0; row < rows; ++row) {
                    for (uint32_t i = 0; i < count; ++i) {
                        const Color color = encodedAt(x + i, y + row);
                        out[row].x[i] = color[0];
                        out[row].y[i] = color[1];
                        out[row].z[i] = color[2];
                        out[row].w[i] = 1;
                    }
                    target.Store({uint32_t(area.left) + x, uint32_t(area.top) + y + row, count}, out[row]);
                    if (toRgb) continue;
                    const Color before = isBetween ? Color{} : encodedAt(std::max(x, 1u) - 1, y + row);
                    const auto share = [&](const Lane& line, float first, Lane& sum) {
                        for (uint32_t i = 0; i < count; i += 2) {
                            const float here = line[i], next = line[std::min(i + 1, count - 1)];
                            const float last = i == 0 ? first : line[i - 1];
                            sum[i / 2] +=
                                (isBetween ? (here + next) / 2 : (last + 2 * here + next) / 4) / float(rows);
                        }
                    };
                    share(out[row].y, before[1], shared.x);
                    share(out[row].z, before[2], shared.y);
                }
                if (!toRgb)
                    targetChroma.Store(
                        {(uint32_t(area.left) + x) / 2, (uint32_t(area.top) + y) / 2, (count + 1) / 2},
                        shared);
            }
    });
}

constexpr ComputeProgram kLightConverters[] = {
    {KernelName::HdrToRgbByTables, ConvertLight},      {KernelName::HdrToYuvByTables, ConvertLight},
    {KernelName::HdrLightToYuvByTables, ConvertLight}, {KernelName::HdrTenBitsToYuvByTables, ConvertLight},
    {KernelName::HdrToRgbLinear, ConvertLight},        {KernelName::HdrToYuvLinear, ConvertLight},
};

}  // namespace

const std::span<const ComputeProgram> kHdrKernels = kLightConverters;

}  // namespace sim
