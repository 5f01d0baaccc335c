#include <algorithm>
#include <bit>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/client_fields.h"
#include "mmd/h264_encoder_settings.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;
constexpr uint8_t kAlways = ClientField::kAlways;

using Pictures = EncodeH264PictureSettings;
constexpr ClientField kPictureFields[] = {
    {offsetof(Pictures, word0), 4, 14},
    {offsetof(Pictures, word16), 68},
    {offsetof(Pictures, order), kOrderParam, 1, 0, 3},
    {offsetof(Pictures, word21), 88, 1, 1, 3},
    {offsetof(Pictures, word22), 92, 1, 2, 3},
    {offsetof(Pictures, alignment), kAlignmentParam, 1, 4, 3},
    {offsetof(Pictures, refreshed), kRefreshParam, 1, 6, 3},
    {offsetof(Pictures, bFrames), kBFramesParam, 1, 7, 4},
    {offsetof(Pictures, dropsBFrames), kBOptionParam, 1, 7, 4, Rule::Flag},
    {offsetof(Pictures, word30), 124, 1, 8, 6},
    {offsetof(Pictures, bSwitch), kBSwitchParam, 1, 9, 6, Rule::Switch},
    {offsetof(Pictures, word32), 132, 1, 9, 6}};

using Rates = EncodeH264RateSettings;
constexpr ClientField kRateFields[] = {
    {offsetof(Rates, method), RateField(kMethodRate), 4},
    {offsetof(Rates, rateDenominator), RateField(kDenominatorRate)},
    {offsetof(Rates, period), RateField(kPeriodRate), 4},
    {offsetof(Rates, bufferBits), RateField(kBufferRate)},
    {offsetof(Rates, word11), 244, 1, 0, 3},
    {offsetof(Rates, fullness), RateField(kFullnessRate), 1, 1, 3},
    {offsetof(Rates, word16), RateField(kSmoothingRate), 1, 2, 4},
    {offsetof(Rates, highestQp), RateField(kMaxQpRate), 1, 3, 4},
    {offsetof(Rates, words18), 272, 1, 4, 4},
    {offsetof(Rates, words18) + 4, 276, 1, 5, 4},
    {offsetof(Rates, words18) + 8, RateField(kHrdRate), 1, 6, 4},
    {offsetof(Rates, qpOffsets), RateField(kQpOffsetRate), 1, 7, 4},
    {offsetof(Rates, qpOffsets) + 4, 288, 1, 8, 4},
    {offsetof(Rates, keepsBitsPerPicture), RateField(kKeepsTargetRate), 1, 9, 6},
    {offsetof(Rates, words24), 296, 1, 10, 7},
    {offsetof(Rates, words24) + 4, 300, 1, 11, 7}};

using Search = EncodeH264SearchSettings;
constexpr ClientField kMotionFields[] = {{offsetof(Search, words), kMotionParam, 20},
                                         {offsetof(Search, further), 1112, 4, 0, 6}};
using SecondSearch = EncodeH264SecondSearchSettings;
constexpr ClientField kSecondMotionFields[] = {
    {offsetof(SecondSearch, words0), kSecondMotionParam, 4},
    {offsetof(SecondSearch, words10), 1168, 2},
    {offsetof(SecondSearch, byte12), 1176, 1, kAlways, 0, Rule::Byte},
    {offsetof(SecondSearch, words4), 1144, 6, 0, 6}};

/// Both records have the same order.
using Vui = EncodeH264Usability;
constexpr ClientField VuiFields(size_t field, uint8_t words = 1, Rule rule = Rule::Plain) {
    constexpr size_t kShift = kVuiParam - offsetof(Vui, aspect_ratio_info_present_flag);
    return {static_cast<uint16_t>(field), static_cast<uint16_t>(field + kShift), words, kAlways, 0, rule};
}
constexpr ClientField kVuiFields[] = {
    VuiFields(offsetof(Vui, aspect_ratio_info_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, aspect_ratio_idc), 3),
    VuiFields(offsetof(Vui, overscan_info_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, overscan_appropriate_flag)),
    VuiFields(offsetof(Vui, video_signal_type_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, video_format), 2),
    VuiFields(offsetof(Vui, colour_description_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, colour_primaries), 3),
    VuiFields(offsetof(Vui, chroma_loc_info_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, chroma_sample_loc_type_top_field), 2),
    VuiFields(offsetof(Vui, timing_info_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, num_units_in_tick), 3),
    VuiFields(offsetof(Vui, nal_hrd_parameters_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, cpb_cnt_minus1), 3),
    VuiFields(offsetof(Vui, cpb_size_value_minus1)),
    VuiFields(offsetof(Vui, cbr_flag)),
    VuiFields(offsetof(Vui, initial_cpb_removal_delay_length_minus1), 5),
    VuiFields(offsetof(Vui, pic_struct_present_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, bitstream_restriction_flag), 1, Rule::Flag),
    VuiFields(offsetof(Vui, motion_vectors_over_pic_boundaries_flag), 7)};

using BufferTiming = EncodeH264BufferTiming;
constexpr ClientField kHrdFields[] = {{offsetof(BufferTiming, isOn), kHrdParam, 1, kAlways, 0, Rule::Flag},
                                      {offsetof(BufferTiming, period), kHrdPeriodParam, 66}};
using Timing = EncodeH264PictureTiming;
constexpr ClientField kTimingFields[] = {
    {offsetof(Timing, isOn), kTimingParam, 1, kAlways, 0, Rule::Flag},
    {offsetof(Timing, ticksPerFrame), 1992, 6},
    {offsetof(Timing, clocks), kClockFlagsParam, 3, kAlways, 0, Rule::Bits22},
    {offsetof(Timing, times), 2028, 3, kAlways, 0, Rule::Bits17},
    {offsetof(Timing, words13), 2040, 3}};
using Regions = EncodeH264Regions;
constexpr ClientField kRegionFields[] = {{offsetof(Regions, isOn), kRegionParam, 1, kAlways, 0, Rule::Flag},
                                         {offsetof(Regions, words1), 2056, 17}};
constexpr size_t kEngineWords = offsetof(EncodeH264EngineSettings, words);
constexpr ClientField kLastFields[] = {{kEngineWords, 2124, 1, kAlways, 0, Rule::Flag},
                                       {kEngineWords + 4, 2128}};
constexpr ClientField kExtraFields[] = {{kEngineWords, kExtraParam}};

using Layers = EncodeH264LayerSettings;
constexpr ClientField kLayerFields[] = {
    {offsetof(Layers, highestQuality), kHighestQualityParam, 9},
    {offsetof(Layers, bytes), 172, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 1, 176, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 2, 180, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 3, 184, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, marksBase), kBaseMarkParam},
    {offsetof(Layers, hasWholeUnits), kWholeUnitsParam, 1, 0, 5, Rule::Flag},
    {offsetof(Layers, word14), 192, 1, 1, 6}};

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
    const uint32_t flags = record.Get(kRecordFlags);
    ReadFields(*this, access.fields, record, version, flags, access.shift);
    SetChanged(Changed() | group);
    if (group != kPictureGroup || version < kVersionWithLayers) return true;
    if (version == kVersionWithLayers) {
        SetChanged(Changed() | kLayerGroup);
        if (flags & Pictures::kHasHighestLayer) {
            Set(kHighestLayerParam, record.Get(&Pictures::highestLayer));
        }
    }
    return ReadRefreshMode(*this, record.Get(&Pictures::refresh)) &&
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
            record.Put(&Pictures::slices, static_cast<uint32_t>(DivideUp(macroblocks, slice)));
        }
        record.Put(&Pictures::refresh, ClientRefreshMode(*this));
        if (version == kVersionWithLayers) {
            record.Put(&Pictures::highestLayer, Get(kHighestLayerParam));
            record.Put(&Pictures::hasLayers, 1u);
            flags |= Pictures::kHasHighestLayer | Pictures::kHasLayers;
        }
    }
    if (hasFlags) record.Put(kRecordFlags, flags);
}

}  // namespace mmd::first
