#include <benchmark/benchmark.h>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/device/hostvp/host_video_process.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

/// One video-processing blit: plain (0), with a subtitle (1), onto NV12 (2). The GPU's work isn't counted.
void BM_RecordBlit(benchmark::State& state) {
    constexpr int kBlits = 20;
    sim::Testbed bed{};
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    const SurfaceFormat format = state.range(0) == 2 ? SurfaceFormat::NV12 : SurfaceFormat::XRGB8888;
    OwnedSurface picture, text, target;
    CreateSurface(device, picture, 640, 360, SurfaceFormat::NV12);
    CreateSurface(device, text, 320, 32, SurfaceFormat::AYUV8888);
    CreateSurface(device, target, 1280, 720, format);
    BltParams params{.target = WholeRect(*target)};
    std::vector<BltSample> samples{
        {.surface = picture.get(), .source = WholeRect(*picture), .destination = WholeRect(*target)}};
    samples.back().format.fields = HostSampleFormat::Progressive;
    if (state.range(0) == 1) {
        samples.push_back(
            {.surface = text.get(), .source = WholeRect(*text), .destination = {480, 600, 800, 632}});
        samples.back().format.fields = HostSampleFormat::Overlay;
    }
    AddSamples(params, samples);
    HostVideoProcess process(device);
    process.Blt(*target, params);
    bed.journal.submissions.clear();
    process.Blt(*target, params);
    size_t dwords = 0;
    for (const sim::SentWork& sent : bed.journal.submissions) dwords += sent.dwords.size();
    bed.journal.recording = false;
    for (auto _ : state) {
        bed.gpu.Hold();
        for (int i = 0; i < kBlits; ++i) process.Blt(*target, params);
        state.PauseTiming();
        bed.gpu.Release();
        state.ResumeTiming();
    }
    state.counters["dwords"] = static_cast<double>(dwords);
    state.SetItemsProcessed(state.iterations() * kBlits);
}
BENCHMARK(BM_RecordBlit)->Arg(0)->Arg(1)->Arg(2)->Unit(benchmark::kMicrosecond);

}  // namespace
