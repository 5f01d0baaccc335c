#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "mmd/h264_records.h"
#include "services/bytes.h"

namespace mmd {

/// What the engine is told of further views in a stream.
struct H264ViewRecord {
    static constexpr size_t kMostReferences = 15;

    struct References {
        uint16_t count = 0;
        std::array<uint16_t, kMostReferences> views{};
    };

    uint32_t viewCount = 0;
    uint32_t firstViewId = 0;
    std::array<uint16_t, 2> currentView{};   ///< the same twice
    std::array<References, 4> references{};  ///< lists 0 and 1 of anchor pictures, then of the others
};
static_assert(sizeof(H264ViewRecord) == 140);

/// What the engine reads of an H.264 picture.
struct H264PictureRecord {
    static constexpr size_t kReferences = HostH264Parameters::kReferences;

    struct SequenceFlags {
        uint32_t direct8x8Inference : 1 = 0;
        uint32_t mbAdaptiveFrame : 1 = 0;
        uint32_t frameMbsOnly : 1 = 0;
        uint32_t deltaOrderAlwaysZero : 1 = 0;
        uint32_t residualColorTransform : 1 = 0;
        uint32_t options : 2 = 0;
        uint32_t hasProfile : 1 = 0;
        uint32_t reserved : 24 = 0;
    };
    struct PictureFlags {
        uint32_t transform8x8 : 1 = 0;
        uint32_t redundantCountPresent : 1 = 0;
        uint32_t constrainedIntra : 1 = 0;
        uint32_t deblockingControlPresent : 1 = 0;
        uint32_t weightedBipredIdc : 2 = 0;
        uint32_t weightedPrediction : 1 = 0;
        uint32_t orderPresent : 1 = 0;
        uint32_t entropyCoding : 1 = 0;
        uint32_t reserved : 23 = 0;
    };
    struct ReferenceNumber {
        uint32_t frameNum : 16 = 0;
        uint32_t reserved : 15 = 0;
        uint32_t isLongTerm : 1 = 0;
    };

    uint32_t profile = 0;
    uint32_t level = 0;
    SequenceFlags sequenceFlags{};
    PictureFlags pictureFlags{};
    uint8_t chromaFormat = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t log2MaxFrameNumMinus4 = 0;
    uint8_t orderCountType = 0;
    uint8_t log2MaxOrderCountLsbMinus4 = 0;
    uint8_t referenceFrames = 0;
    uint8_t reserved23 = 0;
    int8_t initQpMinus26 = 0;
    int8_t initQsMinus26 = 0;
    std::array<int8_t, 2> chromaQpOffsets{};
    uint8_t sliceGroupsMinus1 = 0;
    uint8_t sliceGroupMapType = 0;
    std::array<uint8_t, 2> activeReferencesMinus1{};
    uint16_t sliceGroupChangeRateMinus1 = 0;
    uint16_t reserved34 = 0;
    HostH264Matrices scalingLists{};  ///< by rows
    uint32_t frameNum = 0;
    std::array<ReferenceNumber, kReferences> referenceNumbers{};
    std::array<int32_t, 2> orderCounts{};
    std::array<std::array<int32_t, 2>, kReferences> referenceOrderCounts{};
    uint32_t picture = 0;
    uint32_t referenceCount = 0;
    std::array<HostPicture, kReferences> references{};
    std::array<uint32_t, 122> reserved488{};
    H264ViewRecord views{};
    uint16_t nonExistingFrames = 0;
    uint16_t reserved1118 = 0;
    uint32_t usedForReference = 0;
};
static_assert(sizeof(H264PictureRecord) == 1124 && offsetof(H264PictureRecord, scalingLists) == 36 &&
              offsetof(H264PictureRecord, frameNum) == 260 && offsetof(H264PictureRecord, picture) == 464 &&
              offsetof(H264PictureRecord, views) == 976);

/// Takes over all that the application's record has as it is. Profile, level, scaling lists and views are
/// left alone.
void FillPictureRecord(const HostH264Parameters& host, H264PictureRecord& record);

/// Brings scaling lists into the order of rows. `isZigZag` is what the application said; where it said
/// nothing, lists that never fall are taken for zig-zag order.
HostH264Matrices SortScalingLists(const HostH264Matrices& host, bool isZigZag);

/// Nothing when the current view is not one of the stream's.
std::optional<H264ViewRecord> DescribeViews(const HostH264Views& host);

struct H264FrameSize {
    uint32_t width = 0;
    uint32_t height = 0;

    uint64_t CountMacroblocks() const { return DivideUp(width, 16) * DivideUp(height, 16); }

    bool operator==(const H264FrameSize&) const = default;
};
/// The size of whole frames, though some applications give the height of a field. `current` is what the
/// stream had so far; no frame has more than `mostRows`.
H264FrameSize GetFrameSize(const HostH264Parameters& host, const H264FrameSize& current, uint64_t mostRows);

}  // namespace mmd
