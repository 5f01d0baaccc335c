#pragma once

#include "capability/engine/capability_engine.h"
#include "power/held_clocks.h"

namespace mmd {

/// What engines keep, however they decide: the modes, and how many processors want clocks.
class ModeKeepingEngine : public CapabilityEngine {
public:
    void AddHoldReference() final { ++holders_; }
    void ReleaseHoldReference() final { holders_ -= holders_ != 0; }
    uint32_t GetHoldCount() const final { return holders_; }

    const FeatureModes& GetSupportedModes() const final { return supported_; }
    const FeatureModes& GetPcomSupportedModes() const final { return pcomSupported_; }
    const FeatureModes& GetAvailableModes() const final { return available_; }
    const FeatureModes& GetPcomAvailableModes() const final { return pcomAvailable_; }
    const FeatureModes& GetCurrentModes() const final { return current_; }

    Status PauseClocks(GpuDevice& device) override { return Held().Pause(device); }
    void ResumeClocks(GpuDevice& device) final { Held().Resume(device); }
    void EndClocks(GpuDevice& device) final { Held().End(device); }

protected:
    virtual HeldClocks& Held() = 0;

    /// Tells the control panel that it may offer something else. When that fails, the next decision tells it.
    Status TellPanel(Listener& listener, GpuDevice& device, bool isChanged) {
        isPanelTold_ &= !isChanged;
        if (isPanelTold_) return Status::Ok;
        const Status status = listener.OnAvailableModesChanged(device);
        isPanelTold_ = status == Status::Ok;
        return status;
    }

    FeatureModes supported_;
    FeatureModes pcomSupported_;
    FeatureModes available_;
    FeatureModes pcomAvailable_;
    FeatureModes current_;
    bool isPanelTold_ = true;  ///< of what is supported and available
    uint32_t holders_ = 0;
    uint32_t processor_ = 0;  ///< that has shown something last
};

}  // namespace mmd
