#pragma once

#include <array>
#include <deque>

#include "mmd/av1_records.h"
#include "simulator/bitstream/av1_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// Reads an AV1 stream as a player does before it passes pictures to a decoder: parses headers and tracks
/// references. Frames without their references are left out.
class Av1Clip {
public:
    static constexpr size_t kNoPicture = SIZE_MAX;

    struct Picture : PlannedPicture {
        av1::SequenceHeader sequence;
        av1::FrameHeader header;  // complete, with what it takes from earlier ones
        ByteList tileData;        // the data of all tiles, without headers
        std::vector<mmd::HostAv1Tile> tiles;
        std::array<size_t, av1::kSlots> slots{};  // pictures in the slots before this one is decoded
    };

    /// Throws std::runtime_error if no picture can be read.
    explicit Av1Clip(const std::vector<ByteView>& packets);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }
    /// Indices of the pictures in output order.
    const std::vector<size_t>& Order() const { return order_; }

    /// The picture parameters that a player passes to the decoder. Feedback numbers are 1 + index of the
    /// picture.
    mmd::HostAv1Parameters Describe(size_t picture) const;

private:
    /// Whether a packet was already received: networks may deliver one twice, and its pictures would then
    /// replace others.
    bool ComesAgain(ByteView packet);
    void Take(const av1::Unit& unit);
    /// Returns the length of the header.
    size_t TakeHeader(ByteView payload);
    void Show(uint32_t slot);
    void TakeTiles(ByteView group);
    void DropFrame();

    std::vector<Picture> pictures_;
    std::vector<size_t> order_;
    std::array<size_t, av1::kSlots> slots_;
    std::optional<av1::SequenceHeader> sequence_;
    std::deque<ByteView> latest_;  // latest packets with pictures
    bool inFrame_ = false;         // tiles of the last picture are still missing
};

}  // namespace sim
