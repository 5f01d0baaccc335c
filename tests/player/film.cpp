/*
 * Loads test clips with their expected frames, then plays them and compares what comes out. Each
 * playback step decodes one picture, checks its report if the clip has reports, and compares the
 * frames that are then ready, counting them in output order across steps.
 */
#include "player/film.h"

#include <climits>
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>
#include <mutex>

#include "simulator/player/clip_file.h"

namespace {

using sim::Frame;

TestVideo Open(const std::string& name) {
    constexpr int kOfOlderCodecs = 3;
    const bool isOlder = name.ends_with(".m2v") || name.ends_with(".m4v") || name.ends_with(".mjpeg");
    return {sim::OpenClip(name), sim::LoadPictures(name), isOlder ? kOfOlderCodecs : 0};
}

}  // namespace

// The lock is held while a clip loads, so a second thread asking for it waits. References stay
// valid as the map grows, because its nodes don't move.
const TestVideo& TestVideo::Get(const std::string& name) {
    static std::mutex lock;
    static std::map<std::string, TestVideo> videos;
    const std::scoped_lock guard(lock);
    const auto [video, isNew] = videos.try_emplace(name);
    if (isNew) video->second = Open(name);
    return video->second;
}

bool TestVideo::Matches(const Frame& frame, size_t place) const {
    const Frame& expected = frames.at(place);
    return mayDiffer == 0 ? frame == expected : GetLargestDifference(frame, expected) <= mayDiffer;
}

int GetLargestDifference(const Frame& one, const Frame& other) {
    constexpr size_t kPart = 64;  // compares in chunks, as most of them are equal, which is faster to find
    int largest = 0;
    for (size_t plane = 0; plane < one.planes.size(); ++plane) {
        const std::vector<uint16_t>&a = one.planes[plane], &b = other.planes[plane];
        // Exceeds every tolerance below INT_MAX, so planes of different size don't match.
        if (a.size() != b.size()) return INT_MAX;
        for (size_t start = 0; start < a.size(); start += kPart) {
            // The last chunk may be shorter: 100 samples give 0 to 63 and 64 to 99.
            const size_t end = std::min(start + kPart, a.size());
            if (std::equal(&a[start], &a[start] + (end - start), &b[start])) continue;
            for (size_t i = start; i < end; ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
        }
    }
    return largest;
}

CheckedPlayback::CheckedPlayback(std::unique_ptr<sim::VideoPath> path, const TestVideo& video)
    : player(std::move(path), video.clip), video_(video) {
    EXPECT_EQ(player.Decoder().Result(), 0u);
}

bool CheckedPlayback::Next() { return player.HasNext() && Next({&player.Next().buffers, 1}); }

bool CheckedPlayback::Next(std::span<const sim::PictureBuffers> calls) {
    // Taken before decoding, which moves the player on to another picture.
    const sim::PictureReport expected{player.NextNumber(), player.Next().surface, 0};
    EXPECT_EQ(player.DecodeNext(calls), 0u) << "picture " << expected.number;
    if (video_.clip.stream.report.bytes != 0) {
        EXPECT_THAT(player.Decoder().TakeReports(), testing::ElementsAre(expected));
    }
    // Output order can differ from decoding order, so a step may show no frame or several.
    for (const Frame& frame : player.Show()) {
        EXPECT_TRUE(video_.Matches(frame, shown_)) << "picture " << shown_ << " in output order";
        ++shown_;
    }
    // Also false after an earlier failure in the same test, which ends the loop in
    // ExpectCorrectPlayback.
    return !testing::Test::HasFailure();
}

void ExpectCorrectPlayback(std::unique_ptr<sim::VideoPath> path, const TestVideo& video) {
    CheckedPlayback playback(std::move(path), video);
    while (playback.Next()) {
    }
}
