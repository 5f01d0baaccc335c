#pragma once

#include <cstdint>
#include <optional>

#include "module/device_parts.h"
#include "module/gpu_job_context.h"

namespace mmd {

class GpuDevice;

/// How a device's second-generation encode engines are used: what the GPU offers, as the settings change it.
struct EncodeConfig : ForAnyThread {
    explicit EncodeConfig(GpuDevice& device);

    /// The engine that serves an instance. Empty when the GPU can't have it.
    std::optional<EngineKind> EngineOf(uint32_t instance) const;
    /// The room that a picture of so many bytes gets in the output.
    uint32_t PictureRoom(uint64_t pictureBytes) const;
    /// Whether there are encode engines. Else the decode engine encodes.
    bool HasEngine() const { return generationB || generationC || generationD; }

    bool hevcEnabled = false;
    bool h264EncoderPresent = false;
    // Which engine there is: at most one.
    bool generationB = false;
    bool generationC = false;
    bool generationD = false;

    uint32_t worstCaseOutputs = 3;  ///< pictures for which there is room in the output
    uint32_t feedbackRingSize = 16;
    bool logDumpEnabled = false;
    bool tellsSwizzleMode = false;
    uint32_t blocksPerSecond = 0;  ///< of HEVC

    bool canPreEncode = false;
    bool preEncodesUhd = true;
    bool canAnalyze = false;
    bool multiSlice = false;
    bool qpMap = false;
    bool encodes8K = false;
    bool prefersLocalMemory = false;  ///< of generation D
    uint32_t encodeInstance = 0;      ///< not 0: the second set of engines encodes
    bool readsOtherKinds = false;
    bool rateMethod4 = false;
    bool adaptiveQpMode2 = false;
    bool keepsStreams = false;
};

}  // namespace mmd
