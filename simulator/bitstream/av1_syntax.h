#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim::av1 {

inline constexpr size_t kSlots = 8, kReferences = 7, kSegments = 8, kFeatures = 8;

enum class FrameType : uint32_t { Key, Inter, IntraOnly, Switch };

struct SequenceHeader {
    /// Numbers in the frames that only tell when a decoder has to be ready.
    struct Timing {
        uint32_t models = 0, removalBits = 0, presentationBits = 0;

        bool operator==(const Timing&) const = default;
    };

    uint32_t profile = 0;
    bool isStill = false;  // one picture, whose headers are short
    std::optional<Timing> timing;
    uint32_t frameIdBits = 0, frameIdDeltaBits = 0;  // 0: frames have no numbers
    uint32_t maxWidth = 0, maxHeight = 0;
    uint32_t widthBits = 16, heightBits = 16;  // with which frames say their sizes
    bool largeSuperblocks = false, filterIntra = false, intraEdgeFilter = false, interintra = false,
         maskedCompound = false, warpedMotion = false, dualFilter = false, distanceWeights = false,
         referenceVectors = false;
    static constexpr uint32_t kEachFrame = 2;  // says it for itself
    uint32_t screenContent = kEachFrame, integerVectors = kEachFrame;
    uint32_t orderHintBits = 0;
    bool superResolution = false, cdef = false, restoration = false;
    uint32_t bitDepth = 8;
    bool monochrome = false, separateChromaDeltas = false, filmGrain = false;

    bool operator==(const SequenceHeader&) const = default;
};

struct Tiles {
    std::vector<uint32_t> columns, rows;  // their widths and heights in superblocks
    uint32_t contextTile = 0;
    uint32_t sizeBytes = 4;  // of the numbers that tell how long tiles are

    size_t Count() const { return columns.size() * rows.size(); }
    /// With which a header names one of them.
    uint32_t NumberBits() const {
        return WidthFor(static_cast<uint32_t>(columns.size())) + WidthFor(static_cast<uint32_t>(rows.size()));
    }
};

struct Quantizer {
    uint32_t base = 0;
    int32_t lumaDc = 0;
    std::array<int32_t, 2> chromaDc{}, chromaAc{};
    std::optional<std::array<uint32_t, 3>> matrices;
};

struct Segmentation {
    using Features = std::array<std::optional<int32_t>, kFeatures>;

    bool enabled = false, updateMap = false, temporalUpdate = false, updateData = false;
    std::array<Features, kSegments> segments;
};

struct LoopFilter {
    std::array<uint32_t, 4> levels{};  // luma in both directions, the chroma planes
    uint32_t sharpness = 0;
    bool deltasEnabled = true, deltasUpdate = false;
    std::array<int32_t, 8> referenceDeltas{1, 0, 0, 0, -1, 0, -1, -1};
    std::array<int32_t, 2> modeDeltas{};
};

struct Cdef {
    struct Strength {
        uint32_t primary = 0, secondary = 0;  // as coded
    };
    uint32_t damping = 3, bits = 0;
    std::array<Strength, 8> luma{}, chroma{};
};

struct Restoration {
    std::array<uint32_t, 3> types{};  // 0 none, 1 Wiener, 2 self-guided, 3 switchable
    std::array<uint32_t, 3> log2Sizes{};
};

struct GlobalMotion {
    uint32_t type = 0;  // 0 none, 1 translation, 2 rotation and zoom, 3 affine
    std::array<int32_t, 6> matrix{0, 0, 1 << 16, 0, 0, 1 << 16};
};

struct FilmGrain {
    struct Point {
        uint32_t value = 0, scaling = 0;
    };
    struct Chroma {
        uint32_t mult = 0, lumaMult = 0, offset = 0;
    };
    bool apply = false;
    uint32_t seed = 0;
    std::array<std::vector<Point>, 3> points;  // for each plane
    bool chromaFromLuma = false;
    uint32_t scalingShiftMinus8 = 0, lag = 0, coefficientShiftMinus6 = 0, scaleShift = 0;
    std::array<std::array<uint32_t, 25>, 3> coefficients{};  // plus 128
    std::array<Chroma, 2> chroma{};
    bool overlap = false, restrictedRange = false;
};

struct FrameHeader {
    static constexpr uint32_t kNoReference = 7;

    std::optional<uint32_t> existing;  // the slot whose picture is shown, and that is all
    FrameType type = FrameType::Key;
    bool shown = true, showable = false, errorResilient = false;
    bool noCdfUpdate = false, noCdfUpdateAtEnd = false, screenContent = false, integerVectors = false;
    uint32_t orderHint = 0, primaryReference = kNoReference;
    uint32_t refreshedSlots = 0xFF;
    std::array<uint32_t, kReferences> references{};  // slots
    uint32_t width = 0, height = 0;                  // as shown
    uint32_t superResolution = 8;                    // eighths by which the width was reduced
    bool blockCopy = false, highPrecisionVectors = false, switchableMotion = false, referenceVectors = false;
    uint32_t interpolation = 0;  // 0 regular, 1 smooth, 2 sharp, 3 bilinear, 4 switchable
    Tiles tiles;
    Quantizer quantizer;
    Segmentation segmentation;
    std::optional<uint32_t> deltaQ, deltaFilter;  // log2 of their steps
    bool deltaFilterMulti = false;
    LoopFilter filter;
    Cdef cdef;
    Restoration restoration;
    uint32_t transformMode = 0;  // 0 4 x 4 only, 1 largest, 2 select
    bool compoundReferences = false, skipMode = false, warpedMotion = false, reducedTransforms = false;
    std::array<GlobalMotion, kReferences> motion{};
    FilmGrain grain;

    bool IsIntra() const { return type == FrameType::Key || type == FrameType::IntraOnly; }
    uint32_t CodedWidth() const { return (width * 8 + superResolution / 2) / superResolution; }
};

/// The headers of the pictures in the slots; null where there is none.
using Slots = std::array<const FrameHeader*, kSlots>;

struct Unit {
    enum Type : uint32_t { Sequence = 1, Delimiter = 2, Header = 3, TileGroup = 4, Frame = 6, HeaderAgain = 7 };

    uint32_t type = 0;
    ByteView payload;
};

std::vector<Unit> SplitUnits(ByteView packet);
void AppendUnit(ByteList& stream, Unit::Type type, ByteView payload);

/// Nothing for what is damaged or not known here, such as scalable streams.
std::optional<SequenceHeader> ReadSequence(ByteView payload);
ByteList WriteSequence(const SequenceHeader& sequence);

struct ReadFrame {
    FrameHeader header;
    size_t bytes = 0;  // that the header takes, up to the tiles
};
std::optional<ReadFrame> ReadHeader(ByteView payload, const SequenceHeader& sequence, const Slots& slots);
/// The header up to the tiles.
ByteList WriteHeader(const FrameHeader& header, const SequenceHeader& sequence, const Slots& slots);

struct TileGroup {
    size_t first = 0;  // the number of its first tile in the frame
    std::vector<ByteView> tiles;
};
TileGroup SplitTiles(ByteView group, const Tiles& tiles);

}  // namespace sim::av1
