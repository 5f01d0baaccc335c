#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// How library and kernel-mode driver share the control panel for video quality: the library reports rows that
// the GPU can offer, and reads what the user has chosen there.

namespace mmd {

/// What kind of value a row of the control panel has.
enum class VqValueType : uint32_t {
    Switch,    ///< on or off
    Level,     ///< a slider of whole numbers
    Strength,  ///< a slider
    Choice     ///< one of several options
};

using VqName = std::array<char, 16>;  ///< name of a row; it ends with the first 0, or fills the array

/// A row of the control panel, as the library reports it.
struct FeatureEntry {
    enum Flags : uint32_t {
        kSupported = 1,                     ///< the GPU supports the feature
        kAvailable = 2,                     ///< it can run at the moment
        kOffered = kSupported | kAvailable  ///< the panel shows the row
    };
    /// Bit in `flags` at which four attributes of the row begin.
    static constexpr uint32_t kFirstAttribute = 2;
    static constexpr uint32_t kValueType = 7;       ///< bit in `flags` at which its `VqValueType` begins
    static constexpr uint32_t kLastAttribute = 12;  ///< bit in `flags` of a fifth attribute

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
    uint32_t choice = 0;  ///< default of `choices`: one bit
    float minimum = 0;
    float maximum = 0;
    float step = 0;
    float value = 0;       ///< default
    uint32_t choices = 0;  ///< options, a bit for each
    std::array<uint32_t, 8> reserved2{};
};
static_assert(sizeof(FeatureEntry) == 128);
static_assert(offsetof(FeatureEntry, choice) == 72 && offsetof(FeatureEntry, choices) == 92);

/// What the user has chosen in a row.
struct FeatureState {
    uint32_t size = sizeof(FeatureState);
    VqName name{};
    uint32_t enabled = 0;  ///< value of a switch
    uint32_t level = 0;    ///< value of a `Level`
    float value = 0;       ///< value of a `Strength`
    uint32_t choice = 0;   ///< one bit of `FeatureEntry::choices`
    std::array<uint32_t, 7> reserved{};
};
static_assert(sizeof(FeatureState) == 64);

/// Precedes a list of names, entries or states. On its own it is a question, or an answer without a list.
struct VqListHeader {
    uint32_t size = sizeof(VqListHeader) - sizeof(uint32_t);  ///< bytes after this field, without the list
    uint32_t listSize = 0;                                    ///< the same if a list follows; else 0
    uint32_t count = 0;                                       ///< number of names or states
    uint32_t entryCount = 0;                                  ///< number of entries
    std::array<uint32_t, 13> reserved{};
};
static_assert(sizeof(VqListHeader) == 68);
static_assert(offsetof(VqListHeader, count) == 8 && offsetof(VqListHeader, entryCount) == 12);

/// What the GPU offers, as bits: a summary for the driver, besides the rows of the panel. Fields called
/// "always" hold what the driver expects.
struct VqCapabilities {
    enum Display : uint32_t { kLcdOverdrive = 0x10, kStaticGamma = 0x40 };
    enum Colors : uint32_t { kColorVibrance = 1, kFleshtone = 2, kTrueWhite = 4, kBlueStretch = 8 };
    enum Range : uint32_t { kColorRange = 1 };
    enum Demo : uint32_t {
        kDemoWhole = 2,  ///< the whole picture is improved
        kDemoHalf = 4    ///< half of the picture is improved, for comparison
    };

    uint32_t size = sizeof(VqCapabilities);
    uint32_t always4 = 0x1E;
    uint32_t reserved8 = 0;
    uint32_t display = 0;
    uint32_t colors = 0;
    uint32_t range = 0;
    uint32_t always24 = 1;
    std::array<uint32_t, 6> reserved28{};
    uint32_t demo = 9;  ///< `Demo`, and two bits that are always set
    uint32_t always56 = 15;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(VqCapabilities) == 64);
static_assert(offsetof(VqCapabilities, display) == 12 && offsetof(VqCapabilities, colors) == 16);
static_assert(offsetof(VqCapabilities, range) == 20 && offsetof(VqCapabilities, always24) == 24);
static_assert(offsetof(VqCapabilities, demo) == 52 && offsetof(VqCapabilities, always56) == 56);

/// Codes of the escapes between library and driver. A `VqListHeader` precedes names, entries and states.
struct VqEscapes {
    static constexpr uint32_t kNames = 0x06003203;     ///< reports the names of all rows, before `kEntries`
    static constexpr uint32_t kEntries = 0x06003503;   ///< reports `FeatureEntry`s
    static constexpr uint32_t kSetState = 0x06003703;  ///< changes a `FeatureState`
    static constexpr uint32_t kStates = 0x06003803;    ///< reads all `FeatureState`s
    static constexpr uint32_t kCapabilities = 0x06001A03;  ///< reports `VqCapabilities`
    static constexpr size_t kHeader = sizeof(VqListHeader);
};

}  // namespace mmd
