#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

#include "simulator/gpu/programs/finer_motions.h"
#include "simulator/gpu/programs/histograms.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/vectors.h"
#include "simulator/gpu/shading/dispatch.h"

// Pictures between two others. Vectors of the conversion count 1/128 pixel: forward ones lead from a block of
// the newer picture to the older one, backward ones the other way.

namespace sim {
namespace {

constexpr int32_t kUnit = 128;  // of vectors, in a pixel

std::span<int32_t> IntegersOf(const Buffer& buffer) {
    return {reinterpret_cast<int32_t*>(buffer.memory.data()), buffer.memory.size() / sizeof(int32_t)};
}

/// By 1 4 6 4 1, across and down.
void BlurPicture(const Dispatch& dispatch) {
    constexpr std::array<int32_t, 5> kWeights{1, 4, 6, 4, 1};
    const Arguments a(dispatch);
    const int32_t words = a["widthInt"], height = a["height"], pitchIn = a["inputPitchInt"],
                  pitchOut = a["outputPitchInt"];
    const ByteRows in = MemoryAt(a, "pInput", uint32_t(pitchIn) * 4),
                   out = MemoryAt(a, "pOutput", uint32_t(pitchOut) * 4);
    if (!a.AreValid()) return;
    const int32_t width = std::min(4 * words, int32_t(std::min(in.Width(), out.Width())));
    const auto rowOf = [&](int32_t y) { return in[std::clamp(y, 0, height - 1)]; };
    ForEachBand(std::min(uint32_t(height), out.Height()), uint32_t(width), [&](uint32_t begin, uint32_t end) {
        std::vector<int32_t> sums(size_t(width) + 4);
        for (auto y = int32_t(begin); y < int32_t(end); ++y) {
            for (int32_t x = 0; x < width; ++x) {
                int32_t sum = 0;
                for (int32_t k = 0; k < 5; ++k) sum += kWeights[size_t(k)] * rowOf(y + k - 2)[x];
                sums[size_t(x) + 2] = sum;
            }
            sums[0] = sums[1] = sums[2];
            sums[size_t(width) + 2] = sums[size_t(width) + 3] = sums[size_t(width) + 1];
            for (int32_t x = 0; x < width; ++x) {
                int32_t sum = 128;
                for (int32_t k = 0; k < 5; ++k) sum += kWeights[size_t(k)] * sums[size_t(x + k)];
                out[y][x] = uint8_t(sum / 256);
            }
        }
    });
}

/// White where a picture stood still for four frames.
void FindStillParts(const Dispatch& dispatch) {
    constexpr int kNoise = 3;
    constexpr uint8_t kFrames = 4;
    const Arguments a(dispatch);
    const ByteRows before = PictureAt(a, "pPrev"), now = PictureAt(a, "pNext");
    const ByteRows history = MemoryAt(a, a.Has("pStaticMaskHist") ? "pStaticMaskHist" : "pStaticMaskHistory",
                                      a["pitchInBytes"]),
                   gain = MemoryAt(a, "pStaticMaskGain", a["pitchGainInBytes"]);
    if (!a.AreValid()) return;
    const uint32_t width = std::min({before.Width(), history.Width(), gain.Width()});
    for (int32_t y = 0; y < int32_t(std::min({before.Height(), history.Height(), gain.Height()})); ++y)
        for (uint32_t x = 0; x < width; ++x) {
            uint8_t& frames = history[y][x];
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
    const auto width = size_t(std::min(4 * words, int32_t(std::min(in.Width(), out.Width()))));
    for (int32_t y = 0; y < std::min(height, int32_t(std::min(in.Height(), out.Height()))); ++y)
        std::memcpy(out[y], in[y], width);
}

struct FieldPair {
    BlockField<Vector> from, to;
};

void ShiftVectors(const FieldPair& pair, float factor) {
    for (int32_t y = 0; y < std::min(pair.from.Height(), pair.to.Height()); ++y)
        for (int32_t x = 0; x < std::min(pair.from.Width(), pair.to.Width()); ++x) {
            const Vector vector = pair.from(x, y);
            const auto scaled = [&](int16_t part) {
                return int16_t(std::clamp(float(part) * factor, -32767.0f, 32767.0f));
            };
            pair.to(x, y) = {scaled(vector.x), scaled(vector.y)};
        }
}

/// Whether the motion between two pictures explains them, for those who mix them otherwise. Pictures are
/// shown one pair later, so the answer is that for the pair before.
void DecideFallback(const BlockField<uint32_t>& info, const Buffer& sceneChange, int32_t strength,
                    const Buffer& statistics, const Buffer& result) {
    constexpr uint32_t kPixels = 64, kMuch = 24;  // in a block of a field, and steps for each
    const std::span last = IntegersOf(statistics), out = IntegersOf(result);
    if (last.empty() || out.empty()) return;
    float change = 0;
    if (sceneChange.memory.size() >= sizeof(change))
        std::memcpy(&change, sceneChange.memory.data(), sizeof(change));
    int32_t bad = 0;
    for (int32_t y = 0; y < info.Height(); ++y)
        for (int32_t x = 0; x < info.Width(); ++x) bad += info(x, y) > kPixels * kMuch;
    // Who wants more of it gets it where less of the picture can be followed.
    const bool isHopeless = bad * 100 > info.Width() * info.Height() * (25 + strength / 2);
    out[0] = last[0];
    last[0] = change >= 0.5f || isHopeless;
}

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

/// One plane of two pictures and the one between them.
struct PlaneMix {
    ByteRows older, newer, out;
    float share;  ///< of the newer one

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

/// Follows the motion to both pictures.
class Interpolator {
public:
    explicit Interpolator(const Arguments& a)
        : forward_(PictureAt(a, "pMotionVectorForward")),
          backward_(PictureAt(a, "pMotionVectorBack")),
          still_(PictureAt(a, "pStaticGainMask")),
          usesStill_(uint32_t(a["useStatic"]) != 0),
          share_(a["interpolationCoefficient"]),
          blocks_{a["motionFieldWidthCoef"], a["motionFieldHeightCoef"]},
          luma_{PictureAt(a, "pPrev"), PictureAt(a, "pNext"), {}, share_},
          chroma_{PictureAt(a, "pPrevUV"), PictureAt(a, "pNextUV"), {}, share_} {
        const std::span fallback = IntegersOf(a["fallbackScd"]);
        isHopeless_ = !fallback.empty() && fallback[0] != 0;
    }
    void SetOutput(const ByteRows& luma, const ByteRows& chroma) {
        luma_.out = luma;
        chroma_.out = chroma;
    }

    void Run(int32_t left, int32_t top, int32_t right, int32_t bottom) {
        if (right <= left || bottom <= top) return;
        const int32_t columns = (right - left + kSide - 1) / kSide, rows = (bottom - top + kSide - 1) / kSide;
        std::vector<Found> found(size_t(columns) * size_t(rows));
        const auto forBlocks = [&](int32_t step, const auto& run) {
            ForEachBand(uint32_t(rows) * 4, uint32_t(right - left) * 64, [&](uint32_t begin, uint32_t end) {
                for (int32_t row = int32_t(begin + 3) / 4; row < int32_t(end + 3) / 4 && row < rows; ++row)
                    for (int32_t column = 0; column < columns && row % step == 0; ++column) {
                        const int32_t x = left + column * kSide, y = top + row * kSide;
                        run(Area{x, y, std::min(x + kSide, right), std::min(y + kSide, bottom)},
                            found[size_t(row) * size_t(columns) + size_t(column)]);
                    }
            });
        };
        const auto write = [&](const Area& area, const Found& block) { WriteBlock(area, block); };
        if (!isHopeless_) {
            forBlocks(1, [&](const Area& area, Found& block) { block = Find(area); });
            for (const Found& block : found) motions_.Add(block.motion, block.slopes);
            motions_.Learn();
        }
        constexpr int32_t kSome = 6;
        forBlocks(kSome, write);
        weights_ = WeightsFor(FindKept({left, top, right, bottom}, kSome * kSide));
        forBlocks(1, write);
    }

private:
    static constexpr int32_t kSide = 4;  ///< of a block
    static constexpr int32_t kAround = 2, kWindow = kSide + 2 * kAround;
    static constexpr uint32_t kPixels = kWindow * kWindow;

    struct Move {
        Vector older, newer;  ///< from a pixel to where it was and will be, in 1/128 pixel
    };

    /// Leads from the older picture to the newer one.
    Move MoveOf(const Vector& motion) const {
        const auto part = [](int16_t whole, float share) {
            return int16_t(std::lround(float(whole) * share));
        };
        return {{part(motion.x, -share_), part(motion.y, -share_)},
                {part(motion.x, 1 - share_), part(motion.y, 1 - share_)}};
    }

    struct Area {
        int32_t left, top, right, bottom;
    };

    /// A move along one axis, to half a pixel, and the pixels of a window that both pictures show.
    struct Shift {
        int32_t older, newer, half;
        int32_t begin, end;
    };
    static Shift ShiftOf(int32_t place, int32_t toOlder, int32_t toNewer, uint32_t size) {
        const int32_t older = (toOlder + kUnit / 2) >> 7;
        const int32_t halves = 2 * older + ((toNewer - toOlder + kUnit / 4) >> 6);
        const int32_t newer = halves >> 1, half = halves & 1;
        return {older, newer, half, std::max(place - kAround, -std::min(older, newer)),
                std::min(place - kAround + kWindow, int32_t(size) - std::max(older, newer + half))};
    }

    /// How different the two pictures are where a block and its surroundings were and will be.
    uint32_t Judge(int32_t x, int32_t y, const Move& move, uint32_t limit) const {
        constexpr uint32_t kUnknown = 4;  // for each pixel of what leaves the picture, or enters it
        const auto& [older, newer, out, share] = luma_;
        const Shift across = ShiftOf(x, move.older.x, move.newer.x, std::min(older.Width(), newer.Width())),
                    down = ShiftOf(y, move.older.y, move.newer.y, std::min(older.Height(), newer.Height()));
        const int32_t width = across.end - across.begin, height = down.end - down.begin;
        if (width <= 0 || height <= 0) return kUnknown * kPixels;
        uint32_t sum = 0;
        for (int32_t v = down.begin; v < down.end && sum < limit; ++v) {
            const uint8_t* const a = older[v + down.older] + across.begin + across.older;
            const uint8_t* const b = newer[v + down.newer] + across.begin + across.newer;
            const uint8_t* const below = newer[v + down.newer + down.half] + across.begin + across.newer;
            for (int32_t u = 0, right = across.half; u < width; ++u, ++right)
                sum += uint32_t(std::abs(a[u] - (b[u] + b[right] + below[u] + below[right] + 2) / 4));
        }
        return sum * kPixels / uint32_t(width * height);
    }

    bool SeemsStill(int32_t x, int32_t y) const {
        const auto scale = int32_t(luma_.newer.Width() / std::max(still_.Width(), 1u));
        return usesStill_ && scale > 0 && still_.At(x / scale, y / scale) != 0;
    }

    /// Ways that a block may have gone. The first one is the best.
    struct Ways {
        std::array<Vector, 19> motions{};
        size_t count = 1;
        uint32_t least = 0;  ///< difference
    };
    Ways FindWays(int32_t left, int32_t top) const {
        constexpr uint32_t kNothing = 16;
        // Standing still has to fit best like any other way: slow and smooth things look much like it.
        Ways ways;
        ways.least = Judge(left, top, {}, UINT32_MAX);
        if (ways.least <= kNothing && SeemsStill(left, top)) return ways;
        // Whatever the caller says of the blocks, they are those of the field.
        const auto place = [](float part, int32_t size) {
            return int32_t(std::fmin(std::fmax(part * float(size), 0), float(size)));
        };
        const int32_t column = place(float(left) / float(luma_.newer.Width()) * blocks_[0], forward_.Width());
        const int32_t row = place(float(top) / float(luma_.newer.Height()) * blocks_[1], forward_.Height());
        auto& [motions, count, least] = ways;
        for (int32_t v = -1; v <= 1; ++v)
            for (int32_t u = -1; u <= 1; ++u)
                for (const bool isForward : {true, false}) {
                    const Vector vector = (isForward ? forward_ : backward_)(column + u, row + v);
                    const Vector motion = isForward ? vector * -1 : vector;
                    const auto end = motions.begin() + count;
                    if (std::find(motions.begin(), end, motion) != end) continue;
                    motions[count++] = motion;
                    const uint32_t difference = Judge(left, top, MoveOf(motion), least);
                    if (difference >= least) continue;
                    least = difference;
                    std::swap(motions[0], motions[count - 1]);
                }
        return ways;
    }

    struct Found {
        Vector motion{};
        uint32_t least = 0;
        Slopes slopes{};
    };

    Found Find(const Area& area) const {
        const Ways ways = FindWays(area.left, area.top);
        return {ways.motions[0], ways.least, MeasureSlopes(area.left, area.top, MoveOf(ways.motions[0]))};
    }

    Slopes MeasureSlopes(int32_t x, int32_t y, const Move& move) const {
        const auto& [older, newer, out, share] = luma_;
        const Shift across = ShiftOf(x, move.older.x, move.newer.x, std::min(older.Width(), newer.Width())),
                    down = ShiftOf(y, move.older.y, move.newer.y, std::min(older.Height(), newer.Height()));
        Slopes slopes;
        for (int32_t v = down.begin + 1; v < down.end - 1; ++v)
            for (int32_t u = across.begin + 1; u < across.end - 1; ++u) {
                const auto was = [&](int32_t right, int32_t below) {
                    return 4 * older[v + down.older + below][u + across.older + right];
                };
                const auto is = [&](int32_t right, int32_t below) {
                    const uint8_t *const a = newer[v + down.newer + below] + u + across.newer + right,
                                         *const b = newer[v + down.newer + down.half + below] + u +
                                                    across.newer + right;
                    return a[0] + a[across.half] + b[0] + b[across.half];
                };
                const auto right = float(was(1, 0) - was(-1, 0) + is(1, 0) - is(-1, 0)) / 16,
                           below = float(was(0, 1) - was(0, -1) + is(0, 1) - is(0, -1)) / 16,
                           difference = float(was(0, 0) - is(0, 0)) / 4;
                slopes.Add(
                    {right * right, right * below, below * below, right * difference, below * difference});
            }
        return slopes;
    }

    void WriteBlock(const Area& area, const Found& block) const {
        constexpr uint32_t kSome = 10, kMuch = 20;
        const auto [left, top, right, bottom] = area;
        if (isHopeless_) return Write(area, {}, std::round(share_));
        const Move best = MoveOf(motions_.Refine(block.motion, block.slopes));
        const uint32_t least = block.least;
        // What only one picture shows comes from it, or from the nearer one.
        const bool isInOlder = IsInside(left, top, best.older), isInNewer = IsInside(left, top, best.newer);
        if (isInOlder != isInNewer) {
            Write(area, best, isInNewer ? 1 : 0);
        } else if (least > kPixels * kSome && IsInside(left, top, best, kAround)) {
            const Ways ways = FindWays(left, top);
            WritePixels(area, std::span(ways.motions).first(ways.count));
        } else {
            Write(area, best, least > kPixels * kMuch ? std::round(share_) : share_);
        }
    }

    /// Where no motion suits a whole block, each pixel follows one that suits it. The first is the block's.
    void WritePixels(const Area& area, std::span<const Vector> motions) const {
        constexpr uint32_t kClearly = 90;  // other motions have to be better by ten for each pixel
        std::array<uint32_t, kSide * kSide> least, ways{};
        least.fill(UINT32_MAX);
        for (uint32_t way = 0; way < motions.size(); ++way) {
            const Move move = MoveOf(motions[way]);
            if (!IsInside(area.left, area.top, move, kAround)) continue;
            const Window differences = Compare(area.left, area.top, move);
            for (uint32_t i = 0; i < kSide * kSide; ++i) {
                uint32_t sum = way == 0 ? 0 : kClearly;
                for (uint32_t v = 0; v < 3; ++v)
                    for (uint32_t u = 0; u < 3; ++u)
                        sum += differences[(i / kSide + v + 1) * kWindow + i % kSide + u + 1];
                if (sum >= least[i]) continue;
                least[i] = sum;
                ways[i] = way;
            }
        }
        for (uint32_t way = 0; way < motions.size(); ++way) {
            uint32_t pixels = 0;
            for (uint32_t i = 0; i < kSide * kSide; ++i) pixels |= uint32_t(ways[i] == way) << i;
            if (pixels != 0) Write(area, MoveOf(motions[way]), share_, pixels);
        }
    }

    using Window = std::array<uint8_t, kPixels>;
    /// The differences that `Judge` adds up.
    Window Compare(int32_t x, int32_t y, const Move& move) const {
        const auto& [older, newer, out, share] = luma_;
        const Shift across = ShiftOf(x, move.older.x, move.newer.x, 0),
                    down = ShiftOf(y, move.older.y, move.newer.y, 0);
        Window differences;
        for (int32_t i = 0; i < int32_t(kPixels); ++i) {
            const int32_t u = x - kAround + i % kWindow, v = y - kAround + i / kWindow;
            const auto at = [&](int32_t right, int32_t below) {
                return newer.At(u + across.newer + right, v + down.newer + below);
            };
            const int value =
                (at(0, 0) + at(across.half, 0) + at(0, down.half) + at(across.half, down.half) + 2) / 4;
            differences[size_t(i)] = uint8_t(std::abs(older.At(u + across.older, v + down.older) - value));
        }
        return differences;
    }

    /// Whether a block from `by` away, and so much around it, is part of the picture, but for half a pixel.
    bool IsInside(int32_t left, int32_t top, const Vector& by, int32_t around = 0) const {
        const auto isWithin = [around](int32_t begin, uint32_t size) {
            return begin - around * kUnit >= -kUnit / 2 &&
                   begin + (kSide + around) * kUnit <= int32_t(size) * kUnit + kUnit / 2;
        };
        return isWithin(left * kUnit + by.x, luma_.newer.Width()) &&
               isWithin(top * kUnit + by.y, luma_.newer.Height());
    }

    bool IsInside(int32_t left, int32_t top, const Move& move, int32_t around) const {
        return IsInside(left, top, move.older, around) && IsInside(left, top, move.newer, around);
    }

    void Write(const Area& area, const Move& move, float share, uint32_t pixels = UINT32_MAX) const {
        WritePlane(luma_, area, 1, move, share, pixels);
        WritePlane(chroma_, {area.left, area.top / 2, area.right, (area.bottom + 1) / 2}, 2, move, share,
                   pixels);
    }

    /// `pixels` has a bit for each one of the luma block.
    void WritePlane(const PlaneMix& plane, const Area& area, int32_t parts, const Move& move, float share,
                    uint32_t pixels) const {
        const int32_t left = area.left, top = area.top;
        const int32_t right = std::min(area.right, int32_t(plane.out.Width())),
                      bottom = std::min(area.bottom, int32_t(plane.out.Height()));
        Samples older, newer;
        const auto moved = [&](const Vector& vector) { return parts == 1 ? vector : vector / 2; };
        const int32_t rows = bottom - top;
        if (share != 1) Take(older, plane.older, left, top, rows, parts, moved(move.older));
        if (share != 0) Take(newer, plane.newer, left, top, rows, parts, moved(move.newer));
        for (int32_t y = top; y < bottom; ++y)
            for (int32_t x = left; x < right; ++x) {
                const auto place = size_t((y - top) * kSide + x - left);
                const uint32_t pixel =
                    parts == 1 ? uint32_t(place) : uint32_t((y - top) * 2 * kSide + ((x - left) & 2));
                if ((pixels >> pixel & 1) == 0) continue;
                const float value = share == 1   ? newer[place]
                                    : share == 0 ? older[place]
                                                 : std::lerp(older[place], newer[place], share);
                plane.out[y][x] = uint8_t(std::clamp(value + 0.5f, 0.0f, 255.0f));
            }
    }

    using Samples = std::array<float, kSide * kSide>;

    /// A block's pixels from `by` away. Chroma has two parts in turn.
    void Take(Samples& samples, const ByteRows& from, int32_t left, int32_t top, int32_t rows, int32_t parts,
              const Vector& by) const {
        constexpr int32_t kBefore = kTaps / 2 - 1, kMostParts = 2;
        const int32_t right = by.x & (kUnit - 1), below = by.y & (kUnit - 1);
        const int32_t x0 = left + (by.x >> 7) * parts - kBefore * parts, y0 = top + (by.y >> 7) - kBefore,
                      width = kSide + (kTaps - 1) * parts, last = int32_t(from.Width()) - parts;
        const auto mix = [](const Weights& weights, float* to, const auto* source, int32_t step) {
            std::array<float, kSide> sums{};
            for (int32_t i = 0; i < kTaps; ++i)
                for (int32_t x = 0; x < kSide; ++x)
                    sums[size_t(x)] += weights[size_t(i)] * float(source[x + i * step]);
            std::ranges::copy(sums, to);
        };
        // Where a place lies in a line, the others around it aren't needed.
        const int32_t begin = below == 0 ? kBefore : 0, end = rows + (below == 0 ? kBefore : kTaps - 1);
        std::array<float, (kSide + kTaps - 1) * kSide> lines;
        for (int32_t y = begin; y < end; ++y) {
            const uint8_t* row = from[y0 + y];
            std::array<uint8_t, kSide + (kTaps - 1) * kMostParts> edge;
            if (x0 >= 0 && x0 + width <= int32_t(from.Width())) {
                row += x0;
            } else {
                // Beyond an edge its last pixel goes on, with both parts of its colour.
                for (int32_t i = 0; i < width; ++i) {
                    const int32_t x = x0 + i, part = x & (parts - 1);
                    edge[size_t(i)] = row[x < 0 ? part : x > last ? last + part : x];
                }
                row = edge.data();
            }
            float* const line = &lines[size_t(y * kSide)];
            if (right == 0)
                std::copy_n(row + kBefore * parts, kSide, line);
            else
                mix(weights_[size_t(right)], line, row, parts);
        }
        for (int32_t y = 0; y < rows; ++y) {
            float* const to = &samples[size_t(y * kSide)];
            if (below == 0)
                std::copy_n(&lines[size_t((y + kBefore) * kSide)], kSide, to);
            else
                mix(weights_[size_t(below)], to, &lines[size_t(y * kSide)], kSide);
        }
    }

    static constexpr int32_t kTaps = 8;
    using Weights = std::array<float, kTaps>;

    using Table = std::array<Weights, kUnit>;  ///< for the places between two pixels

    /// Of a sinc with four lobes. Its window takes fine detail: all of it, or as little as its power says.
    static Table MakeWeights(float power) {
        constexpr float kPi = 3.14159265f, kLobes = 4;
        Table made{};
        made[0][kTaps / 2 - 1] = 1;
        for (size_t i = 1; i < kUnit; ++i) {
            float sum = 0;
            for (size_t tap = 0; tap < kTaps; ++tap) {
                const float t = kPi * (float(tap) + 1 - kLobes - float(i) / kUnit);
                made[i][tap] = std::sin(t) / t * std::pow(std::sin(t / kLobes) / (t / kLobes), power);
                sum += made[i][tap];
            }
            for (float& weight : made[i]) weight /= sum;
        }
        return made;
    }

    /// Pictures that lose more than others need less of a window.
    static Table WeightsFor(float kept) {
        // How much detail is there without a window, and how that falls with its power.
        constexpr float kMost = 1.125f, kFall = 0.337f, kRise = 0.174f;
        const float wanted = std::clamp(1 / kept, 0.97f, 1.07f);
        return MakeWeights((kFall - std::sqrt(kFall * kFall - 4 * kRise * (kMost - wanted))) / (2 * kRise));
    }

    /// How much of both pictures' fine detail is kept between them, by some rows of blocks. It would come and
    /// go with every other picture.
    float FindKept(const Area& area, int32_t step) const {
        const auto width = int32_t(std::min({luma_.older.Width(), luma_.newer.Width(), luma_.out.Width()}));
        const auto detailOf = [&](const ByteRows& picture) {
            int64_t sum = 0;
            for (int32_t row = area.top; row + kSide <= area.bottom; row += step)
                for (int32_t y = row + 1; y < row + kSide - 1; ++y) {
                    const uint8_t *const above = picture[y - 1], *const own = picture[y],
                                         *const below = picture[y + 1];
                    for (int32_t x = area.left + 1; x < std::min(area.right, width) - 1; ++x)
                        sum += std::abs(4 * own[x] - own[x - 1] - own[x + 1] - above[x] - below[x]);
                }
            return float(sum);
        };
        const float both = std::lerp(detailOf(luma_.older), detailOf(luma_.newer), share_);
        return both > 0 ? detailOf(luma_.out) / both : 1;
    }

    const BlockField<Vector> forward_, backward_;
    const ByteRows still_;
    const bool usesStill_;
    const float share_;
    const std::array<float, 2> blocks_;
    PlaneMix luma_, chroma_;
    bool isHopeless_ = false;
    FinerMotions motions_{kUnit};
    Table weights_ = MakeWeights(0.5f);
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
            const uint8_t* const row = frame[zone / across * height + y] + zone % across * width;
            for (uint32_t x = 0; x < width; ++x) ++counts[zone * kLevels + row[x]];
        }
}

/// The middle one of the zones' differences, as parts move and a cut changes all. 1 for the first picture.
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
        differences[zone] = all == 0 ? 0 : float(difference) / float(all);
    }
    std::ranges::nth_element(differences, differences.begin() + kZones / 2);
    const float value = result[1] == 0 ? 1 : differences[kZones / 2];
    values[0] = result[0] = std::bit_cast<int32_t>(value);
    ++result[1];
    std::ranges::copy(counts.first(kLevels * kZones), before.begin());
    std::ranges::fill(counts, 0);
}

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
