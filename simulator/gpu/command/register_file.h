#pragma once

#include <array>
#include <cstdint>
#include <memory>

namespace sim {

/// A range of registers. Each has a type of packet that writes it, by offsets from `first`.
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

/// The weights of the samplers' four-tap filter, horizontal and vertical, for nine positions from one texel
/// to halfway to the next.
struct ScalerTaps {
    std::array<std::array<std::array<float, 4>, 9>, 2> weights{};
};

/// The GPU's registers. Most have no effect here, and only keep what was written.
class RegisterFile {
public:
    static constexpr uint32_t kCount = 0x40000;
    static constexpr uint32_t kScalerTaps = 0x2500;

    uint32_t operator[](uint32_t number) const { return values_[number]; }
    void Write(uint32_t number, uint32_t value);
    void ClearContext();

    /// The filter that was loaded through register `kScalerTaps`, one 32-bit value after the other; null if
    /// there is none.
    const ScalerTaps* GetScalerTaps() const { return hasScalerTaps_ ? &scalerTaps_ : nullptr; }

private:
    void LoadTaps(uint32_t word);

    struct Free {
        void operator()(uint32_t* values) const { std::free(values); }
    };

    // From calloc, which doesn't have to clear new pages: most registers are never written.
    std::unique_ptr<uint32_t[], Free> values_{static_cast<uint32_t*>(std::calloc(kCount, sizeof(uint32_t)))};
    ScalerTaps scalerTaps_;
    bool hasScalerTaps_ = false;
};

}  // namespace sim
