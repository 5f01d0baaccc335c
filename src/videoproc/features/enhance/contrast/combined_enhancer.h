#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/enhance/contrast/contrast_table.h"

namespace mmd {

struct CombinedEnhancerSettings {
    bool hasContrast = false;
    float noiseLevel = 0;   ///< strength of the denoiser, 0 to 1
    float detailLevel = 0;  ///< strength of the sharpener, 0 to 1
    /// Where neighbours differ by less 8-bit steps than the first, detail is sharpened fully; from the second
    /// on, these are edges, which aren't sharpened.
    std::array<float, 2> detailRange{40, 50};
    DelayedNumbers others{};  ///< only `numberA`, `numbersEToG` and `modesBToD` are set
    ContrastTableSettings table{};
    bool keepsChroma = false;  ///< saturation doesn't follow the contrast
    bool showsCurve = false;   ///< draws the contrast curve, for developers

    bool IsOn() const { return hasContrast || noiseLevel > 0 || detailLevel > 0; }
};
/// Reads the settings for pictures that are scaled from `from` to `to`. `modes` has bits
/// (`records::DelayedMode`) for those of denoising, sharpening and contrast that may run.
CombinedEnhancerSettings ReadCombinedEnhancerSettings(const FeatureSettings& features, uint32_t modes,
                                                      const SurfaceRect& from, const SurfaceRect& to,
                                                      bool usesKernels);

/// Denoises, sharpens and adjusts the contrast of pictures with one program of newer GPUs. Its output is
/// delayed by one picture: for each new picture, the program denoises that against the last one, and shows
/// the last one, sharpened and with its contrast adjusted.
class CombinedEnhancer {
public:
    explicit CombinedEnhancer(GpuDevice& device) : device_(device), table_(device) {}

    /// Takes the next picture, `source`, and writes the last one into `target`. Both have the same format,
    /// with two planes. `isRepeated`: `source` is the last picture again, and gives the same result.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const CombinedEnhancerSettings& settings, bool isRepeated = false);
    /// After a seek: the next picture is shown without delay, with contrast by its own histogram.
    void Jump() { hasJumped_ = true; }
    /// Begins another stream. The first picture is copied.
    void Invalidate() { isPrimed_ = false; }

private:
    Status MakeSurfaces(const VideoSurface& source, bool hasContrast);
    Status Prime(VideoSurface& target, VideoSurface& source);
    Status ReplaceLast(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                       const CombinedEnhancerSettings& settings);
    Status ChangeLuma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                      const CombinedEnhancerSettings& settings, bool isRepeated);
    Status ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                        const CombinedEnhancerSettings& settings);

    GpuDevice& device_;
    ContrastTable table_;
    /// The last two pictures, denoised; the last one at `pictures_` % 2.
    std::array<OwnedSurface, 2> delayed_;
    std::array<OwnedSurface, 2> counts_;  ///< their luma histograms; null while contrast is off
    SurfaceRect area_{};                  ///< of the last call
    uint32_t pictures_ = 0;               ///< since the stream began
    bool isPrimed_ = false;               ///< `delayed_` has the last picture
    bool hasJumped_ = false;              ///< `Jump` was called since the last picture
};

}  // namespace mmd
