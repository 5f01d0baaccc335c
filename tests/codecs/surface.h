#pragma once

#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/plain_decode.h"

/// A surface of two planes as the driver lays it out: rows of 256 bytes or a multiple, chroma behind luma.
class Surface {
public:
    Surface(uint32_t width, uint32_t height, uint32_t sampleBytes = 1);

    sim::PlaneFields Fields() const;
    size_t Size() const { return size_t{pitch_} * rows_ * 3 / 2; }

    /// How many samples of the part that is shown differ by more than `tolerance`, given the surface's
    /// memory.
    size_t Differences(sim::ByteView memory, const sim::Frame& frame, int tolerance = 0) const;

private:
    uint32_t sampleBytes_, pitch_, rows_;
};
