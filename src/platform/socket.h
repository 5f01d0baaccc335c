#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace mmd::platform {

/// The address in network byte order.
std::optional<uint32_t> ParseIpv4(std::string_view text);

/// A socket that is connected to one peer.
class Connection {
public:
    enum class Kind { Stream = 1, Datagram = 2 };

    /// `address` is in network byte order, `port` is not.
    static std::unique_ptr<Connection> Open(Kind kind, uint32_t address, uint16_t port);
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    /// The number of bytes sent; 0 on error. A stream whose peer doesn't take all of them in time ends.
    size_t Send(std::span<const std::byte> data);
    /// The number of bytes received; 0 on error. A stream waits for all of them, a datagram socket for one
    /// message.
    size_t Receive(std::span<std::byte> into);
    /// The most bytes that one message can carry.
    uint32_t LargestMessage() const;

private:
    Connection(Kind kind, int handle) : kind_(kind), handle_(handle) {}

    Kind kind_;
    int handle_;
};

}  // namespace mmd::platform
