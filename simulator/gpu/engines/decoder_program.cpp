#include "simulator/gpu/engines/decoder_program.h"

#include <cstring>
#include <mutex>
#include <optional>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>
#include <utility>

#include "filmdecoder_path.h"

namespace sim {
namespace {

std::pair<int, int> MakeSockets() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        throw std::system_error(errno, std::generic_category(), "no socket for filmdecoder");
    }
    return {ends[0], ends[1]};
}

/// The program, of which this process needs one only: it has a thread for each decoder.
class Program {
public:
    Program() {
        const auto [ours, theirs] = MakeSockets();
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, theirs, STDIN_FILENO);
        char* const arguments[]{const_cast<char*>(kFilmDecoderPath), nullptr};
        const int error = posix_spawn(&process_, kFilmDecoderPath, &actions, nullptr, arguments, environ);
        posix_spawn_file_actions_destroy(&actions);
        close(theirs);
        socket_ = ours;
        if (error == 0) return;
        close(ours);
        throw std::system_error(error, std::generic_category(), kFilmDecoderPath);
    }
    /// It ends when nobody is at the other end of its socket.
    ~Program() {
        close(socket_);
        waitpid(process_, nullptr, 0);
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    /// A socket with a new decoder at its other end; -1 when the program has ended.
    int Connect() const {
        const auto [ours, theirs] = MakeSockets();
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
        std::memcpy(CMSG_DATA(header), &theirs, sizeof(theirs));
        const ssize_t sent = sendmsg(socket_, &message, MSG_NOSIGNAL);
        close(theirs);
        if (sent == 1) return ours;
        close(ours);
        return -1;
    }

private:
    pid_t process_ = 0;
    int socket_ = -1;
};

int Connect() {
    static std::mutex lock;
    static std::optional<Program> program;
    const std::scoped_lock guard(lock);
    int socket = program ? program->Connect() : -1;
    if (socket < 0) socket = program.emplace().Connect();
    if (socket < 0) throw std::runtime_error("filmdecoder ends at once");
    return socket;
}

}  // namespace

PlanarPicture DecodedImage::Planes() const {
    const uint32_t halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
    const size_t sample = bitDepth > 8 ? 2 : 1;
    const std::byte* const blue = samples.data() + sample * width * height;
    return {{{{samples.data(), sample * width, width, height},
              {blue, sample * halfWidth, halfWidth, halfHeight},
              {blue + sample * halfWidth * halfHeight, sample * halfWidth, halfWidth, halfHeight}}},
            bitDepth};
}

void DecoderProgram::Stop() {
    if (socket_ >= 0) close(std::exchange(socket_, -1));
}

std::vector<DecodedImage> DecoderProgram::Decode(DecoderRequest request, ByteView stream) {
    if (socket_ < 0) socket_ = Connect();
    request.bytes = static_cast<uint32_t>(stream.size());
    std::vector<DecodedImage> images;
    if (Send(&request, sizeof(request)) && Send(stream.data(), stream.size()) && Receive(images)) {
        return images;
    }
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
            trouble_.resize(size.bytes);
            return Receive(trouble_.data(), trouble_.size());
        }
        const size_t chroma = size_t{(size.width + 1) / 2} * ((size.height + 1) / 2);
        DecodedImage& image = images.emplace_back(DecodedImage{size.width, size.height, size.bitDepth, {}});
        image.samples.resize((size_t{size.width} * size.height + 2 * chroma) * (size.bitDepth > 8 ? 2 : 1));
        if (!Receive(image.samples.data(), image.samples.size())) return false;
    }
}

}  // namespace sim
