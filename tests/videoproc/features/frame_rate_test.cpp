#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <memory>

#include "support/tweak_tool.h"
#include "videoproc/features/film_noise.h"
#include "videoproc/features/frc/newer_rate_converter.h"
#include "videoproc/features/frc/older_rate_converter.h"
#include "videoproc/features/frc/rate_watch.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::frame_rate_test {
namespace {

constexpr uint32_t kWidth = 320, kHeight = 192;

/// A video whose background moves to the left and up, and a disc to the right. It can be drawn for any time.
struct Video {
    float panX = -6, panY = -2, discX = 4;  ///< speeds in pixels from picture to picture
    float cut = 1000;                       ///< the picture with which another scene begins
    float radius = 40, brightness = 30;     ///< of the disc
    float flashing = 0;  ///< width of a region on the left with random lights in each picture

    /// At time 0, the disc's centre is so many pixels to the left of the middle.
    static constexpr uint32_t kDiscStart = 60;

    /// The luma of a pixel. `time` counts pictures.
    uint8_t At(float time, float x, float y) const {
        // The pixel's position from the centre of the disc.
        const float discU = x - kWidth / 2.0f - discX * time + kDiscStart, discV = y - kHeight / 2.0f;
        const bool isDisc = discU * discU + discV * discV < radius * radius;
        if (x < flashing) return FilmNoise(x / 24 + 100 * time, y / 24) < 0.5f ? 20 : 230;
        // Disc and background have a random texture, which moves with them. The other scene shows a part of
        // it that is far away, and is brighter.
        const bool isOtherScene = time >= cut;
        const float u = (isOtherScene ? 5000 : 0) + (isDisc ? discU : x - panX * time),
                    v = isDisc ? discV : y - panY * time;
        const float light = 100 * FilmNoise(u / 7, v / 7) + 70 * FilmNoise(u / 23, v / 23);
        return static_cast<uint8_t>(10 + light + (isDisc ? brightness : 0) + (isOtherScene ? 45 : 0));
    }
};

/// A part of a picture, in pixels.
struct Area {
    uint32_t left, top, right, bottom;
};
/// All but the edges, where the motion can't be known.
constexpr Area kInner{16, 16, kWidth - 16, kHeight - 16};

/// PSNR of a picture against the video at a time, in dB.
template <typename At>
double LikenessOf(const Area& area, const Video& video, float time, At at) {
    double sum = 1;
    for (uint32_t y = area.top; y < area.bottom; ++y)
        for (uint32_t x = area.left; x < area.right; ++x) {
            const double error = at(x, y) - video.At(time, static_cast<float>(x), static_cast<float>(y));
            sum += error * error;
        }
    return 10 * std::log10(255.0 * 255 * (area.right - area.left) * (area.bottom - area.top) / sum);
}

struct RateBed : PictureBed {
    using PictureBed::PictureBed;

    /// Draws a picture of the video.
    void Draw(VideoSurface& picture, const Video& video, float time) {
        for (uint32_t y = 0; y < picture.GetHeight(); ++y) {
            const auto row = Row(picture, /*plane=*/0, y);
            for (uint32_t x = 0; x < picture.GetWidth(); ++x)
                row[x] = std::byte(video.At(time, static_cast<float>(x), static_cast<float>(y)));
            if (y % 2 == 0) std::ranges::fill(Row(picture, /*plane=*/1, y / 2), std::byte{128});
        }
    }
    /// PSNR of a picture against the video at a time, in dB.
    double Quality(VideoSurface& picture, const Video& video, float time, const Area& area = kInner) {
        device.MainWriter()->SubmitCommitted();
        std::vector<std::span<std::byte>> rows(area.bottom);
        for (uint32_t y = area.top; y < area.bottom; ++y) rows[y] = Row(picture, /*plane=*/0, y);
        return LikenessOf(area, video, time, [&](uint32_t x, uint32_t y) {
            return static_cast<float>(std::to_integer<int>(rows[y][x]));
        });
    }
};

/// The background pans to the left and up, and a disc moves to the right. All motion vectors must be correct
/// to a pixel, except for those at the edges of the picture and of the disc.
TEST(MotionEstimator, FindsTheVectorsOfBackgroundAndMovingObject) {
    for (const auto& [kernels, levels] :
         {std::pair{MotionEstimator::kPlain, 5u}, {MotionEstimator::kGlobalMotion, 5u}}) {
        RateBed bed(sim::kChip130);
        MotionEstimator estimator(bed.device, kernels, levels);
        // The estimator reads from here how much the scene has changed: not at all.
        OwnedSurface noChange = bed.Make(64, 1, SurfaceFormat::X8);
        const Video video{.discX = 10};
        std::vector<OwnedSurface> pictures;
        for (int time = 0; time < 3; ++time) {
            VideoSurface& picture = *pictures.emplace_back(bed.Make(kWidth, kHeight, SurfaceFormat::NV12));
            bed.Draw(picture, video, static_cast<float>(time));
            ASSERT_EQ(estimator.PushFrame(picture), Status::Ok);
            // The newer kernels search in one direction at a time, the older ones on some levels at a time.
            if (kernels.hasModel) {
                for (const auto direction : {MotionEstimator::kToOlder, MotionEstimator::kToNewer})
                    ASSERT_EQ(estimator.Estimate(direction, *noChange->MainPlane()), Status::Ok);
            } else {
                ASSERT_EQ(estimator.SearchCoarseLevels(*noChange->MainPlane(), WholeRect(picture),
                                                       /*beginsFinest=*/true),
                          Status::Ok);
                ASSERT_EQ(estimator.SearchFinestLevel(), Status::Ok);
            }
        }
        bed.device.MainWriter()->SubmitCommitted();
        for (const auto direction : {MotionEstimator::kToOlder, MotionEstimator::kToNewer}) {
            const MotionField& field = estimator.FinestField(direction);
            const int sign = direction == MotionEstimator::kToOlder ? 1 : -1;
            constexpr uint32_t kBlock = 8;  // pixels to each side of the blocks that have a vector
            // Compares the vectors of all blocks but those at the edges with both speeds.
            uint32_t wrong = 0;
            for (uint32_t y = 2; y < kHeight / kBlock - 2; ++y)
                for (uint32_t x = 2; x < kWidth / kBlock - 2; ++x) {
                    std::array<int16_t, 2> vector;  // in half pixels
                    std::memcpy(vector.data(), &bed.Row(*field.vectors, /*plane=*/0, y)[4 * x],
                                sizeof(vector));
                    // To the older picture, vectors lead against the motion. They may be off by a pixel.
                    const auto isNear = [&](int16_t component, float speed) {
                        return std::abs(static_cast<float>(component) +
                                        2 * static_cast<float>(sign) * speed) <= 2;
                    };
                    const bool isBackground = isNear(vector[0], video.panX) && isNear(vector[1], video.panY);
                    const bool isDisc = isNear(vector[0], video.discX) && isNear(vector[1], 0);
                    wrong += !isBackground && !isDisc;
                }
            EXPECT_LT(wrong, 60u) << "of 720 blocks, only those at the disc's edge may be wrong";
        }
    }
}

/// A frame-rate converter that shows a video.
struct Converter : RateBed {
    /// `isTuned`: developers' settings count.
    Converter(const sim::Chip& chip, RateRatio wanted, bool isTuned = false)
        : RateBed(sim::HostDescription{.chip = chip, .settings = {{"TPActive", isTuned ? "1" : "0"}}}),
          ratio(wanted) {
        const bool isNewer = NewerRateConverter::IsAvailable(settings) && chip.family >= 130;
        EXPECT_TRUE(isNewer || OlderRateConverter::IsAvailable(settings));
        if (isNewer)
            converter = std::make_unique<NewerRateConverter>(device);
        else
            converter = std::make_unique<OlderRateConverter>(device);
    }

    /// Converts the next frame of the output.
    void Show(const Video& video, uint32_t width = kWidth, uint32_t height = kHeight) {
        const uint32_t cycle = ratio == RateRatio::TwoForOne ? 2 : 5;  // output frames
        phase = phase % cycle + 1;
        if (!output || output->GetWidth() != width) output = Make(width, height, SurfaceFormat::NV12);
        device.MainWriter()->SubmitCommitted();  // the last frame may still be written to the target
        // Some phases bring a new picture, which the player passes in the output surface.
        const bool isNew = RateConverter::IsNewInputPhase(ratio, phase);
        if (isNew) Draw(*output, video, static_cast<float>(++newest));
        ASSERT_EQ(history.Add(*output, isNew), Status::Ok);
        ASSERT_EQ(converter->Filter({.settings = settings,
                                     .history = history,
                                     .output = *output,
                                     .input = *history.Before(converter->GetHistoryDepth(ratio)),
                                     .area = WholeRect(*output),
                                     .rates = {.ratio = ratio, .phase = phase}},
                                    shown),
                  Status::Ok);
    }

    const RateRatio ratio;
    const FeatureSettings settings{device};
    std::unique_ptr<RateConverter> converter;
    FrameHistory history;
    OwnedSurface output;
    VideoSurface* shown = nullptr;
    uint32_t phase = 0;  ///< number of the output frame in its cycle, from 1 on
    int newest = -1;     ///< index of the newest picture
};

/// Interpolated frames must be much closer to the true motion than the nearer picture, or a blend of both
/// pictures.
TEST(FrameRateConversion, InterpolatesMotionBetterThanBlendingOrRepeatingPictures) {
    struct Showing {
        sim::Chip chip;
        RateRatio ratio;
        std::vector<float> delays;  ///< of each frame in a cycle, in pictures before the newest one
    };
    // Frames show moments between two older pictures, as later ones are needed to find the motion. The newer
    // converter (from GPU 130 on) moves on by exactly 0.4 pictures with each of five frames, the older one by
    // a third or a half.
    const Showing kShowings[] = {
        {sim::kChip110, RateRatio::TwoForOne, {2, 1.5f}},
        {sim::kChip125, RateRatio::FiveForTwo, {2.3333f, 2, 1.5f, 2, 1.6667f}},
        {sim::kChip130, RateRatio::TwoForOne, {2, 1.5f}},
        {sim::kChip141, RateRatio::FiveForTwo, {2.4f, 2, 1.6f, 2.2f, 1.8f}},
    };
    const Video video;
    // The area behind the moving disc, where the background is uncovered and has no counterpart in the older
    // picture.
    const auto uncovered = [&](float time) {
        constexpr uint32_t kRadius = 40;  // of the disc; `edge` is its left edge
        const auto edge =
            static_cast<uint32_t>(kWidth / 2 - Video::kDiscStart - kRadius + video.discX * time);
        return Area{edge - 10, kHeight / 2 - 20, edge + 6, kHeight / 2 + 20};
    };
    // The PSNR of the nearer picture or of a blend of both, whichever is better.
    const auto simple = [&](float time, const Area& area) {
        const float before = std::floor(time), share = time - before;
        const auto blend = [&](float part) {
            return LikenessOf(area, video, time, [&](uint32_t x, uint32_t y) {
                const auto at = [&](float when) {
                    return static_cast<float>(video.At(when, static_cast<float>(x), static_cast<float>(y)));
                };
                return (1 - part) * at(before) + part * at(before + 1);
            });
        };
        return std::max(blend(share), blend(std::round(share)));
    };
    for (const auto& [chip, ratio, delays] : kShowings) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        Converter converter(chip, ratio);
        std::array<double, 2> gains{};  // of the PSNR, in dB: in the whole picture, and in the uncovered area
        int between = 0;                // interpolated frames
        // Each interpolated frame must be better than `simple` by 3 dB, and all together by 6 dB.
        for (size_t frame = 0; frame < 6 * delays.size(); ++frame) {
            converter.Show(video);
            if (frame < 4 * delays.size()) continue;  // the converter has to learn the motion first
            const float time = static_cast<float>(converter.newest) - delays[frame % delays.size()];
            // Vectors are rounded to whole pixels, so frames may fit a time that is a little off.
            const auto quality = [&](const Area& area) {
                double best = 0;
                for (const float late : {-0.04f, 0.0f, 0.04f})
                    best = std::max(best, converter.Quality(*converter.shown, video, time + late, area));
                return best;
            };
            // Some frames show a picture as it is.
            if (std::fabs(time - std::round(time)) < 0.01f) {
                EXPECT_GT(quality(kInner), 40) << "frame " << frame;
                continue;
            }
            ++between;
            EXPECT_GT(quality(kInner), simple(time, kInner) + 3) << "frame " << frame;
            gains[0] += quality(kInner) - simple(time, kInner);
            gains[1] += quality(uncovered(time)) - simple(time, uncovered(time));
        }
        EXPECT_GT(gains[0] / between, 6);
        EXPECT_GT(gains[1] / between, 1);
    }
}

/// A ball moves by its own width in each picture, which is too fast for the motion search. Each frame must
/// show it where one of the two pictures has it, and not at both positions.
TEST(FrameRateConversion, ShowsFastSmallObjectsOnlyOnce) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        Converter converter(chip, RateRatio::TwoForOne);
        // A static background, and a ball 14 pixels wide that moves by 14 pixels.
        const Video video{.panX = 0, .panY = 0, .discX = 14, .radius = 7, .brightness = 70};
        for (int frame = 0; frame < 16; ++frame) {
            converter.Show(video);
            if (frame < 8) continue;  // at first, there aren't enough older pictures
            // Frames show the last picture but two or but one, or a moment between them.
            const auto newest = static_cast<float>(converter.newest);
            EXPECT_GT(std::max(converter.Quality(*converter.shown, video, newest - 2),
                               converter.Quality(*converter.shown, video, newest - 1)),
                      40)
                << "GPU " << chip.family << ", frame " << frame;
        }
    }
}

/// Random lights flash in three fifths of the picture, where there is no motion to find. With a low strength,
/// the converter then gives up for the whole picture; with a high one, it still interpolates the rest.
TEST(FrameRateConversion, InterpolatesFlickeringScenesOnlyAtHighStrength) {
    constexpr Area kWithoutFlashes{kWidth * 3 / 5 + 48, 16, kWidth - 16, kHeight - 16};
    TweakTool tool;
    std::array<double, 2> qualities{};  // PSNR in dB, with a low and with a high strength
    for (const bool isStrong : {false, true}) {
        tool.Set(0, "FrcStrength", isStrong ? 100 : -1);  // in percent; negative values count as 0
        Converter converter(sim::kChip130, RateRatio::TwoForOne, /*isTuned=*/true);
        const Video video{.discX = 0, .flashing = kWidth * 3 / 5};
        // The 16th frame is the second one of its picture, which lies in the middle between two older
        // pictures: 1.5 before the newest one.
        for (int frame = 0; frame < 16; ++frame) converter.Show(video);
        qualities[isStrong] = converter.Quality(*converter.shown, video,
                                                static_cast<float>(converter.newest) - 1.5f, kWithoutFlashes);
    }
    EXPECT_GT(qualities[1], 35);
    EXPECT_GT(qualities[1], qualities[0] + 10);
}

/// At a cut, a frame shows the end of one scene or the beginning of the next, but no blend.
TEST(FrameRateConversion, DoesNotBlendScenesAtACut) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        Converter converter(chip, RateRatio::TwoForOne);
        const Video video{.cut = 8};
        for (int frame = 0; frame < 28; ++frame) {
            converter.Show(video);
            // The frame must resemble some picture, or the middle between two, except for the one across the
            // cut.
            constexpr int kAcrossCut = 15;  // in half pictures: between the pictures 7 and 8
            double quality = 0;
            for (int step = 0; step <= 2 * converter.newest; ++step)
                if (step != kAcrossCut)
                    quality = std::max(
                        quality, converter.Quality(*converter.shown, video, static_cast<float>(step) / 2));
            EXPECT_GT(quality, 30) << "GPU " << chip.family << ", frame " << frame;
        }
    }
}

TEST(FrameRateConversion, ContinuesInterpolatingAfterAFailedAllocation) {
    Converter converter(sim::kChip110, RateRatio::TwoForOne);
    const Video video;
    for (int frame = 0; frame < 24; ++frame) {
        // In this frame, the second allocation fails; the first one is for the history of pictures.
        constexpr int kFailing = 4, kFirstCalls = 1;
        if (frame == kFailing)
            converter.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/kFirstCalls);
        converter.Show(video);
        ASSERT_FALSE(HasFatalFailure()) << "frame " << frame;
    }
    // The last frame shows the middle between two pictures, 1.5 before the newest one, well interpolated
    // (dB).
    EXPECT_GT(converter.Quality(*converter.shown, video, static_cast<float>(converter.newest) - 1.5f), 30);
}

TEST(FrameRateConversion, RestartsWithoutArtefactsWhenThePictureSizeChanges) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        Converter converter(chip, RateRatio::FiveForTwo);
        // As nothing moves, each frame must show the scene exactly, from the first one of the new size on.
        const Video video{.panX = 0, .panY = 0, .discX = 0};
        for (int frame = 0; frame < 20; ++frame) converter.Show(video, 2 * kWidth, kHeight);
        for (int frame = 0; frame < 20; ++frame) {
            converter.Show(video);
            EXPECT_GT(converter.Quality(*converter.shown, video, 0), 50)
                << "GPU " << chip.family << ", frame " << frame;
        }
    }
}

/// Programs process four pixels at once, and not all of these widths are a multiple of four.
TEST(FrameRateConversion, FillsPicturesOfAnySizeToTheirEdges) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130})
        for (const auto& [width, height] : {std::pair{kWidth + 2, kHeight + 2}, {8u, 48u}, {2u, 2u}}) {
            Converter converter(chip, RateRatio::FiveForTwo);
            const Video video{.panX = 0, .panY = 0, .discX = 0};
            for (int frame = 0; frame < 20; ++frame) {
                converter.output.reset();  // each frame gets a new surface, without the last one's pixels
                converter.Show(video, width, height);
                ASSERT_GT(converter.Quality(*converter.shown, video, 0, {0, 0, width, height}), 45)
                    << "GPU " << chip.family << ", width " << width << ", frame " << frame;
            }
        }
}

/// To show 24 pictures a second at 60 Hz, players ask for five frames for each two pictures, and pass the
/// phase: the number of the frame in its cycle, 1 to 5. Some only count the frames that they show, while they
/// choose pictures by a clock. The phase then has to be corrected by the pictures: phases 1 to 3 show the
/// first picture of a cycle, 4 and 5 the second one. If a picture stays for longer, so does its last phase, 3
/// or 5. If the next one comes early, it begins with phase 1.
TEST(FrameRatePhase, IsCorrectedIfThePlayerMiscountsFrames) {
    constexpr uint32_t kSurfaces = 8;
    struct Frame {
        uint32_t picture;         ///< index of the picture that the player passes
        uint32_t number;          ///< of the output frame; 0 if the player passes none
        uint32_t passed;          ///< the phase that the player passes
        uint32_t wanted;          ///< the corrected phase
        bool isContinued = true;  ///< playback goes on from the frame before, without a seek
    };
    // Each frame: picture, number, passed phase, corrected phase.
    const std::vector<Frame> playbacks[] = {
        // Usual playback, in which the player's phases are right.
        {{10, 25, 1, 1, false},
         {10, 26, 2, 2},
         {10, 27, 3, 3},
         {11, 28, 4, 4},
         {11, 29, 5, 5},
         {12, 30, 1, 1}},
        // A pause, during which the player continues to count frames.
        {{10, 25, 1, 1, false},
         {10, 26, 2, 2},
         {10, 27, 3, 3},
         {10, 28, 4, 3},
         {10, 29, 5, 3},
         {11, 30, 1, 4}},
        // A player that chooses pictures by a clock, and passes no frame numbers.
        {{10, 0, 1, 1, false}, {10, 0, 2, 2}, {11, 0, 3, 1}, {11, 0, 4, 2}, {11, 0, 5, 3}, {12, 0, 1, 4}},
        // A player that counts from 1 again with each picture.
        {{10, 25, 1, 1, false},
         {10, 26, 2, 2},
         {10, 27, 3, 3},
         {11, 28, 1, 4},
         {11, 29, 2, 5},
         {12, 30, 1, 1}},
        // The player misses two frames, which were all of one picture.
        {{10, 0, 1, 1, false}, {10, 0, 2, 2}, {10, 0, 3, 3}, {12, 0, 1, 1}},
        // The player misses two frames, then plays backwards.
        {{10, 0, 1, 1, false}, {10, 0, 2, 2}, {11, 0, 5, 5}, {11, 0, 4, 4, false}, {10, 0, 3, 3, false}},
        // A seek to a position with the same surfaces as in steady playback.
        {{10, 25, 1, 1, false}, {10, 26, 2, 2}, {11 + 3 * kSurfaces, 88, 4, 4, false}},
        // One frame back, and then faster.
        {{10, 25, 1, 1, false}, {10, 26, 2, 2}, {10, 25, 1, 1, false}, {11, 28, 4, 4}, {12, 31, 2, 2}}};
    for (const std::vector<Frame>& playback : playbacks) {
        PhaseWatch watch;
        for (const Frame& frame : playback) {
            std::vector<PhaseWatch::Picture> pictures;
            // It passes two earlier pictures, the present one and three later ones.
            for (uint32_t i = frame.picture - 2; i <= frame.picture + 3; ++i)
                // The player decodes into a ring of surfaces, which starts with picture 10.
                pictures.emplace_back(Ticket{1 + std::max(i, 10u) % kSurfaces}, 0);
            RateConversion rates{.ratio = RateRatio::FiveForTwo, .phase = frame.passed};
            EXPECT_EQ(watch.Follow(rates, frame.number, pictures, /*present=*/2) != PhaseWatch::Step::Jumps,
                      frame.isContinued);
            EXPECT_EQ(rates.phase, frame.wanted)
                << "playback " << &playback - playbacks << ", frame " << &frame - &playback[0];
        }
    }
}

/// Browsers pass only the present picture, always in the same surface. A new one may come earlier than the
/// phase says. Of five frames for two pictures, phases 1 and 4 bring a new picture; of two for one, phase 1
/// does. While a picture stays, the phase stops before the next of these.
TEST(FrameRatePhase, IsCorrectedIfPicturesArriveWithoutNeighbours) {
    struct Frame {
        uint32_t picture;  ///< index of the picture that the browser passes
        uint32_t number;   ///< of the output frame
        uint32_t passed;   ///< the phase that the browser passes
        uint32_t wanted;   ///< the corrected phase
    };
    const std::pair<RateRatio, std::vector<Frame>> playbacks[] = {
        // The player's phases fit the numbers of its frames, but not its pictures.
        {RateRatio::FiveForTwo,
         {{10, 27, 3, 3},
          {10, 28, 4, 3},
          {10, 29, 5, 3},
          {11, 30, 1, 4},
          {11, 31, 2, 5},
          {12, 32, 3, 1},
          {12, 33, 4, 2},
          {12, 34, 5, 3},
          {13, 35, 1, 4}}},
        {RateRatio::TwoForOne,
         {{10, 21, 2, 2}, {10, 22, 1, 2}, {11, 23, 2, 1}, {11, 24, 1, 2}, {12, 25, 2, 1}}},
        // The player counts pictures only, and the display misses a frame.
        {RateRatio::FiveForTwo,
         {{10, 10, 1, 1}, {10, 10, 2, 2}, {11, 11, 4, 4}, {11, 11, 5, 5}, {12, 12, 1, 1}}},
        // A pause with counting, and a seek.
        {RateRatio::TwoForOne,
         {{10, 20, 1, 1}, {10, 21, 2, 2}, {10, 22, 1, 2}, {10, 23, 2, 2}, {90, 181, 2, 2}}}};
    for (const auto& [ratio, playback] : playbacks) {
        PhaseWatch watch;
        for (const Frame& frame : playback) {
            RateConversion rates{.ratio = ratio, .phase = frame.passed};
            // The same surface each time, with another version of its contents for each picture.
            watch.Follow(rates, frame.number, {{Ticket{1}, frame.picture}}, /*present=*/0);
            EXPECT_EQ(rates.phase, frame.wanted) << "frame " << frame.number;
        }
    }
}

/// The rate follows from the time between two frames and the duration of a picture, so the second frame would
/// be enough to find it.
TEST(FrameRateDetection, FindsNoRateIfPicturesHaveNoEndTime) {
    RateWatch watch;
    constexpr int64_t kFrameTime = 160'000;  // in units of 100 ns; pictures start at 0 and never end
    for (int64_t frame = 0; frame < 6; ++frame)
        EXPECT_FALSE(watch
                         .FindRates(frame * kFrameTime, /*start=*/0,
                                    /*end=*/std::numeric_limits<int64_t>::max())
                         .IsWanted())
            << "frame " << frame << " would be converted";
}

}  // namespace
}  // namespace mmd::frame_rate_test
