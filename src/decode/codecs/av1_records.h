#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/av1_film_grain.h"
#include "decode/codecs/output_depth.h"
#include "mmd/av1_records.h"

namespace mmd {

/// What the engine reads about an AV1 picture. Comments have the standard's names of syntax elements.
struct Av1PictureRecord {
    static constexpr size_t kTiles = 256;

    struct Flags {
        uint32_t showFrame : 1 = 0;
        uint32_t noCdfUpdate : 1 = 0;     ///< disable_cdf_update
        uint32_t cdfUpdateAtEnd : 1 = 0;  ///< not disable_frame_end_update_cdf
        uint32_t reserved3 : 1 = 0;
        uint32_t blockCopy : 1 = 0;             ///< allow_intrabc
        uint32_t highPrecisionVectors : 1 = 0;  ///< allow_high_precision_mv
        uint32_t monochrome : 1 = 0;
        uint32_t skipMode : 1 = 0;           ///< skip_mode_present
        uint32_t quantizerMatrices : 1 = 0;  ///< using_qmatrix
        uint32_t filterIntra : 1 = 0;
        uint32_t intraEdgeFilter : 1 = 0;
        uint32_t interintraCompound : 1 = 0;
        uint32_t maskedCompound : 1 = 0;
        uint32_t warpedMotion : 1 = 0;
        uint32_t dualFilter : 1 = 0;
        uint32_t orderHints : 1 = 0;            ///< enable_order_hint
        uint32_t distanceWeights : 1 = 0;       ///< enable_jnt_comp
        uint32_t useReferenceVectors : 1 = 0;   ///< use_ref_frame_mvs, of the picture
        uint32_t screenContent : 1 = 0;         ///< allow_screen_content_tools
        uint32_t integerVectors : 1 = 0;        ///< force_integer_mv
        uint32_t filterDeltasEnabled : 1 = 0;   ///< loop_filter_delta_enabled
        uint32_t filterDeltasUpdate : 1 = 0;    ///< loop_filter_delta_update
        uint32_t quantizerBlockDeltas : 1 = 0;  ///< delta_q_present
        uint32_t filterBlockDeltas : 1 = 0;     ///< delta_lf_present
        uint32_t reducedTransforms : 1 = 0;     ///< reduced_tx_set
        uint32_t segmentation : 1 = 0;
        uint32_t updateMap : 1 = 0;               ///< segmentation_update_map
        uint32_t temporalUpdate : 1 = 0;          ///< segmentation_temporal_update
        uint32_t filterBlockDeltasMulti : 1 = 0;  ///< delta_lf_multi
        uint32_t switchableMotion : 1 = 0;        ///< is_motion_mode_switchable
        // The opposites of what the application says.
        uint32_t noReferenceFrameUpdate : 1 = 0;
        uint32_t noReferenceVectors : 1 = 0;  ///< not enable_ref_frame_mvs, of the sequence
    };
    /// Global motion towards a reference.
    struct Motion {
        uint32_t type = 0;                ///< GmType
        std::array<int32_t, 6> matrix{};  ///< gm_params
        std::array<uint32_t, 4> reserved28{};
    };
    /// Where the data of a tile are in the picture's bitstream.
    struct Tile {
        uint32_t offset = 0;
        uint32_t bytes = 0;
    };

    Flags flags{};
    uint32_t reserved4 = 0;
    uint32_t orderHint = 0;
    uint8_t profile = 0;
    uint8_t reserved13 = 0;
    uint8_t frameType = 0;
    uint8_t primaryReference = 0;           ///< primary_ref_frame
    uint8_t picture = 0;                    ///< the target, by the index that the application gave it
    uint8_t largeSuperblocks = 0;           ///< use_128x128_superblock
    uint8_t interpolation = 0;              ///< interpolation_filter
    std::array<uint8_t, 4> filterLevels{};  ///< loop_filter_level
    uint8_t sharpness = 0;                  ///< loop_filter_sharpness
    std::array<int8_t, 8> referenceDeltas{};
    std::array<int8_t, 2> modeDeltas{};
    uint8_t quantizer = 0;                   ///< base_q_idx
    int8_t lumaDcDelta = 0;                  ///< DeltaQYDc
    std::array<int8_t, 2> chromaDcDeltas{};  ///< DeltaQUDc, DeltaQVDc
    std::array<int8_t, 2> chromaAcDeltas{};  ///< DeltaQUAc, DeltaQVAc
    std::array<uint8_t, 3> matrices{};       ///< levels of the quantiser matrices: qm_y, qm_u, qm_v
    uint8_t quantizerBlockDeltaStep = 0;     ///< 1 << delta_q_res
    uint8_t filterBlockDeltaStep = 0;        ///< 1 << delta_lf_res
    uint8_t tileColumns = 0;
    uint8_t tileRows = 0;
    uint8_t transformMode = 0;  ///< TxMode
    uint8_t referenceMode = 0;  ///< 2 if reference_select is set, else 0
    uint8_t hasChroma = 0;
    std::array<uint8_t, 2> reserved50{};
    uint32_t mark = 255;       ///< the engine expects this value
    uint32_t contextTile = 0;  ///< context_update_tile_id
    // Where the columns and rows of tiles begin, in superblocks, and where the last one ends.
    std::array<uint32_t, 65> columnStarts{};
    std::array<uint32_t, 65> rowStarts{};
    uint32_t maxWidth = 0;  ///< of the sequence, as the height
    uint32_t maxHeight = 0;
    uint32_t codedWidth = 0;  ///< before super-resolution
    uint32_t height = 0;
    uint32_t width = 0;           ///< after super-resolution
    uint8_t superResolution = 0;  ///< SuperresDenom
    uint8_t orderHintBits = 0;
    std::array<uint8_t, 8> slots{};  ///< the surface in each of the stream's reference slots; 0x7F: none
    std::array<uint8_t, 34> reserved610{};
    std::array<uint8_t, 7> references{};  ///< those of `slots` that this picture refers to; 0x7F: none
    std::array<uint8_t, 7> reserved651{};
    std::array<uint8_t, 2> bitDepthsMinus8{};                 ///< of luma and chroma, which are equal
    std::array<std::array<int32_t, 8>, 8> segmentFeatures{};  ///< FeatureData
    std::array<uint8_t, 8> segmentMasks{};                    ///< a bit for each feature that is enabled
    uint8_t cdefDamping = 0;
    uint8_t cdefBits = 0;
    // Strengths of CDEF, the directional filter: four times the primary one, plus the secondary one.
    std::array<uint16_t, 8> cdefLuma{};
    std::array<uint16_t, 8> reserved942{};
    std::array<uint16_t, 8> cdefChroma{};
    std::array<uint16_t, 8> reserved974{};
    std::array<uint8_t, 3> restorationTypes{};  ///< of Y, Cb and Cr: FrameRestorationType
    std::array<uint8_t, 3> restorationSizes{};  ///< log2 of LoopRestorationSize, minus 5
    OutputDepth output{};                       ///< if `converted` is set, `asCoded[1]` is, too
    uint8_t segmentIdBeforeSkip = 0;            ///< SegIdPreSkip
    uint8_t lastSegment = 0;                    ///< LastActiveSegId
    uint8_t losslessSegments = 0;               ///< a bit for each segment
    uint8_t reserved1003 = 0;
    Av1GrainRecord grain{};
    std::array<uint32_t, 12> reserved1172{};
    std::array<Motion, 7> motion{};    ///< for each of `references`
    std::array<Tile, kTiles> tiles{};  ///< row by row
};
static_assert(sizeof(Av1PictureRecord) == 3576 && offsetof(Av1PictureRecord, columnStarts) == 60 &&
              offsetof(Av1PictureRecord, rowStarts) == 320 && offsetof(Av1PictureRecord, maxWidth) == 580 &&
              offsetof(Av1PictureRecord, references) == 644 &&
              offsetof(Av1PictureRecord, segmentFeatures) == 660 &&
              offsetof(Av1PictureRecord, cdefChroma) == 958 && offsetof(Av1PictureRecord, output) == 996 &&
              offsetof(Av1PictureRecord, grain) == 1004 && offsetof(Av1PictureRecord, motion) == 1220 &&
              offsetof(Av1PictureRecord, tiles) == 1528);

/// The buffer that the engine gets with each picture besides the message: segmentation and film grain.
struct Av1PictureBuffer {
    // The same values as in `Av1PictureRecord`, but in 16 bits. The engine expects them in both places.
    std::array<std::array<int16_t, 8>, 8> segmentFeatures{};
    std::array<uint8_t, 8> segmentMasks{};
    std::array<uint8_t, 120> reserved136{};
    Av1GrainTables grain{};
    std::array<uint8_t, 512> reserved20224{};
};
static_assert(sizeof(Av1PictureBuffer) == 20'736);

/// Fills the record but `tiles`, `output` and, without film grain, all of `grain` except for `apply`.
void FillPictureRecord(const HostAv1Parameters& host, Av1PictureRecord& record);

}  // namespace mmd
