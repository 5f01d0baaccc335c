#include "capability/quality_manager.h"

#include <gtest/gtest.h>
#include <thread>

#include "capability/queue_pause.h"
#include "engine_computer.h"
#include "frontend/d3d11/host_event_pause.h"
#include "mmd/event_records.h"
#include "module/process_state.h"
#include "power/decode_power_queue.h"
#include "services/bytes.h"
#include "services/thread_pool.h"
#include "support/failing_heap.h"
#include "videoproc/features/feature_settings.h"

namespace mmd::quality_manager_test {
namespace {

using enum VqFeature;
using std::chrono::seconds;

using Computer = EngineComputer;
using Clocks = EngineComputer::Clocks;

// `EngineComputer` is a computer whose driver records the clocks that the library requests; `SentClocks`
// returns the requests since its last call. `Picture` describes a blit with one video: its size, and the best
// deinterlacer that the application allows, or none if the video is progressive. `SetStreamInfoDX9` selects
// the features for a blit. The setting "CmStrategyDecision" says whether a worker thread (`kByWorker`) or the
// calling one (`kByCaller`) does that. `OpenDevice` is called when a device gets a decoder, with `aboveSd` if
// that is for more than standard definition. `FailingHeap(nth)` has allocation number `nth` fail, once;
// `HasFailed` is false if there were fewer.

/// Features and clocks follow from the blit's streams, but clocks are requested only while a reference to the
/// manager is held.
TEST(VideoQualityManager, SelectsFeaturesAndRequestsClocksForEachBlit) {
    struct Case {
        sim::Chip chip;
        uint32_t deinterlacing;  ///< the best method that the GPU has time for, of a large interlaced video
        bool isRequested;        ///< the library requests clocks; other GPUs choose them automatically
    };
    for (const Case& c :
         {Case{sim::kChip130, deint::kEdgeAdaptive, true}, Case{sim::kChip135, deint::kAdaptive, true},
          Case{sim::kChip141, deint::kEdgeAdaptive, true}, Case{sim::kChip142, deint::kAdaptive, true},
          Case{sim::kChip143, deint::kAdaptive, false}}) {
        SCOPED_TRACE(c.chip.family);
        Computer computer({.chip = c.chip});
        EXPECT_NE(computer.manager.QuerySupported(Deinterlace), 0u);
        EXPECT_EQ(computer.manager.QueryCurrent(Scaling), 0u) << "nothing is shown yet";

        computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), c.deinterlacing);
        EXPECT_EQ(computer.manager.QueryCurrent(Scaling), 1u);
        EXPECT_EQ(computer.SentClocks(), Clocks{}) << "no video processor exists that needs clocks";

        // Clocks are requested with the first picture, and then only if another video needs others.
        computer.manager.AddVideoProcessor();
        for (const bool isFirst : {true, false}) {
            computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
            EXPECT_EQ(computer.SentClocks().size(), isFirst && c.isRequested);
        }
        computer.manager.SetStreamInfoDX9(computer.device, Picture(3840, 2160));
        const Clocks large = computer.SentClocks();
        computer.manager.SetStreamInfoDX9(computer.device, Picture(640, 360));
        const Clocks small = computer.SentClocks();
        ASSERT_EQ(large.size(), c.isRequested);
        ASSERT_EQ(small.size(), c.isRequested);
        if (!c.isRequested) continue;
        EXPECT_GE(large[0][Computer::kEngineClock], small[0][Computer::kEngineClock]);
        EXPECT_GT(large[0][Computer::kMemoryClock], small[0][Computer::kMemoryClock]);
        EXPECT_EQ(small[0][Computer::kLoad], 640u * 360u);
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), 0u) << "progressive";
    }
}

TEST(VideoQualityManager, RequestsClocksForDecodeEngines) {
    struct Case {
        sim::Chip chip;
        DecodeStreamInfo stream;
        /// Engine, memory and decode clock, and that of newer JPEG decoders, in units of 10 kHz. Empty if the
        /// GPU needs no request for such a stream.
        Clocks sent;
    };
    constexpr DecodeStreamInfo kJpeg{.width = 1920, .height = 1080, .codec = CodecFlag::MotionJpeg};
    constexpr DecodeStreamInfo kSmallJpeg{.width = 640, .height = 360, .codec = CodecFlag::MotionJpeg};
    // From revision 110 on, GPUs need at least 300 and 700 MHz to decode anything but JPEG. For JPEG, older
    // decoders need 380 and 600 MHz, and the clock of newer ones rises with the number of pixels:
    // (pixels / 13.84 - 198,620) / 847 + 400, in units of 10 kHz.
    constexpr uint32_t kMHz = 100;
    const Case cases[] = {
        {sim::kChip130, kFilm, {}},
        {sim::ChipFor(135, 110), kFilm, {{300 * kMHz, 700 * kMHz, 0, 0}}},
        {sim::kChip130, kJpeg, {{380 * kMHz, 0, 600 * kMHz, 0}}},
        {sim::kChip142, kJpeg, {{0, 0, 0, 342}}},
        {sim::kChip142, kSmallJpeg, {{0, 0, 0, 185}}},
    };
    for (const Case& c : cases) {
        Computer computer({.chip = c.chip});
        EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, c.stream, 7), Status::Ok);
        EXPECT_EQ(computer.SentClocks(), c.sent) << c.chip.family;
        EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, c.stream, 7), Status::Failed)
            << "the handle 7 is in use";
        EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, kSmallJpeg, 8), Status::Ok);
        // A JPEG stream needs a request of its own beside a video of another codec, but not beside a JPEG
        // stream that is at least as large.
        const bool isFilm = c.stream.codec == kFilm.codec;
        EXPECT_EQ(computer.SentClocks().size(), isFilm) << "the JPEG engine is fast enough for both";
        for (const uint32_t stream : {7, 8}) computer.manager.UnregisterDecodeStream(computer.device, stream);
        computer.clock.Advance(seconds(2));  // after 2 seconds, unused clocks drop
        const Clocks last = computer.SentClocks();
        ASSERT_FALSE(last.empty());
        EXPECT_EQ(last.back(), Clocks::value_type{})
            << "without streams, the clocks may be as low as possible";
    }
}

/// The composition of another application doesn't affect a video that is shown alone.
TEST(VideoQualityManager, ComposedVideosDoNotChangeFeaturesOfOtherVideos) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip125, sim::ChipFor(130, 60), sim::kChip130,
                                  sim::ChipFor(135, 1), sim::kChip141}) {
        SCOPED_TRACE(NameOf(chip));
        // The user also wants stabilisation.
        Computer computer({.chip = chip, .settings = {kDetailedPanel, {"CameraShake_ENABLE_DEF", "1"}}});
        // Shows a video, and returns the modes in which its features run.
        const auto look = [&] {
            computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080));
            std::vector<uint32_t> modes;
            for (size_t i = 0; i < kVqFeatureCount; ++i)
                modes.push_back(computer.manager.QueryCurrent(static_cast<VqFeature>(i)));
            return modes;
        };
        const std::vector<uint32_t> alone = look();
        EXPECT_NE(alone[static_cast<size_t>(CameraShake)], 0u);
        // Another application composes two videos on a display.
        constexpr float kArea = 1920 * 1080;
        computer.manager.SetStreamInfoPCOM(computer.device,
                                           {.usesPcom = true,  // kernels compose the frame
                                            .mainArea = kArea,
                                            .substreamArea = kArea,
                                            .mainTarget = kArea});
        EXPECT_EQ(look(), alone);
    }
}

/// A paused player may redraw its window before playback resumes.
TEST(VideoQualityManager, RequestsDecodeClocksAgainAfterAPause) {
    constexpr DecodeStreamInfo kJpeg{.width = 1920, .height = 1080, .codec = CodecFlag::MotionJpeg};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        Computer computer({.chip = chip});
        computer.manager.RegisterDecodeStream(computer.device, kJpeg, 7);
        const Clocks playing = computer.SentClocks();
        ASSERT_EQ(playing.size(), 1u);
        computer.clock.Advance(seconds(3));  // after 2 seconds without a picture, the clocks drop
        computer.SentClocks();               // forgets the request for that
        computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080));
        computer.manager.NoteDecodedPicture(computer.device, 7);
        const Clocks behind = computer.SentClocks();
        EXPECT_EQ(std::ranges::count(behind, playing[0]), 1)
            << "the same clocks as before the pause, requested once";
    }
}

/// If the GPU is too slow for two videos with all features, both get simpler ones. A stream no longer counts
/// 30 seconds after its last picture.
TEST(VideoQualityManager, RestoresDeinterlacingWhenTheOtherStreamBecomesIdle) {
    Computer computer({.chip = sim::kChip141, .clocks = {.engine = 150}});  // MHz; a slow GPU
    computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
    for (const uint32_t handle : {1u, 2u})
        ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, handle), Status::Ok);
    const auto deinterlacing = [&] { return computer.manager.QueryCurrent(Deinterlace); };
    const auto decode = [&](uint32_t handle) {
        computer.manager.NoteDecodedPicture(computer.device, handle);
    };

    decode(1);
    EXPECT_EQ(deinterlacing(), deint::kEdgeAdaptive);
    decode(2);
    EXPECT_EQ(deinterlacing(), deint::kAdaptive);
    // The first stream goes on, and the second one becomes idle after 20 + 9 + 1 seconds.
    computer.clock.Advance(seconds(20));
    decode(1);
    computer.clock.Advance(seconds(9));
    EXPECT_EQ(deinterlacing(), deint::kAdaptive);
    computer.clock.Advance(seconds(1));
    EXPECT_EQ(deinterlacing(), deint::kEdgeAdaptive);
    decode(2);
    EXPECT_EQ(deinterlacing(), deint::kAdaptive);
    computer.manager.UnregisterDecodeStream(computer.device, 2);
    EXPECT_EQ(deinterlacing(), deint::kEdgeAdaptive);
}

TEST(VideoQualityManager, DeinterlacesComposedVideosLikeSingleOnes) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141}) {
        Computer alone({.chip = chip}), composed({.chip = chip});
        alone.manager.SetStreamInfoDX9(alone.device, Picture(1920, 1080, deint::kFiveFields));
        composed.manager.SetStreamInfoPCOM(composed.device,
                                           {.usesPcom = true,
                                            .isInterlaced = true,
                                            .mainArea = 1920 * 1080,
                                            .videos = Picture(1920, 1080, deint::kFiveFields)});
        EXPECT_EQ(composed.manager.QueryCurrent(Deinterlace), alone.manager.QueryCurrent(Deinterlace))
            << "family " << chip.family;
    }
}

/// A video that the GPU doesn't decode continues after a decoded one.
TEST(VideoQualityManager, RestoresDeinterlacingWhenTheOtherVideoEnds) {
    // With 150 MHz, the GPU is too slow for the best deinterlacing while it also decodes another video.
    Computer computer({.chip = sim::ChipFor(135, 1), .clocks = {.engine = 150}});
    const auto show = [&] {
        computer.manager.SetStreamInfoDX9(computer.device, Picture(720, 576, deint::kFiveFields));
        return computer.manager.QueryCurrent(Deinterlace);
    };
    EXPECT_EQ(show(), deint::kEdgeAdaptive);
    computer.manager.RegisterDecodeStream(computer.device, kFilm, 1);
    computer.manager.NoteDecodedPicture(computer.device, 1);
    EXPECT_EQ(show(), deint::kAdaptive);
    computer.manager.UnregisterDecodeStream(computer.device, 1);
    EXPECT_EQ(show(), deint::kEdgeAdaptive);
}

/// Users may zoom in on a part of the last picture.
TEST(VideoQualityManager, KeepsFeaturesForTheLastPictureAfterDecodingEnds) {
    // With 150 MHz, the GPU is too slow for the best deinterlacing while it also decodes another video.
    Computer computer({.chip = sim::ChipFor(135, 1), .clocks = {.engine = 150}});
    StreamDescriptor part = Picture(720, 576, deint::kFiveFields);
    part.isDecoded = true;  // by the GPU, so it may be a picture of the stream that ends
    computer.manager.RegisterDecodeStream(computer.device, kFilm, 1);
    computer.manager.NoteDecodedPicture(computer.device, 1);
    // Shows the part while the stream exists, and again after its end.
    for (const bool hasEnded : {false, true}) {
        if (hasEnded) computer.manager.UnregisterDecodeStream(computer.device, 1);
        computer.manager.SetStreamInfoDX9(computer.device, part);
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kAdaptive);
    }
}

TEST(VideoQualityManager, AcceptsAllDecodeStreamsIfASettingBypassesTheChecks) {
    Computer computer({.chip = sim::kChip141, .settings = {{"Devazizev", "1"}}});  // bypasses the checks
    // Without the setting, the second registration would fail, as the handle 7 is in use.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 7), Status::Ok);
    EXPECT_EQ(computer.manager.ResizeDecodeStream(computer.device, 64, 64, 7), Status::Ok);
    computer.manager.UnregisterDecodeStream(computer.device, 7);
}

TEST(VideoQualityManager, CapabilityProvidersOverrideTheFeaturesThatRun) {
    Computer computer({.chip = sim::kChip141});
    computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    // Returns the provider's answer for a feature that the library would run in the mode `value`.
    const auto ask = [&](uint32_t id, uint32_t value) {
        return computer.manager.AskProvider(id, value, /*offered=*/false);
    };
    // Numbers that providers have for features. `kOtherFilters` is for filters of other makers, which have a
    // number, but no modes.
    static constexpr uint32_t kDeinterlacing = 1, kNoiseReduction = 2, kOtherFilters = 26, kNoFeature = 32;
    // All modes that a feature has, as bits. Answers are limited to these.
    constexpr uint32_t kAllMethods =
        deint::kBob | deint::kAdaptivePast | deint::kAdaptive | deint::kEdgeAdaptive | deint::kFiveFields;
    constexpr uint32_t kAllStreamClasses = 0x01FFFFFF, kAllSharpening = 0xF;
    EXPECT_EQ(ask(kNoiseReduction, ~0u), ~0u) << "no provider is registered";

    // A provider that allows all modes of each feature.
    std::array<uint32_t, 3> asked{};  // the feature, its modes, and 1 if the library asks what is supported
    provider.Register({.type = ProviderType::Callback,
                       .context = &asked,
                       .callback = [](void* context, uint32_t id, uint32_t value, uint8_t, uint8_t support) {
                           *static_cast<std::array<uint32_t, 3>*>(context) = {id, value, support};
                           return ~0u;
                       }});
    EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), kAllMethods);
    EXPECT_EQ(asked, (std::array{kDeinterlacing, deint::kEdgeAdaptive, 0u}));
    EXPECT_EQ(computer.manager.QuerySupported(Decode1stStream), kAllStreamClasses);
    EXPECT_EQ(asked[2], 1u);
    EXPECT_EQ(computer.manager.QueryDetail(), kAllSharpening);
    EXPECT_EQ(ask(kOtherFilters, 1), 0u) << "a feature without modes";
    EXPECT_EQ(ask(kNoFeature, 5), ~0u) << "answers for unknown features aren't limited";

    // A provider with a table gets the modes that run, and may change them.
    provider.Register({.type = ProviderType::Table, .tableCallback = [](void*, FeatureTableNotice* notice) {
                           constexpr uint32_t kFeatures = 31;
                           ASSERT_EQ(notice->count, kFeatures);
                           EXPECT_EQ(notice->device, 1u);
                           EXPECT_EQ(notice->table[0].featureId, kDeinterlacing);
                           EXPECT_EQ(notice->table[0].value, deint::kEdgeAdaptive);
                           notice->table[0].value = deint::kAdaptive;
                       }});
    computer.manager.ReportModesToProvider(/*device=*/1, /*processor=*/2);
    EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kAdaptive);
    EXPECT_EQ(computer.manager.QueryAvailable(Scaling), 1u)
        << "the table changes what runs, not what is available";
    provider.Register({});
    EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kEdgeAdaptive);
}

/// Sharpening after upscaling (super resolution) replaces plain sharpening. The provider's answer for the
/// latter counts for both.
TEST(VideoQualityManager, CapabilityProvidersOverrideSharpeningAfterUpscaling) {
    Computer computer({.chip = sim::ChipFor(130, 20), .settings = {{"CmMode_SuperRes", "1"}}});
    // Modes of sharpening: by kernels before scaling, and after it.
    static constexpr uint32_t kByKernels = 2, kAfterScaling = 8;
    computer.manager.SetStreamInfoDX9(computer.device, Picture(720, 576));
    EXPECT_EQ(computer.manager.QueryDetail(), kAfterScaling);
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    provider.Register({.type = ProviderType::Callback,
                       .callback = [](void*, uint32_t id, uint32_t value, uint8_t, uint8_t) {
                           constexpr uint32_t kSharpening = 4;  // number of the feature
                           return id == kSharpening ? kByKernels : value;
                       }});
    EXPECT_EQ(FeatureSettings(computer.device).DetailModes(), kByKernels);
    provider.Register({});
}

/// Another thread may ask while a blit fills the provider's table. The thread sanitizer finds faults here.
TEST(VideoQualityManager, QueriesRunWhileAProviderFillsItsTable) {
    Computer computer({.chip = sim::kChip141});
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    enum State : int { kUnfilled, kFilled, kAsked };
    std::atomic<int> state = kUnfilled;
    provider.Register({.type = ProviderType::Table,
                       .context = &state,
                       .tableCallback = [](void* context, FeatureTableNotice*) {
                           auto& now = *static_cast<std::atomic<int>*>(context);
                           now.store(kFilled,
                                     std::memory_order_relaxed);  // doesn't order the threads' other accesses
                           while (now.load(std::memory_order_relaxed) != kAsked) std::this_thread::yield();
                       }});
    // The query comes while the blit waits in the provider's callback.
    std::thread blit([&] { computer.manager.ReportModesToProvider(/*device=*/1, /*processor=*/2); });
    while (state.load(std::memory_order_relaxed) != kFilled) std::this_thread::yield();
    EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), 0u);
    state.store(kAsked, std::memory_order_relaxed);
    blit.join();
    provider.Register({});
}

/// The provider's memory may be freed as soon as it has unregistered.
TEST(VideoQualityManager, NeverCallsAProviderAfterItUnregistered) {
    Computer computer({.chip = sim::kChip141});
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    enum State : int { kUnasked, kAsked, kDone };
    std::atomic<int> state = kUnasked;
    provider.Register({.type = ProviderType::Callback,
                       .context = &state,
                       .callback = [](void* context, uint32_t, uint32_t value, uint8_t, uint8_t) {
                           auto& now = *static_cast<std::atomic<int>*>(context);
                           now = kAsked;
                           now.notify_all();
                           std::this_thread::sleep_for(platform::ms(20));
                           now = kDone;
                           return value;
                       }});
    // While the provider answers, another one replaces it. That must wait for the answer.
    std::jthread asking([&] { computer.manager.QueryCurrent(Deinterlace); });
    state.wait(kUnasked);
    provider.Register(
        {.type = ProviderType::Callback, .callback = [](void*, uint32_t, uint32_t value, uint8_t, uint8_t) {
             ProcessState::Get()->capabilityProvider.Register({});
             return value;
         }});
    EXPECT_EQ(state, kDone);
    computer.manager.QueryCurrent(Deinterlace);
    EXPECT_FALSE(provider.IsActive()) << "a provider may unregister itself";
}

/// The power levels of the decode engine that the driver currently holds.
class HeldLevels {
public:
    explicit HeldLevels(sim::FaultPlan& driver) {
        constexpr uint32_t kSetLevel = 0x01001603;  // the message that requests or releases a level
        driver.Reply(kSetLevel, [this](std::span<const std::byte> input, std::span<std::byte>) {
            const std::scoped_lock lock(lock_);
            // The message: whether a level is requested or released, and which one.
            constexpr size_t kIsRequest = 0, kLevel = 4;  // offsets
            const bool isNew = At<uint32_t>(input, kIsRequest) != 0;
            if (At<uint32_t>(input, kLevel) <= kLow) return 0u;
            high_ += isNew ? 1 : -1;
            return 0u;
        });
    }
    /// Number of requests for a high level that weren't released yet.
    int HighOnes() {
        const std::scoped_lock lock(lock_);
        return high_;
    }

private:
    static constexpr uint32_t kLow = 0x10001;  // the driver's number of the level `Low`; higher ones follow

    std::mutex lock_;
    int high_ = 0;
};

/// A power-saving computer, whose driver accepts power levels instead of clocks. The second setting has the
/// library send its requests at once, not from a worker thread.
sim::HostDescription ThriftyComputer(const char* strategy) {
    constexpr uint32_t kQueryPower = 0x00C00001;  // asks which requests the driver accepts
    sim::HostDescription description{
        .chip = sim::ChipFor(130, 20),
        .settings = {{"CmStrategyDecision", strategy}, {"EnableWimPowerQueue", "0"}}};
    description.faults.Reply(kQueryPower,
                             [](std::span<const std::byte>, std::span<std::byte>) { return 1u; });
    return description;
}

/// Whatever the driver refuses once, features, control panel and clocks are right again with the next video.
TEST(VideoQualityManager, RecoversWithTheNextVideoAfterEachFailedDriverCall) {
    sim::HostDescription description = ThriftyComputer(kByCaller);
    HeldLevels levels(description.faults);
    Computer computer(description);
    // Plays a video from its beginning to its end, and returns all that users and applications notice:
    // clocks, features and rows of the control panel. If `isRestless`, the host sends events meanwhile.
    const auto play = [&](bool isRestless) {
        computer.SentClocks();
        const bool isOpen = computer.manager.OpenDevice(computer.device, /*aboveSd=*/true) == Status::Ok;
        if (isOpen && computer.manager.RegisterDecodeStream(computer.device, kFilm, 1) == Status::Ok)
            computer.manager.NoteDecodedPicture(computer.device, 1);
        if (isRestless) {
            computer.SetDisplays(2);
            computer.Post(HostEvent::VideoSettings, {});
            computer.Post(HostEvent::Power, {});
            computer.SetDisplays(1);
        }
        computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
        std::vector<uint32_t> state{static_cast<uint32_t>(levels.HighOnes())};
        for (size_t i = 0; i < kVqFeatureCount; ++i) {
            const auto feature = static_cast<VqFeature>(i);
            state.insert(state.end(),
                         {computer.manager.QuerySupported(feature), computer.manager.QueryAvailable(feature),
                          computer.manager.QueryCurrent(feature)});
        }
        for (const char* row : {"Preset", "Sharpness", "Color", "QuorlVideo"})
            state.push_back(computer.bed.driver.FindFeature(row).value_or(FeatureEntry{}).flags);
        computer.manager.UnregisterDecodeStream(computer.device, 1);
        if (isOpen) computer.manager.CloseDevice(computer.device);
        computer.clock.Advance(seconds(10));
        EXPECT_EQ(levels.HighOnes(), 0) << "a clock stays high without a video";
        return state;
    };
    // In each round, another message to the driver fails. The next video must be as usual.
    play(/*isRestless=*/true);
    const std::vector<uint32_t> usual = play(/*isRestless=*/false);
    for (int number = 0;; ++number) {
        SCOPED_TRACE(number);
        computer.bed.faults.Fail(sim::Callback::Escape, /*times=*/1, /*after=*/number);
        play(/*isRestless=*/true);
        if (computer.bed.faults.TakeFailure(sim::Callback::Escape)) break;  // there are no more messages
        ASSERT_EQ(play(/*isRestless=*/false), usual);
    }
}

/// One of two videos ends, and its device is closed before the clocks may be lowered.
TEST(VideoQualityManager, LowersTheDecodeClockAfterOneOfTwoVideosEnds) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        sim::HostDescription description = ThriftyComputer(strategy);
        HeldLevels levels(description.faults);
        Computer computer(description);
        computer.SavePower();  // otherwise, a single video would need the high level, too
        sim::Dx9Device& other = computer.bed.OpenDx9();
        const auto settle = [&] { computer.adapter.Pool()->WaitIdle(WorkerKind::CapabilityRequests); };
        // Both devices decode a video, and then the second one is closed.
        for (GpuDevice* const device : {&computer.device, other.Library()}) {
            const uint32_t handle = device->SerialNumber() + 1;  // of the device's stream
            computer.manager.OpenDevice(*device, /*aboveSd=*/true);
            computer.manager.RegisterDecodeStream(*device, kFilm, handle);
            settle();
            computer.manager.NoteDecodedPicture(*device, handle);
            settle();
        }
        computer.manager.UnregisterDecodeStream(*other.Library(), other.Library()->SerialNumber() + 1);
        computer.manager.CloseDevice(*other.Library());
        computer.bed.CloseDx9(other);
        settle();
        EXPECT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), DecodePowerLevel::High);
        // The level drops 30 seconds after the last time that both videos played, here after twice 16.
        for (int i = 0; i < 2; ++i) {
            computer.clock.Advance(seconds(16));
            computer.manager.NoteDecodedPicture(computer.device, computer.device.SerialNumber() + 1);
        }
        EXPECT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), DecodePowerLevel::Middle);
        computer.manager.CloseDevice(computer.device);
    }
}

/// A large and a small video play on one device. The clocks must suffice for both, and later for the
/// remaining one.
TEST(VideoQualityManager, RequestsConstantClocksWhileTwoVideosAlternate) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip125, sim::ChipFor(130, 60), sim::kChip130,
                                  sim::ChipFor(135, 1), sim::kChip135, sim::kChip141, sim::kChip142}) {
        SCOPED_TRACE(NameOf(chip));
        Computer computer({.chip = chip});
        computer.manager.AddVideoProcessor();
        const auto show = [&](uint32_t processor, uint32_t width, uint32_t height) {
            computer.clock.Advance(std::chrono::milliseconds(20));
            StreamDescriptor film = Picture(width, height);
            film.processor = processor;
            computer.manager.SetStreamInfoDX9(computer.device, film);
            return computer.SentClocks();
        };
        // Shows a picture of each. If the large video's clocks don't suffice for both, there is a second
        // request.
        Clocks both = show(/*processor=*/1, 3840, 2160);
        if (const Clocks more = show(/*processor=*/2, 720, 576); !more.empty()) both = more;
        ASSERT_EQ(both.size(), 1u);
        // While both play, no further request is sent. Once the large one has stopped, lower clocks are
        // requested.
        size_t more = 0;
        for (int i = 0; i < 100; ++i) more += show(1, 3840, 2160).size() + show(2, 720, 576).size();
        EXPECT_EQ(more, 0u);
        Clocks remaining;  // requested after some pictures of the small video alone
        for (int i = 0; i < 200 && remaining.empty(); ++i) remaining = show(2, 720, 576);
        ASSERT_EQ(remaining.size(), 1u);
        for (const size_t clock : {Computer::kEngineClock, Computer::kMemoryClock})
            EXPECT_LE(remaining[0][clock], both[0][clock]);
    }
}

/// Clocks stay high exactly as long as a video plays.
TEST(VideoQualityManager, ReleasesHighClocksAfterARefusedRequest) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        SCOPED_TRACE(strategy);
        constexpr uint32_t kSetLevel = 0x01001603;  // the message that requests or releases a power level
        sim::HostDescription description = ThriftyComputer(strategy);
        HeldLevels levels(description.faults);
        Computer computer(description);
        const auto open = [&] {
            return computer.manager.OpenDevice(computer.device, /*aboveSd=*/true) == Status::Ok;
        };
        computer.bed.faults.FailEscape(kSetLevel);
        // The driver refuses the first request, and the second `open` repeats it. The first `open` only fails
        // without a worker. All videos share one high level, which is released with the last of them.
        const int films = open() + open();  // number of successful calls
        EXPECT_EQ(levels.HighOnes(), 1);
        for (int left = films; left > 0; --left) {
            EXPECT_EQ(levels.HighOnes(), 1) << left;
            computer.manager.CloseDevice(computer.device);
        }
        EXPECT_EQ(levels.HighOnes(), 0);

        // If an allocation fails while a device opens, no level stays requested after the device has closed.
        bool hasFailed = true;
        for (size_t nth = 1; hasFailed; ++nth) {
            bool isOpen = false;
            {
                const FailingHeap heap(nth);
                isOpen = open();
                hasFailed = heap.HasFailed();
            }
            if (isOpen) computer.manager.CloseDevice(computer.device);
            ASSERT_EQ(levels.HighOnes(), 0) << nth;
        }
    }
}

/// A worker can't tell the decoder that the driver has refused its clocks. They are requested again with the
/// next pictures.
TEST(VideoQualityManager, RepeatsRefusedClockRequestsWithTheNextPicture) {
    constexpr uint32_t kSetLevel = 0x01001603;  // the message that requests or releases a power level
    // Videos with a picture for each eye need the highest level.
    constexpr DecodeStreamInfo kStereoFilm{.width = 1920, .height = 1080, .codec = CodecFlag::H264Stereo};
    Computer computer(ThriftyComputer(kByWorker));
    const auto settle = [&] { computer.adapter.Pool()->WaitIdle(WorkerKind::CapabilityRequests); };
    computer.SavePower();
    computer.manager.OpenDevice(computer.device, /*aboveSd=*/true);
    computer.clock.Advance(seconds(31));  // levels drop after 30 seconds without a video
    ASSERT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), DecodePowerLevel::Low);

    computer.bed.faults.FailEscape(kSetLevel);
    EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, kStereoFilm, 1), Status::Ok);
    settle();
    ASSERT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), DecodePowerLevel::Low);
    computer.manager.NoteDecodedPicture(computer.device, 1);
    settle();
    EXPECT_EQ(computer.adapter.PowerQueue().GetCurrentLevel(), DecodePowerLevel::Highest);
    computer.manager.UnregisterDecodeStream(computer.device, 1);
    computer.manager.CloseDevice(computer.device);
}

/// A video can always be closed, also without memory.
TEST(VideoQualityManager, ReleasesClocksWhenAVideoEndsWithoutFreeMemory) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        sim::HostDescription description = ThriftyComputer(strategy);
        HeldLevels levels(description.faults);
        Computer computer(description);
        const auto settle = [&] { computer.adapter.Pool()->WaitIdle(WorkerKind::CapabilityRequests); };
        bool hasFailed = true;
        for (size_t nth = 1; hasFailed; ++nth) {
            SCOPED_TRACE(nth);
            computer.manager.OpenDevice(computer.device, /*aboveSd=*/true);
            EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 1), Status::Ok);
            settle();
            computer.manager.NoteDecodedPicture(computer.device, 1);
            settle();
            EXPECT_EQ(levels.HighOnes(), 1);
            // Does a step in which allocation number `nth` fails. Returns false if the step made fewer.
            const auto endWithout = [&](auto step) {
                const FailingHeap heap(nth);
                step();
                return heap.HasFailed();
            };
            hasFailed = endWithout([&] { computer.manager.UnregisterDecodeStream(computer.device, 1); });
            hasFailed |= endWithout([&] { computer.manager.CloseDevice(computer.device); });
            ASSERT_EQ(levels.HighOnes(), 0);
        }
    }
}

/// Decoders report each picture, and can't handle errors from that.
TEST(VideoQualityManager, DecodedPicturesCauseNoExceptionWithoutFreeMemory) {
    for (const char* const strategy : {kByWorker, kByCaller}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}});
        // The timer that waits for the end of videos is running already.
        ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 2), Status::Ok);
        computer.adapter.Pool()->WaitIdle(WorkerKind::CapabilityRequests);
        computer.manager.NoteDecodedPicture(computer.device, 2);
        // In each round, a later allocation fails while a picture is reported, and while the stream changes
        // its size.
        bool hasFailed = true;
        for (size_t nth = 1; hasFailed; ++nth) {
            ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 1), Status::Ok);
            computer.adapter.Pool()->WaitIdle(WorkerKind::CapabilityRequests);
            {
                const FailingHeap heap(nth);
                EXPECT_NO_THROW(computer.manager.NoteDecodedPicture(computer.device, 1)) << nth;
                hasFailed = heap.HasFailed();
            }
            {
                const FailingHeap heap(nth);
                EXPECT_NO_THROW(computer.manager.ResizeDecodeStream(computer.device, 640, 360, 1)) << nth;
                hasFailed |= heap.HasFailed();
            }
            computer.manager.UnregisterDecodeStream(computer.device, 1);
        }
    }
}

/// A video gets its features as soon as there is enough memory to decide about them.
TEST(VideoQualityManager, DeinterlacesAgainAfterEachFailedAllocation) {
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip146}) {
        Computer computer({.chip = chip, .settings = {{"CmStrategyDecision", kByCaller}}});
        const auto show = [&](const StreamDescriptor& film) {
            computer.manager.SetStreamInfoDX9(computer.device, film);
            return computer.manager.QueryCurrent(Deinterlace);
        };
        const uint32_t wanted = show(Picture(1920, 1080, deint::kFiveFields));
        ASSERT_NE(wanted, 0u);
        bool hasFailed = true;
        for (size_t nth = 1; hasFailed; ++nth) {
            EXPECT_EQ(show(Picture(1280, 720)), 0u) << "progressive";
            {
                const FailingHeap heap(nth);
                show(Picture(1920, 1080, deint::kFiveFields));
                hasFailed = heap.HasFailed();
            }
            EXPECT_EQ(show(Picture(1920, 1080, deint::kFiveFields)), wanted) << nth << " on " << chip.family;
        }
    }
}

/// The change to battery must take effect with the next blit, also if memory ran out during the event.
TEST(VideoQualityManager, DisablesNoiseReductionOnBatteryAfterEachFailedAllocation) {
    constexpr uint32_t kPower = 1;  // the host's event for a change between mains and battery
    Computer computer({.chip = sim::kChip120});
    const auto available = [&] { return computer.manager.QueryAvailable(Denoise); };
    constexpr uint32_t kSavingIsValid = 1;
    constexpr std::byte kSavesPower{2};
    std::array<std::byte, 1024> battery{};    // the event when the computer goes on battery
    constexpr size_t kTold = 4, kSaving = 8;  // offsets
    battery[kTold] = std::byte{kSavingIsValid};
    battery[kSaving] = kSavesPower;
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        computer.Post(kPower, {{kTold, kSavingIsValid}});  // back on mains
        ASSERT_NE(available(), 0u);
        {
            const FailingHeap heap(nth);
            computer.bed.Entries().PostEvent(&computer.device, kPower, battery.data());
            hasFailed = heap.HasFailed();
        }
        computer.adapter.Dispatcher().HandleQueuedEvents(computer.device);  // as each blit does
        ASSERT_EQ(available(), 0u) << nth;
    }
}

/// The engine decides again whenever a graphics layer appears or disappears, with the same result.
TEST(VideoQualityManager, DeinterlacesBt2020VideoAlikeWithAndWithoutSubtitles) {
    Computer computer({.chip = sim::kChip142, .settings = {{"CmStrategyDecision", kByCaller}}});
    Dx11StreamDescriptor film = FilmOfFields(deint::kFiveFields);
    film.streams[0].isBt2020 = true;
    for (const uint32_t streams : {1u, 1u, 2u, 2u, 1u}) {  // 2: with a graphics layer
        film.enabledCount = film.streamTotal = streams;
        film.streams[1].isEnabled = streams == 2;
        computer.manager.SetStreamInfoDX11(computer.device, film);
        EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kFiveFields) << streams;
    }
}

/// A BT.2020 video has few features. That must change neither what is offered nor how the next video is
/// deinterlaced.
TEST(VideoQualityManager, OffersAllFeaturesAfterABt2020Video) {
    Computer computer({.chip = sim::kChip141, .settings = {{"CmStrategyDecision", kByCaller}}});
    // Modes of noise reduction that the user can choose.
    const auto offered = [&] {
        computer.manager.UpdateAvailableModes(computer.device);
        return computer.manager.QueryAvailable(Denoise);
    };
    const uint32_t usual = offered();
    ASSERT_NE(usual, 0u);

    Dx11StreamDescriptor film;
    film.enabledCount = film.streamTotal = 1;
    film.streams[0] = {.isEnabled = true,
                       .source = {0, 0, 1920, 1080},
                       .format = SurfaceFormat::NV12,
                       .isAutomatic = true,
                       .isBt2020 = true};
    computer.manager.SetStreamInfoDX11(computer.device, film);
    EXPECT_EQ(offered(), usual);
    computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
    EXPECT_EQ(computer.manager.QueryCurrent(Deinterlace), deint::kEdgeAdaptive);
}

/// Two videos at the same time must not change each other's deinterlacing or automatic settings. `BlitPause`
/// and `HostEventPause` stand for a blit of Direct3D 9 and 11: while one exists, its thread keeps the blit's
/// features.
TEST(VideoQualityManager, KeepsTheFeaturesOfABlitWhileOtherThreadsBlit) {
    Computer computer({.chip = sim::kChip120, .settings = {kDetailedPanel, {"DenoiseAuto_DEF", "1"}}});
    const auto modes = [&] {
        return std::pair{computer.manager.QueryCurrent(Deinterlace),
                         computer.manager.GetHolisticAdaptOptions()};
    };
    const auto show = [&](uint32_t deinterlaceMode, bool isInternetVideo) {
        StreamDescriptor film = Picture(1280, 720, deinterlaceMode);
        film.outputKind = OutputKind::Rgb;
        film.isInternetVideo = isInternetVideo;
        computer.manager.SetStreamInfoDX9(computer.device, film);
        return modes();
    };
    // Deinterlacing, and features that adapt to the video.
    constexpr uint32_t kAdaptiveNoiseReduction = 2;
    constexpr std::pair kFields{deint::kFiveFields, kAdaptiveNoiseReduction}, kInternet{0u, 0u};
    // During a blit of an interlaced video, another thread shows an internet video, which has neither.
    {
        const BlitPause blit(computer.device);
        EXPECT_EQ(show(deint::kFiveFields, /*isInternetVideo=*/false), kFields);
        std::thread([&] {
            const BlitPause other(computer.device);
            EXPECT_EQ(show(/*deinterlaceMode=*/0, /*isInternetVideo=*/true), kInternet);
        }).join();
        EXPECT_EQ(modes(), kFields);
        computer.manager.AddVideoProcessor();
        EXPECT_EQ(modes(), kFields) << "the blit's own features stay until it ends";
    }
    EXPECT_EQ(modes(), kInternet);
    // The reverse: this blit begins after the internet video, and keeps the features of that.
    {
        const HostEventPause blit(computer.device);
        std::thread([&] { EXPECT_EQ(show(deint::kFiveFields, /*isInternetVideo=*/false), kFields); }).join();
        EXPECT_EQ(modes(), kInternet) << "a blit keeps the features with which it has begun";
    }
    EXPECT_EQ(modes(), kFields);
}

/// Decoders, blits, events and power changes on several devices, some of which are opened and closed.
TEST(VideoQualityManager, ReleasesAllClocksAfterParallelUseOfSeveralDevices) {
    for (const auto& [chip, strategy] : {std::pair{sim::kChip141, kByWorker},
                                         {sim::kChip141, kByCaller},
                                         {sim::ChipFor(130, 20), kByWorker},
                                         {sim::ChipFor(130, 20), kByCaller}}) {
        sim::HostDescription description{
            .chip = chip, .settings = {{"CmStrategyDecision", strategy}, {"EnableWimPowerQueue", "0"}}};
        // These drivers accept power levels instead of clocks. The library sends its requests at once, not
        // from a worker thread (`EnableWimPowerQueue`).
        constexpr uint32_t kQueryPower = 0x00C00001;  // asks which requests the driver accepts
        description.faults.Reply(kQueryPower,
                                 [](std::span<const std::byte>, std::span<std::byte>) { return 1u; });
        HeldLevels levels(description.faults);
        Computer computer(description);
        computer.bed.journal.recording = false;
        // Three threads decode and show videos on devices of their own. Some don't end their streams, which
        // ends with the device.
        std::atomic<bool> isOver = false;
        std::vector<std::jthread> threads;
        for (uint32_t i = 0; i < 3; ++i) {
            GpuDevice& device = *computer.bed.OpenDx9().Library();
            threads.emplace_back([&, i] {
                for (uint32_t n = 1; !isOver; ++n) {
                    const uint32_t handle = n * 4 + i;  // of the stream; different on each thread
                    computer.manager.OpenDevice(device, /*aboveSd=*/n % 2 == 0);
                    computer.manager.RegisterDecodeStream(device, kFilm, handle);
                    computer.manager.NoteDecodedPicture(device, handle);
                    computer.manager.PauseQueue();            // as each blit does while it is prepared
                    const uint32_t width = 64 + n % 5 * 400;  // five sizes in turn
                    computer.manager.SetStreamInfoDX9(device, Picture(width, 1080, deint::kFiveFields));
                    computer.manager.ResumeQueue();
                    computer.manager.SendQueuedPowerRequests(device);
                    if (n % 3 != 0) computer.manager.UnregisterDecodeStream(device, handle);
                    computer.manager.CloseDevice(device);
                }
            });
        }
        threads.emplace_back([&] {
            std::array<std::byte, 1024> data{};
            for (uint32_t n = 0; !isOver; ++n) {
                // The user switches power saving on and off.
                constexpr uint32_t kSavingIsValid = 1, kSavesPower = 2;
                constexpr size_t kTold = 4, kSaving = 8;  // offsets
                Put(data, kTold, kSavingIsValid);
                Put(data, kSaving, n / 16 % 2 * kSavesPower);
                for (const uint32_t event :
                     {HostEvent::Power, HostEvent::VideoSettings, HostEvent::Protection})
                    computer.bed.Entries().PostEvent(&computer.device, event, data.data());
                // Real hosts don't send events faster than the library can process them.
                computer.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &computer.device);
            }
        });
        // Meanwhile, this thread opens and closes devices, and time passes.
        for (int i = 0; i < 10; ++i) {
            computer.bed.CloseDx9(computer.bed.OpenDx9());
            computer.clock.Advance(seconds(7));
        }
        isOver = true;
        threads.clear();
        computer.clock.Advance(seconds(60));
        computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
        EXPECT_EQ(levels.HighOnes(), 0) << "a clock stays high without a video";
    }
}

/// Streams end, and their devices are closed, at the moment when they would become idle. Neither thread may
/// crash, or wait for the other forever.
TEST(VideoQualityManager, StreamsCanEndAtTheMomentTheyBecomeIdle) {
    for (const sim::Chip& chip : {sim::kChip141, sim::ChipFor(130, 20)}) {
        Computer computer({.chip = chip});
        computer.bed.journal.recording = false;
        // Two streams begin. 30 seconds after their last picture they become idle, while another thread ends
        // one or both, and closes the device.
        for (uint32_t round = 1; round < 60; ++round) {
            sim::Dx9Device& host = computer.bed.OpenDx9();
            GpuDevice& device = *host.Library();
            for (const uint32_t handle : {2 * round, 2 * round + 1}) {
                ASSERT_EQ(computer.manager.RegisterDecodeStream(device, kFilm, handle), Status::Ok);
                computer.manager.NoteDecodedPicture(device, handle);
            }
            std::jthread ending([&] {
                computer.manager.UnregisterDecodeStream(device, 2 * round);
                if (round % 2 == 0) computer.manager.UnregisterDecodeStream(device, 2 * round + 1);
                computer.bed.CloseDx9(host);
            });
            computer.clock.Advance(seconds(30));
        }
    }
}

}  // namespace
}  // namespace mmd::quality_manager_test
