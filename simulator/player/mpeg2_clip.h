#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/player/mpeg_frames.h"

namespace sim {

/// An MPEG-2 stream read the way a player reads it before it hands pictures to a decoder. The fields of a
/// frame that are coded apart are pictures of their own with one place. What is damaged is left out.
class Mpeg2Clip {
public:
    struct Picture : PlannedPicture {
        mpeg2::Sequence sequence;
        mpeg2::Picture header;
        std::vector<ByteView> slices;  // without 00 00 01; they point into the stream
        bool isSecondField = false;
        bool inClosedGroup = false;                 // which needs nothing from before it
        std::optional<uint32_t> forward, backward;  // surfaces that it refers to
    };

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit Mpeg2Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    void Read(ByteView stream);
    void Plan();

    std::vector<Picture> pictures_;
};

}  // namespace sim
