#include "videoproc/features/enhance/fields/frame_cadence.h"

#include <utility>

#include "videoproc/features/enhance/surface_rect_copy.h"

namespace mmd {

/// Converts a match for frame rate converters, which only know 3:2 and 2:2 pulldown.
std::optional<FilmCadence> FilmCadenceOf(const CadenceMatch& match, int distance) {
    if (match.type != kCadence22 && match.type != kCadence32) return {};
    const bool is24 = match.type == kCadence32;
    const int period = is24 ? 5 : 2;
    // The match's phase is that of the field after it. Its cycles begin one field before those of
    // `FilmCadence`: position 2 is phase 1 there, and position 1 the last phase.
    const int position = static_cast<int>(match.phase) + distance - 1;
    const int phase = (position - 2 + period) % period + 1;
    return FilmCadence{is24 ? FilmCadence::Kind::Film24 : FilmCadence::Kind::Film30,
                       static_cast<uint32_t>(phase)};
}

void FrameCadence::Restart() {
    detector_.Restart();
    frames_.Clear();
    regularCount_ = 0;
    isFound_ = false;
}

/// Looks for film once five frames in a row were shown for a sixtieth of a second.
std::optional<FilmCadence> FrameCadence::Detect(VideoSurface& frame, int64_t duration, const Wanted& wanted) {
    constexpr int64_t kShortest = 166'001, kLongest = 166'999;  // about a sixtieth of a second, in 100 ns
    constexpr uint32_t kRegular = 5;
    const bool isRegular = duration >= kShortest && duration <= kLongest;
    const uint32_t before = std::exchange(regularCount_, isRegular ? regularCount_ + 1 : 0);
    if (!isFound_ && (!isRegular || before < kRegular)) return {};
    if (!Keep(frame)) return {};

    // The detector compares fields, so it gets the top and the bottom fields of the frames by turns.
    FieldWindow window;
    for (size_t age = 0; age < frames_.Count(); ++age)
        window.fields[kFrames - 1 - age] =
            frames_.At(age)->GetPlane(age % 2 == 0 ? PlaneRole::TopField : PlaneRole::BottomField);
    detector_.Detect(window);
    // The match ends before the window's middle, which is two frames older than the newest one.
    const auto film = FilmCadenceOf(detector_.Match(), /*distance=*/3);
    if (!film || !(film->kind == FilmCadence::Kind::Film24 ? wanted.finds24 : wanted.finds30)) return {};
    isFound_ = isFound_ || detector_.Match().runLength == kLongestRun;
    return isFound_ ? film : std::nullopt;
}

/// Copies the frame, as applications may reuse its surface before the next ones are compared with it.
bool FrameCadence::Keep(VideoSurface& frame) {
    const bool isKept = frames_.Advance(frame.Device(), frame.GetWidth(), frame.GetHeight(),
                                        frame.GetFormat(), frame.IsProtected()) == Status::Ok &&
                        CopyPicture(*frames_.At(0), frame) == Status::Ok;
    if (!isKept) frames_.Clear();
    return isKept;
}

}  // namespace mmd
