#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim {

/// A picture in GPU memory: luma rows, and rows of interleaved chroma samples.
struct PictureMemory {
    std::span<std::byte> luma, chroma;
    size_t lumaPitch = 0, chromaPitch = 0;
};

/// Codes H.264 pictures without loss: a macroblock that equals its prediction is skipped, all others are
/// stored as samples. So a wrong reference, order or frame number spoils what decoders show.
class H264Coder {
public:
    enum class Type : uint32_t { P = 0, B = 1, I = 2 };

    struct Stream {
        uint32_t profile = 66, level = 10;
        uint32_t width = 0, height = 0;
        uint32_t references = 1;
    };
    struct ListChange {
        uint32_t kind, value;
    };
    struct Marking {
        uint32_t operation, first, second;
    };
    struct Picture {
        Type type = Type::I;
        bool isIdr = false, isReference = true, insertsHeaders = false;
        uint32_t idrId = 0, frameNumber = 0, order = 0;
        std::array<std::vector<ListChange>, 2> lists;
        std::vector<Marking> markings;
        PictureMemory input, coded;
        std::array<PictureMemory, 2> references;  // those that the type needs
    };

    /// The units of a picture, and in `coded` what a decoder shows.
    static ByteList Code(const Stream& stream, const Picture& picture);
};

}  // namespace sim
