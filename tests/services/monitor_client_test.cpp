#include "services/monitor_client.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

#include "support/monitor_tool.h"

namespace mmd::monitor_client_test {
namespace {

constexpr size_t kDatagramBytes = 1280;
constexpr size_t kMostMessageBytes = 1264;  // of a message in one datagram, after the header

TEST(PerformanceToolConnection, SplitsMessagesIntoNumberedDatagrams) {
    MonitorTool tool(MonitorMessageKind::Performance);
    const auto client =
        RealTimeMonitorClient::Create(MonitorTool::kAddress, tool.Port(), MonitorMessageKind::Performance);
    ASSERT_TRUE(client);
    const std::string text(2999, 'x');  // two full datagrams, and 471 bytes in the third
    for (uint32_t message = 0; message < 2; ++message) {
        ASSERT_TRUE(client->Send(std::as_bytes(std::span(text))));
        for (uint32_t index = 0; index < 3; ++index) {
            const auto datagram = tool.TakeDatagram();
            ASSERT_TRUE(datagram);
            ASSERT_EQ(datagram->size(), kDatagramBytes);
            MonitorDatagramHeader header;
            std::memcpy(&header, datagram->data(), sizeof(header));
            EXPECT_EQ(header.message, message);
            EXPECT_EQ(header.count, 3u);
            EXPECT_EQ(header.index, index);
            EXPECT_EQ(header.bytes, index < 2 ? kMostMessageBytes : 471u);
            // The rest of a datagram is zero. But messages are scrambled in values of four bytes, so in the
            // third datagram that also changes the byte after the 471.
            const auto rest =
                std::span(*datagram).subspan(sizeof(header) + (index < 2 ? kMostMessageBytes : 472));
            EXPECT_TRUE(std::ranges::all_of(rest, [](std::byte b) { return b == std::byte{0}; }));
        }
    }
}

/// `TakeMessage` descrambles as the tool does.
TEST(PerformanceToolConnection, ScramblesEachKindOfMessageAsTheToolExpects) {
    constexpr MonitorMessageKind kUnscrambledKind{3};
    for (const MonitorMessageKind kind :
         {MonitorMessageKind::SystemState, MonitorMessageKind::Performance, kUnscrambledKind}) {
        MonitorTool tool(kind);
        const auto client = RealTimeMonitorClient::Create(MonitorTool::kAddress, tool.Port(), kind);
        ASSERT_TRUE(client);
        std::string text;
        for (int i = 0; i < 700; ++i) text += std::to_string(i);  // 1,990 digits, so two datagrams
        ASSERT_TRUE(client->Send(std::as_bytes(std::span(text))));
        EXPECT_EQ(tool.TakeMessage(), text);
    }
}

TEST(PerformanceToolConnection, FailsWithoutAValidAddress) {
    constexpr uint32_t kNoAddress = 0xFFFFFFFF;
    EXPECT_FALSE(RealTimeMonitorClient::Create(kNoAddress, /*port=*/5555, MonitorMessageKind::Performance));
}

}  // namespace
}  // namespace mmd::monitor_client_test
