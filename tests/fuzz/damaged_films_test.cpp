#include <chrono>
#include <gtest/gtest.h>
#include <random>

#include "player/film.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/player/clip_file.h"

// Opens videos that were cut or damaged in transmission. The round's number is the random seed.

namespace mmd::damaged_films_test {
namespace {

using sim::ByteList;
using sim::Testbed;

/// Changes bits and bytes, overwrites parts, or removes them.
ByteList Damage(ByteList stream, std::mt19937& random) {
    for (uint32_t changes = 1 + random() % 8; changes > 0; --changes) {
        const size_t at = random() % stream.size(), rest = stream.size() - at;
        const auto from = stream.begin() + static_cast<ptrdiff_t>(at);
        switch (random() % 4) {
            case 0: stream[at] = static_cast<std::byte>(random()); break;
            case 1: stream[at] ^= static_cast<std::byte>(1u << random() % 8); break;
            case 2:
                std::fill_n(from, std::min<size_t>(rest, random() % 64), static_cast<std::byte>(random()));
                break;
            default:
                stream.erase(from, from + static_cast<ptrdiff_t>(std::min<size_t>(rest - 1, random() % 256)));
        }
    }
    return stream;
}

TEST(DamagedVideoStreams, DoNotRequestHugeOrTooManySurfaces) {
    constexpr std::chrono::milliseconds kTime(150);
    // Damaged headers may ask for anything. No codec needs nearly as many surfaces, and the readers of
    // streams refuse videos that are wider or higher than 8192 pixels.
    constexpr uint32_t kMostSurfaces = 64, kLargestSide = 8192;
    constexpr ClipOfCodec kFilms[] = {{"h264_cavlc.h264"},
                                      {"h264_interlaced.h264"},
                                      {"hevc_lists.hevc"},
                                      {"jpeg_422.mjpeg"},
                                      {"mpeg2_mixture.m2v"},
                                      {"mpeg4_quarter.m4v"},
                                      {"vp9_segments.vp9", sim::kChip143},
                                      {"av1_matrices.av1", sim::kChip146}};
    for (const auto& [name, chip] : kFilms) {
        const ByteList stream = sim::LoadClip(name);
        const size_t pictures = sim::OpenClip(name).pictures.size();
        Testbed bed({.chip = chip});
        // The engine draws test pictures (`false`), as real decoders aren't tested here.
        bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<sim::DecodeEngine>(false));
        sim::Dx9Device& device = bed.OpenDx9();
        const auto end = std::chrono::steady_clock::now() + kTime;
        for (uint32_t round = 0; std::chrono::steady_clock::now() < end; ++round) {
            SCOPED_TRACE(std::string(name) + ", round " + std::to_string(round));
            std::mt19937 random(round);
            sim::Clip clip;
            try {
                clip = sim::OpenClip(name, Damage(stream, random));
            } catch (const std::runtime_error&) {
                continue;  // no picture is left
            }
            // A damaged slice may look like the begin of another picture.
            EXPECT_LE(clip.pictures.size(), 2 * pictures);
            for (const sim::Clip::Picture& picture : clip.pictures) {
                ASSERT_LE(std::max(picture.width, picture.height), kLargestSide);
                ASSERT_LE(picture.surface, kMostSurfaces);
                ASSERT_LE(picture.shownLeft + picture.shownWidth, picture.width);
                ASSERT_LE(picture.shownTop + picture.shownHeight, picture.height);
            }
            const sim::Clip::Picture& first = clip.pictures[0];
            if (uint64_t{first.width} * first.height > 1u << 20) continue;  // would take too long
            // Decoding may fail, but must not crash.
            sim::ClipPlayer player(device, clip);
            for (int i = 0; i < 4 && player.HasNext(); ++i) player.DecodeNext();
        }
        bed.gpu.TakeFaults();  // which damaged pictures have caused
    }
}

}  // namespace
}  // namespace mmd::damaged_films_test
