#pragma once

#include <cstdint>

/// The packet that submissions to newer engines begin with, for the library and the simulated engines alike.
namespace programs::submission {

inline constexpr uint32_t kPacket = 0x30000001;

/// What the submission is for, in the packet's first word. Its length in bytes follows.
enum Kind : uint32_t { kEncode = 2, kDecode = 3, kEncodeOutside = 4 };

}  // namespace programs::submission
