#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/block_transform.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"
#include "simulator/gpu/engines/macroblock_records.h"

namespace sim {

/// Decodes MPEG-2 frames from macroblocks and their coefficients. Vectors must point to whole samples of luma
/// and chroma.
class MacroblockPicture {
public:
    struct Input {
        ByteView parameters, macroblocks, coefficients;
    };

    /// Nothing for fields and while a reference is missing. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, const Input& input,
                                        Complaints& complaints);

private:
    struct Frame {
        uint32_t width = 0, height = 0;
        std::array<std::vector<uint8_t>, 3> planes;
    };

    const Frame* Find(uint32_t number, const Frame& like) const;
    /// Takes the macroblock's coefficients off the front.
    static bool Add(const MacroblockRecord& macroblock, const Frame* forward, const Frame* backward,
                    ByteView& coefficients, Frame& frame);

    std::map<uint32_t, Frame> frames_;  // by the surface that holds them
};

}  // namespace sim
