#include "videoproc/features/enhance/whole_words.h"

#include "services/bytes.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {

Status FillWords(MmdDeviceBase& device, OwnedSurface& filled, const HwSurface*& luma) {
    const auto width = static_cast<uint32_t>(AlignUp(luma->width, sizeof(uint32_t)));
    if (width == luma->width) return Status::Ok;
    Status status = KeepSurface(device, filled, width, luma->height, SurfaceFormat::X8);
    if (status != Status::Ok) return status;
    const HwSurface& whole = *filled->MainPlane();
    const auto end = static_cast<float>(luma->width), lines = static_cast<float>(luma->height);
    const SurfaceRect all{0, 0, end, lines}, last{end - 1, 0, end, lines};
    status = ScalePlane(whole, *luma, all, all);
    if (status == Status::Ok)
        status = ScalePlane(whole, *luma, {end, 0, static_cast<float>(width), lines}, last);
    luma = &whole;
    return status;
}

}  // namespace mmd
