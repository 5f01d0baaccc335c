#include "defaults.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "application.h"
#include "damage.h"
#include "likeness.h"
#include "scenes.h"

namespace quality {
namespace {

constexpr Screening::Size kFilmSize{Scene::kWidth, Scene::kHeight};

/// The time in the scene (counted in its pictures) that a shown frame or field has.
double EachTime(int shown) { return shown; }
double TwiceEach(int field) { return field / 2.0; }

/// A kind of video that players commonly show.
struct Kind {
    const char* name;
    bool hasFields = false;
    double (*timeOf)(int shown) = EachTime;
    uint32_t enlargement = 1;
    float noise = 0, coarseness = 0;
    int before = 8;  ///< pictures shown before the measured ones, as some features adapt to the film first
};
constexpr Kind kKinds[]{
    {.name = "clean"},
    {.name = "noisy", .noise = 5},
    {.name = "interlaced", .hasFields = true, .timeOf = TwiceEach},
    {.name = "noisy tape in fields", .hasFields = true, .timeOf = TwiceEach, .noise = 5},
    {.name = "cinema film on television", .hasFields = true, .timeOf = AsCinemaFilm, .before = 70},
    {.name = "strongly compressed", .coarseness = 4},
    {.name = "SD on an HD window", .enlargement = 2},
};

PlayedFilm Make(const Kind& kind, const Scene& scene) {
    constexpr int kMeasured = 6;
    const int perPicture = kind.hasFields ? 2 : 1;
    PlayedFilm film{.hasFields = kind.hasFields};
    for (int picture = 0; picture < kind.before + kMeasured; ++picture) {
        const auto at = [&](int field) { return scene.At(kind.timeOf(perPicture * picture + field)); };
        sim::Frame frame = kind.hasFields ? JoinFields(at(0), at(1)) : at(0);
        if (kind.noise > 0) frame = AddNoise(std::move(frame), kind.noise, static_cast<uint32_t>(picture));
        if (kind.coarseness > 0) frame = CodeCoarsely(std::move(frame), kind.coarseness);
        film.pictures.push_back(std::move(frame));
        for (int field = 0; field < perPicture; ++field)
            film.truths.push_back(scene.At(kind.timeOf(perPicture * picture + field),
                                           kind.enlargement * Scene::kWidth,
                                           kind.enlargement * Scene::kHeight));
    }
    return film;
}

/// The share of blocks with combing: their lines resemble the next line but one more than the next line.
double TornShare(const sim::Frame& frame) {
    constexpr uint32_t kBlockSide = 16;
    constexpr int kVisible = 6 * kBlockSide * kBlockSide;
    const auto& luma = frame.planes[0];
    uint32_t torn = 0, all = 0;
    for (uint32_t top = 0; top + kBlockSide + 2 <= frame.height; top += kBlockSide)
        for (uint32_t left = 0; left + kBlockSide <= frame.width; left += kBlockSide, ++all) {
            std::array<int, 2> differences{};
            for (uint32_t y = top; y < top + kBlockSide; ++y)
                for (uint32_t x = left; x < left + kBlockSide; ++x)
                    for (uint32_t step = 0; step < 2; ++step)
                        differences[step] += std::abs(luma[size_t{y} * frame.width + x] -
                                                      luma[size_t{y + 1 + step} * frame.width + x]);
            torn += differences[0] > differences[1] + kVisible;
        }
    return static_cast<double>(torn) / all;
}

struct Rating {
    double likeness = 0;
    bool isTorn = false;
};

Rating Rate(Application& player, const PlayedFilm& film, int before) {
    double likeness = 0, torn = 0;
    const std::vector<Seen> seen = Play(player, film, static_cast<size_t>(before));
    for (const auto& [shown, truth] : seen) {
        likeness += Likeness(shown, *truth);
        torn += TornShare(shown) - TornShare(*truth);
    }
    constexpr double kVisible = 0.01;
    const auto frames = static_cast<double>(seen.size());
    return {likeness / frames, torn / frames > kVisible};
}

}  // namespace

void MeasureDefaults(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                     std::span<const std::string> words) {
    using enum Application::FrontEnd;
    const Settings off{{"Denoise_ENABLE_DEF", "0"}, {"Cm_DisablePostProcessing", "1"}};
    std::printf("| film | Direct3D |");
    for (const sim::Chip& chip : chips) std::printf(" %u.%u |", chip.family, chip.revision);
    std::printf("\n|---|---|");
    for (size_t i = 0; i < chips.size(); ++i) std::printf("---|");
    for (const Kind& kind : kKinds) {
        const auto isNamed = [&](const std::string& word) {
            return std::string_view(kind.name).find(word) != std::string_view::npos;
        };
        if (!std::ranges::all_of(words, isNamed)) continue;
        std::vector<PlayedFilm> films;
        for (size_t i = 0; i < photographs.size(); ++i)
            for (const Motion motion : {Motion::Still, Motion::SlowPan, Motion::Layers})
                films.push_back(Make(kind, Scene(photographs, i, motion)));
        const Screening::Size window{kind.enlargement * kFilmSize.width, kind.enlargement * kFilmSize.height};
        for (const auto frontEnd : {Direct3D9, Direct3D11}) {
            std::printf("\n| %s | %s |", kind.name, frontEnd == Direct3D9 ? "9" : "11");
            for (const sim::Chip& chip : chips) {
                double least = 1000;
                bool isTorn = false;
                for (const PlayedFilm& film : films) {
                    const auto play = [&](const Settings& settings) {
                        return Rate(
                            *Application::Open(frontEnd, chip, settings, kFilmSize, window, kind.hasFields),
                            film, kind.before);
                    };
                    const Rating now = play({}), nothing = play(off);
                    // Higher values look the same to viewers.
                    constexpr double kPerfect = 50;
                    least = std::min(least,
                                     std::min(now.likeness, kPerfect) - std::min(nothing.likeness, kPerfect));
                    isTorn |= now.isTorn;
                }
                std::printf(" %+.1f%s |", least, isTorn ? " torn" : "");
                std::fflush(stdout);
            }
        }
    }
    std::printf("\n");
}

}  // namespace quality
