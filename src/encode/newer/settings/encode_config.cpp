#include "encode/newer/settings/encode_config.h"

#include <algorithm>

#include "gpu/chip_quirks.h"
#include "gpu/gpu_variant.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {

bool AllowsHevc(const Settings& settings) {
    // Two settings are for applications of partners: bit 0 or bit 1 of either one allows HEVC.
    constexpr uint32_t kAllowingBits = 0b11;
    const uint32_t partners =
        settings.GetValue(Setting::VForceWimH265OEM) | settings.GetValue(Setting::VForceWimH265ISV);
    return settings.IsOn(Setting::VForceWimH265) || settings.IsOn(Setting::VForceWimH265MAIN10) ||
           (partners & kAllowingBits) != 0;
}

/// Reads the traits of the chip, then the settings that override them.
EncodeConfig::EncodeConfig(GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    const ChipQuirks& chip = QuirksOf(device);
    const AdapterInfo& info = InfoOf(device);

    hevcEnabled = chip.Has(ChipTrait::HevcEncoder) && AllowsHevc(settings);
    h264EncoderPresent = chip.Has(ChipTrait::H264Encoder);
    generationB = chip.Has(ChipTrait::GenerationB);
    generationC = chip.Has(ChipTrait::GenerationC);
    generationD = chip.Has(ChipTrait::GenerationD);
    tellsSwizzleMode = chip.Has(ChipTrait::TellsSwizzleMode);
    blocksPerSecond = chip.BlocksPerSecond();
    // Pre-encoding also needs a driver generation of 2018 or later; release 0 of 2018 can't do it yet.
    constexpr uint32_t kFirstYear = 2018;
    const auto& hardware = info.Hardware();
    const bool isNewEnough = hardware.platformYear > kFirstYear ||
                             (hardware.platformYear == kFirstYear && hardware.platformRelease != 0);
    canPreEncode = chip.Has(ChipTrait::PreEncodes) && isNewEnough;
    preEncodesUhd = chip.Has(ChipTrait::PreEncodesUhd);
    canAnalyze = chip.Has(ChipTrait::Analysis);
    multiSlice = chip.Has(ChipTrait::MultiSlice);
    qpMap = chip.Has(ChipTrait::QpMap);
    encodes8K = chip.Has(ChipTrait::Encodes8K);
    prefersLocalMemory = chip.Has(ChipTrait::PrefersLocalMemory);
    encodeInstance = chip.GetSelectedDisplayPipe();
    readsOtherFormats = chip.Has(ChipTrait::ReadsOtherFormats);
    rateMethod4 = chip.Has(ChipTrait::RateMethod4);
    adaptiveQpMode2 = chip.Has(ChipTrait::AdaptiveQpMode2);
    buffersCodedPictures = chip.Has(ChipTrait::BuffersCodedPictures);

    // Settings override what the chip says. "Zam", "Zam2" and "Zam3" are generations B, C and D.
    OverrideBy(settings, Setting::KelEnableHevc, hevcEnabled);
    if (settings.GetValue(Setting::KelDisableHevc63) == 1) hevcEnabled = false;
    OverrideBy(settings, Setting::KelEnableH264, h264EncoderPresent);
    OverrideBy(settings, Setting::KelEnableZam, generationB);
    OverrideBy(settings, Setting::KelEnableZam2, generationC);
    OverrideBy(settings, Setting::KelEnableZam3, generationD);
    OverrideBy(settings, Setting::KelHevcNumWorstCaseOutputs, outputBufferPictures);
    outputBufferPictures = std::max(outputBufferPictures, 1u);
    logDumpEnabled = settings.IsOn(Setting::KelEnableLogDump);
    OverrideBy(settings, Setting::KelHevcFeedbackRingSize, feedbackRingSize);
    feedbackRingSize = std::max(feedbackRingSize, 2u);  // one place always stays free
    OverrideBy(settings, Setting::KelEnableAsw, canAnalyze);
    OverrideBy(settings, Setting::KelEnableQpMap, qpMap);
    OverrideBy(settings, Setting::KelEnable8KEncoding, encodes8K);
    OverrideBy(settings, Setting::KelZam3EncodeMemoryLocalPreferable, prefersLocalMemory);
    OverrideBy(settings, Setting::KelZam3EncodeInstance, encodeInstance);
}

std::optional<EngineKind> EncodeConfig::EngineOf(uint32_t instance) const {
    constexpr uint32_t kMostEncodeEngines = 3, kMostDecodeEngines = 2;
    if (instance >= (HasEngine() ? kMostEncodeEngines : kMostDecodeEngines)) return {};
    const EngineKind first = !HasEngine()          ? EngineKind::EncodingDecode
                             : encodeInstance != 0 ? EngineKind::OtherNewEncode
                                                   : EngineKind::NewEncode;
    return EngineAfter(first, instance);
}

/// Returns `pictureBytes`, rounded up, or less if `outputBufferPictures` such pictures wouldn't fit into the
/// largest output buffer.
uint32_t EncodeConfig::MaxPictureBytes(uint64_t pictureBytes) const {
    constexpr uint64_t kLargestBuffer = 0x4000000, kStep = 256;  // pictures take a multiple of `kStep` bytes
    const uint64_t share = kLargestBuffer / outputBufferPictures / kStep * kStep;
    return static_cast<uint32_t>(std::min(share, AlignUp(pictureBytes, kStep)));
}

Hevc106Config::Hevc106Config(GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    // The setting alone decides, also where the GPU doesn't report such an encoder.
    isEnabled = settings.IsOn(Setting::HevcEncEnable);
    tellsSwizzleMode = VariantOf(device) >= GpuVariant::Gpu141a;  // older GPUs have no swizzle modes
    OverrideBy(settings, Setting::HevcEncWorstCaseNumOutputs, outputBufferPictures);
    outputBufferPictures = std::max(outputBufferPictures, 2u);  // one place for reports always stays free
    dumpsLog = settings.IsOn(Setting::HevcEncEnableLogDump);
    fixesChroma = settings.IsOn(Setting::HevcEncEnableChromaBugWA);
}

}  // namespace mmd
