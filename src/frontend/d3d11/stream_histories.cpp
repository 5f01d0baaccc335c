#include "frontend/d3d11/stream_histories.h"

#include <algorithm>
#include <utility>

namespace mmd {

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

/// A video is recognised by its surfaces, which players use in turn. For the picture of each stream:
///   - if the stream's own history knows the surface, everything stays;
///   - if another stream's history knows it, both histories are swapped;
///   - if none does, the surface is new: the stream keeps a history of the picture's format and size,
///     or gets such a history of a video that is no longer shown.
void StreamHistories::NoteVideos(std::span<VideoSurface* const> videos) {
    const auto pictureOf = [&](size_t stream) { return stream < videos.size() ? videos[stream] : nullptr; };
    const auto staysAt = [&](size_t stream) {
        const VideoSurface* const picture = pictureOf(stream);
        return picture && histories_[stream].Shows(*picture);
    };
    for (size_t stream = 0; stream < videos.size(); ++stream) {
        const VideoSurface* const picture = videos[stream];
        if (!picture || staysAt(stream)) continue;
        // Finds another stream whose history may move here: its video isn't there now, and `isVideo` is true.
        const auto findOther = [&](auto isVideo) {
            size_t from = 0;
            while (from < kStreams && (from == stream || staysAt(from) || !isVideo(from))) ++from;
            return from;
        };
        const auto knowsSurface = [&](size_t other) { return histories_[other].Shows(*picture); };
        const auto isGone = [&](size_t other) {
            return !pictureOf(other) && histories_[other].IsLike(*picture);
        };
        const auto hasJustGone = [&](size_t other) { return histories_[other].isShown && isGone(other); };

        History& own = histories_[stream];
        size_t from = findOther(knowsSurface);
        const bool isNewSurface = from == kStreams;
        if (isNewSurface && !own.IsLike(*picture)) {
            from = findOther(isGone);
        } else if (isNewSurface && own.isShown && findOther(hasJustGone) != kStreams) {
            // This may be the stream's own video, or one that has just gone. With the wrong history, features
            // would show pictures of the other one, so reset them.
            own.processes = {};
        }
        if (from != kStreams) std::swap(histories_[stream], histories_[from]);
    }
    for (size_t stream = 0; stream < kStreams; ++stream) {
        histories_[stream].isShown = pictureOf(stream) != nullptr;
        if (histories_[stream].isShown) histories_[stream].Add(*videos[stream]);
    }
}

StreamProcess& StreamHistories::ProcessOf(size_t stream, size_t view) {
    std::unique_ptr<StreamProcess>& process = histories_[stream].processes[view];
    if (!process) process = std::make_unique<StreamProcess>(device_);
    return *process;
}

}  // namespace mmd
