#include "simulator/gpu/programs/fitted_picture.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

constexpr int kFiner = 4;  // than steps of 255

}  // namespace

FittedPicture::FittedPicture(const ByteRows& now, FollowedPicture& followed, uint32_t step, uint32_t first)
    : width_(followed.Rows().Width()),
      height_(followed.Rows().Height()),
      across_((width_ + kBlock - 1) / kBlock),
      down_((height_ + kBlock - 1) / kBlock),
      details_(size_t{width_} * height_),
      parts_(size_t{across_} * down_),
      textures_(parts_.size()),
      rests_(parts_.size()),
      shares_(parts_.size()),
      pixels_(details_.size()) {
    if (pixels_.empty()) return;
    const ByteRows last = followed.Rows();
    Fit(Compare(now, last, followed.IsInPairs() ? 2 : 1, step, first));
    Draw(last);
}

ByteRows FittedPicture::Rows() { return {Buffer{std::as_writable_bytes(std::span(pixels_))}, width_}; }

std::vector<FittedPicture::Sums> FittedPicture::Compare(const ByteRows& now, const ByteRows& last,
                                                        uint32_t pair, uint32_t step, uint32_t first) {
    std::vector<Sums> blocks(parts_.size());
    ForEachBand(down_ * kBlock, width_, [&](uint32_t begin, uint32_t end) {
        std::vector<int16_t> sums(width_ + 2 * pair);  // over three lines
        for (uint32_t y = begin; y < std::min(end, height_); ++y) {
            const uint8_t *const above = last[int64_t{y} - 1], *const line = last[y],
                                 *const below = last[y + 1], *const present = now[int64_t{y} * step + first];
            for (uint32_t x = 0; x < width_; ++x) sums[x + pair] = int16_t(above[x] + 2 * line[x] + below[x]);
            for (uint32_t i = 0; i < pair; ++i) {
                sums[i] = sums[i + pair];
                sums[width_ + pair + i] = sums[width_ + i];
            }
            int16_t* const details = &details_[size_t{y} * width_];
            for (uint32_t x = 0; x < width_; ++x)
                details[x] = int16_t((16 * line[x] - sums[x] - 2 * sums[x + pair] - sums[x + 2 * pair]) /
                                     (16 / kFiner));
            for (uint32_t left = 0; left < width_; left += kBlock) {
                int square = 0, explained = 0, changes = 0;
                const uint32_t right = std::min(left + kBlock, width_);
                for (uint32_t x = left; x < right; ++x) {
                    const int change = present[x] - line[x];
                    square += details[x] * details[x];
                    explained += details[x] * change;
                    changes += change * change;
                }
                Sums& block = blocks[size_t{y / kBlock} * across_ + left / kBlock];
                block.details += float(square) / (kFiner * kFiner);
                block.explained += float(explained) / kFiner;
                block.changes += float(changes);
                block.count += float(right - left);
            }
        }
    });
    return blocks;
}

/// Each block with those around it, which count less.
void FittedPicture::Fit(const std::vector<Sums>& blocks) {
    constexpr float kAllNoise = -1.3f, kMostMissing = 0.5f, kLeast = 0.01f;
    for (uint32_t y = 0; y < down_; ++y)
        for (uint32_t x = 0; x < across_; ++x) {
            Sums sums{.details = 1};
            for (uint32_t row = std::max(y, 1u) - 1; row <= std::min(y + 1, down_ - 1); ++row)
                for (uint32_t column = std::max(x, 1u) - 1; column <= std::min(x + 1, across_ - 1);
                     ++column) {
                    const Sums& block = blocks[size_t{row} * across_ + column];
                    const float weight = (row == y ? 2.0f : 1.0f) * (column == x ? 2.0f : 1.0f);
                    sums.details += weight * block.details;
                    sums.explained += weight * block.explained;
                    sums.changes += weight * block.changes;
                    sums.count += weight * block.count;
                }
            const float part = std::clamp(sums.explained / sums.details, kAllNoise, kMostMissing);
            const float rest = sums.changes - 2 * part * sums.explained + part * part * sums.details;
            const size_t place = size_t{y} * across_ + x;
            parts_[place] = part;
            textures_[place] = sums.details / sums.count;
            rests_[place] = std::max(rest / sums.count, kLeast);
        }
}

/// Where hardly anything but noise differs, both pictures tell best how much that is. What is known of it may
/// be too little in smooth places, but where there is texture, more may come from that.
void FittedPicture::LimitShares(float deviation) {
    if (rests_.empty()) return;
    constexpr float kRoom = 1.1f, kMostInSmooth = 2.6f, kMostInTexture = 1.6f, kClear = 1.5f;
    const float noise = std::max(deviation * deviation, 0.01f);
    std::vector<float> rests = rests_;
    const auto quarter = rests.begin() + ptrdiff_t(rests.size() / 4);
    std::ranges::nth_element(rests, quarter);
    const float least = kRoom * *quarter, inSmooth = std::min(least, kMostInSmooth * noise),
                inTexture = std::min(least, kMostInTexture * noise);
    for (size_t i = 0; i < shares_.size(); ++i) {
        const float texture = std::min(textures_[i] / (kClear * noise), 1.0f);
        shares_[i] = std::lerp(inSmooth, inTexture, texture) / rests_[i];
    }
}

/// Between the middles of blocks their parts change step by step.
void FittedPicture::Draw(const ByteRows& last) {
    constexpr uint32_t kHalf = kBlock / 2;
    const auto partAt = [&](uint32_t column, uint32_t line) {
        const uint32_t place = std::max(line, kHalf) - kHalf, row = place / kBlock,
                       next = std::min(row + 1, down_ - 1);
        const float* const parts = &parts_[std::min(column, across_ - 1)];
        return std::lerp(parts[size_t{row} * across_], parts[size_t{next} * across_],
                         line < kHalf ? 0.0f : float(place % kBlock) / kBlock);
    };
    ForEachBand(height_, width_, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t* const line = last[y];
            const int16_t* const details = &details_[size_t{y} * width_];
            uint8_t* const out = &pixels_[size_t{y} * width_];
            // From the middle of a block to that of the next one.
            for (uint32_t column = 0; column <= across_; ++column) {
                const uint32_t left = column == 0 ? 0 : column * kBlock - kHalf,
                               right = std::min(column * kBlock + kHalf, width_);
                const float from = partAt(std::max(column, 1u) - 1, y) / kFiner,
                            to = partAt(column, y) / kFiner;
                for (uint32_t x = left; x < right; ++x) {
                    const float part = from + (to - from) * float(x + kHalf - column * kBlock) / kBlock;
                    out[x] =
                        uint8_t(std::clamp(float(line[x]) + part * float(details[x]) + 0.5f, 0.0f, 255.0f));
                }
            }
        }
    });
}

}  // namespace sim
