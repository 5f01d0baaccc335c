#pragma once

#include <cstddef>
#include <cstdint>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Converts RGB input of an encode engine to NV12 or P010. The engine isn't told the colour space, so it uses
/// BT.601 or BT.709 depending on the picture's size, as players do.
class RgbInput {
public:
    /// The order of red and blue is that of the surface. Real engines are told it by a packet of the
    /// application. The result is valid until the next call; it is empty, with a fault, if the picture can't
    /// be read. `kept`: as in `Work::ResolveInput`.
    PictureMemory Convert(const Work& work, uint64_t address, size_t pitch, size_t width, size_t height,
                          bool hasTenBits, uint64_t kept, bool isTiled = false);

private:
    ByteList luma_, chroma_;
};

}  // namespace sim
