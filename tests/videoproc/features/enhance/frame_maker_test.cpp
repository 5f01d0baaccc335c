#include "videoproc/features/enhance/fields/frame_maker.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <utility>

#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/device_services.h"
#include "support/tweak_tool.h"
#include "videoproc/blit/playback_watch.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/film_bed.h"
#include "videoproc/features/feature_settings.h"

namespace mmd::frame_maker_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures
constexpr float kIdentical = 99;                    // `Psnr` of equal pictures, in dB

// `FrameMaker` makes a progressive frame of each picture, before any other feature runs: it deinterlaces the
// picture or restores the film that its fields carry, and may denoise or enhance it. `Process` replaces a
// picture by its frame.
//
// `BlitParams::wantedDeinterlacer` is what the application has chosen: with any mode but `None`, each call
// shows a single field. `FrameSettings::deinterlacing` is the mode by which the field then becomes a frame.

/// How long a frame and a field are shown, in units of 100 ns.
constexpr int64_t kFrame = 333'667, kField = kFrame / 2;

/// An interlaced film as a video processor gets it: each call has the previous, the current and the next
/// picture.
struct StreamBed : FilmBed {
    using FilmBed::FilmBed;

    /// The parameters of a call that shows the first or the second field of a picture. Pictures have to come
    /// in order, as only the newest three are kept.
    BlitParams Around(int picture, bool isSecond) {
        while (next_ < picture + 2) {
            std::ranges::rotate(pictures_, pictures_.begin() + 1);
            pictures_.back() = isVideo ? Pan({2 * next_, 2 * next_ + 1}) : Pair(next_);
            ++next_;
        }
        BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
        // The pictures before, at and after the shown one. The first picture has none before it.
        std::vector<BlitSample> samples;
        for (int i = 0; i < 3; ++i) {
            VideoSurface* const surface = pictures_[static_cast<size_t>(i)].get();
            if (!surface) continue;
            const int64_t start = (picture - 1 + i) * kFrame;
            samples.push_back({start, start + kFrame, surface, WholeRect(*surface), WholeRect(*surface)});
            samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
        }
        params.time = picture * kFrame + (isSecond ? kField : 0);
        AddSamples(params, samples, /*futureSamples=*/1);
        return params;
    }

    bool isVideo = false;  ///< video from an interlaced camera instead of film: each field shows another time

private:
    std::array<OwnedSurface, 3> pictures_;
    int next_ = 0;  ///< index of the next picture that is drawn
};

/// The parameters of a call that shows the progressive frame with this index.
BlitParams ParamsFor(VideoSurface& frame, int index) {
    BlitParams params;
    AddSamples(params, {{index * kFrame, (index + 1) * kFrame, &frame}});
    return params;
}

TEST(Deinterlacing, RestoresFilmPicturesOnceThePulldownIsFound) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    // Fields of film are woven to the original pictures (`removesPulldown`), and the kind of film is reported
    // (`finds24`). Until it's found, the mode `MA2` makes the frames.
    const FrameSettings settings{.deinterlacing = DeintMode::MA2, .removesPulldown = true, .finds24 = true};
    constexpr int kFound = 130;  // the field by which the pulldown must be found: it takes over 100
    int equal = 0;               // frames that are the original film picture
    std::optional<FilmCadence> last;
    for (int field = 2; field < 140;
         ++field) {  // from the second picture on, as the first has none before it
        const BlitParams params = bed.Around(field / 2, field % 2 != 0);
        // The call shows the right field, and has all neighbours that the application's mode needs.
        ASSERT_EQ(params.showsOddField, field % 2 != 0);
        ASSERT_EQ(params.deinterlacer, DeintMode::FiveFields);
        // Each field becomes a frame, by deinterlacing until the pulldown is found.
        VideoSurface* picture = params.Current().surface;
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        EXPECT_NE(picture, params.Current().surface);
        if (field < kFound) continue;
        const int film = FilmPictureOf(field);
        equal += bed.Psnr(*picture, *bed.Pan({film, film})) == kIdentical ? 1 : 0;
        ASSERT_TRUE(stage.Pulldown());
        EXPECT_EQ(stage.Pulldown()->kind, FilmCadence::Kind::Film24);
        // The position in the cycle of five fields goes on by one.
        EXPECT_EQ(stage.Pulldown()->phase, last ? last->phase % 5 + 1 : stage.Pulldown()->phase);
        last = stage.Pulldown();
    }
    EXPECT_EQ(equal, 10);  // all fields from `kFound` on
    // After a seek backwards, detection restarts. The last picture's first field comes again, with the start
    // times of ten pictures before.
    const BlitParams params = bed.Around(69, /*isSecond=*/false);
    BlitParams early = params;
    for (BlitSample& sample : early.pictures) sample.start -= 10 * kFrame;
    VideoSurface* picture = early.Current().surface;
    EXPECT_EQ(stage.Process(picture, early, settings), Status::Ok);
    EXPECT_FALSE(stage.Pulldown());
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(Deinterlacing, DrawsIdenticalFramesToSeveralTargets) {
    for (const DeintMode mode : {DeintMode::MA2, DeintMode::FiveFields}) {
        StreamBed bed(sim::kChip130);
        FrameMaker once(bed.device), twice(bed.device);
        const FrameSettings settings{.deinterlacing = mode,
                                     .removesPulldown = true,
                                     .finds24 = true,
                                     .denoise = {.isOn = true, .level = 0.5f}};
        // `once` draws each field for one target, `twice` for two. Both must also find the pulldown, which
        // takes over 100 fields.
        for (int field = 2; field < 115; ++field) {
            BlitParams params = bed.Around(field / 2, field % 2 != 0);
            VideoSurface* wanted = params.Current().surface;
            ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
            for (int target = 0; target < 2; ++target) {
                VideoSurface* picture = params.Current().surface;
                params.playback.isRepeated = target > 0;
                ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
                ASSERT_EQ(bed.Psnr(*picture, *wanted), kIdentical)
                    << "field " << field << ", target " << target;
            }
        }
        EXPECT_TRUE(once.Pulldown());
        // The same for progressive frames of another video, of which the first one has no history and isn't
        // denoised.
        constexpr int kStart = 200;  // later than all fields above
        for (int i = 0; i < 6; ++i) {
            const OwnedSurface frame = bed.Pan({i, i});
            BlitParams params = ParamsFor(*frame, kStart + i);
            VideoSurface* wanted = frame.get();
            ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
            EXPECT_EQ(wanted != frame.get(), i > 0);
            for (int target = 0; target < 3; ++target) {
                VideoSurface* picture = frame.get();
                params.playback.isRepeated = target > 0;
                ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
                ASSERT_EQ(bed.Psnr(*picture, *wanted), kIdentical)
                    << "picture " << i << ", target " << target;
            }
        }
    }
}

/// The program that denoises, sharpens and adjusts contrast shows each picture when the next one arrives. A
/// picture that is drawn again, for another target, isn't the next one.
TEST(CombinedDenoiseSharpenContrast, DelaysVideoByOnePictureOnEveryTarget) {
    StreamBed bed(sim::kChip130);
    FrameMaker once(bed.device), twice(bed.device);
    const FrameSettings settings{.enhancer = {.hasContrast = true,
                                              .noiseLevel = 0.5f,
                                              .detailLevel = 0.5f,
                                              .table = {.maker = ContrastTableSettings::Maker::CurveKernel}}};
    for (int i = 1; i < 8; ++i) {
        const OwnedSurface frame = bed.Pan({i, i});
        BlitParams params = ParamsFor(*frame, i);
        VideoSurface* wanted = frame.get();
        ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
        for (int target = 0; target < 3; ++target) {
            VideoSurface* picture = frame.get();
            params.playback.isRepeated = target > 0;  // the last picture again
            ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
            EXPECT_EQ(bed.Psnr(*picture, *wanted), kIdentical) << "picture " << i << ", target " << target;
        }
    }
}

/// Combined enhancement usually delays the video by one picture. After a seek, or if an application draws
/// thumbnails with a player for each, there would be a picture from another place.
TEST(CombinedDenoiseSharpenContrast, ShowsTheNewPictureRightAfterASeek) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    PlaybackWatch watch;  // finds seeks by the timestamps and the surfaces
    // Position in the film, and timestamp, in frames: usual playback, three seeks, and two thumbnails. These
    // come from other positions, but have the time 0, as each has a player of its own.
    for (const auto& [place, time] :
         {std::pair{1, 1}, {2, 2}, {3, 3}, {100, 100}, {200, 200}, {300, 300}, {50, 0}, {80, 0}}) {
        const OwnedSurface frame = bed.Pan({place, place});  // is destroyed with its player
        BlitParams params = ParamsFor(*frame, time);
        params.playback = watch.Follow(params);
        VideoSurface* picture = frame.get();
        ASSERT_EQ(stage.Process(picture, params, {.enhancer = {.noiseLevel = 0.5f}}), Status::Ok);
        if (place <= 3) continue;  // usual playback, which is delayed
        EXPECT_EQ(bed.Psnr(*picture, *frame), kIdentical) << "position " << place;
    }
}

/// Neither seeks nor backward playback may change the brightness.
TEST(CombinedDenoiseSharpenContrast, ContrastStaysConstantAfterSeeksWithinAScene) {
    FeatureBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    const FrameSettings settings{
        .enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}}};
    const OwnedSurface video = bed.MakeLowContrast(90, 150);  // of low contrast
    constexpr int kPlayed = 8;                                // frames before the first seek
    std::vector<int> last;                                    // the new luma for each luma
    // Plays eight frames, seeks to frame 100, plays backwards from 101 to 97, and forwards again.
    for (const int frame : {1, 2, 3, 4, 5, 6, 7, 8, 100, 101, 99, 98, 97, 98}) {
        BlitParams params = ParamsFor(*video, frame);
        VideoSurface* picture = video.get();
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        const auto curve = bed.CurveOf(*picture, *video);
        const std::vector<int> now(curve.begin(), curve.end());
        if (frame > kPlayed) {
            // The range from 90 to 150, which is 60 wide, stays enlarged, by more than rounding could.
            EXPECT_GT(now[150] - now[90], 64) << "frame " << frame;
            for (const size_t luma : {90u, 120u, 150u})
                EXPECT_NEAR(now[luma], last[luma], 1) << "frame " << frame;
        }
        last = now;
    }
}

TEST(CombinedDenoiseSharpenContrast, ShowsTheOriginalFrameIfAnAllocationFails) {
    FeatureBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    const FrameSettings settings{
        .enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}}};
    // Without memory, `Process` leaves the application's own surface in `picture`.
    for (int i = 1; i < 4; ++i) {
        const OwnedSurface frame = bed.MakeLowContrast(90, 150);
        BlitParams params = ParamsFor(*frame, i);
        VideoSurface* picture = frame.get();
        const bool lacksMemory = i == 1;
        if (lacksMemory) bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(stage.Process(picture, params, settings), Status::Ok) << "frame " << i;
        EXPECT_EQ(picture == frame.get(), lacksMemory) << "frame " << i;
    }
}

TEST(CombinedDenoiseSharpenContrast, ShowsTheDeinterlacedFieldIfAnAllocationFails) {
    StreamBed bed(sim::kChip130);
    // `plain` only deinterlaces. `stage` does so for the first field, and then also enhances.
    FrameMaker stage(bed.device), plain(bed.device);
    FrameSettings settings{.deinterlacing = DeintMode::Bob};
    constexpr int kWithoutMemory = 3;  // the first field with enhancement
    for (int field = 2; field < 6; ++field) {
        const BlitParams params = bed.Around(field / 2, field % 2 != 0);
        VideoSurface *picture = params.Current().surface, *wanted = picture;
        ASSERT_EQ(plain.Process(wanted, params, {.deinterlacing = DeintMode::Bob}), Status::Ok);
        if (field == kWithoutMemory) bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(stage.Process(picture, params, settings), Status::Ok) << "field " << field;
        // Enhancement fails in the field without memory, which is only deinterlaced, like those before.
        if (field <= kWithoutMemory) {
            EXPECT_EQ(bed.Psnr(*picture, *wanted), kIdentical) << "field " << field;
        }
        settings.enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}};
    }
    EXPECT_FALSE(bed.bed.faults.TakeFailure(sim::Callback::CreateResource)) << "no allocation has failed";
}

/// The program for contrast and detail also reduces noise, so the denoiser keeps no history while that runs.
/// Afterwards, its first picture has none to compare with, and is shown as it is.
TEST(Denoising, StartsWithoutHistoryAfterAnotherFilterHasReplacedIt) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    constexpr int kCombined = 3;  // the picture with which combined enhancement begins
    constexpr int kRestart = 5;   // the picture with which denoising begins again
    for (int i = 1; i < 8; ++i) {
        FrameSettings settings{.denoise = {.isOn = true, .level = 0.5f}};
        if (i >= kCombined && i < kRestart) settings.enhancer.detailLevel = 0.5f;
        const OwnedSurface frame = bed.Pan({i, i});
        BlitParams params = ParamsFor(*frame, i);
        VideoSurface* picture = frame.get();
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        // A picture that stays as it is keeps its surface.
        EXPECT_EQ(picture == frame.get(), i == 1 || i == kRestart) << "picture " << i;
    }
}

/// If deinterlacing is off, the single fields aren't denoised, so the program for contrast, detail and noise
/// has to do that as for progressive video.
TEST(Denoising, StaysOnForInterlacedVideoWhileDeinterlacingIsOff) {
    // The first three settings switch deinterlacing off. By the last one, denoising may only run in the
    // program that also sharpens and adjusts contrast (bit 4).
    StreamBed bed(sim::HostDescription{.settings = {{"DI_METHOD", "0"},
                                                    {"DeintAutoDetect_DEF", "0"},
                                                    {"DeintMethod_DEF", "0"},
                                                    {"CmSupp_Denoise", "4"}}});
    const StreamDescriptor streams{.main = {640, 360, SurfaceFormat::NV12}, .streamCount = 1};
    QualityOf(bed.device).SetStreamInfoDX9(bed.device, streams);
    const FeatureSettings features(bed.device);
    ASSERT_EQ(FindDeinterlacing(features), DeintMode::None);
    BlitParams params = bed.Around(1, /*isSecond=*/false);
    ASSERT_TRUE(params.ShowsField());
    // The strength for interlaced video must be that for progressive video.
    const float interlaced = ReadFrameSettings(features, bed.device, params).enhancer.noiseLevel;
    params.deinterlacer = DeintMode::None;
    EXPECT_GT(interlaced, 0);
    EXPECT_EQ(interlaced, ReadFrameSettings(features, bed.device, params).enhancer.noiseLevel);
}

/// The edge-adaptive mode interpolates missing lines along edges. To compare, developers can switch that off.
TEST(Deinterlacing, DeveloperSettingReplacesEdgeAdaptiveModeByBob) {
    TweakTool tool;
    constexpr uint32_t kFiveFieldsBit = 64;
    tool.Set(0, "DeinterlaceMethod", kFiveFieldsBit);                      // allows all modes
    tool.Set(1, "LinesForEdges", 1);                                       // `Bob` replaces `EdgeAdaptive`
    StreamBed bed(sim::HostDescription{.settings = {{"TPActive", "1"}}});  // the tool's values count
    BlitParams params = bed.Around(1, /*isSecond=*/false);
    for (const auto& [chosen, wanted] : {std::pair{DeintMode::FiveFields, DeintMode::FiveFields},
                                         {DeintMode::EdgeAdaptive, DeintMode::Bob},
                                         {DeintMode::MA2, DeintMode::MA2}}) {
        params.deinterlacer = chosen;
        EXPECT_EQ(ReadFrameSettings(FeatureSettings(bed.device), bed.device, params).deinterlacing, wanted)
            << "mode " << static_cast<int>(chosen);
    }
}

TEST(Denoising, ShowsTheNoiseLevelInDebugTextOnlyWhileItIsMeasured) {
    for (const char* const adapts : {"0", "1"}) {  // whether the denoiser measures the noise and adapts to it
        // Denoising is on. The second setting lets features measure what a video needs, and the third one has
        // a bit for each feature that does.
        StreamBed bed(sim::HostDescription{.chip = sim::kChip120,
                                           .settings = {{"CmMode_Denoise", "1"},
                                                        {"CmMode_HolisticAdapt", adapts},
                                                        {"CmMode_HolisticAdaptOptions", "7"}}});
        const StreamDescriptor streams{.main = {640, 360, SurfaceFormat::NV12}, .streamCount = 1};
        QualityOf(bed.device).SetStreamInfoDX9(bed.device, streams);
        const FrameSettings settings =
            ReadFrameSettings(FeatureSettings(bed.device), bed.device, bed.Around(1, /*isSecond=*/false));
        EXPECT_TRUE(settings.denoise.isOn);
        EXPECT_EQ(settings.showsNoise, adapts[0] == '1');
    }
}

TEST(Deinterlacing, ShowsTheChosenFieldOfEachVideoFormatOnEachGpu) {
    constexpr uint8_t kDark = 40, kBright = 200, kGrey = 128;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::YUY2, SurfaceFormat::P010}) {
            SCOPED_TRACE(testing::Message() << "GPU " << chip.family << ", format " << int(format));
            PictureBed bed(chip);
            FrameMaker stage(bed.device);
            // Of 17 lines of chroma, the last one belongs to no pair of fields.
            constexpr uint32_t kLines = 34;
            const OwnedSurface surface = bed.Make(64, kLines, format);
            const bool hasChromaPlane = format != SurfaceFormat::YUY2;
            for (uint32_t y = 0; hasChromaPlane && y < kLines / 2; ++y)
                std::ranges::fill(bed.Row(*surface, kChromaPlane, y), std::byte{kGrey});
            // The even field is dark, the odd one, which is shown, is bright.
            for (uint32_t y = 0; y < kLines; ++y)
                std::ranges::fill(bed.Row(*surface, kLumaPlane, y),
                                  y % 2 == 0 ? std::byte{kDark} : std::byte{kBright});
            BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
            BlitSample sample{0, kFrame, surface.get(), WholeRect(*surface), WholeRect(*surface)};
            sample.format.fields = HostSampleFormat::OddFieldFirst;
            AddSamples(params, {sample});
            VideoSurface* picture = surface.get();
            EXPECT_EQ(stage.Process(picture, params,
                                    {.deinterlacing = DeintMode::FiveFields, .removesPulldown = true}),
                      Status::Ok);
            // The lines of the dark field are replaced by bright ones, too.
            for (const uint32_t row : {0u, 9u, kLines - 1})
                EXPECT_EQ(bed.At(*picture, kLumaPlane, 21, row), kBright);
            if (hasChromaPlane) {
                EXPECT_EQ(bed.At(*picture, kChromaPlane, 21, kLines / 2 - 1), kGrey);
            }
            EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
        }
    }
}

/// The lines of the second field lie half a line lower. If that isn't considered, static scenes shake.
TEST(Deinterlacing, DoesNotMakeStaticScenesBobUpAndDown) {
    constexpr uint32_t kLines = 64,
                       kEdge = 2;  // lines at the top and the bottom have no neighbour to interpolate with
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format :
             {SurfaceFormat::NV12, SurfaceFormat::YUY2, SurfaceFormat::P010, SurfaceFormat::XRGB8888}) {
            // The picture has horizontal waves, so that a shift by half a line would change all values.
            PictureBed bed(chip);
            const OwnedSurface surface = bed.Make(64, kLines, format);
            const size_t planes = format == SurfaceFormat::NV12 || format == SurfaceFormat::P010 ? 2 : 1;
            for (size_t plane = 0; plane < planes; ++plane)
                for (uint32_t y = 0; y < kLines >> plane; ++y)
                    std::ranges::fill(bed.Row(*surface, plane, y),
                                      PictureBed::Sample(0, 0, static_cast<float>(y)));
            for (const auto fields : {HostSampleFormat::EvenFieldFirst, HostSampleFormat::OddFieldFirst}) {
                SCOPED_TRACE(testing::Message() << "GPU " << chip.family << ", format " << int(format)
                                                << ", field order " << int(fields));
                BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
                BlitSample sample{0, kFrame, surface.get(), WholeRect(*surface), WholeRect(*surface)};
                sample.format.fields = fields;
                AddSamples(params, {sample});
                // `Bob` makes a frame of a single field. Its waves must be where the whole picture has them.
                FrameMaker stage(bed.device);
                VideoSurface* picture = surface.get();
                ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = DeintMode::Bob}), Status::Ok);
                for (size_t plane = 0; plane < planes; ++plane)
                    for (uint32_t y = kEdge; y < (kLines >> plane) - kEdge; ++y)
                        ASSERT_NEAR(bed.At(*picture, plane, 21, y), bed.At(*surface, plane, 21, y), 1)
                            << "plane " << plane << ", line " << y;
            }
        }
}

/// Television signals carry data in the first lines, which players crop.
TEST(Deinterlacing, DoesNotBlendCroppedLinesIntoThePicture) {
    constexpr uint32_t kLines = 64;
    constexpr int kVisible = 100, kCropped = 235;  // luma and chroma
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t cut : {3u, 8u})  // lines at the top and at the bottom
            for (const auto fields : {HostSampleFormat::EvenFieldFirst, HostSampleFormat::OddFieldFirst}) {
                SCOPED_TRACE(testing::Message() << "GPU " << chip.family << ", " << cut
                                                << " lines cropped, field order " << int(fields));
                PictureBed bed(chip);
                const OwnedSurface surface = bed.Make(64, kLines, SurfaceFormat::NV12);
                // Whether a line shows any part of the visible lines. A line of chroma is for two of luma.
                const auto isVisible = [&](uint32_t plane, uint32_t y) {
                    return (y + 1) << plane > cut && y << plane < kLines - cut;
                };
                for (uint32_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kLines >> plane; ++y)
                        std::ranges::fill(bed.Row(*surface, plane, y),
                                          std::byte(isVisible(plane, y) ? kVisible : kCropped));
                BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
                const SurfaceRect part{0, static_cast<float>(cut), 64, static_cast<float>(kLines - cut)};
                BlitSample sample{0, kFrame, surface.get(), part, part};
                sample.format.fields = fields;
                AddSamples(params, {sample});
                FrameMaker stage(bed.device);
                VideoSurface* picture = surface.get();
                ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = DeintMode::Bob}), Status::Ok);
                for (uint32_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kLines >> plane; ++y)
                        if (isVisible(plane, y)) {
                            EXPECT_EQ(bed.At(*picture, plane, 21, y), kVisible)
                                << "plane " << plane << ", line " << y;
                        }
            }
}

/// Videos may be edited from recordings with different field orders.
TEST(Deinterlacing, KeepsStaticScenesCompleteWhereTheFieldOrderChanges) {
    using enum HostSampleFormat;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields})
            for (const int first :
                 {0, 1})  // the field order of the first picture; the second one has the other
                for (int field = 0; field < 4; ++field) {
                    // A static scene with fine texture, which all modes restore from neighbouring fields. The
                    // first two pictures are shown, each by both of its fields.
                    StreamBed bed(chip);
                    bed.isVideo = true;
                    bed.speed = 0;
                    bed.grain = 80;
                    FrameMaker stage(bed.device);
                    BlitParams params = bed.Around(field / 2, field % 2 != 0);
                    for (size_t i = 0; i < params.pictures.size(); ++i)
                        params.pictures[i].format.fields =
                            (i + size_t(first)) % 2 == 0 ? EvenFieldFirst : OddFieldFirst;
                    VideoSurface* picture = params.Current().surface;
                    ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = mode}), Status::Ok);
                    EXPECT_EQ(bed.Psnr(*picture, *params.Current().surface), kIdentical)
                        << "GPU " << chip.family << ", mode " << int(mode) << ", first order " << first
                        << ", field " << field;
                }
}

/// Thin horizontal lines are in one field only. If the viewer returns to the first picture and pauses there,
/// such lines must be visible, though there are no earlier fields.
TEST(Deinterlacing, ShowsAllLinesOfStaticScenesFromTheFirstPictureOn) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields}) {
            // A static scene with fine texture. The first call must restore it by the later fields.
            StreamBed bed(chip);
            bed.isVideo = true;
            bed.speed = 0;
            bed.grain = 80;
            FrameMaker stage(bed.device);
            const BlitParams params = bed.Around(0, /*isSecond=*/false);
            VideoSurface* picture = params.Current().surface;
            ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = mode}), Status::Ok);
            EXPECT_EQ(bed.Psnr(*picture, *params.Current().surface), kIdentical)
                << "GPU " << chip.family << ", mode " << static_cast<int>(mode);
        }
}

/// Players reuse a few surfaces. If they skip pictures or seek without correct times, a surface that was
/// shown or analysed before may come where the next picture is expected.
TEST(Deinterlacing, ShowsTheNewPictureWhenPlayersReuseItsSurface) {
    constexpr int kSeek = 30;  // the picture before which the player seeks
    struct Player {
        size_t surfaces;   ///< that it decodes into by turns
        int pastPictures;  ///< pictures before the present one that it passes to the video processor
        int step;          ///< 1: it shows each picture; 2: every second one
        int leap;          ///< pictures that it seeks ahead, while timestamps go on as if it hadn't
    };
    for (const auto& [surfaces, pastPictures, step, leap] :
         {Player{2, 0, 2, 0}, Player{3, 1, 4, 0}, Player{4, 1, 1, 100}}) {
        FieldBed bed(sim::kChip130);
        FrameMaker stage(bed.device);
        struct Decoded {
            OwnedSurface surface;
            int picture = -1;  ///< that the surface holds
        };
        std::vector<Decoded> pool(surfaces);
        for (Decoded& decoded : pool) decoded.surface = bed.Make(64, 32, SurfaceFormat::NV12);
        const auto lumaOf = [](int field) { return 20 + 30 * (field % 7); };  // differs between close fields
        for (int shown = 2; shown < 50; shown += step)  // from the first picture with two past ones on
            for (const bool isSecond : {false, true}) {
                // Decodes the past pictures, the shown one and the next one, as far as their surfaces don't
                // hold them already.
                const int leapt = shown < kSeek ? 0 : leap;
                BlitParams params{.time = shown * kFrame + (isSecond ? kField : 0),
                                  .wantedDeinterlacer = DeintMode::FiveFields};
                std::vector<BlitSample> samples;
                for (int at = shown - pastPictures; at <= shown + 1; ++at) {
                    auto& [surface, picture] = pool[static_cast<size_t>(at) % surfaces];
                    const bool isHeld = std::exchange(picture, at + leapt) == at + leapt;
                    if (!isHeld) {
                        surface->MarkWritten();
                        for (uint32_t y = 0; y < 32; ++y)
                            std::ranges::fill(bed.Row(*surface, kLumaPlane, y),
                                              std::byte(lumaOf(2 * picture + int(y % 2))));
                    }
                    samples.push_back({at * kFrame, (at + 1) * kFrame, surface.get()});
                    samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
                }
                AddSamples(params, samples, /*futureSamples=*/1);
                VideoSurface* picture = params.Current().surface;
                ASSERT_EQ(stage.Process(picture, params,
                                        {.deinterlacing = DeintMode::Bob, .denoise = {.isOn = true}}),
                          Status::Ok);
                EXPECT_EQ(bed.At(*picture, kLumaPlane, 20, 16), lumaOf(2 * (shown + leapt) + isSecond))
                    << surfaces << " surfaces, picture " << shown << (isSecond ? ", second field" : "");
            }
    }
}

/// Moving stripes sometimes have the same brightness as before by chance, which looks as if nothing moved.
/// The deinterlacer avoids dots there by the motion of earlier fields, but has none of these after a seek.
TEST(Deinterlacing, LeavesNoDotsInMovingScenesAfterSeeks) {
    constexpr int kDot = 30;  // smallest error of luma that is a visible dot
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields}) {
            StreamBed bed(chip);
            bed.isVideo = true;
            bed.speed = 12;
            FrameMaker stage(bed.device);
            for (int field = 0; field < 8; ++field) {
                BlitParams params = bed.Around(field / 2, field % 2 != 0);
                // Before each field, the player seeks by 100 pictures.
                for (BlitSample& sample : params.pictures) sample.start += 100 * field * kFrame;
                VideoSurface* picture = params.Current().surface;
                ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = mode}), Status::Ok);
                // Compares the frame with a progressive one of the same time.
                const std::vector<std::byte> shown = bed.BytesOf(*picture, kLumaPlane),
                                             wanted = bed.BytesOf(*bed.Pan({field, field}), kLumaPlane);
                size_t dots = 0;
                for (size_t i = 0; i < shown.size(); ++i) {
                    const int error = std::to_integer<int>(shown[i]) - std::to_integer<int>(wanted[i]);
                    dots += std::abs(error) > kDot ? 1 : 0;
                }
                EXPECT_EQ(dots, 0) << "GPU " << chip.family << ", mode " << static_cast<int>(mode)
                                   << ", field " << field;
            }
        }
}

TEST(PulldownDetection, FindsFilmInProgressiveVideoWithRepeatedFrames) {
    constexpr int64_t kSixtieth = 166'667, kTwentyFifth = 400'000;  // of a second, in units of 100 ns
    FilmBed bed(sim::kChip130);
    FrameCadence cadence(bed.device);
    constexpr int kFewestFrames = 90;  // before film counts as found
    std::optional<FilmCadence> film;
    // 60 frames a second, which repeat 24 pictures. Their phase in the cycle of five goes on by one.
    for (int i = 0; i < 120; ++i) {
        const int picture = FilmPictureOf(i);
        const OwnedSurface frame = bed.Pan({picture, picture});
        const auto found = cadence.Detect(*frame, kSixtieth, {.finds24 = true});
        EXPECT_TRUE(!film || !found || found->phase == film->phase % 5 + 1);
        film = found;
        EXPECT_FALSE(i < kFewestFrames && film);
    }
    ASSERT_TRUE(film);
    EXPECT_EQ(film->kind, FilmCadence::Kind::Film24);
    // At 25 pictures a second, without repetitions, there is no pulldown.
    cadence.Restart();
    for (int i = 0; i < 120; i += 7)  // each picture differs from the last one
        EXPECT_FALSE(cadence.Detect(*bed.Pan({i, i}), kTwentyFifth, {.finds24 = true}));
}

}  // namespace
}  // namespace mmd::frame_maker_test
