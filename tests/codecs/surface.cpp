#include "codecs/surface.h"

#include <cstdlib>

Surface::Surface(uint32_t width, uint32_t height, uint32_t sampleBytes)
    : sampleBytes_(sampleBytes),
      pitch_((width * sampleBytes + 255) / 256 * 256),
      rows_((height + 1) / 2 * 2) {}

sim::PlaneFields Surface::Fields() const {
    return {pitch_ / sampleBytes_, pitch_ / sampleBytes_ / 2, 0, pitch_ * rows_};
}

size_t Surface::Differences(sim::ByteView memory, const sim::Frame& frame, int tolerance) const {
    // Ten-bit samples are in the upper bits of 16.
    const auto sample = [&](size_t row, uint32_t x) {
        const size_t at = row * pitch_ + x * sampleBytes_;
        return static_cast<int>(sampleBytes_ == 1 ? sim::ReadU8(memory, at) : sim::ReadU16(memory, at) >> 6);
    };
    const auto isWrong = [tolerance](int sampled, int expected) {
        return std::abs(sampled - expected) > tolerance;
    };
    const uint32_t width = frame.width, pairs = width / 2;
    size_t count = 0;
    for (uint32_t y = 0; y < frame.height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            count += isWrong(sample(y, x), frame.planes[0][size_t{y} * width + x]);
        }
    }
    for (uint32_t y = 0; y < frame.height / 2; ++y) {
        for (uint32_t x = 0; x < 2 * pairs; ++x) {
            count += isWrong(sample(rows_ + y, x), frame.planes[1 + x % 2][size_t{y} * pairs + x / 2]);
        }
    }
    return count;
}
