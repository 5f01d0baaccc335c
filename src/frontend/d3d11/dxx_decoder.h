#pragma once

#include <cstdint>
#include <span>

#include "frontend/host_decoder.h"
#include "mmd/dxx_records.h"

namespace mmd {

class DecodeSession;
class DxxDevice;

/// An application's decoder on Direct3D 11. Each operation is one of the host's entries
/// (mmd/dxx_interface.h), and returns a code of host_result.h.
class DxxDecoder final : public HostDecoder {
public:
    explicit DxxDecoder(DxxDevice& device);

    uint32_t CreateDecoder(const DxxDecoderArguments& arguments);

    /// Begins a picture. The second form has further buffers of the application's for the engine.
    uint32_t BeginFrame(const DxxFrameArguments& frame);
    uint32_t BeginFrame(const DxxFrameWithBuffers& frame);
    /// Hands over the picture's buffers. Entries without a surface are skipped. Older and newer hosts have
    /// other forms of the record: `DxxCompressedBuffer`, `DxxCompressedBuffer56` or `DxxCompressedBuffer64`.
    template <typename Buffer>
    uint32_t SubmitBuffers(std::span<const Buffer> buffers);
    uint32_t EndFrame();

    /// Has the engine scale or convert the next pictures.
    uint32_t SetOutputFormat(const DxxOutputDescription& description, uint32_t colorSpace);
    uint32_t Extension(const DxxDecoderExtension& extension);

private:
    DxxDevice& Host() const;
    Status BlackenTarget(VideoSurface* target);
    uint32_t FinishOutput(DecodeSession& session);
};

}  // namespace mmd
