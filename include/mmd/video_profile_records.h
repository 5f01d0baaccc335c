#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// How the kernel-mode driver learns an application's name, and hands out the settings that it keeps for it.
// Names are texts of 16-bit letters with an end.

namespace mmd {

/// The parameters of a driver request.
struct ApplicationNameNotice {
    static constexpr uint32_t kCommand = 0x0022000D;

    std::array<char16_t, 88> name{};
    uint32_t flags = 0x40;
    uint32_t reserved180[3]{};
};
static_assert(sizeof(ApplicationNameNotice) == 192 && offsetof(ApplicationNameNotice, flags) == 176);

struct ApplicationNameAnswer {
    uint32_t size = 36;
    uint32_t sizeAgain = 36;
    uint32_t reserved8[8]{};
};
static_assert(sizeof(ApplicationNameAnswer) == 40);

/// Asks for the profile of an application.
struct VideoProfileQuestion {
    static constexpr uint32_t kCode = 0x03002903;

    uint32_t size = 1152;
    uint32_t sizeAgain = 1152;
    std::array<char16_t, 513> name{};
    std::array<char16_t, 23> reserved1034{};
    uint32_t reserved1080[19]{9};
};
static_assert(sizeof(VideoProfileQuestion) == 1156 && offsetof(VideoProfileQuestion, reserved1080) == 1080);

/// Fetches it.
struct VideoProfileRequest {
    static constexpr uint32_t kCode = 0x03002A03;

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t bytes = 0;          ///< of the profile
    Packed<uint64_t> profile{};  ///< as the answer to the question names it
    Packed<uint64_t> data{};     ///< address of room for it
    uint32_t reserved28[10]{};
};
static_assert(sizeof(VideoProfileRequest) == 68 && offsetof(VideoProfileRequest, data) == 20);

/// Answers both.
struct VideoProfileAnswer {
    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t bytes = 0;  ///< of the profile, 0 if there is none; those that were written
    Packed<uint64_t> profile{};
    uint32_t reserved20[12]{};
};
static_assert(sizeof(VideoProfileAnswer) == 68 && offsetof(VideoProfileAnswer, profile) == 12);

/// What a profile begins with. Behind it stand its values, each from a multiple of 8 bytes after the one
/// before.
struct VideoProfileHeader {
    uint32_t reserved0 = 0;
    uint32_t count = 0;
};

/// What a value begins with; its data follow.
struct VideoProfileValue {
    std::array<char, 16> name{};  ///< without an end if it fills the field
    uint32_t bytes = 0;
};
static_assert(sizeof(VideoProfileValue) == 20);

}  // namespace mmd
