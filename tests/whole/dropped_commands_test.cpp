#include <algorithm>
#include <array>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"

// Hosts may drop commands silently, for example when a device is reset. That may spoil the picture that the
// commands draw, and perhaps the next one, but none after it.

namespace mmd::dropped_commands_test {
namespace {

constexpr int32_t kWidth = 64, kHeight = 48;
constexpr int kFrames = 40;

using Pixels = std::vector<std::byte>;

/// A player with a subtitle, which shows a progressive and an interlaced video.
class Player {
public:
    explicit Player(const sim::Chip& chip) : bed({.chip = chip}) {
        for (sim::SurfaceHandle& picture : pictures_)
            picture = dx9_.CreateSurface({.width = kWidth, .height = kHeight});
        sim::Fill(dx9_.View(text_), {0, 0, kWidth, 16}, 0x80C0'4080);
    }

    /// Shows the next frame of both videos, and returns what is seen of them.
    std::array<Pixels, 2> Show(int frame) {
        const auto at = [&](int i) { return pictures_[static_cast<size_t>(i) % pictures_.size()]; };
        // The pictures change their colour, and a bar moves over them. Four surfaces take turns.
        sim::Fill(dx9_.View(at(frame)), {0, 0, kWidth, kHeight}, 0x506070 + 0x030201 * uint32_t(frame));
        sim::Fill(dx9_.View(at(frame)), {frame, 8, frame + 16, 40}, 0xC08080);
        std::array<Pixels, 2> seen;
        for (size_t i = 0; i < windows_.size(); ++i) {
            const bool hasFields = i == 1;
            const auto format = hasFields ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive;
            std::vector<HostVideoSample> samples;
            // The deinterlacer also gets the two previous pictures.
            for (int past = hasFields ? 2 : 0; past >= 0; --past) {
                const sim::SurfaceHandle picture = at(std::max(frame - past, 0));
                samples.push_back({.startTime = 400 * (frame - past),  // each lasts for 400 units of 100 ns
                                   .endTime = 400 * (frame - past + 1),
                                   .format = static_cast<uint32_t>(format),
                                   .resource = picture.resource,
                                   .source = {0, 0, kWidth, kHeight},
                                   .destination = {0, 0, 2 * kWidth, 2 * kHeight}});
            }
            // the subtitle
            samples.push_back({.startTime = 400 * frame,
                               .endTime = 400 * (frame + 1),
                               .format = static_cast<uint32_t>(HostSampleFormat::Overlay),
                               .resource = text_.resource,
                               .source = {0, 0, kWidth, 16},
                               .destination = {20, 60, 20 + kWidth, 76}});
            // The background is black, as V, U, Y and alpha.
            blitters_[i].Blit(samples, {.targetTime = 400 * frame,
                                        .target = {0, 0, 2 * kWidth, 2 * kHeight},
                                        .background = {0x8000, 0x8000, 0x1000, 0xFFFF}});
            const sim::SurfaceView view = dx9_.View(windows_[i]);
            seen[i].assign(view.bytes.begin(), view.bytes.end());
        }
        return seen;
    }

    sim::Testbed bed;

private:
    sim::Dx9Device& dx9_ = bed.OpenDx9();
    std::array<sim::SurfaceHandle, 4> pictures_;
    const std::array<sim::SurfaceHandle, 2> windows_{
        dx9_.CreateSurface({.width = 2 * kWidth, .height = 2 * kHeight, .format = sim::kXrgb8888}),
        dx9_.CreateSurface({.width = 2 * kWidth, .height = 2 * kHeight, .format = sim::kXrgb8888})};
    const sim::SurfaceHandle text_ =
        dx9_.CreateSurface({.width = kWidth, .height = 16, .format = sim::kAyuv});
    std::array<sim::VideoBlitter, 2> blitters_{
        {{dx9_, windows_[0]}, {dx9_, windows_[1], {.guid = &processor::kWithNeighbours}}}};
};

/// Allows small differences, as the deinterlacer compares with the last pictures and may find other edges for
/// one more picture.
bool IsLike(const Pixels& seen, const Pixels& wanted) {
    constexpr int kMost = 32;  // of a component, in 8-bit steps
    return std::ranges::equal(seen, wanted, [](std::byte a, std::byte b) {
        return std::abs(std::to_integer<int>(a) - std::to_integer<int>(b)) <= kMost;
    });
}

TEST(DroppedGpuCommands, SpoilNoPictureAfterTheNextOne) {
    const char* const runs = std::getenv("MMD_DROPPING_RUNS");
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        // First without dropped commands: the expected frames.
        std::vector<std::array<Pixels, 2>> wanted;
        Player undisturbed(chip);
        for (int frame = 0; frame < kFrames; ++frame) wanted.push_back(undisturbed.Show(frame));
        // MMD_DROPPING_RUNS sets how many runs drop commands at random.
        for (int seed = 0; seed < (runs ? std::atoi(runs) : 2); ++seed) {
            std::mt19937 random(seed);
            Player player(chip);
            int lost = -2;  // the last frame whose commands were dropped; -2: none yet
            for (int frame = 0; frame < kFrames; ++frame) {
                SCOPED_TRACE(testing::Message() << chip.family << ", seed " << seed << ", frame " << frame
                                                << ", lost in " << lost);
                // Every fourth frame on average, the host drops one to three commits.
                if (random() % 4 == 0) {
                    player.bed.faults.Fail(sim::Callback::CommitCommandBuffer,
                                           /*times=*/1 + int(random() % 3),
                                           /*after=*/int(random() % 12));
                    lost = frame;
                }
                const std::array<Pixels, 2> seen = player.Show(frame);
                player.bed.faults = {};  // later frames lose nothing

                // The frame that lost commands may be wrong, and so may the next one, which uses its results.
                if (frame <= lost + 1) continue;
                const auto& [whole, fields] = wanted[size_t(frame)];
                // The progressive video is right again, and the interlaced one at the latest a frame later.
                ASSERT_TRUE(seen[0] == whole);
                ASSERT_TRUE(frame == lost + 2 ? IsLike(seen[1], fields) : seen[1] == fields);
            }
            player.bed.gpu.TakeFaults();  // of the pictures whose commands were dropped
        }
    }
}

}  // namespace
}  // namespace mmd::dropped_commands_test
