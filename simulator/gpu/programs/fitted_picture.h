#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/followed_picture.h"

namespace sim {

/// The last picture with as much fine detail as the new one has at the same place. What it lost between
/// pixels comes back, and where there is no texture, the rest of its noise goes: only the new picture's own
/// noise can't be told from it.
class FittedPicture {
public:
    /// `step` and `first` tell which lines of the new picture belong to the field.
    FittedPicture(const ByteRows& now, FollowedPicture& last, uint32_t step = 1, uint32_t first = 0);

    ByteRows Rows();
    /// Takes most of the finest noise out of the new picture where neither has texture.
    void Clean(const ByteRows& now, const FollowedPicture& followed, uint32_t step, uint32_t first);
    /// Of that.
    const uint8_t* CleanLine(uint32_t y) const { return &clean_[size_t{y} * width_]; }
    /// Once it is roughly known which deviation the noise of new pixels has.
    void LimitShares(const ByteRows& now, float deviation, const FollowedPicture& followed,
                     bool isField = false);
    /// How much it may count beside a new pixel: the less, the more else there is in which both differ around
    /// here. What has moved does so where it has details, and hardly beside them.
    float MostShare(uint32_t x, uint32_t y) const {
        const Share& share = shares_[size_t{y / kBlock} * across_ + x / kBlock];
        const float steps = steps_[size_t{y} * width_ + x];
        return std::min(share.noise / (share.rest + share.ofDetails * steps * steps), share.most);
    }
    /// By how much both differ by noise alone, once shares are limited. `level` is what is known of that
    /// without them.
    float FindLevel(float level) const;

private:
    static constexpr uint32_t kBlock = 16;

    /// Of clear details, and of those that are hardly more than noise.
    using Kinds = std::array<float, 2>;

    struct Sums {
        Kinds details{};    ///< squares
        Kinds explained{};  ///< details times changes
        float changes = 0;  ///< squares
        float steps = 0;    ///< squares
        float count = 0;
    };

    /// Of a block.
    struct Share {
        float noise = 0;      ///< in which both may differ
        float rest = 0;       ///< in which they do, without details
        float ofDetails = 0;  ///< the same for each square of a step
        float most = 1;
    };

    /// How many pixels that have moved have details and changes of so many steps. The last ones have more.
    using Counts = std::array<std::array<uint32_t, 64>, 64>;

    template <typename Add>
    void AddLines(std::vector<Sums>& blocks, const Add& add) const;
    void FindLineDetails(const std::array<const uint8_t*, 3>& lines, uint32_t pair,
                         std::vector<int16_t>& sums, int16_t* details) const;
    void FindDetails(const ByteRows& last, uint32_t pair);
    void FindFaint(float deviation, uint32_t pair);
    std::vector<Sums> Compare(const ByteRows& now, const ByteRows& last, uint32_t pair, uint32_t step,
                              uint32_t first);
    void Fit(const std::vector<Sums>& blocks, const FollowedPicture& followed);
    void Draw(const ByteRows& last);
    static float PartToClean(const std::vector<Sums>& blocks);
    Counts CountMoved(const ByteRows& now, const FollowedPicture& followed, uint32_t step,
                      uint32_t first) const;
    void MeasureMoved(const Counts& counts);

    const uint32_t width_, height_, across_, down_;
    std::vector<int16_t> details_;  ///< how far pixels are from their surroundings, `kFiner` times
    std::vector<uint8_t> faint_;    ///< to which part of 255 they are of the second kind
    std::vector<uint8_t> steps_;    ///< how large they are around each pixel, `kFiner` times
    std::vector<Kinds> parts_;      ///< of them that are missing, by blocks
    std::vector<float> textures_;   ///< squares of details, by blocks
    std::vector<float> rests_;      ///< squares of what both pictures differ in, by blocks
    std::vector<float> squares_;    ///< of steps, by blocks
    std::vector<Share> shares_;
    std::vector<uint8_t> pixels_, clean_;
    float partToClean_ = 0;
    float movedPart_ = 0;   ///< of the picture
    float movedNoise_ = 0;  ///< there, as a square
    float ofCoding_ = 1;    ///< how much more of it there is than of noise that is known
    float codedPart_ = 0;   ///< 1 where strong coding makes more of the changes than noise
};

}  // namespace sim
