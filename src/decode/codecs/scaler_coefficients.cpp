#include "decode/codecs/scaler_coefficients.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace mmd {
namespace {

/// The columns of `kCutoffs`: gains of a filter in dB, at the highest frequency of the smaller picture.
constexpr std::array<float, 11> kGains{6.021F, 4.0F,    2.0F,  0.0F,   -1.0F,   -2.0F,
                                       -4.0F,  -6.021F, -8.0F, -10.0F, -12.041F};
/// Cut-off frequencies of the filters with these gains, relative to the larger picture's highest frequency.
/// There is a row for each ratio of sizes, from 1/8 to 8/8. Where the values come from isn't known, so leave
/// those that don't fit their neighbours, such as 1.396129.
constexpr std::array<std::array<float, kGains.size()>, 8> kCutoffs{{
    {1.127709F, 1.127709F, 1.127709F, 1, 0.294906F, 0.01F, 0.01F, 0.01F, 0.01F, 0.01F, 0.01F},
    {1.119604F, 1.119604F, 1.119604F, 1, 0.462754F, 0.401887F, 0.301877F, 0.2F, 0.025077F, 0.01F, 0.01F},
    {1.087837F, 1.087837F, 1.087837F, 1, 0.565723F, 0.511811F, 0.437263F, 0.380912F, 0.333771F, 0.291951F,
     0.253537F},
    {0.909009F, 0.909009F, 1.396129F, 1, 0.692997F, 0.6335F, 0.556983F, 0.501965F, 0.458415F, 0.420861F,
     0.387654F},
    {1.5F, 1.417323F, 1.273266F, 1, 0.826707F, 0.757538F, 0.676454F, 0.621821F, 0.580354F, 0.545499F,
     0.514624F},
    {1.5F, 1.292828F, 1.129226F, 1, 0.944743F, 0.895423F, 0.81416F, 0.751699F, 0.703946F, 0.664952F,
     0.631682F},
    {1.466135F, 1.163888F, 1.066588F, 1, 0.972267F, 0.946469F, 0.901347F, 0.861347F, 0.826634F, 0.794987F,
     0.766345F},
    {1.38619F, 1.131198F, 1.054394F, 1, 0.977202F, 0.95651F, 0.919887F, 0.888134F, 0.86092F, 0.836577F,
     0.81475F},
}};

/// Returns the gain that suits a ratio of sizes, in dB: half the amplitude (-6.0206) for ratios below 0.8,
/// then rising to the full amplitude (0) at 1, since pictures that shrink only a little should stay sharp.
float GainFor(float ratio) {
    constexpr float kHalfAmplitude = -6.0206F, kRiseBegins = 0.8F, kSlope = 30.103F;  // 6.0206 / (1 - 0.8)
    return ratio < kRiseBegins ? kHalfAmplitude : (ratio - kRiseBegins) * kSlope + kHalfAmplitude;
}

/// Returns the value at `x` of the line through (`x0`, `y0`) and (`x1`, `y1`).
float Interpolate(float x, float x0, float y0, float x1, float y1) {
    return y0 + (y1 - y0) / (x1 - x0) * (x - x0);
}

/// Returns the cut-off frequency for a ratio of sizes: interpolates `kCutoffs` in both directions.
float CutoffFor(float ratio) {
    // The columns with the nearest gains, which fall from left to right.
    const float gain = GainFor(ratio);
    const auto found = std::find_if(kGains.begin() + 1, kGains.end() - 1,
                                    [gain](float candidate) { return candidate <= gain; });
    const auto right = static_cast<size_t>(found - kGains.begin()), left = right - 1;

    // The rows with the nearest ratios: for 0.7, these are 5/8 and 6/8.
    const float upper = std::clamp(std::ceil(ratio * 8), 2.0F, 8.0F), lower = upper - 1;
    const auto cutoffAt = [&](size_t column) {
        const size_t row = static_cast<size_t>(lower) - 1;  // the first row is for 1/8
        return Interpolate(ratio, lower / 8, kCutoffs[row][column], upper / 8, kCutoffs[row + 1][column]);
    };
    return Interpolate(gain, kGains[left], cutoffAt(left), kGains[right], cutoffAt(right));
}

double Sinc(double x) { return x == 0 ? 1 : std::sin(x) / x; }

/// Converts a coefficient to a signed number with 12 bits, ten of them fractional.
uint16_t ToFixedPoint(float coefficient) {
    constexpr float kOne = 1024;
    constexpr int kRange = 4096;  // added to negative numbers: two's complement
    const auto value = static_cast<int>(std::ceil(coefficient * kOne));
    return static_cast<uint16_t>(value < 0 ? value + kRange : value);
}

}  // namespace

Status ScalerCoefficients::Build(Size from, Size to) {
    const auto isPossible = [](uint32_t source, uint32_t target) { return target > 0 && target <= source; };
    if (!isPossible(from.width, to.width) || !isPossible(from.height, to.height)) return Status::NotSupported;
    if (std::exchange(sizes_, {from, to}) == std::array{from, to}) return Status::Ok;
    const auto ratio = [](uint32_t source, uint32_t target) {
        return static_cast<float>(target) / static_cast<float>(source);
    };
    BuildFilters(ratio(from.height, to.height), &Row::vertical);
    BuildFilters(ratio(from.width, to.width), &Row::horizontal);
    return Status::Ok;
}

/// Computes the filters of one direction: a sinc with the ratio's cut-off, in a Lanczos window of eight taps.
void ScalerCoefficients::BuildFilters(float ratio, std::array<uint16_t, kTaps> Row::*direction) {
    constexpr size_t kSteps = 16;  // phases from a sample to the next; the engine needs the first `kPhases`
    constexpr size_t kSamples = kSteps * kTaps;
    // `Sinc(x)` is the window: it falls to 0 four taps to each side, where `x` is -pi and pi.
    const double stretch = 4 * CutoffFor(ratio);
    std::array<float, kSamples> kernel;
    for (size_t i = 0; i < kSamples; ++i) {
        const double x = (static_cast<double>(i) / (kSamples / 2) - 1) * std::numbers::pi;
        kernel[i] = static_cast<float>(Sinc(x) * Sinc(stretch * x));
    }
    for (size_t phase = 0; phase < kPhases; ++phase) {
        // The taps of a phase have to add up to 1, or the picture would get brighter or darker.
        double sum = 0;
        for (size_t tap = 0; tap < kTaps; ++tap) sum += kernel[kSteps * tap + phase];
        for (size_t tap = 0; tap < kTaps; ++tap) {
            const auto coefficient = static_cast<float>(kernel[kSteps * tap + phase] / sum);
            for (Row* row : {&rows_[2 * phase], &rows_[2 * phase + 1]}) {
                (row->*direction)[tap] = ToFixedPoint(coefficient);
            }
        }
    }
}

}  // namespace mmd
