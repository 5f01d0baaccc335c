#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/film_noise.h"

namespace mmd {

/// A video of a textured wall that never repeats, by a camera with a known path.
struct ShakyVideo {
    /// Where the camera looks, in pixels of the wall.
    struct Position {
        float x = 0, y = 0;
    };

    float shake = 9;    ///< amplitude, in pixels
    float panX = 0;     ///< speed of the camera, in pixels for each frame
    float walk = 0;     ///< speed of a person in front of the wall, in pixels for each frame
    uint32_t bars = 0;  ///< height of the black bars at the top and the bottom
    int cut = 100000;   ///< the frame with which another scene begins

    static constexpr int kCycle = 7;  ///< frames after which the shaking repeats
    /// Whether the same pictures repeat in a cycle.
    bool IsCycle() const { return panX == 0 && walk == 0 && cut == 100000; }

    /// The camera's position in a frame.
    Position At(int frame) const {
        // Each frame moves in another direction than the one before.
        constexpr std::array<Position, kCycle> kJolts{
            {{1, -0.4f}, {-0.7f, 0.6f}, {0.5f, -1}, {-1, 0.3f}, {0.8f, 0.9f}, {-0.3f, -0.8f}, {-0.3f, 0.4f}}};
        const Position& jolt = kJolts[static_cast<size_t>(frame) % kJolts.size()];
        const float scene = frame >= cut ? 3000 : 0;
        return {scene + panX * static_cast<float>(frame) + shake * jolt.x, shake * jolt.y};
    }
    /// The luma of the wall.
    static float Wall(float x, float y) {
        return 40 + 90 * FilmNoise(x / 5, y / 5) + 90 * FilmNoise(x / 31, y / 31);
    }

    OwnedSurface Draw(FeatureBed& bed, int frame, uint32_t width, uint32_t height) const {
        const Position position = At(frame);
        return bed.Paint(
            [&](uint32_t x, uint32_t y) {
                if (y < bars || y >= height - bars) return 16;
                // A person, 80 pixels wide, who starts at column 60 and has the texture of another part of
                // the wall.
                constexpr float kBody = 80;
                const float body = static_cast<float>(x) - 60 - walk * static_cast<float>(frame);
                if (walk != 0 && y > height / 3 && body >= 0 && body < kBody)
                    return static_cast<int>(Wall(body, static_cast<float>(y) + 2000));
                return static_cast<int>(
                    Wall(static_cast<float>(x) + position.x, static_cast<float>(y) + position.y));
            },
            [&](uint32_t x, uint32_t y) {
                if (2 * y < bars || 2 * y >= height - bars) return std::pair{128, 128};
                const float wall =
                    Wall(static_cast<float>(2 * x) + position.x, static_cast<float>(2 * y) + position.y);
                return std::pair{static_cast<int>(wall / 2 + 60), 128};
            },
            width, height);
    }
    /// Finds the camera's position by the centre of a picture. `at(x, y)` returns the picture's luma, `zoom`
    /// is the size of the wall's pixels in the picture's, and `near` is about where the result should be.
    template <typename At>
    static Position FindPosition(uint32_t width, uint32_t height, At at, float zoom, const Position& near) {
        constexpr int kSide = 32;
        const float middleX = static_cast<float>(width) / 2, middleY = static_cast<float>(height) / 2;
        const auto difference = [&](const Position& position) {
            float sum = 0;
            for (int v = -kSide; v <= kSide; v += 4)
                for (int u = -kSide; u <= kSide; u += 4)
                    sum +=
                        std::fabs(at(width / 2 + uint32_t(u), height / 2 + uint32_t(v)) -
                                  Wall((static_cast<float>(u) + 0.5f) * zoom - 0.5f + middleX + position.x,
                                       (static_cast<float>(v) + 0.5f) * zoom - 0.5f + middleY + position.y));
            return sum;
        };
        // Searches around `near` in steps of 2 pixels, then around the best position in smaller ones.
        Position best = near;
        for (const auto& [reach, size] : {std::pair{10, 2.0f}, {2, 1.0f}, {4, 0.25f}}) {
            const Position from = best;
            float least = INFINITY;
            for (int v = -reach; v <= reach; ++v)
                for (int u = -reach; u <= reach; ++u) {
                    const Position position{from.x + size * static_cast<float>(u),
                                            from.y + size * static_cast<float>(v)};
                    const float found = difference(position);
                    if (found >= least) continue;
                    least = found;
                    best = position;
                }
        }
        return best;
    }
    static Position FindPosition(FeatureBed& bed, const VideoSurface& picture, float zoom,
                                 const Position& near) {
        bed.device.MainWriter()->SubmitCommitted();
        const auto at = [&](uint32_t x, uint32_t y) {
            return static_cast<float>(std::to_integer<int>(bed.Row(picture, /*plane=*/0, y)[x]));
        };
        return FindPosition(picture.GetWidth(), picture.GetHeight(), at, zoom, near);
    }
    /// How much a video shakes: the mean distance of the camera's positions from the midpoint between those
    /// of the frames before and after, in pixels.
    static float Jitter(const std::vector<Position>& positions) {
        float sum = 0;
        for (size_t i = 1; i + 1 < positions.size(); ++i)
            sum += std::hypot(positions[i].x - (positions[i - 1].x + positions[i + 1].x) / 2,
                              positions[i].y - (positions[i - 1].y + positions[i + 1].y) / 2);
        return sum / static_cast<float>(positions.size() - 2);
    }
};

}  // namespace mmd
