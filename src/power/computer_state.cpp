#include "power/computer_state.h"

#include <algorithm>
#include <mutex>

#include "capability/system_info.h"
#include "module/adapter_core.h"

namespace mmd {

void ComputerState::TakePowerEvent(std::span<const std::byte> event) {
    const std::scoped_lock lock(lock_);
    std::copy_n(event.begin(), std::min(event.size(), kPowerEventSize), powerEvent_.bytes.begin());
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

/// On newer GPUs the power scheme goes before the host's event.
bool ComputerState::HasFullPower() const {
    constexpr uint32_t kFirstClassWithPlaybackLevel = 58;
    if (adapter_.GetSystemInfo().GetCapabilityClass() >= kFirstClassWithPlaybackLevel) {
        enum Level : uint32_t { kPowerSaving = 1, kBalanced = 2, kVideoQuality = 3 };
        const uint32_t level = PlaybackLevel();
        if (level == kPowerSaving || level == kBalanced) return false;
        if (level == kVideoQuality) return true;
    }
    const std::scoped_lock lock(lock_);
    const auto bit = [this](size_t offset, int number) {
        return (powerEvent_.At<uint32_t>(offset) >> number & 1) != 0;
    };
    if (bit(4, 0)) return !bit(8, 1);
    if (bit(4, 3) && bit(288, 0)) return bit(292, 9);
    return true;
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
