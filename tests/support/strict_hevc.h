#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "support/strict_units.h"

/// Reads the headers of an HEVC stream as the standard has them, and notes all that it doesn't allow.
namespace mmd::strict::hevc {

enum UnitType : uint32_t {
    kIdrWithLeading = 19,
    kIdr = 20,
    kRandomAccess = 21,
    kVideoSet = 32,
    kSequenceSet = 33,
    kPictureSet = 34,
    kDelimiter = 35,
    kMessages = 39,
};
enum MessageType : uint32_t { kRecoveryPoint = 6, kMasteringDisplay = 137, kContentLight = 144 };

struct Usability : SignalInformation {
    struct Timing {
        uint32_t unitsInTick = 0, timeScale = 0;
        bool isProportional = false;
        uint32_t ticksMinus1 = 0;
    };
    std::array<uint32_t, 4> window{};  ///< left, right, top, bottom, in samples of luma
    std::optional<Timing> timing{};

    std::optional<double> PicturesPerSecond() const {
        if (!timing) return {};
        return static_cast<double>(timing->timeScale) / timing->unitsInTick;
    }
};

/// The earlier pictures that decoders keep, by distance.
struct ReferenceSet {
    struct Entry {
        int32_t delta = 0;
        bool isUsed = false;
    };
    std::vector<Entry> entries;
};

struct SequenceSet {
    uint32_t id = 0, layers = 1;
    uint32_t profile = 0, tier = 0, level = 0;
    uint32_t codedWidth = 0, codedHeight = 0, width = 0, height = 0;
    uint32_t bits = 8, orderBits = 4;
    uint32_t keptPictures = 0;  ///< the current one included
    uint32_t heldBack = 0;      ///< decoded pictures that players may have before they show one
    uint32_t blockSize = 64;
    bool hasOffsets = false, hasLongTerm = false, hasTemporalVectors = false;
    std::vector<ReferenceSet> references;
    std::vector<uint32_t> longTerm;
    std::optional<Usability> usability{};
    sim::ByteList unit;  ///< as it stood in the stream
};

struct PictureSet {
    uint32_t id = 0, sequence = 0;
    bool hasSegments = false, tellsOutput = false, choosesTable = false;
    uint32_t extraBits = 0;
    std::array<uint32_t, 2> references{1, 1};
    bool tellsChromaQuantizers = false, isWeighted = false, hasWeightedPairs = false;
    bool hasTiles = false, hasWaves = false;
    bool filtersAcrossSlices = false, overridesDeblocking = false, isDeblockingOff = false;
    bool changesLists = false, hasExtension = false;
};

struct Picture {
    std::vector<uint32_t> units;  ///< types
    std::vector<Message> messages;
    SequenceSet sequence;
    uint32_t type = 0, layer = 0;
    bool isIntra = false;
    int32_t order = 0;
    std::vector<int32_t> kept;              ///< orders of pictures that decoders keep
    std::vector<int32_t> used;              ///< and of those that this one may refer to
    std::optional<int32_t> recoveryOrders;  ///< until all is right though decoding began here
    size_t bits = 0;

    bool IsRandomAccess() const { return type >= 16 && type <= 23; }
};

struct Stream {
    std::vector<Picture> pictures;
    Faults faults;
};

Stream Read(sim::ByteView stream);
/// One set alone, as encoders hand it out.
SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults);
/// What is left when nobody wants the temporal layers above `layer`.
sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer);

}  // namespace mmd::strict::hevc
