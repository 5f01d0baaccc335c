#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/player/mpeg_frames.h"

namespace sim {

/// Reads an MPEG-2 stream as a player does before it passes pictures to a decoder. The two fields of a frame
/// are separate pictures with the same surface. Damaged pictures are left out.
class Mpeg2Clip {
public:
    struct Picture : PlannedPicture {
        mpeg2::Sequence sequence;
        mpeg2::Picture header;
        std::vector<ByteView> slices;  // without 00 00 01, inside the stream
        bool isSecondField = false;
        bool inClosedGroup = false;                 // of a closed GOP
        std::optional<uint32_t> forward, backward;  // surfaces of its references
    };

    /// The stream must outlive the clip. Throws std::runtime_error if no picture can be read.
    explicit Mpeg2Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    void Read(ByteView stream);
    void Plan();

    std::vector<Picture> pictures_;
};

}  // namespace sim
