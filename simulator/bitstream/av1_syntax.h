#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"

/// The headers of AV1 streams as structures. Members have the meaning of the standard's syntax elements with
/// similar names, such as `orderHint` for order_hint.
namespace sim::av1 {

inline constexpr size_t kSlots = 8, kReferences = 7, kSegments = 8, kFeatures = 8;

enum class FrameType : uint32_t { Key, Inter, IntraOnly, Switch };

struct SequenceHeader {
    /// Number and lengths of fields in frame headers that only say when a decoder has to be ready.
    struct Timing {
        uint32_t models = 0, removalBits = 0, presentationBits = 0;

        bool operator==(const Timing&) const = default;
    };

    uint32_t profile = 0;
    bool isStill = false;  // reduced_still_picture_header
    std::optional<Timing> timing;
    uint32_t frameIdBits = 0, frameIdDeltaBits = 0;  // 0: no frame ids
    uint32_t maxWidth = 0, maxHeight = 0;
    uint32_t widthBits = 16, heightBits = 16;  // lengths of the size fields in frame headers
    bool largeSuperblocks = false, filterIntra = false, intraEdgeFilter = false, interintra = false,
         maskedCompound = false, warpedMotion = false, dualFilter = false, distanceWeights = false,
         referenceVectors = false;
    static constexpr uint32_t kEachFrame = 2;  // each frame header has the value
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
    uint32_t sizeBytes = 4;  // length of the fields with the tiles' sizes

    size_t Count() const { return columns.size() * rows.size(); }
    /// Length of the fields that contain the number of a tile.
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

    std::optional<uint32_t>
        existing;  // show_existing_frame: slot of the picture to show; nothing else follows
    FrameType type = FrameType::Key;
    bool shown = true, showable = false, errorResilient = false;
    bool noCdfUpdate = false, noCdfUpdateAtEnd = false, screenContent = false, integerVectors = false;
    uint32_t orderHint = 0, primaryReference = kNoReference;
    uint32_t refreshedSlots = 0xFF;                  // refresh_frame_flags
    std::array<uint32_t, kReferences> references{};  // slots
    uint32_t width = 0, height = 0;                  // as shown
    uint32_t superResolution = 8;                    // SuperresDenom: 8/this of `width` is coded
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

/// The frame headers of the pictures in the eight slots; null if a slot is empty.
using Slots = std::array<const FrameHeader*, kSlots>;

/// An OBU: its obu_type and payload.
struct Unit {
    enum Type : uint32_t {
        Sequence = 1,
        Delimiter = 2,
        Header = 3,
        TileGroup = 4,
        Frame = 6,
        HeaderAgain = 7
    };

    uint32_t type = 0;
    ByteView payload;
};

std::vector<Unit> SplitUnits(ByteView packet);
void AppendUnit(ByteList& stream, Unit::Type type, ByteView payload);

/// Returns nothing if the header is damaged, or if the stream has features that are missing here, such as
/// spatial layers.
std::optional<SequenceHeader> ReadSequence(ByteView payload);
ByteList WriteSequence(const SequenceHeader& sequence);

struct ReadFrame {
    FrameHeader header;
    size_t bytes = 0;  // length of the header, up to the tiles
};
std::optional<ReadFrame> ReadHeader(ByteView payload, const SequenceHeader& sequence, const Slots& slots);
/// Writes the header up to the tiles.
ByteList WriteHeader(const FrameHeader& header, const SequenceHeader& sequence, const Slots& slots);

struct TileGroup {
    size_t first = 0;  // index of its first tile in the frame
    std::vector<ByteView> tiles;
};
TileGroup SplitTiles(ByteView group, const Tiles& tiles);

}  // namespace sim::av1
