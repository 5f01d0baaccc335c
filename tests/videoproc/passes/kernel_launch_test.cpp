#include "videoproc/passes/kernel_launch.h"

#include <array>
#include <chrono>
#include <future>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::kernel_launch_test {
namespace {

/// One thread of an application may read pictures while another one shows a video. Both run the same kernels,
/// whose arguments are shared until the kernel runs, so the second thread has to wait.
TEST(ComputeKernel, DoesNotMixArgumentsOfTwoThreads) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    SurfaceBed bed({.chip = sim::kChip143});
    const OwnedSurface first = bed.Make(kWidth, kHeight, SurfaceFormat::NV12),
                       second = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // Sets the arguments of a fill with this luma, from 0 to 1.
    const auto prepare = [&](KernelLaunch& launch, const VideoSurface& surface, float luma) {
        launch.Image(*surface.MainPlane(), compute::ChannelOrder::R)
            .Set(std::array{luma, 0.0f, 0.0f, 0.0f}, 0, 0);
    };
    // The first thread sets its arguments, but runs the kernel only after the second one has tried to set
    // others.
    std::future<Status> other;
    {
        KernelLaunch launch(bed.device, KernelName::FillPlane);
        prepare(launch, *first, 0.2f);
        other = std::async(std::launch::async, [&] {
            KernelLaunch later(bed.device, KernelName::FillPlane);
            prepare(later, *second, 0.8f);
            return later.Run(kWidth, kHeight);
        });
        // Gives the other thread time to change the arguments, if nothing prevents that.
        other.wait_for(std::chrono::milliseconds(50));
        EXPECT_EQ(launch.Run(kWidth, kHeight), Status::Ok);
    }
    EXPECT_EQ(other.get(), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*first).Row(0, 20)[40], std::byte{51});    // 0.2 * 255
    EXPECT_EQ(bed.Look(*second).Row(0, 20)[40], std::byte{204});  // 0.8 * 255
}

}  // namespace
}  // namespace mmd::kernel_launch_test
