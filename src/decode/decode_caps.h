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

/// How GPUs differ in what the library has to do for their decode engines. With the three features that end
/// in "Mark", the engine expects a fixed value in its messages. What it does with this value isn't known.
enum class DecodeFeature : uint8_t {
    SkipsDriverQuery,        ///< don't ask the kernel-mode driver whether it allows decoding
    StreamMark,              ///< 0x01000000 in the 15th word of `DecodeMessage::Record::Stream`
    RefusesEmptyBitstream,   ///< pictures without a bitstream fail
    CpuReadableCopies,       ///< applications can have CPU-readable copies of decoded pictures
    ExtendedVc1,             ///< applications get configuration 24 for VC-1, not 22
    HevcMark,                ///< a bit that is set in `HevcPictureRecord`
    LargeFeedback,           ///< the engine reports in a block of 128 KiB
    FilteredCopy,            ///< CPU-readable copies can be downscaled with a filter
    JpegEngine,              ///< the JPEG engine decodes Motion JPEG
    EndsJobs,                ///< jobs end with a command that says so
    ShortTargetDescription,  ///< messages leave out one value about tiled targets: see decode_target.h
    PhysicalAccess,          ///< buffers need `SurfaceRequest::kPhysicalAccess`
    SizesTo256,              ///< sizes of the engine's memory are multiples of 256 bytes
    WordCopies,              ///< the CPU's writes to GPU memory may not be wider than aligned 32-bit words
    ItemFeedback,            ///< the engine reports in a list of items: see `FeedbackLayout`
    ItemMessage,             ///< messages are lists of items: `DecodeMessage::Form::Items`
    Vp9References,           ///< messages describe the layout of VP9's references
    ArrayOfTextures,         ///< decode targets are separate textures: the decoder needs `InternalTargets`
    EngineMark,              ///< 1 in `DecodeMessage::Field::EngineMark`
    ScalerTable,             ///< the engine scales with coefficients from the library
    AuxBuffer,               ///< the engine needs a buffer for its own use
    SeparateWorkBuffer,      ///< H.264: the engine's work memory isn't part of that for references
    SwizzleModes,            ///< surfaces have swizzle modes; widths of targets are multiples of 32
    NewerJobTags,            ///< Motion JPEG: tools expect another tag for its jobs
    SecondEngine,            ///< `EngineKind::NewDecode` decodes, not `EngineKind::Decode`
    ShortPrefix,             ///< jobs begin with a shorter packet
    ThirdHostHeap,           ///< Direct3D 11 hosts have their third heap: system memory
    FourthHostHeap,          ///< Direct3D 11 hosts have their fourth heap: cached system memory
    BufferTable,             ///< the engine gets the addresses of its buffers in a table
    kCount,
};

/// Types of items in the engine's reports: times of decoding, the firmware's log, and more statistics.
inline constexpr uint32_t kFeedbackTimes = 1, kFeedbackLog = 7, kFeedbackExtra = 9;

/// A set of features.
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
    constexpr DecodeFeatures With(DecodeFeatures others) const {
        return DecodeFeatures(bits_ | others.bits_);
    }
    constexpr DecodeFeatures Without(DecodeFeatures others) const {
        return DecodeFeatures(bits_ & ~others.bits_);
    }

private:
    constexpr explicit DecodeFeatures(uint64_t bits) : bits_(bits) {}
    static constexpr uint64_t Bit(DecodeFeature feature) {
        return uint64_t{1} << static_cast<uint8_t>(feature);
    }

    uint64_t bits_ = 0;
};
static_assert(static_cast<uint8_t>(DecodeFeature::kCount) <= 64);

/// The heaps for the buffers that decoders make. `DecodeBuffer` says what the buffers are for.
struct DecodeHeaps {
    HeapType bitstream = HeapType::Visible;
    HeapType references = HeapType::Visible;
    HeapType message = HeapType::Visible;
    HeapType feedback = HeapType::Visible;
    HeapType target = HeapType::Visible;
    HeapType aux = HeapType::GpuOnly;
    HeapType workMemory = HeapType::Visible;
};

/// The size of the largest picture that a codec takes.
struct PictureLimit {
    uint32_t width = 2048;
    uint32_t height = 2048;
};
/// The limit of MPEG-2 and VC-1 if the application parses the bitstream itself.
inline constexpr PictureLimit kIdctLimit{1920, 1152};

/// A way to tile decode targets.
struct TargetTiling {
    HwFormat luma = HwFormat::None;  ///< texture format of the plane's elements, on which tiles depend
    HwFormat chroma = HwFormat::None;
    uint32_t mode = 0;  ///< the engine's number for this tiling
};
/// Tiles that only the decode engine knows.
inline constexpr TargetTiling kEngineTiling{HwFormat::TiledLuma, HwFormat::TiledChroma, 3};
/// Tiles that the rest of the GPU can use, too.
inline constexpr TargetTiling kSharedTiling{HwFormat::R8, HwFormat::R8G8, 2};

/// How the engine can downscale pictures while it decodes them: not at all, 2:1, or up to 12:1.
enum class OutputScaling : uint8_t { None, Half, AnyRatio };

/// A buffer that the host makes, and in which applications send a part of each picture.
struct DecodeBufferRequirement {
    static constexpr uint32_t kAlignment = 2048;  ///< the host makes buffers of whole units of so many bytes

    SurfaceFormat kind = SurfaceFormat::Invalid;  ///< what the data are: `PictureParamsData`, ...
    uint32_t size = 0;                            ///< in bytes
    constexpr uint32_t Units() const { return size / kAlignment + (size % kAlignment != 0); }
};

/// The buffers that a codec needs, one of each kind.
class DecodeBufferRequirements {
public:
    DecodeBufferRequirements(std::initializer_list<DecodeBufferRequirement> all = {}) {
        for (const DecodeBufferRequirement& buffer : all) Add(buffer);
    }
    void Add(const DecodeBufferRequirement& buffer) { all_[count_++] = buffer; }
    std::span<const DecodeBufferRequirement> All() const { return std::span(all_).first(count_); }

private:
    std::array<DecodeBufferRequirement, 5> all_{};
    size_t count_ = 0;
};

/// What an adapter decodes, and how its engine is driven. Only the firmware's log level changes after the
/// construction, so any thread may ask.
class DecodeCaps {
public:
    /// When decoders take H.264 streams to have a level above 4.1, which needs more memory for references. If
    /// the application names no level, decoders assume 3.0 where the pictures are small enough for it. For
    /// all larger pictures, they assume 5.1 with `ForLargePictures`, else 4.1.
    enum Level51 : uint32_t { Never = 0, IfNamed = 1, ForLargePictures = 2 };
    /// Layouts that NV12 targets can be made to have.
    enum TargetLayout : uint32_t { kLinearTarget = 0, kTiledTarget = 1, kStackedTarget = 2 };

    /// The values behind the functions below. Comments are here if a function just returns a value.
    struct Traits {
        DecodeFeatures features{};
        DecodeHeaps heaps{};
        uint32_t codecs = 0;  ///< a set of `CodecFlag`

        PictureLimit h264Limit{};
        PictureLimit jpegLimit{};
        PictureLimit hevcLimit{};
        PictureLimit vp9Limit{};
        PictureLimit av1Limit{};
        uint32_t h264Macroblocks = 14'400;  ///< the most that an H.264 picture has
        bool limitsSizes = true;            ///< false: a setting allows pictures of any size
        bool limitsMpeg2ToSd = false;
        bool isBoundByMemory = true;  ///< adapters with little memory don't decode H.264 of level 5.1
        uint32_t h264Level51Mode = Level51::ForLargePictures;  ///< a `Level51`
        uint32_t bitstreamSize = 1'843'200;
        uint32_t h264BitstreamSize = 1'843'200;
        uint32_t h264Rows = 1920;  ///< lines of the largest H.264 picture, for the size of slice control

        OutputScaling scaling = OutputScaling::None;
        // Sets of codecs.
        uint32_t yuy2Codecs = 0;        ///< that can decode to YUY2 besides NV12
        uint32_t p010Codecs = 0;        ///< that can decode to P010 besides NV12
        uint32_t convertingCodecs = 0;  ///< whose ten-bit pictures the engine can convert to NV12
        double downsamplingRatio = 0;   ///< by which a setting has pictures downscaled; none if it is up to 1
        bool tellsDecoderCaps = false;  ///< see `GetDecoderCapsRecord`

        TargetTiling tiling = kEngineTiling;
        std::optional<uint32_t> tilingOverride{};  ///< a `TargetLayout` that NV12 targets should get
        uint32_t tenBitTargetGranularity = 0;      ///< of ten-bit HEVC and VP9; 0: that of the others

        uint32_t feedbackItems = 0;  ///< with `ItemFeedback`: a bit for the type of each item in reports
        /// Jobs are padded to a multiple of so many dwords, except with `BufferTable`; 0: they never are.
        uint32_t commandAlignment = 0;
        uint32_t startupSyncFrames = 0;   ///< how many first pictures a decoder with its own thread waits for
        uint32_t delayedSubmissions = 0;  ///< a setting without effect
        uint32_t firmwareLogMode = 0;     ///< how much the engine's firmware logs: 0 to 4
        bool swapsBitstreamBytes = false;  ///< reverse the bytes of each 32-bit word of the bitstream
        bool conservesMemory = true;       ///< the adapter has little memory; nothing depends on it
    };
    /// Returns the values for a GPU, with the changes that the adapter and the settings make.
    static Traits ReadTraits(GpuVariant variant, const Settings& settings, const AdapterInfo& info);

    explicit DecodeCaps(const Traits& traits) : traits_(traits), firmwareLogMode_(traits.firmwareLogMode) {}

    bool Has(DecodeFeature feature) const { return traits_.features.Has(feature); }
    bool HasCodec(CodecFlag codec) const { return traits_.codecs & CodecSet(codec); }
    uint32_t GetSupportedCodecs() const { return traits_.codecs; }
    const DecodeHeaps& Heaps() const { return traits_.heaps; }

    // What applications can find out about a codec.
    bool IsSizeSupported(uint32_t width, uint32_t height, CodecFlag codec) const;
    /// Whether MPEG-2 pictures above standard definition are refused, up to 1920 x 1088.
    bool GetForceMpeg2SdOnly() const { return traits_.limitsMpeg2ToSd; }
    /// The size of the buffer for a picture's bitstream, in bytes. H.264 and HEVC have others.
    uint32_t GetBitstreamSize() const { return traits_.bitstreamSize; }
    uint32_t GetH264Level51Mode() const { return traits_.h264Level51Mode; }
    /// The formats that decode targets can have, the preferred one first.
    std::span<const SurfaceFormat> GetOutputFormats(CodecFlag codec) const;
    bool IsTargetFormat(CodecFlag codec, SurfaceFormat format) const;
    /// The buffers for pictures of this size. None if they are too large, or if `codec` takes no buffers.
    DecodeBufferRequirements GetBufferRequirements(CodecFlag codec, uint32_t width, uint32_t height) const;
    /// The number of these buffers, which doesn't depend on the pictures.
    size_t GetBufferTypeCount(CodecFlag codec) const {
        return GetBufferRequirements(codec, 0, 0).All().size();
    }
    /// Returns a bit for the number of each configuration that the codec has; 0 if it has none.
    uint64_t GetSupportedConfigs(CodecFlag codec) const;
    /// Returns the number of the codec's default configuration, or 0 if it has none.
    static uint32_t GetDefaultConfig(CodecFlag codec);
    /// Returns the configuration with this number. Applications see the configuration, but not the number.
    static std::optional<HostDecodeConfig> GetDecodeConfig(uint32_t number);
    /// For Direct3D 11 applications: a set of abilities, and two numbers. What they mean isn't known.
    std::array<uint32_t, 3> GetDecoderCapsRecord(CodecFlag codec) const;

    // Scaling and converting pictures while they are decoded.
    bool SupportsOutputScaling(CodecFlag codec) const;
    bool SupportsFormatConversion(CodecFlag codec) const;
    /// Whether the engine can scale the codec's pictures, and output them in this format.
    bool IsOutputFormatSupported(CodecFlag codec, SurfaceFormat format) const;
    bool IsOutputDescriptionSupported(CodecFlag codec, const PictureDescription& decoded,
                                      const PictureDescription& requested) const;
    /// Returns in which size and format the engine should best output pictures like `decoded`.
    PictureDescription RecommendOutputDescription(CodecFlag codec, const PictureDescription& decoded) const;
    /// What applications are told: whether decoding keeps its speed while it scales.
    bool GetDownsamplingRealTimeHint(CodecFlag codec) const;

    // Decode targets.
    /// Widths are rounded up to a multiple of this.
    uint32_t GetTargetGranularity() const { return Has(DecodeFeature::SwizzleModes) ? 32 : 16; }
    uint32_t GetTenBitTargetGranularity() const { return traits_.tenBitTargetGranularity; }
    const TargetTiling& GetTiling() const { return traits_.tiling; }
    std::optional<uint32_t> GetTilingOverride() const { return traits_.tilingOverride; }

    // Submitting jobs, and the engine's reports.
    /// Whether the engine's report has items of this type.
    bool HasFeedbackItem(uint32_t type) const { return traits_.feedbackItems >> type & 1; }
    uint32_t GetCommandAlignment() const { return traits_.commandAlignment; }
    uint32_t GetStartupSyncFrames() const { return traits_.startupSyncFrames; }
    uint32_t GetDelayedSubmissions() const { return traits_.delayedSubmissions; }
    bool SwapsBitstreamBytes() const { return traits_.swapsBitstreamBytes; }
    bool GetMemConserve() const { return traits_.conservesMemory; }

    uint32_t GetFirmwareLogMode() const { return firmwareLogMode_.load(std::memory_order_relaxed); }
    void SetFirmwareLogMode(uint32_t mode) { firmwareLogMode_.store(mode, std::memory_order_relaxed); }

private:
    PictureDescription Downsample(CodecFlag codec, const PictureDescription& decoded) const;
    bool IsScaleRatioSupported(CodecFlag codec, const PictureDescription& source,
                               const PictureDescription& target) const;
    bool IsFormatConversionSupported(CodecFlag codec, SurfaceFormat decoded, SurfaceFormat requested) const;

    const Traits traits_;
    std::atomic<uint32_t> firmwareLogMode_;
};

}  // namespace mmd
