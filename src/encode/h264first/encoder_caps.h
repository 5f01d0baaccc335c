#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

class AdapterInfo;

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
    /// What an application gets to know of a mode. Its offsets are those of the constants below.
    using Block = std::array<std::byte, 500>;

    explicit EncoderCaps(const AdapterInfo& info);

    bool IsModeSupported(uint32_t modes) const { return (modes & kAllModes) != 0; }
    /// That of the lowest mode in the mask; without one, of the first.
    const Block& BlockFor(uint32_t modes) const;

    /// What the engine makes of a picture's size.
    uint32_t AlignHeight16(uint32_t height, bool field) const;
    uint32_t AlignHeight2(uint32_t height, bool field) const;
    uint32_t AlignWidth8(uint32_t width) const;

    /// The values of one of five limits, as many as there is room for; without `out` only their number.
    static size_t LookupLimits(size_t row, std::span<uint32_t> out);

    static constexpr uint32_t kAllModes = 15;
    static constexpr EncoderAbilities kAbilities{};
    static constexpr uint32_t kReferenceTiling = 1;

private:
    void FillFull(uint32_t maxWidth, uint32_t maxHeight, bool isFirst);
    void FillLayers(uint32_t maxWidth, uint32_t maxHeight);
    void FillOthers();

    const bool isFirst_;  ///< the oldest GPUs' engine
    const bool hasLevel52_;
    std::array<Block, kModes> blocks_{};
};

}  // namespace mmd
