#include "encode/packets/input_copies.h"

#include <algorithm>
#include <array>

#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// Graphics has its turn with both surfaces while this lives, however the copy ends.
class CopyWork {
public:
    CopyWork(GpuJobContext& context, VideoSurface& copy, VideoSurface& picture)
        : context_(context), copy_(copy), picture_(picture) {
        context_.SetWorksOnMarked(picture_.GetStateFlagB());
        context_.ReleaseSecondSync(picture_);
        context_.ReleaseFirstSync(copy_);
    }
    CopyWork(const CopyWork&) = delete;
    CopyWork& operator=(const CopyWork&) = delete;
    ~CopyWork() {
        context_.AcquireSecondSync(copy_);
        context_.AcquireFirstSync(picture_);
        context_.SetWorksOnMarked(false);
        context_.Evict();
    }

private:
    GpuJobContext& context_;
    VideoSurface& copy_;
    VideoSurface& picture_;
};

}  // namespace

AllocationRef InputCopies::Make(VideoSurface& picture, SurfaceFormat format) {
    AllocationRef copy = PoolFor(format, picture.GetStateFlagB()).Take();
    if (!copy) return {};
    const SurfaceRect whole{0, 0, static_cast<float>(std::min(width_, picture.GetWidth())),
                            static_cast<float>(std::min(height_, picture.GetHeight()))};
    GpuJobContext& context = device_.MainWriter()->Context();
    const std::array used{copy.Surface(), &picture};
    if (context.MakeResident(used, &picture) != Status::Ok) return {};
    Status status = Status::Failed;
    {
        const CopyWork work(context, *copy.Surface(), picture);
        const SequenceWatch watch(device_);
        const Status blitted = device_.GetBlitModule().Blit(*copy.Surface(), picture, whole, whole);
        device_.MainWriter()->SubmitAndTime();  // before the encoder reads it
        status = watch.Judge(blitted);
    }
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
    pools_.push_back({format, isMarked, std::make_unique<AllocationPool>(device_, kind)});
    return *pools_.back().surfaces;
}

}  // namespace mmd
