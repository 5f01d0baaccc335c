#include "frontend/d3d11/dxx_blit_module.h"

#include <algorithm>
#include <array>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"

namespace mmd {
namespace {

/// The rectangle in whole pixels. This host has no negative coordinates.
DxxBox BoxOf(const SurfaceRect& rect) {
    const HostRect whole = Truncated(rect);
    const auto positive = [](int32_t coordinate) { return static_cast<uint32_t>(std::max(coordinate, 0)); };
    return {.left = positive(whole.left),
            .top = positive(whole.top),
            .right = positive(whole.right),
            .bottom = positive(whole.bottom)};
}

/// A surface and its rectangle, as the host's record has them.
DxxBltRecord::Side SideOf(const VideoSurface& surface, const DxxBox& box) {
    const auto& own = static_cast<const DxxVideoSurface&>(surface);
    return {.allocation = own.ArrayAllocation(), .slice = own.SliceIndex(), .box = &box};
}

}  // namespace

void DxxBlitModule::EndContext() {
    if (context_ == 0) return;
    const DxxObjectRecord record{.handle = context_};
    device_.Callbacks().DestroyContext(device_.HostDevice(), &record);
    context_ = 0;
}

/// Has the host copy a rectangle, and scale or convert it if need be.
Status DxxBlitModule::HostBlt(VideoSurface& destination, VideoSurface& source,
                              const SurfaceRect& destinationRect, const SurfaceRect& sourceRect) {
    // The host doesn't refuse to copy protected pixels to an unprotected surface.
    if (source.IsProtected() && !destination.IsProtected()) return Status::Failed;
    const DxxBox to = BoxOf(destinationRect), from = BoxOf(sourceRect);
    const DxxBltRecord record{.destination = SideOf(destination, to), .source = SideOf(source, from)};
    const auto blit = device_.Callbacks().Blt;
    const bool isDone =
        blit && blit(device_.HostDevice(), &record, destination.GetTicket(), source.GetTicket()) == 0;
    return isDone ? Status::Ok : Status::Failed;
}

/// Has the host fill a rectangle, which it gets both in whole pixels and with its exact edges.
Status DxxBlitModule::HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    const auto& target = static_cast<const DxxVideoSurface&>(surface);
    const DxxBox box = BoxOf(rect);
    // `color` has 8 bits each of alpha, red, green and blue.
    const auto part = [color](uint32_t shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
    const DxxFillRecord record{.allocation = target.ArrayAllocation(),
                               .slice = target.SliceIndex(),
                               .box = &box,
                               .color = {part(16), part(8), part(0), part(24)}};
    const std::array edges{rect.left, rect.top, rect.right, rect.bottom};
    const auto fill = device_.Callbacks().ColorFill;
    const bool isDone = fill && fill(device_.HostDevice(), &record, surface.GetTicket(), &edges) == 0;
    return isDone ? Status::Ok : Status::Failed;
}

/// Makes the context for `HostBltEx` when the first copy comes. The host also gets the `copyData` that it has
/// prepared for that copy. Returns false if the host refuses.
bool DxxBlitModule::EnsureContext(const void* copyData) {
    if (context_ != 0) return true;
    // Only the host uses this context, and knows what these sizes are for.
    const DxxContextRequest request{.commandSize = 32768, .allocationCount = 20, .patchCount = 20};
    DxxCreatedObject created;
    if (device_.Callbacks().CreateContext(device_.HostDevice(), &request, &created, copyData) != 0)
        return false;
    context_ = created.handle;
    return context_ != 0;
}

/// The host gets back the data and the value that it has prepared for this copy. Only it understands them.
/// Its record calls the destination `first`, and the source `second`.
Status DxxBlitModule::HostBltEx(const PreparedBlit& blit) {
    const auto copy = device_.Callbacks().BltOnContext;
    if (!copy || !blit.destination || !blit.source || !EnsureContext(&blit.data)) return Status::Failed;
    const auto& blocks = blit.data.blocks;
    const DxxContextBltRecord record{
        .second = static_cast<const DxxVideoSurface*>(blit.source)->Allocation(),
        .first = static_cast<const DxxVideoSurface*>(blit.destination)->Allocation(),
        .data = {blocks[0].data(), blocks[1].data(), blocks[2].data()},
        .value = blit.thirdWord};
    return copy(device_.HostDevice(), context_, &record) == 0 ? Status::Ok : Status::Failed;
}

}  // namespace mmd
