#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <x264.h>

#include "coders.h"

namespace {

void CopyPlane(const std::vector<uint16_t>& samples, int width, uint8_t* plane, int stride) {
    for (size_t row = 0; row * width < samples.size(); ++row) {
        std::copy_n(samples.begin() + static_cast<ptrdiff_t>(row) * width, width, plane + row * stride);
    }
}

void Append(Bytes& stream, const x264_nal_t* units, int bytes) {
    if (bytes < 0) throw std::runtime_error("x264 refused a picture");
    // The units of one call lie behind each other in memory.
    if (bytes > 0) stream.insert(stream.end(), units[0].p_payload, units[0].p_payload + bytes);
}

}  // namespace

Bytes CodeH264(const Film& film, const Options& options) {
    x264_param_t parameters;
    x264_param_default_preset(&parameters, "medium", nullptr);
    parameters.i_width = film.width;
    parameters.i_height = film.height;
    parameters.i_csp = X264_CSP_I420;
    parameters.i_log_level = X264_LOG_ERROR;
    // One thread and plain code give the same clip on every machine.
    parameters.i_threads = 1;
    parameters.b_cpu_independent = 1;
    ForEachOption(options, [&](const std::string& name, const std::string& value) {
        if (x264_param_parse(&parameters, name.c_str(), value.c_str()) != 0) {
            throw std::runtime_error("x264 does not know " + name + "=" + value);
        }
    });
    // OpenH264, which plays the decode engine, draws some B pictures wrongly that use the smallest parts.
    if (parameters.i_bframe > 0) {
        parameters.analyse.inter &=
            ~static_cast<unsigned>(X264_ANALYSE_PSUB16x16 | X264_ANALYSE_PSUB8x8 | X264_ANALYSE_BSUB16x16);
    }

    x264_t* encoder = x264_encoder_open(&parameters);
    if (!encoder) throw std::runtime_error("x264 refused " + film.title);
    x264_picture_t in, out;
    x264_picture_alloc(&in, X264_CSP_I420, film.width, film.height);
    Bytes stream;
    x264_nal_t* units = nullptr;
    int count = 0;
    for (int picture = 0; picture < film.pictures; ++picture) {
        const YuvPicture yuv = film.Draw(picture).Yuv(8);
        CopyPlane(yuv.y, yuv.width, in.img.plane[0], in.img.i_stride[0]);
        CopyPlane(yuv.u, yuv.chromaWidth, in.img.plane[1], in.img.i_stride[1]);
        CopyPlane(yuv.v, yuv.chromaWidth, in.img.plane[2], in.img.i_stride[2]);
        in.i_pts = picture;
        const int bytes = x264_encoder_encode(encoder, &units, &count, &in, &out);
        Append(stream, units, bytes);
    }
    while (x264_encoder_delayed_frames(encoder) > 0) {
        const int bytes = x264_encoder_encode(encoder, &units, &count, nullptr, &out);
        Append(stream, units, bytes);
    }
    x264_picture_clean(&in);
    x264_encoder_close(encoder);
    return stream;
}
