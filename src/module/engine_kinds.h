#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The engines for which a device has command writers. Which of the GPU's engines serves a kind depends on
/// the GPU (`EngineIdTable`). Kinds with only a number in their name are never used.
enum class EngineKind : uint32_t {
    Graphics = 0,
    Decode = 1,
    Unused2 = 2,
    Unused3 = 3,
    FirstEncode = 4,       ///< first-generation encoder
    FastFirstEncode = 5,   ///< first-generation encoder for urgent pictures
    OldDisplayEncode = 6,  ///< first-generation encoder for what displays show
    Unused7 = 7,
    Jpeg = 8,
    DisplayEncode = 9,  ///< encodes what displays show, and takes messages that applications write
    Encode10 = 10,
    Encode11 = 11,
    EncodingDecode = 12,  ///< a decode engine that also encodes
    SecondEncodingDecode = 13,
    NewEncode = 14,  ///< second-generation encoder; the first of three
    SecondNewEncode = 15,
    ThirdNewEncode = 16,
    SimpleEncode = 17,    ///< an encoder without settings except for the size (`SimpleEncoder`)
    NewDecode = 18,       ///< replaces `Decode` on newer GPUs
    NewJpeg = 19,         ///< replaces `Jpeg` on newer GPUs
    Register = 20,        ///< applications program it themselves, register by register
    OtherNewEncode = 21,  ///< as `NewEncode`, on the second display pipe; the first of three
    SecondOtherNewEncode = 22,
    ThirdOtherNewEncode = 23,
};
inline constexpr size_t kEngineKindCount = 24;

/// Returns the kind that is `places` after another one.
constexpr EngineKind EngineAfter(EngineKind first, uint32_t places) {
    return static_cast<EngineKind>(static_cast<uint32_t>(first) + places);
}

}  // namespace mmd
