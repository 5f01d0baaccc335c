#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// What the first H.264 encoder can do, and how much is left to choose once some things are decided.

namespace mmd {

/// What `DescribeCodec` fills in for `Plain` and `WithLayers`. Lists have their length before them.
struct EncodeH264Abilities {
    /// Further fields of `Plain`, each with a flag of its own from bit 0 on.
    enum Plain : uint32_t {
        kHasBFrames = 0,
        kMostReferences = 1,  ///< with the next one
        kLeastReferences = 2,
        kFirstFeature = 3,
        kIsForDisplays = 4,
        kSecondFeature = 5,  ///< with the next one
        kThirdFeature = 6,
        kFourthFeature = 7,
        kHasSecondRefresh = 8  ///< and pictures may begin a wave; of no GPU so far
    };
    /// Further fields of `WithLayers`. The last ones have flags: 1 for both references, 2 for the feature.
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
    uint32_t mostWidth = 0;
    uint32_t leastWidth = 0;
    uint32_t mostHeight = 0;
    uint32_t leastHeight = 0;
    uint32_t highestBitrate = 0;
    uint32_t structureCount = 0;
    std::array<uint32_t, 10> structures{};  ///< 1: frames; 2 to 4: kinds of fields
    uint32_t profileCount = 0;
    std::array<uint32_t, 64> profiles{};
    uint32_t levelCount = 0;
    std::array<uint32_t, 64> levels{};
    uint32_t methodCount = 0;
    std::array<uint32_t, 16> methods{};  ///< of keeping to a rate
    uint32_t feature = 1;                ///< 2: yes
    std::array<uint32_t, 9> further{};
};
static_assert(sizeof(EncodeH264Abilities) == 700 && offsetof(EncodeH264Abilities, profileCount) == 72 &&
              offsetof(EncodeH264Abilities, levelCount) == 332 &&
              offsetof(EncodeH264Abilities, methodCount) == 592 &&
              offsetof(EncodeH264Abilities, further) == 664);

/// The same for `Entropy`.
struct EncodeH264EntropyAbilities {
    uint32_t size = sizeof(EncodeH264EntropyAbilities);
    uint32_t flags = 0;
    uint32_t feature = 1;  ///< 2: yes
    uint32_t word = 0;
};

/// What answers it is an `EncodeH264Number` where nothing else is named.
struct EncodeH264Query {
    enum Type : uint32_t {
        kThroughput = 1,   ///< details: `EncodeH264ThroughputQuery`; answer: macroblocks in a second
        kLimits = 2,       ///< details: `EncodeH264LimitsQuery`; answer: `EncodeH264Limits`
        kDisplays = 3,     ///< 1: displays can be encoded; 2: they can't
        kNotices = 4,      ///< 1: a thread waits for coded pictures
        kEngineWords = 5,  ///< two words that the host knows of the engine, from `value` on
    };

    uint32_t size = sizeof(EncodeH264Query);
    uint32_t flags = 0;
    uint32_t type = kThroughput;
    uint32_t reserved12 = 0;
    void* details = nullptr;
};
static_assert(sizeof(EncodeH264Query) == 24);

struct EncodeH264ThroughputQuery {
    uint32_t size = sizeof(EncodeH264ThroughputQuery);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;
    uint32_t usage = 5;
    uint32_t hasLowLatency = 0;
};

/// What an application has decided. Fields count where their switch is 1.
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
    uint32_t level = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t references = 0;
    uint32_t longTermCount = 0;
    uint32_t layers = 0;
    uint32_t bFrames = 0;
};
static_assert(sizeof(EncodeH264LimitsQuery) == 68 && offsetof(EncodeH264LimitsQuery, level) == 40);

/// What is left to decide.
struct EncodeH264Limits {
    struct Range {
        uint32_t least = 0;
        uint32_t most = 0;
    };

    uint32_t size = sizeof(EncodeH264Limits);
    uint32_t flags = 0;
    uint32_t level = 0;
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
