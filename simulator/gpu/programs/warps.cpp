/*
 * Finds for each target pixel the place in a source picture that it comes from, and reads there
 * with four by four taps. Matrix gives the place, Taps the weights for its fraction, and Source
 * reads one or two bytes per element, so luma and chroma take the same path. Warp, Fuse and
 * WarpByKernel differ in what they do when the place lies outside: fill in a colour, try further
 * pictures, or hold on to the border. BlendLogo stands apart and mixes an overlay into luma and
 * chroma. The tables at the end tie all of them to shaders and kernels.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <vector>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/vectors.h"
#include "simulator/gpu/shading/draw.h"

// Stabilisation: rotates, shifts and enlarges pictures to compensate the camera's motion. Matrices lead from
// the target to the source; they count from the picture's centre, in units of its width.

namespace sim {
namespace warps {
namespace {

struct Place {
    float x = 0;  // in texels; 0 is the centre of the first one
    float y = 0;
};

// Of each row, the first two numbers turn and scale, the third is not used and the fourth shifts.
// The defaults lead each pixel to itself.
struct Matrix {
    std::array<float, 4> across{1, 0, 0, 0}, down{0, 1, 0, 0};

    Place Find(float x, float y, float width, float height) const {
        // Positions count from the middle of a pixel, so half a texel is added first and taken off
        // at the end; this keeps the centre fixed under rotation and zoom. The shift down is in
        // widths too: at a width of 1920, 0.01 means 19.2 texels in either direction.
        const float u = x + 0.5f - width / 2, v = y + 0.5f - height / 2;
        return {across[0] * u + across[1] * v + across[3] * width + width / 2 - 0.5f,
                down[0] * u + down[1] * v + down[3] * width + height / 2 - 0.5f};
    }
};

/// Weights of four taps for each phase; without a table, bilinear ones.
class Taps {
public:
    explicit Taps(const ByteRows& table) {
        constexpr size_t kPhases = 128;
        // The table needs a row of 128 * 16 = 2048 bytes. With less, weights_ stays empty, which
        // At takes as the sign for bilinear weights.
        if (table.Width() < kPhases * sizeof(weights_[0]) || table.Height() == 0) return;
        weights_.resize(kPhases);
        std::memcpy(weights_.data(), table[0], kPhases * sizeof(weights_[0]));
    }
    Taps() = default;

    std::array<float, 4> At(float part) const {
        // The taps lie at -1, 0, 1 and 2 from the texel at or before the place. A part of 0.25
        // gives 0, 0.75, 0.25 and 0.
        if (weights_.empty()) return {0, 1 - part, part, 0};
        // A part of 0.5 takes entry 64. For a place just below zero, the subtraction in Read can
        // round to 1, which without the limit would lead one past the last entry.
        return weights_[std::min(size_t(part * float(weights_.size())), weights_.size() - 1)];
    }

private:
    std::vector<std::array<float, 4>> weights_;
};

/// A plane whose texels have one or two bytes.
class Source {
public:
    Source(const ByteRows& rows, const Taps& taps)
        : rows_(rows), taps_(taps), bytes_(rows.ElementBytes()), width_(int32_t(rows.Width() / bytes_)) {}

    void Read(const Place& place, uint8_t* to) const {
        const float left = std::floor(place.x), top = std::floor(place.y);
        const auto x = int32_t(left), y = int32_t(top);
        const std::array across = taps_.At(place.x - left), down = taps_.At(place.y - top);
        std::array<int32_t, 4> columns;
        // Columns beyond the edges repeat the outermost element. Multiplied by the size of an
        // element they are offsets in bytes, to which Read adds the part it wants.
        for (int32_t i = 0; i < 4; ++i)
            columns[size_t(i)] = std::clamp(x + i - 1, 0, width_ - 1) * int32_t(bytes_);
        std::array<float, 2> sum{};
        for (int32_t j = 0; j < 4; ++j) {
            // Saves reading whole rows: bilinear weights leave out two of the four, and three if
            // the place lies exactly on a row.
            if (down[size_t(j)] == 0) continue;
            const uint8_t* const row = rows_[y + j - 1];
            for (uint32_t part = 0; part < bytes_; ++part) {
                float line = 0;
                for (size_t i = 0; i < 4; ++i) line += across[i] * float(row[uint32_t(columns[i]) + part]);
                sum[part] += down[size_t(j)] * line;
            }
        }
        // Adding 0.5 rounds to the nearest number. The limits are needed because weights from a
        // table may lead beyond what a byte holds.
        for (uint32_t part = 0; part < bytes_; ++part)
            to[part] = uint8_t(std::clamp(sum[part] + 0.5f, 0.0f, 255.0f));
    }

private:
    // These are references, so the rows and taps must outlive the Source. bytes_ has to stay
    // before width_, which is computed from it.
    const ByteRows& rows_;
    const Taps& taps_;
    const uint32_t bytes_;
    const int32_t width_;
};

struct Area {
    float left = 0, top = 0, right = 0, bottom = 0;

    bool Has(const Place& place) const {
        // The right and lower ends are exclusive: an area from 0 to 1920 has places up to 1919,
        // the middle of its last texel.
        return place.x >= left && place.y >= top && place.x <= right - 1 && place.y <= bottom - 1;
    }
};

/// Draws a warped picture, with a colour around it.
class Warp {
public:
    // No table is passed on, so taps_ stays empty and this program reads with bilinear weights.
    explicit Warp(const DrawArguments& a)
        : rows_(a.Sampled(0)),
          target_(a.Target(0)),
          matrix_{a.Constant(0), a.Constant(1)},
          size_(a.Constant(2)),
          color_(a.Constant(5)),
          comparison_(a.Constant(6)) {}

    void operator()(const Span& span) const {
        const Source source(rows_, taps_);
        const uint32_t bytes = target_.ElementBytes();
        // Since Has takes 1 off the far ends, this reaches from -0.5 to size - 0.5, the outer
        // borders of the first and last texels.
        const Area picture{-0.5f, -0.5f, size_[0] + 0.5f, size_[1] + 0.5f};
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto x = float(span.x + i), y = float(span.y);
            // For comparison, the left half may show the original.
            const bool isOriginal = comparison_[0] != 0 && x < size_[0] / 2;
            // Even the original is scaled about the centre, by comparison_[1] in both directions,
            // but neither turned nor shifted.
            const Place place =
                (isOriginal ? Matrix{{comparison_[1], 0, 0, 0}, {0, comparison_[1], 0, 0}} : matrix_)
                    .Find(x, y, size_[0], size_[1]);
            uint8_t* const to = target_[span.y] + size_t{bytes} * (span.x + i);
            if (picture.Has(place))
                source.Read(place, to);
            else
                for (uint32_t part = 0; part < bytes; ++part)
                    to[part] = uint8_t(std::lround(std::clamp(color_[part], 0.0f, 1.0f) * 255));
        }
    }

private:
    const ByteRows rows_, target_;
    const Taps taps_;
    const Matrix matrix_;
    const std::array<float, 4> size_, color_, comparison_;
};

/// Fills each pixel from the first of several warped pictures that has it, so that no borders are visible.
/// Black bars of the video keep their position.
template <uint32_t kFrames, bool kCompares>
class Fuse {
public:
    explicit Fuse(const DrawArguments& a) : target_(a.Target(0)), size_(a.Constant(14)) {
        // Each picture takes two constants, so seven of them use 0 to 13 and the size follows at
        // 14. The table of weights is bound right after the last picture.
        for (uint32_t k = 0; k < kFrames; ++k) {
            rows_[k] = ByteRows(a.Sampled(k));
            matrices_[k] = {a.Constant(2 * k), a.Constant(2 * k + 1)};
        }
        // For chroma of a single picture there is no table of weights.
        if (kFrames > 1 || target_.ElementBytes() == 1) taps_ = Taps(ByteRows(a.Sampled(kFrames)));
        const auto margins = a.Constant(18), limits = a.Constant(19);
        const float left = size_[2], top = size_[3], marginX = margins[0] - left, marginY = margins[1] - top;
        const float right = size_[0] + marginX - margins[2], bottom = size_[1] + marginY - margins[3];
        // marginX and marginY cancel out here: what remains is the picture without margins[0] and
        // margins[1] at the left and top, and without margins[2] and margins[3] at the right and
        // bottom.
        trusted_ = {margins[0], margins[1], right - marginX, bottom - marginY};
        // The lower end is not given but derived from the upper one. With 1080 rows, equal margins
        // above and below, and limits[1] at 140, it is 1080 - 140 = 940, so both bars are equally
        // high.
        film_ = {limits[0], limits[1], limits[2], bottom - (limits[1] - top)};
        if (kCompares) comparison_ = {a.Constant(20)[1], a.Constant(21)[0]};
    }

    void operator()(const Span& span) const {
        const uint32_t bytes = target_.ElementBytes();
        for (uint32_t i = 0; i < span.count; ++i) {
            const auto x = float(span.x + i), y = float(span.y);
            uint8_t* const to = target_[span.y] + size_t{bytes} * (span.x + i);
            // Pixels of the bars come from the first picture at their own position, without any
            // matrix.
            if (!film_.Has({x, y})) {
                Source(rows_[0], taps_).Read({x, y}, to);
                continue;
            }
            if (kCompares && comparison_[0] != 0 && x < size_[0] / 2) {
                const float zoom = comparison_[1];
                Source(rows_[0], taps_)
                    .Read(Matrix{{zoom, 0, 0, 0}, {0, zoom, 0, 0}}.Find(x, y, size_[0], size_[1]), to);
                continue;
            }
            size_t from = 0;
            const Place first = matrices_[0].Find(x, y, size_[0], size_[1]);
            Place place = first;
            // Earlier pictures win. The inner condition keeps the index within matrices_; once
            // from reaches kFrames, place is outdated and gets replaced below.
            while (from < kFrames && !trusted_.Has(place))
                if (++from < kFrames) place = matrices_[from].Find(x, y, size_[0], size_[1]);
            if (from == kFrames) {
                // No picture has the pixel, so the first one serves with the nearest place in the
                // film. The limits of the clamp are in order, because film_ was found to have the
                // pixel itself.
                from = 0;
                place = {std::clamp(first.x, film_.left, film_.right - 1),
                         std::clamp(first.y, film_.top, film_.bottom - 1)};
            }
            Source(rows_[from], taps_).Read(place, to);
        }
    }

private:
    const ByteRows target_;
    std::array<ByteRows, kFrames> rows_;
    std::array<Matrix, kFrames> matrices_;
    Taps taps_;
    const std::array<float, 4> size_;
    Area trusted_, film_;
    std::array<float, 2> comparison_{};
};

/// The same for one picture, as a kernel.
void WarpByKernel(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows rows = PictureAt(a, "input"), target = PictureAt(a, "output");
    const std::array<float, 4> turn = a["rotation"], rect = a["rectSize"], limits = a["clamp"];
    const std::array<float, 2> move = a["translation"], size = a["globalSize"];
    const Taps taps(PictureAt(a, "bicubicCoeffs"));
    const float offset = a["demoOffset"];
    if (!a.AreValid()) return;
    // The kernel gets rotation and shift separately; the shift goes to the fourth number, where
    // Find expects it.
    const Matrix matrix{{turn[0], turn[1], 0, move[0]}, {turn[2], turn[3], 0, move[1]}};
    const Source source(rows, taps);
    const uint32_t bytes = target.ElementBytes();
    // Columns start at the offset and not at rect[0], so what lies to the left of it is not
    // written. The ends are exclusive and cut to the size of the target.
    const auto left = uint32_t(offset), top = uint32_t(rect[1]);
    const uint32_t right = std::min(uint32_t(rect[2]), target.Width() / bytes);
    const uint32_t bottom = std::min(uint32_t(rect[3]), target.Height());
    // Must come before the subtractions below, which would wrap around for an empty area.
    if (right <= left || bottom <= top) return;
    ForEachBand(bottom - top, right - left, [&](uint32_t first, uint32_t last) {
        // Bands count from zero, so top is added to get rows of the target.
        for (uint32_t y = top + first; y < top + last; ++y)
            for (uint32_t x = left; x < right; ++x) {
                Place place = matrix.Find(float(x), float(y), size[0], size[1]);
                // Instead of filling in a colour, this moves places outside to the border of the
                // smallest area that covers both rectangles, so its outermost texels repeat.
                place.x = std::clamp(place.x, std::min(limits[0], rect[0]), std::max(limits[2], rect[2]) - 1);
                place.y = std::clamp(place.y, std::min(limits[1], rect[1]), std::max(limits[3], rect[3]) - 1);
                source.Read(place, target[y] + size_t{bytes} * x);
            }
    });
}

/// Blends a logo over a video. A pixel of the targets contains two pixels of an even row, two of the odd one,
/// and their chroma.
void BlendLogo(const Draw& draw) {
    const DrawArguments a(draw);
    const ByteRows luma(a.Sampled(0)), chroma(a.Sampled(1)), logo(a.Sampled(2));
    // Row top of the first target takes luma row 2 * top, the same row of the second one takes 2 *
    // top + 1.
    const std::array rows{ByteRows(a.Target(0)), ByteRows(a.Target(1))};
    const ByteRows colors(a.Target(2));
    const float alpha = a.Constant(0)[1];
    const std::array toYuv{a.Constant(10), a.Constant(11), a.Constant(12)};
    if (!a.AreValid()) return;
    // old goes up to 255, part and share up to 1. An old value of 100 with part 1 and share 0.5
    // becomes 100 + 77.5 + 0.5 = 178.
    const auto mix = [](int old, float part, float share) {
        return uint8_t(std::clamp(float(old) + share * (255 * part - float(old)) + 0.5f, 0.0f, 255.0f));
    };
    for (uint32_t y = 0; y < draw.height; ++y)
        for (uint32_t x = 0; x < draw.width; ++x) {
            // The video is read at the position in the target, but the logo from its own corner,
            // hence x and y without the offset of the draw.
            const uint32_t left = draw.left + x, top = draw.top + y;
            std::array<float, 3> sum{};
            for (uint32_t i = 0; i < 4; ++i) {
                const uint32_t column = i % 2, row = i / 2;
                std::array<float, 4> sign;  // in the order blue, green, red
                for (uint32_t part = 0; part < 4; ++part)
                    sign[part] = float(logo.At(4 * (2 * x + column) + part, 2 * y + row)) / 255;
                const float share = alpha * sign[3];
                // The factors come in the order red, green, blue and offset, so the bytes of the
                // logo are taken backwards.
                const auto convert = [&](const std::array<float, 4>& factors) {
                    return factors[0] * sign[2] + factors[1] * sign[1] + factors[2] * sign[0] + factors[3];
                };
                rows[row][top][2 * left + column] =
                    mix(luma.At(2 * left + column, 2 * top + row), convert(toYuv[0]), share);
                // Colours are weighted by their share, so transparent pixels do not dilute them.
                // If one of four pixels is covered in full, sum[0] is 0.25; dividing by it below
                // restores that pixel's colour, which is then mixed in by a quarter.
                sum[0] += share / 4;
                sum[1] += share * convert(toYuv[1]) / 4;
                sum[2] += share * convert(toYuv[2]) / 4;
            }
            // Avoids dividing zero by zero where the logo is transparent. Chroma is not written
            // there, whereas luma is written for every pixel.
            if (sum[0] <= 0) continue;
            for (uint32_t part = 0; part < 2; ++part)
                colors[top][2 * left + part] =
                    mix(chroma.At(2 * left + part, top), sum[1 + part] / sum[0], sum[0]);
        }
}

constexpr ComputeProgram kKernels[] = {
    {KernelName::WarpLuma, WarpByKernel},
    {KernelName::WarpChroma, WarpByKernel},
};

// The template arguments have to match what a shader binds: the number of pictures decides where
// Fuse looks for the table of weights, and the flag whether it reads constants 20 and 21.
constexpr DrawnProgram kDraws[] = {
    {Shader::WarpLuma, RunPixels<Warp>},
    {Shader::WarpChroma, RunPixels<Warp>},
    {Shader::FuseLuma, RunPixels<Fuse<7, false>>},
    {Shader::FuseChroma, RunPixels<Fuse<7, false>>},
    {Shader::FuseLumaCompared, RunPixels<Fuse<7, true>>},
    {Shader::FuseChromaCompared, RunPixels<Fuse<7, true>>},
    {Shader::BlendLogo, BlendLogo},
    {Shader::FuseOneLuma, RunPixels<Fuse<1, false>>},
    {Shader::FuseOneChroma, RunPixels<Fuse<1, false>>},
};

}  // namespace
}  // namespace warps

// The spans only refer to the arrays above, which exist as long as the program runs.
const std::span<const ComputeProgram> kWarpKernels = warps::kKernels;
const std::span<const DrawnProgram> kWarpPrograms = warps::kDraws;

}  // namespace sim
