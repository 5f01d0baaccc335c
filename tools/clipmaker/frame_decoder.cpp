/*
 * Decodes a series of JPEG images, joined without anything between them, into planar pictures with
 * libavcodec. DecodeJpeg cuts the stream into images and passes them one at a time to a
 * FrameDecoder, which appends what comes out to its film in the same order. Failures to open the
 * decoder or to accept an image are thrown as exceptions.
 */
#include <algorithm>
#include <stdexcept>

#include "decoders.h"
#include "planes.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

namespace {

YuvPicture Copy(const AVFrame& frame) {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    // Rounds up, as a chroma sample at the edge may cover a single column or row: a width of 321
    // halved gives 161. A shift of 0 returns the side unchanged.
    const auto share = [](int side, int log2) { return (side + (1 << log2) - 1) >> log2; };
    YuvPicture picture{frame.width, frame.height, share(frame.width, format.log2_chroma_w),
                       share(frame.height, format.log2_chroma_h)};
    ReadPlanes(picture, frame.data, frame.linesize, format.comp[0].depth > 8);
    return picture;
}

class FrameDecoder {
public:
    explicit FrameDecoder(AVCodecID codec) : context_(avcodec_alloc_context3(avcodec_find_decoder(codec))) {
        // With several threads libavcodec may hold frames back until it is drained. Take expects
        // the frames of a packet right after sending it.
        context_->thread_count = 1;
        if (avcodec_open2(context_, nullptr, nullptr) < 0)
            throw std::runtime_error("libavcodec lacks a decoder");
    }
    ~FrameDecoder() {
        av_frame_free(&frame_);
        av_packet_free(&packet_);
        avcodec_free_context(&context_);
    }
    // A copy would own the same libavcodec objects, and they would be freed twice.
    FrameDecoder(const FrameDecoder&) = delete;
    FrameDecoder& operator=(const FrameDecoder&) = delete;

    void Take(const uint8_t* data, size_t size) {
        Bytes padded(data, data + size);
        // libavcodec's readers may run past the end of the data, so it demands this many extra
        // bytes; resizing fills them with zeros. The packet's size leaves them out.
        padded.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);
        packet_->data = padded.data();
        packet_->size = static_cast<int>(size);
        if (avcodec_send_packet(context_, packet_) < 0)
            throw std::runtime_error("libavcodec refused a packet");
        while (avcodec_receive_frame(context_, frame_) == 0) film.push_back(Copy(*frame_));
    }

    std::vector<YuvPicture> film;

private:
    AVCodecContext* context_;
    AVPacket* packet_ = av_packet_alloc();
    AVFrame* frame_ = av_frame_alloc();
};

}  // namespace

std::vector<YuvPicture> DecodeJpeg(const Bytes& images) {
    // The marker for the end of an image, directly followed by the one for the start of the next.
    constexpr uint8_t kBetween[]{0xFF, 0xD9, 0xFF, 0xD8};
    FrameDecoder decoder(AV_CODEC_ID_MJPEG);
    for (auto image = images.begin(); image != images.end();) {
        auto end = std::search(image, images.end(), std::begin(kBetween), std::end(kBetween));
        // Leaves the end marker with this image and the start marker with the next one. The last
        // image has no successor and extends to the end of the stream.
        if (end != images.end()) end += 2;
        decoder.Take(&*image, static_cast<size_t>(end - image));
        image = end;
    }
    // A member isn't moved out of a local object by itself; without the move all the pictures
    // would be copied.
    return std::move(decoder.film);
}
