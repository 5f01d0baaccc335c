#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

class AdapterInfo;
struct DisplayPipe;

/// Numbers and switches in which single chips differ, and the display pipe that an encoder may capture from.
class ChipQuirks {
public:
    explicit ChipQuirks(GpuVariant variant);

    /// Corrects the switches for chips that only their PCI ids tell apart.
    void Init(const AdapterInfo& info);

    /// What a chip takes in place of `value`.
    uint32_t AdjustValue(uint32_t kind, uint32_t value) const;

    /// Takes the first pipe that can be captured; without one the selection stays.
    void SelectDisplayPipe(std::span<const DisplayPipe> pipes);
    uint32_t GetSelectedDisplayPipe() const { return selectedPipe_; }

    bool FlagA(size_t index) const { return flagsA_[index]; }
    bool FlagB(size_t index) const { return flagsB_[index]; }
    uint32_t FirstRateLimit() const { return firstRateLimit_; }
    uint32_t SecondRateLimit() const { return secondRateLimit_; }

private:
    enum class ChipCheck : uint8_t { None, ByDevice141, ByRevision142b, ByRevision143b };
    struct Defaults;
    static const Defaults& DefaultsOf(GpuVariant variant);

    std::array<bool, 8> flagsA_;
    uint32_t firstRateLimit_;
    uint32_t secondRateLimit_;
    std::array<bool, 13> flagsB_;
    ChipCheck check_;
    bool adjustsValues_;
    uint32_t selectedPipe_ = 0;
};

}  // namespace mmd
