#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/work.h"

namespace mmd {

/// A GPU for each way in which planes are described.
inline constexpr sim::Chip kPlaneChips[] = {
    sim::kChip110, sim::kChip120, sim::kChip125,          sim::ChipFor(130, 0), sim::kChip130, sim::kChip135,
    sim::kChip141, sim::kChip142, sim::ChipFor(142, 145), sim::kChip143,        sim::kChip146,
};

/// A device with surfaces, whose command streams run on the host's GPU.
struct PlaneBed : SurfaceBed {
    explicit PlaneBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    /// Runs the commands of `write` as a sequence of their own.
    void Run(const std::function<void(PacketWriter&)>& write, EngineKind kind = EngineKind::Graphics,
             bool wantPreamble = false);
    const sim::SentWork& Sent() const { return bed.journal.submissions.back(); }
};

/// The registers and the memory that a program sees at the end of the last sequence.
struct ProgramView {
    explicit ProgramView(PlaneBed& planes);

    std::vector<uint32_t> RegistersFrom(uint32_t first, size_t count) const;

    sim::RegisterFile registers;
    sim::FaultLog faults;
    sim::Work work;  ///< may access the allocations that the sequence references
};

}  // namespace mmd
