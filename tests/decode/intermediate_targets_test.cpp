#include "decode/intermediate_targets.h"

#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

#include "decode/decode_submitter.h"
#include "decode/submission_bed.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/video_engine.h"

namespace mmd::intermediate_targets_test {
namespace {

// Applications can read decoded pictures with the CPU. As decode targets are in memory that the CPU can't
// read well, the library copies them to other surfaces, and gives the application the copy when it locks the
// target.

/// Where the copies are: in a pool of surfaces that all targets share (`Shared`), or in a surface for each
/// target, which is released once the application has read it (`PerUse`) or kept for later pictures (`Kept`).
using Mode = DecodeConfig::IntermediateMode;

/// How copies get the size that the application requests: scaled without or with a filter.
constexpr uint32_t kUnfiltered = 1, kWithFilter = 2;

/// Replaces the engine: fills the target with the first byte of the message.
struct FillingEngine : sim::VideoEngine {
    void Run(sim::Work& work) override {
        std::byte number{};
        for (const sim::EngineBuffer& buffer : ReadDecodeJob(work)) {
            const std::span<std::byte> bytes = work.ResolveRest(buffer.address);
            if (buffer.use == sim::EngineBuffer::Message) number = bytes[0];
            if (buffer.use == sim::EngineBuffer::Target) std::ranges::fill(bytes, number);
        }
    }
};

/// An application that reads decoded pictures with the CPU. All bytes of a picture are its number. It has to
/// ask for copies first, by `ConfigureIntermediateSurfaces`: an empty request is for copies like the targets.
struct Application : SubmissionBed {
    explicit Application(const DecodeConfig& settings = {}, const sim::Chip& chip = sim::kChip130)
        : SubmissionBed({.chip = chip}, settings), submitter(environment) {
        bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<FillingEngine>());
        uint32_t handle = 0;
        EXPECT_EQ(submitter.Init(handle), Status::Ok);
        AddBytes(DecodeBuffer::Message);
    }
    ~Application() { submitter.Release(); }

    VideoSurface& MakeTarget(uint32_t width = kWidth, uint32_t height = kHeight) {
        EXPECT_EQ(CreateSurface(device, targets.emplace_back(), width, height, SurfaceFormat::NV12,
                                PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        return *targets.back();
    }
    Status Decode(VideoSurface& target, uint32_t number) {
        Fill(DecodeBuffer::Message, {{std::byte(number)}});
        submission[DecodeBuffer::Target] = &target;
        return submitter.Submit(submission, /*isPicture=*/true);
    }

    /// Locks the target, and returns the number that the CPU reads at the end of the last row; 0 if the lock
    /// fails.
    uint32_t Read(VideoSurface& target, uint32_t width = kWidth, uint32_t height = kHeight) {
        HostLockArguments lock;
        if (bed.Entries().LockSurface(&device, target.GetTicket(), &lock) != 0) return 0;
        return static_cast<const uint8_t*>(lock.data)[(height - 1) * lock.pitch + width - 1];
    }
    void Unlock(VideoSurface& target) {
        const HostLockArguments unlock;
        bed.Entries().UnlockSurface(&device, target.GetTicket(), &unlock);
    }
    /// As `Read`, but also unlocks the target.
    uint32_t ReadOnce(VideoSurface& target, uint32_t width = kWidth, uint32_t height = kHeight) {
        const uint32_t number = Read(target, width, height);
        Unlock(target);
        return number;
    }

    DecodeSubmitter submitter;
    std::vector<OwnedSurface> targets;
    uint32_t pitch = 0;  ///< of the copies, in bytes
};

TEST(CpuCopiesOfDecodedPictures, MatchTheDecodedPicture) {
    for (const Mode mode : {Mode::Shared, Mode::PerUse, Mode::Kept}) {
        for (const bool atOnce : {false, true}) {
            SCOPED_TRACE(testing::Message() << "mode " << static_cast<uint32_t>(mode) << ", copied "
                                            << (atOnce ? "at once" : "when locked"));
            Application application(
                {.intermediateMode = mode, .intermediateSurfaces = 2, .copiesAtOnce = atOnce});
            ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
            for (int i = 0; i < 5; ++i) application.MakeTarget();  // more than the pool has surfaces
            // Three rounds through five targets. The pictures' numbers are 10 to 14, 20 to 24, and 30 to 34.
            for (uint32_t round = 10; round < 40; round += 10) {
                for (uint32_t i = 0; i < 5; ++i) {
                    if (i == 4)
                        application.bed.gpu.Hold();  // the last picture isn't decoded before it is read
                    ASSERT_EQ(application.Decode(*application.targets[i], round + i), Status::Ok);
                }
                for (uint32_t i = 0; i < 5; ++i) {
                    EXPECT_EQ(application.ReadOnce(*application.targets[i]), round + i);
                    EXPECT_EQ(application.ReadOnce(*application.targets[i]), round + i) << "read again";
                }
                application.bed.gpu.Release();
            }
        }
    }
}

/// The threads compete for two surfaces, as there are fewer copies than pictures.
TEST(CpuCopiesOfDecodedPictures, AreCorrectWhenSeveralThreadsReadThem) {
    constexpr uint32_t kRounds = 40, kTargets = 6, kReaders = 3;
    Application application(
        {.intermediateMode = Mode::Shared, .intermediateSurfaces = 2, .copiesAtOnce = false});
    ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
    for (uint32_t i = 0; i < kTargets; ++i) application.MakeTarget();
    std::atomic<uint32_t> wrong = 0;
    for (uint32_t round = 0; round < kRounds; ++round) {
        // The numbers of the pictures differ from those that the targets had in the last round.
        const uint32_t first = 1 + round * 3;
        for (uint32_t i = 0; i < kTargets; ++i)
            ASSERT_EQ(application.Decode(*application.targets[i], first + i), Status::Ok);
        std::vector<std::jthread> readers;
        for (uint32_t reader = 0; reader < kReaders; ++reader)
            readers.emplace_back([&, reader] {
                for (uint32_t i = reader; i < kTargets; i += kReaders)
                    wrong += application.ReadOnce(*application.targets[i]) != first + i;
            });
    }
    EXPECT_EQ(wrong, 0u);
}

TEST(CpuCopiesOfDecodedPictures, AreScaledToTheRequestedSize) {
    struct Case {
        uint32_t width, height;  ///< of the target
        uint32_t shownHeight;    ///< without the rows that pad the picture to whole macroblocks
    };
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        for (const Mode mode : {Mode::Shared, Mode::Kept}) {
            Application application({.intermediateMode = mode, .copiesAtOnce = false}, chip);
            const Submitter::IntermediateRequest request{
                .scalingMode = kWithFilter, .width = 960, .height = 540};
            ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces(request, application.pitch),
                      Status::Ok);
            EXPECT_GE(application.pitch, 960u) << "the copy's width";
            for (const auto& [width, height, shownHeight] :
                 {Case{1920, 1088, 1080}, {480, 368, 360}, {960, 540, 540}}) {
                VideoSurface& target = application.MakeTarget(width, height);
                ASSERT_EQ(application.Decode(target, 7), Status::Ok);
                // A filter may read some of the padding, but it must not brighten the copy much: the picture
                // has the value 7, and the padding 200. If a quarter of a sample came from the padding, the
                // copy would have 55.
                for (uint32_t y = shownHeight; y < height; ++y)
                    std::ranges::fill(application.SurfaceBed::Look(target).Row(0, y), std::byte{200});
                EXPECT_LT(application.ReadOnce(target, 960, 540), 60u) << height << " on " << chip.family;
            }
        }
    }
}

/// Most videos have left-sited chroma, and applications expect the same siting in a copy.
TEST(CpuCopiesOfDecodedPictures, KeepTheChromaSitingWhenDownscaled) {
    constexpr uint32_t kSide = 80,
                       kStep = 6;  // a square picture, whose chroma increases by 6 from sample to sample
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const uint32_t scalingMode : {kUnfiltered, kWithFilter}) {
            Application application({.intermediateMode = Mode::Kept, .copiesAtOnce = false}, chip);
            const Submitter::IntermediateRequest request{
                .scalingMode = scalingMode, .width = kSide / 2, .height = kSide / 2};
            ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces(request, application.pitch),
                      Status::Ok);
            VideoSurface& target = application.MakeTarget(kSide, kSide);
            ASSERT_EQ(application.Decode(target, 7), Status::Ok);
            for (uint32_t y = 0; y < kSide / 2; ++y)
                for (uint32_t x = 0; x < kSide; ++x)
                    application.SurfaceBed::Look(target).Row(1, y)[x] = std::byte(x / 2 * kStep);
            HostLockArguments lock;
            ASSERT_EQ(application.bed.Entries().LockSurface(&application.device, target.GetTicket(), &lock),
                      0u);
            const auto* const chroma = static_cast<const uint8_t*>(lock.data) + kSide / 2 * lock.pitch;
            // Sample x of the copy covers the samples 2x and 2x + 1. Left-sited samples lie a quarter of a
            // sample after 2x, centred ones would lie half a sample after it, where Cb is 1.5 higher. Compare
            // Cb of some columns in row 10:
            for (int x = 4; x < 16; ++x)
                EXPECT_NEAR(chroma[10 * lock.pitch + 2 * x], kStep * (2 * x + 0.25), 1.5) << chip.family;
            application.Unlock(target);
        }
}

/// Applications may also ask for other formats than NV12.
TEST(CpuCopiesOfDecodedPictures, HaveTheRequestedSurfaceFormat) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        for (const Mode mode : {Mode::Shared, Mode::PerUse, Mode::Kept}) {
            for (const SurfaceFormat format : {SurfaceFormat::YV12, SurfaceFormat::YUY2}) {
                for (const uint32_t width : {Application::kWidth, Application::kWidth / 2}) {
                    SCOPED_TRACE(testing::Message() << chip.family << ", mode " << static_cast<uint32_t>(mode)
                                                    << ", " << GetSurfaceFormatName(format) << ' ' << width);
                    Application application({.intermediateMode = mode}, chip);
                    const Submitter::IntermediateRequest request{.format = format,
                                                                 .scalingMode = kWithFilter,
                                                                 .width = width,
                                                                 .height = Application::kHeight};
                    const Status status =
                        application.submitter.ConfigureIntermediateSurfaces(request, application.pitch);
                    // Newer GPUs have no shader that writes YV12.
                    const bool isPossible = chip.family == 130 || format == SurfaceFormat::YUY2;
                    ASSERT_EQ(status, isPossible ? Status::Ok : Status::Failed);
                    if (!isPossible) continue;
                    VideoSurface& target = application.MakeTarget();
                    ASSERT_EQ(application.Decode(target, 7), Status::Ok);
                    const uint32_t rowBytes = format == SurfaceFormat::YUY2 ? 2 * width : width;
                    EXPECT_EQ(application.ReadOnce(target, rowBytes), 7u);
                }
            }
        }
    }
}

/// The application may keep a copy locked for any time, and reads from its memory.
TEST(CpuCopiesOfDecodedPictures, StayUnchangedWhileTheApplicationHasThemLocked) {
    for (const Mode mode : {Mode::Shared, Mode::PerUse, Mode::Kept}) {
        SCOPED_TRACE(static_cast<uint32_t>(mode));
        Application application({.intermediateMode = mode, .intermediateSurfaces = 1});
        ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
        VideoSurface &first = application.MakeTarget(), &second = application.MakeTarget();
        HostLockArguments lock;
        const auto readLocked = [&] { return *static_cast<const volatile uint8_t*>(lock.data); };
        ASSERT_EQ(application.Decode(first, 1), Status::Ok);
        ASSERT_EQ(application.bed.Entries().LockSurface(&application.device, first.GetTicket(), &lock), 0u);

        // Neither other pictures nor the release of all copies may change what the application reads. A
        // picture is refused while its target is locked.
        EXPECT_EQ(application.Decode(first, 2), Status::Failed) << "the target is locked";
        ASSERT_EQ(application.Decode(second, 3), Status::Ok) << "the pool's only surface is locked";
        EXPECT_EQ(readLocked(), 1u);
        EXPECT_EQ(application.ReadOnce(second), 3u);
        application.submitter.ReleaseIntermediateSurfaces();
        EXPECT_EQ(application.Decode(first, 2), Status::Failed);
        EXPECT_EQ(readLocked(), 1u);
        application.Unlock(first);
        EXPECT_EQ(application.Decode(first, 4), Status::Ok);
    }
}

TEST(CpuCopiesOfDecodedPictures, StayIntactWhenLaterCopiesHaveAnotherSize) {
    Application application({.intermediateMode = Mode::Shared});
    ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
    // One picture is decoded before the size changes, one is locked meanwhile, and one is decoded after it.
    VideoSurface& before = application.MakeTarget();
    ASSERT_EQ(application.Decode(before, 1), Status::Ok);
    VideoSurface& locked = application.MakeTarget();
    ASSERT_EQ(application.Decode(locked, 3), Status::Ok);
    HostLockArguments lock;
    ASSERT_EQ(application.bed.Entries().LockSurface(&application.device, locked.GetTicket(), &lock), 0u);
    ASSERT_EQ(application.submitter.ResizeIntermediateSurfaces(640, 480), Status::Ok);
    EXPECT_EQ(*static_cast<const uint8_t*>(lock.data), 3u);
    application.Unlock(locked);
    VideoSurface& after = application.MakeTarget(640, 480);
    ASSERT_EQ(application.Decode(after, 2), Status::Ok);
    EXPECT_EQ(application.ReadOnce(before), 1u);
    EXPECT_EQ(application.ReadOnce(after, 640, 480), 2u);
    // A change at the end of the last row is only seen in a copy that has the target's size, not the new one.
    application.SurfaceBed::Look(before).Row(0, Application::kHeight - 1).back() = std::byte{4};
    EXPECT_EQ(application.ReadOnce(before), 4u);
}

TEST(CpuCopiesOfDecodedPictures, AreMadeAgainAfterAFailedResize) {
    Application application({.intermediateMode = Mode::Shared});
    ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({.format = SurfaceFormat::YUY2},
                                                                  application.pitch),
              Status::Ok);
    ASSERT_EQ(application.Decode(application.MakeTarget(), 1), Status::Ok);
    VideoSurface& target = application.MakeTarget(640, 480);
    // The new size fails for lack of GPU memory. The next picture must have a copy all the same.
    application.bed.faults.FailAllocation(1);  // the next one
    EXPECT_NE(application.submitter.ResizeIntermediateSurfaces(640, 480), Status::Ok);
    ASSERT_EQ(application.Decode(target, 2), Status::Ok);
    EXPECT_EQ(application.ReadOnce(target, 2 * 640, 480), 2u) << "rows of YUY2 have two bytes for each pixel";
}

/// The engine already has the picture when it is copied. If decoding failed now, the application would send
/// the picture again, and the engine would decode it twice.
TEST(CpuCopiesOfDecodedPictures, DoNotMakeDecodingFailWhenMemoryIsShort) {
    for (const Mode mode : {Mode::PerUse, Mode::Kept}) {
        Application application({.intermediateMode = mode});
        ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
        ASSERT_EQ(application.Decode(application.MakeTarget(), 1), Status::Ok);
        VideoSurface& target = application.MakeTarget();
        application.bed.faults.FailAllocation(1);  // the GPU has no memory for the copy
        EXPECT_EQ(application.Decode(target, 7), Status::Ok);
        EXPECT_EQ(application.ReadOnce(target), 7u);
    }
}

TEST(CpuCopiesOfDecodedPictures, CanBeReleasedBeforeTheirTargets) {
    Application application({.intermediateMode = Mode::Shared});
    ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
    VideoSurface& target = application.MakeTarget();
    ASSERT_EQ(application.Decode(target, 1), Status::Ok);
    application.submitter.ReleaseIntermediateSurfaces();
    EXPECT_EQ(application.ReadOnce(target), 0u) << "the CPU can't lock the target any longer";
    ASSERT_EQ(application.Decode(target, 2), Status::Ok);
    EXPECT_FALSE(target.GetCpuPicture());

    ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
    ASSERT_EQ(application.Decode(target, 3), Status::Ok);
    application.targets.clear();  // the pool must not refer to the deleted target
    VideoSurface& next = application.MakeTarget();
    ASSERT_EQ(application.Decode(next, 4), Status::Ok);
    EXPECT_EQ(application.ReadOnce(next), 4u);
}

/// Decodes, locks, unlocks, replaces targets and switches copies on and off in random order. The GPU does its
/// work late.
TEST(CpuCopiesOfDecodedPictures, MatchTheLastPictureAfterRandomCalls) {
    /// What the test knows of a target.
    struct Held {
        uint32_t number = 0;     ///< of its last picture
        HostLockArguments lock;  ///< `lock.data` is null while the target isn't locked
        bool hasCopy = false;    ///< there is a copy of its last picture, so that a lock must succeed
    };
    std::mt19937 random(18);
    const auto choose = [&](uint32_t count) { return random() % count; };
    for (const Mode mode : {Mode::Shared, Mode::PerUse, Mode::Kept}) {
        SCOPED_TRACE(static_cast<uint32_t>(mode));
        Application application(
            {.intermediateMode = mode, .intermediateSurfaces = 2, .copiesAtOnce = choose(2) == 0});
        const MmdllEntryTable& entries = application.bed.Entries();
        std::array<Held, 4> held{};
        while (application.targets.size() < held.size()) application.MakeTarget();
        bool isActive = false;  // whether the library makes copies
        for (uint32_t step = 1; step < 400; ++step) {
            const size_t index = choose(held.size());
            auto& [number, lock, hasCopy] = held[index];
            OwnedSurface& target = application.targets[index];
            switch (choose(12)) {
                case 0:  // release all copies, and mostly ask for new ones
                    application.submitter.ReleaseIntermediateSurfaces();
                    for (Held& each : held) each.hasCopy = false;
                    isActive = choose(4) != 0 && application.submitter.ConfigureIntermediateSurfaces(
                                                     {}, application.pitch) == Status::Ok;
                    break;
                case 1:  // replace a target
                    held[index] = {};
                    target.reset();
                    ASSERT_EQ(
                        CreateSurface(application.device, target, Application::kWidth, Application::kHeight,
                                      SurfaceFormat::NV12, PictureRequest(/*isProtected=*/false)),
                        Status::Ok);
                    break;
                case 2: application.bed.gpu.Hold(); break;
                case 3: application.bed.gpu.Release(); break;
                case 4:
                case 5:
                case 6:  // unlock a target, or lock it
                    if (lock.data) {
                        application.Unlock(*target);
                        lock = {};
                    } else if (entries.LockSurface(&application.device, target->GetTicket(), &lock) != 0) {
                        EXPECT_FALSE(hasCopy) << step;
                        lock = {};
                    }
                    break;
                default: {                                 // decode a picture
                    const uint32_t next = 1 + step % 255;  // a byte, and never 0
                    const Status status = application.Decode(*target, next);
                    EXPECT_EQ(status, lock.data ? Status::Failed : Status::Ok) << step;
                    if (status != Status::Ok) break;
                    number = next;
                    hasCopy = isActive;
                    break;
                }
            }
            // All locked copies still have the picture that they were locked with.
            for (const Held& each : held) {
                if (each.lock.data) {
                    ASSERT_EQ(*static_cast<const uint8_t*>(each.lock.data), each.number) << step;
                }
            }
        }
        application.bed.gpu.Release();
    }
}

/// Not only decoders write to decode targets.
TEST(CpuCopiesOfDecodedPictures, AreUpdatedAfterTheTargetIsOverwritten) {
    for (const Mode mode : {Mode::Shared, Mode::PerUse, Mode::Kept}) {
        Application application({.intermediateMode = mode});
        ASSERT_EQ(application.submitter.ConfigureIntermediateSurfaces({}, application.pitch), Status::Ok);
        VideoSurface& target = application.MakeTarget();
        ASSERT_EQ(application.Decode(target, 1), Status::Ok);
        target.AnnounceUse(VideoSurface::kWriteUse);
        std::ranges::fill(application.SurfaceBed::Look(target).bytes, std::byte{9});
        EXPECT_EQ(application.ReadOnce(target), 9u);
        ASSERT_EQ(application.Decode(target, 2), Status::Ok);
        EXPECT_EQ(application.ReadOnce(target), 2u);
    }
}

TEST(CpuCopiesOfDecodedPictures, RefuseInvalidSizesAndExternalTargets) {
    Application application;
    const auto configure = [](Application& with, const Submitter::IntermediateRequest& request) {
        return with.submitter.ConfigureIntermediateSurfaces(request, with.pitch);
    };
    EXPECT_EQ(configure(application, {.scalingMode = kUnfiltered, .width = 64}), Status::Failed)
        << "no height";
    EXPECT_EQ(configure(application, {.scalingMode = kUnfiltered, .width = INT32_MAX, .height = 2}),
              Status::Failed)
        << "too wide for any GPU";
    ASSERT_EQ(configure(application, {}), Status::Ok);
    ASSERT_EQ(application.submitter.SetExternalTarget(true), Status::Ok);
    EXPECT_EQ(configure(application, {}), Status::Failed) << "external targets have no copies";

    Application withoutMemory({.intermediateMode = Mode::Shared});
    withoutMemory.bed.faults.FailAllocation(1);  // the next one of GPU memory
    EXPECT_EQ(configure(withoutMemory, {.scalingMode = kUnfiltered, .width = 64, .height = 64}),
              Status::OutOfMemory);
}

}  // namespace
}  // namespace mmd::intermediate_targets_test
