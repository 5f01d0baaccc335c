#include "videoproc/features/enhance/contrast/contrast_table.h"

#include <algorithm>
#include <cmath>

#include "gpu/counts_lock.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/kernel_launch.h"

namespace mmd {

/// Chooses what makes the table: a shader, unless a curve is wanted; else a kernel; without both, the CPU.
ContrastTableSettings ReadContrastTableSettings(const FeatureSettings& features, bool usesKernels,
                                                bool onlyCurve) {
    using enum ContrastTableSettings::Maker;
    const bool wantsCurve = features.TweakOr("dcHistogramCurve", features.IsOn(VqFeature::DynamicContrast,
                                                                               ContrastModes::kByCurve)) ||
                            onlyCurve;
    ContrastTableSettings settings;  // with defaults that developers' tools may replace
    settings.equaliser.displacementScale = features.TweakOr("dcDisplacementScale", 0.5f);
    settings.equaliser.fadesHighlights = features.TweakOr("dcHighlightFade", true);
    settings.chromaGainScale = features.TweakOr("dcChromaGainScale", 1.0f);
    settings.mix = features.TweakOr("dcEqualisationMix", features.Strengths().contrastShare);
    settings.firstBin = std::min(features.TweakOr("dcEqualiseFirstBin", 16u), 254u);
    settings.endBin = std::min(features.TweakOr("dcEqualiseEndBin", 240u), 255u);
    settings.endBin = std::max(settings.endBin, settings.firstBin + 1);
    if (!wantsCurve && features.TweakOr("dcGpuLut", true) && features.HasShaders({Shader::MakeLumaTable}))
        settings.maker = EqualiserShader;
    else if (usesKernels && features.HasKernels({KernelName::MakeContrastTable}))
        settings.maker = CurveKernel;
    else
        settings.maker = wantsCurve ? CpuCurve : CpuEqualiser;
    return settings;
}

/// Makes the memory for the table and for what the GPU keeps, once.
Status ContrastTable::MakeSurfaces(bool isProtected) {
    constexpr uint32_t kLumas = 1024, kGains = 4, kCurveState = 16;  // values that the programs take
    if (curveState_) return Status::Ok;
    const SurfaceRequest counts = CountsRequest(isProtected);
    // The GPU can only write what it finds in protected pictures into protected memory.
    Status status = CreateSurface(device_, lumas_, kLumas, 1, SurfaceFormat::XRGB8888,
                                  isProtected ? counts : kWrittenByCpu);
    if (status == Status::Ok) status = EnsureSharedValues(device_, storedGain_, kGains, counts);
    if (status == Status::Ok) status = EnsureSharedValues(device_, history_, kLumaTableHistory, counts);
    if (status == Status::Ok) status = EnsureSharedValues(device_, curveState_, kCurveState, counts);
    return status;
}

/// Makes the next table as `settings.maker` says; without history if that or `equaliser` has changed.
Status ContrastTable::Update(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings) {
    using enum ContrastTableSettings::Maker;
    Status status = MakeSurfaces(counts.IsProtected());
    if (status != Status::Ok) return status;
    const std::pair own(settings.maker, settings.equaliser);
    if (lastSettings_ != own) isNew_ = true;
    lastSettings_ = own;
    if (settings.maker == EqualiserShader)
        status = RunShader(counts, pixels, settings.equaliser);
    else if (settings.maker == CurveKernel)
        status = RunKernel(counts, pixels, settings);
    else
        status = RunOnCpu(counts, pixels, settings);
    if (status == Status::Ok) isNew_ = false;
    return status;
}

/// Lets the shader make the table. It keeps its state in `history_`, which is cleared for a new stream.
Status ContrastTable::RunShader(const VideoSurface& counts, uint32_t pixels,
                                const EqualiserSettings& settings) {
    chromaGain_ = 0;  // the shader writes the gain into `storedGain_`
    if (isNew_)
        if (const Status status = ClearOnGpu(*history_); status != Status::Ok) return status;
    return MakeLumaTable(*counts.MainPlane(), Lumas(), StoredGain(), *history_->MainPlane(),
                         {.pixels = pixels,
                          .strength = settings.strength,
                          .displacementScale = settings.displacementScale,
                          .fadesHighlights = settings.fadesHighlights});
}

/// Lets the kernel make the table. Chroma stays as it is.
Status ContrastTable::RunKernel(const VideoSurface& counts, uint32_t pixels,
                                const ContrastTableSettings& settings) {
    chromaGain_ = 1;
    const auto threshold =
        static_cast<uint32_t>(static_cast<float>(pixels) * curve_.tuning.equalisation.clipFraction);
    return KernelLaunch(device_, KernelName::MakeContrastTable)
        .Buffer(*counts.MainPlane())
        .Buffer(Lumas())
        .Buffer(*history_->MainPlane())
        .Buffer(*curveState_->MainPlane())
        .Set(pixels, threshold, settings.firstBin, settings.endBin, uint32_t{isNew_})
        .Run(/*size=*/{256, 1, 1}, /*group=*/{256, 1, 1});
}

/// Makes the table on the CPU, which waits for the histogram. Empty histograms give a straight table.
Status ContrastTable::RunOnCpu(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings) {
    LumaHistogram histogram{};
    const Status status = ReadCounts(counts, std::as_writable_bytes(std::span(histogram)));
    // If the GPU is late or hangs, the last table stays, which is better than no picture.
    if (status != Status::Ok && !isNew_) return Status::Ok;
    if (isNew_) {
        equaliser_ = {};
        curve_.Restart();
    }
    const bool hasCounts = std::ranges::any_of(histogram, [](uint32_t count) { return count != 0; });
    float gain = 1;
    LumaTable table = ContrastEqualiser().Table();  // changes nothing
    if (hasCounts && settings.maker == ContrastTableSettings::Maker::CpuCurve) {
        table = MakeCurveTable(histogram, pixels, settings, gain);
    } else if (hasCounts) {
        equaliser_.MoveTable(histogram, pixels, settings.equaliser);
        table = equaliser_.Table();
        gain = equaliser_.ChromaGain();
    }
    chromaGain_ = std::clamp(settings.chromaGainScale * (gain - 1) + 1, 0.8f, 1.2f);
    return WriteBytes(*lumas_, std::as_bytes(std::span(table)));
}

/// Makes the next tone curve and turns it into a table. `gain` becomes the factor for chroma.
LumaTable ContrastTable::MakeCurveTable(const LumaHistogram& counts, uint32_t pixels,
                                        const ContrastTableSettings& settings, float& gain) {
    EqualisationTuning& tuning = curve_.tuning.equalisation;
    tuning.mix = settings.mix;
    tuning.firstBin = settings.firstBin;
    tuning.endBin = settings.endBin;
    std::array<float, kMostBins> bins;
    std::ranges::copy(counts, bins.begin());
    curve_.ComputeHistogramCurve(bins, pixels);
    const ToneCurve& curve = curve_.Curve();
    LumaTable table, moved;
    for (size_t i = 0; i < table.size(); ++i) {
        // The weighted mean of the four ten-bit values around an 8-bit luma, as 8 bits.
        const uint32_t sum = curve[4 * i] + 3 * curve[4 * i + 1] + 3 * curve[4 * i + 2] + curve[4 * i + 3];
        table[i] = static_cast<float>(sum) / 32;
        moved[i] = std::abs(table[i] - static_cast<float>(i));
    }
    // Lumas count only if more than 1 / 160 of the pixels have them, as in `ContrastEqualiser`.
    gain = MeasureSpreadGain(moved, counts, static_cast<uint32_t>(static_cast<float>(pixels) * 0.00625f));
    return table;
}

}  // namespace mmd
