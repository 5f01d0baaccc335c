#pragma once

#include <cstdint>

#include "programs/engines/first_encoder/settings.h"
#include "simulator/bitstream/bits.h"

namespace sim {

/// Writes the VUI and the SEI messages of H.264 streams.
struct H264Messages {
    // Null: the stream has none.
    const programs::first_encoder::Usability* usability = nullptr;
    const programs::first_encoder::BufferTiming* timing = nullptr;
    /// Time of the next picture; later ones are at other times.
    const programs::first_encoder::PictureTiming* clock = nullptr;

    bool HasBufferModel() const;
    void WriteUsability(BitWriter& out) const;

    /// What the SEI messages of a picture depend on.
    struct Picture {
        uint32_t field = 0;            // 1 top, 2 bottom; 0: a frame
        bool beginsPeriod = false;     // gets a buffering period SEI
        uint32_t removalDelay = 0;     // in pictures, since the last buffering period
        uint32_t showDelay = 0;        // in pictures, from removal to output
        uint32_t framesToRecover = 0;  // recovery_frame_cnt; 0: no recovery point
    };
    /// Appends a NAL unit with the picture's SEI messages, if it needs any.
    void AppendTo(ByteList& units, const Picture& picture) const;

private:
    /// pic_struct and the clock timestamps.
    void WriteStructure(BitWriter& out, uint32_t field) const;
};

}  // namespace sim
