#include <algorithm>
#include <array>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d11/processor_application.h"
#include "mmd/extension_records.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"
#include "support/composing_application.h"

// Several features may each delay pictures. With all combinations, the player must still show the picture at
// which the user pauses, steps or seeks, and the last picture of the video.

namespace mmd::steady_pauses_test {
namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

constexpr int kWidth = ProcessorApplication::kWidth, kHeight = ProcessorApplication::kHeight, kBits = 6;

enum class Film : uint8_t { Usual, WithFields, AtTwiceItsRate };
int FramesOf(Film film) { return film == Film::Usual ? 1 : 2; }  ///< frames for each picture

/// Features that are on besides stabilisation.
struct Wish {
    const char* name;
    Settings modes;
    Film film = Film::Usual;
};
const std::array<Wish, 12> kWishes{{
    {"clean", {{"CmMode_Denoise", "4"}}},
    {"sharp", {{"CmMode_DetailEnhance", "16"}}},
    {"rich in contrast", {{"CmMode_DynamicContrast", "4"}}},
    {"all three by shaders",
     {{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "1"}, {"CmMode_DynamicContrast", "1"}}},
    {"all three by kernels",
     {{"CmMode_Denoise", "2"}, {"CmMode_DetailEnhance", "4"}, {"CmMode_DynamicContrast", "2"}}},
    {"colourful",
     {{"CmMode_ColorVibrance", "1"},
      {"CmMode_FleshtoneEnhance", "1"},
      {"CmMode_BlueStretch", "1"},
      {"CmMode_ColorStretch", "1"}}},
    {"without artefacts",
     {{"CmMode_MosquitoNR", "1"},
      {"CmMode_DeBlock", "1"},
      {"CmMode_FalseContour", "1"},
      {"CmMode_ComprArtifRemov", "1"}}},
    {"without artefacts by kernels", {{"CmMode_MosquitoNR", "2"}, {"CmMode_FalseContour", "2"}}},
    {"bright and fine", {{"CmMode_StaticGamma", "1"}, {"CmMode_SuperRes", "1"}}},
    {"deinterlaced", {{"CmMode_Deinterlace", "64"}}, Film::WithFields},
    {"deinterlaced and clean", {{"CmMode_Deinterlace", "64"}, {"CmMode_Denoise", "4"}}, Film::WithFields},
    {"smoother", {{"CmMode_FrameRateConv", "2"}}, Film::AtTwiceItsRate},
}};

Settings SettingsFor(const Wish& wish) {
    Settings settings = wish.modes;
    settings.insert(settings.end(), {{"CmMode_CameraShake", "2"}, {"CmStrategyDecision", "3"}});
    return settings;
}

/// Draws the picture's number, with a column for each bit.
void Paint(const sim::SurfaceView& view, int number, bool isRgb) {
    const int bytes = isRgb ? 4 : 1;
    for (uint32_t y = 0; y < kHeight; ++y)
        for (int x = 0; x < bytes * kWidth; ++x)
            view.Row(0, y)[size_t(x)] = std::byte(number >> (x / bytes * kBits / kWidth) & 1 ? 180 : 60);
    if (isRgb) return;
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
}
int FindNumber(const sim::SurfaceView& window) {
    int number = 0;
    for (int bit = 0; bit < kBits; ++bit) {
        const int middle = (2 * bit + 1) * kWidth / (2 * kBits);
        number |= (std::to_integer<int>(window.Row(0, kHeight - 8)[size_t(4 * middle)]) > 120) << bit;
    }
    return number;
}

class Player9 {
public:
    Player9(const sim::Chip& chip, const Wish& wish, bool hasText)
        : film_(wish.film), hasText_(hasText), bed_({.chip = chip, .settings = SettingsFor(wish)}) {
        EXPECT_TRUE(composer_.Open());
    }
    /// Returns the number of the picture that the window shows.
    int Show(int picture, int part) {
        hasText_ ? ShowBelowText(picture, part) : ShowAlone(picture, part);
        return FindNumber(dx9_.View(window_));
    }
    void SwitchNoiseRemovalOff() {
        constexpr uint32_t kVideoSettings = 2;
        const std::array<std::byte, 128> nothing{};
        bed_.driver.Choose("DeNoise", {.isOn = false});
        bed_.Entries().PostEvent(dx9_.Library(), kVideoSettings, nothing.data());
        PoolOf(*dx9_.Library())->Flush(WorkerKind::CapabilityRequests, dx9_.Library());
    }

    int retouched = 0;     ///< a picture that comes as RGB
    int recolored = 0;     ///< a picture with full range
    uint32_t logo = 0;     ///< format of a logo that follows each picture; 0: none

private:
    static constexpr int64_t kDuration = 400'000;
    static constexpr HostRect kWhole{0, 0, kWidth, kHeight}, kLogo{0, 0, 16, 16};

    void ShowAlone(int picture, int part) {
        const bool hasFields = film_ == Film::WithFields;
        std::vector<HostVideoSample> samples;
        for (int i = hasFields ? picture - 1 : picture; i <= picture; ++i)
            samples.push_back({.startTime = i * kDuration,
                               .endTime = (i + 1) * kDuration,
                               .format = uint32_t(hasFields ? HostSampleFormat::EvenFieldFirst
                                                            : HostSampleFormat::Progressive) |
                                         uint32_t(i == recolored) << 12,
                               .resource = PictureOf(i).resource,
                               .source = kWhole,
                               .destination = kWhole});
        const int64_t now = picture * kDuration + part * kDuration / 2;
        EXPECT_EQ(blitter_.Blit(samples, {.targetTime = now, .target = kWhole}), 0u);
        if (logo == 0) return;
        constexpr uint32_t kBt709 = 1 << 15;
        if (logo_.resource == 0) logo_ = Make(logo, 16, 16);
        const HostVideoSample sample{.startTime = now,
                                     .endTime = now + kDuration,
                                     .format = uint32_t(HostSampleFormat::Progressive) | kBt709,
                                     .resource = logo_.resource,
                                     .source = kLogo,
                                     .destination = kLogo};
        EXPECT_EQ(blitter_.Blit({sample}, {.targetTime = now, .target = kLogo}), 0u);
    }
    void ShowBelowText(int picture, int part) {
        constexpr CompositionRect kAll{0, 0, kWidth, kHeight}, kText{0, 0, 16, 16};
        CompositionStreams streams;
        streams.count = 2;
        streams.views[0][0] = {
            .kind = picture == retouched ? CompositionStream::kPlane : CompositionStream::kMainVideo,
            .field = film_ == Film::WithFields ? uint32_t(part + 1) : 0,
            .flags = CompositionStream::kHasTimes | CompositionStream::kHasColors,
            .surface = 1,
            .source = kAll,
            .destination = kAll,
            .range = picture != recolored,
            .startTime = uint64_t(picture * kDuration),
            .endTime = uint64_t((picture + 1) * kDuration),
            .ratePhase = film_ == Film::AtTwiceItsRate ? uint32_t(part + 17) : 0};
        streams.views[0][1] = {
            .kind = CompositionStream::kPlane, .surface = 1, .source = kText, .destination = kText};
        EXPECT_TRUE(composer_.Show(window_, kAll, streams, {PictureOf(picture), text_}));
    }
    sim::SurfaceHandle Make(uint32_t format, int width = kWidth, int height = kHeight) {
        return dx9_.CreateSurface({.width = uint32_t(width), .height = uint32_t(height), .format = format});
    }
    sim::SurfaceHandle PictureOf(int number) {
        const auto [picture, isNew] = pictures_.try_emplace(number);
        const bool isRgb = number == retouched;
        if (isNew)
            Paint(dx9_.View(picture->second = Make(isRgb ? sim::kXrgb8888 : sim::kNv12)), number, isRgb);
        return picture->second;
    }

    const Film film_;
    const bool hasText_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    const sim::SurfaceHandle window_ = Make(sim::kXrgb8888), text_ = Make(sim::kArgb8888, 16, 16);
    sim::SurfaceHandle logo_{};
    std::map<int, sim::SurfaceHandle> pictures_;
    ComposingApplication composer_{dx9_};
    sim::VideoBlitter blitter_{
        dx9_,
        window_,
        {.guid = film_ == Film::WithFields ? &processor::kWithPrevious : &processor::kProgressive}};
};

class Player11 {
public:
    Player11(const sim::Chip& chip, const Wish& wish, bool hasText)
        : film_(wish.film),
          app_(chip,
               {.frameFormat = film_ == Film::WithFields,
                .inputRate = {25, 1},
                .inputWidth = kWidth,
                .inputHeight = kHeight,
                .outputRate = {uint32_t(25 * FramesOf(film_)), 1}},
               film_ == Film::AtTwiceItsRate ? 2 : 0, SettingsFor(wish)) {
        app_.Set(&DxxFunctionTable::SetAutoProcessing, 0u, 1);
        app_.Set(&DxxFunctionTable::SetFrameFormat, 0u, uint32_t(film_ == Film::WithFields));
        app_.Set(&DxxFunctionTable::SetAlpha, 1u, 1, 1.0f);
        if (hasText) text_ = app_.Input(app_.Surface(sim::kArgb8888, 0));
    }
    int Show(int picture, int part) {
        constexpr uint32_t kFullBt601 = 7, kBt601 = 6, kBt709 = 8;
        app_.Set(&DxxFunctionTable::SetColorSpace, 0u, picture == recolored ? kFullBt601 : kBt601);
        const Ticket* const past = film_ == Film::WithFields ? PictureOf(picture - 1) : nullptr;
        std::array streams{DxxProcessorStream{.isEnabled = 1,
                                              .outputIndex = uint32_t(part),
                                              .pastFrames = past != nullptr,
                                              .past = &past,
                                              .input = PictureOf(picture)},
                           DxxProcessorStream{.isEnabled = 1, .input = text_}};
        if (below != 0) {
            std::swap(streams[0], streams[1]);
            streams[0].input = PictureOf(below);
        }
        EXPECT_EQ(app_.Blit(output_, std::span(streams).first(text_ || below != 0 ? 2 : 1),
                            uint32_t(FramesOf(film_) * picture + part)),
                  0u);
        if (logo != 0) {
            if (!logo_) logo_ = app_.Input(app_.Surface(logo, 0));
            const auto drawTo = [&](const HostRect& place) {
                app_.Set(&DxxFunctionTable::SetTargetRect, 1, &place);
                app_.Set(&DxxFunctionTable::SetDestinationRect, 0u, 1, &place);
            };
            drawTo({0, 0, 16, 16});
            app_.Set(&DxxFunctionTable::SetColorSpace, 0u, kBt709);
            EXPECT_EQ(app_.Blit(output_, {logo_}), 0u);
            drawTo({0, 0, kWidth, kHeight});
        }
        return FindNumber(app_.device.View(window_));
    }

    int retouched = 0;     ///< a picture that comes as RGB
    int recolored = 0;     ///< a picture with full range
    int below = 0;         ///< a picture below the others, if any
    uint32_t logo = 0;     ///< format of a logo that follows each picture; 0: none

private:
    const Ticket* PictureOf(int number) {
        const Ticket*& picture = pictures_[number];
        if (picture) return picture;
        const bool isRgb = number == retouched;
        const sim::SurfaceHandle surface = app_.Surface(isRgb ? sim::kArgb8888 : sim::kNv12, 0);
        Paint(app_.device.View(surface), number, isRgb);
        return picture = app_.Input(surface);
    }

    const Film film_;
    ProcessorApplication app_;
    const sim::SurfaceHandle window_ = app_.Surface(sim::kArgb8888, 0);
    const Ticket *const output_ = app_.Output(window_), *text_ = nullptr, *logo_ = nullptr;
    std::map<int, const Ticket*> pictures_;
};

template <typename Player>
void ExpectOwnPictures(const sim::Chip& chip, const Wish& wish, bool hasText) {
    constexpr int kPause = 4, kFar = 40, kLast = 43;
    const int frames = FramesOf(wish.film);
    platform::ManualClock clock;
    Player player(chip, wish, hasText);
    const auto play = [&](int first, int last) {
        int shown = 0;
        for (int picture = first; picture <= last; ++picture)
            for (int part = 0; part < frames; ++part) {
                clock.Advance(platform::ms(40 / frames));
                shown = player.Show(picture, part);
            }
        return shown;
    };
    const auto expectAfterAWhile = [&](int picture) {
        int shown = 0;
        for (const int wait : {80, 260}) {
            clock.Advance(platform::ms(wait));
            shown = player.Show(picture, frames - 1);
        }
        EXPECT_EQ(shown, picture);
    };
    EXPECT_LT(play(1, kPause), kPause) << "isn't steadied";
    expectAfterAWhile(kPause);
    for (const int next : {kPause + 1, kFar}) {
        clock.Advance(platform::ms(500));
        EXPECT_EQ(play(next, next), next);
    }
    play(kFar + 1, kLast);
    expectAfterAWhile(kLast);
}

TEST(SteadyPauses, ShowTheirOwnPicturesWhateverElseTheUserHas) {
    constexpr std::array kChips{sim::ChipFor(120, 20),  sim::ChipFor(130, 80), sim::ChipFor(125, 1),
                                sim::ChipFor(141, 0),   sim::ChipFor(120, 40), sim::ChipFor(130, 20),
                                sim::ChipFor(125, 129), sim::ChipFor(135, 1),  sim::ChipFor(130, 60)};
    size_t films = 0;
    for (const Wish& wish : kWishes)
        for (const bool is9 : {true, false})
            for (const bool hasText : {false, true}) {
                const sim::Chip& chip = kChips[films++ % kChips.size()];
                SCOPED_TRACE(wish.name + (' ' + sim::NameOf(chip)) +
                             (is9 ? ", Direct3D 9" : ", Direct3D 11") + (hasText ? ", below a text" : ""));
                (is9 ? ExpectOwnPictures<Player9> : ExpectOwnPictures<Player11>)(chip, wish, hasText);
            }
}

template <typename Player>
void ExpectOrder(bool hasText, bool isRgb) {
    constexpr int kChanged = 8;
    platform::ManualClock clock;
    Player player(sim::ChipFor(130, 80), {"clean", {{"CmMode_Denoise", "4"}}}, hasText);
    (isRgb ? player.retouched : player.recolored) = kChanged;
    for (int picture = 1; picture < kChanged + 6; ++picture) {
        clock.Advance(platform::ms(40));
        const int shown = player.Show(picture, 0);
        EXPECT_LE(shown, picture);
        EXPECT_EQ(shown >= kChanged, picture >= kChanged) << shown << " in place of " << picture;
    }
    // Users look at the same cut again.
    clock.Advance(platform::ms(40));
    EXPECT_EQ(player.Show(kChanged + 1, 0), kChanged + 1) << "after a seek";
}

/// No feature processes pictures that the user has edited and saved as RGB, so they aren't delayed, and the
/// older ones must not follow them.
TEST(SteadyPauses, ShowNoOlderPicturesAfterOneInRgb) {
    for (const bool hasText : {false, true}) {
        ExpectOrder<Player9>(hasText, true);
        ExpectOrder<Player11>(hasText, true);
    }
}

template <typename Player>
void ExpectSteadyBesideLogo(uint32_t format, Film film) {
    const int frames = FramesOf(film);
    platform::ManualClock clock;
    Player player(sim::ChipFor(130, 80), {"steady", {{"CmMode_Denoise", "0"}}, film}, false);
    player.logo = format;
    for (int picture = 1; picture < 10; ++picture)
        for (int part = 0; part < frames; ++part) {
            clock.Advance(platform::ms(40 / frames));
            EXPECT_EQ(player.Show(picture, part) < picture, picture > 1) << "only steadied ones come late";
        }
}

/// Players draw logos and buttons through the video's own processor, with a blit of their own.
TEST(SteadyPauses, StaySteadyBesideALogo) {
    for (const auto& [format, film] : {std::pair{sim::kArgb8888, Film::Usual},
                                       {sim::kArgb8888, Film::WithFields},
                                       {sim::kYuy2, Film::Usual}}) {
        SCOPED_TRACE(testing::Message() << format << ", film " << int(film));
        ExpectSteadyBesideLogo<Player9>(format, film);
        ExpectSteadyBesideLogo<Player11>(format, film);
    }
}

/// Delayed pictures would be shown with the colour space of the current one.
TEST(SteadyPauses, ShowNoOlderPicturesInTheColorsOfANewOne) {
    for (const bool hasText : {false, true}) {
        ExpectOrder<Player9>(hasText, false);
        ExpectOrder<Player11>(hasText, false);
    }
}

/// As at the end of a cross-fade, the lower video ends.
TEST(SteadyPauses, ShowNothingOfAFilmThatLayBelowThem) {
    constexpr int kBelow = 3, kFirst = 8, kEnd = 11;
    platform::ManualClock clock;
    Player11 player(sim::ChipFor(120, 20), {"steady", {}}, false);
    for (int picture = 1; picture < kEnd + 6; ++picture) {
        clock.Advance(platform::ms(40));
        player.below = picture >= kFirst && picture < kEnd ? kBelow : 0;
        const int shown = player.Show(picture, 0);
        EXPECT_TRUE(picture < kFirst || shown >= kFirst) << shown << " in place of " << picture;
    }
}

/// After a cross-fade, a film goes on alone in another stream, where it uses its surfaces again.
TEST(SteadyPauses, StaySteadyAfterTheyHaveFadedIn) {
    constexpr int kBelow = 40, kFade = 3, kSurfaces = 8, kDelay = 2;
    for (const uint32_t logo : {0u, sim::kArgb8888}) {
        platform::ManualClock clock;
        Player11 player(sim::ChipFor(120, 20), {"steady", {}}, false);
        player.logo = logo;
        for (int picture = 0; picture < 4 * kSurfaces; ++picture) {
            clock.Advance(platform::ms(40));
            player.below = picture < kFade ? kBelow : 0;
            const int shown = player.Show(1 + picture % kSurfaces, 0);
            EXPECT_TRUE(picture < 2 * kSurfaces || shown == 1 + (picture - kDelay) % kSurfaces)
                << shown << " in place of " << picture << ", logo " << logo;
        }
    }
}

/// Many players redraw nothing during a pause until the user changes a setting.
TEST(SteadyPauses, ShowTheirOwnPicturesWhereTheUserSwitchesNoiseRemovalOff) {
    constexpr int kPause = 4;
    platform::ManualClock clock;
    Player9 player(
        sim::ChipFor(130, 80),
        {"clean",
         {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}, {"Denoise_ENABLE_DEF", "1"}}},
        false);
    for (int picture = 1; picture <= kPause; ++picture) {
        clock.Advance(platform::ms(40));
        EXPECT_EQ(player.Show(picture, 0) < picture, picture > 1);
    }
    clock.Advance(platform::ms(500));
    player.SwitchNoiseRemovalOff();
    EXPECT_EQ(player.Show(kPause, 0), kPause);
}

}  // namespace
}  // namespace mmd::steady_pauses_test
