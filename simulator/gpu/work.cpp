/*
 * Gives a running submission its view of GPU memory. The constructor pins the allocations that the
 * submission refers to, and `FindBlock` searches them for the functions that resolve addresses,
 * undo tiling or apply protection. `Untile`, `Guard` and `ResolveInput` may hand out private
 * copies instead of the memory itself. `EndProgram` writes changes in tiled planes back, reports
 * writes that are lost and frees the copies, so no span of a copy may be used after it.
 */
#include "simulator/gpu/work.h"

#include <algorithm>
#include <utility>

namespace sim {

Work::Work(const GpuModel& model, const Memory& memory, FaultLog& faults, uint64_t number,
           Submission submission)
    : model_(model), memory_(memory), faults_(faults), number_(number), submission_(std::move(submission)) {
    const auto add = [this](Memory::Pin pin) {
        // Leaving out empty pins lets the other functions dereference the elements of `blocks_`
        // without a check.
        if (pin) blocks_.push_back(std::move(pin));
    };
    add(memory.FindAt(submission_.address));
    add(memory.FindAt(submission_.streamAddress));
    for (const Relocation& relocation : submission_.relocations) add(memory.Find(relocation.allocation));
    const auto address = [](const Memory::Pin& pin) { return pin->address; };
    // `FindBlock` needs the order for its binary search. Sorting also brings repeated allocations
    // together for `unique`, such as a command buffer that is in the relocations, too.
    std::ranges::sort(blocks_, {}, address);
    const auto repeated = std::ranges::unique(blocks_, {}, address);
    blocks_.erase(repeated.begin(), repeated.end());

    if (submission_.dwords == 0) return;
    if (submission_.address % 4 != 0) {
        Report(FaultKind::BadArgument, submission_.address, "a command buffer starts between two dwords");
        return;
    }
    // Needs the finished `blocks_`. The product is taken in 64 bits because 0x40000000 dwords are
    // already 4 GiB. If this fails, `dwords_` is empty.
    const auto bytes = Resolve(submission_.address, uint64_t{4} * submission_.dwords);
    dwords_ = {reinterpret_cast<const uint32_t*>(bytes.data()), bytes.size() / 4};
}

// Takes the last block that starts at or before the address, then checks that the address is
// before its end. With blocks of 0x1000 bytes at 0x1000 and 0x3000, 0x1800 is in the first, and
// 0x2800 in none.
Memory::Pin Work::FindBlock(uint64_t address) const {
    const auto next =
        std::ranges::upper_bound(blocks_, address, {}, [](const Memory::Pin& pin) { return pin->address; });
    if (next == blocks_.begin()) return nullptr;
    const Memory::Pin& block = *std::prev(next);
    return address - block->address < block->bytes.size() ? block : nullptr;
}

std::optional<PlaneLayout> Work::FindPlane(uint64_t address) const {
    const Memory::Pin block = FindBlock(address);
    if (!block) return {};
    // `plane` is a copy, so adding the block's address doesn't change the layout stored in the
    // allocation.
    for (PlaneLayout plane : block->planes) {
        plane.offset += block->address;
        // The first comparison keeps the subtraction from wrapping around.
        if (address >= plane.offset && address - plane.offset < uint64_t{plane.pitch} * plane.height)
            return plane;
    }
    return {};
}

bool Work::IsLinear(uint64_t address, const char* who) const {
    const auto plane = FindPlane(address);
    // An address outside all known planes counts as linear.
    if (!plane || plane->tiledElement == 0) return true;
    Report(FaultKind::Tiled, address, who, " in place of tiles");
    return false;
}

bool Work::HasAllocation(uint32_t id) const {
    return std::ranges::any_of(blocks_, [id](const Memory::Pin& pin) { return pin->id == id; });
}

uint64_t Work::Complete(uint32_t id, uint32_t low) const {
    const auto block = std::ranges::find(blocks_, id, [](const Memory::Pin& pin) { return pin->id; });
    if (block == blocks_.end()) return 0;
    const uint64_t start = (*block)->address;
    // The 32-bit difference wraps, which carries into the upper half where needed. With a start of
    // 0x1FFFFF000 and `low` 0x10, it is 0x1010, and the result 0x200000010. The end of the
    // allocation isn't checked.
    return start + static_cast<uint32_t>(low - static_cast<uint32_t>(start));
}

std::span<std::byte> Work::ResolveRest(uint64_t address) const {
    const Memory::Pin block = FindBlock(address);
    // Never empty, as `FindBlock` only returns a block that has at least one byte from the address
    // on. Callers can thus take an empty span as a reported fault.
    if (block) return block->bytes.subspan(address - block->address);
    if (memory_.FindAt(address))
        Report(FaultKind::NotReferenced, address, "the submission has no reference to this allocation");
    else
        Report(FaultKind::Unmapped, address, "no allocation lies there");
    return {};
}

std::span<std::byte> Work::Resolve(uint64_t address, uint64_t bytes) const {
    const auto rest = ResolveRest(address);
    if (bytes <= rest.size()) return rest.first(bytes);
    // If `rest` is empty, `ResolveRest` has reported the fault already.
    if (!rest.empty())
        Report(FaultKind::OutOfBounds, address, bytes, " bytes, but the allocation ends after ", rest.size());
    return {};
}

template <typename Visit>
void Work::ForEachByte(PlainPlane& plane, Visit visit) const {
    const std::span<std::byte> memory = ResolveRest(plane.address);
    for (size_t at = 0; at < plane.bytes.size(); ++at) {
        // The column is in bytes, not elements: with a pitch of 256, byte 600 is at column 88 of
        // row 2.
        const uint64_t place = memory_.Tiles()(plane.address, uint32_t(at % plane.pitch),
                                               uint32_t(at / plane.pitch), plane.pitch);
        // Tiles may reach past the end of the allocation. Such bytes are skipped: they stay zero
        // in a new copy and aren't written back.
        if (place < memory.size()) visit(plane.bytes[at], memory[place]);
    }
}

std::span<std::byte> Work::Untile(uint64_t address, uint32_t pitch, uint32_t rows) const {
    const size_t bytes = size_t{pitch} * rows;
    // Views with the same address and pitch share a copy if it has enough rows, so that each sees
    // what is written through the other.
    const auto known = std::ranges::find_if(plainPlanes_, [&](const PlainPlane& plane) {
        return plane.address == address && plane.pitch == pitch && plane.bytes.size() >= bytes;
    });
    if (known != plainPlanes_.end()) return std::span(known->bytes).first(bytes);
    // A list keeps its elements in place, so spans handed out earlier stay valid when a copy is
    // added.
    PlainPlane& plane = plainPlanes_.emplace_back(PlainPlane{address, pitch, std::vector<std::byte>(bytes)});
    // Work that isn't protected gets zeros in place of a protected plane; protected work sees the
    // content of either kind.
    if (!IsKeptFrom(address) || submission_.isProtected)
        ForEachByte(plane, [](std::byte& plain, std::byte tiled) { plain = tiled; });
    // `EndProgram` finds the program's writes by comparing with this state.
    plane.before = plane.bytes;
    return plane.bytes;
}

bool Work::IsKeptFrom(uint64_t address) const {
    const Memory::Pin block = FindBlock(address);
    return block && block->isProtected != submission_.isProtected;
}

std::span<std::byte> Work::Guard(uint64_t address, std::span<std::byte> memory) const {
    if (memory.empty() || !IsKeptFrom(address)) return memory;
    std::vector<std::byte> seen(memory.size());
    if (submission_.isProtected) std::ranges::copy(memory, seen.begin());
    // `bytes` starts as a copy of `before`, so a later difference between them is a write by the
    // program.
    return guards_.emplace_back(GuardedMemory{address, std::move(seen)}).bytes;
}

std::span<std::byte> Work::GuardCopy(uint64_t address, std::span<std::byte> memory, uint64_t source) const {
    const Memory::Pin from = FindBlock(source);
    // A source outside the submission's blocks counts as unprotected. Protected work then writes
    // to the destination directly, even if that is unprotected.
    const bool isPlain = submission_.isProtected && !(from && from->isProtected);
    return isPlain ? memory : Guard(address, memory);
}

std::span<std::byte> Work::ResolveInput(uint64_t address, uint64_t bytes, uint64_t kept,
                                        size_t tilePitch) const {
    std::span<std::byte> memory = Resolve(address, bytes);
    const Memory::Pin input = FindBlock(address), pictures = FindBlock(kept);
    const auto plane = FindPlane(address);
    const bool isInTiles = plane && plane->tiledElement != 0;
    // A plane that the host has tiled is passed on as it is, so the engine's pitch and start must
    // match it exactly.
    if (isInTiles && (tilePitch != plane->pitch || address != plane->offset)) {
        Report(FaultKind::Tiled, address, "an encoder reads rows of ", tilePitch, " in place of tiles");
        return {};
    }
    if (!memory.empty() && tilePitch != 0 && !isInTiles) {
        if (!KnowsTiles()) {
            Report(FaultKind::Tiled, address, "an input for an encoder");
            return {};
        }
        // Rounds up to whole rows, and the copy is then cut to size: 1000 bytes at a pitch of 256
        // need 4 rows, of which the first 1000 bytes are returned.
        const size_t rows = (bytes + tilePitch - 1) / tilePitch;
        memory = Untile(address, static_cast<uint32_t>(tilePitch), static_cast<uint32_t>(rows)).first(bytes);
    }
    // `input` can't be null once `memory` has bytes, because `Resolve` found the same block.
    if (memory.empty() || !input->isProtected || (pictures && pictures->isProtected)) return memory;
    return guards_.emplace_back(GuardedMemory{address, std::vector<std::byte>(memory.size())}).bytes;
}

void Work::EndProgram() const {
    // The program may have seen the same memory as several planes, such as a frame and its fields.
    const auto reportLoss = [this](const auto& guarded) {
        if (guarded.bytes != guarded.before)
            Report(FaultKind::Unprotected, guarded.address, "what ",
                   submission_.isProtected ? "protected work" : "other work", " writes there is lost");
    };
    for (PlainPlane& plane : plainPlanes_) {
        if (IsKeptFrom(plane.address)) {
            reportLoss(plane);
            continue;
        }
        ForEachByte(plane, [&](const std::byte& plain, std::byte& tiled) {
            // Only changed bytes go back. Writing all of them would overwrite what the program
            // wrote through another plane of the same memory with old content.
            if (plain != plane.before[static_cast<size_t>(&plain - plane.bytes.data())]) tiled = plain;
        });
    }
    // The next program must read the memory afresh, so no copy outlives this one.
    plainPlanes_.clear();
    std::ranges::for_each(guards_, reportLoss);
    guards_.clear();
}

}  // namespace sim
