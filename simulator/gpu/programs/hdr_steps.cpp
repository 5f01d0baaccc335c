/*
 * Converts HDR pictures in two passes, and provides the measuring, curve making and debug drawing
 * around them. ScaleToLight filters a YUV picture, decodes it and may map its tones; ShowLight
 * samples such linear light, fits it to the display and encodes it. AnalyzeHistogram finds two
 * brightness levels, and MakeCurveOfPicture turns such levels into a tone table as long as the one
 * ScaleToLight can take. The buffers hold floats that are read and written in place. Tone mapping
 * works on PQ codes throughout, and light is converted to PQ and back for it.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/histograms.h"
#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/to_rgb.h"
#include "simulator/gpu/shading/dispatch.h"

// HDR conversion in two passes, for the kernels that don't do it in one (`hdr.cpp`): the first scales and
// converts to linear light, the second one converts that for a display. In between, 1 is 10,000 nits.

namespace sim {
namespace {

using programs::TransferFunction;

// SDR white at 80 nits is 0.008 on this scale, and the HLG peak of 1000 nits is 0.1.
constexpr float kPqMost = 10000, kWhiteShare = 80 / kPqMost, kHlgShare = 1000 / kPqMost;

float PqOf(float light) { return FromLight(TransferFunction::Pq, light); }
float LightOfPq(float code) { return ToLight(TransferFunction::Pq, code); }

// The transfer function of BT.709 and BT.2020 (SDR), and its inverse.
float GammaOf(float light) {
    // The straight part near black avoids the power function's infinite slope at 0.
    return light < 0.018054f ? 4.5f * light : 1.0992968f * std::pow(light, 0.45f) - 0.0992968f;
}
float LightOfGamma(float code) {
    // The limit is where the straight part of GammaOf ends: 4.5 * 0.018054 = 0.081243. Change both
    // together.
    return code < 0.081243f ? code / 4.5f : std::pow((code + 0.0992968f) / 1.0992968f, 1 / 0.45f);
}

/// Tone mapping of a PQ value: linear up to a knee, then increasingly flat.
float MapTone(float code, float darkest, float brightest, float least, float most) {
    // Works on a scale where the source's range from darkest to brightest is 0 to 1. The minimum
    // avoids a division by zero for an empty range.
    const float range = std::max(brightest - darkest, 1e-10f);
    const float top = (most - darkest) / range, bottom = (least - darkest) / range;
    // The further the target's top is below the source's, the earlier the curve bends: a top of
    // 0.6 gives a knee of 0.4. With a top of 1 the knee is 1 and nothing is compressed.
    const float knee = 1.5f * top - 0.5f;
    float value = std::clamp((code - darkest) / range, 0.0f, 1.0f);
    if (value >= knee) {
        const float t = (value - knee) / std::max(1 - knee, 1e-10f), t2 = t * t, t3 = t2 * t;
        // A cubic Hermite curve that leaves the knee with slope 1 and arrives at `top` with slope
        // 0. With top 0.6 and knee 0.4, a value of 0.7 has t = 0.5 and becomes 0.2 + 0.075 + 0.3 =
        // 0.575.
        value = (2 * t3 - 3 * t2 + 1) * knee + (t3 - 2 * t2 + t) * (1 - knee) + (3 * t2 - 2 * t3) * top;
    }
    // Lifts the dark towards the target's black. The fourth power makes this fade quickly: a value
    // of 0 comes out as `least`, and a value of 1 isn't lifted.
    return (value + bottom * std::pow(1 - value, 4.0f)) * range + darkest;
}

/// Scales all components by the same factor.
template <typename Map>
void MapTones(std::array<float, 3>& light, const Map& map) {
    // The greatest component decides for the three, so their ratios remain. It's mapped as a PQ
    // code, while the factor applies to linear light.
    const float greatest = std::max({light[0], light[1], light[2]});
    // Without light there is nothing to scale, and the division below would fail.
    if (greatest <= 0) return;
    const float factor = LightOfPq(map(PqOf(greatest))) / greatest;
    for (float& part : light) part *= factor;
}

// A view of the buffer's memory, not a copy: kernels also write their results through it. Bytes
// after the last whole float are left out.
std::span<float> NumbersOf(const Buffer& buffer) {
    return {reinterpret_cast<float*>(buffer.memory.data()), buffer.memory.size() / sizeof(float)};
}

/// Scales an NV12 or P010 picture, and converts it to linear light.
void ScaleToLight(const Dispatch& dispatch) {
    constexpr uint32_t kPhases = 128, kCurve = 1024;
    using Corners = std::array<int32_t, 4>;
    const Arguments a(dispatch);
    const Texture luma = a["dataSrc"], chroma = a["dataSrcUV"], target = a["dataDst"];
    const FilterTable taps = ReadFilterTable(a["pCoef"], 4, kPhases);
    const Corners from = a["rectSrc"], to = a["rectDst"];
    const std::array<float, 2> step = a["scale"];
    // Only the first four numbers are used, as PQ codes: the source's brightest and darkest, then
    // the target's.
    const std::array<float, 8> codes = a["hdrMetaData"];
    const int32_t lines = a["deltaDstY"], curve = a["nonlinearType"], mapsTones = a["doToneMapping"];
    const float factor = a["normFactor"];
    // An empty span means that the kernel has no table, and mapTone then computes the curve.
    const std::span<const float> told = a.Has("hdrLut") ? NumbersOf(a["hdrLut"]) : std::span<const float>();
    const ToRgb toRgb(FirstOf<ToRgb::Rows>(a["pCSCMatrix"]), 0);
    // mapTone indexes the table up to its last entry without further checks, so a shorter one ends
    // the kernel here.
    if (!a.AreValid() || (a.Has("hdrLut") && told.size() < kCurve)) return;

    const PixelRect area =
        ClipToReach(dispatch, {to[0], to[1], to[2] - to[0], to[3] - to[1]}, 1, uint32_t(lines));
    const FilterAxis across{float(from[0]), step[0], uint32_t(area.width)};
    const FilterAxis down{float(from[1]), step[1], uint32_t(area.height)};
    FilteredPlane first = FilterPlane(luma, 1, across, taps, down, taps);
    for (float& value : first.components[0]) value /= 65535;  // luma is read as 16-bit integers
    // Chroma has half the resolution: start and step are halved, but the count is that of luma, so
    // both planes have a value for each target pixel.
    const FilteredPlane second = FilterPlane(chroma, 2, {across.start / 2, step[0] / 2, across.count}, {},
                                             {down.start / 2, step[1] / 2, down.count}, {});
    const auto mapTone = [&](float code) {
        if (told.empty()) return MapTone(code, codes[1], codes[0], codes[3], codes[2]);
        // Interpolates between entries: a code of 0.5 is at 511.5, halfway between 511 and 512.
        // The last entry but one is the limit, so a code of 1 takes entry 1023 with full weight.
        const float place = std::clamp(code, 0.0f, 1.0f) * (kCurve - 1);
        const size_t entry = std::min<size_t>(size_t(place), kCurve - 2);
        return std::lerp(told[entry], told[entry + 1], place - float(entry));
    };
    ForEachBand(uint32_t(area.height), uint32_t(area.width), [&](uint32_t begin, uint32_t end) {
        Texels color;
        for (uint32_t y = begin; y < end; ++y)
            for (uint32_t x = 0; x < uint32_t(area.width); x += kSpan) {
                const uint32_t count = std::min(kSpan, uint32_t(area.width) - x);
                // The planes start at the area's corner, hence plain x and y here; the area's left
                // and top are added only for the store.
                toRgb(first.Row(0, y) + x, second.Row(0, y) + x, second.Row(1, y) + x, count, color);
                for (uint32_t i = 0; i < count; ++i) {
                    std::array<float, 3> light{color.x[i], color.y[i], color.z[i]};
                    // Type 0 is SDR, whose white becomes 0.008, or 80 nits. Other numbers are used
                    // as TransferFunction values.
                    for (float& part : light)
                        part = curve == 0 ? LightOfGamma(part) * kWhiteShare
                                          : ToLight(TransferFunction(curve), part);
                    // HLG decodes to light of the scene. Brightening needs the three components
                    // together, and its result is scaled to a peak of 1000 nits.
                    if (TransferFunction(curve) == TransferFunction::Hlg) {
                        BrightenScene(light, kSceneToDisplay);
                        for (float& part : light) part *= kHlgShare;
                    }
                    // Tones are mapped before the factor is applied, as the curve expects the
                    // source's own brightness.
                    if (mapsTones != 0) MapTones(light, mapTone);
                    for (float& part : light) part *= factor;
                    color.x[i] = light[0];
                    color.y[i] = light[1];
                    color.z[i] = light[2];
                }
                target.Store({uint32_t(area.left) + x, uint32_t(area.top) + y, count}, color);
            }
    });
}

/// Converts linear light for a display.
class ShowLight {
public:
    // Luminances arrive in nits and are divided by 10,000 to match the light in the source
    // texture.
    explicit ShowLight(const Arguments& a)
        : source_(a["imageSrcRGB"]),
          target_(a["imageDstRGB"]),
          from_(a["rectSrc"]),
          to_(a["rectDst"]),
          most_(float(a["displayMaxLuminance"]) / kPqMost),
          least_(float(a["displayMinLuminance"]) / kPqMost),
          brightest_(float(a["sourceMaxLum"]) / kPqMost),
          fitsColors_(float(a["doGamutMapping"]) != 0),
          isPlain_(int32_t(a["toneMappingType"]) == 1),
          keepsTones_(int32_t(a["toneMappingBypass"]) != 0),
          white_(keepsTones_ && brightest_ <= kWhiteShare ? std::min(most_, brightest_) : most_),
          toDisplay_(AfterXyz(FirstOf<ToRgb::Rows>(a["pGamutMapMatrix"]), kWideToXyz)),
          toTarget_(FirstOf<ToRgb::Rows>(a["pQMXSMatrix"])) {}

    void operator()(const Span& items) const {
        const auto width = uint32_t(std::max(to_[2] - to_[0], 0)),
                   height = uint32_t(std::max(to_[3] - to_[1], 0));
        // Work items may go beyond the target rectangle. Leaving here for an empty one also avoids
        // dividing by its width or height below.
        if (items.x >= width || items.y >= height) return;
        const Span span{items.x, items.y, std::min(items.count, width - items.x)};
        Texels color;
        Coordinates at;
        for (uint32_t i = 0; i < span.count; ++i) {
            // Maps pixel centres from the target rectangle to the source rectangle. From 1920
            // columns to 960, the first pixel is sampled at 0.5 * 1920 / 960 = 1, the border
            // between two texels.
            at.x[i] =
                float(from_[0]) + (float(span.x + i) + 0.5f) * float(from_[2] - from_[0]) / float(width);
            at.y[i] = float(from_[1]) + (float(span.y) + 0.5f) * float(from_[3] - from_[1]) / float(height);
        }
        source_.SampleTexels(at, span.count, color);
        for (uint32_t i = 0; i < span.count; ++i) {
            std::array<float, 3> light{color.x[i], color.y[i], color.z[i]};
            // Has to come before the gamut step and the clamp, which would otherwise cut
            // highlights that the curve can still compress.
            if (!keepsTones_)
                MapTones(light, [&](float code) {
                    return MapTone(code, 0, PqOf(brightest_), PqOf(least_), PqOf(most_));
                });
            if (fitsColors_) light = Mix(toDisplay_, light);
            // Fitting the gamut can make components negative or greater than white; they are cut
            // before the second matrix.
            for (float& part : light) part = std::clamp(part, 0.0f, white_);
            if (fitsColors_) light = Mix(toTarget_, light);
            for (float& part : light) part = Encode(part);
            color.x[i] = light[0];
            color.y[i] = light[1];
            color.z[i] = light[2];
            // The source's alpha is dropped: the target is opaque.
            color.w[i] = 1;
        }
        target_.Store(span.MovedBy(uint32_t(to_[0]), uint32_t(to_[1])), color);
    }

private:
    float Encode(float light) const {
        // White is 1 in SDR. The clamp is needed once more, since toTarget_ comes after the one to
        // white_.
        if (isPlain_) return GammaOf(std::clamp(light / white_, 0.0f, 1.0f));
        // Linear output has 1 at 80 nits, so 1000 nits (0.1) become 12.5.
        return light / kWhiteShare;
    }
    static std::array<float, 3> Mix(const ToRgb::Rows& rows, const std::array<float, 3>& light) {
        std::array<float, 3> mixed;
        for (size_t i = 0; i < mixed.size(); ++i)
            mixed[i] = rows[i][0] * light[0] + rows[i][1] * light[1] + rows[i][2] * light[2];
        return mixed;
    }

    const Texture source_, target_;
    const std::array<int32_t, 4> from_, to_;
    // Shares of 10,000 nits. They and keepsTones_ must be declared before white_, which is
    // initialized from them.
    const float most_, least_, brightest_;
    const bool fitsColors_, isPlain_, keepsTones_;
    // The display's peak, unless tones are kept and the source has at most 80 nits. A source of 80
    // nits on a display of 600 then has its white at 0.008 instead of 0.06, so SDR isn't darkened
    // by dividing by the display's peak.
    const float white_;
    const ToRgb::Rows toDisplay_, toTarget_;
};

/// Finds the levels of black and white: those below which a given number of pixels are.
void AnalyzeHistogram(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    // The buffer may contain several histograms in a row. They are added up level by level, and an
    // incomplete one at the end is left out.
    const std::span counts = WordsOf(a["pHist"]);
    const std::span marks = NumbersOf(a["pCdf"]);
    const uint32_t black = a["thresholdBlack"], white = a["thresholdWhite"];
    if (!a.AreValid() || counts.size() < kLevels || marks.size() < 2) return;
    std::array<uint32_t, kLevels> all{};
    for (size_t i = 0; i < counts.size() / kLevels * kLevels; ++i) all[i % kLevels] += counts[i];
    // `last` is the highest level that has pixels, the fallback for a threshold that isn't
    // reached.
    uint32_t sum = 0, last = 0;
    std::array<bool, 2> isFound{};
    for (uint32_t i = 0; i < kLevels; ++i) {
        sum += all[i];
        if (all[i] != 0) last = i;
        for (size_t mark = 0; mark < 2; ++mark) {
            // Mark 0 is black and mark 1 is white. The first level at which the running sum
            // reaches the threshold counts: with 5, 10 and 20 pixels at levels 0 to 2, a threshold
            // of 12 gives level 1. A threshold of 0 gives level 0.
            if (isFound[mark] || sum < (mark == 0 ? black : white)) continue;
            marks[mark] = float(i);
            isFound[mark] = true;
        }
    }
    // The counts may not reach the threshold, as zones leave out a few columns at the edge.
    for (size_t mark = 0; mark < 2; ++mark)
        if (!isFound[mark]) marks[mark] = float(last);
}

/// A tone mapping table for pictures with this brightness.
void MakeCurveOfPicture(const Dispatch& dispatch) {
    constexpr uint32_t kEntries = 1024;
    const Arguments a(dispatch);
    const std::span curve = NumbersOf(a["pHdrLut"]), marks = NumbersOf(a["pCdf"]);
    const float knee = a["kneeY"], top = a["srcMax"], toe = a["toeY"];
    if (!a.AreValid() || curve.size() < kEntries || marks.size() < 2) return;
    // The white mark is a studio-range level: 16 becomes 0 and 235 becomes 1. The toe is the lower
    // limit and must not exceed 1, as std::clamp requires ordered limits.
    const float brightest = std::clamp((marks[1] - 16) / 219, toe, 1.0f);
    // The lower part of the curve ends here and the upper one begins, both with the value `knee`,
    // so the curve has no jump.
    const float end = std::max(brightest, knee);
    for (uint32_t i = 0; i < kEntries; ++i) {
        const float code = float(i) / (kEntries - 1);
        // Above the picture's white, a straight line goes from the knee to `top` at code 1. With
        // knee 0.6, top 0.8 and end 0.7, a code of 0.85 gives 0.6 + 0.5 * 0.2 = 0.7. Below, a
        // picture brighter than the knee is compressed to fit under it, and a darker one keeps its
        // codes.
        if (code > end)
            curve[i] = knee + (code - end) / std::max(1 - end, 1e-6f) * (top - knee);
        else
            curve[i] = brightest > knee ? MapTone(code, 0, brightest, 0, knee) : code;
    }
}

/// For developers: draws values from 0 to 1 as a white graph on grey.
template <typename ValueOf>
void DrawGraph(const Arguments& a, uint32_t columns, const ValueOf& valueOf) {
    constexpr uint32_t kHeight = 256;
    const Texture luma = a["frame"], chroma = a["frameUV"];
    const int32_t left = a["offsetX"], top = a["offsetY"];
    // `a` is the caller's object, so this also covers arguments that the caller has read from it.
    if (!a.AreValid()) return;
    const bool isDeep = luma.GetImage().format.bits[0] == 16;
    // The eight-bit levels move to the upper byte: white is 235 * 256 = 60160.
    const float scale = isDeep ? 256.0f : 1;  // ten-bit planes are written as 16-bit integers
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < columns; x += kSpan) {
            const uint32_t count = std::min(kSpan, columns - x);
            Texels texels{};
            // Row 0 is at the top, so a column is white from the bottom up. A value of 0.5 colours
            // rows 128 to 255, 0 none and 1 the full height.
            for (uint32_t i = 0; i < count; ++i)
                texels.x[i] = (valueOf(x + i) * kHeight > float(kHeight - 1 - y) ? 235.0f : 64.0f) * scale;
            const Span span{uint32_t(left) + x, uint32_t(top) + y, count};
            luma.Store(span, texels);
            // The texels are reused for neutral chroma, which is possible because luma has been
            // stored.
            texels.x.fill(128 * scale);
            texels.y.fill(128 * scale);
            // Chroma has half the rows and columns, so only even rows of the graph write it.
            if (y % 2 == 0) chroma.Store({span.x / 2, span.y / 2, (count + 1) / 2}, texels);
        }
}

void DrawHistogram(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const std::span counts = WordsOf(a["pHist"]);
    const int32_t low = a["rangeLow"], high = a["rangeHigh"];
    if (counts.size() < kLevels) return;
    std::array<uint32_t, kLevels> all{};
    for (size_t i = 0; i < counts.size() / kLevels * kLevels; ++i) all[i % kLevels] += counts[i];
    // At least 1, so that a histogram without pixels doesn't divide by zero. The fullest level
    // gets the full height.
    const uint32_t most = std::max(1u, *std::ranges::max_element(all));
    DrawGraph(a, kLevels, [&](uint32_t x) {
        // The two range limits appear as lines of full height in place of the bars at these
        // levels.
        const bool isMark = int32_t(x) == low || int32_t(x) == high;
        return isMark ? 1.0f : float(all[x]) / float(most);
    });
}

void DrawCurve(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const std::span curve = NumbersOf(a["pLut"]);
    const uint32_t length = a["length"];
    // DrawGraph asks for columns below `length`, so this check keeps the lookups within the table.
    if (curve.size() < length) return;
    DrawGraph(a, length, [&](uint32_t x) { return curve[x]; });
}

// Both scaling kernels run the same function, which tells them apart by the presence of the table
// argument.
constexpr ComputeProgram kStepKernels[] = {
    {KernelName::ScaleHdr, ScaleToLight},
    {KernelName::ScaleHdrWithCurve, ScaleToLight},
    {KernelName::MapTones, RunKernel<ShowLight>},
    {KernelName::AnalyzeHistogram, AnalyzeHistogram},
    {KernelName::MakeToneCurve, MakeCurveOfPicture},
    {KernelName::DrawHistogram, DrawHistogram},
    {KernelName::DrawToneCurve, DrawCurve},
};

}  // namespace

const std::span<const ComputeProgram> kHdrStepKernels = kStepKernels;

}  // namespace sim
