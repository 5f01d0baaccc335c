#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "support/strict_units.h"

/// Parses an HEVC stream by the standard's syntax, and records everything in it that the standard forbids.
namespace mmd::strict::hevc {

enum UnitType : uint32_t {
    kIdrWithLeading = 19,
    kIdr = 20,
    kRandomAccess = 21,
    kVideoSet = 32,
    kSequenceSet = 33,
    kPictureSet = 34,
    kDelimiter = 35,
    kMessages = 39,
};
enum MessageType : uint32_t { kRecoveryPoint = 6, kMasteringDisplay = 137, kContentLight = 144 };

struct Usability : SignalInformation {
    struct Timing {
        uint32_t unitsInTick = 0;     ///< vui_num_units_in_tick
        uint32_t timeScale = 0;       ///< vui_time_scale
        bool isProportional = false;  ///< vui_poc_proportional_to_timing_flag
        uint32_t ticksMinus1 = 0;     ///< vui_num_ticks_poc_diff_one_minus1
    };
    std::array<uint32_t, 4> window{};  ///< left, right, top, bottom, in luma samples
    std::optional<Timing> timing{};

    std::optional<double> PicturesPerSecond() const {
        if (!timing) return {};
        return static_cast<double>(timing->timeScale) / timing->unitsInTick;
    }
};

/// A short-term reference picture set: the earlier pictures that stay in the DPB, by their POC distance.
struct ReferenceSet {
    struct Entry {
        int32_t delta = 0;    ///< POC distance
        bool isUsed = false;  ///< the current picture may refer to it
    };
    std::vector<Entry> entries;
};

struct SequenceSet {
    uint32_t id = 0;      ///< sps_seq_parameter_set_id
    uint32_t layers = 1;  ///< number of temporal layers
    uint32_t profile = 0, tier = 0, level = 0;
    uint32_t codedWidth = 0, codedHeight = 0;  ///< in luma samples
    uint32_t width = 0, height = 0;            ///< of the part that is shown
    uint32_t bits = 8;                         ///< of a sample
    uint32_t orderBits = 4;                    ///< log2_max_pic_order_cnt_lsb_minus4 + 4
    /// sps_max_dec_pic_buffering_minus1 + 1: pictures in the DPB, the current one included
    uint32_t keptPictures = 0;
    /// sps_max_num_reorder_pics: pictures that may precede another one in decoding order and follow it in
    /// output order
    uint32_t heldBack = 0;
    uint32_t blockSize = 64;               ///< largest width of a coding block
    bool hasOffsets = false;               ///< sample_adaptive_offset_enabled_flag
    bool hasLongTerm = false;              ///< long_term_ref_pics_present_flag
    bool hasTemporalVectors = false;       ///< sps_temporal_mvp_enabled_flag
    std::vector<ReferenceSet> references;  ///< the short-term sets from which slices choose
    std::vector<uint32_t> longTerm;        ///< lt_ref_pic_poc_lsb_sps
    std::optional<Usability> usability{};
    sim::ByteList unit;  ///< the NAL unit, with its header
};

struct PictureSet {
    uint32_t id = 0;                           ///< pps_pic_parameter_set_id
    uint32_t sequence = 0;                     ///< pps_seq_parameter_set_id
    bool hasSegments = false;                  ///< dependent_slice_segments_enabled_flag
    bool tellsOutput = false;                  ///< output_flag_present_flag
    bool choosesTable = false;                 ///< cabac_init_present_flag
    uint32_t extraBits = 0;                    ///< num_extra_slice_header_bits
    std::array<uint32_t, 2> references{1, 1};  ///< default number of references in list 0 and list 1
    bool tellsChromaQuantizers = false;        ///< pps_slice_chroma_qp_offsets_present_flag
    bool isWeighted = false;                   ///< weighted_pred_flag
    bool hasWeightedPairs = false;             ///< weighted_bipred_flag
    bool hasTiles = false;                     ///< tiles_enabled_flag
    bool hasWaves = false;                     ///< entropy_coding_sync_enabled_flag
    bool filtersAcrossSlices = false;          ///< pps_loop_filter_across_slices_enabled_flag
    bool overridesDeblocking = false;          ///< deblocking_filter_override_enabled_flag
    bool isDeblockingOff = false;              ///< pps_deblocking_filter_disabled_flag
    bool changesLists = false;                 ///< lists_modification_present_flag
    bool hasExtension = false;                 ///< slice_segment_header_extension_present_flag
};

struct Picture {
    std::vector<uint32_t> units;  ///< types of its NAL units, in stream order
    std::vector<Message> messages;
    SequenceSet sequence;
    uint32_t type = 0;          ///< nal_unit_type of its slices
    uint32_t layer = 0;         ///< temporal layer
    bool isIntra = false;       ///< consists of I slices
    int32_t order = 0;          ///< POC
    std::vector<int32_t> kept;  ///< POCs of the pictures that stay in the DPB
    std::vector<int32_t> used;  ///< POCs of those that this picture may refer to
    /// recovery_poc_cnt: from this POC distance on, all pictures are correct even if decoding began here
    std::optional<int32_t> recoveryOrders;
    size_t bits = 0;  ///< size in the stream, start codes included

    /// IRAP pictures, reserved types included.
    bool IsRandomAccess() const { return type >= 16 && type <= 23; }
};

struct Stream {
    std::vector<Picture> pictures;
    Faults faults;
};

Stream Read(sim::ByteView stream);
/// Parses a sequence parameter set that stands alone, as encoders return it.
SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults);
/// The stream without the temporal layers above `layer`.
sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer);

}  // namespace mmd::strict::hevc
