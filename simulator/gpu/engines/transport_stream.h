#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "programs/engines/first_encoder/multiplex.h"
#include "simulator/bitstream/bits.h"

namespace sim {

/// Multiplexes video and sound of a recorded display into an MPEG transport stream, with the tables and
/// packet ids that the driver provides.
class TransportStream {
public:
    using Layout = programs::first_encoder::Multiplex;

    bool HasSound() const { return layout_.hasSound != 0; }
    bool HasVideo() const { return layout_.hasVideo != 0; }
    bool IsPacked() const { return layout_.isPlain == 0 && layout_.hasTables != 0; }
    void SetLayout(const Layout& layout) { layout_ = layout; }

    /// Time of a picture, in ticks of 1/90,000 s.
    uint64_t TimeOf(uint32_t picture) const;
    /// The sound up to the next picture, in blocks.
    std::vector<ByteList> TakeSound(uint32_t picture);
    /// Returns the packets for a picture and its sound; either may be missing. The driver adds `filling`
    /// bytes of filler data after them, in packets of its own.
    ByteList Pack(uint32_t picture, ByteView video, std::span<const ByteList> sound, uint32_t filling);

private:
    void AddTables(ByteList& packets);
    void AddClock(ByteList& packets, uint64_t time) const;
    void Add(ByteList& packets, uint32_t pid, ByteView payload);

    Layout layout_;
    std::map<uint32_t, uint32_t> counters_;  // continuity_counter by packet id
    uint32_t soundBlocks_ = 0;
};

}  // namespace sim
