#pragma once

#include <array>

#include "mmd/vp9_records.h"
#include "simulator/bitstream/vp9_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// Reads a VP9 stream as a player does before it passes pictures to a decoder: parses headers and tracks
/// references.
class Vp9Clip {
public:
    struct Picture : PlannedPicture {
        vp9::FrameHeader header;  // complete, with what it takes from earlier ones
        size_t headerBytes = 0;
        ByteView frame;  // inside the stream
        bool usesPreviousVectors = false;
        std::array<size_t, 8> slots{};  // pictures in the slots before this one is decoded
    };
    static constexpr size_t kNoPicture = SIZE_MAX;

    /// The stream must outlive the clip. Throws std::runtime_error if no picture can be read.
    explicit Vp9Clip(const std::vector<ByteView>& packets);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }
    /// Indices of the pictures in output order.
    const std::vector<size_t>& Order() const { return order_; }

    /// The picture parameters that a player passes to the decoder. Feedback numbers are 1 + index of the
    /// picture.
    mmd::HostVp9Parameters Describe(size_t picture) const;

private:
    void Take(ByteView frame);

    std::vector<Picture> pictures_;
    std::vector<size_t> order_;
    std::array<size_t, 8> slots_;
    vp9::FrameHeader last_;
    bool lastShown_ = false;
};

}  // namespace sim
