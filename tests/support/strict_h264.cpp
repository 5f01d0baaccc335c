#include "support/strict_h264.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "simulator/bitstream/nal_units.h"

namespace mmd::strict::h264 {
namespace {

/// The standard's table A-1 of level limits: macroblocks a second, macroblocks of a frame, macroblocks of the
/// decoded picture buffer, kbit/s, and kbits of the coded picture buffer.
struct Level {
    uint32_t level, rate, frame, stored, kilobits, bufferKilobits;
};
constexpr Level kLevels[] = {
    {10, 1485, 99, 396, 64, 175},
    {11, 3000, 396, 900, 192, 500},
    {12, 6000, 396, 2376, 384, 1000},
    {13, 11880, 396, 2376, 768, 2000},
    {20, 11880, 396, 2376, 2000, 2000},
    {21, 19800, 792, 4752, 4000, 4000},
    {22, 20250, 1620, 8100, 4000, 4000},
    {30, 40500, 1620, 8100, 10000, 10000},
    {31, 108000, 3600, 18000, 14000, 14000},
    {32, 216000, 5120, 20480, 20000, 20000},
    {40, 245760, 8192, 32768, 20000, 25000},
    {41, 245760, 8192, 32768, 50000, 62500},
    {42, 522240, 8704, 34816, 50000, 62500},
    {50, 589824, 22080, 110400, 135000, 135000},
    {51, 983040, 36864, 184320, 240000, 240000},
    {52, 2073600, 36864, 184320, 240000, 240000},
};
constexpr uint32_t kBaseline = 66, kMain = 77, kHigh = 100;
constexpr uint32_t kP = 0, kB = 1, kI = 2;  // slice_type
constexpr size_t kMostHeaderBytes = 512;    // of a slice

uint32_t TypeOf(sim::ByteView unit) { return std::to_integer<uint32_t>(unit[0]) & 31; }

bool IsSlice(uint32_t type) { return type == kSlice || type == kIdrSlice; }

/// Reads hrd_parameters, after the flag that says whether there are any.
std::optional<BufferModel> ReadBuffer(UnitReader& reader) {
    if (!reader.Flag()) return {};
    BufferModel buffer;
    const uint32_t schedules = reader.Unsigned() + 1;  // cpb_cnt_minus1
    reader.DemandMost(schedules, 32, "the number of schedules");
    // bit_rate_scale and cpb_size_scale
    const uint32_t rateScale = 6 + reader.Bits(4), bufferScale = 4 + reader.Bits(4);
    for (uint32_t i = 0; i < std::min(schedules, 32u); ++i) {
        BufferModel::Schedule& schedule = buffer.schedules.emplace_back();
        schedule.bitRate = (uint64_t{reader.Unsigned()} + 1) << rateScale;       // bit_rate_value_minus1
        schedule.bufferBits = (uint64_t{reader.Unsigned()} + 1) << bufferScale;  // cpb_size_value_minus1
        schedule.isConstant = reader.Flag();                                     // cbr_flag
    }
    buffer.initialDelayBits = reader.Bits(5) + 1;  // initial_cpb_removal_delay_length_minus1
    buffer.removalDelayBits = reader.Bits(5) + 1;  // cpb_removal_delay_length_minus1
    buffer.outputDelayBits = reader.Bits(5) + 1;   // dpb_output_delay_length_minus1
    buffer.timeOffsetBits = reader.Bits(5);        // time_offset_length
    return buffer;
}

/// Reads vui_parameters.
Usability ReadUsability(UnitReader& reader, const SequenceSet& set) {
    Usability usability;
    usability.Read(reader);
    if (reader.Flag()) {  // timing_info_present_flag
        Usability::Timing& timing = usability.timing.emplace();
        timing.unitsInTick = reader.Bits(32);  // num_units_in_tick
        timing.timeScale = reader.Bits(32);    // time_scale
        timing.isFixed = reader.Flag();        // fixed_frame_rate_flag
        reader.Demand(timing.unitsInTick != 0 && timing.timeScale != 0, "a rate of 0");
    }
    usability.unitBuffer = ReadBuffer(reader);   // of the whole stream (NAL HRD)
    usability.sliceBuffer = ReadBuffer(reader);  // of its slices alone (VCL HRD)
    // low_delay_hrd_flag
    if (usability.unitBuffer || usability.sliceBuffer) usability.isLowDelay = reader.Flag();
    usability.hasPictureStructure = reader.Flag();  // pic_struct_present_flag
    if (reader.Flag()) {                            // bitstream_restriction_flag
        reader.Flag();                              // motion_vectors_over_pic_boundaries_flag
        reader.DemandMost(reader.Unsigned(), 16, "the least share of bytes");  // max_bytes_per_pic_denom
        reader.DemandMost(reader.Unsigned(), 16, "the least share of bits");   // max_bits_per_mb_denom
        // log2_max_mv_length_horizontal and log2_max_mv_length_vertical
        for (int i = 0; i < 2; ++i) reader.DemandMost(reader.Unsigned(), 16, "the longest vector");
        Usability::Restriction& restriction = usability.restriction.emplace();
        restriction.reordered = reader.Unsigned();  // max_num_reorder_frames
        restriction.buffered = reader.Unsigned();   // max_dec_frame_buffering
        reader.Demand(restriction.reordered <= restriction.buffered, "more reordered than buffered");
        reader.Demand(restriction.buffered >= set.referenceFrames, "less buffered than referred to");
    }
    return usability;
}

/// Checks the stream against the limits of its profile and level.
void CheckPromises(UnitReader& reader, const SequenceSet& set) {
    const auto claims = [&set](uint32_t bit) { return (set.constraints & bit) != 0; };
    // constraint_set3_flag, constraint_set4_flag and constraint_set5_flag.
    constexpr uint32_t kIntraOr1b = 0x10, kOnlyFrames = 0x08, kNoPairs = 0x04;
    reader.Demand((set.constraints & 3) == 0, "reserved bits behind the constraints");
    if (set.profile == kBaseline) {
        reader.Demand(!claims(kOnlyFrames | kNoPairs), "constraints that Baseline reserves");
        reader.Demand(set.framesOnly, "fields in Baseline");
    }
    reader.Demand(!claims(kOnlyFrames) || set.framesOnly, "fields though it promises none");
    if (set.profile != kHigh) reader.Demand(!claims(kIntraOr1b) || set.level == 11, "a reserved constraint");

    const auto* const level = std::ranges::find(kLevels, set.level, &Level::level);
    if (level == std::end(kLevels)) return reader.Demand(false, "no level " + std::to_string(set.level));
    const std::string at = " at level " + std::to_string(set.level);
    const uint32_t blocks = set.columns * set.rows;
    reader.DemandMost(blocks, level->frame, "the frame's size in macroblocks" + at);
    // No side may be longer than the root of eight times the largest frame.
    reader.Demand(set.columns * set.columns <= 8 * level->frame && set.rows * set.rows <= 8 * level->frame,
                  "too long a side" + at);
    const uint32_t buffered = set.usability && set.usability->restriction
                                  ? std::max(set.referenceFrames, set.usability->restriction->buffered)
                                  : set.referenceFrames;
    reader.DemandMost(buffered, std::min(16u, level->stored / std::max(blocks, 1u)), "kept frames" + at);
    if (!set.usability) return;
    if (const auto rate = set.usability->PicturesPerSecond()) {
        reader.Demand(*rate * blocks <= level->rate, "too many macroblocks per second" + at);
    }
    // The table's bit rates and buffer sizes hold for slices, in units of 1,000 bits, or 1,250 in High
    // profile. The whole stream may have 20 % more.
    const uint64_t scale = set.profile == kHigh ? 1250 : 1000;
    const auto checkBuffer = [&](const std::optional<BufferModel>& buffer, uint64_t bits) {
        if (!buffer) return;
        for (const BufferModel::Schedule& schedule : buffer->schedules) {
            reader.Demand(schedule.bitRate <= level->kilobits * bits, "too high a bit rate" + at);
            reader.Demand(schedule.bufferBits <= level->bufferKilobits * bits, "too large a buffer" + at);
        }
    };
    checkBuffer(set.usability->sliceBuffer, scale);
    checkBuffer(set.usability->unitBuffer, scale * 12 / 10);
}

/// Takes the stream's NAL units one after the other, and collects its pictures and faults.
class StreamReader {
public:
    void Take(sim::ByteView unit);
    Stream Finish();

private:
    UnitReader ReaderOf(sim::ByteView unit, const char* name) {
        return {unit, NameInPicture(name, stream_.pictures.size()), stream_.faults};
    }
    void TakeSequenceSet(sim::ByteView unit);
    void TakePictureSet(sim::ByteView unit);
    void TakeMessages(sim::ByteView unit);
    void TakePrefix(sim::ByteView unit);
    void TakeSlice(sim::ByteView unit);
    void ReadReferences(UnitReader& reader, uint32_t type, const PictureSet& set, bool isField) const;
    static void ReadWeights(UnitReader& reader, uint32_t lists, std::array<uint32_t, 2> references);
    static void ReadMarking(UnitReader& reader, bool isIdr);
    bool BeginsPicture(const Picture& slice) const;
    void CheckOrder(UnitReader& reader, const Picture& picture);
    static void CheckTiming(UnitReader& reader, const Picture& picture);
    void EndPicture();

    Stream stream_;
    std::map<uint32_t, SequenceSet> sequences_;
    std::map<uint32_t, PictureSet> pictureSets_;
    std::set<uint32_t> changed_;  ///< sequence sets whose contents changed while the stream runs
    /// the units that came since the last slice, which belong to the next picture
    Picture next_;
    std::optional<Picture> current_;
    std::optional<uint32_t> lastIdr_, lastReference_;
};

void StreamReader::TakeSequenceSet(sim::ByteView unit) {
    const SequenceSet set = ReadSequenceSet(unit, stream_.faults);
    const auto known = sequences_.find(set.id);
    if (known != sequences_.end() && known->second.unit != set.unit) changed_.insert(set.id);
    sequences_[set.id] = set;
}

void StreamReader::TakePictureSet(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "picture set");
    reader.Skip(8);  // the NAL unit's header
    PictureSet set;
    set.id = reader.Unsigned();  // pic_parameter_set_id
    reader.DemandMost(set.id, 255, "the number");
    set.sequence = reader.Unsigned();  // seq_parameter_set_id
    const auto sequence = sequences_.find(set.sequence);
    if (sequence == sequences_.end()) return reader.Demand(false, "no such sequence set");
    const bool isBaseline = sequence->second.profile == kBaseline;
    set.isArithmetic = reader.Flag();  // entropy_coding_mode_flag
    reader.Demand(!set.isArithmetic || !isBaseline, "arithmetic coding in Baseline");
    set.tellsOrderOfFields = reader.Flag();  // bottom_field_pic_order_in_frame_present_flag
    // num_slice_groups_minus1
    if (reader.Unsigned() != 0) return reader.Demand(false, "slice groups");
    for (uint32_t& count : set.references) {
        count = reader.Unsigned() + 1;  // num_ref_idx_l0_default_active_minus1, then that of l1
        reader.DemandMost(count, 32, "the number of references");
    }
    set.isWeighted = reader.Flag();      // weighted_pred_flag
    set.weightedPairs = reader.Bits(2);  // weighted_bipred_idc
    reader.DemandMost(set.weightedPairs, 2, "the weights of pairs");
    reader.Demand(!isBaseline || (!set.isWeighted && set.weightedPairs == 0), "weights in Baseline");
    for (int i = 0; i < 2; ++i) {
        const int32_t quantizer = reader.Signed();  // pic_init_qp_minus26, then pic_init_qs_minus26
        reader.Demand(quantizer >= -26 && quantizer <= 25, "the first quantiser");
    }
    const int32_t chroma = reader.Signed();  // chroma_qp_index_offset
    reader.Demand(chroma >= -12 && chroma <= 12, "the chroma's quantiser");
    set.tellsDeblocking = reader.Flag();  // deblocking_filter_control_present_flag
    reader.Flag();                        // constrained_intra_pred_flag
    set.tellsRedundant = reader.Flag();   // redundant_pic_cnt_present_flag
    if (reader.MoreData()) {
        reader.Demand(sequence->second.profile == kHigh, "fields of High profile");
        reader.Flag();  // transform_8x8_mode_flag
        reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
        reader.Signed();  // second_chroma_qp_index_offset
    }
    reader.End();
    pictureSets_[set.id] = set;
}

void StreamReader::TakeMessages(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "messages");
    reader.Skip(8);  // the NAL unit's header
    for (Message& message : ReadMessages(reader)) {
        if (message.type == kRecoveryPoint) {
            sim::BitReader bits(message.payload);
            next_.recoveryFrames = bits.Unsigned();  // recovery_frame_cnt
            bits.Skip(4);  // exact_match_flag, broken_link_flag, changing_slice_group_idc
            reader.Demand(!bits.Overrun(), "a recovery point is cut");
        }
        next_.messages.push_back(std::move(message));
    }
}

/// Reads a prefix NAL unit, which says to which temporal layer the following slice belongs.
void StreamReader::TakePrefix(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "prefix");
    reader.Skip(8);  // the NAL unit's header
    // svc_extension_flag
    if (!reader.Flag()) return reader.Demand(false, "not of layers");
    const bool isIdr = reader.Flag();  // idr_flag
    reader.Skip(6 + 1 + 3 + 4);        // priority_id, no_inter_layer_pred_flag, dependency_id, quality_id
    next_.layer = reader.Bits(3);      // temporal_id
    reader.Demand(!isIdr || next_.layer == 0, "an IDR picture above the first layer");
    reader.Skip(3);  // use_ref_base_pic_flag, discardable_flag, output_flag
    reader.Demand(reader.Bits(2) == 3, "reserved bits");
    if ((std::to_integer<uint32_t>(unit[0]) >> 5) == 0) return;  // nal_ref_idc: a non-reference picture
    if (!reader.MoreData()) return reader.End();
    // store_ref_base_pic_flag and additional_prefix_nal_unit_extension_flag
    reader.Demand(reader.Bits(2) == 0, "fields that only other layers need");
    reader.End();
}

/// Reads the slice header from the number of references to the table of weights.
void StreamReader::ReadReferences(UnitReader& reader, uint32_t type, const PictureSet& set,
                                  bool isField) const {
    if (type == kI) return;
    const uint32_t lists = type == kB ? 2 : 1;
    std::array<uint32_t, 2> references = set.references;
    if (type == kB) reader.Flag();  // direct_spatial_mv_pred_flag
    if (reader.Flag()) {            // num_ref_idx_active_override_flag
        for (uint32_t i = 0; i < lists; ++i) {
            references[i] = reader.Unsigned() + 1;  // num_ref_idx_l0_active_minus1, then that of l1
            reader.DemandMost(references[i], isField ? 32 : 16, "the number of references");
        }
    }
    for (uint32_t i = 0; i < lists; ++i) {
        if (!reader.Flag()) continue;  // ref_pic_list_modification_flag_l0, then that of l1
        for (uint32_t count = 0;; ++count) {
            const uint32_t operation = reader.Unsigned();  // modification_of_pic_nums_idc; 3 ends the list
            if (operation == 3) break;
            if (operation > 3 || count > references[i]) return reader.Demand(false, "a wrong list");
            reader.Unsigned();  // abs_diff_pic_num_minus1 or long_term_pic_num
        }
    }
    if ((set.isWeighted && type == kP) || (set.weightedPairs == 1 && type == kB)) {
        ReadWeights(reader, lists, references);
    }
}

/// Reads pred_weight_table.
void StreamReader::ReadWeights(UnitReader& reader, uint32_t lists, std::array<uint32_t, 2> references) {
    reader.Unsigned();  // luma_log2_weight_denom
    reader.Unsigned();  // chroma_log2_weight_denom
    for (uint32_t i = 0; i < lists; ++i) {
        for (uint32_t reference = 0; reference < references[i]; ++reference) {
            // Weight and offset of luma, then those of Cb and Cr, each group after a flag.
            for (const int values : {2, 4}) {
                if (!reader.Flag()) continue;
                for (int value = 0; value < values; ++value) reader.Signed();
            }
        }
    }
}

/// Reads dec_ref_pic_marking.
void StreamReader::ReadMarking(UnitReader& reader, bool isIdr) {
    if (isIdr) {
        reader.Flag();  // no_output_of_prior_pics_flag
        reader.Flag();  // long_term_reference_flag
        return;
    }
    if (!reader.Flag()) return;  // adaptive_ref_pic_marking_mode_flag
    for (uint32_t count = 0; count < 66; ++count) {
        const uint32_t operation = reader.Unsigned();  // memory_management_control_operation
        if (operation == 0) return;
        if (operation > 6) break;
        // Operation 5 has no operand, 3 has two, and the others have one.
        if (operation != 5) reader.Unsigned();
        if (operation == 3) reader.Unsigned();
    }
    reader.Demand(false, "wrong marking");
}

/// Whether the slice is the first one of another picture: then other units lie before it, or its header
/// differs.
bool StreamReader::BeginsPicture(const Picture& slice) const {
    if (!current_ || !next_.units.empty()) return true;
    return slice.number != current_->number || slice.isIdr != current_->isIdr ||
           slice.isReference != current_->isReference || slice.isBottom != current_->isBottom ||
           slice.isField != current_->isField || (slice.isIdr && slice.idrId != current_->idrId) ||
           slice.order != current_->order;
}

/// Checks the order of the picture's NAL units, and that the picture may follow those before it.
void StreamReader::CheckOrder(UnitReader& reader, const Picture& picture) {
    const std::vector<uint32_t>& units = picture.units;
    for (size_t i = 1; i < units.size(); ++i) reader.Demand(units[i] != kDelimiter, "a delimiter within");
    if (changed_.erase(picture.sequence.id) != 0 && !stream_.pictures.empty()) {
        reader.Demand(picture.isIdr, "another sequence set without an IDR picture");
    }
    // The second field of a frame has the same number as the first one, and the other parity.
    const bool isSecondField = picture.isField && current_ && current_->isField &&
                               current_->number == picture.number && current_->isBottom != picture.isBottom;
    // Numbers begin with 0 at each IDR picture, and rise by one after each reference frame.
    if (picture.isIdr) {
        reader.Demand(picture.number == 0, "an IDR picture with a number");
        reader.Demand(lastIdr_ != picture.idrId || isSecondField, "two IDR pictures with the same id");
        lastIdr_ = picture.idrId;
    } else {
        if (!isSecondField) lastIdr_.reset();
        const uint32_t range = 1u << picture.sequence.numberBits;
        if (lastReference_ && !isSecondField) {
            reader.Demand(picture.number != *lastReference_, "the number of the last reference");
            reader.Demand(picture.sequence.allowsGaps || picture.number == (*lastReference_ + 1) % range,
                          "a gap in the frames' numbers");
        }
    }
    if (picture.isReference) lastReference_ = picture.number;
}

/// Checks that the picture's timing SEI message has the fields that its sequence parameter set promises.
void StreamReader::CheckTiming(UnitReader& reader, const Picture& picture) {
    const auto usability = picture.sequence.usability.value_or(Usability{});
    const auto& buffer = usability.unitBuffer;
    const auto message = std::ranges::find(picture.messages, kPictureTiming, &Message::type);
    const bool hasTiming = message != picture.messages.end();
    reader.Demand(hasTiming == (buffer || usability.hasPictureStructure),
                  "timing that nobody expects, or none");
    if (!hasTiming) return;
    sim::BitReader bits(message->payload);
    if (buffer) bits.Skip(buffer->removalDelayBits + buffer->outputDelayBits);
    if (usability.hasPictureStructure) {
        // The number of clock timestamps follows from pic_struct, which is 0 to 8; the others are reserved.
        constexpr std::array<uint32_t, 16> kClocks{1, 1, 1, 2, 2, 3, 3, 2, 3};
        for (uint32_t left = kClocks[bits.Bits(4)]; left > 0; --left) {
            if (!bits.Flag()) continue;               // clock_timestamp_flag
            bits.Skip(2 + 1 + 5);                     // ct_type, nuit_field_based_flag, counting_type
            const bool isFull = bits.Flag();          // full_timestamp_flag
            bits.Skip(2 + 8);                         // discontinuity_flag, cnt_dropped_flag, n_frames
            for (const uint32_t width : {6, 6, 5}) {  // seconds, minutes, hours
                if (!isFull && !bits.Flag()) break;
                bits.Skip(width);
            }
            // time_offset
            bits.Skip(buffer ? buffer->timeOffsetBits : 24);
        }
    }
    reader.Demand((bits.Position() + 7) / 8 == message->payload.size(), "timing of another length");
}

void StreamReader::TakeSlice(sim::ByteView unit) {
    // Only the header is read, so the coded macroblocks needn't be unescaped.
    UnitReader reader = ReaderOf(unit.first(std::min(unit.size(), kMostHeaderBytes)), "slice");
    Picture slice = next_;
    slice.isReference = (std::to_integer<uint32_t>(unit[0]) >> 5) != 0;  // nal_ref_idc
    slice.isIdr = TypeOf(unit) == kIdrSlice;
    reader.Skip(8);     // the NAL unit's header
    reader.Unsigned();  // first_mb_in_slice
    const uint32_t typeCode = reader.Unsigned(),
                   type = typeCode % 5;  // slice_type; from 5 on, all slices of the picture have this type
    reader.Demand(typeCode < 10 && type <= kI, "the type");
    slice.isIntra = type == kI;
    const auto set = pictureSets_.find(reader.Unsigned());  // pic_parameter_set_id
    if (set == pictureSets_.end()) return reader.Demand(false, "no such picture set");
    slice.sequence = sequences_[set->second.sequence];
    const SequenceSet& sequence = slice.sequence;
    reader.Demand(type != kB || sequence.profile != kBaseline, "a B slice in Baseline");
    slice.number = reader.Bits(sequence.numberBits);  // frame_num
    if (!sequence.framesOnly) {
        slice.isField = reader.Flag();                      // field_pic_flag
        if (slice.isField) slice.isBottom = reader.Flag();  // bottom_field_flag
    }
    if (slice.isIdr) {
        slice.idrId = reader.Unsigned();  // idr_pic_id
        reader.DemandMost(slice.idrId, 0xFFFF, "the id");
        reader.Demand(slice.isIntra, "an IDR picture that refers to others");
    }
    if (sequence.orderType == 0) {
        slice.order = reader.Bits(sequence.orderBits);  // pic_order_cnt_lsb
        // delta_pic_order_cnt_bottom
        if (set->second.tellsOrderOfFields && !slice.isField) reader.Signed();
    } else if (sequence.orderType == 1 && !sequence.orderAlwaysZero) {
        reader.Signed();  // delta_pic_order_cnt[0]
        // delta_pic_order_cnt[1]
        if (set->second.tellsOrderOfFields && !slice.isField) reader.Signed();
    }
    if (set->second.tellsRedundant) reader.Unsigned();  // redundant_pic_cnt
    ReadReferences(reader, type, set->second, slice.isField);
    if (slice.isReference) ReadMarking(reader, slice.isIdr);
    // cabac_init_idc
    if (set->second.isArithmetic && type != kI) reader.DemandMost(reader.Unsigned(), 2, "the table");
    const int32_t quantizer = reader.Signed();  // slice_qp_delta
    reader.Demand(quantizer >= -51 && quantizer <= 51, "the quantiser");
    if (set->second.tellsDeblocking) {
        const uint32_t mode = reader.Unsigned();  // disable_deblocking_filter_idc; 1: no deblocking
        reader.DemandMost(mode, 2, "deblocking");
        for (int i = 0; i < 2 && mode != 1; ++i) {
            const int32_t offset =
                reader.Signed();  // slice_alpha_c0_offset_div2, then slice_beta_offset_div2
            reader.Demand(offset >= -6 && offset <= 6, "deblocking's offset");
        }
    }
    // Slices after a picture's first one only add to its size.
    if (BeginsPicture(slice)) {
        CheckOrder(reader, slice);
        CheckTiming(reader, slice);
        EndPicture();
        current_ = std::move(slice);
    }
    current_->units.push_back(TypeOf(unit));
    next_ = {};
}

void StreamReader::EndPicture() {
    if (current_) stream_.pictures.push_back(std::move(*current_));
    current_.reset();
}

void StreamReader::Take(sim::ByteView unit) {
    constexpr size_t kStartCodeBits = 24;
    const uint32_t type = TypeOf(unit), importance = std::to_integer<uint32_t>(unit[0]) >> 5;
    // nal_ref_idc (`importance`) must be 0 for units without picture data, and not 0 for those that decoders
    // need.
    const bool isInformation = type == kMessages || type == kDelimiter || type == kFiller;
    const bool isNeeded = type == kIdrSlice || type == kSequenceSet || type == kPictureSet;
    UnitReader header = ReaderOf(unit.first(1), "unit");
    header.Demand(importance < 4, "a forbidden bit");
    header.Demand((importance == 0 || !isInformation) && (importance != 0 || !isNeeded), "its importance");
    const size_t bits = 8 * unit.size() + kStartCodeBits;
    if (IsSlice(type)) {
        TakeSlice(unit);
        if (current_) current_->bits += bits;
        return;
    }
    // Everything before a slice belongs to the slice's picture.
    next_.units.push_back(type);
    next_.bits += bits;
    if (type == kSequenceSet) TakeSequenceSet(unit);
    if (type == kPictureSet) TakePictureSet(unit);
    if (type == kMessages) TakeMessages(unit);
    if (type == kPrefix) TakePrefix(unit);
}

Stream StreamReader::Finish() {
    EndPicture();
    if (!stream_.pictures.empty()) {
        // Decoders begin with an IDR picture or a recovery point.
        const Picture& first = stream_.pictures.front();
        if (!first.isIdr && !first.recoveryFrames) stream_.faults.emplace_back("nobody can begin here");
    }
    return std::move(stream_);
}

}  // namespace

SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults) {
    UnitReader reader(unit, "sequence set", faults);
    reader.Demand(TypeOf(unit) == kSequenceSet, "another unit");
    reader.Skip(8);  // the NAL unit's header
    SequenceSet set;
    set.unit.assign(unit.begin(), unit.end());
    set.profile = reader.Bits(8);  // profile_idc
    reader.Demand(set.profile == kBaseline || set.profile == kMain || set.profile == kHigh, "the profile");
    set.constraints = reader.Bits(8);  // constraint_set0_flag to constraint_set5_flag, and two reserved bits
    set.level = reader.Bits(8);        // level_idc
    set.id = reader.Unsigned();        // seq_parameter_set_id
    reader.DemandMost(set.id, 31, "the number");
    if (set.profile == kHigh) {
        // chroma_format_idc
        reader.Demand(reader.Unsigned() == 1, "chroma that High profile doesn't have");
        // bit_depth_luma_minus8 and bit_depth_chroma_minus8
        reader.Demand(reader.Unsigned() == 0 && reader.Unsigned() == 0, "more than 8 bits");
        // qpprime_y_zero_transform_bypass_flag
        // seq_scaling_matrix_present_flag
        reader.Demand(!reader.Flag(), "blocks without loss");
        reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
    }
    set.numberBits = reader.Unsigned() + 4;  // log2_max_frame_num_minus4
    reader.DemandMost(set.numberBits, 16, "the width of numbers");
    set.orderType = reader.Unsigned();  // pic_order_cnt_type
    reader.DemandMost(set.orderType, 2, "the kind of order");
    if (set.orderType == 0) {
        set.orderBits = reader.Unsigned() + 4;  // log2_max_pic_order_cnt_lsb_minus4
        reader.DemandMost(set.orderBits, 16, "the width of orders");
    } else if (set.orderType == 1) {
        set.orderAlwaysZero = reader.Flag();  // delta_pic_order_always_zero_flag
        reader.Signed();                      // offset_for_non_ref_pic
        reader.Signed();                      // offset_for_top_to_bottom_field
        // num_ref_frames_in_pic_order_cnt_cycle, and an offset_for_ref_frame for each
        for (uint32_t left = reader.Unsigned() & 255; left > 0; --left) reader.Signed();
    }
    set.referenceFrames = reader.Unsigned();  // max_num_ref_frames
    reader.DemandMost(set.referenceFrames, 16, "the number of references");
    set.allowsGaps = reader.Flag();       // gaps_in_frame_num_value_allowed_flag
    set.columns = reader.Unsigned() + 1;  // pic_width_in_mbs_minus1
    set.rows = reader.Unsigned() + 1;     // pic_height_in_map_units_minus1
    set.framesOnly = reader.Flag();       // frame_mbs_only_flag
    if (!set.framesOnly) {
        set.rows *= 2;
        reader.Flag();  // mb_adaptive_frame_field_flag
    }
    const bool has8x8 = reader.Flag();  // direct_8x8_inference_flag
    reader.Demand(has8x8 || set.framesOnly, "vectors of small blocks in fields");
    if (reader.Flag()) {  // frame_cropping_flag
        // Cropping counts in chroma samples: two luma samples, or four lines if there are fields.
        const uint32_t step = set.framesOnly ? 2 : 4;
        for (size_t i = 0; i < set.crop.size(); ++i) set.crop[i] = reader.Unsigned() * (i < 2 ? 2 : step);
        reader.Demand(
            set.crop[0] + set.crop[1] < 16 * set.columns && set.crop[2] + set.crop[3] < 16 * set.rows,
            "nothing is left to show");
    }
    if (reader.Flag()) set.usability = ReadUsability(reader, set);  // vui_parameters_present_flag
    reader.End();
    CheckPromises(reader, set);
    return set;
}

Stream Read(sim::ByteView stream) {
    StreamReader reader;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) reader.Take(unit);
    return reader.Finish();
}

sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer) {
    constexpr size_t kStartCode = 3;  // bytes before each unit
    sim::ByteList kept, picture;
    uint32_t layerOfPicture = 0;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) {
        const uint32_t type = TypeOf(unit);
        if (type == kPrefix) layerOfPicture = std::to_integer<uint32_t>(unit[3]) >> 5;
        // Keep or drop the units before a slice together with it.
        picture.insert(picture.end(), unit.data() - kStartCode, unit.data() + unit.size());
        if (!IsSlice(type)) continue;
        if (layerOfPicture <= layer) kept.insert(kept.end(), picture.begin(), picture.end());
        picture.clear();
    }
    return kept;
}

}  // namespace mmd::strict::h264
