#include <gmock/gmock.h>

#include "decode/codec_stream.h"
#include "mmd/vc1_records.h"

namespace mmd::idct_decoder_test {
namespace {

using sim::MessageView;
using sim::ReadU32;
using Bytes = CodecStream::Bytes;
using enum SurfaceFormat;

/// The parameters of a picture of 64 x 32, which has eight macroblocks.
const HostMpeg2Parameters kPicture{.widthInMacroblocksMinus1 = 3, .heightInMacroblocksMinus1 = 1};

/// Passes macroblocks that the application has parsed: a record of 32 bytes for each, their coefficients, and
/// with VC-1 six bytes for the deblocking of each.
Status SendMacroblocks(CodecStream& stream, uint32_t count, Bytes coefficients, bool hasDeblocking = false) {
    coefficients.reserve(1);  // an empty buffer still needs an address
    const Bytes records(32 * size_t{count}, std::byte{1}), deblocking(6 * size_t{count}, std::byte{2});
    std::vector<HostBuffer> buffers{{MacroBlockData, records, count}, {ResidualDifferenceData, coefficients}};
    if (hasDeblocking) buffers.push_back({DeblockingData, deblocking});
    return stream.decoder->ExecuteBuffers(buffers);
}

TEST(IdctDecoder, CombinesMacroblocksFromSeveralCalls) {
    CodecStream stream(CodecFlag::Mpeg2Idct, 64, 32);
    EXPECT_EQ(SendMacroblocks(stream, 1, Bytes(4)), Status::Ok) << "without parameters, they are ignored";
    EXPECT_EQ(stream.SendParameters(kPicture), Status::Ok);
    // Send two macroblocks in each of three calls. The engine must get their coefficients one after another.
    Bytes all;
    for (const size_t bytes : {100, 0, 60}) {
        const Bytes coefficients(bytes, static_cast<std::byte>(bytes));
        all.insert(all.end(), coefficients.begin(), coefficients.end());
        EXPECT_EQ(SendMacroblocks(stream, 2, coefficients), Status::Ok);
    }
    const MessageView message = stream.End();
    EXPECT_EQ(message.GetCodec(), sim::Codec::Mpeg2Blocks);
    EXPECT_EQ(std::pair(message.Width(), message.Height()), std::pair(64u, 32u));
    EXPECT_EQ(message.ParameterBytes(), 44u);
    EXPECT_EQ(message.MacroblockBytes(), 6 * 32u) << "six of the picture's eight macroblocks";
    EXPECT_EQ(message.BitstreamBytes(), all.size());
    constexpr size_t kStreamMark = 212;  // offset of a flag that only bitstreams have
    EXPECT_EQ(ReadU32(stream.sent[DecodeBuffer::Message], kStreamMark), 0u) << "there is no bitstream";
    stream.sent[DecodeBuffer::Residual].resize(all.size());
    EXPECT_EQ(stream.sent[DecodeBuffer::Residual], all);
}

TEST(IdctDecoder, RefusesIncompleteAndOversizedPictures) {
    CodecStream stream(CodecFlag::Mpeg2Idct, 64, 32);
    EXPECT_EQ(stream.SendParameters(kPicture), Status::Ok);
    EXPECT_EQ(stream.decoder->EndPicture(*stream.target), DecoderBase::kPictureIncomplete)
        << "no macroblocks";
    EXPECT_EQ(stream.Send(PictureParamsData, Bytes(43)), Status::Failed) << "parameters have 44 bytes";
    for (const SurfaceFormat kind : {DeblockingData, SliceControlData, BitStreamData}) {
        EXPECT_EQ(stream.Send(kind, Bytes(6)), Status::Failed);
    }
    // The buffer for records has the next multiple of 1024 bytes above what the picture's macroblocks need.
    constexpr size_t kMost = 1024 / 32;  // records that fit into it
    EXPECT_EQ(SendMacroblocks(stream, kMost, {}), Status::Ok);
    EXPECT_EQ(SendMacroblocks(stream, 1, {}), Status::Failed) << "the buffer for records is full";
    EXPECT_EQ(SendMacroblocks(stream, 1, Bytes(0x200000)), Status::Failed) << "too many coefficients";
    EXPECT_EQ(stream.End().MacroblockBytes(), 32 * kMost);

    // The target has two rows of macroblocks, and this picture three.
    HostMpeg2Parameters large = kPicture;
    large.heightInMacroblocksMinus1 = 2;
    EXPECT_EQ(stream.SendParameters(large), Status::Ok);
    EXPECT_EQ(SendMacroblocks(stream, 1, {}), Status::Ok);
    EXPECT_EQ(stream.decoder->EndPicture(*stream.target), Status::Failed) << "larger than the target";
}

TEST(IdctDecoder, RefusesVc1MacroblocksWithoutDeblockingData) {
    CodecStream stream(CodecFlag::Vc1Idct, 64, 32);
    const HostVc1Parameters parameters{.widthMinus1 = 3, .heightMinus1 = 1};
    EXPECT_EQ(stream.SendParameters(parameters), Status::Ok);
    EXPECT_EQ(SendMacroblocks(stream, 8, Bytes(40)), Status::Ok);
    EXPECT_EQ(stream.decoder->EndPicture(*stream.target), DecoderBase::kPictureIncomplete)
        << "macroblocks without deblocking data don't count";
    EXPECT_EQ(SendMacroblocks(stream, 8, Bytes(40), /*hasDeblocking=*/true), Status::Ok);
    const MessageView message = stream.End();
    EXPECT_EQ(message.GetCodec(), sim::Codec::Vc1Blocks);
    EXPECT_EQ(std::pair(message.Width(), message.Height()), std::pair(64u, 32u));
    constexpr size_t kPitch = 52, kRows = 72;  // offsets in the message
    const Bytes& bytes = stream.sent[DecodeBuffer::Message];
    EXPECT_EQ(std::pair(ReadU32(bytes, kPitch), ReadU32(bytes, kRows)), std::pair(64u, 32u));
    EXPECT_EQ(stream.sent[DecodeBuffer::Deblocking][47], std::byte{2}) << "the last byte of 8 * 6";
}

TEST(IdctDecoder, AllocatesReferenceMemoryForPicturesUpTo1920x1152) {
    const DecodeBed bed({});
    for (const CodecFlag codec : {CodecFlag::Mpeg2Idct, CodecFlag::Vc1Idct}) {
        const auto create = [&](uint32_t width, uint32_t height) {
            return FindDecoderCreator(codec)(bed.environment,
                                             {.width = width, .height = height, .codec = codec});
        };
        EXPECT_TRUE(create(1920, 1152));
        EXPECT_FALSE(create(1921, 1152));
        EXPECT_FALSE(create(1920, 1153));

        CodecStream stream(codec, 200, 100);
        DecodeSubmission submission;
        EXPECT_EQ(stream.decoder->BuildCreateMessage(submission), Status::Ok);
        const auto message = stream.dx9.View(CodecStream::HandleOf(*submission[DecodeBuffer::Message])).bytes;
        // The pitch is 256 bytes, and the engine needs memory for 4.5 pictures of 112 lines.
        constexpr size_t kReferenceBytes = 40;  // offset in the message
        EXPECT_EQ(ReadU32(message, kReferenceBytes), 256u * 504);
    }
}

}  // namespace
}  // namespace mmd::idct_decoder_test
