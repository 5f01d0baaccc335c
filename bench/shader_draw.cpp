/*
 * Measures the CPU time for recording a fill of a 640 x 480 surface, on two kinds of chip. The
 * device, the target and the vertices are prepared once. Each iteration then begins a command
 * sequence, binds the shader, its constants and the target, draws, and discards the result.
 */
#include <benchmark/benchmark.h>

#include "gpu/gpu_block_list.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "kernels/shader/quad.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace {

/// Records the commands of a fill with a shader, including all state, without submitting them.
void ShaderDraw(benchmark::State& state, const sim::Chip& chip) {
    using namespace mmd;
    sim::Testbed bed({.chip = chip});
    GpuDevice& device = *bed.OpenDx9().Library();
    auto& shaders = device.Get<ShaderLibrary>();
    const auto writer = device.MainWriter();
    OwnedSurface target;
    CreateSurface(device, target, 640, 480, SurfaceFormat::ARGB8888, PictureRequest(false));
    const ConstantRegister color{};
    const auto corners = QuadVertices({.position = {0, 0, 640, 480}});
    size_t dwords = 0;
    for (auto _ : state) {
        writer->BeginCommands(5000, true);
        shaders.BindShader(*writer, Shader::Fill);
        writer->WriteConstantData({&color, 1}, corners);
        target->MainPlane()->BindRenderTarget(*writer, 0, HwFormat::R8G8B8A8);
        shaders.DrawQuad(*writer);
        target->MainPlane()->SyncCaches(*writer);
        // Must be read before AbortCommands gives up the recording that it counts.
        dwords = writer->Context().Written();
        writer->AbortCommands();
    }
    // Reports the size of the last recording; each iteration issues the same calls.
    state.counters["dwords"] = static_cast<double>(dwords);
}
BENCHMARK_CAPTURE(ShaderDraw, 130, sim::kChip130);
BENCHMARK_CAPTURE(ShaderDraw, 143, sim::kChip143);

}  // namespace
