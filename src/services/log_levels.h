#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace mmd {

/// Levels that switch diagnostics on: a byte for each kind, whose bits stand for one level each. Bit 0 is the
/// level of errors.
struct LogLevelTable {
    std::array<uint8_t, 22> general{};  ///< for each group of trace categories
    /// For each of the categories 0 to 22, in addition to their group.
    std::array<uint8_t, 23> perCategory{};
    std::array<uint8_t, 6> decoder{};          ///< for dumps of decoders
    std::array<uint8_t, 4> encoder{};          ///< for dumps of encoders
    std::array<uint8_t, 5> videoProcessing{};  ///< for dumps and traces of video processing

    /// Sets the levels that each group has if no setting says otherwise: errors, and the levels 5 and 6.
    void SetDefaults() { general.fill(0x61); }
    /// The levels of a trace category: those of its groups, and its own. 0 if it's in no group.
    uint8_t GetLevelBits(uint32_t category) const;
};

/// Reads the levels as pairs of hexadecimal digits. Other characters are ignored. Levels after the end of the
/// text become 0.
void ParseHexLevelString(std::string_view text, std::span<uint8_t> levels);

}  // namespace mmd
