#pragma once

#include <array>

#include "capability/engine/capability_engine.h"
#include "capability/engine/stream_descriptions.h"

namespace mmd {

/// What engines keep, however they decide: the modes, and how many processors want clocks.
class ModeKeepingEngine : public CapabilityEngine {
public:
    void AddHoldReference() final { ++holders_; }
    void ReleaseHoldReference() final { holders_ -= holders_ != 0; }
    uint32_t GetHoldCount() const final { return holders_; }

    const CmModeState& GetSupportedModes() const final { return supported_; }
    const CmModeState& GetPcomSupportedModes() const final { return pcomSupported_; }
    const CmModeState& GetAvailableModes() const final { return available_; }
    const CmModeState& GetPcomAvailableModes() const final { return pcomAvailable_; }
    const CmModeState& GetCurrentModes() const final { return isOverridden_ ? override_ : current_; }
    bool IsOverrideActive() const final { return isOverridden_; }

protected:
    /// A demonstration keeps to the film's lines and rate.
    void Override(bool isOn, bool isInterlaced) {
        const uint32_t demo = current_[VqFeature::DemoMode];
        isOverridden_ = isOn;
        if (isOn) {
            override_[VqFeature::Deinterlace] = isInterlaced;
            override_[VqFeature::FrameRateConv] = current_[VqFeature::FrameRateConv];
        }
        override_[VqFeature::DemoMode] = demo;
    }
    bool RunsDemonstration() const { return (current_[VqFeature::DemoMode] & 3) != 0; }

    CmModeState supported_;
    CmModeState pcomSupported_;
    CmModeState available_;
    CmModeState pcomAvailable_;
    CmModeState current_;
    CmModeState override_;  ///< in place of the current modes while a demonstration runs
    std::array<CmModeState, kDescribedStreams> streamModes_;
    bool isOverridden_ = false;
    uint32_t holders_ = 0;
};

}  // namespace mmd
