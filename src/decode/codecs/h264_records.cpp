#include "decode/codecs/h264_records.h"

#include <algorithm>

namespace mmd {
namespace {

/// The raster positions of a block's coefficients, in the order of the zig-zag scan.
constexpr std::array<uint8_t, 16> kZigZag4x4{0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
constexpr std::array<uint8_t, 64> kZigZag8x8{0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                             12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                             35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                             58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

/// Brings a list from the order of `scan` into raster order.
template <typename List>
List ToRaster(const List& list, const List& scan) {
    List raster{};
    for (size_t i = 0; i < list.size(); ++i) raster[scan[i]] = list[i];
    return raster;
}

/// Whether the factors never fall along the lists. Of the 4x4 lists, only two are examined.
bool NeverFall(const HostH264Matrices& lists) {
    const auto isSorted = [](const auto& list) { return std::ranges::is_sorted(list); };
    return isSorted(lists.lists4x4[0]) && isSorted(lists.lists4x4[1]) &&
           std::ranges::all_of(lists.lists8x8, isSorted);
}

void FillFlags(const HostH264Parameters& host, H264PictureRecord& record) {
    const HostH264Parameters::Flags& flags = host.flags;
    const bool hasProfile = host.options.hasProfile;
    record.sequenceFlags = {
        .direct8x8Inference = host.direct8x8Inference,
        .mbAdaptiveFrame = flags.mbAdaptiveFields && !flags.fieldPicture,
        .frameMbsOnly = flags.frameMbsOnly,
        .deltaOrderAlwaysZero = host.deltaOrderAlwaysZero,
        .residualColorTransform = flags.residualColorTransform,
        .options = hasProfile ? host.options.forPicture : 0U,  // only the engine knows their meaning
        .hasProfile = hasProfile,
    };
    record.pictureFlags = {
        .transform8x8 = flags.transform8x8,
        .redundantCountPresent = host.redundantCountPresent,
        .constrainedIntra = flags.constrainedIntra,
        .deblockingControlPresent = host.deblockingControlPresent,
        .weightedBipredIdc = flags.weightedBipredIdc,
        .weightedPrediction = flags.weightedPrediction,
        .orderPresent = host.orderPresent,
        .entropyCoding = host.entropyCoding,
    };
}

/// Copies the application's data on the picture and its references, whose `mark` means a long-term one.
void FillReferences(const HostH264Parameters& host, H264PictureRecord& record) {
    record.frameNum = host.frameNum;
    record.orderCounts = host.orderCounts;
    record.picture = host.picture.index;
    record.references = host.references;
    record.referenceOrderCounts = host.referenceOrderCounts;
    for (size_t i = 0; i < record.references.size(); ++i) {
        record.referenceNumbers[i] = {.frameNum = host.frameNums[i], .isLongTerm = host.references[i].mark};
    }
    record.referenceCount = static_cast<uint32_t>(
        std::ranges::count_if(host.references, [](HostPicture picture) { return !picture.IsNone(); }));
    record.nonExistingFrames = host.nonExistingFrames;
    record.usedForReference = host.usedForReference;
}

}  // namespace

void FillPictureRecord(const HostH264Parameters& host, H264PictureRecord& record) {
    constexpr std::array<uint8_t, 4> kProfileCodes{0, 1, 2, 4};  // the engine's, by the application's index
    record.profile = host.options.hasProfile ? kProfileCodes[host.profile.index] : 0;
    FillFlags(host, record);
    FillReferences(host, record);
    record.chromaFormat = host.flags.chromaFormat;
    record.bitDepthLumaMinus8 = host.bitDepthLumaMinus8;
    record.bitDepthChromaMinus8 = host.bitDepthChromaMinus8;
    record.log2MaxFrameNumMinus4 = host.log2MaxFrameNumMinus4;
    record.orderCountType = host.orderCountType;
    record.log2MaxOrderCountLsbMinus4 = host.log2MaxOrderCountLsbMinus4;
    record.referenceFrames = host.referenceFrames;
    record.initQpMinus26 = host.initQpMinus26;
    record.initQsMinus26 = host.initQsMinus26;
    record.chromaQpOffsets = {host.chromaQpOffset, host.secondChromaQpOffset};
    record.sliceGroupsMinus1 = host.sliceGroupsMinus1;
    record.sliceGroupMapType = host.sliceGroupMapType;
    record.activeReferencesMinus1 = host.activeReferencesMinus1;
    record.sliceGroupChangeRateMinus1 = host.sliceGroupChangeRateMinus1;
}

HostH264Matrices SortScalingLists(const HostH264Matrices& host, bool isZigZag) {
    // Lists that never fall are taken to be in scan order. If all factors are equal, any order is right.
    if (!isZigZag && !NeverFall(host)) return host;
    HostH264Matrices sorted;
    std::ranges::transform(host.lists4x4, sorted.lists4x4.begin(),
                           [](const auto& list) { return ToRaster(list, kZigZag4x4); });
    std::ranges::transform(host.lists8x8, sorted.lists8x8.begin(),
                           [](const auto& list) { return ToRaster(list, kZigZag8x8); });
    return sorted;
}

std::optional<H264ViewRecord> DescribeViews(const HostH264Views& host) {
    const uint32_t count = host.viewsMinus1 + 1U;
    const uint16_t current = host.currentView;  // the engine expects it twice
    if (current >= std::min<size_t>(count, HostH264Views::kMostViews)) return {};

    H264ViewRecord record{
        .viewCount = count, .firstViewId = host.viewIds[0], .currentView = {current, current}};
    // Copy as many entries as the stream has views. `References::count` says how many of them are valid.
    const size_t listed = std::min<size_t>(count, H264ViewRecord::kMostReferences);
    for (size_t i = 0; i < record.references.size(); ++i) {
        record.references[i].count = host.references[i].counts[current];
        std::copy_n(host.references[i].views[current].begin(), listed, record.references[i].views.begin());
    }
    return record;
}

H264FrameSize GetFrameSize(const HostH264Parameters& host, const H264FrameSize& current, uint64_t mostRows) {
    H264FrameSize size{(host.widthInMbsMinus1 + 1U) * 16, (host.heightInMbsMinus1 + 1U) * 16};
    if (host.flags.frameMbsOnly) return size;
    // In a stream of 1920 x 1088, a height of 544 is a field's. But if the target has memory for fewer than
    // 1088 rows, the frames must have become smaller, and 544 is the height of one.
    const bool isOfField = size.height == current.height / 2 && current.height <= mostRows;
    if (size.width == current.width && (size.height == current.height || isOfField)) return current;
    // In a new stream, a picture that is at least twice as wide as high, such as 1920 x 544, is taken for a
    // field. But if the target has memory for fewer than twice the rows, it is a very wide frame.
    if (size.width >= 2 * size.height && 2 * size.height <= mostRows) size.height *= 2;
    return size;
}

}  // namespace mmd
