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

/// Developers may try out other ways where edges would be followed.
DeintMode TuneMode(DeintMode mode, const FeatureSettings& settings) {
    if (mode != DeintMode::CAF7Y) return mode;
    if (settings.Tuned("FiveFieldsForEdges", 0u) != 0) return DeintMode::FiveFields;
    return settings.Tuned("LinesForEdges", 0u) != 0 ? DeintMode::Bob : mode;
}

bool KnowsPlanesOf(SurfaceFormat format) { return IsNv12Layout(format) || format == SurfaceFormat::P010; }

}  // namespace

DeintMode FindDeinterlacing(const FeatureSettings& settings) {
    const UserChoices& user = settings.Choices();
    if (!user.isDeinterlaceAutomatic && user.deinterlaceMethod == 0) return DeintMode::None;
    // Some GPUs may run no method for what is shown. Fields one by one cost nothing, and both at once would
    // show combs to who has asked for them.
    const uint32_t modes = settings.Tuned("DeinterlaceMethod", settings.Modes(VqFeature::Deinterlace));
    return std::max(DeintMode::Bob, DearestDeintMode(modes));
}

bool LooksForFilm(const FeatureSettings& settings, GpuDevice& device) {
    return CadenceDetector::IsAvailable(device) &&
           (settings.Tuned("FindFilm24", false) || settings.Tuned("FindFilm30", false));
}

FrameSettings ReadFrameSettings(const FeatureSettings& settings, GpuDevice& device,
                                const BlitParams& params) {
    using namespace programs::records;
    const BlitSample& sample = params.Current();
    const PicturePlace shown = params.ShownPlace();
    const DeintMode deinterlacing =
        TuneMode(std::min(FindDeinterlacing(settings), params.deinterlacer), settings);
    // Fields are cleaned before they become frames.
    const bool joinsFields = params.ShowsField() && deinterlacing != DeintMode::None;
    const uint32_t modes = kSharpensDelayed | kAdjustsDelayed | (joinsFields ? 0u : kCleansDelayed);
    const bool adjusts = settings.Tuned("ContrastOfFrames", settings.UsesLargePrograms() &&
                                                                KnowsPlanesOf(sample.surface->GetFormat())) &&
                         !QualityOf(device).IsOverridden();
    const bool knowsFilm = CadenceDetector::IsAvailable(device);
    // Applications that count frames themselves know what they show.
    const bool isUnknown = knowsFilm && params.rates.ratio == RateRatio::None;
    const bool finds24 = isUnknown && settings.Tuned("FindFilm24", false);
    const bool finds30 = isUnknown && settings.Tuned("FindFilm30", false);
    const bool isWanted = settings.IsOn(VqFeature::Pulldown);
    const DenoiseSettings denoise = ReadDenoiseSettings(settings, device);
    return {.deinterlacing = deinterlacing,
            .removesPulldown = knowsFilm && (isWanted || finds24 || finds30),
            .finds24 = finds24,
            .finds30 = finds30,
            .showsNoise = settings.Tuned("ShowNoise", denoise.measures),
            .denoise = denoise,
            .enhancer = adjusts ? ReadCombinedEnhancerSettings(settings, modes, shown.source,
                                                               shown.destination, UsesKernels(device))
                                : CombinedEnhancerSettings{}};
}

void FrameMaker::Follow(const BlitParams& params) {
    const PlaybackStep& playback = params.playback;
    if (playback.isImmediate) enhancer_.Jump();
    const BlitSample& sample = params.Current();
    hasGap_ = playback.time > 3 * (sample.end - sample.start);  // then they aren't neighbours either
    if (!playback.isDiscontinuous) return;
    deinterlacer_.Restart();
    detector_.Restart();
    frameCadence_.Restart();
    if (!playback.keepsPace) denoiser_.Restart();
    isFilm_ = false;
    isNew_ = true;
}

Status FrameMaker::Process(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings) {
    const BlitSample& sample = params.Current();
    const bool hasFields = params.ShowsField() && settings.deinterlacing != DeintMode::None,
               findsFilm = settings.finds24 || settings.finds30;
    // Packed frames stay as they are. On some targets the same film has planes, and goes on there. Targets of
    // earlier blits have been through all this, and may be shown while the film goes on.
    const bool isPlain = (!findsFilm && !KnowsPlanesOf(picture->GetFormat())) || ComesFromBlit(*picture);
    if (!hasFields && isPlain) {
        pulldown_.reset();
        return Status::Ok;
    }
    Follow(params);
    const bool isRepeated = params.playback.isRepeated;
    if (!isRepeated) pulldown_.reset();
    if (!hasFields) detector_.Restart();
    Status status = Status::Ok;
    if (hasFields) {
        status = MakeFrame(picture, params, settings, isRepeated);
    } else {
        if (!isRepeated && findsFilm)
            pulldown_ = frameCadence_.Detect(*picture, sample.end - sample.start,
                                             {settings.finds24, settings.finds30});
        // The program for contrast does that, too.
        const DenoiseSettings denoise = settings.enhancer.IsOn() ? DenoiseSettings{} : settings.denoise;
        VideoSurface* const denoised = denoiser_.DenoiseFrame(*picture, denoise, isRepeated);
        if (denoised) picture = denoised;
    }
    if (status == Status::Ok) {
        status = AdjustContrast(picture, settings, isRepeated);
        // The frame can be shown as it is.
        if (status != Status::Ok) {
            TracePoint(TraceCategory::VideoProcessing);
            enhancer_.Invalidate();
            status = Status::Ok;
        }
    }
    if (status != Status::Ok) return status;
    if (pulldown_ && !(pulldown_->kind == FilmCadence::Kind::Film24 ? settings.finds24 : settings.finds30))
        pulldown_.reset();
    // Only pictures of its own may carry a text.
    if (!settings.showsNoise || picture == sample.surface) return Status::Ok;
    const auto text = "HA noise = " + std::to_string(static_cast<int>(denoiser_.NoiseLevel() * 100));
    return DrawDebugText(*picture, text, {.x = 6, .y = 20});
}

Status FrameMaker::AdjustContrast(VideoSurface*& picture, const FrameSettings& settings, bool isRepeated) {
    if (!settings.enhancer.IsOn() || !FindPlane(*picture, 1) || !KnowsPlanesOf(picture->GetFormat()) ||
        ComesFromBlit(*picture)) {
        enhancer_.Invalidate();
        return Status::Ok;
    }
    Status status = EnsureSurface(device_, adjusted_, *picture, picture->GetFormat());
    if (status == Status::Ok)
        status = enhancer_.Process(*adjusted_, *picture, WholeRect(*picture), settings.enhancer, isRepeated);
    if (status == Status::Ok) picture = adjusted_.get();
    return status;
}

Status FrameMaker::MakeFrame(VideoSurface*& picture, const BlitParams& params, const FrameSettings& settings,
                             bool isRepeated) {
    VideoSurface& original = *params.Current().surface;
    FieldWindow window = FindFields(params);
    window.isRepeated = isRepeated;
    window.isFirst = window.isFirst || hasGap_;
    const bool isCopy = picture != &original;
    DeintMode mode = isCopy && !IsNv12Layout(original.GetFormat())
                         ? DeintMode::None
                         : deinterlacer_.Choose(settings.deinterlacing, window);
    if (mode == DeintMode::None) {
        // A copy has no neighbours.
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

Status FrameMaker::JoinFields(FieldWindow& window, DeintMode mode, const FrameSettings& settings) {
    // Simpler methods run where fields are missing, or planes that could be compared.
    const bool followsFilm = settings.removesPulldown && mode >= DeintMode::MA2;
    if (followsFilm) {
        detector_.Detect(window);
        isFilm_ = isFilm_ || detector_.Match().runLength == kLongestRun;
        if (isFilm_) pulldown_ = FilmCadenceOf(detector_.Match(), -1);  // which ends with the next field
    } else {
        detector_.Restart();
    }
    if (isNew_ && mode >= DeintMode::MA2) {
        isNew_ = false;
        // After a seek, what moved just before tells which parts stand still.
        const Status status = window.At(-2) ? deinterlacer_.UpdateMotion(mode, window.Before()) : Status::Ok;
        if (status != Status::Ok) return status;
    }
    // Where that fails, the fields stay as they are.
    denoiser_.DenoiseFields(window, settings.denoise);
    if (followsFilm && isFilm_ && detector_.WeaveFields(*frame_, window) == Status::Ok)
        return deinterlacer_.UpdateMotion(mode, window);
    return deinterlacer_.Deinterlace(mode, *frame_, window);
}

/// Fields have the same number of lines, so the last of an odd number belongs to neither. Where the part that
/// is shown begins or ends within the picture, lines that are drawn between two of the field may have one
/// from beside it.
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
        const auto isDrawn = [&](float line) {
            return (mode == DeintMode::Bob || (mode == DeintMode::MA1 && i != 0)) &&
                   (static_cast<uint32_t>(line) % 2 != 0) != isOdd;
        };
        if (shown.top > 0 && isDrawn(shown.top)) repeat(shown.top, shown.top + 1);
        if (shown.bottom < lines && isDrawn(shown.bottom - 1)) repeat(shown.bottom - 1, shown.bottom - 2);
    }
    return status;
}

/// For formats that no deinterlacer knows: the lines of the field, drawn out.
Status FrameMaker::Spread(VideoSurface*& picture, bool isOdd) {
    SurfaceView* const field = picture->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
    if (!field || !field->GetPlaneResource(0)) return Status::Ok;
    Status status = EnsureFrame(*picture);
    // Kernels know by themselves where the lines of a field lie in its frame.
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
