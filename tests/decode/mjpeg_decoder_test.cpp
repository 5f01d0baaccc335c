#include "decode/codecs/mjpeg_decoder.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "decode/codec_stream.h"
#include "mmd/mjpeg_records.h"
#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"
#include "support/failing_heap.h"

namespace mmd::mjpeg_decoder_test {
namespace {

using sim::ReadU32;
using Bytes = std::vector<std::byte>;

/// The second buffer of a picture in a clip has the image, the first one its parameters.
constexpr size_t kImage = 1;

Bytes Join(std::initializer_list<Bytes> parts) {
    Bytes bytes;
    for (const Bytes& part : parts) bytes.insert(bytes.end(), part.begin(), part.end());
    return bytes;
}

/// A segment of a JPEG file: its marker, its length, and the content.
Bytes Segment(int marker, const Bytes& content) {
    const auto length = static_cast<int>(content.size() + 2);
    return Join({ToBytes({0xFF, marker, length >> 8, length & 0xFF}), content});
}

// The segments of images. Each table is a single byte, by which the tests recognise it.
const Bytes kStart = ToBytes({0xFF, 0xD8});
Bytes Huffman(int table) { return Segment(0xC4, ToBytes({table})); }
Bytes Quantization(int table) { return Segment(0xDB, ToBytes({table})); }
/// A frame header. `luma` and `chroma` are sampling factors: horizontal in the upper four bits, vertical in
/// the others. 0x22 and 0x11 are 4:2:0, 0x21 and 0x11 are 4:2:2.
Bytes Frame(int luma, int chroma, int width = 64, int height = 32, int components = 3) {
    return Segment(0xC0, ToBytes({8, height >> 8, height & 0xFF, width >> 8, width & 0xFF, components, 1,
                                  luma, 0, 2, chroma, 1, 3, chroma, 1}));
}
const Bytes kPicture = Frame(0x22, 0x11);
const Bytes kScan = Join({Segment(0xDA, ToBytes({3})), ToBytes({1, 2, 3, 0xFF, 0xD9})});

Bytes GetUsualTables() {
    const JpegSegment tables = GetStandardHuffmanTables();
    return {tables.begin(), tables.end()};
}

/// The image as a software decoder decodes it, with the chroma samples that an NV12 surface has, or a YUY2
/// surface (`isPacked`).
sim::Frame DecodeInSoftware(const Bytes& image, bool isPacked) {
    sim::Frame frame = sim::DecodeJpeg(image);
    for (size_t plane = 1; plane < frame.planes.size(); ++plane) {
        std::vector<uint16_t> samples;
        for (uint32_t y = 0; y < frame.height; y += isPacked ? 1 : 2) {
            for (uint32_t x = 0; x < frame.width; x += 2) {
                samples.push_back(frame.planes[plane][size_t{y} * frame.width + x]);
            }
        }
        frame.planes[plane] = samples;
    }
    return frame;
}

TEST(MjpegDecoder, DecodesTheSameFramesAsASoftwareDecoder) {
    for (const char* name : {"jpeg_420.mjpeg", "jpeg_422.mjpeg"}) {
        const sim::Clip clip = sim::OpenClip(name);
        // The first GPU has no separate JPEG engine.
        for (const sim::Chip& chip :
             {sim::kChip130, sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146}) {
            sim::Testbed bed({.chip = chip});
            sim::ClipPlayer player(bed.OpenDx9(), clip);
            const std::vector<sim::Frame> frames = player.Play();
            ASSERT_EQ(frames.size(), clip.pictures.size()) << name << " on " << chip.family;
            // On all but the first GPU, some work must go to the JPEG engine.
            const auto isForJpeg = [](const sim::SentWork& work) { return work.engine == sim::Engine::Jpeg; };
            EXPECT_EQ(std::ranges::any_of(bed.journal.submissions, isForJpeg), chip.family != 130);
            for (size_t i = 0; i < frames.size(); ++i) {
                const Bytes& image = clip.pictures[i].buffers[kImage].data;
                EXPECT_TRUE(frames[i] == DecodeInSoftware(image, clip.stream.format == sim::kYuy2))
                    << name << " " << i;
            }
        }
    }
}

/// Cameras code all images with the standard's Huffman tables, and leave these tables out of the images.
TEST(MjpegDecoder, UsesTheStandardHuffmanTablesWhenImagesHaveNone) {
    const sim::Clip complete = sim::OpenClip("jpeg_420.mjpeg");
    sim::Clip clip = complete;
    for (sim::Clip::Picture& picture : clip.pictures) {
        Bytes& image = picture.buffers[kImage].data;
        const auto headers = JpegHeaders::Read(image);
        // Remove the four tables, which follow one another.
        ASSERT_EQ(headers->huffmanTables.All().size(), 4u);
        const auto first = headers->huffmanTables.All().front().data() - image.data();
        const JpegSegment last = headers->huffmanTables.All().back();
        image.erase(image.begin() + first,
                    image.begin() + (last.data() - image.data()) + static_cast<ptrdiff_t>(last.size()));
    }
    sim::Testbed bed({.chip = sim::kChip143});
    const std::vector<sim::Frame> expected = sim::ClipPlayer(bed.OpenDx9(), complete).Play();
    EXPECT_TRUE(sim::ClipPlayer(bed.OpenDx9(), clip).Play() == expected);
}

/// A Motion JPEG decoder with its application. The images have 64 x 32 pixels.
struct Stream : DecoderStream<MjpegDecoder> {
    explicit Stream(SurfaceFormat format = SurfaceFormat::NV12) : DecoderStream({}, {}, {}, 64, 32) {
        MakeTarget(64, 32, format);
        EXPECT_EQ(decoder.Init(), Status::Ok);
    }

    Status SendImage(const Bytes& image) { return Send(SurfaceFormat::BitStreamData, image); }
    Status Begin() {
        if (const Status status = decoder.BeginPicture(); status != Status::Ok) return status;
        return Send(SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1)));
    }
    Status Decode(const Bytes& image) {
        Status status = Begin();
        if (status == Status::Ok) status = SendImage(image);
        return status == Status::Ok ? End() : status;
    }

    HostMjpegParameters parameters{.widthMinus1 = 63, .heightMinus1 = 31};
};

/// The test passes the images one after another. The decoder remembers tables that come without an image, and
/// inserts them into later images that lack them, right after the start, with Huffman tables first. If it
/// knows no Huffman tables, it inserts the standard's. `rest` is an image's header and data without tables.
TEST(MjpegDecoder, InsertsEarlierTablesIntoImagesWithoutTables) {
    const Bytes comment = Segment(0xFE, ToBytes({0xFF, 0xDA, 0xFF, 0xDB}));
    const Bytes rest = Join({kPicture, kScan});
    struct Case {
        const char* name;
        Bytes image;
        Bytes expected;  ///< the image for the engine; empty if there are only tables
    };
    const Case cases[] = {
        {"no tables yet", Join({kStart, rest}), Join({kStart, GetUsualTables(), rest})},
        {"tables on their own", Join({kStart, Huffman(1), Quantization(2), Huffman(3)}), {}},
        {"an image without tables", Join({kStart, comment, rest}),
         Join({kStart, Huffman(1), Huffman(3), Quantization(2), comment, rest})},
        {"an image with a Huffman table only", Join({kStart, Huffman(4), rest}),
         Join({kStart, Quantization(2), Huffman(4), rest})},
        {"an image with a quantisation table only", Join({kStart, Quantization(5), rest}),
         Join({kStart, Huffman(1), Huffman(3), Quantization(5), rest})},
        // these replace all earlier tables, so that no Huffman tables are known any longer
        {"other tables", Join({kStart, Quantization(6)}), {}},
        {"only one kind is known", Join({kStart, rest}),
         Join({kStart, GetUsualTables(), Quantization(6), rest})},
        {"all tables", Join({kStart, Quantization(7), Huffman(8), rest}),
         Join({kStart, Quantization(7), Huffman(8), rest})},
        {"tables are forgotten after a complete image", Join({kStart, rest}),
         Join({kStart, GetUsualTables(), rest})},
    };
    Stream stream;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        if (test.expected.empty()) {
            EXPECT_EQ(stream.Decode(test.image), DecoderBase::kPictureIncomplete);
            continue;
        }
        ASSERT_EQ(stream.Decode(test.image), Status::Ok);
        const auto sent = stream.Look(DecodeBuffer::Bitstream).first(test.expected.size());
        EXPECT_TRUE(std::ranges::equal(sent, test.expected));
    }
}

/// Images with more chroma than 4:2:0 need YUY2 surfaces.
TEST(MjpegDecoder, ChoosesTheOutputFormatByTheChromaSubsampling) {
    struct Case {
        int luma, chroma;  ///< sampling factors, as for `Frame`
        SurfaceFormat format;
    };
    // 4:2:0 has half the chroma samples in both directions. All other supported formats have more.
    const Case cases[] = {{0x22, 0x11, SurfaceFormat::NV12}, {0x21, 0x11, SurfaceFormat::YUY2},
                          {0x12, 0x11, SurfaceFormat::YUY2}, {0x22, 0x11, SurfaceFormat::NV12},
                          {0x22, 0x12, SurfaceFormat::YUY2}, {0x22, 0x21, SurfaceFormat::YUY2},
                          {0x41, 0x11, SurfaceFormat::YUY2}};
    Stream stream;
    // 4:4:4, and images with a single component.
    const auto refuse = [&stream] {
        for (const Bytes& frame : {Frame(0x11, 0x11), Frame(0x21, 0x21), Frame(0x22, 0x11, 64, 32, 1)}) {
            EXPECT_EQ(stream.Decode(Join({kStart, frame, kScan})), Status::Failed);
        }
    };
    refuse();
    EXPECT_FALSE(stream.decoder.NeedsIntermediateOutput(stream.target.get())) << "no image was accepted yet";
    for (const Case& test : cases) {
        EXPECT_EQ(stream.Decode(Join({kStart, Frame(test.luma, test.chroma), kScan})), Status::Ok);
        refuse();  // an unsupported format changes nothing
        EXPECT_EQ(stream.decoder.GetOutputFormat(), test.format) << test.luma;
        const bool isPacked = test.format == SurfaceFormat::YUY2;
        EXPECT_EQ(stream.decoder.NeedsIntermediateOutput(stream.target.get()), isPacked);
        EXPECT_EQ(stream.decoder.GetOutputConversionMode(),
                  isPacked ? OutputConversion::ToNv12 : OutputConversion::None);
    }
}

TEST(MjpegDecoder, RefusesMalformedAndOversizedImages) {
    // Decoders take up to eight Huffman tables, and 6656 bytes of quantisation tables.
    Bytes manyTables = kStart;
    for (int i = 0; i < 9; ++i) manyTables = Join({manyTables, Huffman(i)});
    const Bytes longTable = Segment(0xDB, Bytes(6700));
    const Bytes image = Join({kStart, kPicture, kScan});
    struct Case {
        const char* name;
        std::function<Status(Stream&)> send;
    };
    const auto sending = [](const Bytes& bitstream) {
        return [bitstream](Stream& stream) { return stream.SendImage(bitstream); };
    };
    const auto withSize = [](SurfaceFormat kind, size_t size) {
        return [kind, size](Stream& stream) { return stream.Send(kind, Bytes(size)); };
    };
    // Parameters have 44 bytes.
    const Case cases[] = {
        {"short parameters", withSize(SurfaceFormat::PictureParamsData, 43)},
        {"long parameters", withSize(SurfaceFormat::PictureParamsData, 45)},
        {"a kind of buffer for other codecs", withSize(SurfaceFormat::InverseQuantizationData, 44)},
        {"a segment without an end", sending(Bytes(image.begin(), image.begin() + 10))},
        {"a segment without a length", sending(Join({kStart, ToBytes({0xFF, 0xDB, 0})}))},
        {"a segment that is shorter than its length",
         sending(Join({kStart, ToBytes({0xFF, 0xDB, 0, 1, 0})}))},
        {"no start", sending(Join({kPicture, kScan}))},
        {"two sizes", sending(Join({kStart, Frame(0x22, 0x11, 640, 480), kPicture, kScan}))},
        {"too many tables", sending(manyTables)},
        {"too long a table", sending(Join({kStart, longTable}))},
    };
    for (const Case& test : cases) {
        Stream stream;
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        EXPECT_EQ(test.send(stream), Status::Failed) << test.name;
        EXPECT_EQ(stream.End(), DecoderBase::kPictureIncomplete) << test.name;
    }
    Stream stream;
    for (const Bytes& frame : {Frame(0x22, 0x11, 65, 32), Frame(0x22, 0x11, 64, 33)}) {
        EXPECT_EQ(stream.Decode(Join({kStart, frame, kScan})), Status::Failed) << "larger than the decoder";
    }
    // The first image is accepted, as its size is only checked at the end of the picture.
    EXPECT_EQ(stream.Begin(), Status::Ok);
    EXPECT_EQ(stream.SendImage(Join({kStart, Frame(0x22, 0x11, 640, 480), kScan})), Status::Ok);
    EXPECT_EQ(stream.SendImage(image), Status::Failed) << "a second image for the same picture";
    EXPECT_EQ(stream.End(), Status::Failed) << "the first image is too large";
}

/// The engine would decode progressive and arithmetically coded images, and those with more than eight bits,
/// to noise.
TEST(MjpegDecoder, RefusesProgressiveArithmeticAndTwelveBitImages) {
    constexpr struct {
        int marker;  ///< of the frame header, which says how the image is coded: 0xC0 and 0xC1 are sequential
        int bits;    ///< of a sample
        Status status;
    } kCases[] = {{0xC0, 8, Status::Ok},     {0xC1, 8, Status::Ok},     {0xC2, 8, Status::Failed},
                  {0xC3, 8, Status::Failed}, {0xC9, 8, Status::Failed}, {0xCA, 8, Status::Failed},
                  {0xC1, 12, Status::Failed}};
    for (const auto& [marker, bits, status] : kCases) {
        Bytes frame = kPicture;
        constexpr size_t kMarker = 1, kBits = 4;  // offsets in the header
        frame[kMarker] = std::byte(marker);
        frame[kBits] = std::byte(bits);
        EXPECT_EQ(Stream().Decode(Join({kStart, frame, kScan})), status) << marker << ", " << bits;
    }
}

/// With YUY2 surfaces, an image can be a single field.
TEST(MjpegDecoder, WritesAFieldToEverySecondLineOfTheTarget) {
    struct Case {
        uint8_t structure;      ///< what the image is
        uint32_t pitchInLines;  ///< from a line of the image to the next, in lines of the target
        uint32_t start;         ///< the target's line for the image's first one
        PlaneRole lines;
    };
    constexpr size_t kPitch = 112, kLumaOffset = 128, kChromaOffset = 136;  // offsets in the message
    const Case cases[] = {{HostMjpegParameters::kFrame, 1, 0, PlaneRole::Frame},
                          {HostMjpegParameters::kTopField, 2, 0, PlaneRole::TopField},
                          {HostMjpegParameters::kBottomField, 2, 1, PlaneRole::BottomField}};
    Stream stream(SurfaceFormat::YUY2);
    const uint32_t lineBytes =
        stream.target->MainPlane()->pitch * stream.target->MainPlane()->bytesPerElement;
    for (const Case& test : cases) {
        stream.parameters.structure = test.structure;
        // A field has half the target's rows. An image with one row more is refused.
        const int rows = test.lines == PlaneRole::Frame ? 32 : 16;
        EXPECT_EQ(stream.Decode(Join({kStart, Frame(0x21, 0x11, 64, rows + 1), kScan})), Status::Failed);
        ASSERT_EQ(stream.Decode(Join({kStart, Frame(0x21, 0x11, 64, rows), kScan})), Status::Ok);
        const auto message = stream.Look(DecodeBuffer::Message);
        EXPECT_EQ(ReadU32(message, kPitch), test.pitchInLines * lineBytes / 2) << "in pixels of two bytes";
        EXPECT_EQ(ReadU32(message, kLumaOffset), test.start * lineBytes);
        EXPECT_EQ(ReadU32(message, kChromaOffset), test.start * lineBytes);
        EXPECT_EQ(stream.submission.engineOption, test.lines != PlaneRole::Frame);
        EXPECT_EQ(stream.decoder.GetOutputLines(), test.lines);
    }
}

TEST(MjpegDecoder, DecodesWithoutHeapAllocationsOnceWarmedUp) {
    Stream stream;
    const Bytes image = Join({kStart, kPicture, kScan});
    const HostBuffer buffers[] = {
        {SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&stream.parameters, 1))},
        {SurfaceFormat::BitStreamData, image}};
    const auto step = [&] {
        ASSERT_EQ(stream.decoder.BeginPicture(), Status::Ok);
        ASSERT_EQ(stream.decoder.ExecuteBuffers(buffers), Status::Ok);
        ASSERT_EQ(stream.End(), Status::Ok);
    };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step), 0u);
}

}  // namespace
}  // namespace mmd::mjpeg_decoder_test
