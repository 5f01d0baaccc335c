#pragma once

#include <optional>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/fields/frame_cadence.h"

namespace mmd {

/// Returns the best deinterlacing mode that may run; `None` if the user has switched deinterlacing off.
DeintMode FindDeinterlacing(const FeatureSettings& settings);

/// What `FrameMaker` does with a picture.
struct FrameSettings {
    DeintMode deinterlacing = DeintMode::Bob;
    bool removesPulldown = false;  ///< weaves film pictures from interlaced video
    bool finds24 = false;          ///< looks for film of 24 pictures a second, for frame rate converters
    bool finds30 = false;          ///< looks for film of 30 pictures a second
    bool showsNoise = false;       ///< writes the measured noise into the picture, where debug text is on
    DenoiseSettings denoise{};
    /// For GPUs with a single program that denoises, sharpens and adjusts contrast.
    CombinedEnhancerSettings enhancer{};
};
/// Whether `ReadFrameSettings` may return settings that look for film.
bool LooksForPulldown(const FeatureSettings& settings, GpuDevice& device);
/// Reads the settings for the present picture of a blit.
FrameSettings ReadFrameSettings(const FeatureSettings& settings, GpuDevice& device, const BlitParams& params);

/// Makes the progressive frame of each picture of a stream, before any other feature sees it: deinterlaces
/// it, or weaves the film that its fields carry, and denoises it.
class FrameMaker {
public:
    explicit FrameMaker(GpuDevice& device)
        : device_(device),
          deinterlacer_(device),
          detector_(device),
          frameCadence_(device),
          denoiser_(device),
          enhancer_(device) {}

    /// Replaces `picture` by its frame, which stays until the next call; leaves it if there is nothing to do.
    /// It is the picture of the blit's present sample, or a copy in another format.
    Status Process(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings);
    /// The film that the present picture belongs to; empty if it is none, or wasn't looked for.
    const std::optional<FilmCadence>& Pulldown() const { return pulldown_; }

private:
    void Follow(const BlitParams& params);
    Status MakeFrame(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings,
                     bool isRepeated);
    Status JoinFields(FieldWindow& window, DeintMode mode, const FrameSettings& settings);
    Status AddEdges(const SurfaceRect& part, DeintMode mode, bool isOdd);
    Status Spread(VideoSurface*& picture, bool isOdd);  ///< scales one field to the height of a frame
    Status EnsureFrame(VideoSurface& like);
    void Enhance(VideoSurface*& picture, const FrameSettings& settings, bool isRepeated);

    GpuDevice& device_;
    DeintStage deinterlacer_;
    CadenceDetector detector_;
    FrameCadence frameCadence_;
    Denoiser denoiser_;
    CombinedEnhancer enhancer_;
    OwnedSurface frame_;                   ///< deinterlaced
    OwnedSurface adjusted_;                ///< from `enhancer_`
    std::optional<FilmCadence> pulldown_;  ///< as `Pulldown` returns it
    bool hasGap_ = false;                  ///< pictures were skipped before this one
    bool weavesFilm_ = false;              ///< the fields have followed a pulldown for long enough
    bool needsMotionMaps_ = true;          ///< the deinterlacer has none of this stream yet
};

}  // namespace mmd
