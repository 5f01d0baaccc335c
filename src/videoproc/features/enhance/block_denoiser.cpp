#include "videoproc/features/enhance/block_denoiser.h"

#include <bit>
#include <utility>

#include "gpu/perf_scope.h"
#include "services/bytes.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kBlockTag = 34;

/// What the picture, its denoised forerunner and the forerunner itself count.
std::array<uint32_t, 4> BlockWeights(float level) {
    constexpr float kLeast = 0.001f;
    const float square = level * level;
    return std::bit_cast<std::array<uint32_t, 4>>(
        std::array{5 * square - level + 1, -2 * square + 5 * level + 1, 2 * square + 2 * level + 1, kLeast});
}

Status CopyLuma(const HwSurface& target, const HwSurface& source) {
    const SurfaceRect all{0, 0, static_cast<float>(source.width), static_cast<float>(source.height)};
    return ScalePlane(target, source, all, all);
}

}  // namespace

Status BlockDenoiser::Denoise(VideoSurface& target, VideoSurface& source, float level,
                              const BlockMotion* motion) {
    const PerfScope section(device_, 41);
    const HwSurface *const to = FindPlane(target, 0), *const from = FindPlane(source, 0);
    if (!to || !from || !IsNv12Layout(source.GetFormat()) || to->width != from->width ||
        to->height != from->height)
        return Status::Failed;
    // Chroma stays as it is.
    Status status = BlitSurface(target, source);
    if (!motion || status != Status::Ok) return status;
    if (lastSource_ && (lastSource_->GetWidth() != from->width || lastSource_->GetHeight() != from->height))
        isValid_ = false;
    for (OwnedSurface* const last : {&lastSource_, &lastTarget_})
        if (status == Status::Ok)
            status = KeepSurface(device_, *last, from->width, from->height, SurfaceFormat::X8);
    if (status == Status::Ok) status = Run(*to, *from, level, *motion);
    isValid_ = false;
    if (status == Status::Ok) status = CopyLuma(*lastSource_->MainPlane(), *from);
    if (status == Status::Ok) status = CopyLuma(*lastTarget_->MainPlane(), *to);
    isValid_ = status == Status::Ok;
    return status;
}

Status BlockDenoiser::Run(const HwSurface& target, const HwSurface& source, float level,
                          const BlockMotion& motion) {
    constexpr uint32_t kGroup = 8, kSums = 16, kReducers = 64, kWordsPerBlock = 4;
    const auto across = static_cast<uint32_t>(DivideUp(DivideUp(source.width, 8), kGroup));
    const auto down = static_cast<uint32_t>(DivideUp(source.height, kGroup));
    const auto reducers = static_cast<uint32_t>(DivideUp(across * down, kReducers));
    Status status = KeepSurface(device_, blocks_, kWordsPerBlock * kReducers * reducers, 1);
    if (status == Status::Ok) status = KeepSurface(device_, sum_, kSums, 1);
    if (status == Status::Ok) status = KeepSurface(device_, lastSum_, kSums, 1);
    if (status != Status::Ok) return status;

    const HwSurface &blocks = *blocks_->MainPlane(), &sum = *sum_->MainPlane(),
                    &lastSum = *lastSum_->MainPlane();
    const HwSurface& lastTarget = isValid_ ? *lastTarget_->MainPlane() : source;
    const HwSurface& lastSource = isValid_ ? *lastSource_->MainPlane() : source;
    constexpr PassImage kBytes{HwFormat::R8G8B8A8};
    status = ComputePass(device_, 131, kBlockTag)
                 .Constants({{11, {target.GetPitchInFormat(HwFormat::R8)}},
                             {12, {2 * motion.blocksAcross}},
                             {13, BlockWeights(level)}})
                 .Image(source, kBytes)
                 .Image(lastTarget)
                 .Image(lastSource)
                 .Reads(motion.vectors, 16)
                 .Writes(target, 1)
                 .Writes(blocks)
                 .Reads(lastSum)
                 .Writes(sum)
                 .Run({across, down}, {kGroup, kGroup});
    if (status == Status::Ok)
        status = ComputePass(device_, 132, kBlockTag)
                     .Constants({{4, {across * down}}})
                     .Reads(blocks)
                     .Reads(motion.vectors, 16)
                     .Writes(sum)
                     .Reads(lastSum)
                     .Run({reducers, 1}, {kReducers, 1});
    std::swap(sum_, lastSum_);
    return status;
}

}  // namespace mmd
