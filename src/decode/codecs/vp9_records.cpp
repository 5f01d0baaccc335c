/*
 * Translates the application's VP9 picture parameters into the two structures that the engine
 * reads. `Vp9Decoder::ReadParameters` calls both public functions for each picture, after it has
 * checked the parameters. The first fills a record that the decoder keeps from picture to picture,
 * and works out the loop filter's levels by segment, reference and mode on the way. The second
 * returns a new segmentation block. Neither of them fails or checks its input.
 */
#include "decode/codecs/vp9_records.h"

#include <algorithm>

namespace mmd {
namespace {

// Sums of levels and deltas can leave the range of 0 to 63. They are clamped as `int`, before the
// cast, since -10 would otherwise become 246.
uint8_t ClampFilterLevel(int level) {
    constexpr int kMost = 63;
    return static_cast<uint8_t>(std::clamp(level, 0, kMost));
}

/// Returns the loop filter's level in a segment, without the deltas for references and modes.
int GetFilterLevel(const HostVp9Parameters& host, size_t segment) {
    // The mask decides, not the value: a segment may have a level of 0 of its own.
    const bool hasOwnLevel =
        host.segmentFlags.enabled && (host.segmentMasks[segment] & HostVp9Parameters::kHasFilterLevel);
    if (!hasOwnLevel) return host.filterLevel;
    const int value = host.segments[segment].filterLevel;
    // Without absolute values, the segment's value is a signed offset: 60 and 10 give 63, 40 and
    // -50 give 0.
    return ClampFilterLevel(host.segmentFlags.absoluteValues ? value : host.filterLevel + value);
}

/// Computes the loop filter's levels in a segment for each reference and mode.
void FillFilterLevels(const HostVp9Parameters& host, size_t segment, Vp9PictureRecord::FilterLevels& levels) {
    const int level = GetFilterLevel(host, segment);
    // Deltas count twice if the picture's level is 32 or more. In the standard's text, the segment's level
    // decides, but its reference decoder takes the picture's, too.
    const int step = 1 << (static_cast<uint8_t>(host.filterLevel) >> 5);
    const auto add = [&](int delta) {
        // `level` has been clamped before this if it is the segment's own, so the order matters:
        // 60 + 10 becomes 63, and a delta of -2 with step 2 then gives 59, not 66 clamped to 63.
        return ClampFilterLevel(host.control.deltasEnabled ? level + delta * step : level);
    };
    // Intra blocks have no mode delta, so `levels[0][1]` isn't written.
    levels[0][0] = add(host.referenceDeltas[0]);
    for (size_t reference = 1; reference < levels.size(); ++reference) {
        for (size_t mode = 0; mode < host.modeDeltas.size(); ++mode) {
            levels[reference][mode] = add(host.referenceDeltas[reference] + host.modeDeltas[mode]);
        }
    }
}

// Returns a complete new value, so that no flag of the previous picture stays in the record.
Vp9PictureRecord::Flags FlagsOf(const HostVp9Parameters& host) {
    return {
        .interFrame = host.flags.interFrame,
        .errorResilient = host.flags.errorResilient,
        .intraOnly = host.flags.intraOnly,
        .highPrecisionVectors = host.flags.highPrecisionVectors,
        .refreshContext = host.flags.refreshContext,
        .parallelDecoding = host.flags.parallelDecoding,
        .segmentation = host.segmentFlags.enabled,
        .updateMap = host.segmentFlags.updateMap,
        .temporalUpdate = host.segmentFlags.temporalUpdate,
        .deltasEnabled = host.control.deltasEnabled,
        .deltasUpdate = host.control.deltasUpdate,
        .usePreviousVectors = host.control.usePreviousVectors,
    };
}

}  // namespace

// As the record is reused, a field that isn't assigned here keeps the previous picture's value.
void FillPictureRecord(const HostVp9Parameters& host, Vp9PictureRecord& record) {
    const auto indexOf = [](HostPicture picture) { return static_cast<uint8_t>(picture.index); };
    record.flags = FlagsOf(host);
    record.contextIndex = host.flags.contextIndex;
    record.resetContext = host.flags.resetContext;
    record.picture = host.picture.index;
    record.interpolation = host.interpolation;
    record.filterLevel = static_cast<uint8_t>(host.filterLevel);
    record.sharpness = static_cast<uint8_t>(host.sharpness);
    // A picture level of 0 turns the filter off for all segments, even those with levels of their
    // own.
    if (host.filterLevel != 0) {
        for (size_t i = 0; i < record.filterLevels.size(); ++i) {
            FillFilterLevels(host, i, record.filterLevels[i]);
        }
    }
    record.quantizer = static_cast<uint8_t>(host.quantizer);
    record.lumaDcDelta = host.lumaDcDelta;
    record.chromaAcDelta = host.chromaAcDelta;
    record.chromaDcDelta = host.chromaDcDelta;
    record.log2TileColumns = host.log2TileColumns;
    record.log2TileRows = host.log2TileRows;
    std::ranges::transform(host.slots, record.slots.begin(), indexOf);
    std::ranges::transform(host.references, record.references.begin(), indexOf);
    // Entry 0 is skipped, so that each bias has the same index as its picture in `references`.
    std::copy(host.signBiases.begin() + 1, host.signBiases.end(), record.signBiases.begin());
    record.bitDepthLumaMinus8 = host.bitDepthLumaMinus8;
    record.bitDepthChromaMinus8 = host.bitDepthChromaMinus8;
    record.firstPartitionBytes = host.firstPartitionBytes;
    record.headerBytes = host.headerBytes;
}

Vp9PictureBuffer::Segments DescribeSegments(const HostVp9Parameters& host) {
    Vp9PictureBuffer::Segments segments;
    if (!host.segmentFlags.enabled) return segments;
    std::ranges::transform(host.segments, segments.features.begin(),
                           [](const HostVp9Parameters::Segment& one) {
                               // Copies values even if their mask bit is unset. Negative ones are
                               // cut to the field's width in two's complement: a filter level of
                               // -5 is stored as 251.
                               return Vp9PictureBuffer::Segments::Features{
                                   .quantizer = static_cast<uint16_t>(one.quantizer),
                                   .filterLevel = static_cast<uint8_t>(one.filterLevel),
                                   .reference = static_cast<uint32_t>(one.reference) & 0xF,
                                   .skip = static_cast<uint32_t>(one.skip) & 0xF,
                               };
                           });
    segments.treeProbabilities = host.treeProbabilities;
    segments.predictionProbabilities = host.predictionProbabilities;
    segments.absoluteValues = host.segmentFlags.absoluteValues;
    segments.masks = host.segmentMasks;
    return segments;
}

}  // namespace mmd
