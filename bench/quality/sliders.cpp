#include "sliders.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "damage.h"
#include "scenes.h"
#include "screening.h"

namespace quality {
namespace {

/// What a user does in the control panel.
struct Move {
    const char* row;
    sim::UserChoice choice;
};

struct Slider {
    const char* name;
    bool isSimple;             ///< of the simple panel
    std::vector<Move> before;  ///< switches that it needs
    const char* row;
    std::vector<uint32_t> steps;
    sim::Frame (*spoil)(sim::Frame frame, uint32_t picture);
    bool sharpens = false;
};

sim::Frame Keep(sim::Frame frame, uint32_t) { return frame; }
sim::Frame MakeNoisy(sim::Frame frame, uint32_t picture) { return AddNoise(std::move(frame), 6, picture); }
sim::Frame Compress(sim::Frame frame, uint32_t) { return CodeCoarsely(std::move(frame), 3); }
sim::Frame Flatten(sim::Frame frame, uint32_t) { return DropLevels(std::move(frame), 40); }

const std::vector<uint32_t> kTens{10, 20, 30, 40, 50, 60, 70, 80, 90, 100};
constexpr sim::UserChoice kOn{.isOn = true}, kOff{};
constexpr sim::UserChoice kOwnMixture{.option = 1 << 7};

// Rows that a GPU doesn't offer change nothing, so sliders that exist twice are one here.
const Slider kSliders[] = {
    {"sharpness", true, {{"Preset", kOwnMixture}}, "Sharpness", {1, 2, 3}, Keep, true},
    {"colour", true, {{"Preset", kOwnMixture}}, "Color", {1, 2, 3}, Keep},
    {"super resolution",
     false,
     {{"SuperResolution", kOn}},
     "SRDEStrength",
     {1, 2, 3, 4, 5, 6, 7, 8, 9, 10},
     Keep,
     true},
    {"edge enhancement", false, {{"EdgeEnhancement", kOn}}, "EEStrength", kTens, Keep, true},
    {"denoising", false, {{"DeNoise", kOn}, {"AutomaticDN", kOff}}, "DNStrength", kTens, MakeNoisy},
    {"denoising while scaling",
     false,
     {{"SRDeNoise", kOn}, {"SRAutomaticDN", kOff}},
     "SRDNStrength",
     kTens,
     MakeNoisy},
    {"mosquito noise",
     false,
     {{"MosquitoNoise", kOn}, {"AutomaticMNR", kOff}},
     "MNRStrength",
     kTens,
     Compress},
    {"deblocking", false, {{"DeBlocking", kOn}, {"AutomaticDB", kOff}}, "DBStrength", kTens, Compress},
    {"false contours", false, {{"FalseContour", kOn}}, "FCStrength", kTens, Flatten},
    {"colour vibrance", false, {{"ColorVibrance", kOn}}, "CVStrength", kTens, Keep},
    {"colour stretch",
     false,
     {{"ColorStretchStd", kOn}},
     "ColStretchGain",
     {110, 120, 130, 140, 150, 160, 170, 180, 190, 200},
     Keep},
};

/// How much neighbours differ.
double FindSteps(const sim::Frame& frame) {
    const std::vector<uint16_t>& luma = frame.planes[0];
    double sum = 0;
    for (size_t i = frame.width; i < luma.size(); ++i)
        sum += std::abs(luma[i] - luma[i - 1]) + std::abs(luma[i] - luma[i - frame.width]);
    return sum / (2 * static_cast<double>(luma.size()));
}
double Compare(const sim::Frame& one, const sim::Frame& other) {
    double sum = 0;
    for (size_t plane = 0; plane < 3; ++plane)
        for (size_t i = 0; i < one.planes[plane].size(); ++i)
            sum += std::abs(one.planes[plane][i] - other.planes[plane][i]);
    return sum / static_cast<double>(one.planes[0].size());
}

using Film = std::vector<sim::Frame>;
/// Long enough for features to know it.
Film MakeFilm(const Slider& slider, const Scene& scene) {
    constexpr int kPictures = 6;
    Film film;
    for (int picture = 0; picture < kPictures; ++picture)
        film.push_back(slider.spoil(scene.At(picture), static_cast<uint32_t>(picture)));
    return film;
}

/// The last picture.
sim::Frame Show(Screening& screening, const Film& film) {
    sim::Frame shown;
    for (const sim::Frame& picture : film) {
        screening.Add(picture);
        shown = screening.Show();
    }
    return shown;
}

/// What each step does, from off on.
std::vector<double> Measure(const sim::Chip& chip, const Slider& slider, const Film& film) {
    Settings settings{{"Denoise_ENABLE_DEF", "0"}};  // on unless the user says no
    if (!slider.isSimple) settings.emplace_back("QMXNextVideoSettings_NA", "1");
    const Screening::Size size{Scene::kWidth, Scene::kHeight};
    Screening screening(chip, settings, size, size);
    const auto move = [&] {
        for (const Move& before : slider.before) screening.Choose(before.row, before.choice);
    };
    if (slider.isSimple) move();
    const sim::Frame off = Show(screening, film);
    if (!slider.isSimple) move();
    std::vector<double> results{slider.sharpens ? FindSteps(off) : 0};
    for (const uint32_t step : slider.steps) {
        screening.Choose(slider.row, {.isOn = true, .level = step, .value = static_cast<float>(step)});
        const sim::Frame shown = Show(screening, film);
        results.push_back(slider.sharpens ? FindSteps(shown) : Compare(shown, off));
    }
    return results;
}

size_t CountWeak(const std::vector<double>& results) {
    size_t count = 0;
    for (size_t step = 1; step < results.size(); ++step) count += results[step] <= results[step - 1];
    return count;
}

void Print(const Slider& slider, const sim::Chip& chip, const std::string& film,
           const std::vector<double>& results, size_t weak) {
    std::printf("| %s | %u | %s |", slider.name, chip.family, film.c_str());
    for (const double result : results) std::printf(" %.2f", result);
    std::printf(" | %zu |\n", weak);
    std::fflush(stdout);
}

}  // namespace

void MeasureSliders(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                    std::span<const std::string> words, bool showsEach) {
    std::printf("| slider | GPU | film | off and each step | steps that do no more than the last |\n");
    std::printf("|---|---|---|---|---|\n");
    for (const Slider& slider : kSliders) {
        const auto isNamed = [name = std::string(slider.name)](const std::string& word) {
            return name.find(word) != std::string::npos;
        };
        if (!std::ranges::all_of(words, isNamed)) continue;
        std::vector<Film> films;
        for (size_t i = 0; i < photographs.size(); ++i)
            films.push_back(MakeFilm(slider, Scene(photographs, i, Motion::SlowPan)));
        for (const sim::Chip& chip : chips) {
            std::vector<double> means(slider.steps.size() + 1);
            size_t weak = 0;
            for (size_t i = 0; i < films.size(); ++i) {
                const std::vector<double> results = Measure(chip, slider, films[i]);
                for (size_t step = 0; step < means.size(); ++step)
                    means[step] += results[step] / static_cast<double>(films.size());
                weak += CountWeak(results);
                if (showsEach) Print(slider, chip, photographs[i].name, results, CountWeak(results));
            }
            const bool isOffered = means.back() != means.front();
            if (isOffered) Print(slider, chip, "all", means, weak);
        }
    }
}

}  // namespace quality
