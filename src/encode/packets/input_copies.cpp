/*
 * Copies a picture into a surface from a pool, keeping one pool for each pair of format and mark
 * and creating it on first use. `Make` takes a surface and has the picture copied into it; it
 * returns an empty reference if either step fails.
 */
#include "encode/packets/input_copies.h"

#include <algorithm>

#include "encode/framework/picture_copy.h"

namespace mmd {

AllocationRef InputCopies::Make(VideoSurface& picture, SurfaceFormat format) {
    AllocationRef copy = PoolFor(format, picture.GetStateFlagB()).Take();
    if (!copy) return {};
    copy.Surface()->EnsureAuxObject();  // with which the encode engine waits for graphics
    // The smaller of both sizes counts: of a 1920x1080 picture, a 1920x1088 surface gets 1080
    // rows.
    const Status status = CopyPicture(device_, *copy.Surface(), picture, std::min(width_, picture.GetWidth()),
                                      std::min(height_, picture.GetHeight()));
    return status == Status::Ok ? std::move(copy) : AllocationRef();
}

AllocationPool& InputCopies::PoolFor(SurfaceFormat format, bool isMarked) {
    for (const Pool& pool : pools_) {
        if (pool.format == format && pool.isMarked == isMarked) return *pool.surfaces;
    }
    const uint32_t mark = isMarked ? uint32_t{SurfaceRequest::kStateFlagB} : 0;
    const AllocationPool::Kind kind{
        .width = width_,
        .height = height_,
        .format = format,
        .request = {.heapType = HeapType::Visible,
                    .flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kSwizzle | mark,
                    .alignment = 1,
                    .extra = 256}};
    // Each pool lies behind a pointer, so references to it stay valid when the vector grows.
    pools_.push_back({format, isMarked, std::make_unique<AllocationPool>(device_, kind)});
    return *pools_.back().surfaces;
}

}  // namespace mmd
