#include "simulator/gpu/relocations.h"

#include <algorithm>
#include <array>

#include "simulator/gpu/work.h"

namespace sim {
namespace {

/// Codes of an address's low and high half, by the kind of command that contains the address. Hosts that
/// don't need the high half get 0 for it.
struct Field {
    uint32_t low;
    uint32_t high;
};

constexpr Field kFields[] = {
    {63, 103},                        // end-of-pipe write
    {65, 105},                        // written data
    {66, 106},                        // polled address
    {69, 109},                        // condition, and what is written on it
    {19, 110},  {20, 111},            // copy: source, destination
    {172, 173},                       // copied word
    {48, 98},   {48, 111},  {48, 0},  // buffer
    {5, 170},   {5, 0},               // read image
    {1, 195},   {1, 0},               // written image, colour target, patched program
    {35, 0},                          // vertex program
    {36, 163},  {36, 0},              // pixel program
    {126, 0},                         // compute program
    {88, 113},  {174, 175},           // video engines
};

/// Codes of references that only keep an allocation in memory, without an address in the commands.
constexpr std::array kPlainReferences = {52u,  55u,  70u,  74u,  75u,  140u, 149u,
                                         177u, 181u, 182u, 196u, 197u, 222u};

bool IsPlainReference(const Relocation& relocation) {
    return std::ranges::find(kPlainReferences, relocation.low.kind) != kPlainReferences.end();
}

/// The address that the reference's dwords contain.
uint64_t AddressOf(const Work& work, const Relocation& relocation) {
    uint64_t address = relocation.low.value;
    if (relocation.isLowAlone) {
        const uint64_t whole = work.Complete(relocation.allocation, relocation.low.value);
        const Memory::Pin block = work.FindBlock(whole);
        if (block && block->id == relocation.allocation) return whole;
    }
    if (relocation.high.kind != 0) address |= uint64_t{relocation.high.value & 0xFFFF} << 32;
    return address < Memory::kFirstAddress ? address << 8
                                           : address;  // too low for any memory, so it is divided by 256
}

/// Whether the reference is to a buffer that covers all memory: its descriptor has the largest number of
/// records, and any start.
bool CoversAllMemory(const Relocation& relocation, std::span<const uint32_t> dwords) {
    const size_t records = size_t{relocation.low.dword} + 2;
    return relocation.low.kind == 48 && relocation.high.kind != 0 && records < dwords.size() &&
           dwords[records] == 0xFFFFFFFF;
}

/// Whether the dword contains what the reference says; else that is a fault.
bool HoldsValue(const Work& work, const AddressHalf& half) {
    const auto dwords = work.GetDwords();
    if (half.dword >= dwords.size()) {
        work.Report(FaultKind::BadRelocation, half.value, "behind the end of the command buffer");
        return false;
    }
    if (dwords[half.dword] == half.value) return true;
    work.Report(FaultKind::BadRelocation, half.value, "kind ", half.kind, ": the dword holds ",
                Hex(dwords[half.dword]));
    return false;
}

void Check(Work& work, const Relocation& relocation) {
    const auto& [allocation, low, high, lastValue, isLowAlone] = relocation;
    work.SetPosition(low.dword);
    if (allocation != 0 && !work.HasAllocation(allocation)) {
        work.Report(FaultKind::BadRelocation, allocation, "there is no such allocation");
        return;
    }
    if (IsPlainReference(relocation)) return;
    if (std::ranges::none_of(
            kFields, [&](Field f) { return f.low == low.kind && (isLowAlone || f.high == high.kind); })) {
        work.Report(FaultKind::BadRelocation, low.value, "no field has the kinds ", low.kind, " and ",
                    high.kind);
        return;
    }
    if (!HoldsValue(work, low)) return;
    if (high.kind != 0) {
        work.SetPosition(high.dword);
        if (!HoldsValue(work, high)) return;
    }
    if (allocation == 0 || CoversAllMemory(relocation, work.GetDwords())) return;
    const uint64_t address = AddressOf(work, relocation);
    const Memory::Pin block = work.FindBlock(address);
    if (!block || block->id != allocation)
        work.Report(FaultKind::BadRelocation, address, "outside of allocation ", allocation);
}

}  // namespace

void CheckRelocations(Work& work) {
    for (const Relocation& relocation : work.GetSubmission().relocations) Check(work, relocation);
    work.SetPosition(0);
}

}  // namespace sim
