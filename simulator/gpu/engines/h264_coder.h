#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/h264_messages.h"
#include "simulator/gpu/engines/h264_stream.h"

namespace sim {

/// An H.264 encoder without loss, which writes its own headers. The first encode engine uses it, as that
/// writes parameter sets and slice headers itself.
class H264Coder {
public:
    using Type = H264Macroblocks::Type;

    struct Stream {
        uint32_t profile = 66, constraintFlags = 0, level = 10;
        uint32_t width = 0, height = 0;  // of a picture, which may be a field
        bool isOfFields = false;
        std::array<uint32_t, 4> crop{};  // left, right, top, bottom; all 0: only the padding of macroblocks
        bool isArithmetic = false;
        uint32_t references = 1;
        bool hasLayers = false;  // temporal layers
        uint32_t orderType = 0;  // pic_order_cnt_type; 2: output order is coding order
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
        int32_t chromaShift = 0;  // see `H264Macroblocks`
        uint32_t idrId = 0, frameNumber = 0, order = 0;
        std::array<std::vector<ListChange>, 2> lists;
        std::vector<Marking> markings;
        PictureMemory input, coded;
        std::array<PictureMemory, 2> references;  // those that the type needs
        H264Messages::Picture messages;
        uint32_t freshFrom = 0, freshEnd = 0;  // columns of macroblocks that are intra-coded
    };

    /// Returns the NAL units of a picture, and stores in `coded` what a decoder shows.
    static ByteList Code(const Stream& stream, const Picture& picture);
};

}  // namespace sim
