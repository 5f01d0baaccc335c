#pragma once

#include <array>
#include <cstdint>

namespace mmd {
class GpuDevice;
}

namespace mmd::first {

/// What the kernel-mode driver tells of the engines that encoders share with decoders. The driver alone knows
/// what the values mean.
class EngineReport {
public:
    explicit EngineReport(GpuDevice& device) : device_(device) {}

    /// Asks anew for the values that the module keeps.
    void Refresh();
    const std::array<uint32_t, 5>& EngineValues() const { return engineValues_; }
    static constexpr bool CopiesInput() { return true; }
    const std::array<bool, 3>& StateFlags() const { return stateFlags_; }

    /// These are asked for each time, for whoever watches the engines: no encoder decides by them.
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
