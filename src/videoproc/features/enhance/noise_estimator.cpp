#include "videoproc/features/enhance/noise_estimator.h"

#include <algorithm>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "programs/shaders/noise_records.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

constexpr PassImage kPixels = IntegerImage(HwFormat::R8);

/// Returns the strength for a mean difference in 8-bit steps. Never 0: the filter itself finds what is noise.
float StrengthFor(float measured) {
    constexpr float kLeast = 0.7f, kMost = 2.8f, kWeakest = 0.32f;
    return std::clamp((measured - kLeast) / (kMost - kLeast), kWeakest, 1.0f);
}

constexpr std::array<uint16_t, 2> kNoiseThreads{256, 1};  // of a group

programs::PictureSize NoiseSize(const HwSurface& luma) { return {luma.width, luma.height}; }

}  // namespace

Status CompareLuma(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                   const HwSurface& differences) {
    // What a group of 256 threads compares.
    constexpr uint32_t kPixelsAcross = 250, kLines = 8;
    return ComputePass(device, Shader::CompareFrames, pass_tag::kNoiseLevel)
        .Constants(records::CompareFrames{{NoiseSize(current), NoiseSize(last)}})
        .Image(current, kPixels)
        .Image(last, kPixels)
        .Writes(differences)
        .Run({static_cast<uint32_t>(DivideUp(current.width, kPixelsAcross)),
              static_cast<uint32_t>(DivideUp(current.height, kLines))},
             kNoiseThreads);
}

Status SumNoise(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                const HwSurface& differences, const HwSurface& lines) {
    return ComputePass(device, Shader::SumNoise, pass_tag::kNoiseLevel)
        .Constants(records::CompareFrames{{NoiseSize(current), NoiseSize(last)}})
        .Image(current, kPixels)
        .Image(last, kPixels)
        .Writes(differences)
        .Writes(lines)
        .Run({1, current.height}, kNoiseThreads);
}

/// Finds the mean difference of the lines in which nothing moves: the noise.
Status FindNoiseLevel(GpuDevice& device, const HwSurface& lines, const HwSurface& level, uint32_t lineCount) {
    return ComputePass(device, Shader::FindNoiseLevel, pass_tag::kNoiseLevel)
        .Constants(records::FindNoiseLevel{.lines = lineCount})
        .Reads(lines)
        .Writes(level)
        .ReportsOneDimension()  // to the shader, which expects that instead of two
        .Run({1, 1}, kNoiseThreads);
}

void NoiseEstimator::Restart() {
    levels_.Reset();
    count_ = 0;
    level_.reset();
}

/// Has the GPU compare luma with that of the last picture, and follows the result of the comparison before.
Status NoiseEstimator::Measure(const HwSurface& luma) {
    const PerfScope section(device_, perf_section::kNoiseLevel);
    const bool isProtected = luma.IsProtected();
    if (!IsReusable(pictures_[0], luma.width, luma.height, SurfaceFormat::X8, isProtected)) Restart();
    Status status = EnsureSurfaces(device_,
                                   {{pictures_[0], luma.width, luma.height},
                                    {pictures_[1], luma.width, luma.height},
                                    {differences_, luma.width, luma.height},
                                    {rows_, 8 * luma.height}},  // two 32-bit values for each line
                                   PictureRequest(isProtected));
    if (status != Status::Ok) return status;

    const HwSurface& current = *pictures_[count_ % 2]->MainPlane();
    const HwSurface& last = *pictures_[(count_ + 1) % 2]->MainPlane();
    const SurfaceRect all = WholeRect(luma);
    status = ScalePlane(current, luma, all, all);
    if (status != Status::Ok || ++count_ < 2) return status;
    status = Compare(current, last);
    if (status != Status::Ok) return status;
    if (const auto measured = levels_.Next()) {
        // An average over some ten pictures, so that the strength hardly flickers.
        constexpr float kPace = 2.0f / 11;
        const float level = level_.value_or(0);
        level_ = level + kPace * (StrengthFor(measured->front()) - level);
    }
    return Status::Ok;
}

/// Runs the three passes of the measurement.
Status NoiseEstimator::Compare(const HwSurface& current, const HwSurface& last) {
    const HwSurface* const level = levels_.Target(current.IsProtected());
    if (!level) return Status::Failed;
    const HwSurface &differences = *differences_->MainPlane(), &lines = *rows_->MainPlane();
    Status status = CompareLuma(device_, current, last, differences);
    if (status == Status::Ok) status = SumNoise(device_, current, last, differences, lines);
    return status == Status::Ok ? FindNoiseLevel(device_, lines, *level, current.height) : status;
}

}  // namespace mmd
