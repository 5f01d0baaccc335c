#include "decode/codecs/hevc_decoder.h"

#include <cstring>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"
#include "support/failing_heap.h"

namespace mmd::hevc_decoder_test {
namespace {

using enum DecodeFeature;
using sim::MessageView;
using sim::ReadU32;
using testing::ElementsAre;
using Bytes = std::vector<std::byte>;

/// The offset of the size of the memory for references in the message that opens a stream.
constexpr size_t kReferenceBytes = 40;
/// The offset of the output's bit depth in the engine's HEVC record.
constexpr size_t kOutputDepth = 238;

TEST(HevcDecoder, DecodesTheSameFramesAsASoftwareDecoder) {
    const std::string names[] = {"hevc_main.hevc", "hevc_lists.hevc", "hevc_default_lists.hevc",
                                 "hevc_main10.hevc"};
    for (const std::string& name : names) {
        const sim::Clip clip = sim::OpenClip(name);
        const std::vector<sim::Frame> frames = sim::DecodeHevc(sim::LoadClip(name));
        // GPUs with messages in both layouts, and with buffers in a table.
        for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
            sim::Testbed bed({.chip = chip});
            sim::ClipPlayer player(bed.OpenDx9(), clip);
            EXPECT_TRUE(player.Play() == frames) << name << " on " << chip.family;
            EXPECT_EQ(player.Decoder().TakeReports().size(), frames.size());
        }
    }
}

/// An HEVC decoder with its application. The pictures have the decoder's size until a test changes that.
struct Stream : DecoderStream<HevcDecoder> {
    explicit Stream(const DecodeCaps::Traits& traits = {}, bool isTenBit = false, uint32_t width = 1920,
                    uint32_t height = 1088, const DecodeConfig& settings = {})
        : DecoderStream(traits, settings, {}, isTenBit, width, height) {
        MakeTarget(width, height, SurfaceFormat::NV12);
        parameters.widthInMinBlocks = static_cast<uint16_t>(width / 8);
        parameters.heightInMinBlocks = static_cast<uint16_t>(height / 8);
        parameters.log2DiffCodingBlock = 3;  // blocks of 8 to 64 pixels
        parameters.maxPicturesMinus1 = 4;    // memory for five pictures
    }

    Status SendParameters() { return Send(SurfaceFormat::PictureParamsData, BytesOf(parameters)); }
    /// Ends a picture, with a reset if the decoder needs one, as the session does.
    Status End() {
        if (resets && decoder.NeedsReset()) {
            const Status status = decoder.Reconfigure();
            if (status != Status::Ok) return status;
        }
        return DecoderStream::End();
    }
    Status Decode() {
        const HostBuffer buffers[] = {
            {SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1))},
            {SurfaceFormat::BitStreamData, bitstream}};
        Status status = decoder.BeginPicture();
        if (status == Status::Ok) status = decoder.ExecuteBuffers(buffers);
        return status == Status::Ok ? End() : status;
    }

    const Bytes bitstream = Bytes(100, std::byte{0x33});
    HostHevcParameters parameters;
    bool resets = true;  ///< whether `End` resets the decoder when it needs that
};

/// At first, the decoder has memory for 17 pictures, or for 8 large ones. After a reset, it has memory for as
/// many pictures as the stream's parameters say, but at least two. A picture needs 1.5 bytes for each pixel,
/// or 2.25 if the stream may have ten bits: at first 17 * 1920 * 1088 * 1.5 = 53'268'480 bytes. Work memory
/// depends on macroblocks, pictures, block size and bit depth, by formulas that are the GPU's own.
TEST(HevcDecoder, AllocatesMemoryByPictureSizeBitDepthAndReferences) {
    struct Need {
        uint32_t references, work;  ///< bytes of two buffers
    };
    struct Case {
        const char* name;
        DecodeCaps::Traits traits;
        bool isTenBit;
        uint32_t width, height;
        uint8_t maxPicturesMinus1, log2DiffCodingBlock;
        uint16_t bitDepthMinus8;
        Need atFirst, later;
    };
    constexpr Need kAtFirst{53'268'480, 3'101'008}, kTenBitAtFirst{79'902'720, 2'287'104};
    // Name, features of the GPU, whether the stream may have ten bits, size; maxPicturesMinus1,
    // log2DiffCodingBlock, bitDepthMinus8; memory at first, and after the reset.
    const Case cases[] = {
        {"five pictures", {}, false, 1920, 1088, 4, 3, 0, kAtFirst, {15'667'200, 1'128'928}},
        {"one picture", {}, false, 1920, 1088, 0, 3, 0, kAtFirst, {6'266'880, 411'808}},
        {"eight large pictures",
         {},
         false,
         4096,
         2176,
         7,
         3,
         0,
         {106'954'752, 5'291'136},
         {106'954'752, 5'945'872}},
        {"scaler coefficients",
         {.features = {ScalerTable}},
         false,
         1920,
         1088,
         4,
         3,
         0,
         {53'268'480, 3'518'976},
         {15'667'200, 1'546'752}},
        {"small blocks", {}, true, 1920, 1088, 4, 1, 0, kTenBitAtFirst, {23'500'800, 742'400}},
        {"ten bits", {}, true, 1920, 1088, 4, 3, 2, kTenBitAtFirst, {23'500'800, 720'384}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        Stream stream(test.traits, test.isTenBit, test.width, test.height);
        const auto expectReferences = [&stream](uint32_t bytes) {
            ASSERT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Ok);
            EXPECT_EQ(ReadU32(stream.Look(DecodeBuffer::Message), kReferenceBytes), bytes);
        };
        const auto expectWork = [&stream](uint32_t bytes) {
            const size_t size = stream.Look(DecodeBuffer::Work).size();
            EXPECT_GE(size, bytes);
            constexpr uint32_t kPadding = 0x10000;  // surfaces may be larger than their buffer needs
            EXPECT_LT(size, bytes + kPadding);
        };
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        expectReferences(test.atFirst.references);
        stream.parameters.maxPicturesMinus1 = test.maxPicturesMinus1;
        stream.parameters.log2DiffCodingBlock = test.log2DiffCodingBlock;
        stream.parameters.format.bitDepthLumaMinus8 = test.bitDepthMinus8;
        // The first picture is decoded with the old buffers, the second one after a reset.
        for (const bool resets : {false, true}) {
            stream.resets = resets;
            ASSERT_EQ(stream.Decode(), Status::Ok);
            expectWork(resets ? test.later.work : test.atFirst.work);
        }
        expectReferences(test.later.references);
    }
}

/// Each change applies to all later pictures, so the next one needs no reset for it.
TEST(HevcDecoder, NeedsAResetWhenPicturesNeedADifferentAmountOfMemory) {
    Stream stream({}, /*isTenBit=*/true, 640, 384);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    HostHevcParameters& parameters = stream.parameters;
    struct Case {
        const char* name;
        std::function<void()> change;
        bool needsReset;
    };
    const Case cases[] = {
        {"the first picture", [] {}, true},
        {"no change", [&] { ++parameters.orderCount; }, false},
        {"more pictures", [&] { ++parameters.maxPicturesMinus1; }, true},
        {"smaller blocks", [&] { --parameters.log2DiffCodingBlock; }, true},
        {"more bits", [&] { parameters.format.bitDepthChromaMinus8 = 2; }, true},
        {"another size", [&] { parameters.heightInMinBlocks -= 4; }, true},
    };
    for (const Case& test : cases) {
        test.change();
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(), Status::Ok);
        EXPECT_EQ(stream.decoder.NeedsReset(), test.needsReset) << test.name;
        ASSERT_EQ(stream.Decode(), Status::Ok);
    }
    EXPECT_EQ(MessageView::Open(stream.Look(DecodeBuffer::Message))->Height(), 352u)
        << "384 rows without four blocks of 8";
}

TEST(HevcDecoder, RefusesPicturesWithInvalidBuffers) {
    const auto withParameters = [](std::function<void(HostHevcParameters&)> change) {
        return [change](Stream& stream) {
            change(stream.parameters);
            return stream.SendParameters();
        };
    };
    const auto withSize = [](SurfaceFormat kind, size_t size) {
        return [kind, size](Stream& stream) { return stream.Send(kind, Bytes(size)); };
    };
    struct Case {
        const char* name;
        std::function<Status(Stream&)> send;
    };
    // Parameters have 232 bytes, and matrices 1000.
    const Case cases[] = {
        {"short parameters", withSize(SurfaceFormat::PictureParamsData, 231)},
        {"long parameters", withSize(SurfaceFormat::PictureParamsData, 233)},
        {"short matrices", withSize(SurfaceFormat::InverseQuantizationData, 999)},
        {"a kind of buffer for other codecs", withSize(SurfaceFormat::MacroBlockData, 232)},
        {"a picture without columns", withParameters([](auto& host) { host.widthInMinBlocks = 0; })},
        {"tiny blocks", withParameters([](auto& host) { host.log2DiffCodingBlock = 0; })},
        {"huge blocks", withParameters([](auto& host) { host.log2MinCodingBlockMinus3 = 252; })},
    };
    for (const Case& test : cases) {
        Stream stream({}, /*isTenBit=*/false, 320, 192);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        EXPECT_EQ(test.send(stream), Status::Failed) << test.name;
        // A correct bitstream doesn't make up for the refused buffer.
        EXPECT_EQ(stream.Send(SurfaceFormat::BitStreamData, stream.bitstream), Status::Ok);
        EXPECT_EQ(stream.End(), DecoderBase::kPictureIncomplete) << test.name;
    }
}

TEST(HevcDecoder, RefusesPicturesUntilTheirScalingListsArrive) {
    Stream stream({}, /*isTenBit=*/false, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.tools.scalingLists = 1;
    EXPECT_EQ(stream.Decode(), DecoderBase::kPictureIncomplete);
    constexpr size_t kListBytes = 1000;
    ASSERT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, Bytes(kListBytes)), Status::Ok);
    EXPECT_EQ(stream.Decode(), Status::Ok) << "the lists hold for later pictures, too";
}

/// P010 targets have the ten bits of the coded picture. For NV12 targets, the engine converts the picture to
/// eight.
TEST(HevcDecoder, PassesTheTargetsBitDepthToTheGpu) {
    // Two bytes for an output in the coded depth, and two for one converted to eight bits.
    constexpr uint32_t kAsCoded = 0x0101, kConverted = 0x01010000;
    // Parts of a message of three items, in bytes: header, list of items, and two of the items.
    constexpr size_t kHeader = 40, kItemList = 3 * 16, kPictureItem = 188, kHevcItem = 276;
    for (const DecodeFeatures& features : {DecodeFeatures{HevcMark}, DecodeFeatures{ItemMessage}}) {
        Stream stream({.features = features}, /*isTenBit=*/true, 336, 192);
        // Decodes a picture. Fails if the engine gets other flags for the depth of its output and of its
        // scaled output. Without scaling, the latter are 0.
        const auto expectDepth = [&](uint32_t output, uint32_t scaledOutput) {
            ASSERT_EQ(stream.Decode(), Status::Ok);
            EXPECT_EQ(ReadU32(stream.Record().subspan(kOutputDepth), 0), output);
            EXPECT_EQ(ReadU32(stream.Record(), 0), features.Has(HevcMark) ? 0x200u : 0u)
                << "a flag of some GPUs";
            // The flags for the scaled output are in the message's last item, or in the fixed layout.
            constexpr size_t kOutputItem = kHeader + kItemList + kPictureItem + kHevcItem,
                             kOptionsInItem = 160, kFixedOptions = 3432;
            const size_t options = features.Has(ItemMessage) ? kOutputItem + kOptionsInItem : kFixedOptions;
            EXPECT_EQ(ReadU32(stream.Look(DecodeBuffer::Message), options), scaledOutput);
        };
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        // A coded picture of ten bits, in targets of ten and eight bits, with and without scaling.
        stream.parameters.format.bitDepthLumaMinus8 = 2;
        stream.MakeTarget(336, 192, SurfaceFormat::P010);
        expectDepth(kAsCoded, 0);
        stream.decoder.SetScaledOutput(168, 96);
        expectDepth(kAsCoded, kAsCoded);
        stream.MakeTarget(336, 192, SurfaceFormat::NV12);
        expectDepth(kConverted, kConverted);
        stream.decoder.SetScaledOutput(0, 0);
        expectDepth(kConverted, 0);
        constexpr size_t kFixedPitch = 52, kPitchInItem = 72;  // offsets in the two layouts
        const size_t pitch = features.Has(ItemMessage) ? kHeader + kItemList + kPitchInItem : kFixedPitch;
        EXPECT_EQ(ReadU32(stream.Look(DecodeBuffer::Message), pitch), 352u) << "the width, rounded up";
        // A coded picture of eight bits.
        stream.parameters.format.bitDepthLumaMinus8 = 0;
        expectDepth(0, 0);
        stream.MakeTarget(336, 192, SurfaceFormat::P010);
        expectDepth(kAsCoded, 0);
    }
    Stream eightBits({}, /*isTenBit=*/false, 320, 192);
    ASSERT_EQ(eightBits.decoder.Init(), Status::Ok);
    ASSERT_EQ(eightBits.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(eightBits.Record().subspan(kOutputDepth), 0), 0u);
}

TEST(HevcDecoder, SendsScalerCoefficientsToTheGpu) {
    Stream stream({.features = {ScalerTable}}, /*isTenBit=*/false, 640, 384);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    EXPECT_EQ(stream.decoder.PrepareScaler(641, 192), Status::NotSupported) << "wider than the picture";
    ASSERT_EQ(stream.decoder.PrepareScaler(320, 192), Status::Ok);
    stream.decoder.SetScaledOutput(320, 192);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    ScalerCoefficients filters;
    ASSERT_EQ(filters.Build({640, 384}, {320, 192}), Status::Ok);
    const auto sent = stream.Look(DecodeBuffer::ScalerCoefficients).first(filters.Bytes().size());
    EXPECT_TRUE(std::ranges::equal(sent, filters.Bytes()));

    Stream without({}, /*isTenBit=*/false, 640, 384);
    EXPECT_EQ(without.decoder.PrepareScaler(320, 192), Status::NotSupported);
}

/// Reports to the application have space only for the lower 16 bits of the picture's number.
TEST(HevcDecoder, ReturnsStatusReportsOfDecodedPictures) {
    Stream stream({}, /*isTenBit=*/false, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.feedbackNumber = 0x12345;
    stream.parameters.picture = {.index = 3, .mark = 1};
    ASSERT_EQ(stream.Decode(), Status::Ok);
    // What the engine reports: the picture's number, status 2, and 60 damaged blocks.
    const uint32_t answer[] = {0x12345, 2, 60};
    constexpr size_t kReport = 4;  // offset in the feedback buffer
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[kReport], answer, sizeof answer);
    std::array<uint32_t, 2> report{};
    ASSERT_EQ(stream.decoder.ReadStatus(std::as_writable_bytes(std::span(report))), Status::Ok);
    // The first value has the lower half of the number, the surface's index and mark (0x83), and 0xFF, as the
    // report is about all buffers of the picture.
    EXPECT_THAT(report, ElementsAre(0xFF832345, 60 << 16 | 2));
}

TEST(HevcDecoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
    Stream stream({}, /*isTenBit=*/false, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const auto step = [&] { ASSERT_EQ(stream.Decode(), Status::Ok); };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

}  // namespace
}  // namespace mmd::hevc_decoder_test
