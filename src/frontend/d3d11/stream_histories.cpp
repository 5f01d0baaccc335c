#include "frontend/d3d11/stream_histories.h"

#include <algorithm>
#include <utility>

namespace mmd {
namespace {

/// The picture that a stream shows in this frame; null if it shows none.
const VideoSurface* VideoAt(std::span<VideoSurface* const> videos, size_t stream) {
    return stream < videos.size() ? videos[stream] : nullptr;
}

}  // namespace

bool StreamHistories::History::Shows(const VideoSurface& picture) const {
    return std::ranges::find(pictures, picture.GetTicket()) != pictures.end();
}

bool StreamHistories::History::IsLike(const VideoSurface& picture) const {
    return format == picture.GetFormat() && size == std::array{picture.GetWidth(), picture.GetHeight()};
}

void StreamHistories::History::Add(const VideoSurface& picture) {
    if (!Shows(picture)) pictures[next++ % kPictures] = picture.GetTicket();
    format = picture.GetFormat();
    size = {picture.GetWidth(), picture.GetHeight()};
}

void StreamHistories::NoteVideos(std::span<VideoSurface* const> videos) {
    // Players may draw a logo on its own between two frames of a film.
    if (std::ranges::count(videos, nullptr) == std::ssize(videos)) return;
    for (size_t stream = 0; stream < videos.size(); ++stream)
        if (videos[stream]) TakeHistory(stream, videos);
    for (size_t stream = 0; stream < kStreams; ++stream) {
        const VideoSurface* const picture = VideoAt(videos, stream);
        histories_[stream].isShown = picture != nullptr;
        if (picture) histories_[stream].Add(*picture);
    }
}

/// Gives a stream the history of the video that it shows now. Videos are recognised by their surfaces, which
/// players use in turn:
///   - if the stream's own history knows the picture's surface, everything stays;
///   - if another stream's history knows it, both histories are swapped, unless only the own one was shown in
///     the last frame: its video goes on, and has used this surface in the other stream before;
///   - if none does, the surface is new: the stream keeps a history of the picture's format and size,
///     or gets such a history of a video that is no longer shown.
void StreamHistories::TakeHistory(size_t stream, std::span<VideoSurface* const> videos) {
    const VideoSurface& picture = *videos[stream];
    const auto staysAt = [&](size_t other) {
        const VideoSurface* const shown = VideoAt(videos, other);
        return shown && histories_[other].Shows(*shown);
    };
    if (staysAt(stream)) return;
    // Finds another stream whose history may move here: its video isn't there now, and `isVideo` is true.
    const auto findOther = [&](auto isVideo) {
        size_t from = 0;
        while (from < kStreams && (from == stream || staysAt(from) || !isVideo(from))) ++from;
        return from;
    };
    const auto knowsSurface = [&](size_t other) {
        return histories_[other].Shows(picture) && (histories_[other].isShown || !histories_[stream].isShown);
    };
    const auto isGone = [&](size_t other) {
        return !VideoAt(videos, other) && histories_[other].IsLike(picture);
    };
    const auto hasJustGone = [&](size_t other) { return histories_[other].isShown && isGone(other); };

    History& own = histories_[stream];
    size_t from = findOther(knowsSurface);
    const bool isNewSurface = from == kStreams;
    if (isNewSurface && !own.IsLike(picture)) {
        from = findOther(isGone);
    } else if (isNewSurface && own.isShown && findOther(hasJustGone) != kStreams) {
        // This may be the stream's own video, or one that has just gone. With the wrong history, features
        // would show pictures of the other one, so reset them.
        own.processes = {};
    }
    if (from != kStreams) std::swap(own, histories_[from]);
}

StreamProcess& StreamHistories::ProcessOf(size_t stream, size_t view) {
    std::unique_ptr<StreamProcess>& process = histories_[stream].processes[view];
    if (!process) process = std::make_unique<StreamProcess>(device_);
    return *process;
}

}  // namespace mmd
