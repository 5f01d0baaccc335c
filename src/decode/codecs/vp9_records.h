#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/output_depth.h"
#include "mmd/vp9_records.h"

namespace mmd {

/// What the engine reads about a VP9 picture. Comments have the standard's names of syntax elements.
struct Vp9PictureRecord {
    struct Flags {
        uint32_t reserved0 : 1 = 0;
        uint32_t interFrame : 1 = 0;  ///< frame_type
        uint32_t errorResilient : 1 = 0;
        uint32_t intraOnly : 1 = 0;
        uint32_t highPrecisionVectors : 1 = 0;  ///< allow_high_precision_mv
        uint32_t refreshContext : 1 = 0;        ///< refresh_frame_context
        uint32_t parallelDecoding : 1 = 0;      ///< frame_parallel_decoding_mode
        uint32_t segmentation : 1 = 0;
        uint32_t updateMap : 1 = 0;       ///< segmentation_update_map
        uint32_t temporalUpdate : 1 = 0;  ///< segmentation_temporal_update
        uint32_t reserved10 : 1 = 0;
        uint32_t deltasEnabled : 1 = 0;       ///< loop_filter_delta_enabled
        uint32_t deltasUpdate : 1 = 0;        ///< loop_filter_delta_update
        uint32_t usePreviousVectors : 1 = 0;  ///< UsePrevFrameMvs
        uint32_t reserved14 : 18 = 0;
    };
    /// The loop filter's levels in a segment: for intra blocks, and for blocks predicted from LAST_FRAME,
    /// GOLDEN_FRAME and ALTREF_FRAME. The latter have one with ZEROMV, and one for other modes.
    using FilterLevels = std::array<std::array<uint8_t, 2>, 4>;

    Flags flags{};
    uint8_t contextIndex = 0;   ///< frame_context_idx
    uint8_t resetContext = 0;   ///< reset_frame_context
    uint8_t picture = 0;        ///< the target, by the index that the application gave it
    uint8_t interpolation = 0;  ///< interpolation_filter
    uint8_t filterLevel = 0;    ///< loop_filter_level
    uint8_t sharpness = 0;      ///< loop_filter_sharpness
    std::array<FilterLevels, HostVp9Parameters::kSegments> filterLevels{};
    uint8_t quantizer = 0;     ///< base_q_idx
    int8_t lumaDcDelta = 0;    ///< delta_q_y_dc
    int8_t chromaAcDelta = 0;  ///< delta_q_uv_ac
    int8_t chromaDcDelta = 0;  ///< delta_q_uv_dc
    uint8_t log2TileColumns = 0;
    uint8_t log2TileRows = 0;
    std::array<uint8_t, 2> reserved80{};
    uint8_t mark = 1;                     ///< the engine expects this value
    std::array<uint8_t, 8> slots{};       ///< indices of the surfaces in the reference slots; 0x7F for none
    std::array<uint8_t, 3> references{};  ///< the surfaces that this picture refers to
    std::array<int8_t, 3> signBiases{};   ///< ref_frame_sign_bias of `references`
    uint8_t reserved97 = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    OutputDepth output{};              ///< the bit depth in which the engine writes the picture
    uint32_t bitstreamBytes = 0;       ///< 0 if only `DecodeMessage::Field::BitstreamBytes` has the size
    uint32_t firstPartitionBytes = 0;  ///< header_size_in_bytes: of the compressed header
    uint32_t headerBytes = 0;          ///< of the uncompressed header
};
static_assert(sizeof(Vp9PictureRecord) == 116 && offsetof(Vp9PictureRecord, quantizer) == 74 &&
              offsetof(Vp9PictureRecord, slots) == 83 && offsetof(Vp9PictureRecord, output) == 100);

/// The probabilities of a VP9 stream's syntax elements, as the engine keeps them. Each table is a list of
/// contexts with a probability for each branch of the element's tree. Comments say [contexts][probabilities].
struct Vp9Probabilities {
    /// Of the rows or the columns of motion vectors.
    struct VectorComponent {
        uint8_t sign;
        std::array<uint8_t, 10> classes;
        uint8_t classZero;
        std::array<uint8_t, 10> bits;
        std::array<uint8_t, 6> classZeroFraction;  ///< [2][3]
        std::array<uint8_t, 3> fraction;
        uint8_t classZeroHighPrecision;
        uint8_t highPrecision;
    };

    std::array<uint8_t, 32> reserved0;
    /// [transform size, from 4x4 to 32x32][luma, chroma][intra, inter][6 bands][6 contexts][3]: 432 for each
    /// size. The first band has three contexts only, and zeros in place of the others.
    std::array<uint8_t, 4 * 432> coefficients;
    std::array<uint8_t, 36> lumaModes;         ///< [4][9]
    std::array<uint8_t, 90> chromaModes;       ///< [10][9]
    std::array<uint8_t, 10> singleReference;   ///< [5][2]
    std::array<uint8_t, 8> interpolation;      ///< [4][2]
    std::array<uint8_t, 48> partition;         ///< [16][3]
    std::array<uint8_t, 21> interModes;        ///< [7][3]
    std::array<uint8_t, 3> skip;               ///< [3]
    std::array<uint8_t, 4> intraInter;         ///< [4]
    std::array<uint8_t, 5> compoundInter;      ///< [5]
    std::array<uint8_t, 5> compoundReference;  ///< [5]
    std::array<uint8_t, 6> transformSize32;    ///< [2][3]
    std::array<uint8_t, 4> transformSize16;    ///< [2][2]
    std::array<uint8_t, 2> transformSize8;     ///< [2][1]
    std::array<uint8_t, 3> vectorJoints;
    std::array<VectorComponent, 2> vectorComponents;
};
static_assert(sizeof(Vp9Probabilities) == 2071);

/// The standard's default probabilities, with which a stream starts.
extern const Vp9Probabilities kDefaultVp9Probabilities;

/// The buffer that the engine gets with each picture besides the message.
struct Vp9PictureBuffer {
    /// The picture's segmentation.
    struct Segments {
        /// FeatureData of a segment.
        struct Features {
            uint32_t quantizer : 16 = 0;
            uint32_t filterLevel : 8 = 0;
            uint32_t reference : 4 = 0;
            uint32_t skip : 4 = 0;
        };

        std::array<Features, HostVp9Parameters::kSegments> features{};
        std::array<uint8_t, 7> treeProbabilities{};
        std::array<uint8_t, 3> predictionProbabilities{};
        uint8_t absoluteValues = 0;  ///< segmentation_abs_or_delta_update
        /// A bit for each feature that is enabled.
        std::array<uint8_t, HostVp9Parameters::kSegments> masks{};
        uint8_t reserved51 = 0;
    };

    Vp9Probabilities probabilities = kDefaultVp9Probabilities;  ///< never changed: the engine adapts its own
    std::array<uint8_t, 233> reserved2071{};
    Segments segments{};  ///< all zeros if segmentation is disabled
    std::array<uint8_t, 204> reserved2356{};
};
static_assert(sizeof(Vp9PictureBuffer) == 2560 && offsetof(Vp9PictureBuffer, segments) == 2304);

/// Fills the record but `output`, `bitstreamBytes` and, if the loop filter is off, `filterLevels`.
void FillPictureRecord(const HostVp9Parameters& host, Vp9PictureRecord& record);
/// Returns the picture's segmentation; all zeros if it is disabled.
Vp9PictureBuffer::Segments DescribeSegments(const HostVp9Parameters& host);

}  // namespace mmd
