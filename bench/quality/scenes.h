#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "photograph.h"
#include "simulator/player/frame.h"

namespace quality {

/// Resizes the luma of a whole photograph.
std::vector<float> TakeLuma(const Photograph& from, uint32_t width, uint32_t height);

/// Which picture of a cinema film a television field shows, with 3:2 pulldown: pictures last for three and
/// two fields in turn.
double AsCinemaFilm(int field);

/// How the picture moves in a test film that is made from photographs.
enum class Motion : uint8_t {
    Still,
    SlowPan,
    FastPan,
    Zoom,
    Layers,
    Cuts,
    Shaking,
    HandHeld,
    Steadied,  ///< `HandHeld` after ideal stabilisation
    Sway,
    Pauses,
    Waves,  ///< the picture is distorted as if seen through water
    Wind,   ///< parts of the picture sway independently, as grass does
    Rain,
    Snow
};

/// A test film that is computed from photographs. It can be drawn for any time and in any size, so the
/// correct result of deinterlacing, frame interpolation or scaling is known.
class Scene {
public:
    static constexpr uint32_t kWidth = 640, kHeight = 360;

    /// Starts with photograph `first`; scenes that need more of them take the following ones.
    Scene(std::span<const Photograph> photographs, size_t first, Motion motion)
        : photographs_(photographs), first_(first), motion_(motion) {}

    /// `time` is counted in pictures; fractions lie between two of them.
    sim::Frame At(double time, uint32_t width = kWidth, uint32_t height = kHeight) const;

private:
    const std::span<const Photograph> photographs_;
    const size_t first_;
    const Motion motion_;
};

}  // namespace quality
