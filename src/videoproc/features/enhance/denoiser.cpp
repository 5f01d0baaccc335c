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

constexpr uint32_t kAllReplaced = 4;  // fields until three of them are denoised

/// How much a new value counts, by its difference to the old one in parts of 255.
struct Weights {
    float slope = 0;
    float offset = 1;
    float least = 1;
};
constexpr Weights kCopy{};  // keeps nothing of the old value

/// Differences of 1.5 steps count least, those from `threshold` steps on count whole.
Weights WeightsFor(float threshold) {
    constexpr float kNoise = 1.5f, kLeast = 0.1f;
    const float slope = (1 - kLeast) / (threshold - kNoise);
    return {slope * 255, kLeast - slope * kNoise, kLeast};
}

/// `middle` belongs to the usual level of 0.64.
float ThresholdOf(float level, float middle) {
    constexpr float kLowest = 2, kHighest = 32, kUsual = 0.64f;
    const float part = std::clamp(level, 0.0f, 1.0f);
    return part > kUsual ? middle + (part - kUsual) / (1 - kUsual) * (kHighest - middle)
                         : kLowest + part / kUsual * (middle - kLowest);
}

constexpr float kMiddle = 10;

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
    // Each item does an element at least. Should one do four, those behind the last element write nothing.
    const uint32_t bytes = current.GetWidthInFormat(HwFormat::R8);
    launch.Set(std::array{0, 0, static_cast<int32_t>(bytes), static_cast<int32_t>(current.height)});
    launch.Set(weights.slope, weights.offset, weights.least);
    if (!planes.target)
        launch.Set(int32_t{current.role == PlaneRole::BottomField}, current.role == PlaneRole::Frame ? 1 : 2);
    return launch.Run(current.GetWidthInFormat(HwFormat::R8G8B8A8), current.height, kGroup);
}

Status DrawFilter(GpuDevice& device, const DenoisePlanes& planes, const Weights& weights) {
    const HwSurface& current = planes.current;
    const auto all = [](float value) { return std::array{value, value, value, value}; };
    const auto constants = FloatConstants({all(weights.slope), all(weights.offset), all(weights.least)});
    const auto lines = static_cast<float>(current.height);
    PassWork work{.targets = {&planes.history},
                  .images = {&current, &planes.last},
                  .to = {0, 0, static_cast<float>(current.width), lines},
                  .constants = constants,
                  .step = {{-2 / lines, 2 / lines, -1 / lines, 1 / lines}}};
    work.from = work.to;
    if (planes.target) work.targets = {planes.target, &planes.history};
    return RunPass(device, planes.target ? passes::kDenoiseWithHistory : passes::kDenoise, work);
}

/// Pictures with chroma in pairs.
struct FilterPictures {
    SurfaceView& history;
    SurfaceView& current;
    SurfaceView& last;
    SurfaceView* target = nullptr;
};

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
        // A field may have a line of chroma less than a picture of its size.
        if (status == Status::Ok) status = ExtendPicture(*history, current->width, current->height);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

SurfaceView& FrameOf(const OwnedSurface& surface) { return *surface->GetPlane(PlaneRole::Frame); }

/// Whether the same pixels of both surfaces can be filtered from one into the other. The filter writes all of
/// them, so what lies beside a part would be lost.
bool FitsTarget(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& frame,
                const SurfaceRect& from) {
    return target.GetFormat() == frame.GetFormat() && target.GetWidth() == frame.GetWidth() &&
           target.GetHeight() == frame.GetHeight() && to == from && to == WholeRect(target);
}

}  // namespace

float FindDenoiseThreshold(float level, uint64_t pixels) {
    return ThresholdOf(level, pixels > 768 * 576 && pixels <= 1920 * 1088 ? kMiddle : 15);
}

Status DrawDenoised(GpuDevice& device, const DenoisePlanes& planes, float threshold) {
    return DrawFilter(device, planes, WeightsFor(threshold));
}

DenoiseSettings ReadDenoiseSettings(const FeatureSettings& settings, const GpuDevice& device) {
    const bool hasPrograms = UsesKernels(device)
                                 ? settings.HasKernels({KernelName::DenoiseField, KernelName::DenoiseFrame})
                                 : settings.HasShaders({Shader::DenoiseWithHistory, Shader::Denoise});
    const bool isOn =
        settings.Tuned("Denoise", settings.IsOn(VqFeature::Denoise, DenoiseModes::kPlain)) &&
        !settings.Tuned("DenoiseBypass", settings.IsOn(VqFeature::Denoise, DenoiseModes::kAlongMotion));
    const float tuned = settings.Tuned("DenoiseLevel", -1.0f);
    const bool measures =
        settings.Tuned("NoiseEstimator", settings.AdaptsItself(FeatureSettings::Adaptive::Denoise));
    return {
        .isOn = isOn && hasPrograms,
        .measures = isOn && measures && tuned < 0 &&
                    settings.HasShaders({Shader::CompareFrames, Shader::SumNoise, Shader::FindNoiseLevel}),
        .level = tuned >= 0 ? tuned : LevelOf(settings.Strengths().denoise)};
}

void Denoiser::Restart() {
    fieldCount_ = 0;
    next_.reset();
    frameCount_ = 0;
    noise_.Restart();
}

float Denoiser::LevelFor(const DenoiseSettings& settings) const {
    return settings.measures ? noise_.Level().value_or(settings.level) : settings.level;
}

Status Denoiser::DenoiseFields(FieldWindow& window, const DenoiseSettings& settings) {
    const PerfScope section(device_, perf_section::kDenoise);
    frameCount_ = 0;
    if (window.isRepeated) {
        if (settings.isOn) ReplaceFields(window);
        return Status::Ok;
    }
    if (!settings.measures) noise_.Restart();  // when it is wanted again, the film will have gone on
    SurfaceView *const next = window.At(1), *const last = window.At(-1);
    const bool isExpected = next_ == KnownField(*window.At(0));
    // Who shows one picture of each frame leaves out every second field.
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

Status Denoiser::AddField(SurfaceView& field, const DenoiseSettings& settings) {
    const uint32_t count = std::exchange(fieldCount_, 0);  // a field that is missing would move all others
    const HwSurface* const luma = field.GetPlaneResource(0);
    if (!luma || !IsNv12Layout(field.Surface().GetFormat())) return Status::Ok;
    // Every second field has the same lines.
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
        for (OwnedSurface& kept : fields_) {
            const Status status = RunFilter(device_, {FrameOf(kept), field, FrameOf(kept)}, kCopy);
            if (status != Status::Ok) return status;
        }
        fieldCount_ = 1;
        return Status::Ok;
    }
    // The field before the last one has the same lines, but the second field has none before it.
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

void Denoiser::ReplaceFields(FieldWindow& window) const {
    if (fieldCount_ != kAllReplaced) return;
    for (int i = 0; i < 3; ++i) window.At(i - 1) = &FrameOf(fields_[static_cast<size_t>(i)]);
}

bool Denoiser::HasHistory(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated) {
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
        // The one before that is compared with again.
        std::ranges::reverse(frames_);
        --frameCount_;
    }
    if (frameCount_ > 0) return true;
    SurfaceView& first = FrameOf(frames_[0]);
    frameCount_ = RunFilter(device_, {first, *picture, first}, kCopy) == Status::Ok ? 1 : 0;
    return false;
}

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
    if (!HasHistory(frame, settings, isRepeated)) return nullptr;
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
    return HasHistory(frame, settings) ? FilterFrame(frame, settings, result) : Status::NotSupported;
}

}  // namespace mmd
