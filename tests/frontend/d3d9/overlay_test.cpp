#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <latch>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "frontend/d3d9/display_plane.h"
#include "frontend/d3d9/dx9_overlay.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"
#include "gpu/surface_bed.h"
#include "mmd/event_records.h"
#include "mmd/extension_records.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "platform/clock.h"

namespace mmd::overlay_test {
namespace {

using namespace host_result;
using sim::Callback;

/// Messages to the driver: which ways to flip the display has, and how many flips it has done.
constexpr uint32_t kOverlayAbilities = 0x06001103, kFlipsDone = 0x06001303;

/// Methods of deinterlacing, as values of the setting `CmMode_Deinterlace`: from one field alone, and
/// adaptive to motion, with ever more fields.
constexpr const char *kBob = "1", *kAdaptivePast = "2", *kAdaptive = "4", *kEdgeAdaptive = "8",
                     *kFiveFields = "64";

/// What the display shows for video with a luma of 60 and 200: (luma - 16) * 255 / 219.
constexpr int kShown60 = 51, kShown200 = 214;

/// Size of the application's surface, and a rectangle that covers it.
constexpr uint32_t kWidth = 64, kHeight = 32;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};

/// The rectangle of an unscaled picture at a position.
HostRect At(int32_t x, int32_t y) { return {x, y, x + int32_t(kWidth), y + int32_t(kHeight)}; }

/// The setting that replaces the simple control panel by the detailed one. There, the user can have the
/// overlay mirrored on the underlay, a plane below the desktop.
const std::vector<std::pair<std::string, std::string>> kOffersUnderlay{{"QMXNextVideoSettings_NA", "1"}};

/// An application with a surface for overlays, and the display of 400 x 200 pixels on which they appear.
/// `bed.bed.faults` has the simulated host and driver refuse calls; `faults = {}` ends that.
struct Player {
    explicit Player(const sim::Chip& chip = sim::kChip130,
                    const std::vector<std::pair<std::string, std::string>>& settings = {})
        : bed({.chip = chip,
               .displays =
                   {{.width = 400, .height = 200, .bitsPerPixel = 32, .refresh = 60, .interlaced = false}},
               .settings = settings}) {
        UseSurface(sim::kXrgb8888);
        EXPECT_TRUE(surface);
    }

    /// Replaces the surface by one of another format.
    void UseSurface(uint32_t format) {
        if (surface) bed.dx9.DestroySurface(surface);
        surface = bed.dx9.CreateSurface(
            {.width = kWidth, .height = kHeight, .format = format, .use = sim::Use::Overlay});
    }

    /// The colour of a pixel, which identifies its picture and position.
    static uint32_t Pixel(uint32_t picture, uint32_t x, uint32_t y) { return picture << 16 | y << 8 | x; }
    void Paint(uint32_t picture) {
        const sim::SurfaceView view = bed.dx9.View(surface);
        for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x) {
                const uint32_t pixel = Pixel(picture, x, y);
                std::memcpy(&view.Row(0, y)[x * 4], &pixel, 4);
            }
        }
    }

    // These draw a picture with this number, and return the host's status code. `Create` and `Move` also set
    // the overlay's position, `Flip` keeps it.

    uint32_t Create(uint32_t picture, const HostRect& where) {
        Paint(picture);
        HostCreateOverlayRequest request{.displaySource = kDisplayNumber, .picture = Picture(where)};
        const uint32_t result = bed.dx9.Call<DeviceEntry::CreateOverlay>(request);
        overlay = request.overlay;
        return result;
    }
    uint32_t Move(uint32_t picture, const HostRect& where) {
        Paint(picture);
        return bed.dx9.Call<DeviceEntry::UpdateOverlay>(
            HostUpdateOverlayRequest{.overlay = overlay, .picture = Picture(where)});
    }
    uint32_t Flip(uint32_t picture) {
        Paint(picture);
        return FlipAgain();
    }
    uint32_t FlipAgain() {
        return bed.dx9.Call<DeviceEntry::FlipOverlay>(
            HostFlipOverlayRequest{.overlay = overlay, .resource = surface.resource});
    }
    uint32_t Destroy() {
        return bed.dx9.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{.overlay = overlay});
    }
    HostOverlayPicture Picture(const HostRect& where) const {
        return {.resource = surface.resource, .destination = where, .source = kWhole};
    }

    sim::Displays::Plane Shown() { return bed.bed.displays.Get(bed.dx9.GraphicsStream()); }
    /// The pixel of the display at a position.
    uint32_t ScreenAt(int32_t x, int32_t y) {
        const sim::Displays::Plane plane = Shown();
        const bool isInside =
            x >= plane.where.left && x < plane.where.right && y >= plane.where.top && y < plane.where.bottom;
        if (plane.overlay == 0 || !isInside) return 0;
        uint32_t pixel = 0;
        const auto view = bed.bed.allocations.ViewAllocation(plane.allocation);
        std::memcpy(&pixel, &view->Row(0, uint32_t(y))[size_t(x) * 4], 4);
        return pixel;
    }
    /// Fails unless the display shows the whole picture, unscaled, at this position.
    void ExpectPicture(uint32_t picture, int32_t left, int32_t top) {
        for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x)
                ASSERT_EQ(ScreenAt(left + int32_t(x), top + int32_t(y)), Pixel(picture, x, y))
                    << x << ',' << y;
        }
    }

    /// Sends the event by which the user's choice in the control panel reaches the library.
    void SetUnderlay(bool isOn) {
        const HostVideoSettings choices{.underlayMode = isOn};
        bed.bed.Entries().PostEvent(&bed.device, HostEvent::VideoSettings, &choices);
    }
    sim::Displays::Plane Underlay() {
        return bed.bed.displays.Get(bed.dx9.GraphicsStream(), sim::Displays::kUnderlay);
    }
    /// A pixel of the plane below the desktop.
    uint32_t UnderlayAt(uint32_t x, uint32_t y) {
        uint32_t pixel = 0;
        const auto view = bed.bed.allocations.ViewAllocation(Underlay().allocation);
        if (view) std::memcpy(&pixel, &view->Row(0, y)[size_t{x} * 4], 4);
        return pixel;
    }

    static constexpr uint32_t kDisplayNumber = 2;
    SurfaceBed bed;
    sim::SurfaceHandle surface;
    Ticket overlay = Ticket::None;
};

TEST(VideoOverlay, ShowsEachPictureAtTheRequestedPosition) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        // In the second round, the overlay is created again.
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(player.Create(1, At(10, 20)), kOk) << chip.family;
            EXPECT_EQ(player.Shown().source, Player::kDisplayNumber);
            player.ExpectPicture(1, 10, 20);
            HostHandle last = player.Shown().allocation;
            // Picture 4 comes with a move to the right, all others are flipped at the current position.
            for (uint32_t picture = 2; picture < 8; ++picture) {
                const int32_t x = picture == 4 ? 300 : player.Shown().where.left;
                const uint32_t result = picture == 4 ? player.Move(picture, At(x, 20)) : player.Flip(picture);
                ASSERT_EQ(result, kOk) << chip.family;
                player.ExpectPicture(picture, x, 20);
                EXPECT_NE(player.Shown().allocation, last)
                    << "the display still reads the last picture's buffer";
                last = player.Shown().allocation;
            }
            EXPECT_EQ(player.Destroy(), kOk);
            EXPECT_EQ(player.Shown().overlay, 0u);
        }
    }
}

TEST(VideoOverlay, IsClippedAtTheEdgesOfTheDisplay) {
    Player player;
    // The picture is stretched to twice its width. Its left half, and its lower 16 lines, lie outside the
    // display, which has 400 x 200 pixels.
    ASSERT_EQ(player.Create(1, {-64, 184, 64, 216}), kOk);
    const HostRect where = player.Shown().where;
    EXPECT_EQ(where.left, 0);
    EXPECT_EQ(where.bottom, 200);
    EXPECT_EQ(player.ScreenAt(0, 184), Player::Pixel(1, 32, 0));
    EXPECT_EQ(player.ScreenAt(62, 199), Player::Pixel(1, 63, 15));
    EXPECT_EQ(player.Move(2, At(5000, 5000)), kOk);
    EXPECT_EQ(player.Shown().where.left, player.Shown().where.right) << "nothing of it is on the display";
    EXPECT_EQ(player.Move(3, At(0, 0)), kOk);
    player.ExpectPicture(3, 0, 0);
}

/// If the end of the source rectangle were rounded up, the next pixel would show.
TEST(VideoOverlay, ShowsNoRgbPixelsFromOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const int32_t side : {25, 50, 54, 57, 100, 119}) {
            // The source rectangle is red, and the pixels next to it are blue.
            constexpr uint32_t kRed = 0xFF0000, kBlue = 0x0000FF;
            constexpr HostRect kSource{0, 0, 30, 30};
            Player player(chip);
            const sim::SurfaceView view = player.bed.dx9.View(player.surface);
            sim::Fill(view, kWhole, kBlue);
            sim::Fill(view, kSource, kRed);
            HostCreateOverlayRequest request{.picture = player.Picture({0, 0, side, side})};
            request.picture.source = kSource;
            ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk);
            // Looks at the lowest row and the rightmost column of the scaled picture.
            for (int32_t at = 0; at < side; ++at) {
                EXPECT_EQ(player.ScreenAt(at, side - 1) & 0xFFFFFF, kRed) << at << " of " << side;
                EXPECT_EQ(player.ScreenAt(side - 1, at) & 0xFFFFFF, kRed) << at << " of " << side;
            }
        }
}

TEST(VideoOverlay, StaysVisibleAfterItsSourceSurfaceIsDestroyed) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.bed.dx9.DestroySurface(player.surface);
    player.ExpectPicture(1, 0, 0);
    player.surface =
        player.bed.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    EXPECT_EQ(player.Flip(2), kOk);
    player.ExpectPicture(2, 0, 0);
    // The device is destroyed while the overlay is open.
}

TEST(VideoOverlay, DropsPicturesWhileAllBuffersWaitForTheDisplay) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.Flip(2);  // the first flip also tells the host the position, so it isn't like later ones
    sim::Gpu& gpu = player.bed.bed.gpu;
    gpu.Hold();
    std::vector<HostHandle> shown;
    // The GPU stands still, so no buffer becomes free. The overlay has four.
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(player.FlipAgain(), kOk);
        shown.push_back(player.Shown().allocation);
    }
    EXPECT_NE(shown[0], shown[1]);
    EXPECT_EQ(shown[4], shown[5]) << "all other buffers wait to be shown";
    // Once the GPU works again, the next picture is shown.
    gpu.Release();
    EXPECT_EQ(player.Flip(9), kOk);
    player.ExpectPicture(9, 0, 0);
    // Playback continues if the driver can't tell which flips the display has done.
    player.bed.bed.faults.FailEscape(kFlipsDone, /*status=*/1, /*times=*/100);
    for (uint32_t picture = 10; picture < 20; ++picture) player.Flip(picture);
    player.ExpectPicture(19, 0, 0);
}

TEST(VideoOverlay, NeverShowsAnOlderPictureAfterAFlipFailed) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    for (uint32_t picture = 2; picture < 8; ++picture) ASSERT_EQ(player.Flip(picture), kOk);
    // The host has no buffer for the commands that draw picture 8.
    player.bed.bed.faults.Fail(Callback::AcquireCommandBuffer, /*times=*/100);
    ASSERT_EQ(player.Flip(8), kFailed);
    player.bed.bed.faults = {};
    // The driver then reports that no flip is done. So all surfaces are in use, and picture 9 is skipped.
    player.bed.bed.faults.Reply(kFlipsDone, [](auto, auto) { return 0u; });
    EXPECT_EQ(player.Flip(9), kOk);
    player.ExpectPicture(7, 0, 0);
}

TEST(VideoOverlay, FlipFailsIfTheGpuCannotDrawThePicture) {
    constexpr Callback kCallback = Callback::AddAllocationRefEx2;
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    const auto countReferences = [&] { return player.bed.bed.journal.Count(kCallback); };
    const ptrdiff_t before = countReferences();
    ASSERT_EQ(player.Flip(2), kOk);
    // The host refuses one of the references to surfaces in the commands of each further picture. A flip that
    // succeeds all the same must show its picture.
    const auto references = int(countReferences() - before);
    for (int refused = 0; refused < references; ++refused) {
        player.bed.bed.faults.Fail(kCallback, /*times=*/1, /*after=*/refused);
        const uint32_t picture = 3 + uint32_t(refused);
        if (player.Flip(picture) == kOk) player.ExpectPicture(picture, 0, 0);
        ASSERT_FALSE(HasFailure()) << refused << " of " << references;
    }
}

TEST(VideoOverlay, CanBeCreatedOnlyOncePerDevice) {
    Player player;
    // A second overlay is refused. The request returns no ticket for it, with which it could be used.
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    const Ticket first = player.overlay;
    EXPECT_EQ(player.Create(2, At(0, 0)), kFailed);
    EXPECT_EQ(player.overlay, Ticket::None);
    EXPECT_EQ(player.Flip(3), kInvalidArgument);
    EXPECT_EQ(player.Destroy(), kInvalidArgument);

    // Only the device that has made the first one can destroy it, and only once. Then a new one can be made.
    player.overlay = first;
    sim::Dx9Device& other = player.bed.bed.OpenDx9();
    EXPECT_EQ(other.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{.overlay = first}),
              kInvalidArgument);
    EXPECT_EQ(player.Destroy(), kOk);
    EXPECT_EQ(player.Destroy(), kInvalidArgument);
    EXPECT_EQ(player.Create(4, At(0, 0)), kOk);

    // The entry for colour controls returns an error even if it succeeds.
    constexpr int32_t kUsualContrast = 10'000;
    HostOverlayColors colors;
    EXPECT_EQ(player.bed.dx9.Call<DeviceEntry::GetOverlayColorControls>(colors), kInvalidArgument);
    EXPECT_EQ(colors.contrast, kUsualContrast) << "the controls are read although the call fails";
}

TEST(VideoOverlay, AppearsForExactlyOneOfTwoThreadsThatCreateIt) {
    Player player;
    // Two threads create an overlay at the same time, so often that each sometimes comes first.
    for (int round = 0; round < 300; ++round) {
        std::array<HostCreateOverlayRequest, 2> requests{};
        std::array<uint32_t, 2> results{};
        {
            std::latch start(2);
            std::array<std::jthread, 2> applications;
            for (size_t i = 0; i < 2; ++i)
                applications[i] = std::jthread([&, i] {
                    requests[i].picture = player.Picture(At(100 * static_cast<int32_t>(i), 0));
                    start.arrive_and_wait();
                    results[i] = player.bed.dx9.Call<DeviceEntry::CreateOverlay>(requests[i]);
                });
        }
        const size_t shown = results[0] == kOk ? 0 : 1;
        ASSERT_EQ(results[shown], kOk);
        ASSERT_EQ(results[1 - shown], kFailed);
        ASSERT_EQ(player.Shown().where.left, 100 * static_cast<int32_t>(shown)) << round;
        player.overlay = requests[shown].overlay;
        ASSERT_EQ(player.Destroy(), kOk);
    }
}

TEST(VideoOverlay, MovesWithALaterFlipIfTheHostRefusedTheMove) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    ASSERT_EQ(player.Flip(2), kOk);
    // The host refuses the move, and also its repetition with the next flip. The flip after that succeeds.
    player.bed.bed.faults.Fail(Callback::UpdateOverlay, /*times=*/2);
    EXPECT_EQ(player.Move(3, At(100, 50)), kFailed);
    const HostHandle last = player.Shown().allocation;
    EXPECT_EQ(player.Flip(4), kOk);
    EXPECT_NE(player.Shown().allocation, last) << "the next picture is shown at the old position";
    EXPECT_EQ(player.Flip(5), kOk);
    player.ExpectPicture(5, 100, 50);
}

/// A window may be moved faster than the display shows pictures, also while the video is paused. If flips go
/// through the command stream, the overlay moves only with the next flip.
TEST(VideoOverlay, MovesWithItsPictureWhileAllBuffersWaitForTheDisplay) {
    for (const bool flipsByStream : {false, true}) {
        Player player;
        player.bed.bed.faults.Reply(kOverlayAbilities, [flipsByStream](auto, std::span<std::byte> answer) {
            constexpr size_t kAbilities = 12;  // offset; 1: the display finds flips in the command stream
            answer[kAbilities] = std::byte{flipsByStream};
            return 0u;
        });
        ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
        const auto plane = [&] { return player.bed.device.Get<DisplayPlane>(); };  // with the device's lock
        ASSERT_EQ(plane()->FlipsWithoutCallback(), flipsByStream);
        for (uint32_t picture = 2; picture < 8; ++picture) ASSERT_EQ(player.Flip(picture), kOk);
        // The driver reports that no flip is done, so all buffers are in use when the overlay moves. Picture
        // 8 is then drawn over the last one, at the new position. But if the overlay only moves with the next
        // flip, it still shows the old position, and the picture is skipped.
        player.bed.bed.faults.Reply(kFlipsDone, [](auto, auto) { return 0u; });
        EXPECT_EQ(player.Move(8, At(100, 50)), kOk);
        if (!flipsByStream) player.ExpectPicture(8, 100, 50);
        // Counts the buffers with picture 8 at 100, 50. A picture's number is in the red byte, the third one.
        size_t drawn = 0;
        for (size_t i = 0; i < plane()->GetBufferCount(); ++i) {
            const auto& buffer = static_cast<const Dx9VideoSurface&>(*plane()->GetBuffer(i));
            const sim::SurfaceView view = player.bed.dx9.View({buffer.Resource(), buffer.Subresource()});
            drawn += view.Row(0, 50)[4 * 100 + 2] == std::byte{8};
        }
        EXPECT_EQ(drawn, flipsByStream ? 0u : 1u);
    }
}

/// The library must not announce an overlay without a surface to the host.
TEST(VideoOverlay, RecoversAfterAFailedQueryForItsSurfaces) {
    // In each round, another query fails during each of the three calls. They make fewer than 20 queries.
    for (int after = 0; after < 20; ++after) {
        Player player;
        const auto failNext = [&] {
            player.bed.bed.faults.Fail(Callback::QueryAllocationInfo, /*times=*/1, /*after=*/after);
        };
        failNext();
        const bool isThere = player.Create(1, At(0, 0)) == kOk;
        ASSERT_TRUE(isThere || player.Create(1, At(0, 0)) == kOk);
        failNext();
        player.Move(2, At(9, 9));
        failNext();
        player.Flip(3);
        player.bed.bed.faults = {};
        EXPECT_EQ(player.Flip(4), kOk);
        player.ExpectPicture(4, 9, 9);
    }
}

/// Players don't repeat the call that hides an overlay. The next video must get the plane all the same.
TEST(VideoOverlay, IsReplacedByTheNextOneIfTheHostFailedToHideIt) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    const Ticket left = player.overlay;
    player.bed.bed.faults.Fail(Callback::DestroyOverlay);
    EXPECT_EQ(player.Destroy(), kFailed);
    ASSERT_EQ(player.Create(2, At(9, 9)), kOk);
    player.ExpectPicture(2, 9, 9);
    player.overlay = left;
    EXPECT_EQ(player.Destroy(), kInvalidArgument) << "the first overlay no longer exists";
}

/// The host repeats the call on another thread while the next video begins, which ends the old overlay, too.
TEST(VideoOverlay, IsDestroyedOnceIfTheHostRetriesWhileTheNextOneOpens) {
    static std::function<void()> onHide;
    static MmdllHostRecord::OverlayCall hide = nullptr;
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.bed.bed.faults.Fail(Callback::DestroyOverlay);
    EXPECT_EQ(player.Destroy(), kFailed);
    const Ticket left = player.overlay;
    // When the next video opens, the library hides the first overlay. During that call to the host, another
    // thread destroys the same overlay, which must find that it no longer exists.
    std::jthread host;
    onHide = [&] {
        if (host.joinable()) return;  // only during the first call
        host = std::jthread([&] {
            EXPECT_EQ(player.bed.dx9.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{left}),
                      kInvalidArgument);
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until it waits for this thread
    };
    hide = std::exchange(Host().HostDestroyOverlay, [](HostHandle device, void* record) {
        onHide();
        return hide(device, record);
    });
    EXPECT_EQ(player.Create(2, At(9, 9)), kOk);
    host.join();
    Host().HostDestroyOverlay = hide;
    player.ExpectPicture(2, 9, 9);
}

/// The next video may need a surface of another size or format.
TEST(VideoOverlay, IsReplacedByOneOfAnotherFormatIfTheHostFailedToHideIt) {
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.bed.bed.faults.Fail(Callback::DestroyOverlay);
    EXPECT_EQ(player.Destroy(), kFailed);
    player.UseSurface(sim::kNv12);
    ASSERT_TRUE(player.surface);
    HostCreateOverlayRequest request{.picture = player.Picture(kWhole)};
    EXPECT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk);
}

/// The display still reads the surface, so its memory must not be freed.
TEST(VideoOverlay, KeepsItsSurfacesInMemoryIfTheHostNeverHidesIt) {
    // The test bed reports surfaces that are never released, which is right here, and would also report a
    // surface that is freed while a display shows it.
    std::vector<std::string> problems;
    {
        Player player(sim::kChip130, kOffersUnderlay);
        player.SetUnderlay(true);
        player.bed.bed.onProblem = [&](const std::string& problem) { problems.push_back(problem); };
        ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
        ASSERT_NE(player.Underlay().overlay, 0u);
        // From now on, overlay and underlay can't be hidden.
        player.bed.bed.faults.Fail(Callback::DestroyOverlay, /*times=*/1000)
            .FailEscape(OverlayNotice::kCode, /*status=*/1, /*times=*/1000);
    }
    for (const std::string& problem : problems) EXPECT_TRUE(problem.starts_with("left behind")) << problem;
}

/// The player continues while the user changes the display mode, rotates the display or connects a larger
/// one.
TEST(VideoOverlay, FillsTheDisplayAfterAModeChangeOrRotation) {
    const std::array<std::byte, 1024> data{};  // an empty event: the library asks the driver for the displays
    // The overlay stays while the display changes, or is destroyed and created again.
    for (const bool isShown : {true, false}) {
        Player player;
        // The application also has a video in a window. Meanwhile, events wait for the next picture.
        HostExtensionRequest video{.guid = &processor::kBob, .video = {.format = sim::kNv12}};
        ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateExtensionDevice>(video), kOk);
        // The host sends the events to another device than the overlay's, which must hear of them, too.
        GpuDevice* const eventReceiver = player.bed.bed.OpenDx9().Library();
        ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
        // Size of the desktop, and rotation of the display in quarter turns.
        for (const auto& [width, height, quarters] : {std::tuple(800, 600, 0u),
                                                      {600, 800, 0u},
                                                      {300, 200, 0u},
                                                      {600, 800, 1u},
                                                      {800, 600, 2u},
                                                      {700, 900, 3u},
                                                      {900, 900, 0u}}) {
            SCOPED_TRACE(testing::Message() << isShown << ' ' << width << ' ' << quarters);
            platform::DisplayMode mode{uint32_t(width), uint32_t(height), 32, 60, false};
            if (quarters % 2 == 1) std::swap(mode.width, mode.height);
            player.bed.bed.ConnectDisplays({mode}, {quarters});
            player.bed.bed.Entries().PostEvent(eventReceiver, HostEvent::Displays, data.data());
            // The next two pictures are stretched over the whole display, down to the last pixel.
            const HostRect whole{0, 0, width, height};
            if (isShown) {
                ASSERT_EQ(player.Move(2, whole), kOk);
            } else {
                ASSERT_EQ(player.Destroy(), kOk);
                ASSERT_EQ(player.Create(2, whole), kOk);
            }
            EXPECT_EQ(player.Shown().where.right, width);
            EXPECT_EQ(player.Shown().where.bottom, height);
            EXPECT_EQ(player.ScreenAt(width - 1, height - 1), Player::Pixel(2, kWidth - 1, kHeight - 1));
            ASSERT_EQ(player.Flip(3), kOk);
            EXPECT_EQ(player.ScreenAt(width - 1, height - 1), Player::Pixel(3, kWidth - 1, kHeight - 1));
        }
    }
}

/// Displays change and disappear while a player plays, pauses or restarts a video. The next picture fills the
/// display that is there.
TEST(VideoOverlay, FillsTheDisplayAfterRandomChangesPausesAndRestarts) {
    constexpr std::array<std::pair<uint32_t, uint32_t>, 4> kSizes{
        {{200, 150}, {76, 50}, {160, 90}, {126, 126}}};  // of the display
    const std::array<std::byte, 1024> data{};  // an empty event: the library asks the driver for the displays
    std::mt19937 random(11);
    const auto pick = [&](size_t count) { return random() % count; };
    Player player;
    bool isThere = true, isShown = false;  // the display, and the overlay
    HostRect whole{0, 0, 400, 200};
    for (uint32_t round = 1; round <= 200; ++round) {
        SCOPED_TRACE(round);
        // The display changes its size or rotation, or is unplugged.
        if (pick(3) == 0) {
            isThere = pick(5) != 0;
            const auto quarters = static_cast<uint32_t>(pick(4));
            const auto [width, height] = kSizes[pick(kSizes.size())];
            whole = {0, 0, int32_t(width), int32_t(height)};
            if (quarters % 2 == 1) std::swap(whole.right, whole.bottom);
            std::vector<platform::DisplayMode> modes;
            if (isThere) modes.push_back({width, height, 32, 60, false});
            player.bed.bed.ConnectDisplays(modes, {quarters});
            player.bed.bed.Entries().PostEvent(&player.bed.device, HostEvent::Displays, data.data());
        }
        // The video ends, and begins again below.
        if (isShown && pick(4) == 0) {
            EXPECT_EQ(player.Destroy(), kOk);
            isShown = false;
        }
        if (!isThere || pick(4) == 0) continue;  // the player pauses
        ASSERT_EQ(isShown ? player.Move(round, whole) : player.Create(round, whole), kOk);
        isShown = true;
        // This picture and the next one fill the whole display.
        for (uint32_t picture = round; picture < round + 2; ++picture) {
            EXPECT_EQ(player.Shown().where.right, whole.right);
            EXPECT_EQ(player.Shown().where.bottom, whole.bottom);
            EXPECT_EQ(player.ScreenAt(whole.right - 1, whole.bottom - 1),
                      Player::Pixel(picture, kWidth - 1, kHeight - 1));
            if (picture == round) {
                ASSERT_EQ(player.Flip(round + 1), kOk);
            }
        }
    }
    if (isShown) {
        EXPECT_EQ(player.Destroy(), kOk);
    }
}

/// When a larger display is connected, new surfaces are needed. Until there is memory for them, flips fail.
TEST(VideoOverlay, ReturnsWhenMemoryForALargerDisplayIsAvailable) {
    constexpr int32_t kWide = 800, kHigh = 600;
    const std::array<std::byte, 1024> data{};  // an empty event: the library asks the driver for the displays
    Player player;
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.bed.bed.ConnectDisplays({{kWide, kHigh, 32, 60, false}});
    player.bed.bed.Entries().PostEvent(&player.bed.device, HostEvent::Displays, data.data());
    player.bed.bed.faults.Fail(Callback::CreateResource, /*times=*/1000);
    EXPECT_EQ(player.Move(2, {0, 0, kWide, kHigh}), kFailed);
    EXPECT_EQ(player.Flip(3), kFailed);
    player.bed.bed.faults = {};
    EXPECT_EQ(player.Flip(4), kOk);
    EXPECT_EQ(player.ScreenAt(kWide - 1, kHigh - 1), Player::Pixel(4, kWidth - 1, kHeight - 1));
    EXPECT_EQ(player.Destroy(), kOk);
}

TEST(VideoOverlay, CanBeCreatedInEachFormatReportedAsSupported) {
    constexpr uint32_t kOverlay = 1u << 26;  // the flag of surfaces for overlays
    // YUV formats, and Direct3D 9's numbers of RGB formats: with 24 and 32 bits (20 to 22), with 16 (23 to
    // 25), and with 32 bits that begin with red (32, 33).
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {sim::kNv12, sim::kYv12, sim::kYuy2, sim::kUyvy, sim::Fourcc("NV11"),
                                      sim::Fourcc("RGBG"), 20u, 21u, 22u, 23u, 24u, 25u, 32u, 33u}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", format " << format);
            Player player(chip);
            AdapterCore* const adapter = player.bed.bed.OpenAdapter();
            if (!player.bed.bed.Entries().IsOverlayFormat(adapter, format, kOverlay)) continue;
            player.UseSurface(format);
            HostCreateOverlayRequest request{.picture = player.Picture(kWhole)};
            EXPECT_EQ(player.surface ? player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request) : 1, kOk);
        }
}

TEST(VideoOverlay, ConvertsNv12ToRgbOnOverlayAndUnderlay) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip, kOffersUnderlay);
        player.SetUnderlay(true);
        player.UseSurface(sim::kNv12);
        constexpr uint32_t kRed = 0x51'5A'F0;  // Y, Cb and Cr in BT.601
        sim::Fill(player.bed.dx9.View(player.surface), kWhole, kRed);
        HostCreateOverlayRequest request{.picture = player.Picture({0, 0, 2 * kWidth, 2 * kHeight})};
        ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk) << chip.family;
        for (const uint32_t shown : {player.ScreenAt(kWidth, kHeight), player.UnderlayAt(5, 5)}) {
            EXPECT_GT(shown >> 16 & 0xFF, 250u) << "red on " << chip.family;
            EXPECT_LT(shown & 0xFFFF, 0x0300u) << "green and blue on " << chip.family;
        }
        EXPECT_FALSE(player.bed.dx9.CreateSurface(
            {.width = kWidth, .height = kHeight, .format = sim::kXrgb8888, .use = sim::Use::Overlay}))
            << "until the overlay ends, its surfaces can't have another format";
    }
}

/// A chroma sample of the video belongs to two pixels, and is sited at the left one.
TEST(VideoOverlay, UpsamplesChromaWithLeftSiting) {
    // Luma is the same everywhere. Cb begins with `kFirstCb`, and rises by `kStep` from sample to sample,
    // which is every two columns. So the right colour is known for each column of the scaled picture.
    constexpr int kFirstCb = 60, kStep = 6, kScale = 2;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        player.UseSurface(sim::kNv12);
        const sim::SurfaceView film = player.bed.dx9.View(player.surface);
        sim::Fill(film, kWhole, 0x6E'80'80);  // a luma of 110
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth / 2; ++x)
                film.Row(1, y)[2 * x] = std::byte(uint32_t(kFirstCb + kStep * int(x)));
        HostCreateOverlayRequest request{.picture =
                                             player.Picture({0, 0, kScale * kWidth, kScale * kHeight})};
        ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk) << chip.family;
        // Adds up by how much the blue of the display differs from the right one, in some columns of a row.
        // In BT.601, blue is 1.164 * (Y - 16) + 2.017 * (Cb - 128).
        double difference = 0;
        constexpr int kFrom = 10, kTo = 70;
        for (int x = kFrom; x < kTo; ++x) {
            const double column = (x + 0.5) / kScale - 0.5;  // of the unscaled picture
            const double cb = kFirstCb + kStep * column / 2;
            difference += (player.ScreenAt(x, kHeight) & 0xFF) - (1.164 * (110 - 16) + 2.017 * (cb - 128));
        }
        // Centred chroma would be off by a quarter of a sample, which is a blue of 3.
        EXPECT_NEAR(difference / (kTo - kFrom), 0, 1) << chip.family;
    }
}

/// The display's plane has no alpha channel, so alpha is ignored.
TEST(VideoOverlay, ShowsRgbWithFifteenBitsPerPixel) {
    constexpr uint16_t kRed = 0x7C00;
    for (const uint32_t format : {sim::kXrgb1555, sim::kArgb1555}) {
        Player player;
        player.UseSurface(format);
        const sim::SurfaceView view = player.bed.dx9.View(player.surface);
        for (uint32_t x = 0; x < kWidth; ++x) std::memcpy(&view.Row(0, 0)[2 * x], &kRed, sizeof(kRed));
        HostCreateOverlayRequest request{.picture = player.Picture(kWhole)};
        ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk) << format;
        const auto shown = player.bed.bed.allocations.ViewAllocation(player.Shown().allocation);
        uint16_t pixel = 0;
        std::memcpy(&pixel, &shown->Row(0, 0)[2 * 7], sizeof(pixel));
        EXPECT_EQ(pixel, kRed) << format;
    }
}

/// Players zoom in on videos to hide black bars. Nothing of the bars may bleed in.
TEST(VideoOverlay, ShowsNoYuvPixelsFromOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const HostRect& film : {HostRect{8, 8, 56, 24}, {0, 0, 55, 23}}) {
            Player player(chip);
            player.UseSurface(sim::kNv12);
            // White video between black bars, of which only the video is shown, enlarged to 192 x 64.
            constexpr uint32_t kBlack = 0x10'80'80, kWhite = 0xEB'80'80;
            sim::Fill(player.bed.dx9.View(player.surface), kWhole, kBlack);
            sim::Fill(player.bed.dx9.View(player.surface), film, kWhite);
            HostCreateOverlayRequest request{.picture = player.Picture({0, 0, 192, 64})};
            request.picture.source = film;
            ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk) << chip.family;
            // All of these pixels lie at an edge of the picture.
            for (const auto& [x, y] : {std::pair{0, 0}, {100, 0}, {0, 30}, {191, 63}})
                EXPECT_GT(player.ScreenAt(x, y) & 0xFF, 250u)
                    << chip.family << ": " << x << ", " << y << " of a film up to " << film.right;
        }
}

/// The even lines of the picture are dark, the odd ones are bright.
TEST(VideoOverlay, DeinterlacesFieldsWithEachMethod) {
    constexpr std::array kLumas{60, 200}, kShown{kShown60, kShown200};  // of even and odd lines
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const char* const method : {kBob, kAdaptivePast, kAdaptive, kEdgeAdaptive}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << method);
            Player player(chip, {{"CmMode_Deinterlace", method}});
            player.UseSurface(sim::kNv12);
            const sim::SurfaceView view = player.bed.dx9.View(player.surface);
            for (uint32_t y = 0; y < kHeight; ++y)
                std::ranges::fill(view.Row(0, y), std::byte(kLumas[y % 2]));
            for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
            HostCreateOverlayRequest request{.picture = player.Picture(kWhole)};
            ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk);
            EXPECT_NEAR(player.ScreenAt(9, 8) & 0xFF, kShown[0], 2) << "a whole frame isn't deinterlaced";
            EXPECT_NEAR(player.ScreenAt(9, 9) & 0xFF, kShown[1], 2);
            // Then the fields are shown one by one. Each fills all lines with its own luma.
            for (uint32_t flip = 0; flip < 8; ++flip) {
                const uint32_t field =
                    flip % 2 == 0 ? HostFlipOverlayRequest::kEvenField : HostFlipOverlayRequest::kOddField;
                ASSERT_EQ(
                    player.bed.dx9.Call<DeviceEntry::FlipOverlay>(HostFlipOverlayRequest{
                        .overlay = request.overlay, .resource = player.surface.resource, .flags = field}),
                    kOk);
                // After a few fields, adaptive methods see that nothing moves, and weave both fields. Then
                // each line has its own luma again, which isn't tested here.
                const bool isAdaptive = std::string_view(method) != kBob;
                if (isAdaptive && flip > 3) continue;
                for (const int32_t y : {8, 9})
                    EXPECT_NEAR(player.ScreenAt(9, y) & 0xFF, kShown[flip % 2], 2) << flip << " line " << y;
            }
        }
}

/// An application that shows the fields of interlaced pictures one by one. Even lines belong to one field,
/// odd lines to the other; tests look at lines 8 and 9 of the display. Pictures are grey, so one component of
/// a pixel is enough (`& 0xFF`). `method` is the user's method of deinterlacing, such as `kBob`.
struct FieldPlayer : Player {
    static constexpr uint32_t kEven = HostFlipOverlayRequest::kEvenField;
    static constexpr uint32_t kOdd = HostFlipOverlayRequest::kOddField;

    explicit FieldPlayer(const char* method = kAdaptivePast)
        : Player(sim::kChip130, {{"CmMode_Deinterlace", method}}) {
        Replace(/*luma=*/100);
        HostCreateOverlayRequest request{.picture = Picture(kWhole)};
        EXPECT_EQ(bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk);
        overlay = request.overlay;
    }
    /// Draws the next picture into a new surface, grey and with the same luma everywhere.
    void Replace(uint8_t luma) {
        bed.dx9.DestroySurface(surface);
        surface = bed.dx9.CreateSurface(
            {.width = kWidth, .height = kHeight, .format = sim::kNv12, .use = sim::Use::Overlay});
        const sim::SurfaceView view = bed.dx9.View(surface);
        for (uint32_t y = 0; y < kHeight; ++y) std::ranges::fill(view.Row(0, y), std::byte{luma});
        for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
    }
    /// Tells the library that the surface has another picture, as if the host had written it.
    void MarkWritten() { Dx9VideoSurface::FindForGpu(bed.device, surface.resource, 0)->MarkWritten(); }
    /// Shows one field of the picture, `kEven` or `kOdd`, or the whole frame if `field` is 0.
    uint32_t FlipField(uint32_t field) {
        return bed.dx9.Call<DeviceEntry::FlipOverlay>(
            HostFlipOverlayRequest{.overlay = overlay, .resource = surface.resource, .flags = field});
    }
};

TEST(VideoOverlay, ShowsEachPictureIfOnlyOneFieldOfItIsFlipped) {
    FieldPlayer player;
    for (uint32_t i = 0; i < 6; ++i) {
        const bool isOdd = i % 2 != 0;
        player.Replace(isOdd ? 200 : 60);
        ASSERT_EQ(player.FlipField(isOdd ? player.kOdd : player.kEven), kOk);
        EXPECT_NEAR(player.ScreenAt(9, 8 + isOdd) & 0xFF, isOdd ? kShown200 : kShown60, 2) << i;
    }
}

/// Displays may have a higher frame rate than the video, so fields are repeated. Each field is brighter than
/// the one before.
TEST(VideoOverlay, ShowsNoOlderFieldWhenFieldsAreRepeated) {
    platform::ManualClock clock;
    FieldPlayer player(kEdgeAdaptive);
    uint32_t last = 0;
    // Luma rises by 6 from field to field, and each field is shown twice. `Replace` fills both fields of a
    // picture, and the odd one is then drawn over.
    for (uint32_t i = 0; i < 12; ++i) {
        player.Replace(uint8_t(50 + 12 * i));
        const sim::SurfaceView view = player.bed.dx9.View(player.surface);
        for (uint32_t y = 1; y < kHeight; y += 2) std::ranges::fill(view.Row(0, y), std::byte(56 + 12 * i));
        for (const uint32_t field : {player.kEven, player.kEven, player.kOdd, player.kOdd}) {
            clock.Advance(platform::ms{10});
            ASSERT_EQ(player.FlipField(field), kOk);
            const uint32_t shown = player.ScreenAt(9, 8) & 0xFF;
            EXPECT_TRUE(i == 0 || shown >= last) << i;  // at first, the surfaces may not alternate yet
            last = shown;
        }
    }
}

/// While a video is paused, players may show its last field repeatedly. Each field is brighter than the one
/// before.
TEST(VideoOverlay, ShowsNoOlderFieldWhileTheVideoIsPaused) {
    platform::ManualClock clock;
    FieldPlayer player(kEdgeAdaptive);
    uint32_t last = 0;
    const auto flip = [&](uint32_t field) {
        clock.Advance(platform::ms{20});
        ASSERT_EQ(player.FlipField(field), kOk);
        const uint32_t shown = player.ScreenAt(9, 9) & 0xFF;
        EXPECT_GE(shown, last);
        last = shown;
    };
    // Plays six pictures, whose luma rises by 6 from field to field, and pauses at the last field.
    for (uint32_t i = 0; i < 6; ++i) {
        player.Replace(uint8_t(50 + 12 * i));
        const sim::SurfaceView view = player.bed.dx9.View(player.surface);
        for (uint32_t y = 1; y < kHeight; y += 2) std::ranges::fill(view.Row(0, y), std::byte(56 + 12 * i));
        for (const uint32_t field : {player.kEven, player.kOdd}) flip(field);
    }
    for (uint32_t i = 0; i < 12; ++i) flip(player.kOdd);
}

/// A paused picture of a moving scene: its two fields show different times, so they must not be woven.
TEST(VideoOverlay, ShowsASingleFieldOfAMovingSceneWhilePaused) {
    platform::ManualClock clock;
    FieldPlayer player(kFiveFields);
    const auto flip = [&](uint32_t field) {
        clock.Advance(platform::ms{20});
        ASSERT_EQ(player.FlipField(field), kOk);
    };
    // The player has three surfaces, and draws a picture on each in turn. The two fields of each differ.
    std::array<sim::SurfaceHandle, 3> surfaces{player.surface};
    for (sim::SurfaceHandle& surface : std::span(surfaces).subspan(1))
        surface = player.bed.dx9.CreateSurface(
            {.width = kWidth, .height = kHeight, .format = sim::kNv12, .use = sim::Use::Overlay});
    constexpr std::array kEvenLuma{60, 140, 220}, kOddLuma{100, 180, 60};
    for (size_t i = 0; i < 9; ++i) {
        player.surface = surfaces[i % 3];
        const sim::SurfaceView view = player.bed.dx9.View(player.surface);
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(view.Row(0, y), std::byte(y % 2 == 0 ? kEvenLuma[i % 3] : kOddLuma[i % 3]));
        for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
        for (const uint32_t field : {player.kEven, player.kOdd}) flip(field);
    }
    // The player pauses for a second at the odd field of the third surface, whose luma is 60. That field must
    // fill the even lines, too.
    for (uint32_t i = 0; i < 50; ++i) flip(player.kOdd);
    for (const int32_t y : {8, 9}) EXPECT_NEAR(player.ScreenAt(9, y) & 0xFF, kShown60, 2) << y;
}

/// Some players copy a picture into the surface again before they show its second field. Each field is
/// brighter than the one before.
TEST(VideoOverlay, ShowsNoOlderFieldIfTheSurfaceIsRewrittenForEachField) {
    platform::ManualClock clock;
    FieldPlayer player(kEdgeAdaptive);
    const sim::SurfaceView view = player.bed.dx9.View(player.surface);
    uint32_t last = 0;
    // Luma rises by 6 from field to field. Both fields of a picture are written before each flip.
    for (uint32_t field = 0; field < 24; ++field) {
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(view.Row(0, y), std::byte(50 + 12 * (field / 2) + 6 * (y % 2)));
        player.MarkWritten();
        clock.Advance(platform::ms{20});
        ASSERT_EQ(player.FlipField(field % 2 ? player.kOdd : player.kEven), kOk);
        const uint32_t shown = player.ScreenAt(9, 8) & 0xFF;
        EXPECT_GE(shown, last) << field;
        last = shown;
    }
}

/// Players with a single surface may draw each picture once, and then show both fields. Whichever fields they
/// begin with, skip or repeat, all later ones follow each other evenly.
TEST(VideoOverlay, ShowsFieldsInOrderAfterSkippedOrRepeatedOnes) {
    // Numbers of the fields that are flipped first; even numbers are upper fields.
    const std::vector<std::vector<int>> beginnings{
        {1, 2, 3, 4, 5}, {0, 1, 2, 3, 5}, {0, 1, 2, 4, 5}, {2, 3, 3, 3, 4, 5}, {2, 3, 2, 3, 4, 5}};
    for (const char* const method : {kAdaptivePast, kEdgeAdaptive})
        for (size_t i = 0; i < beginnings.size(); ++i) {
            SCOPED_TRACE(testing::Message() << method << ", beginning " << i);
            platform::ManualClock clock;
            FieldPlayer player(method);
            const sim::SurfaceView view = player.bed.dx9.View(player.surface);
            std::vector<int> fields = beginnings[i];
            for (int field = 6; field < 18; ++field) fields.push_back(field);
            int drawn = 0;  // number of the picture on the surface, which has two fields
            uint32_t last = 0;
            for (const int field : fields) {
                // Draws the next picture. Luma rises by 10 from field to field.
                if (std::exchange(drawn, field / 2) != field / 2) {
                    for (uint32_t y = 0; y < kHeight; ++y)
                        std::ranges::fill(view.Row(0, y), std::byte(50 + 20 * drawn + 10 * (y % 2)));
                    player.MarkWritten();
                }
                clock.Advance(platform::ms{20});
                ASSERT_EQ(player.FlipField(field % 2 ? player.kOdd : player.kEven), kOk);
                // The irregular beginning may still have an effect up to field 10.
                const uint32_t shown = player.ScreenAt(9, 8) & 0xFF;
                EXPECT_TRUE(field <= 10 || shown > last) << "field " << field;
                last = shown;
            }
        }
}

/// Motion-adaptive deinterlacers delay fields by one picture. A progressive picture in between must not be
/// followed by an older one. Each picture is brighter than the one before.
TEST(VideoOverlay, ShowsNoOlderFieldAfterAProgressivePicture) {
    platform::ManualClock clock;
    FieldPlayer player(kFiveFields);
    constexpr std::array kIsInterlaced{true, true, true, true, false, true, false, false, true, true, true};
    uint32_t last = 0;
    for (size_t i = 0; i < kIsInterlaced.size(); ++i) {
        player.Replace(uint8_t(50 + 12 * i));
        for (const uint32_t field : {player.kEven, player.kOdd}) {
            clock.Advance(platform::ms{20});
            ASSERT_EQ(player.FlipField(kIsInterlaced[i] ? field : 0), kOk);
            const uint32_t shown = player.ScreenAt(9, 8) & 0xFF;
            EXPECT_GE(shown, last) << i;
            last = shown;
        }
    }
}

/// Overlays with interlaced videos request clocks, and report the features in use, as videos in windows do.
TEST(VideoOverlay, RequestsGpuClocksAndReportsDeinterlacingForFields) {
    const platform::ManualClock clock;
    FieldPlayer player;
    uint32_t engineClock = 0;                       // that the library has requested last
    constexpr uint32_t kEngineClocks = 0x00400160;  // a request, with the engine's clock at byte 52
    player.bed.bed.faults.Reply(kEngineClocks, [&](std::span<const std::byte> request, std::span<std::byte>) {
        std::memcpy(&engineClock, &request[52], sizeof(engineClock));
        return 0u;
    });
    // Shows a field, and returns the deinterlacer that runs for it.
    const auto flip = [&] {
        EXPECT_EQ(player.FlipField(player.kEven), kOk);
        return QualityOf(player.bed.device).QueryCurrent(VqFeature::Deinterlace);
    };
    const uint32_t usual = flip();
    EXPECT_NE(usual, 0u);
    EXPECT_NE(engineClock, 0u);
    // Programs may change which features run. This one leaves the table as it is, which changes nothing.
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    provider.Register({.type = ProviderType::Table, .tableCallback = [](void*, FeatureTableNotice*) {}});
    EXPECT_EQ(flip(), usual);
    provider.Register({});
}

TEST(VideoOverlay, ShowsFieldsAgainAfterAHostCallbackFailed) {
    for (const Callback callback : {Callback::CreateResource, Callback::AcquireCommandBuffer})
        for (int after = 0; after < 4; ++after) {
            SCOPED_TRACE(testing::Message() << NameOf(callback) << " after " << after);
            FieldPlayer player;
            player.bed.bed.faults.Fail(callback, /*times=*/1, /*after=*/after);
            // Of five flips at most one fails, and the last one shows its picture.
            int refused = 0;
            for (int i = 0; i < 5; ++i) {
                player.Replace(/*luma=*/200);
                refused += player.FlipField(player.kEven) != kOk;
            }
            EXPECT_LE(refused, 1);
            EXPECT_NEAR(player.ScreenAt(9, 8) & 0xFF, kShown200, 2);
        }
}

/// To compensate for slow LCDs, half of the picture before is blended in (`LRTCCoef` 50) if pictures follow
/// each other quickly: from the sixth one on that comes within 22 ms of the one before.
TEST(VideoOverlay, BlendsPicturesOnlyAfterAFastSequence) {
    platform::ManualClock clock;
    Player player(sim::kChip110,
                  {{"QMXNextVideoSettings_NA", "1"},  // the detailed control panel has the feature
                   {"CmMode_LCDOverdrive", "1"},      // it runs on any GPU
                   {"LRTCEnable", "1"},               // the user wants it
                   {"LRTCCoef", "50"}});
    ASSERT_EQ(player.Create(0, At(0, 0)), kOk);
    // Features run only while the library knows of a video.
    const PictureDescription film{.width = 720, .height = 576, .format = SurfaceFormat::NV12};
    QualityOf(player.bed.device)
        .SetStreamInfoDX9(player.bed.device, {.main = film, .streamCount = 1, .streams = {film}});
    // Shows a picture after a wait, and returns the red of a pixel, which is the picture's number.
    const auto flip = [&](uint32_t picture, uint32_t wait) {
        clock.Advance(platform::ms{wait});
        EXPECT_EQ(player.Flip(picture), kOk);
        return player.ScreenAt(5, 5) >> 16 & 0xFF;
    };
    constexpr uint32_t kFast = 16, kSlow = 1000;  // milliseconds between pictures
    // While all pictures are equal, blending can't be seen. It has begun when a brighter one follows.
    for (uint32_t i = 0; i < 7; ++i) EXPECT_EQ(flip(100, kFast), 100u);
    EXPECT_NEAR(flip(200, kFast), 150, 1) << "the mean of this picture and the last one";
    constexpr size_t kRed = 4 * 5 + 2;  // the byte of the same pixel
    EXPECT_EQ(player.bed.dx9.View(player.surface).Row(0, 5)[kRed], std::byte{200})
        << "the application's own surface is unchanged";
    EXPECT_EQ(flip(100, kSlow), 100u);
    EXPECT_EQ(flip(200, kFast), 200u) << "blending begins only after several fast pictures";
}

TEST(VideoOverlay, IsMirroredOnTheUnderlayWhileTheUserEnablesIt) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip, kOffersUnderlay);
        ASSERT_EQ(player.Create(1, At(10, 20)), kOk);
        EXPECT_EQ(player.Underlay().overlay, 0u);
        // Once the underlay is on, both planes show each picture. Its surfaces alternate.
        player.SetUnderlay(true);
        HostHandle last = 0;
        for (uint32_t picture = 2; picture < 9; ++picture) {
            ASSERT_EQ(player.Flip(picture), kOk);
            EXPECT_EQ(player.UnderlayAt(5, 6), Player::Pixel(picture, 5, 6))
                << "the underlay shows the whole picture, at any position";
            EXPECT_EQ(player.UnderlayAt(63, 31), Player::Pixel(picture, 63, 31));
            EXPECT_NE(player.Underlay().allocation, std::exchange(last, player.Underlay().allocation));
            player.ExpectPicture(picture, 10, 20);
        }
        EXPECT_EQ(player.Underlay().description.pitch, kWidth) << "in pixels";
        // The user switches it off and on again. It also ends with the overlay.
        player.SetUnderlay(false);
        player.Flip(9);
        EXPECT_EQ(player.Underlay().overlay, 0u);
        player.SetUnderlay(true);
        player.Flip(10);
        EXPECT_EQ(player.UnderlayAt(1, 1), Player::Pixel(10, 1, 1));
        EXPECT_EQ(player.Destroy(), kOk);
        EXPECT_EQ(player.Underlay().overlay, 0u);
    }
}

TEST(VideoOverlay, KeepsPlayingIfTheUnderlayFails) {
    Player player(sim::kChip130, kOffersUnderlay);
    player.SetUnderlay(true);
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    // If the display never finishes the underlay's flips, only the underlay stops. The question has a flag
    // for the underlay, and the answer the number of the last flip that is done.
    player.bed.bed.faults.Reply(kFlipsDone, [](std::span<const std::byte> question, auto answer) {
        constexpr size_t kIsUnderlay = 4, kFlip = 4;  // offsets
        const uint32_t done = question[kIsUnderlay] == std::byte{1} ? 0 : 1'000;
        std::memcpy(&answer[kFlip], &done, sizeof(done));
        return 0u;
    });
    for (uint32_t picture = 2; picture < 9; ++picture) {
        EXPECT_EQ(player.Flip(picture), kOk);
        player.ExpectPicture(picture, 0, 0);
    }
    EXPECT_EQ(player.Underlay().flipsDone, 3u)
        << "three of its four surfaces wait, and the display may still show the fourth one";
    // There is no memory for the underlay.
    player.SetUnderlay(false);
    player.Flip(9);
    player.SetUnderlay(true);
    player.bed.bed.faults.Fail(Callback::CreateResource);
    EXPECT_EQ(player.Flip(10), kOk);
    player.ExpectPicture(10, 0, 0);
    EXPECT_EQ(player.Underlay().overlay, 0u);
    // The device is destroyed while the underlay is on.
    player.Flip(11);
    EXPECT_NE(player.Underlay().overlay, 0u);
}

/// If the driver refuses to hide an underlay, the display still reads its surfaces, so they must be kept.
TEST(VideoOverlay, KeepsUnderlaySurfacesUntilTheDriverHidesTheUnderlay) {
    Player player(sim::kChip130, kOffersUnderlay);
    player.SetUnderlay(true);
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    player.bed.bed.faults.FailEscape(OverlayNotice::kCode);  // the message that hides the underlay
    EXPECT_EQ(player.Destroy(), kOk);
    EXPECT_EQ(player.UnderlayAt(5, 5), Player::Pixel(1, 5, 5)) << "it still shows its picture";
    ASSERT_EQ(player.Create(2, At(0, 0)), kOk);
    EXPECT_EQ(player.UnderlayAt(5, 5), Player::Pixel(2, 5, 5)) << "the next video replaces the old underlay";
}

/// An overlay can be closed also where the host has no callback to destroy it.
TEST(VideoOverlay, CanBeDestroyedWithoutTheHostsDestroyCallback) {
    Player player(sim::kChip130);
    player.bed.bed.onProblem = [](const std::string&) {};  // the displays still read the surfaces for a while
    ASSERT_EQ(player.Create(1, At(0, 0)), kOk);
    Host().HostDestroyOverlay = nullptr;
    EXPECT_EQ(player.Destroy(), kOk);
}

/// Applications may choose any position and any source rectangle.
TEST(VideoOverlay, AcceptsAnySourceAndDestinationRectangle) {
    constexpr std::array kEdges{
        std::numeric_limits<int32_t>::min(), -100'000, -1, 0, 1, 31, 64, 199, 400, 401, 100'000,
        std::numeric_limits<int32_t>::max()};
    std::mt19937 random(1);
    // Most of these rectangles are empty, inverted, outside the display or larger than the picture.
    const auto edge = [&] { return kEdges[random() % kEdges.size()]; };
    const auto rect = [&] { return HostRect{edge(), edge(), edge(), edge()}; };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kXrgb8888, sim::kNv12}) {
            Player player(chip, kOffersUnderlay);
            player.SetUnderlay(true);
            player.UseSurface(format);
            sim::Fill(player.bed.dx9.View(player.surface), kWhole, 0x80'80'80);
            const auto picture = [&](const HostRect& to, const HostRect& from) {
                HostOverlayPicture shown = player.Picture(to);
                shown.source = from;
                shown.flags = random() % 16;  // with or without colour keys
                return shown;
            };
            HostCreateOverlayRequest request{.picture = picture(rect(), rect())};
            ASSERT_EQ(player.bed.dx9.Call<DeviceEntry::CreateOverlay>(request), kOk);
            for (int i = 0; i < 100; ++i) {
                const HostRect to = rect(), from = rect();
                const uint32_t result = player.bed.dx9.Call<DeviceEntry::UpdateOverlay>(
                    HostUpdateOverlayRequest{.overlay = request.overlay, .picture = picture(to, from)});
                EXPECT_EQ(result, kOk)
                    << to.left << ' ' << to.top << ' ' << to.right << ' ' << to.bottom << " from "
                    << from.left << ' ' << from.top << ' ' << from.right << ' ' << from.bottom;
            }
        }
}

/// All calls that an application makes with an overlay, regardless of their results.
void ShowSomePictures(Player& player) {
    player.Create(1, At(0, 0));
    player.Flip(2);
    player.Move(3, At(20, 20));
    player.Flip(4);
    player.Destroy();
}

TEST(VideoOverlay, PlaysAgainAfterEachFailedHostCallback) {
    // Counts how often the library calls each callback of the host while it shows some pictures.
    std::map<Callback, int> calls;
    {
        Player player(sim::kChip130, kOffersUnderlay);
        player.SetUnderlay(true);
        const size_t before = player.bed.bed.journal.calls.size();
        ShowSomePictures(player);
        const auto& all = player.bed.bed.journal.calls;
        for (size_t i = before; i < all.size(); ++i) ++calls[all[i].callback];
    }
    for (const Callback callback :
         {Callback::DestroyResource, Callback::UnlockAllocation, Callback::QueryAllocationInfo})
        calls.erase(callback);  // the host keeps what it refuses to release, and the last one can't refuse
    // If the host refuses these, the display may still read a freed surface, or the GPU write without a
    // reference. That is the host's fault.
    const std::set kFaultsOfTheHost{Callback::Escape, Callback::AddAllocationRefEx,
                                    Callback::AddAllocationRefEx2};
    // Shows the same pictures again and again. Each time, one call of a callback fails: about three of its
    // calls are tried. After that, a new overlay must work.
    for (const auto& [callback, count] : calls) {
        for (int after = 0; after < count; after += 1 + count / 3) {
            SCOPED_TRACE(testing::Message() << NameOf(callback) << " after " << after);
            Player player(sim::kChip130, kOffersUnderlay);
            if (kFaultsOfTheHost.contains(callback)) player.bed.bed.onProblem = [](const std::string&) {};
            player.SetUnderlay(true);
            player.bed.bed.faults.Fail(callback, /*times=*/1, /*after=*/after);
            ShowSomePictures(player);
            player.Destroy();  // again, in case it was refused
            ASSERT_EQ(player.Create(5, At(10, 10)), kOk);
            EXPECT_EQ(player.Flip(6), kOk);
            player.ExpectPicture(6, 10, 10);
            EXPECT_EQ(player.Destroy(), kOk);
        }
    }
}

}  // namespace
}  // namespace mmd::overlay_test
