#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/av1_film_grain.h"
#include "mmd/av1_records.h"

namespace mmd {

/// What the engine reads of an AV1 picture.
struct Av1PictureRecord {
    static constexpr size_t kTiles = 256;

    struct Flags {
        uint32_t showFrame : 1 = 0;
        uint32_t noCdfUpdate : 1 = 0;
        uint32_t cdfUpdateAtEnd : 1 = 0;
        uint32_t reserved3 : 1 = 0;
        uint32_t blockCopy : 1 = 0;
        uint32_t highPrecisionVectors : 1 = 0;
        uint32_t monochrome : 1 = 0;
        uint32_t skipMode : 1 = 0;
        uint32_t quantizerMatrices : 1 = 0;
        uint32_t filterIntra : 1 = 0;
        uint32_t intraEdgeFilter : 1 = 0;
        uint32_t interintraCompound : 1 = 0;
        uint32_t maskedCompound : 1 = 0;
        uint32_t warpedMotion : 1 = 0;
        uint32_t dualFilter : 1 = 0;
        uint32_t orderHints : 1 = 0;
        uint32_t distanceWeights : 1 = 0;
        uint32_t useReferenceVectors : 1 = 0;
        uint32_t screenContent : 1 = 0;
        uint32_t integerVectors : 1 = 0;
        uint32_t filterDeltasEnabled : 1 = 0;
        uint32_t filterDeltasUpdate : 1 = 0;
        uint32_t quantizerBlockDeltas : 1 = 0;
        uint32_t filterBlockDeltas : 1 = 0;
        uint32_t reducedTransforms : 1 = 0;
        uint32_t segmentation : 1 = 0;
        uint32_t updateMap : 1 = 0;
        uint32_t temporalUpdate : 1 = 0;
        uint32_t filterBlockDeltasMulti : 1 = 0;
        uint32_t switchableMotion : 1 = 0;
        uint32_t noReferenceFrameUpdate : 1 = 0;
        uint32_t noReferenceVectors : 1 = 0;
    };
    /// How samples of more than eight bits come out. Bytes of 0 or 1.
    struct Output {
        std::array<uint8_t, 2> asCoded{};
        std::array<uint8_t, 2> converted{};
    };
    struct Motion {
        uint32_t type = 0;
        std::array<int32_t, 6> matrix{};
        std::array<uint32_t, 4> reserved28{};
    };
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
    uint8_t primaryReference = 0;
    uint8_t picture = 0;
    uint8_t largeSuperblocks = 0;
    uint8_t interpolation = 0;
    std::array<uint8_t, 4> filterLevels{};
    uint8_t sharpness = 0;
    std::array<int8_t, 8> referenceDeltas{};
    std::array<int8_t, 2> modeDeltas{};
    uint8_t quantizer = 0;
    int8_t lumaDcDelta = 0;
    std::array<int8_t, 2> chromaDcDeltas{};
    std::array<int8_t, 2> chromaAcDeltas{};
    std::array<uint8_t, 3> matrices{};
    uint8_t quantizerBlockDeltaStep = 0;
    uint8_t filterBlockDeltaStep = 0;
    uint8_t tileColumns = 0;
    uint8_t tileRows = 0;
    uint8_t transformMode = 0;
    uint8_t referenceMode = 0;
    uint8_t hasChroma = 0;
    std::array<uint8_t, 2> reserved50{};
    uint32_t mark = 255;
    uint32_t contextTile = 0;
    std::array<uint32_t, 65> columnStarts{};  ///< in superblocks
    std::array<uint32_t, 65> rowStarts{};
    uint32_t maxWidth = 0;
    uint32_t maxHeight = 0;
    uint32_t codedWidth = 0;
    uint32_t height = 0;
    uint32_t width = 0;
    uint8_t superResolution = 0;
    uint8_t orderHintBits = 0;
    std::array<uint8_t, 8> slots{};
    std::array<uint8_t, 34> reserved610{};
    std::array<uint8_t, 7> references{};
    std::array<uint8_t, 7> reserved651{};
    std::array<uint8_t, 2> bitDepthsMinus8{};
    std::array<std::array<int32_t, 8>, 8> segmentFeatures{};
    std::array<uint8_t, 8> segmentMasks{};
    uint8_t cdefDamping = 0;
    uint8_t cdefBits = 0;
    std::array<uint16_t, 8> cdefLuma{};
    std::array<uint16_t, 8> reserved942{};
    std::array<uint16_t, 8> cdefChroma{};
    std::array<uint16_t, 8> reserved974{};
    std::array<uint8_t, 3> restorationTypes{};
    std::array<uint8_t, 3> restorationSizes{};
    Output output{};
    uint8_t segmentIdBeforeSkip = 0;
    uint8_t lastSegment = 0;  ///< that has a feature
    uint8_t losslessSegments = 0;
    uint8_t reserved1003 = 0;
    Av1GrainRecord grain{};
    std::array<uint32_t, 12> reserved1172{};
    std::array<Motion, 7> motion{};
    std::array<Tile, kTiles> tiles{};  ///< row by row
};
static_assert(sizeof(Av1PictureRecord) == 3576 && offsetof(Av1PictureRecord, columnStarts) == 60 &&
              offsetof(Av1PictureRecord, rowStarts) == 320 && offsetof(Av1PictureRecord, maxWidth) == 580 &&
              offsetof(Av1PictureRecord, references) == 644 &&
              offsetof(Av1PictureRecord, segmentFeatures) == 660 &&
              offsetof(Av1PictureRecord, cdefChroma) == 958 && offsetof(Av1PictureRecord, output) == 996 &&
              offsetof(Av1PictureRecord, grain) == 1004 && offsetof(Av1PictureRecord, motion) == 1220 &&
              offsetof(Av1PictureRecord, tiles) == 1528);

/// A buffer that goes with each picture.
struct Av1PictureBuffer {
    std::array<std::array<int16_t, 8>, 8> segmentFeatures{};
    std::array<uint8_t, 8> segmentMasks{};
    std::array<uint8_t, 120> reserved136{};
    Av1GrainTables grain{};
    std::array<uint8_t, 512> reserved20224{};
};
static_assert(sizeof(Av1PictureBuffer) == 20'736);

/// Takes over what the application's record has. Tiles and output are left alone, and most of the grain when
/// the picture has none.
void FillPictureRecord(const HostAv1Parameters& host, Av1PictureRecord& record);

}  // namespace mmd
