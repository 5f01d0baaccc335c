#pragma once

#include <cstdint>

namespace mmd {

class AdapterCore;

/// What settings and the developers' tool may replace of an adapter's identity. `AdapterInfo` knows the rest.
class SystemInfo {
public:
    explicit SystemInfo(const AdapterCore& adapter) : adapter_(adapter) {}
    virtual ~SystemInfo() = default;

    /// The group of GPUs that share one policy for video quality.
    virtual uint32_t GetCapabilityClass() const;
    /// Whether a model of the GPU tells which features it can run.
    bool HasCapabilityModel() const;
    uint32_t GetSubsystemVendorId() const;
    /// For rules about a single maker's cards.
    uint32_t GetSubsystemId() const;
    /// Whether the computer leaves it to the user what runs on battery.
    bool AllowsQualityOnBattery() const;

private:
    struct Chip {
        uint32_t family;
        uint32_t revision;
        uint32_t deviceId;
    };
    Chip GetChip() const;

    const AdapterCore& adapter_;
};

}  // namespace mmd
