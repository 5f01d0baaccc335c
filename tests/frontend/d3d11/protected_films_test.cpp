#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d11/processor_application.h"
#include "platform/clock.h"
#include "simulator/player/clip_player.h"

/// In the simulated GPU, protected work may write to protected memory only. It reports anything else as a
/// fault, and the test bed fails the test.
namespace mmd::protected_films_test {
namespace {

using Table = DxxFunctionTable;
using Bytes = std::vector<std::byte>;

constexpr uint32_t kWide = 160, kHigh = 128;  // large enough to be stabilised
constexpr uint32_t kPictures = 3;             // of each part of a video

/// Video features that the user has switched on. The setting `CmMode_X` has a bit for each mode in which
/// feature X may run; 0 is off.
struct Wish {
    std::vector<std::pair<std::string, std::string>> settings;
    uint32_t rate = 0;  ///< index of the library's rate conversion; 2 interpolates frames
    /// The feature needs statistics that the CPU reads, so it can't run on protected pictures.
    bool needsStatistics = false;
};

const std::vector<Wish>& Wishes() {
    // Some GPUs choose the strength of noise reduction automatically, and enhance contrast by default. Both
    // depend on statistics of the pictures.
    const std::pair<std::string, std::string> denoises{"CmMode_Denoise", "1"},
        keepsContrast{"CmMode_DynamicContrast", "0"};
    constexpr uint32_t kOriginalRate = 0, kDoubleRate = 2;  // rate conversions
    static const std::vector<Wish> wishes{
        // Directional scaling, and sharpening by shaders.
        {{{"CmMode_Scaling", "64"}, {"CmMode_DetailEnhance", "1"}, denoises, keepsContrast}},
        // Sharpening by kernels, and noise reduction with motion compensation.
        {{{"CmMode_DetailEnhance", "2"}, {"CmMode_Denoise", "2"}, keepsContrast}},
        // Removal of compression artefacts: by statistics (1), or by kernels without them (2).
        {{{"CmMode_MosquitoNR", "1"}, {"CmMode_DeBlock", "1"}}, kOriginalRate, true},
        {{{"CmMode_MosquitoNR", "2"}, {"CmMode_FalseContour", "2"}, denoises, keepsContrast}},
        {{{"CmMode_FalseContour", "1"}, {"CmMode_ComprArtifRemov", "1"}}, kOriginalRate, true},
        // Sharpening after scaling.
        {{{"CmMode_DetailEnhance", "8"}, {"CmMode_SuperRes", "1"}, denoises, keepsContrast}},
        {{{"CmMode_ColorVibrance", "1"}, {"CmMode_FleshtoneEnhance", "1"}}, kOriginalRate, true},
        // The three modes of contrast enhancement, and the two of stabilisation.
        {{{"CmMode_DynamicContrast", "1"}}, kOriginalRate, true},
        {{{"CmMode_DynamicContrast", "2"}}, kOriginalRate, true},
        {{{"CmMode_DynamicContrast", "4"}, {"CmMode_Pulldown", "1"}}, kOriginalRate, true},
        {{{"CmMode_CameraShake", "1"}}, kOriginalRate, true},
        {{{"CmMode_CameraShake", "2"}}, kOriginalRate, true},
        // The two modes of interpolation.
        {{{"CmMode_FrameRateConv", "1"}, denoises, keepsContrast}, kDoubleRate},
        {{{"CmMode_FrameRateConv", "2"}, denoises, keepsContrast}, kDoubleRate},
    };
    return wishes;
}

/// A video with protected and unprotected parts.
class Player : public ProcessorApplication {
public:
    Player(const sim::Chip& chip, const Wish& wish, bool hasFields)
        : ProcessorApplication(
              chip,
              {.frameFormat = hasFields, .inputWidth = kWide, .inputHeight = kHigh, .outputRate = {50, 1}},
              wish.rate, wish.settings),
          hasFields_(hasFields) {
        Set(&Table::SetAutoProcessing, kStream0, kOn);
    }

    /// Returns all frames of the next part. `seed` determines the contents of its pictures.
    Bytes Show(bool isProtected, uint32_t seed) {
        std::vector<const Ticket*> pictures;
        for (uint32_t i = 0; i < kPictures; ++i) {
            const sim::SurfaceHandle picture =
                device.CreateSurface({.width = kWide, .height = kHigh, .isProtected = isProtected});
            Paint(device.View(picture), i, seed);
            pictures.push_back(Input(picture));
        }
        // The output is larger than the video, so that features for scaling run, too.
        const sim::SurfaceHandle screen = device.CreateSurface(
            {.width = 200, .height = 150, .format = sim::kArgb8888, .isProtected = isProtected});
        Bytes shown;
        for (uint32_t i = 0; i < 2 * kPictures; ++i, ++frame_) {
            const uint32_t at = i / 2;  // two frames for each picture
            const DxxProcessorStream stream{.isEnabled = 1,
                                            .outputIndex = hasFields_ ? i % 2 : frame_,
                                            .pastFrames = at > 0,
                                            .past = at > 0 ? &pictures[at - 1] : nullptr,
                                            .input = pictures[at]};
            EXPECT_EQ(Blit(Output(screen), std::span(&stream, 1), frame_), 0u);
            const std::span<const std::byte> bytes = device.View(screen).bytes;
            shown.insert(shown.end(), bytes.begin(), bytes.end());
        }
        return shown;
    }

    /// All unprotected memory, except for commands and the memory in which the GPU writes timestamps.
    std::vector<Bytes> PlainMemory() {
        constexpr size_t kTimes = 4096 * 33;  // size of the memory for timestamps, in bytes
        std::vector<Bytes> memory;
        for (const auto& block : bed.gpu.GetMemory().All())
            if (!block->isProtected && !block->planes.empty() && block->bytes.size() != kTimes)
                memory.emplace_back(block->bytes.begin(), block->bytes.end());
        return memory;
    }

private:
    /// Draws a moving pattern with noise: `number` moves it by three pixels, `seed` changes all of it.
    static void Paint(const sim::SurfaceView& picture, uint32_t number, uint32_t seed) {
        for (uint32_t y = 0; y < kHigh; ++y)
            for (uint32_t x = 0; x < kWide; ++x) {
                const uint32_t at = x + 3 * number, noise = (x * 7919 + y * 104729 + number * 31 + seed) % 9;
                const uint32_t luma = (3 * at + y * seed) % 120 + (at / 16 + y / 16) % 2 * 30 + noise;
                picture.Row(0, y)[x] = std::byte(60 + luma);
                if (y % 2 == 0) picture.Row(1, y / 2)[x] = std::byte(100 + (at + seed * y) % 50);
            }
    }

    const bool hasFields_;
    uint32_t frame_ = 0;
};

class ProtectedVideo : public testing::TestWithParam<sim::Chip> {
protected:
    /// Tests a fifth of all features, with progressive and interlaced videos, or all if MMD_ALL_WISHES is
    /// set.
    template <typename Check>
    static void ForEachWish(Check check) {
        constexpr size_t kPart = 5;  // the GPU families take turns: each tests every fifth case
        const bool areAll = std::getenv("MMD_ALL_WISHES") != nullptr;
        const auto chip = std::ranges::find(sim::kChipOfEachFamily, GetParam().family, &sim::Chip::family);
        const auto first = static_cast<size_t>(chip - sim::kChipOfEachFamily.begin()) % kPart;
        for (size_t i = 0; i < 2 * Wishes().size(); ++i) {
            if (!areAll && i % kPart != first) continue;
            const Wish& wish = Wishes()[i / 2];
            const bool hasFields = i % 2 == 1;
            SCOPED_TRACE(testing::Message() << wish.settings[0].first << ' ' << wish.settings[0].second
                                            << (hasFields ? " with fields" : ""));
            platform::ManualClock clock;  // with real time, a busy computer would look like a paused video
            check(wish, hasFields);
        }
    }
};

TEST_P(ProtectedVideo, LooksLikeUnprotectedVideoWithEachFeature) {
    ForEachWish([](const Wish& wish, bool hasFields) {
        if (wish.needsStatistics) return;
        const auto show = [&](bool isProtected) {
            return Player(GetParam(), wish, hasFields).Show(isProtected, /*seed=*/5);
        };
        EXPECT_EQ(show(true), show(false));
    });
}

/// Protected pictures leave no trace in later videos or in unprotected memory.
TEST_P(ProtectedVideo, LeavesNoTraceInLaterVideosOrUnprotectedMemory) {
    ForEachWish([](const Wish& wish, bool hasFields) {
        // Two players show protected videos with different contents, and the same unprotected video. Whatever
        // differs then comes from the protected pictures.
        constexpr uint32_t kSameSeed = 3;
        std::vector<Bytes> shown, memory;
        for (const uint32_t seed : {5u, 11u}) {
            Player video(GetParam(), wish, hasFields);
            video.Show(/*isProtected=*/true, seed);
            shown.push_back(video.Show(/*isProtected=*/false, kSameSeed));
            video.Show(/*isProtected=*/true, seed + 1);
            const std::vector<Bytes> plain = video.PlainMemory();
            if (memory.empty()) {
                memory = plain;
                continue;
            }
            ASSERT_EQ(memory.size(), plain.size());
            for (size_t i = 0; i < plain.size(); ++i)
                EXPECT_TRUE(memory[i] == plain[i]) << "memory " << i << " of " << plain[i].size() << " bytes";
        }
        // Some GPUs enhance colours by a table that a thread calculates during playback, so it may apply one
        // picture later. A real trace would be there each time, so try again, up to 30 times.
        const auto showBehind = [&](uint32_t seed) {
            Player video(GetParam(), wish, hasFields);
            video.Show(/*isProtected=*/true, seed);
            return video.Show(/*isProtected=*/false, kSameSeed);
        };
        for (int i = 0; i < 30 && shown[0] != shown[1]; ++i) shown = {showBehind(5), showBehind(11)};
        EXPECT_TRUE(shown[0] == shown[1]);
    });
}

/// Some programs can't read a tiled layer directly, and get a copy of it. In work on protected pictures, this
/// copy must be protected, too.
TEST(ProtectedPictures, ShowTiledLayersLikeUnprotectedPicturesDo) {
    constexpr uint32_t kWidth = ProcessorApplication::kWidth, kHeight = ProcessorApplication::kHeight;
    constexpr HostRect kCorner{0, 0, 40, 30};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        ProcessorApplication app(chip, ProcessorApplication::kContent, /*rateConversion=*/0, {},
                                 /*isInTiles=*/true);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &kCorner);
        app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
        const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 200));  // never protected itself
        std::vector<ProcessorApplication::Color> seen;  // a pixel of the layer, in both frames
        for (const bool isProtected : {true, false}) {
            const auto make = [&](uint32_t format) {
                return app.device.CreateSurface(
                    {.width = kWidth, .height = kHeight, .format = format, .isProtected = isProtected});
            };
            const sim::SurfaceHandle screen = make(sim::kArgb8888);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(make(sim::kNv12)), layer}), 0u);
            seen.push_back(app.PixelAt(screen, 20, 15));
        }
        EXPECT_EQ(seen[0], seen[1]) << chip.family;
    }
}

/// The host refuses to begin its mode for protected work (0) or to end it (1); -1 refuses nothing.
TEST(ProtectedPictures, LookTheSameWhenTheHostRefusesOneModeChange) {
    std::vector<Bytes> shown;
    for (const int after : {-1, 0, 1}) {
        Player video(sim::kChip143, {}, /*hasFields=*/false);
        if (after >= 0) video.bed.faults.Fail(sim::Callback::DxxSetContextMode, /*times=*/1, after);
        shown.push_back(video.Show(/*isProtected=*/true, /*seed=*/5));
        const Bytes plain = video.Show(/*isProtected=*/false, /*seed=*/3);
        shown.back().insert(shown.back().end(), plain.begin(), plain.end());
        EXPECT_TRUE(shown.back() == shown[0]) << after;
    }
}

/// If the host fills or copies in the wrong mode, the result is lost, and the test bed reports it.
TEST(ProtectedPictures, AreRefusedUntilTheHostSwitchesToProtectedMode) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (int times = 0; times < 9; ++times) {  // refusals in a row
            SCOPED_TRACE(testing::Message() << chip.family << ", refused " << times << " times");
            ProcessorApplication app(chip);
            const auto make = [&](uint32_t format) {
                return app.device.CreateSurface(
                    {.width = 64, .height = 48, .format = format, .isProtected = true});
            };
            const sim::SurfaceHandle video = make(sim::kNv12), screen = make(sim::kArgb8888);
            for (const size_t plane : {0, 1})
                for (uint32_t y = 0; y < 48 / (plane + 1); ++y)
                    std::ranges::fill(app.device.View(video).Row(plane, y), std::byte(plane ? 128 : 126));
            const auto show = [&] { return app.Blit(app.Output(screen), {app.Input(video)}); };
            app.bed.faults.Fail(sim::Callback::DxxSetContextMode, times);
            // Each refusal may cost a frame, but no more.
            for (int refused = 0; show() != 0; ++refused) ASSERT_LT(refused, times);
            // The luma of 126 is a grey of 128 in RGB.
            EXPECT_EQ(app.PixelAt(screen, 30, 20), (ProcessorApplication::Color{128, 128, 128}));
        }
}

/// The host refuses to lock pictures that it knows as protected. Where the CPU can't read a picture directly,
/// the library makes a copy, and has to refuse that itself.
TEST(ProtectedPictures, CannotBeLockedByTheCpu) {
    for (const char* const name : {"jpeg_422.mjpeg", "h264_main.h264"})
        for (const bool isInTiles : {false, true}) {
            SCOPED_TRACE(testing::Message() << name << (isInTiles ? " in tiles" : ""));
            const sim::Clip clip = sim::OpenClip(name);
            const sim::Clip::Picture& first = clip.pictures[0];
            sim::Testbed bed({.tilesPictures = isInTiles});
            sim::Dx11Device& device = bed.OpenDx11();
            sim::VideoDecoder decoder(device, clip.stream, first.width, first.height);
            for (const bool isProtected : {false, true}) {
                const sim::SurfaceHandle target = device.CreateSurface({.width = first.width,
                                                                        .height = first.height,
                                                                        .format = clip.stream.format,
                                                                        .use = sim::Use::DecodeTarget,
                                                                        .isProtected = isProtected});
                ASSERT_EQ(decoder.Decode(target, first.buffers), 0u);
                const DxxLockArguments lock{.resource = *device.PlaceOf(target.resource)};
                DxxLockedMemory memory;
                const bool isLocked = device.Call(&Table::LockResource, &lock, &memory) == 0;
                EXPECT_NE(isLocked, isProtected);
                if (isLocked) device.Call(&Table::UnlockResource, &lock);
            }
        }
}

/// The host copies packed pictures without regard to protection, so the library must refuse.
TEST(ProtectedPictures, CannotBeCopiedToUnprotectedYuy2Surfaces) {
    ProcessorApplication app;
    constexpr std::byte kOld{7}, kContent{200};
    const auto make = [&](bool isProtected, std::byte value) {
        const sim::SurfaceHandle surface = app.device.CreateSurface(
            {.width = 64, .height = 48, .format = sim::kYuy2, .isProtected = isProtected});
        std::ranges::fill(app.device.View(surface).bytes, value);
        return surface;
    };
    const sim::SurfaceHandle video = make(/*isProtected=*/true, kContent),
                             screen = make(/*isProtected=*/false, kOld);
    EXPECT_NE(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
    EXPECT_EQ(std::ranges::count(app.device.View(screen).bytes, kContent), 0);
}

/// Older hosts have no protected work, so frames arrive there.
TEST(ProtectedPictures, MayBeCopiedToUnprotectedSurfacesOnHostsWithoutProtectedMode) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11(
        [](sim::Dx11Host::Records& records) { records.args.callbacks.SetContextMode = nullptr; });
    sim::StreamComposer app(device, ProcessorApplication::kContent, /*rateConversion=*/0);
    const auto make = [&](uint32_t format, bool isProtected) {
        return device.CreateSurface(
            {.width = 64, .height = 48, .format = format, .isProtected = isProtected});
    };
    const sim::SurfaceHandle video = make(sim::kNv12, /*isProtected=*/true),
                             screen = make(sim::kArgb8888, /*isProtected=*/false);
    constexpr std::byte kOld{7};
    std::ranges::fill(device.View(screen).bytes, kOld);
    EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
    EXPECT_EQ(std::ranges::count(device.View(screen).bytes, kOld), 0);
}

INSTANTIATE_TEST_SUITE_P(OnEachFamily, ProtectedVideo, testing::ValuesIn(sim::kChipOfEachFamily),
                         [](const auto& row) { return std::to_string(row.param.family); });

}  // namespace
}  // namespace mmd::protected_films_test
