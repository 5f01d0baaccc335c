#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Machine code in GPU memory.
struct CodePlace {
    HostHandle allocation = 0;
    uint64_t address = 0;
};

/// GPU memory for the code of programs. It is never given back before the heap goes.
class ShaderCodeHeap {
public:
    /// Where the CPU can't write the code itself, the GPU copies it: in the open sequence of commands, so
    /// before all draws that come later.
    ShaderCodeHeap(GpuDevice& device, bool gpuCopies) : device_(device), gpuCopies_(gpuCopies) {}

    /// Stores the pieces of one program one after the other. `places` gets as many entries.
    Status Upload(std::span<const std::span<const uint32_t>> pieces, std::span<CodePlace> places);

private:
    static constexpr uint32_t kAlignment = 256;
    static constexpr uint32_t kBlockRows = 1024;
    static constexpr uint32_t kBlockBytes = kBlockRows * kAlignment;

    Status TakeBlock(OwnedSurface& block, HeapType heapType);
    Status Write(std::span<const std::span<const uint32_t>> pieces);
    Status Copy(std::span<const std::span<const uint32_t>> pieces, uint32_t bytes);

    GpuDevice& device_;
    const bool gpuCopies_;
    std::vector<OwnedSurface> blocks_;  ///< the last one has room
    uint32_t used_ = 0;                 ///< bytes of that one
    OwnedSurface staging_;              ///< from where the GPU copies
    uint32_t staged_ = 0;               ///< bytes there that the GPU may still have to copy
};

}  // namespace mmd
