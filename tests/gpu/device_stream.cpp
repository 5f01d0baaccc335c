/*
 * Submits a test's commands through the writer, then reads their effects from the journal of
 * submissions and from GPU memory. Register lookups walk the packets of the latest submission, so
 * one must exist first.
 */
#include "gpu/device_stream.h"

#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/command/register_file.h"

namespace mmd {

void RunCommands(PacketWriter& writer, const std::function<void(PacketWriter&)>& write, bool wantPreamble) {
    writer.BeginCommands(/*dwords=*/5000, wantPreamble);
    write(writer);
    // Has to precede the submission, which skips a sequence that is still open.
    writer.EndCommands();
    writer.SubmitCommitted();
}

void ForEachRegisterWrite(
    const sim::SentWork& sent,
    const std::function<void(uint32_t first, std::span<const uint32_t> values)>& visit) {
    const std::span<const uint32_t> dwords = sent.dwords;
    for (size_t at = 0; at < dwords.size(); at += sim::PacketLength(dwords[at])) {
        const sim::Packet packet{dwords.subspan(at, sim::PacketLength(dwords[at]))};
        const bool isShader = packet.GetOpcode() == sim::Opcode::SetShReg;
        if (!isShader && packet.GetOpcode() != sim::Opcode::SetContextReg) continue;
        const uint32_t space = isShader ? sim::kShaderSpace.first : sim::kContextSpace.first;
        // The low 16 bits of the second dword are an offset into the register space. Values
        // follow, so a packet of six dwords sets four registers.
        visit(space + (packet.words[1] & 0xFFFF), packet.words.subspan(2));
    }
}

std::vector<uint32_t> DeviceStream::RegistersFrom(uint32_t first) const {
    std::vector<uint32_t> found;
    ForEachRegisterWrite(bed.journal.submissions.back(),
                         [&](uint32_t number, std::span<const uint32_t> values) {
                             // Only a packet that starts at exactly this register matches, not one
                             // that runs across it; the first match wins.
                             if (number == first && found.empty()) found.assign(values.begin(), values.end());
                         });
    return found;
}

std::span<const uint32_t> DeviceStream::WordsAt(uint64_t address, size_t count) {
    const auto bytes = bed.gpu.GetMemory().Resolve(address, count * sizeof(uint32_t));
    // The length comes from the resolved bytes, not from `count`.
    return {reinterpret_cast<const uint32_t*>(bytes.data()), bytes.size() / sizeof(uint32_t)};
}

}  // namespace mmd
