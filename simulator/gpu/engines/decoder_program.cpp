/*
 * Gives each DecoderProgram object a decoder that runs in a shared helper process. The first
 * Decode calls Connect, which starts the process if need be and passes it one end of a new socket
 * pair. Requests and answers then go over the object's own socket, without the lock that Connect
 * takes. When an exchange fails, the socket is closed and the next Decode connects anew.
 */
#include "simulator/gpu/engines/decoder_program.h"

#include <cstring>
#include <mutex>
#include <optional>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

#include "filmdecoder_path.h"

namespace sim {
namespace {

/// A pair of connected sockets; empty if the system has no more files.
std::optional<std::pair<int, int>> MakeSockets() {
    int ends[2];
    // Close-on-exec keeps these ends out of programs that this process starts. A copy of our end
    // in the decoder process would keep the connection open after we close ours.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return {};
    return std::pair{ends[0], ends[1]};
}

/// The process with the decoders: one for all, with a thread for each decoder.
class Program {
public:
    Program() {
        const auto ends = MakeSockets();
        if (!ends) return;
        const auto [ours, theirs] = *ends;
        socket_ = ours;
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, theirs, STDIN_FILENO);
        char* const arguments[]{const_cast<char*>(kFilmDecoderPath), nullptr};
        if (posix_spawn(&process_, kFilmDecoderPath, &actions, nullptr, arguments, environ) != 0)
            process_ = 0;
        posix_spawn_file_actions_destroy(&actions);
        // Without this copy, a failed start or an ended process makes `sendmsg` fail in Serve,
        // which is how Connect notices.
        close(theirs);
    }
    /// The process ends when this end of its socket is closed.
    ~Program() {
        if (socket_ >= 0) close(socket_);
        if (process_ != 0) waitpid(process_, nullptr, 0);
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    /// Passes `end` of a connection to the process, which starts a new decoder for it. Returns false if the
    /// process isn't running.
    bool Serve(int end) const {
        // A stream socket needs at least one byte of data to carry a descriptor with it. The
        // kernel gives the receiver a descriptor of its own, so the caller still closes `end`.
        char byte = 0;
        iovec content{&byte, 1};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))]{};
        msghdr message{};
        message.msg_iov = &content;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof(control);
        cmsghdr* const header = CMSG_FIRSTHDR(&message);
        header->cmsg_level = SOL_SOCKET;
        header->cmsg_type = SCM_RIGHTS;
        header->cmsg_len = CMSG_LEN(sizeof(int));
        std::memcpy(CMSG_DATA(header), &end, sizeof(end));
        return sendmsg(socket_, &message, MSG_NOSIGNAL) == 1;
    }

private:
    pid_t process_ = 0;
    int socket_ = -1;
};

/// Returns a socket to a new decoder; -1 if there is none.
int Connect() {
    static std::mutex lock;
    // Never destroyed, since other threads may still decode when this process ends.
    static std::optional<Program>& program = *new std::optional<Program>;
    const std::scoped_lock guard(lock);
    const auto ends = MakeSockets();
    if (!ends) return -1;
    const auto [ours, theirs] = *ends;
    // If the process has ended, Serve fails and `emplace` puts a new one in its place, after the
    // old one's destructor has waited for it. A second failure isn't tried again.
    const bool isServed = (program && program->Serve(theirs)) || program.emplace().Serve(theirs);
    // With our copy closed, the end of the decoder shows as the end of the data in Receive,
    // instead of a wait without end.
    close(theirs);
    if (isServed) return ours;
    close(ours);
    return -1;
}

}  // namespace

PlanarPicture DecodedImage::Planes() const {
    const uint32_t halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
    const size_t sample = bitDepth > 8 ? 2 : 1;
    const std::byte* const blue = samples.get() + sample * width * height;
    return {{{{samples.get(), sample * width, width, height},
              {blue, sample * halfWidth, halfWidth, halfHeight},
              {blue + sample * halfWidth * halfHeight, sample * halfWidth, halfWidth, halfHeight}}},
            bitDepth};
}

void DecoderProgram::Stop() {
    if (socket_ >= 0) close(std::exchange(socket_, -1));
}

std::vector<DecodedImage> DecoderProgram::Decode(DecoderRequest request, ByteView stream) {
    isDamaged_ = true;  // unless there is a picture that says otherwise
    if (socket_ < 0) socket_ = Connect();
    if (socket_ < 0) {
        trouble_ = std::string("no decoder to be had from ") + kFilmDecoderPath;
        return {};
    }
    request.bytes = static_cast<uint32_t>(stream.size());
    std::vector<DecodedImage> images;
    if (Send(&request, sizeof(request)) && Send(stream.data(), stream.size()) && Receive(images)) {
        return images;
    }
    // After a break it is unknown how much of the answer is still to come, and the rest would be
    // taken for the next answer. So the connection goes, and with it the pictures received so far.
    trouble_ = "the decoder broke";
    Stop();
    return {};
}

bool DecoderProgram::Send(const void* data, size_t bytes) {
    for (const auto* at = static_cast<const std::byte*>(data); bytes > 0;) {
        const ssize_t count = send(socket_, at, bytes, MSG_NOSIGNAL);
        if (count <= 0) return false;
        at += count;
        bytes -= static_cast<size_t>(count);
    }
    return true;
}

bool DecoderProgram::Receive(void* data, size_t bytes) {
    for (auto* at = static_cast<std::byte*>(data); bytes > 0;) {
        const ssize_t count = recv(socket_, at, bytes, 0);
        if (count <= 0) return false;
        at += count;
        bytes -= static_cast<size_t>(count);
    }
    return true;
}

bool DecoderProgram::Receive(std::vector<DecodedImage>& images) {
    for (;;) {
        DecodedSize size;
        if (!Receive(&size, sizeof(size))) return false;
        if (size.width == 0) {
            // The last size holds no picture but the length of the text, which replaces that of
            // the request before; a length of 0 empties it.
            trouble_.resize(size.bytes);
            return Receive(trouble_.data(), trouble_.size());
        }
        isDamaged_ = size.isDamaged != 0;
        // Odd sizes round up: 5 x 3 has 3 x 2 samples in each chroma plane, so 15 + 12 = 27 bytes
        // at eight bits, the layout that Planes expects.
        const size_t chroma = size_t{(size.width + 1) / 2} * ((size.height + 1) / 2);
        const size_t bytes = (size_t{size.width} * size.height + 2 * chroma) * (size.bitDepth > 8 ? 2 : 1);
        const DecodedImage& image = images.emplace_back(DecodedImage{
            size.width, size.height, size.bitDepth, std::make_unique_for_overwrite<std::byte[]>(bytes)});
        if (!Receive(image.samples.get(), bytes)) return false;
    }
}

}  // namespace sim
