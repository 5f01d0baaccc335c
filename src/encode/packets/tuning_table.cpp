/*
 * Picks a tuning table from the properties that an application has set, loads it and tells the
 * engine about it. `Load` stores the words for the packets and calls the codec's function through
 * `properties.choose`, which yields the number of a table, 0 for none, or nothing if the
 * combination isn't supported. `WriteChoice` and `WriteTable` only write what `Load` has stored,
 * so it has to run first.
 */
#include "encode/packets/tuning_table.h"

namespace mmd {
namespace {

// The two differ for the caller: `Load` succeeds without a table on `kNone`, but returns
// `NotSupported` on `kUnsupported`.
constexpr uint32_t kNone = 0;
constexpr std::nullopt_t kUnsupported = std::nullopt;

/// How the engine numbers the kinds of pictures.
constexpr std::array<uint32_t, 9> kUsageCodes{0, 4, 5, 6, 1, 2, 3, 7, 8};
// Compared with mapped codes, not with the property: values 4 to 6 become codes 1 to 3, which are
// narrow, and the other nonzero values become 4 to 8.
constexpr uint32_t kFirstWideUsage = 4;
// Indexed by the mapped code. A property value of 2 becomes code 5 and is sent as 8.
constexpr std::array<uint32_t, 9> kTableUsageCodes{0, 1, 2, 3, 4, 8, 6, 7, 5};

/// Pictures with few special wishes.
std::optional<uint32_t> ChoosePlain(uint32_t depth, uint32_t outputDepth) {
    // The output's depth matters only if the picture's own depth is 0.
    if (depth == 1) return 2;
    if (depth != 0) return kNone;
    if (outputDepth == 1) return kUnsupported;
    return outputDepth == 0 ? 2 : kNone;
}

struct HevcChoice {
    uint32_t select, flag, depth, outputSelect, outputDepth, lastFlag;
};

// For usage codes 1 to 3. Without the flag no combination is refused; with it, an output that
// doesn't suit the selected input is.
std::optional<uint32_t> ChooseNarrow(const HevcChoice& c) {
    if (c.flag == 0) return c.select == 4 && c.outputSelect == 0 ? 1 : kNone;
    if (c.select == 0) {
        if (c.outputSelect == 4) return kUnsupported;
        // The explicit optional gives both branches the same type.
        return c.outputSelect == 0 ? ChoosePlain(c.depth, c.outputDepth) : std::optional(kNone);
    }
    if (c.select != 4) return kNone;
    if (c.outputSelect == 0 || (c.outputSelect == 4 && c.outputDepth == 1)) return 1;
    return kUnsupported;
}

// For usage codes from 4 on. The cases with a depth of 2 come first, so the later test for a
// select of 4 meets other depths only.
std::optional<uint32_t> ChooseWide(const HevcChoice& c) {
    // Reduced to 0 or 1 because it is added to table numbers below: 8 becomes 9, and 10 becomes
    // 11.
    const uint32_t last = c.lastFlag != 0 ? 1 : 0;
    const auto otherwise = [&]() -> std::optional<uint32_t> {
        return c.outputSelect == 4 && c.outputDepth == 0 ? kUnsupported : std::optional(kNone);
    };
    if (c.select == 2 && c.depth == 2) {
        if (c.outputSelect == 4) return last != 0 ? 7 : 5;
        if (c.outputSelect != 0) return kNone;
        return c.outputDepth == 0 ? 3 : c.outputDepth == 1 ? 2 : kNone;
    }
    if (c.select == 4 && c.depth == 2) {
        if (c.outputSelect == 4 && c.outputDepth == 1) return 6;
        if (c.outputSelect != 0) return kNone;
        if (c.outputDepth == 1) return kUnsupported;
        return c.outputDepth == 0 ? 6 : kNone;
    }
    if (c.select == 0) {
        if (c.outputSelect == 0) return ChoosePlain(c.depth, c.outputDepth);
        if (c.outputSelect != 4) return kNone;
        if (c.depth == 0 && c.outputDepth == 1) return 10 + last;
        return kUnsupported;
    }
    if (c.select == 4) {
        if (c.outputSelect == 0) return 3;
        return c.outputSelect == 4 && c.outputDepth == 1 ? 8 + last : kNone;
    }
    // Reached with a select of 2 whose depth isn't 2, and with selects other than 0, 2 and 4.
    return otherwise();
}

}  // namespace

// Works on the property's own usage values, where 4 to 6 are the ones that HEVC treats as narrow.
// It refuses nothing: combinations without a table yield `kNone`. Usage 1 with select 4 gives
// table 6 at depth 2, and table 3 at other depths.
std::optional<uint32_t> ChooseH264Table(const PropertyGraph& graph, const TuningProperties& properties) {
    const uint32_t usage = graph.Value(properties.usage);
    const uint32_t select = graph.Value(properties.select), depth = graph.Value(properties.depth);
    if (usage == 0) return kNone;
    if (select == 0) return 2;
    if (usage >= 4 && usage <= 6) return select == 4 ? 1 : kNone;
    if (select == 2) return depth == 2 ? 3 : kNone;
    if (select == 4) return depth == 2 ? 6 : 3;
    return kNone;
}

std::optional<uint32_t> ChooseHevcTable(const PropertyGraph& graph, const TuningProperties& properties) {
    const uint32_t usage = kUsageCodes[graph.Value(properties.usage)];
    if (usage == 0) return kNone;
    // A codec without a property for the output's depth counts as having depth 0.
    const HevcChoice choice{.select = graph.Value(properties.select),
                            .flag = graph.Value(properties.secondFlag),
                            .depth = graph.Value(properties.depth),
                            .outputSelect = graph.Value(properties.outputSelect),
                            .outputDepth = properties.outputDepth ? graph.Value(*properties.outputDepth) : 0,
                            .lastFlag = graph.Value(properties.lastFlag)};
    return usage < kFirstWideUsage ? ChooseNarrow(choice) : ChooseWide(choice);
}

Status TuningTable::Load(MmdDeviceBase& device, const PropertyGraph& graph,
                         const TuningProperties& properties, const SurfaceRequest& request,
                         bool copiesInput) {
    const uint32_t usage = kUsageCodes[graph.Value(properties.usage)];
    const uint32_t depth = properties.outputDepth ? graph.Value(*properties.outputDepth) : 0;
    options_ = {graph.Value(properties.outputSelect), graph.Value(properties.lastFlag),
                graph.Value(properties.outputFlag), depth};
    // With copied input, the words for the input repeat those of the output, and no table is
    // chosen.
    if (copiesInput) {
        selects_ = {options_[0], 0, options_[1], 0, options_[2], options_[3], 0};
        return Status::Ok;
    }
    selects_ = {graph.Value(properties.select),
                usage >= kFirstWideUsage,
                graph.Value(properties.firstFlag),
                graph.Value(properties.secondFlag),
                graph.Value(properties.thirdFlag),
                graph.Value(properties.depth),
                kTableUsageCodes[usage]};
    const std::optional<uint32_t> id = properties.choose(graph, properties);
    // The words are already stored here, so only the returned status tells that the choice can't
    // be used.
    if (!id) return Status::NotSupported;
    if (*id == kNone) return Status::Ok;
    table_ = LoadDefinitionsTable(device, *id, request);
    return table_ ? Status::Ok : Status::Failed;
}

// For a converted picture the output's depth replaces the input's in this packet alone; the stored
// words stay as they are for later pictures.
void TuningTable::WriteChoice(IbBuilder& packets, bool isConverted) const {
    packets.Write(Packet::TableSelect, {selects_[0], selects_[1], selects_[2], selects_[3], selects_[4],
                                        isConverted ? options_[3] : selects_[5], selects_[6]});
    packets.Write(Packet::TableOptions, {options_[0], options_[1], options_[2], options_[3]});
}

void TuningTable::WriteTable(IbBuilder& packets) const {
    constexpr uint32_t kFormat = 1728;
    if (table_) packets.Write(Packet::Table, {table_.buffer->MainPlane(), table_.bytes, kFormat});
}

}  // namespace mmd
