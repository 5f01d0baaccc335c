#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// The buffers in which applications describe AV1 pictures, and what they are told of them afterwards. Names
// follow the syntax elements of the standard.

namespace mmd {

/// Picture parameters.
struct HostAv1Parameters {
    static constexpr size_t kReferences = 7, kSlots = 8, kSegments = 8, kFeatures = 8;
    static constexpr uint8_t kNoMatrix = 0xFF;

    struct Tiles {
        uint8_t columns = 1;
        uint8_t rows = 1;
        uint16_t contextTile = 0;
        std::array<uint16_t, 64> widths{};  ///< in superblocks
        std::array<uint16_t, 64> heights{};
    };
    struct Coding {
        uint32_t largeSuperblocks : 1 = 0;
        uint32_t intraEdgeFilter : 1 = 0;
        uint32_t interintraCompound : 1 = 0;
        uint32_t maskedCompound : 1 = 0;
        uint32_t warpedMotion : 1 = 0;
        uint32_t dualFilter : 1 = 0;
        uint32_t distanceWeights : 1 = 0;
        uint32_t screenContent : 1 = 0;
        uint32_t integerVectors : 1 = 0;
        uint32_t cdef : 1 = 0;
        uint32_t restoration : 1 = 0;
        uint32_t filmGrain : 1 = 0;
        uint32_t blockCopy : 1 = 0;
        uint32_t highPrecisionVectors : 1 = 0;
        uint32_t switchableMotion : 1 = 0;
        uint32_t filterIntra : 1 = 0;
        uint32_t noCdfUpdateAtEnd : 1 = 0;
        uint32_t noCdfUpdate : 1 = 0;
        uint32_t compoundReferences : 1 = 0;
        uint32_t skipMode : 1 = 0;
        uint32_t reducedTransforms : 1 = 0;
        uint32_t superResolution : 1 = 0;
        uint32_t transformMode : 2 = 0;
        uint32_t useReferenceVectors : 1 = 0;
        uint32_t enableReferenceVectors : 1 = 0;
        uint32_t referenceFrameUpdate : 1 = 0;
        uint32_t reserved : 5 = 0;
    };
    struct Format {
        uint8_t frameType : 2 = 0;
        uint8_t showFrame : 1 = 1;
        uint8_t showableFrame : 1 = 0;
        uint8_t subsamplingX : 1 = 1;
        uint8_t subsamplingY : 1 = 1;
        uint8_t monochrome : 1 = 0;
        uint8_t reserved : 1 = 0;
    };
    struct Reference {
        uint32_t width = 0;
        uint32_t height = 0;
        std::array<int32_t, 6> matrix{};
        uint8_t isMatrixInvalid : 1 = 0;
        uint8_t motionType : 2 = 0;
        uint8_t reserved32 : 5 = 0;
        uint8_t slot = 0xFF;  ///< in `slots`
        uint16_t reserved34 = 0;
    };
    struct LoopFilter {
        struct Control {
            uint8_t deltasEnabled : 1 = 0;
            uint8_t deltasUpdate : 1 = 0;
            uint8_t blockDeltasMulti : 1 = 0;
            uint8_t blockDeltas : 1 = 0;
            uint8_t reserved : 4 = 0;
        };

        std::array<uint8_t, 4> levels{};  ///< luma in both directions, the chroma planes
        uint8_t sharpness = 0;
        Control control{};
        std::array<int8_t, 8> referenceDeltas{};
        std::array<int8_t, 2> modeDeltas{};
        uint8_t log2BlockDeltaStep = 0;
        std::array<uint8_t, 3> restorationTypes{};
        std::array<uint16_t, 3> log2RestorationSizes{};
        uint16_t reserved26 = 0;
    };
    struct Quantization {
        uint8_t blockDeltas : 1 = 0;
        uint8_t log2BlockDeltaStep : 2 = 0;
        uint8_t reserved0 : 5 = 0;
        uint8_t base = 0;
        int8_t lumaDcDelta = 0;
        std::array<int8_t, 2> chromaDcDeltas{};
        std::array<int8_t, 2> chromaAcDeltas{};
        std::array<uint8_t, 3> matrices{kNoMatrix, kNoMatrix, kNoMatrix};
        uint16_t reserved10 = 0;
    };
    struct Cdef {
        struct Strength {
            uint8_t primary : 6 = 0;
            uint8_t secondary : 2 = 0;
        };

        uint8_t dampingMinus3 : 2 = 0;
        uint8_t bits : 2 = 0;
        uint8_t reserved : 4 = 0;
        std::array<Strength, 8> luma{};
        std::array<Strength, 8> chroma{};
    };
    struct Segmentation {
        struct Control {
            uint8_t enabled : 1 = 0;
            uint8_t updateMap : 1 = 0;
            uint8_t updateData : 1 = 0;
            uint8_t temporalUpdate : 1 = 0;
            uint8_t reserved : 4 = 0;
        };

        Control control{};
        std::array<uint8_t, 3> reserved1{};
        std::array<uint8_t, kSegments> masks{};  ///< a bit for each feature that a segment has
        std::array<std::array<int16_t, kFeatures>, kSegments> features{};
    };
    struct FilmGrain {
        struct Control {
            uint16_t apply : 1 = 0;
            uint16_t scalingShiftMinus8 : 2 = 0;
            uint16_t chromaFromLuma : 1 = 0;
            uint16_t lag : 2 = 0;
            uint16_t coefficientShiftMinus6 : 2 = 0;
            uint16_t scaleShift : 2 = 0;
            uint16_t overlap : 1 = 0;
            uint16_t restrictedRange : 1 = 0;
            uint16_t matrixIsIdentity : 1 = 0;
            uint16_t reserved : 3 = 0;
        };
        using Point = std::array<uint8_t, 2>;  ///< value, scaling

        Control control{};
        uint16_t seed = 0;
        std::array<Point, 14> lumaPoints{};
        uint8_t lumaPointCount = 0;
        std::array<Point, 10> cbPoints{};
        uint8_t cbPointCount = 0;
        std::array<Point, 10> crPoints{};
        uint8_t crPointCount = 0;
        std::array<uint8_t, 24 + 25 + 25> coefficients{};  ///< luma, Cb, Cr; all plus 128
        uint8_t cbMult = 0;
        uint8_t cbLumaMult = 0;
        uint8_t crMult = 0;
        uint8_t crLumaMult = 0;
        uint8_t reserved153 = 0;
        int16_t cbOffset = 0;
        int16_t crOffset = 0;
    };

    uint32_t width = 0;  ///< after super-resolution
    uint32_t height = 0;
    uint32_t maxWidth = 0;
    uint32_t maxHeight = 0;
    uint8_t picture = 0;
    uint8_t superResolution = 8;  ///< `superres_denom`
    uint8_t bitDepth = 8;
    uint8_t profile = 0;
    Tiles tiles{};
    Coding coding{};
    Format format{};
    uint8_t primaryReference = 7;
    uint8_t orderHint = 0;
    uint8_t orderHintBits = 0;
    std::array<Reference, kReferences> references{};
    std::array<uint8_t, kSlots> slots{};  ///< `RefFrameMapTextureIndex`
    LoopFilter loopFilter{};
    Quantization quantization{};
    Cdef cdef{};
    uint8_t interpolation = 0;
    Segmentation segmentation{};
    FilmGrain filmGrain{};
    uint32_t reserved904 = 0;
    uint32_t feedbackNumber = 0;
};
static_assert(sizeof(HostAv1Parameters) == 912 && offsetof(HostAv1Parameters, coding) == 280 &&
              offsetof(HostAv1Parameters, slots) == 540 && offsetof(HostAv1Parameters, quantization) == 576 &&
              offsetof(HostAv1Parameters, cdef) == 588 && offsetof(HostAv1Parameters, segmentation) == 606 &&
              offsetof(HostAv1Parameters, filmGrain) == 746);

/// Slice control is a row of these.
struct HostAv1Tile {
    uint32_t offset = 0;  ///< in the bitstream buffer
    uint32_t bytes = 0;
    uint16_t row = 0;
    uint16_t column = 0;
    uint16_t reserved12 = 0;
    uint8_t anchorFrame = 0;
    uint8_t reserved15 = 0;
};
static_assert(sizeof(HostAv1Tile) == 16);

/// A picture's line in the status reports.
struct HostAv1Status {
    Packed<uint32_t> feedbackNumber{};
    std::array<uint8_t, 33> reserved4{};
    uint8_t picture = 0;
    std::array<uint8_t, 2> reserved38{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved42 = 0;
    Packed<uint16_t> affectedBlocks{};
};
static_assert(sizeof(HostAv1Status) == 45 && offsetof(HostAv1Status, picture) == 37);

}  // namespace mmd
