#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <utility>
#include <vector>

#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"
#include "mmd/display_records.h"
#include "mmd/overlay_records.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd::composed_display_test {
namespace {

using enum CompositionFunction;
using enum CompositionResult;
using Opening = CompositionOpening;

// `dx9.CreateSurface` creates a surface at the host, which is NV12 unless a format is given. Displays are
// given by width, height, bits per pixel, refresh rate, and whether they are interlaced.

/// An application that composes frames for the overlay, which is a plane of the display above the desktop.
/// For each frame it sends `SetOutput`, `SetStreams` and `Blt`, and shows it with `Present`. `surface = 1` in
/// a record says that the surface comes with the command, and `views[0][0]` is the first stream, of the only
/// view of frames that aren't stereo.
struct Application {
    explicit Application(const sim::HostDescription& description = {}) : bed(description) { Begin(); }

    void Begin() {
        HostExtensionRequest request;
        request.guid = &CompositionCommand::kGuid;
        EXPECT_EQ(dx9.Call<DeviceEntry::CreateExtensionDevice>(request), host_result::kOk);
        blit.extension = request.extension;
    }

    /// Sends a command with its record, which gets the library's answer unless it is constant.
    template <typename Record>
    CompositionResult Run(CompositionFunction function, Record&& record) {
        call.function = function;
        std::memcpy(call.record.data(), &record, sizeof(record));
        blit.data = &call;
        EXPECT_EQ(dx9.Call<DeviceEntry::ExtensionExecute>(blit), host_result::kOk);
        if constexpr (!std::is_const_v<std::remove_reference_t<Record>>)
            std::memcpy(&record, call.record.data(), sizeof(record));
        return call.result;
    }
    CompositionResult Open(uint32_t flags = 0, uint64_t window = 0, uint32_t stereoMode = 0) {
        struct {
            Opening opening;
            CompositionOpened opened{};
        } open{{.flags = flags | Opening::kDrawsToOverlay, .window = window, .stereoMode = stereoMode}};
        return Run(CompositionFunction::Open, open);
    }
    /// Composes a frame with one colour for each view, in the upper left part of the output. Frames that
    /// aren't stereo only have the first view, which is red.
    void Compose(const CompositionOutput& output, uint32_t color = 0xFFFF0000, uint32_t second = 0xFF0000FF) {
        EXPECT_EQ(Run(SetOutput, output), Ok);
        blit.samples = &none;
        blit.sampleCount = 1;
        for (const auto& [function, shade] :
             {std::pair{SetStreams, color}, std::pair{SetSecondStreams, second}}) {
            CompositionStreams streams;
            streams.count = 1;
            for (auto& view : streams.views)
                view[0] = {.kind = CompositionStream::kPlane,
                           .flags = CompositionStream::kIsColor,
                           .destination = {0, 0, 40, 20},
                           .color = shade};
            const bool isShown =
                function == SetStreams || (output.flags & CompositionOutput::kFirstView) != 0;
            if (isShown) {
                EXPECT_EQ(Run(function, streams), Ok);
            }
        }
        EXPECT_EQ(Run(Blt, CompositionRequest{}), Ok);
    }
    /// A pixel of the overlay's surface number `buffer`; `second`: of the view for the other eye.
    uint32_t PixelAt(uint32_t x, uint32_t y, bool second = false, uint32_t buffer = 0) {
        const auto* const surface = static_cast<const Dx9VideoSurface*>(
            dx9.Library()->Get<DisplayPlane>()->GetBuffer(buffer, second));
        uint32_t pixel = 0;
        std::memcpy(&pixel, &dx9.View({surface->Resource(), surface->Subresource()}).Row(0, y)[4 * x], 4);
        return pixel;
    }
    /// The last message with this record to the driver.
    template <typename Record>
    Record Last() {
        Record record;
        const sim::EscapeCall* const sent = bed.journal.Last(Record::kCode);
        EXPECT_TRUE(sent);
        if (sent) std::memcpy(&record, sent->input.data(), sizeof(record));
        return record;
    }
    void Close() {
        EXPECT_EQ(dx9.Call<DeviceEntry::DestroyExtensionDevice>(blit.extension), host_result::kOk);
    }
    /// Connects `displays` instead of the current ones, rotated by so many quarter turns, and sends the
    /// host's event for it.
    void Connect(const std::vector<platform::DisplayMode>& displays, uint32_t quarters = 0) {
        constexpr uint32_t kDisplays = 5;
        const std::array<std::byte, 1024> data{};  // an empty event: the library asks the driver
        bed.ConnectDisplays(displays, {quarters});
        bed.Entries().PostEvent(dx9.Library(), kDisplays, data.data());
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    HostExtensionBlit blit;
    CompositionCall call;
    const HostVideoSample none{};
};

constexpr uint32_t kRgb = 0xFFFFFF;  // the bits of a pixel without alpha
const std::vector<platform::DisplayMode> kSmall{{640, 360, 32, 60, false}};

/// A display that rotates, grows, shrinks and disappears at random.
struct RestlessDisplay {
    uint32_t Pick(size_t count) { return static_cast<uint32_t>(random() % count); }
    /// Gives the display another size and rotation, or unplugs it.
    void Change(bool isThere) {
        constexpr std::array<std::array<uint32_t, 2>, 4> kSizes{
            {{640, 360}, {320, 200}, {800, 600}, {480, 480}}};
        quarters = Pick(4);
        size = desktop = kSizes[Pick(kSizes.size())];
        if (quarters % 2 == 1) std::swap(desktop[0], desktop[1]);
        std::vector<platform::DisplayMode> modes;
        if (isThere) modes.push_back({size[0], size[1], 32, 60, false});
        app.Connect(modes, quarters);
    }
    CompositionRect Whole() const { return {0, 0, int32_t(desktop[0]), int32_t(desktop[1])}; }

    Application& app;
    std::mt19937 random;
    std::array<uint32_t, 2> size{640, 360};  ///< of the display, and thus of the overlay's surfaces
    std::array<uint32_t, 2> desktop = size;  ///< size of the rotated desktop
    uint32_t quarters = 0;                   ///< rotation in quarter turns
};

/// The display always has 640 x 360 pixels. What is at the upper left of the desktop lies in another corner
/// of a rotated display.
TEST(ComposedOverlay, IsRotatedWithTheDisplay) {
    struct Case {
        uint32_t turns;                  // clockwise, by 90 degrees each
        std::array<uint32_t, 2> inside;  // position of the desktop's pixel 30, 5 on the plane
        HostRect place;                  // position of the rectangle 0, 0, 80, 50
    };
    constexpr Case kCases[] = {{0, {30, 5}, {0, 0, 80, 50}},
                               {1, {634, 30}, {590, 0, 640, 80}},
                               {2, {609, 354}, {560, 310, 640, 360}},
                               {3, {5, 329}, {0, 280, 50, 360}}};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        for (const auto& [turns, inside, place] : kCases) {
            SCOPED_TRACE(std::to_string(90 * turns) + " degrees on " + std::to_string(chip.family));
            Application app({.chip = chip, .displays = kSmall, .displayTurns = {turns}});
            ASSERT_EQ(app.Open(), Ok);
            app.Compose({.target = {0, 0, 80, 50}});
            EXPECT_EQ(app.PixelAt(inside[0], inside[1]) & kRgb, 0xFF0000u);
            EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
            const HostRect shown = app.Last<OverlayShowEscape>().destination;
            EXPECT_EQ(shown.left, place.left);
            EXPECT_EQ(shown.top, place.top);
            EXPECT_EQ(shown.right, place.right);
            EXPECT_EQ(shown.bottom, place.bottom);
        }
    }
}

/// Chroma of the video is sited at the left one of four pixels, which is at another side on a rotated
/// display. Colours are linear gradients, so the colour at each point is known: blue changes from the left,
/// red from the top.
TEST(ComposedOverlay, KeepsChromaAlignedWithLumaOnRotatedDisplays) {
    constexpr uint32_t kWidth = 64, kHeight = 48;
    constexpr uint32_t kEdge = 8;  // pixels at the edges, where filters have no neighbours, aren't compared
    constexpr CompositionRect kAll{0, 0, kWidth, kHeight};
    const auto valueAt = [](double pixel) { return 60 + 2.1 * pixel; };
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146})
        for (const uint32_t turns : {0u, 1u, 2u, 3u}) {
            SCOPED_TRACE(std::to_string(90 * turns) + " degrees on " + std::to_string(chip.family));
            Application app({.chip = chip, .displays = kSmall, .displayTurns = {turns}});
            ASSERT_EQ(app.Open(), Ok);
            ASSERT_EQ(app.Run(SetOutput, CompositionOutput{.target = kAll}), Ok);
            // Draws the video: grey luma, Cb that rises to the right, and Cr that rises downwards.
            const sim::SurfaceHandle film = app.dx9.CreateSurface({.width = kWidth, .height = kHeight});
            for (uint32_t y = 0; y < kHeight; ++y) {
                std::ranges::fill(app.dx9.View(film).Row(0, y), std::byte{126});
                for (uint32_t x = 0; x < kWidth && y < kHeight / 2; x += 2) {
                    const auto pair = app.dx9.View(film).Row(1, y).subspan(x, 2);
                    pair[0] = std::byte(std::lround(valueAt(x + 0.5)));
                    pair[1] = std::byte(std::lround(valueAt(2 * y + 1)));
                }
            }
            // Shows it unscaled.
            const HostVideoSample sample{.resource = film.resource, .subresource = film.subresource};
            app.blit.samples = &sample;
            app.blit.sampleCount = 1;
            CompositionStreams streams;
            streams.count = 1;
            constexpr uint32_t kBt601 = 1;
            streams.views[0][0] = {.flags = CompositionStream::kHasColors,
                                   .surface = 1,
                                   .source = kAll,
                                   .destination = kAll,
                                   .matrix = kBt601};
            ASSERT_EQ(app.Run(SetStreams, streams), Ok);
            ASSERT_EQ(app.Run(Blt, CompositionRequest{}), Ok);
            // Converts what is shown back to chroma (BT.601), and adds up the differences.
            double blue = 0, red = 0, count = 0;
            for (uint32_t y = kEdge; y < kHeight - kEdge; ++y)
                for (uint32_t x = kEdge; x < kWidth - kEdge; ++x, ++count) {
                    constexpr double kLuma = 1.164 * (126 - 16);
                    constexpr uint32_t kRight = 639, kBottom = 359;  // the last column and row
                    // Where the display has the pixel x, y of the desktop, for each rotation.
                    const std::array<std::array<uint32_t, 2>, 4> places{
                        {{x, y}, {kRight - y, x}, {kRight - x, kBottom - y}, {y, kBottom - x}}};
                    const uint32_t shown = app.PixelAt(places[turns][0], places[turns][1]);
                    blue += 128 + ((shown & 0xFF) - kLuma) / 2.017 - valueAt(x + 0.5);
                    red += 128 + ((shown >> 16 & 0xFF) - kLuma) / 1.596 - valueAt(y + 0.5);
                }
            // If chroma were off by half a pixel, the mean difference would be 1.
            EXPECT_NEAR(blue / count, 0, 0.4);
            EXPECT_NEAR(red / count, 0, 0.4);
        }
}

TEST(ComposedOverlay, FillsTheDisplayAfterAModeChange) {
    Application app({.displays = kSmall});
    ASSERT_EQ(app.Open(), Ok);
    for (const auto& [width, height] : {std::pair(640, 360), {1280, 720}, {360, 640}}) {
        SCOPED_TRACE(width);
        app.Connect({{uint32_t(width), uint32_t(height), 32, 60, false}});
        app.Compose({.target = {0, 0, width, height}});  // paused players draw no other frame
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
        EXPECT_EQ(app.PixelAt(30, 5) & kRgb, 0xFF0000u);
        const HostRect shown = app.Last<OverlayShowEscape>().destination;
        EXPECT_EQ(shown.right, width);
        EXPECT_EQ(shown.bottom, height);
    }
}

/// Displays rotate, grow, shrink, disappear and come back, while the player draws ahead, waits, or presents
/// everything that it has drawn.
TEST(ComposedOverlay, FillsTheDisplayWithTheFirstFrameAfterRandomChanges) {
    Application app({.displays = kSmall});
    ASSERT_EQ(app.Open(Opening::kNeverWaits), Ok);
    RestlessDisplay display{app, std::mt19937(3)};
    const auto& size = display.size;
    uint32_t waiting = 0;  // frames that were drawn and not presented
    bool isThere = true;
    // the display's size and rotation at the last picture; empty if there was no display
    std::optional<std::pair<std::array<uint32_t, 2>, uint32_t>> known;
    for (uint32_t round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        if (display.Pick(4) == 0) {
            isThere = display.Pick(5) != 0;
            display.Change(isThere);
        }
        // The player draws a frame. It may only fail without a display, or while all surfaces wait to be
        // shown.
        const bool isNew = known != std::pair(size, display.quarters);
        if (display.Pick(3) != 0) {
            const CompositionRect all = display.Whole();
            const CompositionResult result = app.Run(SetOutput, CompositionOutput{.target = all});
            if (!isThere) {
                EXPECT_NE(result, Ok);
                known.reset();
                continue;
            }
            if (result == NoFreeSurface) {
                EXPECT_FALSE(isNew) << "the first frame after a change is never refused";
                EXPECT_GT(waiting, 0u);
            } else {
                // Fills the frame with a colour that is the number of the round.
                ASSERT_EQ(result, Ok);
                CompositionStreams streams;
                streams.count = 1;
                streams.views[0][0] = {.kind = CompositionStream::kPlane,
                                       .flags = CompositionStream::kIsColor,
                                       .destination = all,
                                       .color = 0xFF000000 | round};
                app.blit.samples = &app.none;
                app.blit.sampleCount = 1;
                EXPECT_EQ(app.Run(SetStreams, streams), Ok);
                EXPECT_EQ(app.Run(Blt, CompositionRequest{}), Ok);
                ++waiting;
            }
            known = {size, display.quarters};
            // The first frame after a change fills the new display.
            if (isNew) {
                EXPECT_EQ(app.PixelAt(size[0] - 1, size[1] - 1) & kRgb, round);
                EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
                --waiting;
                const HostRect shown = app.Last<OverlayShowEscape>().destination;
                EXPECT_EQ(shown.right, int32_t(size[0]));
                EXPECT_EQ(shown.bottom, int32_t(size[1]));
                EXPECT_EQ(app.Last<OverlayShowEscape>().description.width, size[0]);
            }
        }
        // Every drawn picture may be presented, also one that was drawn for a display that has changed since.
        if (isThere && known == std::pair(size, display.quarters) && waiting != 0 && display.Pick(2) == 0) {
            EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
            --waiting;
        }
    }
}

/// The display may also change between the calls for a frame. That frame is dropped or shown, and the next
/// one fills the display.
TEST(ComposedOverlay, ShowsTheNextFrameIfTheDisplayChangesDuringComposition) {
    Application app({.displays = kSmall});
    ASSERT_EQ(app.Open(Opening::kNeverWaits), Ok);
    RestlessDisplay display{app, std::mt19937(5)};
    const sim::SurfaceHandle film = app.dx9.CreateSurface({.width = 64, .height = 48});
    const std::array surfaces{HostVideoSample{.resource = film.resource, .subresource = film.subresource},
                              app.none};
    app.blit.samples = surfaces.data();
    app.blit.sampleCount = 2;
    // Composes a frame in four calls, and changes the display after call number `changesAt`; 4: never.
    const auto compose = [&](size_t changesAt, uint32_t color) {
        const auto turn = [&](size_t step) {
            if (step == changesAt) display.Change(display.Pick(3) != 0);
        };
        const CompositionRect all = display.Whole();
        std::array<CompositionResult, 4> results{};
        results[0] = app.Run(SetOutput, CompositionOutput{.target = all});
        turn(0);
        // A field of an interlaced video, hidden by a colour from which the test recognises the frame. Two
        // colours in a row are the upper and the lower field of the same picture, which lasts 40 ms.
        CompositionStreams streams;
        streams.count = 2;
        streams.views[0][0] = {.field = 1 + color % 2,
                               .flags = CompositionStream::kHasTimes,
                               .surface = 1,
                               .source = {0, 0, 64, 48},
                               .destination = all,
                               .startTime = 400'000 * (color / 2 + 1),
                               .endTime = 400'000 * (color / 2 + 2)};
        streams.views[0][1] = {.kind = CompositionStream::kPlane,
                               .flags = CompositionStream::kIsColor,
                               .destination = all,
                               .color = 0xFF000000 | color};
        results[1] = app.Run(SetStreams, streams);
        turn(1);
        results[2] = app.Run(Blt, CompositionRequest{});
        turn(2);
        results[3] = app.Run(Present, CompositionPresentation{});
        turn(3);
        return results;
    };
    constexpr size_t kNever = 4;
    for (uint32_t round = 1; round < 40; ++round) {
        SCOPED_TRACE(round);
        // A frame during which the display changes, and one that isn't disturbed.
        compose(display.Pick(4), 2 * round);
        display.Change(/*isThere=*/true);
        for (const CompositionResult result : compose(kNever, 2 * round + 1)) EXPECT_EQ(result, Ok);
        // If the display is unchanged, the library keeps its surfaces and shows the next one.
        const auto shows = [&](uint32_t buffer) {
            return (app.PixelAt(display.size[0] - 1, display.size[1] - 1, /*second=*/false, buffer) & kRgb) ==
                   2 * round + 1;
        };
        EXPECT_TRUE(shows(0) || shows(1) || shows(2));
        EXPECT_EQ(app.Last<OverlayShowEscape>().description.width, display.size[0]);
    }
}

/// The first application's display is unplugged while its frames wait, and another application opens the
/// overlay.
TEST(ComposedOverlay, RefusesFramesOfTheApplicationThatLostTheOverlay) {
    Application app({.displays = kSmall});
    const HostHandle first = app.blit.extension;
    ASSERT_EQ(app.Open(), Ok);
    app.Compose({.target = {0, 0, 80, 50}});
    app.Connect({});
    EXPECT_NE(app.Run(SetOutput, CompositionOutput{.target = {0, 0, 80, 50}}), Ok);
    app.Connect(kSmall);

    // The second application shows a frame. What the first one then presents must not reach the driver.
    app.Begin();
    ASSERT_EQ(app.Open(), Ok);
    app.Compose({.target = {0, 0, 60, 40}});
    ASSERT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
    const size_t sent = app.bed.journal.escapes.size();
    app.blit.extension = first;
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok) << "the frame is dropped";
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Refused);
    EXPECT_EQ(app.bed.journal.escapes.size(), sent);
}

/// The colour key of an earlier overlay no longer applies.
TEST(ComposedOverlay, UsesTheColorKeyOfTheCurrentWindow) {
    constexpr uint32_t kKey = 0x102030;
    Application app;
    // An earlier overlay has left other keys.
    app.dx9.Library()->Get<DisplayPlane>()->SetSourceColorKey(HostColorKey{1, 2});
    app.dx9.Library()->Get<DisplayPlane>()->SetDestColorKey(HostColorKey{3, 4});
    struct {
        Opening opening{.flags = Opening::kDrawsToOverlay, .desktopKey = kKey};
        CompositionOpened opened{};
    } open;
    ASSERT_EQ(app.Run(CompositionFunction::Open, open), Ok);
    app.Compose({.target = {0, 0, 80, 50}});
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
    const OverlayDescription shown = app.Last<OverlayShowEscape>().description;
    EXPECT_EQ(shown.destinationKeyOn, 1u);
    EXPECT_EQ(shown.destinationKeyLow, kKey);
    EXPECT_EQ(shown.destinationKeyHigh, kKey);
    EXPECT_EQ(shown.sourceKeyOn, 0u);
}

/// If the driver refuses to hide the plane, the display still reads its surfaces, so they must be kept.
TEST(ComposedOverlay, FreesItsSurfacesOnlyAfterTheDriverHidesTheOverlay) {
    constexpr uint32_t kHide = 0x06000E03;  // the message that hides the overlay
    Application app({.displays = kSmall});
    const auto countBuffers = [&] { return app.dx9.Library()->Get<DisplayPlane>()->GetBufferCount(); };
    ASSERT_EQ(app.Open(), Ok);
    app.Compose({.target = {0, 0, 80, 50}});
    ASSERT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
    app.bed.faults.FailEscape(kHide);
    app.Close();
    EXPECT_NE(countBuffers(), 0u);

    // The next application hides the old overlay first, with a second message.
    app.Begin();
    EXPECT_EQ(app.Open(), Ok) << "the plane gives way to the next frames";
    EXPECT_EQ(std::ranges::count(app.bed.journal.escapes, kHide, &sim::EscapeCall::code), 2);
    app.Close();
    EXPECT_EQ(countBuffers(), 0u);
}

TEST(ComposedOverlay, AppearsOnTheDisplayThatShowsTheWindow) {
    sim::HostDescription host{
        .displays = {{1920, 1080, 32, 60, false}, {640, 360, 32, 120, false}, {1920, 1080, 32, 24, false}}};
    constexpr uint64_t kWindow = 7, kOtherWindow = 8;
    host.machine.windows = {{kWindow, "\\\\.\\DISPLAY2"}, {kOtherWindow, "\\\\.\\DISPLAY3"}};
    Application app(host);
    // Displays with stereo modes are listed in two lists: alternating pictures, and pictures above each
    // other. The display of the first window has the former at 120 Hz, that of the second one the latter at
    // 24 Hz.
    for (const size_t list : {0, 1}) {
        CompositionQuery query{.window = kWindow + list};
        ASSERT_EQ(app.Run(QueryCaps, query), Ok);
        EXPECT_NE(query.caps.flags & CompositionCaps::kHasOverlay, 0u);
        EXPECT_EQ(query.caps.displayModes[list].count, 1u);
        EXPECT_EQ(query.caps.displayModes[list].entries[0].rate, list == 0 ? 120u : 24u);
        EXPECT_EQ(query.caps.displayModes[1 - list].count, 0u);
    }
    // Frames for the first window go to its display, which is number 1, counted from 0.
    ASSERT_EQ(app.Open(/*flags=*/0, kWindow), Ok);
    app.Compose({.target = {0, 0, 80, 50}});
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
    EXPECT_EQ(app.Last<OverlayShowEscape>().displaySource, 1u);
    EXPECT_EQ(app.Last<OverlayShowEscape>().description.width, 640u);

    // A computer whose displays have no overlay.
    Application without({.overlay = false});
    CompositionQuery query;
    ASSERT_EQ(without.Run(QueryCaps, query), Ok);
    EXPECT_EQ(query.caps.flags & CompositionCaps::kHasOverlay, 0u);
    EXPECT_EQ(without.Open(), NotSupported);
}

TEST(ComposedOverlay, ShowsStereoFramesWithAViewForEachEye) {
    constexpr uint32_t kPairs = 1, kOtherPairs = 7;  // stereo modes with a picture for each eye
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        Application app({.chip = chip, .displays = kSmall});
        ASSERT_EQ(app.Open(Opening::kStereo, /*window=*/0, kPairs), Ok);
        constexpr uint32_t kBoth = CompositionOutput::kFirstView | CompositionOutput::kSecondView |
                                   CompositionOutput::kViewsChangePlaces;
        // `Compose` makes the first view red, and the second one blue.
        app.Compose({.flags = kBoth, .target = {0, 0, 80, 50}});
        EXPECT_EQ(app.PixelAt(10, 10) & kRgb, 0xFF0000u);
        EXPECT_EQ(app.PixelAt(10, 10, /*second=*/true) & kRgb, 0x0000FFu);
        EXPECT_EQ(app.Last<DisplayStreamEscape>().action, uint32_t{DisplayStreamEscape::kStart});
        app.Close();
        EXPECT_EQ(app.Last<DisplayStreamEscape>().action, uint32_t{DisplayStreamEscape::kStop});
    }
    // The driver refuses to switch the display to stereo.
    Application refused;
    refused.bed.faults.Reply(DisplayStreamEscape::kCode, [](auto, auto) { return 1u; });
    EXPECT_EQ(refused.Open(Opening::kStereo, /*window=*/0, kOtherPairs), Refused);
}

TEST(ComposedOverlay, RequestsARefreshRateThatMatchesTheVideo) {
    struct Case {
        float rate;                       ///< of the video, in pictures a second
        uint32_t kind;                    ///< of the message to the driver
        uint32_t numerator, denominator;  ///< of the refresh rate in that message
    };
    // The first request begins with `kStart`, and all others only update it. Whole rates are sent as such,
    // those that are a thousandth lower over 1001, and all others in thousandths.
    constexpr Case kCases[] = {{29.97f, DisplayRateEscape::kStart, 30'000, 1001},
                               {25, DisplayRateEscape::kUpdate, 25, 1},
                               {12.5f, DisplayRateEscape::kUpdate, 12'500, 1000}};
    Application app;
    ASSERT_EQ(app.Open(), Ok);
    const sim::SurfaceHandle video = app.dx9.CreateSurface({.width = 32, .height = 16, .format = sim::kNv12});
    HostVideoSample sample;
    sample.resource = video.resource;
    sample.subresource = video.subresource;
    // Shows a frame of a video with this rate.
    const auto play = [&](float rate) {
        EXPECT_EQ(app.Run(SetOutput, CompositionOutput{.target = {0, 0, 32, 16}}), Ok);
        CompositionStreams streams;
        streams.count = 1;
        streams.views[0][0] = {.flags = CompositionStream::kHasRate,
                               .rate = rate,
                               .surface = 1,
                               .source = {0, 0, 32, 16},
                               .destination = {0, 0, 32, 16}};
        app.blit.samples = &sample;
        app.blit.sampleCount = 1;
        EXPECT_EQ(app.Run(SetStreams, streams), Ok);
        EXPECT_EQ(app.Run(Blt, CompositionRequest{}), Ok);
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), Ok);
    };
    const auto countRequests = [&] {
        return std::ranges::count(app.bed.journal.escapes, DisplayRateEscape::kCode, &sim::EscapeCall::code);
    };
    // The driver refuses the first request.
    app.bed.faults.FailEscape(DisplayRateEscape::kCode);
    play(kCases[0].rate);
    for (const auto& [rate, kind, numerator, denominator] : kCases) {
        const auto count = countRequests();
        play(rate);
        EXPECT_EQ(countRequests(), count + 1) << "sent with each frame, also after a refusal";
        const auto request = app.Last<DisplayRateEscape>();
        EXPECT_EQ(request.kind, kind);
        EXPECT_EQ(request.numerator, numerator);
        EXPECT_EQ(request.denominator, denominator);
        play(rate);
        EXPECT_EQ(countRequests(), count + 2) << "sent again, though the rate is the same";
        EXPECT_EQ(app.Last<DisplayRateEscape>().kind, uint32_t{DisplayRateEscape::kUpdate});
    }
    // When the session ends, the display gets its own rate back.
    ASSERT_EQ(app.Open(), Ok);
    EXPECT_EQ(app.Last<DisplayRateEscape>().kind, uint32_t{DisplayRateEscape::kRelease});
    play(12.5f);
    EXPECT_EQ(app.Last<DisplayRateEscape>().kind, uint32_t{DisplayRateEscape::kStart}) << "opened again";
    app.Close();
    EXPECT_EQ(app.Last<DisplayRateEscape>().kind, uint32_t{DisplayRateEscape::kRelease});
}

TEST(ComposedOverlay, FlipsInterlacedFramesAsInterlaced) {
    Application app({.displays = kSmall});
    ASSERT_EQ(app.Open(), Ok);
    EXPECT_EQ(app.Run(WaitIdle, CompositionPresentation{}), Refused) << "no frame was composed yet";
    // Flags of the output. Any bit from 0x20 on cancels the first one, so the lowest and the highest are
    // tried.
    constexpr uint32_t kInterlaced = 1, kLowestCancels = 0x20, kHighestCancels = 0x80000000;
    for (const auto& [flags, isInterlaced] : {std::pair{0u, 0u},
                                              {kInterlaced, 1u},
                                              {kInterlaced | kLowestCancels, 0u},
                                              {kInterlaced | kHighestCancels, 0u}}) {
        app.Compose({.flags = flags, .target = {0, 0, 80, 50}});
        EXPECT_EQ(app.Run(WaitIdle, CompositionPresentation{}), Ok);
        EXPECT_EQ(app.Last<OverlayFlipEscape>().interlaced, isInterlaced) << flags;
    }
}

/// Ten-bit outputs in YUV, with the HDR metadata that the display needs.
TEST(ComposedOverlay, ShowsTenBitYuvWithHdrMetadata) {
    // The setting lets the library compose frames in YUV on any GPU.
    Application app({.chip = sim::kChip125, .displays = kSmall, .settings = {{"ForceXvYCC", "1"}}});
    CompositionQuery query;
    ASSERT_EQ(app.Run(QueryCaps, query), Ok);
    EXPECT_NE(query.caps.flags & CompositionCaps::kHasDeepOverlay, 0u);
    ASSERT_EQ(app.Open(Opening::kTellsFlips), Ok);  // `Present` returns what the display reports
    constexpr std::array<uint32_t, 5> kHdrMetadata{7, 8, 9, 10, 11};
    app.Compose({.flags = CompositionOutput::kHasLightData,
                 .target = {0, 0, 80, 50},
                 .lightData = kHdrMetadata.data()});
    const uint32_t red = app.PixelAt(10, 10);
    const auto part = [](uint32_t pixel, int index) { return int(pixel >> 10 * index & 1023); };
    // Red in BT.709, in the studio range of ten bits: Y goes from 64 to 940, Cb and Cr from 64 to 960.
    EXPECT_NEAR(part(red, 2), 64 + 0.2126 * 876, 2) << "Y";
    EXPECT_NEAR(part(red, 1), 512 - 0.1146 * 896, 2) << "Cb";
    EXPECT_NEAR(part(red, 0), 960, 2) << "Cr";

    // The application gets what the driver reports of the flip, in the answer's value at byte 12. The flip
    // carries the HDR metadata.
    static constexpr uint32_t kFlip = 99;
    app.bed.faults.Reply(OverlayFlipEscape::kCode, [](auto, std::span<std::byte> answer) {
        std::memcpy(&answer[12], &kFlip, sizeof(kFlip));
        return 0u;
    });
    CompositionPresentation presentation;
    EXPECT_EQ(app.Run(Present, presentation), Ok);
    EXPECT_EQ(presentation.flip, kFlip);
    const auto flip = app.Last<OverlayFlipEscape>();
    EXPECT_NE(flip.flags & OverlayFlipEscape::kHasMetadata, 0u);
    EXPECT_EQ(flip.metadata[4], kHdrMetadata[4]);
}

}  // namespace
}  // namespace mmd::composed_display_test
