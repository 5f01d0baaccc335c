#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/block_transform.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/macroblock_records.h"

namespace sim {

/// Decodes MPEG-2 frames and fields whose stream the application has parsed: from macroblocks and their
/// coefficients.
class MacroblockPicture {
public:
    struct Input {
        ByteView parameters, macroblocks, coefficients;
    };

    /// Returns nothing if a reference is missing. The planes are valid until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, const Input& input,
                                        Complaints& complaints);

private:
    struct Frame {
        uint32_t width = 0, height = 0;              // multiples of 16
        std::array<std::vector<uint8_t>, 3> planes;  // padded so that two fields of whole macroblocks fit
    };
    class Picture;

    std::map<uint32_t, Frame> frames_;  // by surface
};

}  // namespace sim
