#include "simulator/bitstream/block_transform.h"

#include <cmath>
#include <numbers>

namespace sim {
namespace {

/// Amplitude of each frequency (first index) at each sample (second index).
const Block& Cosines() {
    static const Block cosines = [] {
        Block table{};
        for (int frequency = 0; frequency < 8; ++frequency) {
            const double scale = frequency == 0 ? std::sqrt(0.125) : 0.5;
            for (int x = 0; x < 8; ++x) {
                const double angle = (2 * x + 1) * frequency * std::numbers::pi / 16;
                table[static_cast<size_t>(8 * frequency + x)] = static_cast<float>(scale * std::cos(angle));
            }
        }
        return table;
    }();
    return cosines;
}

/// Transforms the rows, and transposes the result, so that two calls transform rows and columns.
template <bool kInverse>
Block TransformRows(const Block& in) {
    const Block& cosines = Cosines();
    Block out{};
    for (size_t row = 0; row < 8; ++row) {
        for (size_t to = 0; to < 8; ++to) {
            float sum = 0;
            for (size_t from = 0; from < 8; ++from) {
                sum += in[8 * row + from] * cosines[kInverse ? 8 * from + to : 8 * to + from];
            }
            out[8 * to + row] = sum;
        }
    }
    return out;
}

}  // namespace

Block Transform(const Block& samples) { return TransformRows<false>(TransformRows<false>(samples)); }

Block InverseTransform(const Block& coefficients) {
    return TransformRows<true>(TransformRows<true>(coefficients));
}

}  // namespace sim
