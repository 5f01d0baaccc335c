#include "videoproc/features/enhance/fields/frame_maker.h"

#include <algorithm>
#include <string>

#include "capability/quality_manager.h"
#include "module/device_services.h"
#include "programs/shaders/contrast_records.h"
#include "services/trace.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Lets a developer's tool replace the mode that follows edges.
DeintMode TuneMode(DeintMode mode, const FeatureSettings& settings) {
    if (mode != DeintMode::EdgeAdaptive) return mode;
    if (settings.TweakOr("FiveFieldsForEdges", 0u) != 0) return DeintMode::FiveFields;
    return settings.TweakOr("LinesForEdges", 0u) != 0 ? DeintMode::Bob : mode;
}

/// Whether the programs for whole frames support the format.
bool KnowsPlanesOf(SurfaceFormat format) { return IsNv12Layout(format) || format == SurfaceFormat::P010; }

}  // namespace

/// Returns the best mode that may run, which is the dearest: the one that costs the GPU most time. That is at
/// least Bob, unless the user has switched deinterlacing off.
DeintMode FindDeinterlacing(const FeatureSettings& settings) {
    const UserChoices& user = settings.Choices();
    if (!user.isDeinterlaceAutomatic && user.deinterlaceMethod == 0) return DeintMode::None;
    // Some GPUs may run no mode for this video. Bob is cheap, and without it the frame would show combs.
    const uint32_t modes = settings.TweakOr("DeinterlaceMethod", settings.Modes(VqFeature::Deinterlace));
    return std::max(DeintMode::Bob, BestDeintMode(modes));
}

bool LooksForPulldown(const FeatureSettings& settings, GpuDevice& device) {
    return CadenceDetector::IsAvailable(device) &&
           (settings.TweakOr("FindFilm24", false) || settings.TweakOr("FindFilm30", false));
}

/// Chooses what `FrameMaker` does with the present picture, by the user's settings and the GPU's programs.
FrameSettings ReadFrameSettings(const FeatureSettings& settings, GpuDevice& device,
                                const BlitParams& params) {
    using namespace programs::records;
    const BlitSample& sample = params.Current();
    const PicturePlace shown = params.ShownPlace();
    const DeintMode deinterlacing =
        TuneMode(std::min(FindDeinterlacing(settings), params.deinterlacer), settings);
    // Interlaced video is denoised field by field, so the program for frames needn't do that.
    const bool joinsFields = params.ShowsField() && deinterlacing != DeintMode::None;
    const uint32_t modes = kSharpensDelayed | kAdjustsDelayed | (joinsFields ? 0u : kCleansDelayed);
    // The modes are overridden for the original that demo modes show beside the improved video.
    const bool usesEnhancer =
        settings.TweakOr("ContrastOfFrames",
                         settings.UsesCombinedEnhancer() && KnowsPlanesOf(sample.surface->GetFormat())) &&
        !QualityOf(device).IsOverridden();
    const bool knowsFilm = CadenceDetector::IsAvailable(device);
    // Applications that ask for a rate ratio know their video's cadence.
    const bool isUnknown = knowsFilm && params.rates.ratio == RateRatio::None;
    const bool finds24 = isUnknown && settings.TweakOr("FindFilm24", false);
    const bool finds30 = isUnknown && settings.TweakOr("FindFilm30", false);
    const bool removesPulldown = settings.IsOn(VqFeature::Pulldown);
    const DenoiseSettings denoise = ReadDenoiseSettings(settings, device);
    return {.deinterlacing = deinterlacing,
            .removesPulldown = knowsFilm && (removesPulldown || finds24 || finds30),
            .finds24 = finds24,
            .finds30 = finds30,
            .showsNoise = settings.TweakOr("ShowNoise", denoise.measures),
            .denoise = denoise,
            .enhancer = usesEnhancer ? ReadCombinedEnhancerSettings(settings, modes, shown.source,
                                                                    shown.destination, UsesKernels(device))
                                     : CombinedEnhancerSettings{}};
}

/// Restarts what belongs to the last pictures if the player has sought or skipped some.
void FrameMaker::Follow(const BlitParams& params) {
    const PlaybackStep& playback = params.playback;
    if (playback.isImmediate) enhancer_.Jump();
    const BlitSample& sample = params.Current();
    // No seek, but the last fields aren't neighbours.
    hasGap_ = playback.time > 3 * (sample.end - sample.start);
    if (!playback.isDiscontinuous) return;
    deinterlacer_.Restart();
    detector_.Restart();
    frameCadence_.Restart();
    // In steady reverse playback each picture is discontinuous, but still resembles the last one.
    if (!playback.keepsPace) denoiser_.Restart();
    weavesFilm_ = false;
    needsMotionMaps_ = true;
}

/// Deinterlaces interlaced pictures, denoises others, and runs the combined enhancer if the GPU has it.
Status FrameMaker::Process(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings) {
    const BlitSample& sample = params.Current();
    const bool hasFields = params.ShowsField() && settings.deinterlacing != DeintMode::None,
               findsFilm = settings.finds24 || settings.finds30;
    // Progressive frames stay as they are if an earlier blit has processed them, or no program supports their
    // format. The history is kept, as the video may go on in another format, for another target.
    const bool isUnsupported = !findsFilm && !KnowsPlanesOf(picture->GetFormat());
    if (!hasFields && (isUnsupported || ComesFromBlit(*picture))) {
        pulldown_.reset();
        return Status::Ok;
    }
    Follow(params);
    const bool isRepeated = params.playback.isRepeated;
    if (!isRepeated) pulldown_.reset();  // it is found anew for each picture, and kept for the same one
    if (!hasFields) detector_.Restart();
    Status status = Status::Ok;
    if (hasFields) {
        status = MakeFrame(picture, params, settings, isRepeated);
    } else {
        if (!isRepeated && findsFilm)
            pulldown_ = frameCadence_.Detect(*picture, sample.end - sample.start,
                                             {settings.finds24, settings.finds30});
        // `enhancer_` denoises, too.
        const DenoiseSettings denoise = settings.enhancer.IsOn() ? DenoiseSettings{} : settings.denoise;
        VideoSurface* const denoised = denoiser_.DenoiseFrame(*picture, denoise, isRepeated);
        if (denoised) picture = denoised;
    }
    if (status != Status::Ok) return status;
    Enhance(picture, settings, isRepeated);
    if (pulldown_ && !(pulldown_->kind == FilmCadence::Kind::Film24 ? settings.finds24 : settings.finds30))
        pulldown_.reset();
    // The application's surfaces must not get a text. "HA" is `VqFeature::HolisticAdapt`.
    if (!settings.showsNoise || picture == sample.surface) return Status::Ok;
    const auto text = "HA noise = " + std::to_string(static_cast<int>(denoiser_.NoiseLevel() * 100));
    return DrawDebugText(*picture, text, {.x = 6, .y = 20});
}

/// Runs the combined enhancer on the frame, which is shown as it is if that fails. The enhancer's history
/// ends then, and with frames that it doesn't support.
void FrameMaker::Enhance(VideoSurface*& picture, const FrameSettings& settings, bool isRepeated) {
    if (!settings.enhancer.IsOn() || !FindPlane(*picture, 1) || !KnowsPlanesOf(picture->GetFormat()) ||
        ComesFromBlit(*picture)) {
        enhancer_.Invalidate();
        return;
    }
    Status status = EnsureSurface(device_, adjusted_, *picture, picture->GetFormat());
    if (status == Status::Ok)
        status = enhancer_.Process(*adjusted_, *picture, WholeRect(*picture), settings.enhancer, isRepeated);
    if (status == Status::Ok) {
        picture = adjusted_.get();
    } else {
        TraceFailure(TraceCategory::VideoProcessing);
        enhancer_.Invalidate();
    }
}

/// Deinterlaces the picture by the best mode for its format and neighbours: fields of the application's own
/// surfaces where possible, else the single field of the copy.
Status FrameMaker::MakeFrame(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings,
                             bool isRepeated) {
    VideoSurface& original = *params.Current().surface;
    FieldWindow window = FindFields(params);
    window.isRepeated = isRepeated;
    window.isFirst = window.isFirst || hasGap_;
    // The frame gets the copy's format, which the original's fields only fit if they are laid out like NV12.
    const bool isCopy = picture != &original, fitsFrame = !isCopy || IsNv12Layout(original.GetFormat());
    DeintMode mode = !fitsFrame ? DeintMode::None : deinterlacer_.Choose(settings.deinterlacing, window);
    if (mode == DeintMode::None) {
        // Without a mode for the original, `picture` gets Bob, which needs no neighbours: a copy has none.
        window = {.isOdd = params.showsOddField};
        window.At(0) = picture->GetPlane(window.isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
        mode = deinterlacer_.Choose(DeintMode::Bob, window);
    }
    if (mode == DeintMode::None) return Spread(picture, window.isOdd);
    Status status = EnsureFrame(*picture);
    if (status == Status::Ok) status = JoinFields(window, mode, settings);
    if (status == Status::Ok) status = AddEdges(params.Current().source, mode, window.isOdd);
    if (status == Status::Ok) picture = frame_.get();
    return status;
}

Status FrameMaker::EnsureFrame(VideoSurface& like) {
    const SurfaceFormat format = IsNv12Layout(like.GetFormat()) ? SurfaceFormat::NV12 : like.GetFormat();
    return EnsureSurface(device_, frame_, like, format);
}

/// Writes the present field's frame into `frame_`: woven if the video carries film, else deinterlaced.
Status FrameMaker::JoinFields(FieldWindow& window, DeintMode mode, const FrameSettings& settings) {
    // Film is only sought with the modes that have motion maps: with others, fields may be missing, or the
    // format can't be compared.
    const bool followsFilm = settings.removesPulldown && mode >= DeintMode::MA2;
    if (followsFilm) {
        detector_.Detect(window);
        weavesFilm_ = weavesFilm_ || detector_.Match().runLength == kLongestRun;
        if (weavesFilm_) pulldown_ = FilmCadenceOf(detector_.Match(), /*distance=*/1);
    } else {
        detector_.Restart();
    }
    if (needsMotionMaps_ && mode >= DeintMode::MA2) {
        needsMotionMaps_ = false;
        // After a seek there are no motion maps yet. The fields before the present one give a first one.
        const Status status = window.At(-2) ? deinterlacer_.UpdateMotion(mode, window.Before()) : Status::Ok;
        if (status != Status::Ok) return status;
    }
    // If this fails, the fields stay noisy.
    denoiser_.DenoiseFields(window, settings.denoise);
    if (followsFilm && weavesFilm_ && detector_.WeaveFields(*frame_, window) == Status::Ok)
        return deinterlacer_.UpdateMotion(mode, window);
    return deinterlacer_.Deinterlace(mode, *frame_, window);
}

/// Replaces lines at the frame's edges by their neighbours: the last of an odd number belongs to no field,
/// and isn't written. If only `part` is shown, interpolated lines at its edges have mixed with those outside.
Status FrameMaker::AddEdges(const SurfaceRect& part, DeintMode mode, bool isOdd) {
    Status status = Status::Ok;
    for (size_t i = 0; i < SurfaceView::kSecondChroma && status == Status::Ok; ++i) {
        const HwSurface* const plane = FindPlane(*frame_, i);
        if (!plane || plane->height < 3) continue;
        const auto width = static_cast<float>(plane->width), lines = static_cast<float>(plane->height);
        const auto repeat = [&](float line, float next) {
            if (status == Status::Ok)
                status = ScalePlane(*plane, *plane, {0, line, width, line + 1}, {0, next, width, next + 1});
        };
        if (plane->height % 2 != 0) repeat(lines - 1, lines - 2);
        const SurfaceRect shown = Clipped(Around(plane->ScaleRectToSurface(part)), {0, 0, width, lines});
        if (shown.bottom < shown.top + 3) continue;
        // Only Bob interpolates all missing lines. MA1 uses it for chroma.
        const auto isDrawn = [&](float line) {
            return (mode == DeintMode::Bob || (mode == DeintMode::MA1 && i != 0)) &&
                   (static_cast<uint32_t>(line) % 2 != 0) != isOdd;
        };
        if (shown.top > 0 && isDrawn(shown.top)) repeat(shown.top, shown.top + 1);
        if (shown.bottom < lines && isDrawn(shown.bottom - 1)) repeat(shown.bottom - 1, shown.bottom - 2);
    }
    return status;
}

/// Makes a frame by scaling one field to twice its height, for formats that no deinterlacing mode supports.
Status FrameMaker::Spread(VideoSurface*& picture, bool isOdd) {
    SurfaceView* const field = picture->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
    if (!field || !field->GetPlaneResource(0)) return Status::Ok;
    Status status = EnsureFrame(*picture);
    // Shaders have to begin a quarter of a field line lower for the even lines, and higher for the odd ones,
    // so that the field's own lines stay as they are. Kernels align the lines themselves.
    const float start = UsesKernels(device_) ? 0 : FrameStart(isOdd);
    for (size_t i = 0; i < SurfaceView::kSecondChroma && status == Status::Ok; ++i) {
        const HwSurface *const lines = field->GetPlaneResource(i), *const plane = FindPlane(*frame_, i);
        if (!lines || !plane) break;
        const auto width = static_cast<float>(lines->width), height = static_cast<float>(plane->height);
        status = ScalePlane(*plane, *lines, {0, 0, width, height}, {0, start, width, height / 2 + start});
    }
    if (status == Status::Ok) picture = frame_.get();
    return status;
}

}  // namespace mmd
