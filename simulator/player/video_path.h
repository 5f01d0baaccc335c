#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>

#include "mmd/decode_records.h"
#include "mmd/decoder_names.h"
#include "simulator/bitstream/bits.h"
#include "simulator/host/dx11_device.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// Types of buffers that an application passes to a decoder.
using BufferKind = mmd::HostDecodeBuffer;

/// Offsets in a codec's status report. It starts with the picture's number.
struct ReportLayout {
    size_t bytes = 0;  ///< size of a report; 0: there are none
    size_t surface = 0, status = 0;
};

/// The decoder that an application needs for a stream.
struct VideoStream {
    mmd::Guid profile;
    uint32_t format = kNv12;  ///< of the decode targets
    ReportLayout report{};
    bool mayGrow =
        false;  ///< the size may change without a key frame, so the decoder is created for the largest one
    bool hasShortSlices =
        false;  ///< slice records without header data; large pictures may need several calls
};

/// An application's access to a device and its decoder, with the calls of Direct3D 9 or 11. Functions return
/// 0 or the host's error code.
class VideoPath {
public:
    VideoPath() = default;
    VideoPath(const VideoPath&) = delete;
    VideoPath& operator=(const VideoPath&) = delete;
    virtual ~VideoPath() = default;

    virtual SurfaceHandle CreateSurface(const SurfaceDescription& description) = 0;
    virtual void DestroySurface(SurfaceHandle surface) = 0;
    virtual SurfaceView View(SurfaceHandle surface) = 0;

    using Buffers = std::map<BufferKind, SurfaceHandle>;
    /// Queries what the device can decode, and creates a decoder with its buffers.
    virtual uint32_t Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) = 0;
    /// Destroys the decoder.
    virtual void Close() = 0;
    virtual uint32_t Begin(SurfaceHandle target) = 0;
    virtual uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers) = 0;
    virtual uint32_t End() = 0;
    virtual uint32_t Report(std::span<std::byte> out) = 0;

    /// The decoder's handle or ticket; 0: there is none.
    virtual mmd::HostHandle Decoder() const = 0;
};

std::unique_ptr<VideoPath> MakeVideoPath(Dx9Device& device);
std::unique_ptr<VideoPath> MakeVideoPath(Dx11Device& device);

/// Whether the device lists the stream's decoder profile.
bool IsOffered(Dx9Device& device, const VideoStream& stream);
bool IsOffered(Dx11Device& device, const VideoStream& stream);

}  // namespace sim
