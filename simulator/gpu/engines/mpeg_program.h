#pragma once

#include <sys/types.h>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/mpeg_protocol.h"

namespace sim {

/// A 4:2:0 picture with 8 bits, its planes without gaps.
struct MpegImage {
    uint32_t width = 0, height = 0;
    ByteList samples;

    PlanarPicture Planes() const;
};

/// Decodes MPEG-2 and MPEG-4 in a program of its own, whose libraries come with a licence that the rest of
/// the simulator need not have. The program starts with the first request.
class MpegProgram {
public:
    MpegProgram() = default;
    MpegProgram(const MpegProgram&) = delete;
    MpegProgram& operator=(const MpegProgram&) = delete;
    ~MpegProgram();

    /// Nothing for data that are too damaged. The library may break on them, and then forgets all pictures.
    std::vector<MpegImage> Decode(MpegRequest request, ByteView stream);

private:
    void Start();
    void Stop();
    bool Send(const void* data, size_t bytes);
    bool Receive(void* data, size_t bytes);
    bool Receive(std::vector<MpegImage>& images);

    pid_t process_ = 0;
    int socket_ = -1;
};

}  // namespace sim
