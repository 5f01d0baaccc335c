/*
 * Encodes a film as HEVC with x265 at the given bit depth and returns the stream with the
 * reconstructed pictures. CodeHevc writes the stream's headers, sends the pictures in display
 * order and then drains the encoder. Its lambda makes each encoding call, appends the units and
 * stores a finished picture by timestamp, as pictures come out in coding order.
 */
#include <stdexcept>
#include <x265.h>

#include "coders.h"
#include "planes.h"

namespace {

void Append(Bytes& stream, const x265_nal* units, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        // The units belong to the encoder, which reuses them in later calls, so their bytes are
        // copied at once.
        stream.insert(stream.end(), units[i].payload, units[i].payload + units[i].sizeBytes);
    }
}

/// Samples in the encoder's format: bytes, or 16-bit words for more than eight bits.
Bytes Plane(const std::vector<uint16_t>& samples, int bitDepth) {
    Bytes bytes;
    for (uint16_t sample : samples) {
        bytes.push_back(static_cast<uint8_t>(sample));
        // The low byte comes first: a 10-bit sample of 700, or 0x2BC, becomes 0xBC and 0x02. This
        // fits the 16-bit words of a little-endian machine.
        if (bitDepth > 8) bytes.push_back(static_cast<uint8_t>(sample >> 8));
    }
    return bytes;
}

/// The reconstructed picture: what a decoder must output.
YuvPicture Read(const x265_picture& out, const Film& film, int bitDepth) {
    YuvPicture picture{film.width, film.height};
    ReadPlanes(picture, out.planes, out.stride, bitDepth > 8);
    return picture;
}

}  // namespace

CodedFilm CodeHevc(const Film& film, int bitDepth, const Options& options) {
    // x265 is built separately for each bit depth. The functions must therefore be called through
    // this table, and it is null if the library lacks the depth.
    const x265_api* api = x265_api_get(bitDepth);
    if (!api) throw std::runtime_error("x265 lacks this bit depth");
    x265_param* parameters = api->param_alloc();
    api->param_default_preset(parameters, "medium", nullptr);
    parameters->sourceWidth = film.width;
    parameters->sourceHeight = film.height;
    parameters->fpsNum = 25;
    parameters->fpsDenom = 1;
    parameters->internalCsp = X265_CSP_I420;
    parameters->logLevel = X265_LOG_ERROR;
    // Leaves out the message in which x265 describes its version and settings, so these don't
    // become part of the clip.
    parameters->bEmitInfoSEI = 0;
    // By default x265 picks the number of parallel frames from the machine's processor, and that
    // number can influence the result.
    parameters->frameNumThreads = 1;
    ForEachOption(options, [&](const std::string& name, const std::string& value) {
        if (api->param_parse(parameters, name.c_str(), value.c_str()) != 0) {
            throw std::runtime_error("x265 does not know " + name + "=" + value);
        }
    });

    x265_encoder* encoder = api->encoder_open(parameters);
    if (!encoder) throw std::runtime_error("x265 refused " + film.title);
    CodedFilm coded;
    coded.pictures.resize(static_cast<size_t>(film.pictures));
    x265_nal* units = nullptr;
    uint32_t count = 0;
    // The parameter sets have to precede the first picture, since a decoder needs them to read it.
    api->encoder_headers(encoder, &units, &count);
    Append(coded.stream, units, count);
    x265_picture* in = api->picture_alloc();
    api->picture_init(parameters, in);
    x265_picture* out = api->picture_alloc();
    // Tells whether a picture came out. The loop over the film ignores this, as the first calls
    // may just fill the encoder's queue; the draining loop below ends by it.
    const auto encode = [&](x265_picture* picture) {
        const int pictures = api->encoder_encode(encoder, &units, &count, picture, out);
        if (pictures < 0) throw std::runtime_error("x265 refused a picture");
        Append(coded.stream, units, count);
        if (pictures > 0) coded.pictures.at(static_cast<size_t>(out->pts)) = Read(*out, film, bitDepth);
        return pictures > 0;
    };
    const int sampleBytes = bitDepth > 8 ? 2 : 1;
    for (int picture = 0; picture < film.pictures; ++picture) {
        const YuvPicture yuv = film.Draw(picture).Yuv(bitDepth);
        // These buffers own the samples, while the input picture merely points to them. They must
        // outlive the encoding call in the same round, in which x265 copies the samples.
        Bytes planes[] = {Plane(yuv.y, bitDepth), Plane(yuv.u, bitDepth), Plane(yuv.v, bitDepth)};
        for (int plane = 0; plane < 3; ++plane) {
            in->planes[plane] = planes[plane].data();
            // Strides count bytes rather than samples: at 640 samples and 10 bits, luma rows take
            // 1280 bytes and chroma rows 640.
            in->stride[plane] = (plane == 0 ? yuv.width : yuv.chromaWidth) * sampleBytes;
        }
        in->bitDepth = bitDepth;
        in->pts = picture;
        encode(in);
    }
    // Without an input picture each call returns one of the delayed pictures, until none is left.
    while (encode(nullptr)) {
    }
    api->picture_free(out);
    api->picture_free(in);
    api->encoder_close(encoder);
    api->param_free(parameters);
    return coded;
}
