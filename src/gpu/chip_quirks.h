#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

class AdapterInfo;
struct DisplayPipe;
enum class SurfaceFormat : uint32_t;

/// Abilities in which single chips' encode engines differ. The newer encoders' `EncodeConfig` reads them.
enum class ChipTrait : uint8_t {
    HevcEncoder,
    H264Encoder,
    // The chip's generation of separate encode engine. Without one of these, the decode engine encodes.
    GenerationB,
    GenerationC,
    GenerationD,
    TellsSwizzleMode,  ///< the encoding decode engine has to be told the swizzle mode
    Chip686C,          ///< the chip with PCI device id 0x686C; nothing asks for it
    PreEncodes,        ///< analyses a smaller copy of the picture first
    PreEncodesUhd,     ///< the last encode engine does so for 3840 x 2160 and larger, too
    Analysis,          ///< analyses pictures without encoding them
    MultiSlice,        ///< returns a picture in several slices
    QpMap,             ///< takes a quantiser for each block
    Encodes8K,
    PrefersLocalMemory,    ///< its buffers should be in video memory
    CapturesFromPipe,      ///< can encode a display pipe's pictures
    ReadsOtherFormats,     ///< the engine converts input that isn't in the stream's format, such as RGB
    RateMethod4,           ///< the property `kRateControlMethod` may be 4
    AdaptiveQpMode2,       ///< offers mode 2 of adaptive quantisers
    BuffersCodedPictures,  ///< the last encode engine needs a buffer for coded pictures
};

/// A set of traits.
class ChipTraits {
public:
    constexpr ChipTraits(std::initializer_list<ChipTrait> traits) {
        for (const ChipTrait trait : traits) Set(trait, true);
    }
    constexpr bool Has(ChipTrait trait) const { return bits_ & Bit(trait); }
    constexpr void Set(ChipTrait trait, bool on) { bits_ = on ? bits_ | Bit(trait) : bits_ & ~Bit(trait); }

private:
    static constexpr uint32_t Bit(ChipTrait trait) { return 1u << static_cast<uint32_t>(trait); }

    uint32_t bits_ = 0;
};

/// The traits and limits of a chip's encode engines, and the display pipe whose pictures they may encode.
class ChipQuirks {
public:
    explicit ChipQuirks(GpuVariant variant);

    /// Corrects the traits of chips that only their PCI device ids and revisions distinguish.
    void Init(const AdapterInfo& info);

    /// Returns the swizzle mode for a picture that will be encoded, where the host would choose `mode`.
    uint32_t EncodedSwizzleMode(SurfaceFormat format, uint32_t mode) const;

    /// Selects the first pipe whose pictures can be encoded. If there is none, the earlier selection stays.
    void SelectDisplayPipe(std::span<const DisplayPipe> pipes);
    uint32_t GetSelectedDisplayPipe() const { return selectedPipe_; }

    bool Has(ChipTrait trait) const { return traits_.Has(trait); }
    /// How many blocks of 64 x 64 samples the HEVC engine encodes in a second.
    uint32_t BlocksPerSecond() const { return blocksPerSecond_; }
    /// The same for H.264, in macroblocks. For lists of what a chip can do; no encoder needs it.
    uint32_t MacroblocksPerSecond() const { return macroblocksPerSecond_; }

private:
    /// How `Init` identifies single chips: not at all, or by the device id or revision of some GPUs.
    enum class ChipCheck : uint8_t { None, ByDevice141, ByRevision142b, ByRevision143b };
    struct Defaults;
    static const Defaults& DefaultsOf(GpuVariant variant);

    ChipTraits traits_;
    uint32_t blocksPerSecond_;
    uint32_t macroblocksPerSecond_;
    ChipCheck check_;
    bool limitsSwizzleModes_;  ///< RGB input needs a certain swizzle mode
    uint32_t selectedPipe_ = 0;
};

}  // namespace mmd
