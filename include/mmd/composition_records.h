#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// How Direct3D 9 applications have several videos and graphics composed into a frame. They open a session
// (`Open`), and then for each frame set the output (`SetOutput`), hand over the streams (`SetStreams`) and
// have the frame composed (`Blt`). If the output is the display's overlay, they also present each frame
// (`Present`).
//
// A command is a `CompositionCall`, the `data` of a `HostExtensionBlit` to a device of
// `private_device::kComposition`. The surfaces that it is about are the blit's samples, from the first one
// on: the output, or one for each stream. A stream without a surface has a sample without a resource.
//
// Videos are YUV, planes (subtitles, menus) are RGB; `CompositionCaps` lists the formats. YUV outputs are
// BT.601 up to 768 x 576 pixels and BT.709 if they are larger, whatever the videos have: an application that
// encodes them has to say so in its stream.
//
// Only the first six displays can have an overlay. A device has one at a time: while an application shows
// another one, `Open` returns `NoRoom`.

namespace mmd {

/// The outcome of a command.
enum class CompositionResult : uint32_t {
    Ok = 0,
    Refused = 0x80000000,           ///< not at this moment, or the GPU or the display has failed
    NoRoom = 0x80000001,            ///< there is no memory, no such display, or its overlay is in use
    Invalid = 0x80000002,           ///< the record makes no sense
    NoSuchStereoMode = 0x80000003,  ///< hosts know this code; the library doesn't return it
    /// Too many frames wait for the overlay, or its display is unplugged: present first.
    NoFreeSurface = 0x80000004,
    Busy = 0x80000005,          ///< the overlay still shows earlier frames: present again later
    Waiting = 0x80000006,       ///< the GPU hasn't finished this frame: present again later
    NotSupported = 0x80000007,  ///< the GPU or the library can't do it
};

/// A rectangle in pixels. Right and bottom edge lie outside.
struct CompositionRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
};

/// What can be composed: the answer to `QueryCaps`. Reserved fields hold what hosts expect.
struct CompositionCaps {
    enum Flags : uint32_t {
        kAlways = 0xE08,
        kHasOverlay = 0x10,       ///< frames can be shown on the display's overlay
        kOnlyComposes = 0x40,     ///< no feature improves videos
        kImproves = 0x80,         ///< features improve videos, such as better deinterlacing
        kHasDeepOverlay = 0x100,  ///< the overlay shows YUV with ten bits
    };
    static constexpr uint32_t kVersion = 0x30001;

    /// The first `count` entries are valid.
    template <typename Entry, size_t kMost>
    struct List {
        uint32_t count = 0;
        std::array<Entry, kMost> entries{};
    };
    /// A mode of a display that shows a picture for each eye.
    struct DisplayMode {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t rate = 0;  ///< Hz
        uint32_t isSupported = 0;
    };
    using Numbers = List<uint32_t, 16>;

    uint32_t size = sizeof(CompositionCaps);
    uint32_t version = kVersion;
    uint32_t flags = kAlways;
    int32_t reserved12 = -1;
    uint32_t mostFrames = 0;  ///< frames in a second
    uint32_t mostPixels = 0;  ///< pixels of a frame
    uint32_t reserved24 = 4;
    Numbers videoFormats{};        ///< FOURCCs of main videos
    Numbers secondVideoFormats{};  ///< FOURCCs of videos above them
    Numbers planeFormats{};        ///< FOURCCs of graphics surfaces
    Numbers memoryFormats{};       ///< FOURCCs of graphics in the application's memory
    std::array<Numbers, 4> reserved300{};
    Numbers stereoModes{};  ///< values for `CompositionOpening::stereoMode`
    /// Of the display that shows `CompositionQuery::window`: modes of two kinds, which the kernel-mode driver
    /// distinguishes.
    std::array<List<DisplayMode, 32>, 2> displayModes{};
    /// 1: pictures can be interpolated, five frames for two pictures (`CompositionStream::ratePhase`).
    List<uint32_t, 32> rateConversions{};
};
static_assert(sizeof(CompositionCaps) == 1804 && offsetof(CompositionCaps, stereoModes) == 572 &&
              offsetof(CompositionCaps, rateConversions) == 1672);

/// Argument of `Open`: where the frames go, and how they are shown.
struct CompositionOpening {
    enum Flags : uint32_t {
        kUnknown = 0x7,  ///< refused with `NotSupported`
        /// The application brings the output surfaces; this or the next one is needed.
        kDrawsToHostSurfaces = 0x8,
        kDrawsToOverlay = 0x10,  ///< frames are shown on the display's overlay
        kNeverWaits = 0x20,      ///< `Present` returns `Busy` at once; else it waits up to half a second
        /// `Present` returns what the display reports of the flip; only with `kDrawsToOverlay`.
        kTellsFlips = 0x40,
        kStereo = 0x80,  ///< frames have a view for each eye
    };

    uint32_t size = sizeof(CompositionOpening);
    uint32_t flags = 0;
    uint32_t desktopKey = 0;  ///< the overlay is visible where the desktop has this colour (RGB)
    std::array<uint32_t, 2> reserved12{};
    uint32_t reserved20 = 0;
    uint64_t window = 0;  ///< window whose display shows the overlay; 0: the first display
    uint64_t reserved32 = 0;
    /// With `kStereo`, how both views are shown: 2 in alternate rows, 3 in alternate columns, 4 as a
    /// checkerboard, 9 for red and cyan glasses; 1 and 7, on overlays only, as a picture for each eye.
    uint32_t stereoMode = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(CompositionOpening) == 48 && offsetof(CompositionOpening, window) == 24 &&
              offsetof(CompositionOpening, stereoMode) == 40);

/// The answer to `Open`.
struct CompositionOpened {
    uint32_t size = sizeof(CompositionOpened);
    uint32_t queuedFrames = 0;  ///< frames that may wait for the overlay at once; 0 without one
    uint64_t reserved8 = 0;
};
static_assert(sizeof(CompositionOpened) == 16);

/// Argument of `SetOutput`. It begins a frame.
struct CompositionOutput {
    enum Flags : uint32_t {
        kInterlaced = 0x1,    ///< the overlay shows the frame as two fields; refused for surfaces
        kHasLightData = 0x2,  ///< `lightData` is valid
        kFirstView = 0x4,     ///< stereo: shows the streams of `SetStreams`; this or the next one is needed
        kSecondView = 0x8,    ///< stereo: shows the streams of `SetSecondStreams`
        kViewsChangePlaces = 0x10,    ///< stereo: the first view is for the left eye, not for the right one
        kNotInterlaced = 0xFFFFFFE0,  ///< any of these bits cancels `kInterlaced`
    };

    uint32_t size = sizeof(CompositionOutput);
    uint32_t flags = 0;
    CompositionRect target{};  ///< part of the output that the frame fills; the rest stays as it is
    uint64_t surface = 0;      ///< handle of the output's resource; 0 for the overlay
    /// HDR metadata: five 32-bit values that the overlay's display understands; only for ten-bit overlays.
    const void* lightData = nullptr;
    float rateStrength = 0;  ///< smoothness of interpolated motion, from 0 to 1; 0: default
    uint32_t reserved44 = 0;
};
static_assert(sizeof(CompositionOutput) == 48 && offsetof(CompositionOutput, lightData) == 32);

/// Argument of `Present`, which shows the next frame on the overlay. The library fills in all but the size.
struct CompositionPresentation {
    uint32_t size = sizeof(CompositionPresentation);
    uint32_t queuedFrames = 0;  ///< frames that still wait
    uint32_t flip = 0;          ///< with `kTellsFlips`, what the display reports; else 0
};
static_assert(sizeof(CompositionPresentation) == 12);

/// Graphics in the application's memory. Each view may have two of them in a frame.
struct MemoryPicture {
    std::array<uint32_t, 2> reserved0{};
    uint32_t fourcc = 0;  ///< only "ARGB"
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< bytes from row to row, at least four times the width
    const std::byte* data = nullptr;
};
static_assert(sizeof(MemoryPicture) == 32 && offsetof(MemoryPicture, data) == 24);

/// A further place on the output where the main video is shown.
struct CompositionPart {
    uint32_t withSecondVideo = 0;  ///< 1: with the second video above it
    CompositionRect place{};
};

/// A video or a graphics layer of a frame.
struct CompositionStream {
    enum Kind : uint32_t {
        kMainVideo,
        kSecondVideo,   ///< a video above it, such as picture in picture
        kPlane,         ///< a graphics surface or a colour
        kMemoryPicture  ///< graphics in memory, with `kIsInMemory`
    };
    enum Flags : uint32_t {
        kHasAlpha = 0x1,  ///< `alpha` is valid; else the stream is opaque
        kHasKey = 0x2,    ///< `keyLow` and `keyHigh` are valid; second videos only
        /// A plane without a surface: `color` fills its destination. As the lowest stream it fills the whole
        /// target.
        kIsColor = 0x4,
        kHasParts = 0x8,        ///< `parts` are valid
        kIsChanged = 0x10,      ///< of a picture in memory: the library reads `changed` again
        kHasRate = 0x20,        ///< `rate` is valid
        kHasColors = 0x40,      ///< `matrix` and `range` are valid
        kHasTimes = 0x80,       ///< `startTime` and `endTime` are valid
        kIsInMemory = 0x100,    ///< `surface` is the address of a `MemoryPicture`
        kHasControls = 0x200,   ///< `brightness`, `contrast`, `saturation` and `hue` are valid; videos only
        kIgnoresTimes = 0x400,  ///< of the main video: as if `kHasTimes` weren't set
    };
    enum MoreFlags : uint32_t {
        kIsReduced = 0x1  ///< the main video is scaled to 720 x 480 first; for one stream of a frame only
    };

    uint32_t size = sizeof(CompositionStream);
    uint32_t kind = kMainVideo;  ///< a `Kind`
    /// 0: the whole frame; 1: only the upper field (even lines); 2: only the lower one. Better deinterlacers
    /// weave both fields into frames if the streams come with the times of their frame (`kHasTimes`) when
    /// they are due. They need the next picture for that, so the video is delayed by one picture. Without
    /// times each field is shown at once and on its own, with half its lines, which suits live video.
    uint32_t field = 0;
    uint32_t flags = 0;        ///< `Flags`
    uint32_t moreFlags = 0;    ///< `MoreFlags`
    float rate = 0;            ///< pictures in a second, to which the display's refresh rate may be adapted
    uint64_t surface = 0;      ///< handle of the surface's resource, or the address of a `MemoryPicture`
    CompositionRect source{};  ///< part of the surface that is shown
    CompositionRect destination{};  ///< where it is shown on the output
    /// 0: invisible, 255: opaque. Each pixel of a plane also has its own alpha, which isn't premultiplied.
    /// `alpha` is ignored for a plane that fills the target and has never been above another stream, as hosts
    /// may leave it unset there.
    uint32_t alpha = 0;
    CompositionRect changed{};  ///< part of a picture in memory that has changed
    /// Pixels of the second video whose luma lies between `keyLow` and `keyHigh` are transparent.
    uint8_t keyLow = 0;
    uint8_t keyHigh = 0;
    /// Alpha, red, green and blue, alpha in the highest byte. With an alpha of 255 the colour hides what lies
    /// below whatever the stream's `alpha` is, unless that is 0: fades to black use 0x00000000 with a rising
    /// `alpha`.
    uint32_t color = 0;
    uint32_t partCount = 0;  ///< number of `parts`
    std::array<CompositionPart, 32> parts{};
    uint32_t matrix = 0;     ///< 1: BT.601, 2: BT.709
    uint32_t range = 0;      ///< 0: luma 16 to 235 becomes 0 to 255 in RGB; 1: it keeps its values
    uint64_t startTime = 0;  ///< when the picture is due, in units of 100 ns
    uint64_t endTime = 0;    ///< when the next one is due
    uint32_t memoryId = 0;   ///< identifies a picture in memory from frame to frame
    float brightness = 0;    ///< added to luma; 0 changes nothing
    float contrast = 0;      ///< factor; 1 changes nothing, 0 gives a uniform picture
    float saturation = 0;    ///< factor; 1 changes nothing, 0 gives grey
    float hue = 0;           ///< rotation in degrees
    /// Interpolated frames of the main video: 1 to 5 if five frames show two pictures, 17 and 18 if two
    /// frames show one; 0: none.
    uint32_t ratePhase = 0;
};
static_assert(sizeof(CompositionStream) == 784 && offsetof(CompositionStream, surface) == 24 &&
              offsetof(CompositionStream, keyLow) == 84 && offsetof(CompositionStream, parts) == 96 &&
              offsetof(CompositionStream, matrix) == 736 && offsetof(CompositionStream, memoryId) == 760);

/// Argument of `SetStreams` and `SetSecondStreams`: the streams of a view, the lowest first. The library
/// writes back the rectangles and colours that it uses. What no stream covers becomes black; on ARGB outputs
/// it is transparent, and all else is opaque.
struct CompositionStreams {
    static constexpr uint32_t kMost = 16;

    uint32_t size = sizeof(CompositionStreams);
    uint32_t count = 0;  ///< number of streams, in either view
    /// `SetStreams` reads the first array, `SetSecondStreams` the second one.
    std::array<std::array<CompositionStream, kMost>, 2> views{};
};
static_assert(sizeof(CompositionStreams) == 25096);

/// Argument of `Blt`.
struct CompositionRequest {
    enum Flags : uint32_t {
        /// The application gives the frame up. Without `Blt`, `SetOutput` can't begin another one.
        kDrawsNothing = 0x1
    };

    uint32_t size = sizeof(CompositionRequest);
    uint32_t flags = 0;
};
static_assert(sizeof(CompositionRequest) == 8);

/// The commands, with their records.
enum class CompositionFunction : uint32_t {
    QueryCaps,         ///< `CompositionQuery`
    Open,              ///< `CompositionOpening`, and directly after it `CompositionOpened`
    SetOutput,         ///< `CompositionOutput`
    SetStreams,        ///< `CompositionStreams`; also adds streams to those that the frame has
    Blt,               ///< `CompositionRequest`
    Present,           ///< `CompositionPresentation`
    WaitIdle,          ///< no record; presents all frames that wait, and returns when they were shown
    SetSecondStreams,  ///< `CompositionStreams`, for the second view
};

/// What `QueryCaps` takes and fills in.
struct CompositionQuery {
    static constexpr uint32_t kQuery = 16;

    uint32_t query = kQuery;
    std::array<uint32_t, 3> reserved4{};
    CompositionCaps caps{};
    uint32_t reserved1820 = 0;
    uint64_t window = 0;  ///< window whose display's stereo modes are listed
};
static_assert(offsetof(CompositionQuery, caps) == 16 && offsetof(CompositionQuery, window) == 1824);

/// A command with its record. A record for the answer follows directly, with its size filled in.
struct CompositionCall {
    uint32_t size = sizeof(CompositionCall);
    CompositionFunction function{};  ///< the command
    CompositionResult result{};      ///< out
    uint32_t reserved12 = 0;
    alignas(8) std::array<std::byte, sizeof(CompositionStreams)> record{};
};
static_assert(sizeof(CompositionCall) == 25112);

}  // namespace mmd
