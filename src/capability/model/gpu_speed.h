#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/model_tables.h"

namespace mmd {

class Settings;
struct GpuFacts;

inline constexpr double kHzPerMHz = 1e6;

/// What something takes of the GPU.
struct FeatureCost {
    double time = 0;  ///< seconds; infinite for what can't run
    double engineCycles = 0;
    double memoryCycles = 0;
    double surfaceBytes = 0;

    FeatureCost& operator+=(const FeatureCost& other);
    FeatureCost& operator-=(const FeatureCost& other);
};

/// How fast a GPU runs shaders and kernels beside its displays and its decoder.
class GpuSpeed {
public:
    /// Empty when the clocks or the kind of memory are not known.
    static std::optional<GpuSpeed> Make(const GpuFacts& gpu, const Settings& settings, bool hasPowerFloor);

    /// The decoder's part of the memory's bandwidth, from here on.
    void SetDecodeLoad(uint32_t useCaseType, uint32_t fixedRate);

    FeatureCost CostOf(const ModelPass& pass) const;
    FeatureCost CostOf(const ModelValue& value) const;
    double LowestMemoryClock() const { return lowestMemoryClock_; }  ///< Hz

private:
    GpuSpeed() = default;
    bool ReadMemory(const GpuFacts& gpu);
    bool ReadEngine(const GpuFacts& gpu, const Settings& settings, bool hasPowerFloor);
    void ReadDisplays(const GpuFacts& gpu);
    double SizeOf(const ModelExtent& extent) const;
    double TransferTime(const ModelPass& pass) const;

    double engineClock_ = 0;  ///< Hz, as the others
    double computeUnits_ = 0;
    double memoryClock_ = 0;
    double lowestMemoryClock_ = 0;
    double peakBandwidth_ = 0;  ///< bytes per second, as the others
    double displayBandwidth_ = 0;
    double decodeBandwidth_ = 0;
    double memoryEfficiency_ = 0;
    double largestDisplay_ = 0;  ///< pixels
    double allDisplays_ = 0;
    bool knowsUhd_ = false;             ///< how much the decoder takes for ultra high definition
    bool dividesByEfficiency_ = false;  ///< a pass's efficiency makes transfers faster, not slower
};

}  // namespace mmd
