#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/host_records.h"

// Records of the entries for video processors of a Direct3D 11 host (dxx_interface.h). All numbers are those
// of Direct3D 11 that applications use; formats and colour spaces are DXGI's.
//
// If an application doesn't set a stream's colours, they are BT.601 up to 768 x 576 pixels and BT.709 above:
// an application whose video changes its size should set them. Chroma siting is then left, as in most videos.
// YUV outputs without a colour space get that of the lowest video, or the default for their size if that is
// HDR or lies on a desktop: an application that encodes the output should set it, too.

namespace mmd {

/// The video for which an application wants a processor, and the output.
struct DxxProcessorContent {
    /// 0: progressive; 1: interlaced, the upper field is shown first; 2: the lower field first.
    uint32_t frameFormat = 0;
    uint32_t inputRate[2]{};  ///< pictures per second, as a fraction
    uint32_t inputWidth = 0;
    uint32_t inputHeight = 0;
    uint32_t outputRate[2]{};  ///< frames per second, as a fraction; 0: unknown
    uint32_t outputWidth = 0;
    uint32_t outputHeight = 0;
    uint32_t usage = 0;  ///< ignored: speed or quality
};
static_assert(sizeof(DxxProcessorContent) == 40);

/// What video processors can do, mostly as bits of Direct3D 11.
struct DxxProcessorCaps {
    uint32_t device = 0;    ///< conversions between colour spaces
    uint32_t features = 0;  ///< such as rotation, alpha or HDR metadata
    uint32_t filters = 0;   ///< colour controls (`SetFilter`)
    uint32_t inputFormats = 0;
    uint32_t automatic = 0;  ///< always 0
    uint32_t stereo = 0;
    uint32_t rateConversions = 0;  ///< number of conversions for `GetRateConversion`
    uint32_t streams = 0;          ///< most streams of a blit
    uint32_t streamStates = 0;     ///< most streams with settings
};
static_assert(sizeof(DxxProcessorCaps) == 36);

/// How a processor makes output frames.
struct DxxRateConversion {
    /// Pictures before the present one that a blit should have. With these and the next ones, each frame is
    /// shown when it is due, and in the best quality. An application that shows progressive and interlaced
    /// video with one processor asks for interlaced video (`DxxProcessorContent::frameFormat`): progressive
    /// video alone needs none.
    uint32_t pastFrames = 0;
    uint32_t futureFrames = 0;  ///< the same for pictures after it
    uint32_t processor = 0;     ///< bits: 2, 4: deinterlacing, 16: pulldown removal, 32: interpolated frames
    uint32_t telecine = 0;      ///< cadences that are recognised
    uint32_t customRates = 0;   ///< number of rates for `GetCustomRate`
};

/// An output rate with interpolated frames.
struct DxxCustomRate {
    uint32_t rate[2]{};         ///< output frames per input picture, as a fraction
    uint32_t outputFrames = 0;  ///< this many frames show `inputFrames` pictures
    uint32_t isInterlaced = 0;
    uint32_t inputFrames = 0;
};

/// The values that a colour control takes, in steps.
struct DxxFilterRange {
    int32_t least = 0;
    int32_t most = 0;
    int32_t usual = 0;  ///< changes nothing
    float step = 0;     ///< size of a step
};

/// Asks whether pictures can be converted from one format and colour space to another.
struct DxxColorConversion {
    uint32_t inputFormat = 0;
    uint32_t inputColors = 0;
    uint32_t outputFormat = 0;
    uint32_t outputColors = 0;
    uint32_t isSupported = 0;  ///< out: 1 or 0
};

/// What a processor is made for.
struct DxxProcessorArguments {
    const Ticket* enumerator = nullptr;
    uint32_t rateConversion = 0;  ///< index of a conversion (`GetRateConversion`)
    uint32_t reserved12 = 0;
};

/// The slices of a resource that a processor reads.
struct DxxInputViewArguments {
    const Ticket* resource = nullptr;
    const Ticket* enumerator = nullptr;
    uint32_t fourcc = 0;  ///< ignored
    uint32_t word20 = 0;
    uint32_t slice = 0;  ///< the first one
    uint32_t count = 0;
};
static_assert(sizeof(DxxInputViewArguments) == 32);

/// The slices of a resource that a processor writes.
struct DxxProcessorOutputViewArguments {
    const Ticket* resource = nullptr;
    const Ticket* enumerator = nullptr;
    uint32_t word16 = 0;
    uint32_t slice = 0;  ///< the first one
    uint32_t count = 0;  ///< 2 for stereo outputs, else 1
    uint32_t reserved28 = 0;
};
static_assert(sizeof(DxxProcessorOutputViewArguments) == 32);

/// A stream of a blit. Pictures are input views, as the addresses of their tickets; null: none.
struct DxxProcessorStream {
    uint32_t isEnabled = 0;  ///< 0: the stream isn't shown
    /// Index of the frame among those that show `input`: of interlaced video, 1 is the second field.
    uint32_t outputIndex = 0;
    uint32_t inputIndex = 0;    ///< ignored
    uint32_t pastFrames = 0;    ///< number of `past` and `pastRight`
    uint32_t futureFrames = 0;  ///< number of `future` and `futureRight`
    uint32_t reserved20 = 0;
    const Ticket* const* past = nullptr;    ///< pictures before this one, the oldest first
    const Ticket* input = nullptr;          ///< the picture
    const Ticket* const* future = nullptr;  ///< pictures after this one, the next one first
    /// This and the next two: the right view, if it has pictures of its own.
    const Ticket* const* pastRight = nullptr;
    const Ticket* inputRight = nullptr;
    const Ticket* const* futureRight = nullptr;
};
static_assert(sizeof(DxxProcessorStream) == 72 && offsetof(DxxProcessorStream, input) == 32);

/// HDR metadata: of the display, or of the one on which a stream was mastered. Places in the CIE diagram are
/// x and y in units of 1/50,000.
struct DxxLightData {
    std::array<uint16_t, 2> red{};
    std::array<uint16_t, 2> green{};
    std::array<uint16_t, 2> blue{};
    std::array<uint16_t, 2> white{};
    uint32_t mostLuminance = 0;     ///< nits
    uint32_t leastLuminance = 0;    ///< in 1/10,000 nit
    uint16_t mostContentLight = 0;  ///< MaxCLL, ignored
    uint16_t mostFrameLight = 0;    ///< MaxFALL, ignored
};
static_assert(sizeof(DxxLightData) == 28);

struct DxxSize {
    uint32_t width = 0;
    uint32_t height = 0;
};

}  // namespace mmd
