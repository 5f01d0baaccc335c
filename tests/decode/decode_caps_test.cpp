#include "decode/decode_caps.h"

#include <gtest/gtest.h>

#include "mmd/adapter_fields.h"
#include "module/adapter_core.h"
#include "simulator/host/testbed.h"

namespace mmd::decode_caps_test {
namespace {

using enum DecodeFeature;
using TextSettings = std::vector<std::pair<std::string, std::string>>;

/// The decode capabilities of an adapter with this GPU and these settings. `patch` may change what the host
/// says about the GPU before the adapter is opened.
class Adapter {
public:
    explicit Adapter(const sim::Chip& chip, const TextSettings& settings = {},
                     void (*patch)(sim::Testbed&) = nullptr)
        : bed_({.chip = chip, .settings = settings}) {
        if (patch) patch(bed_);
    }
    const DecodeCaps* operator->() { return &Core().GetDecodeCaps(); }
    AdapterCore& Core() {
        if (!core_) core_ = bed_.OpenAdapter();
        return *core_;
    }

private:
    sim::Testbed bed_;
    AdapterCore* core_ = nullptr;
};

/// The `CodecFlag` that stands for a JPEG decoder in the display hardware. All of these GPUs have one.
constexpr uint32_t kPipeJpeg = 0x80000;

/// What a GPU decodes is a fact about its hardware: no rule connects the rows.
TEST(DecodeCaps, ListTheCodecsAndLargestPicturesOfEachGpu) {
    struct Size {
        uint32_t width;
        uint32_t height;
    };
    constexpr Size k2K{2048, 2048};
    constexpr Size k4K{4096, 4096};
    constexpr Size k8K{8192, 4352};
    constexpr Size kJpeg{8192, 8192};
    constexpr Size kOddJpeg{8096, 8096};
    struct Case {
        uint32_t family;
        uint32_t revision;
        uint32_t codecs;                  ///< a union of `CodecFlag`
        Size h264, jpeg, hevc, vp9, av1;  ///< of the largest pictures
        uint32_t h264Bitstream;           ///< size of the buffer for a picture's bitstream, in bytes
        uint32_t mpeg2Bitstream;
    };
    constexpr uint32_t kSmall = 1'843'200;
    constexpr uint32_t kLarge = 7'077'888;
    // In `codecs`, 0x2 is H.264, 0x4 VC-1, 0x8 MPEG-2, 0x400 Motion JPEG, 0x2000 MPEG-4, 0x30000 HEVC,
    // 0x300000 VP9 and 0x400000 AV1; the other bits are variants of these, and private profiles.
    // GPU family, revision, codecs; largest H.264, JPEG, HEVC, VP9 and AV1 pictures; sizes of two buffers
    const Case cases[] = {
        {110, 0, 0xF99F, k2K, k2K, k2K, k2K, k2K, kSmall, kSmall},
        {110, 20, 0xFB9F, k2K, k2K, k2K, k2K, k2K, kSmall, kSmall},
        {110, 69, 0xFB9F, k2K, k2K, k2K, k2K, k2K, kSmall, kSmall},
        {120, 59, 0xFA9F, k2K, k2K, k2K, k2K, k2K, kSmall, kSmall},
        {125, 161, 0xFB9F, k2K, k2K, k2K, k2K, k2K, kSmall, kSmall},
        {130, 39, 0xFEBF, k4K, kOddJpeg, k4K, k2K, k2K, kLarge, kSmall},
        {130, 40, 0x1FCBF, k4K, kJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {130, 80, 0x3FCBF, k4K, kJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {135, 32, 0x1FCBF, k4K, kOddJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {135, 33, 0x1FCBF, k4K, kOddJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {135, 97, 0x3FCBF, k4K, kOddJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {141, 49, 0x3FCBF, k4K, kJpeg, k4K, k2K, k2K, kLarge, kLarge},
        {142, 130, 0x33FCBF, k4K, kJpeg, k4K, k4K, k2K, kLarge, kLarge},
        {142, 145, 0x33DCAE, k4K, kJpeg, k8K, k8K, k2K, kLarge, kLarge},
        {143, 208, 0x33FCBF, k4K, kJpeg, k8K, k8K, k2K, kLarge, kLarge},
        {143, 192, 0x73DCAE, k4K, kJpeg, k8K, k8K, k8K, kLarge, 4 * kLarge},
        {143, 191, 0x33DCA2, k4K, kJpeg, k8K, k8K, k8K, kLarge, 4 * kLarge},
        {146, 1, 0x73DCA2, k4K, kJpeg, k8K, k8K, k8K, kLarge, 4 * kLarge},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.family << " revision " << test.revision);
        Adapter caps(sim::ChipFor(test.family, test.revision));
        EXPECT_EQ(caps->GetSupportedCodecs(), test.codecs | kPipeJpeg);

        // Pictures of the largest size are supported, but none that are wider or higher by a pixel.
        const std::pair<CodecFlag, Size> limits[] = {
            {CodecFlag::MotionJpeg, test.jpeg},   {CodecFlag::HevcMain10, test.hevc},
            {CodecFlag::Vp9Profile2, test.vp9},   {CodecFlag::Av1, test.av1},
            {CodecFlag::Mpeg2Idct, {1920, 1152}}, {CodecFlag::Vc1Idct, {1920, 1152}},
            {CodecFlag::Mpeg4Vendor, k2K}};
        for (const auto& [codec, size] : limits) {
            EXPECT_TRUE(caps->IsSizeSupported(size.width, size.height, codec)) << CodecSet(codec);
            EXPECT_FALSE(caps->IsSizeSupported(size.width + 1, 16, codec)) << CodecSet(codec);
            EXPECT_FALSE(caps->IsSizeSupported(16, size.height + 1, codec)) << CodecSet(codec);
        }
        // H.264 pictures also have a largest number of macroblocks, which forbids the largest width together
        // with the largest height.
        EXPECT_TRUE(caps->IsSizeSupported(test.h264.width, 1152, CodecFlag::H264Stereo));
        EXPECT_FALSE(caps->IsSizeSupported(test.h264.width + 1, 1152, CodecFlag::H264Stereo));
        EXPECT_FALSE(caps->IsSizeSupported(test.h264.width, test.h264.height, CodecFlag::H264))
            << "too many macroblocks";

        // The last buffer in the list is that for the bitstream.
        EXPECT_EQ(caps->GetBufferRequirements(CodecFlag::H264, 64, 64).All().back().size, test.h264Bitstream);
        EXPECT_EQ(caps->GetBufferRequirements(CodecFlag::Mpeg2, 64, 64).All().back().size,
                  test.mpeg2Bitstream);
    }
}

/// The numbers of the heaps for six kinds of buffers: bitstream, references, message, feedback, targets, and
/// the engine's work memory. 2 is video memory that the CPU can access, 3 any video memory, 5 memory that
/// both access often, 6 memory that only the GPU can access, 8 memory for copies that the CPU reads.
std::string HeapsOf(const DecodeCaps& caps) {
    const DecodeHeaps& heaps = caps.Heaps();
    std::string text;
    for (const HeapType heap :
         {heaps.bitstream, heaps.references, heaps.message, heaps.feedback, heaps.target, heaps.workMemory}) {
        text += std::to_string(static_cast<uint32_t>(heap));
    }
    return text;
}

TEST(DecodeCaps, ListTheMemoryHeapOfEachDecodeBufferByGpu) {
    using namespace adapter_b;
    struct Case {
        sim::Chip chip;
        const char* heaps;                       ///< as `HeapsOf` returns them
        void (*patch)(sim::Testbed&) = nullptr;  ///< changes what the host says about the GPU
        TextSettings settings{};
    };
    const Case cases[] = {
        {sim::kChip110, "222222"},
        {sim::kChip125, "262226"},
        {sim::kChip120, "232223"},
        {sim::ChipFor(130, 0), "232233"},
        {sim::kChip130, "538833"},
        {sim::kChip135, "888888"},
        {sim::kChip142, "862865"},
        {sim::kChip146, "888888"},
        // the host's flags ask for bitstreams in heap 2, messages in heap 5, or all buffers in heap 8
        {sim::kChip130, "238833",
         [](sim::Testbed& bed) { kMemoryFlags.Put(bed.recordB, kVisibleBitstreams); }},
        {sim::kChip142, "865865", [](sim::Testbed& bed) { kMemoryFlags.Put(bed.recordB, kKeepsMessages); }},
        {sim::ChipFor(142, 145), "888888",
         [](sim::Testbed& bed) { kOverlayFlags.Put(bed.recordB, kStagesDecoding); }},
        // settings choose the heaps of the bitstream (5), the references (3) and the targets (6)
        {sim::kChip143,
         "532865",
         nullptr,
         {{"HWWim_BitstreamMemoryRegion", "5"},
          {"HWWim_DPBMemoryRegion", "3"},
          {"HWWim_DecodeTargetMemoryRegion", "6"}}},
    };
    for (const Case& test : cases) {
        Adapter caps(test.chip, test.settings, test.patch);
        EXPECT_EQ(HeapsOf(*caps.operator->()), test.heaps) << test.chip.family;
    }
}

/// How the library has to drive the decode engine of each GPU. These, too, are facts about the hardware.
TEST(DecodeCaps, ListTheDecodeEngineFeaturesOfEachGpu) {
    struct Case {
        sim::Chip chip;
        uint32_t commandAlignment;            ///< of the length of jobs, in dwords; 0: any length
        uint32_t tileMode;                    ///< the engine's number for the tiling of targets
        std::vector<DecodeFeature> features;  ///< besides those of all GPUs
    };
    const Case cases[] = {
        {sim::kChip110, 0, 3, {EndsJobs}},
        {sim::ChipFor(130, 0), 0, 3, {LargeFeedback, SizesTo256, WordCopies, SeparateWorkBuffer}},
        {sim::kChip130, 16, 3, {SizesTo256, WordCopies, AuxBuffer, SeparateWorkBuffer}},
        {sim::kChip141,
         16,
         2,
         {JpegEngine, SizesTo256, WordCopies, AuxBuffer, SeparateWorkBuffer, SwizzleModes, NewerJobTags}},
        {sim::ChipFor(135, 1), 0, 2, {HevcMark, ShortTargetDescription, SizesTo256, SeparateWorkBuffer}},
        {sim::ChipFor(135, 33), 0, 2, {SizesTo256, SeparateWorkBuffer}},
        {sim::kChip143,
         16,
         2,
         {HevcMark, JpegEngine, SizesTo256, ItemFeedback, ItemMessage, Vp9References, ScalerTable, AuxBuffer,
          SeparateWorkBuffer, SwizzleModes, NewerJobTags, SecondEngine, ShortPrefix}},
        {sim::kChip146,
         16,
         2,
         {HevcMark, JpegEngine, SizesTo256, ItemFeedback, ItemMessage, ArrayOfTextures, EngineMark, AuxBuffer,
          SeparateWorkBuffer, SwizzleModes, NewerJobTags, SecondEngine, ShortPrefix, BufferTable}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.chip.family << " revision " << test.chip.revision);
        // All GPUs have these features.
        DecodeFeatures expected{SkipsDriverQuery, StreamMark,   RefusesEmptyBitstream, CpuReadableCopies,
                                ExtendedVc1,      FilteredCopy, PhysicalAccess};
        for (const DecodeFeature feature : test.features) expected.Set(feature, true);
        Adapter caps(test.chip);
        for (size_t i = 0; i < static_cast<size_t>(DecodeFeature::kCount); ++i) {
            const DecodeFeature feature{static_cast<uint8_t>(i)};
            EXPECT_EQ(caps->Has(feature), expected.Has(feature)) << "feature " << i;
        }
        EXPECT_EQ(caps->GetCommandAlignment(), test.commandAlignment);
        EXPECT_EQ(caps->GetTiling().mode, test.tileMode);
    }
}

/// Each case changes a setting, or what the host says about the GPU (`patch`), and checks one of the
/// capabilities.
TEST(DecodeCaps, ChangeWithSettingsAndTheHostsMemory) {
    struct Case {
        const char* what;  ///< the setting or the case, in words
        sim::Chip chip;
        TextSettings settings;
        bool (*holds)(const DecodeCaps& caps);  ///< whether the capability is as expected
        void (*patch)(sim::Testbed&) = nullptr;
    };
    // A host with 256 MiB of video memory, less one byte.
    constexpr auto kLittleMemory = [](sim::Testbed& bed) {
        adapter_b::kVisibleBytes.Put(bed.recordB, 0xFFFFFFF);
        adapter_b::kHiddenBytes.Put(bed.recordB, 0);
    };
    const Case cases[] = {
        {"a codec is only removed by 0",
         sim::kChip146,
         {{"VForceWimH264", "1"}, {"VForceWimAV1", "0"}},
         [](const DecodeCaps& caps) {
             return caps.HasCodec(CodecFlag::H264) && !caps.HasCodec(CodecFlag::Av1);
         }},
        // only the bit of VC-1 (0x4) is missing
        {"other codecs stay without VC-1",
         sim::kChip130,
         {{"VForceWimVC1", "0"}},
         [](const DecodeCaps& caps) { return caps.GetSupportedCodecs() == (0x3FCBB | kPipeJpeg); }},
        {"JPEG isn't decoded by its own engine",
         sim::kChip143,
         {{"MJPEGDecodeMode", "0"}},
         [](const DecodeCaps& caps) { return !caps.Has(JpegEngine); }},
        {"unknown JPEG mode",
         sim::kChip143,
         {{"MJPEGDecodeMode", "2"}},
         [](const DecodeCaps& caps) { return caps.Has(JpegEngine); }},
        {"no CPU-readable copies of targets",
         sim::kChip143,
         {{"ADT_Disable", "1"}},
         [](const DecodeCaps& caps) { return !caps.Has(CpuReadableCopies); }},
        {"any size",
         sim::kChip110,
         {{"VForceDisableVideoSizeCheck", "1"}},
         [](const DecodeCaps& caps) { return caps.IsSizeSupported(9999, 9999, CodecFlag::H264); }},
        // "WimTileFormat" is the number of a texture format, which stands for a way of tiling: mode 2 is
        // known to the whole GPU, mode 3 only to the decode engine
        {"linear luma",
         sim::kChip130,
         {{"WimTileFormat", "1"}, {"WimUVPlaneTileFormat", "9"}},
         [](const DecodeCaps& caps) {
             return caps.GetTiling().luma == HwFormat::R8 && caps.GetTiling().chroma == HwFormat{9} &&
                    caps.GetTiling().mode == 2;
         }},
        {"the engine's tiling",
         sim::kChip143,
         {{"WimTileFormat", "41"}},
         [](const DecodeCaps& caps) {
             return caps.GetTiling().luma == HwFormat::TiledLuma && caps.GetTiling().mode == 3;
         }},
        {"a GPU with only one tiling ignores the setting",
         sim::kChip110,
         {{"WimTileFormat", "1"}},
         [](const DecodeCaps& caps) { return caps.GetTiling().luma == HwFormat::TiledLuma; }},
        {"tiling by default",
         sim::kChip135,
         {},
         [](const DecodeCaps& caps) { return caps.GetTilingOverride() == DecodeCaps::kTiledTarget; }},
        // the test setting replaces the size of the memory; 192 MiB (0xC000000) are enough
        {"little memory",
         sim::kChip130,
         {{"VTestAperture", "0xBFFFFFF"}},
         [](const DecodeCaps& caps) { return caps.GetMemConserve(); }},
        {"enough memory",
         sim::kChip130,
         {{"VTestAperture", "0xC000000"}},
         [](const DecodeCaps& caps) { return !caps.GetMemConserve(); }},
        // modes: 0 never assumes H.264 level 5.1, 2 assumes it for large pictures
        {"unknown level 5.1 mode",
         sim::kChip143,
         {{"HWWim_H264Level51Support", "3"}},
         [](const DecodeCaps& caps) { return caps.GetH264Level51Mode() == 0; }},
        {"no memory for level 5.1",
         sim::kChip130,
         {},
         [](const DecodeCaps& caps) { return caps.GetH264Level51Mode() == 0; },
         kLittleMemory},
        // this GPU uses level 5.1 with any amount of memory
        {"level 5.1 in little memory",
         sim::kChip143,
         {},
         [](const DecodeCaps& caps) { return caps.GetH264Level51Mode() == 2; },
         kLittleMemory},
        // commands for encoders, a private profile and the JPEG decoder of the display stay
        {"no decode engine",
         sim::kChip110,
         {},
         [](const DecodeCaps& caps) { return caps.GetSupportedCodecs() == (0x4800 | kPipeJpeg); },
         [](sim::Testbed& bed) { adapter_b::kEngines[0].Put(bed.recordB, 0); }},
    };
    for (const Case& test : cases) {
        Adapter caps(test.chip, test.settings, test.patch);
        EXPECT_TRUE(test.holds(*caps.operator->())) << test.what;
    }
}

/// Configurations are ways in which applications can send pictures. Only VC-1 has a default, 22, that isn't
/// among those that applications get.
TEST(DecodeCaps, ListTheDecoderConfigurationsOfEachCodec) {
    struct Case {
        CodecFlag codec;
        uint64_t configs;  ///< a bit for the number of each configuration
        uint32_t first;    ///< number of the default one
    };
    const auto bit = [](uint32_t number) { return uint64_t{1} << number; };
    const Case cases[] = {
        {CodecFlag::H264, bit(5) | bit(7), 5}, {CodecFlag::Vc1, bit(24), 22},
        {CodecFlag::Av1, bit(58), 58},         {CodecFlag::Private14, bit(31), 0},
        {CodecFlag::ComputeCommands, 0, 0},
    };
    Adapter caps(sim::kChip143);
    for (const Case& test : cases) {
        EXPECT_EQ(caps->GetSupportedConfigs(test.codec), test.configs) << CodecSet(test.codec);
        EXPECT_EQ(DecodeCaps::GetDefaultConfig(test.codec), test.first) << CodecSet(test.codec);
    }
}

TEST(DecodeCaps, RecommendAnOutputSizeAndFormatThatTheGpuSupports) {
    using enum SurfaceFormat;
    struct Case {
        sim::Chip chip;
        const char* ratio;  ///< setting by which pictures are downscaled; empty: not set
        CodecFlag codec;
        PictureDescription decoded;
        PictureDescription recommended;
    };
    const Case cases[] = {
        // This GPU can only halve pictures, which it should do from 3840 x 2160 on, and convert ten-bit ones
        // to eight bits. No GPU scales MPEG-2.
        {sim::kChip135, "", CodecFlag::HevcMain10, {3840, 2160, P010}, {1920, 1080, NV12}},
        {sim::kChip135, "", CodecFlag::HevcMain10, {3839, 2160, P010}, {3839, 2160, NV12}},
        {sim::kChip135, "", CodecFlag::Mpeg2, {3840, 2160, NV12}, {3840, 2160, NV12}},
        // This one scales by the setting's ratio, up to 12:1, to even sizes. Higher ratios are ignored, and
        // so are spaces before the number.
        {sim::kChip143, "", CodecFlag::Hevc, {3840, 2160, NV12}, {3840, 2160, NV12}},
        {sim::kChip143, "2.0", CodecFlag::Hevc, {1920, 1080, NV12}, {960, 540, NV12}},
        {sim::kChip143, " 1.5", CodecFlag::H264, {1920, 1080, NV12}, {1280, 720, NV12}},
        {sim::kChip143, "3", CodecFlag::H264, {1919, 1079, NV12}, {640, 360, NV12}},
        {sim::kChip143, "12.5", CodecFlag::H264, {1920, 1080, NV12}, {1920, 1080, NV12}},
        {sim::kChip143, "inf", CodecFlag::H264, {1920, 1080, NV12}, {1920, 1080, NV12}},
        // VP9, and this older GPU, have no scaling.
        {sim::kChip143, "2", CodecFlag::Vp9, {1920, 1080, NV12}, {1920, 1080, NV12}},
        {sim::kChip130, "2", CodecFlag::H264, {1920, 1080, NV12}, {1920, 1080, NV12}},
    };
    for (const Case& test : cases) {
        Adapter caps(test.chip, {{"WimDownsamplingRatio", test.ratio}});
        const PictureDescription output = caps->RecommendOutputDescription(test.codec, test.decoded);
        SCOPED_TRACE(testing::Message() << test.chip.family << " ratio " << test.ratio);
        EXPECT_EQ(output.width, test.recommended.width);
        EXPECT_EQ(output.height, test.recommended.height);
        EXPECT_EQ(output.format, test.recommended.format);
        EXPECT_TRUE(caps->IsOutputDescriptionSupported(test.codec, test.decoded, output));
    }

    // Outputs that the engine can't write.
    struct Refusal {
        CodecFlag codec;
        PictureDescription decoded;
        PictureDescription requested;
    };
    const Refusal refusals[] = {
        {CodecFlag::H264, {1920, 1080, NV12}, {1921, 1080, NV12}},       // wider than the picture
        {CodecFlag::H264, {1920, 1080, NV12}, {1920, 89, NV12}},         // less than a twelfth of 1080 rows
        {CodecFlag::H264, {1920, 1080, NV12}, {0, 0, NV12}},             // empty
        {CodecFlag::H264, {1920, 1080, NV12}, {1920, 1080, P010}},       // ten bits from eight
        {CodecFlag::HevcMain10, {1920, 1080, NV12}, {960, 540, P010}},   // the same, and scaled
        {CodecFlag::Vp9Profile2, {1920, 1080, P010}, {960, 540, NV12}},  // VP9 has no scaling
    };
    Adapter caps(sim::kChip143);
    for (const Refusal& test : refusals) {
        EXPECT_FALSE(caps->IsOutputDescriptionSupported(test.codec, test.decoded, test.requested))
            << test.requested.width << " x " << test.requested.height;
    }
}

TEST(DecodeCaps, ReturnBufferSizesThatFitAWholePicture) {
    struct Case {
        CodecFlag codec;
        uint32_t width;
        uint32_t height;
        std::vector<std::pair<uint32_t, uint32_t>> buffers;  ///< kinds and sizes in bytes
    };
    // For each macroblock and one more, applications that parse the stream need 32 bytes of control, 1536 of
    // coefficients and, with VC-1, 6 for deblocking. The other sizes don't depend on the picture.
    // Kinds of buffers: 9 macroblocks, 10 residuals, 11 deblocking, 12 picture parameters, 13 matrices, 14
    // slices, 15 bitstream.
    const Case cases[] = {
        {CodecFlag::Mpeg2Idct, 720, 480, {{12, 44}, {9, 43'232}, {10, 2'075'136}}},
        {CodecFlag::Vc1Idct, 17, 1, {{12, 44}, {9, 96}, {10, 4608}, {11, 18}}},
        {CodecFlag::H264, 1920, 1080, {{12, 1040}, {13, 224}, {14, 1200}, {15, 1'843'200}}},
        {CodecFlag::H264View, 64, 64, {{12, 1040}, {13, 224}, {14, 1200}, {15, 1'843'200}, {9, 140}}},
        {CodecFlag::Vc1, 64, 64, {{12, 44}, {14, 2640}, {15, 1'843'200}}},
        {CodecFlag::Hevc, 64, 64, {{12, 232}, {13, 1000}, {14, 10}, {15, 7'077'888}}},
        {CodecFlag::Av1, 64, 64, {{12, 912}, {15, 1'843'200}, {14, 4096}}},
        {CodecFlag::Mpeg2Idct, 0xFFFFFFFF, 0xFFFFFFFF, {}},
        {CodecFlag::ShaderTestCommands, 64, 64, {}},
    };
    Adapter caps(sim::kChip110);
    for (const Case& test : cases) {
        std::vector<std::pair<uint32_t, uint32_t>> buffers;
        const auto requirements = caps->GetBufferRequirements(test.codec, test.width, test.height);
        for (const DecodeBufferRequirement& buffer : requirements.All()) {
            buffers.emplace_back(static_cast<uint32_t>(buffer.kind), buffer.size);
        }
        EXPECT_EQ(buffers, test.buffers) << "codec " << std::hex << CodecSet(test.codec);
    }
}

}  // namespace
}  // namespace mmd::decode_caps_test
