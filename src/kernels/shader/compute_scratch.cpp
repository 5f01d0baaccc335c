#include "kernels/shader/compute_scratch.h"

#include <algorithm>

#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {

/// Binds the scratch buffer, and has the GPU give a part of it to each wave, a group of 64 threads.
Status ComputeScratch::Bind(uint32_t dwords) {
    // For each compute unit, 16 waves can have scratch memory: 255 dwords for each of their threads.
    constexpr uint32_t kDword = sizeof(uint32_t), kBytesPerUnit = 0xFF000, kWavesPerUnit = 16;
    constexpr uint32_t kThreadsPerWave = 64;
    // The register takes up to 0xFFF waves, and the dwords of each in units of 256.
    constexpr uint32_t kMostWaves = 0xFFF, kLeastDwordsPerWave = 256, kMostDwordsPerWave = 0x1FFF00;
    const uint32_t units = std::max(InfoOf(device_).Hardware().activeUnitCount, 1u);
    const uint32_t bytes = units * kBytesPerUnit;
    if (dwords > std::min(bytes / kDword, kMostDwordsPerWave) / kThreadsPerWave) return Status::NotSupported;
    const auto writer = device_.MainWriter();
    const bool isProtected = writer->Context().WorksOnProtected();
    OwnedSurface& buffer = buffers_[isProtected ? 1 : 0];
    if (!buffer) {
        const Status status = CreateSurface(device_, buffer, bytes, 1, SurfaceFormat::X8,
                                            PictureRequest(isProtected, HeapType::Video));
        if (status != Status::Ok) return status;
    }
    const uint32_t dwordsPerWave = std::max(dwords * kThreadsPerWave, kLeastDwordsPerWave);
    const uint32_t waves = std::min(bytes / kDword / dwordsPerWave, units * kWavesPerUnit);
    if (waves > kMostWaves) TraceFailure(TraceCategory::Bindings);
    buffer->MainPlane()->BindThreadMemory(writer->Bindings(), bytes, /*start=*/0, /*slot=*/0);
    writer->SetComputeScratchSize(std::min(waves, kMostWaves), dwordsPerWave);
    return Status::Ok;
}

}  // namespace mmd
