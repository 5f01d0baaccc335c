#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/pictures/nal_writer.h"
#include "encode/newer/pictures/slice_template.h"
#include "encode/newer/pictures/video_usability.h"

namespace mmd {

/// What the parameter sets of an H.264 stream say.
struct H264ParameterSets {
    uint32_t profile = 77, constraints = 0, level = 41;
    uint32_t orderCountType = 0;  ///< 0, or 2: order counts follow from the frames' numbers
    uint32_t log2MaxOrderCountLsbMinus4 = 0;
    uint32_t frameNumberBits = 4;
    uint32_t referenceFrames = 1;
    bool allowsFrameNumberGaps = false;      ///< gaps_in_frame_num_value_allowed_flag
    uint32_t width = 0, height = 0;          ///< whole macroblocks
    uint32_t cropRight = 0, cropBottom = 0;  ///< in units of two samples
    bool framesOnly = true;
    bool usesCabac = false;
    bool implicitWeights = false;
    bool constrainedIntra = false;
    VideoUsability usability{};
};

/// What the slices of one picture say.
struct H264SliceHeader {
    enum class Field : uint8_t { None, Top, Bottom };

    bool isIdr = false, isReference = true, isIntra = false;
    Field field = Field::None;
    uint32_t frameNumber = 0;
    uint32_t idrId = 0;
    uint32_t orderCount = 0;
    /// The reference, unless it is the frame just before: a long-term index, or how many numbers back
    /// minus 1.
    std::optional<uint32_t> longTermReference{};
    uint32_t shortTermReference = 0;
    /// A frame that decoders forget: how many numbers back minus 1.
    std::optional<uint32_t> forgotten{};
    /// The picture's own long-term index, and the limit of all.
    std::optional<uint32_t> longTermIndex{};
    uint32_t longTermLimit = 0;
    uint32_t cabacInitIdc = 0;
    bool deblockingDisabled = false;
    int32_t alphaOffsetDiv2 = 0, betaOffsetDiv2 = 0;
};

NalUnit WriteH264SequenceSet(const H264ParameterSets& sets);
NalUnit WriteH264PictureSet(const H264ParameterSets& sets);
NalUnit WriteH264Delimiter(bool isIntra);
/// Players can join the stream here: the frame that many numbers on is whole.
NalUnit WriteH264RecoveryPoint(uint32_t frames);
/// Tells the temporal layer of the unit behind it.
NalUnit WriteH264Prefix(bool isIdr, bool isReference, uint32_t temporalId);
/// False when the header is longer than engines take.
bool WriteH264SliceHeader(const H264ParameterSets& sets, const H264SliceHeader& slice, SliceTemplate& out);

}  // namespace mmd
