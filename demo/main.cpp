// The program behind `./run`: simulated computers load the library and put it to work, and a page shows the
// results.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <span>
#include <string>
#include <vector>

#include "bench/quality/scenes.h"
#include "computer.h"
#include "encode_show.h"
#include "film_show.h"
#include "frame_show.h"
#include "improvement_show.h"
#include "landscape.h"
#include "motion_show.h"
#include "overlay_show.h"
#include "window_show.h"

namespace {

/// Prints what simulated hosts and GPUs have reported. Returns true if that is nothing.
bool IsAllWell() {
    constexpr size_t kMost = 10;
    const std::vector<std::string>& problems = Computer::Problems();
    if (problems.empty()) return true;
    std::fprintf(stderr, "\nThe simulated display driver and its GPU have noticed:\n");
    // `first` must not ask for more than there are, hence the minimum.
    for (const std::string& problem : std::span(problems).first(std::min(problems.size(), kMost)))
        std::fprintf(stderr, "  %s\n", problem.c_str());
    if (problems.size() > kMost) std::fprintf(stderr, "  and %zu more\n", problems.size() - kMost);
    return false;
}

// The page is written only at the end. If a show throws, the chapters so far are lost and there is
// no index.html, since creating the page has emptied the folder.
std::filesystem::path ShowAll() {
    Page page(MMD_PICTURES);
    const std::vector<quality::Photograph> landscape{DrawLandscape()};
    // One still picture serves the window, the frames and the overlay.
    const sim::Frame picture = quality::Scene(landscape, 0, quality::Motion::Still).At(0);

    page.BeginChapter("Decoding and encoding");
    // Has to come first: the encoders, the frames and the smoothness show all work on the film it
    // returns.
    const std::vector<sim::Frame> film = ShowFilms(page);
    ShowEncoders(page, film);

    page.BeginChapter("Showing video");
    ShowWindow(page, picture);
    ShowFrames(page, film, picture);
    ShowOverlay(page, picture);

    page.BeginChapter("Improving video");
    ShowMotion(page, landscape);
    ShowSmoothness(page, film);
    ShowImprovements(page, landscape);
    return page.Write();
}

}  // namespace

int main() try {
    std::printf(
        "mmd is the part of a display driver that decodes, processes and encodes video. It now runs on\n"
        "a simulated computer with a simulated GPU:\n\n");
    const std::filesystem::path page = ShowAll();
    // Reported problems fail the run even though the page has been written by then.
    if (!IsAllWell()) return EXIT_FAILURE;
    std::printf("\nAll went well. Open this first: %s\n", std::filesystem::relative(page).c_str());
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "\n%s\n", error.what());
    // Called for what it prints, as problems noticed before the exception may explain it. The
    // result doesn't matter, because the run has failed already.
    IsAllWell();
    std::fprintf(stderr, "\nREADME.md, \"When something is refused\", tells how to find out more.\n");
    return EXIT_FAILURE;
}
