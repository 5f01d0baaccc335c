#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codecs/vld_decoder_base.h"
#include "decode/decode_bed.h"
#include "simulator/gpu/engines/message_view.h"
#include "support/failing_heap.h"

namespace mmd::picture_cycle_test {
namespace {

using enum DecodeFeature;
using sim::MessageView;
using sim::ReadU32;
using Bytes = std::vector<std::byte>;
using BufferType = DecodeConfig::BufferType;

/// A decoder for a simple codec, to test what all decoders of bitstreams have in common. The codec's picture
/// parameters are a number, a width and a height, and its matrices have 64 bytes. Messages to the engine say
/// that it is H.264, but without that codec's parameters.
class SimpleDecoder : public VldDecoderBase {
public:
    SimpleDecoder(const DecodeBed& bed, uint32_t width, uint32_t height)
        : VldDecoderBase(bed.environment, EngineCodec::NewH264, width, height) {
        AddPictureBuffer(DecodeBuffer::Matrices, matrices_);
        AddPictureBuffer(DecodeBuffer::ScalerCoefficients, coefficients_, /*onlyScaled=*/true);
    }

    bool internalTargets = false;
    InternalTargets::Picture references;
    using VldDecoderBase::bitstreamSizes_;

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override {
        using enum DecodeMessage::Record;
        return std::make_unique<DecodeMessage>(
            MessageForm(), codec_,
            std::initializer_list<DecodeMessage::Record>{Picture, H264, Stream, Output, References});
    }
    Status ProcessCodecBuffer(const HostBuffer& buffer) override {
        std::ranges::copy(buffer.data, matrices_.begin());
        return Status::Ok;
    }
    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override {
        if (data.size() != 12) return {};
        const uint32_t number = ReadU32(data, 0), width = ReadU32(data, 4), height = ReadU32(data, 8);
        // The application's status report: the picture's number, and a value for what the engine reports.
        const std::array<uint32_t, 2> report{number};
        return CodedPicture{.stream = {.width = width, .height = height},
                            .width = width,
                            .height = height,
                            .status = PictureStatus::Of(number, report),
                            .references = references};
    }
    // The engine's memory for this codec: 6 bytes for each pixel, and 10 for each column. Any sizes would do.
    uint64_t GetReferenceMemorySize() const override { return uint64_t{GetWidth()} * GetHeight() * 6; }
    uint64_t GetWorkBufferSize() const override { return GetWidth() * 10; }
    bool UsesInternalTargets() const override { return internalTargets; }

    std::array<std::byte, 64> matrices_{};
    std::array<std::byte, 128> coefficients_{};
};

/// The bytes of 32-bit values.
template <typename... Words>
Bytes WordsOf(Words... words) {
    const std::array<uint32_t, sizeof...(words)> all{static_cast<uint32_t>(words)...};
    const auto bytes = std::as_bytes(std::span(all));
    return {bytes.begin(), bytes.end()};
}

/// Where a slice lies in the bitstream.
struct Slice {
    uint32_t offset, bytes;
};
/// The buffer by which an application says where the slices are.
Bytes SliceControl(std::initializer_list<Slice> slices) {
    constexpr size_t kEntryBytes = 22, kBits = 4,
                     kOffset = 8;  // an entry's size, and the offsets of two fields
    Bytes control(kEntryBytes * slices.size());
    std::byte* entry = control.data();
    for (const auto& [offset, bytes] : slices) {
        const uint32_t bits = bytes * 8 + 7;  // decoders must ignore the remainder
        std::memcpy(entry + kBits, &bits, 4);
        std::memcpy(entry + kOffset, &offset, 4);
        entry += kEntryBytes;
    }
    return control;
}

/// Data of which neighbouring bytes differ.
Bytes Ramp(size_t size) {
    Bytes bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = std::byte(i * 5 + i / 256 + 1);
    return bytes;
}

/// A decoder of the simple codec with its application.
struct Stream {
    explicit Stream(DecodeFeatures features = {}, const DecodeConfig& config = {}, uint32_t width = 320,
                    uint32_t height = 240, bool swapsBytes = false)
        : bed({.features = features, .swapsBitstreamBytes = swapsBytes}, config),
          decoder(bed, width, height) {
        EXPECT_EQ(CreateSurface(*bed.dx9.Library(), target, width, height, SurfaceFormat::NV12,
                                PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        decoder.SetOutputSurface(target.get());
    }

    Status Send(SurfaceFormat kind, const Bytes& data) {
        const HostBuffer buffer{kind, data};
        return decoder.ExecuteBuffers({&buffer, 1});
    }
    Status SendParameters(uint32_t number) {
        return Send(SurfaceFormat::PictureParamsData,
                    WordsOf(number, decoder.GetWidth(), decoder.GetHeight()));
    }
    Status SendBitstream(const Bytes& bitstream, const Bytes& control) {
        const HostBuffer buffers[] = {{SurfaceFormat::BitStreamData, bitstream},
                                      {SurfaceFormat::SliceControlData, control}};
        return decoder.ExecuteBuffers(buffers);
    }
    Status SendBitstream(const Bytes& bitstream) {
        return SendBitstream(bitstream, SliceControl({{0, static_cast<uint32_t>(bitstream.size())}}));
    }
    /// Decodes a whole picture, for which the engine reports `answer`.
    Status Decode(uint32_t number, uint32_t answer) {
        for (const Status status : {decoder.BeginPicture(), SendParameters(number), SendBitstream(Ramp(300)),
                                    decoder.EndPicture(*target), decoder.BuildDecodeMessage(submission)}) {
            if (status != Status::Ok) return status;
        }
        Answer(answer);
        return Status::Ok;
    }
    Status Decode(uint32_t number) { return Decode(number, number); }
    /// Writes the engine's report on the last picture: its number, status 1, and 20 damaged blocks.
    void Answer(uint32_t number) {
        VideoSurface& feedback = *submission[DecodeBuffer::Feedback];
        ASSERT_EQ(feedback.Lock(0), Status::Ok);
        const uint32_t words[] = {number, 1, 20};
        constexpr size_t kReport = 4;  // offset in the buffer
        std::memcpy(feedback.MainPlane()->cpuAddress + kReport, words, sizeof words);
        feedback.Unlock();
    }

    static Bytes Read(VideoSurface* buffer, size_t size) {
        EXPECT_EQ(buffer->Lock(0), Status::Ok);
        const std::byte* data = buffer->MainPlane()->cpuAddress;
        Bytes bytes(data, data + size);
        buffer->Unlock();
        return bytes;
    }

    static Bytes ReadAll(VideoSurface* buffer) { return Read(buffer, GetBufferBytes(*buffer)); }

    DecodeBed bed;
    OwnedSurface target;
    SimpleDecoder decoder;
    DecodeSubmission submission;
};

/// The data must arrive whichever way the configuration collects them.
TEST(BitstreamDecoder, SendsBitstreamMatricesAndTargetToTheGpu) {
    const DecodeFeatures olderGpu, newerGpu{ItemMessage, AuxBuffer, SizesTo256};
    // Buffers come from a pool (the default) or a ring. The host gives them other memory while the engine
    // reads them, or several are used in turn (`disableRenaming`). Bitstreams may be collected in the CPU's
    // memory first (`useIntermediateBuffers`).
    const DecodeConfig configs[] = {
        {},
        {.bitstreamBufferType = BufferType::Ring},
        {.disableRenaming = true},
        {.disableRenaming = true, .bitstreamBufferType = BufferType::Ring},
        {.useIntermediateBuffers = true},
        {.bitstreamBufferType = BufferType::Ring, .useIntermediateBuffers = true, .copiesWords = true},
    };
    for (const DecodeConfig& config : configs) {
        for (const DecodeFeatures& features : {olderGpu, newerGpu}) {
            Stream stream(features, config);
            ASSERT_EQ(stream.decoder.Init(), Status::Ok);
            stream.decoder.SetStreamHandle(4711);
            // Each picture has two bitstreams. The first one has two slices, which aren't in the order of
            // their data.
            const Bytes first = Ramp(1001), second = Ramp(70), matrices = Ramp(64);
            // Decode more pictures than the decoder has buffers, so that buffers are reused.
            for (uint32_t number = 1; number <= 40; ++number) {
                ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
                ASSERT_EQ(stream.SendParameters(number), Status::Ok);
                ASSERT_EQ(stream.Send(SurfaceFormat::InverseQuantizationData, matrices), Status::Ok);
                ASSERT_EQ(stream.SendBitstream(first, SliceControl({{500, 501}, {0, 3}})), Status::Ok);
                ASSERT_EQ(stream.SendBitstream(second), Status::Ok);
                ASSERT_EQ(stream.decoder.EndPicture(*stream.target), Status::Ok);
                ASSERT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Ok);
                stream.Answer(number);
            }

            // The engine gets the slices one after another: 501 + 3 + 70 bytes, padded to a multiple of 128.
            const DecodeSubmission& submission = stream.submission;
            Bytes bitstream(first.begin() + 500, first.end());
            bitstream.insert(bitstream.end(), first.begin(), first.begin() + 3);
            bitstream.insert(bitstream.end(), second.begin(), second.end());
            bitstream.resize(640);
            EXPECT_EQ(submission.bitstreamBytes, 640u);
            EXPECT_EQ(Stream::Read(submission[DecodeBuffer::Bitstream], 640), bitstream);
            EXPECT_EQ(Stream::Read(submission[DecodeBuffer::Matrices], 64), matrices);
            EXPECT_FALSE(submission[DecodeBuffer::ScalerCoefficients]) << "the picture isn't scaled";
            EXPECT_EQ(submission[DecodeBuffer::Target], stream.target.get());
            EXPECT_EQ(submission[DecodeBuffer::Aux] != nullptr, features.Has(AuxBuffer));
            EXPECT_GE(GetBufferBytes(*submission[DecodeBuffer::Reference]), 320u * 240 * 6);

            // The message describes the last of the 40 pictures.
            const Bytes message = Stream::ReadAll(submission[DecodeBuffer::Message]);
            const auto view = MessageView::Open(message);
            ASSERT_TRUE(view);
            EXPECT_EQ(view->StreamHandle(), 4711u);
            EXPECT_EQ(view->FeedbackNumber(), 40u);
            EXPECT_EQ(view->GetCodec(), sim::Codec::H264Next);
            EXPECT_EQ(view->Width(), 320u);
            EXPECT_EQ(view->Height(), 240u);
            EXPECT_EQ(view->BitstreamBytes(), 640u);
        }
    }
}

TEST(BitstreamDecoder, RefusesSlicesOutsideTheBitstream) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    const Bytes bitstream = Ramp(100);
    EXPECT_EQ(stream.SendBitstream(bitstream, SliceControl({{60, 40}})), Status::Ok);
    EXPECT_EQ(stream.SendBitstream(bitstream, SliceControl({{60, 41}})), Status::Failed);
    EXPECT_EQ(stream.SendBitstream(bitstream, SliceControl({{0xFFFFFFF0, 0x20}})), Status::Failed)
        << "the end of the slice overflows to 16";
    EXPECT_EQ(stream.Send(SurfaceFormat::BitStreamData, bitstream), Status::Failed) << "no slice control";
    EXPECT_EQ(stream.decoder.ExecuteBuffers({}), Status::Ok) << "no buffers at all";
    EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, Ramp(11)), Status::Failed)
        << "parameters have 12 bytes";
}

TEST(BitstreamDecoder, ReversesTheBytesOfEach32BitWordForSomeGpus) {
    constexpr bool kSwaps = true;
    Stream stream({}, {}, 320, 240, kSwaps);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const Bytes bitstream = Ramp(10'000);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(1), Status::Ok);
    ASSERT_EQ(stream.SendBitstream(bitstream), Status::Ok);
    EXPECT_EQ(bitstream, Ramp(10'000)) << "the application's buffer was changed";
    ASSERT_EQ(stream.decoder.EndPicture(*stream.target), Status::Ok);
    ASSERT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Ok);
    Bytes expected = bitstream;
    for (size_t i = 0; i < expected.size(); i += 4) std::reverse(&expected[i], &expected[i] + 4);
    EXPECT_EQ(Stream::Read(stream.submission[DecodeBuffer::Bitstream], expected.size()), expected);
}

/// The limit is 0x40000 bytes. The three bitstreams of the picture have 0x39000 together, so 0x7000 more
/// would still be accepted.
TEST(BitstreamDecoder, RefusesBitstreamsAboveItsSizeLimit) {
    for (const BufferType type : {BufferType::Pool, BufferType::Ring}) {
        Stream stream({}, {.bitstreamBufferType = type});
        // The pool also has smaller buffers, so that a growing picture has to move to a larger one.
        stream.decoder.bitstreamSizes_ = {.maximum = 0x40000, .base = 0x1000, .step = 0x4000};
        ASSERT_EQ(stream.decoder.Init(), Status::Ok);
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.SendParameters(1), Status::Ok);
        Bytes sent;
        for (size_t size : {0x1000, 0x8000, 0x30000}) {
            const Bytes part = Ramp(size);
            ASSERT_EQ(stream.SendBitstream(part), Status::Ok);
            sent.insert(sent.end(), part.begin(), part.end());
        }
        EXPECT_EQ(stream.SendBitstream(Ramp(0x7001)), Status::Failed);
        ASSERT_EQ(stream.decoder.EndPicture(*stream.target), Status::Ok);
        ASSERT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Ok);
        EXPECT_EQ(Stream::Read(stream.submission[DecodeBuffer::Bitstream], sent.size()), sent);
    }
}

TEST(BitstreamDecoder, RefusesIncompleteAndOversizedPictures) {
    Stream stream({RefusesEmptyBitstream});
    EXPECT_EQ(stream.decoder.BeginPicture(), Status::Failed) << "not initialised";
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const auto end = [&] { return stream.decoder.EndPicture(*stream.target); };

    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendBitstream(Ramp(10)), Status::Ok);
    EXPECT_EQ(end(), DecoderBase::kPictureIncomplete) << "no parameters";
    EXPECT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Failed);

    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.SendParameters(1), Status::Ok);
    ASSERT_EQ(stream.SendBitstream(Ramp(10), SliceControl({{3, 0}})), Status::Ok);  // 0 bytes at offset 3
    EXPECT_EQ(end(), Status::Failed) << "empty bitstream";

    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.Send(SurfaceFormat::PictureParamsData, WordsOf(2, 352, 288)), Status::Ok);
    ASSERT_EQ(stream.SendBitstream(Ramp(10)), Status::Ok);
    EXPECT_TRUE(stream.decoder.NeedsReset());
    EXPECT_EQ(end(), Status::Failed) << "larger than the target";

    bool reusable = false;
    EXPECT_EQ(stream.decoder.QuerySurfaceBusy(stream.target.get(), reusable), Status::Ok);
    EXPECT_TRUE(reusable) << "no picture was submitted";
}

TEST(BitstreamDecoder, ReturnsStatusReportsNewestFirst) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    // The engine's numbers may need more than 16 bits.
    for (const uint32_t number : {1u, 2u, 0x10003u}) ASSERT_EQ(stream.Decode(number), Status::Ok);
    Bytes status(24);
    ASSERT_EQ(stream.decoder.ReadStatus(status), Status::Ok);
    constexpr uint32_t kReport = 20 << 16 | 1;  // 20 damaged blocks, and status 1
    EXPECT_EQ(status, WordsOf(0x10003, kReport, 2, kReport, 1, kReport));
}

/// A report with another picture's number shows that the engine has lost track of the stream. The test lets
/// the engine report on picture 6 instead of 5.
TEST(BitstreamDecoder, FailsAfterFourStatusReportsAboutWrongPictures) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    bool reusable = false;
    const auto readReports = [&] { return stream.decoder.QuerySurfaceBusy(nullptr, reusable); };
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(stream.Decode(5, 6), Status::Ok);
        EXPECT_EQ(readReports(), Status::Ok);
        EXPECT_TRUE(stream.decoder.NeedsReset());
        ASSERT_EQ(stream.decoder.Reconfigure(), Status::Ok);
        EXPECT_FALSE(stream.decoder.NeedsReset());
    }
    // The fourth wrong report in a row makes a call fail.
    ASSERT_EQ(stream.Decode(5, 6), Status::Ok);
    EXPECT_EQ(readReports(), Status::Failed);
    EXPECT_EQ(readReports(), Status::Ok) << "the report was already read";
    ASSERT_EQ(stream.Decode(7), Status::Ok);
    EXPECT_EQ(readReports(), Status::Ok);
    ASSERT_EQ(stream.Decode(5, 6), Status::Ok);
    EXPECT_EQ(readReports(), Status::Ok) << "after a correct report, the count starts from 0";
}

TEST(BitstreamDecoder, UnlocksItsBufferWhenAPictureCannotBegin) {
    Stream stream({}, {.bitstreamBufferType = BufferType::Ring});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    // The engine reports on picture 6 in place of 5. The fourth such report makes the next call fail.
    for (int i = 0; i < 4; ++i) ASSERT_EQ(stream.Decode(5, 6), Status::Ok);
    EXPECT_EQ(stream.decoder.BeginPicture(), Status::Failed) << "too many wrong reports";
    EXPECT_FALSE(stream.submission[DecodeBuffer::Bitstream]->IsLocked());
}

/// The queue has space for three pictures that the engine still decodes, although the setting asks for one.
TEST(BitstreamDecoder, WaitsForTheOldestPictureWhenItsQueueIsFull) {
    Stream stream({}, {.numInputBuffers = 1});
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    bool reusable = true;
    // The engine is slow: it still uses the feedback buffers of all three pictures.
    for (uint32_t number = 1; number <= 3; ++number) {
        ASSERT_EQ(stream.Decode(number), Status::Ok);
        constexpr int kLocks = 5;  // that find the feedback buffer busy: enough for all calls below
        stream.bed.bed.faults.Busy(stream.bed.HandleOf(*stream.submission[DecodeBuffer::Feedback]), kLocks);
    }
    ASSERT_EQ(stream.decoder.QuerySurfaceBusy(nullptr, reusable), Status::Ok);
    EXPECT_FALSE(reusable);
    // A fourth picture has to wait until the first one is decoded.
    ASSERT_EQ(stream.Decode(4), Status::Ok);
    constexpr size_t kReportBytes = 8;  // a report begins with the picture's number
    Bytes status(4 * kReportBytes);
    ASSERT_EQ(stream.decoder.ReadStatus(status), Status::Ok);
    EXPECT_EQ(ReadU32(status, 0), 1u) << "the call above must not drop the report";
    EXPECT_EQ(ReadU32(status, kReportBytes), 0u) << "only the oldest picture is decoded";

    // The target is busy until all of its pictures are decoded or withdrawn.
    ASSERT_EQ(stream.decoder.QuerySurfaceBusy(stream.target.get(), reusable), Status::Ok);
    EXPECT_FALSE(reusable);
    for (int i = 0; i < 3; ++i) stream.decoder.WithdrawPicture();  // pictures 2 to 4
    ASSERT_EQ(stream.decoder.QuerySurfaceBusy(stream.target.get(), reusable), Status::Ok);
    EXPECT_TRUE(reusable);
}

TEST(BitstreamDecoder, ReallocatesReferenceMemoryForLargerPictures) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    const VideoSurface* const before = stream.submission[DecodeBuffer::Reference];
    ASSERT_EQ(stream.decoder.Reconfigure(), Status::Ok);
    ASSERT_EQ(stream.Decode(2), Status::Ok);
    EXPECT_EQ(stream.submission[DecodeBuffer::Reference], before) << "the size is still the same";
    // A larger picture needs a larger target, and after a reset also more memory for references (6 bytes for
    // each pixel) and work (10 for each column).
    stream.target.reset();
    ASSERT_EQ(CreateSurface(*stream.bed.dx9.Library(), stream.target, 640, 480, SurfaceFormat::NV12,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
    ASSERT_EQ(stream.Send(SurfaceFormat::PictureParamsData, WordsOf(3, 640, 480)), Status::Ok);
    ASSERT_EQ(stream.decoder.Reconfigure(), Status::Ok);
    ASSERT_EQ(stream.Decode(3), Status::Ok);
    EXPECT_GE(GetBufferBytes(*stream.submission[DecodeBuffer::Reference]), 640u * 480 * 6);
    EXPECT_GE(GetBufferBytes(*stream.submission[DecodeBuffer::Work]), 6400u);
}

TEST(BitstreamDecoder, DownscalesPicturesIntoTheTarget) {
    Stream stream({ItemMessage}, {}, 8192, 4096);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    // The decoder passes the target as that of the scaler, and no target for the unscaled picture.
    stream.decoder.SetScaledOutput(4097, 1024);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    EXPECT_FALSE(stream.submission[DecodeBuffer::Target]);
    EXPECT_EQ(stream.submission[DecodeBuffer::ScaledTarget], stream.target.get());
    EXPECT_TRUE(stream.submission[DecodeBuffer::ScalerCoefficients]);
    const Bytes message = Stream::ReadAll(stream.submission[DecodeBuffer::Message]);
    const auto view = MessageView::Open(message);
    ASSERT_TRUE(view);
    EXPECT_EQ(view->ScaledWidth(), 4096u) << "the message has the ratio, which rounds 4097";
    EXPECT_EQ(view->ScaledHeight(), 1024u);
    stream.decoder.SetScaledOutput(32, 1024);
    EXPECT_EQ(stream.Decode(2), Status::Failed) << "the message has ratios below 256, and 8192 / 32 is 256";
}

TEST(BitstreamDecoder, StoresReferencesInSeparateSurfaces) {
    Stream stream({ItemMessage, SwizzleModes});
    stream.decoder.internalTargets = true;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    using Indices = std::array<uint8_t, InternalTargets::kMostReferences>;
    // Decodes the picture `index`, and returns the surfaces that the engine gets: that of the picture, then
    // those of its references.
    const auto decode = [&](uint8_t index, std::initializer_list<uint8_t> references) {
        Indices indices;
        indices.fill(0xFF);
        std::ranges::copy(references, indices.begin());
        stream.decoder.references = {.index = index, .references = indices};
        EXPECT_EQ(stream.Decode(1), Status::Ok);
        EXPECT_FALSE(stream.submission[DecodeBuffer::Reference]);
        std::array<VideoSurface*, 3> surfaces;
        std::ranges::copy_n(stream.submission.internalTargets.begin(), 3, surfaces.begin());
        return surfaces;
    };
    // A picture without references, and one that refers to it.
    const auto first = decode(0, {});
    EXPECT_TRUE(first[0]);
    EXPECT_FALSE(first[1]);
    const auto second = decode(1, {0});
    EXPECT_NE(second[0], first[0]);
    EXPECT_EQ(second[1], first[0]);
    // The second field of the same frame.
    EXPECT_EQ(decode(1, {0, 1})[0], second[0]);
    // Picture 0 is no longer needed, so its surface is reused. Picture 9 was never decoded.
    const auto third = decode(2, {1, 9});
    EXPECT_EQ(third[0], first[0]);
    EXPECT_EQ(third[1], second[0]);
    EXPECT_FALSE(third[2]);

    const Bytes message = Stream::ReadAll(stream.submission[DecodeBuffer::Message]);
    // The last item of the message describes the references. Before it are the header, the list of five
    // items with 16 bytes for each, and the other four items.
    const size_t record =
        /*header*/ 40 + /*list*/ 5 * 16 + /*picture*/ 188 + /*H.264*/ 1124 + /*stream*/ 68 + /*output*/ 168;
    // Offsets in this item. Of addresses, it has the lower 32 bits here.
    constexpr size_t kRows = 8, kReferenceCount = 28, kTargetAddress = 32, kReferenceAddresses = 40;
    const auto address = [](VideoSurface* surface) {
        return static_cast<uint32_t>(surface->MainPlane()->GetGpuAddress());
    };
    EXPECT_EQ(ReadU32(message, record + kRows), 256u) << "240, rounded up to a multiple of 32";
    EXPECT_EQ(ReadU32(message, record + kReferenceCount), 2u);
    EXPECT_EQ(ReadU32(message, record + kTargetAddress), address(third[0]));
    EXPECT_EQ(ReadU32(message, record + kReferenceAddresses), address(third[1]));
    EXPECT_EQ(ReadU32(message, record + kReferenceAddresses + 4), address(third[1]))
        << "instead of the missing reference, picture 9";
}

/// The engine would read and write past the end of memory that was allocated for smaller pictures.
TEST(BitstreamDecoder, RefusesLargerPicturesUntilItIsReset) {
    Stream stream({ItemMessage, SwizzleModes});
    stream.decoder.internalTargets = true;
    stream.decoder.references = {.index = 0};
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);

    // The second picture is larger, and refers to the first one.
    stream.decoder.references = {.index = 1};
    ASSERT_EQ(CreateSurface(*stream.bed.dx9.Library(), stream.target, 640, 480, SurfaceFormat::NV12,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    const auto send = [&] {
        EXPECT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        EXPECT_EQ(stream.Send(SurfaceFormat::PictureParamsData, WordsOf(2, 640, 480)), Status::Ok);
        EXPECT_EQ(stream.SendBitstream(Ramp(300)), Status::Ok);
    };
    send();
    EXPECT_EQ(stream.decoder.EndPicture(*stream.target), Status::Failed) << "the decoder wasn't reset";
    send();
    ASSERT_EQ(stream.decoder.Reconfigure(), Status::Ok);
    ASSERT_EQ(stream.decoder.EndPicture(*stream.target), Status::Ok);
    ASSERT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Ok);
    EXPECT_TRUE(stream.submission.internalTargets[0]) << "the surface of the picture itself";
    EXPECT_FALSE(stream.submission.internalTargets[1])
        << "the first picture has another size, and so is no reference";
}

TEST(BitstreamDecoder, BuildsMessagesThatOpenAndCloseAStreamOnTheGpu) {
    Stream stream({ItemMessage, AuxBuffer});
    EXPECT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Failed) << "not initialised";
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.decoder.BuildCreateMessage(stream.submission), Status::Ok);
    Bytes message = Stream::Read(stream.submission[DecodeBuffer::Message], 1024);
    auto view = MessageView::Open(message);
    ASSERT_TRUE(view);
    EXPECT_EQ(view->Type(), sim::MessageType::Create);
    EXPECT_EQ(view->Width(), 320u);
    EXPECT_TRUE(stream.submission[DecodeBuffer::Aux]);
    ASSERT_EQ(stream.decoder.BuildDestroyMessage(stream.submission), Status::Ok);
    message = Stream::Read(stream.submission[DecodeBuffer::Message], 1024);
    view = MessageView::Open(message);
    ASSERT_TRUE(view);
    EXPECT_EQ(view->Type(), sim::MessageType::Destroy);
}

TEST(BitstreamDecoder, CanBeInitializedAfterAnyGpuAllocationFailed) {
    Stream stream({ItemMessage, AuxBuffer}, {.numInputBuffers = 3, .disableRenaming = true});
    // Each time, a later allocation fails, until the decoder finds enough memory.
    int nth = 1;
    for (;; ++nth) {
        stream.bed.bed.faults.FailAllocation(nth);  // of GPU memory
        if (stream.decoder.Init() == Status::Ok) break;
        EXPECT_FALSE(stream.decoder.IsInitialized());
        EXPECT_EQ(stream.decoder.BeginPicture(), Status::Failed);
    }
    EXPECT_GT(nth, 15) << "the decoder makes more buffers than that";
    stream.bed.bed.faults.FailAllocation(0);  // no more failures
    EXPECT_EQ(stream.decoder.Init(), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    stream.decoder.ReleaseBuffers();
    EXPECT_EQ(stream.decoder.BeginPicture(), Status::Failed);
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    EXPECT_EQ(stream.Decode(2), Status::Ok);
}

TEST(BitstreamDecoder, CanBeInitializedAfterAnyHeapAllocationFailed) {
    Stream stream({ItemMessage, AuxBuffer}, {.numInputBuffers = 3});
    // Each time, a later allocation fails, until none does. The decoder may return a failure or throw.
    size_t nth = 1;
    for (bool failed = true; failed; ++nth) {
        try {
            const FailingHeap heap(nth);
            const Status status = stream.decoder.Init();
            failed = heap.HasFailed();
            EXPECT_EQ(status == Status::Ok, stream.decoder.IsInitialized());
        } catch (const std::bad_alloc&) {
            EXPECT_FALSE(stream.decoder.IsInitialized());
        }
        stream.decoder.ReleaseBuffers();
    }
    EXPECT_GT(nth, 10u) << "the decoder allocates more often than that";
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    EXPECT_EQ(stream.Decode(1), Status::Ok);
}

TEST(BitstreamDecoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
    Stream stream;
    ASSERT_EQ(stream.decoder.Init(), Status::Ok);
    const Bytes parameters = WordsOf(1, 320, 240), bitstream = Ramp(5000),
                control = SliceControl({{0, 4000}, {4000, 1000}});
    const HostBuffer buffers[] = {{SurfaceFormat::PictureParamsData, parameters},
                                  {SurfaceFormat::SliceControlData, control},
                                  {SurfaceFormat::BitStreamData, bitstream}};
    const auto step = [&] {
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.decoder.ExecuteBuffers(buffers), Status::Ok);
        ASSERT_EQ(stream.decoder.EndPicture(*stream.target), Status::Ok);
        ASSERT_EQ(stream.decoder.BuildDecodeMessage(stream.submission), Status::Ok);
        stream.Answer(1);
    };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

}  // namespace
}  // namespace mmd::picture_cycle_test
