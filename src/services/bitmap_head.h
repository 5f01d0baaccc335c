#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The information header of a bitmap file.
struct BitmapHead {
    static constexpr size_t kOffset = 14;   ///< where it is in the file
    static constexpr size_t kHeaders = 54;  ///< size of all headers; the rows follow, from the bottom up

    uint32_t size = 0;  ///< of this header
    int32_t width = 0;
    int32_t height = 0;
    uint16_t planes = 0;
    uint16_t bits = 0;         ///< of a pixel
    uint32_t compression = 0;  ///< 0: none
    uint32_t reserved20[5]{};
};
static_assert(BitmapHead::kOffset + sizeof(BitmapHead) == BitmapHead::kHeaders &&
              offsetof(BitmapHead, bits) == 14);

}  // namespace mmd
