#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/block_transform.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/macroblock_records.h"

namespace sim {

/// Decodes MPEG-2 frames and fields from macroblocks and their coefficients.
class MacroblockPicture {
public:
    struct Input {
        ByteView parameters, macroblocks, coefficients;
    };

    /// Nothing while a reference is missing. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, const Input& input,
                                        Complaints& complaints);

private:
    struct Frame {
        uint32_t width = 0, height = 0;              // of whole macroblocks
        std::array<std::vector<uint8_t>, 3> planes;  // with room for two fields of such
    };
    class Picture;

    std::map<uint32_t, Frame> frames_;  // by the surface that holds them
};

}  // namespace sim
