#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <ranges>
#include <span>
#include <string>
#include <vector>

#include "mmd/composition_records.h"
#include "platform/clock.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "support/composing_application.h"
#include "whole/random_film.h"

// Videos that change their destination rectangles during playback: a wall of cameras whose windows are moved
// for months, and two videos that wipe over each other. At each moment all of them are where the application
// put them, and show their newest pictures.

namespace mmd::moving_films_test {
namespace {

constexpr int kWidth = 160, kHeight = 120;
constexpr size_t kMostFilms = 16;

using Films = std::span<const RandomVideo>;

/// The surfaces of an application on one device: a picture of each video, and a window.
template <typename Device>
class Pictures {
    Device& device_;

public:
    Pictures(Device& device, Films films) : device_(device) {
        for (const RandomVideo& film : films)
            surfaces.push_back(
                device.CreateSurface({.width = film.width, .height = film.height, .format = film.format}));
    }

    void Paint(size_t which, const RandomVideo& film) { film.Paint(device_.View(surfaces[which])); }
    /// Red, green and blue of a pixel in the window.
    std::array<int, 3> At(int x, int y) const {
        const auto row = device_.View(window).Row(0, uint32_t(y)).subspan(size_t(4 * x));
        return {std::to_integer<int>(row[2]), std::to_integer<int>(row[1]), std::to_integer<int>(row[0])};
    }

    std::vector<sim::SurfaceHandle> surfaces;
    const sim::SurfaceHandle window =
        device_.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
};

class Player9 {
public:
    static constexpr const char* kName = "Direct3D 9";

    Player9(const sim::Chip& chip, Films films) : bed_({.chip = chip}), pictures(device_, films) {
        EXPECT_TRUE(app_.Open());
    }
    void Show(Films films) {
        const auto toRecord = [](const HostRect& rect) {
            return CompositionRect{rect.left, rect.top, rect.right, rect.bottom};
        };
        CompositionStreams streams;
        streams.count = uint32_t(films.size());
        for (size_t i = 0; i < films.size(); ++i)
            // The lowest video is the main one. All have the colours of BT.601 (matrix 1). A surface of 1
            // means that the stream has one: that with the stream's own index in the list that `Show` gets.
            streams.views[0][i] = {
                .kind = i == 0 ? CompositionStream::kMainVideo : CompositionStream::kSecondVideo,
                .flags = CompositionStream::kHasColors,
                .surface = 1,
                .source = toRecord(films[i].place.source),
                .destination = toRecord(films[i].place.destination),
                .matrix = 1};
        EXPECT_TRUE(app_.Show(pictures.window, {0, 0, kWidth, kHeight}, streams, pictures.surfaces));
    }

private:
    sim::Testbed bed_;
    sim::Dx9Device& device_ = bed_.OpenDx9();
    ComposingApplication app_{device_};

public:
    Pictures<sim::Dx9Device> pictures;
};

class Player11 {
public:
    static constexpr const char* kName = "Direct3D 11";

    Player11(const sim::Chip& chip, Films films) : bed_({.chip = chip}), pictures(device_, films) {
        constexpr uint32_t kBt601 = 6;
        for (uint32_t i = 0; i < films.size(); ++i) {
            composer_.Set(&Table::SetColorSpace, i, kBt601);
            views_.push_back(composer_.Input(pictures.surfaces[i]));
        }
    }
    void Show(Films films) {
        for (uint32_t i = 0; i < films.size(); ++i) {
            // The 1 switches the rectangle of stream i on.
            composer_.Set(&Table::SetSourceRect, i, 1, &films[i].place.source);
            composer_.Set(&Table::SetDestinationRect, i, 1, &films[i].place.destination);
        }
        EXPECT_EQ(composer_.Blit(output_, views_), 0u);
    }

private:
    using Table = DxxFunctionTable;

    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();

public:
    Pictures<sim::Dx11Device> pictures;

private:
    sim::StreamComposer composer_{device_, {.inputWidth = kWidth, .inputHeight = kHeight}};
    const Ticket* const output_ = composer_.Output(pictures.window);
    std::vector<const Ticket*> views_;
};

class RandomVideos {
public:
    /// A random number from 0 to `count` - 1.
    int Below(int count) { return int(random_() % uint32_t(count)); }
    RandomVideo Make(uint32_t width, uint32_t height) {
        RandomVideo film{
            .format = sim::kNv12, .width = width, .height = height, .codes = {.siting = kDefaultSiting}};
        ChangeColors(film);
        return film;
    }
    /// Gives the next picture clearly different colours.
    void ChangeColors(RandomVideo& film) {
        // The value in the centre, and up to a tenth more or less from edge to edge.
        for (auto& color : film.colors) color = {0.15 + 0.1 * Below(8), 0.01 * Below(10), 0.01 * Below(10)};
    }

private:
    static constexpr auto kDefaultSiting = VideoCoding::Siting::Left;

    std::mt19937 random_{1};
};

/// Expects that each pixel shows the uppermost video there, or black.
template <typename Player>
void ExpectAllInPlace(const Player& player, Films films) {
    constexpr int kRounded = 4;  // difference that rounding explains, in 8-bit steps
    constexpr int kBlack = 0;
    // Every third pixel of a row is enough: the first one changes from row to row.
    for (int y = 0; y < kHeight; ++y)
        for (int x = y % 3; x < kWidth; x += 3) {
            std::array<int, 3> wanted{kBlack, kBlack, kBlack};
            const auto isHere = [&](const RandomVideo& film) {
                const HostRect& place = film.place.destination;
                return x >= place.left && x < place.right && y >= place.top && y < place.bottom;
            };
            const auto fromTop = films | std::views::reverse;
            if (const auto film = std::ranges::find_if(fromTop, isHere); film != fromTop.end()) {
                const auto [across, down] = film->place.PointOf(x + 0.5, y + 0.5);
                const Color color = film->At(across, down);
                for (size_t i = 0; i < 3; ++i) wanted[i] = int(std::lround(255 * color[i]));
            }
            const std::array<int, 3> seen = player.pictures.At(x, y);
            for (size_t i = 0; i < 3; ++i) ASSERT_NEAR(seen[i], wanted[i], kRounded) << x << ", " << y;
        }
}

/// Moves and scales videos at random between frames, and advances the clock by months in total.
template <typename Player>
void Rearrange(const sim::Chip& chip) {
    SCOPED_TRACE(testing::Message() << Player::kName << " on " << chip.family);
    constexpr int kTimes = 30;
    platform::ManualClock clock;
    RandomVideos chance;
    std::vector<RandomVideo> films;
    for (size_t i = 0; i < kMostFilms; ++i)
        films.push_back(
            chance.Make(uint32_t(48 + 2 * chance.Below(16)), uint32_t(32 + 2 * chance.Below(16))));
    Player player(chip, films);
    for (size_t i = 0; i < kMostFilms; ++i) player.pictures.Paint(i, films[i]);
    for (int time = 0; time < kTimes && !testing::Test::HasFailure(); ++time) {
        SCOPED_TRACE(time);
        // The cameras send pictures in turn.
        const size_t next = size_t(time) % kMostFilms;
        chance.ChangeColors(films[next]);
        player.pictures.Paint(next, films[next]);
        // Each video gets its first place, and later a new one in a third of the frames.
        for (RandomVideo& film : films) {
            if (time != 0 && chance.Below(3) != 0) continue;
            const int width = 16 + chance.Below(80), height = 16 + chance.Below(60);
            const int left = chance.Below(kWidth - width + 1), top = chance.Below(kHeight - height + 1);
            film.place = {.source = {0, 0, int(film.width), int(film.height)},
                          .destination = {left, top, left + width, top + height}};
        }
        player.Show(films);
        ExpectAllInPlace(player, films);
        // Jumps over the times at which 32-bit counters of milliseconds (49.7 days) and 53-bit counters of
        // nanoseconds (104 days) wrap around.
        constexpr std::chrono::hours kDay{24};
        clock.Suspend(time % 20 == 7 ? 49 * kDay : time % 20 == 17 ? 104 * kDay : platform::ms{40});
    }
}

TEST(ComposedVideos, AppearAtTheirNewPositionsAfterEachMove) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        Rearrange<Player9>(chip);
        Rearrange<Player11>(chip);
    }
}

/// Moves the edge between two videos over the window, horizontally (`isAcross`) or vertically. Videos are
/// enlarged by `scale`.
template <typename Player>
void Wipe(const sim::Chip& chip, bool isAcross, int scale) {
    SCOPED_TRACE(testing::Message() << Player::kName << " on " << chip.family << ", across " << isAcross
                                    << ", by " << scale);
    RandomVideos chance;
    const HostRect whole{0, 0, kWidth / scale, kHeight / scale};
    std::array films{chance.Make(uint32_t(whole.right), uint32_t(whole.bottom)),
                     chance.Make(uint32_t(whole.right), uint32_t(whole.bottom))};
    Player player(chip, films);
    // Each frame moves the edge further, and has a new picture of one video.
    // It begins at 1, so that both videos are always seen.
    for (int edge = 1; edge < (isAcross ? whole.right : whole.bottom); edge += 1 + chance.Below(12)) {
        SCOPED_TRACE(edge);
        const size_t next = size_t(edge) % 2;
        if (edge != 1) chance.ChangeColors(films[next]);
        for (size_t i = 0; i < 2; ++i) player.pictures.Paint(i, films[i]);
        // The first video is seen up to the edge, the second one from there on.
        std::array parts{whole, whole};
        (isAcross ? parts[0].right : parts[0].bottom) = edge;
        (isAcross ? parts[1].left : parts[1].top) = edge;
        for (size_t i = 0; i < 2; ++i) {
            const auto [left, top, right, bottom] = parts[i];
            films[i].place = {.source = parts[i],
                              .destination = {scale * left, scale * top, scale * right, scale * bottom}};
        }
        player.Show(films);
        ExpectAllInPlace(player, films);
        if (testing::Test::HasFailure()) return;
    }
}

TEST(ComposedVideos, KeepTheirPlacesDuringWipes) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const bool isAcross : {true, false})
            for (const int scale : {1, 2}) {
                Wipe<Player9>(chip, isAcross, scale);
                Wipe<Player11>(chip, isAcross, scale);
            }
}

}  // namespace
}  // namespace mmd::moving_films_test
