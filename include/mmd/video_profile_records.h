#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// How the library tells the kernel-mode driver which application runs, and gets the profile that the driver
// keeps for it: settings that apply to this application only. Names are UTF-16 strings with a terminator.
// `size` and `sizeAgain` hold the bytes that the driver expects.

namespace mmd {

/// Parameters of the driver request `kCommand`: the application that runs.
struct ApplicationNameNotice {
    static constexpr uint32_t kCommand = 0x0022000D;

    std::array<char16_t, 88> name{};
    uint32_t flags = 0x40;
    uint32_t reserved180[3]{};
};
static_assert(sizeof(ApplicationNameNotice) == 192 && offsetof(ApplicationNameNotice, flags) == 176);

/// Its answer; nothing in it is read.
struct ApplicationNameAnswer {
    uint32_t size = 36;
    uint32_t sizeAgain = 36;
    uint32_t reserved8[8]{};
};
static_assert(sizeof(ApplicationNameAnswer) == 40);

/// Escape that asks whether there is a profile for an application.
struct VideoProfileQuestion {
    static constexpr uint32_t kCode = 0x03002903;

    uint32_t size = 1152;
    uint32_t sizeAgain = 1152;
    std::array<char16_t, 513> name{};
    std::array<char16_t, 23> reserved1034{};
    uint32_t reserved1080[19]{9};
};
static_assert(sizeof(VideoProfileQuestion) == 1156 && offsetof(VideoProfileQuestion, reserved1080) == 1080);

/// Escape that reads a profile.
struct VideoProfileRequest {
    static constexpr uint32_t kCode = 0x03002A03;

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t bytes = 0;          ///< size of the profile
    Packed<uint64_t> profile{};  ///< the driver's handle, from the answer to the question
    Packed<uint64_t> data{};     ///< address that the profile is written to
    uint32_t reserved28[10]{};
};
static_assert(sizeof(VideoProfileRequest) == 68 && offsetof(VideoProfileRequest, data) == 20);

/// Answer to both escapes.
struct VideoProfileAnswer {
    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t bytes = 0;          ///< size of the profile, 0: there is none; or bytes that were written
    Packed<uint64_t> profile{};  ///< the driver's handle
    uint32_t reserved20[12]{};
};
static_assert(sizeof(VideoProfileAnswer) == 68 && offsetof(VideoProfileAnswer, profile) == 12);

/// The start of a profile. Its values follow, each at the next multiple of 8 bytes.
struct VideoProfileHeader {
    uint32_t reserved0 = 0;
    uint32_t count = 0;  ///< number of values
};

/// The start of a value. `bytes` of data follow.
struct VideoProfileValue {
    std::array<char, 16> name{};  ///< has no terminator if it fills the field
    uint32_t bytes = 0;
};
static_assert(sizeof(VideoProfileValue) == 20);

}  // namespace mmd
