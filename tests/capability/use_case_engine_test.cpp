#include "capability/engine/use_case_engine.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

#include "capability/control_panel.h"
#include "engine_computer.h"
#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "power/decode_power_queue.h"
#include "services/bytes.h"
#include "services/thread_pool.h"
#include "support/failing_heap.h"

namespace mmd::use_case_engine_test {
namespace {

using enum VqFeature;
using Clocks = EngineComputer::Clocks;

// `EngineComputer` is a computer whose driver records the clocks that the library requests; `SentClocks`
// returns the requests since its last call. `Picture` describes a blit with one video: its size, and the best
// deinterlacer that the application allows, or none if the video is progressive. The setting
// "CmStrategyDecision" says whether a worker thread (`kByWorker`) or the calling one (`kByCaller`) selects
// the features of a video. `FailingHeap(nth)` has allocation number `nth` fail, once; `HasFailed` is false if
// there were fewer.

constexpr DecodeStreamInfo kLargeFilm{.width = 3840, .height = 2160, .codec = CodecFlag::Hevc};
constexpr sim::Chip kPlainChip = sim::ChipFor(130, 20);
constexpr uint32_t kContextHandle = 77;  // the host's handle of a context for commands

/// Begins to decode a video, with its first picture.
void Decode(EngineComputer& computer, const DecodeStreamInfo& stream, uint32_t handle) {
    ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, stream, handle), Status::Ok);
    computer.manager.NoteDecodedPicture(computer.device, handle);
}

/// Selects the features and clocks for a blit.
void Show(EngineComputer& computer, const StreamDescriptor& streams) {
    computer.manager.SetStreamInfoDX9(computer.device, streams);
}

/// On each kind of GPU, an interlaced video is shown. Then a large one is decoded, too, and displays are
/// connected and removed. The less time the GPU has, the simpler the method of deinterlacing.
TEST(VideoFeatures, AdaptToDecodedStreamsAndConnectedDisplays) {
    using namespace deint;
    struct Case {
        sim::Chip chip;
        // Methods of deinterlacing; 0 if no feature runs.
        uint32_t deinterlacing;             ///< of the video alone
        bool sendsClocks = true;            ///< the library requests clocks from the driver
        uint32_t withThreeDisplays = kBob;  ///< method with three displays
        uint32_t besideLargeFilm = kBob;    ///< the best method while the large video is decoded
    };
    const Case cases[] = {
        {sim::ChipFor(110, 0), 0, false, 0},
        {sim::ChipFor(120, 20), kFiveFields},
        {sim::ChipFor(120, 40), kFiveFields},
        {sim::ChipFor(125, 1), kEdgeAdaptive},
        {sim::ChipFor(125, 129), kEdgeAdaptive},
        {sim::ChipFor(130, 0), 0, false, 0},
        {kPlainChip, kFiveFields},
        {sim::ChipFor(130, 60), kFiveFields},
        {sim::ChipFor(135, 1), kEdgeAdaptive},
        {sim::kChip130, kEdgeAdaptive, true, kEdgeAdaptive, kEdgeAdaptive},
        {sim::kChip135, kAdaptive, true, kAdaptive, kAdaptive},
        {sim::kChip141, kEdgeAdaptive, true, kEdgeAdaptive, kEdgeAdaptive},
        {sim::kChip142, kAdaptive, true, kAdaptive, kAdaptive},
        {sim::kChip143, kAdaptive, false, kAdaptive, kAdaptive},
        {sim::kChip146, kAdaptive, false, kAdaptive, kAdaptive},
    };
    const StreamDescriptor picture = Picture(1920, 1080, deint::kFiveFields);
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.chip.family << " revision " << c.chip.revision);
        EngineComputer computer({.chip = c.chip});
        computer.manager.AddVideoProcessor();
        const auto deinterlacing = [&] { return computer.manager.QueryCurrent(Deinterlace); };
        EXPECT_EQ(deinterlacing(), 0u);
        EXPECT_EQ(computer.manager.QueryAvailable(Deinterlace) & c.deinterlacing, c.deinterlacing);

        // One video alone.
        Decode(computer, kFilm, 1);
        Show(computer, picture);
        EXPECT_EQ(deinterlacing(), c.deinterlacing);
        EXPECT_EQ(computer.manager.QueryCurrent(Pulldown), c.deinterlacing != 0);
        const Clocks film = computer.SentClocks();
        ASSERT_EQ(film.size(), c.sendsClocks);

        // A larger one is decoded, too, and ends.
        Decode(computer, kLargeFilm, 2);
        EXPECT_LE(deinterlacing(), c.besideLargeFilm);
        for (const auto& clocks : computer.SentClocks())
            EXPECT_GE(clocks[EngineComputer::kEngineClock], film[0][EngineComputer::kEngineClock]);
        computer.manager.UnregisterDecodeStream(computer.device, 2);
        EXPECT_EQ(deinterlacing(), c.deinterlacing);

        // Up to two displays change nothing.
        for (const uint32_t displays : {2, 3, 4, 2, 1}) {
            computer.SetDisplays(displays);
            EXPECT_EQ(deinterlacing(), displays > 2 ? c.withThreeDisplays : c.deinterlacing) << displays;
            const auto row = computer.bed.driver.FindFeature("DemoMode");
            ASSERT_TRUE(row);
            EXPECT_EQ((row->flags & FeatureEntry::kAvailable) != 0,
                      computer.manager.QueryAvailable(DemoMode) != 0)
                << "the driver's row for the demonstration agrees";
        }
        // Lower clocks are requested after ten pictures that need less.
        for (int pictures = 0; pictures < 10; ++pictures) Show(computer, picture);
        if (const Clocks last = computer.SentClocks(); !last.empty()) {
            EXPECT_EQ(last.back(), film[0]) << "the same clocks as before the second video";
        }
        computer.manager.UnregisterDecodeStream(computer.device, 1);
        EXPECT_EQ(deinterlacing(), c.deinterlacing);
    }
}

/// The control panel's offer depends on the current displays only, not on earlier ones.
TEST(VideoFeatures, AreOfferedByTheCurrentDisplaysNotByEarlierOnes) {
    using Displays = std::vector<platform::DisplayMode>;
    // Displays with their width, height, bits per pixel and refresh rate.
    const Displays kinds[] = {
        {{1920, 1080, 32, 60}},
        {{3840, 2160, 32, 60}},
        {{2560, 1440, 32, 60}, {1920, 1080, 32, 60}},
        {{3840, 2160, 64, 60}},
        {{1280, 720, 32, 60}},
        {{1920, 1080, 32, 60}, {1920, 1080, 32, 60}, {1920, 1080, 32, 60}},
    };
    // The names of all rows in the control panel, and whether their features are supported and available.
    const auto offerOf = [](EngineComputer& computer) {
        std::string offer;
        for (const ControlPanel::Row& row : computer.adapter.Panel().GetRows()) {
            const std::string name(row.entry.name.data(), strnlen(row.entry.name.data(), 16));
            const auto shown = computer.bed.driver.FindFeature(name);
            if (shown) offer += name + ' ' + std::to_string(shown->flags & FeatureEntry::kOffered) + '\n';
        }
        return offer;
    };
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip125, kPlainChip, sim::ChipFor(130, 60),
                                  sim::ChipFor(135, 1), sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(testing::Message() << chip.family << " revision " << chip.revision);
        // What a computer offers that has had the same displays from the start.
        sim::HostDescription host{.chip = chip, .settings = {kDetailedPanel}};
        std::vector<std::string> offers;
        for (const Displays& displays : kinds) {
            host.displays = displays;
            EngineComputer computer(host);
            offers.push_back(offerOf(computer));
        }
        // A single computer must offer the same, whichever displays it had before. Nearly all kinds follow
        // each other.
        EngineComputer computer(host);
        for (const size_t kind : {0, 1, 0, 2, 0, 3, 0, 4, 1, 2, 1, 3, 1, 4, 2, 3, 2, 4, 3, 4, 5, 0, 5, 4}) {
            computer.SetDisplays(kinds[kind]);
            EXPECT_EQ(offerOf(computer), offers[kind]) << kind;
        }
    }
}

TEST(GpuClockRequests, DropAfterTenPicturesThatNeedLess) {
    EngineComputer computer({.chip = kPlainChip});
    Decode(computer, kLargeFilm, 1);
    Show(computer, Picture(3840, 2160));
    const Clocks large = computer.SentClocks();
    ASSERT_EQ(large.size(), 1u);
    computer.manager.UnregisterDecodeStream(computer.device, 1);
    EXPECT_EQ(computer.SentClocks(), Clocks{});

    // Shows a smaller video until the library requests other clocks, for at most 20 pictures.
    int pictures = 0;
    Clocks small;
    while (small.empty() && pictures < 20) {
        Show(computer, Picture(1280, 720));
        small = computer.SentClocks();
        ++pictures;
    }
    EXPECT_EQ(pictures, 10);
    ASSERT_EQ(small.size(), 1u);
    EXPECT_LT(small[0][EngineComputer::kEngineClock], large[0][EngineComputer::kEngineClock]);

    Show(computer, Picture(320, 240));
    EXPECT_EQ(computer.SentClocks(), Clocks{}) << "any clock is high enough for a video of this size";
}

TEST(GpuClockRequests, UseTheForcedClockOnlyIfAVideoNeedsClocks) {
    EngineComputer computer({.chip = kPlainChip, .settings = {{"Cm_ForceClockEngine", "777"}}});
    Show(computer, Picture(320, 240));
    EXPECT_EQ(computer.SentClocks(), Clocks{}) << "any clock is high enough for a video of this size";
    Show(computer, Picture(1280, 720));
    const Clocks forced = computer.SentClocks();
    ASSERT_EQ(forced.size(), 1u);
    EXPECT_EQ(forced[0][EngineComputer::kEngineClock], 77'700u) << "777 MHz in units of 10 kHz";
}

/// If the driver was busy, the video gets its clocks with the next picture.
TEST(GpuClockRequests, AreRepeatedWithTheNextPictureAfterAFailure) {
    constexpr uint32_t kEngineMessage = 0x00400160;  // the message that requests clocks
    EngineComputer computer({.chip = kPlainChip});
    computer.bed.faults.FailEscape(kEngineMessage);
    // The first request fails, the second one succeeds, and the third picture needs none.
    for (const size_t requests : {1, 1, 0}) {
        Show(computer, Picture(1920, 1080, deint::kFiveFields));
        EXPECT_EQ(computer.SentClocks().size(), requests);
    }
}

/// A driver without clock requests for engines gets a power level for the decoder instead, from the creation
/// of a decoder on (`OpenDevice`).
TEST(DecodePowerLevel, DependsOnDecodedVideosAndDisplays) {
    using enum DecodePowerLevel;
    struct Case {
        const char* what;
        std::vector<DecodeStreamInfo> streams;  ///< that are decoded
        DecodePowerLevel level;                 ///< expected
        StreamDescriptor shown{};               ///< description of a blit
        ComposingReport composed{};             ///< description of a composed frame
        bool isFullPower = false;               ///< the computer doesn't save power
        uint32_t displays = 1;
    };
    constexpr DecodeStreamInfo kSmallFilm{.width = 720, .height = 576, .codec = CodecFlag::H264};
    constexpr DecodeStreamInfo kStereoFilm{.width = 720, .height = 576, .codec = CodecFlag::H264Stereo};
    const auto composed = [](float covered) {
        return ComposingReport{.usesPcom = true, .mainArea = 100, .substreamArea = covered};
    };
    // One video of high definition needs the middle level, and while the computer doesn't save power, or
    // together with other work, a higher one.
    const Case cases[] = {
        {"nothing", {}, Low},
        {"a small film", {kSmallFilm}, Low},
        {"a film", {kFilm}, Middle},
        {"a film at full power", {kFilm}, High, {}, {}, /*isFullPower=*/true},
        {"a film on two displays", {kFilm}, High, {}, {}, /*isFullPower=*/false, /*displays=*/2},
        {"two films", {kFilm, kSmallFilm}, High},
        {"two interlaced films", {kFilm, kFilm}, Highest, Picture(1920, 1080, deint::kEdgeAdaptive)},
        {"a film for both eyes", {kStereoFilm}, Highest},
        {"a film of which a quarter is covered by others", {kFilm}, Middle, {}, composed(25)},
        {"a film of which more than a quarter is covered", {kFilm}, High, {}, composed(26)},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // The setting has levels drop at once, not after 30 seconds.
        sim::HostDescription description{.chip = kPlainChip, .settings = {{"Cm_PStateDelay", "0"}}};
        constexpr uint32_t kPowerSupport = 0x00C00001;  // a query for what the driver accepts
        // The answer stays empty: the driver accepts no requests for clocks.
        description.faults.Reply(kPowerSupport, [](auto, auto) { return 0u; });
        EngineComputer computer(description);
        if (!c.isFullPower) computer.SavePower();
        computer.manager.OpenDevice(computer.device, /*aboveSd=*/true);
        for (uint32_t i = 0; i < c.streams.size(); ++i) Decode(computer, c.streams[i], i + 1);
        computer.SetDisplays(c.displays);
        if (c.shown.streamCount != 0) Show(computer, c.shown);
        if (c.composed.usesPcom) computer.manager.SetStreamInfoPCOM(computer.device, c.composed);
        computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
        EXPECT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), c.level);
        computer.manager.CloseDevice(computer.device);
    }
}

TEST(VideoFeatures, CanBeForcedBySettings) {
    struct Case {
        std::pair<std::string, std::string> setting;  ///< its name, and modes as bits, or a number
        VqFeature feature;
        uint32_t supported;  ///< modes that are reported as supported, as bits
        uint32_t current;    ///< mode that runs
    };
    using namespace deint;
    constexpr uint32_t kUpToAdaptive = kBob | kAdaptivePast | kAdaptive,
                       kAllMethods = kUpToAdaptive | kEdgeAdaptive | kFiveFields;
    constexpr uint32_t kStabilizes = 2, kSharpensByKernels = 2;
    constexpr uint32_t kDenoisesMotion = 2, kDenoisesInLargeProgram = 4;
    const Case cases[] = {
        // Fixed sets of features. Number 2 deinterlaces and stabilises, and number 5 also sharpens.
        {{"CmMode_FeatureSet", "2"}, CameraShake, kStabilizes, kStabilizes},
        {{"CmMode_FeatureSet", "2"}, Deinterlace, kUpToAdaptive, kAdaptive},
        {{"CmMode_FeatureSet", "5"}, DetailEnhance, kSharpensByKernels, kSharpensByKernels},
        // `CmSupp_...` replaces what is supported, here by `kAdaptivePast` and simpler methods. What runs
        // stays.
        {{"CmSupp_Deinterlace", "2"}, Deinterlace, kBob | kAdaptivePast, kFiveFields},
        {{"CmSupp_Denoise", "4"}, Denoise, kDenoisesInLargeProgram, kDenoisesMotion},
        // `CmMode_...` sets the mode that runs, which then is supported, too.
        {{"CmMode_Deinterlace", "4"}, Deinterlace, kAllMethods, kAdaptive},
        {{"CmMode_Denoise", "4"},
         Denoise,
         kDenoisesMotion | kDenoisesInLargeProgram,
         kDenoisesInLargeProgram},
        {{"CmMode_LCDOverdrive", "1"}, LCDOverdrive, 1, 1},
        // Nothing runs.
        {{"Cm_DisablePostProcessing", "1"}, Deinterlace, kAllMethods, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.setting.first + " " + c.setting.second);
        EngineComputer computer({.chip = kPlainChip, .settings = {c.setting}});
        Show(computer, Picture(1920, 1080, deint::kFiveFields));
        EXPECT_EQ(computer.manager.QuerySupported(c.feature), c.supported);
        EXPECT_EQ(computer.manager.QueryCurrent(c.feature), c.current);
    }
}

/// If the driver lets the user choose what runs on battery, most GPUs don't stabilise videos there.
TEST(VideoFeatures, StabilizationIsUnsupportedIfBatteryUseIsTheUsersChoice) {
    // The library asks the driver which kinds of requests it accepts, such as those about displays.
    constexpr uint32_t kPowerSupport = 0x00C00001, kDisplays = 8;
    constexpr size_t kKind = 24, kIsAccepted = 8;  // offsets in the question and in the answer
    struct Case {
        sim::Chip chip;
        bool isUsersChoice;  ///< the driver accepts such requests, and with them the user's choice
        bool isSteady;       ///< stabilisation is supported
    };
    for (const Case& c : {Case{sim::ChipFor(135, 1), false, true}, Case{sim::ChipFor(135, 1), true, false},
                          Case{kPlainChip, true, true}}) {
        // The setting has the GPU support the newer mode of stabilisation.
        sim::HostDescription description{.chip = c.chip, .settings = {{"CmSupp_CameraShake", "2"}}};
        description.faults.Reply(kPowerSupport, [&](std::span<const std::byte> in, std::span<std::byte> out) {
            Put(out, kIsAccepted, uint32_t{c.isUsersChoice && At<uint32_t>(in, kKind) == kDisplays});
            return 0u;
        });
        EngineComputer computer(description);
        EXPECT_EQ(computer.manager.QuerySupported(CameraShake) != 0, c.isSteady) << c.chip.family;
    }
}

/// More displays reduce the GPU's free time, but must not change the user's choice.
TEST(VideoFeatures, RunAgainOnBatteryAfterExtraDisplaysAreRemoved) {
    for (const sim::Chip& chip : {sim::kChip120, kPlainChip}) {
        EngineComputer computer({.chip = chip, .settings = {kDetailedPanel}});
        // The user wants all features on battery, too. Then the computer goes on battery.
        computer.bed.driver.Choose("BSAllFeatures", {.isOn = true});
        computer.Post(HostEvent::VideoSettings, {});
        computer.SavePower();
        Show(computer, Picture(1920, 1080));
        // No use case with noise reduction allows three displays.
        for (const uint32_t displays : {1, 3, 1}) {
            computer.SetDisplays(displays);
            EXPECT_EQ(computer.manager.QueryCurrent(Denoise) != 0, displays == 1) << displays;
        }
    }
}

/// If the user changes from a power-saving scheme to one for best quality during playback, noise is reduced
/// again.
TEST(VideoFeatures, NoiseReductionRunsInTheQualityPowerSchemeOnly) {
    EngineComputer computer({.chip = sim::ChipFor(135, 1)});
    const auto choose = [&](int32_t playbackLevel) {
        constexpr uint32_t kPowerSetting = 9;
        const PowerStateBlock power{.videoPlaybackLevel = playbackLevel};
        computer.bed.Entries().PostEvent(&computer.device, kPowerSetting, &power);
        Show(computer, Picture(1920, 1080));
        return computer.manager.QueryCurrent(Denoise);
    };
    constexpr int32_t kPowerSaving = 1, kVideoQuality = 3;
    EXPECT_EQ(choose(kPowerSaving), 0u);
    computer.SetDisplays(1);  // has the library evaluate the GPU again, for the present scheme
    EXPECT_EQ(choose(kVideoQuality), 1u);
}

/// After a picture that bypasses all features, the next video has its features from the first frame on.
TEST(VideoFeatures, RunForTheFirstPictureAfterABypassedOne) {
    EngineComputer computer({.chip = kPlainChip});
    StreamDescriptor film = Picture(1920, 1080, deint::kFiveFields);
    for (const bool isBypassed : {false, true, false}) {
        film.isBypassed = isBypassed;
        Show(computer, film);
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace) != 0, !isBypassed);
    }
}

/// Weaving fields needs no high clocks. More features run only if the user allows them.
TEST(GpuClockRequests, AreNotSentIfDirect3D11OnlyDeinterlaces) {
    for (const char* const isAllowed : {"0", "1"}) {
        EngineComputer computer(
            {.chip = kPlainChip,
             .settings = {{"CmStrategyDecision", kByCaller}, {"Cm_EnableCMOnDX11", isAllowed}}});
        computer.manager.WithEngine([](CapabilityEngine& engine) { engine.SetNeedsPermission(true); });
        computer.manager.SetStreamInfoDX11(computer.device, FilmOfFields(deint::kEdgeAdaptive));
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kEdgeAdaptive);
        EXPECT_EQ(computer.SentClocks().empty(), *isAllowed == '0');
    }
}

/// A video of a codec without interlacing must not reduce the deinterlacing quality of others.
TEST(VideoFeatures, DeinterlaceEquallyWellBesideVideosOfAnyCodec) {
    struct Case {
        CodecFlag codec;
        uint32_t width, height;
    };
    for (const Case& c : {Case{CodecFlag::H264, 1280, 720},
                          {CodecFlag::Hevc, 1280, 720},
                          {CodecFlag::Hevc, 640, 360},
                          {CodecFlag::MotionJpeg, 640, 360}}) {
        // Decodes an interlaced MPEG-2 video, and before or after it another one.
        for (const bool isFirst : {false, true}) {
            EngineComputer computer({.chip = sim::ChipFor(135, 1)});
            const DecodeStreamInfo tape{.width = 720, .height = 576, .codec = CodecFlag::Mpeg2},
                other{.width = c.width, .height = c.height, .codec = c.codec};
            Decode(computer, isFirst ? other : tape, 1);
            Decode(computer, isFirst ? tape : other, 2);
            Show(computer, Picture(720, 576, deint::kEdgeAdaptive));
            EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kEdgeAdaptive)
                << static_cast<uint32_t>(c.codec) << ' ' << c.width << ' ' << isFirst;
        }
    }
}

/// Heat counts only if it throttles the GPU below the clock that the video needs. Deinterlacing still runs
/// then.
TEST(VideoFeatures, CountThrottlingOnlyBelowTheNeededClock) {
    EngineComputer computer({.chip = kPlainChip});
    Show(computer, Picture(1920, 1080, deint::kFiveFields));
    const uint32_t granted = computer.SentClocks().at(0)[EngineComputer::kEngineClock];
    // Number of events that have turned features down.
    const auto count = [&] {
        uint32_t events = 0;
        computer.manager.WithEngine(
            [&](CapabilityEngine& engine) { events = engine.GetHeatPaceEventCount(); });
        return events;
    };
    // The driver lowers the engine clock to this.
    const auto becomeHot = [&](uint32_t clock) { computer.Throttle(clock); };
    becomeHot(granted + 100);  // 1 MHz more than needed
    EXPECT_EQ(count(), 0u) << "still as fast as needed";
    becomeHot(granted / 2);
    EXPECT_EQ(count(), 1u);
    EXPECT_NE(computer.manager.QueryCurrent(Deinterlace), 0u);
}

/// Two displays were removed while memory was short. The features that had been switched off for them return
/// with the next event.
TEST(VideoFeatures, ReturnAfterDisplaysAreRemovedDespiteEachFailedAllocation) {
    EngineComputer computer({.chip = kPlainChip, .settings = {{"CmStrategyDecision", kByCaller}}});
    const auto denoise = [&] {
        Show(computer, Picture(1920, 1080));
        return computer.manager.QueryCurrent(Denoise);
    };
    const uint32_t usual = denoise();
    ASSERT_NE(usual, 0u);
    // In each round, two more displays are connected and removed, and a later allocation fails when the
    // library hears of the removal. There are many allocations, so the steps grow.
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; nth += 1 + nth / 16) {
        computer.SetDisplays(3);
        ASSERT_EQ(denoise(), 0u);
        computer.bed.ConnectDisplays({{1920, 1080, 32, 60}});
        {
            const FailingHeap heap(nth);
            computer.manager.OnDisplays(computer.device);
            hasFailed = heap.HasFailed();
        }
        computer.Post(HostEvent::Power, {});
        ASSERT_EQ(denoise(), usual) << nth;
    }
}

/// Features that were removed because of heat are offered again when displays change and the GPU is evaluated
/// again.
TEST(VideoFeatures, AreOfferedAgainWhenDisplaysChangeAfterThrottling) {
    EngineComputer computer({.chip = kPlainChip, .settings = {kDetailedPanel}});
    // Flags of a row in the control panel: supported, and also available if the panel shows it.
    const auto offer = [&] {
        return computer.bed.driver.FindFeature("UpscaleArtifact")->flags & FeatureEntry::kOffered;
    };
    Show(computer, Picture(1920, 1080, deint::kFiveFields));
    ASSERT_EQ(offer(), FeatureEntry::kOffered);
    computer.Throttle(/*engineClock=*/1);
    computer.Post(HostEvent::Power, {});
    EXPECT_EQ(offer(), FeatureEntry::kSupported);
    computer.bed.OpenDx9();
    EXPECT_EQ(offer(), FeatureEntry::kSupported) << "opening another device doesn't reset the throttling";
    computer.SetDisplays(1);
    EXPECT_EQ(offer(), FeatureEntry::kOffered);
}

/// A new decoder needs to know the events of all devices in their order, and each must be applied only once.
TEST(VideoFeatures, CountEachThrottlingEventOnce) {
    EngineComputer computer({.chip = kPlainChip, .settings = {{"CmStrategyDecision", kByWorker}}});
    GpuDevice& other = *computer.bed.OpenDx9().Library();
    Show(computer, Picture(1920, 1080, deint::kFiveFields));
    // Number of throttling events, and whether the GPU counts as hot.
    const auto look = [&] {
        std::pair<uint32_t, bool> heat;
        computer.manager.WithEngine([&](CapabilityEngine& engine) {
            heat = {engine.GetHeatPaceEventCount(), engine.IsHot()};
        });
        return heat;
    };
    constexpr HostDisplaysEvent kDisplays{.count = 1, .displays = {{0, 60, 1920, 1080}}};
    constexpr HostHeatEvent kHeat{.clock = 100};
    constexpr std::pair<uint32_t, bool> kOnce{1, true};
    // While the worker pauses, two devices get an event each. Opening a decoder handles both, and the worker
    // must not handle them again.
    computer.manager.PauseQueue();
    computer.bed.Entries().PostEvent(&other, HostEvent::Displays, &kDisplays);
    computer.bed.Entries().PostEvent(&computer.device, HostEvent::Heat, &kHeat);
    computer.manager.OpenDevice(computer.device, /*aboveSd=*/true);
    EXPECT_EQ(look(), kOnce);
    computer.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &other);
    EXPECT_EQ(look(), kOnce);
    computer.manager.ResumeQueue();
}

/// Overlays must fill a new display even before a worker has decided about its features.
TEST(DisplayEvents, ApplyBeforeFeaturesAreSelected) {
    EngineComputer computer({.chip = kPlainChip, .settings = {{"CmStrategyDecision", kByWorker}}});
    computer.manager.PauseQueue();
    computer.SetDisplays({{800, 600, 32, 60, false}});
    EXPECT_EQ(computer.adapter.Info().GetDisplayTarget(0).value().width, 800u);
    computer.manager.ResumeQueue();
}

/// If the driver has no clocks for engines, each context requests its own. Some GPUs accept only a minimum
/// clock.
TEST(GpuClockRequests, AreSentPerContextIfTheDriverHasNoEngineClocks) {
    constexpr uint32_t kContextRequest = 0x00C00033;  // the message with the clocks of a context
    sim::Chip mobile = sim::ChipFor(125, 1);
    mobile.deviceId = 4873;  // one of the devices that get limits for their clocks
    struct Case {
        sim::Chip chip;
        uint32_t highestVideoClock;  ///< in units of 10 kHz; 0: no limit
    };
    for (const Case& c : {Case{kPlainChip, 0}, Case{mobile, 40000}}) {
        // Despite its name, the setting has each context request its own clocks if it is 0.
        EngineComputer computer(
            {.chip = c.chip, .settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}});
        computer.manager.AddPowerContext(kContextHandle);
        Show(computer, Picture(1920, 1080, deint::kFiveFields));
        computer.Post(HostEvent::Power, {});
        const sim::EscapeCall* const request = computer.bed.journal.Last(kContextRequest);
        ASSERT_TRUE(request);
        const auto word = [&](size_t offset) { return At<uint32_t>(request->input, offset); };
        constexpr size_t kContext = 28, kLowestEngineClock = 36, kHighestVideoClock = 88;  // offsets
        EXPECT_EQ(word(kContext), kContextHandle);
        EXPECT_GT(word(kLowestEngineClock), 10000u) << "100 MHz in units of 10 kHz";
        EXPECT_EQ(word(kHighestVideoClock), c.highestVideoClock);
        computer.manager.RemovePowerContext(kContextHandle);
    }
}

/// Contexts are shared by all devices, so a paused video must not lower the clocks of another one.
TEST(GpuClockRequests, StayHighWhileAnyVideoOfTheContextPlays) {
    constexpr uint32_t kContextRequest = 0x00C00033;  // the message with the clocks of a context
    // Despite its name, the setting has each context request its own clocks if it is 0.
    EngineComputer computer(
        {.chip = kPlainChip, .settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}});
    GpuDevice& other = *computer.bed.OpenDx9().Library();
    computer.manager.AddPowerContext(kContextHandle);
    constexpr size_t kLowestEngineClock = 36;  // offset in the request
    const auto clock = [&] {
        return At<uint32_t>(computer.bed.journal.Last(kContextRequest)->input, kLowestEngineClock);
    };
    const auto pause = [&](GpuDevice& device) {
        computer.manager.WithEngine([&](CapabilityEngine& engine) { return engine.PauseClocks(device); });
    };
    Show(computer, Picture(1920, 1080, deint::kFiveFields));
    const uint32_t needed = clock();
    ASSERT_GT(needed, 10000u) << "100 MHz in units of 10 kHz";
    // A second device shows the same, and both pause one after the other.
    computer.manager.SetStreamInfoDX9(other, Picture(1920, 1080, deint::kFiveFields));
    computer.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &other);
    pause(other);
    EXPECT_EQ(clock(), needed);
    pause(computer.device);
    EXPECT_EQ(clock(), 0u);
    computer.manager.RemovePowerContext(kContextHandle);
}

}  // namespace
}  // namespace mmd::use_case_engine_test
