#include "gpu/chip_quirks.h"

#include <iterator>

#include "gpu/surface_format.h"
#include "module/adapter_hw_record.h"
#include "module/adapter_info.h"

namespace mmd {

/// What a GPU variant begins with, before `Init` corrects it.
struct ChipQuirks::Defaults {
    ChipTraits traits;
    uint32_t blocksPerSecond = 0;       ///< of HEVC, with 64 x 64 samples
    uint32_t macroblocksPerSecond = 0;  ///< of H.264, with 16 x 16 samples
    ChipCheck check = ChipCheck::None;
    bool limitsSwizzleModes = false;
};

/// Returns what a variant begins with. Rates are 0 if it has no such encoder. 143c has no encoder either, but
/// the rates of 143b, whose rules it shares. All other variants begin with `PreEncodesUhd`, which `Init`
/// takes from single chips; without `PreEncodes`, it has no effect.
const ChipQuirks::Defaults& ChipQuirks::DefaultsOf(GpuVariant variant) {
    using enum ChipTrait;
    static constexpr Defaults kOlder{.traits = {PreEncodesUhd}};
    static constexpr Defaults k130c{.traits = {HevcEncoder, PreEncodesUhd}, .blocksPerSecond = 61200};
    static constexpr Defaults k141{.traits = {HevcEncoder, TellsSwizzleMode, PreEncodesUhd, MultiSlice},
                                   .blocksPerSecond = 122400,
                                   .check = ChipCheck::ByDevice141};
    static constexpr Defaults k142a{
        .traits = {HevcEncoder, H264Encoder, GenerationB, TellsSwizzleMode, PreEncodes, PreEncodesUhd, QpMap},
        .blocksPerSecond = 61200,
        .macroblocksPerSecond = 979200};
    static constexpr Defaults k142b{
        .traits = {HevcEncoder, H264Encoder, GenerationC, TellsSwizzleMode, PreEncodes, PreEncodesUhd,
                   Analysis, MultiSlice, QpMap, RateMethod4, AdaptiveQpMode2},
        .blocksPerSecond = 121500,
        .macroblocksPerSecond = 1944000,
        .check = ChipCheck::ByRevision142b,
        .limitsSwizzleModes = true};
    static constexpr Defaults k143a{
        .traits = {HevcEncoder, H264Encoder, GenerationC, TellsSwizzleMode, PreEncodes, PreEncodesUhd,
                   Analysis, MultiSlice, QpMap, ReadsOtherFormats, RateMethod4, AdaptiveQpMode2},
        .blocksPerSecond = 121500,
        .macroblocksPerSecond = 1944000,
        .limitsSwizzleModes = true};
    static constexpr Defaults k143b{
        .traits = {HevcEncoder, H264Encoder, GenerationD, TellsSwizzleMode, PreEncodes, PreEncodesUhd,
                   Analysis, QpMap, Encodes8K, PrefersLocalMemory, CapturesFromPipe, ReadsOtherFormats,
                   RateMethod4, AdaptiveQpMode2},
        .blocksPerSecond = 121500,
        .macroblocksPerSecond = 1944000,
        .check = ChipCheck::ByRevision143b,
        .limitsSwizzleModes = true};
    static constexpr Defaults k143c{.traits = {GenerationD},
                                    .blocksPerSecond = 121500,
                                    .macroblocksPerSecond = 1944000,
                                    .check = ChipCheck::ByRevision143b,
                                    .limitsSwizzleModes = true};

    /// In the order of `GpuVariant`.
    static constexpr const Defaults* kDefaults[] = {
        // 110a, 110b, 110c, 120a, 120b, 125a, 125b
        &kOlder, &kOlder, &kOlder, &kOlder, &kOlder, &kOlder, &kOlder,
        // 130a, 130b, 130c, 135a, 135b, 135c
        &kOlder, &kOlder, &k130c, &kOlder, &kOlder, &kOlder,
        // 141a, 141b, 142a, 142b
        &k141, &k141, &k142a, &k142b,
        // 143a, 143b, 143c, 146
        &k143a, &k143b, &k143c, &k143b};
    static_assert(std::size(kDefaults) == static_cast<size_t>(GpuVariant::Newest) + 1,
                  "each variant has defaults");
    return *kDefaults[static_cast<size_t>(variant)];
}

ChipQuirks::ChipQuirks(GpuVariant variant)
    : traits_(DefaultsOf(variant).traits),
      blocksPerSecond_(DefaultsOf(variant).blocksPerSecond),
      macroblocksPerSecond_(DefaultsOf(variant).macroblocksPerSecond),
      check_(DefaultsOf(variant).check),
      limitsSwizzleModes_(DefaultsOf(variant).limitsSwizzleModes) {}

/// Single chips differ from their variant: the one with device id 0x686C, and some whose last encode engine
/// can't pre-encode UHD pictures, or keeps coded ones. Only their PCI ids and revisions are known, no names.
void ChipQuirks::Init(const AdapterInfo& info) {
    const uint32_t device = info.GetDeviceIdLow();
    const uint32_t revision = info.Hardware().pciRevision;
    const auto revisionIn = [revision](uint32_t first, uint32_t last) {
        return revision >= first && revision <= last;
    };

    switch (check_) {
        case ChipCheck::None: break;
        case ChipCheck::ByDevice141:
            if (device == 0x686C) traits_.Set(ChipTrait::Chip686C, true);
            break;
        case ChipCheck::ByRevision142b:
            if ((device == 0x1636 && revisionIn(225, 227)) || (device == 0x1638 && revisionIn(225, 226)))
                traits_.Set(ChipTrait::PreEncodesUhd, false);
            break;
        case ChipCheck::ByRevision143b:
            if (revisionIn(40, 59) || revisionIn(192, 207))
                traits_.Set(ChipTrait::BuffersCodedPictures, true);
            if (revisionIn(50, 59) || revisionIn(200, 207)) traits_.Set(ChipTrait::PreEncodesUhd, false);
            break;
    }
}

/// Some encode engines read RGB only linearly or in 4 KiB blocks of the standard order.
uint32_t ChipQuirks::EncodedSwizzleMode(SurfaceFormat format, uint32_t mode) const {
    using enum SurfaceFormat;
    constexpr uint32_t kLinear = 0, kStandard4K = 5;
    const bool isRgb = format == ARGB8888 || format == RGB2101010 || format == R16G16B16A16F;
    return limitsSwizzleModes_ && isRgb && mode != kLinear ? kStandard4K : mode;
}

/// Looks for a pipe with an encoder. Only those of type 3 whose second word is 1 will do; what the host says
/// with these numbers isn't known.
void ChipQuirks::SelectDisplayPipe(std::span<const DisplayPipe> pipes) {
    if (!Has(ChipTrait::CapturesFromPipe)) return;
    for (size_t i = 0; i < pipes.size(); ++i) {
        const DisplayPipe& pipe = pipes[i];
        if (pipe.type == 3 && pipe.words[1] == 1 && !(pipe.missing & DisplayPipe::kEncoder)) {
            selectedPipe_ = static_cast<uint32_t>(i);
            return;
        }
    }
}

}  // namespace mmd
