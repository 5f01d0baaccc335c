#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/contrast_curve.h"
#include "videoproc/features/enhance/contrast/contrast_equaliser.h"

namespace mmd {

class FeatureSettings;

struct ContrastTableSettings {
    /// Who makes the table: a program of the GPU, or the CPU by the same two ways.
    enum class Maker : uint8_t { EqualiserShader, CurveKernel, CpuEqualiser, CpuCurve };

    Maker maker = Maker::EqualiserShader;
    EqualiserSettings equaliser{};
    float chromaGainScale = 1;
    float mix = 0.35f;  ///< of the curve, as the next
    uint32_t firstBin = 16;
    uint32_t endBin = 240;

    bool operator==(const ContrastTableSettings&) const = default;
};

/// `onlyCurve`: the equaliser isn't wanted.
ContrastTableSettings ReadContrastTableSettings(const FeatureSettings& features, bool usesKernels,
                                                bool onlyCurve = false);

/// The luma that each luma becomes, where shaders find it, and what chroma is to be multiplied by.
class ContrastTable {
public:
    explicit ContrastTable(GpuDevice& device) : device_(device) {}

    /// Makes the table from the counts of a picture: 256 numbers that the GPU has written.
    Status Update(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    /// The next picture has nothing to do with the last ones. Its table is straight.
    void Restart() { isNew_ = true; }
    /// Nothing was made for the last picture.
    bool IsNew() const { return isNew_; }

    const HwSurface& Lumas() const { return *lumas_->MainPlane(); }
    /// 0 when only the GPU knows it, from `StoredGain`.
    float ChromaGain() const { return chromaGain_; }
    const HwSurface& StoredGain() const { return *storedGain_->MainPlane(); }
    /// To look at. Only the curve of the CPU is known here.
    const ToneCurve& Curve() const { return curve_.Curve(); }

private:
    Status MakeSurfaces(bool isProtected);
    Status RunShader(const VideoSurface& counts, uint32_t pixels, const EqualiserSettings& settings);
    Status RunKernel(const VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    Status RunOnCpu(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    LumaTable MakeCurveTable(const LumaHistogram& counts, uint32_t pixels,
                             const ContrastTableSettings& settings, float& gain);

    GpuDevice& device_;
    OwnedSurface lumas_, storedGain_;
    OwnedSurface history_;  ///< of the GPU's programs
    OwnedSurface curveState_;
    ContrastEqualiser equaliser_;
    ContrastCurve curve_{kMostBins};
    /// What one maker keeps tells another one nothing.
    std::optional<std::pair<ContrastTableSettings::Maker, EqualiserSettings>> lastSettings_;
    float chromaGain_ = 1;
    bool isNew_ = true;
};

}  // namespace mmd
