#include "videoproc/features/enhance/chroma_table.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace mmd {
namespace {

/// U and V of a colour, from -1 to 1 with grey at 0.
struct Chroma {
    float u = 0, v = 0;
};

/// Computes how much more saturated colours get.
class Vividness {
public:
    explicit Vividness(const ChromaChange::Vividness& change)
        : red_(1 + 1.5f * change.red),
          green_(1 + 0.5f * change.green),
          blue_(1 + 2.5f * change.blue),
          yellow_(1 + 1.5f * change.yellow),
          inner_(std::max(change.inner * change.inner, 1e-6f)) {
        const float outer = 0.55f + 0.1f * change.outer;
        outer_ = std::max(outer * outer, inner_ * 1.001f);
    }

    /// Returns the factor for U and V. It is highest at the saturation `inner`, and 1 from `outer` on.
    float GainOf(const Chroma& color) const {
        const auto [u, v] = color;
        // `wanted` is the squared saturation, `distance`, with the gains of the hue. The factor is `wanted`
        // divided by a mix of both: of `wanted` alone if `damping` is 0, which gives 1, and of equal shares
        // if it is 1/2, which gives the highest factor. The last term avoids a division by 0 for grey.
        const float distance = u * u + v * v;
        float wanted = (u >= 0 ? blue_ : yellow_) * u * u + (v >= 0 ? red_ : green_) * v * v;
        // From red to yellow, where skin lies, colours gain less (u * v is negative).
        if (u < 0 && v >= 0) wanted += (red_ + yellow_ - 2) * u * v;
        float damping = 0;
        if (distance <= inner_)
            damping = distance / inner_ / 2;
        else if (distance < outer_)
            damping = (outer_ - distance) / (outer_ - inner_) / 2;
        return wanted / (damping * (distance - wanted) + wanted + 1e-10f);
    }

private:
    float red_, green_, blue_, yellow_;  // gains of these hues
    float inner_, outer_ = 0;            // squares of distances from grey
};

/// Moves hues towards that of skin. `ChromaChange::Pull` says what its numbers mean.
class HuePull {
public:
    explicit HuePull(const ChromaChange::Pull& change)
        : change_(change),
          centre_(  // settings of {20, 20} mean U and V of {112, 154}; grey is 128
              std::atan2((change.centre[1] - 20 + 154 - 128) * kRedScale, change.centre[0] - 20 + 112 - 128)),
          width_(2 * change.width / std::numbers::pi_v<float>),
          strength_(change.strength > 0.5f ? 1.4f + 0.8f * (change.strength - 0.5f)
                                           : 2.8f * change.strength) {}  // rises more slowly above the middle

    /// Returns the new colour; empty if the hue or the saturation is too far from skin to change.
    std::optional<Chroma> Move(const Chroma& color) const {
        const float red = color.v * kRedScale;
        const float hue = std::atan2(red, color.u);
        if (!(std::abs(hue - centre_) < width_)) return {};
        const float distance = std::hypot(color.u, red);
        const float saturationGap = (distance - change_.distance) * change_.sharpness;
        const float weight = 1 - saturationGap * saturationGap;
        if (!(weight > 0)) return {};
        // The cube keeps hues at both ends of the width where they are, so that no colours tear apart.
        const float pull = weight * strength_, offset = (hue - centre_) / width_;
        float moved = width_ * pull * offset * offset * offset + (1 - pull) * (hue - centre_) + centre_;
        if (change_.snap > 0) moved = change_.hues[hue >= centre_ ? 0 : 1];
        return Chroma{static_cast<float>(std::cos(double{moved}) * distance),
                      static_cast<float>(std::sin(double{moved}) * distance) / kRedScale};
    }

private:
    static constexpr float kRedScale = 0.7692308f;  // of V, so that hues are spread evenly

    const ChromaChange::Pull change_;
    const float centre_, width_, strength_;
};

std::byte ToByte(float value) { return std::byte(static_cast<uint8_t>(std::clamp(value, 0.0f, 255.0f))); }

}  // namespace

bool FillChromaTable(const ChromaChange& change, std::span<std::byte, kChromaTableBytes> table,
                     const std::atomic<bool>& isStopped) {
    const Vividness vividness(change.vividness);
    const HuePull pull(change.pull);
    for (uint32_t u = 0; u < kChromaTableSide; ++u) {
        if (isStopped) return false;
        for (uint32_t v = 0; v < kChromaTableSide; ++v) {
            auto newU = static_cast<float>(u), newV = static_cast<float>(v);
            if (change.isVivid) {
                constexpr float kMiddle = 127.5f;
                const Chroma color{newU / kMiddle - 1, newV / kMiddle - 1};
                const float gain = vividness.GainOf(color);
                newU = (gain * color.u + 1) * kMiddle;
                newV = (gain * color.v + 1) * kMiddle;
            }
            if (change.pullsHues) {
                constexpr float kMiddle = 128;  // grey, which the 127.5 above keeps, too
                if (const auto moved = pull.Move({newU / kMiddle - 1, newV / kMiddle - 1})) {
                    newU = moved->u * kMiddle + kMiddle;
                    newV = moved->v * kMiddle + kMiddle;
                }
            }
            const size_t at = 2 * (size_t{kChromaTableSide} * u + v);
            table[at] = ToByte(newU);
            table[at + 1] = ToByte(newV);
        }
    }
    return true;
}

}  // namespace mmd
