#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// Picture parameters of Motion JPEG: the contents of a `HostDecodeBuffer::Parameters` buffer. The bitstream
/// buffer holds a whole JPEG image. The record was made for older codecs; an image needs few of its fields.
///
/// Images have to be baseline JPEG with 4:2:0, 4:2:2, 4:4:0 or 4:1:1 subsampling. Progressive, arithmetically
/// coded, grey and 4:4:4 images are refused when their data arrive. So are data that are longer than the
/// bitstream buffer: 7,077,888 bytes on most GPUs, as `GetDecoderBufferInfo` returns. Decoded images are
/// BT.601 with full range, whatever their size: applications that show or encode them have to say so, or the
/// contrast is too high. Many images have odd sizes, but Direct3D 11 has no such targets: round these up.
struct HostMjpegParameters {
    enum Structure : uint8_t { kTopField = 1, kBottomField = 2, kFrame = 3 };

    std::array<uint16_t, 4> reserved0{};
    uint16_t widthMinus1 = 0;  ///< width in pixels, minus 1
    uint16_t heightMinus1 = 0;
    std::array<uint8_t, 5> reserved12{};
    uint8_t structure = kFrame;  ///< lines of the target that the image fills
    std::array<uint8_t, 26> reserved18{};
};
static_assert(sizeof(HostMjpegParameters) == 44 && offsetof(HostMjpegParameters, structure) == 17);

}  // namespace mmd
