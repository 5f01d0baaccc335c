#include "gpu/aligned_planes.h"

#include <algorithm>
#include <iterator>

#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd {

/// What waits for later work. Who needs copies may meanwhile run programs that need some, too.
struct AlignedPlanes::Memory {
    std::list<Copy> spare;

    /// The first one has memory for the plane, unless there is none.
    bool Prepare(const HwSurface& plane, uint32_t pitch) {
        const VideoSurface& owner = plane.owner->Surface();
        const uint32_t bytes = pitch * plane.bytesPerElement;
        const bool isProtected = CommandWriter::ThreadWorksOnProtected() || owner.IsProtected();
        const auto kept = std::ranges::find_if(spare, [&](const Copy& copy) {
            return copy.memory && copy.memory->GetWidth() == bytes &&
                   copy.memory->GetHeight() == plane.height && copy.memory->IsProtected() == isProtected;
        });
        if (kept != spare.end()) {
            spare.splice(spare.begin(), spare, kept);
            return true;
        }
        // Planes of several sizes take turns. The one that has waited longest comes first.
        constexpr size_t kMost = 8;
        if (spare.empty() || (spare.front().memory && spare.size() < kMost)) spare.emplace_front();
        return CreateSurface(owner.Device(), spare.front().memory, bytes, plane.height, SurfaceFormat::X8,
                             PictureRequest(isProtected)) == Status::Ok;
    }
};

bool AlignedPlanes::IsAligned(const HwSurface& plane) {
    constexpr uint32_t kAlignment = 256;
    return plane.GetGpuAddress() % kAlignment == 0;
}

const HwSurface* AlignedPlanes::Take(const HwSurface& plane, ImageAccess access) {
    return IsAligned(plane) ? &plane : CopyOf(plane, plane.pitch, access);
}

const HwSurface* AlignedPlanes::TakeWithPitch(const HwSurface& plane, uint32_t pitch, ImageAccess access) {
    return plane.pitch == pitch ? &plane : CopyOf(plane, pitch, access);
}

const HwSurface* AlignedPlanes::CopyOf(const HwSurface& plane, uint32_t pitch, ImageAccess access) {
    auto copy = std::ranges::find(copies_, &plane, &Copy::original);
    if (copy == copies_.end()) {
        const auto memory = device_.Get<Memory>();
        if (!memory->Prepare(plane, pitch)) return nullptr;
        copies_.splice(copies_.end(), memory->spare, memory->spare.begin());
        copy = std::prev(copies_.end());
        copy->original = &plane;
        copy->isWritten = false;
        const HwSurface& place = *copy->memory->MainPlane();
        HwSurface& moved = copy->plane.emplace(plane);
        moved.allocation = place.allocation;
        moved.gpuBase = place.gpuBase;
        moved.offset = place.offset;
        // Newer GPUs take an image's pitch from its memory.
        const bool isOfMemory = pitch == plane.pitch && VariantOf(device_) >= GpuVariant::Gpu143a;
        moved.pitch = isOfMemory ? place.pitch / plane.bytesPerElement : pitch;
        moved.paddedHeight = plane.height;
        Move(plane, moved, false);
    }
    copy->isWritten |= access == ImageAccess::Write;
    return &*copy->plane;
}

void AlignedPlanes::GiveBack() {
    for (const Copy& copy : copies_) {
        if (watch_.Judge(Status::Ok) != Status::Ok) break;
        // The other lines may be new as well.
        if (copy.isWritten) Move(*copy.plane, *copy.original, copy.original->role != PlaneRole::Frame);
    }
    Release();
}

void AlignedPlanes::Release() {
    if (copies_.empty()) return;
    const auto memory = device_.Get<Memory>();
    memory->spare.splice(memory->spare.end(), copies_);
}

void AlignedPlanes::Move(const HwSurface& from, const HwSurface& to, bool byLine) const {
    constexpr uint32_t kMostPieces = 60;  // a sequence names only so many addresses
    const auto pitchOf = [](const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R8); };
    const bool isWhole = !byLine && from.pitch == to.pitch;
    // Memory may hold more beside the picture. Beside the lines of a field lie others.
    const bool isWide = !isWhole && from.role == PlaneRole::Frame;
    const uint32_t line = isWide ? std::min(pitchOf(from), pitchOf(to)) : from.GetWidthInFormat(HwFormat::R8);
    const uint32_t pieces = isWhole ? 1 : from.height;
    const uint32_t bytes = isWhole ? (from.height - 1) * pitchOf(from) + line : line;
    for (uint32_t first = 0; first < pieces; first += kMostPieces) {
        const CommandScope scope(device_);
        scope->WriteIdleSync();
        for (uint64_t i = first; i < std::min(first + kMostPieces, pieces); ++i)
            scope->WriteCpDma({.destination = to.allocation,
                               .destinationAddress = to.GetGpuAddress() + i * pitchOf(to),
                               .source = from.allocation,
                               .sourceAddress = from.GetGpuAddress() + i * pitchOf(from),
                               .bytes = bytes});
        scope->WriteFullCacheSync();
    }
}

}  // namespace mmd
