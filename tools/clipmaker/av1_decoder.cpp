/*
 * Decodes a buffer of AV1 packets with libaom into pictures in output order. DecodeAv1 feeds the
 * packets one by one to a single decoder, as later ones refer to earlier pictures, and Copy turns
 * each image that comes out into a YuvPicture.
 */
#include <aom/aom_decoder.h>
#include <aom/aomdx.h>
#include <stdexcept>

#include "decoders.h"
#include "planes.h"

namespace {

YuvPicture Copy(const aom_image_t& image) {
    YuvPicture picture{static_cast<int>(image.d_w), static_cast<int>(image.d_h)};
    const bool isWide = image.fmt & AOM_IMG_FMT_HIGHBITDEPTH;
    if (!image.monochrome) {
        ReadPlanes(picture, image.planes, image.stride, isWide);
        return picture;
    }
    // Monochrome images get neutral chroma planes, so that the result is still 4:2:0. Neutral is
    // half the range: 128 for 8 bits, 512 for 10.
    const auto grey = static_cast<uint16_t>(1 << (image.bit_depth - 1));
    picture.y = ReadPlane(image.planes[0], image.stride[0], picture.width, picture.height, isWide);
    picture.u.assign(size_t(picture.chromaWidth) * picture.chromaHeight, grey);
    picture.v = picture.u;
    return picture;
}

}  // namespace

std::vector<YuvPicture> DecodeAv1(const Bytes& packets) {
    aom_codec_ctx_t decoder;
    if (aom_codec_dec_init(&decoder, aom_codec_av1_dx(), nullptr, 0) != AOM_CODEC_OK) throw std::bad_alloc();
    std::vector<YuvPicture> film;
    ForEachPacket(packets, [&](const uint8_t* data, size_t size) {
        if (aom_codec_decode(&decoder, data, size, nullptr) != AOM_CODEC_OK) {
            throw std::runtime_error("libaom can't decode what it has coded");
        }
        // A packet may yield no picture or several, so the iterator starts anew for each packet.
        // Images belong to the decoder, hence the copy before the next decode call.
        aom_codec_iter_t next = nullptr;
        while (const aom_image_t* image = aom_codec_get_frame(&decoder, &next)) film.push_back(Copy(*image));
    });
    aom_codec_destroy(&decoder);
    return film;
}
