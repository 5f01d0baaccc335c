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

// Stabilisation shows each picture some pictures later, and other features may add to this delay. With all
// combinations, the player must still show the picture at which the user pauses, steps or seeks, and the last
// picture of the video. Each picture shows its own number, so tests can read which one the window has.

namespace mmd::steady_pauses_test {
namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

constexpr int kWidth = ProcessorApplication::kWidth, kHeight = ProcessorApplication::kHeight;
constexpr int kBits = 6;  // of a picture's number

enum class Video : uint8_t { Progressive, Interlaced, AtDoubleRate };
/// Frames that are shown for each picture.
int FramesOf(Video video) { return video == Video::Progressive ? 1 : 2; }

/// Features that are on besides stabilisation.
struct FeatureSet {
    const char* name;
    Settings modes;  ///< for each feature, the bit of the method that runs
    Video video = Video::Progressive;
};
const std::array<FeatureSet, 12> kFeatureSets{{
    {"denoising", {{"CmMode_Denoise", "4"}}},
    {"sharpening", {{"CmMode_DetailEnhance", "16"}}},
    {"dynamic contrast", {{"CmMode_DynamicContrast", "4"}}},
    {"denoising, sharpening and contrast by shaders",
     {{"CmMode_Denoise", "1"}, {"CmMode_DetailEnhance", "1"}, {"CmMode_DynamicContrast", "1"}}},
    {"denoising, sharpening and contrast by kernels",
     {{"CmMode_Denoise", "2"}, {"CmMode_DetailEnhance", "4"}, {"CmMode_DynamicContrast", "2"}}},
    {"colour enhancement",
     {{"CmMode_ColorVibrance", "1"},
      {"CmMode_FleshtoneEnhance", "1"},
      {"CmMode_BlueStretch", "1"},
      {"CmMode_ColorStretch", "1"}}},
    {"artefact removal",
     {{"CmMode_MosquitoNR", "1"},
      {"CmMode_DeBlock", "1"},
      {"CmMode_FalseContour", "1"},
      {"CmMode_ComprArtifRemov", "1"}}},
    {"artefact removal by kernels", {{"CmMode_MosquitoNR", "2"}, {"CmMode_FalseContour", "2"}}},
    {"gamma and super resolution", {{"CmMode_StaticGamma", "1"}, {"CmMode_SuperRes", "1"}}},
    {"deinterlacing", {{"CmMode_Deinterlace", "64"}}, Video::Interlaced},
    {"deinterlacing and denoising",
     {{"CmMode_Deinterlace", "64"}, {"CmMode_Denoise", "4"}},
     Video::Interlaced},
    {"frame-rate conversion", {{"CmMode_FrameRateConv", "2"}}, Video::AtDoubleRate},
}};

/// Also switches on stabilisation, the delay of which the tests are about. `CmStrategyDecision` 3 lets the
/// player's own thread decide which features run, so that they are on from the first picture.
Settings SettingsFor(const FeatureSet& features) {
    Settings settings = features.modes;
    settings.insert(settings.end(), {{"CmMode_CameraShake", "2"}, {"CmStrategyDecision", "3"}});
    return settings;
}

/// Draws the picture's number, with a bright or a dark column for each bit.
void Paint(const sim::SurfaceView& view, int number, bool isRgb) {
    const int bytes = isRgb ? 4 : 1;
    for (uint32_t y = 0; y < kHeight; ++y)
        for (int x = 0; x < bytes * kWidth; ++x)
            view.Row(/*plane=*/0, y)[size_t(x)] =
                std::byte(number >> (x / bytes * kBits / kWidth) & 1 ? 180 : 60);
    if (isRgb) return;
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(/*plane=*/1, y), std::byte{128});
}
/// Reads the number of the picture that the window shows.
int FindNumber(const sim::SurfaceView& window) {
    int number = 0;
    // Looks at the middle of each column, near the bottom, where neither text nor logo is drawn.
    for (int bit = 0; bit < kBits; ++bit) {
        const int middle = (2 * bit + 1) * kWidth / (2 * kBits);
        number |= (std::to_integer<int>(window.Row(/*plane=*/0, kHeight - 8)[size_t(4 * middle)]) > 120)
                  << bit;
    }
    return number;
}

/// A player that uses Direct3D 9. `hasText`: it composes the video with subtitles, else it draws only the
/// video.
class Player9 {
public:
    Player9(const sim::Chip& chip, const FeatureSet& features, bool hasText)
        : video_(features.video), hasText_(hasText), bed_({.chip = chip, .settings = SettingsFor(features)}) {
        EXPECT_TRUE(composer_.Open());
    }
    /// Shows a picture's first or second frame (`part` 0 or 1). Returns the number of the picture in the
    /// window.
    int Show(int picture, int part) {
        hasText_ ? ShowBelowText(picture, part) : ShowAlone(picture, part);
        return FindNumber(dx9_.View(window_));
    }
    /// As the control panel does when the user switches denoising off: it changes the setting, and sends an
    /// event, for which a worker thread reads the settings again.
    void SwitchDenoisingOff() {
        constexpr uint32_t kVideoSettings = 2;
        const std::array<std::byte, 128> nothing{};
        bed_.driver.Choose("DeNoise", {.isOn = false});
        bed_.Entries().PostEvent(dx9_.Library(), kVideoSettings, nothing.data());
        PoolOf(*dx9_.Library())->Flush(WorkerKind::CapabilityRequests, dx9_.Library());
    }

    int retouched = 0;  ///< number of a picture that comes as RGB; 0: none
    int recolored = 0;  ///< number of a picture whose YUV has full range; 0: none
    uint32_t logo = 0;  ///< format of a logo that is drawn after each picture; 0: none

private:
    static constexpr int64_t kDuration = 400'000;
    static constexpr HostRect kWhole{0, 0, kWidth, kHeight}, kLogo{0, 0, 16, 16};

    void ShowAlone(int picture, int part) {
        constexpr uint32_t kFullRangeBit = 12;
        // For interlaced video, players also pass the picture before.
        const bool hasFields = video_ == Video::Interlaced;
        std::vector<HostVideoSample> samples;
        for (int i = hasFields ? picture - 1 : picture; i <= picture; ++i)
            samples.push_back({.startTime = i * kDuration,
                               .endTime = (i + 1) * kDuration,
                               .format = uint32_t(hasFields ? HostSampleFormat::EvenFieldFirst
                                                            : HostSampleFormat::Progressive) |
                                         uint32_t(i == recolored) << kFullRangeBit,
                               .resource = PictureOf(i).resource,
                               .source = kWhole,
                               .destination = kWhole});
        const int64_t now = picture * kDuration + part * kDuration / 2;
        EXPECT_EQ(blitter_.Blit(samples, {.targetTime = now, .target = kWhole}), 0u);
        // The logo is drawn by a second blit, into the corner.
        if (logo == 0) return;
        constexpr uint32_t kBt709 = 1 << 15;  // the matrix in a format word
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
        constexpr uint32_t kFirstOfTwo = 17;  // phase of the first of two frames for each picture
        // Two layers: the video, and above it the text.
        CompositionStreams streams;
        streams.count = 2;
        streams.views[0][0] = {
            .kind = picture == retouched ? CompositionStream::kPlane : CompositionStream::kMainVideo,
            .field = video_ == Video::Interlaced ? uint32_t(part + 1) : 0,
            .flags = CompositionStream::kHasTimes | CompositionStream::kHasColors,
            .surface = 1,
            .source = kAll,
            .destination = kAll,
            .range = picture != recolored,
            .startTime = uint64_t(picture * kDuration),
            .endTime = uint64_t((picture + 1) * kDuration),
            .ratePhase = video_ == Video::AtDoubleRate ? kFirstOfTwo + uint32_t(part) : 0};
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

    const Video video_;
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
        {.guid = video_ == Video::Interlaced ? &processor::kWithPrevious : &processor::kProgressive}};
};

/// A player that uses Direct3D 11. `hasText`: it composes the video with subtitles.
class Player11 {
public:
    Player11(const sim::Chip& chip, const FeatureSet& features, bool hasText)
        : video_(features.video),
          app_(chip,
               {.frameFormat = video_ == Video::Interlaced,
                .inputRate = {25, 1},
                .inputWidth = kWidth,
                .inputHeight = kHeight,
                .outputRate = {uint32_t(25 * FramesOf(video_)), 1}},
               video_ == Video::AtDoubleRate ? 2 : 0, SettingsFor(features)) {
        // Stream 0 is the video, which gets the features that the user has chosen. Stream 1, the subtitles,
        // is blended by its own alpha, times 1.
        constexpr uint32_t kVideoStream = 0, kTextStream = 1;
        constexpr int kOn = 1;
        app_.Set(&DxxFunctionTable::SetAutoProcessing, kVideoStream, kOn);
        app_.Set(&DxxFunctionTable::SetFrameFormat, kVideoStream, uint32_t(video_ == Video::Interlaced));
        app_.Set(&DxxFunctionTable::SetAlpha, kTextStream, kOn, 1.0f);
        if (hasText) text_ = app_.Input(app_.Surface(sim::kArgb8888, 0));
    }
    /// Shows a picture's first or second frame (`part` 0 or 1). Returns the number of the picture in the
    /// window.
    int Show(int picture, int part) {
        constexpr uint32_t kFullBt601 = 7, kBt601 = 6, kBt709 = 8;  // colour spaces: range and matrix
        app_.Set(&DxxFunctionTable::SetColorSpace, 0u, picture == recolored ? kFullBt601 : kBt601);
        const Ticket* const past = video_ == Video::Interlaced ? PictureOf(picture - 1) : nullptr;
        std::array streams{DxxProcessorStream{.isEnabled = 1,
                                              .outputIndex = uint32_t(part),
                                              .pastFrames = past != nullptr,
                                              .past = &past,
                                              .input = PictureOf(picture)},
                           DxxProcessorStream{.isEnabled = 1, .input = text_}};
        // The picture of another video becomes the first stream, and this video is drawn over it.
        if (below != 0) {
            std::swap(streams[0], streams[1]);
            streams[0].input = PictureOf(below);
        }
        EXPECT_EQ(app_.Blit(output_, std::span(streams).first(text_ || below != 0 ? 2 : 1),
                            uint32_t(FramesOf(video_) * picture + part)),
                  0u);
        // The logo is drawn by a second blit, into the corner.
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

    int retouched = 0;  ///< number of a picture that comes as RGB; 0: none
    int recolored = 0;  ///< number of a picture whose YUV has full range; 0: none
    int below = 0;      ///< number of a picture of another video, below this one; 0: none
    uint32_t logo = 0;  ///< format of a logo that is drawn after each picture; 0: none

private:
    const Ticket* PictureOf(int number) {
        const Ticket*& picture = pictures_[number];
        if (picture) return picture;
        const bool isRgb = number == retouched;
        const sim::SurfaceHandle surface = app_.Surface(isRgb ? sim::kArgb8888 : sim::kNv12, 0);
        Paint(app_.device.View(surface), number, isRgb);
        return picture = app_.Input(surface);
    }

    const Video video_;
    ProcessorApplication app_;
    const sim::SurfaceHandle window_ = app_.Surface(sim::kArgb8888, 0);
    const Ticket *const output_ = app_.Output(window_), *text_ = nullptr, *logo_ = nullptr;
    std::map<int, const Ticket*> pictures_;
};

/// Plays a video, pauses, steps to the next picture, seeks, and plays to the end. Fails if the window doesn't
/// show the last picture that the player has passed each time.
template <typename Player>
void ExpectNewestPictureWhenPaused(const sim::Chip& chip, const FeatureSet& features, bool hasText) {
    constexpr int kPause = 4, kFar = 40, kLast = 43;  // numbers of pictures
    const int frames = FramesOf(features.video);      // for each picture
    platform::ManualClock clock;
    Player player(chip, features, hasText);
    // Returns the number of the picture that the window shows at the end.
    const auto play = [&](int first, int last) {
        int shown = 0;
        for (int picture = first; picture <= last; ++picture)
            for (int part = 0; part < frames; ++part) {
                clock.Advance(platform::ms(40 / frames));  // 25 pictures a second
                shown = player.Show(picture, part);
            }
        return shown;
    };
    // The player draws the paused picture again, as all do for some time.
    const auto expectWhilePaused = [&](int picture) {
        int shown = 0;
        for (const int wait : {80, 260}) {  // ms
            clock.Advance(platform::ms(wait));
            shown = player.Show(picture, frames - 1);
        }
        EXPECT_EQ(shown, picture);
    };
    EXPECT_LT(play(1, kPause), kPause) << "stabilisation should delay the video";
    expectWhilePaused(kPause);
    // A step to the next picture and a seek, half a second apart. Both pictures are drawn only once.
    for (const int next : {kPause + 1, kFar}) {
        clock.Advance(platform::ms(500));
        EXPECT_EQ(play(next, next), next);
    }
    // Then the video plays to its end.
    play(kFar + 1, kLast);
    expectWhilePaused(kLast);
}

TEST(StabilizedPlayback, ShowsThePausedPictureWithAnyOtherFeatureOn) {
    // Each combination runs on the next one of these GPUs, given by family and revision.
    constexpr std::array kChips{sim::ChipFor(120, 20),  sim::ChipFor(130, 80), sim::ChipFor(125, 1),
                                sim::ChipFor(141, 0),   sim::ChipFor(120, 40), sim::ChipFor(130, 20),
                                sim::ChipFor(125, 129), sim::ChipFor(135, 1),  sim::ChipFor(130, 60)};
    size_t videos = 0;
    for (const FeatureSet& features : kFeatureSets)
        for (const bool is9 : {true, false})
            for (const bool hasText : {false, true}) {
                const sim::Chip& chip = kChips[videos++ % kChips.size()];
                SCOPED_TRACE(features.name + (' ' + sim::NameOf(chip)) +
                             (is9 ? ", Direct3D 9" : ", Direct3D 11") + (hasText ? ", with subtitles" : ""));
                (is9 ? ExpectNewestPictureWhenPaused<Player9>
                     : ExpectNewestPictureWhenPaused<Player11>)(chip, features, hasText);
            }
}

/// Plays a video in which one picture comes as RGB, or with full range. Fails if the window shows an older
/// picture after it, or if it shows that picture too early.
template <typename Player>
void ExpectNoOlderPictureAfterAChange(bool hasText, bool isRgb) {
    constexpr int kChanged = 8;  // number of that picture
    platform::ManualClock clock;
    Player player(sim::ChipFor(130, 80), {"denoising", {{"CmMode_Denoise", "4"}}}, hasText);
    (isRgb ? player.retouched : player.recolored) = kChanged;  // either RGB, or full range
    for (int picture = 1; picture < kChanged + 6; ++picture) {
        // Until the change, the window shows delayed pictures from before it; then only those from it on.
        clock.Advance(platform::ms(40));
        const int shown = player.Show(picture, /*part=*/0);
        EXPECT_LE(shown, picture);
        EXPECT_EQ(shown >= kChanged, picture >= kChanged) << shown << " instead of " << picture;
    }
    // The user seeks back to the picture after the change.
    clock.Advance(platform::ms(40));
    EXPECT_EQ(player.Show(kChanged + 1, /*part=*/0), kChanged + 1) << "after a seek";
}

/// Pictures that the user has edited and saved as RGB aren't stabilised, so they are shown without delay. The
/// delayed ones must not follow them.
TEST(StabilizedPlayback, ShowsNoOlderPictureAfterAnRgbPicture) {
    for (const bool hasText : {false, true}) {
        ExpectNoOlderPictureAfterAChange<Player9>(hasText, /*isRgb=*/true);
        ExpectNoOlderPictureAfterAChange<Player11>(hasText, /*isRgb=*/true);
    }
}

/// Fails if a logo that the player draws over each picture makes the stabilised video appear without its
/// usual delay.
template <typename Player>
void ExpectDelayDespiteLogo(uint32_t format, Video video) {
    const int frames = FramesOf(video);
    platform::ManualClock clock;
    Player player(sim::ChipFor(130, 80), {"only stabilisation", {{"CmMode_Denoise", "0"}}, video},
                  /*hasText=*/false);
    player.logo = format;
    for (int picture = 1; picture < 10; ++picture)
        for (int part = 0; part < frames; ++part) {
            clock.Advance(platform::ms(40 / frames));
            EXPECT_EQ(player.Show(picture, part) < picture, picture > 1)
                << "only stabilised pictures are delayed";
        }
}

/// Players draw logos and buttons by further blits through the video's own processor. These must not look
/// like pictures of another video, which would restart stabilisation.
TEST(StabilizedPlayback, ContinuesWhenPlayersDrawALogoOverTheVideo) {
    for (const auto& [format, video] : {std::pair{sim::kArgb8888, Video::Progressive},
                                        {sim::kArgb8888, Video::Interlaced},
                                        {sim::kYuy2, Video::Progressive}}) {
        SCOPED_TRACE(testing::Message() << "logo of format " << format << ", video " << int(video));
        ExpectDelayDespiteLogo<Player9>(format, video);
        ExpectDelayDespiteLogo<Player11>(format, video);
    }
}

/// A delayed picture would be shown with the colour range of the present one.
TEST(StabilizedPlayback, ShowsNoOlderPictureAfterTheColorRangeChanges) {
    for (const bool hasText : {false, true}) {
        ExpectNoOlderPictureAfterAChange<Player9>(hasText, /*isRgb=*/false);
        ExpectNoOlderPictureAfterAChange<Player11>(hasText, /*isRgb=*/false);
    }
}

/// During the cross-fade, the new video is drawn over a picture of the old one.
TEST(StabilizedPlayback, ShowsNothingOfTheOldVideoAfterACrossFade) {
    constexpr int kBelow = 3;             // number of the old video's picture
    constexpr int kFirst = 8, kEnd = 11;  // pictures of the new video during the cross-fade
    platform::ManualClock clock;
    Player11 player(sim::ChipFor(120, 20), {"only stabilisation", {}}, /*hasText=*/false);
    for (int picture = 1; picture < kEnd + 6; ++picture) {
        clock.Advance(platform::ms(40));
        // From the cross-fade on, no picture from before it may be shown.
        player.below = picture >= kFirst && picture < kEnd ? kBelow : 0;
        const int shown = player.Show(picture, 0);
        EXPECT_TRUE(picture < kFirst || shown >= kFirst) << shown << " instead of " << picture;
    }
}

/// After the cross-fade, the player passes the new video as another stream, and reuses its surfaces. The
/// window must then be two pictures late, as always while the video is stabilised.
TEST(StabilizedPlayback, ContinuesAfterACrossFade) {
    constexpr int kBelow = 40;    // number of the old video's picture
    constexpr int kFade = 3;      // pictures that the cross-fade takes
    constexpr int kSurfaces = 8;  // that the player decodes into by turns; each shows its number, from 1 on
    constexpr int kDelay = 2;     // pictures
    for (const uint32_t logo : {0u, sim::kArgb8888}) {
        platform::ManualClock clock;
        Player11 player(sim::ChipFor(120, 20), {"only stabilisation", {}}, /*hasText=*/false);
        player.logo = logo;
        for (int picture = 0; picture < 4 * kSurfaces; ++picture) {
            clock.Advance(platform::ms(40));
            // Stabilisation gets some time to begin again. Then each picture must come two late.
            player.below = picture < kFade ? kBelow : 0;
            const int shown = player.Show(1 + picture % kSurfaces, 0);
            EXPECT_TRUE(picture < 2 * kSurfaces || shown == 1 + (picture - kDelay) % kSurfaces)
                << shown << " instead of " << picture << ", logo " << logo;
        }
    }
}

/// Many players don't redraw a paused picture until the user changes a setting. The window still shows a
/// delayed picture then, and must get the paused one.
TEST(StabilizedPlayback, ShowsThePausedPictureWhenDenoisingIsSwitchedOff) {
    constexpr int kPause = 4;
    platform::ManualClock clock;
    Player9 player(
        sim::ChipFor(130, 80),
        {"denoising",
         {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}, {"Denoise_ENABLE_DEF", "1"}}},
        /*hasText=*/false);
    // All pictures but the first one are delayed.
    for (int picture = 1; picture <= kPause; ++picture) {
        clock.Advance(platform::ms(40));
        EXPECT_EQ(player.Show(picture, /*part=*/0) < picture, picture > 1);
    }
    clock.Advance(platform::ms(500));
    player.SwitchDenoisingOff();
    EXPECT_EQ(player.Show(kPause, /*part=*/0), kPause);
}

}  // namespace
}  // namespace mmd::steady_pauses_test
