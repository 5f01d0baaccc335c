#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "mmd/decode_records.h"
#include "simulator/bitstream/bits.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// The kinds of buffers through which an application feeds a decoder: Direct3D 9 format numbers.
enum class BufferKind : uint32_t {
    Parameters = 150,
    Macroblocks = 151,
    Residual = 152,
    Deblocking = 153,
    Matrices = 154,
    SliceControl = 155,
    Bitstream = 156,
};

/// All that an application hands over for one picture, in the order in which it does so.
struct PictureBuffer {
    BufferKind kind{};
    ByteList data;
    uint32_t macroblocks = 0;  ///< that the data are about, where the application parses the stream
};
using PictureBuffers = std::vector<PictureBuffer>;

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
};

struct PictureReport {
    uint32_t number = 0;
    uint32_t surface = 0;
    uint32_t status = 0;

    bool operator==(const PictureReport&) const = default;
};

/// Whether the device lists the stream's profile.
bool IsOffered(Dx9Device& device, const VideoStream& stream);

/// An application's decoder. It asks the device what it has, gets a decoder and its buffers from it, and
/// hands over pictures step by step. Operations answer 0 or the host's error code.
class VideoDecoder {
public:
    VideoDecoder(Dx9Device& device, const VideoStream& stream, uint32_t width, uint32_t height);
    VideoDecoder(const VideoDecoder&) = delete;
    VideoDecoder& operator=(const VideoDecoder&) = delete;
    ~VideoDecoder();

    /// How its creation went.
    uint32_t Result() const { return result_; }
    explicit operator bool() const { return handle_ != 0; }

    /// All steps for a picture, whose buffers may come in several calls.
    uint32_t Decode(SurfaceHandle target, const PictureBuffers& buffers) {
        return Decode(target, std::span(&buffers, 1));
    }
    uint32_t Decode(SurfaceHandle target, std::span<const PictureBuffers> calls);

    uint32_t Begin(SurfaceHandle target);
    /// Copies a picture's parts into the decoder's buffers and describes them. The next call overwrites them.
    std::vector<mmd::HostCompressedBuffer> Fill(const PictureBuffers& buffers);
    uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers);
    uint32_t End();

    /// The reports that have come since the last call, the newest first.
    std::vector<PictureReport> TakeReports();

    mmd::HostHandle Handle() const { return handle_; }
    Dx9Device& Device() const { return device_; }

private:
    uint32_t Create(uint32_t width, uint32_t height);

    Dx9Device& device_;
    const VideoStream stream_;
    std::map<BufferKind, SurfaceHandle> buffers_;
    mmd::HostHandle handle_ = 0;
    uint32_t result_ = 0;
};

}  // namespace sim
