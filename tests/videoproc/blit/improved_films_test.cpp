// Videos with enhancements must look the same, whatever was shown before or at the same time.

#include <algorithm>
#include <cstdlib>
#include <new>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "capability/quality_manager.h"
#include "gpu/picture_flags.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/gpu/command/skipped_programs.h"
#include "support/failing_heap.h"
#include "support/tweak_tool.h"
#include "videoproc/blit/stream_description.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/features/film_noise.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::improved_films_test {
namespace {

// `tool.Set(entry, name, value)` writes an entry of the tweak tool's list of tuning values.
// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;
using Settings = std::vector<std::pair<std::string, std::string>>;
using Bytes = std::vector<std::byte>;

constexpr int64_t kFrame = 333'667;  ///< duration of a picture, in units of 100 ns
/// A GPU on which features can adapt to the video (`HolisticAdapt`). Newer ones ignore the settings for it.
constexpr sim::Chip kAdaptingChip = sim::ChipFor(130, 20);

// Settings named `CmMode_` force the mode of a feature; 0 turns it off. Most features have several modes,
// which are bits.

/// Features that mix pictures with the ones before.
const Settings kWithHistory{
    {"CmMode_Deinterlace", "8"},                                // motion-adaptive, and along edges
    {"CmMode_Pulldown", "1"},         {"CmMode_Denoise", "1"},  // averages with the last picture
    {"CmMode_DetailEnhance", "2"},                              // sharpens by compute kernels
    {"CmMode_CameraShake", "1"},                                // stabilises
    {"QMXNextVideoSettings_NA", "1"},                           // the detailed control panel
    {"CmMode_DynamicContrast", "1"},  {"CmMode_ColorVibrance", "1"}, {"CmMode_FleshtoneEnhance", "1"}};
/// Features that measure a video's noise or artefacts first.
const Settings kWithMeasurements{{"CmMode_Deinterlace", "64"},  // with five fields
                                 {"CmMode_Denoise", "2"},       // compensates motion first
                                 {"CmMode_DynamicContrast", "1"},
                                 {"CmMode_ColorVibrance", "1"},
                                 {"CmMode_FleshtoneEnhance", "1"},
                                 {"CmMode_MosquitoNR", "3"},
                                 {"CmMode_DeBlock", "1"},
                                 {"CmMode_FalseContour", "3"},   // smooths banding
                                 {"CmMode_HolisticAdapt", "1"},  // features adapt to what is measured
                                 {"CmMode_HolisticAdaptOptions", "7"}};
/// Sharpens enlarged videos after scaling them.
const Settings kEnlarging{{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "8"}};

// Arguments of `EnhancedBed::Show`: which of its two videos, and whether it is interlaced.
constexpr int kPan = 0, kOtherPan = 1;
constexpr bool kProgressive = false;
/// The first field to show. Deinterlacers also read the picture before, so they can't begin with fields 0
/// and 1.
constexpr int kFirst = 2;

/// Plays two noisy videos on a device whose user has switched on every feature, in the modes of `settings`.
struct EnhancedBed : PictureBed {
    EnhancedBed(const sim::Chip& chip, const Settings& settings)
        : PictureBed(sim::HostDescription{.chip = chip, .settings = WithUser(settings)}) {
        // Which features are available depends on the video, so describe an interlaced one first. The thread
        // that chooses the features has to finish before the first blit.
        QualityManager& manager = QualityOf(device);
        manager.AddVideoProcessor();
        const OwnedSurface picture = Make(kWidth, kHeight, NV12), target = Make(kWidth, kHeight, NV12);
        BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
        BlitSample sample{0, kFrame, picture.get(), WholeRect(*picture), WholeRect(*target)};
        sample.format.fields = HostSampleFormat::EvenFieldFirst;
        AddSamples(params, {sample});
        manager.SetStreamInfoDX9(device, DescribeStreams(params, *target));
        PoolOf(device)->Flush(WorkerKind::CapabilityRequests, &device);
        // As before each blit of an application: external tools may ask for the chosen modes.
        manager.ReportModesToProvider(device.SerialNumber(), /*processor=*/1);
        PoolOf(device)->Flush(WorkerKind::CapabilityRequests, &device);
        EXPECT_NE(manager.QueryCurrent(VqFeature::Denoise), 0u);
        for (int video = 0; video < 2; ++video)
            for (int time = 0; time < kPictures; ++time) videos[video].push_back(Shoot(video, time));
    }
    ~EnhancedBed() { QualityOf(device).RemoveVideoProcessor(); }

    /// The settings of a user who has switched on every feature.
    static Settings WithUser(Settings settings) {
        for (const char* const name :
             {"QMXNextVideoSettings_NA", "Denoise_ENABLE_DEF", "Detail_ENABLE_DEF", "Fleshtone_ENABLE_DEF",
              "ColorVibrance_ENABLE_DEF", "DynamicContrast_ENABLE_DEF", "MosquitoNoiseRemoval_ENABLE_DEF",
              "Deblocking_ENABLE_DEF", "FalseContour_ENABLE_DEF", "OverridePowerAllFeatures_DEF"})
            settings.emplace_back(name, "1");
        return settings;
    }
    /// A picture of a pan with noise of up to 15, whose two fields were taken at different times.
    OwnedSurface Shoot(int video, int time) {
        const uint32_t width = video == 0 ? kWidth : 64;  // the other video is narrower
        OwnedSurface picture = Make(width, kHeight, NV12);
        uint32_t noise = static_cast<uint32_t>(100 * video + time);
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y)
                for (std::byte& value : Row(*picture, plane, y).first(width)) {
                    const auto x = static_cast<float>(&value - Row(*picture, plane, y).data());
                    // The camera pans by three pixels from picture to picture, and by one between the fields.
                    const auto moved = x + static_cast<float>(3 * time + static_cast<int>(y % 2));
                    noise = noise * 1664525 + 1013904223;  // random numbers
                    value = std::byte(60 + 30 * video + static_cast<int>(noise >> 28) +
                                      static_cast<int>(90 * FilmNoise(moved / 9, static_cast<float>(y) / 7)));
                }
        return picture;
    }
    /// Draws a picture of a video. `field` counts the fields of interlaced videos, else the pictures.
    Status Show(VideoProcess& process, VideoSurface& target, int video, int field, bool isInterlaced,
                const std::optional<SurfaceRect>& part = {}) {
        // Find the picture that is due. The first video's times begin 100 pictures after those of the second.
        const int present = isInterlaced || isAtDoubleRate ? field / 2 : field;
        const int64_t start = hasTimes ? (100 * (1 - video) + 10 + present) * kFrame : 0;
        BlitParams params{.target = WholeRect(target),
                          .time = start,
                          .wantedDeinterlacer = isInterlaced ? DeintMode::FiveFields : DeintMode::None};
        if (isInterlaced && field % 2 != 0) params.time += kFrame / 2;
        // Interlaced videos come with the pictures before and after, which deinterlacers need.
        std::vector<BlitSample> samples;
        for (int i = isInterlaced ? -1 : 0; i <= (isInterlaced ? 1 : 0); ++i) {
            VideoSurface& picture = *videos[video][static_cast<size_t>((present + i) % kPictures)];
            const int64_t moved = hasTimes ? i * kFrame : 0;
            samples.push_back({start + moved, start + moved + kFrame, &picture,
                               part.value_or(WholeRect(picture)), WholeRect(target)});
            samples.back().format.fields =
                isInterlaced ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive;
        }
        AddSamples(params, samples, /*futureSamples=*/isInterlaced ? 1 : 0);
        if (isAtDoubleRate)
            params.rates = {.ratio = RateRatio::TwoForOne, .phase = static_cast<uint32_t>(field % 2 + 1)};
        const sim::LibraryScope library(bed.journal);
        return process.Blit(target, params);
    }
    std::ptrdiff_t CountNewSurfaces(size_t begin) const {
        return bed.journal.Count(sim::Callback::CreateResource, begin);
    }
    Bytes BytesOf(const VideoSurface& surface) {
        device.MainWriter()->SubmitCommitted();
        Bytes bytes;
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < surface.GetHeight() >> plane; ++y)
                std::ranges::copy(Row(surface, plane, y).first(surface.GetWidth()),
                                  std::back_inserter(bytes));
        return bytes;
    }

    static constexpr uint32_t kWidth = 160, kHeight = 96;
    static constexpr int kPictures = 12;
    platform::ManualClock clock;  ///< with real time, a slow computer would look like a paused player
    std::vector<OwnedSurface> videos[2];
    bool hasTimes = true;         ///< false: as from applications that pass no times of pictures
    bool isAtDoubleRate = false;  ///< an interpolated frame follows each picture
};

/// Plays the first video alone, then after the second one on two targets, and then on a GPU that runs all
/// commands late.
TEST(EnhancedVideos, LookTheSameAfterOtherVideosAndOnABusyGpu) {
    constexpr int kEnd = 11;  // after the last picture, or field, that is played
    // Not all GPUs measure the noise of a video.
    for (const auto& [chip, settings] :
         {std::pair{sim::kChip120, &kWithMeasurements}, std::pair{sim::kChip130, &kWithHistory},
          std::pair{sim::kChip143, &kWithMeasurements}, std::pair{sim::kChip143, &kWithHistory}}) {
        EnhancedBed bed(chip, *settings);
        for (const bool isInterlaced : {false, true}) {
            std::vector<Bytes> wanted;
            std::vector<OwnedSurface> targets;
            const OwnedSurface window = bed.Make(200, 120, XRGB8888);
            VideoProcess alone(bed.device), other(bed.device), late(bed.device);
            // Alone, with a target for each frame. That is how the video has to look.
            for (int i = kFirst; i < kEnd; ++i) {
                targets.push_back(bed.Make(200, 120, NV12));
                ASSERT_EQ(bed.Show(alone, *targets.back(), kPan, i, isInterlaced), Status::Ok);
                wanted.push_back(bed.BytesOf(*targets.back()));
            }
            const auto expectWanted = [&](const char* when) {
                for (size_t i = 0; i < wanted.size(); ++i)
                    EXPECT_TRUE(bed.BytesOf(*targets[i]) == wanted[i])
                        << when << ": picture " << i << (isInterlaced ? " of fields on " : " on ")
                        << chip.family;
            };
            // After the second video, and alternately with an RGB window.
            for (int i = kFirst; i < kEnd; ++i)
                ASSERT_EQ(bed.Show(other, *window, kOtherPan, i, !isInterlaced), Status::Ok);
            for (int i = kFirst; i < kEnd; ++i) {
                const OwnedSurface& target = targets[static_cast<size_t>(i - kFirst)];
                ASSERT_EQ(bed.Show(other, *target, kPan, i, isInterlaced), Status::Ok);
                // The video pauses shortly before its end.
                for (int again = 0; again < (i == kEnd - 2 ? 3 : 1); ++again)
                    ASSERT_EQ(bed.Show(other, *window, kPan, i, isInterlaced), Status::Ok);
            }
            expectWanted("after another video, on two targets");
            // While the GPU is stopped.
            bed.bed.gpu.Hold();
            for (int i = kFirst; i < kEnd; ++i)
                ASSERT_EQ(bed.Show(late, *targets[static_cast<size_t>(i - kFirst)], kPan, i, isInterlaced),
                          Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            bed.bed.gpu.Release();
            expectWanted("on a GPU that runs late");
        }
    }
}

/// Programs can't read some pictures directly, and read copies instead. After the first frames, that must not
/// create new surfaces.
TEST(EnhancedVideos, LookTheSameWhenReadFromCopies) {
    constexpr int kFrames = 50, kBegin = 10;
    TweakTool tool;
    for (const auto& [chip, settings] :
         {std::pair{sim::kChip130, &kWithHistory}, std::pair{kAdaptingChip, &kWithMeasurements},
          std::pair{sim::kChip143, &kWithMeasurements}}) {
        Settings withTool = *settings;
        withTool.emplace_back("TPActive", "1");  // the library reads the tool's values
        EnhancedBed bed(chip, withTool);
        const OwnedSurface target = bed.Make(200, 120, NV12), window = bed.Make(200, 120, XRGB8888);
        bed.hasTimes = false;  // so each blit has to copy its pictures again
        for (const bool isInterlaced : {false, true}) {
            VideoProcess plain(bed.device), copies(bed.device);
            std::ptrdiff_t made = 0;
            for (int i = kFirst; i < kFirst + kFrames; ++i) {
                tool.Set(0, "", 0);  // an empty list: pictures are read directly
                ASSERT_EQ(bed.Show(plain, *target, kPan, i, isInterlaced), Status::Ok);
                ASSERT_EQ(bed.Show(plain, *window, kPan, i, isInterlaced), Status::Ok);
                const Bytes wanted = bed.BytesOf(*target);
                tool.Set(0, "DetiledFormat", 1);  // all pictures are read from copies
                const size_t begin = bed.bed.journal.calls.size();
                ASSERT_EQ(bed.Show(copies, *target, kPan, i, isInterlaced), Status::Ok);
                ASSERT_EQ(bed.Show(copies, *window, kPan, i, isInterlaced), Status::Ok);
                if (i >= kBegin) made += bed.CountNewSurfaces(begin);
                ASSERT_TRUE(bed.BytesOf(*target) == wanted)
                    << "frame " << i << " on " << chip.family << (isInterlaced ? ", interlaced" : "");
            }
            EXPECT_EQ(made, 0) << "new surfaces on " << chip.family << (isInterlaced ? ", interlaced" : "");
        }
    }
}

TEST(EnhancedVideos, AllocateNoHeapMemoryAfterTheFirstFrames) {
    // Stabilisation, and frame rate conversion, which doubles the frames.
    const Settings stabilizing{{"CmMode_CameraShake", "2"}, {"CmMode_Denoise", "1"}},
        doubling{{"CmMode_FrameRateConv", "1"}, {"CmMode_Denoise", "1"}};
    const sim::SkippedPrograms quick;  // the GPU draws nothing, which is faster
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143})
        for (const Settings* const settings :
             {&kWithHistory, &kWithMeasurements, &kEnlarging, &stabilizing, &doubling}) {
            EnhancedBed bed(chip, *settings);
            bed.isAtDoubleRate = settings == &doubling;
            // Show each frame on a video surface and in an RGB window, which take different programs.
            const OwnedSurface target = bed.Make(200, 120, NV12), window = bed.Make(200, 120, XRGB8888);
            for (const bool isInterlaced : {false, true}) {
                VideoProcess process(bed.device);
                int field = kFirst;
                const auto show = [&] {
                    const sim::HostScope application;
                    EXPECT_EQ(bed.Show(process, *target, kPan, field, isInterlaced), Status::Ok);
                    EXPECT_EQ(bed.Show(process, *window, kPan, field++, isInterlaced), Status::Ok);
                };
                EXPECT_EQ(CountAllocationsAfterWarmUp(show, /*first=*/40, /*rounds=*/12), 0u)
                    << settings->front().first << " on " << chip.family
                    << (isInterlaced ? " with fields" : "");
            }
        }
}

/// Stabilised pictures are delayed, so their contrast must be adjusted later, too.
TEST(EnhancedVideos, GetMoreContrastEvenIfStabilized) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130})
        for (const auto& [width, height] : {std::array{62u, 64u}, {134, 62}, {320, 192}}) {
            SCOPED_TRACE(testing::Message() << width << 'x' << height << " on " << chip.family);
            // The older kind of stabilisation (1) on the oldest GPU, and the newer one (2) on the others.
            EnhancedBed bed(chip, {{"CmMode_DynamicContrast", "2"},
                                   {"CmMode_CameraShake", chip.family == 110 ? "1" : "2"},
                                   {"CmMode_Denoise", "1"},
                                   {"CmMode_DetailEnhance", "0"}});
            const OwnedSurface target = bed.Make(width, height, NV12);
            // Replace the video by a static gradient from a luma of 80 at the top to 140 at the bottom.
            for (OwnedSurface& picture : bed.videos[0]) {
                picture = bed.Make(width, height, NV12);
                for (uint32_t y = 0; y < height; ++y) {
                    std::ranges::fill(bed.Row(*picture, 0, y), std::byte(80 + 60 * y / height));
                    std::ranges::fill(bed.Row(*picture, 1, y / 2), std::byte{128});
                }
            }
            VideoProcess process(bed.device);
            // The luma at three quarters of the height less that at one quarter, which is 30 in the source.
            std::array<int, 6> contrasts;
            for (int time = 0; int& contrast : contrasts) {
                ASSERT_EQ(bed.Show(process, *target, kPan, time++, kProgressive), Status::Ok);
                bed.device.MainWriter()->SubmitCommitted();
                contrast =
                    bed.At(*target, 0, width / 2, height * 3 / 4) - bed.At(*target, 0, width / 2, height / 4);
            }
            EXPECT_LE(contrasts[1], 31);      // still the first picture, which hadn't been measured
            EXPECT_GE(contrasts.back(), 35);  // clearly more than in the source
        }
}

/// The first picture is measured only after it was shown. If the video pauses there, its contrast must still
/// be adjusted soon.
TEST(EnhancedVideos, GetMoreContrastEvenIfPausedAtTheFirstPicture) {
    // Mode 1 is plain, 2 works by a curve, and 4 is a part of a large program.
    for (const auto& [chip, mode] :
         {std::pair{sim::kChip120, "1"}, std::pair{sim::kChip130, "2"}, std::pair{sim::kChip130, "4"}}) {
        EnhancedBed bed(chip, {{"CmMode_DynamicContrast", mode}});
        const OwnedSurface target = bed.Make(EnhancedBed::kWidth, EnhancedBed::kHeight, NV12);
        VideoProcess process(bed.device);
        // Play five pictures of the first video.
        for (int i = 0; i < 5; ++i) {
            bed.clock.Advance(platform::ms(33));
            ASSERT_EQ(bed.Show(process, *target, kPan, i, kProgressive), Status::Ok);
        }
        // A seek to the other video's first picture, which is then repeated after a pause. The range from the
        // darkest to the brightest tenth of the pixels must grow.
        std::array<int, 2> ranges;
        for (int& range : ranges) {
            bed.clock.Advance(platform::ms(300));
            ASSERT_EQ(bed.Show(process, *target, kOtherPan, 0, kProgressive), Status::Ok);
            Bytes lumas = bed.BytesOf(*target);
            lumas.resize(EnhancedBed::kWidth * EnhancedBed::kHeight);
            std::ranges::sort(lumas);
            range = std::to_integer<int>(lumas[lumas.size() * 9 / 10]) -
                    std::to_integer<int>(lumas[lumas.size() / 10]);
        }
        EXPECT_GT(ranges[1], ranges[0]) << "mode " << mode << " on " << chip.family;
    }
}

/// Some features wait until the GPU has measured a picture. If each frame waited for the timeout, the player
/// would hang, too. Once the GPU runs again, the video must soon look as if nothing had happened.
TEST(EnhancedVideos, WaitOnlyOnceForAHangingGpuAndRecover) {
    const Settings measuring{{"CmMode_DynamicContrast", "1"}, {"CmMode_Denoise", "1"}};
    const Settings stabilizing{{"CmMode_CameraShake", "1"}, {"CmMode_Denoise", "1"}};
    for (const auto& [chip, settings] : {std::pair{sim::kChip110, &measuring},
                                         {sim::kChip120, &measuring},
                                         {sim::kChip130, &measuring},
                                         {sim::kChip143, &measuring},
                                         {sim::kChip110, &stabilizing},
                                         {sim::kChip130, &stabilizing}}) {
        SCOPED_TRACE(testing::Message() << settings->front().first << " on " << chip.family);
        EnhancedBed bed(chip, *settings);
        const OwnedSurface target = bed.Make(200, 120, NV12), other = bed.Make(200, 120, NV12);
        VideoProcess steady(bed.device), process(bed.device);
        const auto show = [&](VideoProcess& by, VideoSurface& on, int first, int end) {
            for (int i = first; i < end; ++i)
                EXPECT_EQ(bed.Show(by, on, kPan, i, kProgressive), Status::Ok) << i;
        };
        // Eight pictures as usual, and then 30 while the GPU hangs and each wait for it times out.
        show(process, *target, kFirst, 10);
        bed.bed.gpu.Hold();
        bed.bed.faults.GiveUpWaiting(true);
        show(process, *target, 10, 40);
        EXPECT_LE(bed.bed.faults.WaitsInVain(), 1u);
        // The GPU runs again. Compare the last of 50 more pictures with that of a process without the
        // interruption.
        bed.bed.faults.GiveUpWaiting(false);
        bed.bed.gpu.Release();
        show(process, *target, 40, 90);
        show(steady, *other, kFirst, 90);
        const Bytes shown = bed.BytesOf(*target), wanted = bed.BytesOf(*other);
        int most = 0;
        for (size_t i = 0; i < shown.size(); ++i)
            most = std::max(most, std::abs(std::to_integer<int>(shown[i]) - std::to_integer<int>(wanted[i])));
        // Both processes leave some of the video's noise, at different pixels, and the contrast amplifies it.
        constexpr int kNoise = 8;
        EXPECT_LE(most, kNoise);
    }
}

TEST(EnhancedVideos, ReuseTheirSurfacesWhileTheUserZooms) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        EnhancedBed bed(chip, kWithMeasurements);
        const OwnedSurface target = bed.Make(200, 120, NV12);
        VideoProcess process(bed.device);
        size_t begin = 0;
        for (int i = 0; i < 50; ++i) {
            if (i == 10) begin = bed.bed.journal.calls.size();
            // Zoom in for 25 pictures, and out again. Surfaces of the first ten don't count.
            const auto zoomed = static_cast<float>(i < 25 ? 2 * i : 100 - 2 * i);
            const SurfaceRect part{zoomed, zoomed / 2, EnhancedBed::kWidth - zoomed,
                                   EnhancedBed::kHeight - zoomed / 2};
            ASSERT_EQ(bed.Show(process, *target, kPan, i, kProgressive, part), Status::Ok);
        }
        constexpr int kFew = 3;  // intermediate surfaces may still grow
        EXPECT_LE(bed.CountNewSurfaces(begin), kFew) << chip.family;
    }
}

/// When a video is played backwards, each picture looks like a seek.
TEST(EnhancedVideos, CreateNoSurfacesWhilePlayedBackwards) {
    constexpr int kLast = 60, kBegin = 40;  // the picture to begin with; from here on, surfaces count
    for (const auto& [chip, settings] :
         {std::pair{sim::kChip130, &kWithHistory}, std::pair{kAdaptingChip, &kWithMeasurements},
          std::pair{sim::kChip143, &kWithMeasurements}})
        for (const bool isInterlaced : {false, true}) {
            EnhancedBed bed(chip, *settings);
            const OwnedSurface target = bed.Make(200, 120, NV12);
            VideoProcess process(bed.device);
            size_t begin = 0;
            for (int i = kLast; i > kFirst; --i) {
                if (i == kBegin) begin = bed.bed.journal.calls.size();
                ASSERT_EQ(bed.Show(process, *target, kPan, i, isInterlaced), Status::Ok);
            }
            EXPECT_EQ(bed.CountNewSurfaces(begin), 0) << chip.family << (isInterlaced ? ", interlaced" : "");
        }
}

/// Played backwards, each picture looks like a seek. What the library has measured of the video's compression
/// artefacts must still hold then.
TEST(EnhancedVideos, LoseCompressionArtifactsEvenIfPlayedBackwards) {
    for (const sim::Chip& chip : {sim::kChip130, kAdaptingChip}) {
        SCOPED_TRACE(chip.revision);
        EnhancedBed bed(chip, {{"CmMode_ComprArtifRemov", "1"},  // removes compression artefacts
                               {"CmMode_MosquitoNR", "1"},
                               {"CmMode_DeBlock", "1"},
                               {"CmMode_HolisticAdapt", "1"},  // features adapt to what is measured
                               {"CmMode_HolisticAdaptOptions", "7"},
                               {"CmMode_FalseContour", "1"},
                               {"CmMode_Denoise", "1"},
                               {"CmMode_DetailEnhance", "0"}});
        // All pictures of the video are equal, so both directions must lead to the same frame. They are
        // upscaled from a small noisy one.
        const OwnedSurface small = bed.Make(128, 64, NV12);
        uint32_t noise = 1;
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < 64u >> plane; ++y)
                for (std::byte& value : bed.Row(*small, plane, y).first(128)) {
                    noise = noise * 1664525 + 1013904223;
                    value = std::byte(plane == 0 ? 60 + (noise >> 25) : 128);
                }
        for (OwnedSurface& picture : bed.videos[0]) {
            picture = bed.Make(640, 320, NV12);
            ASSERT_EQ(BlitSurface(*picture, *small), Status::Ok);
        }
        const OwnedSurface target = bed.Make(640, 320, NV12), other = bed.Make(640, 320, NV12);
        VideoProcess forwards(bed.device), backwards(bed.device);
        for (int i = 0; i < 6; ++i) {
            ASSERT_EQ(bed.Show(forwards, *target, kPan, i, kProgressive), Status::Ok);
            ASSERT_EQ(bed.Show(backwards, *other, kPan, /*field=*/11 - i, kProgressive), Status::Ok);
        }
        EXPECT_FALSE(bed.BytesOf(*target) == bed.BytesOf(*bed.videos[0][0])) << "not enhanced at all";
        // The first picture was processed before anything was measured, and the denoiser's history keeps some
        // of it.
        EXPECT_TRUE(std::ranges::equal(bed.BytesOf(*target), bed.BytesOf(*other), [](auto one, auto another) {
            return std::abs(int(one) - int(another)) <= 1;
        }));
    }
}

/// After a seek, the denoiser must not blend in the last position, which a paused player would keep showing.
TEST(EnhancedVideos, AreDenoisedEquallyForwardsBackwardsAndInTimeLapse) {
    for (const char* const mode : {"1", "2"}) {  // without and with motion compensation
        EnhancedBed bed(
            sim::kChip130,
            {{"CmMode_Denoise", mode}, {"CmMode_DetailEnhance", "0"}, {"CmMode_DynamicContrast", "0"}});
        const OwnedSurface target = bed.Make(EnhancedBed::kWidth, EnhancedBed::kHeight, NV12);
        constexpr int64_t kElsewhere = 5000 * kFrame;  // a time far from the ten pictures
        const auto show = [&](VideoProcess& process, int i, int64_t start) {
            VideoSurface& picture = *bed.videos[0][static_cast<size_t>(i)];
            BlitParams params{.target = WholeRect(*target), .time = start};
            AddSamples(params, {{start, start + kFrame, &picture, WholeRect(picture), WholeRect(*target)}});
            EXPECT_EQ(process.Blit(*target, params), Status::Ok);
        };
        // Plays ten pictures with this distance in time, seeks to the first one, and returns the last frame
        // before the seek and that after it.
        const auto play = [&](int64_t step, int first) {
            VideoProcess process(bed.device);
            for (int i = first; i < 10; ++i) {
                // As after 3:2 pulldown, pictures last for two and three fields.
                const int64_t start = 1000 * kFrame + i * step + i % 2 * step / 5;
                for (int frame = 0; frame < 2; ++frame) show(process, i, start);  // each in two frames
            }
            const Bytes played = bed.BytesOf(*target);
            show(process, 0, kElsewhere);
            return std::pair(played, bed.BytesOf(*target));
        };
        // What the first picture looks like without any picture before it.
        VideoProcess other(bed.device);
        show(other, 0, kElsewhere);
        const Bytes sought = bed.BytesOf(*target);
        const auto usual = play(kFrame, 1);
        EXPECT_FALSE(usual.first == bed.BytesOf(*bed.videos[0][9])) << "not denoised in mode " << mode;
        EXPECT_TRUE(usual.second == sought) << "old picture after a seek in mode " << mode;
        // Backwards, and in time lapse with 60 times the distance. The first step may count as a seek, so
        // these begin one picture earlier.
        EXPECT_TRUE(play(-kFrame, 0) == usual) << mode;
        EXPECT_TRUE(play(60 * kFrame, 0) == usual) << mode;
    }
}

/// Stabilised and interpolated frames are made of several pictures. A blit that shows only a part of the
/// video must not leave incomplete ones behind.
TEST(EnhancedVideos, LookTheSameAfterACroppedBlit) {
    for (const char* const changed : {"CmMode_CameraShake", "CmMode_FrameRateConv"}) {
        EnhancedBed bed(sim::kChip130, {{changed, "1"},
                                        {"CmMode_ColorVibrance", "1"},
                                        {"CmMode_Denoise", "1"},
                                        {"CmMode_DetailEnhance", "0"},
                                        {"CmMode_DynamicContrast", "0"},
                                        {"CmMode_FleshtoneEnhance", "0"}});
        bed.isAtDoubleRate = changed == std::string_view("CmMode_FrameRateConv");
        const OwnedSurface window = bed.Make(200, 120, XRGB8888), target = bed.Make(200, 120, NV12);
        VideoProcess alone(bed.device), other(bed.device);
        for (int i = kFirst; i < 12; ++i) {
            ASSERT_EQ(bed.Show(alone, *target, kPan, i, kProgressive), Status::Ok);
            const Bytes wanted = bed.BytesOf(*target);
            // The other process first shows a part of each picture in a window.
            ASSERT_EQ(bed.Show(other, *window, kPan, i, kProgressive, SurfaceRect{40, 24, 104, 72}),
                      Status::Ok);
            ASSERT_EQ(bed.Show(other, *target, kPan, i, kProgressive), Status::Ok);
            EXPECT_TRUE(bed.BytesOf(*target) == wanted) << changed << ", picture " << i;
        }
    }
}

/// The video processor also shows each enhanced frame in a window, which must not change the frames after it.
TEST(EnhancedVideos, LookTheSameIfTheirOutputIsAlsoShown) {
    EnhancedBed bed(sim::kChip130, kWithHistory);
    const OwnedSurface window = bed.Make(200, 120, XRGB8888), target = bed.Make(200, 120, NV12);
    VideoProcess alone(bed.device), other(bed.device);
    for (int i = kFirst; i < 8; ++i) {
        ASSERT_EQ(bed.Show(alone, *target, kPan, i, kProgressive), Status::Ok);
        const Bytes wanted = bed.BytesOf(*target);
        // For the second process, the picture is marked as decoded, which must not change the result.
        PictureRecordOf(*bed.videos[0][static_cast<size_t>(i)])[kDecodedByte] = std::byte{1};
        ASSERT_EQ(bed.Show(other, *target, kPan, i, kProgressive), Status::Ok);
        EXPECT_TRUE(bed.BytesOf(*target) == wanted) << "picture " << i;
        // This process also shows its own output in a window.
        BlitParams again{.target = WholeRect(*window)};
        AddSamples(again, {{0, kFrame, target.get(), WholeRect(*target), WholeRect(*window)}});
        ASSERT_EQ(other.Blit(*window, again), Status::Ok);
    }
}

/// The picture after the failure must look as if the video had just begun, or as if nothing had happened.
TEST(EnhancedVideos, ContinueOrRestartAfterAFailedAllocation) {
    EnhancedBed bed(sim::kChip130, kWithHistory);
    const OwnedSurface target = bed.Make(200, 120, NV12);
    constexpr int kRefused = 5;  // the picture during which an allocation fails
    const auto showOn = [&](VideoProcess& process) {
        EXPECT_EQ(bed.Show(process, *target, kPan, kRefused, kProgressive), Status::Ok);
        return bed.BytesOf(*target);
    };
    const auto begin = [&](VideoProcess& process) {
        for (int i = kFirst; i < kRefused; ++i)
            ASSERT_EQ(bed.Show(process, *target, kPan, i, kProgressive), Status::Ok);
    };
    // Both possible results: the next picture of a video, and the first one of a new video.
    VideoProcess steady(bed.device), fresh(bed.device);
    begin(steady);
    const Bytes next = showOn(steady), first = showOn(fresh);
    // Fail at different allocations, until a picture takes fewer than that.
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; nth += 1 + nth / 2) {
        VideoProcess process(bed.device);
        begin(process);
        {
            const FailingHeap heap(nth);
            try {
                bed.Show(process, *target, kPan, kRefused, kProgressive);
            } catch (const std::bad_alloc&) {
            }
            hasFailed = heap.HasFailed();
        }
        const Bytes shown = showOn(process);
        EXPECT_TRUE(shown == next || shown == first) << "allocation " << nth;
    }
}

/// The user's level is so low that it changes nothing. It applies only if the automatic mode is off.
TEST(EnhancedVideos, AreDenoisedAutomaticallyDespiteALowUserLevel) {
    for (const bool isAutomatic : {false, true}) {
        EnhancedBed bed(sim::kChip120, {{"Denoise_DEF", "1"},
                                        {"DenoiseAuto_DEF", isAutomatic ? "1" : "0"},
                                        {"CmMode_DetailEnhance", "0"},
                                        {"CmMode_DynamicContrast", "0"},
                                        {"CmMode_ColorVibrance", "0"},
                                        {"CmMode_FleshtoneEnhance", "0"},
                                        {"CmMode_MosquitoNR", "0"},
                                        {"CmMode_DeBlock", "0"},
                                        {"CmMode_FalseContour", "0"}});
        const OwnedSurface target = bed.Make(EnhancedBed::kWidth, EnhancedBed::kHeight, NV12);
        VideoProcess process(bed.device);
        for (int i = kFirst; i < 10; ++i)
            ASSERT_EQ(bed.Show(process, *target, kPan, i, kProgressive), Status::Ok);
        EXPECT_EQ(bed.BytesOf(*target) != bed.BytesOf(*bed.videos[0][9]), isAutomatic);
    }
}

/// On RGB targets, YUY2 videos aren't enhanced. That must not disturb the same video on an NV12 target.
TEST(EnhancedVideos, LookTheSameInYuy2AfterABlitToRgb) {
    EnhancedBed bed(sim::kChip130, kWithHistory);
    for (OwnedSurface& picture : bed.videos[0]) {
        OwnedSurface packed = bed.Make(EnhancedBed::kWidth, EnhancedBed::kHeight, YUY2);
        ASSERT_EQ(BlitSurface(*packed, *picture), Status::Ok);
        std::swap(packed, picture);
    }
    const OwnedSurface window = bed.Make(200, 120, XRGB8888), target = bed.Make(200, 120, NV12);
    VideoProcess alone(bed.device), other(bed.device);
    for (int i = kFirst; i < 8; ++i) {
        ASSERT_EQ(bed.Show(alone, *target, kPan, i, kProgressive), Status::Ok);
        const Bytes wanted = bed.BytesOf(*target);
        ASSERT_EQ(bed.Show(other, *window, kPan, i, kProgressive), Status::Ok);
        ASSERT_EQ(bed.Show(other, *target, kPan, i, kProgressive), Status::Ok);
        EXPECT_TRUE(bed.BytesOf(*target) == wanted) << "picture " << i;
    }
}

/// Filters that read beyond the picture's edges would change its colour there.
TEST(EnhancedVideos, KeepAUniformColorUpToTheirEdges) {
    for (const auto& [chip, settings, scale] :
         {std::tuple{sim::kChip130, &kWithHistory, 1u}, std::tuple{sim::kChip130, &kWithMeasurements, 1u},
          std::tuple{kAdaptingChip, &kWithMeasurements, 1u}, std::tuple{sim::kChip130, &kEnlarging, 3u}}) {
        EnhancedBed bed(chip, *settings);
        for (const auto& [width, height] :
             {std::pair{161u, 97u}, std::pair{70u, 37u}, std::pair{854u, 48u}}) {
            const OwnedSurface picture = bed.Make(width, height, NV12),
                               target = bed.Make(scale * width, scale * height, NV12);
            constexpr uint32_t kColor = 0xFF78645A;  // alpha, Y, U, V
            ASSERT_EQ(FillSurface(*picture, kColor), Status::Ok);
            VideoProcess process(bed.device);
            for (int64_t time = kFrame; time < 5 * kFrame; time += kFrame) {
                BlitParams params{.target = WholeRect(*target), .time = time};
                AddSamples(params,
                           {{time, time + kFrame, picture.get(), WholeRect(*picture), WholeRect(*target)}});
                ASSERT_EQ(process.Blit(*target, params), Status::Ok);
            }
            // Luma, which comes first in the bytes, may vary by 2.
            const Bytes bytes = bed.BytesOf(*target);
            const auto [least, most] = std::minmax_element(
                bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(scale * scale * width * height));
            EXPECT_LE(std::to_integer<int>(*most) - std::to_integer<int>(*least), 2) << width << " wide";
        }
    }
}

/// A sharpening filter that reads the black bars would brighten the lines next to them.
TEST(EnhancedVideos, ShowNoLinesNextToCroppedBlackBars) {
    constexpr uint32_t kBar = 10, kBlack = 0xFF108080, kGrey = 0xFF968080;  // height; alpha, Y, U, V
    // The first GPU sharpens by compute kernels, the second one by shaders.
    const Settings byKernels{{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "2"}};
    const Settings byShaders{{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "1"}};
    for (const auto& [chip, settings] :
         {std::pair{sim::kChip130, &byKernels}, std::pair{sim::kChip120, &byShaders}}) {
        SCOPED_TRACE(chip.family);
        EnhancedBed bed(chip, *settings);
        const OwnedSurface picture = bed.Make(160, 96, NV12), target = bed.Make(160, 96 - 2 * kBar, NV12);
        ASSERT_EQ(FillSurface(*picture, kBlack), Status::Ok);
        const SurfaceRect video{0, kBar, 160, 96 - kBar};
        ASSERT_EQ(FillSurfaceRect(*picture, video, kGrey), Status::Ok);
        VideoProcess process(bed.device);
        for (int64_t time = kFrame; time < 5 * kFrame; time += kFrame) {
            BlitParams params{.target = WholeRect(*target), .time = time};
            AddSamples(params, {{time, time + kFrame, picture.get(), video, WholeRect(*target)}});
            ASSERT_EQ(process.Blit(*target, params), Status::Ok);
        }
        // All of the target's luma must be nearly equal.
        const Bytes bytes = bed.BytesOf(*target);
        const auto [least, most] =
            std::minmax_element(bytes.begin(), bytes.begin() + ptrdiff_t{160} * (96 - 2 * kBar));
        EXPECT_LE(std::to_integer<int>(*most) - std::to_integer<int>(*least), 2);
    }
}

/// Decoders pad pictures to whole macroblocks. The filter must neither read the padding nor need a cropped
/// copy, which would be seen by more submissions.
TEST(EnhancedVideos, AreSharpenedWithoutACopyIfTheSurfaceIsPadded) {
    constexpr uint32_t kEnd = 90;                // height of the picture without padding
    for (const char* const mode : {"1", "2"}) {  // sharpening by shaders, and by compute kernels
        SCOPED_TRACE(mode);
        EnhancedBed bed(sim::kChip130, {{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", mode}});
        const OwnedSurface target = bed.Make(160, kEnd, NV12);
        // Shows a picture in a surface of this height. Returns the last frame, and its number of submissions.
        const auto show = [&](uint32_t height) {
            const OwnedSurface picture = bed.MakeNv12(160, height);
            // The padding is bright, so that it would show.
            for (uint32_t y = kEnd; y < height; ++y)
                std::ranges::fill(bed.Row(*picture, 0, y), std::byte{250});
            VideoProcess process(bed.device);
            size_t submissions = 0;
            for (int64_t time = kFrame; time < 4 * kFrame; time += kFrame) {
                submissions = bed.bed.journal.submissions.size();
                BlitParams params{.target = WholeRect(*target), .time = time};
                AddSamples(params,
                           {{time, time + kFrame, picture.get(), WholeRect(*target), WholeRect(*target)}});
                EXPECT_EQ(process.Blit(*target, params), Status::Ok);
            }
            submissions = bed.bed.journal.submissions.size() - submissions;
            return std::pair{bed.BytesOf(*target), submissions};
        };
        // Once in a surface that ends with the picture, and once in one with six more lines.
        const auto [unpadded, leastSubmissions] = show(kEnd);
        const auto [padded, submissions] = show(96);
        const auto isNear = [](std::byte a, std::byte b) {
            return std::abs(std::to_integer<int>(a) - std::to_integer<int>(b)) <= 1;
        };
        EXPECT_TRUE(std::ranges::equal(padded, unpadded, isNear));
        EXPECT_LE(submissions, leastSubmissions + 1);
    }
}

TEST(EnhancedVideos, CreateNoSurfacesWhileTheWindowLeavesTheScreen) {
    EnhancedBed bed(sim::kChip130, {{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "2"}});
    const OwnedSurface picture = bed.MakeNv12(160, 96), target = bed.Make(160, 96, NV12);
    VideoProcess process(bed.device);
    const auto& calls = bed.bed.journal.calls;
    size_t begin = 0;
    for (int i = 1; i < 12; ++i) {
        if (i == 4) begin = calls.size();
        // The window moves down by four lines in each frame. Surfaces of the first three don't count.
        const SurfaceRect window{0, static_cast<float>(4 * i), 160, static_cast<float>(96 + 4 * i)};
        BlitParams params{.target = WholeRect(*target), .time = i * kFrame};
        AddSamples(params, {{i * kFrame, (i + 1) * kFrame, picture.get(), WholeRect(*picture), window}});
        ASSERT_EQ(process.Blit(*target, params), Status::Ok);
    }
    EXPECT_EQ(bed.bed.journal.Count(sim::Callback::CreateResource, begin), 0u);
}

TEST(EnhancedVideos, KeepAUniformColorUpToTheEdgesOfRgbTargets) {
    const Settings denoising{{"CmMode_Denoise", "1"}};
    for (const bool isInterlaced : {false, true}) {
        EnhancedBed bed(sim::kChip110, isInterlaced ? denoising : kEnlarging);
        // The picture's fields have an odd number of chroma lines.
        const OwnedSurface picture = bed.Make(102, 50, NV12), target = bed.Make(261, 123, XRGB8888);
        ASSERT_EQ(FillSurface(*picture, 0xFF78645A), Status::Ok);  // alpha, Y, U, V
        VideoProcess process(bed.device);
        for (int64_t time = 2 * kFrame; time < 9 * kFrame; time += kFrame) {
            BlitParams params{.target = WholeRect(*target),
                              .time = time,
                              .wantedDeinterlacer = isInterlaced ? DeintMode::FiveFields : DeintMode::None};
            std::vector<BlitSample> samples;
            for (const int64_t start : {time - kFrame, time, time + kFrame}) {
                samples.push_back(
                    {start, start + kFrame, picture.get(), WholeRect(*picture), WholeRect(*target)});
                if (isInterlaced) samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
            }
            AddSamples(params, samples, /*futureSamples=*/1);
            ASSERT_EQ(process.Blit(*target, params), Status::Ok);
        }
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 0; y < 123; ++y)
            for (uint32_t i = 0; i < 4 * 261; ++i) {
                if (i % 4 == 3) continue;  // alpha
                // All pixels must have the colour of pixel 100 in the middle line.
                ASSERT_NEAR(std::to_integer<int>(bed.Row(*target, 0, y)[i]),
                            std::to_integer<int>(bed.Row(*target, 0, 60)[4 * 100 + i % 4]), 2)
                    << (isInterlaced ? "interlaced, " : "") << i / 4 << ", " << y;
            }
    }
}

}  // namespace
}  // namespace mmd::improved_films_test
