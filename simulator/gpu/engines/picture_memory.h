#pragma once

#include <cstddef>
#include <span>

namespace sim {

/// A picture in GPU memory: luma rows, and rows of interleaved chroma samples. Pitches are in bytes.
struct PictureMemory {
    std::span<std::byte> luma, chroma;
    size_t lumaPitch = 0, chromaPitch = 0;
};

}  // namespace sim
