/*
 * Runs the compute programs that turn two pictures into one between them. Each function in the
 * table at the end takes a dispatch, reads its arguments by name, and writes to memory after
 * `AreValid` has confirmed them. Along the way, histograms become a scene change value, vectors
 * are scaled, and a fallback flag is set; `Interpolator` takes vectors, flag and a mask of still
 * parts and writes luma and chroma. What must last from one pair of pictures to the next
 * (histograms, counters of still pixels, the pending decision) lives in the caller's buffers, so
 * the order of dispatches matters.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

#include "simulator/gpu/programs/histograms.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/vectors.h"
#include "simulator/gpu/shading/dispatch.h"

// Frame rate conversion: interpolates frames between two pictures, along motion vectors in units of 1/128
// pixel. Forward vectors lead from a block of the newer picture to the older one, backward vectors the other
// way.

namespace sim {
namespace {

constexpr int32_t kUnit = 128;  // vector units in a pixel

// Views the buffer's own memory, so writes through the span change what other programs see. Bytes
// beyond the last whole integer are left out, and a buffer shorter than four bytes gives an empty
// span, which callers must test before they use the first element.
std::span<int32_t> IntegersOf(const Buffer& buffer) {
    return {reinterpret_cast<int32_t*>(buffer.memory.data()), buffer.memory.size() / sizeof(int32_t)};
}

/// Binomial filter (1 4 6 4 1), horizontally and vertically.
void BlurPicture(const Dispatch& dispatch) {
    constexpr std::array<int32_t, 5> kWeights{1, 4, 6, 4, 1};
    const Arguments a(dispatch);
    // Widths and pitches count 32-bit words here, hence the factors of 4 that turn them into
    // bytes.
    const int32_t words = a["widthInt"], height = a["height"], pitchIn = a["inputPitchInt"],
                  pitchOut = a["outputPitchInt"];
    const ByteRows in = MemoryAt(a, "pInput", uint32_t(pitchIn) * 4),
                   out = MemoryAt(a, "pOutput", uint32_t(pitchOut) * 4);
    if (!a.AreValid()) return;
    const int32_t width = std::min(4 * words, int32_t(std::min(in.Width(), out.Width())));
    // Rows beyond the top or bottom repeat the edge row, so the filter needs no special case
    // there: for row 0, the offsets -2 and -1 both read row 0.
    const auto rowOf = [&](int32_t y) { return in[std::clamp(y, 0, height - 1)]; };
    ForEachBand(std::min(uint32_t(height), out.Height()), uint32_t(width), [&](uint32_t begin, uint32_t end) {
        // Column sums of one row, moved right by two so that there is room for two repeated values
        // at either end. Each band has its own, so bands share no scratch memory.
        std::vector<int32_t> sums(size_t(width) + 4);
        for (auto y = int32_t(begin); y < int32_t(end); ++y) {
            for (int32_t x = 0; x < width; ++x) {
                int32_t sum = 0;
                for (int32_t k = 0; k < 5; ++k) sum += kWeights[size_t(k)] * rowOf(y + k - 2)[x];
                sums[size_t(x) + 2] = sum;
            }
            // Repeats the first and the last column sum, as `rowOf` does with rows. Without this
            // the outer pixels would mix in zeros, or sums left over from the row before.
            sums[0] = sums[1] = sums[2];
            sums[size_t(width) + 2] = sums[size_t(width) + 3] = sums[size_t(width) + 1];
            for (int32_t x = 0; x < width; ++x) {
                // The weights add up to 16 in each direction, so 256 in all, and starting at 128
                // rounds to nearest. A white area gives (255 * 256 + 128) / 256 = 255, so the
                // result always fits a byte.
                int32_t sum = 128;
                for (int32_t k = 0; k < 5; ++k) sum += kWeights[size_t(k)] * sums[size_t(x + k)];
                out[y][x] = uint8_t(sum / 256);
            }
        }
    });
}

/// Marks pixels white that haven't changed for four frames, such as logos.
void FindStillParts(const Dispatch& dispatch) {
    constexpr int kNoise = 3;
    constexpr uint8_t kFrames = 4;
    const Arguments a(dispatch);
    const ByteRows before = PictureAt(a, "pPrev"), now = PictureAt(a, "pNext");
    // Two programs share this function and may name the history differently, so the name is looked
    // up first.
    const ByteRows history = MemoryAt(a, a.Has("pStaticMaskHist") ? "pStaticMaskHist" : "pStaticMaskHistory",
                                      a["pitchInBytes"]),
                   gain = MemoryAt(a, "pStaticMaskGain", a["pitchGainInBytes"]);
    if (!a.AreValid()) return;
    const uint32_t width = std::min({before.Width(), history.Width(), gain.Width()});
    for (int32_t y = 0; y < int32_t(std::min({before.Height(), history.Height(), gain.Height()})); ++y)
        for (uint32_t x = 0; x < width; ++x) {
            uint8_t& frames = history[y][x];
            // The history holds a counter for each pixel, which must survive between dispatches. A
            // difference of 3 still counts as noise, while 4 sets the counter back to 0. It stops
            // at `kFrames`, so it can't wrap around and drop a logo that stays for long; with
            // counters 0, 1, 2, 3 before, the fourth quiet frame makes the mask white.
            frames = std::abs(before[y][x] - now[y][x]) <= kNoise
                         ? uint8_t(std::min<int>(frames + 1, kFrames))
                         : 0;
            gain[y][x] = frames == kFrames ? 255 : 0;
        }
}

void CopyMask(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const int32_t height = a["heightOccDst"], words = a["widthOccDst"], pitchIn = a["strideStaticMaskIn"],
                  pitchOut = a["strideStaticMaskOut"];
    const ByteRows in = MemoryAt(a, "pStaticMaskSrc", uint32_t(pitchIn) * 4),
                   out = MemoryAt(a, "pStaticMaskDst", uint32_t(pitchOut) * 4);
    if (!a.AreValid()) return;
    // The width in words becomes bytes and is limited by both pitches, so a row that is copied
    // never runs into the next one.
    const auto width = size_t(std::min(4 * words, int32_t(std::min(in.Width(), out.Width()))));
    for (int32_t y = 0; y < std::min(height, int32_t(std::min(in.Height(), out.Height()))); ++y)
        std::memcpy(out[y], in[y], width);
}

struct FieldPair {
    BlockField<Vector> from, to;
};

// Multiplies vectors by a common factor, over the area that both fields have. Each vector is read
// before its counterpart is written, so a field may also be scaled in place. Fractions are cut
// towards zero: 5 and -5 at a factor of 0.5 become 2 and -2.
void ShiftVectors(const FieldPair& pair, float factor) {
    for (int32_t y = 0; y < std::min(pair.from.Height(), pair.to.Height()); ++y)
        for (int32_t x = 0; x < std::min(pair.from.Width(), pair.to.Width()); ++x) {
            const Vector vector = pair.from(x, y);
            const auto scaled = [&](int16_t part) {
                // Converting a float that doesn't fit into an integer is undefined, so the limit
                // comes before the cast. It is the same in both directions, so a scaled part can
                // still be negated within 16 bits, as the interpolation does with forward vectors.
                return int16_t(std::clamp(float(part) * factor, -32767.0f, 32767.0f));
            };
            pair.to(x, y) = {scaled(vector.x), scaled(vector.y)};
        }
}

/// Decides whether motion vectors explain the difference of two pictures. If not, interpolation would cause
/// artefacts, and pictures are repeated or blended. Output is delayed by a pair of pictures, so `result` gets
/// the decision for the previous pair.
void DecideFallback(const BlockField<uint32_t>& info, const Buffer& sceneChange, int32_t strength,
                    const Buffer& statistics, const Buffer& result) {
    constexpr uint32_t kPixels = 64, kMuch = 24;  // in a block of a field, and steps for each
    const std::span last = IntegersOf(statistics), out = IntegersOf(result);
    if (last.empty() || out.empty()) return;
    int32_t bad = 0;
    // A block is bad above 64 * 24 = 1536. The share of bad blocks that is tolerated is 25 percent
    // at strength 0 and 75 percent at strength 100. In a field of 40 by 20 blocks at strength 50,
    // the limit is 800 * 50 / 100 = 400, so the 401st bad block tips the decision.
    for (int32_t y = 0; y < info.Height(); ++y)
        for (int32_t x = 0; x < info.Width(); ++x) bad += info(x, y) > kPixels * kMuch;
    // The higher the user's strength, the more blocks may be without a match.
    const bool isHopeless = bad * 100 > info.Width() * info.Height() * (25 + strength / 2);
    // The old decision must be handed out before the new one replaces it; in the other order the
    // delay would be lost. A scene change of at least 0.5 is enough by itself, however well the
    // blocks match.
    out[0] = last[0];
    last[0] = FirstOf<float>(sceneChange) >= 0.5f || isHopeless;
}

// Fields of one dispatch share `width` and `height`, counted in vectors, and differ in memory and
// pitch.
BlockField<Vector> VectorsOf(const Arguments& a, std::string_view name, std::string_view pitch) {
    const int32_t width = a["width"], height = a["height"];
    return {Buffer(a[name]), width, height, int32_t(a[pitch])};
}

void ShiftOlderVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const int32_t shift = a["constNormShift"];
    const float scale = a["scale"];
    const FieldPair pairs[] = {
        {VectorsOf(a, "pForwardIn", "picthForwardIn"), VectorsOf(a, "pForwardOut", "picthForwardOut")},
        {VectorsOf(a, "pBackwardIn", "picthBackwardIn"), VectorsOf(a, "pBackwardOut", "picthBackwardOut")}};
    // The scale is a divisor below, so a dispatch with 0 does nothing at all. Otherwise a shift of
    // 3 and a scale of 2 multiply the vectors by 8 / 2 = 4.
    if (!a.AreValid() || scale == 0) return;
    for (const FieldPair& pair : pairs) ShiftVectors(pair, float(1 << shift) / scale);
}

void CorrectOlderVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const int32_t shift = a["unpackShift"], strength = a["fallbackStrength"];
    const float scale = a["scale"];
    const FieldPair pairs[] = {
        {VectorsOf(a, "pForward", "picthForward"), VectorsOf(a, "pForwardOut", "picthForwardOut")},
        {VectorsOf(a, "pBackward", "picthBackward"), VectorsOf(a, "pBackwardOut", "picthBackwardOut")}};
    const int32_t width = a["width"], height = a["height"], pitch = a["picthForwardInfo"];
    const Buffer differences = a["pForwardInfo"];
    const BlockField<uint32_t> info(differences, width, height, pitch);
    const Buffer change = a["pSceneChangeValue"], statistics = a["pFallbackStatistics"],
                 result = a["pOutFallbackRes"];
    if (!a.AreValid() || scale == 0) return;
    for (const FieldPair& pair : pairs) ShiftVectors(pair, float(1 << shift) / scale);
    // Both directions are scaled, but the decision rests on the differences of the forward field
    // alone.
    DecideFallback(info, change, strength, statistics, result);
}

void ShiftNewerVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const uint32_t shift = a["shiftParameter"];
    const FieldPair pairs[] = {
        {BlockField<Vector>(PictureAt(a, "pForward")), BlockField<Vector>(PictureAt(a, "pForwardOut"))},
        {BlockField<Vector>(PictureAt(a, "pBackward")), BlockField<Vector>(PictureAt(a, "pBackwardOut"))}};
    const std::span result = IntegersOf(a["pOutFallbackRes"]),
                    statistics = IntegersOf(a["pFallbackStatistics"]);
    if (!a.AreValid() || result.empty() || statistics.empty()) return;
    for (const FieldPair& pair : pairs) ShiftVectors(pair, float(1u << shift));
    // This variant judges nothing. It clears the pending decision as well as the current one, so
    // that a later program that reads these statistics doesn't hand out a decision from earlier
    // pictures.
    result[0] = statistics[0] = 0;
}

void CorrectNewerVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const uint32_t shift = a["shiftParameter"];
    const int32_t strength = a["fallbackStrength"];
    const FieldPair pairs[] = {
        {BlockField<Vector>(PictureAt(a, "pForward")), BlockField<Vector>(PictureAt(a, "pForwardOut"))},
        {BlockField<Vector>(PictureAt(a, "pBackward")), BlockField<Vector>(PictureAt(a, "pBackwardOut"))}};
    const BlockField<uint32_t> info{PictureAt(a, "pForwardInfo")};
    const Buffer change = a["pSceneChangeValue"], statistics = a["pFallbackStatistics"],
                 result = a["pOutFallbackRes"];
    if (!a.AreValid()) return;
    for (const FieldPair& pair : pairs) ShiftVectors(pair, float(1u << shift));
    DecideFallback(info, change, strength, statistics, result);
}

/// A plane of both pictures, and of the one between them.
struct PlaneMix {
    ByteRows older, newer, out;
    float share;  ///< of the newer one

    // Adding 0.5 before the cast rounds to nearest: 100 and 200 at a share of 0.25 give 125. The
    // share has to lie between 0 and 1, or the sum may not fit a byte.
    uint8_t Mixed(int32_t x, int32_t y) const {
        return uint8_t(float(older.At(x, y)) + share * float(newer.At(x, y) - older.At(x, y)) + 0.5f);
    }
};

void BlendPictures(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const float share = a["interpolationCoefficient"];
    const PlaneMix planes[] = {
        {PictureAt(a, "pPrevBuffer"), PictureAt(a, "pNextBuffer"), PictureAt(a, "pOutput"), share},
        {PictureAt(a, "pPrevBufferUV"), PictureAt(a, "pNextBufferUV"), PictureAt(a, "pOutputUV"), share}};
    if (!a.AreValid()) return;
    for (const PlaneMix& plane : planes)
        for (int32_t y = 0; y < int32_t(plane.out.Height()); ++y)
            for (int32_t x = 0; x < int32_t(plane.out.Width()); ++x) plane.out[y][x] = plane.Mixed(x, y);
}

/// Interpolates blocks by following their motion to both pictures, in whole pixels.
class Interpolator {
public:
    // The outputs stay empty until `SetOutput`, which must come before `Run`. `share_` is declared
    // ahead of both planes because members are initialised in order of declaration and the planes
    // copy it.
    explicit Interpolator(const Arguments& a)
        : forward_(PictureAt(a, "pMotionVectorForward")),
          backward_(PictureAt(a, "pMotionVectorBack")),
          still_(PictureAt(a, "pStaticGainMask")),
          usesStill_(uint32_t(a["useStatic"]) != 0),
          share_(a["interpolationCoefficient"]),
          blocks_{a["motionFieldWidthCoef"], a["motionFieldHeightCoef"]},
          luma_{PictureAt(a, "pPrev"), PictureAt(a, "pNext"), {}, share_},
          chroma_{PictureAt(a, "pPrevUV"), PictureAt(a, "pNextUV"), {}, share_} {
        // This reads memory before the caller gets to check `AreValid`, so an empty buffer has to
        // be handled here; it counts as no fallback.
        const std::span fallback = IntegersOf(a["fallbackScd"]);
        isHopeless_ = !fallback.empty() && fallback[0] != 0;
    }
    void SetOutput(const ByteRows& luma, const ByteRows& chroma) {
        luma_.out = luma;
        chroma_.out = chroma;
    }

    // `right` and `bottom` are limits, not sizes, and blocks at these edges are cut. The number of
    // block rows is rounded up: 10 lines make (10 + 3) / 4 = 3 rows, the last with two lines.
    void Run(int32_t left, int32_t top, int32_t right, int32_t bottom) const {
        if (right <= left || bottom <= top) return;
        const auto rows = uint32_t(bottom - top + kSide - 1) / kSide;
        ForEachBand(rows, uint32_t(right - left) * 64, [&](uint32_t begin, uint32_t end) {
            for (int32_t y = top + int32_t(begin) * kSide; y < std::min(top + int32_t(end) * kSide, bottom);
                 y += kSide)
                for (int32_t x = left; x < right; x += kSide)
                    WriteBlock({x, y, std::min(x + kSide, right), std::min(y + kSide, bottom)});
        });
    }

private:
    static constexpr int32_t kSide = 4;  ///< of a block
    static constexpr int32_t kAround = 2, kWindow = kSide + 2 * kAround;

    /// Offsets from a pixel to its position in the older and in the newer picture.
    struct Move {
        Vector older, newer;
    };
    /// `motion` leads from the older to the newer picture.
    Move MoveOf(const Vector& motion) const {
        const auto older = [&](int16_t part) { return int16_t(std::lround(-share_ * float(part) / kUnit)); };
        const auto whole = [](int16_t part) { return int16_t(std::lround(float(part) / kUnit)); };
        // Only the way to the older picture is scaled and rounded; the newer position adds the
        // whole motion to it. So the two positions are always exactly the rounded motion apart.
        // With a motion of 640, or 5 pixels, and a share of 0.5, the offsets are -3 and 2.
        // Rounding both halves separately would give -3 and 3, and the pictures would be compared
        // and mixed one pixel off.
        const Vector from{older(motion.x), older(motion.y)};
        return {from, {int16_t(from.x + whole(motion.x)), int16_t(from.y + whole(motion.y))}};
    }

    struct Area {
        int32_t left, top, right, bottom;
    };

    /// How much both pictures differ where the block and its surroundings are in them.
    uint32_t Judge(const Area& block, const Move& move, uint32_t limit) const {
        // The window reaches two pixels beyond the block on each side, 8 by 8 in all, since 4 by 4
        // pixels alone match by chance too easily. It keeps this size for blocks that are cut at
        // the edge. The caller discards results that reach `limit`.
        return DifferenceOf(
            luma_.older, luma_.newer, block.left - kAround + move.older.x, block.top - kAround + move.older.y,
            kWindow, {int16_t(move.newer.x - move.older.x), int16_t(move.newer.y - move.older.y)}, limit);
    }

    bool SeemsStill(const Area& block) const {
        // The mask may be coarser than the picture, with one scale for both directions: at 1920
        // and 960 pixels across, a block at 100 looks at column 50. One mask pixel, at the block's
        // upper left corner, decides. A mask wider than the picture gives a scale of 0 and is
        // ignored.
        const auto scale = int32_t(luma_.newer.Width() / std::max(still_.Width(), 1u));
        return usesStill_ && scale > 0 && still_.At(block.left / scale, block.top / scale) != 0;
    }

    // Picks the motion for one block and then the share of each picture. Staying in place is
    // judged first, and a vector must be strictly better to replace it, so flat areas, where
    // everything matches equally well, don't start to move.
    void WriteBlock(const Area& block) const {
        constexpr uint32_t kPixels = kWindow * kWindow, kMuch = 8;
        // Without usable vectors the nearer picture is repeated unmoved. `std::round` takes halves
        // away from zero, so a share of 0.5 shows the newer one.
        if (isHopeless_) return Write(block, {}, std::round(share_));
        Move best;
        uint32_t least = Judge(block, best, UINT32_MAX);
        if (!SeemsStill(block)) {
            // Find the block's vector by position, independently of the block sizes that the caller passes.
            const auto place = [](float part, int32_t size) {
                // `fmax` returns its other operand for a NaN, so a picture without width, where 0
                // is divided by 0, leads to 0 rather than to an undefined cast.
                return int32_t(std::fmin(std::fmax(part * float(size), 0), float(size)));
            };
            // The coefficient says which part of the field's width the picture covers. At 1, a
            // block at 960 of 1920 pixels falls on column 60 of 120.
            const int32_t column =
                place(float(block.left) / float(luma_.newer.Width()) * blocks_[0], forward_.Width());
            const int32_t row =
                place(float(block.top) / float(luma_.newer.Height()) * blocks_[1], forward_.Height());
            // Neighbouring vectors are tried too, as the border of a moving object seldom follows
            // the field's blocks. Nine places with two directions give 18 candidates. Forward
            // vectors are turned round because `MoveOf` expects motion from the older to the newer
            // picture.
            for (int32_t v = -1; v <= 1; ++v)
                for (int32_t u = -1; u <= 1; ++u)
                    for (const Vector& motion :
                         {forward_(column + u, row + v) * -1, backward_(column + u, row + v)}) {
                        const Move move = MoveOf(motion);
                        const uint32_t difference = Judge(block, move, least);
                        if (difference >= least) continue;
                        least = difference;
                        best = move;
                    }
        }
        // Content that only one picture has is taken from it; without a good match, from the nearer one.
        const bool isInOlder = IsInside(block, best.older), isInNewer = IsInside(block, best.newer);
        // If just one position is inside, the share becomes 1 for the newer or 0 for the older
        // picture. Otherwise a difference above 64 * 8 = 512 picks one picture, because mixing two
        // that don't match would show both as ghosts.
        Write(block, best,
              isInOlder != isInNewer    ? float(isInNewer)
              : least > kPixels * kMuch ? std::round(share_)
                                        : share_);
    }
    // Tests the block itself without the window around it. The newer picture's size serves for
    // both, so they must be equally large.
    bool IsInside(const Area& block, const Vector& by) const {
        return block.left + by.x >= 0 && block.right + by.x <= int32_t(luma_.newer.Width()) &&
               block.top + by.y >= 0 && block.bottom + by.y <= int32_t(luma_.newer.Height());
    }

    void Write(const Area& block, const Move& move, float share) const {
        WritePlane(luma_, block, move, share);
        // A chroma pair belongs to two pixels, so move by whole pairs.
        const auto half = [](const Vector& by) { return Vector{int16_t(by.x / 2 * 2), int16_t(by.y / 2)}; };
        // Chroma has half the lines but as many bytes in a line, since its two kinds take turns;
        // so only vertical positions are halved. The lower limit is rounded up to keep the last
        // chroma line of an odd height. An offset of (-3, 5) becomes (-2, 2).
        WritePlane(chroma_, {block.left, block.top / 2, block.right, (block.bottom + 1) / 2},
                   {half(move.older), half(move.newer)}, share);
    }
    static void WritePlane(const PlaneMix& plane, const Area& area, const Move& move, float share) {
        for (int32_t y = area.top; y < std::min(area.bottom, int32_t(plane.out.Height())); ++y)
            for (int32_t x = area.left; x < std::min(area.right, int32_t(plane.out.Width())); ++x) {
                const auto older = float(plane.older.At(x + move.older.x, y + move.older.y)),
                           newer = float(plane.newer.At(x + move.newer.x, y + move.newer.y));
                // `std::lerp` is exact at both ends, so a share of 0 or 1 copies one picture
                // unchanged.
                plane.out[y][x] = uint8_t(std::lerp(older, newer, share) + 0.5f);
            }
    }

    const BlockField<Vector> forward_, backward_;
    const ByteRows still_;
    const bool usesStill_;
    const float share_;
    const std::array<float, 2> blocks_;
    PlaneMix luma_, chroma_;
    bool isHopeless_ = false;
};

void InterpolateOlder(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    Interpolator interpolator(a);
    const int32_t lumaPitch = a["strideOutYInInt"], chromaPitch = a["strideOutUVInInt"],
                  height = a["heightOut"];
    const uint32_t words = a["widthOutInInt"];
    interpolator.SetOutput(MemoryAt(a, "pOutput", uint32_t(lumaPitch) * 4),
                           MemoryAt(a, "pOutputUV", uint32_t(chromaPitch) * 4));
    if (a.AreValid())
        interpolator.Run(int32_t(dispatch.offset[0]) * 4, int32_t(dispatch.offset[1]), int32_t(words) * 4,
                         height);
}

void InterpolateNewer(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    Interpolator interpolator(a);
    const uint32_t words = a["widthOutInInt"];
    const int32_t height = a["heightOut"];
    interpolator.SetOutput(PictureAt(a, "pOutput"), PictureAt(a, "pOutputUV"));
    if (a.AreValid()) interpolator.Run(0, 0, int32_t(words) * 4, height);
}

void CountLevels(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows frame = PictureAt(a, "frame");
    const std::span counts = IntegersOf(a["pOutHist"]);
    const uint32_t width = uint32_t(a["divX"]) * 4, height = a["divY"], across = a["wSize"];
    if (!a.AreValid() || counts.size() < size_t{kLevels} * across * across) return;
    for (uint32_t zone = 0; zone < across * across; ++zone)
        for (uint32_t y = 0; y < height; ++y) {
            // Zones are numbered row by row. With three across, zone 5 is in row 1 and column 2,
            // so it begins `height` lines down and 2 * `width` bytes to the right.
            const uint8_t* const row = frame[zone / across * height + y] + zone % across * width;
            // Adds to what the buffer holds and doesn't clear it; `CompareLevels` does that once
            // it has used the counts.
            for (uint32_t x = 0; x < width; ++x) ++counts[zone * kLevels + row[x]];
        }
}

/// Scene change detection: the median of the differences of nine zones, since moving objects only change some
/// of them. 1 for the first picture.
void CompareLevels(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const std::span counts = IntegersOf(a["pInOutCurrentHists"]),
                    before = IntegersOf(a["pInOutPreviousHistograms"]),
                    values = IntegersOf(a["pOutSceneChangeValues"]),
                    result = IntegersOf(a["pValueHistoryAndCounter"]);
    if (!a.AreValid() || counts.size() < kLevels * kZones || before.size() < kLevels * kZones ||
        values.empty() || result.size() < 2)
        return;
    std::array<float, kZones> differences{};
    for (uint32_t zone = 0; zone < kZones; ++zone) {
        int64_t difference = 0, all = 0;
        for (uint32_t i = zone * kLevels; i < (zone + 1) * kLevels; ++i) {
            difference += std::abs(int64_t{counts[i]} - before[i]);
            all += int64_t{counts[i]} + before[i];
        }
        // Ranges from 0 for equal histograms to 1 when no level occurs in both: 100 pixels that
        // all change their level give 200 / 200. Zones without any counts are taken as unchanged,
        // which also avoids dividing by 0.
        differences[zone] = all == 0 ? 0 : float(difference) / float(all);
    }
    std::ranges::nth_element(differences, differences.begin() + kZones / 2);
    // `result[1]` counts the pictures so far, and at 0 there is nothing to compare with. For a
    // median of 0.5 or more, at least five of the nine zones must have changed that much.
    const float value = result[1] == 0 ? 1 : differences[kZones / 2];
    // The buffers are seen as integers here, but `DecideFallback` reads its scene change value as
    // a float, so the bits are stored, not a converted number.
    values[0] = result[0] = std::bit_cast<int32_t>(value);
    ++result[1];
    // The current counts become the previous ones only after the comparison. Clearing them
    // afterwards lets the next count start from zero.
    std::ranges::copy(counts.first(kLevels * kZones), before.begin());
    std::ranges::fill(counts, 0);
}

// Binds kernels to their functions. Blur, still parts and the newer interpolation serve two
// kernels each, so a change to one of them affects both.
constexpr ComputeProgram kRatePrograms[] = {
    {KernelName::OlderShiftVectors, ShiftOlderVectors},
    {KernelName::OlderInterpolate, InterpolateOlder},
    {KernelName::OlderFindStillParts, FindStillParts},
    {KernelName::OlderMergeMasks, CopyMask},
    {KernelName::OlderBlur, BlurPicture},
    {KernelName::OlderCorrectVectors, CorrectOlderVectors},
    {KernelName::NewerBlur, BlurPicture},
    {KernelName::NewerFindStillParts, FindStillParts},
    {KernelName::NewerCorrectVectors, CorrectNewerVectors},
    {KernelName::NewerShiftVectors, ShiftNewerVectors},
    {KernelName::BlendPictures, BlendPictures},
    {KernelName::NewerInterpolate, InterpolateNewer},
    {KernelName::NewerInterpolateDifficult, InterpolateNewer},
    {KernelName::CompareZones, CompareLevels},
    {KernelName::CountZones, CountLevels},
};

}  // namespace

const std::span<const ComputeProgram> kFrameRateKernels = kRatePrograms;

}  // namespace sim
