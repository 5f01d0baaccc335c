#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/model_tables.h"

namespace mmd {

class Settings;
struct GpuFacts;

inline constexpr double kHzPerMHz = 1e6;

/// What a feature costs for each picture.
struct FeatureCost {
    double time = 0;          ///< seconds; infinite if the GPU can't run it
    double engineCycles = 0;  ///< clock cycles of the GPU
    double memoryCycles = 0;  ///< clock cycles of the memory
    double surfaceBytes = 0;

    FeatureCost& operator+=(const FeatureCost& other);
    FeatureCost& operator-=(const FeatureCost& other);
};

/// Estimates how fast a GPU runs shaders and kernels while displays and decoder use its memory, too.
class GpuSpeed {
public:
    /// Empty if the clocks or the type of memory aren't known. `hasPowerFloor`: the GPU runs at least with
    /// the clock and compute units in the settings, which then count instead of its own.
    static std::optional<GpuSpeed> Make(const GpuFacts& gpu, const Settings& settings, bool hasPowerFloor);

    /// Sets the use case whose decoding takes memory bandwidth. `fixedRate`: pictures per second, or 0.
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
    double LatencyOf(const ModelPass& pass) const;
    FeatureCost CostOfKernel(const ModelPass& pass) const;
    FeatureCost CostOfShader(const ModelPass& pass) const;

    double engineClock_ = 0;  ///< of the shader units; clocks are in Hz
    double computeUnits_ = 0;
    double memoryClock_ = 0;
    double lowestMemoryClock_ = 0;  ///< that use cases request
    double peakBandwidth_ = 0;      ///< bandwidths are in bytes per second
    double displayBandwidth_ = 0;
    double decodeBandwidth_ = 0;
    double memoryEfficiency_ = 0;       ///< the part of the bandwidth that the memory's type reaches
    double largestDisplay_ = 0;         ///< pixels
    double allDisplays_ = 0;            ///< pixels
    bool knowsUhd_ = false;             ///< the GPU decodes UHD, so that its bandwidth counts
    bool dividesByEfficiency_ = false;  ///< transfer times are divided by a pass's efficiency, not multiplied
};

}  // namespace mmd
