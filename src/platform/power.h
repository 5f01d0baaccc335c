#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "mmd/guid.h"

namespace mmd::platform {

struct PowerNotices;

struct PowerStatus {
    uint8_t acLine = 255;          ///< 1 on line, 0 on battery, 255 unknown
    uint8_t batteryPercent = 255;  ///< 255 unknown
};

PowerStatus CurrentPower();
std::optional<Guid> ActiveScheme();
/// Index of the value that a power scheme holds for a setting, on line or on battery.
std::optional<uint32_t> SchemeValue(const Guid& scheme, const Guid& subgroup, const Guid& setting, bool onAc);

/// Calls back on a thread of the system once with the present value, then at every change, until destroyed.
class PowerSubscription {
public:
    using Callback = std::function<void(const Guid& setting, std::span<const std::byte> data)>;

    /// Doesn't wait for the first call: the caller may hold a lock that the callback needs.
    static std::unique_ptr<PowerSubscription> Open(const Guid& setting, Callback callback);
    /// Waits for a running callback, except inside the callback itself.
    ~PowerSubscription();
    PowerSubscription(const PowerSubscription&) = delete;
    PowerSubscription& operator=(const PowerSubscription&) = delete;

private:
    explicit PowerSubscription(std::shared_ptr<PowerNotices> notices) : notices_(std::move(notices)) {}

    std::shared_ptr<PowerNotices> notices_;
};

}  // namespace mmd::platform
