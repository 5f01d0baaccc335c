// Measures what the library's video processing features do to test films made from photographs, for which the
// correct result is known. Prints for each feature how close the pictures are to it before and after
// processing, as PSNR in dB. `--help` lists the options.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "bench/quality/card.h"
#include "bench/quality/damage.h"
#include "bench/quality/defaults.h"
#include "bench/quality/likeness.h"
#include "bench/quality/photograph.h"
#include "bench/quality/scenes.h"
#include "bench/quality/screening.h"
#include "bench/quality/sliders.h"
#include "bench/quality/steadiness.h"
#include "demo/picture_file.h"
#include "platform/clock.h"

namespace quality {
namespace {

using namespace mmd;

// Also serves as the text of the exception that `ReadOptions` throws for any unknown option.
constexpr char kHelp[] =
    "mmd_quality [OPTION...] [WORD...]\n"
    "Measures those features and films whose names hold all words, or else all of them.\n"
    "  --card             in place of features: all that counts for viewers, in some minutes, against the "
    "card in "
    "this\n"
    "                     tree. Needs Debian's package plasma-workspace-wallpapers, or its folder wallpapers "
    "with\n"
    "                     --photos\n"
    "  --keep             writes the new card into the tree\n"
    "  --photos FOLDER    films of its JPEG files; without it, of drawn textures\n"
    "  --gpu 120,130.80   on these families, or one revision; also --gpu all\n"
    "  --set NAME=VALUE   a setting of the computer, for all films\n"
    "  --defaults         in place of features: ordinary films as players show them without any wish of the\n"
    "                     user, against the same with all features off\n"
    "  --sliders          in place of features: what each step of the control panels' sliders does\n"
    "  --plain            without the settings that switch the features on\n"
    "  --chroma           compares the colours in place of luma\n"
    "  --blocks           how much larger steps are between coded blocks than inside them, in place of dB\n"
    "  --pulses           how much fine detail comes or goes at most from one picture to the next, in "
    "percent,\n"
    "                     in place of dB\n"
    "  --each             a line for each photograph\n"
    "  --seed NUMBER      other random noise\n"
    "  --write FOLDER     the last picture of each film as it should be, as it was, and as it is shown; of\n"
    "                     sliders, without them and at each step\n";

/// How a test film is made and shown: as frames, interlaced, as cinema film with 3:2 pulldown, with
/// interpolated frames, scaled, or stabilised.
enum class Handling : uint8_t { Frames, Fields, FilmInFields, Between, Enlarged, Reduced, Steadied };

/// A degradation that is applied to each picture before it is shown.
struct Spoiled {
    const char* name;
    // A plain function pointer, so lambdas must not capture anything. That is why the strengths
    // below are template parameters: each strength is a function of its own.
    sim::Frame (*spoil)(sim::Frame frame, uint32_t seed);
    uint32_t firstSeed = 0;

    sim::Frame Spoil(sim::Frame frame, int picture) const {
        // Each picture gets its own seed, so noise changes from picture to picture, yet a second
        // run or another GPU gets exactly the same film.
        return spoil(std::move(frame), firstSeed + static_cast<uint32_t>(picture));
    }
};
constexpr Spoiled kClean{"clean", [](sim::Frame frame, uint32_t) { return frame; }};
constexpr Spoiled kSoft{"softened", [](sim::Frame frame, uint32_t) { return Soften(std::move(frame), 1); }};
constexpr Spoiled kLessSoft{"softened little",
                            [](sim::Frame frame, uint32_t) { return Soften(std::move(frame), 0.6f); }};
template <int kSigma>
sim::Frame WithNoise(sim::Frame frame, uint32_t seed) {
    return AddNoise(std::move(frame), kSigma, seed);
}
template <int kCoarseness>
sim::Frame Coded(sim::Frame frame, uint32_t) {
    return CodeCoarsely(std::move(frame), kCoarseness);
}
template <int kPercent>
sim::Frame Broadcast(sim::Frame frame, uint32_t) {
    // Percent, as the template parameter is an integer: `Broadcast<50>` passes 0.5.
    return CodeFields(std::move(frame), kPercent / 100.0f);
}
template <int kLevels>
sim::Frame InLevels(sim::Frame frame, uint32_t) {
    return DropLevels(std::move(frame), kLevels);
}

/// A feature to be measured, and the degradations on which it is tried.
struct Feature {
    // Part of the name that the words of the command line are searched in, and the first column of
    // the table.
    const char* name;
    Handling way;
    // Null if there is nothing to switch on. `Measure` then adds no setting for the feature, and
    // `Show` creates no second player to compare interlaced films with.
    const char* setting = nullptr;  ///< the setting that switches the feature on
    std::vector<Spoiled> damages{kClean};
    // These pictures go through the player like the others, but are not judged. `ShowSizes` does
    // without them.
    int before = 6;  ///< pictures shown before the measured ones, as the feature adapts to the film
    bool followsHands = false;  ///< also measured with films from hand-held cameras
};
const std::vector<Spoiled> kBroadcasts{
    kClean, {"broadcast 0.5", Broadcast<50>}, {"broadcast 2", Broadcast<200>}, {"noise 2", WithNoise<2>}};
// Each feature is combined with each of its damages and with the films of `kMaterials` that suit
// it. `ShowSizes` and `ShowBetween` take no damage, so features handled by them must keep the
// default, `kClean`; another one would be printed in the table without being applied.
const Feature kFeatures[] = {
    {"deinterlacing", Handling::Fields},
    {.name = "film in fields",
     .way = Handling::FilmInFields,
     .damages = kBroadcasts,
     .before = 70,
     .followsHands = true},
    {.name = "never film",  // interlaced for long
     .way = Handling::Fields,
     .damages = kBroadcasts,
     .before = 70,
     .followsHands = true},
    {"denoised fields",
     Handling::Fields,
     "Denoise_ENABLE_DEF",
     {kClean, {"noise 4", WithNoise<4>}, {"noise 11", WithNoise<11>}},
     12},
    {"denoising",
     Handling::Frames,
     "Denoise_ENABLE_DEF",
     {kClean, {"noise 4", WithNoise<4>}, {"noise 11", WithNoise<11>}},
     10},
    {"sharpening",
     Handling::Frames,
     "Detail_ENABLE_DEF",
     {kClean, kLessSoft, kSoft, {"noise 4", WithNoise<4>}}},
    {"frames in between", Handling::Between, "FrameRateConv_ENABLE_DEF"},
    {"enlarging twice", Handling::Enlarged},
    {"super resolution", Handling::Enlarged, "SuperResolution_ENABLE_DEF"},
    {"shrinking to half", Handling::Reduced},
    {"deblocking",
     Handling::Frames,
     "Deblocking_ENABLE_DEF",
     {kClean, {"coded 2", Coded<2>}, {"coded 4", Coded<4>}, {"coded 8", Coded<8>}}},
    {"ringing",
     Handling::Frames,
     "MosquitoNoiseRemoval_ENABLE_DEF",
     {kClean, {"coded 2", Coded<2>}, {"coded 4", Coded<4>}}},
    {"false contours", Handling::Frames, "FalseContour_ENABLE_DEF", {kClean, {"64 levels", InLevels<64>}}},
    // Measured in pixels of movement from one picture to the next, not in dB.
    {.name = "steadying",
     .way = Handling::Steadied,
     .setting = "CameraShake_ENABLE_DEF",
     .before = 64,
     .followsHands = true},
};

// A kind of film, by how the picture moves. Those marked `isByHand` are measured only for features
// with `followsHands`; `Steadied` features get no others, except when pulses are measured.
struct Material {
    const char* name;
    Motion motion;
    bool isByHand = false;
};
constexpr Material kMaterials[] = {{"still", Motion::Still},
                                   {"slow pan", Motion::SlowPan},
                                   {"fast pan", Motion::FastPan},
                                   {"zoom", Motion::Zoom},
                                   {"layers", Motion::Layers},
                                   {"cuts", Motion::Cuts},
                                   {"waves", Motion::Waves},
                                   {"wind", Motion::Wind},
                                   {"rain", Motion::Rain},
                                   {"snow", Motion::Snow},
                                   {"hand-held", Motion::HandHeld, true},
                                   {"sway", Motion::Sway, true},
                                   {"pan with pauses", Motion::Pauses, true}};

// The command line after parsing. `photographs` stays empty with `--card`, as that mode gets the
// folder itself; in all other modes it holds at least the drawn textures or what was loaded from
// the folder.
struct Options {
    std::filesystem::path photographsFolder{};
    std::vector<Photograph> photographs{};
    // Measured unless `--gpu` replaces the list.
    std::vector<sim::Chip> chips{sim::kChip120, sim::kChip130, sim::kChip143};
    // From `--set`. These win over what `Measure` would set for a feature.
    Settings settings{};
    std::vector<std::string> words{};
    std::filesystem::path folder{};
    uint32_t firstSeed = 0;
    bool comparesChroma = false, looksForBlocks = false, looksForPulses = false;
    bool showsEach = false, isPlain = false;
    bool showsDefaults = false, showsSliders = false, showsCard = false, keepsCard = false;
};

/// Resizes by repeating or dropping pixels.
sim::Frame Resize(const sim::Frame& from, uint32_t width, uint32_t height) {
    sim::Frame to{.width = width, .height = height, .planes = {}};
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t part = plane == 0 ? 1 : 2;
        for (uint32_t y = 0; y < height / part; ++y)
            for (uint32_t x = 0; x < width / part; ++x)
                to.planes[plane].push_back(
                    from.planes[plane][size_t{y * from.height / height} * (from.width / part) +
                                       x * from.width / width]);
    }
    return to;
}

/// A measured picture: the correct one, and the film's before and after processing.
struct Shot {
    sim::Frame truth, before, after;
    // `Judge` leaves such pictures out of the mean, as they would hide how good the interpolated
    // ones are. Pulses are still looked for in all pictures.
    bool isOwn = false;  ///< a picture of the film itself, not an interpolated one
};
using KeepShot = std::function<void(Shot shot)>;

/// The number of pictures that are shown before the measured ones, and of the measured ones.
struct Length {
    int before, measured;
    int All() const { return before + measured; }
};

// Shows each picture right after it was added, and compares it with the same moment of the scene.
// The truth is the picture before the damage, so a feature gains only by undoing damage, and loses
// on clean films by whatever it changes.
void ShowFrames(Screening& screening, const Scene& scene, const Spoiled& damage, Length length,
                const KeepShot& keep) {
    for (int picture = 0; picture < length.All(); ++picture) {
        const sim::Frame truth = scene.At(picture), spoiled = damage.Spoil(truth, picture);
        screening.Add(spoiled);
        const sim::Frame shown = screening.Show();
        // The first pictures must still be added and shown, as they are what the feature adapts
        // to.
        if (picture >= length.before) keep({truth, spoiled, shown});
    }
}

// The scene is rendered separately at both sizes, so the truth is not itself the result of
// resizing a frame. The state before is the film with its pixels repeated or dropped, which is the
// simplest way to reach the size shown.
void ShowSizes(Screening& screening, const Scene& scene, Screening::Size film, Screening::Size shown,
               int measured, const KeepShot& keep) {
    for (int picture = 0; picture < measured; ++picture) {
        const sim::Frame truth = scene.At(picture, shown.width, shown.height),
                         small = scene.At(picture, film.width, film.height);
        screening.Add(small);
        keep({truth, Resize(small, shown.width, shown.height), screening.Show()});
    }
}

/// Shows an interlaced film. `timeOf` returns the time in the scene for each field. The state before is what
/// `plain` shows (deinterlaced without the feature) or, if there is none, the interlaced picture itself.
void ShowFields(Screening& screening, Screening* plain, const Scene& scene, const Spoiled& damage,
                Length length, const std::function<double(int)>& timeOf, const KeepShot& keep) {
    // The interlaced picture added in the round before. Fields are shown one picture late, so this
    // is the one that they belong to, not the newest.
    sim::Frame last;
    for (int picture = 0; picture < length.All(); ++picture) {
        // Two moments of the scene for each picture: picture 3 is joined from the fields 6 and 7.
        const std::array truths{scene.At(timeOf(2 * picture)), scene.At(timeOf(2 * picture + 1))};
        const sim::Frame joined = damage.Spoil(JoinFields(truths[0], truths[1]), picture);
        screening.Add(joined);
        // Both players must get the same pictures and the same calls of `ShowField`, or their
        // results would belong to different moments.
        if (plain) plain->Add(joined);
        // In the first round there is no earlier picture whose fields could be shown.
        for (int field = 0; field < 2 && picture > 0; ++field) {
            const sim::Frame shown = screening.ShowField(field != 0),
                             plainly = plain ? plain->ShowField(field != 0) : last;
            // The truth is taken from the picture before, to match the delay. As the first picture
            // after the run-up is skipped too, a length of 10 yields 9 pictures of two fields, so
            // 18 shots.
            if (picture > length.before) keep({scene.At(timeOf(2 * (picture - 1) + field)), plainly, shown});
        }
        last = joined;
    }
}

/// Doubles the frame rate. GPUs that interpolate frames show them with a delay of two pictures; others repeat
/// the present picture.
void ShowBetween(Screening& screening, const Scene& scene, Length length, const KeepShot& keep) {
    for (int picture = 0; picture < length.All(); ++picture) {
        screening.Add(scene.At(picture));
        for (uint32_t phase = 1; phase <= 2; ++phase) {
            // Both phases are also shown during the run-up; only keeping their results is skipped.
            const sim::Frame shown = screening.Show({.ratio = RateRatio::TwoForOne, .phase = phase});
            if (picture < length.before) continue;
            const bool isOwn = phase == 1;
            const sim::Frame present = scene.At(picture);
            // Tells the two kinds of GPU apart by their output. The film is not damaged, so a
            // player that merely repeats the picture returns exactly what was added. Its second
            // phase is then compared with the scene half a picture later.
            if (shown == present)
                keep({scene.At(picture + (isOwn ? 0 : 0.5)), present, shown, isOwn});
            else
                keep({scene.At(picture - (isOwn ? 2 : 1.5)), scene.At(picture - 2), shown, isOwn});
        }
    }
}

// Runs one film through a new player and hands each measured picture to `keep`, in the order
// shown. As the player is new, nothing that it learned from another film or photograph can
// influence the result.
void Show(const sim::Chip& chip, const Settings& settings, const Feature& feature, const Spoiled& damage,
          const Scene& scene, int measured, const KeepShot& keep) {
    constexpr Screening::Size kWhole{Scene::kWidth, Scene::kHeight},
        kHalf{Scene::kWidth / 2, Scene::kHeight / 2};
    // Enlarging starts from a film of half the size, shrinking ends with a picture of half the
    // size; in all other cases both sizes are equal.
    const Screening::Size film = feature.way == Handling::Enlarged ? kHalf : kWhole,
                          shown = feature.way == Handling::Reduced ? kHalf : kWhole;
    Screening screening(chip, settings, film, shown);
    const Length length{feature.before, measured};
    switch (feature.way) {
        case Handling::Frames:
        case Handling::Steadied: return ShowFrames(screening, scene, damage, length, keep);
        case Handling::Fields: {
            std::optional<Screening> plain;
            // Without the feature this player still deinterlaces, so the difference between the
            // two is due to the feature and not to deinterlacing. It must live until `ShowFields`
            // returns, which only gets a pointer to it.
            if (feature.setting) plain.emplace(chip, Settings{{feature.setting, "0"}}, film, shown);
            return ShowFields(
                screening, plain ? &*plain : nullptr, scene, damage, length,
                [](int field) { return field / 2.0; }, keep);
        }
        case Handling::FilmInFields:
            // 3:2 pulldown: pictures last for three and two fields in turn.
            return ShowFields(
                screening, nullptr, scene, damage, length,
                [](int field) { return field / 5 * 2 + (field % 5 >= 3 ? 1 : 0); }, keep);
        case Handling::Between: return ShowBetween(screening, scene, length, keep);
        case Handling::Enlarged:
        case Handling::Reduced: return ShowSizes(screening, scene, film, shown, measured, keep);
    }
}

struct Outcome {
    double before = 0, after = 0;
};

// `picture` selects the state before or after processing, so that both are judged by the same
// code. The shots must be in film order, as each is compared with the one before it.
double FindPulse(const std::vector<Shot>& film, sim::Frame Shot::*picture) {
    Pulse pulse;
    for (const Shot& shot : film) pulse.Add(shot.*picture, shot.truth);
    return pulse.Most();
}

// Reduces a film to one number. What it means depends on the options and the feature: percent for
// pulses, pixels for steadying, a difference of steps for blocks, otherwise dB. `Measure` must
// know for which of them less is better.
double Judge(const Options& options, const Feature& feature, const std::vector<Shot>& film,
             sim::Frame Shot::*picture) {
    // Comes first, so that `--pulses` also applies to steadying.
    if (options.looksForPulses) return FindPulse(film, picture);
    if (feature.way == Handling::Steadied) {
        std::vector<sim::Frame> frames;
        for (const Shot& shot : film) frames.push_back(shot.*picture);
        // Unrest is movement between pictures, so it needs the whole film at once and no truth.
        return FindUnrest(frames);
    }
    double sum = 0, count = 0;
    for (const Shot& shot : film) {
        if (shot.isOwn) continue;
        sum += options.looksForBlocks ? Blockiness(shot.*picture)
                                      : Likeness(shot.truth, shot.*picture, options.comparesChroma);
        ++count;
    }
    // The mean of the pictures' dB values, not the dB of their mean error, so a single bad picture
    // weighs less than it would in a common error.
    return sum / count;
}

// Tells how many pictures follow the run-up. For interlaced films the number of shots differs, see
// `ShowFields`.
int CountMeasured(const Options& options, const Feature& feature) {
    constexpr int kBeforeTurn = 16;  // pictures until fast pans turn back
    // Measuring stops at the turn if the run-up ends before it: after 6 pictures 10 are left,
    // after 10 only 6, and after 12 only 4. Features with a run-up of 64 or 70 pictures are past
    // it anyway and get 10.
    if (options.looksForPulses)
        return feature.before < kBeforeTurn ? std::min(kBeforeTurn - feature.before, 10) : 10;
    switch (feature.way) {
        case Handling::Enlarged:
        case Handling::Reduced: return 3;
        case Handling::Fields:
        case Handling::FilmInFields: return 10;
        case Handling::Steadied: return 20;
        default: return 8;
    }
}

// Takes the name by value, as its spaces are replaced for the file names. The folder may exist
// already; files of the same name are overwritten.
void Write(const std::filesystem::path& folder, std::string name, const Shot& shot) {
    std::ranges::replace(name, ' ', '_');
    std::filesystem::create_directories(folder);
    WritePicture(folder / (name + "_truth.png"), shot.truth, {});
    WritePicture(folder / (name + "_before.png"), shot.before, {});
    WritePicture(folder / (name + "_after.png"), shot.after, {});
}

// Measures one feature with one kind of film and damage, on each chosen GPU and with each
// photograph. Prints one line for each GPU, and before it one for each photograph with `--each`.
void Measure(const Options& options, const Feature& feature, const Material& material,
             const Spoiled& damage) {
    const std::string film = std::string(material.name) + ", " + damage.name;
    const std::string name = std::string(feature.name) + " " + film;
    // Every word must occur somewhere in a name such as "sharpening slow pan, clean". Parts of
    // words suffice, and without words everything matches.
    if (!std::ranges::all_of(options.words,
                             [&](const std::string& word) { return name.find(word) != std::string::npos; }))
        return;
    Settings settings = options.settings;
    // Adds a setting only if it is not there yet, so the first one to set it wins: the user, then
    // the feature, then the general default. If the order of the two calls below were reversed,
    // the features that need denoising would run without it.
    const auto set = [&](const std::string& setting, const char* value) {
        if (std::ranges::find(settings, setting, &Settings::value_type::first) == settings.end())
            settings.emplace_back(setting, value);
    };
    if (feature.setting && !options.isPlain) set(feature.setting, "1");
    set("Denoise_ENABLE_DEF", "0");  // on unless the user says no
    const bool isSteadied = feature.way == Handling::Steadied;
    // Unrest, block edges and pulses are flaws, so a smaller number is an improvement; for dB it
    // is the other way round.
    const bool isLessBetter = isSteadied || options.looksForBlocks || options.looksForPulses;
    const int digits = isSteadied ? 2 : 1;
    for (const sim::Chip& chip : options.chips) {
        Outcome all;
        // Far above any possible gain in dB, so the first photograph replaces it.
        double least = 1000;
        std::string worst;
        const auto print = [&](const std::string& what, const Outcome& result, const std::string& remark) {
            std::printf("| %-17s | %-22s | %u.%u | %5.*f | %5.*f | %s |\n", feature.name, what.c_str(),
                        chip.family, chip.revision, digits, result.before, digits, result.after,
                        remark.c_str());
            // Shows each line at once even if the output goes to a file or pipe, as measuring
            // takes long.
            std::fflush(stdout);
        };
        // Each photograph has its turn as the start of the scene, but the scene gets the whole
        // list and not just this one.
        for (size_t i = 0; i < options.photographs.size(); ++i) {
            const std::string& photograph = options.photographs[i].name;
            std::vector<Shot> shots;
            Show(chip, settings, feature, damage, Scene(options.photographs, i, material.motion),
                 CountMeasured(options, feature), [&](Shot shot) { shots.push_back(std::move(shot)); });
            const Outcome result{Judge(options, feature, shots, &Shot::before),
                                 Judge(options, feature, shots, &Shot::after)};
            const auto share = 1 / static_cast<double>(options.photographs.size());
            // Pulses are maxima already, so the worst photograph counts. Everything else is
            // averaged, with equal shares for all photographs.
            if (options.looksForPulses) {
                all = {std::max(all.before, result.before), std::max(all.after, result.after)};
            } else {
                all.before += share * result.before;
                all.after += share * result.after;
            }
            // Positive if the feature helps, whatever the measure: unrest that falls from 0.8 to
            // 0.3 pixels is a gain of 0.5, and so is a rise from 30 to 30.5 dB.
            const double gain = (result.after - result.before) * (isLessBetter ? -1 : 1);
            if (gain < least) {
                least = gain;
                worst = photograph;
            }
            if (options.showsEach) print(film, result, photograph);
            if (!options.folder.empty())
                Write(options.folder, name + " " + std::to_string(chip.family) + " " + photograph,
                      shots.back());
        }
        std::array<char, 16> gain{};
        // The remark names the photograph that gained least, with its gain: "+0.5 " and then the
        // name. A mean can hide that a feature harms one picture.
        std::snprintf(gain.data(), gain.size(), "%+.*f ", digits, least);
        print(film, all, gain.data() + worst);
    }
}

std::vector<std::string> Split(const std::string& list) {
    std::vector<std::string> parts;
    // An end at the size of the list is still a part, so "120,130" gives two parts, and an empty
    // list gives one empty part. Stepping past the end by one ends the loop.
    for (size_t begin = 0; begin <= list.size();) {
        const size_t end = std::min(list.find(',', begin), list.size());
        parts.push_back(list.substr(begin, end - begin));
        begin = end + 1;
    }
    return parts;
}

// Replaces the chosen GPUs, so the last `--gpu` counts. A family such as 130 selects all its
// revisions listed here, 130.40 just that one.
void ChooseChips(Options& options, const std::string& families) {
    options.chips.clear();
    // Revisions of a family differ in their GPU programs or in the features that may run.
    constexpr std::array kOthers{sim::ChipFor(130, 20), sim::ChipFor(130, 40), sim::ChipFor(135, 1),
                                 sim::ChipFor(135, 33)};
    std::vector<sim::Chip> chips(sim::kChipOfEachFamily.begin(), sim::kChipOfEachFamily.end());
    chips.insert(chips.end(), kOthers.begin(), kOthers.end());
    const auto order = [](const sim::Chip& chip) { return std::pair(chip.family, chip.revision); };
    // Lines appear by family and then revision, whatever order the user wrote them in.
    std::ranges::sort(chips, {}, order);
    for (const sim::Chip& chip : chips)
        for (const std::string& family : Split(families))
            if (family == "all" || family == std::to_string(chip.family) ||
                family == std::to_string(chip.family) + "." + std::to_string(chip.revision))
                options.chips.push_back(chip);
    // Otherwise a typing error would print a table without any lines.
    if (options.chips.empty()) throw std::runtime_error("no GPU of the family " + families);
}

Options ReadOptions(int count, char** arguments) {
    Options options;
    for (int i = 1; i < count; ++i) {
        const std::string word = arguments[i];
        // Moves `i` on to the value, so that the loop does not take it for an option or a word.
        // Call it only once for each option.
        const auto value = [&]() -> std::string {
            if (++i == count) throw std::runtime_error(word + " needs a value");
            return arguments[i];
        };
        if (word == "--photos") {
            options.photographsFolder = value();
        } else if (word == "--gpu") {
            ChooseChips(options, value());
        } else if (word == "--set") {
            const std::string setting = value();
            // Splits at the first equals sign, so the value may contain others.
            const size_t end = setting.find('=');
            if (end == std::string::npos) throw std::runtime_error(setting + " has no value");
            options.settings.emplace_back(setting.substr(0, end), setting.substr(end + 1));
        } else if (word == "--card") {
            options.showsCard = true;
        } else if (word == "--keep") {
            options.keepsCard = true;
        } else if (word == "--defaults") {
            options.showsDefaults = true;
        } else if (word == "--sliders") {
            options.showsSliders = true;
        } else if (word == "--plain") {
            options.isPlain = true;
        } else if (word == "--chroma") {
            options.comparesChroma = true;
        } else if (word == "--blocks") {
            options.looksForBlocks = true;
        } else if (word == "--pulses") {
            options.looksForPulses = true;
        } else if (word == "--each") {
            options.showsEach = true;
        } else if (word == "--seed") {
            constexpr uint32_t kMostPictures = 1000;
            // Pictures add their number to the seed. Steps of 1000 keep the runs apart: `--seed 1`
            // uses 1000, 1001 and so on, which `--seed 0` never reaches, as films have at most 80
            // pictures.
            options.firstSeed = kMostPictures * static_cast<uint32_t>(std::stoul(value()));
        } else if (word == "--write") {
            options.folder = value();
        } else if (word.starts_with("--")) {
            // `--help` ends here as well: `main` prints the text to the error output and returns
            // 1.
            throw std::runtime_error(kHelp);
        } else {
            options.words.push_back(word);
        }
    }
    // Returns before any photographs are loaded or drawn, as `MeasureCard` takes a folder in place
    // of pictures.
    if (options.showsCard) return options;
    if (!options.photographsFolder.empty())
        options.photographs = LoadPhotographs(options.photographsFolder);
    else {
        options.photographs.push_back(DrawGravel());
        for (uint32_t kind = 0; kind < 3; ++kind) options.photographs.push_back(DrawTexture(kind));
    }
    // Ordinary films are also tried with these two, in addition to photographs from a folder.
    if (options.showsDefaults) {
        options.photographs.push_back(DrawTexture(3));
        options.photographs.push_back(DrawWriting());
    }
    return options;
}

}  // namespace

// Only one mode runs: the card goes before the defaults, those before the sliders, and features
// are measured if none of them was asked for. That last table is Markdown, where "nothing" is the
// state before processing and "now" the one after.
void MeasureAll(int count, char** arguments) {
    const Options options = ReadOptions(count, arguments);
    if (options.showsCard)
        return MeasureCard(
            options.photographsFolder.empty() ? "/usr/share/wallpapers" : options.photographsFolder,
            options.words, options.keepsCard);
    if (options.showsDefaults) return MeasureDefaults(options.photographs, options.chips, options.words);
    if (options.showsSliders)
        return MeasureSliders(options.photographs, options.chips, options.words, options.showsEach,
                              options.folder);
    std::printf("| feature | film | GPU | nothing | now | least gain |\n|---|---|---|---|---|---|\n");
    for (const Feature& feature : kFeatures)
        for (const Material& material : kMaterials) {
            if (material.isByHand && !feature.followsHands) continue;
            // Steadying is judged by unrest, which a deliberate pan or zoom would also cause. With
            // `--pulses` fine detail is judged instead, so all films count.
            if (!material.isByHand && feature.way == Handling::Steadied && !options.looksForPulses) continue;
            // A copy, as the table is constant and the seed comes from the options.
            for (Spoiled damage : feature.damages) {
                damage.firstSeed = options.firstSeed;
                Measure(options, feature, material, damage);
            }
        }
}

}  // namespace quality

// The try block spans the whole function, so errors in the options, such as a seed that is not a
// number, end with a message and exit code 1.
int main(int count, char** arguments) try {
    // Must exist before the first player is created and outlive the last one, so it is declared
    // ahead of the measuring.
    const mmd::platform::ManualClock clock;  // on busy computers players would seem paused
    quality::MeasureAll(count, arguments);
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
