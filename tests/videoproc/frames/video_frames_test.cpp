#include "videoproc/frames/video_frames.h"

#include <gtest/gtest.h>

#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::video_frames_test {
namespace {

/// Features work with eight bits.
TEST(VideoFrames, KeepTheirTenBits) {
    sim::Testbed bed({.chip = sim::kChip130});
    GpuDevice& device = *bed.OpenDx9().Library();
    for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::P010}) {
        const StreamDescriptor streams{.main = {640, 360, format}, .streamCount = 1};
        device.Adapter().Quality().SetStreamInfoDX9(device, streams);
        OwnedSurface video;
        ASSERT_EQ(CreateSurface(device, video, 640, 360, format), Status::Ok);
        VideoFrames frames(device);
        FrameLayer picture;
        for (int i = 0; i < 3; ++i) {
            picture.surface = video.get();
            EXPECT_EQ(frames.Replace(picture, {}), Status::Ok);
        }
        EXPECT_EQ(picture.surface->GetFormat(), format);
        EXPECT_EQ(picture.surface == video.get(), format == SurfaceFormat::P010) << "improved";
    }
}

}  // namespace
}  // namespace mmd::video_frames_test
