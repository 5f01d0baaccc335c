#include "motion_show.h"

#include <vector>

#include "bench/quality/damage.h"
#include "bench/quality/scenes.h"
#include "computer.h"
#include "player.h"

namespace {

using quality::Motion;
using quality::Scene;

constexpr mmd::HostRect kHouses{30, 100, 330, 269};

/// Shows interlaced video as it is, and deinterlaced.
void ShowTelevision(Page& page, const Scene& scene) {
    Computer computer(sim::kChip130);
    Player plain(computer.OpenDx9()), player(computer.OpenDx9(), mmd::processor::kWithNeighbours3);
    for (int picture = 0; picture < 8; ++picture) {
        const sim::Frame joined = quality::JoinFields(scene.At(picture / 2.0), scene.At((picture + 0.5) / 2));
        if (picture < 7) plain.Show(joined);
        player.ShowFields(joined);
    }
    page.Add(
        {"fields", "Deinterlacing",
         "Interlaced cameras capture the two fields of a frame one after the other, so moving things comb.",
         "A deinterlacing video processor"},
        {{"before", Cut(TakePicture(plain.Window()), kHouses)},
         {"after", Cut(TakePicture(player.Window()), kHouses)}});
}

using Frames = std::vector<sim::Frame>;

/// Returns the first `count` pictures of the scene.
Frames Shoot(const Scene& scene, int count) {
    Frames frames;
    for (int picture = 0; picture < count; ++picture) frames.push_back(scene.At(picture));
    return frames;
}

/// Plays `film` with 3:2 pulldown: its pictures last for three fields and two fields alternately, so some
/// frames mix two pictures. `isFound`: the library detects the cadence, and restores the film's pictures.
Picture PlayOnTelevision(const Frames& film, bool isFound) {
    const auto at = [&](size_t field) -> const sim::Frame& {
        return film[field / 5 * 2 + (field % 5 >= 3 ? 1 : 0)];
    };
    Computer computer(sim::kChip130, {{"DeintPulldown_DEF", isFound ? "1" : "0"}});
    Player player(computer.OpenDx9(), mmd::processor::kWithNeighbours3);
    const size_t end = film.size() * 5 / 2;
    // Detection needs the whole film; without it, the last frames are enough.
    for (size_t field = isFound ? 0 : end - 12; field < end; field += 2)
        player.ShowFields(quality::JoinFields(at(field), at(field + 1)));
    return Cut(TakePicture(player.Window()), kHouses);
}

/// Plays `film`, and returns the average of its last pictures, without or with stabilisation. The library
/// needs those before to know the camera's path.
Picture PlayShaking(const Frames& film, bool isSteadied) {
    constexpr size_t kShown = 8;
    Computer computer(sim::kChip130,
                      {{"CameraShake_ENABLE_DEF", isSteadied ? "1" : "0"}, {"CameraShakeDelay_DEF", "5"}});
    Player player(computer.OpenDx9());
    Exposure exposure;
    for (size_t picture = isSteadied ? 0 : film.size() - kShown; picture < film.size(); ++picture) {
        player.Show(film[picture]);
        if (picture + kShown >= film.size()) exposure.Add(TakePicture(player.Window()));
    }
    return exposure.Develop();
}

}  // namespace

void ShowMotion(Page& page, std::span<const quality::Photograph> landscape) {
    const Scene pan(landscape, 0, Motion::FastPan);
    ShowTelevision(page, pan);
    const Frames film = Shoot(pan, 56), shaking = Shoot({landscape, 0, Motion::Shaking}, 50);
    page.Add(
        {"film_on_television", "Pulldown removal",
         "Television mixes the 24 pictures a second of a cinema film into its fields. This restores them.",
         "DeintPulldown_DEF = 1"},
        {{"before", PlayOnTelevision(film, false)}, {"after", PlayOnTelevision(film, true)}});
    page.Add({"shaking", "Stabilisation",
              "The average of eight pictures from a shaking camera: it is sharp if they don't move.",
              "CameraShake_ENABLE_DEF = 1, CameraShakeDelay_DEF = 5"},
             {{"before", PlayShaking(shaking, false)}, {"after", PlayShaking(shaking, true)}});
}
