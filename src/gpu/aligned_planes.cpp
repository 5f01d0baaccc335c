#include "gpu/aligned_planes.h"

#include <algorithm>
#include <iterator>

#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd {

/// The spare copies of a device, which later objects reuse. There may be several objects at a time, as the
/// owner of one may run programs that need copies of their own.
struct AlignedPlanes::Pool {
    std::list<Copy> spare;

    /// Puts a copy that fits the plane in front of `spare`, or returns false if there is no memory for one.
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
        // Nothing fits. Make a further copy or, once `kMost` are spare, replace the one that was unused for
        // longest. An entry without memory is left from a failed attempt, and is used first.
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

/// Returns the plane's copy, with rows `pitch` elements apart. The first call for a plane makes it.
const HwSurface* AlignedPlanes::CopyOf(const HwSurface& plane, uint32_t pitch, ImageAccess access) {
    auto copy = std::ranges::find(copies_, &plane, &Copy::original);
    if (copy == copies_.end()) {
        const auto pool = device_.Get<Pool>();
        if (!pool->Prepare(plane, pitch)) return nullptr;
        copies_.splice(copies_.end(), pool->spare, pool->spare.begin());
        copy = std::prev(copies_.end());
        Fill(*copy, plane, pitch);
    }
    copy->isWritten |= access == ImageAccess::Write;
    return &*copy->plane;
}

/// Makes `copy`, which has its memory already, a copy of the plane with rows `pitch` elements apart.
void AlignedPlanes::Fill(Copy& copy, const HwSurface& plane, uint32_t pitch) const {
    copy.original = &plane;
    copy.isWritten = false;
    const HwSurface& place = *copy.memory->MainPlane();
    HwSurface& moved = copy.plane.emplace(plane);
    moved.allocation = place.allocation;
    moved.gpuBase = place.gpuBase;
    moved.offset = place.offset;
    // From family 143 on, image descriptors have no pitch: the GPU takes the one that the host gave the
    // copy's memory. Copies with another pitch than the plane are for programs that read them as buffers.
    const bool isImage = pitch == plane.pitch;
    const bool hostSetsPitch = isImage && VariantOf(device_) >= GpuVariant::Gpu143a;
    moved.pitch = hostSetsPitch ? place.pitch / plane.bytesPerElement : pitch;
    moved.paddedHeight = plane.height;
    Move(plane, moved, /*byLine=*/false);  // also for writing, as programs may write only a part
}

/// Writes changed copies back to their planes, unless the host has lost commands since the beginning.
void AlignedPlanes::WriteBack() {
    for (const Copy& copy : copies_) {
        if (watch_.FailIfLost(Status::Ok) != Status::Ok) break;
        // Fields go back line by line: in between lie the other field's lines, which may have changed.
        if (copy.isWritten) Move(*copy.plane, *copy.original, copy.original->role != PlaneRole::Frame);
    }
    Release();
}

/// Returns the copies to the pool.
void AlignedPlanes::Release() {
    if (copies_.empty()) return;
    const auto pool = device_.Get<Pool>();
    pool->spare.splice(pool->spare.end(), copies_);
}

/// Copies a plane's rows: all at once, or in single lines if `byLine` is set or the pitches differ.
void AlignedPlanes::Move(const HwSurface& from, const HwSurface& to, bool byLine) const {
    constexpr uint32_t kMostParts = 60;  // each references two allocations, and a sequence 128 at most
    const auto pitchOf = [](const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R8); };
    const bool isWhole = !byLine && from.pitch == to.pitch;
    // Rows of a frame are copied with the padding after the picture, which programs may use. After the lines
    // of a field follow those of the other field.
    const bool isWide = !isWhole && from.role == PlaneRole::Frame;
    const uint32_t line = isWide ? std::min(pitchOf(from), pitchOf(to)) : from.GetWidthInFormat(HwFormat::R8);
    const uint32_t parts = isWhole ? 1 : from.height;
    const uint32_t bytes = isWhole ? (from.height - 1) * pitchOf(from) + line : line;
    for (uint32_t first = 0; first < parts; first += kMostParts) {
        const CommandScope scope(device_);
        scope->WriteIdleSync();
        for (uint64_t i = first; i < std::min(first + kMostParts, parts); ++i)
            scope->WriteCpDma({.destination = to.allocation,
                               .destinationAddress = to.GetGpuAddress() + i * pitchOf(to),
                               .source = from.allocation,
                               .sourceAddress = from.GetGpuAddress() + i * pitchOf(from),
                               .bytes = bytes});
        scope->WriteFullCacheSync();
    }
}

}  // namespace mmd
