#include <gtest/gtest.h>

#include "codecs/surface.h"
#include "simulator/bitstream/jpeg_syntax.h"
#include "simulator/gpu/engines/jpeg_picture.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/player/clip_file.h"

namespace mmd::target_test {
namespace {

using sim::ByteList;
using sim::ByteView;
using sim::DecodeJpeg;
using sim::DecodeTarget;
using sim::Frame;
using sim::PlanarPicture;
using sim::TestPicture;

/// Downscales the chroma planes of a 4:4:4 frame 2:1.
Frame WithSharedChroma(Frame frame) {
    for (int i = 1; i < 3; ++i) {
        std::vector<uint16_t> plane;
        for (uint32_t y = 0; y < frame.height; y += 2) {
            for (uint32_t x = 0; x < frame.width; x += 2)
                plane.push_back(frame.planes[i][y * frame.width + x]);
        }
        frame.planes[i] = plane;
    }
    return frame;
}

TEST(SimulatedJpegDecoder, DecodesImagesIntoNv12Surfaces) {
    const ByteList stream = sim::LoadClip("jpeg_420.mjpeg");
    const auto images = sim::jpeg::SplitImages(stream);
    ASSERT_EQ(images.size(), 6u);
    sim::JpegPicture decoder;
    sim::Complaints complaints;
    for (ByteView image : images) {
        const auto picture = decoder.Decode(image, complaints);
        ASSERT_TRUE(picture);
        const Surface surface(picture->Width(), picture->Height());
        ByteList memory(surface.Size());
        DecodeTarget(memory, surface.Fields(), picture->Width(), picture->Height()).Store(*picture);
        EXPECT_EQ(surface.Differences(memory, WithSharedChroma(DecodeJpeg(image))), 0u);
    }
}

TEST(SimulatedJpegDecoder, DecodesImagesIntoYuy2Surfaces) {
    const ByteList stream = sim::LoadClip("jpeg_422.mjpeg");
    const ByteView image = sim::jpeg::SplitImages(stream).at(2);
    sim::JpegPicture decoder;
    sim::Complaints complaints;
    const auto picture = decoder.Decode(image, complaints);
    ASSERT_TRUE(picture);
    constexpr uint32_t kPitch = 384;  // in pixels of two bytes
    ByteList memory(size_t{2} * kPitch * picture->Height());
    DecodeTarget(memory, {kPitch, 0, 0, 0}, picture->Width(), picture->Height()).Store(*picture);
    const Frame frame = DecodeJpeg(image);
    size_t differences = 0;
    for (uint32_t y = 0; y < frame.height; ++y) {
        for (uint32_t x = 0; x < frame.width; ++x) {
            // YUY2 has luma and chroma by turns: Y0 Cb Y1 Cr.
            const size_t at = 2 * (size_t{y} * kPitch + x), sample = size_t{y} * frame.width + x;
            differences += sim::ReadU8(memory, at) != frame.planes[0][sample];
            differences += sim::ReadU8(memory, at + 1) != frame.planes[1 + x % 2][sample];
        }
    }
    EXPECT_EQ(differences, 0u);
}

TEST(SimulatedJpegDecoder, ReportsDamagedImages) {
    ByteList stream = sim::LoadClip("jpeg_422.mjpeg");
    sim::JpegPicture decoder;
    sim::Complaints complaints;
    EXPECT_FALSE(decoder.Decode({}, complaints));
    EXPECT_FALSE(std::exchange(complaints.damage, {}).empty());
    EXPECT_FALSE(decoder.Decode(ByteView(stream).first(300), complaints)) << "the image is incomplete";
    EXPECT_FALSE(std::exchange(complaints.damage, {}).empty());
    // a marker in the midst of the data, for a frame that is coded in another way
    stream[700] = std::byte{0xFF};
    stream[701] = std::byte{0xC3};
    decoder.Decode(stream, complaints);
    EXPECT_FALSE(std::exchange(complaints.damage, {}).empty());
    EXPECT_TRUE(decoder.Decode(sim::LoadClip("jpeg_422.mjpeg"), complaints));
    EXPECT_EQ(complaints.damage, "");
}

/// A picture with the luma 100 in its left half, 200 in its right half, and 60 in both chroma planes.
struct TwoHalves {
    explicit TwoHalves(uint32_t width, uint32_t height, uint32_t bitDepth = 8) {
        luma.resize(size_t{width} * height);
        for (size_t i = 0; i < luma.size(); ++i) luma[i] = i % width < width / 2 ? 100 : 200;
        chroma.assign(luma.size(), 60);
        const uint32_t w = (width + 1) / 2, h = (height + 1) / 2;
        picture = {{{{luma.data(), size_t{2} * width, width, height},
                     {chroma.data(), size_t{2} * w, w, h},
                     {chroma.data(), size_t{2} * w, w, h}}},
                   bitDepth};
    }
    std::vector<uint16_t> luma, chroma;
    PlanarPicture picture;
};

// In these tests, the braces have the pitches of luma and chroma in samples, and the offsets of both planes
// in bytes. Samples of ten bits are in the upper bits of 16.

TEST(SimulatedDecodeTarget, OmitsRowsForWhichTheSurfaceHasNoSpace) {
    // The surface has 64 x 36 samples with a pitch of 64, so the last 12 rows of a 64 x 48 picture have no
    // space.
    constexpr uint32_t kPitch = 64, kRows = 36;
    ByteList memory(size_t{2} * kPitch * kRows * 3 / 2 + 16);
    const TwoHalves source(64, 48, 10);
    const DecodeTarget target(memory, {kPitch, kPitch / 2, 0, 2 * kPitch * kRows}, 64, 48, 10);
    EXPECT_EQ(target.Height(), kRows);
    target.Store(source.picture);
    // The last luma sample, the first and the last chroma sample, and the memory after the surface.
    EXPECT_EQ(sim::ReadU16(memory, 2 * (kPitch * (kRows - 1) + 63)), 200u << 6);
    EXPECT_EQ(sim::ReadU16(memory, 2 * kPitch * kRows), 60u << 6);
    EXPECT_EQ(sim::ReadU16(memory, size_t{2} * kPitch * kRows * 3 / 2 - 2), 60u << 6);
    EXPECT_EQ(sim::ReadU16(memory, size_t{2} * kPitch * kRows * 3 / 2), 0u);
}

/// The surfaces overlap, or lie partly or wholly outside the memory. Sanitizers find writes outside.
TEST(SimulatedDecodeTarget, NeverWritesOutsideItsMemory) {
    const TwoHalves source(64, 48, 10);
    const sim::PlaneFields fields[] = {{64, 32, 0, 64 * 48},
                                       {64, 32, 0, 0},
                                       {64, 32, 5000, 4000},
                                       {0, 0, 0, 64},
                                       {64, 32, 0xFFFFFFFF, 0xFFFFFFFF},
                                       {1u << 31, 1u << 31, 8, 9}};
    for (const sim::PlaneFields& field : fields) {
        for (size_t bytes : {size_t{0}, size_t{1}, size_t{100}, size_t{64 * 50}}) {
            ByteList memory(bytes);
            DecodeTarget(memory, field, 64, 48, 10).Store(source.picture);
        }
    }
}

/// A picture of 64 x 48 and nine bits is scaled to 24 x 16 and eight bits, in a surface of 32 x 24. With a
/// bit less, all values are halved: luma 100 and 200, and chroma 60.
TEST(SimulatedDecodeTarget, ScalesPicturesAndConvertsThemToEightBits) {
    const TwoHalves source(64, 48, 9);
    ByteList memory(32 * 24 * 3 / 2);
    DecodeTarget(memory, {32, 16, 0, 32 * 24}, 32, 24).Store(source.picture, 24, 16);
    EXPECT_EQ(sim::ReadU8(memory, 11), 50u) << "the end of the left half";
    EXPECT_EQ(sim::ReadU8(memory, 12), 100u) << "the start of the right half";
    EXPECT_EQ(sim::ReadU8(memory, 32 * 15 + 23), 100u) << "the last sample";
    EXPECT_EQ(sim::ReadU8(memory, 24), 0u) << "right of the picture";
    EXPECT_EQ(sim::ReadU8(memory, 32 * 16), 0u) << "below the picture";
    EXPECT_EQ(sim::ReadU8(memory, 32 * 24), 30u) << "chroma";
}

/// Photos may have chroma for each column, of which the surface has every second one. If the width is odd,
/// the last column has a chroma sample of its own.
TEST(SimulatedDecodeTarget, SubsamplesTheChromaOfOddWidths) {
    std::array<uint8_t, 15> luma{}, chroma{10, 20, 30, 40, 90};  // a photo of 5 x 3 pixels
    const PlanarPicture photo{{{{luma.data(), 5, 5, 3}, {chroma.data(), 5, 5, 1}, {chroma.data(), 5, 5, 1}}}};
    ByteList memory(8 * 3 + 8 * 2);
    DecodeTarget(memory, {8, 4, 0, 8 * 3}, 5, 3).Store(photo);
    // Chroma of 10, 20, 30, 40 and 90 becomes the means of two neighbours, and the last value.
    for (const auto& [pair, color] : {std::pair{0, 15u}, {1, 35u}, {2, 90u}})
        EXPECT_EQ(sim::ReadU8(memory, 8 * 3 + 2 * pair), color) << pair;
}

/// The simulated engine draws test pictures when it can't decode. Tests read from them what the engine was
/// told.
TEST(SimulatedTestPicture, ContainsTheCodecPictureNumberAndChecksum) {
    const TestPicture drawn{17, 0xC0FFEE01, sim::Crc32(std::as_bytes(std::span("123456789", 9)))};
    EXPECT_EQ(drawn.checksum, 0xCBF43926) << "the usual check value of CRC-32";
    for (uint32_t width : {640u, 176u}) {
        const Surface surface(width, 288);
        ByteList memory(surface.Size());
        const DecodeTarget target(memory, surface.Fields(), width, 288);
        drawn.Draw(target);
        EXPECT_EQ(TestPicture::Read(memory, surface.Fields().lumaPitch, width), drawn);

        // A second one in the bottom field leaves the top field as it is. Its first cell shows the top bit of
        // the codec's number, which differs.
        const size_t pitch = surface.Fields().lumaPitch;
        const uint8_t topField = sim::ReadU8(memory, pitch * 2);
        const TestPicture second{0x83, 7, 9};
        constexpr bool kBottom = true;
        second.Draw(target.Field(kBottom));
        EXPECT_EQ(TestPicture::Read(ByteView(memory).subspan(pitch), 2 * pitch, width), second);
        EXPECT_NE(sim::ReadU8(memory, pitch), topField);
        EXPECT_EQ(sim::ReadU8(memory, pitch * 2), topField);
    }
}

}  // namespace
}  // namespace mmd::target_test
