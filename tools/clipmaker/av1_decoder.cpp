#include <aom/aom_decoder.h>
#include <aom/aomdx.h>
#include <stdexcept>

#include "decoders.h"

namespace {

std::vector<uint16_t> CopyPlane(const aom_image_t& image, int plane, int width, int height) {
    const bool isWide = image.fmt & AOM_IMG_FMT_HIGHBITDEPTH;
    std::vector<uint16_t> samples;
    for (int y = 0; y < height; ++y) {
        const uint8_t* const row = image.planes[plane] + ptrdiff_t{y} * image.stride[plane];
        for (int x = 0; x < width; ++x) {
            samples.push_back(isWide ? reinterpret_cast<const uint16_t*>(row)[x] : row[x]);
        }
    }
    return samples;
}

YuvPicture Copy(const aom_image_t& image) {
    const auto width = static_cast<int>(image.d_w), height = static_cast<int>(image.d_h);
    YuvPicture picture{width, height, (width + 1) / 2, (height + 1) / 2, {}, {}, {}};
    picture.y = CopyPlane(image, 0, width, height);
    if (image.monochrome) {
        const auto grey = static_cast<uint16_t>(1 << (image.bit_depth - 1));
        picture.u.assign(size_t(picture.chromaWidth) * picture.chromaHeight, grey);
        picture.v = picture.u;
    } else {
        picture.u = CopyPlane(image, 1, picture.chromaWidth, picture.chromaHeight);
        picture.v = CopyPlane(image, 2, picture.chromaWidth, picture.chromaHeight);
    }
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
        aom_codec_iter_t next = nullptr;
        while (const aom_image_t* image = aom_codec_get_frame(&decoder, &next)) film.push_back(Copy(*image));
    });
    aom_codec_destroy(&decoder);
    return film;
}
