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

/// One for each way in which GPUs are told about planes.
inline constexpr sim::Chip kPlaneChips[] = {
    sim::kChip110, sim::kChip120, sim::kChip125,          sim::ChipFor(130, 0), sim::kChip130, sim::kChip135,
    sim::kChip141, sim::kChip142, sim::ChipFor(142, 145), sim::kChip143,        sim::kChip146,
};

/// A device with surfaces, whose command streams run on the host's GPU.
struct PlaneBed : SurfaceBed {
    explicit PlaneBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    /// Runs `write` as a sequence of its own.
    void Run(const std::function<void(PacketWriter&)>& write, EngineKind kind = EngineKind::Graphics,
             bool wantPreamble = false);
    const sim::SentWork& Sent() const { return bed.journal.submissions.back(); }
};

/// What a program finds that runs at the end of the last sequence.
struct ProgramView {
    explicit ProgramView(PlaneBed& planes);

    std::vector<uint32_t> RegistersFrom(uint32_t first, size_t count) const;

    sim::RegisterFile registers;
    sim::FaultLog faults;
    sim::Work work;  ///< may touch what the sequence named
};

}  // namespace mmd
