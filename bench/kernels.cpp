/*
 * Measures compute kernel launches directly, without a video interface in between. `Composition`
 * owns the simulated device and two surfaces, and its `Launch` sets the kernel's arguments and
 * enqueues it; the benchmarks then submit the commands themselves. One benchmark times batches of
 * launches with the submission left out, the other a whole 1080p picture including it.
 */
#include <array>
#include <benchmark/benchmark.h>

#include "bench/measured_call.h"
#include "compute/mem_object.h"
#include "compute/nd_range.h"
#include "gpu/packet_writer.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "programs/kernels/kernel_name.h"
#include "simulator/host/testbed.h"

namespace {

using namespace mmd;

/// Draws a video picture onto an RGB surface with a compute kernel.
struct Composition {
    Composition(uint32_t width, uint32_t height) : size{width, height} {
        CreateSurface(device, video, width, height, SurfaceFormat::NV12, PictureRequest(false));
        CreateSurface(device, screen, width, height, SurfaceFormat::ARGB8888, PictureRequest(false));
    }

    bool Launch() {
        const ComputeObjects objects = library.GetComputeObjects(KernelName::ComposeNv12Plain);
        const auto wrap = [&](VideoSurface& surface, uint32_t plane, compute::ChannelOrder order) {
            return compute::ShowPlaneAsImage(*objects.context, surface, plane,
                                             {order, compute::ChannelType::UnormInt8});
        };
        const auto luma = wrap(*video, 0, compute::ChannelOrder::R),
                   chroma = wrap(*video, 1, compute::ChannelOrder::RG),
                   target = wrap(*screen, 0, compute::ChannelOrder::BGRA);
        uint32_t index = 0;
        // Numbers the arguments from left to right, so the values below must stay in the kernel's
        // parameter order.
        const auto set = [&](const auto&... values) { (objects.kernel->SetArg(index++, values), ...); };
        using Row = std::array<float, 4>;
        // The size of a pixel when the picture spans 0 to 1. Half of it is the center of the first
        // pixel: at a width of 64, the step is 0.015625 and the start 0.0078125.
        const float x = 1.0f / float(size[0]), y = 1.0f / float(size[1]);
        set(luma.Get(), chroma.Get(), target.Get(), 1.0f, 1.0f, 0.0f, Row{1.16f, 0, 1.6f, -0.87f},
            Row{1.16f, -0.39f, -0.81f, 0.53f}, Row{1.16f, 2.02f, 0, -1.08f}, int32_t{0}, int32_t{0}, x / 2,
            y / 2, x, y, int32_t{0}, int32_t{1});
        // Runs one work item for each pixel of the target.
        return compute::EnqueueNDRangeKernel(*objects.kernel, objects.queue,
                                             {.dimensions = 2, .globalSize = size.data()}) ==
               compute::CallStatus::Success;
    }

    // The order of these members matters: the device comes from the testbed and the library from
    // the device, and the constructor needs the device for the surfaces, which are destroyed
    // first.
    sim::Testbed bed{};
    GpuDevice& device = *bed.OpenDx9().Library();
    KernelLibrary& library = *device.Get<KernelLibrary>().operator->();
    const std::array<uint64_t, 2> size;
    OwnedSurface video, screen;
};

/// Measures the library's CPU time for a kernel launch, without the GPU's work.
void BM_LaunchKernel(benchmark::State& state) {
    constexpr int kLaunches = 100;
    Composition composition(64, 64);
    // The first launch stays outside the timing, so one-time work isn't measured.
    composition.Launch();
    for (auto _ : state) {
        for (int i = 0; i < kLaunches; ++i)
            if (!Works(state, [&] { return composition.Launch(); })) return;
        // Submitting after each 100 launches is kept out of the time.
        state.PauseTiming();
        composition.device.MainWriter()->SubmitCommitted();
        state.ResumeTiming();
    }
    // Each iteration makes 100 launches, so the rate is per launch.
    state.SetItemsProcessed(state.iterations() * kLaunches);
}
BENCHMARK(BM_LaunchKernel);

void BM_ComposeVideo1080p(benchmark::State& state) {
    Composition composition(1920, 1080);
    for (auto _ : state) {
        Works(state, [&] { return composition.Launch(); });
        composition.device.MainWriter()->SubmitCommitted();
    }
}
// Counts the CPU time of all the process's threads, not just the one that runs the loop.
BENCHMARK(BM_ComposeVideo1080p)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
