#include "services/monitor_client.h"

#include <algorithm>
#include <cstring>

#include "services/bytes.h"

namespace mmd {
namespace {

constexpr size_t kWord = sizeof(uint32_t);

/// Combines each dword of a datagram's data with a key, as the tool expects it. The key changes with each
/// dword, also from one datagram of a message to the next.
void Scramble(std::span<std::byte> payload, size_t bytes, MonitorScramble& scramble) {
    for (size_t at = 0; at < bytes; at += kWord) {
        uint32_t word;
        std::memcpy(&word, &payload[at], kWord);
        word ^= scramble.key;
        std::memcpy(&payload[at], &word, kWord);
        scramble.key += scramble.step;
    }
}

}  // namespace

/// A datagram holds up to 1,280 bytes, or as many as the network allows.
std::unique_ptr<RealTimeMonitorClient> RealTimeMonitorClient::Create(uint32_t address, uint16_t port,
                                                                     MonitorMessageKind kind) {
    constexpr uint32_t kNoAddress = 0xFFFFFFFF, kMostBytes = 1280;
    if (address == kNoAddress) return nullptr;
    auto connection = platform::Connection::Open(platform::Connection::Kind::Datagram, address, port);
    if (!connection) return nullptr;
    const size_t bytes = std::min(connection->LargestMessage(), kMostBytes) / kWord * kWord;
    if (bytes <= sizeof(MonitorDatagramHeader)) return nullptr;
    return std::unique_ptr<RealTimeMonitorClient>(
        new RealTimeMonitorClient(std::move(connection), bytes, kind));
}

/// Each datagram has a header with the message's number and the datagram's own. The last one is filled with
/// zeros.
bool RealTimeMonitorClient::Send(std::span<const std::byte> message) {
    const std::span payload = std::span(datagram_).subspan(sizeof(MonitorDatagramHeader));
    const auto count = static_cast<uint32_t>(DivideUp(message.size(), payload.size()));
    MonitorDatagramHeader header{.message = nextMessage_++, .count = count};
    MonitorScramble scramble = MonitorScrambleOf(kind_);
    for (; header.index < count; ++header.index) {
        const std::span part = message.first(std::min(message.size(), payload.size()));
        message = message.subspan(part.size());
        header.bytes = static_cast<uint32_t>(part.size());
        std::memcpy(datagram_.data(), &header, sizeof(header));
        std::ranges::fill(std::ranges::copy(part, payload.begin()).out, payload.end(), std::byte{0});
        Scramble(payload, part.size(), scramble);
        if (connection_->Send(datagram_) != datagram_.size()) return false;
    }
    return true;
}

}  // namespace mmd
