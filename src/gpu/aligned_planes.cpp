#include "gpu/aligned_planes.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd {

/// Where the copies of a piece of work lie, in their order. Later work uses the same memory.
struct AlignedPlanes::Memory {
    std::vector<OwnedSurface> surfaces;
    std::list<Copy> spare;  ///< entries for later work

    /// Null when there is none.
    const HwSurface* PlaneFor(const HwSurface& plane, size_t index) {
        const VideoSurface& owner = plane.owner->Surface();
        const uint32_t bytes = plane.GetPitchInFormat(HwFormat::R8);
        if (index >= surfaces.size()) surfaces.resize(index + 1);
        OwnedSurface& surface = surfaces[index];
        const bool isKept = surface && surface->GetWidth() == bytes && surface->GetHeight() == plane.height &&
                            surface->IsProtected() == owner.IsProtected();
        if (isKept) return surface->MainPlane();
        const Status status = CreateSurface(owner.Device(), surface, bytes, plane.height, SurfaceFormat::X8,
                                            PictureRequest(owner.IsProtected()));
        return status == Status::Ok ? surface->MainPlane() : nullptr;
    }
};

bool AlignedPlanes::IsAligned(const HwSurface& plane) {
    constexpr uint32_t kAlignment = 256;
    return plane.GetGpuAddress() % kAlignment == 0;
}

const HwSurface* AlignedPlanes::Take(const HwSurface& plane, ImageAccess access) {
    if (IsAligned(plane)) return &plane;
    auto copy = std::ranges::find(copies_, &plane, &Copy::original);
    if (copy == copies_.end()) {
        Memory& memory = device_.Get<Memory>();
        const HwSurface* const place = memory.PlaneFor(plane, copies_.size());
        if (!place) return nullptr;
        if (memory.spare.empty()) memory.spare.emplace_back();
        copies_.splice(copies_.end(), memory.spare, memory.spare.begin());
        copy = std::prev(copies_.end());
        copy->original = &plane;
        copy->isWritten = false;
        HwSurface& moved = copy->plane.emplace(plane);
        moved.allocation = place->allocation;
        moved.gpuBase = place->gpuBase;
        moved.offset = place->offset;
        // Newer GPUs take an image's pitch from its memory.
        if (VariantOf(device_) >= GpuVariant::Gpu143a) moved.pitch = place->pitch / plane.bytesPerElement;
        Move(plane, moved, false);
    }
    copy->isWritten |= access == ImageAccess::Write;
    return &*copy->plane;
}

void AlignedPlanes::GiveBack() {
    if (copies_.empty()) return;
    for (const auto& [original, plane, isWritten] : copies_) {
        if (watch_.Judge(Status::Ok) != Status::Ok) break;
        // The other lines may be new as well.
        if (isWritten) Move(*plane, *original, original->role != PlaneRole::Frame);
    }
    auto& spare = device_.Get<Memory>().spare;
    spare.splice(spare.end(), copies_);
}

void AlignedPlanes::Move(const HwSurface& from, const HwSurface& to, bool byLine) const {
    constexpr uint32_t kMostPieces = 60;  // a sequence names only so many addresses
    const auto pitchOf = [](const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R8); };
    const uint32_t line = from.GetWidthInFormat(HwFormat::R8);
    const bool isWhole = !byLine && from.pitch == to.pitch;
    const uint32_t pieces = isWhole ? 1 : from.height;
    const uint32_t bytes = isWhole ? (from.height - 1) * pitchOf(from) + line : line;
    for (uint32_t first = 0; first < pieces; first += kMostPieces) {
        const CommandScope scope(device_);
        PacketWriter& writer = *device_.MainWriter();
        writer.WriteIdleSync();
        for (uint64_t i = first; i < std::min(first + kMostPieces, pieces); ++i)
            writer.WriteCpDma({.destination = to.allocation,
                               .destinationAddress = to.GetGpuAddress() + i * pitchOf(to),
                               .source = from.allocation,
                               .sourceAddress = from.GetGpuAddress() + i * pitchOf(from),
                               .bytes = bytes});
        writer.WriteFullCacheSync();
    }
}

}  // namespace mmd
