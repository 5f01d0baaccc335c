#pragma once

#include <cstddef>
#include <cstdint>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Luma and chroma of an RGB picture that an encode engine reads in place. Nobody tells the engine how
/// colours are meant: it goes by the picture's size, as players do.
class RgbInput {
public:
    /// Pixels have a byte for each colour. Applications say in words of the engine's own how they lie; here
    /// it sees that by itself. The samples stay until the next picture comes. None, with a fault, when the
    /// picture can't be read. `kept`: as in `Work::ResolveInput`.
    PictureMemory Convert(const Work& work, uint64_t address, size_t pitch, size_t width, size_t height,
                          bool hasTenBits, uint64_t kept, bool isTiled = false);

private:
    ByteList luma_, chroma_;
};

}  // namespace sim
