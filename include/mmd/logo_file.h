#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace mmd {

/// A file beside the library with four bitmaps, for small pictures first: the sign that a film is steadied.
inline constexpr const char* kPlainLogoFile = "oxqvvsvl.dat";
inline constexpr const char* kOtherLogoFile = "oxqvvsva.dat";

/// A plain bitmap: the sign over the better half of a demonstration.
inline constexpr const char* kDemoLogoFile = "oxqvvaml.dat";

/// Turns a logo file into what it is stored as, and back.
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
