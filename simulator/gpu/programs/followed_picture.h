#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/camera_move.h"
#include "simulator/gpu/programs/vectors.h"

namespace sim {

/// The last picture as the new one shows it: in its light, and each block comes from where it was. What has
/// moved too far, or was hidden, stays in its place. The new picture may take the last one's memory.
class FollowedPicture {
public:
    static constexpr int kDigits = 6, kParts = 1 << kDigits;  ///< of a pixel, in which ways are told

    /// `step` and `first` tell which lines of the new picture belong to the field. `hints` may tell where its
    /// blocks were, row by row.
    FollowedPicture(const ByteRows& now, const ByteRows& last, uint32_t step = 1, uint32_t first = 0,
                    std::vector<Vector> hints = {});

    ByteRows Rows();
    /// Chroma, whose kinds of bytes take turns.
    bool IsInPairs() const { return isInPairs_; }
    bool HasMoved(uint32_t x, uint32_t y) const {
        return ways_[y / kBlock * size_t(across_) + x / kBlock] != Vector{};
    }

private:
    static constexpr int32_t kBlock = 16, kFar = 32, kMargin = kFar + kBlock;
    static constexpr uint32_t kSame = kBlock * kBlock / 4;  ///< hardly a difference
    using Pixels = std::array<std::array<uint8_t, kBlock>, kBlock>;

    struct Place {
        int32_t column, row;
    };
    struct Match {
        Vector way;  ///< in whole pixels
        uint32_t difference;
    };

    template <typename Run>
    void ForEachRow(int32_t work, const Run& run);
    void Widen(const ByteRows& last);
    bool LooksPaired() const;
    void Relight();
    ByteRows LastRows();

    Vector& WayOf(int32_t column, int32_t row) { return ways_[size_t(row * across_ + column)]; }
    // Those at the edges begin earlier, so that they are whole.
    int32_t LeftOf(const Place& place) const { return std::min(place.column * kBlock, width_ - kBlock); }
    int32_t TopOf(const Place& place) const { return std::min(place.row * kBlock, height_ - kBlock); }
    const uint8_t* Now(const Place& place, int32_t y) const {
        return now_[int64_t{TopOf(place) + y} * step_ + first_] + LeftOf(place);
    }
    const uint8_t* Last(int32_t x, int32_t y) const {
        return &wide_[size_t(y + kMargin) * size_t(width_ + 2 * kMargin) + size_t(x + kMargin)];
    }

    uint32_t Compare(const Place& place, const Vector& way) const;
    uint32_t Compare(const Place& place, const Pixels& pixels) const;
    Match Stay(const Place& place) const;
    void Improve(Match& best, const Place& place, const Vector& way) const;
    Vector Search(const Place& place, const Vector& beside) const;
    Vector Choose(const Place& place);
    uint64_t CompareAll(const Vector& way) const;
    Vector FindCommonest() const;
    Vector WayOf(const Place& place, const CameraMove& camera) const;
    std::optional<CameraMove> FindCamera();
    Vector Refine(const Place& place, const Match& best) const;
    void Take(const Place& place, const Vector& way, Pixels& to, float growth = 0) const;
    void Follow(const Place& place, const CameraMove& camera, Vector& way, Pixels& pixels) const;
    void Keep(const Place& place, const Pixels& pixels);

    const ByteRows now_;
    const uint32_t step_, first_;
    const int32_t width_, height_, across_, down_;
    const std::vector<Vector> hints_;
    bool isInPairs_ = false;
    std::vector<uint8_t> wide_;   ///< the last picture, with a margin
    std::vector<uint8_t> found_;  ///< empty where nothing moves
    std::vector<Vector> ways_;    ///< of blocks
};

}  // namespace sim
