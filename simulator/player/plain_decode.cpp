/*
 * Decodes whole streams and single images in software to get frames for comparison. Films go
 * through DecoderProgram, where the kind of request selects codec and order, and JPEG images
 * through libjpeg.
 */
#include "simulator/player/plain_decode.h"

#include <cstdio>
#include <jpeglib.h>

#include "simulator/gpu/engines/decoder_program.h"

namespace sim {
namespace {

std::vector<Frame> DecodeFilm(DecoderRequest::Kind kind, ByteView stream) {
    std::vector<Frame> frames;
    for (const DecodedImage& image : DecoderProgram().Decode({.kind = kind}, stream)) {
        frames.push_back(ReadFrame(image.Planes()));
    }
    return frames;
}

}  // namespace

std::vector<Frame> DecodeH264(ByteView stream) { return DecodeFilm(DecoderRequest::H264Film, stream); }
std::vector<Frame> DecodeH264AsCoded(ByteView stream) {
    return DecodeFilm(DecoderRequest::H264FilmAsCoded, stream);
}
std::vector<Frame> DecodeHevc(ByteView stream) { return DecodeFilm(DecoderRequest::HevcFilm, stream); }

Frame DecodeJpeg(ByteView image) {
    jpeg_decompress_struct decoder{};
    jpeg_error_mgr errors;
    // The standard handler of libjpeg ends the process on a fatal error, so there is no error to
    // check after the calls below.
    decoder.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, reinterpret_cast<const unsigned char*>(image.data()), image.size());
    jpeg_read_header(&decoder, TRUE);
    // These settings must come after the header is read, which sets defaults, and before
    // decompression starts. YCbCr avoids a conversion to RGB.
    decoder.out_color_space = JCS_YCbCr;
    decoder.do_fancy_upsampling = FALSE;
    jpeg_start_decompress(&decoder);
    Frame frame{decoder.output_width, decoder.output_height, {}};
    for (std::vector<uint16_t>& plane : frame.planes) plane.reserve(size_t{frame.width} * frame.height);
    std::vector<uint8_t> row(size_t{3} * frame.width);
    while (decoder.output_scanline < frame.height) {
        JSAMPROW pointer = row.data();
        jpeg_read_scanlines(&decoder, &pointer, 1);
        // A row holds the three components of each pixel in turn: index 4 is the second pixel's
        // sample for plane 1.
        for (size_t i = 0; i < row.size(); ++i) frame.planes[i % 3].push_back(row[i]);
    }
    jpeg_finish_decompress(&decoder);
    jpeg_destroy_decompress(&decoder);
    return frame;
}

}  // namespace sim
