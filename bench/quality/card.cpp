#include "card.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <sstream>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "application.h"
#include "damage.h"
#include "known_filters.h"
#include "likeness.h"
#include "scenes.h"
#include "steadiness.h"

// The card is a table of measured picture quality. Each line has a name, the result of a well-known CPU
// filter (or of no filter, where there is none), and the result on each GPU. The name ends with the unit:
// higher dB are better, for all other units less is better. Noisy films are measured several times with
// different noise; their lines show the means, and at the end the standard error.
//
// Only results that depend on the library's own decisions have a line: which program it runs, with which
// weights, and when. The quality of the simulated GPU's programs themselves isn't rated.
//
// Some results could be better only at the expense of others, and are left as they are. ("By waves" compares
// with an ideal low-pass filter, "by light" with a box filter.)
// - RGB pictures are scaled with filters of four taps, and of two taps from GPU family 143 on. Eight taps
//   would gain 0.2 to 0.7 dB "by waves" (0.6 to 1.4 dB over two taps), and fine lines would flicker less: by
//   2 % instead of 4 to 6 % (two taps: 9 %) at a half and a quarter of their size, and by 9 % instead of 17 %
//   (26 %) at two thirds. But a photograph would need seven GPU programs instead of two, and more than twice
//   the memory.
// - When photographs are shrunk, the result is up to 2.6 dB behind a longer filter "by waves", as eight taps
//   are softer; "by light" it is ahead. Weights that let a tenth more through would gain 0.5 dB at half the
//   size, but lines with a period of 2.5 pixels would then flicker by 8 % instead of 5 %.

namespace quality {
namespace {

constexpr std::array kChips{sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143};
constexpr Screening::Size kSize{Scene::kWidth, Scene::kHeight};

/// The frames that a player shows, and for comparison those of a well-known filter.
struct Showing {
    std::vector<Seen> frames;
    std::vector<sim::Frame> known;
};

/// Rates the shown frames; `known` are those of the well-known filter.
using Mark = double (*)(std::span<const Seen> frames, std::span<const Seen> known);

double VisibleLikeness(const Seen& seen) {
    constexpr double kPerfect = 50;  // higher values look the same to viewers
    return std::min(Likeness(seen.shown, *seen.truth), kPerfect);
}
double LikenessOf(std::span<const Seen> frames, std::span<const Seen>) {
    double sum = 0;
    for (const Seen& seen : frames) sum += VisibleLikeness(seen);
    return sum / static_cast<double>(frames.size());
}
/// By how many dB the frames are behind the filter's in the worst case.
double DistanceOf(std::span<const Seen> frames, std::span<const Seen> known) {
    double most = 0;
    for (size_t i = 0; i < frames.size(); ++i)
        most = std::max(most, VisibleLikeness(known[i]) - VisibleLikeness(frames[i]));
    return most;
}
/// The largest error of a pixel's brightness, in percent.
double FlickerOf(std::span<const Seen> frames, std::span<const Seen>) {
    constexpr uint32_t kEdge = 6;  // pixels, where filters see the end of the pattern
    constexpr double kBlack = 16;
    double most = 0;
    for (const auto& [shown, truth] : frames)
        for (uint32_t y = kEdge; y + kEdge < shown.height; ++y)
            for (uint32_t x = kEdge; x + kEdge < shown.width; ++x) {
                const size_t i = size_t{y} * shown.width + x;
                const double light = truth->planes[0][i];
                most = std::max(most, 100 * std::abs(shown.planes[0][i] - light) / (light - kBlack));
            }
    return most;
}
double UnrestOf(std::span<const Seen> frames, std::span<const Seen>) {
    std::vector<sim::Frame> film;
    for (const Seen& seen : frames) film.push_back(seen.shown);
    return FindUnrest(std::span<const sim::Frame>(film));
}

struct Unit {
    const char* name;
    Mark fence;
};
constexpr Unit kDecibels{"dB", LikenessOf}, kUnrest{"pixels", UnrestOf}, kDistance{"behind", DistanceOf},
    kFlicker{"% light", FlickerOf};

/// The interface and surface format with which a film is shown.
struct Way {
    Application::FrontEnd frontEnd = Application::FrontEnd::Direct3D9;
    uint32_t format = sim::kNv12;
};

/// A test film, how it is shown on all GPUs, and how the result is rated.
struct Screened {
    std::string name;
    std::vector<Unit> units;
    std::function<PlayedFilm()> make;
    /// Applies the well-known filter; returns its version of frame (or field) `shown`.
    std::function<sim::Frame(const PlayedFilm& film, size_t shown)> filter;
    size_t first = 8;  ///< measured picture; before it, some features adapt to the film
    Settings settings{};
    Screening::Size window = kSize;
    int noise = 0;                 ///< standard deviation of the noise that is added
    Screening::Size size = kSize;  ///< of the film
    std::vector<Way> ways{{}};     ///< the film is shown in each of them
};

/// The beginning of a line, padded to a fixed length.
std::string NameOf(const Screened& show, const Unit& unit) {
    std::array<char, 60> text{};
    std::snprintf(text.data(), text.size(), "%-50s %-8s", show.name.c_str(), unit.name);
    return text.data();
}
constexpr size_t kNameLength = 59;

constexpr size_t kColumns = 1 + kChips.size();

/// Shows a film with the well-known filter (first column) and on each GPU.
std::array<std::vector<Seen>, kColumns> ShowAll(const Screened& show, const PlayedFilm& film) {
    std::array<std::vector<Seen>, kColumns> columns;
    // The filter's frames must match those of the GPUs, which can't yet show the last two fields, as the next
    // picture is missing.
    const size_t last = film.truths.size() - (film.hasFields ? 2 : 0);
    std::vector<Seen> known;
    for (size_t i = show.first * (film.hasFields ? 2 : 1); i < last; ++i)
        known.push_back({show.filter(film, i), &film.truths[i]});
    for (const auto& [frontEnd, format] : show.ways) {
        std::ranges::copy(known, std::back_inserter(columns[0]));
        for (size_t i = 0; i < kChips.size(); ++i)
            std::ranges::move(Play(*Application::Open(frontEnd, kChips[i], show.settings, show.size,
                                                      show.window, film.hasFields, format),
                                   film, show.first),
                              std::back_inserter(columns[i + 1]));
    }
    return columns;
}

/// A mean and its standard error.
class Average {
public:
    void Add(double value) {
        ++count_;
        sum_ += value;
        squares_ += value * value;
    }
    double Mean() const { return sum_ / count_; }
    double Error() const {
        return count_ < 2 ? 0 : std::sqrt(std::max(squares_ / count_ - Mean() * Mean(), 0.0) / (count_ - 1));
    }

private:
    double count_ = 0, sum_ = 0, squares_ = 0;
};

std::string Measured(const Screened& show) {
    constexpr uint32_t kTakes = 4, kMostPictures = 1000;
    PlayedFilm film = show.make();
    const std::vector<sim::Frame> clean = film.pictures;
    std::vector<std::array<Average, kColumns>> marks(show.units.size());
    for (uint32_t take = 0; take < (show.noise == 0 ? 1 : kTakes); ++take) {
        for (uint32_t i = 0; show.noise != 0 && i < clean.size(); ++i)
            film.pictures[i] = AddNoise(clean[i], static_cast<float>(show.noise), kMostPictures * take + i);
        const auto columns = ShowAll(show, film);
        for (size_t unit = 0; unit < marks.size(); ++unit)
            for (size_t i = 0; i < kColumns; ++i)
                marks[unit][i].Add(show.units[unit].fence(columns[i], columns[0]));
    }
    std::string lines;
    for (size_t unit = 0; unit < marks.size(); ++unit) {
        lines += NameOf(show, show.units[unit]);
        double error = 0;
        const auto add = [&lines](double value) {
            std::array<char, 20> text{};
            std::snprintf(text.data(), text.size(), "%7.2f", value);
            lines += text.data();
        };
        for (const Average& mark : marks[unit]) {
            add(mark.Mean());
            error = std::max(error, mark.Error());
        }
        if (show.noise != 0) add(error);
        lines += '\n';
    }
    return lines;
}

sim::Frame AsItCame(const PlayedFilm& film, size_t shown) { return film.pictures[shown]; }

constexpr size_t kRated = 8;  // pictures

using Spoil = std::function<sim::Frame(sim::Frame frame, uint32_t picture)>;

sim::Frame LeaveAsItIs(sim::Frame frame, uint32_t) { return frame; }

PlayedFilm Shoot(const Scene& scene, const Spoil& spoil, size_t count = 8 + kRated,
                 Screening::Size window = kSize) {
    PlayedFilm film;
    for (uint32_t picture = 0; picture < count; ++picture) {
        film.truths.push_back(scene.At(picture, window.width, window.height));
        const bool isSame = window.width == kSize.width && window.height == kSize.height;
        film.pictures.push_back(spoil(isSame ? film.truths.back() : scene.At(picture), picture));
    }
    return film;
}

/// Adds film grain that is as coarse as fine texture, so that denoising can hardly tell them apart.
sim::Frame AddSoftGrain(sim::Frame frame, uint32_t picture) {
    constexpr float kStrength = 11.4f, kWidth = 0.8f;  // which leaves 4
    constexpr uint16_t kGrey = 128;
    sim::Frame grain = frame;
    std::ranges::fill(grain.planes[0], kGrey);
    grain = Soften(AddNoise(std::move(grain), kStrength, picture), kWidth);
    for (size_t i = 0; i < frame.planes[0].size(); ++i)
        frame.planes[0][i] =
            static_cast<uint16_t>(std::clamp(frame.planes[0][i] + grain.planes[0][i] - kGrey, 0, 255));
    return frame;
}

/// Progressive films with default settings, compared with the original film.
void AddProgressive(std::vector<Screened>& shows, std::span<const Photograph> photographs,
                    std::span<const Photograph> gravel) {
    const auto add = [&](const std::string& name, const Scene& scene, const Spoil& spoil, int noise) {
        shows.push_back({.name = name,
                         .units = {kDecibels},
                         .make = [=] { return Shoot(scene, spoil); },
                         .filter = AsItCame,
                         .noise = noise});
    };
    constexpr int kNoise = 4;
    add("gravel, pan", {gravel, 0, Motion::SlowPan}, LeaveAsItIs, 0);
    add("gravel under waves", {gravel, 0, Motion::Waves}, LeaveAsItIs, 0);
    add("water over pebbles", {photographs, 1, Motion::Waves}, LeaveAsItIs, 0);
    add("grass in the wind", {photographs, 0, Motion::Wind}, LeaveAsItIs, 0);
    add("rain", {photographs, 0, Motion::Rain}, LeaveAsItIs, 0);
    add("snow", {photographs, 0, Motion::Snow}, LeaveAsItIs, 0);
    add("forest, pan, soft grain", {photographs, 0, Motion::SlowPan}, AddSoftGrain, 0);
    for (size_t i = 0; i < photographs.size(); ++i) {
        const std::string& name = photographs[i].name;
        add(name + ", pan", {photographs, i, Motion::SlowPan}, LeaveAsItIs, 0);
        add(name + ", pan, noise", {photographs, i, Motion::SlowPan}, LeaveAsItIs, kNoise);
        add(name + ", still, noise", {photographs, i, Motion::Still}, LeaveAsItIs, kNoise);
    }
}

/// Deinterlaces with both well-known filters and returns whichever is nearer to the correct picture.
sim::Frame FillInWell(const PlayedFilm& film, size_t field) {
    const size_t picture = field / 2, last = film.pictures.size() - 1;
    const Neighbours around{film.pictures[picture - 1], film.pictures[picture],
                            film.pictures[std::min(picture + 1, last)]};
    const bool isOdd = field % 2 != 0;
    sim::Frame edges = FollowEdges(around, isOdd), waves = SplitWaves(around, isOdd);
    const sim::Frame& truth = film.truths[field];
    return Likeness(edges, truth) > Likeness(waves, truth) ? edges : waves;
}

/// Makes an interlaced film of what `at` returns for each point in time, counted in pictures.
PlayedFilm ShootFields(const std::function<sim::Frame(double)>& at, size_t first) {
    PlayedFilm film{.hasFields = true};
    for (size_t picture = 0; picture < first + kRated / 2; ++picture) {
        const auto time = static_cast<double>(picture);
        film.truths.push_back(at(time));
        film.truths.push_back(at(time + 0.5));
        film.pictures.push_back(JoinFields(film.truths[2 * picture], film.truths[2 * picture + 1]));
    }
    return film;
}

void AddInterlaced(std::vector<Screened>& shows, std::span<const Photograph> photographs) {
    const auto add = [&](const std::string& name, size_t photograph, Motion motion, double (*timeOf)(double),
                         size_t first) {
        const auto at = [timeOf, scene = Scene(photographs, photograph, motion)](double time) {
            return scene.At(timeOf(time));
        };
        shows.push_back({.name = "fields: " + name,
                         .units = {kDecibels},
                         .make = [=] { return ShootFields(at, first); },
                         .filter = FillInWell,
                         .first = first});
    };
    const auto asItIs = [](double time) { return time; };
    const auto asCinemaFilm = [](double time) {
        return AsCinemaFilm(static_cast<int>(std::lround(2 * time)));
    };
    constexpr size_t kAtOnce = 8, kOnceKnown = 70;  // pictures
    for (size_t i = 0; i < photographs.size(); ++i) {
        const std::string& name = photographs[i].name;
        add(name + ", still", i, Motion::Still, asItIs, kAtOnce);
        add(name + ", rain", i, Motion::Rain, asItIs, kAtOnce);
        add(name + ", snow", i, Motion::Snow, asItIs, kAtOnce);
        add(name + ", pan, cinema film", i, Motion::SlowPan, asCinemaFilm, kOnceKnown);
    }
}

/// Features that are off by default: sharpening and stabilisation.
void AddWished(std::vector<Screened>& shows, std::span<const Photograph> photographs) {
    const Scene scene(photographs, 0, Motion::SlowPan);
    for (const float width : {0.6f, 1.0f}) {
        std::array<char, 40> name{};
        std::snprintf(name.data(), name.size(), "sharpened: softened by %.1f", width);
        shows.push_back(
            {.name = name.data(),
             .units = {kDecibels},
             .make =
                 [=] {
                     return Shoot(
                         scene, [=](sim::Frame frame, uint32_t) { return Soften(std::move(frame), width); });
                 },
             .filter = [](const PlayedFilm& film, size_t i) { return MaskUnsharp(film.pictures[i]); },
             .settings = {{"Detail_ENABLE_DEF", "1"}}});
    }
    constexpr size_t kLearning = 64, kSways = 40;
    shows.push_back({.name = "steadied: hand-held",
                     .units = {kUnrest},
                     .make =
                         [=] {
                             const Scene held(photographs, 0, Motion::HandHeld),
                                 steadied(photographs, 0, Motion::Steadied);
                             PlayedFilm film;
                             for (size_t picture = 0; picture < kLearning + kSways; ++picture) {
                                 film.pictures.push_back(held.At(static_cast<double>(picture)));
                                 film.truths.push_back(steadied.At(static_cast<double>(picture)));
                             }
                             return film;
                         },
                     .filter = [](const PlayedFilm& film, size_t i) { return film.truths[i]; },
                     .first = kLearning,
                     .settings = {{"CameraShake_ENABLE_DEF", "1"}}});
}

/// Sizes of windows larger than the film; their pictures are compared with a Lanczos filter's.
constexpr Screening::Size kWindows[]{{2 * Scene::kWidth, 2 * Scene::kHeight},
                                     {Scene::kWidth * 4 / 3, Scene::kHeight * 4 / 3}};

void AddEnlarged(std::vector<Screened>& shows, std::span<const Photograph> photographs) {
    for (size_t i = 0; i < photographs.size(); ++i)
        for (const Screening::Size window : kWindows) {
            const Scene scene(photographs, i, Motion::SlowPan);
            std::array<char, 40> size{};
            std::snprintf(size.data(), size.size(), " at %.2f times its size",
                          static_cast<double>(window.width) / kSize.width);
            shows.push_back({.name = photographs[i].name + size.data(),
                             .units = {kDecibels},
                             .make = [=] { return Shoot(scene, LeaveAsItIs, 5, window); },
                             .filter =
                                 [=](const PlayedFilm& film, size_t shown) {
                                     return Resample(film.pictures[shown], window.width, window.height);
                                 },
                             .first = 2,
                             .window = window});
        }
}

/// A film of fine vertical lines, then horizontal ones. The small window can't resolve them, so it should
/// show an even grey of their mean brightness.
PlayedFilm ShootLines(Screening::Size size, Screening::Size window) {
    constexpr double kPeriod = 2.2, kDark = 40, kBright = 200, kSpeed = 0.4;  // pixels
    const auto flat = [](Screening::Size of, double light) {
        const size_t pixels = size_t{of.width} * of.height;
        sim::Frame frame{.width = of.width, .height = of.height, .planes = {}};
        frame.planes[0].assign(pixels, static_cast<uint16_t>(std::lround(light)));
        for (size_t plane = 1; plane < 3; ++plane) frame.planes[plane].assign(pixels / 4, 128);
        return frame;
    };
    PlayedFilm film;
    for (uint32_t picture = 0; picture < 2 * kRated; ++picture) {
        film.truths.push_back(flat(window, (kDark + kBright) / 2));
        film.pictures.push_back(flat(size, 0));
        // The total width of the bright lines from 0 to `way`.
        const auto brightUntil = [&](double way) {
            const double lines = std::floor(way / kPeriod);
            return lines * kPeriod / 2 + std::min(way - lines * kPeriod, kPeriod / 2);
        };
        for (uint32_t y = 0; y < size.height; ++y)
            for (uint32_t x = 0; x < size.width; ++x) {
                const double way = (picture < kRated ? x : y) + kSpeed * picture;
                film.pictures.back().planes[0][size_t{y} * size.width + x] = static_cast<uint16_t>(
                    std::lround(std::lerp(kDark, kBright, brightUntil(way + 1) - brightUntil(way))));
            }
    }
    return film;
}

/// Photographs that are shrunk to small windows, from all common surface formats. They are compared with two
/// ideals: "by light" with a box filter's result, which favours soft filters, and "by waves" with an ideal
/// low-pass filter's, which favours sharp ones.
void AddShrunk(std::vector<Screened>& shows, std::span<const Photograph> photographs) {
    constexpr Screening::Size kPhoto{2 * Scene::kWidth, 2 * Scene::kHeight};
    std::vector<Way> ways;
    for (const auto frontEnd : {Application::FrontEnd::Direct3D9, Application::FrontEnd::Direct3D11})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2, sim::kXrgb8888})
            ways.push_back({frontEnd, format});
    constexpr std::pair<const char*, double> kParts[]{{"2/3", 1.5}, {"1/2", 2}, {"1/4", 4},
                                                      {"1/5", 5},   {"1/8", 8}, {"1/16", 16}};
    for (const auto& [part, ratio] : kParts) {
        const Screening::Size window{static_cast<uint32_t>(kPhoto.width / ratio),
                                     static_cast<uint32_t>(kPhoto.height / ratio)};
        const auto add = [&](const char* what, std::vector<Unit> units, const auto& make) {
            shows.push_back({.name = "at " + std::string(part) + " of their size: " + what,
                             .units = std::move(units),
                             .make = make,
                             .filter =
                                 [=](const PlayedFilm& film, size_t shown) {
                                     return Resample(film.pictures[shown], window.width, window.height);
                                 },
                             .first = 0,
                             .window = window,
                             .size = kPhoto,
                             .ways = ways});
        };
        const auto addPhotos = [&](const char* what,
                                   sim::Frame (*shrink)(const sim::Frame&, uint32_t, uint32_t)) {
            add(what, {kDecibels, kDistance}, [=] {
                PlayedFilm film;
                for (size_t i = 0; i < photographs.size(); ++i) {
                    sim::Frame photo =
                        Scene(photographs, i, Motion::Still).At(0, kPhoto.width, kPhoto.height);
                    // Chroma is removed: large films are taken for BT.709, but the window is read back as
                    // BT.601.
                    for (size_t plane = 1; plane < 3; ++plane) std::ranges::fill(photo.planes[plane], 128);
                    film.truths.push_back(shrink(photo, window.width, window.height));
                    film.pictures.push_back(std::move(photo));
                }
                return film;
            });
        };
        const bool coversWholePixels = ratio == std::floor(ratio);
        if (coversWholePixels) addPhotos("photos, by light", MeanLight);
        addPhotos("photos, by waves", KeepWaves);
        add("fine lines", {kFlicker}, [=] { return ShootLines(kPhoto, window); });
    }
}

std::vector<Photograph> LoadAll(const std::filesystem::path& folder) {
    constexpr std::pair<const char*, const char*> kNames[]{
        {"forest", "Path"}, {"pebbles", "EveningGlow"}, {"leaves", "OneStandsOut"}, {"clouds", "Kite"}};
    std::vector<Photograph> photographs;
    for (const auto& [name, file] : kNames) {
        auto photograph = LoadPhotograph(folder / file / "contents/images/2560x1600.jpg");
        if (!photograph)
            throw std::runtime_error(
                "no photographs in " + folder.string() +
                ": they come with Debian's package plasma-workspace-wallpapers (installed, or "
                "unpacked with dpkg -x and named with --photos)");
        photographs.push_back(std::move(*photograph));
        photographs.back().name = name;
    }
    photographs.push_back(DrawTexture(0));
    photographs.back().name = "stones";
    photographs.push_back(DrawWriting());
    return photographs;
}

/// Measures each film in a process of its own, as many at a time as there are cores. Prints the lines as they
/// are ready.
std::vector<std::string> MeasureEach(std::span<const Screened> shows) {
    struct Running {
        size_t show;
        int output;
    };
    std::vector<std::string> lines(shows.size());
    std::map<pid_t, Running> all;
    size_t next = 0, printed = 0;
    while (next < shows.size() || !all.empty()) {
        if (next < shows.size() && all.size() < std::thread::hardware_concurrency()) {
            std::array<int, 2> ends{};
            if (pipe(ends.data()) != 0) throw std::runtime_error("no pipe");
            const pid_t process = fork();
            if (process < 0) throw std::runtime_error("no process");
            if (process == 0) {
                try {
                    const std::string text = Measured(shows[next]);
                    std::_Exit(write(ends[1], text.data(), text.size()) < 0 ? 1 : 0);
                } catch (const std::exception& error) {
                    std::fprintf(stderr, "%s\n", error.what());
                    std::_Exit(1);
                }
            }
            close(ends[1]);
            all[process] = {next++, ends[0]};
            continue;
        }
        int status = 0;
        const auto ended = all.find(wait(&status));
        if (ended == all.end()) throw std::runtime_error("a process was lost");
        const auto [show, output] = ended->second;
        std::array<char, 4096> text{};
        const ssize_t size = read(output, text.data(), text.size());
        close(output);
        all.erase(ended);
        if (status != 0 || size <= 0) throw std::runtime_error(shows[show].name + " can't be measured");
        lines[show].assign(text.data(), static_cast<size_t>(size));
        for (; printed < lines.size() && !lines[printed].empty(); ++printed)
            std::printf("%s", lines[printed].c_str());
        std::fflush(stdout);
    }
    return lines;
}

/// The lines of a card by their names.
using Card = std::map<std::string, std::string>;

void AddLines(Card& card, std::istream& text) {
    for (std::string line; std::getline(text, line);)
        if (line.size() > kNameLength) card[line.substr(0, kNameLength)] = line.substr(kNameLength);
}

std::vector<double> ReadValues(const std::string& line) {
    std::istringstream text(line);
    std::vector<double> values;
    for (double value = 0; text >> value;) values.push_back(value);
    return values;
}

/// Prints the lines where a GPU is better or worse than on the stored card, with the differences.
void PrintChanges(const Card& last, const Card& card, bool isBetter) {
    std::printf("\n%s than on the last card:\n", isBetter ? "Better" : "Worse");
    for (const auto& [name, line] : card) {
        const auto before = last.find(name);
        if (before == last.end()) continue;
        const std::vector<double> then = ReadValues(before->second), now = ReadValues(line);
        const bool isDecibels = name.find(" dB ") != std::string::npos;
        const auto errorOf = [](const std::vector<double>& values) {
            return values.size() > kColumns ? values[kColumns] : 0;
        };
        const double sign = isDecibels == isBetter ? 1 : -1,
                     visible = std::max(isDecibels ? 0.1 : 0.3, 2 * std::hypot(errorOf(then), errorOf(now)));
        bool isNamed = false;
        std::string differences;
        for (size_t i = 1; i < std::min({then.size(), now.size(), kColumns}); ++i) {
            const double change = now[i] - then[i];
            std::array<char, 20> text{};
            std::snprintf(text.data(), text.size(), "%+7.2f", change);
            isNamed |= sign * change >= visible;
            differences += text.data();
        }
        if (isNamed) std::printf("%s%7s%s\n", name.c_str(), "", differences.c_str());
    }
}

}  // namespace

void MeasureCard(const std::filesystem::path& folder, std::span<const std::string> words, bool keeps) {
    const std::vector<Photograph> photographs = LoadAll(folder), gravel{DrawGravel()};
    std::vector<Screened> all, named;
    AddProgressive(all, photographs, gravel);
    AddInterlaced(all, photographs);
    AddWished(all, photographs);
    AddEnlarged(all, photographs);
    AddShrunk(all, photographs);
    std::ranges::copy_if(all, std::back_inserter(named), [&](const Screened& show) {
        return std::ranges::all_of(
            words, [&](const std::string& word) { return show.name.find(word) != std::string::npos; });
    });
    Card last, card;
    std::ifstream file(MMD_CARD);
    AddLines(last, file);
    const std::string head = std::string(kNameLength, ' ') + "  known    110    120    130    143  error\n";
    std::printf("%s", head.c_str());
    std::fflush(stdout);
    for (const std::string& lines : MeasureEach(named)) {
        std::istringstream text(lines);
        AddLines(card, text);
    }
    for (const bool isBetter : {true, false}) PrintChanges(last, card, isBetter);
    if (!keeps) return;
    std::ofstream kept(MMD_CARD);
    kept << head;
    card.merge(last);
    for (const Screened& show : all)
        for (const Unit& unit : show.units)
            if (const auto line = card.find(NameOf(show, unit)); line != card.end())
                kept << line->first << line->second << '\n';
}

}  // namespace quality
