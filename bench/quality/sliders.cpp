/*
 * Plays short test films through a simulated GPU's video processor at successive positions of a
 * setting, and prints as a Markdown table how much each position changes the picture. `AllSliders`
 * holds the settings, with the moves that operate them and the functions that judge the outcome.
 * For a photograph, `MakeFilm` makes both the film to feed in and the correct one to compare with.
 * `Measure` opens a new `Screening`, shows the film without the setting and then again at each
 * position, and collects the values in a `Result`. `MeasureSliders` repeats this for photographs
 * and chips and averages over the photographs.
 */
#include "sliders.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <functional>
#include <numbers>
#include <vector>

#include "damage.h"
#include "demo/picture_file.h"
#include "likeness.h"
#include "photograph.h"
#include "scenes.h"
#include "screening.h"
#include "steadiness.h"

namespace quality {
namespace {

using mmd::HostVideoSettings;
using Film = std::vector<sim::Frame>;

/// A change of a setting, which may depend on the slider's current step.
struct Move {
    std::function<void(Screening& screening, float step)> make;
    // Without a row there is nothing to ask the control panel, so `IsOffered` says yes and
    // `MeasureSliders` judges support by the effect instead.
    const char* row =
        nullptr;  ///< the setting's name in the control panel; none if the host passes it on by another way
    bool isChoice = false;  ///< the setting is a list of choices, not a slider

    void operator()(Screening& screening, float step) const { make(screening, step); }
    bool IsOffered(Screening& screening, float step) const {
        // A list is asked about the very bit that `Pick` would set, so single choices can be
        // missing: step 3 asks for 1 << 3 = 8. A slider passes 0, which asks about the row alone.
        return !row || screening.Offers(row, isChoice ? 1u << static_cast<uint32_t>(step) : 0);
    }
};

Move Slide(const char* row) {
    const auto make = [row](Screening& screening, float step) {
        // `level` is unsigned, and converting a negative float to it would be undefined, so it
        // stops at 0 while `value` keeps the sign: step -100 gives level 0 and value -100. The
        // lambda keeps the pointer `row`, not a copy of the text, so the name must outlive the
        // move; string literals do.
        screening.Choose(row,
                         {.isOn = true, .level = static_cast<uint32_t>(std::max(step, 0.0f)), .value = step});
    };
    return {make, row};
}
Move Pick(const char* row) {
    const auto make = [row](Screening& screening, float step) {
        // The step is the number of a bit, so it must be a whole number from 0 to 31.
        screening.Choose(row, {.option = 1u << static_cast<uint32_t>(step)});
    };
    return {make, row, true};
}
Move Switch(const char* row, bool isOn = true) {
    // Ignores the step, so it can stand in a `before` list, whose moves are made with step 1, or
    // be a slider's own move with a single step.
    return {[row, isOn](Screening& screening, float) { screening.Choose(row, {.isOn = isOn}); }, row};
}
/// A setting that the control panel lacks.
template <typename Value>
Move Tell(Value HostVideoSettings::*value, HostVideoSettings::Enabled enabled = {}) {
    return {[=](Screening& screening, float step) {
        // The choices start afresh on each call, so nothing carries over from an earlier step:
        // besides `value`, just these two fields differ from their defaults. With no `enabled`
        // flags, `hasUsualColors` is false.
        HostVideoSettings choices{.hasUsualColors = enabled != 0, .enabled = enabled};
        choices.*value = static_cast<Value>(step);
        screening.Choose(choices);
    }};
}
Move ChooseOwnMixture() {
    return {[](Screening& screening, float) { screening.Choose("Preset", {.option = 1 << 7}); }};
}

/// The same pictures: as they should be, as shown without the slider, and as shown with it.
struct Shown {
    // Holds references, so the films must live until the measuring function returns. For the value
    // without the slider, `Measure` passes `off` as `now` too, which makes measures of change
    // start at zero.
    const Film &truth, &off, &now;
};

double Mean(const sim::Frame& frame, size_t plane) {
    double sum = 0;
    for (const uint16_t value : frame.planes[plane]) sum += value;
    return sum / static_cast<double>(frame.planes[plane].size());
}
/// The mean difference between neighbouring pixels, leaving out a margin of `edge` pixels.
double FindSteps(const sim::Frame& frame, uint32_t edge) {
    // Each pixel is compared with its left and upper neighbours, hence the loops start one pixel
    // inside the margin, even if that is 0. The margin must be less than half of the width and
    // height, or no pixel is left and the result is 0 / 0.
    const std::vector<uint16_t>& luma = frame.planes[0];
    double sum = 0, count = 0;
    for (uint32_t y = edge + 1; y < frame.height - edge; ++y)
        for (uint32_t x = edge + 1; x < frame.width - edge; ++x) {
            const size_t i = size_t{y} * frame.width + x;
            sum += std::abs(luma[i] - luma[i - 1]) + std::abs(luma[i] - luma[i - frame.width]);
            count += 2;
        }
    return sum / count;
}
double FindSteps(const Shown& shown) { return FindSteps(shown.now.back(), 0); }
/// Measures zooming out: it makes details smaller, so neighbouring pixels differ more.
double FindSmallness(const Shown& shown) {
    double sum = 0;
    // Looks at the middle of the picture, leaving out a quarter of the height on all four sides.
    // The mean over the measured pictures evens out what the moving camera brings into view.
    for (const sim::Frame& frame : shown.now) sum += FindSteps(frame, frame.height / 4);
    return sum / static_cast<double>(shown.now.size());
}
// Mean absolute difference over the planes from `firstPlane` to `lastPlane`, both included. Plane
// 0 is luma, 1 and 2 are chroma. Both frames must have the same size, as just the first one's is
// looked at.
double Difference(const sim::Frame& one, const sim::Frame& other, size_t firstPlane, size_t lastPlane) {
    double sum = 0, count = 0;
    for (size_t plane = firstPlane; plane <= lastPlane; ++plane) {
        for (size_t i = 0; i < one.planes[plane].size(); ++i)
            sum += std::abs(one.planes[plane][i] - other.planes[plane][i]);
        count += static_cast<double>(one.planes[plane].size());
    }
    return sum / count;
}
/// How much a filter changes the picture.
double FindChange(const Shown& shown) { return Difference(shown.now.back(), shown.off.back(), 0, 0); }
double FindChangedColors(const Shown& shown) { return Difference(shown.now.back(), shown.off.back(), 1, 2); }
// Positive if the slider brings the colours closer to the correct ones, negative if it makes them
// worse. A mean error of 5 without it and 3 with it gives 2.
double FindRepairedColors(const Shown& shown) {
    return Difference(shown.off.back(), shown.truth.back(), 1, 2) -
           Difference(shown.now.back(), shown.truth.back(), 1, 2);
}
// Blockiness falls when the filter works, so the difference is taken this way round to make a
// stronger effect a larger value, as `Result::FindShares` expects.
double FindLostBlocks(const Shown& shown) {
    return Blockiness(shown.off.back()) - Blockiness(shown.now.back());
}
double FindBrightness(const Shown& shown) { return Mean(shown.now.back(), 0); }
// The standard deviation of luma, so a uniform change of brightness doesn't count as contrast as
// long as no values are clipped.
double FindContrast(const Shown& shown) {
    const double mean = Mean(shown.now.back(), 0);
    double sum = 0;
    for (const uint16_t value : shown.now.back().planes[0]) sum += (value - mean) * (value - mean);
    return std::sqrt(sum / static_cast<double>(shown.now.back().planes[0].size()));
}
// The chroma value that stands for no colour; u and v are measured from here.
constexpr double kGrey = 128;
double FindSaturation(const Shown& shown) {
    const auto& [luma, u, v] = shown.now.back().planes;
    double sum = 0;
    for (size_t i = 0; i < u.size(); ++i) sum += std::hypot(u[i] - kGrey, v[i] - kGrey);
    return sum / static_cast<double>(u.size());
}
/// The simple panel's slider "colour" changes saturation and contrast together.
double FindVividness(const Shown& shown) { return FindSaturation(shown) + FindContrast(shown); }
/// Similarity to the correct picture, in dB.
double FindTruth(const Shown& shown) { return Likeness(shown.truth.back(), shown.now.back()); }
/// The change of hue in degrees, from blue towards red.
double FindTurn(const Shown& shown) {
    // Sums the cross and dot products of each pixel's chroma before and after, and takes the angle
    // of the sums. Vivid pixels so weigh more than pale ones, whose hue is mostly rounding error.
    // A pixel that goes from (10, 0) to (0, 10) relative to grey gives across = 100 and along = 0,
    // thus 90 degrees. An entirely grey picture gives 0.
    const auto &before = shown.off.back().planes, &now = shown.now.back().planes;
    double across = 0, along = 0;
    for (size_t i = 0; i < now[1].size(); ++i) {
        const double u = before[1][i] - kGrey, v = before[2][i] - kGrey;
        across += u * (now[2][i] - kGrey) - v * (now[1][i] - kGrey);
        along += u * (now[1][i] - kGrey) + v * (now[2][i] - kGrey);
    }
    return std::atan2(across, along) * 180 / std::numbers::pi;
}
// For a slider that turns hues from red towards blue as it rises: its angles would fall from step
// to step, and `Result::FindShares` would count them all as steps backwards.
double FindTurnBack(const Shown& shown) { return -FindTurn(shown); }
// Unlike the measures that look at the last picture, this one needs several, since unrest shows
// between pictures. The slider must therefore have `measured` above 1.
double FindLostUnrest(const Shown& shown) { return FindUnrest(shown.off) - FindUnrest(shown.now); }

// Stands for "no damage". `Repairs` compares with its address, so a film left as it is must use
// this function and not another that does the same.
sim::Frame Keep(sim::Frame frame, uint32_t) { return frame; }
sim::Frame MakeNoisy(sim::Frame frame, uint32_t picture) { return AddNoise(std::move(frame), 6, picture); }
sim::Frame Compress(sim::Frame frame, uint32_t) { return CodeCoarsely(std::move(frame), 3); }
sim::Frame Flatten(sim::Frame frame, uint32_t) { return DropLevels(std::move(frame), 40); }
/// Chroma as from a video tape: blurred, and shifted to the right.
sim::Frame SmearColors(sim::Frame frame, uint32_t) {
    // The shifted values are read from this blurred copy, not from `frame`, or the first pixel of
    // a row would spread along the whole row. The first column keeps its own blurred value, since
    // i - 1 would be the end of the row above, or lie before the plane at i = 0. One chroma pixel
    // to the right is two luma pixels.
    const sim::Frame soft = Soften(frame, 1);
    const size_t width = frame.width / 2;
    for (size_t plane = 1; plane < 3; ++plane)
        for (size_t i = 0; i < frame.planes[plane].size(); ++i)
            frame.planes[plane][i] = soft.planes[plane][i % width == 0 ? i : i - 1];
    return frame;
}
/// Adds an ellipse with reddish skin colours, in place of a face.
sim::Frame AddFace(sim::Frame frame, uint32_t) {
    // Works with positions relative to the size given, so the same ellipse covers matching areas
    // of luma and of the chroma planes, which have half the width and height.
    const auto isFace = [](uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
        return std::hypot((1.0 * x / width - 0.5) / 0.17, (1.0 * y / height - 0.5) / 0.37) < 1;
    };
    for (uint32_t y = 0; y < frame.height; ++y)
        for (uint32_t x = 0; x < frame.width; ++x)
            if (isFace(x, y, frame.width, frame.height))
                frame.planes[0][size_t{y} * frame.width + x] = static_cast<uint16_t>(
                    110 + 60 * Noise(static_cast<float>(x) / 50, static_cast<float>(y) / 50, 1));
    for (uint32_t y = 0; y < frame.height / 2; ++y)
        for (uint32_t x = 0; x < frame.width / 2; ++x) {
            if (!isFace(x, y, frame.width / 2, frame.height / 2)) continue;
            const auto u = static_cast<float>(x) / 9, v = static_cast<float>(y) / 9;
            // The hue is an angle in radians from the u axis. At 1.8 and saturation 18, u is 128 -
            // 4.1, rounded to 124, and v is 128 + 17.5, rounded to 146: slightly less blue than
            // grey and clearly redder.
            const double hue = 1.8 + 0.3 * Noise(u, v, 2), saturation = 18 + 18 * Noise(u, v, 3);
            // Multiplies before it halves, so this finds the start of a chroma row only if the
            // frame's width is even.
            const size_t i = size_t{y} * frame.width / 2 + x;
            frame.planes[1][i] = static_cast<uint16_t>(std::lround(kGrey + saturation * std::cos(hue)));
            frame.planes[2][i] = static_cast<uint16_t>(std::lround(kGrey + saturation * std::sin(hue)));
        }
    return frame;
}
/// Makes the picture dark, with little contrast.
sim::Frame Dull(sim::Frame frame, uint32_t) {
    // In whole numbers, 16 becomes 12 + 6 = 18 and 235 becomes 12 + 94 = 106, so a range of 219
    // shrinks to 88. This leaves room for a setting that raises contrast.
    for (uint16_t& value : frame.planes[0]) value = static_cast<uint16_t>(12 + value * 2 / 5);
    return frame;
}

using Steps = std::vector<float>;
Steps Range(float first, float last, float way) {
    Steps steps;
    // Includes `last` if the sum hits it exactly, which holds for whole numbers such as here: from
    // 10 to 100 by 10 makes ten steps. A fractional `way` could miss it through rounding, and
    // `way` must be above 0 for the loop to end.
    for (float step = first; step <= last; step += way) steps.push_back(step);
    return steps;
}

constexpr int kKnown = 1;  ///< picture before the measured one: colour settings take effect at once

/// How to operate a slider, and how to measure its effect.
struct Slider {
    // Entries of `AllSliders` are partly filled by position, and the named ones must follow the
    // order of declaration, so a new field belongs at the end or needs those entries changed. The
    // text isn't copied and must live as long as the list.
    const char* name;
    // Also decides in `Measure` whether the `before` moves are already made when the film is shown
    // without the slider.
    bool isSimple;               ///< belongs to the simple panel
    std::vector<Move> before{};  ///< other settings that it depends on
    Move move;
    // Must not be empty, since `Measure` asks about the first step before any other.
    Steps steps;
    // Should grow as the slider goes up, because falling values count as weak steps.
    double (*measure)(const Shown& shown);
    sim::Frame (*spoil)(sim::Frame frame, uint32_t picture) = Keep;
    // At most one of this and `isDoubled` may be set: `MakeFilm` looks at `isDoubled` first and
    // `Show` at `hasFields`, so with both, the film and the way of showing it wouldn't match. With
    // either one, `spoil` isn't called.
    bool hasFields = false;  ///< measured with interlaced films
    bool isDoubled = false;  ///< measured on interpolated pictures
    bool isWindow = false;   ///< shown in an RGB window
    bool hasMiddle =
        false;  ///< has a neutral position in its middle; else the lowest step does more than "off"
    Motion motion = Motion::SlowPan;
    // `measured` must be at least 1, as the last picture is used throughout. With 5 and 1 the film
    // has six pictures, and picture 5, counted from 0, is measured.
    int unmeasured = 5, measured = 1;  ///< pictures: some features adapt to the film first
    Settings settings{};
};

// Copied when `AllSliders` is first called, so that call must not come from the initialisation of
// a global in another file, where this list might still be empty.
const Steps kTens = Range(10, 100, 10);

// Settings that a GPU doesn't offer have no effect. So where two GPUs have different settings for the same
// thing, one entry changes both.
const std::vector<Slider>& AllSliders() {
    // Built once, on the first call. The reference returned stays valid until the program ends.
    static const std::vector<Slider> sliders = [] {
        std::vector<Slider> all{
            {"sharpness", true, {ChooseOwnMixture()}, Slide("Sharpness"), {1, 2, 3}, FindSteps},
            {"colour", true, {ChooseOwnMixture()}, Slide("Color"), {1, 2, 3}, FindVividness},
            {.name = "brightness",
             .isSimple = true,
             .before = {ChooseOwnMixture()},
             .move = Slide("Brightness"),
             .steps = Range(-100, 100, 20),
             .measure = FindBrightness,
             .isWindow = true,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {"super resolution",
             false,
             {Switch("SuperResolution")},
             Slide("SRDEStrength"),
             Range(1, 10, 1),
             FindSteps},
            {"edge enhancement", false, {Switch("EdgeEnhancement")}, Slide("EEStrength"), kTens, FindSteps},
            {"denoising",
             false,
             {Switch("DeNoise"), Switch("AutomaticDN", false)},
             Slide("DNStrength"),
             kTens,
             FindChange,
             MakeNoisy},
            {"denoising while scaling",
             false,
             {Switch("SRDeNoise"), Switch("SRAutomaticDN", false)},
             Slide("SRDNStrength"),
             kTens,
             FindChange,
             MakeNoisy},
            {"mosquito noise",
             false,
             {Switch("MosquitoNoise"), Switch("AutomaticMNR", false)},
             Slide("MNRStrength"),
             kTens,
             FindChange,
             Compress},
            {"deblocking",
             false,
             {Switch("DeBlocking"), Switch("AutomaticDB", false)},
             Slide("DBStrength"),
             kTens,
             FindLostBlocks,
             Compress},
            {"false contours",
             false,
             {Switch("FalseContour")},
             Slide("FCStrength"),
             kTens,
             FindChange,
             Flatten},
            {.name = "colour vibrance",
             .isSimple = false,
             .before = {Switch("ColorStretchAdv", false), Switch("ColorVibrance")},
             .move = Slide("CVStrength"),
             .steps = kTens,
             .measure = FindSaturation,
             .settings = {{"CmSupp_ColorVibrance", "1"}}},
            {.name = "chroma correction",
             .isSimple = false,
             .before = {Switch("ChromaCorrector")},
             .move = Slide("CCStrength"),
             .steps = Range(11, 91, 10),
             .measure = FindRepairedColors,
             .spoil = SmearColors,
             .settings = {{"ChromaCorrector_NA", "0"}, {"ChromaCorrector_ENABLE_DEF", "0"}}},
            {.name = "colour stretch",
             .isSimple = false,
             .before = {Switch("ColorStretchStd")},
             .move = Slide("ColStretchGain"),
             .steps = Range(0, 200, 20),
             .measure = FindSaturation,
             .hasMiddle = true,
             .unmeasured = kKnown,
             .settings = {{"ColorUseAdvancedControls", "0"}}},
            {"dynamic contrast", false, {}, Switch("DynamicContrast"), {1}, FindContrast, Dull},
            {.name = "brightness of the host",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::brightness),
             .steps = Range(-100, 100, 20),
             .measure = FindBrightness,
             .isWindow = true,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {.name = "contrast",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::contrast),
             .steps = Range(0, 200, 20),
             .measure = FindContrast,
             .spoil = Dull,
             .isWindow = true,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {.name = "saturation",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::saturation),
             .steps = Range(0, 200, 20),
             .measure = FindSaturation,
             .isWindow = true,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {.name = "hue",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::hue),
             .steps = Range(-300, 300, 60),
             .measure = FindTurnBack,
             .isWindow = true,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {.name = "gamma",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::staticGamma, HostVideoSettings::kStaticGamma),
             .steps = Range(50, 350, 30),
             .measure = FindBrightness,
             .hasMiddle = true,
             .unmeasured = kKnown},
            {.name = "deinterlacing",
             .isSimple = false,
             .before = {Switch("DeintAutoDetect", false)},
             .move = Pick("DeintMethod"),
             .steps = Range(0, 5, 1),
             .measure = FindTruth,
             .hasFields = true,
             .hasMiddle = true},
            {.name = "smoother motion",
             .isSimple = false,
             .before = {Switch("FrameRateConv")},
             .move = Pick("FRCStrength"),
             .steps = Range(0, 2, 1),
             .measure = FindTruth,
             .isDoubled = true,
             .unmeasured = 8},
            // This setting protects skin tones from being made more vivid.
            {.name = "skin tones",
             .isSimple = false,
             .move = Tell(&HostVideoSettings::fleshtoneStrength, HostVideoSettings::kFleshtone),
             .steps = kTens,
             .measure = FindChangedColors,
             .spoil = AddFace,
             .settings = {{"ColorStretchGain_DEF", "150"}}},
        };
        // These three arrays run in parallel: index 0 makes "gain of reds" operate the first gain
        // and "angle of reds" the first angle. They must keep the same length and order.
        static constexpr const char* kGains[] = {"ColStretchGain1", "ColStretchGain2", "ColStretchGain3",
                                                 "ColStretchGain4", "ColStretchGain5", "ColStretchGain6"};
        static constexpr const char* kAngles[] = {"ColStretchAngl1", "ColStretchAngl2", "ColStretchAngl3",
                                                  "ColStretchAngl4", "ColStretchAngl5", "ColStretchAngl6"};
        static constexpr const char* kColors[] = {"reds", "yellows", "greens", "cyans", "blues", "magentas"};
        static std::vector<std::string> names;
        // The sliders keep pointers into these strings, and growing the vector would move short
        // strings along with their text. So there must be room for all names in advance: two for
        // each of six colours, 12 in all. A further kind of slider per colour needs a larger
        // number here.
        names.reserve(2 * std::size(kColors));
        for (size_t i = 0; i < std::size(kColors); ++i) {
            all.push_back({.name = names.emplace_back(std::string("gain of ") + kColors[i]).c_str(),
                           .isSimple = false,
                           .before = {Switch("ColorStretchAdv")},
                           .move = Slide(kGains[i]),
                           .steps = Range(0, 200, 20),
                           .measure = FindSaturation,
                           .hasMiddle = true,
                           .unmeasured = kKnown});
            all.push_back({.name = names.emplace_back(std::string("angle of ") + kColors[i]).c_str(),
                           .isSimple = false,
                           .before = {Switch("ColorStretchAdv")},
                           .move = Slide(kAngles[i]),
                           .steps = Range(-30, 30, 6),
                           .measure = FindTurn,
                           .hasMiddle = true,
                           .unmeasured = kKnown});
        }
        // What the steadying sliders share: a film from a moving hand and 64 + 12 = 76 pictures,
        // of which the last 12 are measured together.
        const auto steady = [&](const char* name, Move move, Steps steps,
                                double (*measure)(const Shown&) = FindLostUnrest) {
            all.push_back({.name = name,
                           .isSimple = false,
                           .before = {Switch("CameraShake")},
                           .move = std::move(move),
                           .steps = std::move(steps),
                           .measure = measure,
                           .motion = Motion::HandHeld,
                           .unmeasured = 64,
                           .measured = 12});
        };
        steady("steadying, strength", Slide("CSStrength"), {1, 2, 3});
        steady("steadying, newer", Pick("CS2Simple"), {0, 1, 2, 3});
        steady("steadying, delay", Slide("CSDelay"), {0, 1, 2, 3, 4, 5});
        steady("steadying, zoom", Slide("CSZoom"), {75, 80, 85, 90, 95, 100}, FindSmallness);
        // Applies to the zoom slider just added, so it must directly follow that line. Its first
        // value is then the one at 75, not the one without steadying.
        all.back().hasMiddle = true;
        return all;
    }();
    return sliders;
}

Film MakeFilm(const Slider& slider, const Scene& scene, bool isSpoilt) {
    Film film;
    for (int picture = 0; picture < slider.unmeasured + slider.measured; ++picture) {
        if (slider.isDoubled) {  // two pictures later
            // The picture shown lies halfway between two earlier ones, so the correct one is taken
            // from the scene at that time: after picture 8 is added, this is 6.5. The first
            // pictures have no such predecessor and use time 0; they must stay among the
            // unmeasured ones.
            film.push_back(scene.At(isSpoilt ? picture : std::max(picture - 1.5, 0.0)));
            continue;
        }
        if (slider.hasFields) {  // which are shown one picture later
            // The two fields are half a picture apart in time. `Show` asks for the first field of
            // the last picture but one, so after picture 5 the correct result is the full scene at
            // time 4, where that field was taken.
            film.push_back(isSpoilt ? JoinFields(scene.At(picture), scene.At(picture + 0.5))
                                    : scene.At(std::max(picture - 1, 0)));
            continue;
        }
        sim::Frame frame = scene.At(picture);
        // The damage gets the number of the picture, so it may differ from one to the next, as
        // noise does.
        film.push_back(isSpoilt ? slider.spoil(std::move(frame), static_cast<uint32_t>(picture))
                                : std::move(frame));
    }
    return film;
}

/// Shows a film and returns its last pictures.
Film Show(Screening& screening, const Slider& slider, const Film& film) {
    Film shown;
    for (size_t i = 0; i < film.size(); ++i) {
        screening.Add(film[i]);
        // At the doubled rate two pictures are shown for each one added. The first is dropped
        // here, and the second, at phase 2, is the one that `MakeFilm` has the correct picture
        // for.
        if (slider.isDoubled) screening.Show({.ratio = mmd::RateRatio::TwoForOne, .phase = 1});
        sim::Frame picture = slider.hasFields ? screening.ShowField(false)
                             : slider.isDoubled
                                 ? screening.Show({.ratio = mmd::RateRatio::TwoForOne, .phase = 2})
                                 : screening.Show();
        // Keeps `measured` pictures, in line with the last ones of the correct film.
        if (i >= static_cast<size_t>(slider.unmeasured)) shown.push_back(std::move(picture));
    }
    return shown;
}

// Tells whether the film is damaged in a way that the slider should undo, so that likeness to the
// correct picture is worth reporting. `Dull` and `AddFace` merely give the slider something to
// work on. Any new function for `spoil` counts as damage unless it is named here.
bool Repairs(const Slider& slider) {
    return slider.spoil != Keep && slider.spoil != Dull && slider.spoil != AddFace;
}

/// The measured effect of a slider. `steps` is empty if the GPU lacks it.
struct Result {
    std::vector<double>
        steps;  ///< the measured value at each step; starts with "off" unless the slider has a neutral middle
    std::vector<double> likeness{};  ///< to the correct picture, for sliders that repair damage
    double clean = 0;                ///< how similar an undamaged film stays to itself at the last step
    Film pictures{};                 ///< the last picture without the slider, then at each step

    // Adds a weighted part of another result; with a share of 1 / n for each of n results, the
    // sums become means. Values of 4 and 6 with share 0.5 give 2 + 3 = 5. An empty list first
    // grows to the right length with zeros. Pictures aren't carried over.
    void Add(const Result& one, double share) {
        const auto add = [share](std::vector<double>& to, const std::vector<double>& from) {
            to.resize(from.size());
            for (size_t i = 0; i < to.size(); ++i) to[i] += share * from[i];
        };
        add(steps, one.steps);
        add(likeness, one.likeness);
        clean += share * one.clean;
    }
    /// What each step adds, relative to steps of equal size; empty if the slider has no effect on this film.
    std::vector<double> FindShares() const {
        // For the values 10, 12, 11, 16 an equal step would be 6 / 3 = 2, so the shares are 1,
        // -0.5 and 2.5. Dividing by the absolute value keeps the sign, so a slider that works
        // backwards gets negative shares instead of seemingly good ones. `steps` must not be
        // empty; a single value gives no shares. Equal ends give none either, even if values
        // between them differ.
        const double share = (steps.back() - steps.front()) / static_cast<double>(steps.size() - 1);
        std::vector<double> shares;
        for (size_t i = 1; i < steps.size() && share != 0; ++i)
            shares.push_back((steps[i] - steps[i - 1]) / std::abs(share));
        return shares;
    }
    size_t CountWeak() const {
        constexpr double kLeast = 0.1;
        // Steps backwards count as weak, too. Without any shares the count is 0, so a slider with
        // no effect isn't reported as weak here.
        return static_cast<size_t>(
            std::ranges::count_if(FindShares(), [](double share) { return share <= kLeast; }));
    }
    double FindLeastShare() const {
        const std::vector<double> shares = FindShares();
        // With no shares, 1 stands for perfectly even steps; this keeps a film without effect from
        // becoming the worst one in `MeasureSliders`.
        return shares.empty() ? 1 : std::ranges::min(shares);
    }
};

Result Measure(const sim::Chip& chip, const Slider& slider, const Film& truth, const Film& film) {
    Settings settings = slider.settings;
    settings.emplace_back("Denoise_ENABLE_DEF", "0");  // on unless the user says no
    if (!slider.isSimple) settings.emplace_back("QMXNextVideoSettings_NA", "1");
    const Screening::Size size{Scene::kWidth, Scene::kHeight};
    // A new computer for each call, so no setting or adapted state is left from another slider or
    // film. The film and the target have the same size, which lets the measures compare pixel by
    // pixel.
    Screening screening(chip, settings, size, size, slider.isWindow);
    const auto prepare = [&] {
        for (const Move& move : slider.before) move(screening, 1);
    };
    // For the simple panel, the picture without the slider already includes the settings it
    // depends on, so their effect isn't credited to the slider. For the others they come
    // afterwards, so that "off" means the whole feature is untouched. Either way they precede
    // `IsOffered`.
    if (slider.isSimple) prepare();
    const Film off = Show(screening, slider, film);
    if (!slider.isSimple) prepare();
    // The same number of pictures as `Show` returns, so the films compared cover the same moments.
    const Film last(truth.end() - slider.measured, truth.end());
    Result result;
    // The empty result is the sign that the GPU lacks the setting; callers must check `steps`
    // before they use the rest.
    if (!slider.move.IsOffered(screening, slider.steps.front())) return result;
    result.pictures.push_back(off.back());
    if (Repairs(slider)) result.likeness.push_back(Likeness(last.back(), off.back()));
    if (!slider.hasMiddle) result.steps.push_back(slider.measure({last, off, off}));
    for (const float step : slider.steps) {
        // Ends at the first step that isn't offered, so values stay matched to steps counted from
        // the first. If choice 3 of 0 to 5 is missing, 4 and 5 aren't tried.
        if (!slider.move.IsOffered(screening, step)) break;
        slider.move(screening, step);
        // The same screening goes on from the previous step, and the unmeasured pictures at the
        // start of the film let it settle on the new one.
        const Film now = Show(screening, slider, film);
        result.steps.push_back(slider.measure({last, off, now}));
        result.pictures.push_back(now.back());
        if (Repairs(slider)) result.likeness.push_back(Likeness(last.back(), now.back()));
    }
    if (Repairs(slider)) {
        // The slider still stands at its last step, so this shows what the strongest tried setting
        // does to a film that needs no repair. The lower of the two likenesses counts.
        const sim::Frame clean = Show(screening, slider, truth).back();
        result.clean = std::min(Likeness(last.back(), clean), Likeness(last.back(), clean, true));
    }
    return result;
}

void Print(const Slider& slider, const sim::Chip& chip, const std::string& film, const Result& result,
           const std::string& weak) {
    std::printf("| %s | %s | %u.%u | %s |", slider.name, slider.isSimple ? "simple" : "detailed", chip.family,
                chip.revision, film.c_str());
    for (const double step : result.steps) std::printf(" %.2f", step);
    std::printf(" | %s | ", weak.c_str());
    // Sliders that repair nothing leave this cell and the next one empty, which keeps the number
    // of columns the same.
    if (Repairs(slider)) std::printf("%.1f ", result.clean);
    std::printf("| ");
    for (const double like : result.likeness) std::printf("%.1f ", like);
    std::printf("|\n");
    // Lets rows appear as they are measured, also when the output goes to a file or a pipe.
    std::fflush(stdout);
}

// Number 0 is the picture without the slider, and 1 is the one at the first step. For sliders with
// a neutral middle the numbers are thus one ahead of the indices in `Result::steps`.
void Write(const std::filesystem::path& folder, std::string name, const Film& pictures) {
    std::ranges::replace(name, ' ', '_');
    std::filesystem::create_directories(folder);
    for (size_t i = 0; i < pictures.size(); ++i)
        WritePicture(folder / (name + "_" + std::to_string(i) + ".png"), pictures[i], {});
}

}  // namespace

void MeasureSliders(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                    std::span<const std::string> words, bool showsEach, const std::filesystem::path& folder) {
    std::printf(
        "| slider | panel | GPU | film | each step | steps that add nearly nothing | clean film, dB | "
        "likeness to the truth at each step |\n");
    std::printf("|---|---|---|---|---|---|---|---|\n");
    for (const Slider& slider : AllSliders()) {
        // A slider is chosen if its name contains all of the words: "gain" and "reds" leave just
        // "gain of reds". With no words, all sliders are measured.
        const auto isNamed = [name = std::string(slider.name)](const std::string& word) {
            return name.find(word) != std::string::npos;
        };
        if (!std::ranges::all_of(words, isNamed)) continue;
        struct Sum {
            Result all{};
            size_t weak = 0;
            double least = 1;
            std::string worst{};  ///< photograph
        };
        std::vector<Sum> sums(chips.size());
        for (size_t i = 0; i < photographs.size(); ++i) {
            const Scene scene(photographs, i, slider.motion);
            // Made once per photograph and shared by the chips, so they are all judged on the same
            // pictures.
            const Film truth = MakeFilm(slider, scene, false), film = MakeFilm(slider, scene, true);
            for (size_t k = 0; k < chips.size(); ++k) {
                auto& [all, weak, least, worst] = sums[k];
                // If the first photograph gave no values, the GPU doesn't offer the setting, and
                // the other photographs are skipped for it.
                if (i != 0 && all.steps.empty()) continue;
                const std::string& name = photographs[i].name;
                const Result result = Measure(chips[k], slider, truth, film);
                if (result.steps.empty()) continue;
                all.Add(result, 1 / static_cast<double>(photographs.size()));
                // A total over the photographs, while the values in `all` are means; two weak
                // steps in each of three films make 6.
                weak += result.CountWeak();
                // `least` starts at 1, the share of an even step, so `worst` stays empty unless
                // some step falls short of that.
                if (const double share = result.FindLeastShare(); share < least) {
                    least = share;
                    worst = name;
                }
                if (showsEach) Print(slider, chips[k], name, result, std::to_string(result.CountWeak()));
                if (!folder.empty())
                    Write(folder,
                          std::string(slider.name) + " " + std::to_string(chips[k].family) + " " + name,
                          result.pictures);
            }
        }
        for (size_t k = 0; k < chips.size(); ++k) {
            const auto& [all, weak, least, worst] = sums[k];
            // If the host passes a setting on, nothing tells whether the GPU supports it; then only its
            // effect shows it.
            const bool isUnknown = !slider.move.row && !all.steps.empty();
            // For such a setting, equal first and last means are taken as no support, and the row
            // is left out. A setting of the control panel gets its row even if it changes nothing.
            if (all.steps.empty() || (isUnknown && all.steps.back() == all.steps.front())) continue;
            std::array<char, 16> share{};
            std::snprintf(share.data(), share.size(), "%.2f ", least);
            Print(slider, chips[k], "all", all, std::to_string(weak) + "; least " + share.data() + worst);
        }
    }
}

}  // namespace quality
