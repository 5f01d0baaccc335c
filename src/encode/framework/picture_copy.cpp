#include "encode/framework/picture_copy.h"

#include <array>

#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/protected_work.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Graphics works with both surfaces while this lives, however the copy ends.
class CopyWork {
public:
    CopyWork(GpuDevice& device, bool isProtected)
        : context_(device.MainWriter()->Context()), protection_(device, isProtected) {}
    CopyWork(const CopyWork&) = delete;
    CopyWork& operator=(const CopyWork&) = delete;
    ~CopyWork() { context_.Evict(); }

private:
    GpuJobContext& context_;
    const ProtectedWork protection_;
};

}  // namespace

Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const CscMatrix* fromRgb) {
    GpuJobContext& context = device.MainWriter()->Context();
    const std::array used{&copy, &picture};
    if (const Status status = context.MakeResident(used, &picture); status != Status::Ok) return status;
    const SurfaceRect part{0, 0, static_cast<float>(width), static_cast<float>(height)};
    const CopyWork work(device, picture.IsProtected() || copy.IsProtected());
    const SequenceWatch watch(device);
    const Status status = fromRgb ? BlitSurface(copy, picture, part, part, {.matrix = fromRgb})
                                  : device.GetBlitModule().Blit(copy, picture, part, part);
    device.MainWriter()->SubmitAndTime();  // before the encoder reads it
    return watch.Judge(status);
}

}  // namespace mmd
