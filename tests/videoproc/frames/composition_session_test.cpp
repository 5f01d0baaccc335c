#include "videoproc/frames/composition_session.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <tuple>

#include "capability/engine/capability_engine.h"
#include "capability/quality_manager.h"
#include "gpu/decode_stream_info.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/process_state.h"
#include "platform/clock.h"
#include "power/decode_power_queue.h"
#include "power/event_dispatcher.h"
#include "services/thread_pool.h"
#include "support/failing_heap.h"
#include "videoproc/compose/frame_bed.h"
#include "videoproc/frames/caps/composition_caps.h"
#include "videoproc/passes/kernel_launch.h"

namespace mmd::composition_session_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum CompositionResult;
using Stream = CompositionStream;

constexpr CompositionRect kAll{0, 0, FrameBed::kWidth, FrameBed::kHeight};

/// A host that composes frames one after the other: `Add` the layers from the lowest to the highest, then
/// `Compose`.
struct SessionBed : FrameBed {
    explicit SessionBed(const sim::Chip& chip = sim::kChip130, uint32_t stereoMode = 0)
        : SessionBed(sim::HostDescription{.chip = chip}, stereoMode) {}
    explicit SessionBed(const sim::HostDescription& host, uint32_t stereoMode = 0) : FrameBed(host) {
        CompositionOpening opening{.flags = CompositionOpening::kDrawsToHostSurfaces};
        if (stereoMode != 0) opening.flags |= CompositionOpening::kStereo;
        opening.stereoMode = stereoMode;
        CompositionOpened opened;
        EXPECT_EQ(session.Open(opening, opened), Ok);
    }

    /// Adds a layer that shows the whole surface at `to`. Callers may change it until the frame is composed.
    Stream& Add(VideoSurface* surface, const CompositionRect& to, uint32_t kind, size_t view = 0) {
        Stream& stream = streams.views[view][streams.count];
        stream = {.kind = kind, .destination = to};
        if (surface) {
            stream.surface = 1;
            stream.source = {0, 0, int32_t(surface->GetWidth()), int32_t(surface->GetHeight())};
        }
        surfaces[streams.count++] = surface;
        return stream;
    }
    CompositionResult SetOutput(const CompositionRect& to = kAll) {
        return session.SetOutput({.flags = CompositionOutput::kFirstView, .target = to}, &target);
    }
    CompositionResult SetStreams(size_t view = 0) {
        const CompositionResult result = session.SetStreams(streams, view, surfaces);
        streams.count = 0;
        return result;
    }
    /// Composes a frame from the streams that were added.
    CompositionResult Compose() {
        EXPECT_EQ(SetOutput(), Ok);
        const CompositionResult result = SetStreams();
        return result == Ok ? session.Blit({}) : result;
    }

    VideoSurface& target = Target();
    CompositionSession session{device};
    CompositionStreams streams;
    std::array<VideoSurface*, CompositionStreams::kMost> surfaces{};
};

TEST(CompositionSession, BlendsLayersOfVideoGraphicsAndColor) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        SessionBed bed(chip);
        // A white video begins 16 columns left of the frame. A red layer lies above it, and also shows the
        // video at a second position.
        const Stream& video = bed.Add(&bed.Video(235), {-16, 8, 32, 40}, Stream::kMainVideo);
        Stream& plane = bed.Add(&bed.Plane(kRed), {8, 8, 16, 16}, Stream::kPlane);
        plane.flags = Stream::kHasParts;
        plane.partCount = 1;
        plane.parts[0] = {/*stream=*/0, {40, 40, 48, 60}};
        // Two blue rectangles, one of them translucent, over the video.
        Stream& blue = bed.Add(nullptr, {56, 0, 64, 8}, Stream::kPlane);
        blue.flags = Stream::kIsColor;
        blue.color = 0xFF0000FF;  // opaque blue
        Stream& faint = bed.Add(nullptr, {20, 8, 28, 16}, Stream::kPlane);
        faint.flags = Stream::kIsColor | Stream::kHasAlpha;
        faint.alpha = 102;
        faint.color = 0xFF;                                            // blue, whose alpha is the stream's
        bed.Add(&bed.Plane(kRed), {100, 0, 110, 10}, Stream::kPlane);  // outside the frame
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_EQ(bed.PixelAt(bed.target, 4, 20), kWhite);
        EXPECT_EQ(bed.PixelAt(bed.target, 12, 12), kRed);
        EXPECT_EQ(bed.PixelAt(bed.target, 44, 44), kWhite) << "the video's second position";
        EXPECT_EQ(bed.PixelAt(bed.target, 60, 4), kBlue);
        EXPECT_EQ(bed.PixelAt(bed.target, 40, 20), kBlack);  // no layer is here
        // Blue of alpha 102 leaves all of the white video's blue, and 255 - 102 of its red.
        EXPECT_NEAR(bed.PixelAt(bed.target, 24, 12)[0], 255, 1);
        EXPECT_NEAR(bed.PixelAt(bed.target, 24, 12)[2], 255 - 102, 1) << "under a colour on " << chip.family;
        // The library writes back which rectangles and which matrix it uses. Of the 48 columns in which the
        // video's 32 are shown, 16 were outside of the frame.
        EXPECT_EQ(video.destination.left, 0);
        EXPECT_EQ(video.source.left, 32 * 16 / 48);
        EXPECT_EQ(video.matrix, 1u);  // BT.601
    }
}

/// An external tool may register a callback that gets the table of features for each frame, and may change
/// them. This one only counts its calls.
TEST(CompositionSession, RegisteringAMonitoringToolDoesNotTurnOffScaling) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        SessionBed bed(chip);
        const QualityManager& manager = bed.device.Adapter().Quality();
        const auto compose = [&] {
            bed.Add(&bed.Video(99), kAll, Stream::kMainVideo);
            EXPECT_EQ(bed.Compose(), Ok);
            return manager.QueryCurrent(VqFeature::Scaling);
        };
        const uint32_t usual = compose();
        ASSERT_NE(usual, 0u);
        uint32_t frames = 0;
        CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
        provider.Register({.type = ProviderType::Table,
                           .context = &frames,
                           .tableCallback = [](void* context, FeatureTableNotice*) {
                               ++*static_cast<uint32_t*>(context);
                           }});
        EXPECT_EQ(manager.QueryCurrent(VqFeature::Scaling), usual) << "before the next frame";
        EXPECT_EQ(compose(), usual);
        EXPECT_EQ(frames, 1u);
        provider.Register({});
    }
}

/// Hosts leave the alpha values of the lowest layer undefined if it fills the target.
TEST(CompositionSession, IgnoresAlphaOfAFullSizeBottomLayer) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        SessionBed bed(chip);
        bed.Add(&bed.Plane(kBlue, /*alpha=*/0), kAll, Stream::kPlane);
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_EQ(bed.PixelAt(bed.target, 20, 20), kBlue) << chip.family;
    }
}

/// Graphics with alpha, and videos with a luma key, must look the same without the video below as over a
/// black one.
TEST(CompositionSession, BlendsUpperLayersWithBlackAfterTheVideoBelowEnds) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        SessionBed bed(chip);
        // White with an alpha of 51 becomes 51 over black. The key hides a luma of 100, so only black is
        // left.
        VideoSurface &video = bed.Video(16), &text = bed.Plane(kWhite, 51), &keyed = bed.Video(100);
        for (const VideoSurface* const above : {&text, &keyed})
            for (const bool isPlaying : {true, false}) {
                if (isPlaying) bed.Add(&video, kAll, Stream::kMainVideo);
                if (above == &text) {
                    bed.Add(&text, kAll, Stream::kPlane);
                } else {
                    Stream& stream = bed.Add(&keyed, kAll, Stream::kSecondVideo);
                    stream.flags |= Stream::kHasKey;
                    stream.keyLow = 90;
                    stream.keyHigh = 110;
                }
                EXPECT_EQ(bed.Compose(), Ok);
                EXPECT_NEAR(bed.PixelAt(bed.target, 20, 20)[0], above == &text ? 51 : 0, 1)
                    << "GPU family " << chip.family << (isPlaying ? ", over a video" : ", after its end");
            }
    }
}

/// `Invalid` is for streams that contradict the interface, `Refused` for those that can't be shown now.
TEST(CompositionSession, RejectsInvalidStreams) {
    struct Case {
        std::string what;
        CompositionResult result;
        std::function<void(SessionBed&)> add;  ///< adds the streams
    };
    const Case cases[] = {
        {"no streams", Invalid, [](SessionBed&) {}},
        {"a video without surface", Invalid,
         [](SessionBed& bed) { bed.Add(nullptr, kAll, Stream::kMainVideo); }},
        {"RGB as video", Invalid,
         [](SessionBed& bed) { bed.Add(&bed.Plane(kRed), kAll, Stream::kSecondVideo); }},
        {"a video as plane", Invalid, [](SessionBed& bed) { bed.Add(&bed.Video(99), kAll, Stream::kPlane); }},
        {"an unknown kind", Invalid,
         [](SessionBed& bed) {
             constexpr uint32_t kUnknownKind = 7;
             bed.Add(&bed.Video(99), kAll, kUnknownKind);
         }},
        {"parts without video", Invalid,
         [](SessionBed& bed) {
             Stream& plane = bed.Add(&bed.Plane(kRed), kAll, Stream::kPlane);
             plane.flags = Stream::kHasParts;
             plane.partCount = 1;
         }},
        {"too many parts", Invalid,
         [](SessionBed& bed) {
             Stream& video = bed.Add(&bed.Video(99), kAll, Stream::kMainVideo);
             video.flags = Stream::kHasParts;
             video.partCount = 33;  // one too many
         }},
        {"two reduced videos", Invalid,
         [](SessionBed& bed) {
             for (int i = 0; i < 2; ++i)
                 bed.Add(&bed.Video(99), kAll, Stream::kMainVideo).moreFlags = Stream::kIsReduced;
         }},
        {"a reduced colour", Invalid,
         [](SessionBed& bed) {
             Stream& plane = bed.Add(nullptr, kAll, Stream::kPlane);
             plane.flags = Stream::kIsColor;
             plane.moreFlags = Stream::kIsReduced;
         }},
        {"memory that isn't protected", Refused,
         [](SessionBed& bed) { bed.Add(&bed.Plane(kRed), kAll, Stream::kMemoryPicture); }},
    };
    for (const auto& [what, result, add] : cases) {
        SessionBed bed;
        add(bed);
        EXPECT_EQ(bed.Compose(), result) << what;
    }
}

TEST(CompositionSession, RejectsCallsInTheWrongOrder) {
    SessionBed bed;
    // First comes the output, then the streams, then the blit.
    EXPECT_EQ(bed.session.Blit({}), Refused);
    EXPECT_EQ(bed.SetStreams(), Refused);
    EXPECT_EQ(bed.SetOutput(), Ok);
    EXPECT_EQ(bed.SetOutput(), Refused);
    bed.Add(&bed.Plane(kRed), kAll, Stream::kPlane);
    EXPECT_EQ(bed.SetStreams(/*view=*/2), Invalid);
    bed.streams.count = CompositionStreams::kMost + 1;
    EXPECT_EQ(bed.SetStreams(), Invalid);
    EXPECT_EQ(bed.session.Blit({}), Ok);  // without streams, the frame is black
    EXPECT_EQ(bed.session.Blit({}), Refused);
    // The host may destroy a picture before it's drawn.
    EXPECT_EQ(bed.SetOutput(), Ok);
    bed.Add(&bed.Plane(kRed), kAll, Stream::kPlane);
    EXPECT_EQ(bed.SetStreams(), Ok);
    bed.surfaces.back() = nullptr;
    bed.FrameBed::surfaces.pop_back();
    EXPECT_EQ(bed.session.Blit({}), Refused);
}

/// Hosts drop a frame that failed, and compose the next one.
TEST(CompositionSession, ComposesTheNextFrameAfterAFailedOne) {
    SessionBed bed;
    // The first frame has a red layer on the left, but fails, as its video is RGB. The next one has a blue
    // layer on the right.
    bed.Add(&bed.Plane(kRed), {0, 0, 32, 48}, Stream::kPlane);
    bed.Add(&bed.Plane(kRed), kAll, Stream::kMainVideo);
    EXPECT_EQ(bed.Compose(), Invalid);
    bed.Add(&bed.Plane(kBlue), {32, 0, 64, 48}, Stream::kPlane);
    EXPECT_EQ(bed.Compose(), Ok);
    EXPECT_EQ(bed.PixelAt(bed.target, 10, 10), kBlack) << "nothing is left of the first frame";

    // A surface may be destroyed between `SetStreams` and the blit.
    bed.Add(&bed.Keep(bed.Make(16, 16, SurfaceFormat::ARGB8888)), kAll, Stream::kPlane);
    EXPECT_EQ(bed.SetOutput(), Ok);
    EXPECT_EQ(bed.SetStreams(), Ok);
    bed.FrameBed::surfaces.pop_back();
    EXPECT_EQ(bed.session.Blit({}), Refused);
    bed.Add(&bed.Plane(kBlue), kAll, Stream::kPlane);
    EXPECT_EQ(bed.Compose(), Ok);
    EXPECT_EQ(bed.PixelAt(bed.target, 10, 10), kBlue);

    // A video that was destroyed can't get further rectangles.
    VideoSurface& plane = bed.Plane(kBlue);
    bed.Add(&bed.Video(235), kAll, Stream::kMainVideo);
    EXPECT_EQ(bed.SetOutput(), Ok);
    EXPECT_EQ(bed.SetStreams(), Ok);
    bed.FrameBed::surfaces.pop_back();
    Stream& stream = bed.Add(&plane, kAll, Stream::kPlane);
    stream.flags = Stream::kHasParts;
    stream.partCount = 1;
    EXPECT_EQ(bed.SetStreams(), Refused);
}

/// The library writes back the source rectangle that it uses. In floats, the largest integers are rounded a
/// little.
TEST(CompositionSession, AcceptsAndReturnsSourceRectanglesOfMaximumSize) {
    constexpr int32_t kNearlyMaximum = 0x7FFFFF00;
    SessionBed bed;
    Stream& video = bed.Add(&bed.Video(235), kAll, Stream::kMainVideo);
    video.source.right = video.source.bottom = INT32_MAX;
    EXPECT_EQ(bed.Compose(), Ok);
    EXPECT_GT(video.source.right, kNearlyMaximum);
    EXPECT_GT(video.source.bottom, kNearlyMaximum);

    Stream& reduced = bed.Add(&bed.Video(235), kAll, Stream::kMainVideo);
    reduced.source.right = reduced.source.bottom = INT32_MAX;
    reduced.moreFlags = Stream::kIsReduced;
    EXPECT_EQ(bed.Compose(), Ok);
    EXPECT_GT(reduced.source.right, kNearlyMaximum);
    EXPECT_EQ(bed.PixelAt(bed.target, 20, 20), kWhite);
}

/// The first allocation of `SetStreams` fails in the first frame, the second one in the next frame, and so
/// on, until a frame makes fewer allocations. That one must show the video.
TEST(CompositionSession, ComposesFramesAfterEachFailingAllocation) {
    SessionBed bed;
    VideoSurface& video = bed.Video(235);
    const auto setStreams = [&] {
        bed.Add(&video, {8, 8, 32, 40}, Stream::kMainVideo);
        bed.SetStreams();
    };
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        EXPECT_EQ(bed.SetOutput(), Ok);
        try {
            const FailingHeap heap(nth);
            hasFailed = false;
            setStreams();
        } catch (const std::bad_alloc&) {
            hasFailed = true;
            bed.streams.count = 0;
        }
        EXPECT_EQ(bed.session.Blit({}), Ok);
    }
    EXPECT_EQ(bed.PixelAt(bed.target, 20, 20), kWhite);
}

/// Before commands are submitted, the host must accept a reference to each surface. If it refuses one, the
/// GPU lacks a part of the frame. A frame that is reported as successful must be complete.
TEST(CompositionSession, ReportsFailureIfTheFrameIsIncomplete) {
    constexpr sim::Callback kCallback = sim::Callback::AddAllocationRefEx2;
    constexpr int kStep = 20;  // refuse every 20th reference, one in each run
    for (const bool isReduced : {false, true}) {
        ptrdiff_t references = 1;  // of a whole frame; counted in the first run, in which none is refused
        for (int refused = -1; refused < references; refused += kStep) {
            SessionBed bed(sim::kChip120);
            Stream& video = bed.Add(&bed.Video(235), kAll, Stream::kMainVideo);
            if (isReduced)
                video.moreFlags = Stream::kIsReduced;
            else
                video.source = {7, 5, 41, 31};
            if (refused >= 0) bed.bed.faults.Fail(kCallback, /*times=*/1, /*after=*/refused);
            if (bed.Compose() == Ok) {
                EXPECT_EQ(bed.PixelAt(bed.target, 20, 20), kWhite)
                    << "refused reference " << refused << (isReduced ? ", downscaled" : "");
            }
            if (refused < 0) references = bed.bed.journal.Count(kCallback);
        }
    }
}

constexpr uint32_t kRedPixel = 0xFFFF0000, kTransparentPixel = 0x00FF0000, kBluePixel = 0xFF0000FF;

/// A picture of 8 x 8 pixels in the application's memory.
MemoryPicture InMemory(const std::vector<uint32_t>& pixels, uint32_t fourcc = Fourcc("ARGB")) {
    return {.fourcc = fourcc,
            .width = 8,
            .height = 8,
            .pitch = 32,  // in bytes
            .data = reinterpret_cast<const std::byte*>(pixels.data())};
}

/// Applications may pass graphics as an address in their own memory, and say which part has changed.
TEST(CompositionSession, UploadsChangedPartsOfPicturesInSystemMemory) {
    SessionBed bed;
    CompositionResult expected = Ok;
    std::vector<uint32_t> pixels(8 * 8, kRedPixel);
    pixels.back() = kTransparentPixel;
    MemoryPicture picture = InMemory(pixels);
    const auto compose = [&](const CompositionRect& changed) {
        Stream& stream = bed.Add(nullptr, {0, 0, 8, 8}, Stream::kMemoryPicture);
        stream.surface = reinterpret_cast<uintptr_t>(&picture);
        stream.source = {0, 0, 8, 8};
        stream.flags = Stream::kIsInMemory | Stream::kIsChanged;
        stream.changed = changed;
        EXPECT_EQ(bed.Compose(), expected);
    };
    // An upload that failed is repeated completely with the next frame, though only a part has changed since.
    bed.bed.faults.Fail(sim::Callback::LockAllocation).Fail(sim::Callback::LockAllocationEx);
    expected = Refused;
    compose({});
    bed.bed.faults = {};
    expected = Ok;
    compose({0, 0, 2, 2});
    EXPECT_EQ(bed.PixelAt(bed.target, 4, 4), kRed);
    EXPECT_EQ(bed.PixelAt(bed.target, 7, 7), kBlack) << "transparent";
    // The whole picture becomes blue, but only its upper right quarter is marked as changed, by a rectangle
    // that ends outside of the picture. Only that part is uploaded.
    std::ranges::fill(pixels, kBluePixel);
    compose({4, -5, 100, 4});
    EXPECT_EQ(bed.PixelAt(bed.target, 6, 1), kBlue);
    EXPECT_EQ(bed.PixelAt(bed.target, 1, 1), kRed);
    EXPECT_EQ(bed.PixelAt(bed.target, 6, 6), kRed);

    picture.pitch = 28;  // less than the 32 bytes of a row
    expected = Refused;
    compose({0, 0, 8, 8});
}

/// Before an upload, the library waits until the GPU has read the previous version. If the GPU hangs, that
/// wait times out. If each frame waited for the timeout, the player would hang, too.
TEST(CompositionSession, WaitsOnlyOnceForAHangingGpu) {
    SessionBed bed;
    const std::vector<uint32_t> pixels(8 * 8, kRedPixel);
    const MemoryPicture menu = InMemory(pixels);
    const auto compose = [&] {
        Stream& stream = bed.Add(nullptr, {0, 0, 8, 8}, Stream::kMemoryPicture);
        stream.surface = reinterpret_cast<uintptr_t>(&menu);
        stream.source = stream.changed = {0, 0, 8, 8};
        stream.flags = Stream::kIsInMemory | Stream::kIsChanged;
        return bed.Compose();
    };
    EXPECT_EQ(compose(), Ok);
    // Change the picture ten times while the GPU hangs and each wait for it times out.
    bed.bed.gpu.Hold();
    bed.bed.faults.GiveUpWaiting(true);
    for (int i = 0; i < 10; ++i) compose();
    EXPECT_LE(bed.bed.faults.WaitsInVain(), 1u);
    bed.bed.faults.GiveUpWaiting(false);
    bed.bed.gpu.Release();
    EXPECT_EQ(compose(), Ok);
    EXPECT_EQ(bed.PixelAt(bed.target, 4, 4), kRed);
}

/// Only RGB pictures can be uploaded. For others, callers that mark the picture as changed get `Refused`, as
/// the upload fails. The rest get `Invalid`, as there is no earlier upload.
TEST(CompositionSession, RejectsYuvPicturesInSystemMemory) {
    SessionBed bed;
    const std::vector<uint32_t> pixels(8 * 8);
    constexpr uint32_t kUnknown = 1;
    for (const uint32_t fourcc : {Fourcc("NV12"), Fourcc("YUY2"), Fourcc("AYUV"), kUnknown})
        for (const bool isChanged : {false, true}) {
            const MemoryPicture picture = InMemory(pixels, fourcc);
            Stream& stream = bed.Add(nullptr, {0, 0, 8, 8}, Stream::kMemoryPicture);
            stream.surface = reinterpret_cast<uintptr_t>(&picture);
            stream.source = {0, 0, 8, 8};
            stream.flags = Stream::kIsInMemory;
            if (isChanged) stream.flags |= Stream::kIsChanged;
            EXPECT_EQ(bed.Compose(), isChanged ? Refused : Invalid) << fourcc;
        }
}

/// A picture with a new `memoryId` gets new GPU memory, which may contain anything. So it is also copied if
/// it isn't marked as changed.
TEST(CompositionSession, UploadsNewPicturesEvenIfMarkedUnchanged) {
    SessionBed bed;
    for (const auto& [id, pixel, color] : {std::tuple(5u, kRedPixel, kRed), {6u, kBluePixel, kBlue}}) {
        const std::vector<uint32_t> pixels(8 * 8, pixel);
        const MemoryPicture picture = InMemory(pixels);
        Stream& stream = bed.Add(nullptr, {0, 0, 8, 8}, Stream::kMemoryPicture);
        stream.surface = reinterpret_cast<uintptr_t>(&picture);
        stream.source = {0, 0, 8, 8};
        stream.memoryId = id;
        stream.flags = Stream::kIsInMemory;
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_EQ(bed.PixelAt(bed.target, 4, 4), color) << id;
    }
}

/// Each view may have its own picture, or both share one, which is uploaded only once. The library recognises
/// shared pictures by `memoryId`.
TEST(CompositionSession, UploadsSystemMemoryPicturesForBothStereoViews) {
    constexpr uint32_t kRows = 2;  // the stereo mode with alternating rows
    SessionBed bed(sim::kChip130, kRows);
    std::array<std::vector<uint32_t>, 2> pixels{std::vector<uint32_t>(64, kRedPixel),
                                                std::vector<uint32_t>(64, kBluePixel)};
    // The first view's picture has the identifier 7, the second view's one has `otherId`. That may even be 7,
    // too, if both pictures are marked as changed. Shared pictures get an identifier that no earlier frame
    // had.
    for (const uint32_t otherId : {8u, 7u}) {
        for (const bool isShared : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "second view's id " << otherId << (isShared ? ", shared" : ""));
            constexpr uint32_t kViews = CompositionOutput::kFirstView | CompositionOutput::kSecondView;
            ASSERT_EQ(bed.session.SetOutput({.flags = kViews, .target = kAll}, &bed.target), Ok);
            std::array<MemoryPicture, 2> pictures;
            for (size_t eye = 0; eye < 2; ++eye) {
                pictures[eye] = InMemory(pixels[eye]);
                Stream& stream = bed.Add(nullptr, {0, 0, 8, 8}, Stream::kMemoryPicture, eye);
                stream.surface = reinterpret_cast<uintptr_t>(&pictures[eye]);
                stream.source = {0, 0, 8, 8};
                stream.memoryId = isShared ? 20 + otherId : eye == 0 ? 7 : otherId;
                stream.flags = Stream::kIsInMemory;
                if (eye == 0 || !isShared) stream.flags |= Stream::kIsChanged;
                stream.changed = {0, 0, 8, 8};
                ASSERT_EQ(bed.SetStreams(eye), Ok);
            }
            ASSERT_EQ(bed.session.Blit({}), Ok);
            // Two rows show both views: red and blue, or the first view's red picture twice.
            const std::set shown{bed.PixelAt(bed.target, 4, 4), bed.PixelAt(bed.target, 4, 5)};
            EXPECT_EQ(shown, (isShared ? std::set{kRed} : std::set{kRed, kBlue}));
        }
    }
}

/// Rectangles, alpha and keys are random, also outside of any surface. The simulated GPU fails the test if a
/// program writes outside of its surfaces.
TEST(CompositionSession, ComposesRandomStreamsWithoutFailing) {
    std::minstd_rand random(7);
    const auto pick = [&](auto... values) {
        const std::array all{values...};
        return all[random() % all.size()];
    };
    const auto coordinate = [&] {
        return pick(0, 1, 7, 16, 31, 48, 64, 65, 200, -3, -70, INT32_MAX, INT32_MIN);
    };
    const auto rect = [&] { return CompositionRect{coordinate(), coordinate(), coordinate(), coordinate()}; };
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip146}) {
        SessionBed bed(chip);
        const std::array<VideoSurface*, 4> pictures{&bed.Video(99), &bed.Video(200, SurfaceFormat::YUY2),
                                                    &bed.Plane(kRed), &bed.Plane(kBlue, 128)};
        const std::array<VideoSurface*, 2> targets{
            &bed.target, &bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, SurfaceFormat::NV12))};
        // 150 frames with one to five streams each.
        size_t drawn = 0;
        for (int frame = 0; frame < 150; ++frame) {
            const CompositionOutput output{.target = random() % 2 ? kAll : rect()};
            EXPECT_EQ(bed.session.SetOutput(output, targets[random() % 2]), Ok);
            for (size_t i = random() % 5 + 1; i > 0; --i) {
                VideoSurface* const picture = pictures[random() % pictures.size()];
                const uint32_t kind = FrameLayer::KindOf(*picture) == FrameLayer::Kind::Graphics
                                          ? uint32_t{Stream::kPlane}
                                          : uint32_t(random() % 2);  // the main or a second video
                Stream& stream = bed.Add(picture, rect(), kind);
                if (random() % 2) stream.source = rect();
                stream.flags = random() % 8;  // alpha, luma key and colour
                stream.alpha = uint32_t(random());
                stream.keyHigh = uint8_t(random());
            }
            bed.SetStreams();  // may refuse the streams; the frame is then black
            drawn += bed.session.Blit({}) == Ok;
        }
        EXPECT_EQ(drawn, 150u);
    }
}

/// The picture has a white and a black field. Each frame shows only the requested one.
TEST(CompositionSession, ShowsOnlyTheRequestedFieldOfAVideo) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::YUY2}) {
            SessionBed bed(chip);
            VideoSurface& video = bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, format));
            const size_t step = format == SurfaceFormat::YUY2 ? 2 : 1;
            for (uint32_t y = 0; y < FrameBed::kHeight; ++y) {
                const std::span<std::byte> row = bed.Row(video, 0, y);
                std::ranges::fill(row, std::byte{128});
                for (size_t x = 0; x < row.size(); x += step) row[x] = std::byte(y % 2 == 0 ? 235 : 16);
            }
            for (uint32_t y = 0; step == 1 && y < FrameBed::kHeight / 2; ++y)
                std::ranges::fill(bed.Row(video, 1, y), std::byte{128});
            for (const uint32_t kind : {Stream::kMainVideo, Stream::kSecondVideo})
                for (const bool hasTimes : {false, true})
                    for (const uint32_t field : {1u, 2u}) {  // the upper field is white, the lower one black
                        Stream& stream = bed.Add(&video, kAll, kind);
                        stream.field = field;
                        stream.flags = hasTimes ? uint32_t{Stream::kHasTimes} : 0;
                        stream.startTime = 400'000;  // in units of 100 ns
                        stream.endTime = 800'000;
                        EXPECT_EQ(bed.Compose(), Ok);
                        for (const uint32_t y : {20u, 21u})
                            EXPECT_EQ(bed.PixelAt(bed.target, 30, y), field == 1 ? kWhite : kBlack)
                                << chip.family << ", kind " << kind << ", times " << hasTimes << ", line "
                                << y;
                    }
        }
    }
}

/// If each field were deinterlaced on its own, thin static lines would flicker. Here, the even lines are
/// dark, the odd ones bright, and both must be seen in each frame.
TEST(CompositionSession, WeavesBothFieldsOfStaticScenes) {
    constexpr int64_t kPicture = 400'000;  // duration of a picture, in units of 100 ns
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        SessionBed bed(chip);
        platform::ManualClock clock;
        VideoSurface& video = bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, SurfaceFormat::NV12));
        // Paints the lines of both fields in these greys.
        const auto paint = [&](int even, int odd) {
            for (uint32_t y = 0; y < FrameBed::kHeight; ++y)
                std::ranges::fill(bed.Row(video, 0, y), std::byte(y % 2 == 0 ? even : odd));
            for (uint32_t y = 0; y < FrameBed::kHeight / 2; ++y)
                std::ranges::fill(bed.Row(video, 1, y), std::byte{128});
        };
        // Shows a field of a picture (1: the upper one, 2: the lower one), and returns the grey of an even
        // line and of an odd one.
        const auto show = [&](int64_t picture, uint32_t field) {
            Stream& stream = bed.Add(&video, kAll, Stream::kMainVideo);
            stream.field = field;
            stream.flags = Stream::kHasTimes;
            stream.startTime = uint64_t(picture * kPicture);
            stream.endTime = uint64_t((picture + 1) * kPicture);
            EXPECT_EQ(bed.Compose(), Ok);
            clock.Advance(platform::ms(20));
            return std::array{bed.PixelAt(bed.target, 30, 20)[0], bed.PixelAt(bed.target, 30, 21)[0]};
        };
        paint(60, 200);
        for (int64_t picture = 1; picture < 10; ++picture)
            for (const uint32_t field : {1u, 2u}) {
                const auto [even, odd] = show(picture, field);
                constexpr int kFirstPictures = 5;  // until the deinterlacer knows enough pictures
                if (picture < kFirstPictures) continue;
                // Luma 60 and 200 in full range.
                EXPECT_NEAR(even, 51, 2) << "picture " << picture << ", field " << field;
                EXPECT_NEAR(odd, 214, 2) << "picture " << picture << ", field " << field;
            }
        // Deinterlaced videos are one picture late. The last one, which is white, must still be shown, though
        // none follows it: the player repeats it.
        paint(235, 235);
        for (int i = 0; i < 10; ++i) show(/*picture=*/10, /*field=*/2);
        EXPECT_NEAR(show(/*picture=*/10, /*field=*/2)[1], 255, 2);
    }
}

/// If downscaled videos, such as the participants of a conference, lost whole lines, they would shimmer.
/// Black and white lines must become grey.
TEST(CompositionSession, DownscalesVideosWithoutDroppingLines) {
    constexpr uint32_t kWidth = 164, kHeight = 122;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        SessionBed bed(chip);
        constexpr int32_t kMiddle = FrameBed::kWidth / 2, kEnd = FrameBed::kWidth;
        // Two videos next to each other, with lines that are black and white alternately.
        for (const CompositionRect& place :
             {CompositionRect{0, 0, kMiddle, FrameBed::kHeight}, {kMiddle, 0, kEnd, FrameBed::kHeight}}) {
            VideoSurface& video = bed.Keep(bed.Make(kWidth, kHeight, SurfaceFormat::NV12));
            for (uint32_t y = 0; y < kHeight; ++y)
                std::ranges::fill(bed.Row(video, 0, y), std::byte(y % 2 == 0 ? 16 : 235));
            for (uint32_t y = 0; y < kHeight / 2; ++y)
                std::ranges::fill(bed.Row(video, 1, y), std::byte{128});
            bed.Add(&video, place, Stream::kMainVideo);
        }
        ASSERT_EQ(bed.Compose(), Ok);
        for (uint32_t y = 8; y < FrameBed::kHeight - 8; ++y)
            for (const uint32_t x : {kMiddle / 2, kMiddle + kMiddle / 2})
                EXPECT_NEAR(bed.PixelAt(bed.target, uint32_t(x), y)[0], /*grey=*/128, 20) << x << ", " << y;
    }
}

/// The photo has one white column, in a different position each time. Its light must still be there after
/// downscaling.
TEST(CompositionSession, DownscalesPhotosOverVideoWithoutDroppingThinLines) {
    constexpr uint32_t kColumns = 250, kMargin = 16, kStep = 7;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        SessionBed bed(chip);
        VideoSurface &video = bed.Video(16),
                     &photo = bed.Keep(bed.Make(kColumns, 1, SurfaceFormat::XRGB8888));
        for (uint32_t line = kMargin; line < kColumns - kMargin; line += kStep) {
            const auto row = bed.Row(photo, 0, 0);
            std::ranges::fill(row, std::byte{0});
            std::ranges::fill(row.subspan(4 * line, 4), std::byte{255});
            bed.Add(&video, kAll, Stream::kMainVideo);
            bed.Add(&photo, kAll, Stream::kPlane);
            ASSERT_EQ(bed.Compose(), Ok);
            // The column's light is spread over several pixels, whose sum must not depend on its position.
            // The photo's 250 columns become 64, so 64 / 250 of the column's value are left.
            int light = 0;
            for (uint32_t x = 0; x < FrameBed::kWidth; ++x) light += bed.PixelAt(bed.target, x, 24)[1];
            EXPECT_NEAR(light, 255.0 * FrameBed::kWidth / kColumns, 20) << line << " on " << chip.family;
        }
    }
}

TEST(CompositionSession, ComposesToEachSupportedOutputFormat) {
    using enum SurfaceFormat;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip146})
        for (const SurfaceFormat format : {RGB565, YUY2, YV12, AYUV8888, UYVY, RGB2101010}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << GetSurfaceFormatName(format));
            SessionBed bed(chip);
            VideoSurface& output = bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, format));
            const CompositionResult result =
                bed.session.SetOutput({.target = kAll}, &output, {.beginsWithRed = true});
            // No GPU composes to UYVY and RGB565, and compute kernels can't write YV12.
            const bool isSupported =
                format != UYVY && format != RGB565 && (format != YV12 || !UsesKernels(bed.device));
            ASSERT_EQ(result, isSupported ? Ok : NotSupported);
            if (result != Ok) continue;
            bed.Add(&bed.Video(126), kAll, Stream::kMainVideo);
            bed.Add(&bed.Plane(kRed), {32, 16, 64, 48}, Stream::kPlane);
            ASSERT_EQ(bed.SetStreams(), Ok);
            ASSERT_EQ(bed.session.Blit({}), Ok);
            // Reads a pixel of so many bytes.
            const auto pixelAt = [&](uint32_t x, uint32_t bytes) {
                uint32_t word = 0;
                std::memcpy(&word, &bed.Row(output, 0, 24)[size_t{x} * bytes], bytes);
                return word;
            };
            // The left half is grey (luma 126), the right half red (luma 81). The RGB output has red in its
            // lowest ten bits.
            const auto lumaAt = [&](uint32_t x) {
                return format == AYUV8888 ? int(pixelAt(x, 4) >> 16 & 0xFF)
                       : format == YUY2   ? int(pixelAt(x, 2) & 0xFF)
                                          : int(pixelAt(x, 1));
            };
            if (format == RGB2101010) {
                constexpr uint32_t kRedBits = 0x3FF, kColorBits = 0x3FFFFFFF;
                EXPECT_NEAR(pixelAt(10, 4) & kRedBits, 513, 4);  // (126 - 16) * 1023 / 219
                EXPECT_EQ(pixelAt(50, 4) & kColorBits, kRedBits);
            } else {
                EXPECT_NEAR(lumaAt(10), 126, 1);
                EXPECT_NEAR(lumaAt(50), 81, 2);
            }
        }
}

/// The frame is composed in 4:2:0, where two lines share a chroma line, but may have an odd number of lines.
TEST(CompositionSession, WritesChromaOfTheLastLineOfOddHeights) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SessionBed bed(chip);
        VideoSurface& output = bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, SurfaceFormat::YUY2));
        constexpr CompositionRect kPlace{6, 4, 40, 31};
        EXPECT_EQ(bed.session.SetOutput({.target = kPlace}, &output), Ok);
        bed.Add(&bed.Plane(kRed), kPlace, Stream::kPlane);
        EXPECT_EQ(bed.SetStreams(), Ok);
        EXPECT_EQ(bed.session.Blit({}), Ok);
        // The last line, 30, must have the same U and V as line 20. YUY2 has two bytes for each pixel, and U
        // and V of a pixel pair in the second and the fourth.
        constexpr size_t kPair = 2 * 20;  // offset of the pixels 20 and 21
        for (const size_t part : {1, 3})
            EXPECT_NEAR(bed.At(output, 0, kPair + part, 30), bed.At(output, 0, kPair + part, 20), 2)
                << chip.family;
    }
}

/// The frame is composed in 4:2:0, and upsampled to its output. At the edges, chroma of an earlier frame in
/// the same buffer must not bleed in.
TEST(CompositionSession, PreviousFrameDoesNotBleedIntoTheNextOne) {
    constexpr CompositionRect kPlace{8, 8, 56, 40};
    // Returns the pixels of a frame without colours: the first frame, or one that follows a red frame.
    const auto show = [&](bool isFirst) {
        SessionBed bed;
        VideoSurface& output =
            bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, SurfaceFormat::AYUV8888));
        if (!isFirst) {
            EXPECT_EQ(bed.session.SetOutput({.target = kAll}, &output), Ok);
            bed.Add(&bed.Plane(kRed), kAll, Stream::kPlane);
            EXPECT_EQ(bed.SetStreams(), Ok);
            EXPECT_EQ(bed.session.Blit({}), Ok);
        }
        EXPECT_EQ(bed.session.SetOutput({.target = kPlace}, &output), Ok);
        bed.Add(&bed.Video(235), kPlace, Stream::kMainVideo);
        for (const int alpha : {48, 64, 80, 96}) bed.Add(&bed.Plane(kWhite, alpha), kPlace, Stream::kPlane);
        EXPECT_EQ(bed.SetStreams(), Ok);
        EXPECT_EQ(bed.session.Blit({}), Ok);
        std::vector<uint8_t> lines;
        for (uint32_t y = 8; y < 40; ++y)
            for (uint32_t x = 8 * 4; x < 56 * 4; ++x)
                lines.push_back(static_cast<uint8_t>(bed.Row(output, 0, y)[x]));
        return lines;
    };
    EXPECT_EQ(show(false), show(true));
}

TEST(CompositionSession, DeinterlacesAfterAFailedAllocation) {
    SessionBed bed;
    VideoSurface& video = bed.Video(235);
    for (uint32_t y = 1; y < video.GetHeight(); y += 2)
        std::ranges::fill(bed.Row(video, 0, y), std::byte{16});
    bed.Add(&video, kAll, Stream::kMainVideo).field = 1;  // the upper field: white; the lower one is black
    EXPECT_EQ(bed.SetOutput(), Ok);
    EXPECT_EQ(bed.SetStreams(), Ok);
    // The fifth allocation of the blit fails. When it is repeated, the upper field must fill the odd lines,
    // too.
    const auto failEarly = [&] {
        const FailingHeap heap(5);
        bed.session.Blit({});
    };
    EXPECT_THROW(failEarly(), std::bad_alloc);
    EXPECT_EQ(bed.session.Blit({}), Ok);
    EXPECT_EQ(bed.PixelAt(bed.target, 30, 21), kWhite);
}

/// The user has chosen studio range, where black is 16 and white 235. A second video above the first one is
/// translucent, or has a luma key that shows it or hides it.
TEST(CompositionSession, UsersStudioRangeAppliesToRgbTargetsOnly) {
    constexpr std::array<uint8_t, 2> kNone{}, kDark{0, 100}, kBright{200, 255};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        // If the user has also chosen a gamma (in hundredths), a grey layer limits the range instead of the
        // matrix to RGB. Contrast must not change black.
        for (const auto& [format, gamma, contrast] : {std::tuple{SurfaceFormat::ARGB8888, "100", 1.0f},
                                                      {SurfaceFormat::ARGB8888, "220", 1.5f},
                                                      {SurfaceFormat::NV12, "100", 1.0f}}) {
            SessionBed bed(sim::HostDescription{.chip = chip,
                                                .settings = {{"DynamicRange", "1"},  // studio
                                                             {"CmMode_ColorRange", "1"},
                                                             {"StaticGamma_ENABLE", "1"},
                                                             {"StaticGamma", gamma},
                                                             {"CmMode_StaticGamma", "1"}}});
            VideoSurface& target = bed.Keep(bed.Make(FrameBed::kWidth, FrameBed::kHeight, format));
            // Luma, alpha and luma key of the upper video, and the value that the frame must have:
            // translucent black over black, white that the key doesn't hide, and white that it hides. On the
            // NV12 target, these are the videos' own luma values, which the user's range must not change.
            for (const auto& [luma, alpha, key, shown] :
                 {std::tuple{16, 128u, kNone, 16}, {235, 255u, kDark, 235}, {235, 255u, kBright, 16}}) {
                // A black video below another one.
                Stream& video = bed.Add(&bed.Video(16), kAll, Stream::kMainVideo);
                video.flags = Stream::kHasControls;
                video.contrast = contrast;
                Stream& above = bed.Add(&bed.Video(luma), kAll, Stream::kSecondVideo);
                above.flags = Stream::kHasAlpha | Stream::kHasKey;
                above.alpha = alpha;
                std::tie(above.keyLow, above.keyHigh) = std::tie(key[0], key[1]);
                EXPECT_EQ(bed.session.SetOutput({.target = kAll}, &target), Ok);
                EXPECT_EQ(bed.SetStreams(), Ok);
                EXPECT_EQ(bed.session.Blit({}), Ok);
                EXPECT_NEAR(bed.At(target, 0, 20, 20), shown, 1)
                    << "GPU family " << chip.family << ", format " << int(format) << ", gamma " << gamma
                    << ", key up to " << int(key[1]);
            }
        }
}

/// The user's choice must hold from the first frame on.
TEST(CompositionSession, UsersRgbRangeOverridesTheHostsRange) {
    // The setting's values are 1 for studio and 2 for full range. `shown` is black in that range.
    for (const auto& [userRange, shown] : {std::pair{"1", 16}, {"2", 0}})
        for (const uint32_t range : {0, 1}) {  // 0: the host asks for full-range RGB, 1: for studio range
            SessionBed bed(
                sim::HostDescription{.settings = {{"DynamicRange", userRange}, {"CmMode_ColorRange", "1"}}});
            for (int frame = 0; frame < 2; ++frame) {
                Stream& video = bed.Add(&bed.Video(16), kAll, Stream::kMainVideo);
                video.flags = Stream::kHasColors;
                video.range = range;
                EXPECT_EQ(bed.Compose(), Ok);
                EXPECT_NEAR(bed.At(bed.target, 0, 20, 20), shown, 1)
                    << "user's range " << userRange << ", host's range " << range << ", frame " << frame;
            }
        }
}

/// The control panel's preset "vivid" has colour settings for videos, but those of the application have
/// priority.
TEST(CompositionSession, ApplicationsBrightnessOverridesTheUsersPreset) {
    constexpr uint32_t kVideoSettings = 2, kVivid = 1 << 4;  // an event's number, and an option of the panel
    for (const bool hasPreset : {false, true}) {
        SessionBed bed(sim::kChip141);
        if (hasPreset) {
            const std::array<std::byte, 128> nothing{};
            bed.bed.driver.Choose("Preset", {.option = kVivid});
            bed.bed.Entries().PostEvent(&bed.device, kVideoSettings, nothing.data());
            ASSERT_TRUE(bed.device.Adapter().Panel().GetUserColors());
        }
        Stream& video = bed.Add(&bed.Video(100), kAll, Stream::kMainVideo);
        video.flags = Stream::kHasControls;
        video.brightness = 50;
        video.contrast = video.saturation = 1;
        EXPECT_EQ(bed.Compose(), Ok);
        // Brightness is added to luma, which then becomes full-range RGB.
        EXPECT_NEAR(bed.At(bed.target, 0, 20, 20), (100 + 50 - 16) * 255 / 219, 1) << hasPreset;
    }
}

/// Gamma bends the range between black and white. With the limits of studio range, 0 and 255 would be clipped
/// or moved.
TEST(CompositionSession, GammaDoesNotChangeBlackAndWhiteOfFullRangeVideo) {
    SessionBed bed(sim::HostDescription{
        .settings = {{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}, {"CmMode_StaticGamma", "1"}}});
    for (const auto& [luma, shown] : {std::pair{0, kBlack}, {255, kWhite}}) {
        Stream& video = bed.Add(&bed.Video(luma), kAll, Stream::kMainVideo);
        video.flags = Stream::kHasColors;
        video.range = 1;  // luma keeps its values, so 0 and 255 are black and white
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_EQ(bed.PixelAt(bed.target, 20, 20), shown);
    }
}

/// A mode of frame rate conversion; in the other one, only some GPUs interpolate frames.
constexpr const char* kForAllVideos = "2";

/// A host that shows a video of moving waves.
struct WavesBed : SessionBed {
    explicit WavesBed(const sim::HostDescription& host) : SessionBed(host) {
        for (uint32_t y = 0; y < kHigh / 2; ++y) std::ranges::fill(Row(video, 1, y), std::byte{128});
    }

    /// Shows a picture, whose waves have moved by four pixels for each number, and returns a line of the
    /// frame. `ratePhase` says which of several frames for the same pictures is due: 0 for none, 1 to 5 for
    /// five frames of two pictures, 17 and 18 for two frames of each.
    std::vector<std::byte> Show(uint32_t picture, uint32_t ratePhase) {
        for (uint32_t y = 0; y < kHigh; ++y)
            for (uint32_t x = 0; x < kLarge; ++x)
                Row(video, 0, y)[x] = std::byte(126 + 90 * std::sin((x + 4 * picture) / 9.0) *
                                                          std::cos((x + 4 * picture + y) / 31.0));
        Add(&video, {0, 0, kLarge, kHigh}, Stream::kMainVideo).ratePhase = ratePhase;
        EXPECT_EQ(session.SetOutput({.target = {0, 0, kLarge, kHigh}}, &screen), Ok);
        EXPECT_EQ(SetStreams(), Ok);
        EXPECT_EQ(session.Blit({}), Ok);
        device.MainWriter()->SubmitCommitted();
        const auto line = Row(screen, 0, 90);
        return {line.begin(), line.end()};
    }

    static constexpr uint32_t kLarge = 320, kHigh = 192;
    VideoSurface& video = Keep(Make(kLarge, kHigh, SurfaceFormat::NV12));
    VideoSurface& screen = Keep(Make(kLarge, kHigh, SurfaceFormat::ARGB8888));
};

/// If the host asks for two frames of each picture, the second one must be interpolated, so it differs
/// clearly from the first.
TEST(CompositionSession, InterpolatesEverySecondFrameAtDoubleRate) {
    platform::ManualClock clock;     // with real time, a busy computer would look like a paused player
    constexpr uint32_t kFirst = 17;  // the phase of the first of two frames; the second one has 18
    for (const bool isInterpolated : {false, true}) {
        WavesBed bed({.settings = {{"CmMode_FrameRateConv", kForAllVideos}}});
        std::array<std::vector<std::byte>, 2> lines;
        // Show each of six pictures in two frames. From one picture to the next, the waves move by two steps.
        // In the end, `lines` has both frames of the last picture.
        for (uint32_t picture = 0; picture < 6; ++picture)
            for (const uint32_t frame : {0u, 1u})
                lines[frame] = bed.Show(2 * picture, isInterpolated ? kFirst + frame : 0);
        int difference = 0;
        for (size_t i = 0; i < lines[0].size(); ++i)
            difference += std::abs(std::to_integer<int>(lines[0][i]) - std::to_integer<int>(lines[1][i]));
        difference /= int(WavesBed::kLarge);
        // The mean difference of both frames, in the sum of all components: large if the waves have moved,
        // small if the picture was just repeated.
        if (isInterpolated) {
            EXPECT_GT(difference, 20);
        } else {
            EXPECT_LT(difference, 6);
        }
    }
}

/// If the library reports that it can make five frames of two pictures, each of these frames must differ.
/// Otherwise, the last ten frames show just four pictures, so six of them repeat the frame before.
TEST(CompositionSession, InterpolatesFramesIfItOffersRateConversion) {
    platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    constexpr uint32_t kFrames = 20, kMeasured = 10;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip125, sim::kChip130, sim::kChip143})
        for (const char* const isWanted : {"0", "1"}) {
            WavesBed bed({.chip = chip, .settings = {{"FrameRateConv_ENABLE_DEF", isWanted}}});
            std::vector<std::byte> last;
            uint32_t repetitions = 0;
            for (uint32_t frame = 0; frame < kFrames; ++frame) {
                // Five frames for two pictures, in the phases 1 to 5.
                std::vector<std::byte> shown = bed.Show(frame * 2 / 5, 1 + frame % 5);
                // A thread of the library turns the feature on. Wait for it before the next frame.
                bed.device.Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, &bed.device);
                if (frame >= kFrames - kMeasured) repetitions += shown == last;
                last = std::move(shown);
            }
            const bool isOffered = DescribeComposition(bed.device).rateConversions.count != 0;
            EXPECT_EQ(repetitions, isOffered ? 0 : 6)
                << "GPU family " << chip.family << ", setting " << isWanted;
        }
}

/// Interpolated frames mix pictures. None may be of a video that has ended.
TEST(CompositionSession, NewVideosShowNothingOfEndedOnes) {
    platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    const auto play = [](bool hasVideoBefore) {
        WavesBed bed({.settings = {{"CmMode_FrameRateConv", kForAllVideos}}});
        // Two frames for each picture, of which the second one is interpolated.
        constexpr uint32_t kFirst = 17;  // the phase of the first of two frames; the second one has 18
        const auto show = [&](uint32_t frame) {
            const uint32_t picture = frame / 2;
            return bed.Show(2 * picture, kFirst + frame % 2);  // the waves move by two steps for each picture
        };
        for (uint32_t frame = 0; hasVideoBefore && frame < 8; ++frame) show(frame);
        bed.session.EndVideos();
        // The new video must look the same, whether another one was played before it or not.
        std::vector<std::byte> lines;
        for (uint32_t frame = 8; frame < 12; ++frame) {
            const std::vector<std::byte> line = show(frame);
            lines.insert(lines.end(), line.begin(), line.end());
        }
        return lines;
    };
    EXPECT_TRUE(play(true) == play(false));
}

/// The library only requests GPU clocks for features while there is a video processor.
TEST(CompositionSession, CountsAsVideoProcessorAndTurnsOnDeinterlacing) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SessionBed bed(chip);
        QualityManager& manager = bed.device.Adapter().Quality();
        const auto countProcessors = [&] {
            uint32_t count = 0;
            manager.WithEngine(
                [&](const CapabilityEngine& engine) { count = engine.GetVideoProcessorCount(); });
            return count;
        };
        EXPECT_EQ(countProcessors(), 1u);
        {
            const CompositionSession second(bed.device);
            EXPECT_EQ(countProcessors(), 2u);
        }
        EXPECT_EQ(countProcessors(), 1u);
        // A video of which a single field is shown turns deinterlacing on.
        VideoSurface& video = bed.Keep(bed.Make(720, 480, SurfaceFormat::NV12));
        bed.Add(&video, kAll, Stream::kMainVideo).field = 1;  // the upper one
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_NE(manager.QueryCurrent(VqFeature::Deinterlace), 0u) << chip.family;
    }
}

/// Stabilised videos are zoomed. If graphics above them turned that off, they would jump whenever a menu
/// opens.
TEST(CompositionSession, StabilizesVideoUnderGraphicsButNotUnderVideo) {
    // The user has switched stabilisation on, in the detailed control panel.
    SessionBed bed(sim::HostDescription{
        .settings = {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}}});
    const auto isStabilized = [&](VideoSurface* other, uint32_t kind) {
        bed.Add(&bed.Video(99), kAll, Stream::kMainVideo);
        if (other) bed.Add(other, {0, 0, 32, 24}, kind);
        EXPECT_EQ(bed.Compose(), Ok);
        return bed.device.Adapter().Quality().QueryCurrent(VqFeature::CameraShake) != 0;
    };
    EXPECT_TRUE(isStabilized(nullptr, 0));
    EXPECT_TRUE(isStabilized(&bed.Plane(kRed), Stream::kPlane));
    EXPECT_FALSE(isStabilized(&bed.Video(150), Stream::kSecondVideo))
        << "two videos would take too much GPU time";
}

/// The GPU's clocks depend on how many pixels of a second video are drawn over the main one.
TEST(CompositionSession, RaisesThePowerLevelForLargeSecondVideos) {
    // GPUs of this family get such levels up to revision 79. Without a delay, a new one is requested at once.
    sim::HostDescription host{.chip = sim::ChipFor(/*family=*/130, /*revision=*/20),
                              .settings = {{"Cm_PStateDelay", "0"}}};
    constexpr uint32_t kQueryPower = 0x00C00001;  // 0: the driver sets clocks by performance levels
    host.faults.Reply(kQueryPower, [](auto, auto) { return 0u; });
    for (const int32_t width : {0, 16, 32}) {
        SessionBed bed(host);
        AdapterCore& adapter = bed.device.Adapter();
        // The computer runs on battery, and decodes a video.
        constexpr uint32_t kPowerEvent = 1;
        std::array<uint32_t, 256> battery{0, /*told: saving is valid*/ 1, /*saving: power*/ 2};
        bed.bed.Entries().PostEvent(&bed.device, kPowerEvent, battery.data());
        adapter.Dispatcher().HandleQueuedEvents(bed.device);
        QualityManager& manager = adapter.Quality();
        manager.OpenDevice(bed.device, /*aboveSd=*/true);
        constexpr uint32_t kDecoder = 1;  // the stream's handle
        ASSERT_EQ(manager.RegisterDecodeStream(
                      bed.device, {.width = 1920, .height = 1080, .codec = CodecFlag::H264}, kDecoder),
                  Status::Ok);
        manager.NoteDecodedPicture(bed.device, kDecoder);
        bed.Add(&bed.Video(99), kAll, Stream::kMainVideo);
        // The second video is enlarged twofold. Only the larger one is work enough for the high level.
        if (width != 0)
            bed.Add(&bed.Video(150), {0, 0, 2 * width, 24}, Stream::kSecondVideo).source = {0, 0, width, 12};
        EXPECT_EQ(bed.Compose(), Ok);
        adapter.Pool()->WaitIdle(WorkerKind::Power);
        EXPECT_EQ(adapter.PowerQueue().GetCurrentLevel(),
                  width == 32 ? DecodePowerLevel::High : DecodePowerLevel::Middle)
            << "second video's width " << width;
        manager.CloseDevice(bed.device);
    }
}

/// Both views of a stereo frame have a picture of the same video. From the second frame on, nothing has
/// changed, so the driver must get no new requests.
TEST(CompositionSession, ChoosesFeaturesOnlyOnceForAStereoVideo) {
    constexpr uint32_t kRows = 2;  // the stereo mode with alternating rows
    SessionBed bed(sim::kChip120, kRows);
    VideoSurface& video = bed.Video(99);
    for (const bool isNew : {true, false}) {
        bed.Add(&video, kAll, Stream::kMainVideo);
        bed.bed.journal.escapes.clear();  // requests to the driver
        EXPECT_EQ(bed.Compose(), Ok);
        EXPECT_EQ(bed.bed.journal.escapes.empty(), !isNew);
    }
}

TEST(CompositionSession, ComposesStereoViewsAndSingleViews) {
    constexpr uint32_t kRows = 2;  // the stereo mode with alternating rows
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        SessionBed bed(chip, kRows);
        EXPECT_EQ(bed.SetOutput(), Ok);
        for (size_t view = 0; view < 2; ++view) {
            bed.Add(&bed.Plane(view == 0 ? kRed : kBlue), kAll, Stream::kPlane, view);
            EXPECT_EQ(bed.SetStreams(view), Ok);
        }
        EXPECT_EQ(bed.session.Blit({}), Ok);
        // Row 10 shows the first view, which is red: the third byte of a pixel. `Row` submits nothing, so the
        // blit must have done so.
        EXPECT_EQ(bed.Row(bed.target, 0, 10)[size_t{4} * 10 + 2], std::byte{255})
            << "red, before the commands are submitted by hand";

        // A frame with the first view only, on a surface whose pixels begin with red.
        VideoSurface& redFirst = bed.Keep(bed.Make(64, 48, SurfaceFormat::ABGR8888));
        EXPECT_EQ(bed.session.SetOutput({.flags = CompositionOutput::kFirstView, .target = kAll}, &redFirst),
                  Ok);
        bed.Add(&bed.Plane(kRed), kAll, Stream::kPlane);
        EXPECT_EQ(bed.SetStreams(), Ok);
        EXPECT_EQ(bed.session.Blit({}), Ok);
        EXPECT_EQ(bed.PixelAt(redFirst, 10, 10), kBlue) << "red comes first";
    }
}

}  // namespace
}  // namespace mmd::composition_session_test
