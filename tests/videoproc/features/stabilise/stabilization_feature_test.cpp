/*
 * Plays a shaking film through the stabiliser and measures how restless the result still is. For
 * each frame, Process fills the shared record, the overlay draws the target from it, and the
 * film's place is then searched for in that target. Only the late frames are measured, once the
 * stabiliser has seen enough of the film.
 */
#include "videoproc/features/stabilise/stabilization_feature.h"

#include <cstring>
#include <gtest/gtest.h>

#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilise/shaky_film.h"
#include "videoproc/features/stabilise/stabilization_overlay.h"

namespace mmd::stabilization_feature_test {
namespace {

using Method = StabiliserSettings::Method;

constexpr uint32_t kWidth = 480, kHeight = 272;

// Newer keeps the defaults for the predictor and for reading late; only Older turns these off and
// takes the predictor from the model.
StabiliserSettings SettingsFor(Method method, uint32_t delay = 1) {
    StabiliserSettings settings{.method = method};
    settings.path.kind =
        method == Method::Older ? PathSettings::Kind::SeparateParts : PathSettings::Kind::SharedMotion;
    if (method == Method::Older) {
        settings.path.models.count = 2;
        settings.predictsOnGpu = settings.readsLate = false;
        settings.predictor = PredictorSource::Model;
    } else {
        settings.path.models.count = 4;
    }
    settings.path.delay = delay;
    return settings;
}

/// A film in front of the stabiliser, and what comes out.
struct Cinema : FeatureBed {
    using FeatureBed::FeatureBed;

    std::vector<ShakyFilm::Place> Play(const ShakyFilm& film, const StabiliserSettings& settings, int frames,
                                       int first) {
        const FeatureSettings features(device);
        std::vector<ShakyFilm::Place> places;
        const OwnedSurface target = Target(kWidth, kHeight);
        std::vector<OwnedSurface> pictures;
        for (int frame = 0; frame < frames; ++frame) {
            // A film that repeats is drawn for its first kCycle frames only, and later frames take
            // those pictures again by the remainder. Other films need a new picture for each
            // frame.
            if (!film.IsCycle() || frame < ShakyFilm::kCycle)
                pictures.push_back(film.Draw(*this, frame, kWidth, kHeight));
            VideoSurface* const picture =
                pictures[static_cast<size_t>(film.IsCycle() ? frame % ShakyFilm::kCycle : frame)].get();
            EXPECT_EQ(stabiliser.Process(*picture, features, settings, record, frame == 0), Status::Ok);
            EXPECT_TRUE(record.isValid);
            EXPECT_EQ(overlay.Draw(*target, *picture, record, drawing), Status::Ok);
            // Earlier frames still have to pass through the stabiliser, as each one adds to what
            // it knows of the motion.
            if (frame < first) continue;
            // The target shows an earlier frame than the one just given: with a delay of 5 and a
            // lag of 1, frame 28 shows frame 22. The search must start from that frame's place.
            const int shown = frame - static_cast<int>(record.delay + record.lag);
            places.push_back(ShakyFilm::Find(*this, *target, record.zoom, film.At(shown)));
        }
        return places;
    }

    StabilizationFeature stabiliser{device};
    StabilizationOverlay overlay{device};
    StabilizationFrameRecord record;
    SteadySettings drawing;
};

TEST(StabilizationFeature, CalmsShakingFilms) {
    struct Showing {
        sim::Chip chip;
        Method method;
        uint32_t delay;
        // The upper limit for the unrest; a delay of 5 frames has to reach a stricter one than a
        // delay of 1.
        float most;
    };
    const Showing kShowings[] = {
        {sim::kChip110, Method::Older, 1, 2.5f},
        {sim::kChip130, Method::Newer, 1, 2.5f},
        {sim::kChip130, Method::Newer, 5, 1.5f},
        {sim::kChip141, Method::Newer, 1, 2.5f},
    };
    for (const auto& [chip, method, delay, most] : kShowings) {
        SCOPED_TRACE(chip.family);
        Cinema cinema(chip);
        const ShakyFilm film;
        // Frames 28 to 37 give ten places.
        const auto places = cinema.Play(film, SettingsFor(method, delay), 38, 28);
        EXPECT_LT(ShakyFilm::Unrest(places), most);
    }
}

}  // namespace
}  // namespace mmd::stabilization_feature_test
