/*
 * Fits the last picture, already moved to where things are now, to the present one, by adding or
 * taking away part of its fine details block by block, and measures what difference is left. The
 * constructor does this in a fixed order: `Compare` sums up differences and details, `Fit` finds
 * the parts, `Draw` applies them to `pixels_`, and `CountMoved` with `MeasureMoved` estimates the
 * noise where something moved. `LimitShares` then turns the remaining differences into limits for
 * each block, and sets what `FindLevel` uses. `Clean` makes a separate copy of the present picture
 * with less noise in moved blocks. Per-pixel arrays filled by `Compare` are used by the later
 * steps.
 */
#include "simulator/gpu/programs/fitted_picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <mutex>
#include <numeric>
#include <span>

#include "simulator/gpu/programs/coded_blocks.h"
#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

// `details_` and `steps_` are in such quarters of a step, so whoever leaves this unit divides by
// 4, or by 16 for squares.
constexpr int kFiner = 4;  // than steps of 255

}  // namespace

// Members are initialized in the order in which the class declares them, so the size must come
// before the counts of blocks, and `details_` and `parts_` before those that take their size.
// Blocks cut off by the right or lower edge count as whole ones.
FittedPicture::FittedPicture(const ByteRows& now, FollowedPicture& followed, uint32_t step, uint32_t first)
    : width_(followed.Rows().Width()),
      height_(followed.Rows().Height()),
      across_((width_ + kBlock - 1) / kBlock),
      down_((height_ + kBlock - 1) / kBlock),
      details_(size_t{width_} * height_),
      faint_(details_.size()),
      steps_(details_.size()),
      parts_(size_t{across_} * down_),
      textures_(parts_.size()),
      rests_(parts_.size()),
      squares_(parts_.size()),
      shares_(parts_.size()),
      pixels_(details_.size()) {
    // `Compare` looks up a quartile of the blocks, which needs at least one.
    if (pixels_.empty()) return;
    const ByteRows last = followed.Rows();
    // With two components in turn, the neighbours of the same one are two bytes apart.
    const uint32_t pair = followed.IsInPairs() ? 2 : 1;
    const std::vector<Sums> blocks = Compare(now, last, pair, step, first);
    Fit(blocks, followed);
    partToClean_ = PartToClean(blocks);
    Draw(last);
    // Has to follow `Draw`, since it compares the present with the fitted pixels. Line y of the
    // present is row y * `step` + `first`, so 2 and 1 take the odd lines of a frame.
    MeasureMoved(CountMoved(now, followed, step, first));
}

// Gives access to `pixels_` itself, so the rows must not outlive this object.
ByteRows FittedPicture::Rows() { return {Buffer{std::as_writable_bytes(std::span(pixels_))}, width_}; }

/// `add` gets a line of pixels, and of these the first one in a block and the first one behind it.
template <typename Add>
void FittedPicture::AddLines(std::vector<Sums>& blocks, const Add& add) const {
    // The sums have no lock, so lines of one block must not be in two bands. The count is
    // therefore rounded up to whole blocks, and lines below the picture are skipped.
    ForEachBand(down_ * kBlock, width_, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < std::min(end, height_); ++y)
            for (uint32_t left = 0; left < width_; left += kBlock)
                add(blocks[size_t{y / kBlock} * across_ + left / kBlock], y, left,
                    std::min(left + kBlock, width_));
    });
}

std::vector<FittedPicture::Sums> FittedPicture::Compare(const ByteRows& now, const ByteRows& last,
                                                        uint32_t pair, uint32_t step, uint32_t first) {
    FindDetails(last, pair);
    std::vector<Sums> blocks(parts_.size());
    // The first pass only finds how much each block differs. Lines are summed as integers, blocks
    // as floats.
    AddLines(blocks, [&](Sums& block, uint32_t y, uint32_t left, uint32_t right) {
        const uint8_t *const line = last[y], *const present = now[int64_t{y} * step + first];
        int changes = 0;
        for (uint32_t x = left; x < right; ++x) changes += (present[x] - line[x]) * (present[x] - line[x]);
        block.changes += float(changes);
        block.count += float(right - left);
    });
    std::vector<float> changes;
    for (const Sums& block : blocks) changes.push_back(block.changes / block.count);
    // A quarter of the blocks differ by no more than this, so motion or new content in the rest
    // hardly raises it. Of 1000 blocks it is number 250 in order.
    const auto quarter = changes.begin() + ptrdiff_t(changes.size() / 4);
    std::ranges::nth_element(changes, quarter);
    // Must come between the passes: the second one sorts pixels by `faint_` and sums up `steps_`.
    FindFaint(std::sqrt(*quarter), pair);
    AddLines(blocks, [&](Sums& block, uint32_t y, uint32_t left, uint32_t right) {
        const uint8_t *const line = last[y], *const present = now[int64_t{y} * step + first];
        std::array<int, 2> squares{}, explained{};
        int steps = 0;
        for (uint32_t x = left; x < right; ++x) {
            // Kind 0 is clear (up to 127), kind 1 faint. Their parts are fitted separately.
            const size_t place = size_t{y} * width_ + x, kind = faint_[place] / 128;
            steps += steps_[place] * steps_[place];
            squares[kind] += details_[place] * details_[place];
            explained[kind] += details_[place] * (present[x] - line[x]);
        }
        block.steps += float(steps);
        for (size_t kind = 0; kind < squares.size(); ++kind) {
            // Back to whole steps. A detail of 8 (two steps) where the present is brighter by 2
            // adds 64 / 16 = 4 to the squares and 16 / 4 = 4 to what is explained; the ratio of 1
            // means adding the detail once more.
            block.details[kind] += float(squares[kind]) / (kFiner * kFiner);
            block.explained[kind] += float(explained[kind]) / kFiner;
        }
    });
    return blocks;
}

/// Of a line and those around it. `sums` has room for a pair on both sides.
void FittedPicture::FindLineDetails(const std::array<const uint8_t*, 3>& lines, uint32_t pair,
                                    std::vector<int16_t>& sums, int16_t* details) const {
    const auto [above, line, below] = lines;
    // Weights 1, 2, 1 from above to below, so these are four times a mean.
    for (uint32_t x = 0; x < width_; ++x) sums[x + pair] = int16_t(above[x] + 2 * line[x] + below[x]);
    // Repeats the first and the last pixel outwards, for two components each its own.
    for (uint32_t i = 0; i < pair; ++i) {
        sums[i] = sums[i + pair];
        sums[width_ + pair + i] = sums[width_ + i];
    }
    // The pixel less its surroundings smoothed by 1, 2, 1 in both directions. A pixel of 110 on a
    // line of 110 amid lines and neighbours of 100 would need its own sums; for a single pixel of
    // 110 in an area of 100 it is (1760 - 400 - 840 - 400) / 4 = 30, or 7.5 steps. Flat areas give
    // 0.
    for (uint32_t x = 0; x < width_; ++x)
        details[x] =
            int16_t((16 * line[x] - sums[x] - 2 * sums[x + pair] - sums[x + 2 * pair]) / (16 / kFiner));
}

void FittedPicture::FindDetails(const ByteRows& last, uint32_t pair) {
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        // Bands may run at the same time, so each has its own sums.
        std::vector<int16_t> sums(width_ + 2 * pair);
        for (uint32_t y = begin; y < end; ++y)
            FindLineDetails({last[int64_t{y} - 1], last[y], last[y + 1]}, pair, sums,
                            &details_[size_t{y} * width_]);
    });
}

/// By those of five by three pixels. `deviation` is that between both pictures where they are most alike.
void FittedPicture::FindFaint(float deviation, uint32_t pair) {
    constexpr uint32_t kAcross = 5, kDown = 3;
    constexpr float kFaint = 0.3f, kClear = 0.6f;
    // What the 15 details would add up to if each were as large as the deviation. The lower limit
    // avoids a division by zero for equal pictures.
    const float all = kAcross * kDown * kFiner * std::max(deviation, 0.1f);
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        const uint32_t margin = kAcross / 2 * pair;
        std::vector<int> sums(width_ + 2 * margin);  // over three lines
        for (uint32_t y = begin; y < end; ++y) {
            // The first and the last line stand for the ones beyond them.
            const int16_t *const line = &details_[size_t{y} * width_],
                                 *const above = y > 0 ? line - width_ : line,
                                 *const below = y + 1 < height_ ? line + width_ : line;
            for (uint32_t x = 0; x < width_; ++x)
                sums[x + margin] = std::abs(above[x]) + std::abs(line[x]) + std::abs(below[x]);
            // As in `FindLineDetails`, but two pixels wide on both sides; the remainder keeps
            // components apart.
            for (uint32_t i = 0; i < margin; ++i) {
                sums[i] = sums[margin + i % pair];
                sums[width_ + margin + i] = sums[width_ + margin - pair + i % pair];
            }
            for (uint32_t x = 0; x < width_; ++x) {
                int sum = 0;
                for (uint32_t i = 0; i < kAcross; ++i) sum += sums[x + i * pair];
                // The mean size of the details around, in quarters of a step, up to 255.
                steps_[size_t{y} * width_ + x] = uint8_t(std::min(sum / int(kAcross * kDown), 255));
                // With a deviation of 2, `all` is 120: sums up to 36 are wholly faint, those from
                // 72 on clear, and 54 is halfway.
                const float part = (kClear - float(sum) / all) / (kClear - kFaint);
                faint_[size_t{y} * width_ + x] = uint8_t(255 * std::clamp(part, 0.0f, 1.0f));
            }
        }
    });
}

/// Each block with those around it, which count less. Clear details that stand still have lost nothing
/// between pixels: half of what they seem to miss, or to have too much of, is there by chance.
void FittedPicture::Fit(const std::vector<Sums>& blocks, const FollowedPicture& followed) {
    constexpr float kAllNoise = -1.3f, kMostMissing = 0.5f, kLeast = 0.01f, kOfStill = 0.5f;
    for (uint32_t y = 0; y < down_; ++y)
        for (uint32_t x = 0; x < across_; ++x) {
            // Starting from 1 keeps the division below defined where a kind has no pixels, and
            // pulls the part towards 0 where there are few details.
            Sums sums{.details = {1, 1}};
            // Limited before subtracting, as these are unsigned.
            for (uint32_t row = std::max(y, 1u) - 1; row <= std::min(y + 1, down_ - 1); ++row)
                for (uint32_t column = std::max(x, 1u) - 1; column <= std::min(x + 1, across_ - 1);
                     ++column) {
                    const Sums& block = blocks[size_t{row} * across_ + column];
                    // The block itself counts 4, those beside, above and below it 2, and the
                    // corners 1.
                    const float weight = (row == y ? 2.0f : 1.0f) * (column == x ? 2.0f : 1.0f);
                    for (size_t kind = 0; kind < sums.details.size(); ++kind) {
                        sums.details[kind] += weight * block.details[kind];
                        sums.explained[kind] += weight * block.explained[kind];
                    }
                    sums.changes += weight * block.changes;
                    sums.count += weight * block.count;
                }
            const size_t place = size_t{y} * across_ + x;
            const Kinds trust{followed.HasMoved(kBlock * x, kBlock * y) ? 1 : kOfStill, 1};
            float rest = sums.changes;
            for (size_t kind = 0; kind < sums.details.size(); ++kind) {
                // The least squares solution for how much of the details to add, within limits: at
                // most half of them is added, and at most 1.3 times taken away.
                const float details = sums.details[kind], explained = sums.explained[kind],
                            part = trust[kind] * std::clamp(explained / details, kAllNoise, kMostMissing);
                parts_[place][kind] = part;
                // The sum of squares that is left after adding `part` of the details, also if the
                // part was limited. With changes of 50, details of 100 and 40 explained, the part
                // is 0.4 and 50 + 0.4 * (40 - 80) = 34 remains.
                rest += part * (part * details - 2 * explained);
            }
            // From this block alone, unlike the sums over its surroundings.
            squares_[place] = blocks[place].steps / blocks[place].count;
            textures_[place] = (sums.details[0] + sums.details[1]) / sums.count;
            rests_[place] = std::max(rest / sums.count, kLeast);
        }
}

FittedPicture::Counts FittedPicture::CountMoved(const ByteRows& now, const FollowedPicture& followed,
                                                uint32_t step, uint32_t first) const {
    // Rows count by `steps_`, columns by the absolute difference; the last of either takes
    // whatever is larger.
    Counts all{};
    std::mutex mutex;
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        // Bands count on their own and take the lock once, when they add up.
        Counts counts{};
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t *const present = now[int64_t{y} * step + first],
                                 *const last = &pixels_[size_t{y} * width_],
                                 *const steps = &steps_[size_t{y} * width_];
            for (uint32_t left = 0; left < width_; left += kBlock) {
                if (!followed.HasMoved(left, y)) continue;
                for (uint32_t x = left; x < std::min(left + kBlock, width_); ++x)
                    ++counts[std::min<size_t>(steps[x], counts.size() - 1)]
                            [std::min<size_t>(size_t(std::abs(present[x] - last[x])), counts[0].size() - 1)];
            }
        }
        const std::lock_guard lock(mutex);
        for (size_t i = 0; i < all.size(); ++i)
            for (size_t j = 0; j < all[i].size(); ++j) all[i][j] += counts[i][j];
    });
    return all;
}

/// Between pixels, texture changes more than noise does, and in each picture by something else. So pixels
/// without any tell, or the smoothest ones where there are few. Those whose moves weren't found count little.
void FittedPicture::MeasureMoved(const Counts& counts) {
    constexpr float kSmoothest = 0.12f, kSmooth = 0.35f, kNoise = 2, kRounding = 0.9f, kLeast = 0.3f;
    std::array<float, std::tuple_size_v<Counts>> sums;
    for (size_t i = 0; i < counts.size(); ++i)
        sums[i] = float(std::accumulate(counts[i].begin(), counts[i].end(), 0u));
    const float moved = std::accumulate(sums.begin(), sums.end(), 0.0f);
    // Without moved blocks, the part and the noise keep their initial values.
    if (moved == 0) return;
    movedPart_ = moved / float(pixels_.size());
    // A high start, so that few differences are left out before the rounds below narrow it down.
    float deviation = 16;
    // The first pass takes the smoothest 12% of the moved pixels. The second also takes those
    // whose details are small against the deviation found by the first.
    for (const float smooth : {0.0f, kSmooth}) {
        std::array<float, std::tuple_size_v<Counts::value_type>> changes{};
        const float end = kFiner * smooth * deviation;
        float wanted = kSmoothest * moved;
        for (size_t i = 0; i < counts.size(); ++i) {
            if (sums[i] == 0) continue;
            // Goes from smooth to textured until enough are found. If 1200 are wanted and the
            // first rows have 1000 and 800 pixels, the first counts whole and the second by a
            // quarter. Rows below `end` count whole in any case: with a deviation of 5 it is about
            // 7.
            const float part = std::clamp(wanted / sums[i], std::clamp(end - float(i), 0.0f, 1.0f), 1.0f);
            for (size_t j = 0; j < changes.size(); ++j) changes[j] += part * float(counts[i][j]);
            wanted = std::max(wanted - part * sums[i], 0.0f);
        }
        // Each round weighs differences by the deviation of the round before: fully up to twice
        // the deviation, not at all from four times on. For 3 that is 6 and 12. So large
        // differences, as from moves that weren't found, drop out step by step.
        for (int round = 0; round < 8; ++round) {
            float sum = 0, count = 0;
            for (size_t j = 0; j < changes.size(); ++j) {
                const float weight = changes[j] * std::clamp(2 - float(j) / (kNoise * deviation), 0.0f, 1.0f);
                sum += weight * float(j * j);
                count += weight;
            }
            // The lower limit keeps the divisor above from becoming 0.
            deviation = count > 0 ? std::max(std::sqrt(sum / count), kLeast) : deviation;
        }
    }
    const float square = deviation * deviation;
    // A square, like the noise in `LimitShares`. A deviation of 2 gives 4 - 0.9 = 3.1; for 1 the
    // half is larger, 0.5.
    movedNoise_ = std::max(square - kRounding, square / 2);
}

float FittedPicture::FindLevel(float level) const {
    // `LimitShares` sets the coded part, so it should run before. With a level of 4, a moved noise
    // of 25 and half of the picture moved, the result is halfway between 4 and 5.25, 4.625, if
    // nothing is coded strongly.
    constexpr float kOfMoved = 1.05f, kMost = 2;
    return std::lerp(std::lerp(level, std::min(kOfMoved * std::sqrt(movedNoise_), kMost * level), movedPart_),
                     ofCoding_ * level, codedPart_);
}

/// Where hardly anything but noise differs, both pictures tell best how much that is. What is known of it may
/// be too little in smooth places, but where there is texture, more may come from that. Only strong coding
/// makes most textures differ by more than their moves do, which is noise, too, but those of fields always
/// do. Else texture that has moved never counts whole: what it lost between pixels would add up, in some
/// pictures more than in others.
void FittedPicture::LimitShares(const ByteRows& now, float deviation, const FollowedPicture& followed,
                                bool isField) {
    if (rests_.empty()) return;
    constexpr float kRoom = 1.1f, kMostInSmooth = 2.6f, kClear = 1.5f, kMoves = 0.45f, kCoding = 0.65f,
                    kMostOfMoved = 0.7f, kInFlat = 1.5f, kOfCoding = 2.5f;
    // Squares from here on. The lower limit is for the divisions by noise.
    const float noise = std::max(deviation * deviation, 0.01f),
                mostNoise = isField ? noise : std::max(noise, movedNoise_);
    // A copy, because finding the quartile reorders the values, while `rests_` must stay in the
    // order of the blocks.
    std::vector<float> rests = rests_, ofTextures;
    for (size_t i = 0; i < rests_.size(); ++i)
        ofTextures.push_back((rests_[i] - mostNoise) / (textures_[i] + mostNoise));
    const auto findQuarter = [](std::vector<float>& values) {
        const auto quarter = values.begin() + ptrdiff_t(values.size() / 4);
        std::ranges::nth_element(values, quarter);
        return *quarter;
    };
    const float least = kRoom * findQuarter(rests), ofTexture = findQuarter(ofTextures);
    // Up to 0.45 moves may explain it, from 0.65 on it is taken for coding; 0.55 counts half.
    codedPart_ = isField ? 0 : std::clamp((ofTexture - kMoves) / (kCoding - kMoves), 0.0f, 1.0f);
    if (codedPart_ > 0 && !followed.IsInPairs()) {
        // Sharp bars may differ as much where moves aren't quite found, but have no blocks.
        codedPart_ *= FindCodingNoise(now);
        // Used by `FindLevel`. With components in pairs it keeps its initial value.
        ofCoding_ = kOfCoding;
    }
    // After a cut, what is most alike still differs by much more than noise. So it does where coding is
    // strong.
    constexpr float kSureCut = 25, kNoCut = 15;
    // The product of two ratios to the noise, that of the least rest and that of the moved noise.
    // With 40, 20 and a noise of 6 it is 800 / 36, about 22, which counts as 0.72 of a cut; with a
    // noise of 8 it is 12.5 and none.
    const float strange = least * movedNoise_ / (noise * noise),
                ofCut = isField ? 0 : std::clamp((strange - kNoCut) / (kSureCut - kNoCut), 0.0f, 1.0f),
                goesOn = std::lerp(1 - ofCut, 1.0f, codedPart_);
    const float coding = 1.5f * ofTexture * codedPart_,
                mostOfMoved = std::lerp(kMostOfMoved, 1.0f, codedPart_),
                ofMoved = isField ? noise : std::lerp(movedNoise_, noise, codedPart_);
    for (size_t i = 0; i < shares_.size(); ++i) {
        const auto column = uint32_t(i % across_), row = uint32_t(i / across_);
        const bool hasMoved = followed.HasMoved(kBlock * column, kBlock * row);
        // Reaches 1 where texture is 1.5 times the noise. Smooth blocks may take up to 2.6 times
        // the known noise if the picture's least rest is that large; textured ones no more than
        // the noise itself, apart from the coding's part.
        const float own = hasMoved ? ofMoved : noise, texture = std::min(textures_[i] / (kClear * own), 1.0f),
                    inSmooth = std::min(least, kMostInSmooth * own), inTexture = std::min(least, own);
        Share& share = shares_[i];
        share = {.noise = std::lerp(inSmooth, inTexture, texture) + coding * textures_[i], .rest = rests_[i]};
        share.most = goesOn;
        if (!hasMoved) continue;
        share.most *= std::lerp(1.0f, mostOfMoved, texture);
        if (isField) continue;
        // In moved blocks, a rest above 1.5 times the noise is put down to details: it becomes a
        // factor for their mean square. A rest of 30 with noise of 10 leaves 15, and with squares
        // of 60 the factor is 0.25. The stronger the coding, the more stays in `rest`.
        share.rest = std::lerp(std::min(kInFlat * share.noise, rests_[i]), rests_[i], codedPart_);
        share.ofDetails = (rests_[i] - share.rest) / std::max(squares_[i], 1.0f);
    }
}

/// Between the middles of blocks their parts change step by step.
void FittedPicture::Draw(const ByteRows& last) {
    constexpr uint32_t kHalf = kBlock / 2;
    // The part at the middle of a column of blocks, interpolated between the middles above and
    // below the line. Above the first middle and below the last one it stays constant. It is
    // divided by `kFiner` since the details are in quarters.
    const auto partAt = [&](uint32_t column, uint32_t line, size_t kind) {
        const uint32_t place = std::max(line, kHalf) - kHalf, row = place / kBlock,
                       next = std::min(row + 1, down_ - 1);
        const Kinds* const parts = &parts_[std::min(column, across_ - 1)];
        return std::lerp(parts[size_t{row} * across_][kind], parts[size_t{next} * across_][kind],
                         line < kHalf ? 0.0f : float(place % kBlock) / kBlock) /
               kFiner;
    };
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t* const line = last[y];
            const int16_t* const details = &details_[size_t{y} * width_];
            const uint8_t* const faint = &faint_[size_t{y} * width_];
            uint8_t* const out = &pixels_[size_t{y} * width_];
            // From the middle of a block to that of the next one.
            for (uint32_t column = 0; column <= across_; ++column) {
                const uint32_t left = column == 0 ? 0 : column * kBlock - kHalf,
                               right = std::min(column * kBlock + kHalf, width_);
                Kinds from, growth;
                for (size_t kind = 0; kind < from.size(); ++kind) {
                    from[kind] = partAt(std::max(column, 1u) - 1, y, kind);
                    growth[kind] = (partAt(column, y, kind) - from[kind]) / kBlock;
                }
                for (uint32_t x = left; x < right; ++x) {
                    // Distance from the middle where the strip begins; adding first keeps the
                    // unsigned value from wrapping.
                    const auto way = float(x + kHalf - column * kBlock);
                    // Though `Compare` sorted pixels into two kinds, they are blended here, so no
                    // border shows between clear and faint places.
                    const float part = std::lerp(from[0] + way * growth[0], from[1] + way * growth[1],
                                                 float(faint[x]) / 255);
                    out[x] =
                        uint8_t(std::clamp(float(line[x]) + part * float(details[x]) + 0.5f, 0.0f, 255.0f));
                }
            }
        }
    });
}

/// Faint texture that both pictures show would be lost. Single blocks know too little of it, and would change
/// their minds with each picture.
float FittedPicture::PartToClean(const std::vector<Sums>& blocks) {
    constexpr float kMost = 0.5f, kNoTexture = 0.012f, kTexture = 0.017f, kClean = 1, kNoisy = 5;
    float shared = 0, changes = 0.01f, count = 0;
    for (const Sums& block : blocks) {
        // The faint details of the last picture times what the present has in their place, its
        // difference included. Noise cancels out in this sum, texture in both pictures adds up.
        shared += block.details[1] + block.explained[1];
        changes += block.changes;
        count += block.count;
    }
    const auto partOf = [](float value, float from, float to) {
        return std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    };
    // The first limits are in falling order, so the result is 1 up to 0.012 and 0 from 0.017 on.
    // Without shared texture, a deviation of 3 is halfway from 1 to 5 and gives 0.5 * 0.5 = 0.25.
    return kMost * partOf(shared / changes, kTexture, kNoTexture) *
           partOf(std::sqrt(changes / count), kClean, kNoisy);
}

/// What stands still loses its noise with time, and gets faint texture back.
void FittedPicture::Clean(const ByteRows& now, const FollowedPicture& followed, uint32_t step,
                          uint32_t first) {
    clean_.resize(pixels_.size());
    const uint32_t pair = followed.IsInPairs() ? 2 : 1;
    // Limits the line before applying `step`, so that the lines above and below come from the same
    // field.
    const auto lineAt = [&](int64_t y) {
        return now[std::clamp<int64_t>(y, 0, int64_t{height_} - 1) * step + first];
    };
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        std::vector<int16_t> sums(width_ + 2 * pair), details(width_);
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t *const line = lineAt(y), *const faint = &faint_[size_t{y} * width_];
            uint8_t* const out = &clean_[size_t{y} * width_];
            // Still blocks keep this copy, and so does the whole picture if there is nothing to
            // clean.
            std::copy_n(line, width_, out);
            if (partToClean_ == 0) continue;
            FindLineDetails({lineAt(int64_t{y} - 1), line, lineAt(int64_t{y} + 1)}, pair, sums,
                            details.data());
            for (uint32_t left = 0; left < width_; left += kBlock) {
                if (!followed.HasMoved(left, y)) continue;
                for (uint32_t x = left; x < std::min(left + kBlock, width_); ++x) {
                    // `faint_` comes from the last picture, the details from the present one. With
                    // a part of 0.5, a wholly faint pixel and a detail of 8 (two steps), the pixel
                    // gets darker by 1.
                    const float noise = partToClean_ / (255 * kFiner) * float(faint[x]) * float(details[x]);
                    out[x] = uint8_t(std::clamp(float(line[x]) - noise + 0.5f, 0.0f, 255.0f));
                }
            }
        }
    });
}

}  // namespace sim
