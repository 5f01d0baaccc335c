#pragma once

#include <atomic>
#include <cstdint>

#include "module/tracked_object.h"

namespace mmd {

class VideoSurface;

/// Let the owner hear of changes to the device's underlay, and end that. Settings may keep such notices away.
void RegisterForUnderlay(TrackedObject& owner, GpuDevice& device);
void UnregisterForUnderlay(TrackedObject& owner, GpuDevice& device);

/// Follows whether one surface's pictures may be shown on a display underlay.
class UnderlayEventView : public TrackedObject {
public:
    enum class State : uint32_t { Unregistered = 0, Allowed = 1, NotAllowed = 2 };

    /// Starts with the capability engine's answer, and returns it; notices for the device change the state
    /// later.
    bool Register(GpuDevice& device);
    void Unregister(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    State GetState() const { return state_; }
    void SetState(State state) { state_ = state; }
    /// Tells the kernel-mode driver about a state that it doesn't know yet, or about any if `force`.
    bool ApplyToSurface(VideoSurface& surface, bool force);

private:
    std::atomic<State> state_ = State::Unregistered;
    std::atomic<State> applied_ = State::Unregistered;
};

}  // namespace mmd
