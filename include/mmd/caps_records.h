#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/guid.h"

// What a Direct3D 9 host asks an adapter before there is a device, and how it wants the answers.

namespace mmd {

enum class HostCapsQuery : uint32_t {
    Overlay = 2,
    DecodeGuidCount = 14,
    DecodeGuids,
    DecodeFormatCount,
    DecodeFormats,
    DecodeBufferCount,
    DecodeBuffers,
    DecodeConfigCount,
    DecodeConfigs,
    ProcessorGuidCount,
    ProcessorGuids,
    ProcessorTargetCount,
    ProcessorTargets,
    ProcessorOverlayCount,
    ProcessorOverlays,
    ProcessorCaps,
    ControlRange,
    FilterRange,
    ExtensionGuidCount,
    ExtensionGuids,
};

/// The answer to a question for a list is an array for as many items as the question for their count told. A
/// list that has grown since then ends with its room, and one that has shrunk repeats its last item.
///
/// `info` points to what the question is about, which nobody can check:
///
/// - nothing for overlays and for the lists of decoders' GUIDs,
/// - a `Guid` for a decoder's formats, a `HostDecoderDescription` for its buffers and configurations,
/// - a `HostVideoDescription` for the processors (`ProcessorGuidCount`, `ProcessorGuids`),
/// - a `HostExtensionRequest` with the GUID of a processor for all that follows on these
///   (extension_records.h).
struct HostCapsRequest {
    HostCapsQuery type{};
    uint32_t reserved4 = 0;
    const void* info = nullptr;
    void* data = nullptr;   ///< the answer
    uint32_t dataSize = 0;  ///< bytes of room for it; 0: enough for all that was counted
    uint32_t reserved28 = 0;
};
static_assert(sizeof(HostCapsRequest) == 32 && offsetof(HostCapsRequest, data) == 16);

/// What a question about a decoder's buffers or configurations is about. One for its formats has a `Guid`;
/// one for the number of its buffers may end after `profile`.
struct HostDecoderDescription {
    const Guid* profile = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
};

struct HostOverlayCaps {
    uint32_t head = 0;
    uint32_t caps = 0;
    uint32_t colorKeyCaps = 0;
    uint32_t effectCaps = 0;
    uint32_t maxVisibleOverlays = 0;
    uint32_t minOverlayStretch = 0;  ///< in thousandths
    uint32_t maxOverlayStretch = 0;
};
static_assert(sizeof(HostOverlayCaps) == 28);

/// A buffer in which an application hands a decoder its input.
struct HostDecodeBufferInfo {
    uint32_t format = 0;  ///< tells what the buffer is for: a `HostDecodeBuffer` (decoder_names.h)
    uint32_t width = 0;   ///< in bytes
    uint32_t height = 0;
    uint32_t pool = 0;
};
static_assert(sizeof(HostDecodeBufferInfo) == 16);

/// How an application and a decoder share the work.
struct HostDecodeConfig {
    std::array<Guid, 3> encryption{};
    uint32_t bitstreamRaw = 0;
    uint32_t macroblockRasterOrder = 0;
    uint32_t residualsByHost = 0;
    uint32_t spatialResiduals8 = 0;
    uint32_t residualSubtraction8 = 0;
    uint32_t spatialClippingByHost = 0;
    uint32_t spatialResidualsInterleaved = 0;
    uint32_t intraResidualsUnsigned = 0;
    uint32_t residualsByAccelerator = 0;
    uint32_t inverseScanByHost = 0;
    uint32_t specificIdct = 0;
    uint32_t groupedCoefficients = 0;
    uint16_t minTargets = 0;
    uint16_t decoderSpecific = 0;
};
static_assert(sizeof(HostDecodeConfig) == 100 && offsetof(HostDecodeConfig, minTargets) == 96);

}  // namespace mmd
