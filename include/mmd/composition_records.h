#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// How hosts tell the video processor what to compose: they open it, and then for each frame set the output,
// hand over the streams of each view and ask for the picture.
//
// A command is a `CompositionCall`, the `data` of a `HostExtensionBlit`. Its surfaces are the blit's samples
// from the first on (those of encoders begin with the second): the output's, or one for each stream. A stream
// without a surface has a sample without a resource. Videos are YUV and planes RGB: `CompositionCaps` lists
// the formats. YUV outputs of up to 768 x 576 pixels get BT.601 and larger ones BT.709, whatever their videos
// have: whoever encodes them says so.
//
// Overlays are for the first six displays. A device has one at a time, whoever opened it.

namespace mmd {

enum class CompositionResult : uint32_t {
    Ok = 0,
    Refused = 0x80000000,  ///< not now, or not in this way
    NoRoom = 0x80000001,   ///< there is no memory; or no such display, or its plane is in use
    Invalid = 0x80000002,
    NoSuchStereoMode = 0x80000003,
    NoFreeSurface = 0x80000004,  ///< the overlay has to present first, or its display is unplugged
    Busy = 0x80000005,           ///< the overlay still shows earlier pictures
    Waiting = 0x80000006,        ///< the GPU still works on this one
    NotSupported = 0x80000007,
};

/// Whole pixels; right and bottom lie outside.
struct CompositionRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
};

/// Answers what can be composed.
struct CompositionCaps {
    enum Flags : uint32_t {
        kAlways = 0xE08,
        kHasOverlay = 0x10,
        kOnlyComposes = 0x40,  ///< no feature improves videos
        kImproves = 0x80,
        kHasDeepOverlay = 0x100,  ///< it shows YUV of ten bits
    };
    static constexpr uint32_t kVersion = 0x30001;

    template <typename Entry, size_t kMost>
    struct List {
        uint32_t count = 0;
        std::array<Entry, kMost> entries{};
    };
    struct DisplayMode {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t rate = 0;
        uint32_t isSupported = 0;
    };
    using Numbers = List<uint32_t, 16>;

    uint32_t size = sizeof(CompositionCaps);
    uint32_t version = kVersion;
    uint32_t flags = kAlways;
    int32_t reserved12 = -1;
    uint32_t mostFrames = 0;  ///< in a second
    uint32_t mostPixels = 0;
    uint32_t reserved24 = 4;
    Numbers videoFormats{};
    Numbers secondVideoFormats{};
    Numbers planeFormats{};
    Numbers memoryFormats{};
    std::array<Numbers, 4> reserved300{};
    Numbers stereoModes{};
    std::array<List<DisplayMode, 32>, 2> displayModes{};
    List<uint32_t, 32> rateConversions{};
};
static_assert(sizeof(CompositionCaps) == 1804 && offsetof(CompositionCaps, stereoModes) == 572 &&
              offsetof(CompositionCaps, rateConversions) == 1672);

struct CompositionOpening {
    enum Flags : uint32_t {
        kUnknown = 0x7,
        kDrawsToHostSurfaces = 0x8,
        kDrawsToOverlay = 0x10,
        kNeverWaits = 0x20,
        kTellsFlips = 0x40,  ///< presentations answer what the display tells; only with `kDrawsToOverlay`
        kStereo = 0x80,
    };

    uint32_t size = sizeof(CompositionOpening);
    uint32_t flags = 0;
    uint32_t desktopKey = 0;  ///< an overlay shows where the desktop has this colour
    std::array<uint32_t, 2> reserved12{};
    uint32_t reserved20 = 0;
    uint64_t window = 0;  ///< the frames belong on its display
    uint64_t reserved32 = 0;
    uint32_t stereoMode = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(CompositionOpening) == 48 && offsetof(CompositionOpening, window) == 24 &&
              offsetof(CompositionOpening, stereoMode) == 40);

struct CompositionOpened {
    uint32_t size = sizeof(CompositionOpened);
    uint32_t queuedFrames = 0;  ///< that the overlay takes at once
    uint64_t reserved8 = 0;
};
static_assert(sizeof(CompositionOpened) == 16);

struct CompositionOutput {
    enum Flags : uint32_t {
        kInterlaced = 0x1,
        kHasLightData = 0x2,
        kFirstView = 0x4,  ///< stereo needs this one or the next
        kSecondView = 0x8,
        kViewsChangePlaces = 0x10,
        kNotInterlaced = 0xFFFFFFE0,  ///< any of these bits, whatever `kInterlaced` says
    };

    uint32_t size = sizeof(CompositionOutput);
    uint32_t flags = 0;
    CompositionRect target{};
    uint64_t surface = 0;             ///< the host's name for it; 0 for the overlay
    const void* lightData = nullptr;  ///< five words for the display, of a picture with ten bits
    float rateStrength = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(CompositionOutput) == 48 && offsetof(CompositionOutput, lightData) == 32);

/// What the overlay shows next. All but the size is an answer.
struct CompositionPresentation {
    uint32_t size = sizeof(CompositionPresentation);
    uint32_t queuedFrames = 0;
    uint32_t flip = 0;  ///< what the display tells of it, if the host asked for it
};
static_assert(sizeof(CompositionPresentation) == 12);

/// A picture in the host's memory. Each eye may have two of them in a frame.
struct MemoryPicture {
    std::array<uint32_t, 2> reserved0{};
    uint32_t fourcc = 0;  ///< "ARGB"
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< bytes from row to row, of which none is longer
    const std::byte* data = nullptr;
};
static_assert(sizeof(MemoryPicture) == 32 && offsetof(MemoryPicture, data) == 24);

/// A further place in which a video is shown.
struct CompositionPart {
    uint32_t withSecondVideo = 0;  ///< 0: the main video; 1: the other one above it, too
    CompositionRect place{};
};

struct CompositionStream {
    enum Kind : uint32_t { kMainVideo, kSecondVideo, kPlane, kMemoryPicture };
    enum Flags : uint32_t {
        kHasAlpha = 0x1,
        kHasKey = 0x2,
        kIsColor = 0x4,  ///< and has no surface. Of the lowest stream, it fills the whole target
        kHasParts = 0x8,
        kIsChanged = 0x10,  ///< of a picture in memory: it is to be read again
        kHasRate = 0x20,
        kHasColors = 0x40,
        kHasTimes = 0x80,
        kIsInMemory = 0x100,
        kHasControls = 0x200,
        kIgnoresTimes = 0x400,  ///< the main video's
    };
    enum MoreFlags : uint32_t { kIsReduced = 0x1 };

    uint32_t size = sizeof(CompositionStream);
    uint32_t kind = kMainVideo;
    /// 0: the whole frame, 1: its even lines, which are the upper field, 2: the odd ones. Better
    /// deinterlacers join fields to whole frames where both come with the times of their frame (`kHasTimes`),
    /// as they are due. They wait for the next frame, so that films are a frame late. Without times, as live
    /// films want it, each field is shown alone and at once, with half its lines.
    uint32_t field = 0;
    uint32_t flags = 0;
    uint32_t moreFlags = 0;
    float rate = 0;
    uint64_t surface = 0;  ///< the host's name for it, or the address of a `MemoryPicture`
    CompositionRect source{};
    CompositionRect destination{};
    /// 255: opaque. Pixels of planes have another one, which isn't multiplied into their colours. It doesn't
    /// count where a plane fills the target and has never lain over anything, as hosts may leave it unset.
    uint32_t alpha = 0;
    CompositionRect changed{};  ///< of a picture in memory
    uint8_t keyLow = 0;         ///< where the second video has a luma from here to `keyHigh`, it isn't there
    uint8_t keyHigh = 0;
    /// Red, green and blue in the lower bytes. With 0xFF in the highest one it hides all below, whatever
    /// `alpha` says but 0: a fade to black wants 0x00000000.
    uint32_t color = 0;
    uint32_t partCount = 0;
    std::array<CompositionPart, 32> parts{};
    uint32_t matrix = 0;     ///< with `kHasColors`, as the range. 1: BT.601, 2: BT.709
    uint32_t range = 0;      ///< 0: luma from 16 to 235 becomes all of RGB, 1: it keeps its codes there
    uint64_t startTime = 0;  ///< in units of 100 ns
    uint64_t endTime = 0;
    uint32_t memoryId = 0;
    float brightness = 0;  ///< of videos, with `kHasControls`, as the other three: luma to add
    float contrast = 0;    ///< a factor, as the next: 1 changes nothing, 0 leaves no picture
    float saturation = 0;
    float hue = 0;  ///< in degrees
    uint32_t ratePhase = 0;
};
static_assert(sizeof(CompositionStream) == 784 && offsetof(CompositionStream, surface) == 24 &&
              offsetof(CompositionStream, keyLow) == 84 && offsetof(CompositionStream, parts) == 96 &&
              offsetof(CompositionStream, matrix) == 736 && offsetof(CompositionStream, memoryId) == 760);

/// The host finds changed places and colours in here afterwards. What no stream covers becomes black. On ARGB
/// it has the alpha 0, and all else is opaque.
struct CompositionStreams {
    static constexpr uint32_t kMost = 16;

    uint32_t size = sizeof(CompositionStreams);
    uint32_t count = 0;
    std::array<std::array<CompositionStream, kMost>, 2> views{};
};
static_assert(sizeof(CompositionStreams) == 25096);

struct CompositionRequest {
    /// Ends a frame that is given up. Until then, no other begins.
    enum Flags : uint32_t { kDrawsNothing = 0x1 };

    uint32_t size = sizeof(CompositionRequest);
    uint32_t flags = 0;
};
static_assert(sizeof(CompositionRequest) == 8);

enum class CompositionFunction : uint32_t {
    QueryCaps,  ///< the number 16, in 16 bytes, then `CompositionCaps`
    Open,       ///< `CompositionOpening`, then `CompositionOpened`
    SetOutput,
    SetStreams,
    Blt,
    Present,           ///< `CompositionPresentation`
    WaitIdle,          ///< until the overlay has shown all that is queued
    SetSecondStreams,  ///< for the other eye
};

/// What `QueryCaps` hands over.
struct CompositionQuery {
    static constexpr uint32_t kQuery = 16;

    uint32_t query = kQuery;
    std::array<uint32_t, 3> reserved4{};
    CompositionCaps caps{};
    uint32_t reserved1820 = 0;
    uint64_t window = 0;  ///< the stereo modes of its display are listed
};
static_assert(offsetof(CompositionQuery, caps) == 16 && offsetof(CompositionQuery, window) == 1824);

/// A command with its record. A record for the answer lies right behind, with its size filled in.
struct CompositionCall {
    uint32_t size = sizeof(CompositionCall);
    CompositionFunction function{};
    CompositionResult result{};
    uint32_t reserved12 = 0;
    alignas(8) std::array<std::byte, sizeof(CompositionStreams)> record{};
};
static_assert(sizeof(CompositionCall) == 25112);

}  // namespace mmd
