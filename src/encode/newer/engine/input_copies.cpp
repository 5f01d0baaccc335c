#include "encode/newer/engine/input_copies.h"

#include <algorithm>

#include "encode/framework/picture_copy.h"

namespace mmd {

AllocationRef InputCopies::MakePicture(VideoSurface& picture, SurfaceFormat format,
                                       const StreamColors& colors) {
    AllocationPool& pool = PoolFor(width_, height_, format, picture.IsProtected());
    const bool becomesYuv = IsWindowRgb(picture.GetFormat()) && !IsWindowRgb(format);
    return Copy(pool, picture, becomesYuv ? &colors : nullptr);
}

AllocationRef InputCopies::Make(VideoSurface& surface) {
    return Copy(PoolFor(surface.GetWidth(), surface.GetHeight(), surface.GetFormat(), surface.IsProtected()),
                surface, /*colors=*/nullptr);
}

/// Copies the upper left part of `surface` that fits into a surface from the pool. `colors`: how RGB becomes
/// YUV; null if it doesn't. Empty after a failure.
AllocationRef InputCopies::Copy(AllocationPool& pool, VideoSurface& surface, const StreamColors* colors) {
    AllocationRef copy = pool.Take();
    if (!copy) return {};
    VideoSurface& target = *copy.Surface();
    const Status status =
        CopyPicture(device_, target, surface, std::min(target.GetWidth(), surface.GetWidth()),
                    std::min(target.GetHeight(), surface.GetHeight()), colors);
    return status == Status::Ok ? std::move(copy) : AllocationRef();
}

/// The pool for copies of that size and format, which is created when the first one is made.
AllocationPool& InputCopies::PoolFor(uint32_t width, uint32_t height, SurfaceFormat format,
                                     bool isProtected) {
    for (const Pool& pool : pools_) {
        if (pool.width == width && pool.height == height && pool.format == format &&
            pool.isProtected == isProtected)
            return *pool.surfaces;
    }
    constexpr uint32_t kLinearMode = 1u << 0;  // a bit for each swizzle mode; 0 is linear
    const uint32_t protection = isProtected ? uint32_t{SurfaceRequest::kProtected} : 0;
    const AllocationPool::Kind kind{
        .width = width,
        .height = height,
        .format = format,
        .request = {.heapType = HeapType::Visible,
                    .flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kUseLayout | protection,
                    .layoutOrAlignment = kLinearMode}};
    pools_.push_back({width, height, format, isProtected, std::make_unique<AllocationPool>(device_, kind)});
    return *pools_.back().surfaces;
}

}  // namespace mmd
