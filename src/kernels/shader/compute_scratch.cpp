#include "kernels/shader/compute_scratch.h"

#include <algorithm>

#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"

namespace mmd {

Status ComputeScratch::Bind(uint32_t dwords) {
    constexpr uint32_t kUnitBytes = 0xFF000, kWavesOfUnit = 16;
    constexpr uint32_t kThreads = 64, kLeastDwords = 256;  // of a wave
    constexpr uint32_t kMostWaves = 0xFFF;
    const uint32_t units = std::max(device_.Adapter().Info().GetActiveUnitCount(), 1u);
    const uint32_t bytes = units * kUnitBytes;
    if (!buffer_) {
        const Status status =
            CreateSurface(device_, buffer_, bytes, 1, SurfaceFormat::X8, {.heapType = HeapType::Video});
        if (status != Status::Ok) return status;
    }
    const uint32_t wave = std::max(dwords * kThreads, kLeastDwords);
    const uint32_t waves =
        std::min({bytes / uint32_t{sizeof(uint32_t)} / wave, units * kWavesOfUnit, kMostWaves});
    buffer_->MainPlane()->BindSwizzledBuffer(bytes, 0, 0);
    device_.MainWriter()->SetComputeScratchSize(waves, wave);
    return Status::Ok;
}

}  // namespace mmd
