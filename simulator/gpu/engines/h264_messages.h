#pragma once

#include <cstdint>

#include "programs/engines/first_encoder/settings.h"
#include "simulator/bitstream/bits.h"

namespace sim {

/// What H.264 streams tell players beside their pictures.
struct H264Messages {
    // Null: the stream has none.
    const programs::first_encoder::Usability* usability = nullptr;
    const programs::first_encoder::BufferTiming* timing = nullptr;
    /// Of the next picture. Those behind it are at other times.
    const programs::first_encoder::PictureTiming* clock = nullptr;

    bool HasBufferModel() const;
    void WriteUsability(BitWriter& out) const;

    /// A unit with the messages of one picture, if it needs any.
    struct Picture {
        uint32_t field = 0;            // 1 top, 2 bottom; 0: a frame
        bool beginsPeriod = false;     // of the buffer model; IDR pictures do
        uint32_t removalDelay = 0;     // in pictures, since the period before this one began
        uint32_t showDelay = 0;        // in pictures, from when decoders take it out
        uint32_t framesToRecover = 0;  // until all that is shown is right for who joins here; 0: nobody can
    };
    void AppendTo(ByteList& units, const Picture& picture) const;

private:
    /// How the frame's fields are to be shown, and when they were taken.
    void WriteStructure(BitWriter& out, uint32_t field) const;
};

}  // namespace sim
