/*
 * Collects UDP datagrams on a socket and joins them into descrambled text. TakeMessage gets its
 * parts through TakeDatagram, which doesn't wait, so the reports must have arrived before the
 * call.
 */
#include "support/monitor_tool.h"

#include <arpa/inet.h>
#include <cstring>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

MonitorTool::MonitorTool(mmd::MonitorMessageKind kind, uint32_t address, uint16_t port)
    : kind_(kind), socket_(socket(AF_INET, SOCK_DGRAM, 0)) {
    sockaddr_in own{};
    own.sin_family = AF_INET;
    // Already in network byte order, unlike the port.
    own.sin_addr.s_addr = address;
    own.sin_port = htons(port);
    socklen_t size = sizeof(own);
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&own), size), 0);
    // For port 0 the system picks a port at bind, so the real number is read back.
    getsockname(socket_, reinterpret_cast<sockaddr*>(&own), &size);
    port_ = ntohs(own.sin_port);
}

MonitorTool::~MonitorTool() { close(socket_); }

std::optional<std::vector<std::byte>> MonitorTool::TakeDatagram() {
    // Larger than any UDP datagram, so recv cuts nothing off.
    std::vector<std::byte> datagram(0x10000);
    const ssize_t size = recv(socket_, datagram.data(), datagram.size(), MSG_DONTWAIT);
    if (size < 0) return {};
    datagram.resize(static_cast<size_t>(size));
    return datagram;
}

std::optional<std::string> MonitorTool::TakeMessage() {
    std::string message;
    // Set once per message, as the key runs on across its datagrams.
    mmd::MonitorScramble scramble = mmd::MonitorScrambleOf(kind_);
    mmd::MonitorDatagramHeader header;
    uint32_t index = 0;
    do {
        const auto datagram = TakeDatagram();
        if (!datagram) {
            // Nothing at index 0 only means that no message is waiting.
            EXPECT_EQ(index, 0u) << "the message has no end";
            return {};
        }
        std::memcpy(&header, datagram->data(), sizeof(header));
        EXPECT_EQ(header.index, index);
        std::vector<uint32_t> words((datagram->size() - sizeof(header)) / 4);
        std::memcpy(words.data(), &(*datagram)[sizeof(header)], words.size() * 4);
        // Each 32-bit value is scrambled with another key.
        for (size_t word = 0; word * 4 < header.bytes; ++word) {
            words[word] ^= scramble.key;
            scramble.key += scramble.step;
        }
        // Leaves out the last word's padding: 5 bytes take two words, but only 5 are appended.
        message.append(reinterpret_cast<const char*>(words.data()), header.bytes);
    } while (++index < header.count);
    return message;
}
