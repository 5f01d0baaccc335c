#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/settings/definitions_file.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties that say with which values an engine is tuned, and for what kind of pictures.
struct TuningProperties {
    uint8_t kind;
    uint8_t option, flagA, flagB, flagC, depth;
    uint8_t outputOption, outputFlagA, outputFlagC;
    std::optional<uint8_t> hasTenBits{};  ///< the output
    /// Which table of the file the engine needs: 0 for none, empty when it can't code such pictures.
    std::optional<uint32_t> (*choose)(const SessionProperties&, const TuningProperties&) = nullptr;

    /// With the numbers that an interface's property list has for them.
    template <class P>
    static constexpr TuningProperties Of() {
        TuningProperties tuning{.kind = P::kInputKind,
                                .option = P::kInputOption,
                                .flagA = P::kInputFlagA,
                                .flagB = P::kInputFlagB,
                                .flagC = P::kInputFlagC,
                                .depth = P::kInputDepth,
                                .outputOption = P::kOutputOption,
                                .outputFlagA = P::kOutputFlagA,
                                .outputFlagC = P::kOutputFlagC};
        if constexpr (requires { P::kHasTenBits; }) tuning.hasTenBits = P::kHasTenBits;
        return tuning;
    }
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
    bool HasOtherKind() const { return hasOtherKind_; }
    /// What the engine is told once. `isCopy`: the picture is of the stream's kind, not of the one that the
    /// application has named.
    void WriteChoice(PacketBuilder& packets, bool isCopy) const;
    /// With each task.
    void WriteTable(PacketBuilder& packets) const;

private:
    packet::TableSelect LikeOutput() const {
        return {
            .option = output_.option, .flagA = output_.flagA, .flagC = output_.flagC, .depth = output_.depth};
    }

    DefinitionsTable table_;
    packet::TableSelect input_;
    packet::TableOptions output_;
    bool hasOtherKind_ = false;
};

}  // namespace mmd
