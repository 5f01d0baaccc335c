#include "videoproc/scaling/packed_fields.h"

#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

/// Converts the field in a picture of its own: programs for whole frames would mix the chroma of both fields.
Status PackedFields::Pack(VideoSurface& packed, VideoSurface& planes, PlaneRole field) {
    SurfaceView *const from = planes.GetPlane(field), *const to = packed.GetPlane(field);
    const HwSurface* const lines = to ? to->GetPlaneResource(0) : nullptr;
    if (!from || !lines) return Status::Failed;
    const uint32_t width = packed.GetWidth(), height = packed.GetHeight() / 2;
    const bool isProtected = NeedsProtection(packed, planes);
    Status status = EnsureSurface(planes_, planes, width, height, SurfaceFormat::NV12, isProtected);
    if (status == Status::Ok)
        status = EnsureSurface(device_, packed_, width, height, SurfaceFormat::YUY2, isProtected);
    if (status != Status::Ok) return status;
    const SurfaceRect all = WholeRect(*planes_);
    status = ScalePlanes(*planes_->GetPlane(PlaneRole::Frame), *from, all, all);
    if (status == Status::Ok) status = BlitSurface(*packed_, *planes_);
    return status == Status::Ok ? ScalePlane(*lines, *packed_->MainPlane(), WholeRect(*lines),
                                             WholeRect(*packed_->MainPlane()))
                                : status;
}

Status PackedFields::Pack(VideoSurface& packed, VideoSurface& planes) {
    Status status = Status::Ok;
    // Convert the frame first, as fields may not cover it: of an odd number of luma or chroma lines, neither
    // has the last.
    if (packed.GetHeight() % 4 != 0)
        status = BlitSurface(packed, planes, WholeRect(packed), WholeRect(packed));
    for (const PlaneRole field : {PlaneRole::TopField, PlaneRole::BottomField})
        if (status == Status::Ok) status = Pack(packed, planes, field);
    return status;
}

Status PackedFields::Copy(VideoSurface*& picture) {
    Status status = EnsureSurface(device_, copy_, *picture, SurfaceFormat::YUY2);
    if (status == Status::Ok) status = Pack(*copy_, *picture);
    if (status == Status::Ok) picture = copy_.get();
    return status;
}

}  // namespace mmd
