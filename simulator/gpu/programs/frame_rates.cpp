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
    // The stronger, the fewer blocks are enough.
    const bool isHopeless = bad * 100 > info.Width() * info.Height() * (75 - strength / 2);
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

    void Run(int32_t left, int32_t top, int32_t right, int32_t bottom) const {
        constexpr int32_t kSide = 4;
        if (right <= left || bottom <= top) return;
        const auto rows = uint32_t((bottom - top + kSide - 1) / kSide);
        ForEachBand(rows * 4, uint32_t(right - left) * 64, [&](uint32_t begin, uint32_t end) {
            for (uint32_t row = (begin + 3) / 4; row < (end + 3) / 4 && row < rows; ++row)
                for (int32_t x = left; x < right; x += kSide) {
                    const int32_t y = top + int32_t(row) * kSide;
                    WriteBlock(x, y, std::min(x + kSide, right), std::min(y + kSide, bottom));
                }
        });
    }

private:
    struct Move {
        Vector older, newer;  ///< from a pixel to where it was and will be
    };

    /// Leads from the older picture to the newer one, in 1/128 pixel.
    Move MoveOf(const Vector& motion) const {
        const auto pixels = [&](int16_t part, float share) {
            return int16_t(std::lround(float(part) * share / kUnit));
        };
        return {{pixels(motion.x, -share_), pixels(motion.y, -share_)},
                {pixels(motion.x, 1 - share_), pixels(motion.y, 1 - share_)}};
    }

    uint32_t Judge(int32_t x, int32_t y, const Move& move, uint32_t limit) const {
        constexpr int32_t kAround = 2, kSize = 8;
        uint32_t sum = 0;
        for (int32_t v = y - kAround; v < y - kAround + kSize && sum < limit; ++v) {
            const int32_t first = x - kAround;
            const bool isInside =
                first + std::min(move.older.x, move.newer.x) >= 0 &&
                first + kSize + std::max(move.older.x, move.newer.x) <= int32_t(luma_.older.Width());
            if (isInside) {
                const uint8_t* const a = luma_.older[v + move.older.y] + first + move.older.x;
                const uint8_t* const b = luma_.newer[v + move.newer.y] + first + move.newer.x;
                for (int32_t u = 0; u < kSize; ++u) sum += uint32_t(std::abs(a[u] - b[u]));
            } else {
                for (int32_t u = first; u < first + kSize; ++u)
                    sum += uint32_t(std::abs(luma_.older.At(u + move.older.x, v + move.older.y) -
                                             luma_.newer.At(u + move.newer.x, v + move.newer.y)));
            }
        }
        return sum;
    }

    void WriteBlock(int32_t left, int32_t top, int32_t right, int32_t bottom) const {
        constexpr uint32_t kPixels = 64, kMuch = 20;
        Move best{};
        uint32_t least = UINT32_MAX;
        const auto scale = int32_t(luma_.newer.Width() / std::max(still_.Width(), 1u));
        const bool isStill = usesStill_ && scale > 0 && still_.At(left / scale, top / scale) != 0;
        if (!isStill && !isHopeless_) {
            const auto column =
                int32_t(float(left) / float(luma_.newer.Width()) * blocks_[0] * float(forward_.Width()));
            const auto row =
                int32_t(float(top) / float(luma_.newer.Height()) * blocks_[1] * float(forward_.Height()));
            for (int32_t v = -1; v <= 1; ++v)
                for (int32_t u = -1; u <= 1; ++u)
                    for (const bool isForward : {true, false}) {
                        const Vector vector = (isForward ? forward_ : backward_)(column + u, row + v);
                        const Move move = MoveOf(isForward ? vector * -1 : vector);
                        const uint32_t difference = Judge(left, top, move, least);
                        if (difference >= least) continue;
                        least = difference;
                        best = move;
                    }
        }
        // What only one picture shows comes from the nearer one.
        const bool isOneSided = isHopeless_ || (!isStill && least > kPixels * kMuch);
        Write(luma_, left, top, right, bottom, 1, best, isOneSided);
        Write(chroma_, left, top / 2, right, (bottom + 1) / 2, 2, best, isOneSided);
    }

    void Write(const PlaneMix& plane, int32_t left, int32_t top, int32_t right, int32_t bottom, int32_t parts,
               const Move& move, bool isOneSided) const {
        const auto halved = [&](const Vector& vector) {
            // Chroma has half as many rows, and as many bytes in each.
            return parts == 1 ? vector : Vector{int16_t(vector.x / 2 * 2), int16_t(vector.y / 2)};
        };
        const Vector older = halved(move.older), newer = halved(move.newer);
        const float share = isOneSided ? (share_ < 0.5f ? 0.0f : 1.0f) : share_;
        // Beyond an edge its last pixel goes on, with both parts of its colour.
        const auto at = [&](const ByteRows& rows, int32_t x, int32_t y) {
            const int32_t last = int32_t(rows.Width()) - parts, part = x & (parts - 1);
            return float(rows.At(x < 0 ? part : x > last ? last + part : x, y));
        };
        for (int32_t y = top; y < std::min(bottom, int32_t(plane.out.Height())); ++y)
            for (int32_t x = left; x < std::min(right, int32_t(plane.out.Width())); ++x) {
                const float a = at(plane.older, x + older.x, y + older.y),
                            b = at(plane.newer, x + newer.x, y + newer.y);
                plane.out[y][x] = uint8_t(a + share * (b - a) + 0.5f);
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
    {17, ShiftOlderVectors},   {18, InterpolateOlder},    {19, FindStillParts}, {20, CopyMask},
    {21, BlurPicture},         {22, CorrectOlderVectors}, {41, BlurPicture},    {42, FindStillParts},
    {43, CorrectNewerVectors}, {44, ShiftNewerVectors},   {45, BlendPictures},  {46, InterpolateNewer},
    {47, InterpolateNewer},    {48, CompareLevels},       {49, CountLevels},
};

}  // namespace

const std::span<const ComputeProgram> kFrameRateKernels = kRatePrograms;

}  // namespace sim
