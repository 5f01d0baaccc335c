#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/surface_ring.h"

namespace mmd {

/// Film that was found in a video. Frame rate converters can then interpolate between film pictures.
struct FilmCadence {
    enum class Kind : uint8_t { Film24 = 1, Film30 = 2 };  ///< film pictures a second

    Kind kind{};
    uint32_t phase = 0;  ///< position in the pulldown cycle; 1 begins a film picture, for 3:2 the longer one

    bool operator==(const FilmCadence&) const = default;
};

/// Returns the film that a match means; empty for other kinds of pulldown. `distance`: how many fields the
/// picture lies after the last one that was matched.
std::optional<FilmCadence> FilmCadenceOf(const CadenceMatch& match, int distance);

/// Finds film in a stream of 60 progressive frames a second, where pictures repeat as in 3:2 or 2:2 pulldown.
class FrameCadence {
public:
    explicit FrameCadence(GpuDevice& device) : detector_(device) {}

    struct Wanted {
        bool finds24 = false;
        bool finds30 = false;
    };
    /// Takes the next frame, which is shown for `duration`, in units of 100 ns. Returns the film; empty until
    /// one of the wanted kinds was found for long enough.
    std::optional<FilmCadence> Detect(VideoSurface& frame, int64_t duration, const Wanted& wanted);
    void Restart();

private:
    static constexpr size_t kFrames = 5;

    bool Keep(VideoSurface& frame);

    CadenceDetector detector_;
    SurfaceRing frames_{kFrames};
    uint32_t regularCount_ = 0;  ///< frames in a row that lasted a sixtieth of a second
    bool isFound_ = false;       ///< film was found for long enough
};

}  // namespace mmd
