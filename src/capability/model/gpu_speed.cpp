#include "capability/model/gpu_speed.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "capability/model/gpu_facts.h"
#include "services/settings.h"

namespace mmd {
namespace {

constexpr double kHzPerClockUnit = 1e4;
constexpr uint32_t kPoorMemoryClass = 58;
// What a compute unit does in a clock cycle: an instruction for so many work items, and texture reads.
constexpr double kLanesPerUnit = 64, kTexturesPerUnit = 4;

struct MemoryKind {
    uint32_t code;      ///< as in `GpuFacts::memoryKind`
    double efficiency;  ///< the usable part of the bandwidth
    double transfersPerClock;
};
// DDR3, GDDR5, and two newer types.
constexpr MemoryKind kMemoryKinds[] = {{2, 0.8, 2}, {32, 0.8, 4}, {64, 0.8, 2}, {128, 0.65, 2}};

/// The bytes per second that decoding moves, for each type of use case from 1 on (`RecordKind`).
constexpr double kHdStream = 629145600, kSdStream = 93206752, kTwoHdStreams = 1258291200,
                 kHdAndSdStream = 722352384;
constexpr double kDecodeBandwidths[] = {kHdStream,      kHdStream,      kSdStream,     kSdStream,
                                        kTwoHdStreams,  kHdAndSdStream, kHdStream,     kTwoHdStreams,
                                        kHdAndSdStream, kHdStream,      kTwoHdStreams, kSdStream};
constexpr double kUhdBandwidth = 2985984000;  ///< at 30 pictures a second

/// Replaces times that aren't defined, as after a division by 0, by infinity: the GPU can't run that.
double TimeOrNever(double time) {
    return std::isfinite(time) ? std::max(0.0, time) : std::numeric_limits<double>::infinity();
}

}  // namespace

FeatureCost& FeatureCost::operator+=(const FeatureCost& other) {
    time += other.time;
    engineCycles += other.engineCycles;
    memoryCycles += other.memoryCycles;
    surfaceBytes += other.surfaceBytes;
    return *this;
}

FeatureCost& FeatureCost::operator-=(const FeatureCost& other) {
    time -= other.time;
    engineCycles -= other.engineCycles;
    memoryCycles -= other.memoryCycles;
    surfaceBytes -= other.surfaceBytes;
    return *this;
}

/// Estimates the speed of a GPU. Empty if its clocks or its type of memory aren't known.
std::optional<GpuSpeed> GpuSpeed::Make(const GpuFacts& gpu, const Settings& settings, bool hasPowerFloor) {
    GpuSpeed model;
    if (!model.ReadEngine(gpu, settings, hasPowerFloor) || !model.ReadMemory(gpu)) return {};
    model.ReadDisplays(gpu);
    constexpr uint32_t kFirstUhdFamily = 130;
    model.knowsUhd_ = gpu.family >= kFirstUhdFamily;
    return model;
}

/// Finds clock and compute units: the highest that the driver reports, for one family those that the GPU can
/// sustain. Settings replace them for GPUs that only reach their highest clock for a short time ("boosted"),
/// and for those with a power floor, which run at least with the clock and units in the settings.
bool GpuSpeed::ReadEngine(const GpuFacts& gpu, const Settings& settings, bool hasPowerFloor) {
    constexpr uint32_t kSustainedFamily = 135, kBoostedDevice = 38993;
    if (gpu.highestClocks) {
        engineClock_ = gpu.highestClocks->engine * kHzPerClockUnit;
        computeUnits_ = gpu.computeUnits;
        const bool isBoosted =
            gpu.deviceId == kBoostedDevice || gpu.deviceId == settings.GetValue(Setting::CmBoostFixDeviceId);
        const auto clock = static_cast<int32_t>(settings.GetValue(Setting::Cm2SustainableSclkMHz));
        const auto units = static_cast<int32_t>(settings.GetValue(Setting::Cm2SustainableCuNum));
        if (isBoosted && clock > 0) engineClock_ = clock * kHzPerMHz;
        if (isBoosted && units > 0) computeUnits_ = units;
    }
    const bool isSustained = gpu.family == kSustainedFamily;
    dividesByEfficiency_ = isSustained;  // see `TransferTime`
    if (isSustained) {
        if (!gpu.sustainableClocks) return false;
        engineClock_ = gpu.sustainableClocks->engine * kHzPerMHz;
        computeUnits_ = gpu.sustainableClocks->units;
    }
    if (hasPowerFloor) {
        if (const uint32_t clock = settings.GetValue(Setting::Cm_SclkFloor)) engineClock_ = clock * kHzPerMHz;
        if (const uint32_t units = settings.GetValue(Setting::Cm_CuFloor)) computeUnits_ = units;
    }
    return true;
}

/// Calculates the memory's bandwidth. False if its type or clock isn't known.
bool GpuSpeed::ReadMemory(const GpuFacts& gpu) {
    const auto kind = std::ranges::find(kMemoryKinds, gpu.memoryKind.value_or(0), &MemoryKind::code);
    if (kind == std::end(kMemoryKinds) || !gpu.currentClocks) return false;
    constexpr double kPoorEfficiency = 0.65;
    // DDR3 (2) reaches less of its bandwidth on this class of GPUs.
    const bool isPoor = kind->code == 2 && gpu.capabilityClass == kPoorMemoryClass;
    memoryEfficiency_ = isPoor ? kPoorEfficiency : kind->efficiency;
    memoryClock_ = gpu.currentClocks->memory * kHzPerClockUnit;
    lowestMemoryClock_ = std::min(gpu.lowestMemoryClock * kHzPerMHz, memoryClock_);
    peakBandwidth_ = gpu.memoryWidth / 8.0 * memoryClock_ * kind->transfersPerClock;
    return true;
}

/// Calculates the bandwidth that the displays take.
void GpuSpeed::ReadDisplays(const GpuFacts& gpu) {
    constexpr uint32_t kUsualRate = 60, kUsualDepth = 32;  // if a display's own aren't known
    double bytesPerPixel = 0, rate = 0;
    for (const GpuFacts::Display& display : gpu.displays) {
        const double area = double{1} * display.width * display.height;
        if (area == 0) continue;
        rate = display.refreshRate ? display.refreshRate : kUsualRate;
        bytesPerPixel = (display.bitsPerPixel ? display.bitsPerPixel : kUsualDepth) / 8.0;
        displayBandwidth_ += area * bytesPerPixel * rate;
        allDisplays_ += area;
        largestDisplay_ = std::max(largestDisplay_, area);
    }
    // A single display that shows a desktop of another size reads the desktop.
    if (gpu.HasScaledDesktop()) displayBandwidth_ = gpu.desktopArea * bytesPerPixel * rate;
}

/// Sets the memory bandwidth that decoding takes in a type of use case.
void GpuSpeed::SetDecodeLoad(uint32_t useCaseType, uint32_t fixedRate) {
    decodeBandwidth_ = 0;
    if (useCaseType >= 1 && useCaseType <= std::size(kDecodeBandwidths)) {
        decodeBandwidth_ = kDecodeBandwidths[useCaseType - 1];
    } else if (knowsUhd_ && RecordKind::IsUhd(useCaseType)) {
        decodeBandwidth_ = fixedRate == 60 ? 2 * kUhdBandwidth : kUhdBandwidth;
    }
}

double GpuSpeed::SizeOf(const ModelExtent& extent) const {
    return extent.fixed + extent.perLargestDisplay * largestDisplay_ + extent.perAllDisplays * allDisplays_;
}

/// The time in which a pass reads and writes memory, with the bandwidth that displays and decoder leave. One
/// family divides it by the pass's efficiency; the others multiply it by that. `kUsablePart` reduces the
/// bandwidth in addition to the efficiency of the memory's type.
double GpuSpeed::TransferTime(const ModelPass& pass) const {
    constexpr double kUsablePart = 0.8;
    const double bytes = SizeOf(pass.traffic);
    const double available = peakBandwidth_ * kUsablePart - displayBandwidth_ - decodeBandwidth_;
    if (bytes <= 0) return 0;
    if (available <= 0) return std::numeric_limits<double>::infinity();
    const double time = bytes / available / memoryEfficiency_;
    return dividesByEfficiency_ ? time / pass.memoryEfficiency : time * pass.memoryEfficiency;
}

/// The least time for a pass if there are only registers for one group of threads: no other group can run
/// while it waits `kLatency` cycles for the result of each instruction. 0 for other passes.
double GpuSpeed::LatencyOf(const ModelPass& pass) const {
    constexpr double kRegisters = 256;  // of a compute unit, for each of its lanes
    constexpr double kLatency = 4;
    const bool isAlone = std::floor(kRegisters / pass.registers) == 1;
    return isAlone ? (pass.aluOps + pass.textureOps) * kLatency / engineClock_ : 0;
}

/// Estimates the cost of a pass. Memory transfers, arithmetic and texture reads overlap: the slowest counts.
FeatureCost GpuSpeed::CostOf(const ModelPass& pass) const {
    return pass.isKernel ? CostOfKernel(pass) : CostOfShader(pass);
}

FeatureCost GpuSpeed::CostOfKernel(const ModelPass& pass) const {
    const double transfer = TransferTime(pass);
    const double rounds = std::ceil(pass.groups / std::min(computeUnits_, pass.groups));
    const double alu =
        rounds * pass.aluOps / (engineClock_ * kLanesPerUnit) * pass.groupSize / pass.aluEfficiency;
    // Unlike `alu`, this only counts one round of work groups.
    const double texture =
        pass.textureOps * pass.groupSize / (engineClock_ * kTexturesPerUnit) / pass.aluEfficiency;
    FeatureCost cost{.memoryCycles = transfer * memoryClock_};
    cost.time = TimeOrNever(std::max({alu, texture, LatencyOf(pass), transfer}));
    cost.engineCycles = engineClock_ * cost.time;
    return cost;
}

FeatureCost GpuSpeed::CostOfShader(const ModelPass& pass) const {
    constexpr double kSetupCycles = 7400;  // to start a shader; none for kernels
    const double transfer = TransferTime(pass);
    FeatureCost cost{.memoryCycles = transfer * memoryClock_};
    const double pixels = SizeOf(pass.target);
    // Counts a unit for each pixel, so a target with fewer pixels than units leaves some idle.
    const double lanes = std::min(pixels, computeUnits_) * kLanesPerUnit;
    if (lanes <= 0) return cost;
    const double alu = pixels * pass.aluOps / (engineClock_ * lanes) / pass.aluEfficiency;
    const double texture =
        pixels * pass.textureOps / (computeUnits_ * kTexturesPerUnit * engineClock_) / pass.aluEfficiency;
    const double compute = std::max({alu, texture, LatencyOf(pass)});
    cost.time = TimeOrNever(std::max(transfer, compute) + kSetupCycles / engineClock_);
    cost.engineCycles = engineClock_ * compute;
    return cost;
}

/// The cost of running a feature in a mode: that of all its shaders and kernels.
FeatureCost GpuSpeed::CostOf(const ModelValue& value) const {
    FeatureCost cost{.surfaceBytes = value.surfaceBytes};
    for (const ModelPass& pass : value.passes) cost += CostOf(pass);
    return cost;
}

}  // namespace mmd
