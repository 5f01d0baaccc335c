#pragma once

#include <cstdint>

#include "frontend/host_decoder.h"
#include "mmd/decode_records.h"

namespace mmd {

class DecodeSession;
class Dx9GpuDevice;

/// What the Direct3D 9 host calls a decode device. All operations answer 0 or one of the host's error codes.
class Dx9Decoder final : public HostDecoder {
public:
    explicit Dx9Decoder(Dx9GpuDevice& device);

    /// Succeeds without a decoder for codecs that the adapter doesn't have; the application then learns it
    /// from its first picture.
    uint32_t CreateDecoder(const HostDecodeDeviceRequest& request);

    uint32_t SetRenderTarget(const HostDecodeTarget& request);
    uint32_t BeginFrame(const HostDecodeFrame& request);
    uint32_t Execute(const HostDecodeBuffers& request);
    uint32_t EndFrame(const HostDecodeFrame& request);
    uint32_t ExtensionExecute(const HostDecodeExtension& request);

private:
    /// What the engine could not write into the target itself.
    uint32_t ConvertOutput(DecodeSession& session) const;
    bool LockBuffers(const HostDecodeBuffers& request);

    uint32_t ConfigureAuxiliaryOutput(const HostPrivateData& input, const HostPrivateData& output);
};

}  // namespace mmd
