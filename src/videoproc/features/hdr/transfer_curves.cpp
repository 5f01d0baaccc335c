#include "videoproc/features/hdr/transfer_curves.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace mmd {
namespace {

// The constants of the three standards, as they name them.
constexpr double kPqM1 = 0.1593017578125, kPqM2 = 78.84375, kPqC1 = 0.8359375, kPqC2 = 18.8515625,
                 kPqC3 = 18.6875;
constexpr double kHlgA = 0.17883277, kHlgB = 1 - 4 * kHlgA;
// Alpha and beta of BT.709, exact enough for ten bits.
constexpr double kGammaAlpha = 1.09929682680944, kGammaBeta = 0.018053968510807;

/// Converts light, with 10,000 nits at 1, to PQ.
double PqOf(double light) {
    const double power = std::pow(std::max(light, 0.0), kPqM1);
    return std::pow((kPqC1 + kPqC2 * power) / (1 + kPqC3 * power), kPqM2);
}

/// The value of a curve at `x`, from 0 to 1.
double Evaluate(TransferCurve curve, double x) {
    const double hlgC = 0.5 - kHlgA * std::log(4 * kHlgA);
    switch (curve) {
        case TransferCurve::PqToLight: {
            const double power = std::pow(x, 1 / kPqM2);
            return std::pow(std::max(power - kPqC1, 0.0) / (kPqC2 - kPqC3 * power), 1 / kPqM1);
        }
        case TransferCurve::LightToPq:
            return PqOf(std::pow(x, 10));  // `x` is the tenth root of light, for finer steps in the dark
        case TransferCurve::GammaToLight:
            return x < 4.5 * kGammaBeta ? x / 4.5 : std::pow((x + kGammaAlpha - 1) / kGammaAlpha, 1 / 0.45);
        case TransferCurve::LightToGamma:
            return x < kGammaBeta ? 4.5 * x : kGammaAlpha * std::pow(x, 0.45) - (kGammaAlpha - 1);
        case TransferCurve::HlgToLight:
            return x <= 0.5 ? x * x / 3 : (std::exp((x - hlgC) / kHlgA) + kHlgB) / 12;
        case TransferCurve::LightToHlg:
            return x <= 1.0 / 12 ? std::sqrt(3 * x) : kHlgA * std::log(12 * x - kHlgB) + hlgC;
        case TransferCurve::DesktopToLight:
            return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
        case TransferCurve::LightToDesktop:
            return x <= 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055;
    }
    return x;
}

/// Samples a function from 0 to 1.
template <typename Function>
CurveTable Fill(const Function& function) {
    CurveTable table;
    constexpr double kLast = std::tuple_size_v<CurveTable> - 1;
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<float>(function(static_cast<double>(i) / kLast));
    return table;
}

}  // namespace

CurveTable MakeCurve(TransferCurve curve) {
    CurveTable table = Fill([curve](double x) { return Evaluate(curve, x); });
    table.back() = 1;  // despite rounding
    return table;
}

float PqOfNits(float nits) { return static_cast<float>(PqOf(nits / 10000.0)); }

/// The tone curve of BT.2390: a Hermite spline above the knee, and black lifted to that of the target.
CurveTable MakeToneCurve(const LuminanceRange& source, const LuminanceRange& target) {
    constexpr double kSmallest = 1e-10;
    const double darkest = PqOfNits(source.least);
    const double range = std::max(PqOfNits(source.most) - darkest, kSmallest);
    // The target's white and black (`least`), on a scale with the source's black at 0 and its white at 1.
    const double most = (PqOfNits(target.most) - darkest) / range;
    constexpr double kMostLift = 0.25;  // with more, the curve would fall in the dark
    const double least = std::clamp((PqOfNits(target.least) - darkest) / range, -kMostLift, kMostLift);
    const double knee = 1.5 * most - 0.5, rest = std::max(1 - knee, kSmallest);
    return Fill([&](double x) {
        double value = std::clamp((x - darkest) / range, 0.0, 1.0);
        if (value >= knee) {
            const double t = (value - knee) / rest, t2 = t * t, t3 = t2 * t;
            value = (2 * t3 - 3 * t2 + 1) * knee + (t3 - 2 * t2 + t) * (1 - knee) + (3 * t2 - 2 * t3) * most;
        }
        return (value + least * std::pow(1 - value, 4)) * range + darkest;
    });
}

}  // namespace mmd
