#include "decode/encode_support.h"

#include "capability/model/decode_classes.h"
#include "capability/quality_manager.h"
#include "decode/decode_caps.h"
#include "decode/intermediate_targets.h"
#include "module/device_services.h"

namespace mmd {
namespace {

using enum EncodeSupport;
using enum VqFeature;

/// Returns the classes of H.264, VC-1 and MPEG-2 streams together. `kind` is an index of `OfCodec`.
constexpr uint32_t ClassesOf(size_t kind) {
    return decode_class::kH264[kind] | decode_class::kVc1[kind] | decode_class::kMpeg2[kind];
}
// Of standard and of high definition.
constexpr uint32_t kSdInterlaced = ClassesOf(0), kSdProgressive = ClassesOf(1);
constexpr uint32_t kHdInterlaced = ClassesOf(2), kHdProgressive = ClassesOf(3);

constexpr EncodeSupport YesIf(bool isSupported) { return isSupported ? Yes : No; }

/// Says what can be decoded. `first` has the classes that a first stream can have, `second` those of another
/// one besides it. The answer is "yes" only if that holds for streams of all three codecs.
void FillAnswer(uint32_t first, uint32_t second, EncodeStreamSupport& answer) {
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

}  // namespace

/// The capability engine knows which features the GPU supports. An external program, the capability provider,
/// may change its answers. GPUs that can't compose frames of several layers (`MCOM`, or "Pcom" in other
/// names) don't help programs that transcode.
void QueryEncodeFeatureSupport(QualityManager& manager, EncodeStreamSupport& answer) {
    uint32_t composes = 0;           // 1: the GPU can compose frames
    uint32_t first = 0, second = 0;  // the classes that a first stream can have, and a second one besides it
    manager.WithEngine([&](const CapabilityEngine& engine) {
        const FeatureModes &modes = engine.GetSupportedModes(), &composing = engine.GetPcomSupportedModes();
        composes = modes[MCOM];
        first = modes[Decode1stStream] | composing[Decode1stStream];
        second = modes[Decode2ndStream] | composing[Decode2ndStream];
    });
    answer.status = NotAvailable;
    if ((manager.AskProvider(ProviderIdOf(MCOM), composes, /*offered=*/true) & 1) == 0) return;

    // The provider has no number for the second stream, so ask with that of the first one.
    const uint32_t decodeId = ProviderIdOf(Decode1stStream);
    first = manager.AskProvider(decodeId, first, /*offered=*/true);
    second = manager.AskProvider(decodeId, second, /*offered=*/true);
    FillAnswer(first, second, answer);
}

void QueryCopySupport(GpuDevice& device, EncodeCopySupport& answer) {
    const DecodeCaps& caps = DecodeCapsOf(device);
    const bool hasCopies = caps.Has(DecodeFeature::CpuReadableCopies);  // of decoded pictures, for the CPU
    const bool hasFilter = hasCopies && caps.Has(DecodeFeature::FilteredCopy);
    answer.status = hasCopies ? Yes : NotAvailable;
    answer.abilities =
        (hasCopies ? EncodeCopySupport::kCopies : 0) | (hasFilter ? EncodeCopySupport::kFilteredCopies : 0);
    answer.formats = EncodeCopySupport::kNv12;  // even without copies
    if (!hasCopies) return;
    answer.formats |= EncodeCopySupport::kYuy2;
    if (IntermediateTargets::CanWrite(device, SurfaceFormat::YV12))
        answer.formats |= EncodeCopySupport::kYv12;
}

}  // namespace mmd
