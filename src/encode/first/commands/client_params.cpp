/*
 * Translates the application's records of encoder settings into `ParamRecord` and back.
 * `kClientGroups` links each group of parameters to a table of fields, and `GroupAccess` looks it
 * up. `ReadClient` and `WriteClient` pass the same table to `ReadFields` and `WriteFields`, so a
 * new row takes effect in both directions. What rows can't express, such as intra refresh, the
 * number of slices and the layers in picture settings, the two methods handle themselves after the
 * copy. `ReadClient` also collects in `changed` which groups it has read.
 */
#include <algorithm>
#include <bit>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/client_fields.h"
#include "mmd/h264_encoder_settings.h"
#include "services/bytes.h"

// How the records of h264_encoder_settings.h correspond to `ParamRecord`. The columns of all tables: offset
// in the application's record, offset in `ParamRecord`, number of 32-bit values (1), bit of the flag that
// must be set (none), first interface version with the field (0), rule (unchanged).

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;
constexpr uint8_t kAlways = ClientField::kAlways;
using Record = ParamRecord;

using Pictures = EncodeH264PictureSettings;
// The first row copies 14 values at once, which are in the same order in both records.
constexpr ClientField kPictureFields[] = {
    {offsetof(Pictures, word0), offsetof(Record, picture), 14},
    {offsetof(Pictures, word16), offsetof(Record, picture.word16)},
    {offsetof(Pictures, order), offsetof(Record, picture.orderCountType), 1, 0, 3},
    {offsetof(Pictures, word21), offsetof(Record, picture.word21), 1, 1, 3},
    {offsetof(Pictures, word22), offsetof(Record, picture.word22), 1, 2, 3},
    {offsetof(Pictures, constraintFlags), offsetof(Record, picture.constraintFlags), 1, 4, 3},
    {offsetof(Pictures, refreshed), offsetof(Record, picture.refreshed), 1, 6, 3},
    {offsetof(Pictures, bFrames), offsetof(Record, picture.bFrames), 1, 7, 4},
    {offsetof(Pictures, dropsBFrames), offsetof(Record, picture.dropsBFrames), 1, 7, 4, Rule::Flag},
    {offsetof(Pictures, word30), offsetof(Record, picture.word30), 1, 8, 6},
    {offsetof(Pictures, bSwitch), offsetof(Record, picture.bSwitch), 1, 9, 6, Rule::Switch},
    {offsetof(Pictures, word32), offsetof(Record, picture.word32), 1, 9, 6}};

using Rates = EncodeH264RateSettings;
// The offsets in `ParamRecord` are those of the first block; `GroupAccess::shift` leads to later
// ones. For example, `word11` is copied from version 3 on if bit 0 of the flags is set, and
// `word16` from version 4 on if bit 2 is set.
constexpr ClientField kRateFields[] = {
    {offsetof(Rates, method), RateField(offsetof(engine::Rates, method)), 4},
    {offsetof(Rates, rateDenominator), RateField(offsetof(engine::Rates, rateDenominator))},
    {offsetof(Rates, period), RateField(offsetof(engine::Rates, period)), 4},
    {offsetof(Rates, bufferBits), RateField(offsetof(engine::Rates, bufferBits))},
    {offsetof(Rates, word11), RateField(offsetof(engine::Rates, word11)), 1, 0, 3},
    {offsetof(Rates, fullness), RateField(offsetof(engine::Rates, fullness)), 1, 1, 3},
    {offsetof(Rates, word16), RateField(offsetof(engine::Rates, word16)), 1, 2, 4},
    {offsetof(Rates, highestQp), RateField(offsetof(engine::Rates, highestQp)), 1, 3, 4},
    {offsetof(Rates, word18), RateField(offsetof(engine::Rates, word18)), 1, 4, 4},
    {offsetof(Rates, word19), RateField(offsetof(engine::Rates, word19)), 1, 5, 4},
    {offsetof(Rates, keepsToBuffer), RateField(offsetof(engine::Rates, keepsToBuffer)), 1, 6, 4},
    {offsetof(Rates, qpOffsets), RateField(offsetof(engine::Rates, qpOffsets)), 1, 7, 4},
    {offsetof(Rates, qpOffsets) + 4, RateField(offsetof(engine::Rates, qpOffsets) + 4), 1, 8, 4},
    {offsetof(Rates, keepsBitsPerPicture), RateField(offsetof(engine::Rates, keepsBitsPerPicture)), 1, 9, 6},
    {offsetof(Rates, words24), RateField(offsetof(engine::Rates, words24)), 1, 10, 7},
    {offsetof(Rates, words24) + 4, RateField(offsetof(engine::Rates, words24) + 4), 1, 11, 7}};

using Search = EncodeH264SearchSettings;
// The second row continues where the first ends: 20 values fill words 0 to 19 of `search`, and
// from version 6 on, bit 0 adds words 20 to 23.
constexpr ClientField kSearchFields[] = {
    {offsetof(Search, words), offsetof(Record, search), 20},
    {offsetof(Search, further), offsetof(Record, search) + 4 * 20, 4, 0, 6}};
using SecondSearch = EncodeH264SecondSearchSettings;
constexpr size_t kSecondSearch = offsetof(Record, secondSearch);
// The rows aren't in the order of `ParamRecord`: they fill words 0 to 3, 10 and 11, 12, and from
// version 6 on also 4 to 9. Word 12 is a single byte in the application's record. No row depends
// on a flag, so the version alone decides.
constexpr ClientField kSecondSearchFields[] = {
    {offsetof(SecondSearch, words0), kSecondSearch, 4},
    {offsetof(SecondSearch, words10), kSecondSearch + 4 * 10, 2},
    {offsetof(SecondSearch, byte12), kSecondSearch + 4 * 12, 1, kAlways, 0, Rule::Byte},
    {offsetof(SecondSearch, words4), kSecondSearch + 4 * 4, 6, 0, 6}};

/// Both records have the VUI's syntax elements in the same order, so that the offsets differ by a constant.
using Usability = EncodeH264Usability;
// Apart from what precedes its first syntax element, the application's record must be as long as
// the engine's. This catches an element that is added to only one of them, which would make the
// constant distance wrong.
static_assert(sizeof(Usability) - sizeof(engine::Usability) ==
              offsetof(Usability, aspect_ratio_info_present_flag));
// Makes a row from the offset in the application's record alone. `kShift` maps the first syntax
// element to the start of `usability`, so an element 4 bytes after it lands 4 bytes after that
// start.
constexpr ClientField UsabilityFields(size_t field, uint8_t words = 1, Rule rule = Rule::Plain) {
    constexpr size_t kShift =
        offsetof(Record, usability) - offsetof(Usability, aspect_ratio_info_present_flag);
    return {static_cast<uint16_t>(field), static_cast<uint16_t>(field + kShift), words, kAlways, 0, rule};
}
// Rows with several words also cover the elements that follow the named one, so they rely on the
// order in the record. The values are copied even if the flag that announces them is 0.
constexpr ClientField kUsabilityFields[] = {
    UsabilityFields(offsetof(Usability, aspect_ratio_info_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, aspect_ratio_idc), 3),
    UsabilityFields(offsetof(Usability, overscan_info_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, overscan_appropriate_flag)),
    UsabilityFields(offsetof(Usability, video_signal_type_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, video_format), 2),
    UsabilityFields(offsetof(Usability, colour_description_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, colour_primaries), 3),
    UsabilityFields(offsetof(Usability, chroma_loc_info_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, chroma_sample_loc_type_top_field), 2),
    UsabilityFields(offsetof(Usability, timing_info_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, num_units_in_tick), 3),
    UsabilityFields(offsetof(Usability, nal_hrd_parameters_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, cpb_cnt_minus1), 3),
    UsabilityFields(offsetof(Usability, cpb_size_value_minus1)),
    UsabilityFields(offsetof(Usability, cbr_flag)),
    UsabilityFields(offsetof(Usability, initial_cpb_removal_delay_length_minus1), 5),
    UsabilityFields(offsetof(Usability, pic_struct_present_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, bitstream_restriction_flag), 1, Rule::Flag),
    UsabilityFields(offsetof(Usability, motion_vectors_over_pic_boundaries_flag), 7)};

using BufferTiming = EncodeH264BufferTiming;
// The second row copies 66 values, or 264 bytes, in one run from `period` on. They are copied
// whether `isOn` is set or not.
constexpr ClientField kBufferTimingFields[] = {
    {offsetof(BufferTiming, isOn), offsetof(Record, bufferTiming.isOn), 1, kAlways, 0, Rule::Flag},
    {offsetof(BufferTiming, period), offsetof(Record, bufferTiming.period), 66}};
using Timing = EncodeH264PictureTiming;
// For `clocks` and `times`, only the bits of the rule's mask are replaced. The other bits of these
// words keep what the destination held before, in both directions.
constexpr ClientField kPictureTimingFields[] = {
    {offsetof(Timing, isOn), offsetof(Record, pictureTiming.isOn), 1, kAlways, 0, Rule::Flag},
    {offsetof(Timing, ticksPerFrame), offsetof(Record, pictureTiming.ticksPerFrame), 6},
    {offsetof(Timing, clocks), offsetof(Record, pictureTiming.clocks), 3, kAlways, 0, Rule::Clock},
    {offsetof(Timing, times), offsetof(Record, pictureTiming.times), 3, kAlways, 0, Rule::Time},
    {offsetof(Timing, time_offset), offsetof(Record, pictureTiming.time_offset), 3}};
using Regions = EncodeH264Regions;
constexpr ClientField kRegionFields[] = {
    {offsetof(Regions, isOn), offsetof(Record, regions.isOn), 1, kAlways, 0, Rule::Flag},
    {offsetof(Regions, words1), offsetof(Record, regions.words1), 17}};
constexpr size_t kEngineWords = offsetof(EncodeH264EngineSettings, words);
// This table and `kExtraFields` start at the same offset of the application's record but lead to
// different places in `ParamRecord`. Only the group tells which meaning the record has.
constexpr ClientField kSwitchFields[] = {
    {kEngineWords, offsetof(Record, switches), 1, kAlways, 0, Rule::Flag},
    {kEngineWords + 4, offsetof(Record, switches) + 4}};
constexpr ClientField kExtraFields[] = {{kEngineWords, offsetof(Record, extra)}};

using Layers = EncodeH264LayerSettings;
// The application packs `bytes` into four adjacent bytes, while `ParamRecord` has a 32-bit word
// for each. Hence the rows for single bytes: byte 2, for example, goes to offset 8 of
// `layers.bytes`.
constexpr ClientField kLayerFields[] = {
    {offsetof(Layers, highestQuality), offsetof(Record, layers.highestQuality), 9},
    {offsetof(Layers, bytes), offsetof(Record, layers.bytes), 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 1, offsetof(Record, layers.bytes) + 4, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 2, offsetof(Record, layers.bytes) + 8, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, bytes) + 3, offsetof(Record, layers.bytes) + 12, 1, kAlways, 0, Rule::Byte},
    {offsetof(Layers, marksBase), offsetof(Record, layers.marksBase)},
    {offsetof(Layers, hasWholeUnits), offsetof(Record, layers.hasWholeUnits), 1, 0, 5, Rule::Flag},
    {offsetof(Layers, word14), offsetof(Record, layers.word14), 1, 1, 6}};

/// A group of parameters with the fields of its record.
struct ClientGroup {
    uint32_t group;
    std::span<const ClientField> fields;
};
// `GroupAccess` relies on finding its group here, so a new group needs an entry before it is read
// or written. Blocks of rate control need only the one for `kRateGroup`.
constexpr ClientGroup kClientGroups[] = {{kPictureGroup, kPictureFields},
                                         {kLayerGroup, kLayerFields},
                                         {kRateGroup, kRateFields},
                                         {kSearchGroup, kSearchFields},
                                         {kSecondSearchGroup, kSecondSearchFields},
                                         {kUsabilityGroup, kUsabilityFields},
                                         {kBufferTimingGroup, kBufferTimingFields},
                                         {kPictureTimingGroup, kPictureTimingFields},
                                         {kRegionGroup, kRegionFields},
                                         {kSwitchGroup, kSwitchFields},
                                         {kExtraGroup, kExtraFields}};

/// The only version with the number of temporal layers in the record of picture settings.
constexpr uint32_t kVersionWithLayers = 3;

/// The fields of a group. All blocks of rate control share a table; later ones are `shift` bytes further.
struct GroupAccess {
    // Takes one group, not a combination.
    explicit GroupAccess(uint32_t group) {
        if ((group & kAllRateGroups) != 0) {
            // The position of the group's bit, counted from `kRateGroup`, is the number of the
            // block. For `kRateGroup * 4` the quotient is 4, which has two trailing zeros, so the
            // block is 2 and the shift is twice the size of `engine::Rates`.
            const auto block = static_cast<uint32_t>(std::countr_zero(group / kRateGroup));
            shift = block * sizeof(engine::Rates);
            group = kRateGroup;
        }
        fields = std::ranges::find(kClientGroups, group, &ClientGroup::group)->fields;
    }

    // In bytes; stays 0 for the first block of rate control and for groups of other kinds.
    size_t shift = 0;
    std::span<const ClientField> fields;
};

}  // namespace

/// Reads a group from the application's record. False if a value is invalid.
bool EncodeParams::ReadClient(uint32_t group, const ClientRecord& record, uint32_t version) {
    const GroupAccess access(group);
    const uint32_t flags = record.Get(kRecordFlags);
    // This comes before the checks below. If they fail, the fields have been copied and the group
    // is marked as changed all the same.
    ReadFields(*this, access.fields, record, version, flags, access.shift);
    changed |= group;
    // Layers and intra refresh are further fields of the newer records of picture settings.
    if (group != kPictureGroup || version < kVersionWithLayers) return true;
    if (version == kVersionWithLayers) {
        // The layers count as changed even if the application's flag is missing and `highestLayer`
        // keeps its value.
        changed |= kLayerGroup;
        if (flags & Pictures::kHasHighestLayer) {
            layers.highestLayer = record.Get(&Pictures::highestLayer);
        }
    }
    // The order matters: `ReadRefresh` stores the kind that the second condition then tests. With
    // a refresh, `refreshed` can't be 0; if the record's flags didn't include that field, the
    // value from before counts.
    return ReadRefresh(*this, record.Get(&Pictures::refresh)) &&
           (picture.refresh == Pictures::kNoRefresh || picture.refreshed != 0);
}

/// Writes a group into the application's record.
void EncodeParams::WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                               uint32_t macroblocks) const {
    const GroupAccess access(group);
    // With all flag bits set, only the version decides which fields are written; the application's
    // own flags are not consulted.
    WriteFields(*this, access.fields, record, version, UINT32_MAX, access.shift);
    // Set the flags of all fields that the application's version has.
    uint32_t flags = 0;
    // Stays false for tables without flag bits, and then the record's word at `kRecordFlags` is
    // left alone.
    bool hasFlags = false;
    for (const ClientField& field : access.fields) {
        // `kAlways` is no bit number, and shifting by it would be undefined.
        if (field.flag == kAlways) continue;
        hasFlags = true;
        // For rate control, version 3 gives bits 0 and 1, or 0x3; version 4 adds bits 2 to 8,
        // which makes 0x1FF.
        if (version >= field.version) flags |= 1u << field.flag;
    }
    if (group == kPictureGroup) {
        const uint32_t slice = picture.macroblocksPerSlice;
        // Avoids a division by 0. The quotient is rounded up, as the last slice may be shorter:
        // 8160 macroblocks with 1000 per slice make 9 slices.
        if (slice != 0) {
            record.Put(&Pictures::slices, static_cast<uint32_t>(DivideUp(macroblocks, slice)));
        }
        record.Put(&Pictures::refresh, picture.refresh);
        if (version == kVersionWithLayers) {
            record.Put(&Pictures::highestLayer, layers.highestLayer);
            record.Put(&Pictures::hasLayers, 1u);
            // These two bits belong to no row of the table, so they are added before the flags are
            // written below.
            flags |= Pictures::kHasHighestLayer | Pictures::kHasLayers;
        }
    }
    if (hasFlags) record.Put(kRecordFlags, flags);
}

}  // namespace mmd::first
