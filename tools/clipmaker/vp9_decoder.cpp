#include <stdexcept>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

#include "decoders.h"

namespace {

YuvPicture Copy(const vpx_image_t& image) {
    const auto width = static_cast<int>(image.d_w), height = static_cast<int>(image.d_h);
    YuvPicture picture{width, height, (width + 1) / 2, (height + 1) / 2, {}, {}, {}};
    std::vector<uint16_t>* const planes[] = {&picture.y, &picture.u, &picture.v};
    for (int i = 0; i < 3; ++i) {
        const int columns = i == 0 ? width : picture.chromaWidth;
        for (int y = 0; y < (i == 0 ? height : picture.chromaHeight); ++y) {
            const uint8_t* const row = image.planes[i] + ptrdiff_t{y} * image.stride[i];
            for (int x = 0; x < columns; ++x) {
                planes[i]->push_back(image.bit_depth > 8 ? reinterpret_cast<const uint16_t*>(row)[x]
                                                         : row[x]);
            }
        }
    }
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
        vpx_codec_iter_t next = nullptr;
        while (const vpx_image_t* image = vpx_codec_get_frame(&decoder, &next)) film.push_back(Copy(*image));
    });
    vpx_codec_destroy(&decoder);
    return film;
}
