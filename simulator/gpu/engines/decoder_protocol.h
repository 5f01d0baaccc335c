#pragma once

#include <cstdint>

namespace sim {

/// A request to the process `filmdecoder`. Each decoder has a socket of its own. After the request come
/// `bytes` bytes of the stream. The answer is any number of pictures, each a `DecodedSize` and its 4:2:0
/// planes without gaps (two bytes a sample for more than eight bits); then a size of 0 x 0, and a text of
/// `bytes` bytes that says what went wrong, if anything.
struct DecoderRequest {
    enum Kind : uint32_t {
        // Headers and one frame or field; the answer is its frame. Pictures come in decoding order.
        H264Picture,
        HevcPicture,
        Mpeg2Picture,
        Mpeg4Picture,
        Vc1MainPicture,  // simple or main profile
        Vc1Picture,      // advanced profile
        Vp9Picture,
        // Whole streams. The answer is in output order, that of the first kind in decoding order.
        H264FilmAsCoded,
        H264Film,
        HevcFilm,
    };

    Kind kind{};
    uint32_t bytes = 0;
    uint32_t isSecondField = 0;  ///< 1: belongs to the frame of the last picture
    /// For VC-1: length of the stream's header at the start of the data, and the size of the pictures.
    uint32_t headerBytes = 0, width = 0, height = 0;
};

/// Comes before each picture of the answer.
struct DecodedSize {
    uint32_t width = 0, height = 0;
    uint32_t bitDepth = 8;
    uint32_t isDamaged = 0;  ///< 1: the data is damaged; 0 with a text: a reference is missing
    uint32_t bytes = 0;      ///< length of the text after the last picture
};

}  // namespace sim
