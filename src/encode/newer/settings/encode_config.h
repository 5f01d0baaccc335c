#pragma once

#include <cstdint>
#include <optional>

#include "module/device_parts.h"
#include "module/gpu_job_context.h"

namespace mmd {

class GpuDevice;
class Settings;

/// Whether any of the settings, some for single partners, allows HEVC on engines that decode and encode.
bool AllowsHevc(const Settings& settings);

/// What a device's newer encode engines can do: the traits of its chip, which settings may override.
struct EncodeConfig : ForAnyThread {
    explicit EncodeConfig(GpuDevice& device);

    /// The engine for `instance`, counted from 0. Empty if the GPU doesn't have so many.
    std::optional<EngineKind> EngineOf(uint32_t instance) const;
    /// How much of the output buffer to reserve for a coded picture that takes `pictureBytes` at most.
    uint32_t MaxPictureBytes(uint64_t pictureBytes) const;
    /// Whether the GPU has a newer encode engine. Otherwise its decode engine encodes HEVC.
    bool HasEngine() const { return generationB || generationC || generationD; }

    bool hevcEnabled = false;
    bool h264EncoderPresent = false;
    // The generation of the newer encode engine: one at most, unless settings say otherwise.
    bool generationB = false;
    bool generationC = false;
    bool generationD = false;

    uint32_t outputBufferPictures = 3;  ///< how many of the largest coded pictures fit into the output buffer
    uint32_t feedbackRingSize = 16;     ///< how many reports fit into their ring
    bool logDumpEnabled = false;        ///< the engine's statistics are written into a file
    bool tellsSwizzleMode = false;      ///< the decode engine gets each input picture's swizzle mode
    uint32_t blocksPerSecond = 0;       ///< throughput with HEVC, in blocks of 64 x 64 samples

    bool canPreEncode = false;  ///< the engine can encode a smaller copy of each picture first
    bool preEncodesUhd = true;  ///< the last of three engines can also do so with 3840 x 2160 and more
    bool canAnalyze = false;    ///< the engine can compare two pictures, for `AnalysisSession`
    bool multiSlice = false;    ///< a picture may come out in several pieces
    bool qpMap = false;         ///< applications may pass a QP for each block
    bool encodes8K = false;
    bool prefersLocalMemory = false;  ///< generation D keeps HEVC references in `HeapType::Dynamic`
    uint32_t encodeInstance = 0;      ///< not 0: the engines of the second display pipe encode
    bool readsOtherFormats = false;   ///< the engine reads formats that the stream doesn't have, such as RGB
    bool rateMethod4 = false;         ///< the property `kRateControlMethod` may be 4
    bool adaptiveQpMode2 = false;     ///< the property `kAdaptiveQp` may be 2
    bool buffersCodedPictures = false;  ///< the last of three engines needs memory for two coded pictures
};

/// Settings for the decode engine's own HEVC encoder: `EncoderInterface::DecodeEngineHevc`, number 106.
struct Hevc106Config : ForAnyThread {
    explicit Hevc106Config(GpuDevice& device);

    bool isEnabled = false;
    bool tellsSwizzleMode = false;      ///< the engine gets each input picture's swizzle mode
    uint32_t outputBufferPictures = 8;  ///< how many of the largest coded pictures fit into the output buffer
    bool dumpsLog = false;              ///< the engine's statistics are written into a file
    bool fixesChroma = false;           ///< the engine works around a fault with chroma
};

}  // namespace mmd
