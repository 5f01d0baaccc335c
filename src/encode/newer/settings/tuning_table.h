#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/settings/definitions_file.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// Numbers of the properties that describe the formats of the input pictures and of the stream. Only the
/// engine knows what options and flags mean.
struct TuningProperties {
    uint8_t kind;  ///< the property's value is 0 if the input has the stream's format, else another, like RGB
    uint8_t option, flagA, flagB, flagC, depth;      ///< of the input
    uint8_t outputOption, outputFlagA, outputFlagC;  ///< of the stream, as the next one
    std::optional<uint8_t> hasTenBits{};             ///< empty for H.264, which has no such property
    /// Chooses the table with which the engine converts the input: a number for `LoadDefinitionsTable`, 0 if
    /// the engine needs none, or empty if it can't convert this input.
    std::optional<uint32_t> (*choose)(const SessionProperties&, const TuningProperties&) = nullptr;

    /// From `P`, the list of an interface's property numbers.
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

/// Tells an engine the formats of its input and of the stream, and gives it the table of values with which it
/// converts one into the other.
class TuningTable {
public:
    /// Reads the properties and loads the table. `copiesInput`: the engine gets copies of the pictures in the
    /// stream's format, and needs no table. `NotSupported`: it can't encode such pictures.
    Status Load(GpuDevice& device, const SessionProperties& session, const TuningProperties& properties,
                const SurfaceRequest& request, bool copiesInput);

    /// Whether the engine is told that the input has another format than the stream.
    bool HasOtherKind() const { return hasOtherKind_; }
    /// Writes the packets with both formats, which hold until others are sent. `isCopy`: the next picture is
    /// a copy that the library has converted to the stream's format.
    void WriteChoice(PacketBuilder& packets, bool isCopy) const;
    /// Writes where the table lies, if there is one. Each task needs it.
    void WriteTable(PacketBuilder& packets) const;

private:
    /// Describes input that has the stream's format.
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
