#include "decode/encode_support.h"

#include "capability/quality_manager.h"
#include "decode/decode_caps.h"
#include "decode/intermediate_targets.h"
#include "module/device_services.h"

namespace mmd {
namespace {

using enum EncodeSupport;
using enum VqFeature;

// The capability engine describes what can be decoded by a bit for each class of streams. These are the
// classes of H.264, VC-1 and MPEG-2, in standard and in high definition.
constexpr uint32_t kSdProgressive = 0x7, kSdInterlaced = 0x38;
constexpr uint32_t kHdProgressive = 0x1C0, kHdInterlaced = 0xE00;

constexpr EncodeSupport YesIf(bool isSupported) { return isSupported ? Yes : No; }

}  // namespace

void QueryEncodeFeatureSupport(QualityManager& manager, EncodeStreamSupport& answer) {
    // A bit for each mode of composing frames, and for each class of a first and a second stream.
    uint32_t composes = 0, first = 0, second = 0;
    manager.WithEngine([&](const CapabilityEngine& engine) {
        const FeatureModes &modes = engine.GetSupportedModes(), &composing = engine.GetPcomSupportedModes();
        composes = modes[MCOM];
        first = modes[Decode1stStream] | composing[Decode1stStream];
        second = modes[Decode2ndStream] | composing[Decode2ndStream];
    });
    answer.status = NotAvailable;
    if ((manager.AskProvider(ProviderIdOf(MCOM), composes, true) & 1) == 0) return;

    const uint32_t decodeId = ProviderIdOf(Decode1stStream);
    first = manager.AskProvider(decodeId, first, true);
    second = manager.AskProvider(decodeId, second, true);
    // Answer "yes" only if streams of all three codecs can be decoded.
    const auto has = [](uint32_t classes, uint32_t all) { return (classes & all) == all; };
    const bool progressive = has(first, kHdProgressive), interlaced = has(first, kHdInterlaced);
    answer.status = Yes;
    answer.progressive = YesIf(progressive);
    answer.interlaced = YesIf(interlaced);
    answer.withSmaller = interlaced && has(second, kSdInterlaced)     ? Yes
                         : progressive && has(second, kSdProgressive) ? OnlyProgressive
                                                                      : No;
    answer.twoProgressive = YesIf(progressive && has(second, kHdProgressive));
    answer.twoInterlaced = YesIf(interlaced && has(second, kHdInterlaced));
}

void QueryCopySupport(GpuDevice& device, EncodeCopySupport& answer) {
    const DecodeCaps& caps = DecodeCapsOf(device);
    const bool hasCopies = caps.Has(DecodeFeature::AuxiliaryOutput);
    const bool hasFilter = hasCopies && caps.Has(DecodeFeature::FilteredCopy);
    answer.status = hasCopies ? Yes : NotAvailable;
    answer.abilities =
        (hasCopies ? EncodeCopySupport::kCopies : 0) | (hasFilter ? EncodeCopySupport::kFilteredCopies : 0);
    answer.formats = EncodeCopySupport::kNv12;
    if (!hasCopies) return;
    answer.formats |= EncodeCopySupport::kYuy2;
    if (IntermediateTargets::CanWrite(device, SurfaceFormat::YV12))
        answer.formats |= EncodeCopySupport::kYv12;
}

}  // namespace mmd
