/*
 * Keeps, for each graphics context, a record of what its overlay and underlay show, and reports
 * calls that don't fit that record. `Show` hands out a number that `Move`, `Flip` and `Hide` must
 * present again, while `OnNotice` switches the underlay on and off. GPU progress arrives in two
 * steps: `OnDone` picks the flips out of a submission's references, and the function it returns
 * later writes them to the planes.
 */
#include "simulator/host/displays.h"

namespace sim {

Displays::Plane Displays::Get(HostHandle stream, size_t plane) {
    const std::scoped_lock lock(lock_);
    // An unknown stream gets two empty planes here, so the result then has overlay number 0. A
    // plane index above 1 throws.
    return planes_[stream].at(plane);
}

Displays::Plane* Displays::FindShown(HostHandle stream, uint32_t overlay) {
    Plane& plane = planes_[stream][kOverlay];
    // A hidden plane has number 0, so without the first test a request for overlay 0 would match
    // it.
    if (plane.overlay != 0 && plane.overlay == overlay) return &plane;
    journal_.Misuse("no overlay " + std::to_string(overlay) + " is shown");
    return nullptr;
}

bool Displays::Show(HostHandle stream, uint32_t source, HostHandle allocation, const mmd::HostRect& where,
                    const mmd::OverlayDescription& description, uint32_t& overlay) {
    const std::scoped_lock lock(lock_);
    Plane& plane = planes_[stream][kOverlay];
    if (plane.overlay != 0) {
        journal_.Misuse("a second overlay on one device");
        return false;
    }
    // Counting up first makes the first number 1, since 0 marks an empty plane. Underlays draw
    // from the same counter.
    overlay = ++lastOverlay_;
    // `flipsDone` is carried over because the GPU may reach a flip before the overlay is shown: if
    // flip 5 is done by then, the new plane starts with 5.
    plane = {.overlay = overlay,
             .source = source,
             .allocation = allocation,
             .where = where,
             .description = description,
             .flipsDone = plane.flipsDone};
    return true;
}

bool Displays::Move(HostHandle stream, uint32_t overlay, HostHandle allocation, const mmd::HostRect& where,
                    const mmd::OverlayDescription& description) {
    const std::scoped_lock lock(lock_);
    Plane* const plane = FindShown(stream, overlay);
    if (!plane) return false;
    plane->allocation = allocation;
    plane->where = where;
    plane->description = description;
    return true;
}

bool Displays::Flip(HostHandle stream, uint32_t overlay, HostHandle allocation,
                    const mmd::OverlayDescription& description) {
    const std::scoped_lock lock(lock_);
    Plane* const plane = FindShown(stream, overlay);
    if (!plane) return false;
    plane->allocation = allocation;
    plane->description = description;
    return true;
}

bool Displays::Hide(HostHandle stream, uint32_t overlay) {
    const std::scoped_lock lock(lock_);
    Plane* const plane = FindShown(stream, overlay);
    if (!plane) return false;
    *plane = {};
    return true;
}

void Displays::OnNotice(HostHandle stream, const mmd::OverlayNotice& notice) {
    const std::scoped_lock lock(lock_);
    Plane& plane = planes_[stream][kUnderlay];
    if (notice.state == notice.kUnderlayOff) plane = {};
    // Switching off ends here too, with the plane already cleared.
    if (notice.state != notice.kUnderlayOn) return;
    if (plane.overlay != 0) return journal_.Misuse("a second underlay on one device");
    // The allocation stays 0 until the GPU has reached the first underlay flip.
    plane = {.overlay = ++lastOverlay_,
             .where = {0, 0, static_cast<int32_t>(notice.width), static_cast<int32_t>(notice.height)},
             .description = {.width = notice.width, .height = notice.height, .pitch = notice.pitch}};
}

std::function<void()> Displays::OnDone(HostHandle stream, std::span<const Relocation> references,
                                       std::span<const HostHandle> allocations) {
    constexpr uint32_t kFlip = 70, kHostFlip = 74, kUnderlayFlip = 75;  // kinds of references
    struct Reached {
        uint32_t flips = 0;
        HostHandle allocation = 0;
    };
    // Later references replace earlier ones, so of flips 3 and 4 in one submission only 4 is kept.
    Reached overlay, underlay;
    for (size_t i = 0; i < references.size(); ++i) {
        const AddressHalf& flip = references[i].low;
        if (flip.kind == kFlip || flip.kind == kHostFlip) overlay = {flip.value, allocations[i]};
        if (flip.kind == kUnderlayFlip) underlay = {flip.value, allocations[i]};
    }
    if (overlay.flips == 0 && underlay.flips == 0) return {};
    // The flips are captured by value, as the spans may be gone when this runs. The `Displays`
    // object must still exist then.
    return [this, stream, overlay, underlay] {
        const std::scoped_lock lock(lock_);
        auto& planes = planes_[stream];
        if (overlay.flips != 0) planes[kOverlay].flipsDone = overlay.flips;
        // An underlay may be switched off before its flip is reached; the late flip must not fill
        // the cleared plane.
        if (underlay.flips == 0 || planes[kUnderlay].overlay == 0) return;
        planes[kUnderlay].flipsDone = underlay.flips;
        planes[kUnderlay].allocation = underlay.allocation;
    };
}

void Displays::OnFreed(HostHandle allocation) {
    const std::scoped_lock lock(lock_);
    for (const auto& [stream, planes] : planes_) {
        for (const Plane& plane : planes) {
            if (plane.overlay != 0 && plane.allocation == allocation)
                journal_.Misuse(Describe(allocation) + " is freed while a display shows it");
        }
    }
}

std::vector<std::string> Displays::Leftovers() {
    const std::scoped_lock lock(lock_);
    std::vector<std::string> leftovers;
    for (const auto& [stream, planes] : planes_) {
        for (const Plane& plane : planes) {
            if (plane.overlay != 0)
                leftovers.push_back("left behind: overlay " + std::to_string(plane.overlay));
        }
    }
    return leftovers;
}

}  // namespace sim
