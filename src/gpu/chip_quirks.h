#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

class AdapterInfo;
struct DisplayPipe;
enum class SurfaceFormat : uint32_t;

/// What single chips have for encoders.
enum class ChipTrait : uint8_t {
    HevcEncoder,
    H264Encoder,
    // Generations of the newer encode engines, of which a chip has one at most.
    GenerationB,
    GenerationC,
    GenerationD,
    TellsSwizzleMode,  ///< the decode engine wants it when it encodes
    Chip686C,          ///< the one with this PCI id
    PreEncodes,        ///< looks at a smaller copy of the picture first
    PreEncodesUhd,     ///< also where the second engine codes 3840 x 2160 and more
    Analysis,
    MultiSlice,  ///< pictures may come out in pieces
    QpMap,
    Encodes8K,
    PrefersLocalMemory,
    CapturesFromPipe,  ///< an encoder may take pictures from a display pipe
    ReadsOtherKinds,   ///< of pictures than the stream has, such as RGB
    RateMethod4,
    AdaptiveQpMode2,
    KeepsStreams,  ///< the second engine wants room for coded pictures
};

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

/// Numbers and traits in which single chips differ, and the display pipe that an encoder may capture from.
class ChipQuirks {
public:
    explicit ChipQuirks(GpuVariant variant);

    /// Corrects the traits of chips that only their PCI ids tell apart.
    void Init(const AdapterInfo& info);

    /// How a picture for an encoder has to lie in memory, where the host would choose `mode`.
    uint32_t EncodedSwizzleMode(SurfaceFormat format, uint32_t mode) const;

    /// Takes the first pipe that can be captured; without one the selection stays.
    void SelectDisplayPipe(std::span<const DisplayPipe> pipes);
    uint32_t GetSelectedDisplayPipe() const { return selectedPipe_; }

    bool Has(ChipTrait trait) const { return traits_.Has(trait); }
    /// What HEVC engines code: blocks of 64 x 64 samples.
    uint32_t BlocksPerSecond() const { return blocksPerSecond_; }
    /// The same for H.264. For whoever lists what a chip can do: no encoder needs it.
    uint32_t MacroblocksPerSecond() const { return macroblocksPerSecond_; }

private:
    enum class ChipCheck : uint8_t { None, ByDevice141, ByRevision142b, ByRevision143b };
    struct Defaults;
    static const Defaults& DefaultsOf(GpuVariant variant);

    ChipTraits traits_;
    uint32_t blocksPerSecond_;
    uint32_t macroblocksPerSecond_;
    ChipCheck check_;
    bool limitsSwizzleModes_;
    uint32_t selectedPipe_ = 0;
};

}  // namespace mmd
