#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/decode_records.h"
#include "mmd/guid.h"
#include "mmd/host_records.h"
#include "mmd/packed.h"

// The arguments with which the Direct3D 9 host passes on an application's calls to its video processors.
// Private devices take commands the same way. The host names a device by the handle that its creation
// returned.

namespace mmd {

/// The processors that an application may ask for. Each one but the first takes fields apart, with more and
/// more pictures beside the present one.
namespace processor {
inline constexpr Guid kProgressive = "5a54a0c9-c7ec-4bd9-8ede-f3c75dc4393b"_guid;
inline constexpr Guid kBob = "335aa36e-7884-43a4-9c91-7f87faf3e37e"_guid;
inline constexpr Guid kWithPrevious = "6e8329ff-b642-418b-bcf0-bcb6591e255f"_guid;
inline constexpr Guid kWithNeighbours = "552c0dad-ccbc-420b-83c8-74943cf9f1a6"_guid;
inline constexpr Guid kWithNeighbours2 = "3c5323c1-6fb7-44f5-9081-056bf2ee449d"_guid;
inline constexpr Guid kWithNeighbours3 = "a491560e-ffe4-4202-9b1d-2dcd004eb9e3"_guid;
}  // namespace processor

/// The order of a picture's fields, in the lowest byte of a format word. `EvenField` and `OddField` are
/// pictures that have no lines but those of one. Bits 8 to 11 tell where chroma lies (1: between the pixels
/// that share it, as in photos; 5: at the left ones, as in most films and where nothing is told; 7: at the
/// upper left one), bits 12 to 14 the range of its values (1: from 0 to 255, 2: luma from 16 to 235), bits 15
/// to 17 its matrix (1: BT.709, 2: BT.601). Only RGB targets have colours of their own: YUV ones keep the
/// film's. Texts (`Overlay`) have the film's matrix, and luma from 16 to 235, in a format that
/// `HostCapsQuery::ProcessorOverlays` lists. YUV targets get the codes of texts and of the background as they
/// are: with a film from 0 to 255, black is 0 there and white 255. Nothing here tells of HDR, whose films
/// look grey and flat: Direct3D 11 shows them (`DxxFunctionTable::SetColorSpace`).
enum class HostSampleFormat : uint8_t {
    Unknown = 0,
    Progressive = 2,
    EvenFieldFirst = 3,
    OddFieldFirst = 4,
    EvenField = 5,
    OddField = 6,
    Overlay = 7,
};

struct HostVideoDescription {
    uint32_t width = 0;  ///< a private device finds the interface that the application wants here
    uint32_t height = 0;
    uint32_t extendedFormat = 0;  ///< a format word
    uint32_t format = 0;
    HostRate inputRate{};
    HostRate outputRate{};
    uint64_t reserved32 = 0;
};
static_assert(sizeof(HostVideoDescription) == 40);

/// For `DeviceEntry::CreateExtensionDevice`.
struct HostExtensionRequest {
    const Guid* guid = nullptr;
    HostVideoDescription video{};
    uint32_t targetFormat = 0;
    uint32_t maxSubstreams = 0;  ///< in a question about colour controls, the control
    HostHandle extension = 0;    ///< out; 0 when the request fails
};
static_assert(sizeof(HostExtensionRequest) == 64 && offsetof(HostExtensionRequest, extension) == 56);

/// What a processor can do.
struct HostProcessorCaps {
    enum Operations : uint32_t {
        kYuvToRgb = 0x1,
        kStretchX = 0x2,
        kStretchY = 0x4,
        kSubRects = 0x10,
        kSubstreams = 0x20,
        kSubstreamsExtended = 0x40,
        kYuvToRgbExtended = 0x80,
        kConstriction = 0x200,
    };

    uint32_t inputPool = 3;      ///< where applications should put its input
    uint32_t futureSamples = 0;  ///< to hand over beside the picture that is due, as far as they are there
    uint32_t pastSamples = 0;
    uint32_t targetFormat = 0;
    uint32_t deinterlacing = 0;
    uint32_t colorControls = 0;
    uint32_t operations = 0;
    std::array<uint32_t, 2> filters{};
};
static_assert(sizeof(HostProcessorCaps) == 36);

/// The values of a colour control, in steps of 1/65536.
struct HostControlRange {
    int32_t least = 0;
    int32_t most = 0;
    int32_t usual = 0;
    int32_t step = 0;
};

/// For `DeviceEntry::ExtensionEndFrame`.
struct HostExtensionFrame {
    HostHandle extension = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(HostExtensionFrame) == 16);

/// For `DeviceEntry::ExtensionSetRenderTarget`.
struct HostExtensionTarget {
    HostHandle extension = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20 = 0;
};
static_assert(sizeof(HostExtensionTarget) == 24);

/// A picture that takes part in a blit.
struct HostVideoSample {
    int64_t startTime = 0;  ///< in units of 100 ns, as all times here
    int64_t endTime = 0;
    uint32_t format = 0;  ///< a format word
    uint32_t flags = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    HostRect source{};
    HostRect destination{};
    std::array<std::array<uint8_t, 4>, 16> palette{};  ///< V, U, Y and alpha
    uint32_t alpha = 0;                                ///< not heeded: texts have one for each pixel
};
static_assert(sizeof(HostVideoSample) == 136 && offsetof(HostVideoSample, resource) == 24 &&
              offsetof(HostVideoSample, destination) == 52);

/// For `DeviceEntry::ExtensionExecute`: a blit, or a private device's command.
struct HostExtensionBlit {
    /// By which the picture is found that is due. The next one may come early by a twentieth of the time that
    /// it lasts, but never by more than 4 ms, as displays tell times that aren't exact.
    int64_t targetTime = 0;
    HostHandle extension = 0;
    HostRect target{};
    std::array<uint32_t, 2> constriction{};  ///< what larger pictures are made smaller for
    uint32_t function = 0;                   ///< commands only, as are `data` and `repeat`
    /// Where no picture lies: V, U, Y and alpha, with 0xFFFF for 255; black is 0x8080, 0x8080, 0x1010.
    /// Without a colour it is black, too, and without an alpha opaque.
    std::array<uint16_t, 4> background{};
    uint32_t format = 0;  ///< a format word
    uint32_t flags = 0;
    /// Brightness, contrast, hue, saturation in steps of 1/65536, with the usual value for what isn't changed
    /// (`HostControlRange`). All 0: nothing is. Contrast multiplies what brightness adds, too.
    std::array<int32_t, 4> colors{};
    uint32_t alpha = 0;
    void* data = nullptr;
    uint32_t reserved88 = 0;
    Packed<uint64_t> repeat{};  ///< address of a count
    std::array<uint32_t, 7> reserved100{};
    /// Of videos, the oldest first; times tell which one is due. What the user has chosen may show it late
    /// (`SetAutoProcessing` in dxx_interface.h), so each film wants a processor of its own. Nothing here
    /// keeps live ones in time. Where he has films steadied, all videos are enlarged a little about their
    /// middle, photos too, so that parts of one picture no longer fit together. Nothing here turns that off.
    const HostVideoSample* samples = nullptr;
    uint32_t sampleCount = 0;
    uint32_t reserved140 = 0;
};
static_assert(sizeof(HostExtensionBlit) == 144 && offsetof(HostExtensionBlit, function) == 40);
static_assert(offsetof(HostExtensionBlit, colors) == 60 && offsetof(HostExtensionBlit, data) == 80 &&
              offsetof(HostExtensionBlit, repeat) == 92);
static_assert(offsetof(HostExtensionBlit, samples) == 128);

}  // namespace mmd
