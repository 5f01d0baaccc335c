#pragma once

#include <memory>
#include <string>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/decoder_protocol.h"

namespace sim {

/// A 4:2:0 picture, its planes without gaps.
struct DecodedImage {
    uint32_t width = 0, height = 0, bitDepth = 8;
    std::unique_ptr<std::byte[]> samples;

    PlanarPicture Planes() const;
};

/// Decodes films in a program of its own, whose libraries come with a licence that the rest of the simulator
/// need not have. Each object is a decoder, which starts with the first request.
class DecoderProgram {
public:
    DecoderProgram() = default;
    DecoderProgram(const DecoderProgram&) = delete;
    DecoderProgram& operator=(const DecoderProgram&) = delete;
    ~DecoderProgram() { Stop(); }

    /// Nothing for data that are too damaged, or while there is no decoder to be had. `Trouble` has what is
    /// known of it, and also says where a picture is damaged or refers to one that isn't there. The decoder
    /// may break on damaged data, and then forgets all pictures.
    std::vector<DecodedImage> Decode(DecoderRequest request, ByteView stream);
    const std::string& Trouble() const { return trouble_; }
    /// Whether that is about the data. The picture, if there is one, is as far right as it can be.
    bool IsDamaged() const { return isDamaged_; }

    /// Forgets all pictures.
    void Stop();

private:
    bool Send(const void* data, size_t bytes);
    bool Receive(void* data, size_t bytes);
    bool Receive(std::vector<DecodedImage>& images);

    int socket_ = -1;
    std::string trouble_;
    bool isDamaged_ = false;
};

}  // namespace sim
