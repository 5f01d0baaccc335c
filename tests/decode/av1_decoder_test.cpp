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

constexpr size_t kTiles = 1528;

/// A stream with its application, whose pictures have two tiles.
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

TEST(Av1Decoder, FindsTilesOfAllCalls) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    const HostAv1Tile first[] = {{.offset = 5, .bytes = 0, .column = 1}, {.offset = 2, .bytes = 98}};
    const HostAv1Tile second[] = {{.offset = 1, .bytes = 99, .column = 1}};
    ASSERT_EQ(stream.SendTiles(first), Status::Ok);
    ASSERT_EQ(stream.SendTiles(second), Status::Ok);
    ASSERT_EQ(stream.End(), Status::Ok);
    const sim::ByteView record = stream.Record();
    EXPECT_EQ(ReadU32(record, kTiles), 2u);
    EXPECT_EQ(ReadU32(record, kTiles + 4), 98u);
    EXPECT_EQ(ReadU32(record, kTiles + 8), 101u) << "behind what came first";
    EXPECT_EQ(ReadU32(record, kTiles + 12), 99u);
    constexpr size_t kPicture = 40 + 4 * 16;
    const sim::ByteView message = stream.Look(DecodeBuffer::Message);
    EXPECT_EQ(ReadU32(message, kPicture + 164), 320u) << "half the pitch";
}

/// The engine's message has space for 256 tiles.
TEST(Av1Decoder, RefusesMoreTilesThanTheEngineKnows) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    EXPECT_EQ(stream.SendTiles(std::array{HostAv1Tile{.bytes = 7, .row = 127, .column = 1}}), Status::Ok);
    EXPECT_EQ(stream.SendTiles(std::array{HostAv1Tile{.bytes = 7, .row = 128}}), Status::Failed);
}

/// The engine would look for the missing tile where the last picture had it.
TEST(Av1Decoder, LeavesOutATileThatIsLost) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(), Status::Ok);
    const HostAv1Tile second[] = {{.bytes = 30, .column = 1}};
    ASSERT_EQ(stream.SendTiles(second), Status::Ok);
    ASSERT_EQ(stream.End(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kTiles + 4), 0u);
    EXPECT_EQ(ReadU32(stream.Record(), kTiles + 12), 30u);
}

TEST(Av1Decoder, RefusesWhatItCannotUse) {
    struct Case {
        const char* name;
        std::function<void(HostAv1Parameters&)> change;
        size_t bytes = sizeof(HostAv1Parameters);
    };
    const Case cases[] = {
        {"short parameters", [](auto&) {}, 911},
        {"long parameters", [](auto&) {}, 913},
        {"no picture", [](auto& host) { host.height = 0; }},
        {"a picture larger than its references", [](auto& host) { host.width = 641; }},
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

TEST(Av1Decoder, TellsHowTenBitsComeOut) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), 996), 0u);
    stream.parameters.bitDepth = 10;
    stream.MakeTarget(640, 360, SurfaceFormat::P010);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), 996), 0x0101u);
    stream.MakeTarget(640, 360, SurfaceFormat::NV12);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), 996), 0x01010100u);
}

TEST(Av1Decoder, ReportsOnPictures) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.picture = 5;
    stream.parameters.feedbackNumber = 0x12345678;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const uint32_t answer[] = {0x12345678, 2, 60};
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[4], answer, sizeof answer);
    Bytes reports(90);
    ASSERT_EQ(stream.decoder.ReadStatus(reports), Status::Ok);
    EXPECT_EQ(ReadU32(reports, 0), 0x12345678u);
    EXPECT_EQ(ReadU8(reports, 37), 5u);
    EXPECT_EQ(ReadU32(reports, 40), 0x3C0002FFu);
    EXPECT_EQ(ReadU32(reports, 45), 0u) << "there is no second one";

    ASSERT_EQ(stream.Decode(), Status::Ok);
    const uint32_t another[] = {0x12355678, 0, 60};
    std::memcpy(&stream.Look(DecodeBuffer::Feedback)[4], another, sizeof another);
    ASSERT_EQ(stream.decoder.ReadStatus(reports), Status::Ok);
    EXPECT_EQ(ReadU32(reports, 0), 0u) << "a report about another picture";
    EXPECT_TRUE(stream.decoder.NeedsReset());
}

/// Film grain is on, whose patterns are calculated for each picture.
TEST(Av1Decoder, AllocatesNothingForASteadyPicture) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.filmGrain.control.apply = 1;
    stream.parameters.filmGrain.lumaPointCount = 1;
    const auto step = [&] { ASSERT_EQ(stream.Decode(), Status::Ok); };
    EXPECT_EQ(AllocationsOnceSteady(step), 0u);
}

/// The engine reads the default probabilities from this buffer.
TEST(Av1Probabilities, LieWhereTheEngineLooks) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const sim::ByteView memory = stream.Look(DecodeBuffer::Work);
    ASSERT_GE(memory.size(), 36'411'904u);
    constexpr std::pair<size_t, uint32_t> kSome[] = {
        {0, 919},       {390, 15807},   {444, 0},       {522, 13699},  {1710, 16768},
        {1746, 8733},   {3084, 2237},   {3090, 16384},  {3258, 16384}, {10656, 28672},
        {10726, 28672}, {12918, 28672}, {12930, 4096},  {12932, 0},    {13600, 32375},
        {13696, 4096},  {13904, 17180}, {22190, 18030}, {22218, 108},  {22224, 0},
    };
    for (const auto& [offset, value] : kSome) EXPECT_EQ(ReadU16(memory, offset), value) << offset;
    // The records differ only in their coefficient tables.
    constexpr size_t kRecord = kAv1ProbabilityRecordBytes, kModes = 13'696;
    const auto modes = memory.subspan(kModes, kRecord - kModes);
    EXPECT_TRUE(std::ranges::equal(modes, memory.subspan(3 * kRecord + kModes, kRecord - kModes)));
    EXPECT_NE(ReadU16(memory, 3 * kRecord), ReadU16(memory, 0));
    EXPECT_EQ(ReadU32(memory, 4 * kRecord), 0u);
}

}  // namespace
}  // namespace mmd::av1_decoder_test
