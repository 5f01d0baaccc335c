#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mmd/monitor_protocol.h"
#include "platform/socket.h"

namespace mmd {

/// Sends messages to a monitoring tool over the network, as datagrams. Whether they arrive is unknown, and
/// the tool doesn't answer.
class RealTimeMonitorClient {
public:
    /// `address` is in network byte order. Returns null if the address can't be reached.
    static std::unique_ptr<RealTimeMonitorClient> Create(uint32_t address, uint16_t port,
                                                         MonitorMessageKind kind);

    /// Sends a message in as many datagrams as necessary. Returns false if one of them can't be sent; the
    /// rest is left out.
    bool Send(std::span<const std::byte> message);

private:
    RealTimeMonitorClient(std::unique_ptr<platform::Connection> connection, size_t datagramBytes,
                          MonitorMessageKind kind)
        : connection_(std::move(connection)), datagram_(datagramBytes), kind_(kind) {}

    const std::unique_ptr<platform::Connection> connection_;
    std::vector<std::byte> datagram_;  ///< buffer of the size of a datagram
    const MonitorMessageKind kind_;
    uint32_t nextMessage_ = 0;  ///< the next message's number
};

}  // namespace mmd
