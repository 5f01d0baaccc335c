/*
 * Collects in one object what the encoder may use on this device. The constructor first takes the
 * values of the chip and then lets settings override some of them, so the order of its two halves
 * decides which wins. `EngineOf` and `PictureRoom` calculate from the final values.
 */
#include "encode/packets/kel_encode_config.h"

#include <algorithm>

#include "decode/decoder_enable_module.h"
#include "gpu/chip_quirks.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"

namespace mmd {

KelEncodeConfig::KelEncodeConfig(MmdDeviceBase& device) {
    const Settings& settings = device.Adapter().GetSettings();
    const ChipQuirks& chip = device.Adapter().Quirks();
    const AdapterInfo& info = device.Adapter().Info();

    // HEVC needs the chip's flag as well as the one of the decoder's enabling module.
    hevcEnabled = chip.FlagA(0) && DecoderEnableModule(settings).GetFlag();
    h264EncoderPresent = chip.FlagA(1);
    generationB = chip.FlagA(2);
    generationC = chip.FlagA(3);
    generationD = chip.FlagA(4);
    capsFlag13 = chip.FlagA(5);
    firstRateLimit = chip.FirstRateLimit();
    secondRateLimit = chip.SecondRateLimit();
    constexpr uint32_t kFirstWithOption121 = 2018;
    const uint32_t year = info.GetHwWord96();
    // In 2018 the second word must be nonzero too: 2018 with 0 fails, while 2018 with 1 and 2019
    // with 0 pass, if the chip's flag is set.
    option121Supported = chip.FlagB(1) && (year > kFirstWithOption121 ||
                                           (year == kFirstWithOption121 && info.GetHwWord97() != 0));
    uhdOption121 = chip.FlagB(2);
    aswEnabled = chip.FlagB(3);
    multiSlice = chip.FlagB(4);
    qpMap = chip.FlagB(5);
    encodes8K = chip.FlagB(6);
    prefersLocalMemory = chip.FlagB(7);
    encodeInstance = chip.GetSelectedDisplayPipe();
    extendedModes = chip.FlagB(9);
    rateControlMode4 = chip.FlagB(10);
    rateOption50Mode2 = chip.FlagB(11);
    capsFlag36 = chip.FlagB(12);

    OverrideBy(settings, Setting::KelEnableHevc, hevcEnabled);
    // Must follow the override above: a value of 1 turns HEVC off even where the other setting has
    // turned it on.
    if (settings.GetValue(Setting::KelDisableHevc63) == 1) hevcEnabled = false;
    OverrideBy(settings, Setting::KelEnableH264, h264EncoderPresent);
    OverrideBy(settings, Setting::KelEnableZam, generationB);
    OverrideBy(settings, Setting::KelEnableZam2, generationC);
    OverrideBy(settings, Setting::KelEnableZam3, generationD);
    OverrideBy(settings, Setting::KelHevcNumWorstCaseOutputs, worstCaseOutputs);
    measuresBits = settings.IsOn(Setting::KelEnableSMIBS);
    dumpsCommands = settings.IsOn(Setting::KelEnableCommandDump);
    logDumpEnabled = settings.IsOn(Setting::KelEnableLogDump);
    OverrideBy(settings, Setting::KelHevcFeedbackRingSize, feedbackRingSize);
    OverrideBy(settings, Setting::KelEnableAsw, aswEnabled);
    OverrideBy(settings, Setting::KelEnableQpMap, qpMap);
    OverrideBy(settings, Setting::KelEnable8KEncoding, encodes8K);
    OverrideBy(settings, Setting::KelZam3EncodeMemoryLocalPreferable, prefersLocalMemory);
    OverrideBy(settings, Setting::KelZam3EncodeInstance, encodeInstance);
}

std::optional<EngineKind> KelEncodeConfig::EngineOf(uint32_t instance) const {
    constexpr uint32_t kDecodeEngine = 12, kFirstSet = 14, kSecondSet = 21;
    // Without an encode engine there are instances 0 and 1, which give engines 12 and 13. With
    // one, instance 2 is valid too and gives 16, or 23 if `encodeInstance` isn't 0. Higher
    // instances give no engine.
    if (instance >= (HasEngine() ? 3u : 2u)) return {};
    const uint32_t first = !HasEngine() ? kDecodeEngine : encodeInstance != 0 ? kSecondSet : kFirstSet;
    return static_cast<EngineKind>(first + instance);
}

uint32_t KelEncodeConfig::PictureRoom(uint64_t pictureBytes) const {
    constexpr uint64_t kMostOutput = 0x4000000, kStep = 256;
    // The outputs share 64 MiB, and each share is rounded down to whole steps so that together
    // they still fit. Three outputs get 22369536 bytes each, not 22369621. Zero outputs count as
    // one, which avoids a division by zero.
    const uint64_t share = kMostOutput / std::max(worstCaseOutputs, 1u) / kStep * kStep;
    return static_cast<uint32_t>(std::min(share, AlignUp(pictureBytes, kStep)));
}

}  // namespace mmd
