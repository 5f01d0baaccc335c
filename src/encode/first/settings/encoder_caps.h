#pragma once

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
};

/// What a GPU's first encode engine can do.
class EncoderCaps {
public:
    static constexpr size_t kModes = 4;
    /// What an application gets to know of a mode. `CapsOffset` has its places.
    using Block = std::array<std::byte, 500>;

    explicit EncoderCaps(const AdapterInfo& info);

    /// For whoever asks about the GPU alone. Sessions ask the configuration, which settings can narrow.
    bool IsModeSupported(uint32_t modes) const { return (modes & kAllModes) != 0; }
    /// That of the lowest mode in the mask; without one, of the first.
    const Block& BlockFor(uint32_t modes) const;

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
    void FillFull(uint32_t maxWidth, uint32_t maxHeight);
    void FillLayers(uint32_t maxWidth, uint32_t maxHeight);
    void FillOthers();

    const bool isFirst_;  ///< the oldest GPUs' engine
    const bool hasLevel52_;
    std::array<Block, kModes> blocks_{};
};

/// Places in the record of a mode.
enum CapsOffset : size_t {
    kMaxWidthCaps = 0,
    kMinWidthCaps = 4,
    kMaxHeightCaps = 8,
    kMinHeightCaps = 12,
    kMaxBitrateCaps = 16,
    kStructuresCaps = 20,
    kProfilesCaps = 64,
    kLevelsCaps = 100,
    kBFramesCaps = 168,
    // Of the full mode.
    kMethodsCaps = 172,
    kReferencesCaps = 240,  ///< the most, then the least
    kThroughputCaps = 248,
    kWirelessCaps = 273,
    kRefreshCaps = 277,
    // Of displays.
    kStreamKindsCaps = 240,
    // Of the one with layers.
    kHighestLayerCaps = 172,
    kHighestQualityCaps = 176,
    kLayerMethodsCaps = 188,
    kLayerReferencesCaps = 256,
    kLayerThroughputCaps = 264,
};

/// Whether a list in such a record has a value. Lists begin with their length.
bool IsListed(const EncoderCaps::Block& caps, size_t list, uint32_t value);

}  // namespace mmd::first
