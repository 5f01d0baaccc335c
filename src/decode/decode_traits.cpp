// The values of `DecodeCaps` for each GPU, and how the adapter and the settings change them. Each GPU is
// described by its differences to a similar one. So the order is that of likeness, not of age or of names.

#include <algorithm>
#include <charconv>
#include <string_view>
#include <utility>

#include "decode/decode_caps.h"
#include "module/adapter_info.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using Traits = DecodeCaps::Traits;
using enum CodecFlag;
using enum DecodeFeature;

// Sets of features: those of all GPUs, and those of a family (`kOf110`).
constexpr DecodeFeatures kOfAll{SkipsDriverQuery, StreamMark,   RefusesEmptyBitstream, CpuReadableCopies,
                                ExtendedVc1,      FilteredCopy, PhysicalAccess};
constexpr DecodeFeatures kOf110 = kOfAll.With({EndsJobs});
constexpr DecodeFeatures kOf130 = kOfAll.With({SizesTo256, SeparateWorkBuffer, WordCopies});
constexpr DecodeFeatures kOf135 = kOfAll.With({SizesTo256, SeparateWorkBuffer});
constexpr DecodeFeatures kSinceSwizzleModes{AuxBuffer, JpegEngine, SwizzleModes, NewerJobTags};
constexpr DecodeFeatures kOf142 =
    kOf135.With(kSinceSwizzleModes)
        .With({HevcMark, ItemFeedback, ItemMessage, ScalerTable, SecondEngine, Vp9References});
constexpr DecodeFeatures kOf143 = kOf142.With({ShortPrefix});

/// Codecs of the oldest GPUs, and those of most later ones.
constexpr uint32_t kFirstCodecs = CodecSet(Mpeg2Idct, H264, Vc1, Mpeg2, Mpeg4Vendor, H264View,
                                           EncoderCommands, H264Stereo, Mpeg4, Private14, ComputeCommands);
constexpr uint32_t kNewerCodecs = kFirstCodecs | CodecSet(NewH264Engine, MotionJpeg, Hevc);

/// Returns heaps with `heap` for everything but `aux`.
constexpr DecodeHeaps AllIn(HeapType heap) {
    return {.bitstream = heap,
            .references = heap,
            .message = heap,
            .feedback = heap,
            .target = heap,
            .workMemory = heap};
}
constexpr DecodeHeaps kHeaps130{
    .references = HeapType::Video, .target = HeapType::Video, .workMemory = HeapType::Video};
constexpr DecodeHeaps kHeaps130c{.bitstream = HeapType::Dynamic,
                                 .references = HeapType::Video,
                                 .message = HeapType::Staging,
                                 .feedback = HeapType::Staging,
                                 .target = HeapType::Video,
                                 .workMemory = HeapType::Video};
constexpr DecodeHeaps kHeaps142{.bitstream = HeapType::Staging,
                                .references = HeapType::GpuOnly,
                                .message = HeapType::Dynamic,
                                .feedback = HeapType::Staging,
                                .target = HeapType::GpuOnly,
                                .workMemory = HeapType::Dynamic};

/// Describes a GPU by what differs from a similar one: `change` is applied to the traits of that GPU.
template <typename Change>
constexpr Traits Like(Traits similar, Change change) {
    change(similar);
    return similar;
}

constexpr uint32_t kLargeBitstream = 7'077'888;  // bytes of the buffer for a picture's bitstream

// The traits of each GPU. Names are those of `GpuVariant`: the family, and a letter for a range of revisions.

constexpr Traits k110a{.features = kOf110, .codecs = kFirstCodecs | CodecSet(Private8)};
constexpr Traits k110b{.features = kOf110, .codecs = kFirstCodecs | CodecSet(Private8, Vc1Idct)};

constexpr Traits k125 = Like(k110b, [](Traits& t) {
    t.heaps.references = HeapType::GpuOnly;
    t.heaps.workMemory = HeapType::GpuOnly;
});

constexpr Traits k120{.features = kOf110.With({WordCopies}),
                      .heaps = {.references = HeapType::Video, .workMemory = HeapType::Video},
                      .codecs = kFirstCodecs | CodecSet(Vc1Idct)};

constexpr Traits k130a{.features = kOf130.With({LargeFeedback}),
                       .heaps = kHeaps130,
                       .codecs = kFirstCodecs | CodecSet(NewH264Engine, MotionJpeg, Vc1Idct),
                       .h264Limit = {4096, 4096},
                       .jpegLimit = {8096, 8096},
                       .hevcLimit = {4096, 4096},
                       .h264Macroblocks = 65'535,
                       .h264BitstreamSize = kLargeBitstream,
                       .h264Rows = 4096,
                       .yuy2Codecs = CodecSet(MotionJpeg),
                       .startupSyncFrames = 600};

constexpr Traits k130b = Like(k130a, [](Traits& t) {
    t.features = kOf130;
    t.codecs = kNewerCodecs;
    t.jpegLimit = {8192, 8192};
    t.bitstreamSize = kLargeBitstream;
    t.startupSyncFrames = 0;
});

constexpr Traits k130c = Like(k130b, [](Traits& t) {
    t.features = kOf130.With({AuxBuffer});
    t.heaps = kHeaps130c;
    t.codecs |= CodecSet(HevcMain10);
    t.p010Codecs = CodecSet(HevcMain10);
    t.commandAlignment = 16;
});

constexpr Traits k141 = Like(k130c, [](Traits& t) {
    t.features = kOf130.With(kSinceSwizzleModes);
    t.tiling = kSharedTiling;
});

constexpr Traits k135b = Like(k130b, [](Traits& t) {
    t.features = kOf135;
    t.heaps = AllIn(HeapType::Staging);
    t.jpegLimit = {8096, 8096};  // indeed not 8192
    t.isBoundByMemory = false;
    t.tiling = kSharedTiling;
});

constexpr Traits k135a = Like(k135b, [](Traits& t) { t.features = kOf135.With({HevcMark}); });

constexpr Traits k135c = Like(k135a, [](Traits& t) {  // also keeps `HevcMark`
    t.codecs |= CodecSet(HevcMain10);
    t.p010Codecs = CodecSet(HevcMain10);
    t.scaling = OutputScaling::Half;
    t.convertingCodecs = CodecSet(HevcMain10);
    t.commandAlignment = 16;
});

constexpr Traits k142a = Like(k135c, [](Traits& t) {
    t.features = kOf142;
    t.heaps = kHeaps142;
    t.codecs |= CodecSet(Vp9, Vp9Profile2);
    t.jpegLimit = {8192, 8192};
    t.vp9Limit = {4096, 4096};
    t.p010Codecs |= CodecSet(Vp9Profile2);
    t.scaling = OutputScaling::AnyRatio;
    t.feedbackItems = 1u << kFeedbackTimes | 1u << kFeedbackExtra;
    t.convertingCodecs |= CodecSet(Vp9Profile2);
});

constexpr Traits k143a = Like(k142a, [](Traits& t) {
    t.features = kOf143;
    t.hevcLimit = {8192, 4352};
    t.vp9Limit = {8192, 4352};
    t.tenBitTargetGranularity = 64;
});

constexpr Traits k142b = Like(k143a, [](Traits& t) { t.codecs &= ~CodecSet(Mpeg2Idct, Mpeg4Vendor, Mpeg4); });

constexpr Traits k143b = Like(k142b, [](Traits& t) {
    t.features = kOf143.Without({Vp9References}).With({ArrayOfTextures, EngineMark, BufferTable});
    t.codecs |= CodecSet(Av1);
    t.av1Limit = {8192, 4352};
    t.bitstreamSize = 4 * kLargeBitstream;
    t.p010Codecs |= CodecSet(Av1);
    t.convertingCodecs |= CodecSet(Av1);
    t.tellsDecoderCaps = true;
});

constexpr Traits k146 = Like(k143b, [](Traits& t) {
    t.features = t.features.Without({ScalerTable});
    t.heaps = AllIn(HeapType::Staging);
    t.codecs &= ~CodecSet(Vc1, Mpeg2);
});

constexpr Traits k143c = Like(k146, [](Traits& t) {
    t.heaps = kHeaps142;
    t.codecs &= ~CodecSet(Av1);
});

using enum GpuVariant;

constexpr std::pair<GpuVariant, const Traits*> kTraits[] = {
    {Gpu110a, &k110a}, {Gpu110b, &k110b}, {Gpu110c, &k110b}, {Gpu120a, &k120},  {Gpu120b, &k120},
    {Gpu125a, &k125},  {Gpu125b, &k125},  {Gpu130a, &k130a}, {Gpu130b, &k130b}, {Gpu130c, &k130c},
    {Gpu135a, &k135a}, {Gpu135b, &k135b}, {Gpu135c, &k135c}, {Gpu141a, &k141},  {Gpu141b, &k141},
    {Gpu142a, &k142a}, {Gpu142b, &k142b}, {Gpu143a, &k143a}, {Gpu143b, &k143b}, {Gpu143c, &k143c},
    {Gpu146, &k146}};
static_assert(std::size(kTraits) == static_cast<size_t>(Newest) + 1, "each variant has an entry");

const Traits& TraitsOf(GpuVariant variant) {
    return *std::ranges::find(kTraits, variant, &std::pair<GpuVariant, const Traits*>::first)->second;
}

/// Changes what the host's record of the adapter says about decoding, beyond what the GPU decides. That is
/// mostly which heaps to use.
void ApplyAdapter(Traits& traits, GpuVariant variant, const AdapterInfo& info) {
    switch (variant) {
        case Gpu130c:
        case Gpu141a:
        case Gpu141b:
            if (info.Hardware().hasVisibleBitstreams) traits.heaps.bitstream = HeapType::Visible;
            break;
        case Gpu135a: traits.features.Set(ShortTargetDescription, info.GetRevisionId() == 1); break;
        case Gpu142b:
            if (info.Hardware().stagesDecoding) traits.heaps = AllIn(HeapType::Staging);
            break;
        default: break;
    }
    if (variant == Gpu142b || variant >= Gpu146) {
        traits.features.Set(ThirdHostHeap, info.Hardware().hasThirdHostHeap);
        traits.features.Set(FourthHostHeap, info.Hardware().hasFourthHostHeap);
    }
    // Move messages from `Dynamic` to `Visible`, unless the host wants them to stay, or forbids requests to
    // the kernel-mode driver.
    const bool maySwitch = !info.Hardware().keepsMessages && !info.Hardware().forbidsDriverRequests;
    if (maySwitch && traits.heaps.message == HeapType::Dynamic) traits.heaps.message = HeapType::Visible;
}

/// Settings that remove a codec if they are 0.
constexpr std::pair<Setting, CodecFlag> kCodecSettings[] = {
    {Setting::VForceWimH264, H264},
    {Setting::VForceWimH264MVC, H264View},
    {Setting::VForceWimH264MSMVC, H264Stereo},
    {Setting::VForceWimVC1, Vc1},
    {Setting::VForceWimWMV9IDCT, Vc1Idct},
    {Setting::VForceWimMPEG2VLD, Mpeg2},
    {Setting::VForceWimMPEG4ASPVLD, Mpeg4Vendor},
    {Setting::VForceWimMPEG4MSVLD, Mpeg4},
    {Setting::VForceWimMJpeg, MotionJpeg},
    {Setting::VForceWimVP9, Vp9},
    {Setting::VForceWimVP9TenBit, Vp9Profile2},
    {Setting::VForceWimAV1, Av1},
    {Setting::VForceZup, ComputeCommands},  // no codec, but commands of compute programs
};

/// Applies the settings that remove codecs, or switch features on or off.
void ApplyCodecSettings(Traits& traits, const Settings& settings) {
    for (const auto& [setting, codec] : kCodecSettings) {
        if (!settings.IsOn(setting)) traits.codecs &= ~CodecSet(codec);
    }
    if (const auto mode = OverrideOf(settings, Setting::MJPEGDecodeMode); mode && *mode <= 1) {
        traits.features.Set(JpegEngine, *mode == 1);
    }
    if (OverrideOf(settings, Setting::ADT_Disable).value_or(0)) traits.features.Set(CpuReadableCopies, false);
    if (const auto on = OverrideOf(settings, Setting::HWWim_EnableArrayOfTextures)) {
        traits.features.Set(ArrayOfTextures, *on);
    }
    traits.limitsMpeg2ToSd = OverrideOf(settings, Setting::VForceMPEG2SDOnly).value_or(0);
    traits.limitsSizes = OverrideOf(settings, Setting::VForceDisableVideoSizeCheck).value_or(0) == 0;
}

/// Sets what depends on the size of the video memory, in bytes, and the heaps that settings choose. A setting
/// for tests replaces that size for `conservesMemory`, but not for H.264 of level 5.1.
void ApplyMemory(Traits& traits, const Settings& settings, uint64_t memorySize) {
    constexpr uint64_t kPlenty = 192 << 20;
    const std::optional<uint64_t> testSize = OverrideOf(settings, Setting::VTestAperture);
    traits.conservesMemory = testSize.value_or(memorySize) < kPlenty;
    if (const auto on = OverrideOf(settings, Setting::VForceMemConserve)) traits.conservesMemory = *on;

    constexpr uint64_t kEnoughForLevel51 = 256 << 20;
    constexpr uint32_t kLastMode = DecodeCaps::Level51::ForLargePictures;
    const uint32_t mode = OverrideOf(settings, Setting::HWWim_H264Level51Support).value_or(kLastMode);
    if (OverrideOf(settings, Setting::WimBoundByFrameBufferSize).value_or(0)) traits.isBoundByMemory = true;
    const bool hasTooLittle = traits.isBoundByMemory && memorySize < kEnoughForLevel51;
    traits.h264Level51Mode = mode <= kLastMode && !hasTooLittle ? mode : uint32_t{DecodeCaps::Level51::Never};

    const std::pair<Setting, HeapType&> heaps[] = {
        {Setting::HWWim_BitstreamMemoryRegion, traits.heaps.bitstream},
        {Setting::HWWim_DPBMemoryRegion, traits.heaps.references},
        {Setting::HWWim_DecodeTargetMemoryRegion, traits.heaps.target},
    };
    for (const auto& [setting, heap] : heaps) {
        if (const auto value = OverrideOf(settings, setting)) heap = HeapType{*value};
    }
}

/// Applies the settings for the tiling of decode targets: one chooses a `TargetTiling` by its format of luma,
/// the others replace single values.
void ApplyTilingSettings(Traits& traits, const Settings& settings) {
    const uint32_t format = settings.GetValue(Setting::WimTileFormat);
    if (HwFormat{format} == kSharedTiling.luma) traits.tiling = kSharedTiling;
    if (HwFormat{format} == kEngineTiling.luma) traits.tiling = kEngineTiling;
    if (const uint32_t luma = settings.GetValue(Setting::WimYPlaneTileFormat)) {
        traits.tiling.luma = HwFormat{luma};
    }
    if (const uint32_t chroma = settings.GetValue(Setting::WimUVPlaneTileFormat)) {
        traits.tiling.chroma = HwFormat{chroma};
    }
    if (const uint32_t mode = settings.GetValue(Setting::WimTileMode)) traits.tiling.mode = mode;
}

/// Reads the number that a string begins with, or returns 0 if it doesn't begin with one.
double ToNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t+"), text.size()));
    double number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

/// Applies what the host says about the video engines of each display pipe: whether a decoder is among them,
/// and a JPEG decoder. Without any decoder, only two values of `CodecFlag` and perhaps `PipeJpeg` are left.
void ApplyPipes(Traits& traits, const AdapterInfo& info) {
    bool hasDecoder = false;
    bool hasJpegDecoder = false;
    for (uint32_t pipe = 0; pipe < std::max(info.Hardware().pipeCount, 1u); ++pipe) {
        hasDecoder |= !info.LacksDecoder(pipe);
        hasJpegDecoder |= !info.LacksJpegDecoder(pipe);
    }
    if (!hasDecoder) traits.codecs = CodecSet(EncoderCommands, Private14);
    if (hasJpegDecoder) traits.codecs |= CodecSet(PipeJpeg);
}

}  // namespace

DecodeCaps::Traits DecodeCaps::ReadTraits(GpuVariant variant, const Settings& settings,
                                          const AdapterInfo& info) {
    Traits traits = TraitsOf(variant);
    ApplyAdapter(traits, variant, info);
    ApplyCodecSettings(traits, settings);
    ApplyMemory(traits, settings, info.Hardware().memorySize);
    // On family 135, Direct3D 11 hosts lay out decode targets, with the formats of one tiling and the mode of
    // the other. Direct3D 9 hosts leave the layout to the library, which tiles the targets unless a setting
    // chooses another layout.
    const bool isFamily135 = info.GetFamilyId() == 135, isDx11 = info.GetFrontEnd() == FrontEnd::Direct3d11;
    if (isFamily135 && isDx11) traits.tiling = {kEngineTiling.luma, kEngineTiling.chroma, kSharedTiling.mode};
    // Families 110 and 125 have only one tiling.
    const bool hasFixedTiling = info.GetFamilyId() == 110 || info.GetFamilyId() == 125;
    if (!hasFixedTiling) ApplyTilingSettings(traits, settings);
    traits.tilingOverride = OverrideOf(settings, Setting::HWWim_OverrideTiling);
    if (!traits.tilingOverride && isFamily135 && !isDx11) traits.tilingOverride = DecodeCaps::kTiledTarget;
    if (const auto ratio = settings.GetText(TextSetting::WimDownsamplingRatio)) {
        traits.downsamplingRatio = ToNumber(*ratio);
    }
    traits.swapsBitstreamBytes = OverrideOf(settings, Setting::HWWim_InvertEndianBitstream).value_or(0);
    traits.firmwareLogMode = OverrideOf(settings, Setting::Wimfirmwarelog).value_or(0);
    traits.delayedSubmissions = OverrideOf(settings, Setting::DelayedDecodeSubmissions).value_or(0);
    ApplyPipes(traits, info);
    return traits;
}

}  // namespace mmd
