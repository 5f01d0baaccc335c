// Films that applications show at a higher rate than they have.

#include <cmath>
#include <gtest/gtest.h>

#include "frontend/d3d9/processor_player.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/thread_pool.h"

namespace mmd::smooth_films_test {
namespace {

using namespace processor_player;

constexpr uint32_t kLarge = 160, kHigh = 96;
constexpr int64_t kPicture = 400'000;

/// How many of the last frames show nothing new.
int CountRepetitions(const sim::Chip& chip, bool isSmoothed, uint32_t frames, uint32_t pictures) {
    Player player(chip, processor::kProgressive, kXrgb,
                  {{"FrameRateConv_ENABLE_DEF", isSmoothed ? "1" : "0"}});
    std::vector<sim::SurfaceHandle> films(4);
    for (sim::SurfaceHandle& film : films) {
        film = player.dx9.CreateSurface({.width = kLarge, .height = kHigh});
        for (uint32_t y = 0; y < kHigh / 2; ++y)
            std::ranges::fill(player.dx9.View(film).Row(1, y), std::byte{128});
    }
    constexpr uint32_t kAll = 20, kMeasured = 10;
    std::vector<std::byte> last;
    int repetitions = 0;
    for (uint32_t frame = 0; frame < kAll; ++frame) {
        const uint32_t picture = frame * pictures / frames;
        const sim::SurfaceHandle film = films[picture % films.size()];
        for (uint32_t y = 0; y < kHigh; ++y)
            for (uint32_t x = 0; x < kLarge; ++x) {
                const double moved = x + 4.0 * picture;
                player.dx9.View(film).Row(0, y)[x] =
                    std::byte(126 + 90 * std::sin(moved / 9) * std::cos((moved + y) / 31));
            }
        player.samples.clear();
        player.Add(film, {0, 0, 128, 96});
        player.samples[0].source = {0, 0, kLarge, kHigh};
        player.samples[0].startTime = (picture + 1) * kPicture;
        player.samples[0].endTime = (picture + 2) * kPicture;
        player.blit.targetTime = kPicture + frame * kPicture * pictures / frames;
        EXPECT_EQ(player.Show(), 0u);
        PoolOf(*player.dx9.Library())->Flush(WorkerKind::CapabilityRequests, player.dx9.Library());
        const auto row = player.dx9.View(player.window).Row(0, 40);
        std::vector<std::byte> shown(row.begin(), row.end());
        if (frame >= kAll - kMeasured) repetitions += shown == last;
        last = std::move(shown);
    }
    return repetitions;
}

TEST(SmoothFilms, HaveNewFramesBetweenTheirPicturesIfTheUserWantsThem) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        EXPECT_EQ(CountRepetitions(chip, true, 2, 1), 0);
        EXPECT_EQ(CountRepetitions(chip, true, 5, 2), 0);
    }
    EXPECT_EQ(CountRepetitions(sim::kChip130, false, 2, 1), 5);
    EXPECT_EQ(CountRepetitions(sim::kChip130, false, 5, 2), 6);
}

}  // namespace
}  // namespace mmd::smooth_films_test
