#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// An MPEG-4 stream read the way a player reads it before it hands pictures to a decoder.
class Mpeg4Clip {
public:
    struct Picture : PlannedPicture {
        mpeg4::Layer layer;
        mpeg4::Picture header;
        ByteView data;                              // without 00 00 01; it points into the stream
        std::optional<uint32_t> forward, backward;  // surfaces that it refers to
        // Of a B picture from the earlier of the two, and between them, in pictures.
        uint32_t distance = 0, referenceDistance = 0;
    };

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit Mpeg4Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    std::vector<Picture> pictures_;
};

}  // namespace sim
