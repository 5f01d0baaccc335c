#include <algorithm>
#include <stdexcept>
#include <xvid.h>

#include "decoders.h"

Mpeg4Pictures::Mpeg4Pictures() {
    xvid_gbl_init_t library{};
    library.version = XVID_VERSION;
    xvid_global(nullptr, XVID_GBL_INIT, &library, nullptr);
    xvid_dec_create_t create{};
    create.version = XVID_VERSION;
    if (xvid_decore(nullptr, XVID_DEC_CREATE, &create, nullptr) < 0) {
        throw std::runtime_error("xvidcore makes no decoder");
    }
    decoder_ = create.handle;
}

Mpeg4Pictures::~Mpeg4Pictures() { xvid_decore(decoder_, XVID_DEC_DESTROY, nullptr, nullptr); }

std::vector<Picture> Mpeg4Pictures::Decode(Bytes stream, bool flush) {
    // The library reads ahead.
    constexpr size_t kBehind = 64;
    constexpr uint8_t kGrey = 128;  // where the library leaves out half a block
    size_t left = stream.size();
    stream.resize(left + kBehind);
    const uint8_t* next = stream.data();
    std::vector<Picture> pictures;
    for (Picture picture; left > 0 || flush;) {
        xvid_dec_frame_t frame{};
        frame.version = XVID_VERSION;
        frame.bitstream = left > 0 ? const_cast<uint8_t*>(next) : nullptr;
        frame.length = left > 0 ? static_cast<int>(left) : -1;
        // The library tells the size before it has a picture.
        const size_t luma = size_t{picture.width} * picture.height;
        const size_t columns = (picture.width + 1) / 2, chroma = columns * ((picture.height + 1) / 2);
        picture.samples.resize(luma + 2 * chroma, kGrey);
        frame.output.csp = picture.samples.empty() ? XVID_CSP_NULL : XVID_CSP_PLANAR;
        for (int i = 0; i < 3; ++i) {
            frame.output.plane[i] = picture.samples.data() + (i == 0 ? 0 : luma + chroma * (i - 1));
            frame.output.stride[i] = static_cast<int>(i == 0 ? picture.width : columns);
        }
        xvid_dec_stats_t stats{};
        stats.version = XVID_VERSION;
        const int used = xvid_decore(decoder_, XVID_DEC_DECODE, &frame, &stats);
        if (stats.type == XVID_TYPE_VOL) {
            picture.width = static_cast<uint32_t>(stats.data.vol.width);
            picture.height = static_cast<uint32_t>(stats.data.vol.height);
        } else if (stats.type > 0) {
            pictures.push_back(picture);
        }
        if (left == 0 && stats.type <= 0) break;
        if (left > 0 && used <= 0) break;
        const size_t step = std::min(left, static_cast<size_t>(std::max(used, 0)));
        next += step;
        left -= step;
    }
    return pictures;
}
