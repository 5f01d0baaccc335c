#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "support/strict_units.h"

/// Parses an HEVC stream by the standard's syntax, and records everything in it that the standard forbids.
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
    std::array<uint32_t, 4> window{};  ///< left, right, top, bottom, in luma samples
    std::optional<Timing> timing{};

    std::optional<double> PicturesPerSecond() const {
        if (!timing) return {};
        return static_cast<double>(timing->timeScale) / timing->unitsInTick;
    }
};

/// A short-term reference picture set: the earlier pictures that stay in the DPB, by their POC distance.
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
    /// sps_max_dec_pic_buffering_minus1 + 1: pictures in the DPB, the current one included
    uint32_t keptPictures = 0;
    /// sps_max_num_reorder_pics: pictures that may precede another one in decoding order and follow it in
    /// output order
    uint32_t heldBack = 0;
    uint32_t blockSize = 64;
    bool hasOffsets = false, hasLongTerm = false, hasTemporalVectors = false;
    std::vector<ReferenceSet> references;
    std::vector<uint32_t> longTerm;
    std::optional<Usability> usability{};
    sim::ByteList unit;  ///< the NAL unit, with its header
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
    std::vector<uint32_t> units;  ///< types of its NAL units, in stream order
    std::vector<Message> messages;
    SequenceSet sequence;
    uint32_t type = 0, layer = 0;
    bool isIntra = false;
    int32_t order = 0;
    std::vector<int32_t> kept;  ///< POCs of the pictures that stay in the DPB
    std::vector<int32_t> used;  ///< POCs of those that this picture may refer to
    /// recovery_poc_cnt: from this POC distance on, all pictures are correct even if decoding began here
    std::optional<int32_t> recoveryOrders;
    size_t bits = 0;

    bool IsRandomAccess() const { return type >= 16 && type <= 23; }
};

struct Stream {
    std::vector<Picture> pictures;
    Faults faults;
};

Stream Read(sim::ByteView stream);
/// Parses a sequence parameter set that stands alone, as encoders return it.
SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults);
/// The stream without the temporal layers above `layer`.
sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer);

}  // namespace mmd::strict::hevc
