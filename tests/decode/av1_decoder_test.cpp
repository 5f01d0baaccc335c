#include "decode/codecs/av1_decoder.h"

#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "decode/codecs/av1_probabilities.h"
#include "simulator/gpu/engines/message_view.h"
#include "support/failing_heap.h"

namespace mmd::av1_decoder_test {
namespace {

using sim::ReadU16;
using sim::ReadU32;
using sim::ReadU8;
using Bytes = std::vector<std::byte>;

// Offsets in the engine's AV1 record, in bytes. For each tile, the record has the place and the size of the
// tile's data in the bitstream.
constexpr size_t kTiles = 1528;
constexpr size_t kFirstTileOffset = kTiles, kFirstTileBytes = kTiles + 4;
constexpr size_t kSecondTileOffset = kTiles + 8, kSecondTileBytes = kTiles + 12;
constexpr size_t kOutputDepth = 996;

/// Offset of the engine's report in the feedback buffer: the picture's number, a status, and the number of
/// damaged blocks.
constexpr size_t kReport = 4;

/// An AV1 decoder with its application. The pictures have two tiles side by side.
struct Stream : DecoderStream<Av1Decoder> {
    explicit Stream(DecodeFeatures features = {DecodeFeature::ItemMessage})
        : DecoderStream({.features = features}, {}, {}, 640, 360) {
        MakeTarget(640, 360, SurfaceFormat::NV12);
        parameters.width = 640;
        parameters.height = 360;
        parameters.tiles.columns = 2;
        parameters.tiles.widths = {4, 6};
        parameters.tiles.heights = {6};
        parameters.slots.fill(0xFF);
    }

    Status SendParameters() {
        return Send(SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1)));
    }
    Status SendTiles(std::span<const HostAv1Tile> tiles) {
        const HostBuffer buffers[] = {{SurfaceFormat::SliceControlData, std::as_bytes(tiles)},
                                      {SurfaceFormat::BitStreamData, bitstream}};
        return decoder.ExecuteBuffers(buffers);
    }
    Status Decode() {
        static constexpr HostAv1Tile kHalves[] = {{.bytes = 60}, {.offset = 60, .bytes = 40, .column = 1}};
        Status status = decoder.BeginPicture();
        if (status == Status::Ok) status = SendParameters();
        if (status == Status::Ok) status = SendTiles(kHalves);
        return status == Status::Ok ? End() : status;
    }

    const Bytes bitstream = Bytes(100, std::byte{0x33});
    HostAv1Parameters parameters;
};

TEST(Av1Decoder, CollectsTilesThatArriveInSeparateCalls) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    // The first call has the left tile, and an empty entry for the right one, whose data come with the second
    // call.
    const HostAv1Tile first[] = {{.offset = 5, .bytes = 0, .column = 1}, {.offset = 2, .bytes = 98}};
    const HostAv1Tile second[] = {{.offset = 1, .bytes = 99, .column = 1}};
    ASSERT_EQ(stream.SendTiles(first), Status::Ok);
    ASSERT_EQ(stream.SendTiles(second), Status::Ok);
    ASSERT_EQ(stream.End(), Status::Ok);
    const sim::ByteView record = stream.Record();
    EXPECT_EQ(ReadU32(record, kFirstTileOffset), 2u);
    EXPECT_EQ(ReadU32(record, kFirstTileBytes), 98u);
    EXPECT_EQ(ReadU32(record, kSecondTileOffset), 101u) << "1 byte after the 100 bytes of the first call";
    EXPECT_EQ(ReadU32(record, kSecondTileBytes), 99u);
    constexpr size_t kPicture = 40 + 4 * 16;  // after the message's header and the list of its four items
    constexpr size_t kHalfPitch = kPicture + 164;
    const sim::ByteView message = stream.Look(DecodeBuffer::Message);
    EXPECT_EQ(ReadU32(message, kHalfPitch), 320u) << "half the pitch of 640 pixels";
}

/// The message to the engine has space for 256 tiles. In two columns, these are rows 0 to 127.
TEST(Av1Decoder, RefusesPicturesWithMoreThan256Tiles) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    EXPECT_EQ(stream.SendTiles(std::array{HostAv1Tile{.bytes = 7, .row = 127, .column = 1}}), Status::Ok);
    EXPECT_EQ(stream.SendTiles(std::array{HostAv1Tile{.bytes = 7, .row = 128}}), Status::Failed);
}

/// The record still has the tiles of the last picture. Without the check, the engine would decode a missing
/// tile from the place of the last picture's tile.
TEST(Av1Decoder, SendsMissingTilesWithSizeZero) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    const HostAv1Tile second[] = {{.bytes = 30, .column = 1}};
    ASSERT_EQ(stream.SendTiles(second), Status::Ok);
    ASSERT_EQ(stream.End(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kFirstTileBytes), 0u);
    EXPECT_EQ(ReadU32(stream.Record(), kSecondTileBytes), 30u);
}

TEST(Av1Decoder, RefusesInvalidPictureParameters) {
    struct Case {
        const char* name;
        std::function<void(HostAv1Parameters&)> change;
        size_t bytes = sizeof(HostAv1Parameters);
    };
    // Parameters have 912 bytes. The decoder was created for pictures of 640 x 360.
    const Case cases[] = {
        {"short parameters", [](auto&) {}, 911},
        {"long parameters", [](auto&) {}, 913},
        {"a picture without rows", [](auto& host) { host.height = 0; }},
        {"a picture wider than its references", [](auto& host) { host.width = 641; }},
        {"an unknown bit depth", [](auto& host) { host.bitDepth = 200; }},
    };
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    for (const Case& test : cases) {
        HostAv1Parameters changed = stream.parameters;
        test.change(changed);
        Bytes bytes(913);
        std::memcpy(bytes.data(), &changed, sizeof changed);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        const auto parameters = std::span(bytes).first(test.bytes);
        EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, parameters), Status::Failed) << test.name;
        EXPECT_EQ(stream.End(), DecoderBase::kPictureIncomplete) << test.name;
        EXPECT_EQ(stream.Send(SurfaceFormat::BitStreamData, stream.bitstream), Status::Failed) << "no tiles";
    }
    EXPECT_EQ(stream.Decode(), Status::Ok);

    Stream older(DecodeFeatures{});
    ASSERT_EQ(older.decoder.Init(), Status::Ok);
    EXPECT_EQ(older.Decode(), Status::Failed) << "its messages have no place for the record";
}

/// The record has two flags for the depth of the coded picture (bytes 0 and 1) and two for a conversion to
/// eight bits (bytes 2 and 3). Converted pictures have byte 1 set, too.
TEST(Av1Decoder, PassesTheTargetsBitDepthToTheGpu) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), 0u) << "eight bits need no flags";
    stream.parameters.bitDepth = 10;
    stream.MakeTarget(640, 360, SurfaceFormat::P010);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), 0x0101u) << "ten bits are kept";
    stream.MakeTarget(640, 360, SurfaceFormat::NV12);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kOutputDepth), 0x01010100u) << "ten bits are converted to eight";
}

/// A report with another picture's number shows that the engine has lost track of the stream.
TEST(Av1Decoder, ReturnsStatusReportsOnlyForTheDecodedPicture) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.picture = 5;
    stream.parameters.feedbackNumber = 0x12345678;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    // The engine reports on this picture: status 2, and 60 damaged blocks.
    const uint32_t answer[] = {0x12345678, 2, 60};
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[kReport], answer, sizeof answer);
    // Offsets in the application's entry for a picture. There is space for two entries.
    constexpr size_t kNumber = 0, kPictureIndex = 37, kStatusAndBlocks = 40, kEntryBytes = 45;
    Bytes reports(2 * kEntryBytes);
    ASSERT_EQ(stream.decoder.ReadStatus(reports), Status::Ok);
    EXPECT_EQ(ReadU32(reports, kNumber), 0x12345678u);
    EXPECT_EQ(ReadU8(reports, kPictureIndex), 5u);
    EXPECT_EQ(ReadU32(reports, kStatusAndBlocks), 0x3C0002FFu)
        << "60 blocks, status 2, and 255 for all buffers";
    EXPECT_EQ(ReadU32(reports, kEntryBytes), 0u) << "there is no second picture";

    ASSERT_EQ(stream.Decode(), Status::Ok);
    // The next report has the number of a picture that was never sent.
    const uint32_t another[] = {0x12355678, 0, 60};
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[kReport], another, sizeof another);
    ASSERT_EQ(stream.decoder.ReadStatus(reports), Status::Ok);
    EXPECT_EQ(ReadU32(reports, kNumber), 0u) << "the report is about another picture";
    EXPECT_TRUE(stream.decoder.NeedsReset());
}

/// The pictures have film grain, whose patterns the decoder calculates for each picture.
TEST(Av1Decoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.filmGrain.control.apply = 1;
    stream.parameters.filmGrain.lumaPointCount = 1;
    const auto step = [&] { ASSERT_EQ(stream.Decode(), Status::Ok); };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

/// The engine's work buffer begins with four records of default probabilities, one for each range of
/// quantiser indices.
TEST(Av1Decoder, WritesDefaultProbabilitiesToTheGpusWorkBuffer) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const sim::ByteView memory = stream.Look(DecodeBuffer::Work);
    ASSERT_GE(memory.size(), 36'411'904u) << "the engine needs so many bytes";
    // Some tables of the first record: offset in bytes, and the first probability of the syntax element.
    constexpr std::pair<size_t, uint32_t> kSome[] = {
        {0, 919},        // all_zero
        {390, 15807},    // eob_extra, which has a gap after every nine contexts
        {444, 0},        // such a gap
        {522, 13699},    // eob_extra of the next nine contexts
        {1710, 16768},   // dc_sign
        {1746, 8733},    // new_mv
        {3084, 2237},    // use_intrabc
        {3090, 16384},   // flags of motion vectors
        {3258, 16384},   // the same for intra block copy
        {10656, 28672},  // mv_joint
        {10726, 28672},  // the same for intra block copy
        {12918, 28672},  // segment_id
        {12930, 4096},   // its seventh and last probability
        {12932, 0},      // which is followed by 0
        {13600, 32375},  // eob_pt_1024
        {13696, 4096},   // mv_class
        {13904, 17180},  // intra_frame_y_mode
        {22190, 18030},  // cfl_alpha_u and cfl_alpha_v, the last of their six contexts
        {22218, 108},    // the last probability of all
        {22224, 0},      // after the tables
    };
    for (const auto& [offset, value] : kSome) EXPECT_EQ(ReadU16(memory, offset), value) << offset;
    // The records differ only in the tables for coefficients, which come before those for modes.
    constexpr size_t kRecord = kAv1ProbabilityRecordBytes, kModes = 13'696;
    const auto modes = memory.subspan(kModes, kRecord - kModes);
    EXPECT_TRUE(std::ranges::equal(modes, memory.subspan(3 * kRecord + kModes, kRecord - kModes)));
    EXPECT_NE(ReadU16(memory, 3 * kRecord), ReadU16(memory, 0));
    EXPECT_EQ(ReadU32(memory, 4 * kRecord), 0u) << "after the last record";
}

}  // namespace
}  // namespace mmd::av1_decoder_test
