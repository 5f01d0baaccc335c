#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// What `EncoderInterface::FirstH264` (h264_encoder_records.h) can do on a GPU, and which choices remain once
// an application has made some.

namespace mmd {

/// What `DescribeCodec` returns for `EncodeH264Codec::Plain` and `WithLayers`. The number of valid entries
/// precedes each array.
struct EncodeH264Abilities {
    /// Indices in `further`, for `EncodeH264Codec::Plain`. A field is valid if its bit in `flags` is set: bit
    /// 0 is that of `kHasBFrames`.
    enum Plain : uint32_t {
        kHasBFrames = 0,
        kMostReferences = 1,  ///< most reference pictures; has its bit together with the next one
        kLeastReferences = 2,
        kFirstFeature = 3,   ///< "features" are the engine's own: 2: yes
        kIsForDisplays = 4,  ///< the engine can encode what a display shows
        kSecondFeature = 5,  ///< with the next one
        kThirdFeature = 6,
        kFourthFeature = 7,
        /// `EncodeH264PictureSettings::kSecondRefresh`, and refreshes on request; no GPU has it so far.
        kHasSecondRefresh = 8
    };
    /// Indices in `further`, for `EncodeH264Codec::WithLayers`. Only the last three have flags: 1 for both
    /// numbers of references, 2 for the feature.
    enum WithLayers : uint32_t {
        kLayersHaveBFrames = 0,
        kHighestLayer = 1,
        kHighestQuality = 2,
        kHasThirdMode = 3,
        kHasSecondMode = 4,
        kMostLayerReferences = 5,
        kLeastLayerReferences = 6,
        kLayerFeature = 7
    };

    uint32_t size = sizeof(EncodeH264Abilities);
    uint32_t flags = 0;
    uint32_t mostWidth = 0;  ///< pixels
    uint32_t leastWidth = 0;
    uint32_t mostHeight = 0;
    uint32_t leastHeight = 0;
    uint32_t highestBitrate = 0;  ///< bits per second
    uint32_t structureCount = 0;
    std::array<uint32_t, 10> structures{};  ///< 1: frames; 2 to 4: kinds of fields
    uint32_t profileCount = 0;
    std::array<uint32_t, 64> profiles{};  ///< profile_idc
    uint32_t levelCount = 0;
    std::array<uint32_t, 64> levels{};  ///< 10 times the level
    uint32_t methodCount = 0;
    std::array<uint32_t, 16> methods{};  ///< `EncodeH264RateSettings::Method`s
    uint32_t feature = 1;                ///< an ability of the engine: 1: no, 2: yes
    std::array<uint32_t, 9> further{};   ///< fields with the indices above
};
static_assert(sizeof(EncodeH264Abilities) == 700 && offsetof(EncodeH264Abilities, profileCount) == 72 &&
              offsetof(EncodeH264Abilities, levelCount) == 332 &&
              offsetof(EncodeH264Abilities, methodCount) == 592 &&
              offsetof(EncodeH264Abilities, further) == 664);

/// What `DescribeCodec` returns for `EncodeH264Codec::Entropy`.
struct EncodeH264EntropyAbilities {
    uint32_t size = sizeof(EncodeH264EntropyAbilities);
    uint32_t flags = 0;
    uint32_t feature = 1;  ///< 2: yes
    uint32_t word = 0;
};

/// Argument of `Query`. The answer is an `EncodeH264Number` if none is named.
struct EncodeH264Query {
    enum Type : uint32_t {
        kThroughput = 1,  ///< details: `EncodeH264ThroughputQuery`; answer: macroblocks in a second
        kLimits = 2,      ///< details: `EncodeH264LimitsQuery`; answer: `EncodeH264Limits`
        kDisplays = 3,    ///< 1: the GPU encodes what a display shows; 2: it doesn't
        kNotices = 4,     ///< 1: sessions can notify the application (`EncodeH264SessionRequest::Notice`)
        /// Two values that the host knows about the engine, from `EncodeH264Number::value` on.
        kEngineWords = 5,
    };

    uint32_t size = sizeof(EncodeH264Query);
    uint32_t flags = 0;
    uint32_t type = kThroughput;  ///< a `Type`
    uint32_t reserved12 = 0;
    void* details = nullptr;  ///< null if the type has none
};
static_assert(sizeof(EncodeH264Query) == 24);

/// The stream for which the engine's speed is asked.
struct EncodeH264ThroughputQuery {
    uint32_t size = sizeof(EncodeH264ThroughputQuery);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;
    uint32_t usage = 5;  ///< as in `EncodeH264Stream`
    uint32_t hasLowLatency = 0;
};

/// What an application has decided. A field is valid if its `has...` is 1.
struct EncodeH264LimitsQuery {
    uint32_t size = sizeof(EncodeH264LimitsQuery);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;
    uint32_t hasLevel = 0;
    uint32_t hasWidth = 0;
    uint32_t hasHeight = 0;
    uint32_t hasReferences = 0;
    uint32_t hasLongTermCount = 0;
    uint32_t hasLayers = 0;
    uint32_t hasBFrames = 0;
    uint32_t level = 0;  ///< 10 times the level
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t references = 0;
    uint32_t longTermCount = 0;
    uint32_t layers = 0;
    uint32_t bFrames = 0;
};
static_assert(sizeof(EncodeH264LimitsQuery) == 68 && offsetof(EncodeH264LimitsQuery, level) == 40);

/// What is still possible then.
struct EncodeH264Limits {
    struct Range {
        uint32_t least = 0;
        uint32_t most = 0;
    };

    uint32_t size = sizeof(EncodeH264Limits);
    uint32_t flags = 0;
    uint32_t level = 0;  ///< lowest level that fits
    uint32_t highestLevel = 0;
    Range width;
    Range height;
    Range references;
    Range longTermCount;
    Range layers;
    uint32_t bFrames = 0;
};
static_assert(sizeof(EncodeH264Limits) == 60 && offsetof(EncodeH264Limits, bFrames) == 56);

}  // namespace mmd
