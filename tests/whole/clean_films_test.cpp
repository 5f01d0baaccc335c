#include <algorithm>
#include <cmath>
#include <cstdint>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <vector>

#include "module/device_base.h"
#include "module/device_services.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "support/families.h"
#include "support/small_applications.h"
#include "videoproc/features/film_noise.h"

// Noise reduction removes noise, but leaves clean videos as they are, whatever moves in them.

namespace mmd::clean_films_test {
namespace {

constexpr uint32_t kWidth = 320, kHeight = 192;
constexpr int kPictures = 5;

/// The luma of a video at a pixel and time. The scenes have textures that could be taken for noise.
using Scene = int (*)(float x, float y, float time);

int Gravel(float x, float y) {
    return int(40 + 90 * FilmNoise(x / 5, y / 4) + 80 * FilmNoise(x / 1.5f, y / 1.5f));
}
int GravelUnderWaves(float x, float y, float time) {
    return Gravel(x + 2 * std::sin(0.2f * x + 0.1f * y + 1.1f * time) + 30,
                  y + 2 * std::sin(0.2f * y - 0.1f * x + 1.4f * time) + 30);
}
int SeenFromTrain(float x, float y, float time) { return Gravel(x + 1.35f * time, y + 0.4f * time); }
int Rain(float x, float y, float time) {
    const bool isDrop = FilmNoise(std::floor(x), std::floor((y - 31 * time) / 12)) > 0.97f;
    return isDrop ? 210 : Gravel(x, y) / 2;
}
int Still(float x, float y, float) { return int(60 + 90 * FilmNoise(x / 40, y / 30)); }

/// The last frame of a video as a player shows it. `noise` is the standard deviation of the grain that is
/// added to its luma, in 8-bit steps; 0: none.
template <typename Device>
std::vector<std::byte> Play(sim::Testbed& bed, Device& device, Scene scene, float noise) {
    const VideoWindow window(device, {.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
    std::mt19937 random(1);
    std::normal_distribution<float> grain(0, std::max(noise, 1.0f));
    for (int time = 0; time < kPictures; ++time) {
        const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
        const sim::SurfaceView view = device.View(picture);
        for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x)
                view.Row(0, y)[x] =
                    std::byte(scene(float(x), float(y), float(time)) + (noise > 0 ? int(grain(random)) : 0));
            std::ranges::fill(view.Row(1, y / 2), std::byte{128});
        }
        EXPECT_EQ(window.Show(picture), 0u);
        // The library decides on another thread which features run. The next picture must have them.
        PoolOf(*device.Library())->Flush(WorkerKind::CapabilityRequests, device.Library());
    }
    EXPECT_TRUE(bed.gpu.TakeFaults().empty());
    const auto shown = device.View(window.Surface());
    std::vector<std::byte> frame;
    for (uint32_t y = 0; y < kHeight; ++y) std::ranges::copy(shown.Row(0, y), std::back_inserter(frame));
    return frame;
}

/// `mode`: setting of the noise reduction: "0" is off, "1" and "2" are its two kinds.
std::vector<std::byte> Play(const sim::Chip& chip, bool isDx11, const char* mode, Scene scene,
                            float noise = 0) {
    // These settings let noise reduction run whatever the user has chosen and the GPU's power allows.
    sim::Testbed bed({.chip = chip,
                      .settings = {{"QMXNextVideoSettings_NA", "1"},
                                   {"OverridePowerAllFeatures_DEF", "1"},
                                   {"CmMode_Denoise", mode}}});
    return isDx11 ? Play(bed, bed.OpenDx11(), scene, noise) : Play(bed, bed.OpenDx9(), scene, noise);
}

/// PSNR of the two frames, in dB.
double Psnr(const std::vector<std::byte>& one, const std::vector<std::byte>& other) {
    double sum = 1e-9;
    for (size_t i = 0; i < one.size(); ++i)
        sum += std::pow(std::to_integer<int>(one[i]) - std::to_integer<int>(other[i]), 2);
    return 10 * std::log10(255.0 * 255 * double(one.size()) / sum);
}

TEST(NoiseReduction, ChangesNoisyVideoButNotCleanVideo) {
    constexpr float kNoise = 5;  // standard deviation, in 8-bit steps
    // Noise of this strength has a PSNR of about 34 dB. A part of it is removed, which changes the picture
    // visibly: less than 45 dB. Above 50 dB, no difference can be seen.
    for (const sim::Chip& chip : ChipsForWholeVideos()) {
        SCOPED_TRACE(chip.family);
        EXPECT_LT(Psnr(Play(chip, /*isDx11=*/false, "1", Still, kNoise),
                       Play(chip, /*isDx11=*/false, "0", Still, kNoise)),
                  45);
        for (const bool isDx11 : {false, true})
            for (const Scene scene : {GravelUnderWaves, SeenFromTrain, Rain}) {
                const std::vector<std::byte> film = Play(chip, isDx11, "0", scene);
                for (const char* const mode : {"1", "2"})
                    EXPECT_GT(Psnr(Play(chip, isDx11, mode, scene), film), 50)
                        << "mode " << mode << (isDx11 ? ", Direct3D 11" : ", Direct3D 9");
            }
    }
}

}  // namespace
}  // namespace mmd::clean_films_test
