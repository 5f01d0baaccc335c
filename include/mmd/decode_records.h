#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/guid.h"
#include "mmd/host_records.h"

// The arguments with which the Direct3D 9 host passes an application's decode calls on. The host names a
// decode device by the handle that its creation returned.
//
// An application asks what there is (`GetCaps`), makes the decoder, its buffers and its targets, and then for
// each picture sets the target, begins the frame, fills the buffers, executes them and ends the frame.
// Between execution and the next picture the buffers are free again. Targets have room for pictures as the
// stream codes them, which may be larger than what is shown of them. What the parameters call the current
// picture's index is the target's name for the pictures to come.
//
// A GPU of family 110 keeps what its decoders refer to in the memory that the CPU sees. Where that is 256 MB,
// three decoders for H.264 of 1920 x 1080 fill it: the first picture of another one is refused.

namespace mmd {

struct HostDecodeConfig;

struct HostRate {
    uint32_t numerator = 0;
    uint32_t denominator = 0;
};

/// For `DeviceEntry::CreateDecodeDevice`. A GPU that lacks the codec takes it all the same, and then refuses
/// each picture with 0x8000FFFF: `HostCapsQuery::DecodeGuids` lists what it has.
struct HostDecodeDeviceRequest {
    const Guid* profile = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved16 = 0;
    uint32_t format = 0;  ///< of the decode targets
    HostRate inputRate{};
    HostRate outputRate{};
    uint64_t reserved40 = 0;
    const HostDecodeConfig* config = nullptr;
    HostHandle decoder = 0;  ///< out; 0 when the request fails
};
static_assert(sizeof(HostDecodeDeviceRequest) == 64 && offsetof(HostDecodeDeviceRequest, config) == 48);

/// For `DeviceEntry::SetDecodeRenderTarget`.
struct HostDecodeTarget {
    HostHandle decoder = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20 = 0;
};
static_assert(sizeof(HostDecodeTarget) == 24);

/// For `DeviceEntry::DecodeBeginFrame` and `DeviceEntry::DecodeEndFrame`.
struct HostDecodeFrame {
    HostHandle decoder = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(HostDecodeFrame) == 16);

/// A part of a picture, in a buffer whose format tells what it is (`HostDecodeBuffer`).
struct HostCompressedBuffer {
    HostHandle resource = 0;
    uint32_t reserved8 = 0;
    uint32_t subresource = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t firstMacroblock = 0;
    uint32_t macroblockCount = 0;
    uint64_t reserved32[3]{};
};
static_assert(sizeof(HostCompressedBuffer) == 56 && offsetof(HostCompressedBuffer, dataOffset) == 16);

/// For `DeviceEntry::DecodeExecute`.
struct HostDecodeBuffers {
    HostHandle decoder = 0;
    uint32_t count = 0;
    uint32_t reserved12 = 0;
    const HostCompressedBuffer* buffers = nullptr;
};
static_assert(sizeof(HostDecodeBuffers) == 24);

struct HostPrivateData {
    void* data = nullptr;
    uint32_t size = 0;
    uint32_t reserved12 = 0;
};
static_assert(sizeof(HostPrivateData) == 16);

/// For `DeviceEntry::DecodeExtensionExecute`: a call whose meaning only the application and the library know.
struct HostDecodeExtension {
    HostHandle decoder = 0;
    uint32_t function = 0;  ///< such as `kReportStatus` (decoder_names.h)
    uint32_t reserved12 = 0;
    const HostPrivateData* input = nullptr;
    const HostPrivateData* output = nullptr;
    uint64_t reserved32[2]{};
};
static_assert(sizeof(HostDecodeExtension) == 48 && offsetof(HostDecodeExtension, input) == 16);

}  // namespace mmd
