#pragma once

#include <atomic>
#include <cstdint>

#include "module/tracked_object.h"

namespace mmd {

class VideoSurface;

/// Register and unregister `owner` for notices about a device's underlay, which settings can switch off.
void RegisterForUnderlay(TrackedObject& owner, GpuDevice& device);
void UnregisterForUnderlay(TrackedObject& owner, GpuDevice& device);

/// Tracks whether a surface's pictures may be shown on an underlay, a display plane below the desktop.
class UnderlayEventView : public TrackedObject {
public:
    enum class State : uint32_t { Unregistered = 0, Allowed = 1, NotAllowed = 2 };

    /// Asks the device's `QualityManager` whether an underlay is possible at the moment, and returns that.
    /// Later notices for the device change the state.
    bool Register(GpuDevice& device);
    void Unregister(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    State GetState() const { return state_; }
    void SetState(State state) { state_ = state; }
    /// Tells the kernel-mode driver the surface's layout and state, if the state has changed or `force` is
    /// set. Returns false if that isn't necessary, or if it fails.
    bool ApplyToSurface(VideoSurface& surface, bool force);

private:
    std::atomic<State> state_ = State::Unregistered;
    std::atomic<State> applied_ = State::Unregistered;  ///< the state that the driver knows
};

}  // namespace mmd
