#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd {

class HostedObject;

/// Tells which object a ticket stands for. A ticket is the number of a place and of the objects that the
/// place has had, so one that outlived its object never finds another. Any thread may use the table; finding
/// takes no lock.
class TicketTable {
public:
    TicketTable() = default;
    ~TicketTable();
    TicketTable(const TicketTable&) = delete;
    TicketTable& operator=(const TicketTable&) = delete;

    Ticket Issue(HostedObject& object);
    /// The ticket stands for nothing from now on.
    void Withdraw(Ticket ticket);
    /// Null for withdrawn tickets and for words that never were one.
    HostedObject* Find(Ticket ticket) const;

private:
    struct Place {
        std::atomic<uint32_t> generation = 1;  ///< never 0, so that no ticket is 0
        uint32_t nextFree = 0;
        std::atomic<HostedObject*> object = nullptr;
    };
    /// Each block has twice as many places as the one before, and none ever moves.
    static constexpr uint32_t kFirstBlock = 256;
    static constexpr size_t kBlocks = 20;

    Place* PlaceAt(uint32_t index) const;

    std::array<std::atomic<Place*>, kBlocks> blocks_{};
    platform::Mutex lock_;  ///< guards what follows
    uint32_t places_ = 0;   ///< used so far
    uint32_t firstFree_ = kNoPlace;
    static constexpr uint32_t kNoPlace = UINT32_MAX;
};

}  // namespace mmd
