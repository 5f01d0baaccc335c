#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

#include "encode/film.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::first::playback_test {
namespace {

namespace fs = std::filesystem;
using encode_test::DrawPicture;
using encode_test::kWidth;

constexpr uint32_t kPictures = 6;
constexpr uint32_t kHeight = 248;  // the last macroblocks are half empty

/// The folder in which the library looks for recorded streams.
struct Folder {
    Folder() {
        std::string name = fs::temp_directory_path() / "mmdXXXXXX";
        path = mkdtemp(name.data());
        fs::current_path(path);
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    ~Folder() {
        fs::current_path(before);
        fs::remove_all(path);
    }

    void Write(const std::string& name, std::span<const uint32_t> words) const {
        std::ofstream(path / name, std::ios::binary)
            .write(reinterpret_cast<const char*>(words.data()),
                   static_cast<std::streamsize>(words.size_bytes()));
    }

    const fs::path before = fs::current_path();
    fs::path path;
};

std::string NameOf(const char* kind, size_t number) {
    return std::string(kind) + (number < 10 ? "_00000" : "_0000") + std::to_string(number) + ".bin";
}

/// Restarts the stream.
uint32_t RestartStream(sim::VideoEncoder& encoder) {
    constexpr uint32_t kReInitialize = 17;
    sim::ApplicationRecord stream(60, {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {24, 30}, {28, 1}}),
        in(24, {{8, 1}}), out(24);
    in.Put(16, stream.Address());
    return encoder.Command(kReInitialize, &in, &out);
}

/// The relocations of a recorded submission: which of its values are addresses.
std::vector<uint32_t> PatchesFor(std::span<const uint32_t> packets) {
    std::vector<uint32_t> patches;
    for (uint32_t at = 0; at < packets.size(); at += packets[at] / 4) {
        const uint32_t bytes = 4 * at;
        const auto add = [&](std::initializer_list<uint32_t> patch) { patches.insert(patches.end(), patch); };
        switch (packets[at + 1]) {
            case 0x5000004: add({2, bytes + 8, bytes + 12, 3, bytes + 16}); break;
            case 0x5000005: add({4, bytes + 8, bytes + 12, 5, bytes + 16}); break;
            case 0x5000001: add({6, bytes + 8, bytes + 12}); break;
            case 0x3000001:
                add({17, 0, bytes + 36, bytes + 40, 18, 0, bytes + 44, bytes + 48, 21, bytes + 52});
                add({19, bytes + 56, 20, bytes + 60, 24, bytes + 16});
                break;
            default: break;
        }
    }
    return patches;
}

sim::ByteList Collect(sim::VideoEncoder& encoder) {
    sim::ByteList stream;
    encoder.Collect(stream);
    return stream;
}

TEST(Playback, GivesTheRecordedStream) {
    const Folder folder;
    std::vector<sim::ByteList> recorded;
    size_t number = 0, picture = 0;
    {
        sim::Testbed bed({.settings = {{"QorForceNumInstances", "1"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        {
            sim::VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
            const sim::SurfaceHandle surface = device.CreateSurface({.width = kWidth, .height = kHeight});
            for (uint32_t i = 0; i < kPictures; ++i) {
                if (i == kPictures / 2) {
                    ASSERT_EQ(RestartStream(encoder), 0u);
                }
                sim::DrawFrame(device.View(surface), DrawPicture(i, kWidth, kHeight));
                ASSERT_EQ(encoder.Encode(surface), 0u);
                recorded.push_back(Collect(encoder));
            }
        }
        for (const sim::SentWork& work : bed.journal.submissions) {
            if (work.engine != sim::Engine::Packets) continue;
            ++number;
            folder.Write(NameOf("qorIBPackage", number), work.dwords);
            folder.Write(NameOf("qorIBPatchInfo", number), PatchesFor(work.dwords));
            const auto found = std::ranges::find(work.dwords, 0x3000001u);
            if (found == work.dwords.end()) continue;
            const sim::Frame frame = DrawPicture(static_cast<uint32_t>(picture++), kWidth, kHeight);
            std::ofstream file(folder.path / NameOf("qorIBInputPic", number), std::ios::binary);
            for (const uint16_t sample : frame.planes[0]) file.put(static_cast<char>(sample));
            for (size_t i = 0; i < frame.planes[1].size(); ++i) {
                file.put(static_cast<char>(frame.planes[1][i])).put(static_cast<char>(frame.planes[2][i]));
            }
        }
    }
    ASSERT_EQ(picture, kPictures);
    folder.Write("qorSessionInitParams.bin", std::array<uint32_t, 3>{kWidth, kHeight, 0});

    sim::Testbed bed({.settings = {{"QorEnableIBPlayback", "1"}}});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::VideoEncoder encoder(device, {});
    ASSERT_TRUE(encoder) << encoder.Result();
    for (uint32_t i = 0; i < kPictures; ++i) {
        if (i == kPictures / 2) {
            ASSERT_EQ(RestartStream(encoder), 0u);
        }
        ASSERT_EQ(encoder.Encode({}), 0u) << i;
        EXPECT_TRUE(Collect(encoder) == recorded[i]) << i;
    }
    EXPECT_NE(encoder.Encode({}), 0u) << "the recording has ended";
}

}  // namespace
}  // namespace mmd::first::playback_test
