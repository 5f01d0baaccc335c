#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

/// The playback and power state that the host reports, kept for the decode engine's clock requests.
class DecodePowerQueue {
public:
    static constexpr size_t kEventRecordSize = 532;

    /// Keeps the host's power event; shorter data leaves the rest as it was.
    void CopyEventRecord(std::span<const std::byte> record);
    void SetPowerValue(uint32_t value) { powerValue_ = value; }
    uint32_t PowerValue() const { return powerValue_; }

private:
    std::array<std::byte, kEventRecordSize> eventRecord_{};
    std::atomic<uint32_t> powerValue_ = 0;
};

}  // namespace mmd
