#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "mmd/overlay_records.h"
#include "simulator/gpu/submission.h"
#include "simulator/host/handles.h"
#include "simulator/host/journal.h"

namespace sim {

/// What the displays show beside the desktop. Each device has two planes: an overlay above the desktop, and
/// an underlay below it. A device is identified by its graphics context, `stream`.
class Displays {
public:
    static constexpr size_t kOverlay = 0, kUnderlay = 1;

    /// A plane that shows the region `where` of an allocation's picture, at the same position of the display.
    struct Plane {
        uint32_t overlay = 0;  ///< the host's number for the overlay; 0: nothing is shown
        uint32_t source = 0;   ///< number of the display
        HostHandle allocation = 0;
        mmd::HostRect where;
        mmd::OverlayDescription description;
        uint32_t flipsDone = 0;  ///< number of the last flip that the GPU has reached
    };

    explicit Displays(Journal& journal) : journal_(journal) {}

    Plane Get(HostHandle stream, size_t plane = kOverlay);

    // Called by the host's callbacks and by the driver's escapes. They return false, and report a misuse, if
    // the overlay isn't shown, or if `Show` finds another one.
    bool Show(HostHandle stream, uint32_t source, HostHandle allocation, const mmd::HostRect& where,
              const mmd::OverlayDescription& description, uint32_t& overlay);
    bool Move(HostHandle stream, uint32_t overlay, HostHandle allocation, const mmd::HostRect& where,
              const mmd::OverlayDescription& description);
    bool Flip(HostHandle stream, uint32_t overlay, HostHandle allocation,
              const mmd::OverlayDescription& description);
    bool Hide(HostHandle stream, uint32_t overlay);

    /// The library switches the underlay on or off. The driver itself shows it, from the first flip on.
    void OnNotice(HostHandle stream, const mmd::OverlayNotice& notice);

    /// Returns a function to call when the GPU has run a submission: it updates the planes whose flips are
    /// among the submission's references. Empty if there are none. `allocations` has the allocation of each
    /// reference.
    std::function<void()> OnDone(HostHandle stream, std::span<const Relocation> references,
                                 std::span<const HostHandle> allocations);
    /// Reports a misuse if a display still shows the allocation.
    void OnFreed(HostHandle allocation);

    /// Describes all planes that still show something, for reports of leaks.
    std::vector<std::string> Leftovers();

private:
    /// With lock_ held.
    Plane* FindShown(HostHandle stream, uint32_t overlay);

    Journal& journal_;
    std::mutex lock_;  ///< guards everything below
    std::map<HostHandle, std::array<Plane, 2>> planes_;
    uint32_t lastOverlay_ = 0;
};

}  // namespace sim
