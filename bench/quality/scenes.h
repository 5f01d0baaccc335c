#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "photograph.h"
#include "simulator/player/frame.h"

namespace quality {

/// All of a photograph's luma in another size.
std::vector<float> TakeLuma(const Photograph& from, uint32_t width, uint32_t height);

/// The picture of a cinema film that a field on television shows: each lasts for three fields, then for two.
double AsCinemaFilm(int field);

/// How a film of photographs moves.
enum class Motion : uint8_t {
    Still,
    SlowPan,
    FastPan,
    Zoom,
    Layers,
    Cuts,
    Shaking,
    HandHeld,
    Steadied,  ///< the same by a filter that knows the hand's way until two pictures later
    Sway,
    Pauses,
    Waves,  ///< flow over it
    Wind,   ///< bends each part another way
    Rain,
    Snow
};

/// A film whose truth is known at any time and in any size.
class Scene {
public:
    static constexpr uint32_t kWidth = 640, kHeight = 360;

    /// The first photograph, or what follows it where more than one is needed.
    Scene(std::span<const Photograph> photographs, size_t first, Motion motion)
        : photographs_(photographs), first_(first), motion_(motion) {}

    /// `time` counts the pictures of a progressive film.
    sim::Frame At(double time, uint32_t width = kWidth, uint32_t height = kHeight) const;

private:
    const std::span<const Photograph> photographs_;
    const size_t first_;
    const Motion motion_;
};

}  // namespace quality
