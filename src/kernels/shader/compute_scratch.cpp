#include "kernels/shader/compute_scratch.h"

#include <algorithm>

#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {

/// The GPU runs threads in waves of 64, each with its share of the buffer.
Status ComputeScratch::Bind(uint32_t dwords) {
    // Memory for each of the GPU's compute units, and the waves that one can run.
    constexpr uint32_t kDword = sizeof(uint32_t), kUnitBytes = 0xFF000, kWavesOfUnit = 16;
    constexpr uint32_t kThreads = 64, kLeastDwords = 256, kMostDwords = 0x1FFF00;  // of a wave
    constexpr uint32_t kMostWaves = 0xFFF;  // that the register can say
    const uint32_t units = std::max(InfoOf(device_).Hardware().activeUnitCount, 1u);
    const uint32_t bytes = units * kUnitBytes;
    if (dwords > std::min(bytes / kDword, kMostDwords) / kThreads) return Status::NotSupported;
    const auto writer = device_.MainWriter();
    const bool isProtected = writer->Context().WorksOnProtected();
    OwnedSurface& buffer = buffers_[isProtected ? 1 : 0];
    if (!buffer) {
        const Status status = CreateSurface(device_, buffer, bytes, 1, SurfaceFormat::X8,
                                            PictureRequest(isProtected, HeapType::Video));
        if (status != Status::Ok) return status;
    }
    const uint32_t wave = std::max(dwords * kThreads, kLeastDwords);
    const uint32_t waves = std::min(bytes / kDword / wave, units * kWavesOfUnit);
    if (waves > kMostWaves) TracePoint(TraceCategory::Bindings);
    buffer->MainPlane()->BindThreadMemory(writer->Bindings(), bytes, 0, 0);
    writer->SetComputeScratchSize(std::min(waves, kMostWaves), wave);
    return Status::Ok;
}

}  // namespace mmd
