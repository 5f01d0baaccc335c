/*
 * Decodes a run of VP9 packets with libvpx and returns a copy of each frame that comes out, in
 * output order.
 */
#include <stdexcept>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

#include "decoders.h"
#include "planes.h"

namespace {

YuvPicture Copy(const vpx_image_t& image) {
    // `d_w` and `d_h` are the visible size; the stored planes may be larger.
    YuvPicture picture{static_cast<int>(image.d_w), static_cast<int>(image.d_h)};
    ReadPlanes(picture, image.planes, image.stride, image.bit_depth > 8);
    return picture;
}

}  // namespace

std::vector<YuvPicture> DecodeVp9(const Bytes& packets) {
    vpx_codec_ctx_t decoder;
    if (vpx_codec_dec_init(&decoder, vpx_codec_vp9_dx(), nullptr, 0) != VPX_CODEC_OK) throw std::bad_alloc();
    std::vector<YuvPicture> film;
    ForEachPacket(packets, [&](const uint8_t* data, size_t size) {
        if (vpx_codec_decode(&decoder, data, static_cast<unsigned>(size), nullptr, 0) != VPX_CODEC_OK) {
            throw std::runtime_error("libvpx can't decode what it has coded");
        }
        // A null iterator starts at this packet's first frame. The images belong to the decoder
        // and last only until its next call, hence the copies.
        vpx_codec_iter_t next = nullptr;
        while (const vpx_image_t* image = vpx_codec_get_frame(&decoder, &next)) film.push_back(Copy(*image));
    });
    vpx_codec_destroy(&decoder);
    return film;
}
