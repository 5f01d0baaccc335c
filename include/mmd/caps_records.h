#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/guid.h"

// Queries of a Direct3D 9 host about what an adapter can do, with `MmdllEntryTable::GetCaps`. They need no
// device.

namespace mmd {

/// What a `HostCapsRequest` asks for. Each comment names the record at `info`, then the answer at `data`. The
/// queries from `ProcessorTargetCount` to `FilterRange` take a `HostExtensionRequest` (extension_records.h)
/// with the processor's GUID.
enum class HostCapsQuery : uint32_t {
    Overlay = 2,            ///< nothing; `HostOverlayCaps`
    DecodeGuidCount = 14,   ///< nothing; number of `DecodeGuids`
    DecodeGuids,            ///< nothing; a `Guid` for each decoder (decoder_names.h)
    DecodeFormatCount,      ///< `Guid` of a decoder; number of `DecodeFormats`
    DecodeFormats,          ///< `Guid` of a decoder; formats of its targets, as Direct3D 9 numbers
    DecodeBufferCount,      ///< `HostDecoderDescription`; number of `DecodeBuffers`
    DecodeBuffers,          ///< `HostDecoderDescription`; a `HostDecodeBufferInfo` for each kind of buffer
    DecodeConfigCount,      ///< `HostDecoderDescription`; number of `DecodeConfigs`
    DecodeConfigs,          ///< `HostDecoderDescription`; `HostDecodeConfig`s
    ProcessorGuidCount,     ///< `HostVideoDescription`; number of `ProcessorGuids`
    ProcessorGuids,         ///< `HostVideoDescription`; a `Guid` for each processor, the best first
    ProcessorTargetCount,   ///< number of `ProcessorTargets`
    ProcessorTargets,       ///< formats of the output
    ProcessorOverlayCount,  ///< number of `ProcessorOverlays`
    ProcessorOverlays,      ///< formats of subtitles and menus that can lie over the video
    ProcessorCaps,          ///< `HostProcessorCaps`
    ControlRange,           ///< `HostControlRange` of one colour control
    FilterRange,            ///< always refused with `kInvalidArgument`
    ExtensionGuidCount,     ///< nothing; always 0
    ExtensionGuids,         ///< nothing; writes nothing
};

/// The argument of `GetCaps`. A count is a `uint32_t`. A list is an array with room for as many items as the
/// last count said. Lists of formats and processors may change meanwhile, for example when the computer goes
/// on battery: a longer one is cut off, and a shorter one repeats its last item.
///
/// The library can't check the pointers: a record of another type at `info`, or too little memory at `data`,
/// corrupts the process.
struct HostCapsRequest {
    HostCapsQuery type{};
    uint32_t reserved4 = 0;
    const void* info = nullptr;  ///< record that the query is about; null if there is none
    void* data = nullptr;        ///< gets the answer
    uint32_t dataSize = 0;  ///< bytes at `data`, which only lists of formats and processors heed; 0: enough
    uint32_t reserved28 = 0;
};
static_assert(sizeof(HostCapsRequest) == 32 && offsetof(HostCapsRequest, data) == 16);

/// The decoder that a query is about, and the size of its stream in pixels. A query for the number of its
/// buffers may end after `profile`.
struct HostDecoderDescription {
    const Guid* profile = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
};

/// What the display's plane for video can do. The library adds its bits to those that the host has set.
/// Without such a plane, all fields but the first and the last become 0.
struct HostOverlayCaps {
    uint32_t head = 0;                ///< display that the host asks about; only passed through
    uint32_t caps = 0;                ///< Direct3D 9's capability bits of overlays
    uint32_t colorKeyCaps = 0;        ///< Direct3D 9's bits for colour keys
    uint32_t effectCaps = 0;          ///< Direct3D 9's bits for effects on the picture, such as stretching
    uint32_t maxVisibleOverlays = 0;  ///< always 1
    uint32_t minOverlayStretch = 0;   ///< smallest scale, in thousandths
    uint32_t maxOverlayStretch = 0;   ///< largest scale, in thousandths
};
static_assert(sizeof(HostOverlayCaps) == 28);

/// A kind of buffer in which an application hands a decoder its input, and how large it has to be.
struct HostDecodeBufferInfo {
    uint32_t format = 0;  ///< purpose of the buffer: a `HostDecodeBuffer` (decoder_names.h)
    uint32_t width = 0;   ///< bytes in a row
    uint32_t height = 0;  ///< number of rows
    uint32_t pool = 0;    ///< Direct3D 9 memory pool; always 1, system memory
};
static_assert(sizeof(HostDecodeBufferInfo) == 16);

/// How an application and a decoder share the work. The fields are those of Direct3D's decoder
/// configurations. Applications take one of the library's configurations as it is; fields that it always
/// leaves 0 have no comment.
struct HostDecodeConfig {
    std::array<Guid, 3> encryption{};  ///< always the GUID for "not encrypted"
    /// 0: no bitstream, but macroblocks that the application has parsed, or an image; 1: the bitstream with
    /// the codec's own slice control; 2: with short slice control (`HostShortSlice`); 4: the same for H.264
    /// with two views.
    uint32_t bitstreamRaw = 0;
    uint32_t macroblockRasterOrder = 0;  ///< 1: macroblocks come row by row
    uint32_t residualsByHost = 0;
    uint32_t spatialResiduals8 = 0;
    uint32_t residualSubtraction8 = 0;
    uint32_t spatialClippingByHost = 0;
    uint32_t spatialResidualsInterleaved = 0;
    uint32_t intraResidualsUnsigned = 0;
    uint32_t residualsByAccelerator = 0;  ///< 1: the GPU does the inverse transform
    /// 1: coefficients come in the order of their block, not of the stream's scan.
    uint32_t inverseScanByHost = 0;
    uint32_t specificIdct = 0;         ///< 2: the codec defines the exact inverse transform
    uint32_t groupedCoefficients = 0;  ///< number of views of H.264 streams that have several; else 0
    uint16_t minTargets = 0;       ///< fewest targets that the application should make; 0: the codec says it
    uint16_t decoderSpecific = 0;  ///< distinguishes configurations that are equal otherwise
};
static_assert(sizeof(HostDecodeConfig) == 100 && offsetof(HostDecodeConfig, minTargets) == 96);

}  // namespace mmd
