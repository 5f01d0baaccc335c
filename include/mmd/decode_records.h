#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/guid.h"
#include "mmd/host_records.h"

// Arguments of the entries through which a Direct3D 9 host passes on an application's decode calls. The host
// names a decoder by the handle that its creation has returned.
//
// An application asks which decoders there are (`GetCaps`), makes one, its buffers and its targets. For each
// picture it then sets the target, begins the frame, fills the buffers, executes them and ends the frame.
// After the execution it may fill the buffers again. Targets have the size of coded pictures, which may be
// larger than what is shown. A codec's picture parameters number the pictures: the number that they give the
// current picture stands for its target when later pictures refer to it.
//
// On GPUs of family 110, reference pictures of decoders lie in the video memory that the CPU can access. With
// 256 MB of it, three H.264 decoders of 1920 x 1080 fit: a fourth one is made, but refuses its first picture.

namespace mmd {

struct HostDecodeConfig;

/// Pictures per second, as a fraction.
struct HostRate {
    uint32_t numerator = 0;
    uint32_t denominator = 0;
};

/// Argument of `DeviceEntry::CreateDecodeDevice`. Succeeds also if the GPU lacks the codec; each picture is
/// then refused with `host_result::kUnexpected`. `HostCapsQuery::DecodeGuids` lists what the GPU has.
struct HostDecodeDeviceRequest {
    const Guid* profile = nullptr;  ///< codec and profile (decoder_names.h)
    uint32_t width = 0;             ///< of the stream's pictures, in pixels
    uint32_t height = 0;
    uint32_t reserved16 = 0;
    uint32_t format = 0;    ///< format of the targets: FOURCC "P010", or anything else for NV12
    HostRate inputRate{};   ///< pictures that are decoded; 0 if unknown
    HostRate outputRate{};  ///< pictures that are shown; 0 if unknown
    uint64_t reserved40 = 0;
    /// Mustn't be null; one that `HostCapsQuery::DecodeConfigs` has listed.
    const HostDecodeConfig* config = nullptr;
    HostHandle decoder = 0;  ///< out: handle of the decoder; 0 if the request fails
};
static_assert(sizeof(HostDecodeDeviceRequest) == 64 && offsetof(HostDecodeDeviceRequest, config) == 48);

/// Argument of `DeviceEntry::SetDecodeRenderTarget`: the surface that gets the next pictures.
struct HostDecodeTarget {
    HostHandle decoder = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20 = 0;
};
static_assert(sizeof(HostDecodeTarget) == 24);

/// Argument of `DeviceEntry::DecodeBeginFrame` and `DeviceEntry::DecodeEndFrame`.
struct HostDecodeFrame {
    HostHandle decoder = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(HostDecodeFrame) == 16);

/// Data of a picture in one of the application's buffers. The format with which the buffer was made says what
/// they are (`HostDecodeBuffer`).
struct HostCompressedBuffer {
    HostHandle resource = 0;
    uint32_t reserved8 = 0;
    uint32_t subresource = 0;
    uint32_t dataOffset = 0;  ///< of the data, in bytes from the buffer's start
    uint32_t dataSize = 0;    ///< bytes
    uint32_t firstMacroblock = 0;
    uint32_t macroblockCount = 0;  ///< for decoders whose application parses the stream
    uint64_t reserved32[3]{};
};
static_assert(sizeof(HostCompressedBuffer) == 56 && offsetof(HostCompressedBuffer, dataOffset) == 16);

/// Argument of `DeviceEntry::DecodeExecute`: all buffers of a picture, or of a part of it.
struct HostDecodeBuffers {
    HostHandle decoder = 0;
    uint32_t count = 0;  ///< number of `buffers`
    uint32_t reserved12 = 0;
    const HostCompressedBuffer* buffers = nullptr;
};
static_assert(sizeof(HostDecodeBuffers) == 24);

/// A block of an application's memory.
struct HostPrivateData {
    void* data = nullptr;
    uint32_t size = 0;  ///< bytes
    uint32_t reserved12 = 0;
};
static_assert(sizeof(HostPrivateData) == 16);

/// Argument of `DeviceEntry::DecodeExtensionExecute`: a call whose meaning only the application and the
/// library know.
struct HostDecodeExtension {
    HostHandle decoder = 0;
    uint32_t function = 0;  ///< such as `kReportStatus` (decoder_names.h)
    uint32_t reserved12 = 0;
    const HostPrivateData* input = nullptr;   ///< for the function; may be null if it takes none
    const HostPrivateData* output = nullptr;  ///< gets the function's answer
    uint64_t reserved32[2]{};
};
static_assert(sizeof(HostDecodeExtension) == 48 && offsetof(HostDecodeExtension, input) == 16);

}  // namespace mmd
