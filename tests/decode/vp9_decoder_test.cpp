#include "decode/codecs/vp9_decoder.h"

#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "simulator/gpu/engines/message_view.h"
#include "support/failing_heap.h"

namespace mmd::vp9_decoder_test {
namespace {

using enum DecodeFeature;
using sim::MessageView;
using sim::ReadU32;
using sim::ReadU8;
using Bytes = std::vector<std::byte>;

// A message consists of a header and a list of three items, with 16 bytes for each, and the items. Sizes in
// bytes:
constexpr size_t kItems = 40 + 3 * 16, kRecordBytes = 116, kOutputBytes = 168, kPictureBytes = 188;
// Offsets in the engine's VP9 record.
constexpr size_t kOutputDepth = 100, kBitstreamBytes = 104;

/// A GPU with these features, which takes pictures up to `limit`. References are in GPU memory that the CPU
/// can't access, as there is more of it.
DecodeCaps::Traits With(DecodeFeatures features = {}, PictureLimit limit = {}) {
    return {.features = features, .heaps = {.references = HeapType::GpuOnly}, .vp9Limit = limit};
}

/// A VP9 decoder with its application.
struct Stream : DecoderStream<Vp9Decoder> {
    explicit Stream(const DecodeCaps::Traits& traits = With(), bool isTenBit = false, uint32_t width = 640,
                    uint32_t height = 360, const DecodeConfig& settings = {})
        : DecoderStream(traits, settings, {}, isTenBit, width, height) {
        MakeTarget(width, height, SurfaceFormat::NV12);
        parameters.width = width;
        parameters.height = height;
        parameters.slots.fill({});
    }

    Status Decode() {
        Status status = decoder.BeginPicture();
        if (status != Status::Ok) return status;
        status = Send(SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1)));
        if (status != Status::Ok) return status;
        status = Send(SurfaceFormat::BitStreamData, bitstream);
        return status == Status::Ok ? End() : status;
    }

    const Bytes bitstream = Bytes(100, std::byte{0x33});
    HostVp9Parameters parameters;
};

/// VP9 streams may change their size at any time. On GPUs with `Vp9References`, the decoder's size is the
/// limit; on others, there is memory for nine references of 8192 x 4320 pixels. A pixel takes 1.5 bytes,
/// or 2.25 with ten bits. The work memory is larger on GPUs that decode 8K, and a little larger for ten bits.
TEST(Vp9Decoder, AllocatesMemoryForTheLargestPossiblePictures) {
    struct Case {
        const char* name;
        DecodeCaps::Traits traits;
        bool isTenBit;
        uint32_t references, work;  ///< bytes of two buffers
    };
    const Case cases[] = {
        {"any size", With(), false, 477'757'440, 5'057'792},
        {"any size, ten bits", With(), true, 716'636'160, 5'123'328},
        {"large pictures", With({}, {8192, 4352}), false, 477'757'440, 10'857'728},
        {"the decoder's size", With({Vp9References}), false, 640 * 368 * 3 / 2 * 9, 5'057'792},
        {"the decoder's size, ten bits", With({Vp9References}), true, 640 * 368 * 9 / 4 * 9, 5'123'328},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        Stream stream(test.traits, test.isTenBit);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Ok);
        constexpr size_t kReferenceBytes = 40;  // offset in the message
        EXPECT_EQ(ReadU32(stream.Look(DecodeBuffer::Message), kReferenceBytes), test.references);
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_GE(stream.Look(DecodeBuffer::Work).size(), test.work);
        constexpr uint32_t kPadding = 0x10000;  // surfaces may be larger than their buffer needs
        EXPECT_LT(stream.Look(DecodeBuffer::Work).size(), test.work + kPadding);
    }
}

/// The engine gets the standard's default probabilities twice: in its work buffer, where it adapts them, and
/// with each picture. Both copies have the same layout.
TEST(Vp9Decoder, WritesDefaultProbabilitiesToTheGpusWorkBuffer) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    // The offset of each table in bytes, and the table's first probability.
    constexpr std::pair<size_t, uint32_t> kSome[] = {
        {31, 0},          // before the tables
        {32, 195},        // coefficients of 4 x 4 transforms
        {32 + 432, 125},  // coefficients of 8 x 8 transforms
        {1760, 65},       // luma intra modes
        {1796, 120},      // chroma intra modes
        {1886, 33},       // single references
        {1896, 235},      // interpolation filters
        {1904, 199},      // partitions
        {1952, 2},        // inter modes
        {1973, 192},      // skip flags
        {1976, 9},        // intra or inter
        {1980, 239},      // one or two references
        {1985, 50},       // pairs of references
        {1990, 3},        // transform sizes up to 32
        {1996, 20},       // transform sizes up to 16
        {2000, 100},      // transform sizes up to 8
        {2002, 32},       // joints of motion vectors
        {2005, 128},      // vertical vectors: sign
        {2006, 224},      // vertical vectors: classes
        {2038, 128},      // horizontal vectors: sign
        {2039, 216},      // horizontal vectors: classes
        {2070, 128},      // horizontal vectors: high precision, the last value
        {2071, 0},        // after the tables
    };
    for (const DecodeBuffer buffer : {DecodeBuffer::Work, DecodeBuffer::Probabilities}) {
        for (const auto& [offset, value] : kSome) {
            EXPECT_EQ(ReadU8(stream.Look(buffer), offset), value) << offset;
        }
    }
}

TEST(Vp9Decoder, DescribesTheMemoryLayoutOfReferencesToTheGpu) {
    const DecodeFeatures features{ItemMessage, Vp9References};
    for (const bool isTenBit : {false, true}) {
        Stream stream(With(features), isTenBit, 634);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.Decode(), Status::Ok);
        // References have space for whole macroblocks: 640 x 368 pixels for pictures of 634 x 360.
        const sim::ByteView message = stream.Look(DecodeBuffer::Message);
        // The message has a fourth item, which makes the list 16 bytes longer.
        constexpr size_t kPicture = kItems + 16, kRecord = kPicture + kPictureBytes,
                         kLayout = kRecord + kRecordBytes + kOutputBytes;
        constexpr size_t kFourthItem = 24 + 3 * 16, kFlags = 4, kAlignedHeight = 76;
        EXPECT_EQ(ReadU32(message, kFourthItem), 16u) << "the type of the item with the layout";
        EXPECT_EQ(ReadU32(message, kPicture + kFlags), 1u);
        EXPECT_EQ(ReadU32(message, kPicture + kAlignedHeight), 384u) << "360, rounded up to blocks of 64";
        EXPECT_EQ(ReadU32(message, kRecord + kBitstreamBytes), 100u) << "without padding";
        EXPECT_EQ(ReadU32(message, kLayout + 4), 640u) << "luma pitch";
        EXPECT_EQ(ReadU32(message, kLayout + 8), 368u) << "luma rows";
        EXPECT_EQ(ReadU32(message, kLayout + 12), 640u * 368 * (isTenBit ? 3 : 2) / 2) << "luma bytes";
        EXPECT_EQ(ReadU32(message, kLayout + 16), 320u) << "chroma pitch";
        EXPECT_EQ(ReadU32(message, kLayout + 20), 184u) << "chroma rows";
        EXPECT_EQ(ReadU32(message, kLayout + 24), 640u * 368 / 2 * (isTenBit ? 3 : 2) / 2) << "chroma bytes";
        EXPECT_EQ(ReadU8(message, kLayout + 28), 9u) << "number of pictures";
        EXPECT_EQ(ReadU8(message, kLayout + 46), 16u) << "granularity";
    }
}

TEST(Vp9Decoder, DecodesSmallerPicturesWithoutAReset) {
    Stream stream(With({Vp9References}));
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    stream.parameters.width = 320;
    stream.parameters.height = 180;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_FALSE(stream.decoder.NeedsReset());
    EXPECT_EQ(MessageView::Open(stream.Look(DecodeBuffer::Message))->Height(), 180u);
    stream.parameters.height = 369;
    EXPECT_EQ(stream.Decode(), Status::Failed) << "its memory has space for 368 rows";
}

TEST(Vp9Decoder, RefusesInvalidPictureParameters) {
    struct Case {
        const char* name;
        std::function<void(HostVp9Parameters&)> change;
        size_t bytes = sizeof(HostVp9Parameters);
    };
    // Parameters have 208 bytes. The decoder was created for eight bits and 4:2:0.
    const Case cases[] = {
        {"short parameters", [](auto&) {}, 207},
        {"long parameters", [](auto&) {}, 209},
        {"chroma isn't subsampled horizontally", [](auto& host) { host.flags.subsamplingX = 0; }},
        {"chroma isn't subsampled vertically", [](auto& host) { host.flags.subsamplingY = 0; }},
        {"ten bits in a stream of eight", [](auto& host) { host.bitDepthLumaMinus8 = 2; }},
        {"a picture without lines", [](auto& host) { host.height = 0; }},
        {"a huge picture", [](auto& host) { host.width = host.height = UINT32_MAX; }},
    };
    for (const Case& test : cases) {
        Stream stream(With({Vp9References}));
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        test.change(stream.parameters);
        Bytes bytes(210);
        std::memcpy(bytes.data(), &stream.parameters, sizeof stream.parameters);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        const auto parameters = std::span(bytes).first(test.bytes);
        EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, parameters), Status::Failed) << test.name;
        ASSERT_EQ(stream.Send(SurfaceFormat::BitStreamData, stream.bitstream), Status::Ok);
        EXPECT_EQ(stream.decoder.EndPicture(*stream.target), DecoderBase::kPictureIncomplete) << test.name;
    }
}

/// P010 targets have the ten bits of the coded picture. For NV12 targets, the engine converts the picture to
/// eight.
TEST(Vp9Decoder, PassesTheTargetsBitDepthToTheGpu) {
    // Flags of the record: two bytes for an output in the coded depth, and two for one converted to eight
    // bits.
    constexpr uint32_t kAsCoded = 0x0101u, kConverted = 0x01010000u;
    Stream stream(With(), /*isTenBit=*/true);
    stream.MakeTarget(640, 360, SurfaceFormat::P010);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.bitDepthLumaMinus8 = 2;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), kAsCoded);
    stream.MakeTarget(640, 360, SurfaceFormat::NV12);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), kConverted);
    EXPECT_EQ(ReadU32(stream.Record(), kBitstreamBytes), 0u) << "only messages with items have this value";
    stream.parameters.bitDepthLumaMinus8 = 0;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), 0u) << "a picture of eight bits needs no flags";
}

TEST(Vp9Decoder, ReturnsStatusReportsOfDecodedPictures) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.picture = {.index = 5, .mark = 0};
    stream.parameters.feedbackNumber = 0x12345678;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    // What the engine reports: the picture's number, status 2, and 60 damaged blocks.
    const uint32_t answer[] = {0x12345678, 2, 60};
    constexpr size_t kReport = 4;  // offset in the feedback buffer
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[kReport], answer, sizeof answer);
    std::array<uint8_t, 10> report{};
    ASSERT_EQ(stream.decoder.ReadStatus(std::as_writable_bytes(std::span(report))), Status::Ok);
    // number, the surface's index, 255 for a report about all buffers, status, 0, and damaged blocks
    EXPECT_EQ(report, (std::array<uint8_t, 10>{0x78, 0x56, 0x34, 0x12, 5, 255, 2, 0, 60, 0}));
}

TEST(Vp9Decoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const auto step = [&] { ASSERT_EQ(stream.Decode(), Status::Ok); };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

}  // namespace
}  // namespace mmd::vp9_decoder_test
