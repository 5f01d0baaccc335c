#include "decode/decode_config.h"

#include "decode/decode_caps.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Sets `choice`, an enumeration of three values from 0 to 2, to that of a setting. Ignores other values.
template <typename Choice>
void TakeChoice(const Settings& settings, Setting id, Choice& choice) {
    constexpr uint32_t kLastChoice = 2;
    const uint32_t setting = settings.GetValue(id);
    if (setting <= kLastChoice) choice = Choice{setting};
}

/// The setting for statistics is ignored unless it has all of these bits, so that it isn't set by chance.
constexpr uint32_t kStatisticsPattern = 0x5A3C9600;
/// The setting has this switch inverted: it is on if its bit is clear.
constexpr uint32_t kInvertedSwitch = DecodeConfig::kCompletesRecords;

}  // namespace

DecodeConfig DecodeConfig::Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info,
                                DecodeConfig config) {
    config.copiesWords = caps.Has(DecodeFeature::WordCopies) && info.Hardware().hasSyncObjects;
    config.LoadSettings(settings);
    return config;
}

/// In the names of settings, "Wim" is the decode engine, and "ADT" stands for CPU-readable copies of targets.
void DecodeConfig::LoadSettings(const Settings& settings) {
    OverrideBy(settings, Setting::HWWim_NumInputBuffers, numInputBuffers);
    // Decoders that a helper thread makes open their stream later, as that thread mustn't use the engine.
    bool hasThread = false;
    OverrideBy(settings, Setting::EnableDx9MTDecoder, hasThread);
    opensStreamLater |= hasThread;
    OverrideBy(settings, Setting::HWWim_DisableRenaming, disableRenaming);
    TakeChoice(settings, Setting::HWWim_BitstreamBufferType, bitstreamBufferType);
    OverrideBy(settings, Setting::HWWim_UseIntermediateBuffers, useIntermediateBuffers);
    if (settings.GetValue(Setting::OverrideWimMemcpy) == 1) copiesWords = true;
    OverrideBy(settings, Setting::ADT_PreissueBlt, copiesAtOnce);
    OverrideBy(settings, Setting::ADT_NumGartSurfaces, intermediateSurfaces);
    TakeChoice(settings, Setting::ADT_Mode, intermediateMode);
    OverrideBy(settings, Setting::HWWim_TossPoints, tossPoints);
    const auto switches = OverrideOf(settings, Setting::GetVS);
    if (switches && (*switches & kStatisticsPattern) == kStatisticsPattern) {
        statistics = (*switches & ~kStatisticsPattern) ^ kInvertedSwitch;
    }
    OverrideBy(settings, Setting::HWWim_DelayedCreate, opensStreamLater);
    OverrideBy(settings, Setting::WimDecodePerformanceMode, performanceMode);
}

HeapType PictureHeap(const AdapterInfo& info, HeapType heapType, bool isProtected) {
    constexpr uint32_t kFirstWithOneHeap = 144;  // the first family that keeps protected pictures with others
    return isProtected && info.GetFamilyId() < kFirstWithOneHeap ? HeapType::Video : heapType;
}

}  // namespace mmd
