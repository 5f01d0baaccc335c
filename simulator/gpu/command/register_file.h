#pragma once

#include <array>
#include <cstdint>
#include <memory>

namespace sim {

/// A range of registers that one kind of packet writes, by offset from its first number.
struct RegisterSpace {
    uint32_t first;
    uint32_t last;

    bool Holds(uint64_t number, uint64_t count) const {
        return number >= first && number + count - 1 <= last;
    }
};

inline constexpr RegisterSpace kConfigSpace{0x2000, 0x2AFF};
inline constexpr RegisterSpace kShaderSpace{0x2C00, 0x2FFF};
inline constexpr RegisterSpace kContextSpace{0xA000, 0xA3FF};
inline constexpr RegisterSpace kUserConfigSpace{0xC000, 0xFFFF};

/// The samplers' filter of four taps, across and down: the weights for nine places from one texel to the
/// middle of the way to the next one.
struct ScalerTaps {
    std::array<std::array<std::array<float, 4>, 9>, 2> weights{};
};

/// Everything that was written into the GPU's registers, by number. Most have no effect beyond being read
/// back.
class RegisterFile {
public:
    static constexpr uint32_t kCount = 0x40000;
    static constexpr uint32_t kScalerTaps = 0x2500;

    uint32_t operator[](uint32_t number) const { return values_[number]; }
    void Write(uint32_t number, uint32_t value);
    void ClearContext();

    /// The filter that was loaded word by word through the one register kScalerTaps; null before that.
    const ScalerTaps* GetScalerTaps() const { return hasScalerTaps_ ? &scalerTaps_ : nullptr; }

private:
    void LoadTaps(uint32_t word);

    struct Free {
        void operator()(uint32_t* values) const { std::free(values); }
    };

    // Memory that comes zeroed: most registers of most GPUs are never touched.
    std::unique_ptr<uint32_t[], Free> values_{static_cast<uint32_t*>(std::calloc(kCount, sizeof(uint32_t)))};
    ScalerTaps scalerTaps_;
    bool hasScalerTaps_ = false;
};

}  // namespace sim
