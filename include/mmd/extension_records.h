#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/decode_records.h"
#include "mmd/guid.h"
#include "mmd/host_records.h"
#include "mmd/packed.h"

// Arguments of the entries through which a Direct3D 9 host passes on an application's calls to its video
// processors. Private devices (private_devices.h) take their commands through the same entries; the library
// calls both extensions. The host names one by the handle that its creation has returned.

namespace mmd {

/// Identifiers of video processors. All of them scale, convert and improve video; they differ in how
/// interlaced video is deinterlaced, and how many neighbouring pictures that takes.
namespace processor {
/// For progressive video: fields aren't deinterlaced.
inline constexpr Guid kProgressive = "5a54a0c9-c7ec-4bd9-8ede-f3c75dc4393b"_guid;
/// Makes a frame of each field on its own.
inline constexpr Guid kBob = "335aa36e-7884-43a4-9c91-7f87faf3e37e"_guid;
/// Also uses the previous picture.
inline constexpr Guid kWithPrevious = "6e8329ff-b642-418b-bcf0-bcb6591e255f"_guid;
/// Use the previous and the next picture; each of these three is better than the one before.
inline constexpr Guid kWithNeighbours = "552c0dad-ccbc-420b-83c8-74943cf9f1a6"_guid;
inline constexpr Guid kWithNeighbours2 = "3c5323c1-6fb7-44f5-9081-056bf2ee449d"_guid;
inline constexpr Guid kWithNeighbours3 = "a491560e-ffe4-4202-9b1d-2dcd004eb9e3"_guid;
}  // namespace processor

/// Fields of a picture, the lowest byte of a format word. A format word tells about a picture, from the
/// lowest bit on:
/// - bits 0 to 7: a `HostSampleFormat`
/// - bits 8 to 11: chroma siting. 1: centre, as in photos; 5: left, as in most videos; 7: top left; 0: left
/// - bits 12 to 14: range. 1: full (0 to 255); 2: studio (luma 16 to 235)
/// - bits 15 to 17: matrix. 1: BT.709; 2: BT.601
/// Of targets, only RGB ones have a range: YUV targets keep the video's colours. Subtitles (`Overlay`) have
/// the video's matrix and studio range, in a format that `HostCapsQuery::ProcessorOverlays` lists. On YUV
/// targets, values of subtitles and background are written as they are: with full range video, black is 0
/// there and white 255. HDR can't be described here, and looks grey and flat; Direct3D 11 can
/// (`DxxFunctionTable::SetColorSpace`).
enum class HostSampleFormat : uint8_t {
    Unknown = 0,  ///< nothing is known; treated as interlaced
    Progressive = 2,
    EvenFieldFirst = 3,  ///< interlaced; the upper field (even lines) is shown first
    OddFieldFirst = 4,   ///< interlaced; the lower field is shown first
    EvenField = 5,       ///< the surface only has the lines of an upper field
    OddField = 6,        ///< the surface only has the lines of a lower field
    Overlay = 7,         ///< subtitles or menus above the video
};

/// The video for which an application wants a processor.
struct HostVideoDescription {
    uint32_t width = 0;  ///< pixels; of private devices, the interface that the application wants
    uint32_t height = 0;
    uint32_t extendedFormat = 0;  ///< a format word (`HostSampleFormat`)
    uint32_t format = 0;          ///< Direct3D 9 format number or FOURCC
    HostRate inputRate{};         ///< pictures or fields per second
    HostRate outputRate{};        ///< frames that are shown per second
    uint64_t reserved32 = 0;
};
static_assert(sizeof(HostVideoDescription) == 40);

/// Argument of `DeviceEntry::CreateExtensionDevice`.
struct HostExtensionRequest {
    const Guid* guid = nullptr;  ///< a processor or a private device
    HostVideoDescription video{};
    uint32_t targetFormat = 0;  ///< format of the output surfaces
    /// Subtitles at the same time, which isn't limited. With `HostCapsQuery::ControlRange` the control: 1
    /// brightness, 2 contrast, 4 hue, 8 saturation.
    uint32_t maxSubstreams = 0;
    HostHandle extension = 0;  ///< out: handle of the processor or device; 0 if the request fails
};
static_assert(sizeof(HostExtensionRequest) == 64 && offsetof(HostExtensionRequest, extension) == 56);

/// What a processor can do: the answer to `HostCapsQuery::ProcessorCaps`. The bits are Direct3D 9's.
struct HostProcessorCaps {
    enum Operations : uint32_t {
        kYuvToRgb = 0x1,             ///< converts YUV into RGB
        kStretchX = 0x2,             ///< scales horizontally
        kStretchY = 0x4,             ///< scales vertically
        kSubRects = 0x10,            ///< shows a part of a picture, or on a part of the target
        kSubstreams = 0x20,          ///< shows subtitles above the video
        kSubstreamsExtended = 0x40,  ///< heeds their format words
        kYuvToRgbExtended = 0x80,    ///< heeds format words of video and target
        kConstriction = 0x200,       ///< heeds `HostExtensionBlit::constriction`
    };

    uint32_t inputPool = 3;  ///< Direct3D 9 memory pool that suits input surfaces
    /// Next pictures that a blit should have besides the one that is due, if they exist.
    uint32_t futureSamples = 0;
    uint32_t pastSamples = 0;  ///< the same for previous pictures
    uint32_t targetFormat = 0;
    uint32_t deinterlacing = 0;  ///< method, as a Direct3D 9 bit
    uint32_t colorControls = 0;  ///< 1 brightness, 2 contrast, 4 hue, 8 saturation
    uint32_t operations = 0;
    std::array<uint32_t, 2> filters{};  ///< always 0: there are none
};
static_assert(sizeof(HostProcessorCaps) == 36);

/// The values that a colour control takes, in units of 1/65536.
struct HostControlRange {
    int32_t least = 0;
    int32_t most = 0;
    int32_t usual = 0;  ///< changes nothing
    int32_t step = 0;
};

/// Argument of `DeviceEntry::ExtensionEndFrame`.
struct HostExtensionFrame {
    HostHandle extension = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(HostExtensionFrame) == 16);

/// Argument of `DeviceEntry::ExtensionSetRenderTarget`: the surface on which the next blits draw.
struct HostExtensionTarget {
    HostHandle extension = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20 = 0;
};
static_assert(sizeof(HostExtensionTarget) == 24);

/// A picture that a blit may show, or subtitles above it.
struct HostVideoSample {
    int64_t startTime = 0;  ///< when it is due, in units of 100 ns, as all times here
    int64_t endTime = 0;    ///< when the next one is due
    uint32_t format = 0;    ///< a format word (`HostSampleFormat`)
    uint32_t flags = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    HostRect source{};       ///< part of the surface that is shown
    HostRect destination{};  ///< where it is shown on the target
    /// V, U, Y and alpha; ignored, as no format has a palette.
    std::array<std::array<uint8_t, 4>, 16> palette{};
    uint32_t alpha = 0;  ///< ignored: subtitles have an alpha for each pixel
};
static_assert(sizeof(HostVideoSample) == 136 && offsetof(HostVideoSample, resource) == 24 &&
              offsetof(HostVideoSample, destination) == 52);

/// Argument of `DeviceEntry::ExtensionExecute`: a blit of a video processor, or a private device's command.
/// The host passes `data` on as it is.
struct HostExtensionBlit {
    /// When the frame is shown: the picture is shown whose times contain it. The next picture may come early
    /// by a twentieth of its duration, and by 4 ms at most, as players don't know the display's times
    /// exactly.
    int64_t targetTime = 0;
    HostHandle extension = 0;
    HostRect target{};  ///< part of the target that the blit fills
    /// Width and height to which larger pictures are reduced; 0: none.
    std::array<uint32_t, 2> constriction{};
    uint32_t function = 0;  ///< of private devices only, as `data` and `repeat`
    /// Colour where no picture lies: V, U, Y and alpha, with 0xFFFF for 255. Black is 0x8080, 0x8080, 0x1010;
    /// all 0 also gives black, and an alpha of 0 opaque.
    std::array<uint16_t, 4> background{};
    uint32_t format = 0;  ///< a format word (`HostSampleFormat`) for the target
    uint32_t flags = 0;
    /// Brightness, contrast, hue and saturation in units of 1/65536. A control that changes nothing has the
    /// usual value of its `HostControlRange`; if all four are 0, none changes anything. Contrast also
    /// multiplies what brightness adds.
    std::array<int32_t, 4> colors{};
    uint32_t alpha = 0;  ///< ignored
    void* data = nullptr;
    uint32_t reserved88 = 0;
    Packed<uint64_t> repeat{};  ///< address of a `uint32_t`: how often the command is repeated; 0: once
    std::array<uint32_t, 7> reserved100{};
    /// The video's pictures, the oldest first, and subtitles. `targetTime` decides which picture is shown.
    /// Features that the user has chosen may delay the video (see `SetAutoProcessing` in dxx_interface.h), so
    /// each video needs a processor of its own; a live video can't avoid the delay. If the user has videos
    /// stabilised, all videos and photos are enlarged a little about their centre: parts of one picture then
    /// no longer fit together. An application can't turn that off.
    const HostVideoSample* samples = nullptr;
    uint32_t sampleCount = 0;  ///< up to 16 for a blit
    uint32_t reserved140 = 0;
};
static_assert(sizeof(HostExtensionBlit) == 144 && offsetof(HostExtensionBlit, function) == 40);
static_assert(offsetof(HostExtensionBlit, colors) == 60 && offsetof(HostExtensionBlit, data) == 80 &&
              offsetof(HostExtensionBlit, repeat) == 92);
static_assert(offsetof(HostExtensionBlit, samples) == 128);

}  // namespace mmd
