#include "gpu/device_stream.h"

#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/command/register_file.h"

namespace mmd {

void DeviceStream::Run(const std::function<void(PacketWriter&)>& write, bool wantPreamble) {
    writer.BeginCommands(5000, wantPreamble);
    write(writer);
    writer.EndCommands();
    writer.SubmitAndTime();
}

std::vector<uint32_t> DeviceStream::RegistersFrom(uint32_t first) const {
    const std::span<const uint32_t> dwords = bed.journal.submissions.back().dwords;
    for (size_t at = 0; at < dwords.size(); at += sim::PacketLength(dwords[at])) {
        const sim::Packet packet{dwords.subspan(at, sim::PacketLength(dwords[at]))};
        const bool isShader = packet.GetOpcode() == sim::Opcode::SetShReg;
        if (!isShader && packet.GetOpcode() != sim::Opcode::SetContextReg) continue;
        const uint32_t space = isShader ? sim::kShaderSpace.first : sim::kContextSpace.first;
        if (space + (packet.words[1] & 0xFFFF) != first) continue;
        const auto values = packet.words.subspan(2);
        return {values.begin(), values.end()};
    }
    return {};
}

std::span<const uint32_t> DeviceStream::WordsAt(uint64_t address, size_t count) {
    const auto bytes = bed.gpu.GetMemory().Resolve(address, count * sizeof(uint32_t));
    return {reinterpret_cast<const uint32_t*>(bytes.data()), bytes.size() / sizeof(uint32_t)};
}

}  // namespace mmd
