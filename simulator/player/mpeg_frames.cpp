/*
 * Keeps the output order and the last use of each frame, from which surfaces are planned. Types I,
 * P, B, P give the order 0, 2, 1, 3.
 */
#include "simulator/player/mpeg_frames.h"

#include <utility>

namespace sim {

void MpegFrames::Add(bool isBetween) {
    const size_t frame = lastUse_.size();
    lastUse_.push_back(frame);
    // Both current references count as used, whatever the type of the new frame, so their surfaces
    // stay reserved until it is decoded.
    for (const auto& reference : {older_, newer_}) {
        if (reference) lastUse_[*reference] = frame;
    }
    if (isBetween) {
        order_.push_back(frame);
        return;
    }
    older_ = std::exchange(newer_, frame);
    if (waiting_) order_.push_back(*waiting_);
    waiting_ = frame;
}

void MpegFrames::Repeat() {
    if (waiting_) order_.push_back(*waiting_);
}

std::vector<PlannedPicture> MpegFrames::Plan() const { return PlanSurfaces(Order(), lastUse_); }

std::vector<size_t> MpegFrames::Order() const {
    std::vector<size_t> order = order_;
    if (waiting_) order.push_back(*waiting_);
    return order;
}

}  // namespace sim
