#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "support/strict_units.h"

/// Parses an H.264 stream by the standard's syntax, and records everything in it that the standard forbids.
namespace mmd::strict::h264 {

enum UnitType : uint32_t {
    kSlice = 1,
    kIdrSlice = 5,
    kMessages = 6,
    kSequenceSet = 7,
    kPictureSet = 8,
    kDelimiter = 9,
    kFiller = 12,
    kPrefix = 14
};
enum MessageType : uint32_t { kBufferingPeriod = 0, kPictureTiming = 1, kRecoveryPoint = 6 };

struct Usability : SignalInformation {
    struct Timing {
        uint32_t unitsInTick = 0, timeScale = 0;
        bool isFixed = false;
    };
    std::optional<Timing> timing{};
    std::optional<BufferModel> unitBuffer{}, sliceBuffer{};
    bool hasPictureStructure = false, isLowDelay = false;
    struct Restriction {
        uint32_t reordered = 0, buffered = 0;
    };
    std::optional<Restriction> restriction{};

    /// Frame rate signalled in the VUI, in frames a second; none if the stream has no timing information.
    std::optional<double> PicturesPerSecond() const {
        if (!timing) return {};
        return timing->timeScale / (2.0 * timing->unitsInTick);
    }
};

struct SequenceSet {
    uint32_t id = 0, profile = 0, constraints = 0, level = 0;
    uint32_t numberBits = 4, orderType = 0, orderBits = 0;
    bool orderAlwaysZero = false;
    uint32_t referenceFrames = 0;
    bool allowsGaps = false;
    uint32_t columns = 0, rows = 0;  ///< in macroblocks of a frame
    bool framesOnly = true;
    std::array<uint32_t, 4> crop{};  ///< left, right, top, bottom, in luma samples
    std::optional<Usability> usability{};
    sim::ByteList unit;  ///< the NAL unit, with its header

    uint32_t Width() const { return 16 * columns - crop[0] - crop[1]; }
    uint32_t Height() const { return 16 * rows - crop[2] - crop[3]; }
};

struct PictureSet {
    uint32_t id = 0, sequence = 0;
    bool isArithmetic = false, tellsOrderOfFields = false;
    std::array<uint32_t, 2> references{1, 1};
    bool isWeighted = false;
    uint32_t weightedPairs = 0;
    bool tellsDeblocking = false, tellsRedundant = false;
};

/// A coded frame or field: its NAL units, and the fields of its first slice header.
struct Picture {
    std::vector<uint32_t> units;  ///< types of its NAL units, in stream order
    std::vector<Message> messages;
    SequenceSet sequence;
    bool isIdr = false, isReference = false, isIntra = false;
    bool isField = false, isBottom = false;
    uint32_t number = 0, idrId = 0, order = 0;
    uint32_t layer = 0;
    /// recovery_frame_cnt of the recovery point SEI message: from so many frames on, all pictures are correct
    /// even if decoding began with this one.
    std::optional<uint32_t> recoveryFrames;
    size_t bits = 0;  ///< size in the stream, start codes included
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

}  // namespace mmd::strict::h264
