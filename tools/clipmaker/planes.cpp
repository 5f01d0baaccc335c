/*
 * Copies planes between tightly packed 16-bit vectors and library buffers whose rows may be
 * padded.
 */
#include "planes.h"

#include <algorithm>

std::vector<uint16_t> ReadPlane(const void* plane, ptrdiff_t stride, int width, int height, bool isWide) {
    std::vector<uint16_t> samples;
    for (int y = 0; y < height; ++y) {
        // The stride counts bytes even for 16-bit samples, so the row is found before the cast.
        const auto* const row = static_cast<const uint8_t*>(plane) + y * stride;
        const auto* const words = reinterpret_cast<const uint16_t*>(row);
        if (isWide)
            samples.insert(samples.end(), words, words + width);
        else
            samples.insert(samples.end(), row, row + width);
    }
    return samples;
}

void WritePlane(const std::vector<uint16_t>& samples, int width, void* plane, ptrdiff_t stride, bool isWide) {
    auto* row = static_cast<uint8_t*>(plane);
    // The number of rows follows from the sample count, which must be a multiple of `width`.
    for (auto from = samples.begin(); from != samples.end(); from += width, row += stride) {
        if (isWide)
            std::copy_n(from, width, reinterpret_cast<uint16_t*>(row));
        else
            std::copy_n(from, width, row);
    }
}
