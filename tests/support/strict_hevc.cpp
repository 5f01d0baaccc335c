#include "support/strict_hevc.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "simulator/bitstream/nal_units.h"

namespace mmd::strict::hevc {
namespace {

/// The standard's table of level limits: luma samples of a picture, and luma samples a second.
struct Level {
    uint32_t level;
    uint64_t picture, second;
};
constexpr Level kLevels[] = {
    {30, 36864, 552960},         {60, 122880, 3686400},       {63, 245760, 7372800},
    {90, 552960, 16588800},      {93, 983040, 33177600},      {120, 2228224, 66846720},
    {123, 2228224, 133693440},   {150, 8912896, 267386880},   {153, 8912896, 534773760},
    {156, 8912896, 1069547520},  {180, 35651584, 1069547520}, {183, 35651584, 2139095040},
    {186, 35651584, 4278190080},
};
constexpr uint32_t kB = 0, kP = 1, kI = 2;  // slice_type
constexpr size_t kMostHeaderBytes = 512;    // of a slice

uint32_t TypeOf(sim::ByteView unit) { return std::to_integer<uint32_t>(unit[0]) >> 1 & 63; }
uint32_t LayerOf(sim::ByteView unit) { return (std::to_integer<uint32_t>(unit[1]) & 7) - 1; }
bool IsSlice(uint32_t type) { return type < 32; }

/// What profile_tier_level says.
struct Profile {
    uint32_t profile = 0, tier = 0, level = 0;
};
Profile ReadProfile(UnitReader& reader, uint32_t layers) {
    Profile read;
    // general_profile_space
    reader.Demand(reader.Bits(2) == 0, "the profile's space");
    read.tier = reader.Bits(1);     // general_tier_flag
    read.profile = reader.Bits(5);  // general_profile_idc
    const uint32_t players =
        reader.Bits(32);  // general_profile_compatibility_flag, the first one in the highest bit
    reader.Demand((players >> (31 - read.profile) & 1) != 0, "players of the own profile are left out");
    reader.Demand(read.profile == 1 || read.profile == 2, "the profile");
    if (read.profile == 1) reader.Demand((players >> 29 & 1) != 0, "players of Main 10 are left out");
    // general_progressive_source_flag and general_interlaced_source_flag
    const bool isProgressive = reader.Flag(), isInterlaced = reader.Flag();
    reader.Demand(isProgressive && !isInterlaced, "films are progressive");
    reader.Skip(2);  // general_non_packed_constraint_flag, general_frame_only_constraint_flag
    reader.Demand(reader.Bits(32) == 0 && reader.Bits(12) == 0, "reserved bits");
    read.level = reader.Bits(8);  // general_level_idc
    // sub_layer_profile_present_flag and sub_layer_level_present_flag, for up to eight layers
    if (layers > 1) reader.Demand(reader.Bits(16) == 0, "profiles of layers, which this reader doesn't know");
    return read;
}

/// Size of the DPB and the number of reordered pictures, both for the stream with all temporal layers.
struct DecoderMemory {
    uint32_t kept = 0, heldBack = 0;
};
DecoderMemory ReadMemory(UnitReader& reader, uint32_t layers) {
    DecoderMemory memory;
    // sub_layer_ordering_info_present_flag: the values follow for each layer, else only for the highest one.
    for (uint32_t i = reader.Flag() ? 0 : layers - 1; i < layers; ++i) {
        // max_dec_pic_buffering_minus1 and max_num_reorder_pics
        const uint32_t pictures = reader.Unsigned() + 1, reordered = reader.Unsigned();
        reader.Demand(pictures >= memory.kept, "fewer pictures with more layers");
        reader.Demand(reordered < pictures, "more reordered than kept");
        reader.Unsigned();  // max_latency_increase_plus1
        memory = {pictures, reordered};
    }
    return memory;
}

/// Reads st_ref_pic_set. `known` are the sets before it, and `most` is the size of the DPB.
ReferenceSet ReadReferenceSet(UnitReader& reader, const std::vector<ReferenceSet>& known, bool isInSlice,
                              uint32_t most) {
    ReferenceSet set;
    if (!known.empty() && reader.Flag()) {                            // inter_ref_pic_set_prediction_flag
        const uint32_t back = isInSlice ? reader.Unsigned() + 1 : 1;  // delta_idx_minus1
        const bool isNegative = reader.Flag();                        // delta_rps_sign
        const auto distance = static_cast<int32_t>(reader.Unsigned() + 1);  // abs_delta_rps_minus1
        const int32_t delta = isNegative ? -distance : distance;
        if (back > known.size()) {
            reader.Demand(false, "no set to predict from");
            return set;
        }
        std::vector<ReferenceSet::Entry> from = known[known.size() - back].entries;
        from.push_back({});  // the picture to which the source set belongs
        for (const ReferenceSet::Entry& entry : from) {
            const bool isUsed = reader.Flag();  // used_by_curr_pic_flag; if it's 0, use_delta_flag follows
            if (isUsed || reader.Flag()) set.entries.push_back({entry.delta + delta, isUsed});
        }
        std::erase_if(set.entries, [](const ReferenceSet::Entry& entry) { return entry.delta == 0; });
    } else {
        // num_negative_pics and num_positive_pics
        const uint32_t before = reader.Unsigned(), after = reader.Unsigned();
        if (before + after > 16) {
            reader.Demand(false, "a set of more than 16 pictures");
            return set;
        }
        for (const auto& [count, sign] : {std::pair(before, -1), {after, 1}}) {
            int32_t delta = 0;
            for (uint32_t i = 0; i < count; ++i) {
                // delta_poc_s0_minus1 and used_by_curr_pic_s0_flag, then those of s1
                delta += sign * static_cast<int32_t>(reader.Unsigned() + 1);
                set.entries.push_back({delta, reader.Flag()});
            }
        }
    }
    reader.Demand(set.entries.size() < most, "a set of more pictures than decoders keep");
    return set;
}

/// Reads vui_parameters.
Usability ReadUsability(UnitReader& reader) {
    Usability usability;
    usability.Read(reader);
    reader.Flag();                            // neutral_chroma_indication_flag
    reader.Demand(!reader.Flag(), "fields");  // field_seq_flag
    reader.Flag();                            // frame_field_info_present_flag
    if (reader.Flag()) {                      // default_display_window_flag
        for (uint32_t& side : usability.window) side = 2 * reader.Unsigned();
    }
    if (reader.Flag()) {  // vui_timing_info_present_flag
        Usability::Timing& timing = usability.timing.emplace();
        timing.unitsInTick = reader.Bits(32);  // vui_num_units_in_tick
        timing.timeScale = reader.Bits(32);    // vui_time_scale
        reader.Demand(timing.unitsInTick != 0 && timing.timeScale != 0, "a rate of 0");
        timing.isProportional = reader.Flag();  // vui_poc_proportional_to_timing_flag
        if (timing.isProportional)
            timing.ticksMinus1 = reader.Unsigned();  // vui_num_ticks_poc_diff_one_minus1
        // vui_hrd_parameters_present_flag
        reader.Demand(!reader.Flag(), "a buffer model, which this reader doesn't know");
    }
    if (reader.Flag()) {  // bitstream_restriction_flag
        reader.Skip(3);   // three flags, and below the limits of segments, bytes, bits and vectors
        for (int i = 0; i < 5; ++i) reader.Unsigned();
    }
    return usability;
}

/// Checks the stream against the limits of its level.
void CheckPromises(UnitReader& reader, const SequenceSet& set) {
    const auto* const level = std::ranges::find(kLevels, set.level, &Level::level);
    if (level == std::end(kLevels)) return reader.Demand(false, "no level " + std::to_string(set.level));
    const std::string at = " at level " + std::to_string(set.level);
    reader.Demand(set.tier == 0 || set.level >= 120, "no high tier" + at);
    const uint64_t samples = uint64_t{set.codedWidth} * set.codedHeight;
    const uint64_t longest = std::max(set.codedWidth, set.codedHeight);
    // No side may be longer than the root of eight times the largest picture.
    reader.Demand(samples <= level->picture && longest * longest <= 8 * level->picture,
                  "too large a picture" + at);
    // The DPB has space for six pictures of the largest size, and for more smaller ones.
    constexpr uint32_t kOfLargest = 6;
    const uint32_t most = 4 * samples <= level->picture       ? 16
                          : 2 * samples <= level->picture     ? 2 * kOfLargest
                          : 4 * samples <= 3 * level->picture ? 4 * kOfLargest / 3
                                                              : kOfLargest;
    reader.DemandMost(set.keptPictures, most, "kept pictures" + at);
    if (!set.usability) return;
    if (const auto rate = set.usability->PicturesPerSecond()) {
        reader.Demand(*rate * static_cast<double>(samples) <= static_cast<double>(level->second),
                      "too many samples per second" + at);
    }
    const auto& [left, right, top, bottom] = set.usability->window;
    reader.Demand(left + right < set.width && top + bottom < set.height, "a window without a picture");
}

/// Reads a sequence parameter set.
SequenceSet ReadSequence(UnitReader& reader) {
    SequenceSet set;
    reader.Skip(16 + 4);              // the NAL unit's header, sps_video_parameter_set_id
    set.layers = reader.Bits(3) + 1;  // sps_max_sub_layers_minus1
    reader.DemandMost(set.layers, 7, "the number of layers");
    const bool isNested = reader.Flag();  // sps_temporal_id_nesting_flag
    reader.Demand(isNested || set.layers > 1, "a single layer that isn't nested");
    const Profile profile = ReadProfile(reader, set.layers);
    set.profile = profile.profile;
    set.tier = profile.tier;
    set.level = profile.level;
    set.id = reader.Unsigned();  // sps_seq_parameter_set_id
    reader.DemandMost(set.id, 15, "the number");
    // chroma_format_idc
    reader.Demand(reader.Unsigned() == 1, "chroma that Main doesn't have");
    set.codedWidth = reader.Unsigned();   // pic_width_in_luma_samples
    set.codedHeight = reader.Unsigned();  // pic_height_in_luma_samples
    std::array<uint32_t, 4> crop{};
    if (reader.Flag()) {  // conformance_window_flag
        for (uint32_t& side : crop) side = 2 * reader.Unsigned();
    }
    set.width = set.codedWidth - crop[0] - crop[1];
    set.height = set.codedHeight - crop[2] - crop[3];
    // A size of 0 would become the greatest number here.
    reader.Demand(set.width - 1 < set.codedWidth && set.height - 1 < set.codedHeight, "nothing to show");
    set.bits = reader.Unsigned() + 8;  // bit_depth_luma_minus8
    // bit_depth_chroma_minus8
    reader.Demand(reader.Unsigned() + 8 == set.bits, "other depths of chroma");
    reader.DemandMost(set.bits, set.profile == 2 ? 10 : 8, "the depth");
    set.orderBits = reader.Unsigned() + 4;  // log2_max_pic_order_cnt_lsb_minus4
    reader.DemandMost(set.orderBits, 16, "the width of orders");
    const DecoderMemory memory = ReadMemory(reader, set.layers);
    set.keptPictures = memory.kept;
    set.heldBack = memory.heldBack;
    // log2_min_luma_coding_block_size_minus3 and log2_diff_max_min_luma_coding_block_size
    const uint32_t smallest = 3 + reader.Unsigned(), largest = smallest + reader.Unsigned();
    reader.Demand(largest >= 4 && largest <= 6, "the largest block");
    set.blockSize = 1u << std::min(largest, 6u);
    reader.Demand(set.codedWidth % (1u << smallest) == 0 && set.codedHeight % (1u << smallest) == 0,
                  "a picture of half blocks");
    // log2_min_luma_transform_block_size_minus2 and log2_diff_max_min_luma_transform_block_size
    const uint32_t transform = 2 + reader.Unsigned(), longest = transform + reader.Unsigned();
    reader.Demand(transform < smallest && longest <= std::min(largest, 5u), "the transforms' sizes");
    // max_transform_hierarchy_depth_inter and max_transform_hierarchy_depth_intra
    for (int i = 0; i < 2; ++i)
        reader.DemandMost(reader.Unsigned(), largest - transform, "divided transforms");
    // scaling_list_enabled_flag
    reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
    reader.Flag();                   // amp_enabled_flag
    set.hasOffsets = reader.Flag();  // sample_adaptive_offset_enabled_flag
    if (reader.Flag()) {             // pcm_enabled_flag
        reader.Skip(8);              // pcm_sample_bit_depth_luma_minus1, pcm_sample_bit_depth_chroma_minus1
        reader.Unsigned();           // log2_min_pcm_luma_coding_block_size_minus3
        reader.Unsigned();           // log2_diff_max_min_pcm_luma_coding_block_size
        reader.Flag();               // pcm_loop_filter_disabled_flag
    }
    const uint32_t sets = reader.Unsigned();  // num_short_term_ref_pic_sets
    reader.DemandMost(sets, 64, "the number of reference sets");
    for (uint32_t i = 0; i < std::min(sets, 64u); ++i) {
        set.references.push_back(
            ReadReferenceSet(reader, set.references, /*isInSlice=*/false, set.keptPictures));
    }
    set.hasLongTerm = reader.Flag();  // long_term_ref_pics_present_flag
    if (set.hasLongTerm) {
        // num_long_term_ref_pics_sps
        for (uint32_t left = reader.Unsigned() & 63; left > 0; --left) {
            set.longTerm.push_back(reader.Bits(set.orderBits));  // lt_ref_pic_poc_lsb_sps
            reader.Flag();                                       // used_by_curr_pic_lt_sps_flag
        }
    }
    set.hasTemporalVectors = reader.Flag();                    // sps_temporal_mvp_enabled_flag
    reader.Flag();                                             // strong_intra_smoothing_enabled_flag
    if (reader.Flag()) set.usability = ReadUsability(reader);  // vui_parameters_present_flag
    // sps_extension_present_flag
    reader.Demand(!reader.Flag(), "an extension");
    reader.End();
    CheckPromises(reader, set);
    return set;
}

/// Reads a picture parameter set.
PictureSet ReadPictureSet(UnitReader& reader) {
    PictureSet set;
    reader.Skip(16);             // the NAL unit's header
    set.id = reader.Unsigned();  // pps_pic_parameter_set_id
    reader.DemandMost(set.id, 63, "the number");
    set.sequence = reader.Unsigned();  // pps_seq_parameter_set_id
    set.hasSegments = reader.Flag();   // dependent_slice_segments_enabled_flag
    set.tellsOutput = reader.Flag();   // output_flag_present_flag
    set.extraBits = reader.Bits(3);    // num_extra_slice_header_bits
    reader.Flag();                     // sign_data_hiding_enabled_flag
    set.choosesTable = reader.Flag();  // cabac_init_present_flag
    for (uint32_t& count : set.references) {
        count = reader.Unsigned() + 1;  // num_ref_idx_l0_default_active_minus1, then that of l1
        reader.DemandMost(count, 15, "the number of references");
    }
    reader.Signed();  // init_qp_minus26
    reader.Skip(2);   // constrained_intra_pred_flag, transform_skip_enabled_flag
    // cu_qp_delta_enabled_flag and diff_cu_qp_delta_depth
    if (reader.Flag()) reader.DemandMost(reader.Unsigned(), 3, "the quantiser's depth");
    for (int i = 0; i < 2; ++i) {
        const int32_t offset = reader.Signed();  // pps_cb_qp_offset, then pps_cr_qp_offset
        reader.Demand(offset >= -12 && offset <= 12, "the chroma's quantiser");
    }
    set.tellsChromaQuantizers = reader.Flag();  // pps_slice_chroma_qp_offsets_present_flag
    set.isWeighted = reader.Flag();             // weighted_pred_flag
    set.hasWeightedPairs = reader.Flag();       // weighted_bipred_flag
    reader.Flag();                              // transquant_bypass_enabled_flag
    set.hasTiles = reader.Flag();               // tiles_enabled_flag
    set.hasWaves = reader.Flag();               // entropy_coding_sync_enabled_flag
    reader.Demand(!set.hasTiles, "tiles, which this reader doesn't know");
    set.filtersAcrossSlices = reader.Flag();      // pps_loop_filter_across_slices_enabled_flag
    if (reader.Flag()) {                          // deblocking_filter_control_present_flag
        set.overridesDeblocking = reader.Flag();  // deblocking_filter_override_enabled_flag
        set.isDeblockingOff = reader.Flag();      // pps_deblocking_filter_disabled_flag
        for (int i = 0; i < 2 && !set.isDeblockingOff; ++i) {
            const int32_t offset = reader.Signed();  // pps_beta_offset_div2, then pps_tc_offset_div2
            reader.Demand(offset >= -6 && offset <= 6, "deblocking's offset");
        }
    }
    // pps_scaling_list_data_present_flag
    reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
    set.changesLists = reader.Flag();                            // lists_modification_present_flag
    reader.DemandMost(reader.Unsigned(), 4, "the merge level");  // log2_parallel_merge_level_minus2
    set.hasExtension = reader.Flag();               // slice_segment_header_extension_present_flag
    reader.Demand(!reader.Flag(), "an extension");  // pps_extension_present_flag
    reader.End();
    return set;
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
    void TakeVideoSet(sim::ByteView unit);
    void TakeSequenceSet(sim::ByteView unit);
    void TakeMessages(sim::ByteView unit);
    void TakeSlice(sim::ByteView unit);
    void ReadKept(UnitReader& reader, Picture& picture) const;
    void CheckOrder(UnitReader& reader, const Picture& picture);
    void EndPicture();

    Stream stream_;
    bool hasVideoSet_ = false;
    std::map<uint32_t, SequenceSet> sequences_;
    std::map<uint32_t, PictureSet> pictureSets_;
    std::set<uint32_t> changed_;  ///< sequence sets whose contents changed while the stream runs
    /// the units that came since the last slice, which belong to the next picture
    Picture next_;
    std::vector<uint32_t> layers_;  ///< temporal layers of these units
    std::optional<Picture> current_;
    /// POC of prevTid0Pic, from which the next POCs are derived
    int32_t lastOrder_ = 0;
    std::vector<int32_t> decoded_;  ///< POCs of the pictures in the DPB
    bool isWhole_ = false;          ///< the stream began with a random access point
};

/// Reads a video parameter set.
void StreamReader::TakeVideoSet(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "video set");
    reader.Skip(16 + 4);  // the NAL unit's header, vps_video_parameter_set_id
    // vps_base_layer_internal_flag, vps_base_layer_available_flag and vps_max_layers_minus1
    reader.Demand(reader.Bits(2) == 3 && reader.Bits(6) == 0, "other layers than in time");
    const uint32_t layers = reader.Bits(3) + 1;  // vps_max_sub_layers_minus1
    const bool isNested = reader.Flag();         // vps_temporal_id_nesting_flag
    reader.Demand(isNested || layers > 1, "a single layer that isn't nested");
    reader.Demand(reader.Bits(16) == 0xFFFF, "reserved bits");
    ReadProfile(reader, layers);
    ReadMemory(reader, layers);
    reader.Skip(6);  // vps_max_layer_id
    // vps_num_layer_sets_minus1
    reader.Demand(reader.Unsigned() == 0, "sets of layers");
    if (reader.Flag()) {  // vps_timing_info_present_flag
        // vps_num_units_in_tick and vps_time_scale
        reader.Demand(reader.Bits(32) != 0 && reader.Bits(32) != 0, "a rate of 0");
        if (reader.Flag()) reader.Unsigned();  // vps_num_ticks_poc_diff_one_minus1
        // vps_num_hrd_parameters
        reader.Demand(reader.Unsigned() == 0, "buffer models, which this reader doesn't know");
    }
    // vps_extension_flag
    reader.Demand(!reader.Flag(), "an extension");
    reader.End();
    hasVideoSet_ = true;
}

void StreamReader::TakeSequenceSet(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "sequence set");
    reader.Demand(hasVideoSet_, "no video set before it");
    SequenceSet set = ReadSequence(reader);
    set.unit.assign(unit.begin(), unit.end());
    const auto known = sequences_.find(set.id);
    if (known != sequences_.end() && known->second.unit != set.unit) changed_.insert(set.id);
    sequences_[set.id] = std::move(set);
}

void StreamReader::TakeMessages(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "messages");
    reader.Skip(16);  // the NAL unit's header
    for (Message& message : ReadMessages(reader)) {
        if (message.type == kRecoveryPoint) {
            sim::BitReader bits(message.payload);
            next_.recoveryOrders = bits.Signed();  // recovery_poc_cnt
            bits.Skip(2);                          // exact_match_flag, broken_link_flag
            reader.Demand(!bits.Overrun(), "a recovery point is cut");
        }
        reader.Demand(message.type != kMasteringDisplay || message.payload.size() == 24, "a display's size");
        reader.Demand(message.type != kContentLight || message.payload.size() == 4, "the light's size");
        next_.messages.push_back(std::move(message));
    }
}

/// Reads the reference pictures of a slice header, and notes which pictures stay in the DPB.
void StreamReader::ReadKept(UnitReader& reader, Picture& picture) const {
    const SequenceSet& sequence = picture.sequence;
    const auto keep = [&picture](int32_t order, bool isUsed) {
        picture.kept.push_back(order);
        if (isUsed) picture.used.push_back(order);
    };
    ReferenceSet set;
    if (!reader.Flag()) {  // short_term_ref_pic_set_sps_flag
        set = ReadReferenceSet(reader, sequence.references, /*isInSlice=*/true, sequence.keptPictures);
    } else if (const size_t known = sequence.references.size(); known != 0) {
        const uint32_t index =
            reader.Bits(sim::WidthFor(static_cast<uint32_t>(known)));  // short_term_ref_pic_set_idx
        if (index >= known) return reader.Demand(false, "no such reference set");
        set = sequence.references[index];
    }
    for (const auto& [delta, isUsed] : set.entries) keep(picture.order + delta, isUsed);
    if (!sequence.hasLongTerm) return;
    const auto candidates = static_cast<uint32_t>(sequence.longTerm.size());
    if (candidates != 0) return reader.Demand(false, "long-term candidates, which this reader doesn't know");
    const uint32_t count = reader.Unsigned();  // num_long_term_pics
    reader.Demand(set.entries.size() + count < sequence.keptPictures, "more pictures than decoders keep");
    const int32_t range = 1 << sequence.orderBits;
    int32_t rounds = 0;  // by how many ranges of the POC's lower bits the picture lies back
    for (uint32_t i = 0; i < std::min(count, 16u); ++i) {
        const auto low = static_cast<int32_t>(reader.Bits(sequence.orderBits));  // poc_lsb_lt
        const bool isUsed = reader.Flag();                                       // used_by_curr_pic_lt_flag
        if (reader.Flag()) {                                                     // delta_poc_msb_present_flag
            rounds += static_cast<int32_t>(reader.Unsigned());                   // delta_poc_msb_cycle_lt
            keep(low + (picture.order & ~(range - 1)) - rounds * range, isUsed);
            continue;
        }
        // Without it, the lower bits alone must identify a picture in the DPB.
        const auto found =
            std::ranges::find_if(decoded_, [&](int32_t order) { return (order & (range - 1)) == low; });
        if (found == decoded_.end()) return reader.Demand(false, "no such long-term picture");
        keep(*found, isUsed);
    }
}

/// Checks the order of the picture's NAL units, and that the picture may follow those before it.
void StreamReader::CheckOrder(UnitReader& reader, const Picture& picture) {
    for (size_t i = 0; i < picture.units.size(); ++i) {
        const uint32_t type = picture.units[i], layer = layers_[i];
        reader.Demand(i == 0 || type != kDelimiter, "a delimiter within");
        if (type == kVideoSet || type == kSequenceSet) {
            reader.Demand(layer == 0 && picture.layer == 0, "sets with an upper layer");
        } else if (type == kDelimiter) {
            reader.Demand(layer == picture.layer, "a delimiter of another layer");
        } else {
            reader.Demand(layer >= picture.layer, "units that stay when their picture is dropped");
        }
    }
    const bool isFirst = stream_.pictures.empty() && !current_;
    if (changed_.erase(picture.sequence.id) != 0 && !isFirst) {
        reader.Demand(picture.type == kIdrWithLeading || picture.type == kIdr,
                      "another sequence set within a sequence");
    }
    reader.Demand(!picture.IsRandomAccess() || picture.layer == 0, "a random access point of an upper layer");
    // Types 2 to 5 are TSA and STSA pictures, at which decoders may switch to a higher layer.
    reader.Demand((picture.type < 2 || picture.type > 5) || picture.layer != 0,
                  "a switch to the first layer");
    if (isFirst) isWhole_ = picture.IsRandomAccess();
    // Only streams that begin with a random access point have all references.
    for (const int32_t order : picture.used) {
        reader.Demand(!isWhole_ || std::ranges::find(decoded_, order) != decoded_.end(),
                      "refers to " + std::to_string(order) + ", which decoders lack");
    }
    reader.Demand(picture.isIntra || !picture.used.empty(), "predicted from nothing");
}

void StreamReader::TakeSlice(sim::ByteView unit) {
    // Only the header is read, so the coded blocks needn't be unescaped.
    UnitReader reader = ReaderOf(unit.first(std::min(unit.size(), kMostHeaderBytes)), "slice");
    Picture picture = next_;
    picture.type = TypeOf(unit);
    picture.layer = LayerOf(unit);
    reader.Demand(picture.type <= 9 || picture.IsRandomAccess(), "a reserved type");
    reader.Skip(16);                     // the NAL unit's header
    const bool isFirst = reader.Flag();  // first_slice_segment_in_pic_flag
    if (!isFirst) {                      // only has to follow a first one
        reader.Demand(current_.has_value() && next_.units.empty(), "the first slice is missing");
        return;
    }
    const bool isIdr = picture.type == kIdr || picture.type == kIdrWithLeading;
    if (picture.IsRandomAccess()) reader.Flag();            // no_output_of_prior_pics_flag
    const auto set = pictureSets_.find(reader.Unsigned());  // slice_pic_parameter_set_id
    if (set == pictureSets_.end()) return reader.Demand(false, "no such picture set");
    picture.sequence = sequences_[set->second.sequence];
    const SequenceSet& sequence = picture.sequence;
    reader.Skip(set->second.extraBits);
    const uint32_t type = reader.Unsigned();  // slice_type
    reader.DemandMost(type, kI, "the type");
    picture.isIntra = type == kI;
    reader.Demand(picture.isIntra || !picture.IsRandomAccess(),
                  "a random access point that refers to others");
    if (set->second.tellsOutput) reader.Flag();  // pic_output_flag
    bool hasVectors = false;
    if (!isIdr) {
        // The POC is the one nearest to that of the picture before with these lower bits.
        const int32_t range = 1 << sequence.orderBits;
        const auto low = static_cast<int32_t>(reader.Bits(sequence.orderBits));  // slice_pic_order_cnt_lsb
        const int32_t lastLow = lastOrder_ & (range - 1);
        picture.order = lastOrder_ - lastLow + low;
        if (low < lastLow && lastLow - low >= range / 2) picture.order += range;
        if (low > lastLow && low - lastLow > range / 2) picture.order -= range;
        if (stream_.pictures.empty() && !current_) picture.order = low;
        ReadKept(reader, picture);
        if (sequence.hasTemporalVectors) hasVectors = reader.Flag();  // slice_temporal_mvp_enabled_flag
    }
    // slice_sao_luma_flag and slice_sao_chroma_flag
    const uint32_t offsets = sequence.hasOffsets ? reader.Bits(2) : 0;
    if (!picture.isIntra) {
        std::array<uint32_t, 2> references = set->second.references;
        const uint32_t lists = type == kB ? 2 : 1;
        if (reader.Flag()) {  // num_ref_idx_active_override_flag
            for (uint32_t i = 0; i < lists; ++i) references[i] = reader.Unsigned() + 1;
        }
        reader.Demand(!set->second.changesLists && !set->second.isWeighted && !set->second.hasWeightedPairs,
                      "lists and weights, which this reader doesn't know");
        if (type == kB) reader.Flag();                                        // mvd_l1_zero_flag
        if (set->second.choosesTable) reader.Flag();                          // cabac_init_flag
        const bool isFromFirst = !hasVectors || type == kP || reader.Flag();  // collocated_from_l0_flag
        // collocated_ref_idx
        if (hasVectors && references[isFromFirst ? 0 : 1] > 1) reader.Unsigned();
        // five_minus_max_num_merge_cand
        reader.DemandMost(reader.Unsigned(), 4, "merge candidates that are left out");
    }
    // Added to 26, the usual start, it must give a quantiser from -12 (with ten bits) to 51.
    const int32_t quantizer = reader.Signed();  // slice_qp_delta
    reader.Demand(quantizer >= -38 && quantizer <= 25, "the quantiser");
    if (set->second.tellsChromaQuantizers) {
        reader.Signed();  // slice_cb_qp_offset
        reader.Signed();  // slice_cr_qp_offset
    }
    bool isDeblockingOff = set->second.isDeblockingOff;
    if (set->second.overridesDeblocking && reader.Flag()) {  // deblocking_filter_override_flag
        isDeblockingOff = reader.Flag();                     // slice_deblocking_filter_disabled_flag
        for (int i = 0; i < 2 && !isDeblockingOff; ++i) reader.Signed();  // beta, tc
    }
    // slice_loop_filter_across_slices_enabled_flag
    if (set->second.filtersAcrossSlices && (offsets != 0 || !isDeblockingOff)) reader.Flag();
    if (set->second.hasWaves) {
        // num_entry_point_offsets
        if (const uint32_t points = reader.Unsigned(); points != 0) {
            const uint32_t bits = reader.Unsigned() + 1;  // offset_len_minus1
            reader.Skip(size_t{points} * bits);
        }
    }
    // slice_segment_header_extension_length
    if (set->second.hasExtension) reader.Skip(size_t{8} * reader.Unsigned());
    reader.Demand(reader.Flag(), "the header's last bit");
    while (reader.Position() % 8 != 0) reader.Demand(!reader.Flag(), "the header's last zeros");

    CheckOrder(reader, picture);
    EndPicture();
    // The DPB now holds the pictures that this one keeps, and this one.
    std::erase_if(decoded_, [&](int32_t order) {
        return std::ranges::find(picture.kept, order) == picture.kept.end();
    });
    decoded_.push_back(picture.order);
    reader.DemandMost(static_cast<uint32_t>(decoded_.size()), sequence.keptPictures,
                      "the number of kept pictures");
    // prevTid0Pic is the last picture of the lowest layer that is neither a sub-layer non-reference picture
    // (even types below 16) nor a leading picture (RADL and RASL, types 6 to 9).
    const bool isDisposable = picture.type < 16 && picture.type % 2 == 0;
    const bool isLeading = picture.type >= 6 && picture.type <= 9;
    if (picture.layer == 0 && !isDisposable && !isLeading) lastOrder_ = picture.order;
    current_ = std::move(picture);
}

void StreamReader::EndPicture() {
    if (current_) stream_.pictures.push_back(std::move(*current_));
    current_.reset();
}

void StreamReader::Take(sim::ByteView unit) {
    constexpr size_t kStartCodeBits = 24;
    UnitReader header = ReaderOf(unit.first(std::min<size_t>(unit.size(), 2)), "unit");
    header.Demand(!header.Flag(), "a forbidden bit");
    header.Skip(6);  // nal_unit_type
    // nuh_layer_id
    header.Demand(header.Bits(6) == 0, "another layer than in time");
    // nuh_temporal_id_plus1
    header.Demand(header.Bits(3) != 0, "no layer in time");
    if (unit.size() <= 2) return;
    const uint32_t type = TypeOf(unit);
    const size_t bits = 8 * unit.size() + kStartCodeBits;
    if (IsSlice(type)) {
        TakeSlice(unit);
        if (current_) {
            current_->units.push_back(type);
            current_->bits += bits;
        }
        next_ = {};
        layers_.clear();
        return;
    }
    // Everything before a slice belongs to the slice's picture.
    next_.units.push_back(type);
    layers_.push_back(LayerOf(unit));
    next_.bits += bits;
    if (type == kVideoSet) TakeVideoSet(unit);
    if (type == kSequenceSet) TakeSequenceSet(unit);
    if (type == kMessages) TakeMessages(unit);
    if (type == kPictureSet) {
        UnitReader reader = ReaderOf(unit, "picture set");
        const PictureSet set = ReadPictureSet(reader);
        reader.Demand(sequences_.contains(set.sequence), "no such sequence set");
        pictureSets_[set.id] = set;
    }
}

Stream StreamReader::Finish() {
    EndPicture();
    if (!stream_.pictures.empty()) {
        const Picture& first = stream_.pictures.front();
        if (!first.IsRandomAccess() && !first.recoveryOrders)
            stream_.faults.emplace_back("nobody can begin here");
    }
    return std::move(stream_);
}

}  // namespace

Stream Read(sim::ByteView stream) {
    StreamReader reader;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) reader.Take(unit);
    return reader.Finish();
}

SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults) {
    UnitReader reader(unit, "sequence set", faults);
    reader.Demand(TypeOf(unit) == kSequenceSet, "another unit");
    return ReadSequence(reader);
}

sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer) {
    constexpr size_t kStartCode = 3;  // bytes before each unit
    sim::ByteList kept;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) {
        if (LayerOf(unit) <= layer)
            kept.insert(kept.end(), unit.data() - kStartCode, unit.data() + unit.size());
    }
    return kept;
}

}  // namespace mmd::strict::hevc
