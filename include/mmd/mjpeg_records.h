#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// Picture parameters of Motion JPEG, with which a whole image comes as the bitstream. They are those of
/// older codecs, most of which an image doesn't need.
///
/// Images are baseline, with colours in fewer places than light: 4:2:0, 4:2:2, 4:4:0 or 4:1:1. Grey ones and
/// 4:4:4 are refused when their data come. Photos use all codes from 0 to 255 and the matrix of BT.601,
/// whatever their size: whoever shows or encodes them has to say so, or they get too much contrast.
struct HostMjpegParameters {
    enum Structure : uint8_t { kTopField = 1, kBottomField = 2, kFrame = 3 };

    std::array<uint16_t, 4> reserved0{};
    uint16_t widthMinus1 = 0;
    uint16_t heightMinus1 = 0;
    std::array<uint8_t, 5> reserved12{};
    uint8_t structure = kFrame;  ///< the lines of the target that the image fills
    std::array<uint8_t, 26> reserved18{};
};
static_assert(sizeof(HostMjpegParameters) == 44 && offsetof(HostMjpegParameters, structure) == 17);

}  // namespace mmd
