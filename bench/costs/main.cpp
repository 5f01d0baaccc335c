// mmd_costs [--keep] [--gpu FAMILY]... [FRAME]...
//
// Measures what typical frames of applications cost on GPUs of the families 130 and 146, or of those that
// --gpu names: the number of GPU programs, the MiB that they read and write (in whole pages, so small
// pictures count too much), callbacks to the host, surfaces and MiB that the library holds while it plays,
// and MiB that it keeps after the player has closed. Then it lists what costs more or less than in the
// results that are stored in this tree (the "card"). --keep replaces those.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "players.h"
#include "services/thread_pool.h"
#include "simulator/gpu/shading/dispatch.h"
#include "traffic.h"

namespace {

// Members that a frame doesn't name keep the defaults of Frame. The names identify lines of the
// card and select frames on the command line, so each must be unique and have at most 19
// characters, as "subtitle_two_thirds" has.
std::vector<Frame> UsualFrames() {
    using Settings = std::vector<std::pair<std::string, std::string>>;
    // For the denoising feature itself, the same key occurs twice, so its caller passes "1" both
    // times.
    const auto chosen = [](const char* feature, const char* denoises) {
        return Settings{{"QMXNextVideoSettings_NA", "1"}, {"Denoise_ENABLE_DEF", denoises}, {feature, "1"}};
    };
    // The fractions refer to 1920 x 1080. An eighth of the height would be 135, which is rounded
    // up to an even number.
    const Size twoThirds{1280, 720}, fourFifths{1536, 864}, half{960, 540}, eighth{240, 136},
        twice{3840, 2160}, photo{6000, 4000}, reduced{1620, 1080};
    // This place is 1280 x 128 in size, so the subtitles below are shown as they are, doubled from
    // 640 x 64, halved from 2560 x 256, or at two thirds from 1920 x 192.
    const mmd::HostRect line{320, 920, 1600, 1048};
    std::vector<Subtitle> icons;
    for (int i = 0; i < 15; ++i) {
        // Icons step down to the right and return to the top after seven: number 6 is at (760,
        // 460), number 7 at (870, 100).
        const int left = 100 + 110 * i, top = 100 + 60 * (i % 7);
        icons.push_back({{64, 64}, {left, top, left + 64, top + 64}});
    }

    std::vector<Frame> frames;
    // Four window formats in five sizes give 20 frames, with names such as "half_to_nv12".
    for (const auto& [name, format] : {std::pair("rgb", sim::kXrgb8888), std::pair("nv12", sim::kNv12),
                                       std::pair("rgb10", sim::kRgb2101010), std::pair("p010", sim::kP010)}) {
        const std::string to = std::string("_to_") + name;
        frames.push_back({.name = "same" + to, .windowFormat = format});
        frames.push_back({.name = "two_thirds" + to, .windowFormat = format, .window = twoThirds});
        frames.push_back({.name = "half" + to, .windowFormat = format, .window = half});
        frames.push_back({.name = "eighth" + to, .windowFormat = format, .window = eighth});
        frames.push_back({.name = "twice" + to, .windowFormat = format, .window = twice, .warmUp = 3});
    }
    frames.push_back({.name = "subtitle", .subtitles = {{{1280, 128}, line}}});
    frames.push_back({.name = "subtitle_enlarged", .subtitles = {{{640, 64}, line}}});
    frames.push_back({.name = "subtitle_reduced", .subtitles = {{{2560, 256}, line}}});
    frames.push_back({.name = "subtitle_two_thirds", .subtitles = {{{1920, 192}, line}}});
    frames.push_back(
        {.name = "subtitle_to_nv12", .windowFormat = sim::kNv12, .subtitles = {{{1280, 128}, line}}});
    frames.push_back({.name = "15_icons", .subtitles = icons});
    frames.push_back({.name = "15_icons_to_nv12", .windowFormat = sim::kNv12, .subtitles = icons});
    frames.push_back({.name = "fields", .rate = Rate::Fields, .measured = 4});
    frames.push_back({.name = "as_installed", .look = Film::Look::Noisy, .settings = {}});
    frames.push_back(
        {.name = "denoised", .look = Film::Look::Noisy, .settings = chosen("Denoise_ENABLE_DEF", "1")});
    frames.push_back({.name = "steadied",
                      .look = Film::Look::Shaking,
                      .settings = chosen("CameraShake_ENABLE_DEF", "0"),
                      .warmUp = 14});
    // Five shown frames span two film frames at this ratio, so the average covers a whole cycle.
    frames.push_back({.name = "24_to_60",
                      .rate = Rate::From24To60,
                      .settings = chosen("FrameRateConv_ENABLE_DEF", "0"),
                      .warmUp = 25,
                      .measured = 5});
    frames.push_back({.name = "hdr_to_hdr",
                      .format = sim::kP010,
                      .windowFormat = sim::kRgb2101010,
                      .lightSpaces = {{13, 12}}});
    frames.push_back({.name = "hdr_to_rgb",
                      .format = sim::kP010,
                      .windowFormat = sim::kArgb8888,
                      .lightSpaces = {{13, 0}}});
    frames.push_back({.name = "photo_rgb",
                      .format = sim::kArgb8888,
                      .size = photo,
                      .window = reduced,
                      .warmUp = 2,
                      .measured = 1});
    frames.push_back({.name = "photo_nv12", .size = photo, .window = reduced, .warmUp = 2, .measured = 1});
    frames.push_back({.name = "quarters", .films = 4});
    frames.push_back({.name = "desktop_to_nv12", .format = sim::kXrgb8888, .windowFormat = sim::kNv12});
    for (const auto& [name, window] : {std::pair("small_desktop_nv12", twoThirds),
                                       {"desktop_four_fifths", fourFifths},
                                       {"large_desktop_nv12", twice}})
        frames.push_back(
            {.name = name, .format = sim::kXrgb8888, .windowFormat = sim::kNv12, .window = window});
    frames.push_back({.name = "cursor_to_nv12",
                      .format = sim::kXrgb8888,
                      .windowFormat = sim::kNv12,
                      .subtitles = {icons[7]}});
    frames.push_back(
        {.name = "p010_to_nv12", .format = sim::kP010, .windowFormat = sim::kNv12, .window = half});
    frames.push_back({.name = "recording", .format = sim::kXrgb8888, .isRecorded = true, .warmUp = 3});
    return frames;
}

/// The number and total size of the allocations in GPU memory.
struct Held {
    // A snapshot that doesn't follow later changes. Measure uses only differences between two of
    // them.
    explicit Held(sim::Testbed& bed) {
        for (const sim::Memory::Pin& block : bed.gpu.GetMemory().All()) {
            ++surfaces;
            bytes += static_cast<double>(block->bytes.size());
        }
    }
    double surfaces = 0, bytes = 0;
};

// Compares four snapshots: before the player exists, once it is built, while it plays and after it
// is gone. With 10, 40, 100 and 14 MiB, the library holds 100 - 40 = 60 MiB while playing, as what
// the player made in its constructor doesn't count, and 14 - 10 = 4 MiB remain.
template <typename Device, typename PlayerOfFilms>
void Measure(sim::Testbed& bed, Device& device, const Frame& frame) {
    const Held before(bed);
    std::unique_ptr<Player> player;
    if (frame.isRecorded)
        player = std::make_unique<Recorder<Device>>(device, frame);
    else
        player = std::make_unique<PlayerOfFilms>(device, frame);
    const Held own(bed);
    player->Open();

    double programs = 0, read = 0, written = 0, callbacks = 0;
    for (uint32_t i = 0; i < frame.warmUp + frame.measured; ++i) {
        player->Prepare(i);
        // Clearing after Prepare leaves only the calls that Show causes.
        bed.journal.calls.clear();
        bed.journal.submissions.clear();
        std::optional<Traffic> traffic;
        // With 3 frames to warm up and 1 to measure, only frame 3 is watched. The earlier ones are
        // shown, but not counted.
        if (i >= frame.warmUp) traffic.emplace(bed.gpu);
        if (!player->Show(i)) throw std::runtime_error("refused");
        if (traffic) {
            traffic->EndProgram();
            programs += traffic->programs;
            read += traffic->bytesRead;
            written += traffic->bytesWritten;
            callbacks += bed.journal.calls.size();
        }
        // Watching ends before the flush, so that the background tasks don't count as part of the
        // frame.
        traffic.reset();
        // Results of the library's background tasks change how the next frame is shown.
        mmd::GpuDevice* const library = device.Library();
        PoolOf(*library)->Flush(mmd::WorkerKind::CapabilityRequests, library);
    }
    const Held playing(bed);
    // The player has to be gone before the last snapshot, or its own surfaces would count as left
    // over.
    player.reset();
    const Held closed(bed);
    constexpr double kMiB = 1 << 20;
    const double count = frame.measured;
    // The first four values are averages per measured frame, the last three are totals. Their
    // number and order must match kColumns, and their widths the head in main.
    std::printf(" %8.1f %8.1f %8.1f %9.1f %8.0f %8.1f %8.1f\n", programs / count, read / count / kMiB,
                written / count / kMiB, callbacks / count, playing.surfaces - own.surfaces,
                (playing.bytes - own.bytes) / kMiB, (closed.bytes - before.bytes) / kMiB);
}

/// The lines of a card by GPU, interface and frame.
using Card = std::map<std::string, std::string>;
// Three digits of the family, a space, two characters of the interface, another space and 19 of
// the name make 26. PrintFrames pads to this width, and AddLines cuts there.
constexpr size_t kNameLength = 26;

// Lines without anything after the name are dropped, and a later line replaces an earlier one of
// the same name. The head of a stored card is long enough to become an entry, too.
void AddLines(Card& card, std::istream& text) {
    for (std::string line; std::getline(text, line);)
        if (line.size() > kNameLength) card[line.substr(0, kNameLength)] = line.substr(kNameLength);
}

/// Set if the library refuses a frame, or a real GPU would hang.
bool hasFailed = false;

void PrintFrames(const sim::Chip& chip, bool isDx11, const std::set<std::string>& wanted) {
    for (const Frame& frame : UsualFrames()) {
        // An empty set selects all frames. Frames with light spaces or several films are left out
        // for DX9.
        if ((!wanted.empty() && !wanted.contains(frame.name)) ||
            (!isDx11 && (frame.lightSpaces || frame.films > 1)))
            continue;
        std::printf("%u %-2s %-*s", chip.family, isDx11 ? "11" : "9", static_cast<int>(kNameLength) - 7,
                    frame.name.c_str());
        try {
            // Each frame gets a new testbed with its own settings. If anything throws, the message
            // takes the place of the numbers, and the next frame still runs.
            sim::Testbed bed({.chip = chip, .settings = frame.settings});
            if (isDx11)
                Measure<sim::Dx11Device, Player11>(bed, bed.OpenDx11(), frame);
            else
                Measure<sim::Dx9Device, Player9>(bed, bed.OpenDx9(), frame);
        } catch (const std::exception& refusal) {
            std::printf(" %s\n", refusal.what());
            hasFailed = true;
        }
    }
}

/// Measures in a process of its own, as `Traffic` can watch only one GPU per process.
std::string MeasureFrames(const sim::Chip& chip, bool isDx11, const std::set<std::string>& wanted) {
    std::array<int, 2> ends{};
    if (pipe(ends.data()) != 0) throw std::runtime_error("no pipe");
    // Text that is still buffered would be copied into the child by the fork, and be flushed into
    // the pipe there.
    std::fflush(stdout);
    if (fork() == 0) {
        dup2(ends[1], STDOUT_FILENO);
        PrintFrames(chip, isDx11, wanted);
        std::fflush(stdout);
        // Leaves without running the exit handlers and destructors inherited from the parent. This
        // doesn't flush stdout either, hence the call above. The child changes only its own copy
        // of `hasFailed`, so the exit code has to carry it over.
        std::_Exit(hasFailed ? 1 : 0);
    }
    // As long as the parent kept this end open, the loop below would never see the end of the
    // text.
    close(ends[1]);
    std::string lines;
    std::array<char, 4096> text{};
    // Reading has to come before waiting: a child with more output than the pipe holds blocks
    // until someone reads.
    for (ssize_t size; (size = read(ends[0], text.data(), text.size())) > 0;)
        lines.append(text.data(), static_cast<size_t>(size));
    close(ends[0]);
    int result = 0;
    wait(&result);
    // The status is also nonzero if a signal ended the child, so a crash counts as a failure.
    hasFailed = hasFailed || result != 0;
    return lines;
}

/// Prints the frames for which any cost has changed by more than 5 %.
void PrintChanges(const Card& last, const Card& card) {
    constexpr std::array kColumns{"programs", "MiB read", "MiB written", "callbacks",
                                  "surfaces", "MiB held", "MiB left"};
    std::printf("\nOther than on the last card:\n");
    for (const auto& [name, line] : card) {
        const auto before = last.find(name);
        // Without an earlier result there is nothing to compare, so new frames aren't listed.
        if (before == last.end()) continue;
        std::istringstream then(before->second), now(line);
        std::string changes;
        for (const char* const column : kColumns) {
            double had = 0, has = 0;
            // The limit is 5 %, but at least 0.15, which hides the rounding of small values: from
            // 2.0, a rise to 2.1 is ignored and one to 2.2 listed, and from 100 it takes more than
            // 105. A message instead of numbers fails to parse here, and so do all columns after
            // it.
            if (!(then >> had) || !(now >> has) || std::abs(has - had) <= std::max(0.05 * had, 0.15))
                continue;
            std::array<char, 80> text{};
            std::snprintf(text.data(), text.size(), "  %s %g > %g", column, had, has);
            changes += text.data();
        }
        if (!changes.empty()) std::printf("%s%s\n", name.c_str(), changes.c_str());
    }
}

}  // namespace

int main(int argc, char** argv) {
    std::set<std::string> wanted;
    std::set<uint32_t> families;
    bool keeps = false;
    for (int i = 1; i < argc; ++i) {
        const std::string word = argv[i];
        if (word == "--keep")
            keeps = true;
        else if (word == "--gpu" && i + 1 < argc)
            families.insert(static_cast<uint32_t>(std::atoi(argv[++i])));
        else
            wanted.insert(word);
    }
    if (families.empty()) families = {130, 146};
    const mmd::platform::ManualClock clock;  // or watched players would count as paused
    sim::useManyCores = false;               // programs count alike on each computer
    // Set before any fork, so that the children inherit it. Their stderr isn't redirected, and the
    // problems appear at once instead of among the measured lines.
    sim::Testbed::reportProblem = [](const std::string& problem) {
        std::fprintf(stderr, "%s\n", problem.c_str());
        hasFailed = true;
    };
    Card last, card;
    // If there is no card yet, no lines are read and no changes are listed.
    std::ifstream file(MMD_CARD);
    AddLines(last, file);
    constexpr const char* kHead =
        "GPU API frame              programs MiB read  written callbacks surfaces MiB held MiB left\n";
    std::printf("%s", kHead);
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const bool isDx11 : {false, true}) {
            if (!families.contains(chip.family)) continue;
            const std::string lines = MeasureFrames(chip, isDx11, wanted);
            std::printf("%s", lines.c_str());
            std::istringstream text(lines);
            AddLines(card, text);
        }
    PrintChanges(last, card);
    // A run that failed or measured nothing, for example because no chip has the given family,
    // never replaces the stored card.
    if (hasFailed || card.empty()) return 1;
    if (!keeps) return 0;
    // Merging adds only the names that this run lacks. After measuring just "subtitle", its new
    // costs are stored, and all other lines stay as they were.
    card.merge(last);
    // Opening empties the file, so this must come after the old card has been read and all checks
    // have passed.
    std::ofstream kept(MMD_CARD);
    kept << kHead;
    // The old head came in as an entry and is left out, since a new one has just been written.
    // Names of measured lines start with a digit.
    for (const auto& [name, line] : card)
        if (name.front() != 'G') kept << name << line << '\n';
}
