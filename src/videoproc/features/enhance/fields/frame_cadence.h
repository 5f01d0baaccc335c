#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/surface_ring.h"

namespace mmd {

/// Film in a stream, as a converter of frame rates wants to know it.
struct FilmCadence {
    enum class Kind : uint8_t { Film24 = 1, Film30 = 2 };

    Kind kind{};
    uint32_t phase = 0;  ///< from 1 on

    bool operator==(const FilmCadence&) const = default;
};

/// What a match means for the picture that lies so many fields after its last one.
std::optional<FilmCadence> FilmCadenceOf(const CadenceMatch& match, int distance);

/// Finds film among whole frames, which repeat at 60 a second. One object for a stream.
class FrameCadence {
public:
    explicit FrameCadence(GpuDevice& device) : detector_(device) {}

    struct Wanted {
        bool finds24 = false;
        bool finds30 = false;
    };
    /// Looks at a frame that is shown for `duration`, in units of 100 ns. The answer is empty as long as no
    /// film of the wanted kinds was found.
    std::optional<FilmCadence> Detect(VideoSurface& frame, int64_t duration, const Wanted& wanted);
    void Restart();

private:
    static constexpr size_t kFrames = 5;

    bool Keep(VideoSurface& frame);

    CadenceDetector detector_;
    SurfaceRing frames_{kFrames};
    uint32_t regularCount_ = 0;  ///< frames in a row that lasted a sixtieth of a second
    bool isFound_ = false;
};

}  // namespace mmd
