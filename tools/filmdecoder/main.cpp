#include <algorithm>
#include <csignal>
#include <cstring>
#include <iostream>
#include <optional>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

#include "decoders.h"

namespace {

using sim::DecoderRequest;

/// A connection to a simulated decode engine, which sends requests and gets pictures back.
class Connection {
public:
    explicit Connection(int socket) : socket_(socket) {}
    ~Connection() { close(socket_); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    /// Returns false if the simulator has closed the connection.
    bool Read(void* data, size_t bytes) const {
        for (auto* at = static_cast<uint8_t*>(data); bytes > 0;) {
            const ssize_t count = read(socket_, at, bytes);
            if (count <= 0) return false;
            at += count;
            bytes -= static_cast<size_t>(count);
        }
        return true;
    }

    void Write(const void* data, size_t bytes) const {
        for (const auto* at = static_cast<const uint8_t*>(data); bytes > 0;) {
            const ssize_t count = write(socket_, at, bytes);
            if (count <= 0) throw std::runtime_error("nobody reads the answer");
            at += count;
            bytes -= static_cast<size_t>(count);
        }
    }

    void Answer(const std::vector<Picture>& pictures, const std::string& trouble = {}) const {
        for (const Picture& picture : pictures) {
            const sim::DecodedSize size{picture.width, picture.height, picture.bitDepth, picture.isDamaged,
                                        0};
            Write(&size, sizeof(size));
            Write(picture.samples.data(), picture.samples.size());
        }
        const sim::DecodedSize end{0, 0, 0, 0, static_cast<uint32_t>(trouble.size())};
        Write(&end, sizeof(end));
        Write(trouble.data(), trouble.size());
    }

private:
    const int socket_;
};

void Serve(int socket) try {
    const Connection connection(socket);
    std::optional<PictureDecoder> decoder;
    PictureDecoder::Start start;
    DecoderRequest request;
    while (connection.Read(&request, sizeof(request))) {
        Bytes stream(request.bytes);
        if (!connection.Read(stream.data(), stream.size())) return;
        try {
            if (request.kind == DecoderRequest::H264FilmAsCoded) {
                connection.Answer(DecodeInCodingOrder(std::move(stream)));
            } else if (request.kind == DecoderRequest::H264Film || request.kind == DecoderRequest::HevcFilm) {
                const bool isHevc = request.kind == DecoderRequest::HevcFilm;
                connection.Answer(DecodeFilm(isHevc, std::move(stream)));
            } else {
                const auto picture =
                    stream.begin() + std::min<ptrdiff_t>(request.headerBytes, std::ssize(stream));
                const PictureDecoder::Start next{
                    request.kind, request.width, request.height, {stream.begin(), picture}};
                stream.erase(stream.begin(), picture);
                if (!decoder || start != next) decoder.emplace(next);
                start = next;
                const Picture decoded = decoder->Decode(std::move(stream), request.isSecondField != 0);
                connection.Answer({decoded}, decoder->Trouble());
            }
        } catch (const Damage& damage) {
            connection.Answer({}, damage.what());
        }
    }
} catch (const std::exception& error) {
    std::cerr << "filmdecoder: " << error.what() << '\n';
}

/// Waits for the next connection, whose socket the simulator passes over standard input. Returns nothing when
/// the simulator has ended, and -1 if this process has too many open files; the simulator then finds the
/// connection closed.
std::optional<int> Accept() {
    char byte = 0;
    iovec content{&byte, 1};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
    msghdr message{};
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    if (recvmsg(STDIN_FILENO, &message, 0) <= 0) return {};
    const cmsghdr* const header = CMSG_FIRSTHDR(&message);
    if (!header || header->cmsg_type != SCM_RIGHTS) return -1;
    int socket = -1;
    std::memcpy(&socket, CMSG_DATA(header), sizeof(socket));
    return socket;
}

}  // namespace

/// The process that decodes video for the simulated GPU's decode engines. Loading FFmpeg takes longer than
/// decoding a short film, so one process serves all decoders of a simulator, each on a thread of its own.
int main() {
    std::signal(SIGPIPE, SIG_IGN);
    while (const std::optional<int> socket = Accept()) {
        if (*socket < 0) continue;
        try {
            std::thread(Serve, *socket).detach();
        } catch (const std::exception& error) {
            std::cerr << "filmdecoder: " << error.what() << '\n';
            close(*socket);
        }
    }
    _exit(0);  // don't wait for threads that still decode
}
