/*
 * Runs the decoder as a child process and exchanges requests and images with it over a pair of
 * sockets. Decode starts the child when there is none, sends a request and its stream, and then
 * collects images until the child marks the end. If any transfer fails, the child is stopped, so
 * the next request gets a new one that knows no earlier pictures. A negative socket_ means that no
 * child is running.
 */
#include "simulator/gpu/engines/mpeg_program.h"

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>
#include <utility>

#include "mpegdecoder_path.h"

namespace sim {

PlanarPicture MpegImage::Planes() const {
    // Odd sizes round up: 5 x 3 samples have chroma planes of 3 x 2, so these begin at bytes 15
    // and 21. Receive computes the size of the buffer in the same way.
    const uint32_t halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
    const std::byte* const blue = samples.data() + size_t{width} * height;
    return {{{{samples.data(), width, width, height},
              {blue, halfWidth, halfWidth, halfHeight},
              {blue + size_t{halfWidth} * halfHeight, halfWidth, halfWidth, halfHeight}}},
            8};
}

MpegProgram::~MpegProgram() { Stop(); }

void MpegProgram::Start() {
    int ends[2];
    // With close-on-exec, the child does not inherit the simulator's end, which would keep it from
    // noticing that this end was closed. The copy made for its standard input below is not
    // affected.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        throw std::system_error(errno, std::generic_category(), "no socket for mpegdecoder");
    }
    socket_ = ends[0];
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDIN_FILENO);
    char* const arguments[]{const_cast<char*>(kMpegDecoderPath), nullptr};
    const int error = posix_spawn(&process_, kMpegDecoderPath, &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    // If the simulator kept the child's end open, recv would wait forever after the child's death
    // instead of reporting the end.
    close(ends[1]);
    if (error == 0) return;
    close(std::exchange(socket_, -1));
    throw std::system_error(error, std::generic_category(), kMpegDecoderPath);
}

/// The program ends when nobody is at the other end of its socket.
void MpegProgram::Stop() {
    if (socket_ < 0) return;
    // Closing comes first, since the child only ends after that and waitpid would otherwise block.
    // Waiting then collects the process, so that no zombie remains.
    close(std::exchange(socket_, -1));
    waitpid(process_, nullptr, 0);
}

std::vector<MpegImage> MpegProgram::Decode(MpegRequest request, ByteView stream) {
    if (socket_ < 0) Start();
    // Filled in here, whatever the caller has set, as the child must know how many bytes follow
    // the request.
    request.bytes = static_cast<uint32_t>(stream.size());
    std::vector<MpegImage> images;
    if (Send(&request, sizeof(request)) && Send(stream.data(), stream.size()) && Receive(images)) {
        return images;
    }
    Stop();
    return {};
}

bool MpegProgram::Send(const void* data, size_t bytes) {
    for (const auto* at = static_cast<const std::byte*>(data); bytes > 0;) {
        // Without MSG_NOSIGNAL, writing to a child that has died would raise SIGPIPE and end the
        // simulator. A call may take only part of the data, hence the loop.
        const ssize_t count = send(socket_, at, bytes, MSG_NOSIGNAL);
        if (count <= 0) return false;
        at += count;
        bytes -= static_cast<size_t>(count);
    }
    return true;
}

bool MpegProgram::Receive(void* data, size_t bytes) {
    for (auto* at = static_cast<std::byte*>(data); bytes > 0;) {
        const ssize_t count = recv(socket_, at, bytes, 0);
        if (count <= 0) return false;
        at += count;
        bytes -= static_cast<size_t>(count);
    }
    return true;
}

bool MpegProgram::Receive(std::vector<MpegImage>& images) {
    for (;;) {
        MpegPictureSize size;
        if (!Receive(&size, sizeof(size))) return false;
        // A width of 0 ends the list, so an answer without images is just this one size. If the
        // connection breaks before it, Decode drops the images received so far.
        if (size.width == 0) return true;
        const size_t chroma = size_t{(size.width + 1) / 2} * ((size.height + 1) / 2);
        MpegImage& image = images.emplace_back(MpegImage{size.width, size.height, {}});
        image.samples.resize(size_t{size.width} * size.height + 2 * chroma);
        if (!Receive(image.samples.data(), image.samples.size())) return false;
    }
}

}  // namespace sim
