#include "player/film.h"

#include <climits>
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>
#include <mutex>

#include "simulator/gpu/engines/test_picture.h"
#include "simulator/player/clip_file.h"

namespace {

using sim::Frame;

/// What the engine draws for a codec that it can't decode: the picture's number, and which data arrived.
Frame DrawSubstitute(const sim::Clip::Picture& picture, uint32_t number, sim::ByteView packet) {
    constexpr uint8_t kVc1 = 1;
    constexpr size_t kPadding = 128;
    sim::ByteList data{std::byte{0}, std::byte{0}, std::byte{1}, std::byte{0x0D}};
    data.insert(data.end(), packet.begin(), packet.end());
    data.resize((data.size() + kPadding - 1) / kPadding * kPadding);

    const sim::SurfaceLayout layout(sim::kNv12, picture.width, picture.height);
    sim::ByteList memory(layout.Bytes());
    const auto chroma = static_cast<uint32_t>(layout.planes[1].offset);
    const sim::PlaneFields planes{layout.Pitch(), layout.Pitch() / 2, 0, chroma};
    sim::TestPicture{kVc1, number, sim::Crc32(data)}.Draw(
        sim::DecodeTarget(memory, planes, picture.width, picture.height));
    return sim::ReadFrame({layout, memory}, picture.width, picture.height);
}

Film Open(const std::string& name) {
    constexpr int kOfOlderCodecs = 3;
    const bool isOlder = name.ends_with(".m2v") || name.ends_with(".m4v") || name.ends_with(".mjpeg");
    Film film{sim::OpenClip(name), sim::LoadPictures(name), isOlder ? kOfOlderCodecs : 0};
    if (!name.ends_with(".vc1")) return film;
    const sim::ByteList stream = sim::LoadClip(name);
    for (const sim::ByteView packet : sim::SplitPackets(stream)) {
        const size_t index = film.frames.size();
        const auto number = static_cast<uint32_t>(index + 1);
        film.frames.push_back(DrawSubstitute(film.clip.pictures[index], number, packet));
    }
    return film;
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
    int largest = 0;
    for (size_t plane = 0; plane < one.planes.size(); ++plane) {
        const std::vector<uint16_t>&a = one.planes[plane], &b = other.planes[plane];
        if (a.size() != b.size()) return INT_MAX;
        for (size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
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
