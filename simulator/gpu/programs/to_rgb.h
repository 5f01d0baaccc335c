#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "simulator/gpu/shading/span.h"

namespace sim {

/// Converts YUV to RGB with three rows of factors and offset, then applies gamma: an exponent, and a linear
/// part near black.
class ToRgb {
public:
    using Rows = std::array<std::array<float, 4>, 3>;

    /// `power` 0: no gamma.
    ToRgb(const Rows& rows, float power)
        : rows_(rows), power_(power), slope_(std::pow(kLineEnd, power) / kLineEnd) {}

    /// The result has red first.
    void operator()(const float* luma, const float* u, const float* v, uint32_t count, Texels& color) const {
        Lane* const out[] = {&color.x, &color.y, &color.z};
        for (size_t row = 0; row < rows_.size(); ++row) {
            const auto& r = rows_[row];
            for (uint32_t i = 0; i < count; ++i)
                (*out[row])[i] = std::clamp(r[0] * luma[i] + r[1] * u[i] + r[2] * v[i] + r[3], 0.0f, 1.0f);
            if (power_ == 0 || power_ == 1) continue;
            for (uint32_t i = 0; i < count; ++i) {
                float& value = (*out[row])[i];
                value = value < kLineEnd ? slope_ * value : std::pow(value, power_);
            }
        }
        color.w.fill(1);
    }
    void operator()(const Lane& luma, const Lane& u, const Lane& v, uint32_t count, Texels& color) const {
        (*this)(luma.data(), u.data(), v.data(), count, color);
    }

private:
    static constexpr float kLineEnd = 0.018f;

    const Rows rows_;
    const float power_, slope_;
};

}  // namespace sim
