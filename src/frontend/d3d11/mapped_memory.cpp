/*
 * Obtains GPU memory from the host through its callbacks in three steps: take the pieces, take the
 * address range, map one to the other. Each handle granted goes into one list, which failure and
 * destruction both release through `Free`.
 */
#include "frontend/d3d11/mapped_memory.h"

#include <algorithm>

#include "frontend/d3d11/dxx_device.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {

MappedMemory::~MappedMemory() { Free(); }

void MappedMemory::Free() {
    for (const HostHandle allocation : allocations_) {
        const DxxMemoryRelease release{.allocation = allocation};
        device_.Callbacks().FreeMemory(device_.HostDevice(), &release);
    }
    allocations_.clear();
    // The range's handle was last in the list, so it is already released here.
    range_ = {};
}

/// Allocates the pieces, and then the range of GPU addresses to which they are mapped.
Status MappedMemory::Allocate(uint64_t bytes, const DxxPlacement& placement) {
    const uint64_t pieces = std::max<uint64_t>(DivideUp(bytes, kPieceBytes), 1);
    // The range's size must fit in 32 bits: 1048 pieces (4,292,608,000 bytes) pass, 1049 don't.
    if (pieces * kPieceBytes > UINT32_MAX) return Status::OutOfMemory;
    // With room for every handle now, `push_back` in `Take` can't throw and lose one that the host
    // has just granted.
    allocations_.reserve(pieces + 1);
    DxxMemory piece;
    bool isDone = true;
    for (uint64_t i = 0; i < pieces && isDone; ++i) isDone = Take(kPieceBytes, 0, placement, piece);
    // The range comes last because `Map` expects piece `i` at index `i`.
    isDone = isDone &&
             Take(static_cast<uint32_t>(pieces * kPieceBytes), DxxMemoryRequest::kRange, placement, range_);
    if (isDone && Map(pieces)) return Status::Ok;
    TraceFailure(TraceCategory::Surfaces);
    Free();
    return Status::Failed;
}

/// Allocates a piece, or with `kRange` the range of addresses.
bool MappedMemory::Take(uint32_t bytes, uint32_t flags, const DxxPlacement& placement, DxxMemory& memory) {
    const DxxMemoryRequest request{.flags = flags, .bytes = bytes, .placement = placement};
    memory = {};
    if (device_.Callbacks().AllocateMemory(device_.HostDevice(), &request, &memory) != 0) return false;
    allocations_.push_back(memory.allocation);
    return true;
}

bool MappedMemory::Map(size_t count) {
    std::vector<DxxRangeMapping::Piece> pieces(count);
    for (size_t i = 0; i < count; ++i) {
        // Piece 2, for example, starts 8,192,000 bytes into the range.
        pieces[i].gpuAddress = range_.gpuAddress + i * kPieceBytes;
        pieces[i].allocation = allocations_[i];
        pieces[i].bytes = kPieceBytes;
    }
    const DxxRangeMapping mapping{.count = static_cast<uint32_t>(count), .pieces = pieces.data()};
    return device_.Callbacks().MapRange(device_.HostDevice(), &mapping, mapping.count) == 0;
}

}  // namespace mmd
