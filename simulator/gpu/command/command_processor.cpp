/*
 * Executes the packets of a command buffer one after the other. Run cuts the buffer into packets,
 * and Execute finds the handler for a packet's opcode and GPU family in kCommands and checks the
 * length before calling it. Handlers share the register file: packets that set registers prepare
 * the state that later draws and dispatches read. Memory is reached through Work, which also takes
 * the reports of faults; most faults end only their own packet, but a packet that runs past the
 * buffer ends the run. Draws, dispatches and copies to memory finish with EndProgram.
 */
#include "simulator/gpu/command/command_processor.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <numeric>
#include <vector>

#include "simulator/gpu/command/skipped_programs.h"
#include "simulator/gpu/shading/dispatch.h"
#include "simulator/gpu/shading/draw.h"

namespace sim {
namespace {

constexpr uint32_t kAny = 0;  // length of packets with any number of values: at least 3 dwords
constexpr uint32_t kLastFamily = ~0u;

// DrawAuto cuts the count in a packet to this before it allocates, so its list of vertices takes
// at most 256 KiB.
constexpr uint32_t kMostVertices = 1 << 16;

// Shared by all command processors. Set while a SkippedPrograms exists; it is a flag and not a
// count, so the end of one such object turns execution back on.
std::atomic<bool> skipsPrograms = false;

/// The comparison functions of conditional writes and waits; empty for those that no packet of the library
/// uses.
std::optional<bool> Compare(uint32_t function, uint32_t value, uint32_t reference) {
    // Only the low three bits choose the function. Callers report an empty result as a bad packet,
    // which a plain false would hide as a condition not met.
    switch (function & 7) {
        case 3: return value == reference;
        case 4: return value != reference;
        default: return std::nullopt;
    }
}

}  // namespace

SkippedPrograms::SkippedPrograms() { skipsPrograms = true; }
SkippedPrograms::~SkippedPrograms() { skipsPrograms = false; }

/// A type of packet: the GPU families that know it, its length in dwords, and the function that executes it.
struct CommandProcessor::Command {
    Opcode opcode;
    // Both bounds are inclusive. An opcode whose length differs between families has several rows
    // with separate ranges, such as CondExec with 4 dwords on 110 and 5 from 120 on.
    uint32_t firstFamily;
    uint32_t lastFamily;
    // Counts the header too. Handlers index the words of a packet without checks of their own
    // because Execute has compared this with the real length.
    uint32_t dwords;
    void (CommandProcessor::*run)(Work&, const Packet&);
};

const CommandProcessor::Command CommandProcessor::kCommands[] = {
    {Opcode::SetContextReg, 110, kLastFamily, kAny, &CommandProcessor::SetContextReg},
    {Opcode::SetShReg, 110, kLastFamily, kAny, &CommandProcessor::SetShReg},
    {Opcode::SetShRegIndex, 143, kLastFamily, 3, &CommandProcessor::SetShReg},
    {Opcode::SetShRegOffset, 110, kLastFamily, 4, &CommandProcessor::SetShRegOffset},
    {Opcode::SetConfigReg, 110, kLastFamily, kAny, &CommandProcessor::SetConfigReg},
    {Opcode::SetUconfigReg, 120, kLastFamily, kAny, &CommandProcessor::SetUconfigReg},
    {Opcode::ClearState, 110, kLastFamily, 2, &CommandProcessor::ClearState},
    {Opcode::ContextControl, 110, kLastFamily, 3, &CommandProcessor::Skip},
    {Opcode::IndexType, 110, kLastFamily, 2, &CommandProcessor::ExpectOne},
    {Opcode::NumInstances, 110, kLastFamily, 2, &CommandProcessor::ExpectOne},
    {Opcode::DrawIndex2, 110, kLastFamily, 6, &CommandProcessor::DrawIndexed},
    {Opcode::DrawIndexAuto, 110, kLastFamily, 3, &CommandProcessor::DrawAuto},
    {Opcode::DispatchDirect, 110, kLastFamily, 5, &CommandProcessor::Dispatch},
    {Opcode::WriteData, 110, kLastFamily, kAny, &CommandProcessor::WriteData},
    {Opcode::CopyData, 110, kLastFamily, 6, &CommandProcessor::CopyData},
    {Opcode::CpDma, 110, 110, 6, &CommandProcessor::CopyBytes},
    {Opcode::DmaData, 120, kLastFamily, 7, &CommandProcessor::CopyBytes},
    {Opcode::WaitRegMem, 110, kLastFamily, 7, &CommandProcessor::WaitRegMem},
    {Opcode::CondWrite, 110, kLastFamily, 9, &CommandProcessor::CondWrite},
    {Opcode::CondExec, 110, 110, 4, &CommandProcessor::CondExec},
    {Opcode::CondExec, 120, kLastFamily, 5, &CommandProcessor::CondExec},
    {Opcode::EventWrite, 110, kLastFamily, 2, &CommandProcessor::SendEvent},
    {Opcode::EventWriteEop, 110, 135, 6, &CommandProcessor::EndOfPipe},
    {Opcode::ReleaseMem, 141, kLastFamily, 8, &CommandProcessor::EndOfPipe},
    // Cache flushes and synchronisation do nothing here: memory is always coherent, and packets run one after
    // the other.
    {Opcode::SurfaceSync, 110, 135, 5, &CommandProcessor::Skip},
    {Opcode::AcquireMem, 141, 142, 7, &CommandProcessor::Skip},
    {Opcode::AcquireMem, 143, kLastFamily, 8, &CommandProcessor::Skip},
    {Opcode::PfpSyncMe, 110, kLastFamily, 2, &CommandProcessor::Skip},
};

void CommandProcessor::Run(Work& work) {
    const auto dwords = work.GetDwords();
    for (size_t at = 0; at < dwords.size();) {
        // Set before the packet is checked, so the position is already that of the packet when a
        // fault in it is reported.
        work.SetPosition(uint32_t(at));
        const size_t length = PacketLength(dwords[at]), rest = dwords.size() - at;
        // The run ends here because the next header would lie outside the buffer.
        if (length > rest) {
            work.Report(FaultKind::CutPacket, dwords[at], length, " dwords, but ", rest, " are left");
            return;
        }
        // Only CondExec sets this, so it must be cleared for each packet; otherwise one skip would
        // be repeated after every packet that follows.
        skipped_ = 0;
        Execute(work, {dwords.subspan(at, length)});
        // The length is at most the rest, so the difference can't wrap. With 20 dwords left, a
        // CondExec of 5 may skip up to 15.
        if (skipped_ > rest - length) {
            work.Report(FaultKind::CutPacket, dwords[at], "skips more than the rest of the buffer");
            return;
        }
        at += length + skipped_;
    }
}

void CommandProcessor::Execute(Work& work, const Packet& packet) {
    switch (packet.GetType()) {
        case Packet::Type::RegisterRun:
            return WriteRegisters(work, packet.GetRegister(), packet.words.subspan(1));
        case Packet::Type::Filler: return;
        case Packet::Type::Reserved:
            return work.Report(FaultKind::UnknownPacket, packet.words[0],
                               "header of a type that does not exist");
        case Packet::Type::Command: break;
    }
    const Opcode opcode = packet.GetOpcode();
    if (opcode == Opcode::Nop) return;
    // The opcode alone doesn't identify a row; a packet that exists only on other families is
    // reported as unknown.
    const auto command = std::ranges::find_if(kCommands, [&](const Command& c) {
        return c.opcode == opcode && family_ >= c.firstFamily && family_ <= c.lastFamily;
    });
    if (command == std::end(kCommands))
        return work.Report(FaultKind::UnknownPacket, packet.words[0], "opcode ", Hex(uint32_t(opcode)),
                           " on family ", family_);
    const size_t length = packet.words.size();
    // Packets of free length need at least 3 dwords, so their handlers can count on words 1 and 2.
    // The others must match their row exactly.
    if (command->dwords == kAny ? length < 3 : length != command->dwords)
        return work.Report(FaultKind::CutPacket, packet.words[0], "opcode ", Hex(uint32_t(opcode)), " with ",
                           length, " dwords");
    (this->*command->run)(work, packet);
}

void CommandProcessor::WriteRegisters(const Work& work, uint64_t first, std::span<const uint32_t> values) {
    // The whole range is tested before the first write, so a run that goes too far changes no
    // register. The sum is taken in 64 bits and can't wrap for a 32-bit register number.
    if (first + values.size() > RegisterFile::kCount)
        return work.Report(FaultKind::BadRegister, first, "there is no such register");
    auto number = uint32_t(first);
    for (const uint32_t value : values) {
        // The register holds its new value before the trace hears of it.
        registers_.Write(number, value);
        trace_.OnRegister(work, number++, value);
    }
}

std::optional<uint32_t> CommandProcessor::ReadRegister(const Work& work, uint64_t number) const {
    // This register isn't read from the register file: its value is the trace's current number of
    // records. It has to be tested before the general range.
    if (number == ThreadTrace::kStatus1) return trace_.CountRecords();
    if (number < RegisterFile::kCount) return registers_[uint32_t(number)];
    work.Report(FaultKind::BadRegister, number, "there is no such register");
    return std::nullopt;
}

void CommandProcessor::SetRegisters(const Work& work, const Packet& packet, RegisterSpace space) {
    const uint32_t first = space.first + (packet.words[1] & 0xFFFF);  // the upper half selects a cache
    const auto values = packet.words.subspan(2);
    // Stricter than the test in WriteRegisters: a packet may not reach registers outside its own
    // space, even if they exist.
    if (!space.Holds(first, values.size()))
        return work.Report(FaultKind::BadRegister, first, "outside of the packet's register space");
    WriteRegisters(work, first, values);
}

/// Sets two registers to an address inside the allocation that holds the command buffer.
void CommandProcessor::SetShRegOffset(Work& work, const Packet& packet) {
    const uint32_t first = kShaderSpace.first + (packet.words[1] & 0xFFFF);
    const uint64_t address = work.GetSubmission().streamAddress + packet.words[2];
    if (!kShaderSpace.Holds(first, 2))
        return work.Report(FaultKind::BadRegister, first, "outside of the packet's register space");
    // Resolved only as a test: if the address has no memory behind it, the registers keep their
    // values. Otherwise the low half goes to the first register and the high half to the next, so
    // 0x100001200 is written as 0x1200 and 1.
    if (work.Resolve(address, 4).empty()) return;
    WriteRegisters(work, first, std::array{uint32_t(address), uint32_t(address >> 32)});
}

void CommandProcessor::ExpectOne(Work& work, const Packet& packet) {
    // Serves both IndexType and NumInstances. DrawIndexed copies indices as 4 bytes each and Draw
    // knows no instance count, so another value would be drawn wrongly if it passed unreported.
    if (packet.words[1] != 1)
        work.Report(FaultKind::BadArgument, packet.words[1],
                    "only 32-bit indices and single instances are drawn");
}

void CommandProcessor::CondExec(Work& work, const Packet& packet) {
    const auto condition = work.Load<uint32_t>(packet.Address(1));
    // A load that fails yields no value, which isn't equal to 0, so the packets that follow are
    // run. The number of dwords to skip is in the last word of both forms of the packet, which
    // lets them share this function.
    if (condition == 0u) skipped_ = packet.words.back() & 0x3FFF;
}

void CommandProcessor::WriteData(Work& work, const Packet& packet) {
    const uint32_t control = packet.words[1], destination = control >> 8 & 15;
    const bool oneAddress = (control & 1 << 16) != 0;
    // The short form, with a register number in place of an address, exists for compute queues only.
    const size_t header = family_ >= 141 && packet.IsCompute() && destination == 0 ? 3 : 4;
    // Execute guarantees only 3 dwords, which is a header without data in the short form and less
    // than a header in the long one. From here on there is at least one value, as values.back()
    // needs.
    if (packet.words.size() <= header)
        return work.Report(FaultKind::CutPacket, packet.words[0], "data to write is missing");
    const auto values = packet.words.subspan(header);

    if (destination == 0) {
        const uint32_t number = packet.words[2] & 0x3FFFF;
        if (!oneAddress) return WriteRegisters(work, number, values);
        // Every value is written in turn to the same register, so the trace sees each of them. In
        // memory only the last one would remain, so that case below stores just that.
        for (size_t i = 0; i < values.size(); ++i) WriteRegisters(work, number, values.subspan(i, 1));
    } else if (destination == 1 || destination == 5) {
        const uint64_t address = packet.Address(2);
        if (oneAddress) return work.Store(address, values.back());
        // The whole range is resolved at once, so the data is written completely or not at all.
        const auto to = work.Resolve(address, values.size_bytes());
        if (!to.empty()) std::memcpy(to.data(), values.data(), values.size_bytes());
    } else {
        work.Report(FaultKind::BadArgument, control, "writes to destination ", destination);
    }
}

void CommandProcessor::WaitRegMem(Work& work, const Packet& packet) {
    // Nothing is waited for: the condition is tested once, and one that isn't met is reported as a
    // fault. Bit 4 of the control word chooses memory over a register.
    const uint32_t control = packet.words[1];
    std::optional<uint32_t> value;
    if (control & 16)
        value = work.Load<uint32_t>(packet.Address(2));
    else  // graphics queues name the register by its byte offset
        value = ReadRegister(work, packet.IsCompute() ? packet.words[2] & 0x3FFFF : packet.words[2] / 4);
    if (!value) return;
    // The mask applies to the value read but not to the reference: 0x1203 under a mask of 0xFF
    // equals a reference of 3.
    const std::optional<bool> met = Compare(control, *value & packet.words[5], packet.words[4]);
    if (!met)
        work.Report(FaultKind::BadArgument, control, "waits with comparison ", control & 7);
    else if (!*met)
        work.Report(FaultKind::WaitNotMet, packet.Address(2), "holds ", Hex(*value));
}

void CommandProcessor::CondWrite(Work& work, const Packet& packet) {
    const uint32_t control = packet.words[1], writeSpace = control >> 8 & 3;
    const auto value =
        control & 16 ? work.Load<uint32_t>(packet.Address(2)) : ReadRegister(work, packet.words[2] & 0x3FFFF);
    if (!value) return;
    const std::optional<bool> met = Compare(control, *value & packet.words[5], packet.words[4]);
    // Tested before the outcome of the comparison is used, so a malformed packet is reported even
    // if it would have written nothing.
    if (!met || writeSpace > 1)
        return work.Report(FaultKind::BadArgument, control, "compares with ", control & 7,
                           ", writes to space ", writeSpace);
    if (!*met) return;
    if (writeSpace == 0) return WriteRegisters(work, packet.words[6] & 0x3FFFF, packet.words.last(1));
    const bool inDwords = family_ >= 141 && packet.IsCompute();
    // Compute packets from family 141 on give the low part of the address in dwords, so 0x400
    // there means byte 0x1000; other packets give bytes.
    const uint64_t low = inDwords ? uint64_t{packet.words[6]} * 4 : packet.words[6];
    work.Store(low | uint64_t{packet.words[7] & 0xFF} << 32, packet.words[8]);
}

void CommandProcessor::CopyData(Work& work, const Packet& packet) {
    const uint32_t control = packet.words[1], source = control & 15, destination = control >> 8 & 15;
    const size_t count = control & 1 << 16 ? 2 : 1;
    // The data is gathered here first, so a source that can't be read leaves the destination
    // untouched.
    std::array<uint32_t, 2> values{};
    if (source == 0) {
        for (size_t i = 0; i < count; ++i) {
            // Widened to 64 bits so that the number after 0xFFFFFFFF is reported as out of range
            // and doesn't wrap to register 0.
            const auto value = ReadRegister(work, uint64_t{packet.words[2]} + i);
            if (!value) return;
            values[i] = *value;
        }
    } else if (source == 1) {
        const auto from = work.Guard(packet.Address(2), work.Resolve(packet.Address(2), 4 * count));
        if (from.empty()) return;
        std::memcpy(values.data(), from.data(), from.size());
    } else if (source == 5) {
        // Both words are taken, but the destination receives only as many as count says.
        values = {packet.words[2], packet.words[3]};
    } else {
        return work.Report(FaultKind::BadArgument, control, "copies from source ", source);
    }

    if (destination == 0 || destination == 4) {
        WriteRegisters(work, packet.words[4], std::span(values).first(count));
    } else if (destination == 1 || destination == 5) {
        auto to = work.Resolve(packet.Address(4), 4 * count);
        // Only a copy out of memory has a source address to hand over; values from registers or
        // from the packet have none.
        if (source == 1) to = work.GuardCopy(packet.Address(4), to, packet.Address(2));
        if (!to.empty()) std::memcpy(to.data(), values.data(), to.size());
        work.EndProgram();
    } else {
        work.Report(FaultKind::BadArgument, control, "copies to destination ", destination);
    }
}

/// Whether bytes can be copied from one plane to another: if one is tiled, both must be tiled in the same
/// way, and copied from their start.
bool CanCopy(const Work& work, uint64_t source, uint64_t destination) {
    // Bytes are copied in the order in which they lie in memory, which keeps a tiled picture
    // intact only if both planes have the same layout and the copy starts at the beginning of
    // each. Failing that, both ends must be linear. CopyBytes gives up without a report of its own
    // when this is false.
    const auto from = work.FindPlane(source), to = work.FindPlane(destination);
    const bool isAlike = from && to && from->tiledElement == to->tiledElement && from->pitch == to->pitch &&
                         from->offset == source && to->offset == destination;
    return isAlike || (work.IsLinear(source, "copied rows") && work.IsLinear(destination, "copied rows"));
}

/// CP_DMA and DMA_DATA: the same fields, but CP_DMA has its control bits in the source address.
void CommandProcessor::CopyBytes(Work& work, const Packet& packet) {
    constexpr uint32_t kSourceIsRegister = 1 << 26, kDestinationIsRegister = 1 << 27;
    constexpr uint32_t kSourceStays = 1 << 28, kDestinationStays = 1 << 29;
    const bool isOldForm = packet.GetOpcode() == Opcode::CpDma;
    const size_t source = isOldForm ? 1 : 2, destination = isOldForm ? 3 : 4;
    const uint32_t control = packet.words[isOldForm ? 2 : 1], sourceSelect = control >> 29 & 3;
    // The length has 21 bits, so one packet moves at most 2097151 bytes.
    const uint32_t command = packet.words.back(), bytes = command & 0x1FFFFF;
    const bool touchesRegisters = command & (kSourceIsRegister | kDestinationIsRegister);
    // Source 0 is an address or a register and source 2 a value in the packet. Registers are
    // copied as whole dwords, so 6 bytes would lose their last two.
    if ((sourceSelect != 0 && sourceSelect != 2) || (control >> 20 & 3) != 0 ||
        (touchesRegisters && bytes % 4 != 0))
        return work.Report(FaultKind::BadArgument, control, "copies ", bytes, " bytes in an unknown way");
    if (bytes == 0) return;
    // Fills and register copies have no pair of planes to compare.
    if (sourceSelect == 0 && !touchesRegisters &&
        !CanCopy(work, packet.Address(source), packet.Address(destination)))
        return;

    std::vector<std::byte> copied(bytes);  // both ranges may overlap
    const auto words = [&] { return std::span(reinterpret_cast<uint32_t*>(copied.data()), bytes / 4); };
    if (sourceSelect == 2) {
        // Repeats the dword from its lowest byte on, also for lengths that aren't multiples of 4:
        // 0x11223344 over 6 bytes gives 44 33 22 11 44 33.
        for (size_t i = 0; i < bytes; ++i) copied[i] = std::byte(packet.words[source] >> (i % 4 * 8));
    } else if (command & kSourceIsRegister) {
        uint64_t number = packet.words[source];
        for (uint32_t& word : words()) {
            const auto value = ReadRegister(work, number);
            if (!value) return;
            word = *value;
            // With the bit set, the same register is read again for every dword.
            if (!(command & kSourceStays)) ++number;
        }
    } else {
        const uint64_t address = packet.Address(source);
        const auto from = work.Guard(address, work.Resolve(address, bytes));
        if (from.empty()) return;
        std::memcpy(copied.data(), from.data(), bytes);
    }

    if (command & kDestinationIsRegister) {
        uint64_t number = packet.words[destination];
        for (const uint32_t& word : words()) {
            // Written one at a time because the number may stay the same. Unlike a single run,
            // this can leave the first registers written when a later one is out of range.
            WriteRegisters(work, number, {&word, 1});
            if (!(command & kDestinationStays)) ++number;
        }
    } else {
        const uint64_t address = packet.Address(destination);
        const bool isOfMemory = sourceSelect == 0 && !(command & kSourceIsRegister);
        // The source address is passed on only if the bytes came from memory; 0 stands for a fill
        // or a register.
        const auto to =
            work.GuardCopy(address, work.Resolve(address, bytes), isOfMemory ? packet.Address(source) : 0);
        if (!to.empty()) std::memcpy(to.data(), copied.data(), bytes);
    }
    work.EndProgram();
}

/// EVENT_WRITE_EOP and RELEASE_MEM write a value or the time when all earlier work is done. Here it always
/// is.
void CommandProcessor::EndOfPipe(Work& work, const Packet& packet) {
    // Both forms have the same fields in other places: the older one keeps the selector in the top
    // three bits of the address's upper word, the newer one in a word before the address.
    const bool isOldForm = packet.GetOpcode() == Opcode::EventWriteEop;
    const uint64_t address = packet.Address(isOldForm ? 2 : 3);
    const uint32_t select = packet.words[isOldForm ? 3 : 2] >> 29;
    const auto data = packet.words.subspan(isOldForm ? 4 : 5, 2);
    switch (select) {
        case 0: break;
        case 1: work.Store(address, data[0]); break;
        case 2: work.Store(address, data[0] | uint64_t{data[1]} << 32); break;
        // Each reading of the clock is larger than the last, so two timestamps in a row differ
        // even if no real time has passed between them.
        case 3: work.Store(address, clock_.Read()); break;
        default: work.Report(FaultKind::BadArgument, address, "writes data of kind ", select);
    }
}

void CommandProcessor::Dispatch(Work& work, const Packet& packet) {
    const std::array groups{packet.words[1], packet.words[2], packet.words[3]};
    // Called before the program runs, and also when programs are skipped, so the watcher sees the
    // registers and memory that the dispatch starts with.
    if (watch) watch({work, registers_, groups});
    if (!skipsPrograms) RunDispatch(work, registers_, groups);
    work.EndProgram();
}

/// Draws vertices without an index buffer: they are numbered from 0.
void CommandProcessor::DrawAuto(Work& work, const Packet& packet) {
    // A count of 3 gives the vertices 0, 1 and 2.
    std::vector<uint32_t> vertices(std::min(packet.words[1], kMostVertices));
    std::iota(vertices.begin(), vertices.end(), 0);
    Draw(work, vertices);
}

void CommandProcessor::DrawIndexed(Work& work, const Packet& packet) {
    // The packet states both the size of the index buffer and the number of indices to draw; both
    // count indices, not bytes.
    const uint32_t room = packet.words[1], count = packet.words[4];
    if (count > room)
        return work.Report(FaultKind::BadArgument, packet.Address(2), "draws ", count, " of ", room,
                           " indices");
    // Multiplied in 64 bits, since 0x40000000 indices would come to 0 bytes in 32. The vector is
    // allocated only once this range is known to exist, so a huge count can't force a huge
    // allocation.
    const auto indices = work.Resolve(packet.Address(2), uint64_t{4} * count);
    if (indices.empty()) return;
    std::vector<uint32_t> vertices(count);
    std::memcpy(vertices.data(), indices.data(), indices.size());
    Draw(work, vertices);
}

void CommandProcessor::Draw(Work& work, std::span<const uint32_t> vertices) {
    constexpr uint32_t kRectangles = 17, kVertexProgram = 0x2C48, kPixelProgram = 0x2C08;
    // With neither program set there is nothing to run, so the draw is passed over without a
    // fault, whatever its primitive.
    if (registers_[kVertexProgram] == 0 && registers_[kPixelProgram] == 0) return;
    // The primitive type is in a different register on family 110 than on the later ones.
    const uint32_t primitive = registers_[family_ == 110 ? 0x2256 : 0xC242];
    if (primitive != kRectangles)
        return work.Report(FaultKind::BadArgument, primitive, "only rectangles are drawn");
    // Comes after the checks, so the watcher hears only of draws that would be run, and of those
    // even when programs are skipped.
    if (watch) watch({work, registers_});
    if (!skipsPrograms) RunDraw(work, registers_, vertices);
    work.EndProgram();
}

}  // namespace sim
