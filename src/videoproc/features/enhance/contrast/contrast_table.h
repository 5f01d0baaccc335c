#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "gpu/video_surface.h"
#include "videoproc/features/enhance/contrast/contrast_curve.h"
#include "videoproc/features/enhance/contrast/contrast_equaliser.h"

namespace mmd {

class FeatureSettings;

struct ContrastTableSettings {
    /// What makes the table. An equaliser moves each luma towards an even histogram; a curve mixes the
    /// equalised tone curve with a straight line. Both run on the GPU if it has their program.
    enum class Maker : uint8_t { EqualiserShader, CurveKernel, CpuEqualiser, CpuCurve };

    Maker maker = Maker::EqualiserShader;
    EqualiserSettings equaliser{};
    float chromaGainScale = 1;  ///< how much chroma follows the contrast, if the CPU makes the table
    float mix = 0.35f;          ///< of curves: share of the equalised one, against a straight line
    uint32_t firstBin = 16;     ///< the first 8-bit luma that a curve equalises
    uint32_t endBin = 240;      ///< the luma at which that ends

    bool operator==(const ContrastTableSettings&) const = default;
};

/// `onlyCurve`: a curve makes the table, whatever the user has chosen.
ContrastTableSettings ReadContrastTableSettings(const FeatureSettings& features, bool usesKernels,
                                                bool onlyCurve = false);

/// Makes a table with a new luma for each luma from the histogram of a picture, and a factor for chroma that
/// suits it. Both lie where shaders read them.
class ContrastTable {
public:
    explicit ContrastTable(GpuDevice& device) : device_(device) {}

    /// Makes the table from `counts`, a histogram of 256 values that the GPU has written for `pixels`.
    Status Update(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    /// Makes the next table ignore the last pictures.
    void Restart() { isNew_ = true; }
    /// Whether there is no table since the last restart.
    bool IsNew() const { return isNew_; }

    const HwSurface& Lumas() const { return *lumas_->MainPlane(); }
    /// The factor for chroma; 0 if the GPU has computed it, and only `StoredGain` has it.
    float ChromaGain() const { return chromaGain_; }
    const HwSurface& StoredGain() const { return *storedGain_->MainPlane(); }
    /// The tone curve, for developers to see. Straight unless the CPU makes a curve.
    const ToneCurve& Curve() const { return curve_.Curve(); }

private:
    Status MakeSurfaces(bool isProtected);
    Status RunShader(const VideoSurface& counts, uint32_t pixels, const EqualiserSettings& settings);
    Status RunKernel(const VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    Status RunOnCpu(VideoSurface& counts, uint32_t pixels, const ContrastTableSettings& settings);
    LumaTable MakeCurveTable(const LumaHistogram& counts, uint32_t pixels,
                             const ContrastTableSettings& settings, float& gain);

    GpuDevice& device_;
    OwnedSurface lumas_, storedGain_;  ///< the table, and the factor for chroma if a shader computes it
    OwnedSurface history_;             ///< what GPU programs keep from picture to picture
    OwnedSurface curveState_;          ///< what the kernel keeps besides
    ContrastEqualiser equaliser_;
    ContrastCurve curve_{kMostBins};
    /// Of the last table. Another maker or equaliser can't use what was kept for it, and restarts.
    std::optional<std::pair<ContrastTableSettings::Maker, EqualiserSettings>> lastSettings_;
    float chromaGain_ = 1;
    bool isNew_ = true;
};

}  // namespace mmd
