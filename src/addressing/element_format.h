#pragma once

#include <cstdint>

namespace mmd {

/// How a format stores its pixels in elements, the units that layouts count and address.
struct ElementFormat {
    enum class Packing : uint8_t {
        Plain,            ///< a pixel is an element
        ThreeComponents,  ///< a pixel is three elements, each with a third of its bits
        PixelBits,        ///< an element of a byte holds eight pixels of one bit
        CompressedBlock,  ///< an element is 4 x 4 compressed pixels; early engine 8 drops incomplete ones
        Block,            ///< also compressed, but expandX x expandY pixels, such as 5 x 4
    };

    uint8_t bits = 0;  ///< of a pixel, or of a block of pixels; 0 if the format has no fixed size
    Packing packing = Packing::Plain;
    uint8_t expandX = 1;  ///< pixels across an element, or elements across a pixel (ThreeComponents)
    uint8_t expandY = 1;  ///< pixels down an element

    constexpr uint32_t ElementBits() const {
        if (packing == Packing::ThreeComponents) return bits / expandX;
        return packing == Packing::PixelBits ? bits * expandX : bits;
    }
};

/// The format with this code, which is the addressing library's own. Unknown codes have 0 bits.
ElementFormat GetElementFormat(uint32_t code);

/// Whether pixels are in compressed blocks. Engines 6 to 10 first pad level 0 of all such surfaces to
/// multiples of 4 x 4 pixels, and then to whole blocks of the format's own size, such as 5 x 4.
constexpr bool IsBlockFormat(uint32_t code) {
    return (code >= 49 && code <= 55) || (code >= 64 && code <= 79);
}

}  // namespace mmd
