#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mmd/monitor_protocol.h"
#include "platform/socket.h"

namespace mmd {

/// Sends messages to a tool that watches the library. Nobody tells whether they arrive, and none come back.
class RealTimeMonitorClient {
public:
    /// `address` is in network byte order. Null when there is no way to the address.
    static std::unique_ptr<RealTimeMonitorClient> Create(uint32_t address, uint16_t port,
                                                         MonitorMessageKind kind);

    /// Stops at the first datagram that can't be sent.
    bool Send(std::span<const std::byte> message);

private:
    RealTimeMonitorClient(std::unique_ptr<platform::Connection> connection, size_t datagramBytes,
                          MonitorMessageKind kind)
        : connection_(std::move(connection)), datagram_(datagramBytes), kind_(kind) {}

    const std::unique_ptr<platform::Connection> connection_;
    std::vector<std::byte> datagram_;
    const MonitorMessageKind kind_;
    uint32_t nextMessage_ = 0;
};

}  // namespace mmd
