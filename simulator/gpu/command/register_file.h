#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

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

/// Everything that was written into the GPU's registers, by number. Most have no effect beyond being read
/// back.
class RegisterFile {
public:
    static constexpr uint32_t kCount = 0x40000;
    static constexpr uint32_t kScalerTaps = 0x2500;

    uint32_t operator[](uint32_t number) const { return values_[number]; }
    void Write(uint32_t number, uint32_t value);
    void ClearContext();

    /// The filter that was loaded through the one register kScalerTaps: for each of nine phases two words of
    /// two taps, first across and then down.
    std::span<const uint32_t> GetScalerTaps() const { return scalerTaps_; }
    bool HasScalerTaps() const { return hasScalerTaps_; }

private:
    std::vector<uint32_t> values_ = std::vector<uint32_t>(kCount);
    std::array<uint32_t, 36> scalerTaps_{};
    size_t nextTap_ = 0;
    bool hasScalerTaps_ = false;
};

}  // namespace sim
