/*
 * Changes the chroma of NV12 pictures, mostly by tables that are prepared before the pixels are
 * visited. For skin, colours are counted, the counts are packed into 16 bits, a model learns from
 * them, and its peaks become a table of skin colours. For ranges of hue, another table holds
 * corrected colours and the sectors behind them. ChangeColors then applies both tables, and a
 * shift for white, to each pair of U and V. The steps share only buffers, so their layouts have to
 * agree between the function that writes one and the function that reads it. Gamma works apart
 * from this, directly on the pixels.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstring>
#include <functional>
#include <utility>

#include "programs/color_model.h"
#include "programs/shaders/color_records.h"
#include "simulator/gpu/programs/chroma_correction.h"
#include "simulator/gpu/programs/plane_shader.h"
#include "simulator/gpu/programs/program_lists.h"

// Programs that change the colours of NV12 pictures: gamma, skin tones, and corrections for ranges of hue.

namespace sim {
namespace {

/// Gamma correction of red, green and blue. Each work item does four pixels of two lines.
class RaiseColors {
public:
    explicit RaiseColors(const Arguments& a)
        : luma_(a["inImageY"]),
          chroma_(a["inImageUV"]),
          newLuma_(a["outImageY"]),
          newChroma_(a["outImageUV"]),
          gamma_(a["gamma"]),
          toRgb_(FirstOf<Rows>(a["pInNV12ToRGBCoeffs"])),
          back_(FirstOf<Rows>(a["pInRGBToNV12Coeffs"])) {}

    void operator()(const Span& span) const {
        const ByteRows luma(luma_), chroma(chroma_), newLuma(newLuma_), newChroma(newChroma_);
        // Without its chroma row a work item does nothing, not even for luma.
        if (!chroma.Has(span.y) || !newChroma.Has(span.y)) return;
        const uint32_t end = std::min({4 * (span.x + span.count), luma.Width(), newLuma.Width()});
        for (uint32_t x = 4 * span.x; x < end; x += 2) {
            std::array<float, 2> pair{};
            uint32_t pixels = 0;
            // Visits the 2 x 2 pixels that share a chroma pair; i = 3 is the right one of the
            // lower line. Each is converted with its own luma, so the four results differ in
            // chroma, and their mean is stored.
            for (uint32_t i = 0; i < 4; ++i) {
                const uint32_t column = x + i % 2, line = 2 * span.y + i / 2;
                // A last line without a partner is left out, and `pixels` keeps the mean right for
                // those that remain.
                if (!luma.Has(line) || !newLuma.Has(line)) continue;
                const std::array<float, 3> result =
                    Change({float(luma[line][column]) / 255, float(chroma[span.y][x]) / 255,
                            float(chroma[span.y][x + 1]) / 255});
                newLuma[line][column] = ToByte(255 * result[0]);
                pair[0] += result[1];
                pair[1] += result[2];
                ++pixels;
            }
            for (uint32_t i = 0; i < 2 && pixels != 0; ++i)
                newChroma[span.y][x + i] = ToByte(255 * pair[i] / float(pixels));
        }
    }

private:
    using Rows = std::array<std::array<float, 4>, 3>;

    std::array<float, 3> Change(const std::array<float, 3>& yuv) const {
        std::array<float, 3> rgb = Multiply(toRgb_, yuv);
        // Clamping has to come first: a negative colour raised to a fractional power would be NaN.
        for (float& color : rgb) color = std::pow(std::clamp(color, 0.0f, 1.0f), gamma_);
        return Multiply(back_, rgb);
    }
    static std::array<float, 3> Multiply(const Rows& rows, const std::array<float, 3>& x) {
        std::array<float, 3> result;
        // The fourth entry of a row is an offset, added after the three products.
        for (size_t i = 0; i < 3; ++i)
            result[i] = rows[i][0] * x[0] + rows[i][1] * x[1] + rows[i][2] * x[2] + rows[i][3];
        return result;
    }

    const Texture luma_, chroma_, newLuma_, newChroma_;
    const float gamma_;
    const Rows toRgb_, back_;
};

// Tables for chroma have a row for each V, with an entry for each U.

using programs::ColorModel;
using programs::ColorPlace;
using programs::ColorSector;

constexpr uint32_t kBins = programs::kColorBins;

// Rises from 0 to 1 between the first two points, stays at 1 up to the third, and falls to 0 at
// the fourth. For {0.1, 0.3, 0.7, 0.9}, both 0.2 and 0.8 give 0.5. The points must ascend. Equal
// neighbours make a hard edge and never divide by zero, because the earlier comparisons catch that
// case.
float Trapezoid(const std::array<float, 4>& ramp, float at) {
    if (at < ramp[0] || at > ramp[3]) return 0;
    if (at < ramp[1]) return (at - ramp[0]) / (ramp[1] - ramp[0]);
    return at <= ramp[2] ? 1 : (ramp[3] - at) / (ramp[3] - ramp[2]);
}

/// The region that the threads cover.
PlanePart PartOf(const PlaneArguments& a, const records::ColumnsAndRows& range) {
    // Columns are four bytes wide, and the last column and row are inclusive, while the part's
    // right and bottom are exclusive: columns 2 to 5 become bytes 8 to 24.
    return {4 * range.firstColumn, range.firstRow, std::min(4 * (range.lastColumn + 1), a.EndOfColumns()),
            std::min(range.lastRow + 1, a.EndOfRows())};
}

/// Histograms of hue, saturation and luma.
void CountColors(const Dispatch& dispatch) {
    constexpr float kLeastColor = 5;
    const PlaneArguments a(dispatch);
    const ByteRows chroma = a.Plane(0), luma = a.Plane(1);
    // Three histograms in a row: hue, saturation, then luma. Counts are added to what the buffer
    // already holds.
    const std::span counts = a.Values<uint32_t>(0, 3 * kBins);
    const PlanePart part = PartOf(a, a.Record<records::CountColors>().part).CutTo(chroma);
    // The functions from here on fetch all arguments before they ask this, and access no elements
    // until it has succeeded.
    if (!a.AreValid()) return;
    for (uint32_t y = part.top; y < part.bottom; ++y)
        for (uint32_t x = part.left; x + 1 < part.right; x += 2) {
            const ColorPlace place = ColorPlace::Of(float(chroma[y][x]) - 128, float(chroma[y][x + 1]) - 128);
            // Comes before the test for grey, so that the mean luma includes grey pixels. One luma
            // stands for the four that share the chroma pair.
            ++counts[2 * kBins + uint32_t(luma.At(x, 2 * y))];
            // Close to grey, tiny differences of U and V swing the hue widely, so such pixels
            // would only blur the histogram.
            if (place.saturation < kLeastColor) continue;
            ++counts[uint32_t(place.hue) % kBins];
            ++counts[kBins + std::min(uint32_t(place.saturation), kBins - 1)];
        }
}

/// Packs two histograms into 16-bit values. Their first two entries, which aren't needed, contain the mean
/// luma.
void PackColorCounts(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span counts = a.Values<uint32_t>(0, 3 * kBins);
    const std::span packed = a.Values<uint16_t>(1, 2 * kBins);
    const uint32_t scale = a.Record<records::PackColorCounts>().scale;
    if (!a.AreValid() || scale == 0) return;
    // With a scale of 4, a count of 1003 becomes 250, from which LearnSkin makes 1000 again.
    // Counts that are still too large stay at 65535 instead of wrapping.
    for (uint32_t i = 0; i < 2 * kBins; ++i) packed[i] = uint16_t(std::min(counts[i] / scale, 65535u));
    // Counts have up to 32 bits, and their weighted sum soon exceeds what a float holds exactly.
    double sum = 0, pixels = 0;
    for (uint32_t i = 0; i < kBins; ++i) {
        sum += double(i) * counts[2 * kBins + i];
        pixels += counts[2 * kBins + i];
    }
    const float mean = pixels > 0 ? float(sum / pixels) : 0;
    // The float takes the place of two 16-bit hue entries, so this must follow the loop that fills
    // them.
    std::memcpy(packed.data(), &mean, sizeof(mean));
}

// Takes the model's state from buffers, lets it learn from one packed set of histograms, and
// writes the state back. The model lives in these buffers between dispatches, so each part that is
// loaded has to be stored again at the end.
void LearnSkin(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span packed = a.Values<uint16_t>(0, 2 * kBins);
    const std::span hues = a.Values<programs::ColorHistogram>(1, 1);
    const std::span smoothHues = a.Values<programs::ColorHistogram>(2, 1);
    const std::span saturations = a.Values<programs::ColorHistogram>(3, 1);
    const std::span lumaScale = a.Values<float>(4, 1);
    const std::span hue = a.Values<programs::ColorPeak>(5, 1);
    const std::span saturation = a.Values<programs::ColorPeak>(6, 1);
    const auto scale = float(a.Record<records::LearnSkin>().scale);
    if (!a.AreValid()) return;
    ColorModel model{hues[0], smoothHues[0], saturations[0], hue[0], saturation[0], lumaScale[0]};
    programs::ColorHistogram newHues, newSaturations;
    float mean;
    std::memcpy(&mean, packed.data(), sizeof(mean));
    for (uint32_t i = 0; i < kBins; ++i) {
        // The first two hue entries hold the bytes of the mean luma, not counts. Saturations begin
        // at kBins and are complete.
        newHues[i] = i < 2 ? 0 : float(packed[i]) * scale;
        newSaturations[i] = float(packed[kBins + i]) * scale;
    }
    model.Learn(newHues, newSaturations, mean);
    hues[0] = model.hues;
    smoothHues[0] = model.smoothHues;
    saturations[0] = model.saturations;
    hue[0] = model.hue;
    saturation[0] = model.saturation;
    lumaScale[0] = model.lumaScale;
}

/// For each colour: how similar it is to skin, and by how much its hue has to rotate to look healthy.
void FindSkinColors(const Dispatch& dispatch) {
    constexpr float kWider = 4;  // colours around the histogram's peaks count as skin, too
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::FindSkinColors>();
    // Rows are 2 * pitch entries of two bytes apart, so the pitch counts units of four bytes. The
    // last row needs no padding.
    const std::span table = a.Values<std::array<uint8_t, 2>>(0, (kBins - 1) * 2 * told.pitch + kBins);
    const std::span hue = a.Values<programs::ColorPeak>(3, 1);
    const std::span saturation = a.Values<programs::ColorPeak>(4, 1);
    if (!a.AreValid()) return;
    const auto bell = [](const programs::ColorPeak& peak, float at) {
        // A bell curve that is 1 at the peak, where the width acts as a variance: with width 4, a
        // distance of 4 gives exp(-16 / 32), about 0.61. The least width of 1 prevents division by
        // zero.
        return std::exp(-(at - peak.centre) * (at - peak.centre) / (2 * kWider * std::max(peak.width, 1.0f)));
    };
    // An error of up to 0.5 allows the full strength, 1 half of it, and 1.5 or more none, so an
    // unsure model changes little.
    const float most = told.strength * std::clamp(1.5f - hue[0].error, 0.0f, 1.0f);
    const float natural = ColorPlace::Of(-16, 26).hue;
    // Colours of wood and sand are close to those of skin, but aren't changed.
    const auto isNatural = [&](float at) {
        constexpr float kFarthest = 12, kFading = 2;
        // Full up to a distance of 10, half at 11, and nothing from 12.
        return std::clamp((kFarthest - std::fabs(at - natural)) / kFading, 0.0f, 1.0f);
    };
    const auto isPale = [](float at) {  // flowers have more saturated colours
        constexpr float kMostVivid = 65, kFading = 15;
        return std::clamp((kMostVivid - at) / kFading, 0.0f, 1.0f);
    };
    for (uint32_t i = 0; i < kBins * kBins; ++i) {
        const ColorPlace place = ColorPlace::Of(float(i % kBins) - 128, float(i / kBins) - 128);
        // The factors are multiplied, so a colour that fails one test entirely isn't skin at all.
        const float part = most * isNatural(place.hue) * isPale(place.saturation) * bell(hue[0], place.hue) *
                           bell(saturation[0], place.saturation);
        // A colour that is wholly skin would turn all the way to the natural hue; with a part of
        // 0.5 and a distance of 4 bins it turns by 2. The factor stores fractions of a bin in the
        // byte, and ChangeColors divides by it again.
        const float turn = part * (natural - place.hue) * programs::kSkinTurnsPerBin;
        // The first byte later weakens the sectors' corrections. The second is the turn, with 128
        // for none.
        table[i / kBins * 2 * told.pitch + i % kBins] = {ToByte(255 * part), ToByte(128 + turn)};
    }
}

/// The two sectors (ranges of hue with a correction) that change a colour most. Their luma ramps determine
/// for which lumas.
struct SectorShares {
    // The largest number that four bits hold, so it can't also serve as a sector's index.
    static constexpr uint8_t kNone = 15;

    uint8_t first : 4 = kNone, second : 4 = kNone;
    uint8_t part = 0;               ///< share of the second one, in 1/255
    std::array<int8_t, 2> rests{};  ///< fractions of the new colour's U and V, in 1/256
};

/// For each colour: the corrected colour, and the sectors that it depends on.
void MakeSectorTables(const Dispatch& dispatch) {
    constexpr float kTurn = 6.2831853f;
    const PlaneArguments a(dispatch);
    const std::span colors = a.Values<std::array<uint8_t, 2>>(0, kBins * kBins);
    const std::span shares = a.Values<SectorShares>(1, kBins * kBins);
    const std::span sectors = a.Values<ColorSector>(2, programs::kColorSectors);
    if (!a.AreValid()) return;
    for (uint32_t i = 0; i < colors.size(); ++i) {
        const float u = float(i % kBins) - 128, v = float(i / kBins) - 128;
        const float angle = std::atan2(v, u), saturation = std::hypot(u, v) / 128;
        float turn = 0, gain = 1, all = 0;
        std::array<std::pair<float, uint8_t>, programs::kColorSectors> weights;
        for (uint8_t k = 0; k < weights.size(); ++k) {
            const ColorSector& sector = sectors[k];
            // The hue window is relative to the sector's centre. The remainder brings the
            // difference into half a turn either way, so sectors may span the point where angles
            // jump: 3.1 and -3.1 are only 0.08 apart, not 6.2.
            const float weight = sector.weight * Trapezoid(sector.saturationRamp, saturation) *
                                 Trapezoid(sector.hueWindow, std::remainder(angle - sector.centre, kTurn));
            turn += weight * sector.hueShift;
            gain += weight * (sector.gain - 1);
            all += weight;
            weights[k] = {weight, k};
        }
        // Where sectors overlap, each contributes its share.
        const float share = std::max(all, 1.0f);
        turn /= share;
        gain = 1 + (gain - 1) / share;
        const float length = std::hypot(u, v) * gain;
        const std::array<float, 2> color{128 + length * std::cos(angle + turn),
                                         128 + length * std::sin(angle + turn)};
        // Only the two largest weights have to be in order. Each carries its sector's index along.
        std::ranges::partial_sort(weights, weights.begin() + 2, std::greater());
        const auto& [most, first] = weights[0];
        const auto& [next, second] = weights[1];
        shares[i] = {};
        // Weights of 0.6 and 0.2 give the second sector a quarter. Without any weight the entry
        // keeps kNone, which also avoids dividing 0 by 0.
        if (all > 0) shares[i] = {first, second, ToByte(255 * next / (most + next))};
        for (size_t k = 0; k < 2; ++k) {
            colors[i][k] = ToByte(color[k]);
            // Keeps what the byte loses: 100.25 is stored as 100 and a rest of 64. The colour is
            // limited first, so that a value beyond 255 leaves no false rest. Half a step would be
            // 128, which int8_t can't hold, hence the limit of 127.
            const float rest = std::clamp(color[k], 0.0f, 255.0f) - float(colors[i][k]);
            shares[i].rests[k] = int8_t(std::clamp(256 * rest, -127.0f, 127.0f));
        }
    }
}

/// How much each sector changes colours of each luma.
using LumaRamps = std::array<std::array<float, 256>, programs::kColorSectors>;
// Computes the ramps once for each possible byte of luma, so that the loop over pixels only has to
// look them up.
LumaRamps FindLumaRamps(std::span<const ColorSector> sectors) {
    LumaRamps ramps;
    for (size_t i = 0; i < ramps.size(); ++i)
        for (size_t luma = 0; luma < ramps[i].size(); ++luma)
            ramps[i][luma] = Trapezoid(sectors[i].lumaRamp, float(luma) / 255);
    return ramps;
}

/// Replaces chroma by the table's, except for skin, whose hue may rotate. White may get bluer.
void ChangeColors(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const ByteRows chroma = a.Plane(0), luma = a.Plane(1);
    const auto told = a.Record<records::ChangeColors>();
    // The pitches of the new planes count units of four bytes, too.
    const ByteRows newChroma = a.Plane(0, 4 * told.chromaPitch), newLuma = a.Plane(1, 4 * told.lumaPitch);
    const std::span colors = a.Values<std::array<uint8_t, 2>>(2, kBins * kBins);
    const std::span skin = a.Values<std::array<uint8_t, 2>>(3, kBins * kBins);
    const std::span shares = a.Values<SectorShares>(4, kBins * kBins);
    const std::span sectors = a.Values<ColorSector>(5, programs::kColorSectors);
    const bool knowsSkin = told.knowsSkin != 0, changes = told.usesTables != 0,
               stretchesWhite = told.stretchesWhite != 0;
    const auto white = a.Record<ColorSector>(2);
    if (!a.AreValid()) return;
    const LumaRamps ramps = changes ? FindLumaRamps(sectors) : LumaRamps();
    const PlanePart wanted = PartOf(a, told.part), area = wanted.CutTo(chroma).CutTo(newChroma);
    // Luma is copied without change. The part is in chroma rows, and each of them belongs to two
    // rows of luma.
    ForEachPartRow({wanted.left, 2 * wanted.top, wanted.right, 2 * wanted.bottom}, luma, newLuma,
                   [](const uint8_t* from, uint8_t* to, uint32_t count) { std::copy_n(from, count, to); });
    ForEachBand(area.bottom - area.top, area.right - area.left, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = area.top + first; y < area.top + last; ++y)
            for (uint32_t x = area.left; x + 1 < area.right; x += 2) {
                // U selects the entry and V the row, as in the loops that fill the tables. Both
                // tables are looked up by the original colour, even though the steps below change
                // it one after the other.
                const uint32_t entry = chroma[y][x] + kBins * chroma[y][x + 1];
                std::array<float, 2> color{float(chroma[y][x]), float(chroma[y][x + 1])};
                const auto bright = uint8_t(luma.At(x, 2 * y));
                if (const SectorShares& share = shares[entry];
                    changes && share.first != SectorShares::kNone) {
                    // Blends the two sectors' ramps at this luma by the second one's share: ramps
                    // of 1 and 0.5 with a share of 85 / 255 give 0.83. Skin reduces this, down to
                    // no correction where the skin table says 255.
                    const float part =
                        std::lerp(ramps[share.first % ramps.size()][bright],
                                  ramps[share.second % ramps.size()][bright], float(share.part) / 255) *
                        (knowsSkin ? 1 - float(skin[entry][0]) / 255 : 1);
                    for (size_t i = 0; i < 2; ++i) {
                        // Adds the fraction that the byte lost: 100 and a rest of 64 make 100.25.
                        // This avoids visible steps in smooth areas.
                        const float full = float(colors[entry][i]) + float(share.rests[i]) / 256;
                        color[i] += (full - color[i]) * part;
                    }
                }
                if (knowsSkin && skin[entry][1] != 128) {
                    // A full circle has kBins hues, each divided into kSkinTurnsPerBin steps,
                    // which undoes the scale in FindSkinColors.
                    constexpr float kTurn = 6.2831853f / (kBins * programs::kSkinTurnsPerBin);
                    // Multiplying by a complex number of length 1 turns the hue around grey and
                    // keeps the saturation.
                    const std::complex<float> turned =
                        std::complex(color[0] - 128, color[1] - 128) *
                        std::polar(1.0f, (float(skin[entry][1]) - 128) * kTurn);
                    color = {128 + turned.real(), 128 + turned.imag()};
                }
                if (stretchesWhite) {
                    // Measured after the other corrections, so a colour that they made paler can
                    // count as white here.
                    const float saturation = std::hypot(color[0] - 128, color[1] - 128) / 128;
                    const float part = Trapezoid(white.lumaRamp, float(bright) / 255) *
                                       Trapezoid(white.saturationRamp, saturation);
                    for (size_t i = 0; i < 2; ++i) color[i] += white.shift[i] * part;
                }
                // Colours stay fractional up to this point, where dithering spreads the rounding
                // error over neighbouring pixels. U and V use different places of the pattern.
                for (uint32_t i = 0; i < 2; ++i)
                    newChroma[y][x + i] = ToByte(color[i] + DitherAt(x / 2 + i, y));
            }
    });
}

// Gamma gets its arguments by name, through RunKernel; the other functions read the dispatch
// themselves.
constexpr ComputeProgram kColorList[] = {
    {KernelName::Gamma, RunKernel<RaiseColors>},  {Shader::CountColors, CountColors},
    {Shader::PackColorCounts, PackColorCounts},   {Shader::LearnSkin, LearnSkin},
    {Shader::FindSkinColors, FindSkinColors},     {Shader::ChangeColors, ChangeColors},
    {Shader::MakeSectorTables, MakeSectorTables}, {Shader::CorrectChroma, CorrectChroma},
};

}  // namespace

const std::span<const ComputeProgram> kColorShaders = kColorList;

}  // namespace sim
