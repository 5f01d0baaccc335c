#include "simulator/host/displays.h"

namespace sim {

Displays::Plane Displays::Get(HostHandle stream, size_t plane) {
    const std::scoped_lock lock(lock_);
    return planes_[stream].at(plane);
}

Displays::Plane* Displays::FindShown(HostHandle stream, uint32_t overlay) {
    Plane& plane = planes_[stream][kOverlay];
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
    overlay = ++lastOverlay_;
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

std::function<void()> Displays::OnDone(HostHandle stream, std::span<const Relocation> references) {
    constexpr uint32_t kFlip = 70, kHostFlip = 74, kUnderlayFlip = 75;
    std::array<uint32_t, 2> reached{};
    for (const Relocation& reference : references) {
        const uint32_t kind = reference.low.kind;
        if (kind == kFlip || kind == kHostFlip) reached[kOverlay] = reference.low.value;
        if (kind == kUnderlayFlip) reached[kUnderlay] = reference.low.value;
    }
    if (reached == std::array<uint32_t, 2>{}) return {};
    return [this, stream, reached] {
        const std::scoped_lock lock(lock_);
        for (size_t i = 0; i < reached.size(); ++i) {
            if (reached[i] != 0) planes_[stream][i].flipsDone = reached[i];
        }
    };
}

void Displays::OnFreed(HostHandle allocation) {
    const std::scoped_lock lock(lock_);
    for (const auto& [stream, planes] : planes_) {
        if (planes[kOverlay].overlay != 0 && planes[kOverlay].allocation == allocation)
            journal_.Misuse(Describe(allocation) + " is freed while a display shows it");
    }
}

std::vector<std::string> Displays::Leftovers() {
    const std::scoped_lock lock(lock_);
    std::vector<std::string> leftovers;
    for (const auto& [stream, planes] : planes_) {
        const uint32_t overlay = planes[kOverlay].overlay;
        if (overlay != 0) leftovers.push_back("left behind: overlay " + std::to_string(overlay));
    }
    return leftovers;
}

}  // namespace sim
