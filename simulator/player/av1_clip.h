#pragma once

#include <array>
#include <deque>

#include "mmd/av1_records.h"
#include "simulator/bitstream/av1_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// The counterpart of H264Clip for AV1. Frames that refer to others which the stream lacks are left out.
class Av1Clip {
public:
    static constexpr size_t kNoPicture = SIZE_MAX;

    struct Picture : PlannedPicture {
        av1::SequenceHeader sequence;
        av1::FrameHeader header;  // with all that it takes over from earlier ones
        ByteList tileData;        // the tiles alone, one behind the other
        std::vector<mmd::HostAv1Tile> tiles;
        std::array<size_t, av1::kSlots> slots{};  // the pictures in them before this one is decoded
    };

    /// Throws std::runtime_error for what the class cannot read.
    explicit Av1Clip(const std::vector<ByteView>& packets);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }
    /// The pictures as they are shown.
    const std::vector<size_t>& Order() const { return order_; }

    /// Feedback numbers count the clip's pictures from 1.
    mmd::HostAv1Parameters Describe(size_t picture) const;

private:
    /// Networks may deliver a packet twice. Its pictures would take other references and the places of
    /// others.
    bool ComesAgain(ByteView packet);
    void Take(const av1::Unit& unit);
    /// The result is the header's length.
    size_t TakeHeader(ByteView payload);
    void Show(uint32_t slot);
    void TakeTiles(ByteView group);
    void DropFrame();

    std::vector<Picture> pictures_;
    std::vector<size_t> order_;
    std::array<size_t, av1::kSlots> slots_;
    std::optional<av1::SequenceHeader> sequence_;
    std::deque<ByteView> latest_;  // packets with pictures
    bool inFrame_ = false;         // some of whose tiles are still to come
};

}  // namespace sim
