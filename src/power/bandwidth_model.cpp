#include "power/bandwidth_model.h"

#include <algorithm>

#include "power/bandwidth_inputs.h"
#include "services/debug_print.h"

namespace mmd {

/// What the model knows of a group of GPU families.
struct BandwidthModel::Family {
    int maxLevel;
    uint32_t memReserve;  ///< memory bandwidth that is kept for the rest of the system, in bytes per second
    double decodeFactor;  ///< memory traffic of decoding a picture, as a multiple of the picture's size
    bool needsMemory;     ///< levels above 2 need at least `kLeastMemoryMB`
};

namespace {

constexpr double kMemEfficiency = 0.65;       // usable share of the memory's physical bandwidth
constexpr double kGpuUtilization = 0.75;      // usable share of the GPU's clock cycles
constexpr double kDesktopSurfaces = 1;        // windows that are read to compose the desktop
constexpr double kDesktopFactor = 1.01;       // overhead of memory traffic while composing it
constexpr double kDesktopClockFactor = 0.75;  // clock cycles to compose a pixel of it
constexpr uint32_t kLeastMemoryMB = 80;

/// The cost of a feature level: GPU cycles and bytes of memory traffic, per pixel of source and display.
struct LevelCost {
    double sourceCycles;
    double displayCycles;
    double sourceBytesScaled;  ///< multiplied by the overheads below
    double sourceBytes;
    double displayBytesScaled;
    double displayBytes;
    double overhead;        ///< factor for both scaled values
    double tenBitOverhead;  ///< additional factor for `sourceBytesScaled` with 10-bit output
};

// The costs of levels 0 to 7, with the features that each level runs. Columns: cycles (source, display),
// bytes (source scaled, source, display scaled, display), overhead, 10-bit overhead.
constexpr LevelCost kInterlacedCosts[kMaxFeatureLevel + 1] = {
    {0.4, 0.75, 2.25, 1.5, 0, 4, 1.01, 1},  // simple deinterlacing
    {1, 2, 9, 2.25, 0, 4, 1.05, 1},         // better deinterlacing, pulldown removal
    {1, 4.75, 10.5, 2.25, 0, 8, 1.05, 1},   // the same; only runs if callers ask for this level
    {15, 2, 8.44, 3.01, 0, 4, 1.05, 1},     // as 1, with stabilisation of shaky videos
    {3.25, 2, 11.5, 4.75, 0, 4, 1.05, 1},   // as 1, with denoising, contrast and detail enhancement
    {17.25, 2, 19, 5.51, 0, 4, 1.05, 1},    // as 4, with stabilisation
    {8, 2, 17.5, 13, 0, 4, 1.05, 1},        // as 4, with the best deinterlacing and frame rate conversion
    {8, 2, 17.5, 13, 0, 4, 1.05, 1},        // the same, for more than 30 pictures per second
};

// The same levels and columns for progressive videos, which aren't deinterlaced.
constexpr LevelCost kProgressiveCosts[kMaxFeatureLevel + 1] = {
    {0, 0.75, 1.5, 0, 0, 4, 1.01, 2},      // level 0
    {0, 2, 1.5, 0, 0, 4, 1.05, 2},         // level 1
    {0, 4.75, 3, 0, 0, 8, 1.05, 1},        // level 2
    {14, 2, 7.69, 1.51, 0, 4, 1.05, 1},    // level 3: stabilisation
    {2.25, 2, 4, 2.5, 0, 4, 1.05, 1.375},  // level 4: denoising, contrast and detail enhancement
    {16.25, 2, 11, 4.01, 0, 4, 1.05, 1},   // level 5: as 4, with stabilisation
    {30, 2, 13, 13, 0, 4, 1.05, 1},        // level 6: as 4, with frame rate conversion
    {6, 2, 9, 5, 0, 4, 1.05, 1},           // level 7: as 6, for more than 30 pictures a second
};

/// The upper limit for all sums. No GPU does as much in a second, and adding a few can't overflow.
constexpr uint64_t kMost = uint64_t{1} << 60;

uint64_t ToInteger(double value) {
    return value < static_cast<double>(kMost) ? static_cast<uint64_t>(value) : kMost;
}

uint32_t ToClockRequest(uint64_t hertz) {
    return static_cast<uint32_t>(std::min<uint64_t>(hertz, UINT32_MAX));
}

/// Memory traffic in bytes per second, and GPU clock cycles per second.
struct Needs {
    uint64_t display = 0;     ///< bytes that the display reads
    uint64_t decode = 0;      ///< bytes, as the next two
    uint64_t desktop = 0;     ///< composing the windows
    uint64_t processing = 0;  ///< processing the video
    uint64_t desktopCycles = 0;
    uint64_t processingCycles = 0;
};

// The functions below calculate what is needed in a second, by how often each pixel is read or written.

double SourcePixels(const BandwidthInputs& in) { return static_cast<double>(in.srcWidth) * in.srcHeight; }
double DisplayPixels(const BandwidthInputs& in) { return static_cast<double>(in.dstWidth) * in.dstHeight; }

/// The bytes that the decoder moves. `decodeFactor` is that of the GPU family.
uint64_t DecodeTraffic(const BandwidthInputs& in, double decodeFactor) {
    const double fps = in.srcFps;
    const double source = SourcePixels(in);
    // A 4:2:0 picture has 1.5 samples per pixel. The decoder reads or writes each one `decodeFactor + 1`
    // times in the source's depth, and once in the output's. Above 8 bits, a sample counts as 1.5 bytes in
    // the source, and 2 in the output.
    return ToInteger(1.5 * (fps * source * (decodeFactor + 1) * (in.srcPixelDepth > 8 ? 1.5 : 1.0) +
                            fps * source * (in.dstPixelDepth > 8 ? 2 : 1)));
}

/// Calculates what it takes to compose the desktop and to show it: `display`, `desktop`, `desktopCycles`.
void AddDesktop(const BandwidthInputs& in, Needs& needs) {
    const double display = DisplayPixels(in);
    const double actualDisplay = static_cast<double>(in.actualDstWidth) * in.actualDstHeight;
    // To compose the desktop, each pixel is written once and read once for each window, all with overhead.
    const double compositions = kDesktopFactor + kDesktopSurfaces * kDesktopFactor;
    const uint32_t depthFactor = in.monitorPixelDepth == 16 ? 2 : 1;  // 8 bytes per pixel instead of 4

    // The display reads a line in each horizontal period.
    needs.display = ToInteger(4.0 * in.dstWidth * in.horizontalFrequencyHz) * depthFactor;
    // Each refresh composes the desktop (`compositions`), and then reads or writes it once more.
    needs.desktop = ToInteger((1 + compositions) * display * 4 * in.dstFps) * depthFactor;
    // With a virtual resolution, the desktop is composed in one size, then scaled to the display's.
    if (in.virtualResolutionEnabled)
        needs.desktop += ToInteger((compositions * display * 4 + actualDisplay * 4) * in.dstFps);
    needs.desktopCycles = ToInteger(display * in.dstFps * kDesktopClockFactor / in.gpuEngines);

    // Compute kernels ("PCOM") compose the desktop at twice the cost of shaders.
    if (in.usePcom) {
        needs.desktopCycles *= 2;
        needs.desktop *= 2;
    }
    // Shaders that scale a virtual resolution to the display don't compose, so their cycles aren't doubled.
    if (in.virtualResolutionEnabled && in.virtualResolutionWithShaders)
        needs.desktopCycles += ToInteger(actualDisplay * in.dstFps * kDesktopClockFactor / in.gpuEngines);
}

/// Calculates what the features of a level take, by the level's cost: `processing`, `processingCycles`.
void AddProcessing(const BandwidthInputs& in, const LevelCost& cost, Needs& needs) {
    const double fps = in.srcFps;
    const double source = SourcePixels(in);
    const double display = DisplayPixels(in);
    const double scaledSource = cost.sourceBytesScaled * (in.dstPixelDepth == 10 ? cost.tenBitOverhead : 1);
    needs.processing = ToInteger(((cost.overhead * cost.displayBytesScaled + cost.displayBytes) * display +
                                  (cost.overhead * scaledSource + cost.sourceBytes) * source) *
                                 fps);
    needs.processingCycles =
        ToInteger(fps * (source * cost.sourceCycles + display * cost.displayCycles) / in.gpuEngines);
    // YUY2 is converted first, at 1.5 cycles per pixel for any number of engines.
    constexpr uint32_t kYuy2Output = 2;
    if (in.decodeOutputFormat == kYuy2Output) needs.processingCycles += ToInteger(1.5 * fps * source);
}

void PrintCount(const char* label, uint64_t value) {
    DebugPrint("%-23s: %llu\n", label, static_cast<unsigned long long>(value));
}

/// Prints what a level needs, and what the videos before this one need (`before`).
void PrintNeeds(const Needs& needs, const BandwidthTotals& before) {
    PrintCount("Display BW", needs.display);
    PrintCount("Encode BW", 0);  // the model knows no encoders
    PrintCount("Decode BW", needs.decode);
    PrintCount("DWM BW", needs.desktop);
    PrintCount("VP BW", needs.processing);
    PrintCount("Virtual Resolution BW", 0);  // is part of "DWM BW"
    PrintCount("DWM clocks", needs.desktopCycles);
    PrintCount("VP clocks", needs.processingCycles);
    PrintCount("Input Accum Mem BW", before.memBandwidth);
    PrintCount("Input Accum GPU", before.gpuLoad);
}

}  // namespace

const BandwidthModel::Family& BandwidthModel::FamilyOf(uint32_t family, uint32_t revision) {
    // maxLevel, memReserve, decodeFactor, needsMemory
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

/// Prints each value, for developers who want to know why a level doesn't run.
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
    const bool passed = Assess(level, in, totals);
    DebugPrint("MODEL PASSED           : %d\n", passed);
    DebugPrint("=========END running model======================\n");
    return passed;
}

/// Compares what desktop, display and video need in a second with what memory and GPU can do. With
/// `in.multipleStream`, this is an additional video, and `totals` has what those before it need.
bool BandwidthModel::Assess(int level, const BandwidthInputs& in, BandwidthTotals& totals) const {
    const bool isAdditional = in.multipleStream;
    if (!isAdditional) totals.memBandwidth = totals.gpuLoad = 0;

    constexpr uint32_t kInterlaced = 1;
    const auto& costs = in.scanType == kInterlaced ? kInterlacedCosts : kProgressiveCosts;
    Needs needs{.decode = DecodeTraffic(in, family_.decodeFactor)};
    AddDesktop(in, needs);
    AddProcessing(in, costs[level], needs);
    // The memory transfers two bits per clock cycle on each line of its bus.
    const double bus = static_cast<double>(in.memWidthPerChannel) * in.memChannels;
    const uint64_t physical = ToInteger(bus * in.memClockHz * 2 / 8);
    const uint64_t effective = ToInteger(static_cast<double>(physical) * kMemEfficiency);
    PrintCount("Feature Level Assessed", static_cast<uint64_t>(level));
    PrintCount("Physical BW", physical);
    PrintCount("Effective BW", effective);
    PrintNeeds(needs, totals);

    // Shaders may only run for a part of the time (`kGpuUtilization`), in which memory has to move all of
    // their traffic. The decoder, another engine, has the whole time.
    const uint64_t videoMemory =
        ToInteger(static_cast<double>(needs.processing) / kGpuUtilization) + needs.decode;
    PrintCount("Mem BW Needed", videoMemory);

    // The first video's totals include desktop and display, those of an additional one the videos before.
    const uint64_t memory = videoMemory + (isAdditional ? std::min(totals.memBandwidth, kMost)
                                                        : family_.memReserve + needs.desktop + needs.display);
    const uint64_t gpu =
        needs.processingCycles + (isAdditional ? std::min(totals.gpuLoad, kMost) : needs.desktopCycles);
    const int64_t memorySlack = static_cast<int64_t>(effective) - static_cast<int64_t>(memory);
    const int64_t gpuSlack =
        static_cast<int64_t>(in.gpuClockHz * kGpuUtilization) - static_cast<int64_t>(gpu);
    DebugPrint("Mem BW Slack (Bps)     : %lld\n", static_cast<long long>(memorySlack));
    DebugPrint("GPU Slack (Hz)         : %lld\n", static_cast<long long>(gpuSlack));

    // The clocks that are just high enough: the calculations of `effective` and `gpuSlack` reversed.
    totals.memClockRequestHz =
        ToClockRequest(ToInteger(static_cast<double>(memory) * 8 / (2 * kMemEfficiency * bus)));
    totals.gpuClockRequestHz = ToClockRequest(ToInteger(static_cast<double>(gpu) / kGpuUtilization));
    DebugPrint("Mem CLK Req (Hz)       : %lu\n", static_cast<unsigned long>(totals.memClockRequestHz));
    DebugPrint("GPU CLK Req (Hz)       : %lu\n", static_cast<unsigned long>(totals.gpuClockRequestHz));

    const bool passed = memorySlack > 0 && gpuSlack > 0;
    // An additional video that doesn't fit isn't counted for the next one.
    if (passed || !isAdditional) {
        totals.memBandwidth = memory;
        totals.gpuLoad = gpu;
    }
    PrintCount("Out Accum Mem BW", totals.memBandwidth);
    PrintCount("Out Accum GPU", totals.gpuLoad);
    return passed;
}

/// Whether the GPU supports the level, and the model finds that it fits. Level 2 only has to fit.
bool BandwidthModel::CheckLevel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (level < 0 || level > kMaxFeatureLevel) return false;
    if (level != 2) {
        const bool isSupported = level <= GetMaxLevel() || inputs.forceLevel;
        const bool lacksMemory = family_.needsMemory && inputs.memSizeMB < kLeastMemoryMB;
        const bool isTooHigh = level > 2 && (lacksMemory || inputs.restrictLevels);
        // Levels 6 and 7 need several memory channels, and don't support 10-bit output.
        const bool lacksHighest = inputs.memChannels == 1 || inputs.dstPixelDepth == 10;
        if (!isSupported || isTooHigh || (lacksHighest && level >= 6)) return false;
    }
    return RunModel(level, inputs, totals);
}

/// Tries level 7 or 6 (by frame rate), then 4, 1 and 0. Level 2 only runs if forced, whether it fits or not.
BestLevel BandwidthModel::FindBestLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (inputs.forceLevel2) {
        RunModel(2, inputs, totals);
        return {2, /*passed=*/true};
    }
    for (const int level : {inputs.srcFps > 30 ? 7 : 6, 4, 1})
        if (CheckLevel(level, inputs, totals)) return {level, /*passed=*/true};
    return {0, /*passed=*/CheckLevel(0, inputs, totals)};
}

/// Tries the levels that stabilise videos ("Sv"): 5, then 3. Level 2, which doesn't, only runs if forced.
BestLevel BandwidthModel::FindBestSvLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const {
    if (inputs.forceLevel2) return FindBestLevel(inputs, totals);
    if (CheckLevel(5, inputs, totals)) return {5, /*passed=*/true};
    return {3, /*passed=*/CheckLevel(3, inputs, totals)};
}

}  // namespace mmd
