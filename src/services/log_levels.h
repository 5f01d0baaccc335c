#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace mmd {

/// Level bytes that switch diagnostics on. Each bit of a byte is a level of its own; bit 0 is the error
/// level.
struct LogLevelTable {
    std::array<uint8_t, 22> general{};         ///< one for each group of trace categories
    std::array<uint8_t, 23> perCategory{};     ///< categories 0 to 22, beside their group's
    std::array<uint8_t, 6> decoder{};          ///< decode dumps
    std::array<uint8_t, 4> encoder{};          ///< encode dumps
    std::array<uint8_t, 5> videoProcessing{};  ///< dumps and traces of video processing

    /// Gives every group the levels that hold while no setting names others.
    void SetDefaults() { general.fill(0x61); }
    /// The levels of a trace category; none for a category that is in no group.
    uint8_t GetLevelBits(uint32_t category) const;
};

/// Reads two characters for each level byte. What is no hexadecimal digit adds nothing to its byte; bytes
/// that the text doesn't reach are 0.
void ParseHexLevelString(std::string_view text, std::span<uint8_t> levels);

}  // namespace mmd
