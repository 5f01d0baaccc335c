/*
 * Encodes a film into an MPEG-4 stream with xvidcore. CodeMpeg4 hands the drawn or woven pictures
 * to one encoder in order and appends whatever bytes each call returns, then keeps calling without
 * a picture until the encoder has given back those it held. StartXvid has to come before other
 * calls of the library, so CodeMpeg4 begins with it.
 */
#include <array>
#include <stdexcept>
#include <xvid.h>

#include "coders.h"

namespace {

/// Quantisation matrices with larger steps for high frequencies, in raster order as the library expects.
std::array<unsigned char, 64> Ramp(int first, int step) {
    std::array<unsigned char, 64> matrix{};
    // The step is multiplied by column plus row, 0 to 14, so Ramp(8, 3) runs from 8 to 50 and
    // Ramp(16, 2) from 16 to 44, well within a byte.
    for (int i = 0; i < 64; ++i) matrix[i] = static_cast<unsigned char>(first + step * (i % 8 + i / 8));
    return matrix;
}

std::vector<uint8_t> Narrow(const std::vector<uint16_t>& samples) { return {samples.begin(), samples.end()}; }

}  // namespace

void StartXvid() {
    // A static local is initialised once even if several threads arrive together. The stored
    // result makes later calls throw as well after a failure.
    static const int result = [] {
        xvid_gbl_init_t library{};
        library.version = XVID_VERSION;
        library.cpu_flags = XVID_CPU_FORCE;  // plain code gives the same clip on every machine
        return xvid_global(nullptr, XVID_GBL_INIT, &library, nullptr);
    }();
    if (result < 0) throw std::runtime_error("xvidcore doesn't start");
}

Bytes CodeMpeg4(const Film& film, const Mpeg4Tools& tools) {
    StartXvid();

    xvid_enc_create_t create{};
    create.version = XVID_VERSION;
    create.profile = XVID_PROFILE_AS_L4;
    create.width = film.width;
    create.height = film.height;
    create.fincr = 1;
    create.fbase = 25;
    create.max_bframes = tools.bPictures;
    create.bquant_ratio = 150;
    create.max_key_interval = 12;
    create.global = XVID_GLOBAL_CLOSED_GOP | (tools.packed ? XVID_GLOBAL_PACKED : 0);
    if (xvid_encore(nullptr, XVID_ENC_CREATE, &create, nullptr) < 0) {
        throw std::runtime_error("xvidcore refused " + film.title);
    }

    std::array intra = Ramp(8, 3), inter = Ramp(16, 2);
    // Three bytes per pixel, twice the 1.5 of a raw 4:2:0 picture.
    Bytes stream, buffer(static_cast<size_t>(film.width) * film.height * 3);
    for (int picture = 0;; ++picture) {
        xvid_enc_frame_t frame{};
        frame.version = XVID_VERSION;
        frame.vop_flags = XVID_VOP_HALFPEL | XVID_VOP_INTER4V;
        frame.motion = XVID_ME_ADVANCEDDIAMOND16 | XVID_ME_HALFPELREFINE16 | XVID_ME_EXTSEARCH16 |
                       XVID_ME_HALFPELREFINE8;
        if (tools.quarterSamples) {
            frame.vol_flags |= XVID_VOL_QUARTERPEL;
            frame.motion |= XVID_ME_QUARTERPELREFINE16 | XVID_ME_QUARTERPELREFINE8;
        }
        if (tools.matrices) {
            frame.vol_flags |= XVID_VOL_MPEGQUANT;
            frame.quant_intra_matrix = intra.data();
            frame.quant_inter_matrix = inter.data();
        }
        if (tools.interlaced) {
            frame.vol_flags |= XVID_VOL_INTERLACING;
            frame.vop_flags |= XVID_VOP_TOPFIELDFIRST | XVID_VOP_ALTERNATESCAN;
        }
        frame.quant = 4;
        frame.bitstream = buffer.data();
        frame.length = static_cast<int>(buffer.size());
        // Declared outside the branch below because the encoder reads the samples through plain
        // pointers during the call.
        std::array<std::vector<uint8_t>, 3> planes;
        frame.input.csp = XVID_CSP_NULL;
        if (picture < film.pictures) {
            const YuvPicture yuv = (tools.interlaced ? film.Weave(picture) : film.Draw(picture)).Yuv(8);
            planes = {Narrow(yuv.y), Narrow(yuv.u), Narrow(yuv.v)};
            frame.input.csp = XVID_CSP_PLANAR;
            for (int i = 0; i < 3; ++i) {
                frame.input.plane[i] = planes[i].data();
                frame.input.stride[i] = i == 0 ? yuv.width : yuv.chromaWidth;
            }
        }
        const int bytes = xvid_encore(create.handle, XVID_ENC_ENCODE, &frame, nullptr);
        // While the film lasts, 0 bytes are normal: the encoder holds the picture back for
        // reordering, and nothing is appended. Past its end, 0 or an error code ends the loop.
        if (bytes < 0 && picture < film.pictures) throw std::runtime_error("xvidcore refused a picture");
        if (bytes <= 0 && picture >= film.pictures) break;
        stream.insert(stream.end(), buffer.begin(), buffer.begin() + bytes);
    }
    xvid_encore(create.handle, XVID_ENC_DESTROY, nullptr, nullptr);
    return stream;
}
