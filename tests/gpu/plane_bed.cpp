/*
 * Runs command sequences on a simulated GPU and rebuilds the register values that the last one
 * leaves, so that tests can check them.
 */
#include "gpu/plane_bed.h"

#include <gtest/gtest.h>

#include "gpu/device_stream.h"

namespace mmd {

void PlaneBed::Run(const std::function<void(PacketWriter&)>& write, EngineKind kind, bool wantPreamble) {
    const auto writer = device.GetEngineWriter(kind);
    EngineStream stream;
    EXPECT_EQ(writer->Context().Open({}, stream), Status::Ok);
    RunCommands(*writer, write, wantPreamble);
    writer->Context().Close(stream);
}

// At least one sequence must have been submitted. `work` is given `faults`, which is declared
// before it and so exists already.
ProgramView::ProgramView(PlaneBed& planes)
    : work(planes.bed.gpu.GetModel(), planes.bed.gpu.GetMemory(), faults, 0,
           {.relocations = planes.Sent().references}) {
    ForEachRegisterWrite(planes.Sent(), [&](uint32_t number, std::span<const uint32_t> values) {
        // Successive values go to successive registers: three values from 0x10 on fill 0x10 to
        // 0x12.
        for (const uint32_t value : values) registers.Write(number++, value);
    });
}

std::vector<uint32_t> ProgramView::RegistersFrom(uint32_t first, size_t count) const {
    std::vector<uint32_t> values;
    for (size_t i = 0; i < count; ++i) values.push_back(registers[first + i]);
    return values;
}

}  // namespace mmd
