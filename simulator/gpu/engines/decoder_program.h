#pragma once

#include <memory>
#include <string>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/decoder_protocol.h"

namespace sim {

/// A decoded 4:2:0 picture; its planes follow each other without gaps.
struct DecodedImage {
    uint32_t width = 0, height = 0, bitDepth = 8;
    std::unique_ptr<std::byte[]> samples;

    PlanarPicture Planes() const;
};

/// A decoder in a process of its own (`tools/filmdecoder`), since its libraries have a licence that shouldn't
/// extend to the rest of the simulator. Each object is one decoder, and starts with the first request.
class DecoderProgram {
public:
    DecoderProgram() = default;
    DecoderProgram(const DecoderProgram&) = delete;
    DecoderProgram& operator=(const DecoderProgram&) = delete;
    ~DecoderProgram() { Stop(); }

    /// Decodes data, and returns the finished pictures: none if the data is too damaged, or if the decoder
    /// can't be started. Then, and for pictures that are damaged or lack a reference, `Trouble` says why. A
    /// decoder that crashes on damaged data loses all references.
    std::vector<DecodedImage> Decode(DecoderRequest request, ByteView stream);
    const std::string& Trouble() const { return trouble_; }
    /// Whether `Trouble` is about the data. The picture, if there is one, is then as complete as possible.
    bool IsDamaged() const { return isDamaged_; }

    /// Ends the decoder with all its references.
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
