#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/host_records.h"

// What a Direct3D 11 host says about the pictures that a video processor shows, and learns about it. Numbers
// are those by which applications say it: formats and colour spaces by DXGI, and abilities, filters,
// rotations, rates, frame formats and words of colour bits by Direct3D 11. The entries for them take the
// same.
//
// Colours that nobody tells are BT.601 in films of up to 768 x 576 pixels and BT.709 in larger ones, so a
// film whose size changes needs to be told. Their chroma lies at the left pixels, as in most films. YUV
// targets get those of the lowest film, or the usual ones where it is HDR or lies on a desktop: whoever
// encodes what is composed tells the target's, too.

namespace mmd {

struct DxxProcessorContent {
    uint32_t frameFormat = 0;  ///< 0: whole frames, 1: fields, the upper one first, 2: the lower one first
    uint32_t inputRate[2]{};
    uint32_t inputWidth = 0;
    uint32_t inputHeight = 0;
    uint32_t outputRate[2]{};
    uint32_t outputWidth = 0;
    uint32_t outputHeight = 0;
    uint32_t usage = 0;
};
static_assert(sizeof(DxxProcessorContent) == 40);

struct DxxProcessorCaps {
    uint32_t device = 0;
    uint32_t features = 0;
    uint32_t filters = 0;
    uint32_t inputFormats = 0;
    uint32_t automatic = 0;
    uint32_t stereo = 0;
    uint32_t rateConversions = 0;
    uint32_t streams = 0;
    uint32_t streamStates = 0;
};
static_assert(sizeof(DxxProcessorCaps) == 36);

struct DxxRateConversion {
    /// Pictures that processors look at beside the present one. Applications that hand them over see each
    /// frame in its best quality and when it is due. Who shows whole frames and fields at once asks for
    /// fields (`DxxProcessorContent::frameFormat`): whole frames alone need no others.
    uint32_t pastFrames = 0;
    uint32_t futureFrames = 0;
    uint32_t processor = 0;
    uint32_t telecine = 0;
    uint32_t customRates = 0;
};

struct DxxCustomRate {
    uint32_t rate[2]{};
    uint32_t outputFrames = 0;
    uint32_t isInterlaced = 0;
    uint32_t inputFrames = 0;
};

struct DxxFilterRange {
    int32_t least = 0;
    int32_t most = 0;
    int32_t usual = 0;
    float step = 0;
};

struct DxxColorConversion {
    uint32_t inputFormat = 0;
    uint32_t inputColors = 0;
    uint32_t outputFormat = 0;
    uint32_t outputColors = 0;
    uint32_t isSupported = 0;
};

struct DxxProcessorArguments {
    const Ticket* enumerator = nullptr;
    uint32_t rateConversion = 0;
    uint32_t reserved12 = 0;
};

struct DxxInputViewArguments {
    const Ticket* resource = nullptr;
    const Ticket* enumerator = nullptr;
    uint32_t fourcc = 0;
    uint32_t word20 = 0;
    uint32_t slice = 0;
    uint32_t count = 0;
};
static_assert(sizeof(DxxInputViewArguments) == 32);

struct DxxProcessorOutputViewArguments {
    const Ticket* resource = nullptr;
    const Ticket* enumerator = nullptr;
    uint32_t word16 = 0;
    uint32_t slice = 0;
    uint32_t count = 0;
    uint32_t reserved28 = 0;
};
static_assert(sizeof(DxxProcessorOutputViewArguments) == 32);

/// One stream of a blit, with the host's places for its views. `past` begins with the oldest picture,
/// `future` with the one that comes next.
struct DxxProcessorStream {
    uint32_t isEnabled = 0;
    uint32_t outputIndex = 0;  ///< of the pictures that come from `input`: 1 is that of its second field
    uint32_t inputIndex = 0;
    uint32_t pastFrames = 0;
    uint32_t futureFrames = 0;
    uint32_t reserved20 = 0;
    const Ticket* const* past = nullptr;
    const Ticket* input = nullptr;
    const Ticket* const* future = nullptr;
    const Ticket* const* pastRight = nullptr;
    const Ticket* inputRight = nullptr;
    const Ticket* const* futureRight = nullptr;
};
static_assert(sizeof(DxxProcessorStream) == 72 && offsetof(DxxProcessorStream, input) == 32);

/// What a stream was made for, or what the display shows: places of colours in steps of 1/50,000, light in
/// nits or steps of 1/10,000 of one.
struct DxxLightData {
    std::array<uint16_t, 2> red{};
    std::array<uint16_t, 2> green{};
    std::array<uint16_t, 2> blue{};
    std::array<uint16_t, 2> white{};
    uint32_t mostLuminance = 0;
    uint32_t leastLuminance = 0;
    uint16_t mostContentLight = 0;
    uint16_t mostFrameLight = 0;
};
static_assert(sizeof(DxxLightData) == 28);

struct DxxSize {
    uint32_t width = 0;
    uint32_t height = 0;
};

}  // namespace mmd
