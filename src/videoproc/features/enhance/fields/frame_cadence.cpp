#include "videoproc/features/enhance/fields/frame_cadence.h"

#include <algorithm>
#include <utility>

#include "videoproc/common/kept_surface.h"
#include "videoproc/features/enhance/surface_rect_copy.h"

namespace mmd {

std::optional<FilmCadence> FilmCadenceOf(const CadenceMatch& match, int distance) {
    if (match.type != kCadence22 && match.type != kCadence32) return {};
    const bool is24 = match.type == kCadence32;
    const int period = is24 ? 5 : 2;
    const int phase = (static_cast<int>(match.phase) + distance - 1 + period) % period + 1;
    return FilmCadence{is24 ? FilmCadence::Kind::Film24 : FilmCadence::Kind::Film30,
                       static_cast<uint32_t>(phase)};
}

void FrameCadence::Restart() {
    detector_.Restart();
    count_ = regularCount_ = 0;
    isFound_ = false;
}

std::optional<FilmCadence> FrameCadence::Detect(VideoSurface& frame, int64_t duration, const Wanted& wanted) {
    constexpr int64_t kShortest = 166'001, kLongest = 166'999;
    constexpr uint32_t kRegular = 5;
    const bool isRegular = duration >= kShortest && duration <= kLongest;
    const uint32_t before = std::exchange(regularCount_, isRegular ? regularCount_ + 1 : 0);
    if (!isFound_ && (!isRegular || before < kRegular)) return {};
    if (!Keep(frame)) return {};

    FieldWindow window;
    for (size_t i = frames_.size() - count_; i < frames_.size(); ++i)
        window.fields[i] = frames_[i]->GetPlane(i % 2 == 0 ? PlaneRole::TopField : PlaneRole::BottomField);
    detector_.Detect(window);
    const auto film = FilmCadenceOf(detector_.Match(), 1);  // which ends with the frame before
    if (!film || !(film->kind == FilmCadence::Kind::Film24 ? wanted.finds24 : wanted.finds30)) return {};
    isFound_ = isFound_ || detector_.Match().runLength == kLongestRun;
    return isFound_ ? film : std::nullopt;
}

bool FrameCadence::Keep(VideoSurface& frame) {
    std::ranges::rotate(frames_, frames_.begin() + 1);
    OwnedSurface& copy = frames_.back();
    if (copy && !IsKept(copy, frame, frame.GetFormat())) count_ = 0;
    if (KeepSurface(device_, copy, frame, frame.GetFormat()) != Status::Ok ||
        CopyPicture(*copy, frame) != Status::Ok) {
        count_ = 0;
        return false;
    }
    count_ = std::min(count_ + 1, static_cast<uint32_t>(frames_.size()));
    return true;
}

}  // namespace mmd
