#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "gpu/codec_flag.h"
#include "gpu/decode_stream_info.h"
#include "gpu/gpu_variant.h"
#include "gpu/surface_format.h"
#include "gpu/video_surface.h"
#include "mmd/caps_records.h"

namespace mmd {

class AdapterInfo;
class Settings;

/// How a GPU's engines want to be driven, each a thing that one GPU has and another has not.
enum class DecodeFeature : uint8_t {
    SkipsDriverQuery,  ///< the kernel-mode driver is not asked whether it allows decoding
    StreamMark,        ///< the stream record ends with another word
    RefusesEmptyBitstream,
    AuxiliaryOutput,         ///< applications may have copies of pictures for the CPU
    ExtendedVc1,             ///< VC-1 with the configuration for extended streams
    HevcMark,                ///< a bit in the HEVC record
    LargeFeedback,           ///< feedback of 128 KiB
    FilteredCopy,            ///< copies of pictures can be made smaller with a filter
    JpegEngine,              ///< Motion JPEG has an engine of its own
    EndsJobs,                ///< each job ends with a command
    ShortTargetDescription,  ///< of tiled targets, in which another copy of chroma follows the first
    PhysicalAccess,          ///< buffers are asked for with `SurfaceRequest::kPhysicalAccess`
    SizesTo256,              ///< sizes of the engine's memory are multiples of 256
    WordCopies,              ///< the CPU fills GPU memory with aligned words only
    ItemFeedback,            ///< feedback made of items
    ItemMessage,             ///< messages made of items
    Vp9References,           ///< VP9 tells the layout of its references
    ArrayOfTextures,         ///< decode targets are separate textures, and the decoder keeps the references
    EngineMark,              ///< a word in the picture record
    ScalerTable,             ///< the engine scales with coefficients from the library
    AuxBuffer,
    SeparateWorkBuffer,  ///< apart from the memory for references
    SwizzleModes,        ///< targets have swizzle modes, and widths are multiples of 32
    NewerJobTags,
    SecondEngine,  ///< decoding runs on the newer engine
    ShortPrefix,   ///< form of what a job begins with
    ThirdHeap,     ///< the host has more heaps for the library's surfaces
    FourthHeap,
    BufferTable,  ///< the engine takes its buffers in a table
    kCount,
};

/// The types of feedback items whose contents the library knows.
inline constexpr uint32_t kFeedbackTimes = 1, kFeedbackLog = 7, kFeedbackExtra = 9;

/// Which features a GPU has.
class DecodeFeatures {
public:
    constexpr DecodeFeatures() = default;
    constexpr DecodeFeatures(std::initializer_list<DecodeFeature> features) {
        for (const DecodeFeature feature : features) Set(feature, true);
    }
    constexpr bool Has(DecodeFeature feature) const { return bits_ & Bit(feature); }
    constexpr void Set(DecodeFeature feature, bool on) {
        bits_ = on ? bits_ | Bit(feature) : bits_ & ~Bit(feature);
    }
    constexpr DecodeFeatures With(const DecodeFeatures& others) const {
        DecodeFeatures both = *this;
        both.bits_ |= others.bits_;
        return both;
    }
    constexpr DecodeFeatures Without(const DecodeFeatures& others) const {
        DecodeFeatures rest = *this;
        rest.bits_ &= ~others.bits_;
        return rest;
    }

private:
    static constexpr uint64_t Bit(DecodeFeature feature) {
        return uint64_t{1} << static_cast<uint8_t>(feature);
    }

    uint64_t bits_ = 0;
};
static_assert(static_cast<uint8_t>(DecodeFeature::kCount) <= 64);

/// The heaps in which the buffers of decoders lie.
struct DecodeHeaps {
    HeapType bitstream = HeapType::Visible;
    HeapType references = HeapType::Visible;
    HeapType message = HeapType::Visible;
    HeapType feedback = HeapType::Visible;
    HeapType target = HeapType::Visible;
    HeapType aux = HeapType::GpuOnly;
    HeapType codecBuffer = HeapType::Visible;
};

/// The largest picture of some codecs.
struct PictureLimit {
    uint32_t width = 2048;
    uint32_t height = 2048;
};
/// Of streams that the application parses itself.
inline constexpr PictureLimit kIdctLimit{1920, 1152};

/// What the planes of decode targets are made of, and how messages name that.
struct TargetTiling {
    HwFormat luma = HwFormat::None;
    HwFormat chroma = HwFormat::None;
    uint32_t mode = 0;
};
/// The engine's own tiling, and the one that it shares with the rest of the GPU.
inline constexpr TargetTiling kEngineTiling{HwFormat::TiledLuma, HwFormat::TiledChroma, 3};
inline constexpr TargetTiling kPlainTiling{HwFormat::R8, HwFormat::R8G8, 2};

/// Into what smaller pictures the engine can scale while it decodes.
enum class OutputScaling : uint8_t { None, Half, AnyRatio };

/// One of the buffers in which an application hands a decoder its input.
struct DecodeBufferRequirement {
    static constexpr uint32_t kAlignment = 2048;

    SurfaceFormat kind = SurfaceFormat::Invalid;
    uint32_t size = 0;
    constexpr uint32_t Units() const { return size / kAlignment + (size % kAlignment != 0); }
};

class DecodeBufferRequirements {
public:
    void Add(SurfaceFormat kind, uint32_t size) { all_[count_++] = {kind, size}; }
    std::span<const DecodeBufferRequirement> All() const { return std::span(all_).first(count_); }

private:
    std::array<DecodeBufferRequirement, 5> all_{};
    size_t count_ = 0;
};

/// What an adapter can decode, and how its engines want to be driven. Nothing of it changes while the adapter
/// lives, but the level of the firmware's log; any thread may ask.
class DecodeCaps {
public:
    struct Traits {
        DecodeFeatures features{};
        DecodeHeaps heaps{};
        uint32_t codecs = 0;  ///< a union of `CodecFlag`

        PictureLimit h264Limit{};
        PictureLimit jpegLimit{};
        PictureLimit hevcLimit{};
        PictureLimit vp9Limit{};
        PictureLimit av1Limit{};
        uint32_t h264Macroblocks = 14'400;
        bool limitsSizes = true;
        bool limitsMpeg2ToSd = false;
        bool isBoundByMemory = true;  ///< too little memory rules out H.264 of level 5.1
        uint32_t h264Level51Mode = 2;
        uint32_t bitstreamSize = 1'843'200;
        uint32_t h264BitstreamSize = 1'843'200;
        uint32_t h264Rows =
            1920;  ///< as many macroblock rows as these have, an application may put in slices

        OutputScaling scaling = OutputScaling::None;
        uint32_t yuy2Codecs = 0;        ///< unions of codecs: decode into YUY2 besides NV12,
        uint32_t p010Codecs = 0;        ///< or into P010,
        uint32_t convertingCodecs = 0;  ///< and turn P010 into NV12 while they decode
        double downsamplingRatio = 0;   ///< as the settings want it; up to 1 they don't
        bool tellsDecoderCaps = false;

        TargetTiling tiling = kEngineTiling;
        std::optional<uint32_t> tilingOverride{};
        uint32_t tenBitTargetGranularity = 0;

        uint32_t feedbackItems = 0;     ///< of `ItemFeedback`: a bit for the type of each
        uint32_t commandAlignment = 0;  ///< in dwords; 0: jobs are not padded
        uint32_t startupSyncFrames = 0;
        uint32_t delayedSubmissions = 0;
        uint32_t firmwareLogMode = 0;
        bool swapsBitstreamBytes = false;
        bool conservesMemory = true;
    };
    /// Of a GPU as its adapter and the settings have it.
    static Traits ReadTraits(GpuVariant variant, const Settings& settings, const AdapterInfo& info);

    explicit DecodeCaps(const Traits& traits) : traits_(traits), firmwareLogMode_(traits.firmwareLogMode) {}

    bool Has(DecodeFeature feature) const { return traits_.features.Has(feature); }
    bool HasCodec(CodecFlag codec) const { return traits_.codecs & CodecSet(codec); }
    uint32_t GetSupportedCodecs() const { return traits_.codecs; }
    const DecodeHeaps& Heaps() const { return traits_.heaps; }

    // What applications are told of a codec.
    bool IsSizeSupported(uint32_t width, uint32_t height, CodecFlag codec) const;
    /// MPEG-2 pictures above standard definition are refused.
    bool GetForceMpeg2SdOnly() const { return traits_.limitsMpeg2ToSd; }
    /// What hosts are offered for the data of a picture, for most codecs.
    uint32_t GetBitstreamSize() const { return traits_.bitstreamSize; }
    /// 0: H.264 of level 5.1 is not offered.
    uint32_t GetH264Level51Mode() const { return traits_.h264Level51Mode; }
    /// The formats of decode targets, the usual one first.
    std::span<const SurfaceFormat> GetOutputFormats(CodecFlag codec) const;
    bool IsTargetFormat(CodecFlag codec, SurfaceFormat format) const;
    /// Empty for what is no codec, and for pictures whose buffers can't be that large.
    DecodeBufferRequirements GetBufferRequirements(CodecFlag codec, uint32_t width, uint32_t height) const;
    /// How many of these a codec has, which doesn't depend on its pictures.
    size_t GetBufferTypeCount(CodecFlag codec) const {
        return GetBufferRequirements(codec, 0, 0).All().size();
    }
    /// A bit for the number of each configuration that the codec has; 0 for a codec without any.
    uint64_t GetSupportedConfigs(CodecFlag codec) const;
    /// The number of its first one; 0 for a codec without a default.
    static uint32_t GetDefaultConfig(CodecFlag codec);
    static std::optional<HostDecodeConfig> GetDecodeConfig(uint32_t number);
    /// A flag and the granularity of pictures in their surfaces.
    std::array<uint32_t, 3> GetDecoderCapsRecord(CodecFlag codec) const;

    // Pictures that are scaled or converted while they are decoded.
    bool SupportsOutputScaling(CodecFlag codec) const;
    bool SupportsFormatConversion(CodecFlag codec) const;
    bool IsOutputFormatSupported(CodecFlag codec, SurfaceFormat format) const;
    bool IsOutputDescriptionSupported(CodecFlag codec, const PictureDescription& decoded,
                                      const PictureDescription& requested) const;
    PictureDescription RecommendOutputDescription(CodecFlag codec, const PictureDescription& decoded) const;
    /// Whether a picture is scaled as fast as it is decoded.
    bool GetDownsamplingRealTimeHint(CodecFlag codec) const;

    // Decode targets.
    /// What widths are rounded up to.
    uint32_t GetTargetGranularity() const { return Has(DecodeFeature::SwizzleModes) ? 32 : 16; }
    /// The same for ten-bit HEVC; 0: as for the others.
    uint32_t GetTenBitTargetGranularity() const { return traits_.tenBitTargetGranularity; }
    /// How the engine's own tiling is named in messages.
    uint32_t GetTileMode() const { return traits_.tiling.mode; }
    /// What the planes of targets in that tiling are made of.
    HwFormat GetLumaTileFormat() const { return traits_.tiling.luma; }
    HwFormat GetChromaTileFormat() const { return traits_.tiling.chroma; }
    /// Another choice of tiling by the settings or the adapter, if there is one.
    std::optional<uint32_t> GetTilingOverride() const { return traits_.tilingOverride; }

    // How jobs go to the engines, and what comes back.
    bool HasFeedbackItem(uint32_t type) const { return traits_.feedbackItems >> type & 1; }
    uint32_t GetCommandAlignment() const { return traits_.commandAlignment; }
    /// While a stream has fewer pictures than this, a decoder with a thread of its own waits for each.
    uint32_t GetStartupSyncFrames() const { return traits_.startupSyncFrames; }
    uint32_t GetDelayedSubmissions() const { return traits_.delayedSubmissions; }
    /// The engine wants the bytes of each word of the bitstream in reverse.
    bool SwapsBitstreamBytes() const { return traits_.swapsBitstreamBytes; }
    bool GetMemConserve() const { return traits_.conservesMemory; }

    uint32_t GetFirmwareLogMode() const { return firmwareLogMode_.load(std::memory_order_relaxed); }
    void SetFirmwareLogMode(uint32_t mode) { firmwareLogMode_.store(mode, std::memory_order_relaxed); }

private:
    /// As large as the settings want it; unchanged when they don't care or the engine can't.
    PictureDescription Downsample(CodecFlag codec, const PictureDescription& decoded) const;
    bool IsScaleRatioSupported(CodecFlag codec, const PictureDescription& source,
                               const PictureDescription& target) const;
    bool IsFormatConversionSupported(CodecFlag codec, SurfaceFormat decoded, SurfaceFormat requested) const;

    const Traits traits_;
    std::atomic<uint32_t> firmwareLogMode_;
};

}  // namespace mmd
