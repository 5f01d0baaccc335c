#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

class AdapterInfo;
struct DisplayPipe;
enum class SurfaceFormat : uint32_t;

/// What single chips have for encoders. Numbers stand where only the engine knows what they mean.
enum class ChipTrait : uint8_t {
    HevcEncoder,
    H264Encoder,
    // Generations of the newer encode engines, of which a chip has one at most.
    GenerationB,
    GenerationC,
    GenerationD,
    CapsFlag13,
    Chip686C,  ///< the one with this PCI id
    Option121,
    UhdOption121,
    Asw,
    MultiSlice,
    QpMap,
    Encodes8K,
    PrefersLocalMemory,
    CapturesFromPipe,  ///< an encoder may take pictures from a display pipe
    ExtendedModes,
    RateControlMode4,
    RateOption50Mode2,
    CapsFlag36,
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
    uint32_t FirstRateLimit() const { return firstRateLimit_; }
    /// For whoever lists what a chip can do: no encoder needs it.
    uint32_t SecondRateLimit() const { return secondRateLimit_; }

private:
    enum class ChipCheck : uint8_t { None, ByDevice141, ByRevision142b, ByRevision143b };
    struct Defaults;
    static const Defaults& DefaultsOf(GpuVariant variant);

    ChipTraits traits_;
    uint32_t firstRateLimit_;
    uint32_t secondRateLimit_;
    ChipCheck check_;
    bool limitsSwizzleModes_;
    uint32_t selectedPipe_ = 0;
};

}  // namespace mmd
