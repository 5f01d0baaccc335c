#pragma once

#include <cstdint>

namespace mmd {

/// How an element format stores its pixels. An element is what the layout counts and addresses.
struct ElementFormat {
    enum class Packing : uint8_t {
        Plain,            ///< a pixel is an element
        ThreeComponents,  ///< a pixel is three elements, each a third of its bits
        PixelBits,        ///< a byte element holds eight pixels of one bit
        CompressedBlock,  ///< an element is a compressed block of 4 x 4 pixels
        Block,            ///< an element is another block of expandX x expandY pixels
    };

    uint8_t bits = 0;  ///< of a pixel, or of a block; 0 when the format tells no size
    Packing packing = Packing::Plain;
    uint8_t expandX = 1;
    uint8_t expandY = 1;

    constexpr uint32_t ElementBits() const {
        if (packing == Packing::ThreeComponents) return bits / expandX;
        return packing == Packing::PixelBits ? bits * expandX : bits;
    }
};

/// Formats by the addressing library's own codes. Unknown codes tell no size.
ElementFormat GetElementFormat(uint32_t code);

/// Formats of compressed and variable blocks, whose surfaces start out as whole 4 x 4 pixel blocks.
constexpr bool IsBlockFormat(uint32_t code) {
    return (code >= 49 && code <= 55) || (code >= 64 && code <= 79);
}

}  // namespace mmd
