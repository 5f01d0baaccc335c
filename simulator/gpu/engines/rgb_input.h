#pragma once

#include <cstddef>
#include <span>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// Luma and chroma of an RGB picture that an encode engine reads in place. Nobody tells the engine how
/// colours are meant: it goes by the picture's size, as players do.
class RgbInput {
public:
    /// Pixels have four bytes, blue first. The samples stay until the next picture comes.
    PictureMemory Convert(std::span<const std::byte> pixels, size_t pitch, size_t width, size_t height,
                          bool hasTenBits);

private:
    ByteList luma_, chroma_;
};

}  // namespace sim
