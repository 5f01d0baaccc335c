#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// Buffers in which applications describe AV1 pictures to a decoder, and the status report on them. Comments
// name the syntax elements of the standard that fields hold.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostAv1Parameters {
    static constexpr size_t kReferences = 7, kSlots = 8, kSegments = 8, kFeatures = 8;
    static constexpr uint8_t kNoMatrix = 0xFF;  ///< using_qmatrix is 0

    struct Tiles {
        uint8_t columns = 1;                 ///< TileCols
        uint8_t rows = 1;                    ///< TileRows
        uint16_t contextTile = 0;            ///< context_update_tile_id
        std::array<uint16_t, 64> widths{};   ///< of each column, in superblocks
        std::array<uint16_t, 64> heights{};  ///< of each row, in superblocks
    };
    struct Coding {
        uint32_t largeSuperblocks : 1 = 0;        ///< use_128x128_superblock
        uint32_t intraEdgeFilter : 1 = 0;         ///< enable_intra_edge_filter
        uint32_t interintraCompound : 1 = 0;      ///< enable_interintra_compound
        uint32_t maskedCompound : 1 = 0;          ///< enable_masked_compound
        uint32_t warpedMotion : 1 = 0;            ///< allow_warped_motion
        uint32_t dualFilter : 1 = 0;              ///< enable_dual_filter
        uint32_t distanceWeights : 1 = 0;         ///< enable_jnt_comp
        uint32_t screenContent : 1 = 0;           ///< allow_screen_content_tools
        uint32_t integerVectors : 1 = 0;          ///< force_integer_mv
        uint32_t cdef : 1 = 0;                    ///< enable_cdef
        uint32_t restoration : 1 = 0;             ///< enable_restoration
        uint32_t filmGrain : 1 = 0;               ///< film_grain_params_present
        uint32_t blockCopy : 1 = 0;               ///< allow_intrabc
        uint32_t highPrecisionVectors : 1 = 0;    ///< allow_high_precision_mv
        uint32_t switchableMotion : 1 = 0;        ///< is_motion_mode_switchable
        uint32_t filterIntra : 1 = 0;             ///< enable_filter_intra
        uint32_t noCdfUpdateAtEnd : 1 = 0;        ///< disable_frame_end_update_cdf
        uint32_t noCdfUpdate : 1 = 0;             ///< disable_cdf_update
        uint32_t compoundReferences : 1 = 0;      ///< reference_select
        uint32_t skipMode : 1 = 0;                ///< skip_mode_present
        uint32_t reducedTransforms : 1 = 0;       ///< reduced_tx_set
        uint32_t superResolution : 1 = 0;         ///< use_superres
        uint32_t transformMode : 2 = 0;           ///< TxMode
        uint32_t useReferenceVectors : 1 = 0;     ///< use_ref_frame_mvs
        uint32_t enableReferenceVectors : 1 = 0;  ///< enable_ref_frame_mvs
        uint32_t referenceFrameUpdate : 1 = 0;    ///< 1: the picture refreshes reference slots
        uint32_t reserved : 5 = 0;
    };
    struct Format {
        uint8_t frameType : 2 = 0;      ///< frame_type
        uint8_t showFrame : 1 = 1;      ///< show_frame
        uint8_t showableFrame : 1 = 0;  ///< showable_frame
        uint8_t subsamplingX : 1 = 1;   ///< subsampling_x
        uint8_t subsamplingY : 1 = 1;   ///< subsampling_y
        uint8_t monochrome : 1 = 0;     ///< mono_chrome
        uint8_t reserved : 1 = 0;
    };
    /// One of the references LAST_FRAME to ALTREF_FRAME.
    struct Reference {
        uint32_t width = 0;  ///< pixels
        uint32_t height = 0;
        std::array<int32_t, 6> matrix{};  ///< gm_params
        uint8_t isMatrixInvalid : 1 = 0;  ///< 1: `matrix` isn't a valid warp
        uint8_t motionType : 2 = 0;       ///< GmType
        uint8_t reserved32 : 5 = 0;
        uint8_t slot = 0xFF;  ///< index in `slots`
        uint16_t reserved34 = 0;
    };
    struct LoopFilter {
        struct Control {
            uint8_t deltasEnabled : 1 = 0;     ///< loop_filter_delta_enabled
            uint8_t deltasUpdate : 1 = 0;      ///< loop_filter_delta_update
            uint8_t blockDeltasMulti : 1 = 0;  ///< delta_lf_multi
            uint8_t blockDeltas : 1 = 0;       ///< delta_lf_present
            uint8_t reserved : 4 = 0;
        };

        std::array<uint8_t, 4> levels{};  ///< loop_filter_level: luma vertically and horizontally, U, V
        uint8_t sharpness = 0;            ///< loop_filter_sharpness
        Control control{};
        std::array<int8_t, 8> referenceDeltas{};    ///< loop_filter_ref_deltas
        std::array<int8_t, 2> modeDeltas{};         ///< loop_filter_mode_deltas
        uint8_t log2BlockDeltaStep = 0;             ///< delta_lf_res
        std::array<uint8_t, 3> restorationTypes{};  ///< FrameRestorationType of each plane
        /// Base-2 logarithm of LoopRestorationSize, of each plane.
        std::array<uint16_t, 3> log2RestorationSizes{};
        uint16_t reserved26 = 0;
    };
    struct Quantization {
        uint8_t blockDeltas : 1 = 0;         ///< delta_q_present
        uint8_t log2BlockDeltaStep : 2 = 0;  ///< delta_q_res
        uint8_t reserved0 : 5 = 0;
        uint8_t base = 0;                                                  ///< base_q_idx
        int8_t lumaDcDelta = 0;                                            ///< DeltaQYDc
        std::array<int8_t, 2> chromaDcDeltas{};                            ///< DeltaQUDc, DeltaQVDc
        std::array<int8_t, 2> chromaAcDeltas{};                            ///< DeltaQUAc, DeltaQVAc
        std::array<uint8_t, 3> matrices{kNoMatrix, kNoMatrix, kNoMatrix};  ///< qm_y, qm_u, qm_v
        uint16_t reserved10 = 0;
    };
    struct Cdef {
        struct Strength {
            uint8_t primary : 6 = 0;    ///< cdef_y_pri_strength or that of chroma
            uint8_t secondary : 2 = 0;  ///< the secondary strength
        };

        uint8_t dampingMinus3 : 2 = 0;  ///< cdef_damping_minus_3
        uint8_t bits : 2 = 0;           ///< cdef_bits
        uint8_t reserved : 4 = 0;
        std::array<Strength, 8> luma{};
        std::array<Strength, 8> chroma{};
    };
    struct Segmentation {
        struct Control {
            uint8_t enabled : 1 = 0;         ///< segmentation_enabled
            uint8_t updateMap : 1 = 0;       ///< segmentation_update_map
            uint8_t updateData : 1 = 0;      ///< segmentation_update_data
            uint8_t temporalUpdate : 1 = 0;  ///< segmentation_temporal_update
            uint8_t reserved : 4 = 0;
        };

        Control control{};
        std::array<uint8_t, 3> reserved1{};
        std::array<uint8_t, kSegments> masks{};  ///< a bit for each feature that a segment has
        std::array<std::array<int16_t, kFeatures>, kSegments> features{};  ///< FeatureData
    };
    struct FilmGrain {
        struct Control {
            uint16_t apply : 1 = 0;                   ///< apply_grain
            uint16_t scalingShiftMinus8 : 2 = 0;      ///< grain_scaling_minus_8
            uint16_t chromaFromLuma : 1 = 0;          ///< chroma_scaling_from_luma
            uint16_t lag : 2 = 0;                     ///< ar_coeff_lag
            uint16_t coefficientShiftMinus6 : 2 = 0;  ///< ar_coeff_shift_minus_6
            uint16_t scaleShift : 2 = 0;              ///< grain_scale_shift
            uint16_t overlap : 1 = 0;                 ///< overlap_flag
            uint16_t restrictedRange : 1 = 0;         ///< clip_to_restricted_range
            uint16_t matrixIsIdentity : 1 = 0;        ///< 1: matrix_coefficients is MC_IDENTITY
            uint16_t reserved : 3 = 0;
        };
        using Point = std::array<uint8_t, 2>;  ///< value and scaling of a point

        Control control{};
        uint16_t seed = 0;  ///< grain_seed
        std::array<Point, 14> lumaPoints{};
        uint8_t lumaPointCount = 0;
        std::array<Point, 10> cbPoints{};
        uint8_t cbPointCount = 0;
        std::array<Point, 10> crPoints{};
        uint8_t crPointCount = 0;
        /// Auto-regressive ones of luma, Cb and Cr, each plus 128.
        std::array<uint8_t, 24 + 25 + 25> coefficients{};
        uint8_t cbMult = 0;      ///< cb_mult
        uint8_t cbLumaMult = 0;  ///< cb_luma_mult
        uint8_t crMult = 0;
        uint8_t crLumaMult = 0;
        uint8_t reserved153 = 0;
        int16_t cbOffset = 0;  ///< cb_offset
        int16_t crOffset = 0;
    };

    uint32_t width = 0;  ///< UpscaledWidth, in pixels
    uint32_t height = 0;
    uint32_t maxWidth = 0;  ///< of all pictures of the sequence
    uint32_t maxHeight = 0;
    uint8_t picture = 0;          ///< index of the target
    uint8_t superResolution = 8;  ///< SuperresDenom
    uint8_t bitDepth = 8;
    uint8_t profile = 0;
    Tiles tiles{};
    Coding coding{};
    Format format{};
    uint8_t primaryReference = 7;  ///< primary_ref_frame; 7: none
    uint8_t orderHint = 0;         ///< order_hint
    uint8_t orderHintBits = 0;     ///< OrderHintBits
    std::array<Reference, kReferences> references{};
    std::array<uint8_t, kSlots> slots{};  ///< indices of the surfaces in the eight reference slots
    LoopFilter loopFilter{};
    Quantization quantization{};
    Cdef cdef{};
    uint8_t interpolation = 0;  ///< interpolation_filter
    Segmentation segmentation{};
    FilmGrain filmGrain{};
    uint32_t reserved904 = 0;
    uint32_t feedbackNumber = 0;  ///< identifies the picture in status reports
};
static_assert(sizeof(HostAv1Parameters) == 912 && offsetof(HostAv1Parameters, coding) == 280 &&
              offsetof(HostAv1Parameters, slots) == 540 && offsetof(HostAv1Parameters, quantization) == 576 &&
              offsetof(HostAv1Parameters, cdef) == 588 && offsetof(HostAv1Parameters, segmentation) == 606 &&
              offsetof(HostAv1Parameters, filmGrain) == 746);

/// Where a tile lies in the bitstream buffer. Slice control is an array of these.
struct HostAv1Tile {
    uint32_t offset = 0;  ///< bytes from the start of the buffer
    uint32_t bytes = 0;
    uint16_t row = 0;
    uint16_t column = 0;
    uint16_t reserved12 = 0;
    uint8_t anchorFrame = 0;  ///< anchor_frame_idx, of large-scale tile coding
    uint8_t reserved15 = 0;
};
static_assert(sizeof(HostAv1Tile) == 16);

/// What a status report says about a picture.
struct HostAv1Status {
    Packed<uint32_t> feedbackNumber{};  ///< that of its parameters
    std::array<uint8_t, 33> reserved4{};
    uint8_t picture = 0;
    std::array<uint8_t, 2> reserved38{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved42 = 0;
    Packed<uint16_t> affectedBlocks{};  ///< superblocks with errors
};
static_assert(sizeof(HostAv1Status) == 45 && offsetof(HostAv1Status, picture) == 37);

}  // namespace mmd
