#include "simulator/player/plain_decode.h"

#include <algorithm>
#include <cstdio>
#include <dav1d/dav1d.h>
#include <jpeglib.h>
#include <libde265/de265.h>
#include <new>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>
#include <wels/codec_api.h>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/mpeg_program.h"

namespace sim {
namespace {

template <class Sample>
std::vector<uint16_t> CopyPlane(const void* samples, int stride, uint32_t width, uint32_t height) {
    std::vector<uint16_t> plane;
    for (uint32_t y = 0; y < height; ++y) {
        const auto* row =
            reinterpret_cast<const Sample*>(static_cast<const uint8_t*>(samples) + y * size_t(stride));
        plane.insert(plane.end(), row, row + width);
    }
    return plane;
}

class H264Decoder {
public:
    H264Decoder() {
        WelsCreateDecoder(&decoder_);
        int quiet = WELS_LOG_QUIET;
        decoder_->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
        SDecodingParam parameters{};
        parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
        decoder_->Initialize(&parameters);
    }
    ~H264Decoder() {
        decoder_->Uninitialize();
        WelsDestroyDecoder(decoder_);
    }
    H264Decoder(const H264Decoder&) = delete;

    void Decode(const ByteList& picture) {
        SBufferInfo info{};
        decoder_->DecodeFrameNoDelay(reinterpret_cast<const uint8_t*>(picture.data()),
                                     static_cast<int>(picture.size()), planes_, &info);
        Take(info);
    }
    /// Hands out the pictures that were held back for their order.
    void Flush() {
        int left = 0;
        decoder_->GetOption(DECODER_OPTION_NUM_OF_FRAMES_REMAINING_IN_BUFFER, &left);
        while (left-- > 0) {
            SBufferInfo info{};
            decoder_->FlushFrame(planes_, &info);
            Take(info);
        }
    }
    std::vector<Frame> frames;

private:
    void Take(const SBufferInfo& info) {
        if (info.iBufferStatus != 1) return;
        const SSysMEMBuffer& buffer = info.UsrData.sSystemBuffer;
        Frame frame{uint32_t(buffer.iWidth), uint32_t(buffer.iHeight), {}};
        for (int i = 0; i < 3; ++i) {
            frame.planes[i] = CopyPlane<uint8_t>(planes_[i], buffer.iStride[i > 0], frame.width / (i ? 2 : 1),
                                                 frame.height / (i ? 2 : 1));
        }
        frames.push_back(std::move(frame));
    }

    ISVCDecoder* decoder_ = nullptr;
    uint8_t* planes_[3]{};
};

std::vector<Frame> DecodeMpeg(MpegRequest::Kind kind, ByteView stream) {
    std::vector<Frame> frames;
    for (const MpegImage& image : MpegProgram().Decode({.kind = kind}, stream)) {
        Frame& frame = frames.emplace_back(Frame{image.width, image.height, {}});
        const PlanarPicture picture = image.Planes();
        for (size_t i = 0; i < frame.planes.size(); ++i) {
            const PlanarPicture::Plane& plane = picture.planes[i];
            frame.planes[i] =
                CopyPlane<uint8_t>(plane.samples, static_cast<int>(plane.stride), plane.width, plane.height);
        }
    }
    return frames;
}

}  // namespace

std::vector<Frame> DecodeH264(ByteView stream) {
    H264Decoder decoder;
    ByteList picture;
    ByteView sequenceSet;
    bool hasSlice = false;
    for (ByteView unit : SplitUnits(stream)) {
        const h264::UnitHeader header(unit[0]);
        const bool continues = header.IsSlice() && !(std::to_integer<uint32_t>(unit[1]) & 0x80);
        if (hasSlice && !continues) {
            decoder.Decode(picture);
            picture.clear();
            hasSlice = false;
        }
        // Streams may repeat their set. Another one begins another stream.
        if (header.type == h264::UnitType::SequenceSet && !std::ranges::equal(unit, sequenceSet)) {
            decoder.Flush();
            sequenceSet = unit;
        }
        picture.insert(picture.end(), {std::byte{0}, std::byte{0}, std::byte{1}});
        picture.insert(picture.end(), unit.begin(), unit.end());
        hasSlice |= header.IsSlice();
    }
    decoder.Decode(picture);
    decoder.Flush();
    return std::move(decoder.frames);
}

std::vector<Frame> DecodeHevc(ByteView stream) {
    de265_decoder_context* decoder = de265_new_decoder();
    de265_push_data(decoder, stream.data(), static_cast<int>(stream.size()), 0, nullptr);
    de265_flush_data(decoder);
    std::vector<Frame> frames;
    for (int more = 1; more;) {
        if (!de265_isOK(de265_decode(decoder, &more))) break;
        while (const de265_image* image = de265_get_next_picture(decoder)) {
            Frame frame{
                uint32_t(de265_get_image_width(image, 0)), uint32_t(de265_get_image_height(image, 0)), {}};
            for (int i = 0; i < 3; ++i) {
                int stride = 0;
                const uint8_t* samples = de265_get_image_plane(image, i, &stride);
                const uint32_t width = de265_get_image_width(image, i),
                               height = de265_get_image_height(image, i);
                frame.planes[i] = de265_get_bits_per_pixel(image, i) > 8
                                      ? CopyPlane<uint16_t>(samples, stride, width, height)
                                      : CopyPlane<uint8_t>(samples, stride, width, height);
            }
            frames.push_back(std::move(frame));
        }
    }
    de265_free_decoder(decoder);
    return frames;
}

std::vector<Frame> DecodeMpeg2(ByteView stream) { return DecodeMpeg(MpegRequest::Mpeg2Film, stream); }
std::vector<Frame> DecodeMpeg4(ByteView stream) { return DecodeMpeg(MpegRequest::Mpeg4Film, stream); }

std::vector<Frame> DecodeVp9(const std::vector<ByteView>& packets) {
    vpx_codec_ctx_t decoder;
    if (vpx_codec_dec_init(&decoder, vpx_codec_vp9_dx(), nullptr, 0) != VPX_CODEC_OK) throw std::bad_alloc();
    std::vector<Frame> frames;
    for (const ByteView packet : packets) {
        vpx_codec_decode(&decoder, reinterpret_cast<const uint8_t*>(packet.data()),
                         static_cast<unsigned>(packet.size()), nullptr, 0);
        vpx_codec_iter_t next = nullptr;
        while (const vpx_image_t* image = vpx_codec_get_frame(&decoder, &next)) {
            Frame frame{image->d_w, image->d_h, {}};
            for (uint32_t i = 0; i < 3; ++i) {
                const uint32_t width = (image->d_w + (i > 0)) >> (i > 0),
                               height = (image->d_h + (i > 0)) >> (i > 0);
                const auto copy = image->bit_depth > 8 ? CopyPlane<uint16_t> : CopyPlane<uint8_t>;
                frame.planes[i] = copy(image->planes[i], image->stride[i], width, height);
            }
            frames.push_back(std::move(frame));
        }
    }
    vpx_codec_destroy(&decoder);
    return frames;
}

std::vector<Frame> DecodeAv1(const std::vector<ByteView>& packets) {
    Dav1dSettings settings;
    dav1d_default_settings(&settings);
    settings.n_threads = settings.max_frame_delay = 1;
    Dav1dContext* decoder = nullptr;
    if (dav1d_open(&decoder, &settings) != 0) throw std::bad_alloc();
    std::vector<Frame> frames;
    const auto take = [&] {
        Dav1dPicture picture{};
        while (dav1d_get_picture(decoder, &picture) == 0) {
            Frame frame{static_cast<uint32_t>(picture.p.w), static_cast<uint32_t>(picture.p.h), {}};
            for (uint32_t i = 0; i < 3; ++i) {
                const uint32_t half = i > 0, width = (frame.width + half) >> half,
                               height = (frame.height + half) >> half;
                const auto copy = picture.p.bpc > 8 ? CopyPlane<uint16_t> : CopyPlane<uint8_t>;
                if (picture.data[i]) {
                    frame.planes[i] =
                        copy(picture.data[i], static_cast<int>(picture.stride[half]), width, height);
                } else {
                    const auto grey = static_cast<uint16_t>(1 << (picture.p.bpc - 1));
                    frame.planes[i].assign(size_t{width} * height, grey);
                }
            }
            frames.push_back(std::move(frame));
            dav1d_picture_unref(&picture);
        }
    };
    for (const ByteView packet : packets) {
        Dav1dData data{};
        std::ranges::copy(packet, reinterpret_cast<std::byte*>(dav1d_data_create(&data, packet.size())));
        while (data.sz > 0) {
            dav1d_send_data(decoder, &data);
            take();
        }
    }
    take();
    dav1d_close(&decoder);
    return frames;
}

Frame DecodeJpeg(ByteView image) {
    jpeg_decompress_struct decoder{};
    jpeg_error_mgr errors;
    decoder.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, reinterpret_cast<const unsigned char*>(image.data()), image.size());
    jpeg_read_header(&decoder, TRUE);
    decoder.out_color_space = JCS_YCbCr;
    decoder.do_fancy_upsampling = FALSE;
    jpeg_start_decompress(&decoder);
    Frame frame{decoder.output_width, decoder.output_height, {}};
    std::vector<uint8_t> row(size_t{3} * frame.width);
    while (decoder.output_scanline < frame.height) {
        JSAMPROW pointer = row.data();
        jpeg_read_scanlines(&decoder, &pointer, 1);
        for (size_t i = 0; i < row.size(); ++i) frame.planes[i % 3].push_back(row[i]);
    }
    jpeg_finish_decompress(&decoder);
    jpeg_destroy_decompress(&decoder);
    return frame;
}

}  // namespace sim
