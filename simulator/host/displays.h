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

/// The planes that the displays show beside the desktop. Each device has two, known by its graphics stream.
class Displays {
public:
    static constexpr size_t kOverlay = 0, kUnderlay = 1;

    /// What a plane shows: the part `where` of an allocation's picture, at the same place of the display.
    struct Plane {
        uint32_t overlay = 0;  ///< the host's name for what it shows; 0: nothing
        uint32_t source = 0;
        HostHandle allocation = 0;
        mmd::HostRect where;
        mmd::OverlayDescription description;
        uint32_t flipsDone = 0;  ///< as far as the GPU has come in the stream
    };

    explicit Displays(Journal& journal) : journal_(journal) {}

    Plane Get(HostHandle stream, size_t plane = kOverlay);

    // For the host's callbacks and the driver's escapes. False, and a misuse, where nothing is shown.
    bool Show(HostHandle stream, uint32_t source, HostHandle allocation, const mmd::HostRect& where,
              const mmd::OverlayDescription& description, uint32_t& overlay);
    bool Move(HostHandle stream, uint32_t overlay, HostHandle allocation, const mmd::HostRect& where,
              const mmd::OverlayDescription& description);
    bool Flip(HostHandle stream, uint32_t overlay, HostHandle allocation,
              const mmd::OverlayDescription& description);
    bool Hide(HostHandle stream, uint32_t overlay);

    /// The driver shows the underlay by itself, from the first flip on.
    void OnNotice(HostHandle stream, const mmd::OverlayNotice& notice);

    /// What the planes learn once the GPU has run a submission with these references, each to one of the
    /// allocations. Empty for most.
    std::function<void()> OnDone(HostHandle stream, std::span<const Relocation> references,
                                 std::span<const HostHandle> allocations);
    /// It is a misuse while a display shows it.
    void OnFreed(HostHandle allocation);

    /// Names what is still shown.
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
