#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "mmd/mpeg2_records.h"
#include "mmd/mpeg4_records.h"
#include "mmd/vc1_records.h"
#include "support/failing_heap.h"

namespace mmd::mpeg_decoders_test {
namespace {

using sim::MessageView;
using sim::ReadU32;
using sim::ReadU8;
using Bytes = std::vector<std::byte>;
using Stream = CodecStream;

/// The bitstream of a picture. Its contents don't matter, as the GPU doesn't decode here.
const Bytes kData(100, std::byte{0x5A});

TEST(MpegDecoders, RefusePicturesLargerThanTheirCodecAllows) {
    const DecodeBed bed({});
    // Codec, width and height, and whether there is a decoder for them. The last codec checks the size later.
    const std::tuple<CodecFlag, uint32_t, uint32_t, bool> cases[] = {
        {CodecFlag::Mpeg2, 2048, 2048, true},       {CodecFlag::Mpeg2, 2049, 576, false},
        {CodecFlag::Vc1, 2048, 2048, true},         {CodecFlag::Vc1, 720, 2049, false},
        {CodecFlag::Mpeg4Vendor, 2304, 2304, true}, {CodecFlag::Mpeg4Vendor, 2305, 576, false},
        {CodecFlag::Mpeg4, 2305, 576, true},
    };
    for (const auto& [codec, width, height, isMade] : cases) {
        const auto decoder =
            FindDecoderCreator(codec)(bed.environment, {.width = width, .height = height, .codec = codec});
        EXPECT_EQ(decoder != nullptr, isMade) << width << " x " << height;
    }
}

/// MPEG-2 needs memory for four pictures of 1.5 bytes for each pixel. VC-1 also needs 128 bytes for each of
/// the 45 x 30 macroblocks, 192 for each of their columns, and seven buffers of 768 bytes: 186'816 bytes
/// more. With MPEG-4, the size is fixed: 30 MiB.
TEST(MpegDecoders, AllocateTheReferenceMemoryThatTheirCodecNeeds) {
    for (const auto& [codec, bytes] : {std::pair(CodecFlag::Mpeg2, 2'073'600u),
                                       {CodecFlag::Vc1, 2'260'416u},
                                       {CodecFlag::Mpeg4, 31'457'280u},
                                       {CodecFlag::Mpeg4Vendor, 31'457'280u}}) {
        Stream stream(codec, 720, 480);
        DecodeSubmission submission;
        EXPECT_EQ(stream.decoder->BuildCreateMessage(submission), Status::Ok);
        const auto message = stream.dx9.View(Stream::HandleOf(*submission[DecodeBuffer::Message])).bytes;
        constexpr size_t kReferenceBytes = 40;  // offset in the message that opens a stream
        EXPECT_EQ(ReadU32(message, kReferenceBytes), bytes);
    }
}

TEST(MpegDecoders, DecodeWithoutHeapAllocationsOnceWarmedUp) {
    HostMpeg4Parameters mpeg4;
    mpeg4.width = 64;
    mpeg4.height = 32;
    const Bytes mpeg2 =
        BytesOf(HostMpeg2Parameters{.widthInMacroblocksMinus1 = 3, .heightInMacroblocksMinus1 = 1});
    const Bytes vc1 = BytesOf(HostVc1Parameters{.widthMinus1 = 3, .heightMinus1 = 1});
    const Bytes slice = BytesOf(HostSlice{.bits = 800});
    // Applications send a bitstream, or (`Idct`) three macroblocks that they have parsed.
    const std::vector<HostBuffer> coded{{SurfaceFormat::BitStreamData, kData},
                                        {SurfaceFormat::SliceControlData, slice}};
    std::vector<HostBuffer> parsed{{SurfaceFormat::MacroBlockData, kData, 3},
                                   {SurfaceFormat::ResidualDifferenceData, kData}};
    const std::tuple<CodecFlag, Bytes, std::vector<HostBuffer>> cases[] = {
        {CodecFlag::Mpeg2, mpeg2, coded},
        {CodecFlag::Mpeg4, BytesOf(mpeg4), coded},
        {CodecFlag::Vc1, vc1, coded},
        {CodecFlag::Mpeg2Idct, mpeg2, parsed}};
    for (const auto& [codec, parameters, data] : cases) {
        Stream stream(codec, 64, 32);
        std::vector<HostBuffer> buffers = data;
        buffers.insert(buffers.begin(), {SurfaceFormat::PictureParamsData, parameters});
        const auto step = [&] {
            EXPECT_EQ(stream.decoder->ExecuteBuffers(buffers), Status::Ok);
            EXPECT_EQ(stream.decoder->EndPicture(*stream.target), Status::Ok);
            stream.decoder->WithdrawPicture();
            EXPECT_EQ(stream.decoder->BeginPicture(), Status::Ok);
        };
        // These are more pictures than the 32 that a stream decodes at a time.
        constexpr int kWarmUp = 5, kMeasured = 35;
        EXPECT_EQ(CountAllocationsAfterWarmUp(step, kWarmUp, kMeasured), 0u) << static_cast<uint32_t>(codec);
    }
}

/// If the decoder restarted the stream, the next pictures would lack their references.
TEST(MpegDecoders, DoNotResetAfterAStatusReportAboutAnotherPicture) {
    HostMpeg4Parameters mpeg4;
    mpeg4.width = 64;
    mpeg4.height = 32;
    const std::pair<CodecFlag, Bytes> cases[] = {
        {CodecFlag::Mpeg4, BytesOf(mpeg4)},
        {CodecFlag::Vc1, BytesOf(HostVc1Parameters{.widthMinus1 = 3, .heightMinus1 = 1})}};
    for (const auto& [codec, parameters] : cases) {
        Stream stream(codec, 64, 32);
        EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, parameters), Status::Ok);
        EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
        EXPECT_EQ(stream.decoder->EndPicture(*stream.target), Status::Ok);
        DecodeSubmission submission;
        EXPECT_EQ(stream.decoder->BuildDecodeMessage(submission), Status::Ok);
        // The engine reports on picture 9, but the application has sent picture 0.
        constexpr size_t kNumber = 4;  // offset of the picture's number in the engine's report
        stream.dx9.View(Stream::HandleOf(*submission[DecodeBuffer::Feedback])).bytes[kNumber] = std::byte{9};
        // The application's buffer must be cleared.
        Bytes report(12, std::byte{1});
        EXPECT_EQ(stream.decoder->ReadStatus(report), Status::Ok);
        EXPECT_EQ(report, Bytes(12)) << "the report isn't about this picture";
        EXPECT_FALSE(stream.decoder->NeedsReset());
    }
}

/// Tools switch the log on and off during playback. The engine has none for pictures that the application has
/// parsed.
TEST(MpegDecoders, EnableTheFirmwareLogOnlyForBitstreams) {
    constexpr size_t kLogLevel = 184;  // offset in the feedback buffer
    const HostMpeg2Parameters mpeg2{.widthInMacroblocksMinus1 = 3, .heightInMacroblocksMinus1 = 1};
    Stream coded(CodecFlag::Vc1, 64, 32), parsed(CodecFlag::Mpeg2Idct, 64, 32);
    for (const uint32_t level : {3, 0}) {
        for (Stream* const stream : {&coded, &parsed}) stream->caps.SetFirmwareLogMode(level);
        EXPECT_EQ(coded.SendParameters(HostVc1Parameters{.widthMinus1 = 3, .heightMinus1 = 1}), Status::Ok);
        EXPECT_EQ(coded.SendSlice(kData), Status::Ok);
        coded.End();
        EXPECT_EQ(ReadU32(coded.sent[DecodeBuffer::Feedback], kLogLevel), level);
        const HostBuffer macroblocks[] = {{SurfaceFormat::MacroBlockData, kData, 3},
                                          {SurfaceFormat::ResidualDifferenceData, kData}};
        EXPECT_EQ(parsed.SendParameters(mpeg2), Status::Ok);
        EXPECT_EQ(parsed.decoder->ExecuteBuffers(macroblocks), Status::Ok);
        parsed.End();
        EXPECT_EQ(ReadU32(parsed.sent[DecodeBuffer::Feedback], kLogLevel), 0u);
    }
}

/// The parameters say in two bytes whether a picture is a frame or a field. Some applications set only the
/// first one. If both are set, the second one holds.
TEST(Mpeg2Decoder, DecodesFramesAndFieldsInOneStream) {
    struct Case {
        uint32_t surfaceHeight;
        uint16_t macroblocks;           ///< the picture's height in macroblocks
        uint8_t firstByte, secondByte;  ///< frame or field; 0: not set
        uint8_t structure;              ///< expected in the engine's record
        uint32_t height;                ///< expected in the message
    };
    constexpr size_t kStructure = 153;  // offset in the engine's record
    constexpr uint8_t kTop = HostMpeg2Parameters::kTopField, kFrame = HostMpeg2Parameters::kFrame;
    const Case cases[] = {
        {1080, 68, kFrame, 0, kFrame, 1080},
        {1080, 34, kTop, 0, kTop, 540},
        {480, 30, kFrame, 0, kFrame, 480},
        {480, 15, kTop, 0, kTop, 240},
        // with an odd height, the top field has the additional line
        {1079, 68, kFrame, 0, kFrame, 1079},
        {1079, 34, kTop, 0, kTop, 540},
        // the bytes contradict each other; a field never has more than half of the surface's lines
        {480, 30, kFrame, kTop, kTop, 240},
        {480, 30, kTop, kFrame, kFrame, 480},
    };
    for (const Case& test : cases) {
        Stream stream(CodecFlag::Mpeg2, 720, test.surfaceHeight);
        HostMpeg2Parameters parameters{.widthInMacroblocksMinus1 = 44,
                                       .heightInMacroblocksMinus1 = uint16_t(test.macroblocks - 1),
                                       .structure = test.firstByte};
        parameters.coding.structure = test.secondByte;
        EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
        EXPECT_FALSE(stream.decoder->NeedsReset()) << test.macroblocks;
        EXPECT_EQ(stream.decoder->GetHeight(), test.surfaceHeight);
        EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
        const MessageView message = stream.End();
        EXPECT_EQ(message.Height(), test.height);
        EXPECT_EQ(ReadU8(message.Record(), kStructure), test.structure);
        EXPECT_EQ(message.BitstreamBytes(), kData.size()) << "without padding";
    }
}

/// The target changes after the field's parameters were read. The new one has space for one field only.
TEST(Mpeg2Decoder, RefusesTargetsThatAreTooLowForBothFields) {
    Stream stream(CodecFlag::Mpeg2, 64, 64);
    HostMpeg2Parameters parameters{.widthInMacroblocksMinus1 = 3, .heightInMacroblocksMinus1 = 1};
    parameters.structure = HostMpeg2Parameters::kTopField;
    parameters.coding.structure = HostMpeg2Parameters::kTopField;
    EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
    EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
    OwnedSurface lower;
    ASSERT_EQ(CreateSurface(stream.environment.device, lower, 64, 32, SurfaceFormat::NV12,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    stream.decoder->SetOutputSurface(lower.get());
    EXPECT_EQ(stream.decoder->EndPicture(*lower), Status::Failed) << "half as high as a frame";
    stream.decoder->SetOutputSurface(stream.target.get());
    EXPECT_EQ(stream.decoder->EndPicture(*stream.target), Status::Ok);
}

/// The engine has one byte for a factor, the application two, of which the upper one is ignored.
TEST(Mpeg2Decoder, KeepsQuantizerMatricesUntilNewOnesArrive) {
    Stream stream(CodecFlag::Mpeg2, 64, 32);
    const HostMpeg2Parameters parameters{.widthInMacroblocksMinus1 = 3, .heightInMacroblocksMinus1 = 1};
    // Offsets in the engine's record: whether it has a matrix for intra and inter blocks, the first factor
    // for intra blocks, and the last one for inter blocks.
    constexpr size_t kHasIntra = 12, kHasInter = 13, kFirstIntra = 16, kLastInter = 143;
    const auto send = [&](const HostMpegMatrices* matrices) {
        EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
        if (matrices) stream.SendMatrices(*matrices);
        EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
        const sim::ByteView record = stream.End().Record();
        return std::array{ReadU8(record, kHasIntra), ReadU8(record, kHasInter), ReadU8(record, kFirstIntra),
                          ReadU8(record, kLastInter)};
    };
    HostMpegMatrices intra{.isNew = {1}}, inter{.isNew = {0, 1}};
    intra.coefficients[0].fill(0x108);
    intra.coefficients[1].fill(99);  // not marked as new, and so ignored
    inter.coefficients[1].fill(20);
    // Four pictures: without matrices, with one for intra blocks, with one for inter blocks, and without new
    // ones.
    EXPECT_THAT(send(nullptr), testing::ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(send(&intra), testing::ElementsAre(1, 0, 8, 0));
    EXPECT_THAT(send(&inter), testing::ElementsAre(1, 1, 8, 20));
    EXPECT_THAT(send(nullptr), testing::ElementsAre(1, 1, 8, 20));

    const Bytes all = BytesOf(intra);
    constexpr size_t kForLuma = 260;  // bytes of the matrices without those for chroma, which may be left out
    EXPECT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, {all.begin(), all.begin() + kForLuma}),
              Status::Ok);
    EXPECT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, {all.begin(), all.begin() + kForLuma - 1}),
              Status::Failed);
}

/// Both layouts have the flags of the standard's headers, but at other bits. Some of them exist in one
/// profile only, and must be 0 in the other. The test sets all bits of a byte, and expects those that the
/// engine's record has for them.
TEST(Vc1Decoder, ConvertsPictureParametersToTheGpusLayout) {
    struct Case {
        const char* name;
        void (*change)(HostVc1Parameters& parameters);
        size_t offset;  ///< in the engine's record, in bytes
        uint32_t word;  ///< expected 32-bit value there
    };
    constexpr size_t kProfile = 0, kDisplay = 8, kTools = 12, kStructure = 16, kPictures = 24,
                     kReferences = 28, kQuantizer = 32;
    const auto advance = [](HostVc1Parameters& p) { p.profile.isAdvanced = 1; };
    const Case cases[] = {
        // The engine's number for the main profile is 1, that for the advanced one 2.
        {"main profile", [](auto&) {}, kProfile, 1},
        {"advanced profile", advance, kProfile, 2},
        {"advanced profile, but the application chooses the main one",
         [](auto& p) {
             p.profile.isAdvanced = 1;
             p.choice = {.profile = 1, .isOn = 1};
         },
         kProfile, 1},
        {"advanced profile, and an unknown choice",
         [](auto& p) {
             p.profile.isAdvanced = 1;
             p.choice = {.profile = 3, .isOn = 1};
         },
         kProfile, 2},
        // Bits 1 to 7 are seven display flags, and bit 8 says that the application chooses the profile.
        {"display flags in the main profile", [](auto& p) { p.display = 0xFF; }, kDisplay, 0},
        {"display flags in the advanced profile",
         [](auto& p) {
             p.profile.isAdvanced = 1;
             p.display = 0xFF;
             p.choice.isOn = 1;
         },
         kDisplay, 0x1FE},
        // Bits 0 to 5 and 9 to 11 are tools of both profiles, bits 6 to 8 those of the advanced one, bits 16
        // to 21 those of the main one. The upper byte is the range mapping.
        {"coding tools in the main profile",
         [](auto& p) {
             p.sequenceTools = p.quantizerAndFrames = p.filters = 0xFF;
             p.display = 0xFF;
             p.rangeMapping = 0x5A;
         },
         kTools, 0x5A3F0E3F},
        {"coding tools in the advanced profile",
         [](auto& p) {
             p.profile.isAdvanced = 1;
             p.sequenceTools = p.quantizerAndFrames = p.filters = 0xFF;
             p.display = 0xFF;
             p.rangeMapping = 0x5A;
         },
         kTools, 0x5A000FFF},
        // With all bits set, a tool that is read from a wrong bit looks right. These lie in bits 6 and 7
        // (quantizer), 6 (overlap smoothing) and 0 (extended differential vectors) of their bytes.
        {"quantizer 2, frames and overlap",
         [](auto& p) {
             p.quantizerAndFrames = 0x95;
             p.filters = 0x40;
         },
         kTools, 0x00150C00},
        {"extended differential vectors",
         [](auto& p) {
             p.profile.isAdvanced = 1;
             p.display = 0x01;
         },
         kTools, 0x100},
        {"structure", [](auto& p) { p.structure = 2; }, kStructure, 2},
        // The record has two surfaces in each of the next values.
        {"pictures",
         [](auto& p) {
             p.picture = 1;
             p.deblockedPicture = 2;
         },
         kPictures, 0x20001},
        {"references",
         [](auto& p) {
             p.forwardReference = 3;
             p.backwardReference = 4;
         },
         kReferences, 0x40003},
        {"quantizer", [](auto& p) { p.quantizer = 0xFF; }, kQuantizer, 0x20},  // the engine gets only bit 5
    };
    Stream stream(CodecFlag::Vc1, 64, 32);
    for (const Case& test : cases) {
        HostVc1Parameters parameters{.widthMinus1 = 3, .heightMinus1 = 1};
        test.change(parameters);
        EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
        EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
        EXPECT_EQ(ReadU32(stream.End().Record(), test.offset), test.word) << test.name;
    }
}

/// In the simple and main profiles, some applications give the size in macroblocks. Sizes that would be too
/// large for the target in macroblocks are taken for pixels.
TEST(Vc1Decoder, AcceptsSizesInPixelsAndInMacroblocks) {
    struct Case {
        bool isAdvanced;
        uint16_t widthMinus1, heightMinus1;
        uint32_t width, height;  ///< 0: the size is refused
    };
    // The target has 640 x 360 pixels, which are 40 x 23 macroblocks.
    const Case cases[] = {
        {false, 39, 22, 640, 360},    // the target's size in macroblocks
        {false, 639, 359, 640, 360},  // the same in pixels
        {false, 19, 11, 320, 192},    // 20 x 12 macroblocks
        {true, 639, 359, 640, 360},   // the advanced profile always has pixels
        {true, 39, 22, 40, 23},
        {true, 639, 367, 640, 368},  // whole macroblocks are 8 rows higher than the target
        {true, 640, 359, 0, 0},      // a column too many
        {false, 639, 368, 0, 0},     // a row more than whole macroblocks
    };
    Stream stream(CodecFlag::Vc1, 640, 360);
    for (const auto& [isAdvanced, widthMinus1, heightMinus1, width, height] : cases) {
        const HostVc1Parameters parameters{
            .widthMinus1 = widthMinus1, .heightMinus1 = heightMinus1, .profile = {.isAdvanced = isAdvanced}};
        ASSERT_EQ(stream.SendParameters(parameters), width != 0 ? Status::Ok : Status::Failed);
        if (width == 0) continue;
        EXPECT_EQ(stream.SendSlice(kData), Status::Ok);
        const MessageView message = stream.End();
        EXPECT_EQ(std::pair(message.Width(), message.Height()), std::pair(width, height));
    }
    EXPECT_FALSE(stream.decoder->NeedsReset());
}

/// The start code of a frame is 0, 0, 1, 0x0D. The simple and main profiles have none.
TEST(Vc1Decoder, InsertsMissingStartCodesInTheAdvancedProfile) {
    struct Case {
        bool isAdvanced;
        Bytes slice, sent;  ///< bytes from the application, and for the engine
        HostShortSlice::Chopping chopping = HostShortSlice::kWhole;
    };
    const Case cases[] = {
        // has a start code, though another one
        {true, ToBytes({0, 0, 1, 0x0B, 7}), ToBytes({0, 0, 1, 0x0B, 7})},
        // has an incomplete one, and none
        {true, ToBytes({0, 0, 1}), ToBytes({0, 0, 1, 0x0D, 0, 0, 1})},
        {true, ToBytes({5, 6, 7, 8}), ToBytes({0, 0, 1, 0x0D, 5, 6, 7, 8})},
        // needs none, as it isn't the start of a slice, or in the main profile; the zeros are padding
        {true, ToBytes({5, 6, 7, 8}), ToBytes({5, 6, 7, 8, 0}), HostShortSlice::kMiddle},
        {false, ToBytes({5, 6, 7, 8}), ToBytes({5, 6, 7, 8, 0, 0, 0, 0})},
    };
    Stream stream(CodecFlag::Vc1, 64, 32);
    for (const Case& test : cases) {
        const HostVc1Parameters parameters{
            .widthMinus1 = 3, .heightMinus1 = 1, .profile = {.isAdvanced = test.isAdvanced}};
        EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
        EXPECT_EQ(stream.SendSlice(test.slice, test.chopping), Status::Ok);
        EXPECT_EQ(stream.End().BitstreamBytes(), 128u) << "padded with zeros";
        Bytes& bitstream = stream.sent[DecodeBuffer::Bitstream];
        bitstream.resize(test.sent.size());
        EXPECT_EQ(bitstream, test.sent);
    }
}

TEST(Mpeg4Decoder, IgnoresMatricesThatArriveBeforeThePictureParameters) {
    // Offsets in the engine's record: flags, two of which say that there are matrices, the first factor for
    // intra blocks, and the last one for inter blocks.
    constexpr size_t kFlags = 28, kFirstIntra = 36, kLastInter = 163;
    Stream stream(CodecFlag::Mpeg4, 64, 32);
    HostMpeg4Parameters parameters{.width = 64, .height = 32};
    HostMpegMatrices matrices{.isNew = {1, 1}};
    matrices.coefficients[0].fill(8);
    matrices.coefficients[1].fill(16);
    for (const bool isInOrder : {true, false}) {
        if (!isInOrder) stream.SendMatrices(matrices);
        EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
        if (isInOrder) stream.SendMatrices(matrices);
        EXPECT_EQ(stream.Send(SurfaceFormat::BitStreamData, kData), Status::Ok);
        const sim::ByteView record = stream.End().Record();
        EXPECT_EQ(ReadU32(record, kFlags), isInOrder ? 0x205Au : 0x2042u)
            << "bits 3 and 4 say that there are matrices; the others are the same in both cases";
        EXPECT_EQ(ReadU8(record, kFirstIntra), isInOrder ? 8u : 0u);
        EXPECT_EQ(ReadU8(record, kLastInter), isInOrder ? 16u : 0u);
    }
    parameters.width = parameters.height = 4096;
    EXPECT_EQ(stream.SendParameters(parameters), Status::Failed) << "more than the engine's memory holds";
}

TEST(Mpeg4Decoder, AcceptsTheBuffersOfOneCallInAnyOrder) {
    Stream stream(CodecFlag::Mpeg4, 64, 32);
    HostMpeg4Parameters parameters{.width = 64, .height = 32};
    HostMpegMatrices matrices{.isNew = {1, 0}};
    matrices.coefficients[0].fill(8);
    const Bytes parameterBytes = BytesOf(parameters), matrixBytes = BytesOf(matrices);
    const HostBuffer buffers[] = {{SurfaceFormat::BitStreamData, kData},
                                  {SurfaceFormat::InverseQuantizationData, matrixBytes},
                                  {SurfaceFormat::PictureParamsData, parameterBytes}};
    EXPECT_EQ(stream.decoder->ExecuteBuffers(buffers), Status::Ok);
    constexpr size_t kFirstIntra = 36;  // the offset of the first factor for intra blocks
    EXPECT_EQ(ReadU8(stream.End().Record(), kFirstIntra), 8u);
}

/// With a private profile, applications pass parameters that are nearly the engine's record.
TEST(Mpeg4Decoder, ConvertsPrivatePictureParametersToTheGpusLayout) {
    struct Part {
        size_t from, to, bytes;  ///< offset in the parameters, offset in the record, and size
    };
    constexpr Part kParts[] = {
        {0, 0, 12},     // surfaces of the picture and its references
        {20, 16, 3},    // profile and level, version, and an unknown byte
        {27, 24, 2},    // vop_time_increment_resolution
        {29, 28, 2},    // flags
        {33, 32, 1},    // quant_type: whether there are matrices
        {34, 36, 64},   // matrix for intra blocks
        {98, 100, 64},  // matrix for inter blocks
        {162, 164, 1},  // sprite_enable
        {163, 168, 8},  // the sprite's geometry
        {171, 176, 4},  // the sprite's warping
        {179, 184, 1},  // an option
    };
    Stream stream(CodecFlag::Mpeg4Vendor, 64, 32);
    // Each byte of the parameters is its offset plus 1, except for the size of the picture.
    Bytes parameters(256);
    for (size_t i = 0; i < parameters.size(); ++i) parameters[i] = static_cast<std::byte>(i + 1);
    const auto put = [&](size_t offset, uint16_t value) { std::memcpy(&parameters[offset], &value, 2); };
    constexpr size_t kWidth = 23, kHeight = 25;
    put(kWidth, 60);
    put(kHeight, 20);
    EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, parameters), Status::Ok);
    EXPECT_EQ(stream.SendMatrices(HostMpegMatrices{}), Status::Failed)
        << "the parameters already contain matrices";
    EXPECT_EQ(stream.Send(SurfaceFormat::BitStreamData, kData), Status::Ok);

    const MessageView message = stream.End();
    Bytes expected(216);
    for (const auto& [from, to, bytes] : kParts) std::copy_n(&parameters[from], bytes, &expected[to]);
    expected[12] = std::byte{3};   // a constant that the engine expects
    expected[20] = std::byte{64};  // width and height of the picture in whole macroblocks
    expected[22] = std::byte{32};
    expected[180] = parameters[175] & std::byte{7};  // options, of which the engine knows three bits
    EXPECT_TRUE(std::ranges::equal(message.Record(), expected));
    EXPECT_EQ(message.FeedbackNumber(), 0x100F0E0Du) << "bytes 12 to 15, each its offset plus 1";
    EXPECT_EQ(std::pair(message.Width(), message.Height()), std::pair(60u, 20u));
}

}  // namespace
}  // namespace mmd::mpeg_decoders_test
