#pragma once

#include <array>

#include "mmd/vp9_records.h"
#include "simulator/bitstream/vp9_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// The counterpart of H264Clip for VP9.
class Vp9Clip {
public:
    struct Picture : PlannedPicture {
        vp9::FrameHeader header;  // with all that it takes over from earlier ones
        size_t headerBytes = 0;
        ByteView frame;  // points into the stream
        bool usesPreviousVectors = false;
        std::array<size_t, 8> slots{};  // the pictures in them before this one is decoded
    };
    static constexpr size_t kNoPicture = SIZE_MAX;

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit Vp9Clip(const std::vector<ByteView>& packets);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }
    /// The pictures as they are shown.
    const std::vector<size_t>& Order() const { return order_; }

    /// Feedback numbers count the clip's pictures from 1.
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
