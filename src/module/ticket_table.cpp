#include "module/ticket_table.h"

#include <bit>
#include <mutex>
#include <new>

namespace mmd {
namespace {

uint32_t IndexOf(Ticket ticket) { return static_cast<uint32_t>(ticket); }
uint32_t GenerationOf(Ticket ticket) { return static_cast<uint32_t>(static_cast<uint64_t>(ticket) >> 32); }

}  // namespace

TicketTable::~TicketTable() {
    for (const auto& block : blocks_) delete[] block.load();
}

/// Returns an entry, or null if its block doesn't exist yet. Block n begins at (2^n - 1) * `kFirstBlock`.
TicketTable::Place* TicketTable::PlaceAt(uint32_t index) const {
    const uint64_t shifted = uint64_t{index} + kFirstBlock;
    const size_t block = std::bit_width(shifted / kFirstBlock) - 1;
    Place* const places = block < kBlocks ? blocks_[block].load(std::memory_order_acquire) : nullptr;
    return places ? &places[shifted - (uint64_t{kFirstBlock} << block)] : nullptr;
}

/// Uses a free entry or, if there is none, the next one, for which a new block may be necessary.
Ticket TicketTable::Issue(HostedObject& object) {
    const std::scoped_lock lock(lock_);
    uint32_t index = firstFree_;
    if (index != kNoPlace) {
        firstFree_ = PlaceAt(index)->nextFree;
    } else {
        index = placeCount_;
        if (!PlaceAt(index)) {
            const size_t block = std::bit_width(index / kFirstBlock + 1) - 1;  // as in `PlaceAt`
            if (block >= kBlocks) throw std::bad_alloc();
            blocks_[block].store(new Place[size_t{kFirstBlock} << block], std::memory_order_release);
        }
        ++placeCount_;
    }
    Place& place = *PlaceAt(index);
    place.object.store(&object, std::memory_order_release);
    return Ticket{uint64_t{place.generation} << 32 | index};
}

/// Frees the ticket's entry. Its generation changes, so that the ticket finds nothing from now on.
void TicketTable::Withdraw(Ticket ticket) {
    const std::scoped_lock lock(lock_);
    Place& place = *PlaceAt(IndexOf(ticket));
    if (place.generation != GenerationOf(ticket)) return;
    place.object = nullptr;
    if (++place.generation == 0) place.generation = 1;  // never 0, so that no ticket is 0
    place.nextFree = firstFree_;
    firstFree_ = IndexOf(ticket);
}

/// Returns the ticket's object, if its entry has had no later one.
HostedObject* TicketTable::Find(Ticket ticket) const {
    const Place* const place = PlaceAt(IndexOf(ticket));
    if (!place) return nullptr;
    // Read the object first: if it's a later one, the generation has changed, too.
    HostedObject* const object = place->object.load(std::memory_order_acquire);
    return place->generation.load(std::memory_order_relaxed) == GenerationOf(ticket) ? object : nullptr;
}

}  // namespace mmd
