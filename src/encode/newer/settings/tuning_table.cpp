#include "encode/newer/settings/tuning_table.h"

#include <algorithm>
#include <span>

namespace mmd {
namespace {

constexpr uint32_t kNone = 0;
constexpr std::nullopt_t kUnsupported = std::nullopt;

/// The engine's code for each value of the property `kInputKind`, that is, for each input format. It isn't
/// known which formats these are; from code 4 on, the engine is told that they are wide.
constexpr std::array<uint32_t, 9> kKindCodes{0, 4, 5, 6, 1, 2, 3, 7, 8};
constexpr uint32_t kFirstWideKind = 4;
/// The number for each of these codes in the packet `TableSelect`.
constexpr std::array<uint32_t, 9> kTableKindCodes{0, 1, 2, 3, 4, 8, 6, 7, 5};

/// A row of the tables that choose an HEVC stream's tuning table: the first row whose values all fit the
/// session's properties decides. If none does, the engine needs no table.
struct HevcChoice {
    static constexpr uint32_t kAny = UINT32_MAX;

    uint32_t flagB = kAny, option = kAny, depth = kAny;
    uint32_t outputOption = kAny, hasTenBits = kAny, outputFlagA = kAny;
    std::optional<uint32_t> table = kNone;

    constexpr bool Fits(const HevcChoice& stream) const {
        const auto fits = [](uint32_t own, uint32_t wanted) { return own == kAny || own == wanted; };
        return fits(flagB, stream.flagB) && fits(option, stream.option) && fits(depth, stream.depth) &&
               fits(outputOption, stream.outputOption) && fits(hasTenBits, stream.hasTenBits) &&
               fits(outputFlagA, stream.outputFlagA);
    }
};

constexpr uint32_t kAny = HevcChoice::kAny;

// For input whose code is below 4. Values that a row leaves out at its end are `kAny`, and its table `kNone`.
// flagB, option, depth; outputOption, hasTenBits, outputFlagA; table
constexpr HevcChoice kNarrowChoices[] = {
    {0, 4, kAny, 0, kAny, kAny, 1},
    {0},
    {kAny, 0, kAny, 4, kAny, kAny, kUnsupported},
    {kAny, 0, 0, 0, 0, kAny, 2},
    {kAny, 0, 0, 0, 1, kAny, kUnsupported},
    {kAny, 0, 1, 0, kAny, kAny, 2},
    {kAny, 4, kAny, 0, kAny, kAny, 1},
    {kAny, 4, kAny, 4, 1, kAny, 1},
    {kAny, 4, kAny, kAny, kAny, kAny, kUnsupported},
};

// The same for the other codes.
constexpr HevcChoice kWideChoices[] = {
    {kAny, 0, 0, 0, 0, kAny, 2},
    {kAny, 0, 0, 0, 1, kAny, kUnsupported},
    {kAny, 0, 1, 0, kAny, kAny, 2},
    {kAny, 0, 0, 4, 1, 0, 10},
    {kAny, 0, 0, 4, 1, 1, 11},
    {kAny, 0, kAny, 4, kAny, kAny, kUnsupported},
    {kAny, 2, 2, 0, 0, kAny, 3},
    {kAny, 2, 2, 0, 1, kAny, 2},
    {kAny, 2, 2, 4, kAny, 0, 5},
    {kAny, 2, 2, 4, kAny, 1, 7},
    {kAny, 4, 2, 0, 0, kAny, 6},
    {kAny, 4, 2, 0, 1, kAny, kUnsupported},
    {kAny, 4, 2, 4, 1, kAny, 6},
    {kAny, 4, 2},
    {kAny, 4, kAny, 0, kAny, kAny, 3},
    {kAny, 4, kAny, 4, 1, 0, 8},
    {kAny, 4, kAny, 4, 1, 1, 9},
    {kAny, 4},
    {kAny, kAny, kAny, 4, 0, kAny, kUnsupported},
};

std::optional<uint32_t> TableFor(const HevcChoice& stream, std::span<const HevcChoice> rows) {
    const auto row =
        std::ranges::find_if(rows, [&stream](const HevcChoice& each) { return each.Fits(stream); });
    return row == rows.end() ? kNone : row->table;
}

}  // namespace

/// The number of the tuning table for an H.264 stream. Only the engine knows what the compared values mean.
std::optional<uint32_t> ChooseH264Table(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t kind = session.Value(properties.kind);
    const uint32_t option = session.Value(properties.option), depth = session.Value(properties.depth);
    if (kind == 0) return kNone;
    if (option == 0) return 2;
    if (kind >= 4 && kind <= 6) return option == 4 ? 1 : kNone;
    if (option == 2) return depth == 2 ? 3 : kNone;
    if (option == 4) return depth == 2 ? 6 : 3;
    return kNone;
}

/// The number of the tuning table for an HEVC stream: 0 for none, empty if the engine can't encode the input.
std::optional<uint32_t> ChooseHevcTable(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t kind = kKindCodes[session.Value(properties.kind)];
    if (kind == 0) return kNone;
    const HevcChoice choice{.flagB = session.Value(properties.flagB),
                            .option = session.Value(properties.option),
                            .depth = session.Value(properties.depth),
                            .outputOption = session.Value(properties.outputOption),
                            .hasTenBits = properties.hasTenBits ? session.Value(*properties.hasTenBits) : 0,
                            .outputFlagA = session.Value(properties.outputFlagA)};
    return kind < kFirstWideKind ? TableFor(choice, kNarrowChoices) : TableFor(choice, kWideChoices);
}

/// Reads both formats from the properties, and loads the table of values for the conversion between them.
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
    if (*id == kNone) return Status::Ok;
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
