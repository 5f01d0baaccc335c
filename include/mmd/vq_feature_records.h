#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// What kind of value a feature of video quality has in the control panel.
enum class VqValueType : uint32_t { Switch, Level, Strength, Choice };

using VqName = std::array<char, 16>;

/// A row of the control panel: what the GPU offers, as the library tells the kernel-mode driver.
struct FeatureEntry {
    enum Flags : uint32_t { kSupported = 1, kAvailable = 2, kOffered = kSupported | kAvailable };
    static constexpr uint32_t kFirstAttribute = 2;  ///< the place of the first four attributes
    static constexpr uint32_t kValueType = 7;       ///< that of the value's type
    static constexpr uint32_t kLastAttribute = 12;

    uint32_t size = sizeof(FeatureEntry);
    VqName name{};
    uint32_t group = 0;
    uint32_t category = 0;
    uint32_t scope = 0;
    uint32_t mask = 0xFFFFFFFF;
    uint32_t flags = 0;
    int32_t switchA = 0;
    int32_t switchB = 0;
    int32_t kind = 0;
    int32_t switchC = 0;
    uint32_t isOnByDefault = 0;
    std::array<uint32_t, 3> reserved{};
    uint32_t choice = 0;  ///< the usual one of `choices`, which is a bit
    float minimum = 0;
    float maximum = 0;
    float step = 0;
    float value = 0;  ///< the usual one
    uint32_t choices = 0;
    std::array<uint32_t, 8> reserved2{};
};
static_assert(sizeof(FeatureEntry) == 128);
static_assert(offsetof(FeatureEntry, choice) == 72 && offsetof(FeatureEntry, choices) == 92);

/// What the user made of a row.
struct FeatureState {
    uint32_t size = sizeof(FeatureState);
    VqName name{};
    uint32_t enabled = 0;
    uint32_t level = 0;
    float value = 0;
    uint32_t choice = 0;
    std::array<uint32_t, 7> reserved{};
};
static_assert(sizeof(FeatureState) == 64);

/// The escapes between library and driver. Names, entries and states lie behind a header of `kHeader` bytes,
/// whose first two words count the bytes from the second word on.
struct VqEscapes {
    static constexpr uint32_t kNames = 0x06003203;
    static constexpr uint32_t kEntries = 0x06003503;
    static constexpr uint32_t kSetState = 0x06003703;
    static constexpr uint32_t kStates = 0x06003803;
    static constexpr uint32_t kCapabilities = 0x06001A03;
    static constexpr size_t kHeader = 68;
};

}  // namespace mmd
