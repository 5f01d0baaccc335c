#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "support/strict_units.h"

/// Parses an H.264 stream by the standard's syntax, and records everything in it that the standard forbids.
namespace mmd::strict::h264 {

enum UnitType : uint32_t {
    kSlice = 1,
    kIdrSlice = 5,
    kMessages = 6,
    kSequenceSet = 7,
    kPictureSet = 8,
    kDelimiter = 9,
    kFiller = 12,
    kPrefix = 14
};
enum MessageType : uint32_t { kBufferingPeriod = 0, kPictureTiming = 1, kRecoveryPoint = 6 };

struct Usability : SignalInformation {
    struct Timing {
        uint32_t unitsInTick = 0;  ///< num_units_in_tick
        uint32_t timeScale = 0;    ///< time_scale
        bool isFixed = false;      ///< fixed_frame_rate_flag
    };
    std::optional<Timing> timing{};
    std::optional<BufferModel> unitBuffer{};   ///< of the whole stream (NAL HRD)
    std::optional<BufferModel> sliceBuffer{};  ///< of its slices alone (VCL HRD)
    bool hasPictureStructure = false;          ///< pic_struct_present_flag
    bool isLowDelay = false;                   ///< low_delay_hrd_flag
    struct Restriction {
        uint32_t reordered = 0;  ///< max_num_reorder_frames
        uint32_t buffered = 0;   ///< max_dec_frame_buffering
    };
    std::optional<Restriction> restriction{};

    /// Frame rate signalled in the VUI, in frames a second; none if the stream has no timing information.
    std::optional<double> PicturesPerSecond() const {
        if (!timing) return {};
        return timing->timeScale / (2.0 * timing->unitsInTick);
    }
};

struct SequenceSet {
    uint32_t id = 0;       ///< seq_parameter_set_id
    uint32_t profile = 0;  ///< profile_idc
    /// constraint_set0_flag in the highest of eight bits, to constraint_set5_flag; then two reserved ones
    uint32_t constraints = 0;
    uint32_t level = 0;              ///< level_idc
    uint32_t numberBits = 4;         ///< log2_max_frame_num_minus4 + 4
    uint32_t orderType = 0;          ///< pic_order_cnt_type
    uint32_t orderBits = 0;          ///< log2_max_pic_order_cnt_lsb_minus4 + 4
    bool orderAlwaysZero = false;    ///< delta_pic_order_always_zero_flag
    uint32_t referenceFrames = 0;    ///< max_num_ref_frames
    bool allowsGaps = false;         ///< gaps_in_frame_num_value_allowed_flag
    uint32_t columns = 0, rows = 0;  ///< in macroblocks of a frame
    bool framesOnly = true;          ///< frame_mbs_only_flag
    std::array<uint32_t, 4> crop{};  ///< left, right, top, bottom, in luma samples
    std::optional<Usability> usability{};
    sim::ByteList unit;  ///< the NAL unit, with its header

    uint32_t Width() const { return 16 * columns - crop[0] - crop[1]; }
    uint32_t Height() const { return 16 * rows - crop[2] - crop[3]; }
};

struct PictureSet {
    uint32_t id = 0;                           ///< pic_parameter_set_id
    uint32_t sequence = 0;                     ///< seq_parameter_set_id
    bool isArithmetic = false;                 ///< entropy_coding_mode_flag: CABAC
    bool tellsOrderOfFields = false;           ///< bottom_field_pic_order_in_frame_present_flag
    std::array<uint32_t, 2> references{1, 1};  ///< default number of references in list 0 and list 1
    bool isWeighted = false;                   ///< weighted_pred_flag
    uint32_t weightedPairs = 0;                ///< weighted_bipred_idc
    bool tellsDeblocking = false;              ///< deblocking_filter_control_present_flag
    bool tellsRedundant = false;               ///< redundant_pic_cnt_present_flag
};

/// A coded frame or field: its NAL units, and the fields of its first slice header.
struct Picture {
    std::vector<uint32_t> units;  ///< types of its NAL units, in stream order
    std::vector<Message> messages;
    SequenceSet sequence;
    bool isIdr = false, isReference = false, isIntra = false;
    bool isField = false, isBottom = false;
    uint32_t number = 0;  ///< frame_num
    uint32_t idrId = 0;   ///< idr_pic_id
    uint32_t order = 0;   ///< pic_order_cnt_lsb
    uint32_t layer = 0;   ///< temporal_id
    /// recovery_frame_cnt of the recovery point SEI message: from so many frames on, all pictures are correct
    /// even if decoding began with this one.
    std::optional<uint32_t> recoveryFrames;
    size_t bits = 0;  ///< size in the stream, start codes included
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

}  // namespace mmd::strict::h264
