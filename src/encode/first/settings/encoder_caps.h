#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {
class AdapterInfo;
}

namespace mmd::first {

/// The ways in which the first encode engine codes H.264: ordinary streams, streams with temporal layers,
/// only entropy coding (which applications can ask about, but not use), and what a display shows.
enum class EncodeMode : uint32_t { Full = 0, Layers = 1, Entropy = 2, Display = 3 };

/// What an application prefers (`EncodeH264Stream::usage`): speed, a compromise, or quality.
inline constexpr uint32_t kFastUsage = 1, kNormalUsage = 5, kBestUsage = 10;

inline constexpr uint32_t kMostReferences = 16;  ///< reference frames that H.264 allows

/// Abilities that the interfaces provide for, but that no known GPU's first encode engine has.
struct EncoderAbilities {
    bool twoPipes = false;        ///< the engine codes with two pipes
    bool offloading = false;      ///< macroblocks can be offloaded to other hardware
    bool reservedCache = false;   ///< a cache for virtual memory is reserved for the engine
    bool directPictures = false;  ///< pictures outside of the stream's order, see `PictureRequest::direct`
    bool secondRefresh = false;   ///< `EncodeH264PictureSettings::kSecondRefresh`
    bool driverBuffer = false;    ///< memory that it shares with the kernel-mode driver, for displays
};

/// What the engine can do in one `EncodeMode`.
struct ModeCaps {
    /// The speed for one of the usages.
    struct Throughput {
        uint32_t clock = 0;        ///< of the engine, in 10 kHz
        uint32_t macroblocks = 0;  ///< coded in a second at that clock
    };

    uint32_t mostWidth = 0, leastWidth = 0;
    uint32_t mostHeight = 0, leastHeight = 0;
    uint32_t highestBitrate = 0;                     ///< bits per second
    std::span<const uint32_t> structures{};          ///< 1: frames, 4: fields
    std::span<const uint32_t> profiles{}, levels{};  ///< profile_idc and level_idc
    std::span<const uint32_t> methods{};             ///< `engine::Rates::Method`s of rate control
    bool hasBFrames = false;
    uint32_t mostReferences = 0, leastReferences = 0;
    std::array<Throughput, 3> throughputs{};  ///< for the fast, the normal and the best usage
    bool hasDisplays = false;                 ///< streams for wireless displays
    uint32_t highestLayer = 0;                ///< highest temporal layer
    std::span<const uint32_t> streamKinds{};  ///< kinds of output for what a display shows

    bool HasSize(uint32_t width, uint32_t height) const {
        return width >= leastWidth && width <= mostWidth && height >= leastHeight && height <= mostHeight;
    }
};

/// What a GPU family's first encode engine can do. Sessions ask `QueryModeCaps`, as settings can restrict it.
class EncoderCaps {
public:
    static constexpr size_t kModes = 4;

    explicit EncoderCaps(const AdapterInfo& info);

    /// Whether the GPU has one of the `modes`, a bit for each `EncodeMode`, whatever settings say.
    bool IsModeSupported(uint32_t modes) const { return (modes & kAllModes) != 0; }
    const ModeCaps& Of(EncodeMode mode) const { return modes_[static_cast<size_t>(mode)]; }

    /// Rounds a size up to whole blocks of the engine. `field`: pictures are fields, with half of the height.
    /// The number in a name is the size of a block in pixels; blocks of the oldest engine always have 16.
    uint32_t AlignHeight16(uint32_t height, bool field) const;
    uint32_t AlignHeight2(uint32_t height, bool field) const;
    uint32_t AlignWidth8(uint32_t width) const;

    /// Copies the values of limit `row`, 0 to 4, as far as they fit into `out`, and returns their number;
    /// without `out`, returns how many there are. What they limit isn't known; no session needs them.
    static size_t LookupLimits(size_t row, std::span<uint32_t> out);

    static constexpr uint32_t kAllModes = 15;
    static constexpr EncoderAbilities kAbilities{};

private:
    const bool isOldest_;  ///< the GPU's engine is the oldest one, without fields and B pictures
    std::array<ModeCaps, kModes> modes_{};
};

inline bool IsListed(std::span<const uint32_t> values, uint32_t value) {
    return std::ranges::find(values, value) != values.end();
}

}  // namespace mmd::first
