#include "videoproc/features/enhance/denoiser.h"

#include <algorithm>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kAllReplaced = 4;  // fields in a row, until the last three are denoised

/// The weight of a pixel's new value against its old one: `offset` plus `slope` for each 255 8-bit steps that
/// both pictures differ by around the pixel, from `least` to 1.
struct Weights {
    float slope = 0;
    float offset = 1;
    float least = 1;
};
constexpr Weights kCopy{};  // keeps nothing of the old value

/// Returns weights from 0.1, at differences of 1.5 8-bit steps, which are noise, to 1 at the threshold.
Weights WeightsFor(float threshold) {
    constexpr float kNoise = 1.5f, kLeast = 0.1f;
    const float slope = (1 - kLeast) / std::max(0.01f, threshold - kNoise);  // tools may give any threshold
    return {slope * 255, kLeast - slope * kNoise, kLeast};
}

/// Returns a threshold in 8-bit steps: 2 for level 0, `middle` for the usual level of 0.64, 32 for level 1.
float ThresholdOf(float level, float middle) {
    constexpr float kLowest = 2, kHighest = 32, kUsual = 0.64f;
    const float part = std::clamp(level, 0.0f, 1.0f);
    return part > kUsual ? middle + (part - kUsual) / (1 - kUsual) * (kHighest - middle)
                         : kLowest + part / kUsual * (middle - kLowest);
}

// Thresholds for the usual level: for pictures of HD size, and for others. `FilterFrame` only uses the first.
constexpr float kMiddle = 10, kMiddleOfOthers = 15;

/// Denoises a plane by a kernel, for GPUs that don't draw. Only one of both kernels also writes a `target`.
Status RunFilterKernel(GpuDevice& device, const DenoisePlanes& planes, const Weights& weights) {
    constexpr uint32_t kGroup = 8;
    const HwSurface& current = planes.current;
    KernelLaunch launch(device, planes.target ? KernelName::DenoiseFrame : KernelName::DenoiseField);
    const auto image = [&](const HwSurface& plane) {
        launch.Image(plane, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8);
    };
    image(planes.last);
    image(current);
    image(planes.history);
    if (planes.target) image(*planes.target);
    // The rectangle counts bytes, the work items elements of four bytes.
    const uint32_t bytes = current.GetWidthInFormat(HwFormat::R8);
    launch.Set(std::array{0, 0, static_cast<int32_t>(bytes), static_cast<int32_t>(current.height)});
    launch.Set(weights.slope, weights.offset, weights.least);
    const int32_t firstLine = current.role == PlaneRole::BottomField ? 1 : 0,
                  lineStep = current.role == PlaneRole::Frame ? 1 : 2;
    if (!planes.target) launch.Set(firstLine, lineStep);
    return launch.Run(current.GetWidthInFormat(HwFormat::R8G8B8A8), current.height, kGroup);
}

/// Denoises a plane by a drawn pass. The result is written to `planes.history`, which is `planes.last` for
/// the next picture, and to `planes.target`, if there is one, to be shown.
Status DrawFilter(GpuDevice& device, const DenoisePlanes& planes, const Weights& weights) {
    const HwSurface& current = planes.current;
    const auto all = [](float value) { return std::array{value, value, value, value}; };
    const auto constants = FloatConstants({all(weights.slope), all(weights.offset), all(weights.least)});
    const auto lines = static_cast<float>(current.height);
    PassWork work{
        .targets = {&planes.history},
        .images = {&current, &planes.last},
        .to = WholeRect(current),
        .from = WholeRect(current),
        .constants = constants,
        .step = {{-2 / lines, 2 / lines, -1 / lines, 1 / lines}}};  // lines around: two and one away
    if (planes.target) work.targets = {planes.target, &planes.history};
    return RunPass(device, planes.target ? passes::kDenoiseWithHistory : passes::kDenoise, work);
}

/// The fields or frames that `RunFilter` reads and writes. All are NV12.
struct FilterPictures {
    SurfaceView& history;  ///< gets the denoised picture, for the next one
    SurfaceView& current;
    SurfaceView& last;              ///< the history of the picture before
    SurfaceView* target = nullptr;  ///< gets the denoised picture, too; may be null
};

/// Denoises luma and chroma.
Status RunFilter(GpuDevice& device, const FilterPictures& pictures, const Weights& weights) {
    const auto run = UsesKernels(device) ? RunFilterKernel : DrawFilter;
    for (size_t i = 0; i < 2; ++i) {
        const HwSurface *const history = pictures.history.GetPlaneResource(i),
                               *const current = pictures.current.GetPlaneResource(i),
                               *const last = pictures.last.GetPlaneResource(i),
                               *const target =
                                   pictures.target ? pictures.target->GetPlaneResource(i) : nullptr;
        if (!history || !current || !last || (pictures.target && !target)) return Status::Failed;
        Status status = run(device, {*history, *current, *last, target}, weights);
        // A field may have a line of chroma less than the surface that holds it.
        if (status == Status::Ok) status = ExtendPicture(*history, current->width, current->height);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

SurfaceView& FrameOf(const OwnedSurface& surface) { return *surface->GetPlane(PlaneRole::Frame); }

/// Whether the filter can write into the target: if the frame fills it, unscaled and in the same format.
bool FitsTarget(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& frame,
                const SurfaceRect& from) {
    return target.GetFormat() == frame.GetFormat() && target.GetWidth() == frame.GetWidth() &&
           target.GetHeight() == frame.GetHeight() && to == from && to == WholeRect(target);
}

}  // namespace

float FindDenoiseThreshold(float level, uint64_t pixels) {
    const bool isHd = pixels > 768 * 576 && pixels <= 1920 * 1088;
    return ThresholdOf(level, isHd ? kMiddle : kMiddleOfOthers);
}

Status DrawDenoised(GpuDevice& device, const DenoisePlanes& planes, float threshold) {
    return DrawFilter(device, planes, WeightsFor(threshold));
}

/// Reads whether and how strongly to denoise. Off while another denoiser, which follows motion, is on.
DenoiseSettings ReadDenoiseSettings(const FeatureSettings& settings, const GpuDevice& device) {
    const bool hasPrograms = UsesKernels(device)
                                 ? settings.HasKernels({KernelName::DenoiseField, KernelName::DenoiseFrame})
                                 : settings.HasShaders({Shader::DenoiseWithHistory, Shader::Denoise});
    const bool isOn = settings.TweakOr("Denoise", settings.IsOn(VqFeature::Denoise, DenoiseModes::kPlain)) &&
                      !settings.TweakOr("DenoiseBypass",
                                        settings.IsOn(VqFeature::Denoise, DenoiseModes::kMotionCompensated));
    const float tuned = settings.TweakOr("DenoiseLevel", -1.0f);  // unless a developer's tool sets it
    const bool measures =
        settings.TweakOr("NoiseEstimator", settings.AdaptsItself(FeatureSettings::Adaptive::Denoise));
    return {
        .isOn = isOn && hasPrograms,
        .measures = isOn && measures && tuned < 0 &&
                    settings.HasShaders({Shader::CompareFrames, Shader::SumNoise, Shader::FindNoiseLevel}),
        .level = tuned >= 0 ? tuned : ToFraction(settings.Strengths().denoise)};
}

void Denoiser::Restart() {
    fieldCount_ = 0;
    next_.reset();
    frameCount_ = 0;
    noise_.Restart();
}

/// Returns the strength of the filter: the user's level holds until noise has been measured.
float Denoiser::LevelFor(const DenoiseSettings& settings) const {
    return settings.measures ? noise_.Level().value_or(settings.level) : settings.level;
}

/// Denoises the window's next field, and replaces three fields of the window once enough are denoised. The
/// kept fields must follow each other without a gap, or lines would be averaged with those of other pictures.
Status Denoiser::DenoiseFields(FieldWindow& window, const DenoiseSettings& settings) {
    const PerfScope section(device_, perf_section::kDenoise);
    frameCount_ = 0;
    if (window.isRepeated) {
        if (settings.isOn) ReplaceFields(window);
        return Status::Ok;
    }
    if (!settings.measures) noise_.Restart();  // by the time it's on again, other pictures are shown
    SurfaceView *const next = window.At(1), *const last = window.At(-1);
    const bool isExpected = next_ == KnownField(*window.At(0));
    // Applications that show one output frame for two fields skip every second field, which is added here.
    const bool leavesOut = !isExpected && last && next_ == KnownField(*last);
    next_ = next ? std::optional(KnownField(*next)) : std::nullopt;
    if (window.isFirst || !(isExpected || leavesOut) || !settings.isOn || !next) {
        fieldCount_ = 0;
        return Status::Ok;
    }
    Status status = leavesOut ? AddField(*window.At(0), settings) : Status::Ok;
    if (status == Status::Ok) status = AddField(*next, settings);
    if (status == Status::Ok) ReplaceFields(window);
    return status;
}

/// Denoises a field against the last but one, which has the same lines, and keeps it in `fields_`.
Status Denoiser::AddField(SurfaceView& field, const DenoiseSettings& settings) {
    // Without this field the kept ones would be one off, so a failure below makes them invalid.
    const uint32_t count = std::exchange(fieldCount_, 0);
    const HwSurface* const luma = field.GetPlaneResource(0);
    if (!luma || !IsNv12Layout(field.Surface().GetFormat())) return Status::Ok;
    // Noise is the difference of two fields with the same lines, so only one of both kinds is measured.
    if (settings.measures && field.Role() != PlaneRole::BottomField) noise_.Measure(*luma);
    const bool isProtected = field.Surface().IsProtected();
    bool areKept = count != 0;
    for (OwnedSurface& kept : fields_) {
        areKept = areKept && IsReusable(kept, luma->width, luma->height, SurfaceFormat::NV12, isProtected);
        const Status status =
            EnsureSurface(device_, kept, luma->width, luma->height, SurfaceFormat::NV12, isProtected);
        if (status != Status::Ok) return status;
    }
    if (!areKept) {
        // The first field fills all three surfaces.
        for (OwnedSurface& kept : fields_) {
            const Status status = RunFilter(device_, {FrameOf(kept), field, FrameOf(kept)}, kCopy);
            if (status != Status::Ok) return status;
        }
        fieldCount_ = 1;
        return Status::Ok;
    }
    // The second field has no earlier one with the same lines, and is copied.
    const Weights weights =
        count == 1
            ? kCopy
            : WeightsFor(FindDenoiseThreshold(LevelFor(settings), uint64_t{luma->width} * luma->height));
    const Status status = RunFilter(device_, {FrameOf(fields_[0]), field, FrameOf(fields_[1])}, weights);
    if (status != Status::Ok) return status;
    std::ranges::rotate(fields_, fields_.begin() + 1);
    fieldCount_ = std::min(count + 1, kAllReplaced);
    return Status::Ok;
}

/// Replaces the present field and its neighbours by denoised ones, if there are three.
void Denoiser::ReplaceFields(FieldWindow& window) const {
    if (fieldCount_ != kAllReplaced) return;
    for (int i = 0; i < 3; ++i) window.At(i - 1) = &FrameOf(fields_[static_cast<size_t>(i)]);
}

/// Measures the noise, and returns whether the last frame can be averaged with this one. If not, keeps this.
bool Denoiser::PrepareHistory(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated) {
    if (!settings.measures && !isRepeated) noise_.Restart();
    fieldCount_ = 0;
    SurfaceView* const picture = frame.GetPlane(PlaneRole::Frame);
    const HwSurface* const luma = picture ? picture->GetPlaneResource(0) : nullptr;
    if (!settings.isOn || !luma || !IsNv12Layout(frame.GetFormat())) {
        if (!isRepeated) frameCount_ = 0;
        return false;
    }
    if (settings.measures && !isRepeated) noise_.Measure(*luma);
    for (OwnedSurface& kept : frames_) {
        if (!IsReusable(kept, frame, SurfaceFormat::NV12)) frameCount_ = 0;
        if (EnsureSurface(device_, kept, frame, SurfaceFormat::NV12) != Status::Ok) {
            frameCount_ = 0;
            return false;
        }
    }
    if (isRepeated && frameCount_ > 0) {
        // Undoes the last call, so that the frame is averaged with its forerunner again.
        std::ranges::reverse(frames_);
        --frameCount_;
    }
    if (frameCount_ > 0) return true;
    SurfaceView& first = FrameOf(frames_[0]);
    frameCount_ = RunFilter(device_, {first, *picture, first}, kCopy) == Status::Ok ? 1 : 0;
    return false;
}

/// Denoises a frame against the one before, into `frames_` and, if that isn't null, into `target`.
Status Denoiser::FilterFrame(VideoSurface& frame, const DenoiseSettings& settings, SurfaceView* target) {
    const Weights weights = WeightsFor(ThresholdOf(LevelFor(settings), kMiddle));
    const Status status = RunFilter(
        device_, {FrameOf(frames_[1]), *frame.GetPlane(PlaneRole::Frame), FrameOf(frames_[0]), target},
        weights);
    frameCount_ = 0;
    if (status != Status::Ok) return status;
    std::ranges::reverse(frames_);
    frameCount_ = 2;
    return status;
}

VideoSurface* Denoiser::DenoiseFrame(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated) {
    const PerfScope section(device_, perf_section::kDenoise);
    if (!PrepareHistory(frame, settings, isRepeated)) return nullptr;
    return FilterFrame(frame, settings) == Status::Ok ? frames_[0].get() : nullptr;
}

Status Denoiser::DenoiseFrame(VideoSurface& target, const SurfaceRect& to, VideoSurface& frame,
                              const SurfaceRect& from, const DenoiseSettings& settings) {
    SurfaceView* const result = target.GetPlane(PlaneRole::Frame);
    if (!result || !FitsTarget(target, to, frame, from)) {
        VideoSurface* const denoised = DenoiseFrame(frame, settings);
        return denoised ? BlitSurface(target, *denoised, to, from) : Status::NotSupported;
    }
    const PerfScope section(device_, perf_section::kDenoise);
    return PrepareHistory(frame, settings) ? FilterFrame(frame, settings, result) : Status::NotSupported;
}

}  // namespace mmd
