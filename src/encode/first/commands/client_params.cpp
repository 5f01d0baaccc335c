#include <algorithm>
#include <bit>

#include "encode/first/commands/client_fields.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;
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

constexpr ClientField kLayerFields[] = {{8, 136, 9},
                                        {44, 172, 1, kAlways, 0, Rule::Byte},
                                        {45, 176, 1, kAlways, 0, Rule::Byte},
                                        {46, 180, 1, kAlways, 0, Rule::Byte},
                                        {47, 184, 1, kAlways, 0, Rule::Byte},
                                        {48, 188},
                                        {52, 196, 1, 0, 5, Rule::Flag},
                                        {56, 192, 1, 1, 6}};

struct ClientGroup {
    uint32_t group;
    std::span<const ClientField> fields;
};
constexpr ClientGroup kClientGroups[] = {{kPictureGroup, kPictureFields},
                                         {kLayerGroup, kLayerFields},
                                         {kRateGroup, kRateFields},
                                         {kMotionGroup, kMotionFields},
                                         {kSecondMotionGroup, kSecondMotionFields},
                                         {kVuiGroup, kVuiFields},
                                         {kHrdGroup, kHrdFields},
                                         {kTimingGroup, kTimingFields},
                                         {kRegionGroup, kRegionFields},
                                         {kLastGroup, kLastFields},
                                         {kExtraGroup, kExtraFields}};

constexpr size_t kClientFlags = 4, kClientSliceCount = 64, kClientRefreshMode = 68;
constexpr size_t kClientHighestLayer = 96, kClientAlwaysOne = 104;
constexpr uint32_t kHighestLayerFlag = 1u << 3, kAlwaysOneFlag = 1u << 5;
/// The only version in which pictures and layers share a record.
constexpr uint32_t kVersionWithLayers = 3;

/// All blocks of rate control have one record.
struct GroupAccess {
    explicit GroupAccess(uint32_t group) {
        if ((group & kAllRateGroups) != 0) {
            const auto block = static_cast<uint32_t>(std::countr_zero(group / kRateGroup));
            shift = EncodeParams::RateBlock(block) - kRateParam;
            group = kRateGroup;
        }
        fields = std::ranges::find(kClientGroups, group, &ClientGroup::group)->fields;
    }

    size_t shift = 0;
    std::span<const ClientField> fields;
};

}  // namespace

bool EncodeParams::ReadClient(uint32_t group, const ClientRecord& record, uint32_t version) {
    const GroupAccess access(group);
    const uint32_t flags = record.Get(kClientFlags);
    ReadFields(*this, access.fields, record, version, flags, access.shift);
    SetChanged(Changed() | group);
    if (group != kPictureGroup || version < kVersionWithLayers) return true;
    if (version == kVersionWithLayers) {
        SetChanged(Changed() | kLayerGroup);
        if (flags & kHighestLayerFlag) Set(kHighestLayerParam, record.Get(kClientHighestLayer));
    }
    return ReadRefreshMode(*this, record.Get(kClientRefreshMode)) &&
           (Get(kRefreshModeParam) == 0 || Get(kRefreshParam) != 0);
}

void EncodeParams::WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                               uint32_t macroblocks) const {
    const GroupAccess access(group);
    WriteFields(*this, access.fields, record, version, UINT32_MAX, access.shift);
    uint32_t flags = 0;
    bool hasFlags = false;
    for (const ClientField& field : access.fields) {
        if (field.flag == kAlways) continue;
        hasFlags = true;
        if (version >= field.version) flags |= 1u << field.flag;
    }
    if (group == kPictureGroup) {
        const uint32_t slice = Get(kSliceParam);
        if (slice != 0) {
            record.Put(kClientSliceCount, static_cast<uint32_t>(DivideUp(macroblocks, slice)));
        }
        record.Put(kClientRefreshMode, ClientRefreshMode(*this));
        if (version == kVersionWithLayers) {
            record.Put(kClientHighestLayer, Get(kHighestLayerParam));
            record.Put(kClientAlwaysOne, 1u);
            flags |= kHighestLayerFlag | kAlwaysOneFlag;
        }
    }
    if (hasFlags) record.Put(kClientFlags, flags);
}

}  // namespace mmd::first
