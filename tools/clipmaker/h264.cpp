/*
 * Encodes a film as H.264 with x264 and returns the stream together with the pictures a decoder
 * must get from it. CodeH264 sends the pictures in display order, then drains those the encoder
 * still holds. After each call Take appends the bytes and files the reconstructed picture under
 * its timestamp, because B pictures make the encoder deliver pictures in another order than it
 * received them.
 */
#include <cstdint>
#include <stdexcept>
#include <x264.h>

#include "coders.h"
#include "planes.h"

namespace {

/// The reconstructed picture: what a decoder must output. The encoder keeps it in NV12, with U and V samples
/// interleaved.
YuvPicture Read(const x264_image_t& image, const Film& film) {
    YuvPicture picture{film.width, film.height};
    picture.y = ReadPlane(image.plane[0], image.i_stride[0], film.width, film.height);
    if (image.i_plane == 1) {
        // Without chroma planes a picture counts as neutral grey, which is the middle of the 8-bit
        // range. The planes are filled so that users of the picture find the same layout as with
        // colours.
        constexpr uint16_t kGrey = 128;
        picture.u.assign(size_t(picture.chromaWidth) * size_t(picture.chromaHeight), kGrey);
        picture.v = picture.u;
        return picture;
    }
    const std::vector<uint16_t> pairs =
        ReadPlane(image.plane[1], image.i_stride[1], 2 * picture.chromaWidth, picture.chromaHeight);
    // A row holds U0 V0 U1 V1 and so on. Its length is even, so even positions are U samples in
    // every row.
    for (size_t i = 0; i < pairs.size(); ++i) (i % 2 == 0 ? picture.u : picture.v).push_back(pairs[i]);
    return picture;
}

void Take(CodedFilm& coded, const Film& film, const x264_nal_t* units, int bytes, const x264_picture_t& out) {
    if (bytes < 0) throw std::runtime_error("x264 refused a picture");
    // The encoder has kept the picture for later, as it does while it collects B pictures, and has
    // nothing valid in the output picture.
    if (bytes == 0) return;
    // All NAL units of one call are contiguous in memory.
    coded.stream.insert(coded.stream.end(), units[0].p_payload, units[0].p_payload + bytes);
    // The timestamp is the picture's number in the film, set in CodeH264. An index outside the
    // film throws instead of writing beyond the list.
    coded.pictures.at(static_cast<size_t>(out.i_pts)) = Read(out.img, film);
}

}  // namespace

CodedFilm CodeH264(const Film& film, const Options& options, bool hasColors) {
    const int colors = hasColors ? X264_CSP_I420 : X264_CSP_I400;
    x264_param_t parameters;
    x264_param_default_preset(&parameters, "medium", nullptr);
    parameters.i_width = film.width;
    parameters.i_height = film.height;
    parameters.i_csp = colors;
    parameters.i_log_level = X264_LOG_ERROR;
    // A single thread and no SIMD code, so that every machine makes the same clip.
    parameters.i_threads = 1;
    parameters.b_cpu_independent = 1;
    // Without this x264 may skip finishing pictures that no other refers to, and they would differ
    // from what a decoder shows.
    parameters.b_full_recon = 1;
    // The options come after the preset and the settings above, so that they can override them. An
    // unknown name or a bad value ends the encoding.
    ForEachOption(options, [&](const std::string& name, const std::string& value) {
        if (x264_param_parse(&parameters, name.c_str(), value.c_str()) != 0) {
            throw std::runtime_error("x264 does not know " + name + "=" + value);
        }
    });

    x264_t* encoder = x264_encoder_open(&parameters);
    if (!encoder) throw std::runtime_error("x264 refused " + film.title);
    x264_picture_t in, out;
    x264_picture_alloc(&in, colors, film.width, film.height);
    CodedFilm coded;
    coded.pictures.resize(static_cast<size_t>(film.pictures));
    x264_nal_t* units = nullptr;
    int count = 0;
    for (int picture = 0; picture < film.pictures; ++picture) {
        const YuvPicture yuv = film.Draw(picture).Yuv(8);
        if (hasColors)
            WritePlanes(yuv, in.img.plane, in.img.i_stride);
        else
            WritePlane(yuv.y, yuv.width, in.img.plane[0], in.img.i_stride[0]);
        // Take relies on this number to find the picture's place.
        in.i_pts = picture;
        const int bytes = x264_encoder_encode(encoder, &units, &count, &in, &out);
        Take(coded, film, units, bytes, out);
    }
    // Calls without an input picture bring out the delayed ones. Their number is checked first, so
    // a film without delay makes no such call.
    while (x264_encoder_delayed_frames(encoder) > 0) {
        const int bytes = x264_encoder_encode(encoder, &units, &count, nullptr, &out);
        Take(coded, film, units, bytes, out);
    }
    x264_picture_clean(&in);
    x264_encoder_close(encoder);
    return coded;
}
