#include <atomic>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"
#include "support/packet_list.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on. `ChipFor(142, 145)` is a later GPU of family 142, which has the
// second generation, too.

// `PropertyFilm::Add` encodes the next picture, and `ShowsAll` expects all accepted ones in the decoded
// stream, unchanged: the simulated engines code such plain pictures without loss.

// Direct3D 9 hosts can drop commands silently, which `faults.Fail(CommitCommandBuffer)` has the simulated
// host do.

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for. After `gpu.StandStill()` it hangs. `gpu.RunNext()` runs the oldest waiting work.
// `gpu.Delay` has the named engines run as late as possible.

namespace mmd::offered_sessions_test {
namespace {

using encode_test::kCodecs;
using encode_test::kDecodeEngineCodec;
using encode_test::kH264Codec;
using encode_test::kHevcCodec;
using encode_test::PropertyFilm;
using Interface = sim::PropertyEncoder::Interface;

/// The interfaces of the encode engines, without the decode engine's own one.
constexpr auto kHevcAndH264 = std::span(kCodecs).first<2>();

/// The interfaces that a device offers. Expects that each of them encodes correctly, from the third slice of
/// a texture array.
template <typename Device>
std::vector<Interface> Offered(Device& device) {
    std::vector<Interface> offered;
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        PropertyFilm film(device, codec, {.slices = 3});
        if (!film.encoder) continue;
        offered.push_back(codec.interface);
        EXPECT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
    return offered;
}

/// Lists which encoders each GPU generation has, on both Direct3D versions. `ChipFor` takes the GPU's family
/// and revision, of which some lack all encoders.
TEST(EncoderSessions, EncodeThroughEachInterfaceThatAGpuOffers) {
    using enum sim::PropertyEncoder::Interface;
    struct Gpu {
        sim::Chip chip;
        std::vector<Interface> offered;
        /// Whether a setting asks for the decode engine's own interface, which isn't offered otherwise.
        bool wantsOwnInterface = false;
    };
    const Gpu gpus[] = {{sim::ChipFor(130, 0), {}},
                        {sim::kChip130, {Hevc}},
                        {sim::kChip135, {DecodeEngineHevc}, true},
                        {sim::kChip141, {Hevc, DecodeEngineHevc}, true},
                        {sim::kChip142, {Hevc, H264}},
                        {sim::ChipFor(142, 145), {Hevc, H264}},
                        {sim::kChip143, {Hevc, H264}},
                        {sim::ChipFor(143, 40), {Hevc, H264}},
                        {sim::ChipFor(143, 70), {}},
                        {sim::kChip146, {Hevc, H264, DecodeEngineHevc}, true}};
    for (const auto& [chip, offered, wantsOwnInterface] : gpus) {
        SCOPED_TRACE("GPU family " + std::to_string(chip.family) + ", revision " +
                     std::to_string(chip.revision));
        sim::Testbed bed(
            {.chip = chip, .settings = {{"HevcEncEnable", std::to_string(int{wantsOwnInterface})}}});
        EXPECT_EQ(Offered(bed.OpenDx9()), offered);
        EXPECT_EQ(Offered(bed.OpenDx11()), offered);
    }
}

/// Without chroma, a stream has many zeros, and emulation prevention makes it longer. The test bed reports
/// pictures that exceed the output buffer.
TEST(EncoderSessions, HaveSpaceForStreamsThatGrowByEmulationPrevention) {
    sim::Testbed bed({.chip = sim::kChip143});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle surface =
        dx9.CreateSurface({.width = encode_test::kWidth, .height = encode_test::kHeight});
    sim::Frame frame = encode_test::DrawPicture(0);
    // Luma with many details, and no chroma at all.
    for (size_t i = 0; i < frame.planes[0].size(); ++i) frame.planes[0][i] = uint16_t(40 + i * 7 % 150);
    for (const size_t chroma : {1, 2}) std::ranges::fill(frame.planes[chroma], uint16_t{0});
    sim::DrawFrame(dx9.View(surface), frame);
    for (const PropertyFilm::Codec& codec : {kHevcCodec, kH264Codec}) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        PropertyFilm film(dx9, codec);
        EXPECT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        film.encoder.SetSurface(codec.input, surface);
        EXPECT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        const std::vector<sim::Frame> shown = film.Decode(film.stream);
        ASSERT_EQ(shown.size(), 1u);
        // The simulated engine codes such details with some loss.
        EXPECT_NEAR(shown[0].planes[0][0], frame.planes[0][0], 8);
        EXPECT_NEAR(shown[0].planes[1][0], 0, 8);
    }
}

/// Engines that read pictures directly assume the bit depth of the stream. Here the pictures have ten bits
/// and the stream eight, or the other way round, so the library must convert, which may change a value by up
/// to 2.
TEST(EncoderSessions, ConvertPicturesToTheBitDepthOfTheStream) {
    for (const sim::Chip& chip : {sim::ChipFor(142, 145), sim::kChip143, sim::kChip146}) {
        // Whether the pictures have ten bits. The stream has the other bit depth.
        for (const auto& [codec, fromTenBits] :
             {std::pair(kHevcCodec, false), {kHevcCodec, true}, {kH264Codec, true}}) {
            SCOPED_TRACE(testing::Message()
                         << "GPU family " << chip.family << ", " << encode_test::NameOf(codec.interface)
                         << (fromTenBits ? " from ten bits" : " to ten bits"));
            sim::Testbed bed({.chip = chip});
            PropertyFilm film(bed.OpenDx9(), codec, {.hasTenBits = fromTenBits});
            if (!fromTenBits) {  // the stream gets ten bits, instead of the default eight
                ASSERT_EQ(film.encoder.Set(encode_test::Hevc102::kHasTenBits, 1), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
            for (int i = 0; i < 2; ++i) ASSERT_EQ(film.Add(), 0u);
            constexpr uint32_t kInputFormat = 12, kDepth = 5;  // a packet, and the index of the bit depth
            constexpr uint32_t kEightBits = 0, kTenBits = 1;   // what the engine reads
            EXPECT_EQ(PacketsOf(bed.journal.submissions)[kInputFormat].back()[kDepth],
                      fromTenBits ? kEightBits : kTenBits);
            const std::vector<sim::Frame> shown = codec.decode(film.stream);
            ASSERT_EQ(shown.size(), 2u);
            // Compare in steps of eight bits. Values of ten bits are four times as large.
            const sim::Frame wanted = encode_test::DrawPicture(1);
            for (size_t plane = 0; plane < 3; ++plane) {
                for (size_t i = 0; i < wanted.planes[plane].size(); ++i) {
                    const int sample = shown[1].planes[plane][i];
                    ASSERT_NEAR(fromTenBits ? sample : sample / 4.0, wanted.planes[plane][i], 2) << i;
                }
            }
        }
    }
}

/// Hosts mark textures that displays can show below others. They may have the same layout as the rest.
TEST(EncoderSessions, EncodeTexturesMadeForUnderlays) {
    sim::Testbed bed({.chip = sim::kChip146});
    PropertyFilm film(bed.OpenDx11(), kHevcCodec, {.isForUnderlay = true});
    ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    EXPECT_EQ(film.Add(), 0u);
    EXPECT_TRUE(film.ShowsAll());
}

/// The graphics engine copies the picture. On Direct3D 9, the library makes the encode engine wait for it.
TEST(EncoderSessions, WaitUntilTheGraphicsEngineHasCopiedThePicture) {
    sim::Testbed bed({.chip = sim::kChip142});
    PropertyFilm film(bed.OpenDx9(), kHevcCodec);
    constexpr uint32_t kCopied = 1;  // a kind of input
    ASSERT_EQ(film.encoder.Set(encode_test::Hevc102::kInputKind, kCopied), 0u);
    ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    // The last such call makes the context of the encode engine wait.
    const sim::HostCall* const wait = bed.journal.Last(sim::Callback::ReleaseObject);
    ASSERT_TRUE(wait);
    EXPECT_EQ(wait->arguments[0], bed.journal.submissions.back().context);
}

/// An application that encodes through one of the interfaces, on a GPU that has all of them.
struct Application {
    explicit Application(const PropertyFilm::Codec& codec, bool wantsNotices = false)
        : hasNotices(wantsNotices && codec.interface != Interface::DecodeEngineHevc),
          film(bed.OpenDx9(), codec, {.callback = hasNotices ? &callback : nullptr}) {}

    /// Starts the session.
    uint32_t Start() { return film.encoder.SetState(sim::PropertyEncoder::kRunning); }
    /// Expects that the oldest picture is reported as lost.
    void ExpectLost() {
        EXPECT_EQ(film.encoder.PollStatus(), sim::PropertyEncoder::kFailed);
        film.ForgetLast();
    }
    void AwaitNotices(int expected) const { encode_test::AwaitCount(notices, expected); }

    const bool hasNotices;
    std::atomic<int> notices = 0;
    const sim::PropertyEncoder::Callback callback{
        &notices, [](void* context) { ++*static_cast<std::atomic<int>*>(context); }};
    sim::Testbed bed{{.chip = sim::kChip146, .settings = {{"HevcEncEnable", "1"}}}};
    sim::PacketEncodeEngine& engine = encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed);
    PropertyFilm film;
};

/// One allocation of the library fails at each start, whichever it is. The next start must succeed.
TEST(EncoderSessions, StartAfterAnAllocationHasFailed) {
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        Application app(codec);
        PropertyFilm& film = app.film;
        bool isMissing = true;  // memory for an allocation
        for (size_t nth = 1; isMissing; ++nth) {
            SCOPED_TRACE(testing::Message() << "allocation " << nth);
            {
                const FailingHeap heap(nth);
                app.Start();
                isMissing = heap.HasFailed();
            }
            ASSERT_EQ(app.Start(), 0u);
            EXPECT_EQ(film.Add(), 0u);
            EXPECT_EQ(film.encoder.SetState(sim::PropertyEncoder::kIdle), 0u);
        }
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The engine stops before a picture. The library must report the loss, and encode the next picture as after
/// a start. If the GPU is late, the picture that was submitted before the library could notice the loss is
/// lost, too.
TEST(EncoderSessions, ContinueAfterTheEngineLosesAPicture) {
    for (const PropertyFilm::Codec& codec : kCodecs)
        for (const bool isLate : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << encode_test::NameOf(codec.interface) << (isLate ? ", late" : ""));
            Application app(codec, /*wantsNotices=*/true);
            PropertyFilm& film = app.film;
            ASSERT_EQ(app.Start(), 0u);
            for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
            film.collects = false;  // the application fetches no outputs for now
            if (isLate) app.bed.gpu.Hold();
            app.engine.StopAfter(0);  // the engine executes no further picture until `StopAfter(UINT32_MAX)`
            ASSERT_EQ(film.Add(), 0u);
            if (isLate) {
                ASSERT_EQ(film.Add(), 0u);  // draws over the surface that the engine has read before
            }
            app.engine.StopAfter(UINT32_MAX);
            app.bed.gpu.Release();
            for (int lost = 0; lost < (isLate ? 2 : 1); ++lost) app.ExpectLost();
            EXPECT_EQ(film.encoder.PollStatus(), sim::PropertyEncoder::kNothingYet);
            // Encode the rest of ten pictures.
            for (int picture = isLate ? 5 : 4; picture < 10; ++picture) ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.ShowsAll());
            const int accepted = app.hasNotices ? 10 : 0;  // one interface has no notices
            app.AwaitNotices(accepted);
            EXPECT_EQ(app.notices, accepted) << "one notice for each accepted picture";
        }
}

/// Direct3D 9 hosts can drop commands silently: those of the first picture before the engine has started the
/// session, or so many that later pictures find no space.
TEST(EncoderSessions, ContinueAfterTheHostDropsPictures) {
    for (const PropertyFilm::Codec& codec : kCodecs)
        for (const int pictures : {1, 10}) {  // dropped ones
            SCOPED_TRACE(testing::Message()
                         << encode_test::NameOf(codec.interface) << ", " << pictures << " dropped");
            Application app(codec, /*wantsNotices=*/true);
            PropertyFilm& film = app.film;
            // The single one is the first picture. Ten come after a first one that the engine encodes.
            const bool isFirst = pictures == 1;
            if (isFirst) app.bed.gpu.Hold();
            ASSERT_EQ(app.Start(), 0u);
            if (!isFirst) {
                ASSERT_EQ(film.Add(), 0u);
            }
            film.collects = false;  // the application fetches no outputs for now
            app.bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1000);
            for (int picture = 0; picture < pictures; ++picture) ASSERT_EQ(film.Add(), 0u);
            // From now on, the host drops nothing.
            while (app.bed.faults.TakeFailure(sim::Callback::CommitCommandBuffer)) {
            }
            app.bed.gpu.Release();
            // One notice for the first picture, and at least one for those that were dropped.
            const int expected = app.hasNotices ? (isFirst ? 1 : 2) : 0;
            app.AwaitNotices(expected);
            EXPECT_GE(app.notices, expected) << "applications that poll only after a notice need one";
            for (int picture = 0; picture < pictures; ++picture) app.ExpectLost();
            film.collects = true;
            for (int picture = 0; picture < 3; ++picture) ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.ShowsAll());
        }
}

/// The test changes the engine's last report, so that it names a task that doesn't exist, or an invalid
/// offset in the output buffer. That picture must be reported as lost, and the next ones be encoded.
TEST(EncoderSessions, ContinueAfterInvalidReportsOfTheEngine) {
    for (const PropertyFilm::Codec& codec : kCodecs) {
        const bool isOwn = codec.interface == Interface::DecodeEngineHevc;
        Application app(codec);
        PropertyFilm& film = app.film;
        sim::Testbed& bed = app.bed;
        ASSERT_EQ(app.Start(), 0u);
        constexpr size_t kTask = 0, kOffset = 5;  // indices of 32-bit values in a report
        for (const size_t word : {kTask, kOffset}) {
            SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << ", value " << word);
            film.collects = false;  // the application fetches no outputs for now
            bed.gpu.Hold();
            ASSERT_EQ(film.Add(), 0u);
            bed.gpu.Release();
            // Finds the packet with the address of the ring for reports, its number of reports and their
            // size.
            const uint32_t ringPacket = isOwn ? 20 : 21;
            const std::vector<uint32_t>& words = bed.journal.submissions.back().dwords;
            size_t ring = 0;
            while (words[ring + 1] != ringPacket) ring += words[ring] / 4;  // size in bytes, then type
            ring += isOwn ? 2 : 3;  // to the address, before which encode engines expect a 1
            // The address has two values, the high one first. The number of reports follows.
            // The decode engine's own interface has reports of a fixed size.
            const uint32_t recordBytes = isOwn ? 384 : words[ring + 3];
            const auto bytes = bed.gpu.GetMemory().Resolve(uint64_t{words[ring]} << 32 | words[ring + 1],
                                                           8 + words[ring + 2] * recordBytes);
            // The ring begins with two indices, of which the second counts written reports.
            const size_t last = At<uint32_t>(bytes, 4) - 1;
            constexpr uint32_t kInvalid = 0x7FFFFFFF;  // neither a task nor an offset in the buffer
            Put(bytes, 8 + last * recordBytes + 4 * word, kInvalid);
            uint32_t status = 0;
            while (status == 0) status = film.encoder.PollStatus();  // headers may come first
            EXPECT_EQ(status, sim::PropertyEncoder::kFailed);
            film.ForgetLast();
            film.collects = true;
            for (int i = 0; i < 3; ++i) EXPECT_EQ(film.Add(), 0u);
        }
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The engine stops before the start of the session. Pictures that already wait can't be encoded, so they are
/// lost, but the session must start again for later ones.
TEST(EncoderSessions, ContinueAfterTheEngineLosesTheStartOfTheSession) {
    constexpr int kPictures = 12;
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        Application app(codec, /*wantsNotices=*/true);
        PropertyFilm& film = app.film;
        app.bed.gpu.Hold();
        ASSERT_EQ(app.Start(), 0u);
        app.engine.StopAfter(0);
        app.bed.gpu.RunNext();  // the start of the session, which the engine doesn't execute
        app.engine.StopAfter(UINT32_MAX);
        film.collects = false;  // the application fetches no outputs for now
        for (int i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
        // The first pictures are already submitted, and the others wait for space. While the application
        // fetches the lost ones, the library must not submit those that wait.
        app.bed.gpu.Release();
        const size_t sent = app.bed.journal.submissions.size();
        for (int i = 0; i < kPictures; ++i) app.ExpectLost();
        EXPECT_EQ(app.bed.journal.submissions.size(), sent)
            << "waiting pictures reach an engine without a session";
        app.bed.gpu
            .TakeFaults();  // the engine has reported the submitted ones, as it doesn't know the session
        film.collects = true;
        for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
        app.AwaitNotices(app.hasNotices ? kPictures + 3 : 0);
        EXPECT_EQ(app.notices, app.hasNotices ? kPictures + 3 : 0) << "one notice for each picture";
    }
}

/// Before the engine has started the session, the host drops two pictures one after the other, so that the
/// start is sent again. Then the engine loses the first start.
TEST(EncoderSessions, ContinueIfTheEngineExecutesOnlyTheRepeatedStart) {
    for (const PropertyFilm::Codec& codec : kHevcAndH264) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        Application app(codec);
        PropertyFilm& film = app.film;
        app.bed.gpu.Hold();
        app.bed.faults.GiveUpWaiting(true);  // a wait for the GPU doesn't make it continue
        ASSERT_EQ(app.Start(), 0u);
        film.collects = false;  // the application fetches no outputs for now
        for (int i = 0; i < 2; ++i) {
            app.bed.faults.Fail(sim::Callback::CommitCommandBuffer);
            ASSERT_EQ(film.Add(), 0u);
            film.ForgetLast();
        }
        // The third picture comes with the repeated start. The engine doesn't execute the first one.
        ASSERT_EQ(film.Add(), 0u);
        app.engine.StopAfter(0);
        ASSERT_TRUE(app.bed.gpu.RunNext());  // the first start
        app.engine.StopAfter(UINT32_MAX);
        app.bed.gpu.Release();
        for (int i = 0; i < 2; ++i) EXPECT_EQ(film.encoder.PollStatus(), sim::PropertyEncoder::kFailed);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Direct3D 9 hosts can drop any command buffer, or defer it until the next call. While the GPU works on, the
/// library can notice at once what is missing: only the picture in that buffer is lost, and no picture
/// reaches the engine before the start of the session.
TEST(EncoderSessions, LoseOnlyThePictureThatTheHostDrops) {
    using enum sim::Callback;
    for (const PropertyFilm::Codec& codec : kHevcAndH264) {
        // The host drops a command buffer if the first callback fails, and defers it if the second one does.
        for (const sim::Callback callback : {CommitCommandBuffer, ReleaseCommandBuffer}) {
            for (int after = 0; after < 4; ++after) {
                SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << ", "
                                                << sim::NameOf(callback) << " after " << after);
                Application app(codec);
                PropertyFilm& film = app.film;
                app.bed.gpu.Delay({sim::Engine::Packets});
                app.bed.faults.Fail(callback, /*times=*/1, after);
                ASSERT_EQ(app.Start(), 0u);
                film.collects = false;  // the application fetches no outputs for now
                constexpr int kPictures = 6;
                for (int i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
                // The first buffer has the start of the session, which is sent again. Each other one has a
                // picture, which is lost if the buffer is dropped.
                const size_t expected = kPictures - (callback == CommitCommandBuffer && after > 0);
                const auto haveAll = [&] {
                    film.Collect();
                    return film.Decode(film.stream).size() >= expected;
                };
                EXPECT_TRUE(platform::WaitUntil(haveAll, std::chrono::seconds(20)));
            }
        }
    }
}

/// The graphics engine copies pictures that have to wait for the encode engine. If a Direct3D 9 host drops
/// the copy, the picture must be refused, as otherwise the buffer's old contents would be encoded. If the
/// host only defers it, nothing may be lost.
TEST(EncoderSessions, RefusePicturesWhoseCopyTheHostDrops) {
    using enum sim::Callback;
    for (const PropertyFilm::Codec& codec : kHevcAndH264) {
        // The host drops a command buffer if the first callback fails, and defers it if the second one does.
        for (const sim::Callback callback : {CommitCommandBuffer, ReleaseCommandBuffer}) {
            for (const bool isGraphicsLate : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << encode_test::NameOf(codec.interface) << ", " << sim::NameOf(callback)
                             << (isGraphicsLate ? ", all engines late" : ""));
                Application app(codec);
                PropertyFilm& film = app.film;
                ASSERT_EQ(app.Start(), 0u);
                film.collects = false;  // the application fetches no outputs for now
                std::set<sim::Engine> late{sim::Engine::Packets};
                if (isGraphicsLate) late.insert(sim::Engine::Graphics);
                app.bed.gpu.Delay(late, std::chrono::seconds{1});
                // By the ninth picture, the encode engine has no more space, so that the others are copied.
                int refused = 0;
                for (int i = 0; i < 12; ++i) {
                    if (i >= 8) app.bed.faults.Fail(callback);  // the last four pictures
                    refused += film.Add() != 0;
                    app.bed.faults = {};
                }
                EXPECT_EQ(refused, callback == CommitCommandBuffer ? 4 : 0);
                EXPECT_TRUE(
                    platform::WaitUntil([&] { return bool(film.ShowsAll()); }, std::chrono::seconds(20)))
                    << film.ShowsAll().message();
            }
        }
    }
}

/// The graphics engine hasn't finished the copies of earlier pictures when the host drops one, and an
/// allocation may fail while the library checks that.
TEST(EncoderSessions, RefuseAPictureWhoseCopyIsDroppedWhileOthersArePending) {
    struct Case {
        int pictures;          ///< that are copied
        int dropped;           ///< the one whose copy the host drops
        int failedAllocation;  ///< 0: none
    };
    // The host drops the copy of a picture in the middle or near the end. In the last rows, the first to the
    // fourth allocation fails, too.
    for (const auto& [pictures, dropped, failedAllocation] :
         {Case{12, 7, 0}, {19, 18, 0}, {16, 14, 1}, {16, 14, 2}, {16, 14, 3}, {16, 14, 4}}) {
        for (const PropertyFilm::Codec& codec : kHevcAndH264) {
            SCOPED_TRACE(testing::Message()
                         << encode_test::NameOf(codec.interface) << ", " << dropped << " of " << pictures
                         << " dropped, failed allocation: " << failedAllocation);
            sim::Testbed bed({.chip = sim::kChip146});
            auto& device = bed.OpenDx9();
            sim::PropertyEncoder encoder(device, codec.interface);
            encoder.Set(codec.width, 320);
            encoder.Set(codec.height, 240);
            ASSERT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
            std::vector<sim::Frame> accepted;
            sim::ByteList stream;
            size_t taken = 0;
            // Fetches outputs, and returns whether there was one for each accepted picture.
            const auto takeAll = [&] {
                while (const auto output = encoder.Poll()) {
                    stream.insert(stream.end(), output->data.begin(), output->data.end());
                    ++taken;
                }
                return taken == accepted.size();
            };
            // The GPU does nothing until all pictures were passed, each on a surface of its own. The host
            // drops the copy of one, which must be refused, while all others are encoded.
            bed.gpu.StandStill();
            for (int i = 0; i < pictures; ++i) {
                const sim::Frame picture = encode_test::DrawPicture(20 + 17 * i);  // all of them differ
                const auto surface =
                    device.CreateSurface({.width = 320, .height = 240, .format = sim::kNv12});
                sim::DrawFrame(device.View(surface), picture);
                encoder.SetSurface(codec.input, surface);
                if (i == dropped) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
                if (i == dropped && failedAllocation != 0) bed.faults.FailAllocation(failedAllocation);
                if (encoder.Encode() == 0) accepted.push_back(picture);
                bed.faults = {};
            }
            bed.gpu.Release();
            EXPECT_TRUE(platform::WaitUntil(takeAll, std::chrono::seconds(20)));
            EXPECT_EQ(codec.decode(stream), accepted);
        }
    }
}

/// The host defers the commands of a picture, and the application closes the session. These commands
/// reference memory that is released then, so they must not reach the GPU later. The test bed reports it if
/// they do.
TEST(EncoderSessions, LeaveNoDeferredCommandsBehindWhenTheyClose) {
    for (const PropertyFilm::Codec& codec : {kHevcCodec, kDecodeEngineCodec}) {
        for (int after = 0; after < 12; ++after) {
            SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << " after " << after);
            Application app(codec);
            app.bed.gpu.Delay({sim::Engine::Packets, sim::Engine::Decode});
            app.bed.faults.Fail(sim::Callback::ReleaseCommandBuffer, /*times=*/1, after);
            ASSERT_EQ(app.Start(), 0u);
            app.film.collects = false;  // the application fetches no outputs for now
            for (int i = 0; i < 7; ++i) ASSERT_EQ(app.film.Add(), 0u);
        }
    }
}

/// Direct3D 11 hosts report that they defer commands. The engine gets them later, in addition to those of the
/// next picture.
TEST(EncoderSessions, LoseNoPictureWhoseCommandsADirect3D11HostDefers) {
    for (const PropertyFilm::Codec& codec : kCodecs) {
        for (int after = 0; after < 4; ++after) {
            SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << " after " << after);
            sim::Testbed bed({.chip = sim::kChip146, .settings = {{"HevcEncEnable", "1"}}});
            PropertyFilm film(bed.OpenDx11(), codec);
            // The host defers two successive command buffers.
            bed.faults.Fail(sim::Callback::DxxReleaseCommandBuffer, /*times=*/2, after);
            ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
            for (int i = 0; i < 4; ++i) EXPECT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.ShowsAll());
        }
    }
}

/// The host has reset the GPU, but keeps the device. A new simulated engine, which doesn't know the session,
/// stands for that.
TEST(EncoderSessions, RestartAfterAGpuReset) {
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        Application app(codec);
        PropertyFilm& film = app.film;
        ASSERT_EQ(app.Start(), 0u);
        for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
        encode_test::ReplaceEngine<sim::PacketEncodeEngine>(app.bed);
        film.collects = false;  // the application fetches no outputs for now
        // The library starts the session again after two pictures in a row are lost.
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(film.Add(), 0u);
            app.ExpectLost();
        }
        app.bed.gpu.TakeFaults();  // pictures without a session
        film.collects = true;
        for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Pictures wait for space in the engine. When there is some, the host refuses their submission ten times. An
/// application that fetches outputs only after a notice must still get all of them.
TEST(EncoderSessions, SubmitWaitingPicturesAgainWhenTheHostRefusesThem) {
    constexpr int kPictures = 6;
    for (const PropertyFilm::Codec& codec : kHevcAndH264) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        Application app(codec, /*wantsNotices=*/true);
        PropertyFilm& film = app.film;
        ASSERT_EQ(app.Start(), 0u);
        film.collects = false;  // the application fetches no outputs for now
        app.bed.gpu.Hold();
        for (int i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
        app.bed.gpu.Release();
        app.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, /*times=*/10);
        // After each notice, fetch the outputs that are ready, and nothing else.
        int coded = 0;
        for (int noticed = 0; coded < kPictures; ++noticed) {
            app.AwaitNotices(noticed + 1);
            ASSERT_GT(app.notices, noticed) << "no notice after " << coded << " pictures";
            while (const auto output = film.encoder.Poll()) {
                film.stream.insert(film.stream.end(), output->data.begin(), output->data.end());
                coded += output->isLast;
            }
        }
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Analyses three pictures, which come with a second picture and an output buffer.
template <typename Device>
void Analyze(Device& device, const encode_test::Subject& subject) {
    constexpr uint32_t kAnalyze = 11;
    const sim::SurfaceHandle surface = device.CreateSurface({.width = 512, .height = 512});
    sim::PropertyEncoder encoder(device, subject.interface);
    ASSERT_TRUE(encoder);
    for (const auto& [picture, id, value] : subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
    ASSERT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    for (int i = 0; i < 3; ++i) {
        for (const uint32_t id : subject.surfaces) EXPECT_EQ(encoder.SetSurface(id, surface), 0u);
        EXPECT_EQ(encoder.Command(kAnalyze), 0u);
    }
}

TEST(EncoderSessions, AnalyzePicturesWithoutEncodingThem) {
    const encode_test::Subject& subject = encode_test::kAnalysisSubject;
    for (const sim::Chip& chip : {sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        sim::Testbed bed({.chip = chip});
        Analyze(bed.OpenDx9(), subject);
        Analyze(bed.OpenDx11(), subject);
    }
}

/// A host that reports a surface's layout without a pitch gets an error, and the surface keeps its old
/// layout, with which it can still be encoded.
TEST(EncoderSessions, KeepTheSurfaceLayoutWhenTheHostReportsNoPitch) {
    // GPUs with the first encode engine, and with a newer one.
    sim::Testbed oldBed({.chip = sim::kChip130}), newBed({.chip = sim::kChip146});
    const auto reportWithoutPitch = [](sim::Dx11Device& device) {
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 512, .height = 512});
        const sim::SurfaceFacts facts = device.Facts(surface);
        // An NV12 surface with 512 rows of luma and 256 of chroma, but without `pitch`.
        const DxxSliceLayout layout{.resource = *device.PlaceOf(surface.resource),
                                    .allocation = facts.allocation,
                                    .gpuAddress = facts.address,
                                    .allRows = 768,
                                    .chromaRow = 512,
                                    .lumaRows = 512};
        constexpr uint32_t kFailed = 0x80004005;
        EXPECT_EQ(device.Call(&DxxFunctionTable::SetSliceLayout, &layout), kFailed);
        return surface;
    };
    sim::Dx11Device& oldDevice = oldBed.OpenDx11();
    sim::VideoEncoder encoder(oldDevice, {.width = 512, .height = 512});
    EXPECT_EQ(encoder.Encode(reportWithoutPitch(oldDevice)), 0u);
    reportWithoutPitch(newBed.OpenDx11());
    Analyze(newBed.OpenDx11(), encode_test::kAnalysisSubject);
}

/// The GPU has other work first, at whose end the computer sleeps and its clock is changed. No picture may be
/// missing afterwards, and a stopped engine isn't awaited for long.
TEST(EncoderSessions, LoseNoPictureWhileTheComputerSleeps) {
    constexpr int kPictures = 4;
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        platform::ManualClock clock;  // time advances only by this clock, and by sleeping
        Application app(codec);
        app.film.collects = false;  // the application fetches no outputs for now
        // Encodes four pictures, while the computer sleeps four times and its clock changes by `leap`, and
        // stops.
        const auto encode = [&](std::chrono::minutes leap) {
            ASSERT_EQ(app.Start(), 0u);
            app.bed.gpu.Hold();
            ASSERT_EQ(app.film.Add(), 0u);
            for (int i = 0; i < 4; ++i) {
                app.bed.gpu.Submit({.done = [&clock, leap] {
                    clock.Suspend(std::chrono::hours(8));
                    clock.ChangeTimeOfDay(leap);
                }});
            }
            for (int i = 1; i < kPictures; ++i) ASSERT_EQ(app.film.encoder.Encode(), 0u);
            EXPECT_EQ(app.film.encoder.SetState(sim::PropertyEncoder::kIdle), 0u);
        };
        for (const int minutes : {60, -1}) {
            encode(std::chrono::minutes(minutes));
            int pictures = 0;
            while (const auto output = app.film.encoder.Poll()) pictures += output->isLast;
            EXPECT_EQ(pictures, kPictures) << "clock changed by " << minutes << " minutes";
        }
        // The engine stops. Apart from the time in which the computer sleeps, the wait must end within five
        // seconds.
        app.engine.StopAfter(0);
        const int64_t start = platform::Ticks();
        encode(std::chrono::minutes(-1));
        const auto slept = 4 * std::chrono::hours(8) / std::chrono::seconds(1) * platform::kTicksPerSecond;
        EXPECT_LT(platform::Ticks() - start - slept, 5 * platform::kTicksPerSecond);
    }
}

/// The user may be waiting for the application to close, so the library may wait for the GPU only once, not
/// for each picture: one second, or two on the decode engine.
TEST(EncoderSessions, CloseAfterASingleTimeoutWhenTheGpuHangs) {
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        platform::ManualClock clock;  // time advances only by this clock, and by sleeping
        Application app(codec, /*wantsNotices=*/false);
        ASSERT_EQ(app.Start(), 0u);
        ASSERT_EQ(app.film.Add(), 0u);
        app.bed.gpu.StandStill();
        for (int i = 0; i < 3; ++i) ASSERT_EQ(app.film.encoder.Encode(), 0u);
        const int64_t start = platform::Ticks();
        // The interfaces have different numbers for the command that closes the session.
        const uint32_t destroy = codec.interface == encode_test::Interface::H264
                                     ? static_cast<uint32_t>(PropertyEncoderCommand::Destroy)
                                     : static_cast<uint32_t>(HevcEncoderCommand::Destroy);
        EXPECT_EQ(app.film.encoder.Command(destroy), 0u);
        const int seconds = codec.interface == encode_test::Interface::DecodeEngineHevc ? 2 : 1;
        // Half a second more is too little for a second wait.
        EXPECT_LT(platform::Ticks() - start, platform::kTicksPerSecond * (2 * seconds + 1) / 2);
        app.bed.gpu.Release();
    }
}

/// The application stops the session while pictures are pending. The GPU hangs for one and a half seconds at
/// first, and for ever the second time. Each picture must be returned, or reported as lost.
TEST(EncoderSessions, ReturnOrReportEachPendingPictureWhenTheyStop) {
    constexpr int kPictures = 4;
    for (const PropertyFilm::Codec& codec : kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        platform::ManualClock clock;  // time advances only by this clock, and by sleeping
        Application app(codec, /*wantsNotices=*/true);
        app.film.collects = false;  // the application fetches no outputs for now
        int accepted = 0;
        for (const bool isLost : {false, true}) {
            ASSERT_EQ(app.Start(), 0u);
            ASSERT_EQ(app.film.Add(), 0u);
            app.film.Collect();
            app.bed.gpu.Hold();
            // Work that takes 15 times 100 ms by the simulated clock.
            for (int i = 0; i < 15; ++i)
                app.bed.gpu.Submit({.done = [&clock] { clock.Suspend(std::chrono::milliseconds(100)); }});
            if (isLost) app.bed.gpu.StandStill();
            for (int i = 0; i < kPictures; ++i) ASSERT_EQ(app.film.encoder.Encode(), 0u);
            EXPECT_EQ(app.film.encoder.SetState(sim::PropertyEncoder::kIdle), 0u);
            // After a hang, pictures are reported as lost. Otherwise, they are returned.
            int pictures = 0;
            while (isLost && app.film.encoder.PollStatus() == sim::PropertyEncoder::kFailed) ++pictures;
            while (const auto output = app.film.encoder.Poll()) pictures += output->isLast;
            EXPECT_EQ(pictures, kPictures) << (isLost ? "hangs for ever" : "hangs for a while");
            accepted += app.hasNotices ? 1 + kPictures : 0;  // one notice for each
            EXPECT_EQ(app.notices, accepted) << (isLost ? "hangs for ever" : "hangs for a while");
            app.bed.gpu.Release();
        }
    }
}

}  // namespace
}  // namespace mmd::offered_sessions_test
