#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// Buffers in which applications describe VP9 pictures to a decoder, and the status report on them. Comments
// name the syntax elements of the standard that fields hold. The frame has to begin at the start of the
// bitstream buffer: the engine reads it there, whatever slice control says.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostVp9Parameters {
    static constexpr size_t kSegments = 8;

    struct Flags {
        uint16_t interFrame : 1 = 0;            ///< frame_type
        uint16_t showFrame : 1 = 1;             ///< show_frame
        uint16_t errorResilient : 1 = 0;        ///< error_resilient_mode
        uint16_t subsamplingX : 1 = 1;          ///< subsampling_x
        uint16_t subsamplingY : 1 = 1;          ///< subsampling_y
        uint16_t extraPlane : 1 = 0;            ///< always 0
        uint16_t refreshContext : 1 = 0;        ///< refresh_frame_context
        uint16_t parallelDecoding : 1 = 0;      ///< frame_parallel_decoding_mode
        uint16_t intraOnly : 1 = 0;             ///< intra_only
        uint16_t contextIndex : 2 = 0;          ///< frame_context_idx
        uint16_t resetContext : 2 = 0;          ///< reset_frame_context
        uint16_t highPrecisionVectors : 1 = 0;  ///< allow_high_precision_mv
        uint16_t reserved : 2 = 0;
    };
    struct Control {
        uint8_t deltasEnabled : 1 = 0;       ///< loop_filter_delta_enabled
        uint8_t deltasUpdate : 1 = 0;        ///< loop_filter_delta_update
        uint8_t usePreviousVectors : 1 = 0;  ///< UsePrevFrameMvs
        uint8_t reserved : 5 = 0;
    };

    struct SegmentFlags {
        uint8_t enabled : 1 = 0;         ///< segmentation_enabled
        uint8_t updateMap : 1 = 0;       ///< segmentation_update_map
        uint8_t temporalUpdate : 1 = 0;  ///< segmentation_temporal_update
        uint8_t absoluteValues : 1 = 0;  ///< segmentation_abs_or_delta_update
        uint8_t reserved : 4 = 0;
    };
    /// Values of a segment's features. `segmentMasks` says which of them are valid.
    struct Segment {
        int16_t quantizer = 0;
        int16_t filterLevel = 0;
        int16_t reference = 0;
        int16_t skip = 0;
    };
    static constexpr uint8_t kHasFilterLevel = 0x2;  ///< in `segmentMasks`: `filterLevel` is valid

    HostPicture picture{};  ///< the target
    uint8_t profile = 0;
    Flags flags{};
    uint32_t width = 0;  ///< pixels
    uint32_t height = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t interpolation = 0;  ///< interpolation_filter
    uint8_t reserved15 = 0;
    /// Surfaces of the eight reference slots; unused ones are `HostPicture{}`.
    std::array<HostPicture, 8> slots{};
    std::array<uint32_t, 8> slotWidths{};  ///< of their pictures, in pixels
    std::array<uint32_t, 8> slotHeights{};
    std::array<HostPicture, 3> references{};  ///< surfaces of LAST_FRAME, GOLDEN_FRAME and ALTREF_FRAME
    std::array<int8_t, 4> signBiases{};       ///< ref_frame_sign_bias, by frame; the first entry isn't used
    int8_t filterLevel = 0;                   ///< loop_filter_level
    int8_t sharpness = 0;                     ///< loop_filter_sharpness
    Control control{};
    std::array<int8_t, 4> referenceDeltas{};  ///< loop_filter_ref_deltas
    std::array<int8_t, 2> modeDeltas{};       ///< loop_filter_mode_deltas
    int16_t quantizer = 0;                    ///< base_q_idx
    int8_t lumaDcDelta = 0;                   ///< delta_q_y_dc
    int8_t chromaDcDelta = 0;                 ///< delta_q_uv_dc
    int8_t chromaAcDelta = 0;                 ///< delta_q_uv_ac
    SegmentFlags segmentFlags{};
    std::array<uint8_t, 7> treeProbabilities{};        ///< segmentation_tree_probs
    std::array<uint8_t, 3> predictionProbabilities{};  ///< segmentation_pred_prob
    std::array<Segment, kSegments> segments{};
    std::array<uint8_t, kSegments> segmentMasks{};  ///< a bit for each valid value of a segment
    uint8_t log2TileColumns = 0;                    ///< tile_cols_log2
    uint8_t log2TileRows = 0;                       ///< tile_rows_log2
    uint16_t headerBytes = 0;                       ///< bytes of uncompressed_header
    uint16_t firstPartitionBytes = 0;               ///< header_size_in_bytes: bytes of compressed_header
    uint16_t reserved198 = 0;
    uint32_t reserved200 = 0;
    uint32_t feedbackNumber = 0;  ///< identifies the picture in status reports
};
static_assert(sizeof(HostVp9Parameters) == 208 && offsetof(HostVp9Parameters, references) == 88 &&
              offsetof(HostVp9Parameters, quantizer) == 104 && offsetof(HostVp9Parameters, segments) == 120 &&
              offsetof(HostVp9Parameters, log2TileColumns) == 192);

/// What a status report says about a picture.
struct HostVp9Status {
    Packed<uint32_t> feedbackNumber{};  ///< that of its parameters
    HostPicture picture{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    Packed<uint16_t> affectedBlocks{};  ///< superblocks with errors
};
static_assert(sizeof(HostVp9Status) == 10);

}  // namespace mmd
