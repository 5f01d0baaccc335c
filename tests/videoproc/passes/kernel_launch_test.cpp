#include "videoproc/passes/kernel_launch.h"

#include <array>
#include <chrono>
#include <future>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::kernel_launch_test {
namespace {

/// The CPU may read pictures on one thread while another one shows a video. Both use the same kernels.
TEST(KernelLaunch, KeepsItsArgumentsWhileOtherThreadsRunTheKernel) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    SurfaceBed bed({.chip = sim::kChip143});
    const OwnedSurface film = bed.Make(kWidth, kHeight, SurfaceFormat::NV12),
                       copy = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const auto prepare = [&](KernelLaunch& launch, const VideoSurface& surface, float luma) {
        launch.Image(*surface.MainPlane(), compute::ChannelOrder::R)
            .Set(std::array{luma, 0.0f, 0.0f, 0.0f}, 0, 0);
    };
    std::future<Status> other;
    {
        KernelLaunch launch(bed.device, KernelName::FillPlane);
        prepare(launch, *film, 0.2f);
        other = std::async(std::launch::async, [&] {
            KernelLaunch second(bed.device, KernelName::FillPlane);
            prepare(second, *copy, 0.8f);
            return second.Run(kWidth, kHeight);
        });
        other.wait_for(std::chrono::milliseconds(50));
        EXPECT_EQ(launch.Run(kWidth, kHeight), Status::Ok);
    }
    EXPECT_EQ(other.get(), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*film).Row(0, 20)[40], std::byte{51});
    EXPECT_EQ(bed.Look(*copy).Row(0, 20)[40], std::byte{204});
}

}  // namespace
}  // namespace mmd::kernel_launch_test
