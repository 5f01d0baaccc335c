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

/// Marks GPUs with the newer of two engines for H.264.
constexpr uint32_t kNewEngine = CodecSet(CodecFlag::NewH264Engine);

/// The offset of the size of the memory for references in the message that opens a stream.
constexpr size_t kReferenceBytes = 40;
// Offsets in the engine's H.264 record, in bytes.
constexpr size_t kProfile = 0, kLevel = 4, kSequenceFlags = 8, kMaxReferences = 22, kScalingLists = 36;
constexpr size_t kViewCount = 976, kCurrentView = 984, kAfterTheViews = 1116;

/// Two slices, only the first of which has a start code.
struct Slices {
    Bytes bitstream{std::byte{0}, std::byte{0}, std::byte{1}, std::byte{0x65}, std::byte{7},
                    std::byte{9}, std::byte{0}, std::byte{1}, std::byte{8}};
    std::array<HostShortSlice, 2> control{{{.location = 0, .bytes = 5}, {.location = 5, .bytes = 4}}};
};

/// An H.264 decoder with its application. The pictures have the decoder's size until a test changes that.
/// `tellsViews` says how a stream of several views describes them: in the parameters (`Stereo`), or in a
/// buffer of its own (`Private`). `description` is that of the host.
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
    /// Decodes a picture. Returns the first failure.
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

/// The level is the one that the application names, but at most 4.1 in mode 0. If it names none, the level is
/// 3.0 up to 1620 macroblocks (720 x 576). Above that, it is 5.1 in mode 2, and 4.1 in the others.
TEST(H264Decoder, PassesProfileAndLevelToTheGpu) {
    using Options = HostH264Parameters::Options;
    // Without `hasProfile`, the application names neither profile nor level.
    constexpr Options kAll{.forPicture = 2, .forEngine = 1, .hasProfile = 1};
    struct Case {
        uint32_t level51Mode;  ///< when level 5.1 is used: 0 never, 1 if the application says so, 2 for large
                               ///< pictures
        uint32_t width, height;
        Options options;                 ///< how the application names the profile
        uint32_t profile, level, flags;  ///< expected in the engine's record
    };
    const Case cases[] = {
        // The flags are 0x04 for frame_mbs_only_flag, 0x80 for a named profile, and 0x40 for its option.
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
        EXPECT_EQ(ReadU32(record, kProfile), test.profile);
        EXPECT_EQ(ReadU32(record, kLevel), test.level);
        EXPECT_EQ(ReadU32(record, kSequenceFlags), test.flags);
        constexpr size_t kExplicitProfile = 3296;  // offset in the message
        EXPECT_EQ(ReadU8(stream.Look(DecodeBuffer::Message), kExplicitProfile), test.options.hasProfile);
        EXPECT_EQ(stream.submission.engineOption, test.options.hasProfile != 0);
    }
}

/// At first, the decoder doesn't know how many references the stream has, and assumes as many as its level
/// allows: 4 of 1920 x 1088 in level 4.1, or 16 in level 5.1. The engine needs memory for one picture more:
/// 1.5 bytes for each pixel, and 192 for each macroblock, which may be in a separate work buffer. The older
/// engine needs 32 further bytes for each macroblock of the size, and a stereo stream twice the pictures. In
/// the first case, that is at first 5 * (1920 * 1088 * 1.5 + 8160 * 192) + 8160 * 32 = 23'761'920 bytes,
/// and with two references 3 * (1920 * 1088 * 1.5 + 8160 * 192) + 8160 * 32 = 14'361'600.
TEST(H264Decoder, AllocatesLessMemoryForStreamsWithFewReferences) {
    struct Case {
        DecodeCaps::Traits traits;
        Views views;
        uint32_t atFirst, forTwoReferences;  ///< bytes for references
        uint32_t forWork;                    ///< bytes of a separate work buffer for two references; 0: none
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
        const auto getReferenceBytes = [&stream] {
            EXPECT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Ok);
            return ReadU32(stream.Look(DecodeBuffer::Message), kReferenceBytes);
        };
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        EXPECT_EQ(getReferenceBytes(), test.atFirst);
        stream.parameters.referenceFrames = 2;
        ASSERT_EQ(stream.Decode(), Status::Ok);
        const VideoSurface* const work = stream.submission[DecodeBuffer::Work];
        EXPECT_EQ(work != nullptr, test.forWork != 0);
        if (work) {
            EXPECT_GE(stream.Look(DecodeBuffer::Work).size(), test.forWork);
        }
        EXPECT_EQ(getReferenceBytes(), test.forTwoReferences);
    }
}

/// Level 5.1 needs memory for more references. If there is too little, the decoder for the older engine
/// continues with level 4.1. That for the newer engine fails, until it gets the memory for level 5.1.
TEST(H264Decoder, FallsBackToLevel41OnOlderGpusWhenMemoryIsShort) {
    for (const uint32_t codecs : {/*the older engine*/ 0u, kNewEngine}) {
        Stream stream({.codecs = codecs});
        int nth = 0;
        // Each time, a later allocation fails, until the decoder finds enough memory.
        do {
            stream.bed.faults.FailAllocation(++nth);  // of GPU memory
        } while (stream.decoder.Init() != Status::Ok);
        stream.bed.faults.FailAllocation(0);  // no more failures
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_EQ(ReadU32(stream.Record(), kLevel), codecs == 0 ? 41u : 51u);
    }
}

TEST(H264Decoder, LimitsReferencesWhenASettingForbidsMoreMemory) {
    Stream stream({.codecs = kNewEngine}, Views::None, 1920, 1088,
                  {.settings = {{"HWWim_DisableMemSizeChange", "1"}}});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.referenceFrames = 9;  // the decoder has memory for 4 of 1920 x 1088, as in level 4.1
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stream.Record(), kLevel), 41u) << "level 5.1 needs more memory";
    EXPECT_EQ(ReadU8(stream.Record(), kMaxReferences), 4u) << "there is no memory for more references";
}

/// The engine has memory for a certain number of references of a certain size. A reset adjusts it.
TEST(H264Decoder, NeedsAResetWhenSizeOrReferenceCountChange) {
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
        {"field pictures in frames of the last size",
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
    EXPECT_EQ(MessageView::Open(message)->Height(), 192u) << "the frame's height, not the field's";
}

/// Interlaced frames are padded to a multiple of 32 rows: 816 become 832. Not every application includes this
/// padding in the size of the decoder that it creates.
TEST(H264Decoder, AcceptsInterlacedFramesPaddedToMultiplesOf32Rows) {
    Stream stream({.codecs = kNewEngine}, Views::None, 1920, 816);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.SetSize(1920, 832);
    stream.parameters.flags.frameMbsOnly = 0;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(MessageView::Open(stream.Look(DecodeBuffer::Message))->Height(), 832u);
}

/// The engine finds slices by start codes (0, 0, 1), which applications may leave out. Parts of a slice that
/// don't contain its beginning get none, nor do slices of up to three bytes.
TEST(H264Decoder, InsertsMissingStartCodesBeforeSlices) {
    struct Case {
        std::initializer_list<int> slice, expected;  ///< bytes from the application, and for the engine
        HostShortSlice::Chopping chopping = HostShortSlice::kWhole;
    };
    const Case cases[] = {
        {{0, 0, 1, 0x65, 7}, {0, 0, 1, 0x65, 7}},     // has a start code
        {{0, 0, 0, 1, 0x65}, {0, 0, 0, 1, 0x65}},     // has one with a further zero
        {{0, 1, 0x65, 7}, {0, 0, 1, 0, 1, 0x65, 7}},  // a single zero isn't enough
        {{0x65, 0, 0, 1}, {0, 0, 1, 0x65, 0, 0, 1}},  // has one only at its end
        {{0, 0, 0, 1}, {0, 0, 0, 1}},                 // nothing but a start code
        {{0, 0, 0, 0}, {0, 0, 1, 0, 0, 0, 0}},        // nothing but zeros
        {{0x65, 7, 8}, {0x65, 7, 8}},                 // too short
        {{0x65, 7, 8, 9}, {0, 0, 1, 0x65, 7, 8, 9}, HostShortSlice::kStart},
        {{0x65, 7, 8, 9}, {0x65, 7, 8, 9}, HostShortSlice::kMiddle},
        {{0x65, 7, 8, 9}, {0x65, 7, 8, 9}, HostShortSlice::kEnd},
    };
    Stream stream({.codecs = kNewEngine}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    for (const Case& test : cases) {
        // Compare the first bytes, more than any slice has: the engine's buffer is padded with zeros.
        constexpr size_t kCompared = 16;
        const Bytes slice = ToBytes(test.slice);
        Bytes expected = ToBytes(test.expected);
        expected.resize(kCompared);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(), Status::Ok);
        ASSERT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, BytesOf(stream.matrices)), Status::Ok);
        const HostShortSlice control{
            .location = 0, .bytes = static_cast<uint32_t>(slice.size()), .chopping = test.chopping};
        ASSERT_EQ(stream.SendBitstream(slice, BytesOf(control)), Status::Ok);
        ASSERT_EQ(stream.End(), Status::Ok);
        Bytes sent = stream.Look(DecodeBuffer::Bitstream);
        sent.resize(kCompared);
        EXPECT_EQ(sent, expected);
    }
}

/// Recordings that lose next to nothing have pictures as large as without compression.
TEST(H264Decoder, AcceptsPicturesThatAreHardlyCompressed) {
    for (const uint32_t engine : {0u, kNewEngine}) {
        constexpr uint32_t kWidth = 1920, kHeight = 1088;
        Stream stream({.codecs = engine}, Views::None, kWidth, kHeight);
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(), Status::Ok);
        const Bytes slice(kWidth * kHeight * 3 / 2);
        const HostShortSlice control{.bytes = static_cast<uint32_t>(slice.size())};
        EXPECT_EQ(stream.SendBitstream(slice, BytesOf(control)), Status::Ok) << (engine ? "new" : "old");
    }
}

TEST(H264Decoder, RefusesPicturesWithInvalidBuffers) {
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
        stream.parameters.profile.index = 3;  // a profile with views
        return stream.SendParameters();
    };
    // Parameters have 1040 bytes, matrices 224, and descriptions of views 140.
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
        {"a kind of buffer for other codecs", Views::Private,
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
        // A correct bitstream doesn't make up for the refused buffer.
        EXPECT_EQ(stream.SendBitstream(), Status::Ok);
        EXPECT_EQ(stream.End(), DecoderBase::kPictureIncomplete) << test.name;
    }
}

TEST(H264Decoder, DescribesStereoViewsToTheGpu) {
    // The views are described in the picture's parameters.
    Stream stereo({.codecs = kNewEngine}, Views::Stereo, 320, 192);
    ASSERT_EQ(stereo.decoder.Init(), Status::Ok);
    stereo.views->currentView = 1;
    stereo.parameters.options.hasProfile = 1;
    stereo.parameters.profile.index = 3;  // a profile with views
    ASSERT_EQ(stereo.Decode(), Status::Ok);
    EXPECT_EQ(ReadU32(stereo.Record(), kProfile), 4u) << "the engine's number for a profile with views";
    EXPECT_EQ(ReadU32(stereo.Record(), kViewCount), 2u);
    EXPECT_EQ(ReadU32(stereo.Record(), kCurrentView), 0x10001u) << "view 1, in both halves of the value";

    // The application passes a complete description once, which holds for all pictures after it.
    Stream given({.codecs = kNewEngine}, Views::Private, 320, 192);
    ASSERT_EQ(given.decoder.Init(), Status::Ok);
    // It has 140 bytes; the ten further ones must be ignored.
    ASSERT_EQ(given.Send(SurfaceFormat::MacroBlockData, Bytes(150, std::byte{0x5A})), Status::Ok);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(given.Decode(), Status::Ok);
        const Bytes record = given.Record();
        EXPECT_THAT(std::span(record).subspan(kViewCount, 140), Each(std::byte{0x5A}));
        EXPECT_EQ(ReadU32(record, kAfterTheViews), 0u) << "the further bytes were written, too";
    }
}

/// The scaler's coefficients depend on the sizes of the coded and the scaled picture.
TEST(H264Decoder, SendsScalingListsAndScalerCoefficientsToNewerGpus) {
    Stream stream({.features = {ItemMessage, ScalerTable}, .codecs = kNewEngine}, Views::None, 640, 368);
    std::ranges::fill(stream.matrices.lists4x4[0], uint8_t{20});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    const Bytes record = stream.Record();
    Bytes lists = stream.Look(DecodeBuffer::Matrices);
    constexpr size_t kScalingListBytes = 224;  // six lists of 4 x 4, and two of 8 x 8
    lists.resize(kScalingListBytes);
    EXPECT_EQ(ReadU8(lists, 0), 20u);
    EXPECT_EQ(lists, Bytes(&record[kScalingLists], &record[kScalingLists + kScalingListBytes]))
        << "the record has the same lists";
    EXPECT_FALSE(stream.submission[DecodeBuffer::ScalerCoefficients]);

    // From here on, the engine scales pictures of 640 x 368 down to half their width.
    EXPECT_EQ(stream.decoder.PrepareScaler(641, 184), Status::NotSupported) << "wider than the picture";
    EXPECT_EQ(stream.decoder.PrepareScaler(320, 368), Status::Ok) << "the height may stay";
    stream.decoder.SetScaledOutput(320, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_FALSE(stream.submission[DecodeBuffer::Target]) << "the engine must not write the unscaled picture";
    // Fails if the engine didn't get the coefficients for pictures of the size `from`.
    const auto expectFilters = [&stream](ScalerCoefficients::Size from) {
        ScalerCoefficients filters;
        ASSERT_EQ(filters.Build(from, {320, 368}), Status::Ok);
        Bytes sent = stream.Look(DecodeBuffer::ScalerCoefficients);
        sent.resize(filters.Bytes().size());
        EXPECT_TRUE(std::ranges::equal(sent, filters.Bytes()));
    };
    expectFilters({640, 368});
    // Smaller pictures of the stream are scaled to the same output, with other filters.
    stream.SetSize(480, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    expectFilters({480, 368});
    stream.SetSize(160, 368);
    ASSERT_EQ(stream.Decode(), Status::Ok);
    expectFilters({320, 368});  // narrower pictures aren't scaled horizontally
    // The target has 368 rows, or 384 with padding, which are both too few for an output of 402.
    stream.decoder.SetScaledOutput(320, 402);
    EXPECT_EQ(stream.Decode(), Status::Failed) << "higher than the target";

    // The older engine for H.264 can't scale, and gets the scaling lists only in its record.
    Stream older({.features = {ScalerTable}}, Views::None, 640, 368);
    ASSERT_EQ(older.decoder.Init(), Status::Ok);
    EXPECT_EQ(older.decoder.PrepareScaler(320, 184), Status::NotSupported);
    ASSERT_EQ(older.Decode(), Status::Ok);
    EXPECT_FALSE(older.submission[DecodeBuffer::Matrices]);
}

/// With an explicit profile, the engine manages the references itself in one piece of memory.
TEST(H264Decoder, StoresReferencesInSeparateSurfacesUnlessTheProfileIsExplicit) {
    Stream stream({.features = {ItemMessage, ArrayOfTextures}, .codecs = kNewEngine}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.picture = {.index = 0, .mark = 0};
    ASSERT_EQ(stream.Decode(), Status::Ok);
    VideoSurface* const first = stream.submission.internalTargets[0];
    stream.parameters.picture = {.index = 1, .mark = 0};
    stream.parameters.references[3] = {.index = 0, .mark = 0};  // any entry of the list would do
    ASSERT_EQ(stream.Decode(), Status::Ok);
    EXPECT_EQ(stream.submission.internalTargets[1], first) << "after the surface of the picture itself";
    EXPECT_FALSE(stream.submission[DecodeBuffer::Reference]);

    // With an explicit profile, and then without one again.
    for (const uint8_t hasProfile : {1, 0}) {
        stream.parameters.options.hasProfile = hasProfile;
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_EQ(stream.submission[DecodeBuffer::Reference] != nullptr, hasProfile != 0);
        EXPECT_EQ(stream.submission.internalTargets[0] == nullptr, hasProfile != 0);
    }
}

TEST(H264Decoder, ReturnsStatusReportsOfDecodedPictures) {
    Stream stream({}, Views::None, 320, 192);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    stream.parameters.feedbackNumber = 0x12345;
    stream.parameters.picture = {.index = 3, .mark = 1};
    stream.parameters.flags.fieldPicture = 1;
    ASSERT_EQ(stream.Decode(), Status::Ok);
    // What the engine reports: the picture's number, status 2, and 60 damaged blocks.
    const uint32_t answer[] = {0x12345, 2, 60};
    constexpr size_t kReport = 4;  // offset in the feedback buffer
    std::memcpy(&stream.dx9.View(Stream::HandleOf(*stream.submission[DecodeBuffer::Feedback])).bytes[kReport],
                answer, sizeof answer);
    std::array<uint32_t, 3> report{};
    ASSERT_EQ(stream.decoder.ReadStatus(std::as_writable_bytes(std::span(report))), Status::Ok);
    // The bytes of the second value, from the lowest on: the surface's index and mark (0x83), 1 for a field,
    // 1 for a decoded picture, and 0xFF, as the report is about all of its buffers.
    EXPECT_THAT(report, ElementsAre(0x12345, 0xFF010183, 60 << 16 | 2));
}

TEST(H264Decoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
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
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

}  // namespace
}  // namespace mmd::h264_decoder_test
