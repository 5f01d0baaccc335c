#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/player/mpeg_frames.h"

namespace sim {

/// Reads an MPEG-4 stream as a player does before it passes pictures to a decoder. Pictures that aren't coded
/// repeat the last one. Damaged pictures are left out.
class Mpeg4Clip {
public:
    struct Picture : PlannedPicture {
        mpeg4::Layer layer;
        mpeg4::Picture header;
        ByteView data;                              // without 00 00 01, inside the stream
        std::optional<uint32_t> forward, backward;  // surfaces of its references
        // For B pictures: time from the earlier reference, and between both references, in ticks.
        uint32_t distance = 0, referenceDistance = 0;
    };

    /// The stream must outlive the clip. Throws std::runtime_error if no picture can be read.
    explicit Mpeg4Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }
    /// Indices of the pictures in output order.
    std::vector<size_t> Order() const { return frames_.Order(); }

private:
    struct Clock;
    void Take(ByteView unit, const mpeg4::Layer& layer, Clock& clock);

    std::vector<Picture> pictures_;
    std::vector<MpegFrames::References> references_;
    MpegFrames frames_;
};

}  // namespace sim
