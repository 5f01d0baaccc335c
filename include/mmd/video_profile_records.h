#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// How the kernel-mode driver learns an application's name, and hands out the settings that it keeps for it.
/// A profile is a list of values: a name of 16 characters, the size of its data, and these. Each begins at a
/// multiple of 8 bytes after the one before.
struct VideoProfileEscapes {
    static constexpr uint32_t kName = 0x0022000D;  ///< a driver request
    static constexpr uint32_t kSize = 0x03002903;
    static constexpr uint32_t kRead = 0x03002A03;

    static constexpr size_t kNameNotice = 216;
    static constexpr size_t kNameNoticeAnswer = 40;
    static constexpr size_t kSizeQuery = 1156;
    static constexpr size_t kBlock = 68;  ///< of the other question and both answers

    static constexpr size_t kProfileCount = 4;  ///< of the values, in a profile
    static constexpr size_t kProfileValues = 8;
    static constexpr size_t kValueHeader = 20;
};

}  // namespace mmd
