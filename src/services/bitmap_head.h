#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// What a bitmap file tells of its picture.
struct BitmapHead {
    static constexpr size_t kOffset = 14;   ///< in the file
    static constexpr size_t kHeaders = 54;  ///< the rows follow, from the bottom up

    uint32_t size = 0;
    int32_t width = 0;
    int32_t height = 0;
    uint16_t planes = 0;
    uint16_t bits = 0;  ///< of a pixel
    uint32_t compression = 0;
    uint32_t reserved20[5]{};
};
static_assert(BitmapHead::kOffset + sizeof(BitmapHead) == BitmapHead::kHeaders &&
              offsetof(BitmapHead, bits) == 14);

}  // namespace mmd
