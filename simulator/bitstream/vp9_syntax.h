#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim::vp9 {

struct Size {
    uint32_t width = 0, height = 0;

    /// Whether a picture can have this size; else its header is damaged.
    bool IsSound() const {
        constexpr uint32_t kLargestSide = 8192;
        return width - 1 < kLargestSide && height - 1 < kLargestSide;
    }
    bool operator==(const Size&) const = default;
};

struct LoopFilter {
    uint32_t level = 0, sharpness = 0;
    bool deltasEnabled = false, deltasUpdate = false;
    std::array<int8_t, 4> referenceDeltas{1, 0, -1, -1};
    std::array<int8_t, 2> modeDeltas{};
};

/// Features that a segment has of its own.
struct Segment {
    static constexpr size_t kFeatures = 4;  // quantiser, filter level, reference, skip

    std::array<std::optional<int32_t>, kFeatures> features;
};

struct Segmentation {
    bool enabled = false, updateMap = false, temporalUpdate = false, absoluteValues = false;
    std::array<uint8_t, 7> treeProbabilities{};
    std::array<uint8_t, 3> predictionProbabilities{};
    std::array<Segment, 8> segments;
};

/// The uncompressed header of a VP9 frame. Reading one changes only what it contains; the rest stays as in
/// the frame before.
struct FrameHeader {
    uint32_t profile = 0;
    std::optional<uint32_t>
        existing;  // show_existing_frame: slot of the picture to show; nothing else follows
    bool inter = false, shown = true, errorResilient = false, intraOnly = false;
    uint32_t bitDepth = 8;
    uint32_t resetContext = 0;
    uint32_t refreshedSlots = 0xFF;        // refresh_frame_flags
    std::array<uint32_t, 3> references{};  // slots
    std::array<bool, 3> signBiases{};
    Size size;
    bool highPrecisionVectors = false;
    uint32_t interpolation = 0;  // 0 regular, 1 smooth, 2 sharp, 3 bilinear, 4 switchable
    bool refreshContext = false, parallelDecoding = true;
    uint32_t contextIndex = 0;
    LoopFilter filter;
    uint32_t quantizer = 0;
    int8_t lumaDcDelta = 0, chromaDcDelta = 0, chromaAcDelta = 0;
    Segmentation segmentation;
    uint32_t log2TileColumns = 0, log2TileRows = 0;
    uint32_t compressedBytes = 0;  // length of the compressed header, which follows

    bool IsIntra() const { return !inter || intraOnly; }
};

/// Sizes of the pictures in the eight slots.
using SlotSizes = std::array<Size, 8>;

/// Reads a frame's header; `header` must contain that of the frame before. Returns its length in bytes, or
/// nothing if it is damaged.
std::optional<size_t> ReadHeader(ByteView frame, const SlotSizes& slots, FrameHeader& header);
/// Writes a header that doesn't depend on the one before.
ByteList WriteHeader(FrameHeader header);

/// Splits a superframe: several frames in one packet, with an index of their lengths at its end.
std::vector<ByteView> SplitFrames(ByteView packet);

}  // namespace sim::vp9
