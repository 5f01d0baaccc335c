#pragma once

#include <cstddef>
#include <span>

namespace sim {

/// An NV12 or P010 picture in GPU memory. Pitches are in bytes.
struct PictureMemory {
    std::span<std::byte> luma, chroma;
    size_t lumaPitch = 0, chromaPitch = 0;
};

}  // namespace sim
