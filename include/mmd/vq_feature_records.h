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

/// Goes before a list of names, entries or states. Alone, it is a question or a plain answer.
struct VqListHeader {
    uint32_t size = sizeof(VqListHeader) - sizeof(uint32_t);  ///< of all from the second word on
    uint32_t listSize = 0;                                    ///< the same again where a list follows
    uint32_t count = 0;                                       ///< of names or states
    uint32_t entryCount = 0;
    std::array<uint32_t, 13> reserved{};
};
static_assert(sizeof(VqListHeader) == 68);
static_assert(offsetof(VqListHeader, count) == 8 && offsetof(VqListHeader, entryCount) == 12);

/// What the GPU offers, in bits: the summary that the driver keeps beside the detailed panel's rows.
struct VqCapabilities {
    enum Display : uint32_t { kLcdOverdrive = 0x10, kStaticGamma = 0x40 };
    enum Colors : uint32_t { kColorVibrance = 1, kFleshtone = 2, kTrueWhite = 4, kBlueStretch = 8 };
    enum Range : uint32_t { kColorRange = 1 };
    enum Demo : uint32_t { kDemoWhole = 2, kDemoHalf = 4 };

    uint32_t size = sizeof(VqCapabilities);
    uint32_t always4 = 0x1E;
    uint32_t reserved8 = 0;
    uint32_t display = 0;
    uint32_t colors = 0;
    uint32_t range = 0;
    uint32_t always24 = 1;
    std::array<uint32_t, 6> reserved28{};
    uint32_t demo = 9;  ///< two more bits, which are always set
    uint32_t always56 = 15;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(VqCapabilities) == 64);
static_assert(offsetof(VqCapabilities, display) == 12 && offsetof(VqCapabilities, colors) == 16);
static_assert(offsetof(VqCapabilities, range) == 20 && offsetof(VqCapabilities, always24) == 24);
static_assert(offsetof(VqCapabilities, demo) == 52 && offsetof(VqCapabilities, always56) == 56);

/// The escapes between library and driver. Names, entries and states lie behind a `VqListHeader`.
struct VqEscapes {
    static constexpr uint32_t kNames = 0x06003203;
    static constexpr uint32_t kEntries = 0x06003503;
    static constexpr uint32_t kSetState = 0x06003703;
    static constexpr uint32_t kStates = 0x06003803;
    static constexpr uint32_t kCapabilities = 0x06001A03;
    static constexpr size_t kHeader = sizeof(VqListHeader);
};

}  // namespace mmd
