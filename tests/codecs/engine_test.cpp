#include <algorithm>
#include <gmock/gmock.h>

#include "codecs/messages.h"
#include "codecs/surface.h"
#include "simulator/bitstream/jpeg_syntax.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/gpu/gpu_stream.h"
#include "simulator/player/clip_file.h"

namespace mmd::engine_test {
namespace {

using sim::Allocation;
using sim::ByteList;
using sim::ByteView;
using sim::Codec;
using sim::DecodeJpeg;
using sim::Fault;
using sim::FaultKind;
using sim::Frame;
using sim::GpuModel;
using sim::MessageType;
using sim::NoFaults;
using sim::TestPicture;
using testing::ElementsAre;

// GPUs whose messages have a fixed layout, a list of items, and a list of items with a table of buffers.
constexpr GpuModel kFixedForm{.family = 130, .revision = 80};
constexpr GpuModel kItemForm{.family = 143, .revision = 0};
constexpr GpuModel kTableForm{.family = 146, .revision = 1};

/// The engine's numbers for what it uses a buffer for.
enum Use : uint32_t {
    kMessage = 0,
    kTarget = 2,
    kFeedback = 3,
    kBitstream = 256,
    kResidual = 514,
    kMatrices = 516,
    kScaled = 517
};
/// The place of a buffer in the table of buffers.
struct TablePlace {
    Use use;
    uint32_t entry;  ///< index of its address
    uint32_t mask;   ///< the bit that says whether the job has this buffer
};
constexpr TablePlace kTable[] = {{kMessage, 0, 1},     {kTarget, 2, 8},        {kBitstream, 4, 4},
                                 {kFeedback, 6, 0x10}, {kMatrices, 10, 0x200}, {kScaled, 11, 0x400},
                                 {kResidual, 15, 0x80}};

/// Replaces the driver: writes messages and data to GPU memory, and passes their addresses to the simulated
/// decode engine.
class Driver {
public:
    explicit Driver(const GpuModel& model)
        : stream(model), form_(model.family >= 141 ? Form::Items : Form::Fixed) {
        for (Use use : {kMessage, kTarget, kFeedback, kBitstream, kResidual, kMatrices, kScaled}) {
            buffers_[use] = stream.Allocate(kBufferBytes);
        }
        auto engine = std::make_unique<sim::DecodeEngine>();
        engine_ = engine.get();
        stream.gpu.SetEngine(sim::Engine::Decode, std::move(engine));
    }

    std::span<std::byte> operator[](Use use) { return buffers_[use].bytes; }
    sim::DecodeEngine& Engine() { return *engine_; }

    /// Sends a message, and the buffers `others` with it. Returns the faults that the simulated GPU reports.
    std::vector<Fault> Send(const MessageContent& content, std::initializer_list<Use> others = {}) {
        std::ranges::copy(WriteMessage(form_, content), buffers_[kMessage].bytes.begin());
        std::vector<Use> uses{kMessage};
        uses.insert(uses.end(), others);
        std::vector<sim::Relocation> relocations;
        for (Use use : uses) relocations.push_back(sim::InUse(buffers_[use]));
        return stream.Run(WriteJob(uses), relocations, sim::Engine::Decode);
    }

    std::vector<Fault> Open(Codec codec, uint32_t handle = 1) {
        MessageContent content;
        content.type = MessageType::Create;
        content.codec = codec;
        content.streamHandle = handle;
        return Send(content);
    }
    std::vector<Fault> Close(uint32_t handle = 1) {
        MessageContent content;
        content.type = MessageType::Destroy;
        content.streamHandle = handle;
        return Send(content);
    }
    /// Clears the feedback buffer, and writes the header that chooses one of its three layouts. A buffer that
    /// begins with 2048 or 131072, its size in bytes, has a fixed layout.
    void PrepareFeedback(std::initializer_list<uint32_t> words) {
        std::ranges::fill(buffers_[kFeedback].bytes.first(256), std::byte{0});
        std::memcpy(buffers_[kFeedback].bytes.data(), words.begin(), words.size() * 4);
    }
    /// Reads what the engine has written to the feedback buffer.
    uint32_t Feedback(size_t offset) { return sim::ReadU32(buffers_[kFeedback].bytes, offset); }

    static constexpr uint32_t kBufferBytes = 0x100000;
    sim::GpuStream stream;

private:
    /// Writes the commands that pass the buffers' addresses to the engine and start it.
    std::vector<uint32_t> WriteJob(const std::vector<Use>& uses) {
        const auto low = [&](Use use) { return uint32_t(buffers_[use].address); };
        const auto high = [&](Use use) { return uint32_t(buffers_[use].address >> 32); };
        std::vector<uint32_t> words;
        if (stream.gpu.GetModel().family == 146) {
            // Two packets, which begin with their size in bytes and their type. The first one says that the
            // job is for decoding, and its size. The second one has the mask of buffers and a table of their
            // addresses in two halves.
            constexpr uint32_t kJobPacket = 0x30000001, kDecode = 3, kTablePacket = 1;
            constexpr uint32_t kJobPacketBytes = 16, kTablePacketBytes = 140,
                               kJobBytes = kJobPacketBytes + kTablePacketBytes;
            words = {kJobPacketBytes, kJobPacket, kDecode, kJobBytes, kTablePacketBytes, kTablePacket, 0};
            words.resize(kJobBytes / 4);
            constexpr size_t kMask = 6, kHigh = 7, kLow = 8;  // indices of the mask and the first address
            for (const auto& [use, entry, mask] : kTable) {
                if (std::ranges::find(uses, use) == uses.end()) continue;
                words[kMask] |= mask;
                words[kHigh + 2 * entry] = high(use);
                words[kLow + 2 * entry] = low(use);
            }
            return words;
        }
        // Pairs of a register and its value. The engine takes an address when the buffer's use is written,
        // which the register has in its bits from 1 on.
        const uint32_t base = stream.gpu.GetModel().family == 143 ? 0x500 : 0x3BC0;
        const uint32_t useRegister = base + 3, lowAddress = base + 4, highAddress = base + 5,
                       start = base + 6;
        for (Use use : uses) {
            const uint32_t writes[] = {lowAddress, low(use), highAddress, high(use), useRegister, 2 * use};
            words.insert(words.end(), std::begin(writes), std::end(writes));
        }
        constexpr uint32_t kEndOfJob = 1024;  // in place of a use
        words.insert(words.end(), {start, 1, useRegister, 2 * kEndOfJob});
        return words;
    }

    const Form form_;
    std::map<Use, Allocation> buffers_;
    sim::DecodeEngine* engine_;
};

void Fill(std::span<std::byte> buffer, const ByteList& bytes) { std::ranges::copy(bytes, buffer.begin()); }

/// Decodes a whole clip. Fails if a picture differs from `frames`, or if the GPU reports a fault.
template <class Clip>
void ExpectSamePictures(const GpuModel& model, const std::string& name, const std::vector<Frame>& frames,
                        ByteView stream) {
    SCOPED_TRACE(testing::Message() << name << " on family " << model.family);
    const Clip clip(stream);
    Driver driver(model);
    ASSERT_EQ(driver.Open(Describe(clip, 0).codec), NoFaults());
    for (size_t i = 0; i < clip.Pictures().size(); ++i) {
        const auto& picture = clip.Pictures()[i];
        const Frame& frame = frames.at(picture.shown);
        // Write the buffers that the driver would write: bitstream, matrices, feedback and message.
        const Surface surface(frame.width, frame.height, picture.sequence.bitDepthLumaMinus8 > 0 ? 2 : 1);
        const ByteList bitstream = WriteBitstream(picture.slices);
        Fill(driver[kBitstream], bitstream);
        Fill(driver[kMatrices], Matrices(picture));
        driver.PrepareFeedback({2048});
        MessageContent content = Describe(clip, i);
        content.feedbackNumber = static_cast<uint32_t>(i + 1);
        content.bitstreamBytes = static_cast<uint32_t>(bitstream.size());
        content.target = surface.Fields();
        ASSERT_EQ(driver.Send(content, {kBitstream, kTarget, kFeedback, kMatrices}), NoFaults());
        // The engine must report the picture as intact, and the target must have the correct frame.
        constexpr size_t kNumber = 4, kStatus = 8;  // offsets in the feedback buffer
        EXPECT_EQ(driver.Feedback(kNumber), i + 1);
        EXPECT_EQ(driver.Feedback(kStatus), 0u);
        ASSERT_EQ(surface.Differences(driver[kTarget], frame), 0u) << "picture " << i;
    }
    EXPECT_EQ(driver.Close(), NoFaults());
}

TEST(SimulatedDecodeEngine, DecodesH264AndHevcOnEachGpuGeneration) {
    const ByteList h264 = sim::LoadClip("h264_baseline.h264"), hevc = sim::LoadClip("hevc_main10.hevc");
    const std::vector<Frame> h264Frames = sim::LoadPictures("h264_baseline.h264"),
                             hevcFrames = sim::LoadPictures("hevc_main10.hevc");
    for (const GpuModel& model : {kFixedForm, kItemForm, kTableForm}) {
        ExpectSamePictures<sim::H264Clip>(model, "H.264", h264Frames, h264);
        ExpectSamePictures<sim::HevcClip>(model, "HEVC", hevcFrames, hevc);
    }
}

/// A message for a VC-1 picture. `structure` is 3 for a frame, 1 for a top field, 2 for a bottom field.
MessageContent Vc1Picture(uint32_t structure = 3) {
    MessageContent content;
    content.codec = Codec::Vc1;
    content.feedbackNumber = 77;
    content.width = 320;
    content.height = 192;
    content.bitstreamBytes = 256;
    content.target = Surface(320, 192).Fields();
    // The engine's record for VC-1 has 36 bytes.
    content.record.resize(36);
    constexpr size_t kStructure = 16;  // offset in the engine's record for VC-1
    PutU32(content.record, kStructure, structure);
    return content;
}

/// A test picture contains the codec, the picture's number, and a checksum of the bitstream. So tests of the
/// driver can pass bitstreams that no decoder can read.
TEST(SimulatedDecodeEngine, DrawsTestPicturesForUndecodableBitstreams) {
    Driver driver(kFixedForm);
    EXPECT_EQ(driver.Open(Codec::Vc1), NoFaults());
    Fill(driver[kBitstream], ByteList(256, std::byte{0x5A}));
    driver.PrepareFeedback({2048});
    const TestPicture expected{/*VC-1*/ 1, /*number=*/77, sim::Crc32(ByteList(256, std::byte{0x5A}))};
    const size_t pitch = Surface(320, 192).Fields().lumaPitch;

    EXPECT_EQ(driver.Send(Vc1Picture(), {kBitstream, kTarget, kFeedback}), NoFaults());
    EXPECT_EQ(TestPicture::Read(driver[kTarget], pitch, 320), expected);

    // A bottom field leaves the lines of the top field as they are.
    constexpr uint32_t kBottomField = 2;
    std::ranges::fill(driver[kTarget], std::byte{0});
    EXPECT_EQ(driver.Send(Vc1Picture(kBottomField), {kBitstream, kTarget, kFeedback}), NoFaults());
    EXPECT_EQ(TestPicture::Read(driver[kTarget].subspan(pitch), 2 * pitch, 320), expected);
    EXPECT_TRUE(
        std::ranges::all_of(driver[kTarget].first(pitch), [](std::byte b) { return b == std::byte{0}; }));
}

/// With H.264, the slice header says whether the picture is a field. The test writes the header of a bottom
/// field, and then data that can't be decoded.
TEST(SimulatedDecodeEngine, DrawsTestPicturesOfH264FieldsIntoTheirLines) {
    const ByteList stream = sim::LoadClip("h264_interlaced.h264");
    const sim::H264Clip clip(stream);
    MessageContent content = Describe(clip, 0);
    sim::BitWriter slice;
    slice.Bits(0x01, 8);  // nal_ref_idc 0
    slice.Unsigned(0);    // first_mb_in_slice
    slice.Unsigned(7);    // slice_type: intra
    slice.Unsigned(0);    // pic_parameter_set_id
    slice.Bits(0, clip.Pictures()[0].sequence.log2MaxFrameNumMinus4 + 4);
    slice.Bits(3, 2);  // field_pic_flag and bottom_field_flag
    slice.Bits(static_cast<uint32_t>(clip.Pictures()[0].orderCount[1]),
               clip.Pictures()[0].sequence.log2MaxOrderCountLsbMinus4 + 4);
    slice.Bits(0x55555555, 32);
    slice.Close();
    const ByteList bitstream = WriteBitstream({slice.Bytes()});

    Driver driver(kFixedForm);
    driver.Open(Codec::H264Next);
    Fill(driver[kBitstream], bitstream);
    driver.PrepareFeedback({2048});
    const Surface surface(content.width, content.height);
    content.bitstreamBytes = static_cast<uint32_t>(bitstream.size());
    content.target = surface.Fields();
    EXPECT_EQ(driver.Send(content, {kBitstream, kTarget, kFeedback}), NoFaults());
    // The bottom field begins at the second line, and has every second one.
    const size_t pitch = content.target.lumaPitch;
    const TestPicture expected{/*H.264*/ 7, /*number=*/0, sim::Crc32(bitstream)};
    EXPECT_EQ(TestPicture::Read(driver[kTarget].subspan(pitch), 2 * pitch, content.width), expected);
    EXPECT_EQ(sim::ReadU32(driver[kTarget], 0), 0u) << "the first line belongs to the top field";
}

TEST(SimulatedDecodeEngine, DecodesMotionJpegIntoYuy2Surfaces) {
    const ByteList stream = sim::LoadClip("jpeg_422.mjpeg");
    const ByteView image = sim::jpeg::SplitImages(stream)[0];
    const Frame frame = DecodeJpeg(image);
    const auto header = sim::jpeg::ReadFrameHeader(image);
    ASSERT_TRUE(header);
    EXPECT_THAT(header->sampling, ElementsAre(0x21, 0x11, 0x11)) << "4:2:2";
    constexpr uint32_t kPitch = 384;  // in pixels
    for (const GpuModel& model : {kFixedForm, kItemForm}) {
        Driver driver(model);
        EXPECT_EQ(driver.Open(Codec::MotionJpeg), NoFaults());
        std::ranges::copy(image, driver[kBitstream].begin());
        driver.PrepareFeedback({2048});
        MessageContent content;
        content.codec = Codec::MotionJpeg;
        content.width = header->width;
        content.height = header->height;
        content.bitstreamBytes = static_cast<uint32_t>(image.size());
        content.target = {kPitch, 0, 0, 0};  // without a plane for chroma
        EXPECT_EQ(driver.Send(content, {kBitstream, kTarget, kFeedback}), NoFaults());
        for (uint32_t i = 0; i < frame.width * frame.height; ++i) {
            // YUY2 has luma and chroma by turns: Y0 Cb Y1 Cr.
            const size_t at = 2 * (i / frame.width * kPitch + i % frame.width);
            ASSERT_EQ(sim::ReadU8(driver[kTarget], at), frame.planes[0][i]);
            ASSERT_EQ(sim::ReadU8(driver[kTarget], at + 1), frame.planes[1 + i % 2][i]);
        }
    }
}

TEST(SimulatedDecodeEngine, DownscalesPicturesIntoTheScaledTarget) {
    for (const GpuModel& model : {kFixedForm, kItemForm}) {
        Driver driver(model);
        const ByteList stream = sim::LoadClip("h264_baseline.h264");
        const sim::H264Clip clip(stream);
        const Frame frame = sim::LoadPictures("h264_baseline.h264")[0];
        const ByteList bitstream = WriteBitstream(clip.Pictures()[0].slices);
        driver.Open(Codec::H264Next);
        Fill(driver[kBitstream], bitstream);
        driver.PrepareFeedback({131072});
        MessageContent content = Describe(clip, 0);
        content.bitstreamBytes = static_cast<uint32_t>(bitstream.size());
        content.scaledWidth = content.width / 2;
        content.scaledHeight = content.height / 2;
        content.scaledTarget = Surface(content.scaledWidth, content.scaledHeight).Fields();
        EXPECT_EQ(driver.Send(content, {kBitstream, kScaled, kFeedback}), NoFaults());
        // Each sample must be the mean of four samples of the coded picture, which has 320 x 180. Rounding
        // may change it by 1.
        size_t wrongSamples = 0;
        for (uint32_t y = 0; y < 90; ++y) {
            for (uint32_t x = 0; x < 160; ++x) {
                const auto at = [&](uint32_t column, uint32_t row) {
                    return frame.planes[0][(2 * y + row) * frame.width + 2 * x + column];
                };
                const int mean = (at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1) + 2) / 4;
                wrongSamples += std::abs(mean - int(sim::ReadU8(driver[kScaled],
                                                                y * content.scaledTarget.lumaPitch + x))) > 1;
            }
        }
        EXPECT_EQ(wrongSamples, 0u);
    }
}

TEST(SimulatedDecodeEngine, WritesStatusReportsInEachFeedbackLayout) {
    Driver driver(kItemForm);
    driver.Open(Codec::Vc1);
    struct Layout {
        std::initializer_list<uint32_t> words;  ///< the header that the driver writes
        size_t number, status, time;  ///< offsets of the picture's number, its status and decoding time
    };
    // Two layouts begin with the buffer's size. The last one is a list of items: a mark, the buffer's size
    // and the number of items, four zeros, then type, offset and size of each item, and a zero. The engine
    // ignores the item of type 9, and that of type 1 is for times.
    const Layout layouts[] = {{{2048}, 4, 8, 20},
                              {{131072}, 4, 8, 20},
                              {{44, 240, 2, 0, 0, 0, 0,  //
                                9, 76, 12, 0,            //
                                1, 88, 140, 0},
                               12,
                               16,
                               88 + 4}};
    for (const Layout& layout : layouts) {
        driver.PrepareFeedback(layout.words);
        constexpr uint32_t kSomeStatus = 5;
        driver.Engine().AnswerNext(kSomeStatus);
        EXPECT_EQ(driver.Send(Vc1Picture(), {kBitstream, kTarget, kFeedback}), NoFaults());
        EXPECT_EQ(driver.Feedback(layout.number), 77u);
        EXPECT_EQ(driver.Feedback(layout.status), kSomeStatus);
        EXPECT_GT(driver.Feedback(layout.time), 0u);

        // The engine can also report another picture's number.
        driver.Engine().AnswerNext(/*status=*/0, /*number=*/1234);
        driver.Send(Vc1Picture(), {kBitstream, kTarget, kFeedback});
        EXPECT_EQ(driver.Feedback(layout.number), 1234u);
        EXPECT_EQ(driver.Feedback(layout.status), 0u);
    }
}

TEST(SimulatedDecodeEngine, ReportsInvalidDecodeMessages) {
    Driver driver(kFixedForm);
    const auto expectBad = [](const std::vector<Fault>& faults) {
        EXPECT_THAT(KindsOf(faults), ElementsAre(FaultKind::BadMessage));
    };
    driver.PrepareFeedback({2048});
    // no stream is open
    expectBad(driver.Close());
    expectBad(driver.Send(Vc1Picture(), {kBitstream, kTarget, kFeedback}));
    // stream 2 is opened twice, and a picture is for stream 1
    constexpr uint32_t kStream = 2;
    EXPECT_EQ(driver.Open(Codec::Vc1, kStream), NoFaults());
    expectBad(driver.Open(Codec::Vc1, kStream));
    expectBad(driver.Send(Vc1Picture(), {kBitstream, kTarget, kFeedback}));
    // the bitstream is larger than its buffer
    MessageContent content = Vc1Picture();
    content.streamHandle = kStream;
    EXPECT_EQ(driver.Send(content, {kBitstream, kTarget, kFeedback}), NoFaults());
    content.bitstreamBytes = Driver::kBufferBytes + 1;
    expectBad(driver.Send(content, {kBitstream, kTarget, kFeedback}));
    // there is no feedback buffer
    content = Vc1Picture();
    content.streamHandle = kStream;
    expectBad(driver.Send(content, {kBitstream, kTarget}));
    // the codec isn't that of the stream
    content.codec = Codec::Mpeg4;
    expectBad(driver.Send(content, {kBitstream, kTarget, kFeedback}));
    // the stream was closed with its context
    driver.stream.gpu.CloseContext(0);
    expectBad(driver.Close(kStream));
}

/// Writes to the registers of the JPEG engine that make it decode an image. Pitches are in units of 16 bytes,
/// and that of chroma has two bytes for each sample. The newest GPU numbers the registers in another way, and
/// the oldest one needs a packet for each write.
std::vector<uint32_t> JpegCommands(const GpuModel& model, const Allocation& image, uint32_t bytes,
                                   const Allocation& target, const sim::PlaneFields& fields) {
    const auto low = [](const Allocation& a) { return uint32_t(a.address); };
    const auto high = [](const Allocation& a) { return uint32_t(a.address >> 32); };
    const bool newest = model.family == 143;
    const uint32_t base = model.family == 130 ? 0x3800 : 0x7E00;
    const auto number = [&](uint32_t offset, uint32_t newNumber) {
        return newest ? newNumber : base + offset;
    };
    const std::pair<uint32_t, uint32_t> writes[] = {
        {number(0x45A, 0x40E1), high(image)},  // address of the image
        {number(0x45B, 0x40E0), low(image)},
        {number(0x202, 0x4002), bytes / 4},              // its size in dwords
        {number(0x222, 0x401F), fields.lumaPitch / 16},  // pitches of the target
        {number(0x22B, 0x4020), fields.chromaPitch * 2 / 16},
        {number(0x438, 0x40E3), high(target)},  // its address
        {number(0x439, 0x40E2), low(target)},
        {number(0x23E, 0x402C), 0},  // index of the luma plane, then its offset
        {number(0x23F, 0x402D), fields.lumaOffset},
        {number(0x23E, 0x402C), 1},  // index of the chroma plane, then its offset
        {number(0x23F, 0x402D), fields.chromaOffset},
        {number(0x200, 0x4000), 6},  // starts the engine
    };
    std::vector<uint32_t> words;
    for (const auto& [reg, value] : writes) {
        if (model.family == 130)
            words.insert(words.end(), {0xC0033702, 0x10000, reg, 0, value});  // writes a register
        else
            words.insert(words.end(), {reg, value});
    }
    return words;
}

TEST(SimulatedJpegEngine, DecodesImagesOnEachGpuGeneration) {
    const ByteList stream = sim::LoadClip("jpeg_420.mjpeg");
    const ByteView image = sim::jpeg::SplitImages(stream)[0];
    const Frame expected = DecodeJpeg(image);
    const Surface surface(expected.width, expected.height);
    for (const GpuModel& model : {kFixedForm, GpuModel{.family = 142, .revision = 1}, kItemForm}) {
        SCOPED_TRACE(model.family);
        sim::GpuStream gpu(model);
        const Allocation from = gpu.Allocate(0x20000), to = gpu.Allocate(surface.Size());
        std::ranges::copy(image, from.bytes.begin());
        // The engine reads images in units of 128 bytes.
        const uint32_t bytes = static_cast<uint32_t>(image.size() + 127) / 128 * 128;
        const auto run = [&] {
            return gpu.Run(JpegCommands(model, from, bytes, to, surface.Fields()),
                           {sim::InUse(from), sim::InUse(to)}, sim::Engine::Jpeg);
        };
        EXPECT_EQ(run(), NoFaults());
        for (uint32_t y = 0; y < expected.height; ++y) {
            for (uint32_t x = 0; x < expected.width; ++x) {
                ASSERT_EQ(sim::ReadU8(to.bytes, y * surface.Fields().lumaPitch + x),
                          expected.planes[0][y * expected.width + x]);
            }
        }
        // Without its first two bytes, the image can't be decoded, and the engine draws a test picture.
        std::ranges::fill(from.bytes.first(2), std::byte{0});
        EXPECT_EQ(run(), NoFaults());
        const TestPicture substitute{/*Motion JPEG*/ 8, /*number=*/0, sim::Crc32(from.bytes.first(bytes))};
        EXPECT_EQ(TestPicture::Read(to.bytes, surface.Fields().lumaPitch, surface.Fields().lumaPitch),
                  substitute);
    }
}

}  // namespace
}  // namespace mmd::engine_test
