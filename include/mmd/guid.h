#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// A 16-byte identifier in the byte order in which the host's records carry it.
struct Guid {
    uint32_t data1 = 0;
    uint16_t data2 = 0;
    uint16_t data3 = 0;
    std::array<uint8_t, 8> data4{};

    auto operator<=>(const Guid&) const = default;
};
static_assert(sizeof(Guid) == 16);

/// Makes a GUID of its usual text, such as "00112233-4455-6677-8899-aabbccddeeff"_guid. Only 36 characters
/// with lower-case digits compile.
consteval Guid operator""_guid(const char* text, size_t length) {
    if (length != 36) throw "a GUID has 36 characters";
    const auto hex = [text](size_t first, size_t digits) {
        uint32_t value = 0;
        for (size_t i = first; i < first + digits; ++i) {
            const char c = text[i];
            if (!(c >= '0' && c <= '9') && !(c >= 'a' && c <= 'f')) throw "a GUID has lower-case digits";
            value = value << 4 | static_cast<uint32_t>(c <= '9' ? c - '0' : c - 'a' + 10);
        }
        return value;
    };
    for (const size_t dash : {8, 13, 18, 23}) {
        if (text[dash] != '-') throw "a GUID has five groups";
    }
    Guid guid{hex(0, 8), static_cast<uint16_t>(hex(9, 4)), static_cast<uint16_t>(hex(14, 4)), {}};
    for (size_t i = 0; i < guid.data4.size(); ++i) {
        guid.data4[i] = static_cast<uint8_t>(hex((i < 2 ? 19 : 20) + 2 * i, 2));
    }
    return guid;
}

}  // namespace mmd
