/*
 * Turns command buffers of the JPEG, encode and register-driven engines into lists. `ReadJpegJobs`
 * picks the GPU's register numbers, gets the accesses from `ReadRegisterAccesses`, and replays the
 * writes into one job that it copies at each decode command. `ReadRegisterAccesses` hides that
 * older GPUs wrap accesses in packets of the command processor. `ReadEnginePackets` splits the
 * other format, packets that begin with their size. Cut input is reported at its position, and
 * what was read before it is still returned.
 */
#include <algorithm>
#include <optional>

#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/engines/streams.h"

namespace sim {
namespace {

/// Registers of a GPU's JPEG engine.
struct JpegRegisters {
    uint32_t control, dwords;
    uint32_t bitstreamHigh, bitstreamLow;
    uint32_t targetHigh, targetLow;
    uint32_t lumaPitch, chromaPitch;  // in units of 16 bytes
    uint32_t plane, offset;           // `plane` selects a plane, and `offset` sets its offset
    uint32_t tiling;                  // of luma
};

// Each case relies on those before it having returned. An empty result makes `ReadJpegJobs` report
// a fault.
std::optional<JpegRegisters> JpegRegistersOf(const GpuModel& model) {
    const uint32_t family = model.family, revision = model.revision, instance = model.engineInstance;
    // These engines share a layout and differ in where it starts: with base 0x3800, `control` is
    // 0x3A00 and `bitstreamHigh` is 0x3C5A.
    const auto block = [](uint32_t base) {
        return JpegRegisters{base + 0x200, base + 0x202, base + 0x45A, base + 0x45B,
                             base + 0x438, base + 0x439, base + 0x222, base + 0x22B,
                             base + 0x23E, base + 0x23F, base + 0x21E};
    };
    if (family < 130) return std::nullopt;
    if (family <= 135) return block(0x3800);
    // Only on these revisions does the instance matter; elsewhere it is ignored.
    const bool hasInstances = family == 141 && revision >= 40 && revision <= 49;
    if (family == 141 || (family == 142 && revision <= 130))
        return block(hasInstances && instance == 1 ? 0x9000 : 0x7E00);
    // Family 142 above revision 130 gets here, too. The values follow the order of the fields,
    // high half first, although the high half has the larger number here.
    return JpegRegisters{0x4000, 0x4002, 0x40E1, 0x40E0, 0x40E3, 0x40E2,
                         0x401F, 0x4020, 0x402C, 0x402D, 0x4024};
}

/// On families 130 and 135, register accesses are packets of the command processor.
void ReadPackets(Work& work, std::vector<RegisterAccess>& accesses) {
    const auto dwords = work.GetDwords();
    for (size_t at = 0, length = 0; at < dwords.size(); at += length) {
        work.SetPosition(uint32_t(at));
        length = PacketLength(dwords[at]);
        // Where the next packet would start is unknown, so reading ends here.
        if (length > dwords.size() - at)
            return work.Report(FaultKind::CutPacket, dwords[at], "longer than the rest of the buffer");
        const Packet packet{dwords.subspan(at, length)};
        // Length and control word must match exactly, which also keeps the fixed word indexes
        // below within the packet.
        const auto is = [&](Opcode opcode, size_t size, uint32_t control) {
            return packet.GetType() == Packet::Type::Command && packet.IsCompute() &&
                   packet.GetOpcode() == opcode && length == size && packet.words[1] == control;
        };
        // `number` and `value` are indexes into the packet's words, not contents. The recorded
        // position is that of the value.
        const auto add = [&](RegisterAccess::Type type, size_t number, size_t value) {
            accesses.push_back({type, 0, packet.words[number], packet.words[value], uint32_t(at + value)});
        };
        if (is(Opcode::WriteData, 5, 0x10000))
            add(RegisterAccess::Write, 2, 4);
        else if (is(Opcode::CopyData, 6, 0x100405))
            add(RegisterAccess::Write, 4, 2);
        else if (is(Opcode::WaitRegMem, 7, 3))
            add(RegisterAccess::Wait, 2, 4);
        else if (is(Opcode::CondWrite, 9, 0x104))  // waits for the engine, which is always idle here
            work.Store(packet.words[6] | uint64_t{packet.words[7]} << 32, packet.words[8]);
        else
            work.Report(FaultKind::UnknownPacket, dwords[at], "not a register access of the JPEG engine");
    }
}

}  // namespace

std::vector<RegisterAccess> ReadRegisterAccesses(Work& work) {
    std::vector<RegisterAccess> accesses;
    if (work.GetModel().family < 141) {
        ReadPackets(work, accesses);
        return accesses;
    }
    const auto dwords = work.GetDwords();
    for (size_t at = 0; at + 1 < dwords.size(); at += 2) {
        const uint32_t header = dwords[at];
        // Type, condition and register share the header: 0x30004000 is a wait on register 0x4000
        // with condition 0.
        accesses.push_back({uint8_t(header >> 28), uint8_t(header >> 24 & 15), header & 0x3FFFF,
                            dwords[at + 1], uint32_t(at)});
    }
    if (dwords.size() % 2 != 0) {
        work.SetPosition(uint32_t(dwords.size() - 1));
        work.Report(FaultKind::CutPacket, dwords.back(), "a register without its value");
    }
    return accesses;
}

std::vector<JpegJob> ReadJpegJobs(Work& work) {
    constexpr uint32_t kDecode = 6;
    const std::optional<JpegRegisters> registers = JpegRegistersOf(work.GetModel());
    if (!registers) {
        work.Report(FaultKind::BadArgument, 0, "this GPU has no JPEG engine");
        return {};
    }
    std::vector<JpegJob> jobs;
    // Lives through the whole loop, as registers keep their values: if only the target is written
    // between two decode commands, the second job has the bitstream, pitches and offsets of the
    // first.
    JpegJob job;
    uint32_t plane = 0;
    // Each setter keeps the other half of the address, so the halves may come in either order.
    const auto setHigh = [](uint64_t& address, uint32_t value) {
        address = uint32_t(address) | uint64_t{value} << 32;
    };
    const auto setLow = [](uint64_t& address, uint32_t value) { address = address >> 32 << 32 | value; };
    for (const auto& [type, condition, number, value, dword] : ReadRegisterAccesses(work)) {
        if (type != RegisterAccess::Write) continue;
        if (number == registers->dwords) job.bitstreamBytes = 4 * value;
        if (number == registers->bitstreamHigh) setHigh(job.bitstream, value);
        if (number == registers->bitstreamLow) setLow(job.bitstream, value);
        if (number == registers->targetHigh) setHigh(job.target, value);
        if (number == registers->targetLow) setLow(job.target, value);
        // This replaces the chroma pitch, too, so a separate one only counts if it is written
        // later.
        if (number == registers->lumaPitch)
            job.pitches = {16 * value, 16 * value};  // older engines have one pitch for all planes
        if (number == registers->chromaPitch) job.pitches[1] = 16 * value;
        if (number == registers->tiling) job.isInTiles = value != 0;
        if (number == registers->plane) plane = value;
        // Applies to the plane selected last; offsets of planes after the second are dropped.
        if (number == registers->offset && plane < job.offsets.size()) job.offsets[plane] = value;
        if (number == registers->control && value == kDecode) {
            job.dword = dword;
            jobs.push_back(job);
        }
    }
    return jobs;
}

std::vector<EnginePacket> ReadEnginePackets(Work& work) {
    const auto dwords = work.GetDwords();
    std::vector<EnginePacket> packets;
    for (size_t at = 0, length = 0; at < dwords.size(); at += length) {
        length = dwords[at] / 4;
        // The size includes its own dword and the type, so 8 bytes is the least, and 16 bytes
        // leave a payload of two dwords.
        if (dwords[at] % 4 != 0 || length < 2 || length > dwords.size() - at) {
            work.SetPosition(uint32_t(at));
            work.Report(FaultKind::CutPacket, dwords[at], "no packet has this size here");
            break;
        }
        // The payload is a view of the submission's dwords, not a copy.
        packets.push_back({dwords[at + 1], dwords.subspan(at + 2, length - 2), uint32_t(at)});
    }
    return packets;
}

// Needs `at` to be within the ring. Five bytes at position 8 of a ring of 10 are split into two at
// 8 and three at 0, and the result is 3.
uint32_t WriteToRing(std::span<std::byte> ring, uint32_t at, ByteView bytes) {
    while (!bytes.empty()) {
        const size_t count = std::min(bytes.size(), ring.size() - at);
        std::ranges::copy(bytes.first(count), ring.begin() + at);
        bytes = bytes.subspan(count);
        at = static_cast<uint32_t>((at + count) % ring.size());
    }
    return at;
}

}  // namespace sim
