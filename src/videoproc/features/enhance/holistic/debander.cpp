#include "videoproc/features/enhance/holistic/debander.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "gpu/counts_lock.h"
#include "gpu/instruments/perf_scope.h"
#include "programs/histogram_spikes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/enhance/dither_table.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"

// Shaders find flat blocks of luma, and move pixels to their smoothed means. A histogram finds drawings.

namespace mmd {
/// Reads how strongly to remove banding: by the user's setting, unless a developer's tool decides.
bool Debander::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    const uint32_t usual = features.TweakOr("NoiseEstimator", false)
                               ? 50
                               : static_cast<uint32_t>(features.Strengths().falseContour);
    wanted_ = {.strength = std::min(features.TweakOr("ContourStrength", usual), 100u),
               .usesCpu = !features.TweakOr("FindsDrawingsOnGpu", true),  // unless a developer's tool sets it
               .mode = (features.TweakOr("ContourModeHigh", 0u) & 0xFF) << 8 |
                       (features.TweakOr("ContourModeLow", 0u) & 0xFF)};
    return request.choice.adaptation.removesFalseContours && wanted_.strength != 0 &&
           features.HasShaders({Shader::FindFlatBlocks, Shader::DrawSmoothAreas, Shader::WeakenForDrawings,
                                Shader::SmoothFlatBlocks, Shader::CountLumas});
}

/// Makes the surfaces anew if the pictures have another size, or after `Restart`.
Status Debander::StartFor(const VideoSurface& source) {
    constexpr uint32_t kNoise = 256, kCounts = kHistogramValues;  // 32-bit values
    if (source.GetWidth() == width_ && source.GetHeight() == height_) return Status::Ok;
    width_ = height_ = 0;  // until everything is there
    const uint32_t blocks = FlatMapPitch(source.GetWidth()) * ((source.GetHeight() + 3) / 4);
    const bool isProtected = source.IsProtected();
    constexpr SurfaceFormat kNumbers = SurfaceFormat::XRGB8888;
    Status status = EnsureSurfaces(device_, {{map_, blocks, 1, kNumbers}, {smoothMap_, blocks, 1, kNumbers}},
                                   PictureRequest(isProtected));
    const std::pair<OwnedSurface&, uint32_t> numbers[]{
        {strength_, 4}, {history_, 4}, {noise_, kNoise}, {counts_[0], kCounts}, {counts_[1], kCounts}};
    for (const auto& [memory, count] : numbers) {
        // The CPU writes the noise. CPU and GPU can write the strength (see `FindStrength`), but for
        // protected pictures, the GPU can only write it to protected memory.
        const bool isWrittenByCpu = &memory == &noise_ || (&memory == &strength_ && !isProtected);
        memory.reset();
        if (status == Status::Ok)
            status = EnsureSharedValues(device_, memory, count,
                                        isWrittenByCpu ? kWrittenByCpu : CountsRequest(isProtected));
    }
    if (status != Status::Ok) return status;
    SurfaceLock lock(*noise_, VideoSurface::kWriteOnly);
    if (lock.Result() != Status::Ok) return lock.Result();
    std::memcpy(lock.Bytes().data(), &kDitherTable, std::min(sizeof(kDitherTable), lock.Bytes().size()));
    width_ = source.GetWidth();
    height_ = source.GetHeight();
    drawings_ = 0;
    return lock.Unlock();
}

/// Counts the picture's luma, and sets the strength: less than the wanted one for drawings.
Status Debander::FindStrength(const HwSurface& luma, const SurfaceRect& area) {
    VideoSurface &counts = *counts_[present_], &lastCounts = *counts_[1 - present_];
    Status status = ClearOnGpu(counts);
    if (status == Status::Ok) status = CountLumas(*counts.MainPlane(), luma, FindPlanePart(luma, area));
    if (status != Status::Ok) return status;
    if (!settings_.usesCpu)
        return WeakenForDrawings(*counts.MainPlane(), *strength_->MainPlane(), *history_->MainPlane(),
                                 settings_.strength);
    present_ = 1 - present_;
    std::array<uint32_t, 256> lumas{};
    status = ReadCounts(lastCounts, std::as_writable_bytes(std::span(lumas)));
    // If the GPU is late, the last strength stays. The counts of protected pictures can't be read: `lumas`
    // stays empty, which gives the wanted strength.
    if (status != Status::Ok && !lastCounts.IsProtected()) return Status::Ok;
    const float keptPart = programs::FollowSpikes(lumas, drawings_);  // 1 for video, less for drawings
    const auto strength = static_cast<uint32_t>(static_cast<float>(settings_.strength) * keptPart);
    return WriteBytes(*strength_, std::as_bytes(std::span(&strength, 1)));
}

Status Debander::Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                     const Settings& settings, bool isRepeated) {
    const PerfScope sections[]{{device_, perf_section::kAdaptation},
                               {device_, perf_section::kFalseContours},
                               {device_, perf_section::kSmoothContours}};
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const PlanePart part = FindPlanePart(luma, newLuma, area);
    const bool keepsStrength = isRepeated && settings == settings_;
    settings_ = settings;
    Status status = StartFor(source);
    if (status == Status::Ok && !keepsStrength) status = FindStrength(luma, area);
    if (status == Status::Ok) status = FindFlatBlocks(*map_->MainPlane(), luma, *strength_->MainPlane());
    const uint32_t pitch = FlatMapPitch(luma.width);
    if (status == Status::Ok)
        status = SmoothFlatBlocks(*smoothMap_->MainPlane(), *map_->MainPlane(),
                                  {WordsOf(luma.width), WordsOf(luma.height), pitch});
    if (status == Status::Ok) status = CopyRim(newLuma, luma, part);
    if (status != Status::Ok) return status;
    return DrawSmoothAreas(newLuma, luma, *smoothMap_->MainPlane(), *noise_->MainPlane(),
                           *strength_->MainPlane(), WholeFours(part), pitch, settings.mode);
}

}  // namespace mmd
