#include "videoproc/frames/video_frames.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "videoproc/scaling/picture_bed.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::video_frames_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

/// A device that has chosen a deinterlacing mode for a small interlaced video.
struct InterlacedBed : PictureBed {
    InterlacedBed() : PictureBed(sim::kChip130) {
        constexpr uint32_t kFiveFieldDeinterlacer = 64;
        const StreamDescriptor streams{.deinterlaceMode = kFiveFieldDeinterlacer,
                                       .main = {64, 48, SurfaceFormat::NV12},
                                       .streamCount = 1};
        QualityOf(device).SetStreamInfoDX9(device, streams);
        PoolOf(device)->Flush(WorkerKind::CapabilityRequests, &device);
    }
};

/// Features process eight bits only, so ten-bit videos must bypass them.
TEST(ComposedVideos, StayTenBitByBypassingImprovements) {
    sim::Testbed bed({.chip = sim::kChip130});
    GpuDevice& device = *bed.OpenDx9().Library();
    for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::P010}) {
        const StreamDescriptor streams{.main = {640, 360, format}, .streamCount = 1};
        QualityOf(device).SetStreamInfoDX9(device, streams);
        OwnedSurface video;
        ASSERT_EQ(CreateSurface(device, video, 640, 360, format, PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        VideoFrames frames(device);
        FrameLayer picture;
        for (int i = 0; i < 3; ++i) {
            picture.surface = video.get();
            EXPECT_EQ(frames.Replace(picture, {}), Status::Ok);
        }
        EXPECT_EQ(picture.surface->GetFormat(), format);
        EXPECT_EQ(picture.surface == video.get(), format == SurfaceFormat::P010)
            << "only eight-bit videos are replaced by improved ones";
    }
}

/// Deinterlaced pictures are shown one picture late once the deinterlacer also uses the following picture,
/// and stay late if progressive ones follow. No picture may be left out or shown out of order. A seek ends
/// the delay.
TEST(ComposedVideos, ShowEachPictureInOrderWhenInterlacingChanges) {
    constexpr int64_t kTime = 400'000;  // of a picture, in units of 100 ns
    struct Playback {
        std::vector<bool> isInterlaced;  ///< of each picture; such pictures are shown twice, for each field
        std::vector<int> shown;          ///< the number of the picture that each frame must show
        bool endsWithSeek = false;       ///< before the last picture
    };
    // Interlaced pictures have two frames each, progressive ones have one. The delay begins with an
    // interlaced picture if the library has kept the two before it. It keeps pictures from an interlaced one
    // on, until three progressive ones have followed.
    const Playback playbacks[] = {
        // Picture 2 is the first with two before it, so its two frames still show picture 1. The seek to
        // picture 9 skips picture 8, which was still to come.
        {{true, true, true, true, false, false, true, true, false, true},
         {0, 0, 1, 1, 1, 1, 2, 2, 3, 4, 5, 5, 6, 6, 7, 9, 9},
         /*endsWithSeek=*/true},
        // Delayed from picture 2 on.
        {{true, false, true, true, false, false}, {0, 0, 1, 1, 1, 2, 2, 3, 4}},
        // Delayed from picture 4 on.
        {{true, true, false, false, true, false}, {0, 0, 1, 1, 2, 3, 3, 3, 4}},
        // Delayed from picture 7 on, as pictures are kept anew from picture 5 on.
        {{true, false, false, false, false, true, true, true}, {0, 0, 1, 2, 3, 4, 5, 5, 6, 6, 6, 6}}};
    for (const Playback& playback : playbacks) {
        InterlacedBed bed;
        const OwnedSurface video = bed.Make(64, 48, SurfaceFormat::NV12);
        VideoFrames frames(bed.device);
        platform::ManualClock clock;
        std::vector<int> shown;
        for (size_t i = 0; i < playback.isInterlaced.size(); ++i) {
            clock.Advance(platform::ms(40));
            const bool isSeek = playback.endsWithSeek && i + 1 == playback.isInterlaced.size();
            const int luma = 20 + 20 * int(i);  // by which the picture is recognised
            for (uint32_t y = 0; y < 48; ++y) std::ranges::fill(bed.Row(*video, 0, y), std::byte(luma));
            for (uint32_t field = 0; field <= uint32_t{playback.isInterlaced[i]}; ++field) {
                FrameLayer picture{.surface = video.get()};
                const int64_t start = int64_t(i + 1) * kTime + isSeek * 100 * kTime;  // jumps by 100 pictures
                const auto part = !playback.isInterlaced[i] ? VideoTime::Part::Frame
                                  : field == 0              ? VideoTime::Part::EvenField
                                                            : VideoTime::Part::OddField;
                ASSERT_EQ(frames.Replace(picture, {part, start, start + kTime}), Status::Ok);
                shown.push_back((bed.At(*picture.surface, 0, 20, 20) - 10) / 20);  // from luma
            }
        }
        EXPECT_EQ(shown, playback.shown);
    }
}

/// During playback, deinterlaced videos are shown one picture late. A paused player that steps by one picture
/// must get that picture itself. The library recognises a step by the long pause before it.
TEST(ComposedVideos, ShowTheRequestedPictureWhenThePlayerSteps) {
    constexpr int64_t kPicture = 400'000;           // duration of a picture, in units of 100 ns
    constexpr platform::ms kTime{40}, kPause{900};  // until the next picture: in playback, and while paused
    InterlacedBed bed;
    const OwnedSurface video = bed.Make(64, 48, SurfaceFormat::NV12);
    VideoFrames frames(bed.device);
    platform::ManualClock clock;
    std::vector<int> shown;
    for (int i = 0; i < 10; ++i) {
        const bool isStep = i == 5 || i == 6 || i == 7;
        clock.Advance(isStep ? kPause : kTime);
        // Picture i has a luma of 20 + 20 * i, by which it is recognised.
        for (uint32_t y = 0; y < 48; ++y) std::ranges::fill(bed.Row(*video, 0, y), std::byte(20 + 20 * i));
        FrameLayer picture{.surface = video.get()};
        ASSERT_EQ(
            frames.Replace(picture, {VideoTime::Part::EvenField, (i + 1) * kPicture, (i + 2) * kPicture}),
            Status::Ok);
        shown.push_back((bed.At(*picture.surface, 0, 20, 20) - 10) / 20);
    }
    // The delay begins with picture 2, so picture 1 is shown twice. Pictures 5 to 7 are steps. With the next
    // one, playback continues, and the delay returns.
    EXPECT_THAT(shown, testing::ElementsAre(0, 1, 1, 2, 3, 5, 6, 7, 7, 8));
}

}  // namespace
}  // namespace mmd::video_frames_test
