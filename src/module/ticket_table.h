#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd {

class HostedObject;

/// Finds objects by their tickets. A ticket contains the index of an entry, and how many objects the entry
/// has had. So a ticket never finds another object once its own was destroyed. Any thread may use the table,
/// and finding an object takes no lock.
class TicketTable {
public:
    TicketTable() = default;
    ~TicketTable();
    TicketTable(const TicketTable&) = delete;
    TicketTable& operator=(const TicketTable&) = delete;

    /// Returns a new ticket for an object.
    Ticket Issue(HostedObject& object);
    /// From now on, the ticket finds nothing.
    void Withdraw(Ticket ticket);
    /// Returns null for tickets of destroyed objects, and for any other number.
    HostedObject* Find(Ticket ticket) const;

private:
    struct Place {
        /// How many objects it has had; never 0, so that no ticket is 0.
        std::atomic<uint32_t> generation = 1;
        uint32_t nextFree = 0;  ///< index of the next free entry, if this one is free
        std::atomic<HostedObject*> object = nullptr;
    };
    /// Entries are in blocks that never move. Each block is twice as large as the one before.
    static constexpr uint32_t kFirstBlock = 256;
    static constexpr size_t kBlocks = 20;

    Place* PlaceAt(uint32_t index) const;

    std::array<std::atomic<Place*>, kBlocks> blocks_{};
    platform::Mutex lock_;           ///< guards what follows
    uint32_t placeCount_ = 0;        ///< how many entries were ever used
    uint32_t firstFree_ = kNoPlace;  ///< index of a free entry; the others follow through `nextFree`
    static constexpr uint32_t kNoPlace = UINT32_MAX;
};

}  // namespace mmd
