#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/player/mpeg_frames.h"

namespace sim {

/// An MPEG-4 stream read the way a player reads it before it hands pictures to a decoder. Pictures that
/// aren't coded show the last one again. What is damaged is left out.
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
    /// The pictures as they are shown.
    std::vector<size_t> Order() const { return frames_.Order(); }

private:
    struct Clock;
    void Take(ByteView unit, const mpeg4::Layer& layer, Clock& clock);

    std::vector<Picture> pictures_;
    std::vector<MpegFrames::References> references_;
    MpegFrames frames_;
};

}  // namespace sim
