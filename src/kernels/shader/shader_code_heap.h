#pragma once

#include <atomic>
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
    /// Where the CPU can't write the code itself, the GPU copies it.
    ShaderCodeHeap(GpuDevice& device, bool gpuCopies) : device_(device), gpuCopies_(gpuCopies) {}

    /// Stores the pieces of one program one after the other. `places` gets as many entries.
    Status Upload(std::span<const std::span<const uint32_t>> pieces, std::span<CodePlace> places);
    /// For the draws that follow in the open sequence. Hosts may drop commands without a word, so each
    /// sequence has the GPU copy all code of which it hasn't told yet that it arrived.
    Status Bring() {
        Status status = Status::Ok;
        for (size_t i = 0; gpuCopies_ && i < blocks_.size() && status == Status::Ok; ++i)
            if (blocks_[i].arrived != blocks_[i].used) status = Copy(blocks_[i]);
        return status;
    }

private:
    static constexpr uint32_t kAlignment = 256;
    static constexpr uint32_t kBlockRows = 1024;
    static constexpr uint32_t kBlockBytes = kBlockRows * kAlignment;

    struct Block {
        OwnedSurface code{};
        /// How much of the code has arrived, as the GPU says.
        std::atomic_ref<uint32_t> ArrivedWord() const;

        OwnedSurface source{};  ///< from where the GPU copies; behind the code lies that word
        uint32_t used = 0;      ///< bytes
        uint32_t arrived = 0;   ///< of them
        uint32_t copied = 0;    ///< with those that the present sequence copies
        uint32_t sequence = 0;  ///< in which they are
    };

    Status AddBlock();
    /// Always locked: new code goes where the GPU reads nothing yet, so nobody has to wait for it.
    VideoSurface& WrittenOf(const Block& block) const { return gpuCopies_ ? *block.source : *block.code; }
    Status Copy(Block& block);

    GpuDevice& device_;
    const bool gpuCopies_;
    std::vector<Block> blocks_;  ///< the last one has room
};

}  // namespace mmd
