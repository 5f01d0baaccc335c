#include "decode/decode_caps.h"

#include <algorithm>

#include "mmd/av1_records.h"
#include "mmd/h264_records.h"
#include "mmd/hevc_records.h"
#include "mmd/mpeg2_records.h"
#include "mmd/mpeg4_records.h"
#include "mmd/vp9_records.h"
#include "services/bytes.h"

namespace mmd {
namespace {

using enum CodecFlag;
using enum SurfaceFormat;

constexpr uint32_t kH264Codecs = CodecSet(H264, NewH264Engine, H264View, H264Stereo);
/// Codecs whose pictures the engine can scale while it decodes them.
constexpr uint32_t kScalableCodecs = kH264Codecs | CodecSet(Hevc, HevcMain10);

bool IsAnyOf(CodecFlag codec, uint32_t codecs) { return CodecSet(codec) & codecs; }

/// Makes a set of numbers below 64: a bit for each.
constexpr uint64_t Numbers(std::initializer_list<uint32_t> numbers) {
    uint64_t bits = 0;
    for (const uint32_t number : numbers) bits |= uint64_t{1} << number;
    return bits;
}

/// The configurations that applications can choose for a codec: ways to send pictures (`HostDecodeConfig`).
/// Their numbers are those of `kConfigs`; they are only used within the library.
struct CodecConfigs {
    CodecFlag codec;
    uint64_t all;
    uint32_t byDefault;  ///< 0: there is none
};

// Not all rows are codecs: nothing decodes the private profiles, and those that end in "Commands" let
// applications send other commands as if to a decoder.
constexpr CodecConfigs kCodecConfigs[] = {
    {Mpeg2Idct, Numbers({1, 2}), 1},
    {Private6, Numbers({1, 2}), 1},
    {H264, Numbers({5, 7}), 5},
    {H264View, Numbers({16}), 16},
    {H264Stereo, Numbers({47}), 47},
    {Vc1, Numbers({22}), 22},
    {Mpeg2, Numbers({26}), 26},
    {Mpeg4Vendor, Numbers({28}), 28},
    {Mpeg4, Numbers({53}), 53},
    {Vc1Idct, Numbers({43, 44}), 43},
    {MotionJpeg, Numbers({45}), 45},
    {EncoderCommands, Numbers({46}), 46},
    {Private14, Numbers({31}), 0},
    {Hevc, Numbers({32}), 32},
    {HevcMain10, Numbers({37}), 37},
    {Vp9, Numbers({55}), 55},
    {Vp9Profile2, Numbers({56}), 56},
    {Av1, Numbers({58}), 58},
    {ShaderTestCommands, Numbers({57}), 0},  // `kConfigs` has no 57, so listing it fails
};
/// Those of VC-1 on GPUs with `DecodeFeature::ExtendedVc1`. The default is still 22 there.
constexpr uint64_t kExtendedVc1Configs = Numbers({24});

const CodecConfigs* FindConfigs(CodecFlag codec) {
    const auto found = std::ranges::find(kCodecConfigs, codec, &CodecConfigs::codec);
    return found != std::end(kCodecConfigs) ? &*found : nullptr;
}

// How applications send pictures: as a bitstream, or as macroblocks that they have parsed. Coefficients of
// `kScannedMacroblocks` are still in the order in which the stream scans them.
constexpr HostDecodeConfig kScannedMacroblocks{.macroblockRasterOrder = 1, .residualsByAccelerator = 1};
constexpr HostDecodeConfig kMacroblocks{
    .macroblockRasterOrder = 1, .residualsByAccelerator = 1, .inverseScanByHost = 1};
constexpr HostDecodeConfig kBitstream{.bitstreamRaw = 1};
constexpr HostDecodeConfig kVc1Bitstream{.bitstreamRaw = 1, .macroblockRasterOrder = 1};
constexpr HostDecodeConfig kNeither{};
/// Values of `bitstreamRaw`: pictures have a `HostShortSlice` for each slice; the second is for `H264Stereo`.
constexpr uint32_t kShortSlices = 2, kShortSlicesOfViews = 4;
constexpr HostDecodeConfig H264Bitstream(uint32_t bitstreamRaw, uint16_t views = 0) {
    constexpr uint16_t kTargetsOfView = 8;  // an application should make so many for each view
    return {.bitstreamRaw = bitstreamRaw,
            .residualsByAccelerator = 1,
            .inverseScanByHost = 1,
            .specificIdct = 2,
            .groupedCoefficients = views,  // for lack of a field of their own
            .minTargets = static_cast<uint16_t>(kTargetsOfView * views)};
}

/// A configuration, and its numbers in the library. `decoderSpecific` replaces the value in `config`. By this
/// value, applications distinguish configurations that are equal otherwise.
struct NumberedConfig {
    uint64_t numbers;
    HostDecodeConfig config;
    uint16_t decoderSpecific = 0;
};
constexpr NumberedConfig kConfigs[] = {
    {Numbers({1}), kMacroblocks},
    {Numbers({2}), kScannedMacroblocks},
    {Numbers({43}), kMacroblocks, 3},
    {Numbers({44}), kScannedMacroblocks, 3},
    {Numbers({5}), H264Bitstream(kShortSlices)},
    {Numbers({7}), H264Bitstream(kShortSlices), 1},
    {Numbers({16}), H264Bitstream(kShortSlices, /*views=*/2)},
    {Numbers({47}), H264Bitstream(kShortSlicesOfViews, /*views=*/2)},
    {Numbers({22}), kVc1Bitstream},
    {Numbers({24}), kVc1Bitstream, 0x80},
    {Numbers({26, 28, 32, 37, 45, 53, 55, 56, 58}), kBitstream},
    {Numbers({31, 46}), kNeither},
};

constexpr Guid kNoEncryption = "1b81bed0-a0c7-11d3-b984-00c04f2e73c5"_guid;

/// The size of picture parameters of MPEG-2 and VC-1. Hosts round it up, so some longer ones fit, too.
constexpr uint32_t kParameters = sizeof(HostMpeg2Parameters);

/// Returns the buffers for applications that parse the bitstream themselves, and send macroblocks with their
/// transform coefficients. None for pictures so large that the sizes don't fit into 32 bits.
DecodeBufferRequirements ForMacroblocks(uint32_t width, uint32_t height, bool hasDeblocking) {
    constexpr uint32_t kControlBytes = 32, kCoefficientBytes = 1536, kDeblockingBytes = 6;  // of a macroblock
    // Some applications send one macroblock too many.
    const uint64_t macroblocks = DivideUp(width, 16) * DivideUp(height, 16) + 1;
    if (macroblocks > UINT32_MAX / kCoefficientBytes) return {};
    const auto count = static_cast<uint32_t>(macroblocks);
    DecodeBufferRequirements buffers{{PictureParamsData, kParameters},
                                     {MacroBlockData, count * kControlBytes},
                                     {ResidualDifferenceData, count * kCoefficientBytes}};
    if (hasDeblocking) buffers.Add({DeblockingData, count * kDeblockingBytes});
    return buffers;
}

/// Returns the bytes of slice control if each row of macroblocks in a picture of `rows` lines is a slice.
template <typename Slice>
constexpr uint32_t SliceRows(uint32_t rows) {
    return static_cast<uint32_t>(sizeof(Slice) * DivideUp(rows, 16));
}

}  // namespace

bool DecodeCaps::IsSizeSupported(uint32_t width, uint32_t height, CodecFlag codec) const {
    if (!traits_.limitsSizes) return true;
    PictureLimit limit;  // the default is for codecs that aren't listed here
    if (IsAnyOf(codec, kH264Codecs)) limit = traits_.h264Limit;
    if (IsAnyOf(codec, CodecSet(MotionJpeg, PipeJpeg))) limit = traits_.jpegLimit;
    if (IsAnyOf(codec, CodecSet(Hevc, HevcMain10))) limit = traits_.hevcLimit;
    if (IsAnyOf(codec, CodecSet(Vp9, Vp9Profile2))) limit = traits_.vp9Limit;
    if (codec == Av1) limit = traits_.av1Limit;
    if (IsAnyOf(codec, CodecSet(Mpeg2Idct, Vc1Idct))) limit = kIdctLimit;
    if (width > limit.width || height > limit.height) return false;
    // Only whole macroblocks count, not those that the picture's edges cut off.
    return !IsAnyOf(codec, kH264Codecs) || (width / 16) * (height / 16) <= traits_.h264Macroblocks;
}

std::span<const SurfaceFormat> DecodeCaps::GetOutputFormats(CodecFlag codec) const {
    static constexpr SurfaceFormat kYuy2[] = {NV12, YUY2};
    static constexpr SurfaceFormat kP010[] = {NV12, P010};
    if (IsAnyOf(codec, traits_.yuy2Codecs)) return kYuy2;
    if (IsAnyOf(codec, traits_.p010Codecs)) return kP010;
    return std::span(kP010).first(1);
}

bool DecodeCaps::IsTargetFormat(CodecFlag codec, SurfaceFormat format) const {
    return std::ranges::find(GetOutputFormats(codec), format) != GetOutputFormats(codec).end();
}

DecodeBufferRequirements DecodeCaps::GetBufferRequirements(CodecFlag codec, uint32_t width,
                                                           uint32_t height) const {
    constexpr uint32_t kHevcBitstream = 7'077'888, kMpeg2SliceControl = 16'384;
    constexpr uint32_t kRows = 1920;  // lines of the largest picture
    constexpr uint32_t kMostAv1Tiles = 256;
    constexpr uint32_t kViewBytes = 140;  // of an `H264ViewRecord`
    // Stereo streams have their views instead of the last field of H.264's parameters.
    constexpr uint32_t kStereoParameters =
        offsetof(HostH264Parameters, sliceGroupMap) + sizeof(HostH264Views);
    const DecodeBufferRequirement bitstream{BitStreamData, traits_.bitstreamSize};
    // Keep the order of these lists: hosts see the buffers in it. Where slice control has the size of one
    // slice, it still has space for 204, as the host rounds sizes up.
    switch (codec) {
        case Mpeg2Idct:
        case Private6:
        case Vc1Idct: return ForMacroblocks(width, height, /*hasDeblocking=*/codec == Vc1Idct);
        case Mpeg2:
            return {{PictureParamsData, kParameters},
                    {InverseQuantizationData, sizeof(HostMpegMatrices)},
                    {SliceControlData, kMpeg2SliceControl},
                    bitstream};
        case H264:
        case H264View: {
            DecodeBufferRequirements buffers{{PictureParamsData, sizeof(HostH264Parameters)},
                                             {InverseQuantizationData, sizeof(HostH264Matrices)},
                                             {SliceControlData, SliceRows<HostShortSlice>(traits_.h264Rows)},
                                             {BitStreamData, traits_.h264BitstreamSize}};
            // For lack of a kind of its own, the record of the views is sent as macroblock data.
            if (codec == H264View) buffers.Add({MacroBlockData, kViewBytes});
            return buffers;
        }
        case H264Stereo:
            return {{PictureParamsData, kStereoParameters},
                    {InverseQuantizationData, sizeof(HostH264Matrices)},
                    {SliceControlData, SliceRows<HostShortSlice>(kRows)},
                    bitstream};
        case Vc1:
            return {
                {PictureParamsData, kParameters}, {SliceControlData, SliceRows<HostSlice>(kRows)}, bitstream};
        case Mpeg4:
            return {{PictureParamsData, sizeof(HostMpeg4Parameters)},
                    {InverseQuantizationData, sizeof(HostMpegMatrices)},
                    {SliceControlData, SliceRows<HostShortSlice>(kRows)},
                    bitstream};
        case Mpeg4Vendor:
        case MotionJpeg: return {{PictureParamsData, kParameters}, bitstream};
        case EncoderCommands:
        case Private14:
        case ComputeCommands: return {{PictureParamsData, kParameters}};
        case Hevc:
        case HevcMain10:
            return {{PictureParamsData, sizeof(HostHevcParameters)},
                    {InverseQuantizationData, sizeof(HostHevcMatrices)},
                    {SliceControlData, sizeof(HostShortSlice)},
                    {BitStreamData, kHevcBitstream}};
        case Vp9:
        case Vp9Profile2:
            return {{PictureParamsData, sizeof(HostVp9Parameters)},
                    bitstream,
                    {SliceControlData, sizeof(HostShortSlice)}};
        case Av1:
            return {{PictureParamsData, sizeof(HostAv1Parameters)},
                    bitstream,
                    {SliceControlData, kMostAv1Tiles * sizeof(HostAv1Tile)}};
        default: return {};
    }
}

uint64_t DecodeCaps::GetSupportedConfigs(CodecFlag codec) const {
    if (codec == Vc1 && Has(DecodeFeature::ExtendedVc1)) return kExtendedVc1Configs;
    const CodecConfigs* const configs = FindConfigs(codec);
    return configs ? configs->all : 0;
}

uint32_t DecodeCaps::GetDefaultConfig(CodecFlag codec) {
    const CodecConfigs* const configs = FindConfigs(codec);
    return configs ? configs->byDefault : 0;
}

std::optional<HostDecodeConfig> DecodeCaps::GetDecodeConfig(uint32_t number) {
    constexpr uint32_t kNumbers = 64;
    for (const NumberedConfig& row : kConfigs) {
        if (number >= kNumbers || (row.numbers >> number & 1) == 0) continue;
        HostDecodeConfig config = row.config;
        config.decoderSpecific = row.decoderSpecific;
        config.encryption.fill(kNoEncryption);
        return config;
    }
    return {};
}

std::array<uint32_t, 3> DecodeCaps::GetDecoderCapsRecord(CodecFlag codec) const {
    constexpr uint32_t kCodecs = CodecSet(H264, NewH264Engine, Hevc, HevcMain10, Vp9, Vp9Profile2, Av1);
    if (!traits_.tellsDecoderCaps || !IsAnyOf(codec, kCodecs)) return {};
    return {0x1, 64, 32};
}

bool DecodeCaps::SupportsOutputScaling(CodecFlag codec) const {
    return traits_.scaling != OutputScaling::None && IsAnyOf(codec, kScalableCodecs);
}

bool DecodeCaps::SupportsFormatConversion(CodecFlag codec) const {
    return IsAnyOf(codec, traits_.convertingCodecs);
}

bool DecodeCaps::IsOutputFormatSupported(CodecFlag codec, SurfaceFormat format) const {
    if (traits_.scaling == OutputScaling::None) return false;
    return (format == NV12 && IsAnyOf(codec, CodecSet(H264, Hevc, HevcMain10))) ||
           (format == P010 && codec == HevcMain10);
}

bool DecodeCaps::IsOutputDescriptionSupported(CodecFlag codec, const PictureDescription& decoded,
                                              const PictureDescription& requested) const {
    const bool isScaled = decoded.width != requested.width || decoded.height != requested.height;
    return (!isScaled || IsScaleRatioSupported(codec, decoded, requested)) &&
           (decoded.format == requested.format ||
            IsFormatConversionSupported(codec, decoded.format, requested.format));
}

PictureDescription DecodeCaps::RecommendOutputDescription(CodecFlag codec,
                                                          const PictureDescription& decoded) const {
    if (traits_.scaling != OutputScaling::Half) return Downsample(codec, decoded);
    // GPUs that only scale 2:1 should halve 4K pictures, and convert ten-bit ones.
    PictureDescription output = decoded;
    const bool is4K = decoded.width >= 3840 && decoded.height >= 2160;
    const PictureDescription half{decoded.width / 2, decoded.height / 2, decoded.format};
    if (is4K && IsScaleRatioSupported(codec, decoded, half)) output = half;
    if (IsFormatConversionSupported(codec, decoded.format, NV12)) output.format = NV12;
    return output;
}

bool DecodeCaps::GetDownsamplingRealTimeHint(CodecFlag codec) const {
    return traits_.scaling != OutputScaling::None && codec == HevcMain10;
}

/// Returns `decoded` with the smaller size that a setting wants, if there is one and the engine can do it.
PictureDescription DecodeCaps::Downsample(CodecFlag codec, const PictureDescription& decoded) const {
    const double ratio = traits_.downsamplingRatio;
    if (!(ratio > 1)) return decoded;
    // 4:2:0 pictures have even sides: an odd result is rounded up.
    const auto scale = [ratio](uint32_t length) { return (static_cast<uint32_t>(length / ratio) + 1) & ~1u; };
    const PictureDescription smaller{scale(decoded.width), scale(decoded.height), decoded.format};
    return IsScaleRatioSupported(codec, decoded, smaller) ? smaller : decoded;
}

bool DecodeCaps::IsScaleRatioSupported(CodecFlag codec, const PictureDescription& source,
                                       const PictureDescription& target) const {
    if (!SupportsOutputScaling(codec) || target.width == 0 || target.height == 0) return false;
    const bool halvesOnly = traits_.scaling == OutputScaling::Half;
    // The engine can't enlarge pictures.
    const double smallest = halvesOnly ? 2 : 1;
    const double largest = halvesOnly ? 2 : 12;
    const auto isPossible = [&](uint32_t from, uint32_t to) {
        const double ratio = static_cast<double>(from) / to;
        return ratio >= smallest && ratio <= largest;
    };
    return isPossible(source.width, target.width) && isPossible(source.height, target.height);
}

bool DecodeCaps::IsFormatConversionSupported(CodecFlag codec, SurfaceFormat decoded,
                                             SurfaceFormat requested) const {
    if (!SupportsFormatConversion(codec)) return false;
    // AV1 accepts any pair of formats. Whether the engine can also widen NV12 to P010 isn't known.
    return codec == Av1 || (decoded == P010 && requested == NV12);
}

}  // namespace mmd
