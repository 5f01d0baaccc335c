#pragma once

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
    /// Once it is roughly known which deviation the noise of new pixels has.
    void LimitShares(float deviation);
    /// How much it may count beside a new pixel: the less, the more else there is in which both differ around
    /// here.
    float MostShare(uint32_t x, uint32_t y) const {
        return shares_[size_t{y / kBlock} * across_ + x / kBlock];
    }

private:
    static constexpr uint32_t kBlock = 16;

    struct Sums {
        float details = 0;    ///< squares
        float explained = 0;  ///< details times changes
        float changes = 0;    ///< squares
        float count = 0;
    };

    std::vector<Sums> Compare(const ByteRows& now, const ByteRows& last, uint32_t pair, uint32_t step,
                              uint32_t first);
    void Fit(const std::vector<Sums>& blocks);
    void Draw(const ByteRows& last);

    const uint32_t width_, height_, across_, down_;
    std::vector<int16_t> details_;  ///< how far pixels are from their surroundings, `kFiner` times
    std::vector<float> parts_;      ///< of them that are missing, by blocks
    std::vector<float> textures_;   ///< squares of details, by blocks
    std::vector<float> rests_;      ///< squares of what both pictures differ in, by blocks
    std::vector<float> shares_;
    std::vector<uint8_t> pixels_;
};

}  // namespace sim
