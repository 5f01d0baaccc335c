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
    explicit EngineReport(GpuDevice& device) : device_(device) {}

    /// Asks the driver again.
    void Refresh();
    /// [1] is the number of engine instances.
    const std::array<uint32_t, 5>& EngineValues() const { return engineValues_; }
    /// Whether input is copied before it is encoded, unless settings say otherwise.
    static constexpr bool CopiesInput() { return true; }
    /// [0]: display encoding isn't allowed. [1]: clocks are requested for single engines.
    const std::array<bool, 3>& StateFlags() const { return stateFlags_; }

    /// For tools: these are asked for at each call.
    uint32_t GetValue5() const { return QueryEngineInfo().values[5]; }
    uint32_t GetValue6() const { return QueryEngineInfo().values[6]; }
    uint32_t GetValue7() const { return QueryEngineInfo().values[7]; }

private:
    struct EngineInfo {
        std::array<uint32_t, 8> values{};
        bool flag = false;
    };
    EngineInfo QueryEngineInfo() const;

    GpuDevice& device_;
    std::array<uint32_t, 5> engineValues_{};
    std::array<bool, 3> stateFlags_{false, true, false};
};

}  // namespace mmd::first
