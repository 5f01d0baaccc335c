#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "mmd/monitor_protocol.h"

/// Receives the library's reports over the network, as a performance tool does.
class MonitorTool {
public:
    static constexpr uint32_t kAddress = 0x0100007F;  ///< 127.0.0.1, as the settings hold it

    /// Listens at `port`, or at any free port if it's 0.
    explicit MonitorTool(mmd::MonitorMessageKind kind, uint32_t address = kAddress, uint16_t port = 0);
    MonitorTool(const MonitorTool&) = delete;
    MonitorTool& operator=(const MonitorTool&) = delete;
    ~MonitorTool();

    uint16_t Port() const { return port_; }

    /// The next datagram that has arrived, undecoded.
    std::optional<std::vector<std::byte>> TakeDatagram();
    /// The next whole message, descrambled. Datagrams that don't follow the protocol fail the test.
    std::optional<std::string> TakeMessage();

private:
    const mmd::MonitorMessageKind kind_;
    int socket_;
    uint16_t port_ = 0;
};
