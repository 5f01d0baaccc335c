#pragma once

#include <array>
#include <cstdint>

namespace mmd {
class GpuDevice;
}

namespace mmd::first {

/// Asks the kernel-mode driver about the encode engines: how many instances there are, and whether displays
/// may be encoded. The meaning of most values is only known to the driver; tools can read them.
class EngineReport {
public:
    /// Indices in `EngineValues` and `StateFlags`.
    enum Value : uint32_t { kInstanceCount = 1 };
    enum Flag : uint32_t { kForbidsDisplays = 0, kHasClocksPerEngine = 1 };

    explicit EngineReport(GpuDevice& device) : device_(device) {}

    /// Asks the driver, and updates what the next two functions return.
    void Refresh();
    const std::array<uint32_t, 5>& EngineValues() const { return engineValues_; }
    const std::array<bool, 3>& StateFlags() const { return stateFlags_; }

    /// For tools: each call asks the driver for this value.
    uint32_t GetValue5() const { return QueryEngineInfo().values[5]; }
    uint32_t GetValue6() const { return QueryEngineInfo().values[6]; }
    uint32_t GetValue7() const { return QueryEngineInfo().values[7]; }

private:
    struct EngineInfo {
        std::array<uint32_t, 8> values{};
        bool forbidsDisplays = false;
    };
    EngineInfo QueryEngineInfo() const;

    GpuDevice& device_;
    std::array<uint32_t, 5> engineValues_{};
    std::array<bool, 3> stateFlags_{false, true, false};
};

}  // namespace mmd::first
