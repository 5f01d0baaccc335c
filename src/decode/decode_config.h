#pragma once

#include <cstdint>

namespace mmd {

/// How a device's decoders and submitters work, as the settings have it.
struct DecodeConfig {
    /// What a bitstream is collected in.
    enum class BufferType : uint32_t { Ring = 0, OtherRing = 1, Pool = 2 };

    /// Cuts of the pipeline, for tests: the step succeeds without doing its work.
    enum TossPoint : uint32_t {
        kCreateSubmitter = 0x1,
        kTeardown = 0x2,
        kFinishPicture = 0x4,
        kExecute = 0x8,
        kExtension = 0x10,
        kQuerySurface = 0x20,
        kSubmit = 0x40,
        kBeginWithoutTarget = 0x100,
        kSendCommands = 0x200,
        kFeedback = 0x400,
    };
    bool Tosses(TossPoint point) const { return tossPoints & point; }

    uint32_t numInputBuffers = 32;
    bool disableRenaming = false;  ///< several buffers in place of one that the host renames
    BufferType bitstreamBufferType = BufferType::Pool;
    bool useIntermediateBuffers = false;  ///< collect the bitstream in the CPU's memory
    bool copiesWords = false;             ///< fill GPU memory with aligned words only
    uint32_t tossPoints = 0;
    uint32_t performanceMode = 0;
};

}  // namespace mmd
