#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/h264_messages.h"
#include "simulator/gpu/engines/h264_stream.h"

namespace sim {

/// Codes H.264 pictures without loss, with headers of its own.
class H264Coder {
public:
    using Type = H264Macroblocks::Type;

    struct Stream {
        uint32_t profile = 66, constraintFlags = 0, level = 10;
        uint32_t width = 0, height = 0;  // of a picture, which may be a field
        bool isOfFields = false;
        std::array<uint32_t, 4> crop{};  // left, right, top, bottom; 0: what only fills up macroblocks
        bool isArithmetic = false;
        uint32_t references = 1;
        bool hasLayers = false;  // that can be left out
        uint32_t orderType = 0;  // 2: pictures are shown as they come, and slices don't number them
        uint32_t orderBits = 4;
        uint32_t macroblocksPerSlice = UINT32_MAX;
        H264Messages messages{};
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
        bool isBottom = false;    // field
        int32_t chromaShift = 0;  // `H264Macroblocks` has its meaning
        uint32_t idrId = 0, frameNumber = 0, order = 0;
        std::array<std::vector<ListChange>, 2> lists;
        std::vector<Marking> markings;
        PictureMemory input, coded;
        std::array<PictureMemory, 2> references;  // those that the type needs
        H264Messages::Picture messages;
        uint32_t freshFrom = 0, freshEnd = 0;  // columns that take nothing from other pictures
    };

    /// The units of a picture, and in `coded` what a decoder shows.
    static ByteList Code(const Stream& stream, const Picture& picture);
};

}  // namespace sim
