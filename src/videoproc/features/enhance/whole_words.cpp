#include "videoproc/features/enhance/whole_words.h"

#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
Status ExtendPicture(const HwSurface& plane, uint32_t width, uint32_t height) {
    if (width == 0 || height == 0) return Status::Ok;
    return ExtendPart(plane, {0, 0, static_cast<float>(width), static_cast<float>(height)});
}

/// Replaces `luma` by a copy whose width is a multiple of four, with repeated edges, if it needs one.
Status FillWords(GpuDevice& device, OwnedSurface& filled, const HwSurface*& luma,
                 const std::optional<SurfaceRect>& part) {
    const auto width = static_cast<uint32_t>(AlignUp(luma->width, sizeof(uint32_t)));
    if (width == luma->width && !part) return Status::Ok;
    Status status =
        EnsureSurface(device, filled, width, luma->height, SurfaceFormat::X8, luma->IsProtected());
    if (status != Status::Ok) return status;
    const HwSurface& whole = *filled->MainPlane();
    const SurfaceRect shown = part.value_or(WholeRect(*luma));
    status = ScalePlane(whole, *luma, shown, shown);
    if (status == Status::Ok) status = ExtendPart(whole, shown);
    luma = &whole;
    return status;
}

/// Returns how many rows programs have to read. A `part` that only leaves out rows below becomes empty.
uint32_t RowsToRead(const HwSurface& luma, std::optional<SurfaceRect>& part) {
    if (!part || part->left != 0 || part->top != 0 || part->right != static_cast<float>(luma.width))
        return luma.height;
    const auto rows = static_cast<uint32_t>(part->bottom);
    part.reset();
    return rows;
}

}  // namespace mmd
