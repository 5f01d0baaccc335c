#pragma once

#include <cstdint>
#include <span>

#include "frontend/host_decoder.h"
#include "mmd/dxx_records.h"

namespace mmd {

class DecodeSession;
class DxxDevice;

/// An application's decoder on Direct3D 11. All operations answer 0 or one of the host's error codes.
class DxxDecoder final : public HostDecoder {
public:
    explicit DxxDecoder(DxxDevice& device);

    uint32_t CreateDecoder(const DxxDecoderArguments& arguments);

    uint32_t BeginFrame(const DxxFrameArguments& frame);
    uint32_t BeginFrame(const DxxFrameWithBuffers& frame);
    /// Entries without a buffer are left out.
    uint32_t SubmitBuffers(std::span<const DxxCompressedBuffer> buffers);
    uint32_t SubmitBuffers(std::span<const DxxCompressedBuffer56> buffers);
    uint32_t SubmitBuffers(std::span<const DxxCompressedBuffer64> buffers);
    uint32_t EndFrame();

    /// The engine scales or converts the pictures to come.
    uint32_t SetOutputFormat(const DxxOutputDescription& description, uint32_t colorSpace);
    uint32_t Extension(const DxxDecoderExtension& extension);

private:
    DxxDevice& Host() const;
    template <typename Buffer>
    uint32_t Submit(std::span<const Buffer> buffers);
    uint32_t FinishOutput(DecodeSession& session);
};

}  // namespace mmd
