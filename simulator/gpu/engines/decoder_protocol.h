#pragma once

#include <cstdint>

namespace sim {

/// What the program `filmdecoder` is asked. Each decoder gets a socket of its own, over which requests go,
/// each followed by `bytes` of the stream. The answer is any number of pictures, each a `DecodedSize` and its
/// planes without gaps (4:2:0; words for more than eight bits), then a size of 0 x 0, and a text of `bytes`
/// that says what went wrong, if anything did.
struct DecoderRequest {
    enum Kind : uint32_t {
        // Headers and one frame or field, which is answered in its frame, in the order of decoding.
        H264Picture,
        HevcPicture,
        Mpeg2Picture,
        Mpeg4Picture,
        Vc1MainPicture,  // or one of the simple profile
        Vc1Picture,      // of the advanced one
        Vp9Picture,
        // Whole streams; the answer is in output order, but for the first.
        H264FilmAsCoded,
        H264Film,
        HevcFilm,
    };

    Kind kind{};
    uint32_t bytes = 0;
    uint32_t isSecondField = 0;  ///< goes on in the frame of the last picture
    /// VC-1 has its stream's header apart, so many of the first bytes, and the size in pixels.
    uint32_t headerBytes = 0, width = 0, height = 0;
};

struct DecodedSize {
    uint32_t width = 0, height = 0;
    uint32_t bitDepth = 8;
    uint32_t isDamaged = 0;  ///< as far right as it can be; others with a text refer to one that isn't there
    uint32_t bytes = 0;      ///< of the text behind the last one
};

}  // namespace sim
