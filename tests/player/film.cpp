#include "player/film.h"

#include <climits>
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>
#include <mutex>

#include "simulator/player/clip_file.h"

namespace {

using sim::Frame;

Film Open(const std::string& name) {
    constexpr int kOfOlderCodecs = 3;
    const bool isOlder = name.ends_with(".m2v") || name.ends_with(".m4v") || name.ends_with(".mjpeg");
    return {sim::OpenClip(name), sim::LoadPictures(name), isOlder ? kOfOlderCodecs : 0};
}

}  // namespace

const Film& Film::Get(const std::string& name) {
    static std::mutex lock;
    static std::map<std::string, Film> films;
    const std::scoped_lock guard(lock);
    const auto [film, isNew] = films.try_emplace(name);
    if (isNew) film->second = Open(name);
    return film->second;
}

bool Film::Shows(const Frame& frame, size_t place) const {
    const Frame& expected = frames.at(place);
    return mayDiffer == 0 ? frame == expected : GetLargestDifference(frame, expected) <= mayDiffer;
}

int GetLargestDifference(const Frame& one, const Frame& other) {
    constexpr size_t kPart = 64;  // compares in chunks, as most of them are equal, which is faster to find
    int largest = 0;
    for (size_t plane = 0; plane < one.planes.size(); ++plane) {
        const std::vector<uint16_t>&a = one.planes[plane], &b = other.planes[plane];
        if (a.size() != b.size()) return INT_MAX;
        for (size_t start = 0; start < a.size(); start += kPart) {
            const size_t end = std::min(start + kPart, a.size());
            if (std::equal(&a[start], &a[start] + (end - start), &b[start])) continue;
            for (size_t i = start; i < end; ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
        }
    }
    return largest;
}

Screening::Screening(std::unique_ptr<sim::VideoPath> path, const Film& film)
    : player(std::move(path), film.clip), film_(film) {
    EXPECT_EQ(player.Decoder().Result(), 0u);
}

bool Screening::Next() { return player.HasNext() && Next({&player.Next().buffers, 1}); }

bool Screening::Next(std::span<const sim::PictureBuffers> calls) {
    const sim::PictureReport expected{player.NextNumber(), player.Next().surface, 0};
    EXPECT_EQ(player.DecodeNext(calls), 0u) << "picture " << expected.number;
    if (film_.clip.stream.report.bytes != 0) {
        EXPECT_THAT(player.Decoder().TakeReports(), testing::ElementsAre(expected));
    }
    for (const Frame& frame : player.Show()) {
        EXPECT_TRUE(film_.Shows(frame, shown_)) << "picture " << shown_ << " in output order";
        ++shown_;
    }
    return !testing::Test::HasFailure();
}

void ExpectFilm(std::unique_ptr<sim::VideoPath> path, const Film& film) {
    Screening screening(std::move(path), film);
    while (screening.Next()) {
    }
}
