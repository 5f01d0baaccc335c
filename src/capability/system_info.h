#pragma once

#include <cstdint>

namespace mmd {

class AdapterCore;

/// The identity of an adapter's GPU and board, as capability decisions see it: settings and developers'
/// tweaks may replace what the hardware reports. `AdapterInfo` has the facts that can't be replaced.
class SystemInfo {
public:
    explicit SystemInfo(const AdapterCore& adapter) : adapter_(adapter) {}
    virtual ~SystemInfo() = default;

    /// The number of the group of GPUs that follow the same rules for video quality.
    virtual uint32_t GetCapabilityClass() const;
    /// Whether a calculated model, and not a table file, says which features the GPU can run.
    bool HasCapabilityModel() const;
    /// The maker of the board that has the GPU.
    uint32_t GetSubsystemVendorId() const;
    /// The board, for rules about single products.
    uint32_t GetSubsystemId() const;
    /// Whether users may choose which features run on battery.
    bool AllowsQualityOnBattery() const;

private:
    /// The GPU's own identifiers.
    struct Chip {
        uint32_t family;
        uint32_t revision;
        uint32_t deviceId;
    };
    Chip GetChip() const;

    const AdapterCore& adapter_;
};

}  // namespace mmd
