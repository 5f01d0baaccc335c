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

constexpr uint32_t kWidth = 480, kHeight = 272, kWindow = 22;
constexpr float kZoom = 0.95f;
constexpr platform::ms kFrameTime{40};
constexpr int64_t kUsualDuration = kFrameTime.count() * (platform::kTicksPerSecond / 1000);

using Places = std::vector<ShakyFilm::Place>;

void Paint(const sim::SurfaceView& view, const ShakyFilm& film, int frame) {
    const ShakyFilm::Place place = film.At(frame);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            view.Row(0, y)[x] = std::byte(
                int(ShakyFilm::Wall(static_cast<float>(x) + place.x, static_cast<float>(y) + place.y)));
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
}

/// Finds the position of the wall that the window shows. In grey pixels, all components are equal.
ShakyFilm::Place FindShown(const sim::SurfaceView& window, const ShakyFilm::Place& near) {
    const auto luma = [&](uint32_t x, uint32_t y) {
        return 16 + static_cast<float>(std::to_integer<int>(window.Row(0, y)[4 * x + 1])) * 219 / 255;
    };
    return ShakyFilm::Find(kWidth, kHeight, luma, kZoom, near);
}

/// The mean difference between the centre of the window and the wall at `place`.
float Difference(const sim::SurfaceView& window, const ShakyFilm::Place& place) {
    float sum = 0;
    for (int y = -24; y < 24; ++y)
        for (int x = -24; x < 24; ++x) {
            const int grey = std::to_integer<int>(
                window.Row(0, kHeight / 2 + uint32_t(y))[4 * (kWidth / 2 + uint32_t(x)) + 1]);
            const auto at = [&](int part, uint32_t size, float from) {
                return (static_cast<float>(part) + 0.5f) * kZoom - 0.5f + static_cast<float>(size) / 2 + from;
            };
            sum += std::fabs(16 + static_cast<float>(grey) * 219 / 255 -
                             ShakyFilm::Wall(at(x, kWidth, place.x), at(y, kHeight, place.y)));
        }
    return sum / (48 * 48);
}

sim::HostDescription Computer(const sim::Chip& chip) {
    return {.chip = chip, .settings = {{"CmMode_CameraShake", "2"}, {"CmMode_FrameRateConv", "2"}}};
}

/// An application that uses a Direct3D 9 video processor.
struct Dx9Player {
    explicit Dx9Player(const sim::Chip& chip) : Dx9Player(Computer(chip)) {}
    explicit Dx9Player(const sim::HostDescription& computer) : bed(computer) {}
    uint32_t Show(const ShakyFilm& film, int frame) {
        const int kept = frame % ShakyFilm::kCycle;
        if (!pictures.contains(kept)) {
            pictures[kept] = dx9.CreateSurface({.width = kWidth, .height = kHeight});
            Paint(dx9.View(pictures[kept]), film, frame);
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
    void Play(const ShakyFilm& film, int first, int last, platform::ManualClock& clock) {
        for (int frame = first; frame <= last; ++frame) {
            clock.Advance(kFrameTime);
            EXPECT_EQ(Show(film, frame), 0u);
        }
    }
    sim::SurfaceView Window() { return dx9.View(window); }

    HostRect shown{0, 0, kWidth, kHeight};  ///< source rectangle, and destination
    int64_t start = 0;                      ///< of the video, in the application's unit
    int64_t duration = 400;                 ///< of each picture
    bool tellsEnds = true;
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    sim::SurfaceHandle window = dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kWindow});
    std::map<int, sim::SurfaceHandle> pictures;
    sim::VideoBlitter blitter{dx9, window};
};

/// An application that uses a Direct3D 11 video processor.
struct Dx11Player {
    using Table = DxxFunctionTable;

    /// Shows `forEach` frames for each picture. `rate` is the number of pictures a second that the
    /// application declares.
    explicit Dx11Player(const sim::Chip& chip, uint32_t forEach = 1, uint32_t rate = 25)
        : bed(Computer(chip)), shows(forEach) {
        const DxxProcessorContent content{.inputRate = {rate, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {rate * forEach, 1}};
        EXPECT_EQ(device.Call(&Table::CreateEnumerator, &content, &enumerator), 0u);
        const DxxProcessorArguments arguments{.enumerator = &enumerator,
                                              .rateConversion = shows == 1 ? 0u : 2u};
        EXPECT_EQ(device.Call(&Table::CreateProcessor, &arguments, &processor, HostHandle{5}), 0u);
        window = device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        const DxxProcessorOutputViewArguments view{
            .resource = device.PlaceOf(window.resource), .enumerator = &enumerator, .count = 1};
        EXPECT_EQ(device.Call(&Table::CreateProcessorOutputView, &view, &output, HostHandle{7}), 0u);
    }
    uint32_t Show(const ShakyFilm& film, int frame, bool knowsNext = false) {
        const Ticket* const next = knowsNext ? Picture(film, frame + 1) : nullptr;
        const DxxProcessorStream stream{.isEnabled = 1,
                                        .outputIndex = frames++ % shows,
                                        .futureFrames = knowsNext,
                                        .input = Picture(film, frame),
                                        .future = &next};
        return device.Call(&Table::BlitProcessor, &processor, &output,
                           static_cast<uint32_t>(static_cast<float>(frame) * pace), 1u, &stream);
    }
    const Ticket* Picture(const ShakyFilm& film, int frame) {
        std::unique_ptr<Ticket>& input = pictures[frame % ShakyFilm::kCycle];
        if (!input) {
            const sim::SurfaceHandle picture =
                device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12});
            Paint(device.View(picture), film, frame);
            const DxxInputViewArguments view{
                .resource = device.PlaceOf(picture.resource), .enumerator = &enumerator, .count = 1};
            input = std::make_unique<Ticket>();
            EXPECT_EQ(device.Call(&Table::CreateInputView, &view, input.get(), HostHandle{6}), 0u);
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

/// Plays the video and returns the shown positions. The output is two frames late.
template <typename Player>
Places Play(Player& player, const ShakyFilm& film, int frames, int first) {
    Places places;
    for (int frame = 0; frame < frames; ++frame) {
        EXPECT_EQ(player.Show(film, frame), 0u) << frame;
        if (frame >= first) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    }
    return places;
}

TEST(SteadyPlayer, CalmsShakingFilmsThroughBothHosts) {
    platform::ManualClock clock;
    const ShakyFilm film;
    Dx9Player dx9(sim::kChip130);
    EXPECT_LT(ShakyFilm::Unrest(Play(dx9, film, 36, 26)), 2.5f);
    Dx11Player dx11(sim::kChip130);
    EXPECT_LT(ShakyFilm::Unrest(Play(dx11, film, 36, 26)), 2.5f);
}

/// Some applications always declare one picture a second.
TEST(SteadyPlayer, CalmsFilmsOfFewPicturesASecond) {
    platform::ManualClock clock;
    Dx11Player player(sim::kChip130, 1, 1);
    EXPECT_LT(ShakyFilm::Unrest(Play(player, ShakyFilm(), 36, 26)), 2.5f);
}

/// Applications that record a video at a lower rate skip pictures, may take long for each one, and show them
/// to the user, too.
TEST(SteadyPlayer, CalmsFilmsOfWhichLatePlayersLeavePicturesOut) {
    constexpr int kLeftOut = 8;
    const ShakyFilm film;
    for (const auto& [forEach, isWatched] :
         {std::pair(kFrameTime, false), {25 * kFrameTime, false}, {25 * kFrameTime, true}}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        Places places;
        for (int frame = 0; frame < 42; ++frame) {
            clock.Advance(forEach);
            if (frame % kLeftOut == 0) continue;
            for (int window = 0; window <= isWatched; ++window) ASSERT_EQ(player.Show(film, frame), 0u);
            // The output is two pictures late. Each position is near the centre.
            if (frame >= 26) places.push_back(FindShown(player.Window(), {}));
        }
        EXPECT_LT(ShakyFilm::Unrest(places), 2.5f) << forEach.count() << ' ' << isWatched;
    }
}

/// The earlier pictures must still be used to reduce noise.
TEST(SteadyPlayer, ShowsNoNoiseWhereLatePlayersLeavePicturesOut) {
    platform::ManualClock clock;
    constexpr int kLeftOut = 10;
    constexpr float kNoise = 5;
    Dx9Player player(
        {.chip = sim::kChip130, .settings = {{"CmMode_CameraShake", "0"}, {"CmMode_Denoise", "2"}}});
    std::mt19937 random(1);
    std::normal_distribution<float> filmed(120, kNoise);
    for (int frame = 0; frame < kLeftOut + 2; ++frame) {
        if (frame == kLeftOut) continue;
        const sim::SurfaceHandle picture = player.dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (uint32_t y = 0; y < kHeight; ++y) {
            std::ranges::generate(player.dx9.View(picture).Row(0, y),
                                  [&] { return std::byte(int(filmed(random))); });
            std::ranges::fill(player.dx9.View(picture).Row(1, y / 2), std::byte{128});
        }
        player.pictures[frame % ShakyFilm::kCycle] = picture;
        ASSERT_EQ(player.Show({}, frame), 0u);
        if (frame + 1 < kLeftOut) continue;
        const auto row = player.Window().Row(0, kHeight / 2);
        float sum = 0, squares = 0;
        for (uint32_t x = 0; x < kWidth; ++x) {
            const auto luma = static_cast<float>(std::to_integer<int>(row[4 * x + 1])) * 219 / 255;
            sum += luma / kWidth;
            squares += luma * luma / kWidth;
        }
        EXPECT_LT(std::sqrt(squares - sum * sum), kNoise / 2) << frame;
    }
}

/// Even a calm hand moves the camera by fractions of a pixel.
TEST(SteadyPlayer, CalmsFilmsThatHardlyTremble) {
    platform::ManualClock clock;
    const ShakyFilm film{.shake = 1};
    Dx9Player player(sim::kChip120);
    EXPECT_LT(ShakyFilm::Unrest(Play(player, film, 46, 26)), 0.3f);
}

/// Pixels outside the source rectangle, such as the other eye's view or cropped bars, must not count.
TEST(SteadyPlayer, CalmsThePartThatIsShownAlone) {
    platform::ManualClock clock;
    constexpr uint32_t kPart = 280;
    const ShakyFilm film;
    Dx9Player player(sim::kChip120);
    player.shown.right = kPart;
    Places places;
    for (int frame = 0; frame < 36; ++frame) {
        ASSERT_EQ(player.Show(film, frame), 0u);
        // The pictures are reused, so the hidden part has these colours whenever it's measured.
        const sim::SurfaceView picture = player.dx9.View(player.pictures[frame % ShakyFilm::kCycle]);
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            std::ranges::fill(picture.Row(1, y).subspan(kPart, kWidth - kPart), std::byte{200});
        if (frame < 26) continue;
        const sim::SurfaceView window = player.Window();
        const auto at = [&](uint32_t x, uint32_t y, uint32_t part) {
            return std::to_integer<int>(window.Row(0, y)[4 * x + part]);
        };
        const auto luma = [&](uint32_t x, uint32_t y) {
            return 16 + static_cast<float>(at(x, y, 1)) * 219 / 255;
        };
        places.push_back(ShakyFilm::Find(kPart, kHeight, luma, kZoom, film.At(frame - 2)));
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kPart; ++x)
                ASSERT_NEAR(at(x, y, 1), at(x, y, 2), 2) << x << ", " << y << " has colours";
    }
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
    // On average, the centre of the source rectangle stays in the centre.
    float middle = 0;
    for (const ShakyFilm::Place& place : places) middle += place.x / static_cast<float>(places.size());
    EXPECT_NEAR(middle, 0, 3);
}

/// Applications that want two frames for each picture get the same one twice.
TEST(SteadyPlayer, ShowsEachSteadyPictureTwice) {
    platform::ManualClock clock;
    const ShakyFilm film;
    Dx11Player player(sim::kChip130, 2);
    Places places;
    for (int picture = 0; picture < 36; ++picture) {
        std::array<ShakyFilm::Place, 2> shown;
        for (ShakyFilm::Place& place : shown) {
            ASSERT_EQ(player.Show(film, picture), 0u);
            if (picture >= 26) place = FindShown(player.Window(), film.At(picture - 2));
        }
        EXPECT_EQ(shown[0].x, shown[1].x);
        EXPECT_EQ(shown[0].y, shown[1].y);
        places.push_back(shown[0]);
    }
    places.erase(places.begin(), places.begin() + 26);
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
}

TEST(SteadyPlayer, CalmsThemWhenTheGpuLags) {
    platform::ManualClock clock;
    const ShakyFilm film;
    Dx9Player player(sim::kChip130);
    Places places;
    for (int frame = 0; frame < 38; ++frame) {
        if (frame % 5 == 0) player.bed.gpu.Hold();
        EXPECT_EQ(player.Show(film, frame), 0u);
        if (frame % 5 == 0) player.bed.gpu.Release();
        if (frame >= 26) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    }
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
}

/// The control panel has a switch for this comparison, but none for other demonstrations.
TEST(SteadyPlayer, ShowsTheOriginalBesideTheSteadyFilm) {
    platform::ManualClock clock;
    const ShakyFilm film;
    const auto show = [&](const char* isBeside) {
        sim::HostDescription computer = Computer(sim::kChip130);
        computer.settings.insert(computer.settings.end(), {{"QMXNextVideoSettings_NA", "1"},
                                                           {"CameraShakeSideBySideDemo_DEF", isBeside}});
        Dx9Player player(computer);
        for (int frame = 0; frame < 12; ++frame) EXPECT_EQ(player.Show(film, frame), 0u);
        std::vector<std::byte> shown;
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto row = player.Window().Row(0, y);
            shown.insert(shown.end(), row.begin(), row.end());
        }
        return shown;
    };
    const std::vector<std::byte> alone = show("0"), beside = show("1");
    EXPECT_NE(alone, beside);
}

/// The first picture of a new scene must not be blended with the last scene.
TEST(SteadyPlayer, KeepsScenesApart) {
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    constexpr int kCut = 21;
    const ShakyFilm film, other{.cut = 0};
    std::map<int, sim::SurfaceHandle> before;
    for (int frame = 0; frame < kCut + 7; ++frame) {
        if (frame == kCut) before = std::exchange(player.pictures, {});
        EXPECT_EQ(player.Show(frame < kCut ? film : other, frame), 0u);
        if (frame < kCut) continue;
        const int shown = frame - 2;
        const ShakyFilm& scene = shown < kCut ? film : other;
        const ShakyFilm::Place wanted = scene.At(shown), found = FindShown(player.Window(), wanted);
        // A blend of both scenes, or the wrong scene, matches no position.
        EXPECT_LT(Difference(player.Window(), found), 12) << frame;
    }
}

/// A paused picture is processed once more until it's due. Processing it again after that would move it.
TEST(SteadyPlayer, KeepsPausedFilmsInTheirSteadyPlace) {
    constexpr int kPause = 21;
    const ShakyFilm film;
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(film, 0, kPause, clock);
    clock.Advance(10 * kFrameTime);
    EXPECT_EQ(player.Show(film, kPause), 0u);
    const ShakyFilm::Place place = FindShown(player.Window(), film.At(kPause));
    EXPECT_LT(std::hypot(place.x, place.y), 1.5f);
}

/// Some players don't advance their times during a pause, and others count in units of their own.
TEST(SteadyPlayer, ShowsTheNewSceneAtOnceWhereAPausedFilmJumps) {
    constexpr int kPause = 12;
    const ShakyFilm film, other{.cut = 0};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130})
        for (const auto& [frame, knowsNext] :
             {std::pair(kPause, false), {kPause, true}, {kPause / 2, false}, {kPause + 8, false}}) {
            platform::ManualClock clock;
            Dx11Player player(chip);
            for (int before = 0; before <= kPause; ++before) {
                clock.Advance(kFrameTime);
                EXPECT_EQ(player.Show(film, before, knowsNext), 0u);
            }
            clock.Advance(10 * kFrameTime);
            player.pictures.clear();
            for (int repetition = 0; repetition < 3; ++repetition) {
                EXPECT_EQ(player.Show(other, frame, knowsNext), 0u);
                EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(frame))), 12)
                    << chip.family << ", frame " << frame << ' ' << knowsNext << ", repetition "
                    << repetition;
            }
        }
}

/// The video advances by as much as in a late player, but not at the player's usual times.
TEST(SteadyPlayer, ShowsTheNewSceneWhereAPausedFilmMovesByAFewPictures) {
    constexpr int kPause = 12, kStep = 3;
    const ShakyFilm film, other{.cut = 0};
    for (const int64_t duration : {int64_t{400}, kUsualDuration}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        player.duration = duration;
        const auto expectOther = [&](int frame) {
            EXPECT_EQ(player.Show(other, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(frame))), 12) << frame;
        };
        player.Play(film, 0, kPause, clock);
        clock.Advance(10 * kFrameTime);
        player.pictures.clear();
        expectOther(kPause + kStep);
        // A user who drags a slider pauses only at the end, while players redraw their windows repeatedly.
        player.pictures.clear();
        for (int step = 2; step < 5; ++step) {
            clock.Advance(kFrameTime);
            EXPECT_EQ(player.Show(film, kPause + step * kStep), 0u);
        }
        player.pictures.clear();
        EXPECT_EQ(player.Show(other, kPause + 5 * kStep), 0u);
        clock.Advance(10 * kFrameTime);
        expectOther(kPause + 5 * kStep);
        // Nor may long seeks before the pause make a paused video look like a slow one.
        constexpr int kFar = 500;
        for (int jump = 1; jump < 5; ++jump) {
            clock.Advance(50 * kFrameTime);
            EXPECT_EQ(player.Show(film, jump * kFar), 0u);
        }
        clock.Advance(50 * kFrameTime);
        player.pictures.clear();
        expectOther(4 * kFar + kStep);
    }
}

/// In the meantime, the video has advanced by the same time as the clock, as in late players.
TEST(SteadyPlayer, ShowsTheNewSceneWhereAFilmMovesSoonAfterItWasPaused) {
    constexpr int kPause = 12, kStep = 5;
    const ShakyFilm film, other{.cut = 0};
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(film, 0, kPause, clock);
    player.pictures.clear();
    for (const platform::ms wait : {kStep * kFrameTime, 20 * kFrameTime}) {
        clock.Advance(wait);
        EXPECT_EQ(player.Show(other, kPause + kStep), 0u);
    }
    EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(kPause + kStep))), 12);
}

/// Seeks repeatedly in a paused video, and redraws the window. Each position must be shown.
template <typename Player>
void ExpectEachPlaceOfAPausedFilm() {
    constexpr int kStep = 3;
    const ShakyFilm film, other{.cut = 0};
    platform::ManualClock clock;
    Player player(sim::kChip130);
    int frame = 0;
    for (; frame < 12; ++frame) {
        clock.Advance(kFrameTime);
        EXPECT_EQ(player.Show(film, frame), 0u);
    }
    for (int seek = 0; seek < 8; ++seek) {
        frame += kStep;
        player.pictures.clear();
        const ShakyFilm& scene = seek % 2 == 0 ? other : film;
        for (int repetition = 0; repetition < 2; ++repetition) {
            clock.Advance(25 * kFrameTime);
            EXPECT_EQ(player.Show(scene, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))), 12)
                << seek << ", " << repetition;
        }
    }
}

TEST(SteadyPlayer, ShowsTheNewSceneWhereAPausedFilmMovesAgainAndAgain) {
    platform::ManualClock clock;
    ExpectEachPlaceOfAPausedFilm<Dx9Player>();
    ExpectEachPlaceOfAPausedFilm<Dx11Player>();
}

/// Some players pass no times, or the same one for all pictures. Some don't redraw their windows while
/// nothing changes.
TEST(SteadyPlayer, ShowsTheNewSceneWhereAPausedFilmWithoutTimesMoves) {
    const ShakyFilm film, other{.cut = 0};
    for (const auto& [start, pause] : {std::pair(0, 4), {0, 14}, {400, 14}}) {
        platform::ManualClock clock;
        Dx9Player player(sim::kChip130);
        player.start = start;
        player.duration = 0;
        player.Play(film, 0, pause, clock);
        EXPECT_GT(Difference(player.Window(), film.At(pause)), 12);  // the picture is stabilised
        for (int repetition = 0; repetition < 2; ++repetition) {
            clock.Advance(25 * kFrameTime);
            EXPECT_EQ(player.Show(film, pause), 0u);
        }
        for (int frame = pause + 1; frame < pause + 13; ++frame) {
            const ShakyFilm& scene = (frame - pause) % 2 == 0 ? film : other;
            player.pictures.clear();
            EXPECT_EQ(player.Show(scene, frame), 0u);
            EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))), 12)
                << start << ", " << pause << ", " << frame;
            clock.Advance(25 * kFrameTime);
        }
    }
}

/// Displays show more frames a second than videos have pictures, and applications count these frames.
TEST(SteadyPlayer, GoesOnAfterAPauseWhateverTheDisplaysRate) {
    constexpr int kFirst = 26, kPause = 32;
    const ShakyFilm film;
    for (const uint32_t pace : {1u, 2u, 3u}) {
        platform::ManualClock clock;
        Dx11Player player(sim::kChip130, 1, 25 * pace);
        player.pace = static_cast<float>(pace);
        Places places;
        for (int frame = 0; frame < kPause + 8; ++frame) {
            clock.Advance(frame == kPause ? 25 * kFrameTime : kFrameTime);
            ASSERT_EQ(player.Show(film, frame), 0u);
            if (frame >= kFirst) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
        }
        EXPECT_LT(ShakyFilm::Unrest(places), 2.5f) << pace;
    }
}

/// If a video restarts, its last pictures are shown first. After other seeks backwards, even to before the
/// first picture so far, the new scene is shown at once.
TEST(SteadyPlayer, ShowsTheNewSceneWhereAFilmJumpsToBeforeItsFirstPicture) {
    constexpr int kFirst = 50, kLast = 65, kBack = 10;
    const ShakyFilm film, other{.cut = 0};
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    player.duration = kUsualDuration;
    player.Play(film, kFirst, kLast, clock);
    player.pictures.clear();
    clock.Advance(kFrameTime);
    EXPECT_EQ(player.Show(other, kBack), 0u);
    EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), other.At(kBack))), 12);
}

/// Also if the thumbnails' pictures follow each other closely in their video.
TEST(SteadyPlayer, ShowsEachThumbnailAlone) {
    constexpr int kAcross = 3, kThumbnails = 9, kWide = kWidth / kAcross, kHigh = kHeight / kAcross;
    platform::ManualClock clock;
    Dx9Player player(sim::kChip130);
    for (int i = 0; i < kThumbnails; ++i) {
        const int grey = 40 + 20 * (i * 4 % kThumbnails);
        const sim::SurfaceHandle picture = player.dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(player.dx9.View(picture).Row(0, y), std::byte(grey));
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            std::ranges::fill(player.dx9.View(picture).Row(1, y), std::byte{128});
        const int left = i % kAcross * kWide, top = i / kAcross * kHigh;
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
        const auto row = player.Window().Row(0, uint32_t(top + kHigh / 2));
        EXPECT_NEAR(std::to_integer<int>(row[size_t(4 * (left + kWide / 2))]), (grey - 16) * 255 / 219, 3)
            << i;
    }
}

/// However the player counts frames, and whether it redraws its window.
TEST(SteadyPlayer, ShowsEachPictureToWhichAPausedFilmIsMoved) {
    constexpr int64_t kOwnUnit = 400;
    struct Kind {
        const char* name;
        int step;  ///< in pictures
        platform::ms wait = kFrameTime;
        int64_t duration = 0;  ///< of a picture (Direct3D 9)
        float pace = 1;        ///< frames of the display for each picture (Direct3D 11)
        bool tellsEnds = true;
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
    const ShakyFilm film, other{.cut = 0};
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        platform::ManualClock clock;
        const auto play = [&](auto& player) {
            int frame = 0;
            for (; frame < 14 * kind.step; frame += kind.step) {
                clock.Advance(kind.wait);
                ASSERT_EQ(player.Show(film, frame), 0u);
            }
            for (const int step : {0, 1, 1, 3, 5, -1}) {
                const ShakyFilm& scene = step % 2 == 0 ? film : other;
                frame += step;
                player.pictures.clear();
                clock.Advance(25 * kFrameTime);
                ASSERT_EQ(player.Show(scene, frame), 0u);
                EXPECT_LT(Difference(player.Window(), FindShown(player.Window(), scene.At(frame))), 12)
                    << step;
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

/// When the delay begins, the last picture is shown once more, from a copy.
TEST(SteadyPlayer, GoesOnWhereAFilmBeginsToComeLate) {
    platform::ManualClock clock;
    constexpr int kFirst = 26, kCopied = 30;
    const ShakyFilm film;
    Dx11Player player(sim::kChip130);
    Places places;
    bool isLate = false;
    const auto show = [&](int frame) {
        ASSERT_EQ(player.Show(film, frame, isLate), 0u);
        if (frame >= kFirst) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    };
    for (int frame = 0; frame < kFirst + 12; ++frame) {
        show(frame);
        if (frame != kCopied) continue;
        player.pictures.erase(frame % ShakyFilm::kCycle);
        isLate = true;
        show(frame);
    }
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
}

/// After a frame that the host refuses, the history is empty.
TEST(SteadyPlayer, GoesOnAfterAFrameThatFails) {
    platform::ManualClock clock;
    constexpr int kFailing = 7;  // the last frame that allocates memory
    const ShakyFilm film;
    Dx9Player failing(sim::kChip130), beginning(sim::kChip130);
    for (int frame = 0; frame < kFailing + 4; ++frame) {
        if (frame == kFailing) failing.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(failing.Show(film, frame) == 0, frame != kFailing);
        if (frame <= kFailing) continue;
        EXPECT_EQ(beginning.Show(film, frame), 0u);
        const ShakyFilm::Place near = film.At(std::max(frame - 2, kFailing + 1)),
                               found = FindShown(failing.Window(), near),
                               wanted = FindShown(beginning.Window(), near);
        EXPECT_NEAR(found.x, wanted.x, 1) << frame;
        EXPECT_NEAR(found.y, wanted.y, 1) << frame;
    }
}

/// Whether the control panel is told that the video shakes.
bool IsShakeReported(sim::Testbed& bed) {
    std::vector<std::byte> request(VqEscapes::kHeader),
        answer(VqEscapes::kHeader + 200 * sizeof(FeatureState));
    for (std::vector<std::byte>* const block : {&request, &answer}) {
        const auto size = static_cast<uint32_t>(block->size() - sizeof(uint32_t));
        for (const size_t at : {0u, 4u}) std::memcpy(&(*block)[at], &size, sizeof(size));
    }
    EXPECT_EQ(bed.driver.Answer(VqEscapes::kStates, request, answer), 0u);
    for (size_t at = VqEscapes::kHeader; at < answer.size(); at += sizeof(FeatureState)) {
        FeatureState state;
        std::memcpy(&state, &answer[at], sizeof(state));
        if (std::string_view(state.name.data()) == "CS2MVStatus") return state.enabled != 0;
    }
    ADD_FAILURE() << "no such row";
    return false;
}

void ExpectUntouched(Dx9Player& player, int frame) {
    const sim::SurfaceView window = player.Window(),
                           picture = player.dx9.View(player.pictures[frame % ShakyFilm::kCycle]);
    for (uint32_t x = 100; x < 380; x += 9)
        EXPECT_NEAR(std::to_integer<int>(window.Row(0, 130)[4 * x + 1]),
                    (std::to_integer<int>(picture.Row(0, 130)[x]) - 16) * 255 / 219, 4);
}

/// Developers can switch off the camera path, to see only the motion search. When it's switched on later, it
/// starts there.
TEST(SteadyPlayer, SteadiesNothingWithoutACameraPath) {
    TweakTool tool;
    platform::ManualClock clock;
    tool.Set(0, "ShakePath", 0);
    Dx9Player player({.chip = sim::kChip130, .settings = {{"CmMode_CameraShake", "2"}, {"TPActive", "1"}}});
    const ShakyFilm film;
    int frame = 0;
    for (; frame < 12; ++frame) ASSERT_EQ(player.Show(film, frame), 0u);
    ExpectUntouched(player, frame - 1);
    tool.Set(0, "ShakePath", 1);
    Places places;
    for (const int first = frame; frame < first + 36; ++frame) {
        ASSERT_EQ(player.Show(film, frame), 0u);
        if (frame >= first + 26) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    }
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
}

/// A shaking video is reported to the control panel, where the user can switch stabilisation on. The video
/// itself isn't changed.
TEST(SteadyPlayer, WatchesFilmsThatItMustNotSteady) {
    TweakTool tool;
    platform::ManualClock clock;
    tool.Set(0, "ShakeWatches", 1);
    for (const float shake : {9.0f, 0.0f}) {
        Dx9Player player(
            {.chip = sim::kChip130,
             .settings = {{"CmMode_CameraShake", "0"}, {"QMXNextVideoSettings_NA", "1"}, {"TPActive", "1"}}});
        const ShakyFilm film{.shake = shake};
        for (int frame = 0; frame < 45; ++frame) ASSERT_EQ(player.Show(film, frame), 0u);
        EXPECT_EQ(IsShakeReported(player.bed), shake != 0);
        EXPECT_LE(
            std::ranges::count(player.bed.journal.escapes, VqEscapes::kSetState, &sim::EscapeCall::code), 5);
        ExpectUntouched(player, 44);
    }
}

/// Applications may search for motion and scale pictures themselves.
TEST(SteadyPlayer, TakesSingleSteps) {
    platform::ManualClock clock;
    sim::Testbed bed(Computer(sim::kChip130));
    sim::Dx9Device& dx9 = bed.OpenDx9();
    HostExtensionRequest request{.guid = &StabilizationCommand::kGuid};
    ASSERT_EQ(dx9.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
    const ShakyFilm film{.shake = 0, .panX = 5};
    std::vector<HostVideoSample> samples(3);
    std::array<sim::SurfaceHandle, 3> surfaces{
        dx9.CreateSurface({.width = 1024, .height = 1, .format = kWindow}),
        dx9.CreateSurface({.width = kWidth, .height = kHeight}),
        dx9.CreateSurface({.width = kWidth, .height = kHeight})};
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (i > 0) Paint(dx9.View(surfaces[i]), film, static_cast<int>(i));
        samples[i].resource = surfaces[i].resource;
        samples[i].subresource = surfaces[i].subresource;
    }
    SteadyingComparison comparison;
    HostExtensionBlit blit{.extension = request.extension,
                           .function = static_cast<uint32_t>(SteadyingStep::ComparePictures)};
    blit.data = &comparison;
    blit.samples = samples.data();
    blit.sampleCount = 3;
    ASSERT_EQ(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
    SteadyingBlock block;
    std::memcpy(&block, &dx9.View(surfaces[0]).Row(0, 0)[20 * sizeof(block)], sizeof(block));
    EXPECT_EQ(block.vector, (std::array{10, 0}));

    SteadyingScale scale{.from = {0, kHeight, 0, kWidth}, .to = {0, kHeight, 0, kWidth}};
    blit.function = static_cast<uint32_t>(SteadyingStep::Scale);
    blit.data = &scale;
    blit.samples = &samples[1];
    blit.sampleCount = 2;
    EXPECT_EQ(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
    const auto luma = [&](size_t i) { return std::to_integer<int>(dx9.View(surfaces[i]).Row(0, 90)[200]); };
    EXPECT_NEAR(luma(1), luma(2), 3);
    blit.sampleCount = 1;
    EXPECT_NE(dx9.Call<DeviceEntry::ExtensionExecute>(blit), 0u);
}

}  // namespace
}  // namespace mmd::steady_player_test
