#include <algorithm>
#include <gtest/gtest.h>
#include <string>

#include "encode/h264first/display_session.h"
#include "encode/h264first/stream_filling.h"
#include "module/adapter_hw_record.h"
#include "module/device_base.h"
#include "simulator/gpu/engines/encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"

namespace mmd::display_stream_test {
namespace {

QorTsSession::Request Show(uint32_t width, uint32_t height) {
    return {.width = width,
            .height = height,
            .stream = {.flavour = DisplayStream::kSecond,
                       .kind = 4,
                       .profile = 66,
                       .level = 40,
                       .rateNumerator = 60000,
                       .rateDenominator = 1001}};
}

TEST(DisplayStream, ShowsTheDisplay) {
    sim::Testbed bed;
    // Displays have an engine of their own, or share that of other pictures. This host has only that one.
    constexpr uint8_t kDisplayEngine = 9;
    constexpr size_t kInstances = 0x318C;
    const auto engines = ListedEngines(bed.recordB);
    const auto place = std::ranges::find(engines, kDisplayEngine) - engines.begin();
    bed.recordB.Put(kInstances + 8 * static_cast<size_t>(place), 0u);
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    QorTsSession session(device, Show(640, 480));
    ASSERT_EQ(session.Init(), Status::Ok);
    sim::ByteList stream;
    for (uint32_t picture = 0; picture < 20; ++picture) {
        ASSERT_EQ(session.RequestIdr(), Status::Ok);
        size_t count = 0;
        std::array<DisplayOutput, 4> outputs;
        ASSERT_EQ(session.QueryOutputs(count, outputs), Status::Ok);
        ASSERT_EQ(count, 1u);
        EXPECT_EQ(outputs[0].frameId, picture + 1);
        stream.insert(stream.end(), outputs[0].data.begin(), outputs[0].data.end());
        session.ReleaseOutputs(outputs[0].frameId);
    }
    const std::vector<sim::Frame> frames = sim::DecodeH264(stream);
    ASSERT_EQ(frames.size(), 20u);
    for (uint32_t picture = 0; picture < frames.size(); ++picture) {
        for (uint32_t row = 0; row < 480; row += 37) {
            EXPECT_EQ(static_cast<std::byte>(frames[picture].planes[0][row * 640]),
                      sim::EncodeEngine::DisplaySample(picture, row));
        }
    }
}

uint32_t SumOf(std::span<const std::byte> bytes) {
    uint32_t sum = 0xFFFFFFFF;
    for (const std::byte byte : bytes) {
        sum ^= static_cast<uint32_t>(byte) << 24;
        for (int bit = 0; bit < 8; ++bit) sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
    }
    return sum;
}

/// Receivers sum a section with its check sum: the result is 0.
TEST(DisplayStream, TellsReceiversWhatItHolds) {
    for (const auto flavour : {DisplayStream::kFirst, DisplayStream::kSecond, DisplayStream::kThird}) {
        for (const uint32_t audio : {0x1241u, 0x2002u, 0x0003u}) {
            const DisplayStream stream{.flavour = flavour, .profile = 66, .protection = 0x21, .audio = audio};
            for (const DisplayTable& table : {MakeProgramAssociation(), MakeProgramMap(stream)}) {
                const size_t size = 3 + static_cast<size_t>(table[7]);
                ASSERT_LT(5 + size, table.size());
                EXPECT_EQ(SumOf(std::span(table).subspan(5, size)), 0u);
                EXPECT_EQ(table[5 + size], std::byte{0xFF});
            }
        }
    }
}

TEST(DisplayStream, FillsPacketsUp) {
    std::vector<std::byte> picture(188, std::byte{0xAA});
    const uint8_t start[] = {0x47, 0x50, 0x11, 0x17, 0, 0, 1, 0xE0, 0, 0, 0x80, 0x80, 5, 1, 2, 3, 4, 5};
    std::ranges::transform(start, picture.begin(), [](uint8_t byte) { return std::byte{byte}; });
    const std::vector<std::byte> filled = AppendStuffing(picture, 200, 0x1011);
    ASSERT_EQ(filled.size(), 3u * 188);
    EXPECT_TRUE(std::equal(picture.begin(), picture.end(), filled.begin()));
    EXPECT_EQ(filled[188 + 3], std::byte{0x18}) << "the next packet's number";
    EXPECT_TRUE(std::equal(picture.begin() + 4, picture.begin() + 18, filled.begin() + 188 + 4));
    EXPECT_EQ(filled[376 + 3], std::byte{0x39});
    EXPECT_EQ(filled[376 + 4], std::byte{29});
    EXPECT_TRUE(AppendStuffing(picture, 187, 0x1011).empty());
}

}  // namespace
}  // namespace mmd::display_stream_test
