#pragma once

#include <cstdint>

#include "frontend/host_decoder.h"
#include "mmd/decode_records.h"

namespace mmd {

class DecodeSession;
class Dx9GpuDevice;

/// An application's decoder on Direct3D 9. Each operation is one of the host's entries
/// (mmd/decode_records.h), and returns a code of host_result.h.
class Dx9Decoder final : public HostDecoder {
public:
    explicit Dx9Decoder(Dx9GpuDevice& device);

    /// Starts the stream. If the GPU lacks the codec it succeeds without a decoder, and the application gets
    /// an error with its first picture, as Direct3D 9 hosts expect.
    uint32_t CreateDecoder(const HostDecodeDeviceRequest& request);

    uint32_t SetRenderTarget(const HostDecodeTarget& request);
    uint32_t BeginFrame(const HostDecodeFrame& request);
    uint32_t Execute(const HostDecodeBuffers& request);
    uint32_t EndFrame(const HostDecodeFrame& request);
    uint32_t ExtensionExecute(const HostDecodeExtension& request);

private:
    uint32_t ConvertOutput(DecodeSession& session) const;
    bool LockBuffers(const HostDecodeBuffers& request);
    uint32_t ConfigureCpuCopies(const HostPrivateData& input, const HostPrivateData& output);
};

}  // namespace mmd
