#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::first::playback_test {
namespace {

namespace fs = std::filesystem;
using encode_test::DrawPicture;
using encode_test::kWidth;
using namespace encode_test::record_fields;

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

/// The name of a recorded file, such as "qorIBPackage_000012.bin".
std::string NameOf(const char* kind, size_t number) {
    return std::string(kind) + (number < 10 ? "_00000" : "_0000") + std::to_string(number) + ".bin";
}

/// Restarts the stream with the same size, at level 4 and with 30 pictures a second.
uint32_t RestartStream(sim::VideoEncoder& encoder) {
    constexpr uint32_t kReInitialize = 17;
    sim::ApplicationRecord stream(kStreamChangeBytes, {{kStreamWidth, kWidth},
                                                       {kStreamHeight, kHeight},
                                                       {kProfile, kMain},
                                                       {kLevel, 40},
                                                       {kStreamRateNumerator, 30},
                                                       {kStreamRateDenominator, 1}}),
        in(kNumberBytes, {{kCodec, kPlainStream}}), out(kNumberBytes);
    in.Put(kRecord, stream.Address());
    return encoder.Command(kReInitialize, &in, &out);
}

/// Types of packets that contain addresses.
enum Packet : uint32_t {
    kPicture = 0x3000001,
    kReferences = 0x5000001,
    kOutput = 0x5000004,
    kReports = 0x5000005
};

/// What the library writes into a recorded submission before it submits it again. Offsets of the values
/// follow, of an address those of its high and low half.
enum Relocation : uint32_t {
    kOutputAddress = 2,
    kOutputBytes = 3,
    kReportAddress = 4,
    kReportCount = 5,
    kReferenceAddress = 6,
    kLumaAddress = 17,  // the offsets follow after the number of the input picture, as with `kChromaAddress`
    kChromaAddress = 18,
    kLumaPitch = 19,
    kChromaPitch = 20,
    kChromaRow = 21,
    kOutputBytesPerPicture = 24,
};

/// The relocations for the packets of a submission: after each `Relocation`, the byte offsets at which the
/// library has to write the value. A packet begins with its size in bytes and its type.
std::vector<uint32_t> RelocationsFor(std::span<const uint32_t> packets) {
    // Byte offsets from the start of a packet. An address is two values, the high half first.
    constexpr uint32_t kAddress = 8, kAddressLow = 12, kSize = 16;  // of a buffer
    constexpr uint32_t kPictureBytes = 16, kLuma = 36, kLumaLow = 40, kChroma = 44, kChromaLow = 48,
                       kFirstChromaRow = 52, kPitchOfLuma = 56, kPitchOfChroma = 60;  // of a picture
    constexpr uint32_t kInput = 0;  // each submission has a single input picture
    std::vector<uint32_t> relocations;
    for (uint32_t at = 0; at < packets.size(); at += packets[at] / 4) {
        const uint32_t start = 4 * at;  // of the packet, in bytes
        const auto add = [&](std::initializer_list<uint32_t> more) {
            relocations.insert(relocations.end(), more);
        };
        switch (packets[at + 1]) {
            case kOutput:
                add({kOutputAddress, start + kAddress, start + kAddressLow, kOutputBytes, start + kSize});
                break;
            case kReports:
                add({kReportAddress, start + kAddress, start + kAddressLow, kReportCount, start + kSize});
                break;
            case kReferences: add({kReferenceAddress, start + kAddress, start + kAddressLow}); break;
            case kPicture:
                add({kLumaAddress, kInput, start + kLuma, start + kLumaLow});
                add({kChromaAddress, kInput, start + kChroma, start + kChromaLow});
                add({kChromaRow, start + kFirstChromaRow});
                add({kLumaPitch, start + kPitchOfLuma, kChromaPitch, start + kPitchOfChroma});
                add({kOutputBytesPerPicture, start + kPictureBytes});
                break;
            default: break;
        }
    }
    return relocations;
}

sim::ByteList Collect(sim::VideoEncoder& encoder) {
    sim::ByteList stream;
    encoder.Collect(stream);
    return stream;
}

/// For tests of the engine, the library can submit recorded packets and pictures instead of those of the
/// application. The test writes the files itself.
TEST(EncoderPlayback, OutputsTheSameBytesAsTheRecordedSession) {
    // Encode six pictures, and restart the stream after the third.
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
        // Write the submissions, their relocations and the pictures as recordings. The files of a submission
        // have the same number.
        for (const sim::SentWork& work : bed.journal.submissions) {
            if (work.engine != sim::Engine::Packets) continue;
            ++number;
            folder.Write(NameOf("qorIBPackage", number), work.dwords);
            folder.Write(NameOf("qorIBPatchInfo", number), RelocationsFor(work.dwords));
            const auto found = std::ranges::find(work.dwords, uint32_t{kPicture});
            if (found == work.dwords.end()) continue;
            const sim::Frame frame = DrawPicture(static_cast<uint32_t>(picture++), kWidth, kHeight);
            std::ofstream file(folder.path / NameOf("qorIBInputPic", number), std::ios::binary);
            for (const uint16_t sample : frame.planes[0]) file.put(static_cast<char>(sample));
            // NV12: Cb and Cr alternate.
            for (size_t i = 0; i < frame.planes[1].size(); ++i) {
                file.put(static_cast<char>(frame.planes[1][i])).put(static_cast<char>(frame.planes[2][i]));
            }
        }
    }
    ASSERT_EQ(picture, kPictures);
    constexpr uint32_t kFrames = 0;  // the pictures aren't fields
    folder.Write("qorSessionInitParams.bin", std::array<uint32_t, 3>{kWidth, kHeight, kFrames});

    // Play the recording. The application passes no pictures.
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
