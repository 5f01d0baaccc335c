#pragma once

#include <cstdint>
#include <initializer_list>

#include "decode/codec_flag.h"
#include "gpu/video_surface.h"

namespace mmd {

/// How a GPU's engines want to be driven, each a thing that one GPU has and another has not.
enum class DecodeFeature : uint8_t {
    StreamMark,  ///< the stream record ends with another word
    RefusesEmptyBitstream,
    ExtendedVc1,    ///< VC-1 with the configuration for extended streams
    HevcMark,       ///< a bit in the HEVC record
    LargeFeedback,  ///< feedback of 128 KiB
    FilteredCopy,   ///< intermediate targets are enlarged with a filter
    JpegEngine,     ///< Motion JPEG has an engine of its own
    EndsJobs,       ///< each job ends with a command
    ShortTargetDescription,
    PhysicalAccess,  ///< buffers are asked for with `SurfaceRequest::kPhysicalAccess`
    SizesTo256,      ///< sizes of the engine's memory are multiples of 256
    WordCopies,      ///< the CPU fills GPU memory with aligned words only
    ItemFeedback,    ///< feedback made of items; the next nine are its items
    FeedbackTimes,
    FeedbackItem9,
    FeedbackItem2,
    FeedbackItem3,
    FeedbackItem4,
    FeedbackItem5,
    FeedbackItem6,
    FeedbackLog,
    FeedbackItem8,
    ItemMessage,      ///< messages made of items
    Vp9References,    ///< VP9 tells the layout of its references
    ArrayOfTextures,  ///< decode targets are separate textures, and the decoder keeps the references
    EngineMark,       ///< a word in the picture record
    ScalerTable,      ///< the engine scales with coefficients from the library
    AuxBuffer,
    SeparateWorkBuffer,  ///< apart from the memory for references
    SwizzleModes,        ///< targets have swizzle modes, and widths are multiples of 32
    NewerJobTags,
    SecondEngine,  ///< decoding runs on the newer engine
    ShortPrefix,   ///< form of what a job begins with
    BufferTable,   ///< the engine takes its buffers in a table
    kCount,
};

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

/// What an adapter can decode, and how its engines want to be driven.
class DecodeCaps {
public:
    struct Traits {
        DecodeFeatures features{};
        DecodeHeaps heaps{};
        uint32_t codecs = 0;  ///< a union of `CodecFlag`
        uint32_t tenBitTargetGranularity = 0;
        uint32_t tileMode = 3;
        uint32_t commandAlignment = 0;  ///< in dwords; 0: jobs are not padded
        uint32_t firmwareLogMode = 0;
        bool swapsBitstreamBytes = false;
    };

    explicit DecodeCaps(const Traits& traits) : traits_(traits) {}

    bool Has(DecodeFeature feature) const { return traits_.features.Has(feature); }
    bool HasCodec(CodecFlag codec) const { return traits_.codecs & static_cast<uint32_t>(codec); }
    const DecodeHeaps& Heaps() const { return traits_.heaps; }

    /// What widths are rounded up to in decode targets.
    uint32_t GetTargetGranularity() const { return Has(DecodeFeature::SwizzleModes) ? 32 : 16; }
    /// The same for ten-bit HEVC; 0: as for the others.
    uint32_t GetTenBitTargetGranularity() const { return traits_.tenBitTargetGranularity; }
    /// How the engine's own tiling is named in messages.
    uint32_t GetTileMode() const { return traits_.tileMode; }
    uint32_t GetCommandAlignment() const { return traits_.commandAlignment; }
    uint32_t GetFirmwareLogMode() const { return traits_.firmwareLogMode; }
    /// The engine wants the bytes of each word of the bitstream in reverse.
    bool SwapsBitstreamBytes() const { return traits_.swapsBitstreamBytes; }

private:
    Traits traits_;
};

}  // namespace mmd
