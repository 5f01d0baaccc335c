#include "encode/newer/settings/encode_config.h"

#include <algorithm>

#include "encode/newer/settings/allows_hevc.h"
#include "gpu/chip_quirks.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {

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
    // Pre-encoding needs a platform of 2018 or later; of that year's, release 0 can't do it.
    constexpr uint32_t kFirstWithPreEncoding = 2018;
    const uint32_t year = info.Hardware().platformYear;
    canPreEncode = chip.Has(ChipTrait::PreEncodes) &&
                   (year > kFirstWithPreEncoding ||
                    (year == kFirstWithPreEncoding && info.Hardware().platformRelease != 0));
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
    keepsStreams = chip.Has(ChipTrait::KeepsStreams);

    // Settings override what the chip says. "Zam", "Zam2" and "Zam3" are generations B, C and D.
    OverrideBy(settings, Setting::KelEnableHevc, hevcEnabled);
    if (settings.GetValue(Setting::KelDisableHevc63) == 1) hevcEnabled = false;
    OverrideBy(settings, Setting::KelEnableH264, h264EncoderPresent);
    OverrideBy(settings, Setting::KelEnableZam, generationB);
    OverrideBy(settings, Setting::KelEnableZam2, generationC);
    OverrideBy(settings, Setting::KelEnableZam3, generationD);
    OverrideBy(settings, Setting::KelHevcNumWorstCaseOutputs, worstCaseOutputs);
    logDumpEnabled = settings.IsOn(Setting::KelEnableLogDump);
    OverrideBy(settings, Setting::KelHevcFeedbackRingSize, feedbackRingSize);
    OverrideBy(settings, Setting::KelEnableAsw, canAnalyze);
    OverrideBy(settings, Setting::KelEnableQpMap, qpMap);
    OverrideBy(settings, Setting::KelEnable8KEncoding, encodes8K);
    OverrideBy(settings, Setting::KelZam3EncodeMemoryLocalPreferable, prefersLocalMemory);
    OverrideBy(settings, Setting::KelZam3EncodeInstance, encodeInstance);
}

std::optional<EngineKind> EncodeConfig::EngineOf(uint32_t instance) const {
    if (instance >= (HasEngine() ? 3u : 2u)) return {};  // there are up to three encode or two decode engines
    const EngineKind first = !HasEngine()          ? EngineKind::EncodingDecode
                             : encodeInstance != 0 ? EngineKind::OtherNewEncode
                                                   : EngineKind::NewEncode;
    return EngineBehind(first, instance);
}

/// Bytes to reserve for a picture that takes `pictureBytes` at most: no more than its share of the output.
uint32_t EncodeConfig::MaxPictureBytes(uint64_t pictureBytes) const {
    constexpr uint64_t kMostOutput = 0x4000000,
                       kStep = 256;  // the largest output buffer, and the alignment of pictures in it
    const uint64_t share = kMostOutput / std::max(worstCaseOutputs, 1u) / kStep * kStep;
    return static_cast<uint32_t>(std::min(share, AlignUp(pictureBytes, kStep)));
}

}  // namespace mmd
