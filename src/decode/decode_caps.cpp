#include "decode/decode_caps.h"

#include <algorithm>

#include "services/bytes.h"

namespace mmd {
namespace {

using enum CodecFlag;
using enum SurfaceFormat;

/// Codecs whose pictures the engine can scale while it decodes them.
constexpr uint32_t kScalableCodecs = CodecSet(H264, NewH264Engine, H264View, H264Stereo, Hevc, HevcMain10);

bool IsAnyOf(CodecFlag codec, uint32_t codecs) { return CodecSet(codec) & codecs; }

/// Makes a set of numbers below 64: a bit for each.
constexpr uint64_t Numbers(std::initializer_list<uint32_t> numbers) {
    uint64_t bits = 0;
    for (const uint32_t number : numbers) bits |= uint64_t{1} << number;
    return bits;
}

/// The configurations of a codec, by their numbers in `kConfigs`.
struct CodecConfigs {
    CodecFlag codec;
    uint64_t all;
    uint32_t byDefault;  ///< 0: there is none
};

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
    {ShaderTestCommands, Numbers({57}), 0},
};
constexpr uint64_t kExtendedVc1Configs = Numbers({24});

const CodecConfigs* FindConfigs(CodecFlag codec) {
    const auto found = std::ranges::find(kCodecConfigs, codec, &CodecConfigs::codec);
    return found != std::end(kCodecConfigs) ? &*found : nullptr;
}

/// Fields of `HostDecodeConfig` that differ between configurations. They say how to send pictures.
struct ConfigRow {
    uint32_t number;
    uint32_t bitstreamRaw;  ///< 0: applications send macroblocks; else the form of slice control
    uint32_t macroblockRasterOrder;
    uint32_t residualsByAccelerator;
    uint32_t inverseScanByHost;
    uint32_t specificIdct;
    uint16_t decoderSpecific;
};

/// By configuration, in the order of `ConfigRow`: its number first, the decoder-specific value last.
constexpr ConfigRow kConfigs[] = {
    {1, 0, 1, 1, 1, 0, 0},  {2, 0, 1, 1, 0, 0, 0},  {5, 2, 0, 1, 1, 2, 0},     {7, 2, 0, 1, 1, 2, 1},
    {16, 2, 0, 1, 1, 2, 0}, {22, 1, 1, 0, 0, 0, 0}, {24, 1, 1, 0, 0, 0, 0x80}, {26, 1, 0, 0, 0, 0, 0},
    {28, 1, 0, 0, 0, 0, 0}, {31, 0, 0, 0, 0, 0, 0}, {32, 1, 0, 0, 0, 0, 0},    {37, 1, 0, 0, 0, 0, 0},
    {43, 0, 1, 1, 1, 0, 3}, {44, 0, 1, 1, 0, 0, 3}, {45, 1, 0, 0, 0, 0, 0},    {46, 0, 0, 0, 0, 0, 0},
    {47, 4, 0, 1, 1, 2, 0}, {53, 1, 0, 0, 0, 0, 0}, {55, 1, 0, 0, 0, 0, 0},    {56, 1, 0, 0, 0, 0, 0},
    {58, 1, 0, 0, 0, 0, 0},
};

constexpr uint32_t kViewCount = 2;  // of stereo streams
constexpr uint64_t kConfigsWithViews = Numbers({16, 47});

constexpr Guid kNoEncryption = "1b81bed0-a0c7-11d3-b984-00c04f2e73c5"_guid;

}  // namespace

bool DecodeCaps::IsSizeSupported(uint32_t width, uint32_t height, CodecFlag codec) const {
    if (!traits_.limitsSizes) return true;
    PictureLimit limit;
    bool hasMacroblockLimit = false;
    switch (codec) {
        case H264:
        case NewH264Engine:
        case H264View:
        case H264Stereo:
            limit = traits_.h264Limit;
            hasMacroblockLimit = true;
            break;
        case MotionJpeg:
        case PipeJpeg:
            limit = traits_.jpegLimit;
            break;
        case Hevc:
        case HevcMain10:
            limit = traits_.hevcLimit;
            break;
        case Vp9:
        case Vp9Profile2:
            limit = traits_.vp9Limit;
            break;
        case Av1:
            limit = traits_.av1Limit;
            break;
        case Mpeg2Idct:
        case Vc1Idct:
            limit = kIdctLimit;
            break;
        default:
            break;
    }
    if (width > limit.width || height > limit.height) return false;
    return !hasMacroblockLimit || (width / 16) * (height / 16) <= traits_.h264Macroblocks;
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
    // Parameters and matrices have the size of the codec's records, such as `HostH264Parameters`. A slice has
    // 10 bytes of slice control (`HostShortSlice`) or 22 (`HostSlice`).
    constexpr uint32_t kParameters = 44;
    constexpr uint32_t kMpegMatrices = 516;
    constexpr uint32_t kHevcBitstream = 7'077'888;
    constexpr uint32_t kRows = 1920;  // of the largest picture
    // Slice control for a slice in each row of macroblocks.
    const auto slices = [](uint32_t bytesEach, uint32_t rows) { return bytesEach * DivideUp(rows, 16); };

    DecodeBufferRequirements buffers;
    const auto addH264 = [&] {
        buffers.Add(PictureParamsData, 1040);
        buffers.Add(InverseQuantizationData, 224);
        buffers.Add(SliceControlData, slices(10, traits_.h264Rows));
        buffers.Add(BitStreamData, traits_.h264BitstreamSize);
    };
    const auto addMacroblocks = [&](bool hasDeblocking) {
        // The bytes for each macroblock are those of `IdctDecoder`, which takes one macroblock too many, too.
        constexpr uint64_t kCoefficientBytes = 1536;
        const uint64_t macroblocks = DivideUp(width, 16) * DivideUp(height, 16) + 1;
        if (macroblocks > UINT32_MAX / kCoefficientBytes) {
            buffers = {};
            return;
        }
        const auto count = static_cast<uint32_t>(macroblocks);
        buffers.Add(MacroBlockData, count * 32);
        buffers.Add(ResidualDifferenceData, count * kCoefficientBytes);
        if (hasDeblocking) buffers.Add(DeblockingData, count * 6);
    };

    switch (codec) {
        case Mpeg2Idct:
        case Private6:
        case Vc1Idct:
            buffers.Add(PictureParamsData, kParameters);
            addMacroblocks(codec == Vc1Idct);
            break;
        case Mpeg2:
            buffers.Add(PictureParamsData, kParameters);
            buffers.Add(InverseQuantizationData, kMpegMatrices);
            buffers.Add(SliceControlData, 16'384);
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            break;
        case H264:
            addH264();
            break;
        case H264View:
            addH264();
            buffers.Add(MacroBlockData, kViewCount * 132 - 124);  // an `H264ViewRecord`
            break;
        case H264Stereo:
            buffers.Add(PictureParamsData, 2411);
            buffers.Add(InverseQuantizationData, 224);
            buffers.Add(SliceControlData, slices(10, kRows));
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            break;
        case Vc1:
            buffers.Add(PictureParamsData, kParameters);
            buffers.Add(SliceControlData, slices(22, kRows));
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            break;
        case Mpeg4:
            buffers.Add(PictureParamsData, 62);
            buffers.Add(InverseQuantizationData, kMpegMatrices);
            buffers.Add(SliceControlData, slices(10, kRows));
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            break;
        case Mpeg4Vendor:
        case MotionJpeg:
            buffers.Add(PictureParamsData, kParameters);
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            break;
        case EncoderCommands:
        case Private14:
        case ComputeCommands:
            buffers.Add(PictureParamsData, kParameters);
            break;
        case Hevc:
        case HevcMain10:
            buffers.Add(PictureParamsData, 232);
            buffers.Add(InverseQuantizationData, 1000);
            buffers.Add(SliceControlData, 10);
            buffers.Add(BitStreamData, kHevcBitstream);
            break;
        case Vp9:
        case Vp9Profile2:
            buffers.Add(PictureParamsData, 208);
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            buffers.Add(SliceControlData, 10);
            break;
        case Av1:
            buffers.Add(PictureParamsData, 912);
            buffers.Add(BitStreamData, traits_.bitstreamSize);
            buffers.Add(SliceControlData, 4096);
            break;
        default:
            break;
    }
    return buffers;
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
    const auto row = std::ranges::find(kConfigs, number, &ConfigRow::number);
    if (row == std::end(kConfigs)) return {};
    HostDecodeConfig config{.bitstreamRaw = row->bitstreamRaw,
                            .macroblockRasterOrder = row->macroblockRasterOrder,
                            .residualsByAccelerator = row->residualsByAccelerator,
                            .inverseScanByHost = row->inverseScanByHost,
                            .specificIdct = row->specificIdct,
                            .decoderSpecific = row->decoderSpecific};
    config.encryption.fill(kNoEncryption);
    if (kConfigsWithViews >> number & 1) {
        config.groupedCoefficients = kViewCount;
        config.minTargets = 8 * kViewCount;  // eight for each view
    }
    return config;
}

std::array<uint32_t, 3> DecodeCaps::GetDecoderCapsRecord(CodecFlag codec) const {
    constexpr uint32_t kCodecs = CodecSet(H264, NewH264Engine, Hevc, HevcMain10, Vp9, Vp9Profile2, Av1);
    if (!traits_.tellsDecoderCaps || !IsAnyOf(codec, kCodecs)) return {};
    return {1, 64, 32};  // an ability, and two numbers whose meaning isn't known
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
    // GPUs that only scale 2:1 should do so with 4K, and convert ten-bit pictures.
    PictureDescription output = decoded;
    if (decoded.width >= 3840 && decoded.height >= 2160) {
        const PictureDescription half{decoded.width / 2, decoded.height / 2, decoded.format};
        if (IsScaleRatioSupported(codec, decoded, half)) output = half;
    }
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
    return codec == Av1 || (decoded == P010 && requested == NV12);  // AV1 streams may have either depth
}

}  // namespace mmd
