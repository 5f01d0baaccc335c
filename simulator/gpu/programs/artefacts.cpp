/*
 * Reduces ringing, blocking and banding in luma, with one group of compute kernels and another of
 * pixel programs, listed in two tables at the end. The kernels measure blocks of 4x4 pixels into
 * maps of floats and a small picture of means, turn the maps into filter strengths and contour
 * steps, smooth the small picture, and finally pull the pixels of the full picture towards it. The
 * pixel programs halve and smooth the picture, measure steps at the borders of 8x8 blocks, and
 * join the results. Stages pass results on only through bound buffers and textures, so a stage
 * must run after those whose output it reads.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "programs/code_words.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/contours.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Programs that reduce compression artefacts: ringing around edges, blocking and banding.

namespace sim {
namespace artefacts {
namespace {

constexpr int kEdge = 40;           // least luma difference in a block that causes ringing
constexpr int kSimilar = 16;        // most difference between blocks of the same area
constexpr float kSmallestStep = 3;  // least step that counts as banding

/// A map of floats in memory.
class Map {
public:
    Map(const Buffer& buffer, int32_t pitch) : buffer_(buffer), pitch_(pitch) {}

    // Reads outside the memory give 0 instead of failing, so a map that is too small acts like one
    // without ringing or contours. Copying bytes avoids any demand on the memory's alignment.
    float Get(int64_t x, int64_t y) const {
        float value = 0;
        if (const size_t place = PlaceOf(x, y); place + sizeof(value) <= buffer_.memory.size())
            std::memcpy(&value, &buffer_.memory[place], sizeof(value));
        return value;
    }
    // Const although it writes, as the memory belongs to the buffer and not to the map. Values
    // outside the memory are dropped.
    void Set(int64_t x, int64_t y, float value) const {
        if (const size_t place = PlaceOf(x, y); place + sizeof(value) <= buffer_.memory.size())
            std::memcpy(&buffer_.memory[place], &value, sizeof(value));
    }

private:
    // The pitch counts floats, not bytes: with pitch 100, column 3 of row 2 is element 203 at byte
    // 812. Negative places become element 0, but a column beyond the pitch lands in the next row,
    // so callers must limit their columns.
    size_t PlaceOf(int64_t x, int64_t y) const {
        return size_t(std::max<int64_t>(pitch_ * y + x, 0)) * sizeof(float);
    }

    const Buffer buffer_;
    const int64_t pitch_;
};

constexpr int64_t kBlock = 4;

/// Measurements of a block's luma.
struct BlockFacts {
    int range = 0;       // highest minus lowest pixel
    int wideRange = 0;   // including the next pixels, as steps may be between blocks
    float meanStep = 0;  // mean difference of neighbours
    int mean = 0;
};

// Also called for the neighbours of blocks at the picture's border, so coordinates may be negative
// or too large. That's why pixels are read with `At` and not through row pointers.
BlockFacts LookAtBlock(const ByteRows& source, int64_t x, int64_t y) {
    constexpr int kPixels = kBlock * kBlock;
    int least = 255, most = 0, wideLeast = 255, wideMost = 0, sum = 0, steps = 0;
    for (int64_t row = kBlock * y; row < kBlock * (y + 1); ++row)
        for (int64_t column = kBlock * x; column < kBlock * (x + 1); ++column) {
            const int value = source.At(column, row);
            const int right = source.At(column + 1, row), below = source.At(column, row + 1);
            least = std::min(least, value);
            most = std::max(most, value);
            wideLeast = std::min({wideLeast, value, right, below});
            wideMost = std::max({wideMost, value, right, below});
            sum += value;
            // Two differences for each of 16 pixels, hence the division by 32 below. Vertical
            // stripes that alternate between 10 and 20 give 16 steps of 10 to the right and none
            // downwards: a mean step of 5.
            steps += std::abs(value - right) + std::abs(value - below);
        }
    // Adding half the divisor rounds the mean to the nearest integer: a sum of 2040 is 127.5 and
    // gives 128.
    return {most - least, wideMost - wideLeast, float(steps) / (2 * kPixels), (sum + kPixels / 2) / kPixels};
}

/// Finds blocks with ringing: those next to an edge. Each work item examines a block.
class DetectRinging {
public:
    // The pitch of the small picture is doubled, as each block takes two bytes there.
    explicit DetectRinging(const Arguments& a)
        : source_(a["inputImage"]),
          ranges_(a["pFCMap"], a["mapPitch"]),
          steps_(a["pMNRMap"], a["mapPitch"]),
          quarter_(a["pQuater"], 2 * uint32_t(int32_t(a["outputPitchY"]))) {}

    void operator()(const Span& span) const {
        if (!quarter_.Has(span.y) || !source_.Has(kBlock * span.y)) return;
        // Rounds up, so that a partial block at the right border is measured too: 1921 pixels make
        // 481 blocks. Work items beyond it do nothing.
        const auto last = std::min(span.x + span.count, uint32_t((source_.Width() + kBlock - 1) / kBlock));
        for (uint32_t x = span.x; x < last; ++x) {
            // The range map gets the wide range, but capped at `kEdge` if only the neighbouring
            // pixels exceed it: range 10 and wide range 90 store 40, while range 60 stores 60.
            // `BlurMaps` can thus still tell a block with an edge from one beside it.
            const BlockFacts facts = LookAtBlock(source_, x, span.y);
            // Blocks that contain the edge itself don't count.
            bool rings = false;
            // Visits the 3x3 blocks around this one and stops at the first with an edge. The block
            // itself is `i` = 4, which can't match, as the loop only runs if its own range is at
            // most `kEdge`.
            for (int64_t i = 0; i < 9 && !rings && facts.range <= kEdge; ++i)
                rings =
                    LookAtBlock(source_, int64_t{x} + i % 3 - 1, int64_t{span.y} + i / 3 - 1).range > kEdge;
            // An edge next to the block doesn't belong to it.
            ranges_.Set(x, span.y, float(std::max(facts.range, std::min(facts.wideRange, kEdge))));
            // Zero means no ringing. A flat block next to an edge also stores 0, which is right as
            // there is nothing to smooth.
            steps_.Set(x, span.y, rings ? facts.meanStep : 0);
            // Means are in even bytes and ranges in odd ones; `SmoothQuarter` relies on this
            // order.
            quarter_[span.y][2 * x] = uint8_t(facts.mean);
            quarter_[span.y][2 * x + 1] = uint8_t(facts.range);
        }
    }

private:
    const ByteRows source_;
    const Map ranges_, steps_;
    const ByteRows quarter_;
};

// Turns the measurements of blocks into what the filters need: a contour step from the ranges, and
// the strength and limit of the ringing filter from the mean steps of the 3x3 blocks around each
// block.
class BlurMaps {
public:
    // The slider is a percentage. The weights are a single row of 256 floats, so their pitch is
    // never used for another row.
    explicit BlurMaps(const Arguments& a)
        : width_(a["mapWidth"]),
          height_(a["mapHeight"]),
          slider_(float(int32_t(a["mnrSliderValue"])) / 100),
          ranges_(a["pInFCMap"], a["mapPitch"]),
          steps_(a["pInMNRMap"], a["mapPitch"]),
          blurred_(a["pOutFCMap"], a["mapPitch"]),
          alpha_(a["pAlphaMNRMap"], a["mapPitch"]),
          delta_(a["pDeltaMNRMap"], a["mapPitch"]),
          weights_(a["pDiffCoef"], 256) {}

    void operator()(const Span& span) const {
        if (int64_t{span.y} >= height_) return;
        for (int64_t x = span.x; x < std::min<int64_t>(span.x + span.count, width_); ++x) {
            // `ringing` counts the blocks with a step above 0. The window is cut at the borders of
            // the map, so a corner sees only four blocks.
            float step = 0, ringing = 0;
            for (int64_t row = std::max<int64_t>(span.y, 1) - 1;
                 row <= std::min<int64_t>(span.y + 1, height_ - 1); ++row)
                for (int64_t column = std::max<int64_t>(x, 1) - 1;
                     column <= std::min<int64_t>(x + 1, width_ - 1); ++column) {
                    step += steps_.Get(column, row);
                    ringing += steps_.Get(column, row) > 0 ? 1.0f : 0;
                }
            // Averages over ringing blocks only, so that calm neighbours don't weaken the result:
            // steps of 6 and 3 among seven zeros give 4.5, not 1. The lower bound of 1 avoids 0 /
            // 0 if no block rings.
            step /= std::max(ringing, 1.0f);
            const auto rangeOf = [this](int64_t column, int64_t row) { return ranges_.Get(column, row); };
            blurred_.Set(x, span.y, FindContours(rangeOf, width_, height_, x, span.y, kSmallestStep));
            // Blocks with the edge itself aren't filtered.
            const bool rings = step > 0 && ranges_.Get(x, span.y) <= kEdge;
            // The mean step, cut to an integer and capped at 255, selects the weight: 4.5 reads
            // entry 4, and a slider of 50 halves it. An alpha of 0 makes `RemoveRinging` leave the
            // block alone unless it has a contour.
            alpha_.Set(x, span.y, rings ? weights_.Get(int64_t(std::min(step, 255.0f)), 0) * slider_ : 0);
            delta_.Set(x, span.y, step);
        }
    }

private:
    const int32_t width_, height_;
    const float slider_;
    const Map ranges_, steps_, blurred_, alpha_, delta_, weights_;
};

// Smooths the means of blocks, stored as two bytes per block, into a picture of floats. Floats
// keep the fractions that are needed to replace a visible step by a gentle slope.
class SmoothQuarter {
public:
    explicit SmoothQuarter(const Arguments& a)
        : width_(a["width"]),
          height_(a["height"]),
          from_(a["pIn"], 2 * uint32_t(int32_t(a["stride0"]))),
          to_(a["pOut"], a["stride"]),
          contours_(a["pMap"], a["mapStride"]) {}

    void operator()(const Span& span) const {
        if (int64_t{span.y} >= height_ || !from_.Has(span.y)) return;
        for (int64_t x = span.x; x < std::min<int64_t>(span.x + span.count, width_); ++x)
            to_.Set(x, span.y, Smooth(x, span.y));
    }

private:
    /// Removes contours by averaging areas that differ by at most one step.
    float Smooth(int64_t x, int64_t y) const {
        // A block with a contour accepts differences up to its own step; others accept up to
        // `kSimilar`. With mean 100, a step of 3 admits means from 97 to 103, and no step admits
        // 84 to 116.
        const float step = contours_.Get(x, y), most = step > 0 ? step : kSimilar;
        const auto meanOf = [this](int64_t column, int64_t row) { return float(from_[row][2 * column]); };
        // Within a contour area, neighbours must have a contour too, so that textured blocks of
        // similar brightness don't mix in. The block itself passes both tests.
        const auto fits = [&](int64_t column, int64_t row) {
            return std::fabs(meanOf(column, row) - meanOf(x, y)) <= most &&
                   (step <= 0 || contours_.Get(column, row) > 0);
        };
        return MeanAround(meanOf, fits, width_, height_, x, y, step > 0 ? 2 : 1);
    }

    const int32_t width_, height_;
    const ByteRows from_;
    const Map to_, contours_;
};

// Moves the pixels of the full picture towards the smoothed means. A contour step takes precedence
// over the ringing filter, and blocks with neither are copied unchanged.
class RemoveRinging {
public:
    explicit RemoveRinging(const Arguments& a)
        : source_(a["inputImage"]),
          small_(a["inScaled"]),
          target_(a["outputImage"]),
          dither_(a["pDitheringBuf"], 16),
          contours_(a["pFCMap"], a["mapStride"]),
          alpha_(a["pAlphaMNRMap"], a["mapStride"]),
          delta_(a["pDeltaMNRMap"], a["mapStride"]),
          strength_(a["strength"]) {}

    // A span counts blocks across but single rows of pixels down: `x` 10 with count 5 covers
    // pixels 40 to 59 of row `y`.
    void operator()(const Span& span) const {
        if (!source_.Has(span.y) || !target_.Has(span.y)) return;
        const uint32_t last =
            std::min({uint32_t(kBlock) * (span.x + span.count), source_.Width(), target_.Width()});
        const uint8_t* const source = source_[span.y];
        uint8_t* const target = target_[span.y];
        const auto meanOf = [this](int64_t x, int64_t y) { return At(x, y); };
        for (uint32_t first = uint32_t(kBlock) * span.x; first < last; first += kBlock) {
            const int64_t column = first / kBlock, row = span.y / kBlock;
            // `std::clamp` needs a lower bound that isn't above the upper one, so the limit must
            // not be negative.
            const float alpha = alpha_.Get(column, row), delta = std::fabs(delta_.Get(column, row));
            // A strength of 0 turns the banding filter off, and blocks with a contour then fall
            // back to the ringing filter.
            const float step = strength_ > 0 ? contours_.Get(column, row) : 0;
            const uint32_t end = std::min<uint32_t>(first + kBlock, last);
            if (alpha == 0 && step <= 0) {
                std::copy(source + first, source + end, target + first);
                continue;
            }
            for (uint32_t x = first; x < end; ++x) {
                const auto pixel = float(source[x]);
                const float change = MeanAt(meanOf, x, span.y, kSimilar) - pixel;
                // With alpha 0.5, limit 4 and a smoothed mean that is 6 above the pixel, the
                // ringing filter adds 0.5 * 4 = 2. The limit keeps real detail that is stronger
                // than the ringing around it.
                float added = step > 0 ? FillContour(change, step, strength_)
                                       : alpha * std::clamp(change, -delta, delta);
                // The dither pattern repeats after 16 pixels in both directions. It hides the
                // rounding to bytes, and is skipped for unchanged pixels so that these stay exact.
                if (added != 0) added += dither_.Get(x % 16, span.y % 16);
                target[x] = uint8_t(std::lround(std::clamp(pixel + added, 0.0f, 255.0f)));
            }
        }
    }

private:
    // The width of the small picture counts bytes and a float takes four, hence the division.
    // Columns are clamped, so the filter may look beyond the left and right borders.
    float At(int64_t x, int64_t y) const {
        float value;
        std::memcpy(&value,
                    small_[y] + sizeof(value) * size_t(std::clamp<int64_t>(x, 0, small_.Width() / 4 - 1)),
                    sizeof(value));
        return value;
    }

    const ByteRows source_, small_, target_;
    const Map dither_, contours_, alpha_, delta_;
    const float strength_;  // of the filter against banding
};

// Shaders for older GPUs. Each texel is a luma pixel.

bool HasEdgeAround(const ByteRows& picture, int64_t x, int64_t y, int64_t reach, float edge) {
    int least = 255, most = 0;
    for (int64_t row = y - reach; row <= y + reach; ++row)
        for (int64_t column = x - reach; column <= x + reach; ++column) {
            least = std::min(least, picture.At(column, row));
            most = std::max(most, picture.At(column, row));
        }
    // The window has 2 * `reach` + 1 pixels on each side: a reach of 4 examines 9x9 pixels, and 6
    // examines 13x13. A difference equal to `edge` isn't an edge yet.
    return float(most - least) > edge;
}

/// The mean of neighbours that differ by less than `limit`.
float SimilarMean(const ByteRows& picture, int64_t x, int64_t y, float limit) {
    const int own = picture.At(x, y);
    float sum = 0, count = 0;
    for (int64_t i = 0; i < 9; ++i) {
        const int value = picture.At(x + i % 3 - 1, y + i / 3 - 1);
        // A difference equal to the limit still counts: around a pixel of 100 with limit 10,
        // values of 95 and 110 are used and 111 isn't.
        if (float(std::abs(value - own)) > limit) continue;
        sum += float(value);
        ++count;
    }
    // The count is at least 1 for limits from 0, as the pixel itself is among the nine and differs
    // by 0.
    return sum / count;
}

/// Downscales 2:1, and smooths small steps near large ones, as these are ringing.
class HalveLuma {
public:
    // The constants are fractions of full brightness, and are scaled here to compare with bytes.
    explicit HalveLuma(const DrawArguments& a)
        : source_(a.Sampled(0)),
          target_(a.Target(0)),
          edge_(a.Constant(1)[0] * 255),
          ringing_(a.Constant(1)[1] * 255) {}

    void operator()(const Span& span) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            const int64_t x = 2 * (int64_t{span.x} + i), y = 2 * int64_t{span.y};
            // One decision for the four pixels that are joined, so that smoothed and plain pixels
            // don't mix within one result.
            const bool rings = HasEdgeAround(source_, x, y, 4, edge_);
            float sum = 0;
            for (int64_t k = 0; k < 4; ++k)
                sum += rings ? SimilarMean(source_, x + k % 2, y + k / 2, ringing_)
                             : float(source_.At(x + k % 2, y + k / 2));
            target_[span.y][span.x + i] = uint8_t(std::lround(sum / 4));
        }
    }

private:
    const ByteRows source_, target_;
    const float edge_, ringing_;
};

// Smooths the halved picture once more, by moving each pixel part of the way to the mean of its
// similar neighbours.
class SmoothSmallLuma {
public:
    explicit SmoothSmallLuma(const DrawArguments& a)
        : source_(a.Sampled(0)), target_(a.Target(0)), part_(a.Constant(1)[1] / (1 + a.Constant(1)[0])) {}

    void operator()(const Span& span) const {
        constexpr float kSmallStep = 10;
        for (uint32_t x = span.x; x < span.x + span.count; ++x) {
            const auto own = float(source_[span.y][x]);
            // With a pixel of 100, a mean of 104 and a part of 0.5 the result is 102. For parts
            // from 0 to 1 it lies between two byte values, so it needs no clamping.
            target_[span.y][x] =
                uint8_t(std::lround(own + part_ * (SimilarMean(source_, x, span.y, kSmallStep) - own)));
        }
    }

private:
    const ByteRows source_, target_;
    const float part_;
};

constexpr int64_t kCodedBlock = 8;
constexpr float kStepUnits = 16;  // steps are stored in 1/16, as they are small

/// For each block: by how much the steps to its left and upper neighbour are larger than those next to them.
class FindBlockSteps {
public:
    explicit FindBlockSteps(const DrawArguments& a) : source_(a.Sampled(0)), target_(a.Target(0)) {}

    void operator()(const Span& span) const {
        // Only `x` is computed, but `Store` receives the whole structure, so the other components
        // start at zero.
        Texels steps{};
        for (uint32_t i = 0; i < span.count; ++i) {
            const int64_t left = kCodedBlock * (span.x + i), top = kCodedBlock * span.y;
            // `across` sums the steps over the left and upper border, and `inside` those one pixel
            // further in. Subtracting them removes the picture's own slopes and texture, which
            // appear in both.
            int across = 0, inside = 0;
            for (int64_t k = 0; k < kCodedBlock; ++k) {
                across += Step(left, top + k, 1, 0) + Step(left + k, top, 0, 1);
                inside += Step(left + 1, top + k, 1, 0) + Step(left + k, top + 1, 0, 1);
            }
            // If both borders have a step of 4 and the inside is flat, `across` is 64 and the
            // result 16 * 64 / (16 * 255) = 0.251. As a byte that is 64, which `JoinSmallLuma`
            // divides by 16 to get 4 again. Larger steps saturate at 1, almost 16 levels.
            steps.x[i] =
                std::min(kStepUnits * float(std::max(across - inside, 0)) / (2 * kCodedBlock * 255), 1.0f);
        }
        target_.Store(span, steps);
    }

private:
    int Step(int64_t x, int64_t y, int64_t right, int64_t down) const {
        return std::abs(source_.At(x, y) - source_.At(x - right, y - down));
    }

    const ByteRows source_;
    const Texture target_;
};

// Caps the stored steps, and thereby how far `JoinSmallLuma` may change pixels at block borders.
// The limit is in the same 1/16 units as the steps.
class LimitBlockSteps {
public:
    explicit LimitBlockSteps(const DrawArguments& a)
        : source_(a.Sampled(0)), target_(a.Target(0)), limit_(a.Constant(1)[0]) {}

    void operator()(const Span& span) const {
        Texels steps;
        source_.Load(span, steps);
        for (uint32_t i = 0; i < span.count; ++i) steps.x[i] = std::min(steps.x[i], limit_);
        target_.Store(span, steps);
    }

private:
    const Texture source_, target_;
    const float limit_;
};

/// Reduces ringing by mixing in the smoothed small picture near edges, and blocking by smoothing across block
/// edges, as far as `FindBlockSteps` allows. A table contains the weight of differences from 0 to 31.
class JoinSmallLuma {
public:
    explicit JoinSmallLuma(const DrawArguments& a)
        : source_(a.Sampled(0)),
          half_(a.Sampled(1)),
          steps_(a.Sampled(2)),
          target_(a.Target(0)),
          ringing_(a.Constant(1)[0]),
          blocks_(a.Constant(2)[0]) {
        // The table takes the first component of constants 3 to 34, one for each entry.
        for (uint32_t i = 0; i < curve_.size(); ++i) curve_[i] = a.Constant(3 + i)[0];
    }

    void operator()(const Span& span) const {
        const int64_t y = span.y;
        for (int64_t x = span.x; x < int64_t{span.x} + span.count; ++x) {
            const auto pixel = float(source_.At(x, y));
            // Both corrections are computed from source pixels and then added up, so neither
            // depends on the other's result.
            float added = 0;
            if (ringing_ != 0 && HasEdgeAround(source_, x, y, 6, kEdge))
                added = ringing_ * Weighted(float(half_.At(x / 2, y / 2)) - pixel);
            if (blocks_ != 0) added += blocks_ * (AcrossBorder(x, y, true) + AcrossBorder(x, y, false));
            target_[y][x] = uint8_t(std::lround(std::clamp(pixel + added, 0.0f, 255.0f)));
        }
    }

private:
    // The difference without its fraction and sign selects the weight: -5 gives `curve_[5]` * -5.
    // Differences from 32 on are left alone, as the small picture then misses real detail.
    float Weighted(float difference) const {
        const auto step = size_t(std::fabs(difference));
        return step < curve_.size() ? curve_[step] * difference : 0;
    }
    float AcrossBorder(int64_t x, int64_t y, bool isAcross) const {
        const int64_t place = (isAcross ? x : y) % kCodedBlock;
        // Only the two pixels that touch a border change, those at places 0 and 7 of a block.
        if (place != 0 && place != kCodedBlock - 1) return 0;
        // Points to the pixel on the other side of the border. Pixels 15 and 16 look at each
        // other, and both use the limit of block 2, so they change symmetrically.
        const int64_t side = place == 0 ? -1 : 1;
        const int64_t right = isAcross ? side : 0, down = isAcross ? 0 : side;
        const auto difference = float(source_.At(x + right, y + down) - source_.At(x, y));
        // A step is stored with the block on its right or below.
        const auto limit = float(steps_.At((x + std::max<int64_t>(right, 0)) / kCodedBlock,
                                           (y + std::max<int64_t>(down, 0)) / kCodedBlock)) /
                           kStepUnits;
        // Each side moves by a third, which turns one step into three equal ones: 100 and 112
        // become 104 and 108. With a limit of 2 they become 102 and 110.
        return std::clamp(difference / 3, -limit, limit);
    }

    const ByteRows source_, half_, steps_, target_;
    const float ringing_, blocks_;
    std::array<float, 32> curve_;
};

// Each class here takes the arguments in its constructor and a span in a const call operator, so
// it keeps no state from one span to the next. New programs need the same form.
constexpr ComputeProgram kKernels[] = {
    {KernelName::DetectRinging, RunKernel<DetectRinging>},
    {KernelName::BlurRingingMaps, RunKernel<BlurMaps>},
    {KernelName::SmoothQuarter, RunKernel<SmoothQuarter>},
    {KernelName::RemoveRinging, RunKernel<RemoveRinging>},
};

constexpr DrawnProgram kDraws[] = {
    {Shader::JoinSmallLuma, RunPixels<JoinSmallLuma>},     {Shader::HalveLuma, RunPixels<HalveLuma>},
    {Shader::SmoothSmallLuma, RunPixels<SmoothSmallLuma>}, {Shader::FindSteps, RunPixels<FindBlockSteps>},
    {Shader::LimitSteps, RunPixels<LimitBlockSteps>},
};

}  // namespace
}  // namespace artefacts

const std::span<const ComputeProgram> kArtefactKernels = artefacts::kKernels;
const std::span<const DrawnProgram> kArtefactPrograms = artefacts::kDraws;

}  // namespace sim
