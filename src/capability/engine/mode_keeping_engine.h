#pragma once

#include "capability/engine/capability_engine.h"
#include "power/held_clocks.h"

namespace mmd {

/// The part that both capability engines share: it keeps their decisions and the clocks that devices hold.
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

    /// Notifies the control panel if modes have changed. If that fails, the next decision does it again.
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
    bool isPanelTold_ = true;  ///< the control panel knows the supported and available modes
    uint32_t holders_ = 0;     ///< video processors that need clocks
    uint32_t processor_ = 0;   ///< the video processor of the last blit
};

}  // namespace mmd
