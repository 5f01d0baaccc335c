#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace mmd::platform {

/// Returns the address in network byte order, or nothing if `text` isn't one.
std::optional<uint32_t> ParseIpv4(std::string_view text);

/// A connection to another program on the network.
class Connection {
public:
    /// TCP or UDP. Nothing here depends on the numbers.
    enum class Kind { Stream = 1, Datagram = 2 };

    /// `address` is in network byte order, and `port` isn't.
    static std::unique_ptr<Connection> Open(Kind kind, uint32_t address, uint16_t port);
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    /// Returns the number of bytes that were sent, or 0 after an error. If the peer of a stream doesn't take
    /// everything in time, the stream ends.
    size_t Send(std::span<const std::byte> data);
    /// Returns the number of bytes that were received, or 0 after an error. A stream waits until `into` is
    /// full, and a datagram socket for one message.
    size_t Receive(std::span<std::byte> into);
    /// The largest message in bytes; 0 for streams, which have no limit.
    uint32_t LargestMessage() const;

private:
    Connection(Kind kind, int handle) : kind_(kind), handle_(handle) {}

    Kind kind_;
    int handle_;
};

}  // namespace mmd::platform
