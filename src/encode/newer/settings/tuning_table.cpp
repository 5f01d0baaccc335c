#include "encode/newer/settings/tuning_table.h"

#include <algorithm>
#include <span>

namespace mmd {
namespace {

// Results of the choice, besides the number of a table in "vyrefctb.dat".
constexpr uint32_t kNoTable = 0;
constexpr std::nullopt_t kUnsupported = std::nullopt;

/// The engine's code for each value of the property `kInputKind`, that is, for each input format. From code 4
/// on, the engine is told that the format is wide.
constexpr std::array<uint32_t, 9> kKindCodes{0, 4, 5, 6, 1, 2, 3, 7, 8};
constexpr uint32_t kFirstWideKind = 4;
/// For each of these codes, the number that stands for it in the packet `TableSelect`.
constexpr std::array<uint32_t, 9> kTableKindCodes{0, 1, 2, 3, 4, 8, 6, 7, 5};

/// A rule for the choice of an HEVC stream's table: if the session's properties have these values, the engine
/// needs `table`. Values that a rule doesn't name may be any. The first rule that fits decides; if none does,
/// the engine needs no table. Only the engine knows what the values mean.
struct HevcChoice {
    static constexpr uint32_t kAny = UINT32_MAX;

    uint32_t flagB = kAny, option = kAny, depth = kAny;
    uint32_t outputOption = kAny, hasTenBits = kAny, outputFlagA = kAny;
    std::optional<uint32_t> table = kNoTable;

    constexpr bool Fits(const HevcChoice& stream) const {
        const auto fits = [](uint32_t own, uint32_t ofStream) { return own == kAny || own == ofStream; };
        return fits(flagB, stream.flagB) && fits(option, stream.option) && fits(depth, stream.depth) &&
               fits(outputOption, stream.outputOption) && fits(hasTenBits, stream.hasTenBits) &&
               fits(outputFlagA, stream.outputFlagA);
    }
};

// For input that isn't wide.
constexpr HevcChoice kNarrowChoices[] = {
    {.flagB = 0, .option = 4, .outputOption = 0, .table = 1},
    {.flagB = 0},
    {.option = 0, .outputOption = 4, .table = kUnsupported},
    {.option = 0, .depth = 0, .outputOption = 0, .hasTenBits = 0, .table = 2},
    {.option = 0, .depth = 0, .outputOption = 0, .hasTenBits = 1, .table = kUnsupported},
    {.option = 0, .depth = 1, .outputOption = 0, .table = 2},
    {.option = 4, .outputOption = 0, .table = 1},
    {.option = 4, .outputOption = 4, .hasTenBits = 1, .table = 1},
    {.option = 4, .table = kUnsupported},
};

// For wide input.
constexpr HevcChoice kWideChoices[] = {
    {.option = 0, .depth = 0, .outputOption = 0, .hasTenBits = 0, .table = 2},
    {.option = 0, .depth = 0, .outputOption = 0, .hasTenBits = 1, .table = kUnsupported},
    {.option = 0, .depth = 1, .outputOption = 0, .table = 2},
    {.option = 0, .depth = 0, .outputOption = 4, .hasTenBits = 1, .outputFlagA = 0, .table = 10},
    {.option = 0, .depth = 0, .outputOption = 4, .hasTenBits = 1, .outputFlagA = 1, .table = 11},
    {.option = 0, .outputOption = 4, .table = kUnsupported},
    {.option = 2, .depth = 2, .outputOption = 0, .hasTenBits = 0, .table = 3},
    {.option = 2, .depth = 2, .outputOption = 0, .hasTenBits = 1, .table = 2},
    {.option = 2, .depth = 2, .outputOption = 4, .outputFlagA = 0, .table = 5},
    {.option = 2, .depth = 2, .outputOption = 4, .outputFlagA = 1, .table = 7},
    {.option = 4, .depth = 2, .outputOption = 0, .hasTenBits = 0, .table = 6},
    {.option = 4, .depth = 2, .outputOption = 0, .hasTenBits = 1, .table = kUnsupported},
    {.option = 4, .depth = 2, .outputOption = 4, .hasTenBits = 1, .table = 6},
    {.option = 4, .depth = 2},
    {.option = 4, .outputOption = 0, .table = 3},
    {.option = 4, .outputOption = 4, .hasTenBits = 1, .outputFlagA = 0, .table = 8},
    {.option = 4, .outputOption = 4, .hasTenBits = 1, .outputFlagA = 1, .table = 9},
    {.option = 4},
    {.outputOption = 4, .hasTenBits = 0, .table = kUnsupported},
};

/// The table of the first rule that fits the values of `stream`.
std::optional<uint32_t> TableFor(const HevcChoice& stream, std::span<const HevcChoice> rules) {
    const auto rule =
        std::ranges::find_if(rules, [&stream](const HevcChoice& each) { return each.Fits(stream); });
    return rule == rules.end() ? kNoTable : rule->table;
}

}  // namespace

/// The table for an H.264 stream; never empty. Only the engine knows what the compared values mean.
std::optional<uint32_t> ChooseH264Table(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t kind = kKindCodes[session.Value(properties.kind)];
    const uint32_t option = session.Value(properties.option), depth = session.Value(properties.depth);
    if (kind == 0) return kNoTable;
    if (option == 0) return 2;
    if (kind < kFirstWideKind) return option == 4 ? 1 : kNoTable;
    if (option == 2) return depth == 2 ? 3 : kNoTable;
    if (option == 4) return depth == 2 ? 6 : 3;
    return kNoTable;
}

/// The table for an HEVC stream. Empty if the engine can't encode the input.
std::optional<uint32_t> ChooseHevcTable(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t kind = kKindCodes[session.Value(properties.kind)];
    if (kind == 0) return kNoTable;
    const HevcChoice stream{.flagB = session.Value(properties.flagB),
                            .option = session.Value(properties.option),
                            .depth = session.Value(properties.depth),
                            .outputOption = session.Value(properties.outputOption),
                            .hasTenBits = properties.hasTenBits ? session.Value(*properties.hasTenBits) : 0,
                            .outputFlagA = session.Value(properties.outputFlagA)};
    return kind < kFirstWideKind ? TableFor(stream, kNarrowChoices) : TableFor(stream, kWideChoices);
}

/// Reads the formats of input and stream from the properties, and loads the table for the conversion.
Status TuningTable::Load(GpuDevice& device, const SessionProperties& session,
                         const TuningProperties& properties, const SurfaceRequest& request,
                         bool copiesInput) {
    const uint32_t kind = kKindCodes[session.Value(properties.kind)];
    const uint32_t hasTenBits = properties.hasTenBits ? session.Value(*properties.hasTenBits) : 0;
    output_ = {.option = session.Value(properties.outputOption),
               .flagA = session.Value(properties.outputFlagA),
               .flagC = session.Value(properties.outputFlagC),
               .depth = hasTenBits};
    if (copiesInput) {
        input_ = LikeOutput();
        return Status::Ok;
    }
    hasOtherKind_ = kind != 0;
    input_ = {.option = session.Value(properties.option),
              .isWide = kind >= kFirstWideKind,
              .flagA = session.Value(properties.flagA),
              .flagB = session.Value(properties.flagB),
              .flagC = session.Value(properties.flagC),
              // Input in the stream's format also has its depth, whatever the property for other input says.
              .depth = hasOtherKind_ ? session.Value(properties.depth) : hasTenBits,
              .kind = kTableKindCodes[kind]};
    const std::optional<uint32_t> id = properties.choose(session, properties);
    if (!id) return Status::NotSupported;
    if (*id == kNoTable) return Status::Ok;
    table_ = LoadDefinitionsTable(device, *id, request);
    return table_ ? Status::Ok : Status::Failed;
}

void TuningTable::WriteChoice(PacketBuilder& packets, bool isCopy) const {
    packets.Write(Packet::TableSelect, isCopy ? LikeOutput() : input_);
    packets.Write(Packet::TableOptions, output_);
}

void TuningTable::WriteTable(PacketBuilder& packets) const {
    if (!table_) return;
    packets.Write(Packet::Table, packet::Table{.bytes = table_.bytes},
                  {{&packet::Table::address, table_.buffer->MainPlane()}});
}

}  // namespace mmd
