#include "gpu/plane_bed.h"

#include <gtest/gtest.h>

#include "simulator/gpu/command/packet.h"

namespace mmd {

OwnedSurface PlaneBed::CreateSurface(uint32_t width, uint32_t height, SurfaceFormat format) {
    OwnedSurface surface;
    EXPECT_EQ(mmd::CreateSurface(device, surface, width, height, format, {.heapType = HeapType::Visible}),
              Status::Ok);
    return surface;
}

void PlaneBed::Run(const std::function<void(PacketWriter&)>& write, EngineKind kind, bool wantPreamble) {
    PacketWriter& writer = *device.GetEngineWriter(kind);
    EngineStream stream;
    EXPECT_EQ(writer.Context().Open({}, stream), Status::Ok);
    writer.BeginCommands(5000, wantPreamble);
    write(writer);
    writer.EndCommands();
    writer.SubmitAndTime();
    writer.Context().Close(stream);
}

ProgramView::ProgramView(PlaneBed& planes)
    : work(planes.bed.gpu.GetModel(), planes.bed.gpu.GetMemory(), faults, 0,
           {.relocations = planes.Sent().references}) {
    const std::span<const uint32_t> dwords = planes.Sent().dwords;
    for (size_t at = 0; at < dwords.size(); at += sim::PacketLength(dwords[at])) {
        const sim::Packet packet{dwords.subspan(at, sim::PacketLength(dwords[at]))};
        const bool isShader = packet.GetOpcode() == sim::Opcode::SetShReg;
        if (!isShader && packet.GetOpcode() != sim::Opcode::SetContextReg) continue;
        uint32_t number =
            (isShader ? sim::kShaderSpace : sim::kContextSpace).first + (packet.words[1] & 0xFFFF);
        for (const uint32_t value : packet.words.subspan(2)) registers.Write(number++, value);
    }
}

std::vector<uint32_t> ProgramView::RegistersFrom(uint32_t first, size_t count) const {
    std::vector<uint32_t> values;
    for (size_t i = 0; i < count; ++i) values.push_back(registers[first + i]);
    return values;
}

}  // namespace mmd
