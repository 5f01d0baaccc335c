#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mmd/decode_records.h"
#include "simulator/bitstream/bits.h"
#include "simulator/player/video_path.h"

namespace sim {

/// All that an application hands over for one picture, in the order in which it does so.
struct PictureBuffer {
    BufferKind kind{};
    ByteList data;
    uint32_t macroblocks = 0;  ///< that the data are about, where the application parses the stream
};
using PictureBuffers = std::vector<PictureBuffer>;

struct PictureReport {
    uint32_t number = 0;
    uint32_t surface = 0;
    uint32_t status = 0;

    bool operator==(const PictureReport&) const = default;
};

/// An application's decoder. It asks the device what it has, gets a decoder and its buffers from it, and
/// hands over pictures step by step. Operations answer 0 or the host's error code.
class VideoDecoder {
public:
    VideoDecoder(std::unique_ptr<VideoPath> path, const VideoStream& stream, uint32_t width, uint32_t height);
    /// The device is one of either host.
    template <typename Device>
    VideoDecoder(Device& device, const VideoStream& stream, uint32_t width, uint32_t height)
        : VideoDecoder(MakeVideoPath(device), stream, width, height) {}
    VideoDecoder(const VideoDecoder&) = delete;
    VideoDecoder& operator=(const VideoDecoder&) = delete;
    ~VideoDecoder();

    /// How its creation went.
    uint32_t Result() const { return result_; }
    explicit operator bool() const { return Handle() != 0; }

    /// All steps for a picture, whose buffers may come in several calls.
    uint32_t Decode(SurfaceHandle target, const PictureBuffers& buffers);
    uint32_t Decode(SurfaceHandle target, std::span<const PictureBuffers> calls);

    uint32_t Begin(SurfaceHandle target);
    /// Copies a picture's parts into the decoder's buffers and describes them. The next call overwrites them.
    std::vector<mmd::HostCompressedBuffer> Fill(const PictureBuffers& buffers);
    uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers);
    uint32_t End();

    /// The reports that have come since the last call, the newest first.
    std::vector<PictureReport> TakeReports();

    mmd::HostHandle Handle() const { return path_->Decoder(); }
    VideoPath& Device() const { return *path_; }

private:
    const std::unique_ptr<VideoPath> path_;
    const VideoStream stream_;
    VideoPath::Buffers buffers_;
    const uint32_t result_;
};

}  // namespace sim
