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

/// The kinds of buffers through which an application feeds a decoder.
using BufferKind = mmd::HostDecodeBuffer;

/// Where a codec's report on a picture has what; the picture's number comes first.
struct ReportLayout {
    size_t bytes = 0;  ///< 0: the decoder gives none
    size_t surface = 0, status = 0;
};

/// What an application wants decoded.
struct VideoStream {
    mmd::Guid profile;
    uint32_t format = kNv12;  ///< of the decode targets
    ReportLayout report{};
    bool mayGrow = false;  ///< pictures refer to smaller ones, so that the decoder needs room for the largest
    bool hasShortSlices = false;  ///< large pictures may go through the decoder's buffers in several calls
};

/// An application's way to a device and its decoder, through either host. Operations answer 0 or the host's
/// error code.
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
    /// Asks the device what it has, and gets a decoder and the buffers for it.
    virtual uint32_t Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) = 0;
    /// The end of the decoder.
    virtual void Close() = 0;
    virtual uint32_t Begin(SurfaceHandle target) = 0;
    virtual uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers) = 0;
    virtual uint32_t End() = 0;
    virtual uint32_t Report(std::span<std::byte> out) = 0;

    /// The host's or the library's name for the decoder; 0 without one.
    virtual mmd::HostHandle Decoder() const = 0;
};

std::unique_ptr<VideoPath> MakeVideoPath(Dx9Device& device);
std::unique_ptr<VideoPath> MakeVideoPath(Dx11Device& device);

/// Whether the device lists the stream's profile.
bool IsOffered(Dx9Device& device, const VideoStream& stream);
bool IsOffered(Dx11Device& device, const VideoStream& stream);

}  // namespace sim
