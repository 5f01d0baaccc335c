// The effect of the user's settings on a video.

#include <array>
#include <chrono>
#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "services/thread_pool.h"
#include "videoproc/blit/stream_description.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::user_wishes_test {
namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

/// A quality problem of a video.
enum class Defect : uint8_t { None, Noise, Ringing, Blocks, Contours, Dullness };

constexpr uint32_t kWidth = FeatureBed::kWidth, kHeight = FeatureBed::kHeight;

/// Smooth hills, and a fence with sharp edges.
int SceneAt(uint32_t x, uint32_t y) {
    if (y >= kHeight / 2 && x % 80 < 30) return 200;
    return int(std::lround(90 + 25 * std::sin(x / 41.0) + 15 * std::cos(y / 27.0)));
}
/// Fine waves in both directions.
int TextureAt(uint32_t x, uint32_t y) {
    return 110 + int(std::lround(24 * std::sin(x * 1.1) * std::cos(y * 0.9)));
}
/// Stairs whose steps are one, three and five values high.
int StairsAt(uint32_t x) {
    constexpr std::array kLevels{0, 1, 4};
    return 40 + int(x / 60) * 9 + kLevels[x / 20 % 3];
}

/// Plays a video with a quality problem, on a computer with these settings.
struct Player : FeatureBed {
    explicit Player(const sim::Chip& chip, const Settings& settings)
        : FeatureBed(sim::HostDescription{.chip = chip, .settings = settings}) {
        device.Adapter().Quality().AddVideoProcessor();
    }
    ~Player() { device.Adapter().Quality().RemoveVideoProcessor(); }

    /// Makes a picture with this problem. The left half has the colour of skin in greenish light, the right
    /// half is green.
    OwnedSurface Shoot(Defect defect) {
        std::normal_distribution<double> noise(0, 4);
        const auto luma = [&](uint32_t x, uint32_t y) {
            const int value = SceneAt(x, y);
            const uint32_t fromFence = std::min((x + 50) % 80, 79 - x % 80);  // distance in pixels
            switch (defect) {
                case Defect::None: return TextureAt(x, y);
                case Defect::Noise: return value + int(std::lround(noise(random)));
                case Defect::Ringing:
                    // Compressed pictures also have blocking.
                    if (y < kHeight / 2) return value + int(x / 8 + y / 8) % 2;
                    return x % 80 >= 30 && fromFence < 6 ? value + ((x + y) % 2 == 0 ? 6 : -6) : value;
                case Defect::Blocks:  // of 8 x 8 pixels, each a little too dark or too bright
                    return value + 3 * (int(x / 8 * 5 + y / 8 * 3) % 9 - 4);
                case Defect::Contours: return StairsAt(x);
                case Defect::Dullness: return 90 + value / 5;
            }
            return value;
        };
        const auto chroma = [&](uint32_t x, uint32_t) {
            if (x >= kWidth / 4) return std::pair{100, 95};
            // An angle in the plane of U and V. Skin has 2.122.
            const double hue = 1.9 + noise(random) / 50, strength = 27 + noise(random);
            return std::pair{int(128 + std::lround(strength * std::cos(hue))),
                             int(128 + std::lround(strength * std::sin(hue)))};
        };
        return Paint(luma, chroma);
    }
    /// Plays six more pictures, and returns the last frame.
    OwnedSurface Play(Defect defect) {
        constexpr int64_t kFrame = 333'667;  // in units of 100 ns
        OwnedSurface target = Target();
        OwnedSurface picture;
        for (int i = 0; i < 6; ++i) {
            if (!picture || defect == Defect::Noise) picture = Shoot(defect);
            time += kFrame;
            BlitParams params{.target = WholeRect(*target), .time = time};
            BlitSample sample{time, time + kFrame, picture.get(), WholeRect(*picture), WholeRect(*target)};
            sample.format.fields = HostSampleFormat::Progressive;
            AddSamples(params, {sample});
            // A thread of the library chooses the features for this video. Wait for it before the blit.
            AdapterCore& adapter = device.Adapter();
            adapter.Quality().SetStreamInfoDX9(device, DescribeStreams(params, *target));
            adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device);
            // As before each blit of an application: external tools may ask for the chosen modes.
            adapter.Quality().ReportModesToProvider(device.SerialNumber(), /*processor=*/1);
            adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device);
            EXPECT_EQ(process.Blit(*target, params), Status::Ok);
            device.MainWriter()->SubmitCommitted();
        }
        return target;
    }

    std::mt19937 random{5};
    VideoProcess process{device};
    int64_t time = 0;
};

/// A measured quality, where more is better.
using Measure = double (*)(Player& player, const VideoSurface& shown);

/// The mean of a value that is calculated for each pixel away from the edges.
double MeanOf(Player& player, const VideoSurface& shown,
              double (*value)(std::span<const std::byte> row, size_t x)) {
    player.device.MainWriter()->SubmitCommitted();
    double sum = 0;
    for (uint32_t y = 8; y < kHeight - 8; ++y) {
        const std::span<const std::byte> row = player.Row(shown, 0, y);
        for (size_t x = 8; x < kWidth - 8; ++x) sum += value(row, x);
    }
    return sum / ((kWidth - 16) * (kHeight - 16));
}
/// The PSNR against the scene without the video's problem, in dB.
double NearnessToTruth(Player& player, const VideoSurface& shown) {
    const OwnedSurface truth = player.Paint(SceneAt, [](uint32_t, uint32_t) { return std::pair{128, 128}; });
    return player.Psnr(shown, *truth);
}
/// The mean difference between neighbouring pixels.
double Sharpness(Player& player, const VideoSurface& shown) {
    return MeanOf(player, shown, [](std::span<const std::byte> row, size_t x) {
        return std::abs(double(std::to_integer<int>(row[x + 1])) - std::to_integer<int>(row[x]));
    });
}
double Brightness(Player& player, const VideoSurface& shown) {
    return MeanOf(player, shown, [](std::span<const std::byte> row, size_t x) {
        return double(std::to_integer<int>(row[x]));
    });
}
double StrengthOfGreen(Player& player, const VideoSurface& shown) {
    // The distance of U and V from grey, in the green half.
    return std::hypot(player.At(shown, 1, 240, 40) - 128, player.At(shown, 1, 241, 40) - 128);
}
double NearnessToSkin(Player& player, const VideoSurface& shown) {
    constexpr double kHueOfSkin = 2.122;  // an angle in the plane of U and V
    // The mean hue of the left half.
    double hue = 0;
    for (uint32_t x = 0; x < kWidth / 2; x += 2)
        hue +=
            std::atan2(player.At(shown, 1, x + 1, 40) - 128, player.At(shown, 1, x, 40) - 128) * 4 / kWidth;
    return -std::abs(hue - kHueOfSkin);
}
double Contrast(Player& player, const VideoSurface& shown) {
    // Between the fence and the gap next to it.
    return player.At(shown, 0, 10, 150) - player.At(shown, 0, 50, 150);
}
/// Measured by the means of columns, as steps may be dithered.
double Smoothness(Player& player, const VideoSurface& shown) {
    player.device.MainWriter()->SubmitCommitted();
    std::vector<double> means(kWidth);
    for (uint32_t y = 0; y < kHeight; ++y) {
        const std::span<const std::byte> row = player.Row(shown, 0, y);
        for (size_t x = 0; x < kWidth; ++x) means[x] += std::to_integer<int>(row[x]) / double{kHeight};
    }
    double steps = 0;
    for (size_t x = 30; x < kWidth - 30; ++x) steps += std::pow(means[x] - means[x - 1], 2);
    return -steps;
}

struct UserSetting {
    const char* feature;   ///< as in the names of the settings that force its modes
    const char* mode;      ///< a bit for one of the feature's modes, which are different programs
    const char* user;      ///< the setting that switches it on
    const char* strength;  ///< the setting for its level; null: it has none
    std::array<const char*, 2> levels;  ///< a low and a high one
    Defect defect;                      ///< what the video has, and the feature improves
    Measure measure;                    ///< by which the improvement is seen
    double leastGain;                   ///< the least improvement of the measure from one level to the next
    uint32_t lastFamily = 142;          ///< the last GPU family that has programs for it
};
/// Feature, mode, settings, levels, the problem, the measure, its least gain, and the last GPU family.
constexpr UserSetting kUserSettings[] = {
    {"Denoise",
     "1",
     "Denoise_ENABLE",
     "Denoise_DEF",
     {"50", "100"},
     Defect::Noise,
     NearnessToTruth,
     0.5,
     146},
    {"Denoise", "2", "Denoise_ENABLE", "Denoise_DEF", {"20", "80"}, Defect::Noise, NearnessToTruth, 0.5, 130},
    {"DetailEnhance", "1", "Detail_ENABLE", "Detail_DEF", {"50", "100"}, Defect::None, Sharpness, 0.5},
    {"DetailEnhance", "2", "Detail_ENABLE", "Detail_DEF", {"20", "100"}, Defect::None, Sharpness, 0.5},
    {"ColorVibrance",
     "1",
     "ColorVibrance_ENABLE",
     "ColorVibrance_DEF",
     {"20", "100"},
     Defect::None,
     StrengthOfGreen,
     1},
    {"FleshtoneEnhance",
     "1",
     "Fleshtone_ENABLE",
     "Fleshtone_DEF",
     {"30", "100"},
     Defect::None,
     NearnessToSkin,
     0.005,
     130},
    {"MosquitoNR",
     "1",
     "MosquitoNoiseRemoval_ENABLE",
     "MosquitoNoiseRemoval_DEF",
     {"20", "100"},
     Defect::Ringing,
     NearnessToTruth,
     0.15},
    {"MosquitoNR",
     "2",
     "MosquitoNoiseRemoval_ENABLE",
     "MosquitoNoiseRemoval_DEF",
     {"20", "100"},
     Defect::Ringing,
     NearnessToTruth,
     0.15},
    {"DeBlock",
     "1",
     "Deblocking_ENABLE",
     "Deblocking_DEF",
     {"20", "60"},
     Defect::Blocks,
     NearnessToTruth,
     0.1},
    {"FalseContour",
     "1",
     "FalseContour_ENABLE",
     "FalseContourStrength_DEF",
     {"20", "100"},
     Defect::Contours,
     Smoothness,
     1},
    {"StaticGamma",
     "1",
     "StaticGamma_ENABLE",
     "StaticGamma_DEF",
     {"130", "200"},
     Defect::Dullness,
     Brightness,
     2},
    {"DynamicContrast", "2", "DynamicContrast_ENABLE", nullptr, {}, Defect::Dullness, Contrast, 1},
};

/// Measures a video with only this feature on, or without it if `level` is null. For some features, the video
/// has to play until a thread of the library has calculated a table: it plays until the measure exceeds
/// `least`.
double Measured(const sim::Chip& chip, const UserSetting& setting, const char* level,
                double least = -std::numeric_limits<double>::infinity()) {
    // The detailed control panel, features also on battery, and no other feature.
    Settings settings{{"QMXNextVideoSettings_NA", "1"},
                      {"OverridePowerAllFeatures_DEF", "1"},
                      {"ChromaCorrector_ENABLE_DEF", "0"},
                      {setting.user, level ? "1" : "0"}};
    for (const char* const feature :
         {"Denoise", "DetailEnhance", "ColorVibrance", "FleshtoneEnhance", "MosquitoNR", "DeBlock",
          "FalseContour", "StaticGamma", "DynamicContrast", "ColorStretch", "HolisticAdapt"})
        settings.emplace_back(std::string("CmMode_") + feature,
                              level && feature == std::string_view(setting.feature) ? setting.mode : "0");
    if (level && setting.strength) settings.emplace_back(setting.strength, level);
    Player player(chip, settings);
    constexpr std::chrono::seconds kTimeout{20};
    const auto end = std::chrono::steady_clock::now() + kTimeout;
    for (;;) {
        const double measured = setting.measure(player, *player.Play(setting.defect));
        if (measured > least || std::chrono::steady_clock::now() > end) return measured;
    }
}

TEST(UsersVideoSettings, ImproveThePictureMoreAtHigherLevels) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const UserSetting& setting : kUserSettings) {
            SCOPED_TRACE(testing::Message()
                         << setting.feature << ' ' << setting.mode << " on " << chip.family);
            // Without the feature, at the low level, and at the high one, the measure must grow.
            const double off = Measured(chip, setting, /*level=*/nullptr);
            if (chip.family > setting.lastFamily) {
                EXPECT_EQ(Measured(chip, setting, "100"), off) << "this GPU has no programs for it";
                continue;
            }
            const double leastLow = off + setting.leastGain;
            const double low = Measured(chip, setting, setting.levels[0] ? setting.levels[0] : "", leastLow);
            EXPECT_GT(low, leastLow);
            if (!setting.levels[1]) continue;  // this feature has no levels
            EXPECT_GT(Measured(chip, setting, setting.levels[1], low + setting.leastGain),
                      low + setting.leastGain);
        }
}

/// With the setting `BltProfiling`, developers replace all images by tiny ones, to measure what a blit costs
/// without memory accesses. The test fails if a program reads or writes outside of these.
TEST(EnhancedVideos, PlayInTheProfilingModeWithTinyImages) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player(chip, {{"QMXNextVideoSettings_NA", "1"}, {"BltProfiling", "1"}}).Play(Defect::Noise);
    }
}

}  // namespace
}  // namespace mmd::user_wishes_test
