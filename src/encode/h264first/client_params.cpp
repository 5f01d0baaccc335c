#include <algorithm>
#include <span>

#include "encode/h264first/encode_params.h"
#include "services/bytes.h"

namespace mmd {
namespace {

enum class Rule : uint8_t {
    Plain,
    Flag,    ///< 1 stays, all else becomes 0
    Switch,  ///< 2 stays, all else becomes 1
    Byte,
    Bits22,  ///< bits above these belong to whoever has the record
    Bits17,
};

/// A run of words that an application's record and a session's have in common.
struct ClientField {
    uint16_t client, record;
    uint8_t words = 1;
    uint8_t flag = kAlways;  ///< bit of the record's flags that says that the application knows the field
    uint8_t version = 0;     ///< from which on there is such a field
    Rule rule = Rule::Plain;

    static constexpr uint8_t kAlways = 0xFF;
};

constexpr uint8_t kAlways = ClientField::kAlways;

constexpr ClientField kPictureFields[] = {{8, 4, 14},
                                          {72, 68},
                                          {84, 84, 1, 0, 3},
                                          {88, 88, 1, 1, 3},
                                          {92, 92, 1, 2, 3},
                                          {100, 96, 1, 4, 3},
                                          {108, 60, 1, 6, 3},
                                          {112, 100, 1, 7, 4},
                                          {116, 120, 1, 7, 4, Rule::Flag},
                                          {120, 124, 1, 8, 6},
                                          {124, 128, 1, 9, 6, Rule::Switch},
                                          {128, 132, 1, 9, 6}};
constexpr ClientField kRateFields[] = {
    {8, 200, 4},        {24, 236},          {28, 216, 4},        {44, 232},
    {48, 244, 1, 0, 3}, {52, 240, 1, 1, 3}, {56, 264, 1, 2, 4},  {60, 268, 1, 3, 4},
    {64, 272, 1, 4, 4}, {68, 276, 1, 5, 4}, {72, 280, 1, 6, 4},  {76, 284, 1, 7, 4},
    {80, 288, 1, 8, 4}, {84, 292, 1, 9, 6}, {88, 296, 1, 10, 7}, {92, 300, 1, 11, 7}};
constexpr ClientField kMotionFields[] = {{8, 1032, 20}, {88, 1112, 4, 0, 6}};
constexpr ClientField kSecondMotionFields[] = {
    {8, 1128, 4}, {24, 1168, 2}, {32, 1176, 1, kAlways, 0, Rule::Byte}, {36, 1144, 6, 0, 6}};
constexpr ClientField kVuiFields[] = {{8, 1184, 1, kAlways, 0, Rule::Flag},
                                      {12, 1188, 3},
                                      {24, 1200, 1, kAlways, 0, Rule::Flag},
                                      {28, 1204},
                                      {32, 1208, 1, kAlways, 0, Rule::Flag},
                                      {36, 1212, 2},
                                      {44, 1220, 1, kAlways, 0, Rule::Flag},
                                      {48, 1224, 3},
                                      {60, 1236, 1, kAlways, 0, Rule::Flag},
                                      {64, 1240, 2},
                                      {72, 1248, 1, kAlways, 0, Rule::Flag},
                                      {76, 1252, 3},
                                      {88, 1264, 1, kAlways, 0, Rule::Flag},
                                      {92, 1268, 3},
                                      {232, 1408},
                                      {360, 1536},
                                      {488, 1664, 5},
                                      {508, 1684, 1, kAlways, 0, Rule::Flag},
                                      {512, 1688, 1, kAlways, 0, Rule::Flag},
                                      {516, 1692, 7}};
constexpr ClientField kHrdFields[] = {{8, 1720, 1, kAlways, 0, Rule::Flag}, {12, 1724, 66}};
constexpr ClientField kTimingFields[] = {{8, 1988, 1, kAlways, 0, Rule::Flag},
                                         {12, 1992, 6},
                                         {36, 2016, 3, kAlways, 0, Rule::Bits22},
                                         {48, 2028, 3, kAlways, 0, Rule::Bits17},
                                         {60, 2040, 3}};
constexpr ClientField kRegionFields[] = {{8, 2052, 1, kAlways, 0, Rule::Flag}, {12, 2056, 17}};
constexpr ClientField kLastFields[] = {{8, 2124, 1, kAlways, 0, Rule::Flag}, {12, 2128}};
constexpr ClientField kExtraFields[] = {{8, 2136}};

struct ClientGroup {
    uint32_t group;
    std::span<const ClientField> fields;
};
constexpr ClientGroup kClientGroups[] = {
    {kPictureGroup, kPictureFields}, {kRateGroup, kRateFields},
    {kMotionGroup, kMotionFields},   {kSecondMotionGroup, kSecondMotionFields},
    {kVuiGroup, kVuiFields},         {kHrdGroup, kHrdFields},
    {kTimingGroup, kTimingFields},   {kRegionGroup, kRegionFields},
    {kLastGroup, kLastFields},       {kExtraGroup, kExtraFields}};

std::span<const ClientField> FieldsOf(uint32_t group) {
    return std::ranges::find(kClientGroups, group, &ClientGroup::group)->fields;
}

constexpr uint32_t KeepHighBits(uint32_t value, uint32_t old, uint32_t bits) {
    const uint32_t mask = (1u << bits) - 1;
    return (value & mask) | (old & ~mask);
}

constexpr size_t kClientFlags = 4, kClientSliceCount = 64, kClientRefreshMode = 68;
constexpr uint32_t kFirstWithFlags = 3;
constexpr uint32_t kClientRefreshModes[] = {0, 6, 7};

}  // namespace

bool EncodeParams::ReadClient(uint32_t group, const ClientRecord& record, uint32_t version) {
    const uint32_t flags = record.Get(kClientFlags);
    for (const ClientField& field : FieldsOf(group)) {
        if (version < field.version || (field.flag != kAlways && !(flags >> field.flag & 1))) continue;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t to = field.record + 4 * i;
            uint32_t value = 0;
            if (field.rule == Rule::Byte) {
                value = record.Get<uint8_t>(field.client);
            } else {
                value = record.Get(field.client + 4 * i);
            }
            if (field.rule == Rule::Flag) value = value == 1;
            if (field.rule == Rule::Switch) value = value == 2 ? 2 : 1;
            if (field.rule == Rule::Bits22) value = KeepHighBits(value, Get(to), 22);
            if (field.rule == Rule::Bits17) value = KeepHighBits(value, Get(to), 17);
            Set(to, value);
        }
    }
    SetChanged(Changed() | group);
    if (group != kPictureGroup || version < kFirstWithFlags) return true;
    const auto* const mode = std::ranges::find(kClientRefreshModes, record.Get(kClientRefreshMode));
    if (mode == std::end(kClientRefreshModes) || (*mode != 0 && Get(kRefreshParam) == 0)) return false;
    Set(kRefreshModeParam, static_cast<uint32_t>(mode - kClientRefreshModes));
    return true;
}

void EncodeParams::WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                               uint32_t macroblocks) const {
    uint32_t flags = 0;
    bool hasFlags = false;
    for (const ClientField& field : FieldsOf(group)) {
        hasFlags = hasFlags || field.flag != kAlways;
        if (version < field.version) continue;
        if (field.flag != kAlways) flags |= 1u << field.flag;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t to = field.client + 4 * i;
            const uint32_t value = Get(field.record + 4 * i);
            if (field.rule == Rule::Byte) {
                record.Put(to, static_cast<uint8_t>(value));
            } else if (field.rule == Rule::Bits22 || field.rule == Rule::Bits17) {
                record.Put(to, KeepHighBits(value, record.Get(to), field.rule == Rule::Bits22 ? 22 : 17));
            } else {
                record.Put(to, field.rule == Rule::Switch && value > 2 ? 0 : value);
            }
        }
    }
    if (group == kPictureGroup) {
        const uint32_t slice = Get(kSliceParam);
        if (slice != 0) {
            record.Put(kClientSliceCount, static_cast<uint32_t>(DivideUp(macroblocks, slice)));
        }
        record.Put(kClientRefreshMode, kClientRefreshModes[std::min(Get(kRefreshModeParam), 2u)]);
        constexpr size_t kHighestLayer = 96, kAlwaysOne = 104, kHighestLayerParam = 140;
        if (version == kFirstWithFlags) {
            record.Put(kHighestLayer, Get(kHighestLayerParam));
            record.Put(kAlwaysOne, 1u);
            flags |= 1u << 3 | 1u << 5;
        }
    }
    if (hasFlags) record.Put(kClientFlags, flags);
}

}  // namespace mmd
