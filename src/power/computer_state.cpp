#include "power/computer_state.h"

#include <mutex>

#include "capability/system_info.h"
#include "module/adapter_core.h"

namespace mmd {

void ComputerState::TakePowerEvent(const HostPowerEvent& event) {
    const std::scoped_lock lock(lock_);
    powerEvent_ = event;
}

void ComputerState::TakePowerState(const PowerStateBlock& state) {
    const std::scoped_lock lock(lock_);
    powerState_ = state;
}

void ComputerState::TakeDisplays(const DisplayList& displays) {
    const std::scoped_lock lock(lock_);
    displays_ = displays;
}

void ComputerState::TakeProtection(bool isProtected) {
    const std::scoped_lock lock(lock_);
    isProtected_ = isProtected;
}

/// On newer GPUs, the power scheme's playback level decides if it is known. Otherwise, the host's power event
/// does: by `saving` if that is valid, else by `quality`. Without either, there is full power.
bool ComputerState::HasFullPower() const {
    // Capability classes number groups of GPUs, mostly from old to new.
    constexpr uint32_t kFirstClassWithPlaybackLevel = 58;
    if (adapter_.GetSystemInfo().GetCapabilityClass() >= kFirstClassWithPlaybackLevel) {
        enum Level : uint32_t { kPowerSaving = 1, kBalanced = 2, kVideoQuality = 3 };
        const uint32_t level = PlaybackLevel();
        if (level == kPowerSaving || level == kBalanced) return false;
        if (level == kVideoQuality) return true;
    }
    const std::scoped_lock lock(lock_);
    using Event = HostPowerEvent;
    if ((powerEvent_.told & Event::kSaving) != 0) return (powerEvent_.saving & Event::kSavesPower) == 0;
    // The host has to say twice that `quality` is valid.
    const bool hasQuality = (powerEvent_.told & Event::kQuality) != 0 && (powerEvent_.isQualityTold & 1) != 0;
    return !hasQuality || (powerEvent_.quality & Event::kFullQuality) != 0;
}

bool ComputerState::IsOnBattery() const {
    const std::scoped_lock lock(lock_);
    return powerState_.acLine == 0;
}

uint32_t ComputerState::PlaybackLevel() const {
    const std::scoped_lock lock(lock_);
    return static_cast<uint32_t>(powerState_.videoPlaybackLevel);
}

bool ComputerState::IsProtected() const {
    const std::scoped_lock lock(lock_);
    return isProtected_;
}

ComputerState::DisplayList ComputerState::Displays() const {
    const std::scoped_lock lock(lock_);
    return displays_;
}

}  // namespace mmd
