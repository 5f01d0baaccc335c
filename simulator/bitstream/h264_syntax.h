#pragma once

#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/bitstream/parameter_sets.h"

/// The headers of H.264 streams as structures. Members have the meaning of the standard's syntax elements:
/// `frameNum` is frame_num, and "order count" stands for pic_order_cnt.
namespace sim::h264 {

enum class UnitType : uint8_t { Slice = 1, IdrSlice = 5, Messages = 6, SequenceSet = 7, PictureSet = 8 };

/// The first byte of each NAL unit.
struct UnitHeader {
    uint32_t referenceIdc;  // nal_ref_idc; 0: a non-reference picture
    UnitType type;

    explicit UnitHeader(std::byte first)
        : referenceIdc(std::to_integer<uint32_t>(first) >> 5 & 3),
          type(static_cast<UnitType>(std::to_integer<uint8_t>(first) & 31)) {}
    bool IsSlice() const { return type == UnitType::Slice || type == UnitType::IdrSlice; }
};

/// Raster position of each coefficient in zig-zag order.
inline constexpr std::array<uint8_t, 16> kZigZag4x4{0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
inline constexpr std::array<uint8_t, 64> kZigZag8x8{
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

/// Quantiser matrices in zig-zag order, as streams contain them.
struct ScalingLists {
    std::array<std::array<uint8_t, 16>, 6> lists4x4;  // intra Y, Cb, Cr, inter Y, Cb, Cr
    std::array<std::array<uint8_t, 64>, 2> lists8x8;  // intra Y, inter Y

    /// All factors are 16: no scaling.
    static ScalingLists Flat();
    bool operator==(const ScalingLists&) const = default;
};

/// A sequence parameter set (SPS).
struct SequenceSet {
    uint32_t id = 0;
    uint32_t profile = 66, constraintFlags = 0, level = 51;
    uint32_t chromaFormat = 1, bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
    std::optional<ScalingLists> scaling;
    uint32_t log2MaxFrameNumMinus4 = 0;
    uint32_t orderCountType = 0, log2MaxOrderCountLsbMinus4 = 0;
    bool deltaOrderAlwaysZero = false;
    /// For pic_order_cnt_type 1: offset_for_ref_frame, then offset_for_non_ref_pic and
    /// offset_for_top_to_bottom_field.
    std::vector<int32_t> orderCycle;
    int32_t orderOfNonReference = 0, orderOfBottomField = 0;
    uint32_t referenceFrames = 0;
    bool mayLackNumbers = false;  ///< gaps_in_frame_num_value_allowed_flag
    uint32_t widthInMbs = 0, heightInMapUnits = 0;
    bool frameMbsOnly = true, mbAdaptiveFields = false, direct8x8Inference = true;
    /// Luma samples at the edges that are cropped.
    uint32_t cropLeft = 0, cropTop = 0, cropRight = 0, cropBottom = 0;

    uint32_t Width() const { return widthInMbs * 16; }
    uint32_t Height() const { return heightInMapUnits * (frameMbsOnly ? 16 : 32); }
};

/// A picture parameter set (PPS).
struct PictureSet {
    uint32_t id = 0, sequence = 0;
    bool entropyCoding = false, orderPresent = false;
    std::array<uint32_t, 2> activeReferencesMinus1{};
    bool weightedPrediction = false;
    uint32_t weightedBipredIdc = 0;
    int32_t initQpMinus26 = 0, initQsMinus26 = 0;
    std::array<int32_t, 2> chromaQpOffset{};
    bool deblockingControlPresent = false, constrainedIntra = false, redundantCountPresent = false;
    bool transform8x8 = false;
    /// The lists that apply, from this set or from the SPS.
    ScalingLists scaling = ScalingLists::Flat();
};

/// memory_management_control_operation: removes references from the DPB, or makes long-term references.
struct MarkingCommand {
    enum Operation : uint32_t {
        kForget = 1,
        kForgetLongTerm,
        kKeep,
        kForgetLongTermFrom,  // an index on
        kForgetAll,
        kKeepCurrent
    };
    uint32_t operation;
    uint32_t first, second;
};

/// modification_of_pic_nums_idc: moves a picture to the front of a slice's reference list.
struct ListChange {
    enum Operation : uint32_t { kSubtract, kAdd, kLongTerm, kEnd };
    uint32_t operation;
    uint32_t value;
};

struct SliceHeader {
    uint32_t firstMb = 0, type = 0, pictureSet = 0, frameNum = 0;
    bool field = false, bottomField = false;
    uint32_t idrId = 0, orderCountLsb = 0;
    int32_t deltaOrderBottom = 0;
    std::array<int32_t, 2> deltaOrder{};  // delta_pic_order_cnt, with pic_order_cnt_type 1
    uint32_t redundantCount = 0;          // not 0: a redundant slice
    std::array<uint32_t, 2> activeReferences{};
    std::array<std::vector<ListChange>, 2> listChanges;
    bool longTermIdr = false;
    std::vector<MarkingCommand> marking;  // empty: sliding window

    /// Bit positions in the NAL unit's payload where the fields about picture order count begin and end.
    size_t order = 0, afterOrder = 0;

    bool IsIntra() const { return type % 5 == 2 || type % 5 == 4; }
    bool IsBipredictive() const { return type % 5 == 1; }
};

/// The parameter sets that a stream has sent so far.
class ParameterSets : public KnownSets<SequenceSet, PictureSet> {
public:
    /// Stores a parameter set. Returns false if it is damaged, or uses features that are missing here, such
    /// as slice groups.
    bool Take(ByteView unit);
};

/// Reads pic_parameter_set_id of a slice, which must be known to read the rest of its header.
uint32_t ReadPictureSetId(ByteView unit);
/// Returns nothing if the unit ends too early.
std::optional<SliceHeader> ReadSliceHeader(ByteView unit, const SequenceSet& sequence,
                                           const PictureSet& picture);

/// Appends a slice of a stream with pic_order_cnt_type 1, for a decoder whose SPS has no cycle: the slice
/// gets its complete order counts instead. The data after the header must keep their position inside a byte,
/// since PCM samples are byte-aligned. To achieve that, the slice gets another pic_parameter_set_id, which is
/// stored in `picture`.
void AppendWithOrderCounts(ByteList& stream, ByteView unit, const std::array<int32_t, 2>& orderCounts,
                           const SequenceSet& sequence, PictureSet& picture);

/// Append a NAL unit with its start code. `writeUsability` writes the VUI.
void WriteSequenceSet(ByteList& stream, const SequenceSet& set,
                      const std::function<void(BitWriter&)>& writeUsability = {});
void WritePictureSet(ByteList& stream, const PictureSet& set);

}  // namespace sim::h264
