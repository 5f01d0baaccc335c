#include "frontend/d3d9/display_plane.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

#include "gpu/surface_bed.h"

namespace mmd::display_plane_test {
namespace {

using Answer = DisplayPlane::Answer;
using sim::Callback;

// A `DisplayPlane` shows surfaces on the overlay, a plane of the display above the desktop. `SurfaceBed` has
// a device of the library (`device`), the host's side of it (`dx9`), and the simulated host and display
// (`bed`).

/// A request for the surfaces that the plane shows in turn.
constexpr PlaneRequest kRing{.format = SurfaceFormat::XRGB8888,
                             .width = 64,
                             .height = 32,
                             .fewestSurfaces = 3,
                             .mode = PlaneMode::Immediate};

/// The last message with this record to the driver.
template <typename Record>
Record Last(const SurfaceBed& bed) {
    Record record;
    const sim::EscapeCall* const call = bed.bed.journal.Last(Record::kCode);
    EXPECT_TRUE(call);
    if (call) std::memcpy(&record, call->input.data(), sizeof(record));
    return record;
}

/// Sets the driver's answer to the query for overlay capabilities.
void SetCapabilities(SurfaceBed& bed, uint32_t capabilities) {
    constexpr uint32_t kOverlayAbilities = 0x06001103;
    constexpr size_t kOffset = 12;  // of the capabilities in the answer
    bed.bed.faults.Reply(kOverlayAbilities, [capabilities](auto, std::span<std::byte> answer) {
        std::memcpy(&answer[kOffset], &capabilities, sizeof(capabilities));
        return 0u;
    });
}

TEST(DisplayPlane, ShowsMovesAndFlipsThroughDriverEscapes) {
    SurfaceBed bed;
    DisplayPlane plane(bed.device);
    ASSERT_EQ(plane.Create(kRing), Status::Ok);
    plane.SetSourceId(3);  // number of the display
    plane.SetRects({1, 2, 41, 32});
    plane.SetDestColorKey(HostColorKey{5, 6});  // the lowest and the highest colour
    // The first picture, on surface 0, shows the plane, with its place, colour key and format.
    ASSERT_EQ(plane.QueueFlip(0), Answer::Done);
    EXPECT_EQ(bed.bed.displays.Get(bed.dx9.GraphicsStream()).flipsDone, 1u);
    ASSERT_EQ(plane.Show(0), Answer::Done);
    const auto shown = Last<OverlayShowEscape>(bed);
    EXPECT_EQ(shown.displaySource, 3u);
    EXPECT_EQ(shown.destination.right, 41);
    EXPECT_EQ(shown.description.destinationKeyHigh, 6u);
    constexpr uint32_t kXrgb = 1;  // the driver's number of the format
    EXPECT_EQ(shown.description.format, kXrgb);
    EXPECT_EQ(shown.description.pitch, 64u) << "in pixels";
    EXPECT_EQ(shown.description.flags, OverlayDescription::kShownByDriver);

    // Later ones are flips, which have numbers from 1 on: this is the second one, of surface 1.
    ASSERT_EQ(plane.QueueFlip(1), Answer::Done);
    ASSERT_EQ(plane.Flip(1), Answer::Done);
    EXPECT_EQ(Last<OverlayMoveEscape>(bed).flip, 2u) << "the new place is sent before the flip";
    EXPECT_EQ(Last<OverlayFlipEscape>(bed).flip, 2u);
    EXPECT_EQ(Last<OverlayFlipEscape>(bed).flags,
              uint32_t{OverlayFlipEscape::kAnswersBusy | OverlayFlipEscape::kFormatChanged});
    // Further flips report neither place nor format again.
    const size_t before = bed.bed.journal.escapes.size();
    plane.SetDestColorKey(HostColorKey{5, 6});
    EXPECT_EQ(plane.Flip(1), Answer::Done);
    EXPECT_EQ(bed.bed.journal.escapes.size(), before + 1) << "the same key is no change";
    EXPECT_EQ(Last<OverlayFlipEscape>(bed).flags, uint32_t{OverlayFlipEscape::kAnswersBusy});

    // Bits of the driver's answer: earlier flips are pending, the plane is locked, the GPU is still drawing.
    constexpr uint32_t kFull = 1, kLocked = 2, kDrawing = 4, kUnknown = 8;
    const std::pair<uint32_t, Answer> busy[] = {{kFull, Answer::Busy},
                                                {kLocked, Answer::Busy},
                                                {kDrawing, Answer::Waiting},
                                                {kLocked | kDrawing, Answer::Busy},
                                                {kUnknown, Answer::Failed}};
    for (const auto& [bits, answer] : busy) {
        bed.bed.faults.Reply(OverlayFlipEscape::kCode, [bits = bits](auto, std::span<std::byte> output) {
            constexpr size_t kBusy = 8;  // offset of these bits
            std::memcpy(&output[kBusy], &bits, sizeof(bits));
            return 0u;
        });
        EXPECT_EQ(plane.Flip(1), answer) << bits;
    }
    // The plane is hidden once, so the second call sends no message.
    EXPECT_EQ(plane.Hide(), Answer::Done);
    EXPECT_EQ(plane.Hide(), Answer::Done);
    constexpr uint32_t kHideOverlay = 0x06000E03;
    EXPECT_EQ(std::ranges::count(bed.bed.journal.escapes, kHideOverlay, &sim::EscapeCall::code), 1);
}

TEST(DisplayPlane, SendsHdrMetadataWithTheFlip) {
    SurfaceBed bed;
    DisplayPlane plane(bed.device);
    // Surfaces for HDR have ten bits for each component.
    PlaneRequest request = kRing;
    request.format = SurfaceFormat::AYUV8888;
    request.tenBits = true;
    constexpr uint32_t kFirstDisplay = 0xFFFFFFFF, kMissingDisplay = 6;
    ASSERT_EQ(plane.CreateForSource(kFirstDisplay, request), Status::Ok);
    EXPECT_EQ(plane.GetBuffer(0)->GetWidth(), 1920u) << "the display's width";
    plane.QueueFlip(2);
    ASSERT_EQ(plane.Flip(2, {.metadata = {{7, 8, 9, 10, 11}}, .isInterlaced = true}), Answer::Done);
    const auto flip = Last<OverlayFlipEscape>(bed);
    constexpr uint32_t kHdr = 2, kTenBitYuv = 0x2AAA;  // a colour space, and the driver's number of a format
    EXPECT_EQ(flip.colors, kHdr);
    EXPECT_EQ(flip.format, kTenBitYuv);
    EXPECT_EQ(flip.metadata[4], 11u);
    EXPECT_EQ(flip.interlaced, 1u);
    EXPECT_EQ(DisplayPlane(bed.device).CreateForSource(kMissingDisplay, request), Status::Failed);
}

TEST(DisplayPlane, FlipsThroughTheCommandStreamIfTheDisplayReadsIt) {
    constexpr uint32_t kTakesStates = 1, kTakesRecords = 2;  // the two forms that displays read
    for (const uint32_t capabilities : {kTakesStates, kTakesRecords}) {
        SurfaceBed bed;
        SetCapabilities(bed, capabilities);
        DisplayPlane plane(bed.device);
        ASSERT_EQ(plane.CreateForHost(SurfaceFormat::XRGB8888), Status::Ok);
        plane.SetRects({1, 2, 3, 4});
        ASSERT_EQ(plane.QueueFlip(1), Answer::Done);
        EXPECT_EQ(plane.Flip(1), Answer::Done);
        // The commands reference the surface, once for a state and twice for a record. By the kind of the
        // reference, the host finds the data.
        constexpr uint32_t kInState = 177, kInRecord = 182;
        const sim::SentWork& sent = bed.bed.journal.submissions.back();
        const uint32_t kind = capabilities == kTakesStates ? kInState : kInRecord;
        const ptrdiff_t references = capabilities == kTakesStates ? 1 : 2;
        EXPECT_EQ(std::ranges::count(sent.references, kind,
                                     [](const sim::Relocation& reference) { return reference.low.kind; }),
                  references);
        // The state begins with its own size.
        const auto state = std::ranges::find(sent.dwords, uint32_t{sizeof(OverlayState)});
        ASSERT_GE(sent.dwords.end() - state, std::ptrdiff_t{sizeof(OverlayState) / 4});
        OverlayState told;
        std::memcpy(static_cast<void*>(&told), &*state, sizeof(told));
        EXPECT_EQ(told.flip, 1u);
        EXPECT_EQ(told.destination.bottom, 4);
        // No callback of the host is needed.
        EXPECT_EQ(bed.bed.journal.Last(Callback::UpdateOverlay), nullptr);
        EXPECT_EQ(bed.bed.journal.Last(Callback::FlipOverlay), nullptr);
    }
}

}  // namespace
}  // namespace mmd::display_plane_test
