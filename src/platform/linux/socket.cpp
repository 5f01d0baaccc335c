#include "platform/socket.h"

#include <arpa/inet.h>
#include <cerrno>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include "platform/no_throw.h"

namespace mmd::platform {
namespace {

/// Limit for a peer that doesn't answer or read.
constexpr timeval kPeerTimeout{.tv_sec = 2, .tv_usec = 0};

}  // namespace

std::optional<uint32_t> ParseIpv4(std::string_view text) {
    return OrNothing([&]() -> std::optional<uint32_t> {
        in_addr address{};
        if (inet_aton(std::string(text).c_str(), &address) == 0) return {};
        return address.s_addr;
    });
}

/// For a datagram socket, this only sets the address.
std::unique_ptr<Connection> Connection::Open(Kind kind, uint32_t address, uint16_t port) {
    return OrNothing([&]() -> std::unique_ptr<Connection> {
        const int type = kind == Kind::Stream ? SOCK_STREAM : SOCK_DGRAM;
        const int handle = socket(AF_INET, type | SOCK_CLOEXEC, 0);
        if (handle < 0) return {};
        std::unique_ptr<Connection> connection(new Connection(kind, handle));
        // Also the limit for `connect`.
        setsockopt(handle, SOL_SOCKET, SO_SNDTIMEO, &kPeerTimeout, sizeof(kPeerTimeout));

        sockaddr_in peer{};
        peer.sin_family = AF_INET;
        peer.sin_port = htons(port);
        peer.sin_addr.s_addr = address;
        if (connect(handle, reinterpret_cast<const sockaddr*>(&peer), sizeof(peer)) != 0) return {};
        return connection;
    });
}

Connection::~Connection() {
    shutdown(handle_, SHUT_RDWR);
    close(handle_);
}

size_t Connection::Send(std::span<const std::byte> data) {
    size_t sent = 0;
    while (sent < data.size()) {
        // MSG_NOSIGNAL: if the peer has gone, that is an error and not a signal that ends the process.
        const ssize_t count = send(handle_, data.data() + sent, data.size() - sent, MSG_NOSIGNAL);
        if (count < 0 && errno == EINTR) continue;
        // ECONNREFUSED is about an earlier datagram, which had no receiver. This one wasn't sent yet, so try
        // again.
        if (count < 0 && errno == ECONNREFUSED && kind_ == Kind::Datagram) continue;
        if (count <= 0) {
            // A part of the message may have been sent. The peer would take the next one for the rest, so end
            // the stream.
            if (kind_ == Kind::Stream) shutdown(handle_, SHUT_RDWR);
            return 0;
        }
        sent += static_cast<size_t>(count);
    }
    return sent;
}

size_t Connection::Receive(std::span<std::byte> into) {
    size_t received = 0;
    while (received < into.size()) {
        const ssize_t count = recv(handle_, into.data() + received, into.size() - received, 0);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return 0;
        received += static_cast<size_t>(count);
        if (count == 0 || kind_ == Kind::Datagram) break;
    }
    return received;
}

uint32_t Connection::LargestMessage() const {
    constexpr uint32_t kIpv4Packet = 65'535;
    constexpr uint32_t kHeaders = 20 + 8;                         // of IPv4 and UDP
    return kind_ == Kind::Datagram ? kIpv4Packet - kHeaders : 0;  // 0: no limit
}

}  // namespace mmd::platform
