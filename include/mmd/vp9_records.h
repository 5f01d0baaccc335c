#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// The buffers in which applications describe VP9 pictures, and what they are told of them afterwards. Names
// follow the syntax elements of the standard. The bitstream buffer begins with the frame: the engine looks
// for it nowhere else, whatever slice control says.

namespace mmd {

/// Picture parameters.
struct HostVp9Parameters {
    static constexpr size_t kSegments = 8;

    struct Flags {
        uint16_t interFrame : 1 = 0;  ///< `frame_type`
        uint16_t showFrame : 1 = 1;
        uint16_t errorResilient : 1 = 0;
        uint16_t subsamplingX : 1 = 1;
        uint16_t subsamplingY : 1 = 1;
        uint16_t extraPlane : 1 = 0;
        uint16_t refreshContext : 1 = 0;
        uint16_t parallelDecoding : 1 = 0;
        uint16_t intraOnly : 1 = 0;
        uint16_t contextIndex : 2 = 0;
        uint16_t resetContext : 2 = 0;
        uint16_t highPrecisionVectors : 1 = 0;
        uint16_t reserved : 2 = 0;
    };
    struct Control {
        uint8_t deltasEnabled : 1 = 0;  ///< of the loop filter
        uint8_t deltasUpdate : 1 = 0;
        uint8_t usePreviousVectors : 1 = 0;
        uint8_t reserved : 5 = 0;
    };

    struct SegmentFlags {
        uint8_t enabled : 1 = 0;
        uint8_t updateMap : 1 = 0;
        uint8_t temporalUpdate : 1 = 0;
        uint8_t absoluteValues : 1 = 0;
        uint8_t reserved : 4 = 0;
    };
    struct Segment {
        int16_t quantizer = 0;
        int16_t filterLevel = 0;
        int16_t reference = 0;
        int16_t skip = 0;
    };
    static constexpr uint8_t kHasFilterLevel = 0x2;  ///< in `segmentMasks`

    HostPicture picture{};
    uint8_t profile = 0;
    Flags flags{};
    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t interpolation = 0;
    uint8_t reserved15 = 0;
    std::array<HostPicture, 8> slots{};  ///< `ref_frame_map`
    std::array<uint32_t, 8> slotWidths{};
    std::array<uint32_t, 8> slotHeights{};
    std::array<HostPicture, 3> references{};
    std::array<int8_t, 4> signBiases{};
    int8_t filterLevel = 0;
    int8_t sharpness = 0;
    Control control{};
    std::array<int8_t, 4> referenceDeltas{};
    std::array<int8_t, 2> modeDeltas{};
    int16_t quantizer = 0;  ///< `base_qindex`
    int8_t lumaDcDelta = 0;
    int8_t chromaDcDelta = 0;
    int8_t chromaAcDelta = 0;
    SegmentFlags segmentFlags{};
    std::array<uint8_t, 7> treeProbabilities{};
    std::array<uint8_t, 3> predictionProbabilities{};
    std::array<Segment, kSegments> segments{};
    std::array<uint8_t, kSegments> segmentMasks{};  ///< a bit for each value that a segment has
    uint8_t log2TileColumns = 0;
    uint8_t log2TileRows = 0;
    uint16_t headerBytes = 0;          ///< of the uncompressed header
    uint16_t firstPartitionBytes = 0;  ///< of the compressed one
    uint16_t reserved198 = 0;
    uint32_t reserved200 = 0;
    uint32_t feedbackNumber = 0;
};
static_assert(sizeof(HostVp9Parameters) == 208 && offsetof(HostVp9Parameters, references) == 88 &&
              offsetof(HostVp9Parameters, quantizer) == 104 && offsetof(HostVp9Parameters, segments) == 120 &&
              offsetof(HostVp9Parameters, log2TileColumns) == 192);

/// A picture's line in the status reports.
struct HostVp9Status {
    Packed<uint32_t> feedbackNumber{};
    HostPicture picture{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    Packed<uint16_t> affectedBlocks{};
};
static_assert(sizeof(HostVp9Status) == 10);

}  // namespace mmd
