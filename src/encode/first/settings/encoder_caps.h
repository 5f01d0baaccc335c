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

/// The ways in which the first encode engine codes H.264.
enum class EncodeMode : uint32_t { Full = 0, Layers = 1, Entropy = 2, Display = 3 };

/// What a first encode engine may be able to do besides. None of the known GPUs' engines is.
struct EncoderAbilities {
    bool twoPipes = false;
    bool offloading = false;  ///< of macroblocks
    bool reservedCache = false;
    bool directPictures = false;  ///< coded by themselves, outside of the stream's order
    bool secondRefresh = false;   ///< a second way to refresh pictures, which applications may begin
    bool driverBuffer = false;    ///< memory that it shares with the kernel-mode driver, for displays
};

/// What the engine can do in one of these ways, and for which streams.
struct ModeCaps {
    /// How many macroblocks it codes in a second at a clock.
    struct Throughput {
        uint32_t clock = 0;
        uint32_t macroblocks = 0;
    };

    uint32_t mostWidth = 0, leastWidth = 0;
    uint32_t mostHeight = 0, leastHeight = 0;
    uint32_t highestBitrate = 0;
    std::span<const uint32_t> structures{};  ///< 1 frames, 4 fields
    std::span<const uint32_t> profiles{}, levels{};
    std::span<const uint32_t> methods{};  ///< of keeping to a rate
    bool hasBFrames = false;
    uint32_t mostReferences = 0, leastReferences = 0;
    std::array<Throughput, 3> throughputs{};  ///< fast, normal, best pictures
    bool hasDisplays = false;                 ///< streams to wireless ones
    uint32_t highestLayer = 0;
    std::span<const uint32_t> streamKinds{};  ///< of what displays show

    bool HasSize(uint32_t width, uint32_t height) const {
        return width >= leastWidth && width <= mostWidth && height >= leastHeight && height <= mostHeight;
    }
};

/// What a GPU's first encode engine can do.
class EncoderCaps {
public:
    static constexpr size_t kModes = 4;

    explicit EncoderCaps(const AdapterInfo& info);

    /// For whoever asks about the GPU alone. Sessions ask the configuration, which settings can narrow.
    bool IsModeSupported(uint32_t modes) const { return (modes & kAllModes) != 0; }
    const ModeCaps& Of(EncodeMode mode) const { return modes_[static_cast<size_t>(mode)]; }

    /// What the engine makes of a picture's size.
    uint32_t AlignHeight16(uint32_t height, bool field) const;
    uint32_t AlignHeight2(uint32_t height, bool field) const;
    uint32_t AlignWidth8(uint32_t width) const;

    /// The values of one of five limits, as many as there is room for; without `out` only their number.
    /// For whoever lists what an engine can do: no session needs them.
    static size_t LookupLimits(size_t row, std::span<uint32_t> out);

    static constexpr uint32_t kAllModes = 15;
    static constexpr EncoderAbilities kAbilities{};
    static constexpr uint32_t kReferenceTiling = 1;

private:
    const bool isFirst_;  ///< the oldest GPUs' engine
    std::array<ModeCaps, kModes> modes_{};
};

inline bool IsListed(std::span<const uint32_t> values, uint32_t value) {
    return std::ranges::find(values, value) != values.end();
}

}  // namespace mmd::first
