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

constexpr int64_t kFrame = 333'667, kField = kFrame / 2;  // in units of 100 ns

/// An interlaced stream as a video processor gets it, with the previous, the current and the next picture.
struct StreamBed : FilmBed {
    using FilmBed::FilmBed;

    BlitParams Around(int picture, bool isSecond) {
        while (next_ < picture + 2) {
            std::ranges::rotate(pictures_, pictures_.begin() + 1);
            pictures_.back() = isVideo ? Pan({2 * next_, 2 * next_ + 1}) : Pair(next_);
            ++next_;
        }
        BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
        std::vector<BlitSample> samples;
        for (int i = 0; i < 3; ++i) {
            VideoSurface* const surface = pictures_[static_cast<size_t>(i)].get();
            if (!surface) continue;
            const int64_t start = (picture - 1 + i) * kFrame;
            samples.push_back({start, start + kFrame, surface, WholeRect(*surface), WholeRect(*surface)});
            samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
        }
        params.time = picture * kFrame + (isSecond ? kField : 0);
        AddSamples(params, samples, 1);
        return params;
    }

    bool isVideo = false;  ///< interlaced video instead of film: each field shows a time of its own

private:
    std::array<OwnedSurface, 3> pictures_;
    int next_ = 0;
};

TEST(FrameMaker, DeinterlacesUntilItKnowsTheFilm) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    const FrameSettings settings{.deinterlacing = DeintMode::MA2, .removesPulldown = true, .finds24 = true};
    int equal = 0;
    std::optional<FilmCadence> last;
    for (int field = 2; field < 140; ++field) {
        const BlitParams params = bed.Around(field / 2, field % 2 != 0);
        ASSERT_EQ(params.showsOddField, field % 2 != 0);
        ASSERT_EQ(params.deinterlacer, DeintMode::FiveFields);
        VideoSurface* picture = params.Current().surface;
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        EXPECT_NE(picture, params.Current().surface);
        if (field < 130) continue;
        const int film = FilmPictureOf(field);
        equal += bed.Likeness(*picture, *bed.Pan({film, film})) == 99 ? 1 : 0;
        ASSERT_TRUE(stage.Pulldown());
        EXPECT_EQ(stage.Pulldown()->kind, FilmCadence::Kind::Film24);
        EXPECT_EQ(stage.Pulldown()->phase, last ? last->phase % 5 + 1 : stage.Pulldown()->phase);
        last = stage.Pulldown();
    }
    EXPECT_EQ(equal, 10);
    // After a seek backwards, detection restarts.
    const BlitParams params = bed.Around(69, false);
    BlitParams early = params;
    for (BlitSample& sample : early.pictures) sample.start -= 10 * kFrame;
    VideoSurface* picture = early.Current().surface;
    EXPECT_EQ(stage.Process(picture, early, settings), Status::Ok);
    EXPECT_FALSE(stage.Pulldown());
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(FrameMaker, ShowsTheSameOnASecondTarget) {
    for (const DeintMode mode : {DeintMode::MA2, DeintMode::FiveFields}) {
        StreamBed bed(sim::kChip130);
        FrameMaker once(bed.device), twice(bed.device);
        const FrameSettings settings{.deinterlacing = mode,
                                     .removesPulldown = true,
                                     .finds24 = true,
                                     .denoise = {.isOn = true, .level = 0.5f}};
        for (int field = 2; field < 115; ++field) {
            BlitParams params = bed.Around(field / 2, field % 2 != 0);
            VideoSurface* wanted = params.Current().surface;
            ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
            for (int target = 0; target < 2; ++target) {
                VideoSurface* picture = params.Current().surface;
                params.playback.isRepeated = target > 0;
                ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
                ASSERT_EQ(bed.Likeness(*picture, *wanted), 99) << field << " on " << target;
            }
        }
        EXPECT_TRUE(once.Pulldown());
        // The same for progressive frames.
        for (int i = 0; i < 6; ++i) {
            const OwnedSurface frame = bed.Pan({i, i});
            BlitParams params;
            AddSamples(params, {{(200 + i) * kFrame, (201 + i) * kFrame, frame.get()}});
            VideoSurface* wanted = frame.get();
            ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
            EXPECT_EQ(wanted != frame.get(), i > 0);
            for (int target = 0; target < 3; ++target) {
                VideoSurface* picture = frame.get();
                params.playback.isRepeated = target > 0;
                ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
                ASSERT_EQ(bed.Likeness(*picture, *wanted), 99) << i << " on " << target;
            }
        }
    }
}

/// The contrast program shows each picture when the next one arrives.
TEST(FrameMaker, StaysOnePictureLateOnASecondTarget) {
    StreamBed bed(sim::kChip130);
    FrameMaker once(bed.device), twice(bed.device);
    const FrameSettings settings{.enhancer = {.hasContrast = true,
                                              .noiseLevel = 0.5f,
                                              .detailLevel = 0.5f,
                                              .table = {.maker = ContrastTableSettings::Maker::CurveKernel}}};
    for (int i = 1; i < 8; ++i) {
        const OwnedSurface frame = bed.Pan({i, i});
        BlitParams params;
        AddSamples(params, {{i * kFrame, (i + 1) * kFrame, frame.get()}});
        VideoSurface* wanted = frame.get();
        ASSERT_EQ(once.Process(wanted, params, settings), Status::Ok);
        for (int target = 0; target < 3; ++target) {
            VideoSurface* picture = frame.get();
            params.playback.isRepeated = target > 0;
            ASSERT_EQ(twice.Process(picture, params, settings), Status::Ok);
            EXPECT_EQ(bed.Likeness(*picture, *wanted), 99) << i << " on " << target;
        }
    }
}

/// The viewer seeks, or the picture is one of many thumbnails, whose players are already closed.
TEST(FrameMaker, ShowsAnotherPlaceOfAFilmAtOnce) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    PlaybackWatch watch;
    for (const auto& [place, time] :
         {std::pair{1, 1}, {2, 2}, {3, 3}, {100, 100}, {200, 200}, {300, 300}, {50, 0}, {80, 0}}) {
        const OwnedSurface frame = bed.Pan({place, place});  // is destroyed with its player
        BlitParams params;
        AddSamples(params, {{time * kFrame, (time + 1) * kFrame, frame.get()}});
        params.playback = watch.Follow(params);
        VideoSurface* picture = frame.get();
        ASSERT_EQ(stage.Process(picture, params, {.enhancer = {.noiseLevel = 0.5f}}), Status::Ok);
        if (place <= 3) continue;
        EXPECT_EQ(bed.Likeness(*picture, *frame), 99) << place;
    }
}

/// Neither seeks nor backward playback may change the brightness.
TEST(FrameMaker, KeepsContrastOverJumps) {
    FeatureBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    const FrameSettings settings{
        .enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}}};
    const OwnedSurface film = bed.Dull(90, 150);
    std::vector<int> last;
    for (const int frame : {1, 2, 3, 4, 5, 6, 7, 8, 100, 101, 99, 98, 97, 98}) {
        BlitParams params;
        AddSamples(params, {{frame * kFrame, (frame + 1) * kFrame, film.get()}});
        VideoSurface* picture = film.get();
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        const auto curve = bed.CurveOf(*picture, *film);
        const std::vector<int> now(curve.begin(), curve.end());
        if (frame > 8) {
            EXPECT_GT(now[150] - now[90], 64) << frame;
            for (const size_t luma : {90u, 120u, 150u}) EXPECT_NEAR(now[luma], last[luma], 1) << frame;
        }
        last = now;
    }
}

TEST(FrameMaker, ShowsFramesWhoseContrastCannotBeAdjusted) {
    FeatureBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    const FrameSettings settings{
        .enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}}};
    for (int i = 1; i < 4; ++i) {
        const OwnedSurface frame = bed.Dull(90, 150);
        BlitParams params;
        AddSamples(params, {{i * kFrame, (i + 1) * kFrame, frame.get()}});
        VideoSurface* picture = frame.get();
        if (i == 1) bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(stage.Process(picture, params, settings), Status::Ok) << i;
        EXPECT_EQ(picture == frame.get(), i == 1) << i;
    }
}

TEST(FrameMaker, ShowsFieldsWhoseContrastCannotBeAdjusted) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device), plain(bed.device);
    FrameSettings settings{.deinterlacing = DeintMode::Bob};
    for (int field = 2; field < 6; ++field) {
        const BlitParams params = bed.Around(field / 2, field % 2 != 0);
        VideoSurface *picture = params.Current().surface, *wanted = picture;
        ASSERT_EQ(plain.Process(wanted, params, {.deinterlacing = DeintMode::Bob}), Status::Ok);
        if (field == 3) bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(stage.Process(picture, params, settings), Status::Ok) << field;
        if (field <= 3) {
            EXPECT_EQ(bed.Likeness(*picture, *wanted), 99) << field;
        }
        settings.enhancer = {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CpuCurve}};
    }
    EXPECT_FALSE(bed.bed.faults.TakeFailure(sim::Callback::CreateResource));
}

/// The contrast program also reduces noise, so no history is kept while it runs. Afterwards, the denoiser has
/// to start again.
TEST(FrameMaker, DenoisesFramesAnewAfterTheirContrastWasAdjusted) {
    StreamBed bed(sim::kChip130);
    FrameMaker stage(bed.device);
    constexpr int kAdjusted = 3, kAnew = 5;
    for (int i = 1; i < 8; ++i) {
        FrameSettings settings{.denoise = {.isOn = true, .level = 0.5f}};
        if (i >= kAdjusted && i < kAnew) settings.enhancer.detailLevel = 0.5f;
        const OwnedSurface frame = bed.Pan({i, i});
        BlitParams params;
        AddSamples(params, {{i * kFrame, (i + 1) * kFrame, frame.get()}});
        VideoSurface* picture = frame.get();
        ASSERT_EQ(stage.Process(picture, params, settings), Status::Ok);
        EXPECT_EQ(picture == frame.get(), i == 1 || i == kAnew) << i;
    }
}

/// If deinterlacing is off, the single fields aren't denoised, so the contrast program has to do it as for
/// progressive videos.
TEST(FrameMaker, CleansInterlacedFilmsAlsoForWhoWantsNoDeinterlacing) {
    StreamBed bed(sim::HostDescription{.settings = {{"DI_METHOD", "0"},
                                                    {"DeintAutoDetect_DEF", "0"},
                                                    {"DeintMethod_DEF", "0"},
                                                    {"CmSupp_Denoise", "4"}}});
    const StreamDescriptor streams{.main = {640, 360, SurfaceFormat::NV12}, .streamCount = 1};
    QualityOf(bed.device).SetStreamInfoDX9(bed.device, streams);
    const FeatureSettings features(bed.device);
    ASSERT_EQ(FindDeinterlacing(features), DeintMode::None);
    BlitParams film = bed.Around(1, false);
    ASSERT_TRUE(film.ShowsField());
    const float interlaced = ReadFrameSettings(features, bed.device, film).enhancer.noiseLevel;
    film.deinterlacer = DeintMode::None;
    EXPECT_GT(interlaced, 0);
    EXPECT_EQ(interlaced, ReadFrameSettings(features, bed.device, film).enhancer.noiseLevel);
}

/// Developers can replace the method that follows edges by bob. Other methods stay.
TEST(FrameMaker, LetsDevelopersReplaceTheMethodThatFollowsEdges) {
    TweakTool tool;
    tool.Set(0, "DeinterlaceMethod", 64);
    tool.Set(1, "LinesForEdges", 1);
    StreamBed bed(sim::HostDescription{.settings = {{"TPActive", "1"}}});
    BlitParams film = bed.Around(1, false);
    for (const auto& [chosen, wanted] : {std::pair{DeintMode::FiveFields, DeintMode::FiveFields},
                                         {DeintMode::EdgeAdaptive, DeintMode::Bob},
                                         {DeintMode::MA2, DeintMode::MA2}}) {
        film.deinterlacer = chosen;
        EXPECT_EQ(ReadFrameSettings(FeatureSettings(bed.device), bed.device, film).deinterlacing, wanted)
            << static_cast<int>(chosen);
    }
}

TEST(FrameMaker, ShowsDevelopersTheNoiseThatItMeasures) {
    for (const char* const adapts : {"0", "1"}) {
        StreamBed bed(sim::HostDescription{.chip = sim::kChip120,
                                           .settings = {{"CmMode_Denoise", "1"},
                                                        {"CmMode_HolisticAdapt", adapts},
                                                        {"CmMode_HolisticAdaptOptions", "7"}}});
        const StreamDescriptor streams{.main = {640, 360, SurfaceFormat::NV12}, .streamCount = 1};
        QualityOf(bed.device).SetStreamInfoDX9(bed.device, streams);
        const FrameSettings settings =
            ReadFrameSettings(FeatureSettings(bed.device), bed.device, bed.Around(1, false));
        EXPECT_TRUE(settings.denoise.isOn);
        EXPECT_EQ(settings.showsNoise, adapts[0] == '1');
    }
}

TEST(FrameMaker, MakesFramesOfAllFormatsOnAllGpus) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::YUY2, SurfaceFormat::P010}) {
            SCOPED_TRACE(testing::Message() << chip.family << " " << int(format));
            PictureBed bed(chip);
            FrameMaker stage(bed.device);
            // One of the 17 chroma lines belongs to no pair.
            const OwnedSurface surface = bed.Make(64, 34, format);
            const bool hasPairs = format != SurfaceFormat::YUY2;
            for (uint32_t y = 0; hasPairs && y < 17; ++y)
                std::ranges::fill(bed.Row(*surface, 1, y), std::byte{128});
            // Each field has a single colour.
            for (uint32_t y = 0; y < 34; ++y)
                std::ranges::fill(bed.Row(*surface, 0, y), y % 2 == 0 ? std::byte{40} : std::byte{200});
            BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
            BlitSample sample{0, kFrame, surface.get(), WholeRect(*surface), WholeRect(*surface)};
            sample.format.fields = HostSampleFormat::OddFieldFirst;
            AddSamples(params, {sample});
            VideoSurface* picture = surface.get();
            EXPECT_EQ(stage.Process(picture, params,
                                    {.deinterlacing = DeintMode::FiveFields, .removesPulldown = true}),
                      Status::Ok);
            for (const uint32_t row : {0u, 9u, 33u}) EXPECT_EQ(bed.At(*picture, 0, 21, row), 200);
            if (hasPairs) {
                EXPECT_EQ(bed.At(*picture, 1, 21, 16), 128);
            }
            EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
        }
    }
}

TEST(FrameMaker, StillScenesStandStillWhicheverFieldIsShown) {
    constexpr uint32_t kLines = 64, kEdge = 2;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format :
             {SurfaceFormat::NV12, SurfaceFormat::YUY2, SurfaceFormat::P010, SurfaceFormat::XRGB8888}) {
            PictureBed bed(chip);
            const OwnedSurface surface = bed.Make(64, kLines, format);
            const size_t planes = format == SurfaceFormat::NV12 || format == SurfaceFormat::P010 ? 2 : 1;
            for (size_t plane = 0; plane < planes; ++plane)
                for (uint32_t y = 0; y < kLines >> plane; ++y)
                    std::ranges::fill(bed.Row(*surface, plane, y),
                                      PictureBed::Sample(0, 0, static_cast<float>(y)));
            for (const auto fields : {HostSampleFormat::EvenFieldFirst, HostSampleFormat::OddFieldFirst}) {
                SCOPED_TRACE(testing::Message() << chip.family << " " << int(format) << " " << int(fields));
                BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
                BlitSample sample{0, kFrame, surface.get(), WholeRect(*surface), WholeRect(*surface)};
                sample.format.fields = fields;
                AddSamples(params, {sample});
                FrameMaker stage(bed.device);
                VideoSurface* picture = surface.get();
                ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = DeintMode::Bob}), Status::Ok);
                for (size_t plane = 0; plane < planes; ++plane)
                    for (uint32_t y = kEdge; y < (kLines >> plane) - kEdge; ++y)
                        ASSERT_NEAR(bed.At(*picture, plane, 21, y), bed.At(*surface, plane, 21, y), 1) << y;
            }
        }
}

/// Television signals carry data in the first lines, which players crop. These lines must not bleed in.
TEST(FrameMaker, MixesNoLinesFromBesideAPartWithIt) {
    constexpr uint32_t kLines = 64;
    constexpr int kOwn = 100, kOthers = 235;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t cut : {3u, 8u})
            for (const auto fields : {HostSampleFormat::EvenFieldFirst, HostSampleFormat::OddFieldFirst}) {
                SCOPED_TRACE(testing::Message() << chip.family << " " << cut << " " << int(fields));
                PictureBed bed(chip);
                const OwnedSurface surface = bed.Make(64, kLines, SurfaceFormat::NV12);
                const auto isOwn = [&](uint32_t plane, uint32_t y) {
                    return (y + 1) << plane > cut && y << plane < kLines - cut;
                };
                for (uint32_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kLines >> plane; ++y)
                        std::ranges::fill(bed.Row(*surface, plane, y),
                                          std::byte(isOwn(plane, y) ? kOwn : kOthers));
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
                        if (isOwn(plane, y)) {
                            EXPECT_EQ(bed.At(*picture, plane, 21, y), kOwn) << plane << ' ' << y;
                        }
            }
}

/// Videos may be edited from recordings with different field orders.
TEST(FrameMaker, StillScenesStayWholeWhereTheOrderOfFieldsChanges) {
    using enum HostSampleFormat;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields})
            for (const int first : {0, 1})
                for (int field = 0; field < 4; ++field) {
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
                    EXPECT_EQ(bed.Likeness(*picture, *params.Current().surface), 99)
                        << chip.family << " " << int(mode) << " " << first << " " << field;
                }
}

/// Thin lines are in one field only. If a paused video returns to its first picture, all of its lines must be
/// seen.
TEST(FrameMaker, StillScenesAreWholeFromTheFirstPictureOn) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields}) {
            StreamBed bed(chip);
            bed.isVideo = true;
            bed.speed = 0;
            bed.grain = 80;
            FrameMaker stage(bed.device);
            const BlitParams params = bed.Around(0, false);
            VideoSurface* picture = params.Current().surface;
            ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = mode}), Status::Ok);
            EXPECT_EQ(bed.Likeness(*picture, *params.Current().surface), 99)
                << chip.family << " " << static_cast<int>(mode);
        }
}

/// Players reuse a few surfaces. If they skip pictures or seek without correct times, a surface that was
/// shown or analysed before may come where the next picture is expected.
TEST(FrameMaker, ShowsNoOtherFieldsWhereSurfacesAreUsedInTurn) {
    constexpr int kJump = 30;
    struct Player {
        size_t surfaces;
        int pastPictures, step, leap;
    };
    for (const auto& [surfaces, pastPictures, step, leap] :
         {Player{2, 0, 2, 0}, Player{3, 1, 4, 0}, Player{4, 1, 1, 100}}) {
        FieldBed bed(sim::kChip130);
        FrameMaker stage(bed.device);
        struct Decoded {
            OwnedSurface surface;
            int picture = -1;
        };
        std::vector<Decoded> pool(surfaces);
        for (Decoded& decoded : pool) decoded.surface = bed.Make(64, 32, SurfaceFormat::NV12);
        const auto lightOf = [](int field) { return 20 + 30 * (field % 7); };
        for (int shown = 2; shown < 50; shown += step)
            for (const bool isSecond : {false, true}) {
                const int leapt = shown < kJump ? 0 : leap;
                BlitParams params{.time = shown * kFrame + (isSecond ? kField : 0),
                                  .wantedDeinterlacer = DeintMode::FiveFields};
                std::vector<BlitSample> samples;
                for (int at = shown - pastPictures; at <= shown + 1; ++at) {
                    auto& [surface, picture] = pool[static_cast<size_t>(at) % surfaces];
                    if (std::exchange(picture, at + leapt) != at + leapt) {
                        surface->MarkWritten();
                        for (uint32_t y = 0; y < 32; ++y)
                            std::ranges::fill(bed.Row(*surface, 0, y),
                                              std::byte(lightOf(2 * picture + int(y % 2))));
                    }
                    samples.push_back({at * kFrame, (at + 1) * kFrame, surface.get()});
                    samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
                }
                AddSamples(params, samples, 1);
                VideoSurface* picture = params.Current().surface;
                ASSERT_EQ(stage.Process(picture, params,
                                        {.deinterlacing = DeintMode::Bob, .denoise = {.isOn = true}}),
                          Status::Ok);
                EXPECT_EQ(bed.At(*picture, 0, 20, 16), lightOf(2 * (shown + leapt) + isSecond))
                    << surfaces << " surfaces, picture " << shown << (isSecond ? ", second field" : "");
            }
    }
}

/// Moving stripes sometimes have the same brightness as before by chance. Only with the motion of earlier
/// fields can the deinterlacer avoid dots there.
TEST(FrameMaker, InterlacedFilmsHaveNoDotsAfterJumps) {
    constexpr int kDot = 30;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {DeintMode::MA2, DeintMode::EdgeAdaptive, DeintMode::FiveFields}) {
            StreamBed bed(chip);
            bed.isVideo = true;
            bed.speed = 12;
            FrameMaker stage(bed.device);
            for (int field = 0; field < 8; ++field) {
                BlitParams params = bed.Around(field / 2, field % 2 != 0);
                for (BlitSample& sample : params.pictures) sample.start += 100 * field * kFrame;
                VideoSurface* picture = params.Current().surface;
                ASSERT_EQ(stage.Process(picture, params, {.deinterlacing = mode}), Status::Ok);
                const std::vector<std::byte> shown = bed.BytesOf(*picture, 0),
                                             wanted = bed.BytesOf(*bed.Pan({field, field}), 0);
                size_t dots = 0;
                for (size_t i = 0; i < shown.size(); ++i) {
                    const int error = std::to_integer<int>(shown[i]) - std::to_integer<int>(wanted[i]);
                    dots += std::abs(error) > kDot ? 1 : 0;
                }
                EXPECT_EQ(dots, 0) << chip.family << " " << static_cast<int>(mode) << " " << field;
            }
        }
}

TEST(FrameCadence, FindsFilmAmongFramesThatRepeat) {
    constexpr int64_t kSixtieth = 166'667;
    FilmBed bed(sim::kChip130);
    FrameCadence cadence(bed.device);
    std::optional<FilmCadence> film;
    for (int i = 0; i < 120; ++i) {
        const int picture = FilmPictureOf(i);
        const OwnedSurface frame = bed.Pan({picture, picture});
        const auto found = cadence.Detect(*frame, kSixtieth, {.finds24 = true});
        EXPECT_TRUE(!film || !found || found->phase == film->phase % 5 + 1);
        film = found;
        EXPECT_FALSE(i < 90 && film);
    }
    ASSERT_TRUE(film);
    EXPECT_EQ(film->kind, FilmCadence::Kind::Film24);
    cadence.Restart();
    for (int i = 0; i < 120; i += 7)
        EXPECT_FALSE(cadence.Detect(*bed.Pan({i, i}), 400'000, {.finds24 = true}));
}

}  // namespace
}  // namespace mmd::frame_maker_test
