#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <span>
#include <vector>

#include "mmd/decode_records.h"
#include "simulator/bitstream/bits.h"
#include "simulator/player/video_path.h"

namespace sim {

/// One of the buffers that an application passes to the decoder for a picture.
struct PictureBuffer {
    BufferKind kind{};
    ByteList data;
    uint32_t macroblocks = 0;  ///< number of macroblocks in it, if the application parses the stream
};
using PictureBuffers = std::vector<PictureBuffer>;

/// A decoder's status report on a picture.
struct PictureReport {
    uint32_t number = 0;
    uint32_t surface = 0;
    uint32_t status = 0;

    bool operator==(const PictureReport&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const PictureReport& report) {
        return out << "picture " << report.number << " on surface " << report.surface << ": status "
                   << report.status;
    }
};

/// An application's decoder, on Direct3D 9 or 11. It queries what the device can decode, creates a decoder
/// with its buffers, and passes pictures step by step. Functions return 0 or the host's error code.
class VideoDecoder {
public:
    VideoDecoder(std::unique_ptr<VideoPath> path, const VideoStream& stream, uint32_t width, uint32_t height);
    /// `Device` is `Dx9Device` or `Dx11Device`.
    template <typename Device>
    VideoDecoder(Device& device, const VideoStream& stream, uint32_t width, uint32_t height)
        : VideoDecoder(MakeVideoPath(device), stream, width, height) {}
    VideoDecoder(const VideoDecoder&) = delete;
    VideoDecoder& operator=(const VideoDecoder&) = delete;
    ~VideoDecoder();

    /// Result of the decoder's creation.
    uint32_t Result() const { return result_; }
    explicit operator bool() const { return Handle() != 0; }

    /// Decodes a picture with all necessary steps. Its buffers may be split into several calls.
    uint32_t Decode(SurfaceHandle target, const PictureBuffers& buffers);
    uint32_t Decode(SurfaceHandle target, std::span<const PictureBuffers> calls);

    uint32_t Begin(SurfaceHandle target);
    /// Copies a picture's data into the decoder's buffers, and describes them. The next call overwrites them.
    std::vector<mmd::HostCompressedBuffer> Fill(const PictureBuffers& buffers);
    uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers);
    uint32_t End();

    /// Status reports since the last call, newest first.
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
