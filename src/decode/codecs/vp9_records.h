#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/vp9_records.h"

namespace mmd {

/// What the engine reads of a VP9 picture.
struct Vp9PictureRecord {
    struct Flags {
        uint32_t reserved0 : 1 = 0;
        uint32_t interFrame : 1 = 0;
        uint32_t errorResilient : 1 = 0;
        uint32_t intraOnly : 1 = 0;
        uint32_t highPrecisionVectors : 1 = 0;
        uint32_t refreshContext : 1 = 0;
        uint32_t parallelDecoding : 1 = 0;
        uint32_t segmentation : 1 = 0;
        uint32_t updateMap : 1 = 0;
        uint32_t temporalUpdate : 1 = 0;
        uint32_t reserved10 : 1 = 0;
        uint32_t deltasEnabled : 1 = 0;
        uint32_t deltasUpdate : 1 = 0;
        uint32_t usePreviousVectors : 1 = 0;
        uint32_t reserved14 : 18 = 0;
    };
    /// Of one segment: for intra blocks, and for the references last, golden and alternate; a level for each
    /// kind of prediction.
    using FilterLevels = std::array<std::array<uint8_t, 2>, 4>;
    /// How ten-bit samples come out. Bytes of 0 or 1; all are 0 in eight-bit streams.
    struct Output {
        std::array<uint8_t, 2> asCoded{};
        std::array<uint8_t, 2> converted{};
    };

    Flags flags{};
    uint8_t contextIndex = 0;
    uint8_t resetContext = 0;
    uint8_t picture = 0;
    uint8_t interpolation = 0;
    uint8_t filterLevel = 0;
    uint8_t sharpness = 0;
    std::array<FilterLevels, HostVp9Parameters::kSegments> filterLevels{};
    uint8_t quantizer = 0;
    int8_t lumaDcDelta = 0;
    int8_t chromaAcDelta = 0;
    int8_t chromaDcDelta = 0;
    uint8_t log2TileColumns = 0;
    uint8_t log2TileRows = 0;
    std::array<uint8_t, 2> reserved80{};
    uint8_t mark = 1;
    std::array<uint8_t, 8> slots{};
    std::array<uint8_t, 3> references{};
    std::array<int8_t, 3> signBiases{};
    uint8_t reserved97 = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    Output output{};
    uint32_t bitstreamBytes = 0;
    uint32_t firstPartitionBytes = 0;
    uint32_t headerBytes = 0;
};
static_assert(sizeof(Vp9PictureRecord) == 116 && offsetof(Vp9PictureRecord, quantizer) == 74 &&
              offsetof(Vp9PictureRecord, slots) == 83 && offsetof(Vp9PictureRecord, output) == 100);

/// Probabilities as the engine keeps them, in the order of the bitstream's trees.
struct Vp9Probabilities {
    struct VectorComponent {
        uint8_t sign;
        std::array<uint8_t, 10> classes;
        uint8_t classZero;
        std::array<uint8_t, 10> bits;
        std::array<uint8_t, 6> classZeroFraction;
        std::array<uint8_t, 3> fraction;
        uint8_t classZeroHighPrecision;
        uint8_t highPrecision;
    };

    std::array<uint8_t, 32> reserved0;
    /// For transforms of 4, 8, 16 and 32 samples: planes, references, bands, contexts. The first band has
    /// half the contexts.
    std::array<uint8_t, 4 * 432> coefficients;
    std::array<uint8_t, 36> lumaModes;
    std::array<uint8_t, 90> chromaModes;
    std::array<uint8_t, 10> singleReference;
    std::array<uint8_t, 8> interpolation;
    std::array<uint8_t, 48> partition;
    std::array<uint8_t, 21> interModes;
    std::array<uint8_t, 3> skip;
    std::array<uint8_t, 4> intraInter;
    std::array<uint8_t, 5> compoundInter;
    std::array<uint8_t, 5> compoundReference;
    std::array<uint8_t, 6> transformSize32;
    std::array<uint8_t, 4> transformSize16;
    std::array<uint8_t, 2> transformSize8;
    std::array<uint8_t, 3> vectorJoints;
    std::array<VectorComponent, 2> vectorComponents;
};
static_assert(sizeof(Vp9Probabilities) == 2071);

/// Those with which a stream starts.
extern const Vp9Probabilities kDefaultVp9Probabilities;

/// A buffer that goes with each picture.
struct Vp9PictureBuffer {
    struct Segments {
        struct Features {
            uint32_t quantizer : 16 = 0;
            uint32_t filterLevel : 8 = 0;
            uint32_t reference : 4 = 0;
            uint32_t skip : 4 = 0;
        };

        std::array<Features, HostVp9Parameters::kSegments> features{};
        std::array<uint8_t, 7> treeProbabilities{};
        std::array<uint8_t, 3> predictionProbabilities{};
        uint8_t absoluteValues = 0;
        std::array<uint8_t, HostVp9Parameters::kSegments> masks{};
        uint8_t reserved51 = 0;
    };

    Vp9Probabilities probabilities = kDefaultVp9Probabilities;
    std::array<uint8_t, 233> reserved2071{};
    Segments segments{};  ///< all zeros when the picture has none
    std::array<uint8_t, 204> reserved2356{};
};
static_assert(sizeof(Vp9PictureBuffer) == 2560 && offsetof(Vp9PictureBuffer, segments) == 2304);

/// Takes over what the application's record has. What is about the output and the bitstream is left alone, as
/// are the filter's levels when the picture isn't filtered.
void FillPictureRecord(const HostVp9Parameters& host, Vp9PictureRecord& record);
Vp9PictureBuffer::Segments DescribeSegments(const HostVp9Parameters& host);

}  // namespace mmd
