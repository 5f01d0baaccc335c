#pragma once

#include <cstdint>

namespace sim {

/// What the program `mpegdecoder` is asked through the socket that it has as its standard input; the stream's
/// bytes follow. It answers there with any number of pictures, each {width, height} and its planes without
/// gaps (4:2:0, 8 bits), and ends the answer with a picture of 0 x 0.
struct MpegRequest {
    enum Kind : uint32_t {
        Mpeg2Picture,  ///< headers and slices of one frame or field, which is answered in its frame
        Mpeg4Picture,  ///< a layer's header and one picture
        Mpeg2Film,     ///< a whole stream; the answer is in output order
        Mpeg4Film,
    };

    Kind kind{};
    uint32_t bytes = 0;
    // For an MPEG-2 picture: the numbers of its frame and of those that it refers to.
    uint32_t target = 0, forward = 0, backward = 0;
    uint32_t isSecondField = 0;  ///< goes on in the frame of the last picture
};

struct MpegPictureSize {
    uint32_t width = 0, height = 0;
};

}  // namespace sim
