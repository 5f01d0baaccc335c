#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/settings/definitions_file.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties that say with which values an engine is tuned, and for what kind of pictures.
struct TuningProperties {
    uint8_t usage, select, depth;
    uint8_t firstFlag, secondFlag, thirdFlag;
    uint8_t outputSelect, outputFlag, lastFlag;
    std::optional<uint8_t> outputDepth{};
    /// Which table of the file the engine needs: 0 for none, empty when it can't code such pictures.
    std::optional<uint32_t> (*choose)(const SessionProperties&, const TuningProperties&);
};

std::optional<uint32_t> ChooseH264Table(const SessionProperties& session, const TuningProperties& properties);
std::optional<uint32_t> ChooseHevcTable(const SessionProperties& session, const TuningProperties& properties);

/// Tunes an engine with a table from the file of definitions.
class TuningTable {
public:
    /// `copiesInput`: the engine gets copies of the pictures in one format, and no table.
    Status Load(GpuDevice& device, const SessionProperties& session, const TuningProperties& properties,
                const SurfaceRequest& request, bool copiesInput);

    /// Whether the engine learns that it gets pictures of another kind than the stream's.
    bool HasUsage() const { return hasUsage_; }
    /// What the engine is told once. `isCopy`: the picture is of the stream's kind, not of the one that the
    /// application has named.
    void WriteChoice(PacketBuilder& packets, bool isCopy) const;
    /// With each task.
    void WriteTable(PacketBuilder& packets) const;

private:
    DefinitionsTable table_;
    std::array<uint32_t, 7> selects_{}, selectsOfCopies_{};
    std::array<uint32_t, 4> options_{};
    bool hasUsage_ = false;
};

}  // namespace mmd
