// Stabilisation of a shaking video, as applications show it. Clocks are set manually, as with real time a
// busy computer would look like a paused player.

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <random>

#include "frontend/d3d9/command_devices.h"
#include "mmd/dxx_processor_records.h"
#include "mmd/extension_records.h"
#include "mmd/vq_feature_records.h"
#include "platform/clock.h"
#include "programs/block_search.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"
#include "support/tweak_tool.h"
#include "videoproc/features/stabilize/shaky_film.h"

namespace mmd::steady_player_test {
namespace {

constexpr uint32_t kWidth = 480, kHeight = 272;
constexpr uint32_t kWindow = 22;  // format of the player's window: 8-bit RGB
constexpr float kZoom = 0.95f;    // stabilised pictures are slightly enlarged
constexpr platform::ms kFrameTime{40};
constexpr int64_t kUsualDuration =
    kFrameTime.count() * (platform::kTicksPerSecond / 1000);  // in units of 100 ns

// In most tests, a player shows `kFrames` frames. The camera's path is known after `kLearnt` of them. From
// then on, `FindShown` finds where the window's picture lies on the wall that the video shows, and
// `ShakyVideo::Jitter` computes from these positions how much it shakes.
constexpr int kLearnt = 26, kFrames = 36;
constexpr int kDelay = 2;  // by which the output is delayed, in frames
/// The most that a stabilised video may shake, in pixels. Without stabilisation, it is above 10.
constexpr float kSteady = 2.5f;
/// The largest `Difference` between a window and the picture that it should show, in 8-bit steps. A window
/// with another picture, or with a blend of two, differs by more.
constexpr float kSamePicture = 12;

using Positions = std::vector<ShakyVideo::Position>;

/// Draws a frame of the video into an NV12 surface.
void Paint(const sim::SurfaceView& view, const ShakyVideo& video, int frame) {
    const ShakyVideo::Position position = video.At(frame);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            view.Row(/*plane=*/0, y)[x] = std::byte(int(
                ShakyVideo::Wall(static_cast<float>(x) + position.x, static_cast<float>(y) + position.y)));
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(/*plane=*/1, y), std::byte{128});
}

/// Finds the camera's position in the picture that the window shows. In grey pixels, all components are
/// equal.
ShakyVideo::Position FindShown(const sim::SurfaceView& window, const ShakyVideo::Position& near) {
    // From full range back to the video's luma, 16 to 235.
    const auto luma = [&](uint32_t x, uint32_t y) {
        return 16 +
               static_cast<float>(std::to_integer<int>(window.Row(/*plane=*/0, y)[4 * x + 1])) * 219 / 255;
    };
    return ShakyVideo::FindPosition(kWidth, kHeight, luma, kZoom, near);
}

/// The mean difference between the centre of the window and what a camera at `position` sees, in 8-bit steps.
float Difference(const sim::SurfaceView& window, const ShakyVideo::Position& position) {
    // Where on the wall a pixel of the window lies, counted from the window's centre, in one direction.
    const auto onWall = [](int pixel, uint32_t size, float from) {
        return (static_cast<float>(pixel) + 0.5f) * kZoom - 0.5f + static_cast<float>(size) / 2 + from;
    };
    float sum = 0;
    for (int y = -24; y < 24; ++y)
        for (int x = -24; x < 24; ++x) {
            const int grey = std::to_integer<int>(
                window.Row(/*plane=*/0, kHeight / 2 + uint32_t(y))[4 * (kWidth / 2 + uint32_t(x)) + 1]);
            // From full range back to the video's luma, 16 to 235.
            sum += std::fabs(16 + static_cast<float>(grey) * 219 / 255 -
                             ShakyVideo::Wall(onWall(x, kWidth, position.x), onWall(y, kHeight, position.y)));
        }
    return sum / (48 * 48);
}

/// A computer on which stabilisation is on, and frame-rate conversion for applications that ask for it. Value
/// 2 asks for the method of newer GPUs.
sim::HostDescription Computer(const sim::Chip& chip) {
    return {.chip = chip, .settings = {{"CmMode_CameraShake", "2"}, {"CmMode_FrameRateConv", "2"}}};
}

/// An application that uses a Direct3D 9 video processor.
struct Dx9Player {
    explicit Dx9Player(const sim::Chip& chip) : Dx9Player(Computer(chip)) {}
    explicit Dx9Player(const sim::HostDescription& computer) : bed(computer) {}
    /// Shows a frame of the video. Returns 0 if that succeeds, as all calls to the host.
    uint32_t Show(const ShakyVideo& video, int frame) {
        const int kept = frame % ShakyVideo::kCycle;  // the video repeats after so many pictures
        if (!pictures.contains(kept)) {
            pictures[kept] = dx9.CreateSurface({.width = kWidth, .height = kHeight});
            Paint(dx9.View(pictures[kept]), video, frame);
        }
        const HostVideoSample sample{.startTime = start + duration * frame,
                                     .endTime = start + duration * (frame + (tellsEnds ? 1 : 0)),
                                     .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = pictures[kept].resource,
                                     .subresource = pictures[kept].subresource,
                                     .source = shown,
                                     .destination = shown};
        return blitter.Blit({sample}, {.targetTime = sample.startTime, .target = {0, 0, kWidth, kHeight}});
    }
    /// The next pictures are other ones. Until then, the player reuses the few of a cycle.
    void Seek() { pictures.clear(); }
    /// Shows the frames from `first` to `last` at the usual times.
    void Play(const ShakyVideo& video, int first, int last, platform::ManualClock& clock) {
        for (int frame = first; frame <= last; ++frame) {
            clock.Advance(kFrameTime);
            EXPECT_EQ(Show(video, frame), 0u);
        }
    }
    sim::SurfaceView Window() { return dx9.View(window); }

    HostRect shown{0, 0, kWidth, kHeight};  ///< source rectangle, and destination
    // Times have a unit of 100 ns, but some applications use another one.
    int64_t start = 0;       ///< of the video
    int64_t duration = 400;  ///< of each picture; `kUsualDuration` has the right unit
    bool tellsEnds = true;   ///< passes when pictures end
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    sim::SurfaceHandle window = dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kWindow});
    std::map<int, sim::SurfaceHandle> pictures;
    sim::VideoBlitter blitter{dx9, window};
};

/// An application that uses a Direct3D 11 video processor.
struct Dx11Player {
    using Table = DxxFunctionTable;
    /// The host's own names for the objects.
    static constexpr HostHandle kProcessor{5}, kInputView{6}, kOutputView{7};

    /// Shows `forEach` frames for each picture. `rate` is the number of pictures a second that the
    /// application declares.
    explicit Dx11Player(const sim::Chip& chip, uint32_t forEach = 1, uint32_t rate = 25)
        : bed(Computer(chip)), shows(forEach) {
        const DxxProcessorContent content{.inputRate = {rate, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {rate * forEach, 1}};
        EXPECT_EQ(device.Call(&Table::CreateEnumerator, &content, &enumerator), 0u);
        // The conversions that the library offers: 0 has one frame for each picture, 2 has two.
        const DxxProcessorArguments arguments{.enumerator = &enumerator,
                                              .rateConversion = shows == 1 ? 0u : 2u};
        EXPECT_EQ(device.Call(&Table::CreateProcessor, &arguments, &processor, kProcessor), 0u);
        window = device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        const DxxProcessorOutputViewArguments view{
            .resource = device.PlaceOf(window.resource), .enumerator = &enumerator, .count = 1};
        EXPECT_EQ(device.Call(&Table::CreateProcessorOutputView, &view, &output, kOutputView), 0u);
    }
    /// Shows a frame of the video. `knowsNext`: also passes the next one. Returns 0 if that succeeds.
    uint32_t Show(const ShakyVideo& video, int frame, bool knowsNext = false) {
        const Ticket* const next = knowsNext ? Picture(video, frame + 1) : nullptr;
        const DxxProcessorStream stream{.isEnabled = 1,
                                        .outputIndex = frames++ % shows,
                                        .futureFrames = knowsNext,
                                        .input = Picture(video, frame),
                                        .future = &next};
        return device.Call(&Table::BlitProcessor, &processor, &output,
                           static_cast<uint32_t>(static_cast<float>(frame) * pace), 1u, &stream);
    }
    /// The next pictures are other ones. Until then, the player reuses the few of a cycle.
    void Seek() { pictures.clear(); }
    const Ticket* Picture(const ShakyVideo& video, int frame) {
        std::unique_ptr<Ticket>& input = pictures[frame % ShakyVideo::kCycle];
        if (!input) {
            const sim::SurfaceHandle picture =
                device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12});
            Paint(device.View(picture), video, frame);
            const DxxInputViewArguments view{
                .resource = device.PlaceOf(picture.resource), .enumerator = &enumerator, .count = 1};
            input = std::make_unique<Ticket>();
            EXPECT_EQ(device.Call(&Table::CreateInputView, &view, input.get(), kInputView), 0u);
        }
        return input.get();
    }
    sim::SurfaceView Window() { return device.View(window); }

    sim::Testbed bed;
    const uint32_t shows;
    float pace = 1;  ///< frames of the display for each picture
    uint32_t frames = 0;
    sim::Dx11Device& device = bed.OpenDx11();
    Ticket enumerator{}, processor{}, output{};
    sim::SurfaceHandle window;
    std::map<int, std::unique_ptr<Ticket>> pictures;
};

/// Plays the video, and returns the positions of the camera that the window shows from frame `first` on.
template <typename Player>
Positions Play(Player& player, const ShakyVideo& video, int frames, int first) {
    Positions positions;
    for (int frame = 0; frame < frames; ++frame) {
        EXPECT_EQ(player.Show(video, frame), 0u) << "frame " << frame;
        if (frame >= first) positions.push_back(FindShown(player.Window(), video.At(frame - kDelay)));
    }
    return positions;
}

TEST(StabilizedPlayback, ReducesCameraShakeWithDirect3d9AndDirect3d11) {
    platform::ManualClock clock;
    const ShakyVideo video;
    Dx9Player dx9(sim::kChip130);
    EXPECT_LT(ShakyVideo::Jitter(Play(dx9, video, kFrames, kLearnt)), kSteady);
    Dx11Player dx11(sim::kChip130);
    EXPECT_LT(ShakyVideo::Jitter(Play(dx11, video, kFrames, kLearnt)), kSteady);
}

/// Some applications always declare one picture a second.
TEST(StabilizedPlayback, ReducesShakeIfApplicationsDeclareOnePicturePerSecond) {
    platform::ManualClock clock;
    Dx11Player player(sim::kChip130, /*forEach=*/1, /*rate=*/1);
    EXPECT_LT(ShakyVideo::Jitter(Play(player, ShakyVideo(), kFrames, kLearnt)), kSteady);
}

/// Applications that record a video at a lower rate skip pictures. They may take long for each one, and may
/// show it to the user, too, by a second blit.
TEST(StabilizedPlayback, ReducesShakeWhenPlayersSkipPictures) {
    constexpr int kSkipped = 8;  // the player skips each eighth picture
    const ShakyVideo video;
    for (const auto& [forEach, isWatched] :
         {std::pair(kFrameTime, false), {25 * kFrameTime, false}, {25 * kFrameTime, true}}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        Positions positions;
        for (int frame = 0; frame < 42; ++frame) {  // 16 after the camera's path is known
            clock.Advance(forEach);
            if (frame % kSkipped == 0) continue;
            // If the user watches, the same picture is drawn twice.
            for (int window = 0; window <= isWatched; ++window) ASSERT_EQ(player.Show(video, frame), 0u);
            // All positions are near the centre.
            if (frame >= kLearnt) positions.push_back(FindShown(player.Window(), /*near=*/{}));
        }
        EXPECT_LT(ShakyVideo::Jitter(positions), kSteady)
            << forEach.count() << " ms for each picture" << (isWatched ? ", shown twice" : "");
    }
}

/// Noise is reduced by the earlier pictures, which must still count after a gap.
TEST(DenoisedPlayback, StillReducesNoiseWhenPlayersSkipPictures) {
    platform::ManualClock clock;
    constexpr int kSkipped = 10;  // the picture that the player skips
    constexpr float kNoise = 5;   // standard deviation, in 8-bit steps
    Dx9Player player(
        {.chip = sim::kChip130, .settings = {{"CmMode_CameraShake", "0"}, {"CmMode_Denoise", "2"}}});
    std::mt19937 random(1);
    std::normal_distribution<float> luma(120, kNoise);
    for (int frame = 0; frame < kSkipped + 2; ++frame) {
        if (frame == kSkipped) continue;
        const sim::SurfaceHandle picture = player.dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (uint32_t y = 0; y < kHeight; ++y) {
            std::ranges::generate(player.dx9.View(picture).Row(/*plane=*/0, y),
                                  [&] { return std::byte(int(luma(random))); });
            std::ranges::fill(player.dx9.View(picture).Row(/*plane=*/1, y / 2), std::byte{128});
        }
        player.pictures[frame % ShakyVideo::kCycle] = picture;
        ASSERT_EQ(player.Show({}, frame), 0u);
        // Less than half of the noise may be left before and after the gap: the standard deviation of a row.
        if (frame + 1 < kSkipped) continue;
        const auto row = player.Window().Row(/*plane=*/0, kHeight / 2);
        float sum = 0, squares = 0;
        for (uint32_t x = 0; x < kWidth; ++x) {
            const auto shown = static_cast<float>(std::to_integer<int>(row[4 * x + 1])) * 219 / 255;
            sum += shown / kWidth;
            squares += shown * shown / kWidth;
        }
        EXPECT_LT(std::sqrt(squares - sum * sum), kNoise / 2) << "frame " << frame;
    }
}

/// Even a calm hand moves the camera by fractions of a pixel.
TEST(StabilizedPlayback, ReducesShakeOfASinglePixel) {
    platform::ManualClock clock;
    const ShakyVideo video{.shake = 1};  // without stabilisation, `Jitter` is above 1
    Dx9Player player(sim::kChip120);
    EXPECT_LT(ShakyVideo::Jitter(Play(player, video, /*frames=*/46, kLearnt)), 0.3f);
}

/// Pixels outside the source rectangle, such as the other eye's view or cropped bars, must not count.
TEST(StabilizedPlayback, IgnoresPixelsOutsideTheSourceRectangle) {
    platform::ManualClock clock;
    constexpr uint32_t kPart = 280;  // width of the source rectangle
    const ShakyVideo video;
    Dx9Player player(sim::kChip120);
    player.shown.right = kPart;
    Positions positions;
    for (int frame = 0; frame < kFrames; ++frame) {
        ASSERT_EQ(player.Show(video, frame), 0u);
        // Gives the hidden part another colour. The pictures are reused, so later ones have it, too.
        const sim::SurfaceView picture = player.dx9.View(player.pictures[frame % ShakyVideo::kCycle]);
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            std::ranges::fill(picture.Row(/*plane=*/1, y).subspan(kPart, kWidth - kPart), std::byte{200});
        // The window must show steady pictures, without any of that colour.
        if (frame < kLearnt) continue;
        const sim::SurfaceView window = player.Window();
        const auto at = [&](uint32_t x, uint32_t y, uint32_t component) {
            return std::to_integer<int>(window.Row(/*plane=*/0, y)[4 * x + component]);
        };
        const auto luma = [&](uint32_t x, uint32_t y) {
            return 16 + static_cast<float>(at(x, y, 1)) * 219 / 255;
        };
        positions.push_back(ShakyVideo::FindPosition(kPart, kHeight, luma, kZoom, video.At(frame - kDelay)));
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kPart; ++x)
                ASSERT_NEAR(at(x, y, 1), at(x, y, 2), 2) << x << ", " << y << " has colours";
    }
    EXPECT_LT(ShakyVideo::Jitter(positions), kSteady);
    // On average, the centre of the source rectangle stays in the centre.
    float middle = 0;
    for (const ShakyVideo::Position& position : positions)
        middle += position.x / static_cast<float>(positions.size());
    EXPECT_NEAR(middle, 0, 3);
}

/// The application wants two frames for each picture. Stabilisation gives it the same one twice.
TEST(StabilizedPlayback, RepeatsEachPictureUnchangedAtDoubleFrameRate) {
    platform::ManualClock clock;
    const ShakyVideo video;
    Dx11Player player(sim::kChip130, /*forEach=*/2);
    Positions positions;
    for (int picture = 0; picture < kFrames; ++picture) {
        std::array<ShakyVideo::Position, 2> shown;
        for (ShakyVideo::Position& position : shown) {
            ASSERT_EQ(player.Show(video, picture), 0u);
            if (picture >= kLearnt) position = FindShown(player.Window(), video.At(picture - kDelay));
        }
        EXPECT_EQ(shown[0].x, shown[1].x);
        EXPECT_EQ(shown[0].y, shown[1].y);
        positions.push_back(shown[0]);
    }
    positions.erase(positions.begin(), positions.begin() + kLearnt);
    EXPECT_LT(ShakyVideo::Jitter(positions), kSteady);
}

TEST(StabilizedPlayback, ReducesShakeWhileTheGpuLags) {
    platform::ManualClock clock;
    const ShakyVideo video;
    Dx9Player player(sim::kChip130);
    Positions positions;
    for (int frame = 0; frame < 38; ++frame) {
        // For each fifth frame, the GPU runs the commands only afterwards.
        if (frame % 5 == 0) player.bed.gpu.Hold();
        EXPECT_EQ(player.Show(video, frame), 0u);
        if (frame % 5 == 0) player.bed.gpu.Release();
        if (frame >= kLearnt) positions.push_back(FindShown(player.Window(), video.At(frame - kDelay)));
    }
    EXPECT_LT(ShakyVideo::Jitter(positions), kSteady);
}

/// The control panel has a switch for this comparison, but none for other demonstrations.
TEST(StabilizedPlayback, CanShowTheOriginalSideBySide) {
    platform::ManualClock clock;
    const ShakyVideo video;
    // Returns the bytes of the window after some frames. `isBeside`: "1" switches the comparison on, which
    // the first setting makes available.
    const auto show = [&](const char* isBeside) {
        sim::HostDescription computer = Computer(sim::kChip130);
        computer.settings.insert(computer.settings.end(), {{"QMXNextVideoSettings_NA", "1"},
                                                           {"CameraShakeSideBySideDemo_DEF", isBeside}});
        Dx9Player player(computer);
        for (int frame = 0; frame < 12; ++frame) EXPECT_EQ(player.Show(video, frame), 0u);
        std::vector<std::byte> shown;
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto row = player.Window().Row(/*plane=*/0, y);
            shown.insert(shown.end(), row.begin(), row.end());
        }
        return shown;
    };
    const std::vector<std::byte> alone = show("0"), beside = show("1");
    EXPECT_NE(alone, beside);
}

/// The first picture of a new scene must not be blended with the last scene.
TEST(StabilizedPlayback, DoesNotBlendScenesAtACut) {
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    constexpr int kCut = 21;                  // the first frame of the other scene
    const ShakyVideo video, other{.cut = 0};  // a cut at 0 makes it another scene from the start
    std::map<int, sim::SurfaceHandle> before;
    for (int frame = 0; frame < kCut + 7; ++frame) {
        if (frame == kCut) before = std::exchange(player.pictures, {});
        EXPECT_EQ(player.Show(frame < kCut ? video : other, frame), 0u);
        // The first two frames after the cut still show the old scene, by the usual delay.
        if (frame < kCut) continue;
        const int shown = frame - kDelay;
        const ShakyVideo& scene = shown < kCut ? video : other;
        const ShakyVideo::Position wanted = scene.At(shown), found = FindShown(player.Window(), wanted);
        // A blend of both scenes, or the wrong scene, matches no position.
        EXPECT_LT(Difference(player.Window(), found), kSamePicture) << frame;
    }
}

/// A paused picture is processed once more until it's due. Processing it again after that would move it.
TEST(StabilizedPlayback, KeepsAPausedPictureAtItsStabilizedPosition) {
    constexpr int kPause = 21;
    const ShakyVideo video;
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(video, 0, kPause, clock);
    // The player redraws the paused picture after a while.
    clock.Advance(10 * kFrameTime);
    EXPECT_EQ(player.Show(video, kPause), 0u);
    // The stabilised camera looks at the centre, {0, 0}.
    const ShakyVideo::Position position = FindShown(player.Window(), video.At(kPause));
    EXPECT_LT(std::hypot(position.x, position.y), 1.5f);
}

/// Stabilisation delays the video by two frames, but after a seek, the user must see the new picture. Some
/// players don't advance their times then, so the new picture may have the time of the paused one.
TEST(StabilizedPlayback, ShowsTheNewPictureAtOnceAfterASeekWhilePaused) {
    constexpr int kPause = 12;                // the frame at which the player pauses
    const ShakyVideo video, other{.cut = 0};  // `other` is the scene at the target of the seek
    // The frame to which it seeks: the same time, again with knowledge of the next picture, earlier, and
    // later.
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130})
        for (const auto& [frame, knowsNext] :
             {std::pair(kPause, false), {kPause, true}, {kPause / 2, false}, {kPause + 8, false}}) {
            platform::ManualClock clock;
            Dx11Player player(chip);
            for (int before = 0; before <= kPause; ++before) {
                clock.Advance(kFrameTime);
                EXPECT_EQ(player.Show(video, before, knowsNext), 0u);
            }
            clock.Advance(10 * kFrameTime);
            player.Seek();
            for (int repetition = 0; repetition < 3; ++repetition) {
                EXPECT_EQ(player.Show(other, frame, knowsNext), 0u);
                EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(frame))),
                          kSamePicture)
                    << "GPU " << chip.family << ", frame " << frame << (knowsNext ? ", with the next" : "")
                    << ", repetition " << repetition;
            }
        }
}

/// The new picture is only three frames later, as if the player had skipped two, and mustn't be delayed
/// nevertheless.
TEST(StabilizedPlayback, ShowsTheNewPictureAfterAShortSeekWhilePaused) {
    constexpr int kPause = 12, kStep = 3;     // frames
    const ShakyVideo video, other{.cut = 0};  // `other` is the scene at the target of each seek
    constexpr int64_t kOwnUnit = 400;  // duration of a picture for players whose times have another unit
    for (const int64_t duration : {kOwnUnit, kUsualDuration}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        player.duration = duration;
        // Shows a picture of the other scene, and expects it in the window.
        const auto expectOther = [&](int frame) {
            EXPECT_EQ(player.Show(other, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(frame))), kSamePicture)
                << frame;
        };
        // The player pauses, waits, and seeks by three frames.
        player.Play(video, 0, kPause, clock);
        clock.Advance(10 * kFrameTime);
        player.Seek();
        expectOther(kPause + kStep);
        // A user who drags a slider pauses only at the end, while players redraw their windows repeatedly.
        // Three pictures come at the usual rate, and then one that stays.
        player.Seek();
        for (int step = 2; step < 5; ++step) {
            clock.Advance(kFrameTime);
            EXPECT_EQ(player.Show(video, kPause + step * kStep), 0u);
        }
        player.Seek();
        EXPECT_EQ(player.Show(other, kPause + 5 * kStep), 0u);
        clock.Advance(10 * kFrameTime);
        expectOther(kPause + 5 * kStep);
        // After several long seeks, a paused video may look like one that is played slowly.
        constexpr int kFar = 500;  // frames
        for (int jump = 1; jump < 5; ++jump) {
            clock.Advance(50 * kFrameTime);
            EXPECT_EQ(player.Show(video, jump * kFar), 0u);
        }
        clock.Advance(50 * kFrameTime);
        player.Seek();
        expectOther(4 * kFar + kStep);
    }
}

/// The new picture is later by as much as the clock has advanced, as if the player had skipped pictures. It
/// must be shown at the latest when the player draws it again.
TEST(StabilizedPlayback, ShowsTheNewPictureAfterASeekSoonAfterPausing) {
    constexpr int kPause = 12, kStep = 5;  // frames
    const ShakyVideo video, other{.cut = 0};
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(video, 0, kPause, clock);
    player.Seek();
    // Five frames' time after the pause, the picture five frames later comes, and is drawn again after a
    // while.
    for (const platform::ms wait : {kStep * kFrameTime, 20 * kFrameTime}) {
        clock.Advance(wait);
        EXPECT_EQ(player.Show(other, kPause + kStep), 0u);
    }
    EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(kPause + kStep))),
              kSamePicture);
}

/// Seeks repeatedly in a paused video, and redraws the window each time. Fails if that doesn't show the new
/// picture.
template <typename Player>
void ExpectNewPictureAfterEachSeek() {
    constexpr int kStep = 3;                  // frames of each seek
    const ShakyVideo video, other{.cut = 0};  // the scene changes with each seek
    platform::ManualClock clock;
    Player player(sim::kChip130);
    int frame = 0;
    for (; frame < 12; ++frame) {
        clock.Advance(kFrameTime);
        EXPECT_EQ(player.Show(video, frame), 0u);
    }
    for (int seek = 0; seek < 8; ++seek) {
        frame += kStep;
        player.Seek();
        const ShakyVideo& scene = seek % 2 == 0 ? other : video;
        for (int repetition = 0; repetition < 2; ++repetition) {
            clock.Advance(25 * kFrameTime);
            EXPECT_EQ(player.Show(scene, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))), kSamePicture)
                << "seek " << seek << ", repetition " << repetition;
        }
    }
}

TEST(StabilizedPlayback, ShowsEachNewPictureDuringRepeatedSeeksWhilePaused) {
    platform::ManualClock clock;
    ExpectNewPictureAfterEachSeek<Dx9Player>();
    ExpectNewPictureAfterEachSeek<Dx11Player>();
}

/// Some players pass no times, or the same one for all pictures. Some don't redraw their windows while
/// nothing changes.
TEST(StabilizedPlayback, ShowsTheNewPictureAfterASeekWithoutTimestamps) {
    const ShakyVideo video, other{.cut = 0};
    // The time that all pictures have, and the frame at which the player pauses: soon after the start, or
    // later.
    for (const auto& [start, pause] : {std::pair(0, 4), {0, 14}, {400, 14}}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        player.start = start;
        player.duration = 0;
        player.Play(video, 0, pause, clock);
        EXPECT_GT(Difference(player.Window(), video.At(pause)), kSamePicture);  // the picture is stabilised
        // The paused picture is redrawn each second.
        for (int repetition = 0; repetition < 2; ++repetition) {
            clock.Advance(25 * kFrameTime);
            EXPECT_EQ(player.Show(video, pause), 0u);
        }
        // Then the user steps on, each time to another scene, and each picture is drawn only once.
        for (int frame = pause + 1; frame < pause + 13; ++frame) {
            const ShakyVideo& scene = (frame - pause) % 2 == 0 ? video : other;
            player.Seek();
            EXPECT_EQ(player.Show(scene, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))), kSamePicture)
                << "all times are " << start << ", paused at " << pause << ", frame " << frame;
            clock.Advance(25 * kFrameTime);
        }
    }
}

/// Displays show more frames a second than videos have pictures, and applications count these frames.
TEST(StabilizedPlayback, ReducesShakeAfterAPauseAtAnyDisplayRate) {
    constexpr int kPause = 32;  // the frame before which playback stops for a second
    const ShakyVideo video;
    for (const uint32_t pace : {1u, 2u, 3u}) {  // frames of the display for each picture
        platform::ManualClock clock;
        Dx11Player player(sim::kChip130, /*forEach=*/1, /*rate=*/25 * pace);
        player.pace = static_cast<float>(pace);
        Positions positions;
        for (int frame = 0; frame < kPause + 8; ++frame) {
            clock.Advance(frame == kPause ? 25 * kFrameTime : kFrameTime);
            ASSERT_EQ(player.Show(video, frame), 0u);
            if (frame >= kLearnt) positions.push_back(FindShown(player.Window(), video.At(frame - kDelay)));
        }
        EXPECT_LT(ShakyVideo::Jitter(positions), kSteady)
            << pace << " frames of the display for each picture";
    }
}

/// If a video plays in a loop, its last two pictures are still shown after its restart. Other seeks
/// backwards, even to before the first picture so far, must not be mistaken for that.
TEST(StabilizedPlayback, ShowsTheNewPictureAfterSeekingBackBeyondTheFirstOne) {
    constexpr int kFirst = 50, kLast = 65, kBack = 10;  // frames; the last one is the target of the seek
    const ShakyVideo video, other{.cut = 0};
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(video, kFirst, kLast, clock);
    player.Seek();
    clock.Advance(kFrameTime);
    EXPECT_EQ(player.Show(other, kBack), 0u);
    EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(kBack))), kSamePicture);
}

/// File managers draw thumbnails from successive pictures of a video into a single window. Each has a grey of
/// its own.
TEST(StabilizedPlayback, DoesNotMixPicturesOfDifferentThumbnails) {
    constexpr int kAcross = 3, kThumbnails = 9, kWide = kWidth / kAcross, kHigh = kHeight / kAcross;
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    for (int i = 0; i < kThumbnails; ++i) {
        const int grey = 40 + 20 * (i * 4 % kThumbnails);  // neighbours differ by 80 or 100
        const sim::SurfaceHandle picture = player.dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(player.dx9.View(picture).Row(/*plane=*/0, y), std::byte(grey));
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            std::ranges::fill(player.dx9.View(picture).Row(/*plane=*/1, y), std::byte{128});
        const int left = i % kAcross * kWide, top = i / kAcross * kHigh;
        // Of the video, each third picture is drawn, into the next cell of a grid.
        const HostVideoSample sample{.startTime = 3 * i * kUsualDuration,
                                     .endTime = (3 * i + 1) * kUsualDuration,
                                     .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = picture.resource,
                                     .subresource = picture.subresource,
                                     .source = {0, 0, kWidth, kHeight},
                                     .destination = {left, top, left + kWide, top + kHigh}};
        clock.Advance(kFrameTime);
        EXPECT_EQ(
            player.blitter.Blit({sample}, {.targetTime = sample.startTime, .target = sample.destination}),
            0u);
        const auto row = player.Window().Row(/*plane=*/0, uint32_t(top + kHigh / 2));
        // The middle of the thumbnail has its own grey, in full range.
        EXPECT_NEAR(std::to_integer<int>(row[size_t(4 * (left + kWide / 2))]), (grey - 16) * 255 / 219, 3)
            << "thumbnail " << i;
    }
}

/// The picture must be shown however the player counts frames, and although it draws each one only once.
TEST(StabilizedPlayback, ShowsEachPictureWhenSteppingThroughAPausedVideo) {
    constexpr int64_t kOwnUnit = 400;  // duration of a picture for players whose times have another unit
    struct Kind {
        const char* name;
        int step;                        ///< pictures from one frame to the next during playback
        platform::ms wait = kFrameTime;  ///< from one frame to the next
        int64_t duration = 0;            ///< of a picture (Direct3D 9); 0: the player uses Direct3D 11
        float pace = 1;                  ///< frames of the display for each picture (Direct3D 11)
        bool tellsEnds = true;           ///< passes when pictures end (Direct3D 9)
    };
    constexpr Kind kKinds[] = {
        {"in time", 1, kFrameTime, kUsualDuration},
        {"each second picture", 2, 2 * kFrameTime, kUsualDuration},
        {"each second picture, in a unit of its own", 2, 2 * kFrameTime, kOwnUnit},
        {"in a unit of its own, without ends", 1, kFrameTime, kOwnUnit, 1, false},
        {"each second picture, twice as fast", 2, kFrameTime, kUsualDuration},
        {"slow motion", 1, 4 * kFrameTime, kUsualDuration},
        {"each second picture (Direct3D 11)", 2, 2 * kFrameTime},
        {"frames of a display", 1, kFrameTime, 0, 2.5f},
    };
    const ShakyVideo video, other{.cut = 0};
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        platform::ManualClock clock;
        const auto play = [&](auto& player) {
            int frame = 0;
            for (; frame < 14 * kind.step; frame += kind.step) {
                clock.Advance(kind.wait);
                ASSERT_EQ(player.Show(video, frame), 0u);
            }
            // The user steps by these pictures, once a second. Odd steps lead to another scene.
            for (const int step : {0, 1, 1, 3, 5, -1}) {
                const ShakyVideo& scene = step % 2 == 0 ? video : other;
                frame += step;
                player.Seek();
                clock.Advance(25 * kFrameTime);
                ASSERT_EQ(player.Show(scene, frame), 0u);
                EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))),
                          kSamePicture)
                    << "stepped by " << step;
            }
        };
        if (kind.duration != 0) {
            Dx9Player player(sim::kChip130);
            player.duration = kind.duration;
            player.tellsEnds = kind.tellsEnds;
            play(player);
        } else {
            Dx11Player player(sim::kChip130, 1, static_cast<uint32_t>(25 * kind.pace));
            player.pace = kind.pace;
            play(player);
        }
    }
}

/// To pass the next picture, too, players delay the video by one. They then show the last picture once more,
/// from a copy.
TEST(StabilizedPlayback, ReducesShakeWhenThePlayerStartsToDelayPictures) {
    platform::ManualClock clock;
    constexpr int kCopied = 30;  // the picture with which the delay begins
    const ShakyVideo video;
    Dx11Player player(sim::kChip130);
    Positions positions;
    bool isLate = false;
    const auto show = [&](int frame) {
        ASSERT_EQ(player.Show(video, frame, isLate), 0u);
        if (frame >= kLearnt) positions.push_back(FindShown(player.Window(), video.At(frame - kDelay)));
    };
    for (int frame = 0; frame < kLearnt + 12; ++frame) {
        show(frame);
        if (frame != kCopied) continue;
        // From here on, the player also passes the next picture. It begins with the last one once more.
        player.pictures.erase(frame % ShakyVideo::kCycle);  // the last picture comes in another surface
        isLate = true;
        show(frame);
    }
    EXPECT_LT(ShakyVideo::Jitter(positions), kSteady);
}

/// After a frame for which the host has no memory, the output must be that of a player that starts there.
TEST(StabilizedPlayback, RestartsWithoutHistoryAfterAFailedFrame) {
    platform::ManualClock clock;
    constexpr int kFailing = 7;  // the last frame that allocates memory
    const ShakyVideo video;
    Dx9Player failing(sim::kChip130), beginning(sim::kChip130);
    for (int frame = 0; frame < kFailing + 4; ++frame) {
        if (frame == kFailing) failing.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(failing.Show(video, frame) == 0, frame != kFailing);
        if (frame <= kFailing) continue;
        EXPECT_EQ(beginning.Show(video, frame), 0u);
        // Both show the same picture: that of two frames before, but none from before the failure.
        const ShakyVideo::Position near = video.At(std::max(frame - kDelay, kFailing + 1)),
                                   found = FindShown(failing.Window(), near),
                                   wanted = FindShown(beginning.Window(), near);
        EXPECT_NEAR(found.x, wanted.x, 1) << "frame " << frame;
        EXPECT_NEAR(found.y, wanted.y, 1) << "frame " << frame;
    }
}

/// Asks for the features' states as the control panel does, and returns whether it would report a shaking
/// video.
bool IsShakeReported(sim::Testbed& bed) {
    constexpr size_t kMostStates = 200;  // more than there are features
    std::vector<std::byte> request(VqEscapes::kHeader),
        answer(VqEscapes::kHeader + kMostStates * sizeof(FeatureState));
    for (std::vector<std::byte>* const block : {&request, &answer}) {
        // The header begins with the number of bytes after its first field, twice.
        const auto size = static_cast<uint32_t>(block->size() - sizeof(uint32_t));
        for (const size_t at : {0u, 4u}) std::memcpy(&(*block)[at], &size, sizeof(size));
    }
    EXPECT_EQ(bed.driver.Answer(VqEscapes::kStates, request, answer), 0u);
    // The answer lists all features. This is the stabiliser's state.
    for (size_t at = VqEscapes::kHeader; at < answer.size(); at += sizeof(FeatureState)) {
        FeatureState state;
        std::memcpy(&state, &answer[at], sizeof(state));
        if (std::string_view(state.name.data()) == "CS2MVStatus") return state.enabled != 0;
    }
    ADD_FAILURE() << "the stabiliser has no state";
    return false;
}

/// Fails if the window shows a frame other than exactly as the video has it.
void ExpectUnchangedPicture(Dx9Player& player, int frame) {
    constexpr uint32_t kRow = 130;
    const sim::SurfaceView window = player.Window(),
                           picture = player.dx9.View(player.pictures[frame % ShakyVideo::kCycle]);
    // Compares pixels of a row, from the video's luma to full range. If the picture were stabilised, its
    // texture would have moved.
    for (uint32_t x = 100; x < 380; x += 9)
        EXPECT_NEAR(std::to_integer<int>(window.Row(/*plane=*/0, kRow)[4 * x + 1]),
                    (std::to_integer<int>(picture.Row(/*plane=*/0, kRow)[x]) - 16) * 255 / 219, 4);
}

/// Developers can switch off the camera's path, to see only the motion search. Once they switch it on again,
/// the video is stabilised.
TEST(StabilizedPlayback, LeavesPicturesUnchangedIfDevelopersDisableTheCameraPath) {
    TweakTool tool;
    platform::ManualClock clock;
    tool.Set(0, "ShakePath", 0);
    // Stabilisation is on, and the tool's values count.
    Dx9Player player({.chip = sim::kChip130, .settings = {{"CmMode_CameraShake", "2"}, {"TPActive", "1"}}});
    const ShakyVideo video;
    int frame = 0;
    for (; frame < 12; ++frame) ASSERT_EQ(player.Show(video, frame), 0u);
    ExpectUnchangedPicture(player, frame - 1);
    tool.Set(0, "ShakePath", 1);
    Positions positions;
    for (const int first = frame; frame < first + kFrames; ++frame) {
        ASSERT_EQ(player.Show(video, frame), 0u);
        if (frame >= first + kLearnt)
            positions.push_back(FindShown(player.Window(), video.At(frame - kDelay)));
    }
    EXPECT_LT(ShakyVideo::Jitter(positions), kSteady);
}

/// Stabilisation is off, but the control panel offers it to the user if a video shakes.
TEST(ShakeDetection, ReportsShakingVideoToTheControlPanelWithoutChangingIt) {
    TweakTool tool;
    platform::ManualClock clock;
    tool.Set(0, "ShakeWatches", 1);  // looks for shaking videos while stabilisation is off
    constexpr int kShown = 45;       // frames
    for (const float shake : {9.0f, 0.0f}) {
        // Stabilisation is off, the user has the detailed control panel, and the tool's values count.
        Dx9Player player(
            {.chip = sim::kChip130,
             .settings = {{"CmMode_CameraShake", "0"}, {"QMXNextVideoSettings_NA", "1"}, {"TPActive", "1"}}});
        const ShakyVideo video{.shake = shake};
        for (int frame = 0; frame < kShown; ++frame) ASSERT_EQ(player.Show(video, frame), 0u);
        EXPECT_EQ(IsShakeReported(player.bed), shake != 0);
        // The state isn't sent for each frame.
        EXPECT_LE(
            std::ranges::count(player.bed.journal.escapes, VqEscapes::kSetState, &sim::EscapeCall::code), 5);
        ExpectUnchangedPicture(player, kShown - 1);
    }
}

/// Applications that stabilise videos themselves can let the GPU find the motion between two pictures, and
/// scale them.
TEST(StabilizationExtension, ComparesAndScalesPicturesForApplications) {
    platform::ManualClock clock;
    sim::Testbed bed(Computer(sim::kChip130));
    sim::Dx9Device& dx9 = bed.OpenDx9();
    HostExtensionRequest request{.guid = &StabilizationCommand::kGuid};
    ASSERT_EQ(dx9.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
    const ShakyVideo video{.shake = 0, .panX = 5};
    std::vector<HostVideoSample> samples(3);
    // The memory for the vectors, and two successive pictures.
    std::array<sim::SurfaceHandle, 3> surfaces{
        dx9.CreateSurface({.width = 1024, .height = 1, .format = kWindow}),
        dx9.CreateSurface({.width = kWidth, .height = kHeight}),
        dx9.CreateSurface({.width = kWidth, .height = kHeight})};
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (i > 0) Paint(dx9.View(surfaces[i]), video, static_cast<int>(i));
        samples[i].resource = surfaces[i].resource;
        samples[i].subresource = surfaces[i].subresource;
    }
    // Compares both pictures. The camera pans by 5 pixels, which all blocks must have as their vector.
    SteadyingComparison comparison;
    HostExtensionBlit blit{.extension = request.extension,
                           .function = static_cast<uint32_t>(SteadyingStep::ComparePictures)};
    blit.data = &comparison;
    blit.samples = samples.data();
    blit.sampleCount = 3;
    ASSERT_EQ(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
    constexpr size_t kBlock = 20;  // any block of the picture
    SteadyingBlock block;
    std::memcpy(&block, &dx9.View(surfaces[0]).Row(/*plane=*/0, 0)[kBlock * sizeof(block)], sizeof(block));
    EXPECT_EQ(block.vector, (std::array{10, 0}));  // 5 pixels, in half pixels

    // Scales one picture to its own size, into the surface of the other one. Then both look the same.
    SteadyingScale scale{.from = {0, kHeight, 0, kWidth}, .to = {0, kHeight, 0, kWidth}};
    blit.function = static_cast<uint32_t>(SteadyingStep::Scale);
    blit.data = &scale;
    blit.samples = &samples[1];
    blit.sampleCount = 2;
    EXPECT_EQ(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
    const auto luma = [&](size_t i) {
        return std::to_integer<int>(dx9.View(surfaces[i]).Row(/*plane=*/0, 90)[200]);
    };
    EXPECT_NEAR(luma(1), luma(2), 3);
    // Without a target, scaling fails.
    blit.sampleCount = 1;
    EXPECT_NE(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
}

}  // namespace
}  // namespace mmd::steady_player_test
