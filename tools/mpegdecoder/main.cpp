/*
 * Serves MPEG-2 and MPEG-4 decoding requests from one socket, strictly one after another. Each
 * request is a fixed header followed by `bytes` bytes of stream, and each answer is a list of
 * sizes with their samples. The two decoders in `main` outlive the requests, since single pictures
 * build on earlier ones; whole films get decoders of their own.
 */
#include <iostream>
#include <unistd.h>

#include "decoders.h"

void Picture::Append(const uint8_t* plane, size_t stride, uint32_t columns, uint32_t rows) {
    for (uint32_t y = 0; y < rows; ++y) {
        samples.insert(samples.end(), plane + y * stride, plane + y * stride + columns);
    }
}

namespace {

/// The socket serves both ways.
constexpr int kSocket = STDIN_FILENO;

/// False when the other side has closed the socket.
bool Read(void* data, size_t bytes) {
    // A socket may deliver less than was asked for, so this goes on until all is there. Asking for
    // zero bytes succeeds without reading, as for a request with an empty stream.
    for (auto* at = static_cast<uint8_t*>(data); bytes > 0;) {
        const ssize_t count = read(kSocket, at, bytes);
        if (count <= 0) return false;
        at += count;
        bytes -= static_cast<size_t>(count);
    }
    return true;
}

void Write(const void* data, size_t bytes) {
    for (const auto* at = static_cast<const uint8_t*>(data); bytes > 0;) {
        const ssize_t count = write(kSocket, at, bytes);
        if (count <= 0) throw std::runtime_error("nobody reads the answer");
        at += count;
        bytes -= static_cast<size_t>(count);
    }
}

void Write(const std::vector<Picture>& pictures) {
    for (const Picture& picture : pictures) {
        const sim::MpegPictureSize size{picture.width, picture.height};
        Write(&size, sizeof(size));
        Write(picture.samples.data(), picture.samples.size());
    }
    // A last size with no samples behind it closes the answer, so a request that yields no picture
    // is answered too.
    const sim::MpegPictureSize end;
    Write(&end, sizeof(end));
}

}  // namespace

int main() try {
    Mpeg2Pictures mpeg2;
    Mpeg4Pictures mpeg4;
    sim::MpegRequest request;
    while (Read(&request, sizeof(request))) {
        Bytes stream(request.bytes);
        if (!Read(stream.data(), stream.size())) break;
        switch (request.kind) {
            case sim::MpegRequest::Mpeg2Picture:
                Write(mpeg2.Decode(request, std::move(stream)));
                break;
            case sim::MpegRequest::Mpeg4Picture:
                // Doesn't flush, as later requests continue the same stream.
                Write(mpeg4.Decode(std::move(stream), false));
                break;
            case sim::MpegRequest::Mpeg2Film:
                Write(DecodeMpeg2Film(std::move(stream)));
                break;
            case sim::MpegRequest::Mpeg4Film:
                // A temporary decoder leaves the state of `mpeg4` alone; flushing brings out the
                // pictures still held back at the film's end.
                Write(Mpeg4Pictures().Decode(std::move(stream), true));
                break;
        }
    }
    return 0;
} catch (const std::exception& error) {
    std::cerr << "mpegdecoder: " << error.what() << '\n';
    return 1;
}
