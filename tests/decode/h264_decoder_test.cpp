#include "decode/codecs/h264_decoder.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "simulator/gpu/engines/message_view.h"
#include "support/failing_heap.h"

namespace mmd::h264_decoder_test {
namespace {

using enum DecodeFeature;
using sim::MessageView;
using sim::ReadU32;
using sim::ReadU8;
using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<std::byte>;
using Views = H264Decoder::Views;

constexpr uint32_t kNewEngine = CodecSet(CodecFlag::NewH264Engine);

/// Two slices, only the first of which has a start code.
struct Slices {
    Bytes bitstream{std::byte{0}, std::byte{0}, std::byte{1}, std::byte{0x65}, std::byte{7},
                    std::byte{9}, std::byte{0}, std::byte{1}, std::byte{8}};
    std::array<HostShortSlice, 2> control{{{.location = 0, .bytes = 5}, {.location = 5, .bytes = 4}}};
};

/// A stream with its application, whose pictures have the decoder's size until a test changes that.
struct Stream : DecoderStream<H264Decoder> {
    explicit Stream(const DecodeCaps::Traits& traits = {.codecs = kNewEngine}, Views tellsViews = Views::None,
                    uint32_t width = 1920, uint32_t height = 1088,
                    const sim::HostDescription& description = {})
        : DecoderStream(traits, {.numInputBuffers = 3}, description, tellsViews, width, height) {
        MakeTarget(width, height, SurfaceFormat::NV12);
        SetSize(width, height);
        parameters.referenceFrames = 4;
        parameters.flags.frameMbsOnly = 1;
        if (tellsViews == Views::Stereo) views = HostH264Views{.viewsMinus1 = 1};
    }

    void SetSize(uint32_t width, uint32_t height) {
        parameters.widthInMbsMinus1 = static_cast<uint16_t>(width / 16 - 1);
        parameters.heightInMbsMinus1 = static_cast<uint16_t>(height / 16 - 1);
    }
    Status SendParameters() { return Send(SurfaceFormat::PictureParamsData, ParameterBytes()); }
    Bytes ParameterBytes() const {
        constexpr size_t kViews = offsetof(HostH264Parameters, sliceGroupMap);
        Bytes bytes(views ? kViews + sizeof *views : sizeof parameters);
        std::memcpy(bytes.data(), &parameters, sizeof parameters);
        if (views) std::memcpy(&bytes[kViews], &*views, sizeof *views);
        return bytes;
    }
    Status SendBitstream(const Bytes& bitstream, const Bytes& control) {
        const HostBuffer buffers[] = {{SurfaceFormat::BitStreamData, bitstream},
                                      {SurfaceFormat::SliceControlData, control}};
        return decoder.ExecuteBuffers(buffers);
    }
    Status SendBitstream() {
        const Slices slices;
        return SendBitstream(slices.bitstream, BytesOf(slices.control));
    }
    /// Ends a picture, with a reset if the decoder needs one, as the session does.
    Status End() {
        if (decoder.NeedsReset()) {
            const Status status = decoder.Reconfigure();
            if (status != Status::Ok) return status;
        }
        return DecoderStream::End();
    }
    Status Decode() {
        const std::function<Status()> steps[] = {
            [&] { return decoder.BeginPicture(); }, [&] { return SendParameters(); },
            [&] { return Send(SurfaceFormat::InverseQuantizationData, BytesOf(matrices)); },
            [&] { return SendBitstream(); }, [&] { return End(); }};
        for (const auto& step : steps) {
            if (const Status status = step(); status != Status::Ok) return status;
        }
        return Status::Ok;
    }

    Bytes Look(DecodeBuffer buffer) {
        const std::span bytes = DecoderStream::Look(buffer);
        return {bytes.begin(), bytes.end()};
    }
    /// The codec's record in the last message to the engine.
    Bytes Record() {
        const sim::ByteView record = DecoderStream::Record();
        return {record.begin(), record.end()};
    }

    HostH264Parameters parameters;
    std::optional<HostH264Views> views;
    HostH264Matrices matrices;
};

TEST(H264Decoder, TellsProfileAndLevel) {
    using Options = HostH264Parameters::Options;
    constexpr Options kAll{.forPicture = 2, .forEngine = 1, .hasProfile = 1};
    struct Case {
        uint32_t level51Mode, width, height;
        Options options;
        uint32_t profile, level, flags;
    };
    const Case cases[] = {
        {1, 1920, 1088, {}, 0, 41, 0x04},
        {2, 1920, 1088, {}, 0, 51, 0x04},
        {2, 720, 576, {}, 0, 30, 0x04},
        {0, 720, 592, {}, 0, 41, 0x04},
        {0, 720, 576, kAll, 1, 41, 0xC4},
        {1, 720, 576, kAll, 1, 50, 0xC4},
        {1, 720, 576, {.forEngine = 1}, 0, 30, 0x04},
    };
    for (const Case& test : cases) {
        Stream stream({.codecs = kNewEngine, .h264Level51Mode = test.level51Mode}, Views::None, test.width,
                      test.height);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        stream.parameters.options = test.options;
        stream.parameters.profile = {.level = 50, .index = 1};
        ASSERT_EQ(stream.Decode(), Status::Ok);
        const Bytes record = stream.Record();
        EXPECT_EQ(ReadU32(record, 0), test.profile);
        EXPECT_EQ(ReadU32(record, 4), test.level);
        EXPECT_EQ(ReadU32(record, 8), test.flags);
        EXPECT_EQ(ReadU8(stream.Look(DecodeBuffer::Message), 3296), test.options.hasProfile);
        EXPECT_EQ(stream.submission.engineOption, test.options.hasProfile != 0);
    }
}

TEST(H264Decoder, AsksForTheEnginesMemory) {
    struct Case {
        DecodeCaps::Traits traits;
        Views views;
        uint32_t atFirst, forTwoReferences, forWork;
    };
    const Case cases[] = {
        {{.h264Level51Mode = 0}, Views::None, 23'761'920, 14'361'600, 0},
        {{.h264Level51Mode = 0}, Views::Stereo, 47'262'720, 28'462'080, 0},
        {{.h264Level51Mode = 2}, Views::None, 80'163'840, 14'361'600, 0},
        {{.codecs = kNewEngine, .h264Level51Mode = 0}, Views::None, 23'500'800, 14'100'480, 0},
        {{.features = {SeparateWorkBuffer}, .codecs = kNewEngine, .h264Level51Mode = 0},
         Views::None,
         15'667'200,
         9'400'320,
         4'700'160},
        {{.features = {SeparateWorkBuffer}, .codecs = kNewEngine, .h264Level51Mode = 0},
         Views::Private,
         31'334'400,
         18'800'640,
         9'400'320},
    };
    for (const Case& test : cases) {
        Stream stream(test.traits, test.views);
        const auto tellEngine = [&stream] {
            EXPECT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Ok);
            return ReadU32(stream.Look(DecodeBuffer::Message), 40);
        };
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        EXPECT_EQ(tellEngine(), test.atFirst);
        stream.parameters.referenceFrames = 2;
        ASSERT_EQ(stream.Decode(), Status::Ok);
        const VideoSurface* const work = stream.submission[DecodeBuffer::Work];
        EXPECT_EQ(work != nullptr, test.forWork != 0);
        if (work) {
            EXPECT_GE(stream.Look(DecodeBuffer::Work).size(), test.forWork);
        }
        EXPECT_EQ(tellEngine(), test.forTwoReferences);
    }
}

TEST(H264Decoder, MakesDoWithLessMemory) {
    for (const uint32_t codecs : {0u, kNewEngine}) {
        Stream stream({.codecs = codecs});
        int nth = 0;
        do {
            stream.bed.faults.FailAllocation(++nth);
        } while (stream.decoder.Init() != Status::Ok);
        stream.bed.faults.FailAllocation(0);
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_EQ(ReadU32(stream.Record(), 4), codecs == 0 ? 41u : 51u) << "only the older engine does";
    }
}

TEST(H264Decoder, KeepsItsMemoryWhenTold) {
    Stream stream({.codecs = kNewEngine}, Views::None, 1920, 1088,
                  {.settings = {{"HWWim_DisableMemSizeChange", "1"}}});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.referenceFrames = 9;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), 4), 41u);
    EXPECT_EQ(ReadU8(stream.Record(), 22), 4u) << "there is no room for more references";
}

TEST(H264Decoder, WantsAResetWhenTheStreamChanges) {
    Stream stream({.codecs = kNewEngine}, Views::None, 640, 368);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    struct Case {
        const char* name;
        std::function<void()> change;
        bool needsReset;
    };
    const Case cases[] = {
        {"the first picture", [] {}, true},
        {"no change", [] {}, false},
        {"more references", [&] { stream.parameters.referenceFrames = 5; }, true},
        {"another size", [&] { stream.SetSize(320, 192); }, true},
        {"fields of the same size",
         [&] {
             stream.SetSize(320, 96);
             stream.parameters.flags.frameMbsOnly = 0;
         },
         false},
    };
    for (const Case& test : cases) {
        test.change();
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(), Status::Ok);
        EXPECT_EQ(stream.decoder.NeedsReset(), test.needsReset) << test.name;
        ASSERT_EQ(stream.Decode(), Status::Ok);
    }
    const Bytes message = stream.Look(DecodeBuffer::Message);
    EXPECT_EQ(MessageView::Open(message)->Height(), 192u) << "of the frame";
}

/// Interlaced frames are padded to a multiple of 32 rows, which not every application includes in the
/// decoder's size.
TEST(H264Decoder, TakesWideInterlacedFramesForWhole) {
    Stream stream({.codecs = kNewEngine}, Views::None, 1920, 816);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.SetSize(1920, 832);
    stream.parameters.flags.frameMbsOnly = 0;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(MessageView::Open(stream.Look(DecodeBuffer::Message))->Height(), 832u);
}

TEST(H264Decoder, PutsStartCodesBeforeSlices) {
    struct Case {
        std::initializer_list<int> slice, expected;
        HostShortSlice::Chopping chopping = HostShortSlice::kWhole;
    };
    const Case cases[] = {
        {{0, 0, 1, 0x65, 7}, {0, 0, 1, 0x65, 7}},
        {{0, 0, 0, 1, 0x65}, {0, 0, 0, 1, 0x65}},
        {{0, 1, 0x65, 7}, {0, 0, 1, 0, 1, 0x65, 7}},
        {{0x65, 0, 0, 1}, {0, 0, 1, 0x65, 0, 0, 1}},
        {{0, 0, 0, 1}, {0, 0, 0, 1}},
        {{0, 0, 0, 0}, {0, 0, 1, 0, 0, 0, 0}},
        {{0x65, 7, 8}, {0x65, 7, 8}},
        {{0x65, 7, 8, 9}, {0, 0, 1, 0x65, 7, 8, 9}, HostShortSlice::kStart},
        {{0x65, 7, 8, 9}, {0x65, 7, 8, 9}, HostShortSlice::kMiddle},
        {{0x65, 7, 8, 9}, {0x65, 7, 8, 9}, HostShortSlice::kEnd},
    };
    Stream stream({.codecs = kNewEngine}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    for (const Case& test : cases) {
        const Bytes slice = ToBytes(test.slice);
        Bytes expected = ToBytes(test.expected);
        expected.resize(16);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(), Status::Ok);
        ASSERT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, BytesOf(stream.matrices)), Status::Ok);
        const HostShortSlice control{
            .location = 0, .bytes = static_cast<uint32_t>(slice.size()), .chopping = test.chopping};
        ASSERT_EQ(stream.SendBitstream(slice, BytesOf(control)), Status::Ok);
        ASSERT_EQ(stream.End(), Status::Ok);
        Bytes sent = stream.Look(DecodeBuffer::Bitstream);
        sent.resize(16);
        EXPECT_EQ(sent, expected);
    }
}

/// An invalid buffer, and the picture that fails because of it.
TEST(H264Decoder, RefusesWhatItCannotUse) {
    struct Case {
        const char* name;
        Views views;
        std::function<Status(Stream&)> send;
    };
    const auto withSize = [](size_t size) {
        return [size](Stream& stream) { return stream.Send(SurfaceFormat::PictureParamsData, Bytes(size)); };
    };
    const auto withProfile = [](Stream& stream) {
        stream.parameters.options.hasProfile = 1;
        stream.parameters.profile.index = 3;
        return stream.SendParameters();
    };
    const Case cases[] = {
        {"short parameters", Views::None, withSize(1039)},
        {"long parameters", Views::None, withSize(1041)},
        {"parameters without views", Views::Stereo, withSize(1040)},
        {"a profile for views", Views::None, withProfile},
        {"a view that doesn't exist", Views::Stereo,
         [](Stream& stream) {
             stream.views->currentView = 2;
             return stream.SendParameters();
         }},
        {"short matrices", Views::None,
         [](Stream& stream) { return stream.Send(SurfaceFormat::InverseQuantizationData, Bytes(223)); }},
        {"views in a stream without", Views::None,
         [](Stream& stream) { return stream.Send(SurfaceFormat::MacroBlockData, Bytes(140)); }},
        {"short views", Views::Private,
         [](Stream& stream) { return stream.Send(SurfaceFormat::MacroBlockData, Bytes(139)); }},
        {"another kind", Views::Private,
         [](Stream& stream) { return stream.Send(SurfaceFormat::ResidualDifferenceData, Bytes(140)); }},
        {"a slice outside the bitstream", Views::None,
         [](Stream& stream) {
             const HostShortSlice slice{.location = 0xFFFFFFFE, .bytes = 4};
             return stream.SendBitstream(Bytes(10), BytesOf(slice));
         }},
    };
    for (const Case& test : cases) {
        Stream stream({.codecs = kNewEngine}, test.views, 320, 192);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        EXPECT_EQ(test.send(stream), Status::Failed) << test.name;
        EXPECT_EQ(stream.SendBitstream(), Status::Ok);
        EXPECT_EQ(stream.End(), DecoderBase::kPictureIncomplete) << test.name;
    }
}

TEST(H264Decoder, KeepsWhatItKnowsOfViews) {
    Stream stereo({.codecs = kNewEngine}, Views::Stereo, 320, 192);
    ASSERT_EQ(stereo.decoder.Init(), Status::Ok);
    stereo.views->currentView = 1;
    stereo.parameters.options.hasProfile = 1;
    stereo.parameters.profile.index = 3;
    ASSERT_EQ(stereo.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stereo.Record(), 0), 4u) << "a profile with views";
    EXPECT_EQ(ReadU32(stereo.Record(), 976), 2u);
    EXPECT_EQ(ReadU32(stereo.Record(), 984), 0x10001u);

    Stream given({.codecs = kNewEngine}, Views::Private, 320, 192);
    ASSERT_EQ(given.decoder.Init(), Status::Ok);
    ASSERT_EQ(given.Send(SurfaceFormat::MacroBlockData, Bytes(150, std::byte{0x5A})), Status::Ok);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(given.Decode(), Status::Ok);
        const Bytes record = given.Record();
        EXPECT_THAT(std::span(record).subspan(976, 140), Each(std::byte{0x5A}));
        EXPECT_EQ(ReadU32(record, 1116), 0u);
    }
}

TEST(H264Decoder, GivesTheNewEngineListsAndFilters) {
    Stream stream({.features = {ItemMessage, ScalerTable}, .codecs = kNewEngine}, Views::None, 640, 368);
    std::ranges::fill(stream.matrices.lists4x4[0], uint8_t{20});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const Bytes record = stream.Record();
    Bytes lists = stream.Look(DecodeBuffer::Matrices);
    lists.resize(224);
    EXPECT_EQ(ReadU8(lists, 0), 20u);
    EXPECT_EQ(lists, Bytes(&record[36], &record[260]));
    EXPECT_FALSE(stream.submission[DecodeBuffer::ScalerCoefficients]);

    EXPECT_EQ(stream.decoder.PrepareScaler(641, 184), Status::NotSupported);
    EXPECT_EQ(stream.decoder.PrepareScaler(320, 368), Status::Ok) << "one side may stay";
    stream.decoder.SetScaledOutput(320, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_FALSE(stream.submission[DecodeBuffer::Target]) << "there is no room for the whole picture";
    const auto expectFilters = [&stream](ScalerCoefficients::Size from) {
        ScalerCoefficients filters;
        ASSERT_EQ(filters.Build(from, {320, 368}), Status::Ok);
        Bytes sent = stream.Look(DecodeBuffer::ScalerCoefficients);
        sent.resize(filters.Bytes().size());
        EXPECT_TRUE(std::ranges::equal(sent, filters.Bytes()));
    };
    expectFilters({640, 368});
    stream.SetSize(480, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    expectFilters({480, 368});
    stream.SetSize(160, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    expectFilters({320, 368});  // narrower pictures aren't scaled horizontally
    stream.decoder.SetScaledOutput(320, 402);
    EXPECT_EQ(stream.Decode(), Status::Failed) << "higher than the target";

    Stream older({.features = {ScalerTable}}, Views::None, 640, 368);
    ASSERT_EQ(older.decoder.Init(), Status::Ok);
    EXPECT_EQ(older.decoder.PrepareScaler(320, 184), Status::NotSupported);
    ASSERT_EQ(older.Decode(), Status::Ok);
    EXPECT_FALSE(older.submission[DecodeBuffer::Matrices]);
}

TEST(H264Decoder, KeepsReferencesUnlessTheProfileIsNamed) {
    Stream stream({.features = {ItemMessage, ArrayOfTextures}, .codecs = kNewEngine}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.picture = {.index = 0, .mark = 0};
    ASSERT_EQ(stream.Decode(), Status::Ok);
    VideoSurface* const first = stream.submission.internalTargets[0];
    stream.parameters.picture = {.index = 1, .mark = 0};
    stream.parameters.references[3] = {.index = 0, .mark = 0};
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(stream.submission.internalTargets[1], first);
    EXPECT_FALSE(stream.submission[DecodeBuffer::Reference]);

    for (const uint8_t named : {1, 0}) {
        stream.parameters.options.hasProfile = named;
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_EQ(stream.submission[DecodeBuffer::Reference] != nullptr, named != 0);
        EXPECT_EQ(stream.submission.internalTargets[0] == nullptr, named != 0);
    }
}

TEST(H264Decoder, ReportsOnPictures) {
    Stream stream({}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.feedbackNumber = 0x12345;
    stream.parameters.picture = {.index = 3, .mark = 1};
    stream.parameters.flags.fieldPicture = 1;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const uint32_t answer[] = {0x12345, 2, 60};
    std::memcpy(&stream.dx9.View(Stream::HandleOf(*stream.submission[DecodeBuffer::Feedback])).bytes[4],
                answer, sizeof answer);
    std::array<uint32_t, 3> report{};
    ASSERT_EQ(stream.decoder.ReadStatus(std::as_writable_bytes(std::span(report))), Status::Ok);
    EXPECT_THAT(report, ElementsAre(0x12345, 0xFF010183, 60 << 16 | 2));
}

TEST(H264Decoder, AllocatesNothingForASteadyPicture) {
    Stream stream({.codecs = kNewEngine}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const Slices slices;
    const Bytes parameters = stream.ParameterBytes(), matrices = BytesOf(stream.matrices),
                control = BytesOf(slices.control);
    const HostBuffer buffers[] = {{SurfaceFormat::PictureParamsData, parameters},
                                  {SurfaceFormat::InverseQuantizationData, matrices},
                                  {SurfaceFormat::BitStreamData, slices.bitstream},
                                  {SurfaceFormat::SliceControlData, control}};
    const auto step = [&] {
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.decoder.ExecuteBuffers(buffers), Status::Ok);
        ASSERT_EQ(stream.End(), Status::Ok);
    };
    EXPECT_EQ(AllocationsOnceSteady(step), 0u);
}

}  // namespace
}  // namespace mmd::h264_decoder_test
