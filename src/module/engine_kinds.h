#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The engines that a device has a command writer for. Which of the host's engines serves a kind differs by
/// GPU (`EngineIdTable`). Nobody uses those without a proper name.
enum class EngineKind : uint32_t {
    Graphics = 0,
    Decode = 1,
    Plain2 = 2,
    Plain3 = 3,
    FirstEncode = 4,
    FastFirstEncode = 5,   ///< the same for pictures that can't wait
    OldDisplayEncode = 6,  ///< the same for what displays show
    Plain7 = 7,
    Jpeg = 8,
    DisplayEncode = 9,  ///< also takes messages that applications write
    Encode10 = 10,
    Encode11 = 11,
    EncodingDecode = 12,
    SecondEncodingDecode = 13,
    NewEncode = 14,  ///< the first of three
    SecondNewEncode = 15,
    ThirdNewEncode = 16,
    SimpleEncode = 17,
    NewDecode = 18,
    NewJpeg = 19,
    Register = 20,        ///< applications drive it register by register
    OtherNewEncode = 21,  ///< the first of three beside the new ones
    SecondOtherNewEncode = 22,
    ThirdOtherNewEncode = 23,
};
inline constexpr size_t kEngineKindCount = 24;

/// The engine that lies so many places behind another one.
constexpr EngineKind EngineBehind(EngineKind first, uint32_t places) {
    return static_cast<EngineKind>(static_cast<uint32_t>(first) + places);
}

}  // namespace mmd
