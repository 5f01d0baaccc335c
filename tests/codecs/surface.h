#pragma once

#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/plain_decode.h"

/// A semi-planar surface in the driver's layout: the pitch is a multiple of 256 bytes, and chroma follows
/// luma.
class Surface {
public:
    Surface(uint32_t width, uint32_t height, uint32_t sampleBytes = 1);

    sim::PlaneFields Fields() const;
    size_t Size() const { return size_t{pitch_} * rows_ * 3 / 2; }

    /// The number of visible samples that differ from `frame` by more than `tolerance`. `memory` is the
    /// surface's memory.
    size_t Differences(sim::ByteView memory, const sim::Frame& frame, int tolerance = 0) const;

private:
    uint32_t sampleBytes_, pitch_, rows_;
};
