#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <utility>
#include <vector>

#include "videoproc/scaling/picture_bed.h"

namespace mmd {

/// Makes test pictures for the features that improve videos, and reads what they have drawn.
struct FeatureBed : PictureBed {
    using PictureBed::PictureBed;

    static constexpr uint32_t kWidth = 320, kHeight = 192;

    /// Draws an NV12 picture. `luma` returns the value of each pixel; `chroma` returns U and V for each
    /// sample of the chroma plane, which has half the width and height.
    OwnedSurface Paint(const std::function<int(uint32_t x, uint32_t y)>& luma,
                       const std::function<std::pair<int, int>(uint32_t x, uint32_t y)>& chroma,
                       uint32_t width = kWidth, uint32_t height = kHeight) {
        OwnedSurface picture = Make(width, height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x)
                Row(*picture, /*plane=*/0, y)[x] = std::byte(std::clamp(luma(x, y), 0, 255));
        for (uint32_t y = 0; y < height / 2; ++y)
            for (uint32_t x = 0; x < width / 2; ++x) {
                const auto [u, v] = chroma(x, y);
                Row(*picture, /*plane=*/1, y)[2 * x] = std::byte(u);
                Row(*picture, /*plane=*/1, y)[2 * x + 1] = std::byte(v);
            }
        return picture;
    }
    /// Draws a picture of low contrast. All luma values from `low` to `high` are equally frequent, and chroma
    /// alternates between two unsaturated colours.
    OwnedSurface MakeLowContrast(int low, int high, uint32_t width = kWidth, uint32_t height = kHeight) {
        return Paint(
            [=](uint32_t x, uint32_t y) { return low + int((x * 7 + y * 13) % uint32_t(high - low + 1)); },
            [](uint32_t x, uint32_t) {
                return x % 2 == 0 ? std::pair{108, 148} : std::pair{140, 120};
            },
            width, height);
    }
    /// Makes an empty picture for the output of a feature.
    OwnedSurface Target(uint32_t width = kWidth, uint32_t height = kHeight) {
        return Make(width, height, SurfaceFormat::NV12);
    }

    /// The output luma for each input luma; -1 for values that the source doesn't have.
    std::array<int, 256> CurveOf(const VideoSurface& target, const VideoSurface& source) {
        std::array<int, 256> curve;
        curve.fill(-1);
        device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 0; y < source.GetHeight(); ++y) {
            const auto from = Row(source, /*plane=*/0, y), to = Row(target, /*plane=*/0, y);
            for (uint32_t x = 0; x < source.GetWidth(); ++x)
                curve[std::to_integer<size_t>(from[x])] = std::to_integer<int>(to[x]);
        }
        return curve;
    }
    using PictureBed::BytesOf;
    /// The bytes of both planes.
    std::vector<std::byte> BytesOf(const VideoSurface& picture) {
        std::vector<std::byte> bytes = BytesOf(picture, 0);
        const std::vector<std::byte> chroma = BytesOf(picture, 1);
        bytes.insert(bytes.end(), chroma.begin(), chroma.end());
        return bytes;
    }
};

/// Plays the same five pictures under different conditions, and fails if the output changes: with targets of
/// different pitches, with a GPU that runs its commands late, and after a video of another size. Also fails
/// if a feature can't continue after an allocation has failed. `make(bed)` returns a function that processes
/// a single picture: `Status(VideoSurface& target, VideoSurface& source)`.
template <typename MakeFeature>
void ExpectReproducibleOutput(const sim::Chip& chip, MakeFeature make) {
    constexpr size_t kPictures = 5, kChromaPlane = 1;
    constexpr float kIdentical = 99;  // `Psnr` of equal pictures, in dB
    FeatureBed bed(chip);
    std::vector<OwnedSurface> video;
    for (size_t i = 0; i < kPictures; ++i)
        video.push_back(bed.MakeLowContrast(80 + 3 * static_cast<int>(i), 150 + 5 * static_cast<int>(i)));
    const auto play = [&](auto& feature, const std::vector<OwnedSurface>& targets) {
        for (size_t i = 0; i < kPictures; ++i) EXPECT_EQ(feature(*targets[i], *video[i]), Status::Ok);
    };
    const auto makeTargets = [&](bool areMixed) {
        std::vector<OwnedSurface> targets;
        // `areMixed`: every second target is wider, and has another pitch.
        for (size_t i = 0; i < kPictures; ++i)
            targets.push_back(bed.Target(FeatureBed::kWidth + (areMixed && i % 2 == 1 ? 512 : 0)));
        return targets;
    };
    const auto expectSame = [&](const std::vector<OwnedSurface>& wanted,
                                const std::vector<OwnedSurface>& got) {
        for (size_t i = 0; i < kPictures; ++i) {
            SCOPED_TRACE(testing::Message() << "picture " << i);
            EXPECT_EQ(bed.Psnr(*wanted[i], *got[i]), kIdentical);
            EXPECT_EQ(bed.Psnr(*wanted[i], *got[i], kChromaPlane), kIdentical);
        }
    };
    const std::vector<OwnedSurface> plain = makeTargets(false), mixed = makeTargets(true),
                                    late = makeTargets(false), again = makeTargets(false);
    const OwnedSurface small = bed.MakeLowContrast(10, 240, 160, 96), smallTarget = bed.Target(160, 96);
    // `plain` gets the output that all others must equal.
    auto feature = make(bed);
    play(feature, plain);
    {
        SCOPED_TRACE("with targets of alternating widths");
        auto other = make(bed);
        play(other, mixed);
        expectSame(plain, mixed);
    }
    {
        SCOPED_TRACE("with a GPU that runs its commands late");
        auto other = make(bed);
        bed.bed.gpu.Hold();
        play(other, late);
        bed.device.MainWriter()->SubmitCommitted();
        bed.bed.gpu.Release();
        expectSame(plain, late);
    }
    {
        SCOPED_TRACE("after pictures of another size");
        for (int i = 0; i < 2; ++i) EXPECT_EQ(feature(*smallTarget, *small), Status::Ok);
        play(feature, again);
        expectSame(plain, again);
    }
    // Each allocation fails once. The feature must then still process the next picture.
    for (int refused = 1; refused < 16; ++refused) {
        SCOPED_TRACE(testing::Message() << "after allocation " << refused << " has failed");
        auto other = make(bed);
        EXPECT_EQ(other(*smallTarget, *small), Status::Ok);
        bed.bed.faults.FailAllocation(refused);
        other(*late[0], *video[0]);
        bed.bed.faults.FailAllocation(0);
        EXPECT_EQ(other(*smallTarget, *small), Status::Ok);
    }
}

/// Draws each picture of a video to three targets, as players do for several displays, and fails unless all
/// of them, and the pictures after them, look as if each had been drawn once. `make(bed)` returns a function
/// that processes a single picture, `Status(VideoSurface& target, VideoSurface& source, bool isRepeated)`,
/// where `isRepeated` means that `source` is the last picture again. `shoot(bed, i)` draws the video's
/// pictures.
template <typename MakeFeature, typename Shoot>
void ExpectSamePictureOnEachTarget(const sim::Chip& chip, MakeFeature make, Shoot shoot) {
    FeatureBed bed(chip);
    // Two instances of the feature: one draws each picture once, the other one three times.
    auto once = make(bed), twice = make(bed);
    for (int i = 0; i < 5; ++i) {
        const OwnedSurface picture = shoot(bed, i), wanted = bed.Target();
        ASSERT_EQ(once(*wanted, *picture, false), Status::Ok);
        for (const bool isRepeated : {false, true, true}) {
            const OwnedSurface target = bed.Target();
            ASSERT_EQ(twice(*target, *picture, isRepeated), Status::Ok);
            EXPECT_TRUE(bed.BytesOf(*target) == bed.BytesOf(*wanted))
                << "picture " << i << (isRepeated ? ", repeated" : ", first target");
        }
    }
}
/// As above, with a video whose contrast rises.
template <typename MakeFeature>
void ExpectSamePictureOnEachTarget(const sim::Chip& chip, MakeFeature make) {
    ExpectSamePictureOnEachTarget(
        chip, make, [](FeatureBed& bed, int i) { return bed.MakeLowContrast(80 + 3 * i, 150 + 15 * i); });
}

}  // namespace mmd
