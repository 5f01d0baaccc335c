/*
 * Runs pixel shaders on the CPU that analyse luma in blocks or redraw planes through a table or
 * gain. A shader object takes its textures and constants from the draw's arguments once; its call
 * operator then handles one horizontal span of target pixels, and FindBlock tells it where their
 * source bytes start. Analysis can take several passes: the first reads the picture, and the
 * joining ones reduce the results of the pass before. Most results are written straight into the
 * target's memory through ElementsAt, whose null result means that the pixel is skipped.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "programs/code_words.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/programs/plane_shader.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Shaders that measure blocks of luma, and those that draw pictures with changed luma.

namespace sim {
namespace {

/// `count` values from an element on, as they are in memory: converting them to floats would corrupt them.
/// Null if they are outside the image.
template <typename T>
T* ElementsAt(const Texture& texture, uint32_t x, uint32_t y, size_t count) {
    // `x` and `y` count elements of the image's format, while `count` is in units of T. The end is
    // checked against the whole memory and not against the row, so a caller that needs its values
    // within one row must check the width itself, as ReadCurve does.
    const Image& image = texture.GetImage();
    const size_t start = size_t{image.pitch} * y + size_t{x} * image.format.bytes;
    if (x >= image.width || y >= image.height || start + count * sizeof(T) > image.memory.size())
        return nullptr;
    return reinterpret_cast<T*>(&image.memory[start]);
}

/// Position of a pixel's block in the source; the column is in bytes.
std::array<uint32_t, 2> FindBlock(const PicturePlace& place, const Texture& source, uint32_t x, uint32_t y) {
    // ByteRows counts columns in bytes, so the element's column is multiplied by its size: element
    // 3 of a format with four bytes starts at byte 12.
    const Span first = FindElement(place, source, {x, y, 1});
    return {first.x * source.GetImage().format.bytes, first.y};
}

/// Distance of the lines that a block consists of. The library passes it as a texture coordinate.
uint32_t LineStep(const DrawArguments& a, const Texture& source) {
    // The coordinate is a fraction of the height. For 1080 lines, 2/1080 gives 2, so that a block
    // takes every second line. Rounding is needed because the product can be slightly less than
    // the whole number.
    return uint32_t(std::lround(a.Input(0).origin[3] * float(source.GetImage().height)));
}

enum class BlockNumber : uint8_t { Mean, Range, Steps };

/// A number from 0 to 1 for each block of 4 x 4 bytes.
template <BlockNumber kNumber>
class MeasureBlocks {
public:
    explicit MeasureBlocks(const DrawArguments& a)
        : source_(a.Sampled(0)), target_(a.Target(0)), place_(a.PlaceOf(0)) {
        // The constant is a fraction of the full range, but Measure compares differences of bytes.
        if constexpr (kNumber == BlockNumber::Steps) leastStep_ = a.Constant(0)[0] * 255;
    }

    void operator()(const Span& span) const {
        Texels numbers{};
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto [left, top] = FindBlock(place_, source_, span.x + i, span.y);
            // Only the first component gets a number; Store then converts it to the target's
            // format.
            numbers.x[i] = Measure(ByteRows(source_), left, top);
        }
        target_.Store(span, numbers);
    }

private:
    float Measure(const ByteRows& rows, uint32_t left, uint32_t top) const {
        int sum = 0, lowest = 255, highest = 0, steps = 0;
        for (uint32_t y = top; y < top + 4; ++y)
            for (uint32_t x = left; x < left + 4; ++x) {
                const int luma = rows.At(x, y);
                sum += luma;
                lowest = std::min(lowest, luma);
                highest = std::max(highest, luma);
                // Compares a byte only with its left and upper neighbours inside the block, so no
                // pair is counted twice and none crosses the block's border.
                steps += x > left && float(std::abs(luma - rows.At(x - 1, y))) > leastStep_;
                steps += y > top && float(std::abs(luma - rows.At(x, y - 1))) > leastStep_;
            }
        // The largest possible sum is 16 * 255, so a white block gives 1.
        if constexpr (kNumber == BlockNumber::Mean) return float(sum) / (16 * 255);
        if constexpr (kNumber == BlockNumber::Range) return float(highest - lowest) / 255;
        // A block has 4 rows of 3 horizontal pairs and 3 rows of 4 vertical ones, which makes 24.
        return float(steps) / 24;
    }

    const Texture source_, target_;
    const PicturePlace place_;
    float leastStep_ = 0;
};

/// Finds content that only the middle one of three frames has, such as dirt on film and flashes, and how much
/// its neighbours differ. Constant 1 says whether it only counts if it continues in the next element or line.
class CompareThreeFrames {
public:
    // The first threshold is already in steps of a byte, whereas the one for motion is a fraction
    // that has to be scaled. A step to the right is 4 bytes, the width of one element. If both
    // steps are 0, a pixel is compared with itself, and the test for continuation has no effect.
    explicit CompareThreeFrames(const DrawArguments& a)
        : frames_{a.Sampled(0), a.Sampled(1), a.Sampled(2)},
          targets_{a.Target(0), a.Target(1)},
          place_(a.PlaceOf(0)),
          leastScratch_(int(a.Constant(0)[0])),
          leastMotion_(int(std::lround(a.Constant(2)[0] * 255))),
          right_(a.Constant(1)[0] > 0 ? 4 : 0),
          down_(a.Constant(1)[1] > 0 ? 1 : 0) {}

    void operator()(const Span& span) const {
        const ByteRows before(frames_[0]), now(frames_[1]), next(frames_[2]);
        const auto isAlone = [&](uint32_t x, uint32_t y) {
            const int luma = now.At(x, y), first = luma - before.At(x, y), second = luma - next.At(x, y);
            // The pixel must differ from both frames in the same direction. With a threshold of
            // 10, a luma of 100 between 80 and 85 differs by 20 and 15 and counts; between 80 and
            // 120 it differs by 20 and -20, which is a gradual change, and doesn't.
            return std::min(first, second) > leastScratch_ || std::max(first, second) < -leastScratch_;
        };
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto [left, top] = FindBlock(place_, frames_[1], span.x + i, span.y);
            // An element of either target holds four bytes, one for each of four neighbouring
            // pixels of the source.
            uint8_t* const alone = ElementsAt<uint8_t>(targets_[0], span.x + i, span.y, 4);
            uint8_t* const moved = ElementsAt<uint8_t>(targets_[1], span.x + i, span.y, 4);
            for (uint32_t k = 0; alone && moved && k < 4; ++k) {
                const uint32_t x = left + k;
                const bool goesOn = isAlone(x + right_, top) || isAlone(x, top + down_);
                alone[k] = isAlone(x, top) && goesOn ? 255 : 0;
                // The middle frame is left out, so dirt on it doesn't look like motion.
                // Differences up to the threshold are stored as 0, larger ones unchanged.
                const int motion = std::abs(next.At(x, top) - before.At(x, top));
                moved[k] = uint8_t(motion > leastMotion_ ? motion : 0);
            }
        }
    }

private:
    const std::array<Texture, 3> frames_;
    const std::array<Texture, 2> targets_;
    const PicturePlace place_;
    const int leastScratch_, leastMotion_;
    const uint32_t right_, down_;
};

/// Histograms of blocks: 32 counts of one byte, in two targets.
class CountBlockLumas {
public:
    explicit CountBlockLumas(const DrawArguments& a)
        : source_(a.Sampled(0)), targets_{a.Target(0), a.Target(1)}, place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        const ByteRows rows(source_);
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto [left, top] = FindBlock(place_, source_, span.x + i, span.y);
            // A block has 16 x 8 pixels, so a count is at most 128 and fits in a byte.
            std::array<uint8_t, 32> counts{};
            // Blocks at the right and lower edges stop where the picture ends, so their counts add
            // up to less than 128. Dividing by 8 maps 256 lumas to 32 counts: luma 235 belongs to
            // number 29.
            for (uint32_t y = top; y < top + 8 && rows.Has(y); ++y)
                for (uint32_t x = left; x < std::min(left + 16, rows.Width()); ++x) ++counts[rows[y][x] / 8];
            // The first target gets the counts of the 16 darker ranges, the second those of the
            // brighter ones.
            for (size_t t = 0; t < 2; ++t)
                if (uint8_t* const to = ElementsAt<uint8_t>(targets_[t], span.x + i, span.y, 16))
                    std::memcpy(to, &counts[16 * t], 16);
        }
    }

private:
    const Texture source_;
    const std::array<Texture, 2> targets_;
    const PicturePlace place_;
};

/// Adds 4 x 8 of these histograms. The sums have 32 bits.
class SumBlockLumas {
public:
    explicit SumBlockLumas(const DrawArguments& a)
        : sources_{a.Sampled(0), a.Sampled(1)}, place_(a.PlaceOf(0)) {
        // Eight targets with four sums in each element hold the 32 sums.
        for (uint32_t i = 0; i < 8; ++i) targets_.push_back(a.Target(i));
    }

    void operator()(const Span& span) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            // A sum can reach 32 blocks * 128 pixels = 4096, which is too much for a byte.
            std::array<uint32_t, 32> sums{};
            const Span first = FindElement(place_, sources_[0], {span.x + i, span.y, 1});
            // Goes through 32 blocks, four across and eight down, with two halves each; an even
            // `k` is the darker half from the first source. For k = 13 that is block 6 in the
            // second source, 8 elements to the right and 1 line down.
            for (uint32_t k = 0; k < 2 * 32; ++k) {
                const uint32_t block = k / 2;
                // An element contains four counts, so four elements are half of a block's histogram.
                const uint8_t* const counts =
                    ElementsAt<uint8_t>(sources_[k % 2], first.x + 4 * (block % 4), first.y + block / 4, 16);
                // Blocks outside the source have no counts and add nothing.
                for (uint32_t c = 0; counts && c < 16; ++c) sums[16 * (k % 2) + c] += counts[c];
            }
            // Target `t` receives sums 4 * t to 4 * t + 3, which take 16 bytes.
            for (uint32_t t = 0; t < 8; ++t)
                if (uint32_t* const to = ElementsAt<uint32_t>(targets_[t], span.x + i, span.y, 4))
                    std::memcpy(to, &sums[4 * t], 16);
        }
    }

private:
    const std::array<Texture, 2> sources_;
    const PicturePlace place_;
    std::vector<Texture> targets_;
};

/// Minimum and maximum of 4 x 4 bytes; the first pass reads the picture, later ones the results of the last
/// one.
template <bool kIsFirst>
class FindBlockLimits {
public:
    // In the first pass both sources are the picture itself. Later passes read the minima from the
    // first texture and the maxima from the second, so the two mustn't be exchanged.
    explicit FindBlockLimits(const DrawArguments& a)
        : sources_{a.Sampled(0), a.Sampled(kIsFirst ? 0 : 1)},
          targets_{a.Target(0), a.Target(1)},
          place_(a.PlaceOf(0)),
          down_(LineStep(a, sources_[0])) {}

    void operator()(const Span& span) const {
        const ByteRows low(sources_[0]), high(sources_[1]);
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto [left, top] = FindBlock(place_, sources_[0], span.x + i, span.y);
            // These are the neutral values for minimum and maximum, so the first byte replaces
            // both.
            int lowest = 255, highest = 0;
            for (uint32_t k = 0; k < 16; ++k) {
                // `k` counts row by row: 6 is column 2 of the second line. Lines are `down_`
                // apart, columns are adjacent.
                lowest = std::min(lowest, low.At(left + k % 4, top + k / 4 * down_));
                highest = std::max(highest, high.At(left + k % 4, top + k / 4 * down_));
            }
            if (uint8_t* const to = ElementsAt<uint8_t>(targets_[0], span.x + i, span.y, 1))
                *to = uint8_t(lowest);
            if (uint8_t* const to = ElementsAt<uint8_t>(targets_[1], span.x + i, span.y, 1))
                *to = uint8_t(highest);
        }
    }

private:
    const std::array<Texture, 2> sources_, targets_;
    const PicturePlace place_;
    const uint32_t down_;
};

/// Sum of 4 x 4 lumas (0 to 1), and sum of their squares; later passes add up such sums.
template <bool kIsFirst>
class SumBlockSquares {
public:
    explicit SumBlockSquares(const DrawArguments& a)
        : sources_{a.Sampled(0), a.Sampled(kIsFirst ? 0 : 1)},
          targets_{a.Target(0), a.Target(1)},
          place_(a.PlaceOf(0)),
          down_(LineStep(a, sources_[0])) {}

    void operator()(const Span& span) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            std::array<float, 2> sums{};
            // Both sums cover the same 16 values, so that a later step can combine them for the
            // same area.
            for (uint32_t k = 0; k < 16; ++k)
                for (size_t s = 0; s < 2; ++s) sums[s] += Read(s, span.x + i, span.y, k);
            for (size_t s = 0; s < 2; ++s)
                if (float* const to = ElementsAt<float>(targets_[s], span.x + i, span.y, 1)) *to = sums[s];
        }
    }

private:
    float Read(size_t which, uint32_t x, uint32_t y, uint32_t k) const {
        const Texture& source = sources_[which];
        if constexpr (kIsFirst) {
            const auto [left, top] = FindBlock(place_, source, x, y);
            const float luma = float(ByteRows(source).At(left + k % 4, top + k / 4 * down_)) / 255;
            // Both sources are the same picture here, and the index decides whether the luma or
            // its square is added.
            return which == 0 ? luma : luma * luma;
        } else {  // an element contains four floats
            // The four columns that belong to target pixel `x` are the floats 4 * x to 4 * x + 3,
            // which is just element `x`. The place therefore isn't needed here, and only the line
            // is multiplied by 4.
            const float* const four = ElementsAt<float>(source, x, 4 * y + k / 4 * down_, 4);
            return four ? four[k % 4] : 0;
        }
    }

    const std::array<Texture, 2> sources_, targets_;
    const PicturePlace place_;
    const uint32_t down_;
};

std::array<float, 256> ReadCurve(const Texture& curve) {
    std::array<float, 256> lumas{};
    const float* const first = ElementsAt<float>(curve, 0, 0, lumas.size());
    // ElementsAt would also accept a narrow texture whose following rows fill up the 256 values,
    // hence the check of the width. Without a complete curve the table stays all zeros.
    if (first && curve.Width() >= lumas.size()) std::copy_n(first, lumas.size(), lumas.begin());
    return lumas;
}

/// Applies a table to luma, four pixels in an element. Dither hides the steps of the table.
class DrawWithCurve {
public:
    // The third texture is only looked up if the constant asks for dither.
    explicit DrawWithCurve(const DrawArguments& a)
        : source_(a.Sampled(0)),
          target_(a.Target(0)),
          curve_(ReadCurve(a.Sampled(1))),
          place_(a.PlaceOf(0)),
          dither_(a.Constant(0)[2] != 0 ? a.Sampled(2) : Texture({})) {}

    void operator()(const Span& span) const {
        // Only the start of the span is looked up, and the bytes after it are read one by one.
        // Source and target must therefore have the same horizontal scale.
        const auto [left, top] = FindBlock(place_, source_, span.x, span.y);
        const ByteRows from(source_);
        uint8_t* const to = ElementsAt<uint8_t>(target_, span.x, span.y, 4 * span.count);
        const uint32_t columns = 4 * dither_.Width();
        // Testing `columns` first avoids a modulo by zero for an empty pattern; without noise, the
        // loop doesn't use `columns` either.
        const float* const noise =
            columns != 0 ? ElementsAt<float>(dither_, 0, span.y % dither_.Height(), columns) : nullptr;
        // The noise is chosen by the pixel's column in the target, not by its place in the span,
        // so the pattern is the same however a row is divided into spans.
        for (uint32_t i = 0; to && i < 4 * span.count; ++i)
            to[i] = ToByte(255 * (curve_[size_t(from.At(left + i, top))] +
                                  (noise ? noise[(4 * span.x + i) % columns] : 0)));
    }

private:
    const Texture source_, target_;
    const std::array<float, 256> curve_;
    const PicturePlace place_;
    const Texture dither_;  // pattern of noise; may be empty
};

// Scales the distance of chroma bytes from grey, so grey itself doesn't change. With grey at 128
// and a gain of 1.5, 148 becomes 158 and 108 becomes 98. The constant for grey is a fraction of
// 255.
class DrawWithChromaGain {
public:
    explicit DrawWithChromaGain(const DrawArguments& a)
        : source_(a.Sampled(0)),
          target_(a.Target(0)),
          gain_(a.Constant(0)[0]),
          grey_(255 * a.Constant(1)[0]),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        const auto [left, top] = FindBlock(place_, source_, span.x, span.y);
        const ByteRows from(source_);
        uint8_t* const to = ElementsAt<uint8_t>(target_, span.x, span.y, 4 * span.count);
        for (uint32_t i = 0; to && i < 4 * span.count; ++i)
            to[i] = ToByte((float(from.At(left + i, top)) - grey_) * gain_ + grey_);
    }

private:
    const Texture source_, target_;
    const float gain_, grey_;
    const PicturePlace place_;
};

/// Applies the table to red, green and blue, so that the hue stays the same.
template <bool kIsChroma>
class DrawWithRgbCurve {
public:
    // The table is the third texture here, after luma and chroma. Only the draw for luma reads a
    // picture number, so chroma gets no dither.
    explicit DrawWithRgbCurve(const DrawArguments& a)
        : luma_(a.Sampled(0)),
          chroma_(a.Sampled(1)),
          target_(a.Target(0)),
          curve_(ReadCurve(a.Sampled(2))),
          toRgb_{a.Constant(0), a.Constant(1), a.Constant(2)},
          back_(InverseOf(toRgb_)),
          picture_(kIsChroma ? 0 : uint32_t(a.Constant(4)[2])),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        const ByteRows luma(luma_), chroma(chroma_);
        const auto [left, top] = FindBlock(place_, kIsChroma ? chroma_ : luma_, span.x, span.y);
        uint8_t* const to = ElementsAt<uint8_t>(target_, span.x, span.y, 4 * span.count);
        for (uint32_t i = 0; to && i < 4 * span.count; ++i) {
            // Chroma bytes are interleaved in pairs, and a pair serves two columns of luma:
            // columns 6 and 7 both use bytes 6 and 7.
            const uint32_t x = left + i, pair = x / 2 * 2;
            const uint32_t line = kIsChroma ? top : top / 2;
            // Chroma has half as many lines as luma. When chroma is drawn, the upper left one of
            // its four luma pixels stands for all of them.
            const std::array<float, 3> yuv{
                float(luma.At(kIsChroma ? pair : x, kIsChroma ? 2 * top : top)) / 255,
                float(chroma.At(pair, line)) / 255, float(chroma.At(pair + 1, line)) / 255};
            // Dither with a pattern that changes with each picture, so that steps of the table aren't
            // visible.
            const float noise =
                picture_ == 0 ? 0 : (float((7 * x + 5 * top + 3 * picture_) % 16) + 0.5f) / 16 - 0.5f;
            // When chroma is drawn, even bytes take the second component of the result and odd
            // ones the third. The noise is between -0.47 and 0.47 of a byte's step, so it is added
            // after the multiplication by 255.
            to[i] = ToByte(255 * Change(yuv)[kIsChroma ? 1 + x % 2 : 0] + noise);
        }
    }

private:
    // Converts only the change that the curve makes in RGB back to YUV and adds it to the input.
    // Offsets cancel out in a difference, so the fourth column of `back_` isn't used. A curve that
    // changes nothing leaves the pixel as it was, even if its colour is outside the range of RGB.
    std::array<float, 3> Change(const std::array<float, 3>& yuv) const {
        std::array<float, 3> moved{}, result = yuv;
        for (size_t i = 0; i < 3; ++i) {
            const auto& row = toRgb_[i];
            const float color = row[0] * yuv[0] + row[1] * yuv[1] + row[2] * yuv[2] + row[3];
            const float place = std::clamp(color, 0.0f, 1.0f) * 255;
            // Interpolates between two entries: 0.5 is place 127.5, halfway between 127 and 128. A
            // colour of 1 is place 255, where the upper index must be limited to stay inside the
            // table.
            const auto below = size_t(place), above = std::min<size_t>(below + 1, 255);
            moved[i] = curve_[below] + (curve_[above] - curve_[below]) * (place - float(below)) -
                       std::clamp(color, 0.0f, 1.0f);
        }
        for (size_t i = 0; i < 3; ++i)
            for (size_t k = 0; k < 3; ++k) result[i] += back_[i][k] * moved[k];
        return result;
    }

    const Texture luma_, chroma_, target_;
    const std::array<float, 256> curve_;
    // `back_` is calculated from `toRgb_` in the constructor, so it must be declared after it.
    const std::array<std::array<float, 4>, 3> toRgb_, back_;
    const uint32_t picture_;  ///< number of the picture; 0: no dither
    const PicturePlace place_;
};

// The template arguments are what distinguishes a first pass from a joining one, and a draw of
// luma from one of chroma; the classes can't tell from the draw itself.
constexpr DrawnProgram kLumaDrawList[] = {
    {Shader::FindBlockMeans, RunPixels<MeasureBlocks<BlockNumber::Mean>>},
    {Shader::FindBlockRanges, RunPixels<MeasureBlocks<BlockNumber::Range>>},
    {Shader::FindBlockSteps, RunPixels<MeasureBlocks<BlockNumber::Steps>>},
    {Shader::CompareThreeFrames, RunPixels<CompareThreeFrames>},
    {Shader::FindBlockLimits, RunPixels<FindBlockLimits<true>>},
    {Shader::JoinBlockLimits, RunPixels<FindBlockLimits<false>>},
    {Shader::SumBlockSquares, RunPixels<SumBlockSquares<true>>},
    {Shader::JoinBlockSquares, RunPixels<SumBlockSquares<false>>},
    {Shader::CountBlockLumas, RunPixels<CountBlockLumas>},
    {Shader::JoinBlockCounts, RunPixels<SumBlockLumas>},
    {Shader::ApplyLumaCurve, RunPixels<DrawWithCurve>},
    {Shader::ApplyChromaGain, RunPixels<DrawWithChromaGain>},
    {Shader::ApplyRgbCurveToLuma, RunPixels<DrawWithRgbCurve<false>>},
    {Shader::ApplyRgbCurveToChroma, RunPixels<DrawWithRgbCurve<true>>},
};

}  // namespace

const std::span<const DrawnProgram> kLumaDraws = kLumaDrawList;

}  // namespace sim
