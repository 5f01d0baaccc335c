#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"

namespace mmd::blit_refusals_test {
namespace {

using sim::Callback;

struct Scene {
    const char* name;
    uint32_t picture;            ///< pixel format of the video
    uint32_t window;             ///< pixel format of the surface on which it's shown
    HostSampleFormat fields;     ///< whether the video is interlaced
    int texts;                   ///< number of graphics layers
    const char* denoises = "1";  ///< setting: noise reduction is on
};
constexpr Scene kScenes[] = {
    {"interlaced video with two graphics layers", sim::kNv12, sim::kXrgb8888,
     HostSampleFormat::EvenFieldFirst, 2},
    {"progressive video with a graphics layer", sim::kNv12, sim::kXrgb8888, HostSampleFormat::Progressive, 1,
     "0"},
    {"YUY2 to NV12", sim::kYuy2, sim::kNv12, HostSampleFormat::Progressive, 0},
};

/// An application that shows one picture, smaller than its window.
struct Player {
    Player(const sim::Chip& chip, const Scene& scene)
        : bed({.chip = chip, .settings = {{"Denoise_ENABLE_DEF", scene.denoises}}}),
          window(dx9.CreateSurface({.width = 128, .height = 96, .format = scene.window})) {
        Add(scene.picture, {16, 8, 112, 88}, scene.fields);
        for (int i = 0; i < scene.texts; ++i)
            Add(sim::kAyuv, {10 + 5 * i, 10, 90, 60}, HostSampleFormat::Overlay);
    }
    void Add(uint32_t format, const HostRect& place, HostSampleFormat fields) {
        const sim::SurfaceHandle surface = dx9.CreateSurface({.width = 64, .height = 32, .format = format});
        const std::span<std::byte> bytes = dx9.View(surface).bytes;
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = std::byte(60 + i % 256 / 4);  // a gradient
        samples.push_back({.endTime = 400,
                           .format = static_cast<uint32_t>(fields),
                           .resource = surface.resource,
                           .subresource = surface.subresource,
                           .source = {0, 0, 64, 32},
                           .destination = place});
    }
    /// Shows the picture over old contents of the window. Returns nothing if the blit fails.
    std::vector<std::byte> Show() {
        const std::span<std::byte> shown = dx9.View(window).bytes;
        std::ranges::fill(shown, std::byte(1));
        // Brightness, contrast, hue and saturation change nothing.
        if (blitter.Blit(samples, {.target = {0, 0, 128, 96}, .colors = {0, 65536, 0, 65536}}) != 0)
            return {};
        return {shown.begin(), shown.end()};
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    sim::SurfaceHandle window;
    sim::VideoBlitter blitter{dx9, window, {.guid = &processor::kWithNeighbours}};
    std::vector<HostVideoSample> samples;
};

/// Allows small differences, as a simpler filter may have scaled one of the pictures.
bool AreAlike(const std::vector<std::byte>& first, const std::vector<std::byte>& second) {
    constexpr size_t kMostSteps = 3;  // mean difference of a byte
    size_t steps = 0;
    for (size_t i = 0; i < first.size(); ++i)
        steps +=
            static_cast<size_t>(std::abs(std::to_integer<int>(first[i]) - std::to_integer<int>(second[i])));
    return steps < kMostSteps * first.size();
}

/// The host refuses each callback of a blit once. The blit must report its failure or show the right picture,
/// and the next blit must work.
TEST(VideoBlits, FailOrShowTheRightPictureWhenTheHostRefusesACallback) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143})
        for (const Scene& scene : kScenes) {
            // Without refusals: the expected picture, and how often each callback is called.
            std::map<Callback, int> calls;
            std::vector<std::byte> wanted;
            {
                Player player(chip, scene);
                const size_t first = player.bed.journal.calls.size();
                wanted = player.Show();
                for (size_t i = first; i < player.bed.journal.calls.size(); ++i)
                    ++calls[player.bed.journal.calls[i].callback];
            }
            ASSERT_FALSE(wanted.empty());
            for (const Callback callback :
                 {Callback::CreateResource, Callback::LockAllocation, Callback::AcquireCommandBuffer,
                  Callback::GetCommandBufferSize, Callback::QueryContextInfo, Callback::AddAllocationRefEx,
                  Callback::AddAllocationRefEx2, Callback::ColorFill, Callback::Blt})
                for (int i = 0; i < calls[callback]; ++i) {
                    SCOPED_TRACE(testing::Message()
                                 << scene.name << " on " << chip.family << ": " << callback << ' ' << i);
                    // The ith call of this callback fails.
                    Player player(chip, scene);
                    player.bed.faults.Fail(callback, /*times=*/1, /*after=*/i);
                    const std::vector<std::byte> shown = player.Show();
                    EXPECT_TRUE(shown.empty() || AreAlike(shown, wanted));
                    player.bed.faults = {};
                    EXPECT_EQ(player.Show(), wanted);
                }
        }
}

}  // namespace
}  // namespace mmd::blit_refusals_test
