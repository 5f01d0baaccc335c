#include "power/bandwidth_model.h"

#include <algorithm>

#include "power/bandwidth_inputs.h"
#include "services/debug_print.h"

namespace mmd {

struct BandwidthModel::Family {
    int maxLevel;
    uint32_t memReserve;  ///< bytes a second that the rest of the system always keeps
    double decodeFactor;
    bool needsMemory;  ///< for levels above 1
};

namespace {

constexpr double kMemEfficiency = 0.65;
constexpr double kGpuUtilization = 0.75;
constexpr double kDesktopSurfaces = 1;
constexpr double kDesktopFactor = 1.01;
constexpr double kDesktopClockFactor = 0.75;
constexpr uint32_t kLeastMemoryMB = 80;

/// What video processing costs at a level: clock cycles and bytes for each pixel of source and display.
struct LevelCost {
    double sourceCycles;
    double displayCycles;
    double sourceBytesScaled;
    double sourceBytes;
    double displayBytesScaled;
    double displayBytes;
    double overhead;        ///< on the scaled ones
    double tenBitOverhead;  ///< on the source's scaled ones
};

constexpr LevelCost kInterlacedCosts[kMaxFeatureLevel + 1] = {
    {0.4, 0.75, 2.25, 1.5, 0, 4, 1.01, 1},  //
    {1, 2, 9, 2.25, 0, 4, 1.05, 1},         //
    {1, 4.75, 10.5, 2.25, 0, 8, 1.05, 1},   //
    {15, 2, 8.44, 3.01, 0, 4, 1.05, 1},     //
    {3.25, 2, 11.5, 4.75, 0, 4, 1.05, 1},   //
    {17.25, 2, 19, 5.51, 0, 4, 1.05, 1},    //
    {8, 2, 17.5, 13, 0, 4, 1.05, 1},        //
    {8, 2, 17.5, 13, 0, 4, 1.05, 1},
};

constexpr LevelCost kProgressiveCosts[kMaxFeatureLevel + 1] = {
    {0, 0.75, 1.5, 0, 0, 4, 1.01, 2},      //
    {0, 2, 1.5, 0, 0, 4, 1.05, 2},         //
    {0, 4.75, 3, 0, 0, 8, 1.05, 1},        //
    {14, 2, 7.69, 1.51, 0, 4, 1.05, 1},    //
    {2.25, 2, 4, 2.5, 0, 4, 1.05, 1.375},  //
    {16.25, 2, 11, 4.01, 0, 4, 1.05, 1},   //
    {30, 2, 13, 13, 0, 4, 1.05, 1},        //
    {6, 2, 9, 5, 0, 4, 1.05, 1},
};

/// Far above what any GPU does in a second, and a few of them still add up without a wrap.
constexpr uint64_t kMost = uint64_t{1} << 60;

uint64_t Whole(double value) {
    return value < static_cast<double>(kMost) ? static_cast<uint64_t>(value) : kMost;
}

uint32_t ToClockRequest(uint64_t hertz) {
    return static_cast<uint32_t>(std::min<uint64_t>(hertz, UINT32_MAX));
}

/// What one second takes, in bytes and clock cycles.
struct Needs {
    uint64_t display;  ///< bytes
    uint64_t decode;
    uint64_t desktop;
    uint64_t processing;
    uint64_t desktopCycles;
    uint64_t processingCycles;
};

Needs NeedsOf(const BandwidthInputs& in, const LevelCost& cost, double decodeFactor) {
    const double fps = in.srcFps;
    const double source = static_cast<double>(in.srcWidth) * in.srcHeight;
    const double display = static_cast<double>(in.dstWidth) * in.dstHeight;
    const double actualDisplay = static_cast<double>(in.actualDstWidth) * in.actualDstHeight;
    const double compositions = kDesktopFactor + kDesktopSurfaces * kDesktopFactor;
    const bool isDeepDesktop = in.monitorPixelDepth == 16;

    Needs needs;
    needs.display = Whole(4.0 * in.dstWidth * in.horizontalFrequencyHz) * (isDeepDesktop ? 2 : 1);
    needs.decode = Whole(1.5 * (fps * source * (decodeFactor + 1) * (in.srcPixelDepth > 8 ? 1.5 : 1.0) +
                                fps * source * (in.dstPixelDepth > 8 ? 2 : 1)));

    needs.desktop = Whole((1 + compositions) * display * 4 * in.dstFps) * (isDeepDesktop ? 2 : 1);
    if (in.virtualResolutionEnabled)
        needs.desktop += Whole((compositions * display * 4 + actualDisplay * 4) * in.dstFps);
    needs.desktopCycles = Whole(display * in.dstFps * kDesktopClockFactor / in.gpuEngines);

    const double scaledSource = cost.sourceBytesScaled * (in.dstPixelDepth == 10 ? cost.tenBitOverhead : 1);
    needs.processing = Whole(((cost.overhead * cost.displayBytesScaled + cost.displayBytes) * display +
                              (cost.overhead * scaledSource + cost.sourceBytes) * source) *
                             fps);
    needs.processingCycles =
        Whole(fps * (source * cost.sourceCycles + display * cost.displayCycles) / in.gpuEngines);
    constexpr uint32_t kConvertedOutput = 2;
    if (in.decodeOutputFormat == kConvertedOutput) needs.processingCycles += Whole(1.5 * fps * source);

    if (in.usePcom) {
        needs.desktopCycles *= 2;
        needs.desktop *= 2;
    }
    if (in.virtualResolutionEnabled && in.virtualResolutionWithShaders)
        needs.desktopCycles += Whole(actualDisplay * in.dstFps * kDesktopClockFactor / in.gpuEngines);
    return needs;
}

void PrintCount(const char* label, uint64_t value) {
    DebugPrint("%-23s: %llu\n", label, static_cast<unsigned long long>(value));
}

}  // namespace

const BandwidthModel::Family& BandwidthModel::FamilyOf(uint32_t family, uint32_t revision) {
    static constexpr Family kExtended{kMaxFeatureLevel, 0, 4.5, false};
    static constexpr Family k142{1, 2'000'000'000, 4.6, true};
    static constexpr Family kOthers{1, 2'000'000'000, 5.6, true};
    if ((family == 130 && revision >= 80) || family == 141) return kExtended;
    return family == 142 ? k142 : kOthers;
}

BandwidthModel::BandwidthModel(uint32_t family, uint32_t revision) : family_(FamilyOf(family, revision)) {}

int BandwidthModel::GetNativeMaxLevel() const { return family_.maxLevel; }

bool BandwidthModel::HasAllInputs(const BandwidthInputs& in) {
    return in.srcFps && in.srcWidth && in.srcPixelDepth && in.srcHeight && in.srcOutWidth &&
           in.srcOutHeight && in.dstPixelDepth && in.gpuClockHz && in.gpuEngines && in.memChannels &&
           in.memClockHz && in.memSizeMB && in.memWidthPerChannel && in.actualDstWidth &&
           in.actualDstHeight && in.monitorPixelDepth && in.dstWidth && in.dstHeight &&
           in.horizontalFrequencyHz && in.dstFps;
}

bool BandwidthModel::RunModel(int level, const BandwidthInputs& in, BandwidthTotals& totals) const {
    DebugPrint("==========START running model===================\n");
    DebugPrint("Assessing Mode         : %lu\n", static_cast<unsigned long>(level));
    DebugPrintDecisionInputs(in);
    if (!HasAllInputs(in)) {
        DebugPrint("At least 1 decision input is 0. Return false.\n");
        DebugPrint("MODEL PASSED: 0\n");
        DebugPrint("=========END running model======================\n");
        return false;
    }
    if (!in.multipleStream) totals.memBandwidth = totals.gpuLoad = 0;

    const double bus = static_cast<double>(in.memWidthPerChannel) * in.memChannels;
    const uint64_t physical = Whole(bus * in.memClockHz * 2 / 8);
    const uint64_t effective = Whole(static_cast<double>(physical) * kMemEfficiency);
    constexpr uint32_t kInterlaced = 1;
    const auto& costs = in.scanType == kInterlaced ? kInterlacedCosts : kProgressiveCosts;
    const Needs needs = NeedsOf(in, costs[level], family_.decodeFactor);

    PrintCount("Feature Level Assessed", static_cast<uint64_t>(level));
    PrintCount("Physical BW", physical);
    PrintCount("Effective BW", effective);
    PrintCount("Display BW", needs.display);
    PrintCount("Encode BW", 0);
    PrintCount("Decode BW", needs.decode);
    PrintCount("DWM BW", needs.desktop);
    PrintCount("VP BW", needs.processing);
    PrintCount("Virtual Resolution BW", 0);
    PrintCount("DWM clocks", needs.desktopCycles);
    PrintCount("VP clocks", needs.processingCycles);
    PrintCount("Input Accum Mem BW", totals.memBandwidth);
    PrintCount("Input Accum GPU", totals.gpuLoad);

    const uint64_t video = Whole(static_cast<double>(needs.processing) / kGpuUtilization) + needs.decode;
    PrintCount("Mem BW Needed", video);

    // The first video brings the desktop along, a further one what was counted before.
    const uint64_t memory = video + (in.multipleStream ? std::min(totals.memBandwidth, kMost)
                                                       : family_.memReserve + needs.desktop + needs.display);
    const uint64_t gpu =
        needs.processingCycles + (in.multipleStream ? std::min(totals.gpuLoad, kMost) : needs.desktopCycles);
    const int64_t memorySlack = static_cast<int64_t>(effective) - static_cast<int64_t>(memory);
    const int64_t gpuSlack =
        static_cast<int64_t>(in.gpuClockHz * kGpuUtilization) - static_cast<int64_t>(gpu);
    DebugPrint("Mem BW Slack (Bps)     : %lld\n", static_cast<long long>(memorySlack));
    DebugPrint("GPU Slack (Hz)         : %lld\n", static_cast<long long>(gpuSlack));

    totals.memClockRequestHz =
        ToClockRequest(Whole(static_cast<double>(memory) * 8 / (2 * kMemEfficiency * bus)));
    totals.gpuClockRequestHz = ToClockRequest(Whole(static_cast<double>(gpu) / kGpuUtilization));
    DebugPrint("Mem CLK Req (Hz)       : %lu\n", static_cast<unsigned long>(totals.memClockRequestHz));
    DebugPrint("GPU CLK Req (Hz)       : %lu\n", static_cast<unsigned long>(totals.gpuClockRequestHz));

    const bool passed = memorySlack > 0 && gpuSlack > 0;
    // A further video that doesn't fit leaves what the others need.
    if (passed || !in.multipleStream) {
        totals.memBandwidth = memory;
        totals.gpuLoad = gpu;
    }
    PrintCount("Out Accum Mem BW", totals.memBandwidth);
    PrintCount("Out Accum GPU", totals.gpuLoad);
    DebugPrint("MODEL PASSED           : %d\n", passed);
    DebugPrint("=========END running model======================\n");
    return passed;
}

bool BandwidthModel::IsMemoryShort(const BandwidthInputs& inputs) const {
    return (family_.needsMemory && inputs.memSizeMB < kLeastMemoryMB) || inputs.restrictLevels;
}

bool BandwidthModel::CheckLevel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (level < 0) return false;
    if (level != 2) {
        if (level > GetMaxLevel() && !(inputs.forceLevel && level <= kMaxFeatureLevel)) return false;
        if (level > kMaxFeatureLevel || (level > 1 && IsMemoryShort(inputs))) return false;
        const bool isNarrow = inputs.memChannels == 1 || inputs.dstPixelDepth == 10;
        if (isNarrow && level >= 6) return false;
    }
    return RunModel(level, inputs, totals);
}

bool BandwidthModel::IsEnhancedLevelOpen(int level, const BandwidthInputs& inputs) const {
    return (GetMaxLevel() >= level || inputs.forceLevel) && !IsMemoryShort(inputs);
}

BestLevel BandwidthModel::FindBestLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (inputs.forceLevel2) {
        RunModel(2, inputs, totals);
        return {2, true};
    }
    const int first = inputs.srcFps > 30 ? 7 : 6;
    if (CheckLevel(first, inputs, totals)) return {first, true};
    if (IsEnhancedLevelOpen(4, inputs) && RunModel(4, inputs, totals)) return {4, true};
    const bool isForced = inputs.forceLevel;
    if ((GetMaxLevel() >= 1 || isForced) && RunModel(1, inputs, totals)) return {1, true};
    return {0, (GetMaxLevel() >= 0 || isForced) && RunModel(0, inputs, totals)};
}

BestLevel BandwidthModel::FindBestSvLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (inputs.forceLevel2) {
        RunModel(2, inputs, totals);
        return {2, true};
    }
    if (IsEnhancedLevelOpen(5, inputs) && RunModel(5, inputs, totals)) return {5, true};
    return {3, IsEnhancedLevelOpen(3, inputs) && RunModel(3, inputs, totals)};
}

}  // namespace mmd
