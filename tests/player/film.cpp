#include "player/film.h"

#include <gmock/gmock.h>
#include <map>
#include <mutex>

#include "simulator/bitstream/jpeg_syntax.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/plain_decode.h"

namespace {

using sim::Frame;

/// An image whose chroma samples belong to two columns, and to two rows, too, in an NV12 target.
Frame DecodeImage(sim::ByteView image, bool sharesRows) {
    Frame frame = sim::DecodeJpeg(image);
    for (size_t plane : {1, 2}) {
        std::vector<uint16_t> samples;
        for (uint32_t y = 0; y < frame.height; y += sharesRows ? 2 : 1) {
            for (uint32_t x = 0; x < frame.width; x += 2) {
                samples.push_back(frame.planes[plane][size_t{y} * frame.width + x]);
            }
        }
        frame.planes[plane] = std::move(samples);
    }
    return frame;
}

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

std::vector<Frame> DecodePlainly(const std::string& name, const sim::Clip& clip) {
    const sim::ByteList stream = sim::LoadClip(name);
    if (name.ends_with(".h264")) return sim::DecodeH264(stream);
    if (name.ends_with(".hevc")) return sim::DecodeHevc(stream);
    if (name.ends_with(".m2v")) return sim::DecodeMpeg2(stream);
    if (name.ends_with(".m4v")) return sim::DecodeMpeg4(stream);
    if (name.ends_with(".av1")) return sim::DecodeAv1(sim::SplitPackets(stream));
    if (name.ends_with(".vp9")) return sim::DecodeVp9(sim::SplitPackets(stream));
    std::vector<Frame> frames;
    if (name.ends_with(".vc1")) {
        for (const sim::ByteView packet : sim::SplitPackets(stream)) {
            const size_t index = frames.size();
            frames.push_back(DrawSubstitute(clip.pictures[index], static_cast<uint32_t>(index + 1), packet));
        }
        return frames;
    }
    for (const sim::ByteView image : sim::jpeg::SplitImages(stream)) {
        frames.push_back(DecodeImage(image, clip.stream.format == sim::kNv12));
    }
    return frames;
}

}  // namespace

const Film& Film::Get(const std::string& name) {
    static std::mutex lock;
    static std::map<std::string, Film> films;
    const std::scoped_lock guard(lock);
    const auto [film, isNew] = films.try_emplace(name);
    if (isNew) {
        film->second.clip = sim::OpenClip(name);
        film->second.frames = DecodePlainly(name, film->second.clip);
    }
    return film->second;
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
        EXPECT_TRUE(frame == film_.frames.at(shown_)) << "picture " << shown_ << " in output order";
        ++shown_;
    }
    return !testing::Test::HasFailure();
}

void ExpectFilm(std::unique_ptr<sim::VideoPath> path, const Film& film) {
    Screening screening(std::move(path), film);
    while (screening.Next()) {
    }
}
