#include "videoproc/features/enhance/whole_words.h"

#include "services/bytes.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {

Status ExtendPicture(const HwSurface& plane, uint32_t width, uint32_t height) {
    if (width == 0 || height == 0) return Status::Ok;
    const auto right = static_cast<float>(width), bottom = static_cast<float>(height);
    const auto end = static_cast<float>(plane.width), last = static_cast<float>(plane.height);
    Status status = Status::Ok;
    if (width < plane.width)
        status = ScalePlane(plane, plane, {right, 0, end, bottom}, {right - 1, 0, right, bottom});
    if (height < plane.height && status == Status::Ok)
        status = ScalePlane(plane, plane, {0, bottom, end, last}, {0, bottom - 1, end, bottom});
    return status;
}

Status FillWords(MmdDeviceBase& device, OwnedSurface& filled, const HwSurface*& luma) {
    const auto width = static_cast<uint32_t>(AlignUp(luma->width, sizeof(uint32_t)));
    if (width == luma->width) return Status::Ok;
    Status status = KeepSurface(device, filled, width, luma->height, SurfaceFormat::X8);
    if (status != Status::Ok) return status;
    const HwSurface& whole = *filled->MainPlane();
    const SurfaceRect all{0, 0, static_cast<float>(luma->width), static_cast<float>(luma->height)};
    status = ScalePlane(whole, *luma, all, all);
    if (status == Status::Ok) status = ExtendPicture(whole, luma->width, luma->height);
    luma = &whole;
    return status;
}

}  // namespace mmd
