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
    uint8_t acLine = 255;          ///< 1 on mains, 0 on battery, 255 if unknown
    uint8_t batteryPercent = 255;  ///< 255 if unknown
};

PowerStatus CurrentPower();
std::optional<Guid> ActiveScheme();
/// Returns the index of the value that a power scheme has for a setting, on mains (`onAc`) or on battery.
std::optional<uint32_t> SchemeValue(const Guid& scheme, const Guid& subgroup, const Guid& setting, bool onAc);

/// Calls a function when a power setting changes, on a thread of the system. The first call has the current
/// value.
class PowerSubscription {
public:
    using Callback = std::function<void(const Guid& setting, std::span<const std::byte> data)>;

    /// Returns before the first call, as the caller may have a lock that the callback needs.
    static std::unique_ptr<PowerSubscription> Open(const Guid& setting, Callback callback);
    /// Waits until a running callback has returned, except in the callback itself.
    ~PowerSubscription();
    PowerSubscription(const PowerSubscription&) = delete;
    PowerSubscription& operator=(const PowerSubscription&) = delete;

private:
    explicit PowerSubscription(std::shared_ptr<PowerNotices> notices) : notices_(std::move(notices)) {}

    std::shared_ptr<PowerNotices> notices_;
};

}  // namespace mmd::platform
