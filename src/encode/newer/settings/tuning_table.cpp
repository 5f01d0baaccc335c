#include "encode/newer/settings/tuning_table.h"

#include <algorithm>
#include <span>

namespace mmd {
namespace {

constexpr uint32_t kNone = 0;
constexpr std::nullopt_t kUnsupported = std::nullopt;

/// How the engine numbers the kinds of pictures.
constexpr std::array<uint32_t, 9> kUsageCodes{0, 4, 5, 6, 1, 2, 3, 7, 8};
constexpr uint32_t kFirstWideUsage = 4;
constexpr std::array<uint32_t, 9> kTableUsageCodes{0, 1, 2, 3, 4, 8, 6, 7, 5};

/// Which table the wishes of an HEVC stream lead to: the first row that fits, or else none.
struct HevcChoice {
    static constexpr uint32_t kAny = UINT32_MAX;

    uint32_t flag = kAny, select = kAny, depth = kAny;
    uint32_t outputSelect = kAny, outputDepth = kAny, lastFlag = kAny;
    std::optional<uint32_t> table = kNone;

    constexpr bool Fits(const HevcChoice& wish) const {
        const auto fits = [](uint32_t own, uint32_t wanted) { return own == kAny || own == wanted; };
        return fits(flag, wish.flag) && fits(select, wish.select) && fits(depth, wish.depth) &&
               fits(outputSelect, wish.outputSelect) && fits(outputDepth, wish.outputDepth) &&
               fits(lastFlag, wish.lastFlag);
    }
};

constexpr uint32_t kAny = HevcChoice::kAny;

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

std::optional<uint32_t> TableFor(const HevcChoice& wish, std::span<const HevcChoice> rows) {
    const auto row = std::ranges::find_if(rows, [&wish](const HevcChoice& each) { return each.Fits(wish); });
    return row == rows.end() ? kNone : row->table;
}

}  // namespace

std::optional<uint32_t> ChooseH264Table(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t usage = session.Value(properties.usage);
    const uint32_t select = session.Value(properties.select), depth = session.Value(properties.depth);
    if (usage == 0) return kNone;
    if (select == 0) return 2;
    if (usage >= 4 && usage <= 6) return select == 4 ? 1 : kNone;
    if (select == 2) return depth == 2 ? 3 : kNone;
    if (select == 4) return depth == 2 ? 6 : 3;
    return kNone;
}

std::optional<uint32_t> ChooseHevcTable(const SessionProperties& session,
                                        const TuningProperties& properties) {
    const uint32_t usage = kUsageCodes[session.Value(properties.usage)];
    if (usage == 0) return kNone;
    const HevcChoice choice{
        .flag = session.Value(properties.secondFlag),
        .select = session.Value(properties.select),
        .depth = session.Value(properties.depth),
        .outputSelect = session.Value(properties.outputSelect),
        .outputDepth = properties.outputDepth ? session.Value(*properties.outputDepth) : 0,
        .lastFlag = session.Value(properties.lastFlag)};
    return usage < kFirstWideUsage ? TableFor(choice, kNarrowChoices) : TableFor(choice, kWideChoices);
}

Status TuningTable::Load(GpuDevice& device, const SessionProperties& session,
                         const TuningProperties& properties, const SurfaceRequest& request,
                         bool copiesInput) {
    const uint32_t usage = kUsageCodes[session.Value(properties.usage)];
    const uint32_t depth = properties.outputDepth ? session.Value(*properties.outputDepth) : 0;
    options_ = {session.Value(properties.outputSelect), session.Value(properties.lastFlag),
                session.Value(properties.outputFlag), depth};
    selectsOfCopies_ = {options_[0], 0, options_[1], 0, options_[2], options_[3], 0};
    if (copiesInput) {
        selects_ = selectsOfCopies_;
        return Status::Ok;
    }
    hasUsage_ = usage != 0;
    selects_ = {session.Value(properties.select),
                usage >= kFirstWideUsage,
                session.Value(properties.firstFlag),
                session.Value(properties.secondFlag),
                session.Value(properties.thirdFlag),
                hasUsage_ ? session.Value(properties.depth) : depth,
                kTableUsageCodes[usage]};
    const std::optional<uint32_t> id = properties.choose(session, properties);
    if (!id) return Status::NotSupported;
    if (*id == kNone) return Status::Ok;
    table_ = LoadDefinitionsTable(device, *id, request);
    return table_ ? Status::Ok : Status::Failed;
}

void TuningTable::WriteChoice(PacketBuilder& packets, bool isCopy) const {
    const auto& [select, isWide, first, second, third, depth, usage] = isCopy ? selectsOfCopies_ : selects_;
    packets.Write(Packet::TableSelect, {select, isWide, first, second, third, depth, usage});
    packets.Write(Packet::TableOptions, {options_[0], options_[1], options_[2], options_[3]});
}

void TuningTable::WriteTable(PacketBuilder& packets) const {
    constexpr uint32_t kFormat = 1728;
    if (table_) packets.Write(Packet::Table, {table_.buffer->MainPlane(), table_.bytes, kFormat});
}

}  // namespace mmd
