/*
 * Turns the dwords of a decode job into a list of buffers, each with its use, its address and the
 * dword that names it. ReadDecodeJob tells the job's form from its first dwords and hands the rest
 * to one of two readers: one follows writes to registers whose numbers depend on the GPU model,
 * the other reads a table with fixed places. Both append to the same list. Malformed input is
 * reported through `Work`, and what was found before it is still returned.
 */
#include <algorithm>

#include "programs/engines/submission.h"
#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/engines/streams.h"

namespace sim {
namespace {

/// Registers by which the decode engine gets the address of a buffer and then its use.
struct DecodeRegisters {
    uint32_t addressLow, addressHigh, command, control, noOperation;
};

DecodeRegisters DecodeRegistersOf(const GpuModel& model) {
    const uint32_t family = model.family, revision = model.revision, instance = model.engineInstance;
    const auto block = [](uint32_t base, uint32_t noOperation) {
        return DecodeRegisters{base + 4, base + 5, base + 3, base + 6, noOperation};
    };
    if (family <= 135) return block(0x3BC0, 0x3BFF);
    // Earlier tests narrow what reaches the later ones, so their order counts. Family 141 with
    // revision 45 and instance 1 takes segment 0x9000, which gives the base 0x93C0 and the low
    // address at 0x93C4.
    const bool hasInstances = family == 141 && revision >= 40 && revision <= 49;
    const uint32_t segment = hasInstances && instance == 1 ? 0x9000 : 0x7E00;
    if (family == 141 || (family == 142 && revision <= 130)) return block(segment + 0x3C0, segment + 0x3FF);
    if (family == 142 || (family == 143 && (revision < 40 || revision >= 208))) return block(0x500, 0x53F);
    return {0x10, 0x11, 0x0F, 0x26D, 0x29};
}

void ReadRegisterWrites(Work& work, size_t at, std::vector<EngineBuffer>& buffers) {
    const DecodeRegisters registers = DecodeRegistersOf(work.GetModel());
    const auto dwords = work.GetDwords();
    uint64_t low = 0, high = 0;
    for (size_t length = 0; at < dwords.size(); at += length) {
        work.SetPosition(uint32_t(at));
        length = PacketLength(dwords[at]);
        // Checked before `subspan`, which needs the whole packet to be there.
        if (length > dwords.size() - at)
            return work.Report(FaultKind::CutPacket, dwords[at], "register writes without their values");
        const Packet run{dwords.subspan(at, length)};
        if (run.GetType() != Packet::Type::RegisterRun) {
            work.Report(FaultKind::UnknownPacket, dwords[at], "the decode engine knows register writes only");
            continue;
        }
        for (size_t i = 1; i < length; ++i) {
            const uint32_t number = run.GetRegister() + uint32_t(i) - 1, value = run.words[i];
            if (number == registers.addressLow) {
                low = value;
            } else if (number == registers.addressHigh) {
                high = value;
            } else if (number == registers.command) {
                // The command completes a buffer: it takes the address halves written before it,
                // and its value without the lowest bit is the use, so 7 gives use 3. Clearing the
                // halves keeps the next command from inheriting this address.
                buffers.push_back({value / 2, low | high << 32, uint32_t(at + i)});
                low = high = 0;
            } else if (number != registers.control && number != registers.noOperation) {
                work.Report(FaultKind::BadRegister, number, "not a register of this decode engine");
            }
        }
    }
}

/// Reads a table of buffers: a mask of those that are present, then their addresses, each at a fixed
/// position.
void ReadBufferTable(Work& work, std::span<const uint32_t> table, uint32_t dword,
                     std::vector<EngineBuffer>& buffers) {
    uint32_t at = 1;
    for (const auto& [use, bit] : programs::decode_buffers::kTable) {
        const uint64_t address = uint64_t{table[at]} << 32 | table[at + 1];
        if (table[0] & bit) {
            buffers.push_back({use, address, dword + at});
        } else if (address != 0) {
            work.SetPosition(dword + at);
            work.Report(FaultKind::BadArgument, address, "a buffer that the table's mask leaves out");
        }
        // An absent buffer still has its two dwords, so the position advances either way: the
        // third entry is at dwords 5 and 6 of the table, high half first.
        at += 2;
    }
}

}  // namespace

std::vector<EngineBuffer> ReadDecodeJob(Work& work) {
    namespace submission = programs::submission;
    constexpr uint32_t kJob[] = {16, submission::kPacket,
                                 submission::kDecode};  // then the size of the packets that follow, in bytes
    constexpr uint32_t kOldJob[] = {24, 1, 0, 0, 0, 2, 0, 2};
    constexpr uint32_t kTable[] = {140, 1};
    constexpr size_t kTableDwords = 33;
    const auto dwords = work.GetDwords();
    const auto startsWith = [&](size_t at, std::span<const uint32_t> words) {
        return dwords.size() >= at + words.size() &&
               std::ranges::equal(dwords.subspan(at, words.size()), words);
    };

    std::vector<EngineBuffer> buffers;
    if (startsWith(0, kOldJob)) {
        ReadRegisterWrites(work, std::size(kOldJob), buffers);
    } else if (!startsWith(0, kJob)) {
        ReadRegisterWrites(work, 0, buffers);
    } else if (dwords.size() > 3 && dwords[3] == 0) {
        ReadRegisterWrites(work, 4, buffers);
    } else if (dwords.size() < 6 + kTableDwords) {
        // This test comes before the next one reads dwords 3 and 4, and it makes sure of the 33
        // dwords from dword 6 on. A job of three dwords ends here too.
        work.Report(FaultKind::CutPacket, dwords.size(), "a buffer table without its end");
    } else if (dwords[3] != 4 * (6 + kTableDwords) || !startsWith(4, kTable)) {
        work.Report(FaultKind::UnknownPacket, dwords[4], "neither register writes nor a buffer table");
    } else {
        ReadBufferTable(work, dwords.subspan(6, kTableDwords), 6, buffers);
    }
    return buffers;
}

}  // namespace sim
