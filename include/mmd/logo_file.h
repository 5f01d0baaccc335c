#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace mmd {

/// Files beside the library with four scrambled bitmaps, for small pictures first: the logo that marks a
/// stabilised video.
inline constexpr const char* kPlainLogoFile = "oxqvvsvl.dat";
inline constexpr const char* kOtherLogoFile = "oxqvvsva.dat";

/// A bitmap, not scrambled: the logo above the improved half of a demonstration.
inline constexpr const char* kDemoLogoFile = "oxqvvaml.dat";

/// Scrambles a logo file as it is stored, or restores it: each 32-bit value is XORed with a key, which then
/// changes. Does nothing if the size isn't a multiple of 4 bytes.
inline void ScrambleLogo(std::span<std::byte> file) {
    if (file.size() % sizeof(uint32_t) != 0) return;
    uint32_t key = 0x6C3A95D1;
    for (size_t i = 0; i < file.size(); i += sizeof(uint32_t)) {
        uint32_t word;
        std::memcpy(&word, &file[i], sizeof(word));
        word ^= key;
        std::memcpy(&file[i], &word, sizeof(word));
        key = key * 1664525 + 1013904223;
    }
}

}  // namespace mmd
