#pragma once

#include <optional>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/fields/frame_cadence.h"

namespace mmd {

/// The best way to make frames of fields that may run. None if the user wants them to stay together.
DeintMode FindDeinterlacing(const FeatureSettings& settings);

/// What is to be done with fields, and with frames before all else.
struct FrameSettings {
    DeintMode deinterlacing = DeintMode::Bob;
    bool removesPulldown = false;  ///< from fields that hold film
    // Film among whole frames.
    bool finds24 = false;
    bool finds30 = false;
    bool showsNoise = false;  ///< as a text in the picture, where developers see such texts
    DenoiseSettings denoise{};
    /// One program that adjusts contrast and does what else there is to do with whole frames.
    CombinedEnhancerSettings enhancer{};
};
/// Whether film may turn up among whole frames at any time.
bool LooksForFilm(const FeatureSettings& settings, GpuDevice& device);
FrameSettings ReadFrameSettings(const FeatureSettings& settings, GpuDevice& device, const BlitParams& params);

/// The first step with a picture of a stream: makes a frame of its fields, or puts together the film that
/// they carry, and takes noise away.
class FrameMaker {
public:
    explicit FrameMaker(GpuDevice& device)
        : device_(device),
          deinterlacer_(device),
          detector_(device),
          frameCadence_(device),
          denoiser_(device),
          enhancer_(device) {}

    /// `picture` is that of the blit's present sample, or a copy in another layout. If something is done with
    /// it, the frame that comes out takes its place until the next call.
    Status Process(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings);
    /// What was found out about the present picture.
    const std::optional<FilmCadence>& Pulldown() const { return pulldown_; }

private:
    void Follow(const BlitParams& params);
    Status MakeFrame(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings,
                     bool isRepeated);
    Status JoinFields(FieldWindow& window, DeintMode mode, const FrameSettings& settings);
    Status AddEdges(const SurfaceRect& part, DeintMode mode, bool isOdd);
    Status Spread(VideoSurface*& picture, bool isOdd);
    Status EnsureFrame(VideoSurface& like);
    Status AdjustContrast(VideoSurface*& picture, const FrameSettings& settings, bool isRepeated);

    GpuDevice& device_;
    DeintStage deinterlacer_;
    CadenceDetector detector_;
    FrameCadence frameCadence_;
    Denoiser denoiser_;
    CombinedEnhancer enhancer_;
    OwnedSurface frame_;
    OwnedSurface adjusted_;
    std::optional<FilmCadence> pulldown_;
    bool hasGap_ = false;  ///< pictures were left out before this one
    bool isFilm_ = false;  ///< the fields were film for long enough
    bool isNew_ = true;    ///< nothing is known yet of what moves
};

}  // namespace mmd
