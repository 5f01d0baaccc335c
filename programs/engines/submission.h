#pragma once

#include <cstdint>

/// The first packet of a submission to a newer encode or decode engine.
namespace programs::submission {

/// Type of the packet.
inline constexpr uint32_t kPacket = 0x30000001;

/// What the submission is for, in the packet's first value. Its length in bytes follows. `kEncodeOutside`:
/// packets of an encoder that isn't the library's own.
enum Kind : uint32_t { kEncode = 2, kDecode = 3, kEncodeOutside = 4 };

}  // namespace programs::submission
