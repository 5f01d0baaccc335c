#include "encode/framework/picture_copy.h"

#include <array>

#include "encode/framework/rgb_matrix.h"
#include "gpu/arrival_watch.h"
#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/protected_work.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Has graphics work on protected surfaces if one of the pictures is protected. At its end, also when the
/// copy fails, it lets the host move both surfaces out of GPU memory again.
class CopyWork {
public:
    CopyWork(GpuDevice& device, bool isProtected)
        : writer_(device.MainWriter()), protection_(device, isProtected) {}
    CopyWork(const CopyWork&) = delete;
    CopyWork& operator=(const CopyWork&) = delete;
    ~CopyWork() { writer_->Context().Evict(); }

private:
    const platform::Locked<PacketWriter> writer_;
    const ProtectedWork protection_;
};

/// Converts the part of an RGB picture to YUV and moves the chroma to its siting in the stream: `BlitSurface`
/// leaves it in the middle of its pixels.
Status Convert(VideoSurface& copy, VideoSurface& picture, const SurfaceRect& part,
               const StreamColors& colors) {
    const CscMatrix matrix(colors.fromRgb);
    const Status status = BlitSurface(copy, picture, part, part, {.matrix = &matrix});
    if (status != Status::Ok) return status;
    const TextureSize shown{static_cast<uint32_t>(part.right), static_cast<uint32_t>(part.bottom)};
    return copy.Device().Get<ChromaResampler>()->Place(copy, shown, colors.siting);
}

}  // namespace

/// Copies a picture's upper left part for an encoder, and makes sure that the GPU has got the commands.
Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const StreamColors* colors) {
    const auto writer = device.MainWriter();
    const std::array used{&copy, &picture};
    if (const Status status = writer->Context().MakeResident(used, &picture); status != Status::Ok)
        return status;
    const SurfaceRect part{0, 0, static_cast<float>(width), static_cast<float>(height)};
    const CopyWork work(device, picture.IsProtected() || copy.IsProtected());
    // Both find out about commands that the host has dropped. Then the copy would show an older picture.
    const CommandLossWatch watch;
    const ArrivalWatch arrivals(device);
    const Status status = colors ? Convert(copy, picture, part, *colors)
                                 : device.GetBlitModule().Blit(copy, picture, part, part);
    writer->SubmitCommitted();  // before the encoder reads the copy
    SubmitPendingWork(device);  // once more, in case the host has deferred the commands
    return arrivals.HasAllArrived() ? watch.FailIfLost(status) : Status::Failed;
}

}  // namespace mmd
