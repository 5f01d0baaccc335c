#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class PacketWriter;

/// Where a piece of machine code lies in GPU memory.
struct CodePlace {
    HostHandle allocation = 0;
    uint64_t address = 0;
};

/// GPU memory for the code of programs. It grows by blocks, which stay until the heap goes.
///
/// On some GPUs the CPU can't write to this memory. Then each block has a source, which the CPU writes and
/// the GPU copies. The GPU also writes down how much has arrived.
class ShaderCodeHeap {
public:
    /// `gpuCopies`: the GPU copies the code.
    ShaderCodeHeap(GpuDevice& device, bool gpuCopies) : device_(device), gpuCopies_(gpuCopies) {}

    /// Stores the pieces of one program one after the other, and fills in an entry of `places` for each.
    Status Upload(std::span<const std::span<const uint32_t>> pieces, std::span<CodePlace> places);
    /// Makes sure that the draws which follow in the open sequence find their code. A host may drop commands
    /// silently, so each sequence (`CommandScope`) copies all code whose arrival the GPU hasn't confirmed.
    Status CopyMissing() {
        Status status = Status::Ok;
        for (size_t i = 0; gpuCopies_ && i < blocks_.size() && status == Status::Ok; ++i)
            if (blocks_[i].arrived != blocks_[i].used) status = Copy(blocks_[i]);
        return status;
    }

private:
    static constexpr uint32_t kAlignment = 256;
    static constexpr uint32_t kBlockRows = 1024;
    static constexpr uint32_t kBlockBytes = kBlockRows * kAlignment;

    /// Memory for many programs.
    struct Block {
        OwnedSurface code{};
        /// The bytes of code that have arrived. The GPU writes this number after the code in `source`.
        std::atomic_ref<uint32_t> ArrivedWord() const;

        OwnedSurface source{};  ///< from which the GPU copies; null if the CPU writes `code` itself
        // Code is first written to `source`, then copied by a sequence, and has arrived once the GPU confirms
        // it. The first three count bytes from the block's start, so `arrived` <= `copied` <= `used`.
        uint32_t used = 0;
        uint32_t copied = 0;
        uint32_t arrived = 0;
        uint32_t sequence = 0;  ///< the last that copied; a new one repeats copies that haven't arrived
    };

    Status AddBlock();
    /// The surface that the CPU writes. It stays locked, as new code goes where the GPU reads nothing yet.
    VideoSurface& WrittenOf(const Block& block) const { return gpuCopies_ ? *block.source : *block.code; }
    Status Copy(Block& block);
    static void RepeatLostCopies(PacketWriter& writer, Block& block);

    GpuDevice& device_;
    const bool gpuCopies_;
    std::vector<Block> blocks_;  ///< only the last one takes more code
};

}  // namespace mmd
