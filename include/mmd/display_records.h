#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// Escapes to the kernel-mode driver about a display: its refresh rate and stereo pictures while it shows
// composed frames, and its colours. `kCode` is the code of an escape; `size` and `sizeAgain` hold the bytes
// that the driver expects, and reserved fields what it expects there. `display` is the number of a display.

namespace mmd {

/// Asks for a refresh rate that suits a video. The block begins like a driver request (`DriverRequestFrame`).
struct DisplayRateEscape {
    static constexpr uint32_t kCode = 0x02000000;
    static constexpr uint32_t kRequest = 0x00140028;
    enum Kind : uint32_t {
        kStart = 1,   ///< the first request
        kUpdate = 3,  ///< sent with each later frame, usually with the same rate
        kRelease = 2  ///< the display may have its own rate again
    };

    uint32_t size = sizeof(DisplayRateEscape) - 4;
    uint32_t frameSize = 16;
    uint32_t request = kRequest;
    uint32_t reserved12 = 0;
    uint32_t display = 0;
    uint32_t parameterSize = sizeof(DisplayRateEscape) - 20;
    uint32_t reserved24 = 0;
    uint32_t kind = 0;
    uint32_t numerator = 0;  ///< pictures of the video in `denominator` seconds
    uint32_t denominator = 0;
    uint32_t reserved40[19]{};
};
static_assert(sizeof(DisplayRateEscape) == 116 && offsetof(DisplayRateEscape, kind) == 28);

struct DisplayRateAnswer {
    uint32_t size = 8;
    uint32_t sizeAgain = 8;
    int32_t result = -1;  ///< 0: success
};
static_assert(sizeof(DisplayRateAnswer) == 12);

/// Starts and stops stereo output: two pictures for each frame, one for each eye.
struct DisplayStreamEscape {
    static constexpr uint32_t kCode = 0x06002D03;
    enum Action : uint32_t { kStart = 1, kStop = 2 };

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t display = 0;
    uint32_t action = 0;
    uint32_t count = 1;
    uint32_t reserved20[12]{};
};
static_assert(sizeof(DisplayStreamEscape) == 68);

/// Nothing in it is read: only the escape's result counts.
struct DisplayStreamAnswer {
    uint32_t size = 64;
    uint32_t reserved4[16]{};
};
static_assert(sizeof(DisplayStreamAnswer) == 68);

/// A mode of a display. The library fills in size and rate; the driver says whether the mode shows stereo
/// pictures.
struct StereoDisplayMode {
    enum Kind : uint32_t {
        kNone,
        kFirst,  ///< stereo; the driver distinguishes two kinds, which are listed apart
        kSecond
    };

    uint32_t size = sizeof(StereoDisplayMode);
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitsPerPixel = 32;
    uint32_t rate = 0;  ///< Hz
    uint32_t reserved20 = 64;
    uint32_t isSupported = 1;  ///< out: 1: the mode can be used
    uint32_t reserved28[14]{};
    uint32_t kind = kNone;  ///< out
    uint32_t reserved88[9]{};
};
static_assert(sizeof(StereoDisplayMode) == 124 && offsetof(StereoDisplayMode, kind) == 84);

/// Asks which modes of a display show stereo pictures.
struct StereoModesEscape {
    static constexpr uint32_t kCode = 0x03002C03;

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t display = 0;
    uint32_t count = 0;        ///< number of `modes`
    Packed<uint64_t> modes{};  ///< address of an array of `StereoDisplayMode`, which the driver fills in
    uint32_t reserved24[11]{};
};
static_assert(sizeof(StereoModesEscape) == 68 && offsetof(StereoModesEscape, modes) == 16);

struct StereoModesAnswer {
    uint32_t size = 60;
    uint32_t sizeAgain = 60;
    uint32_t status = 0;  ///< 0: `modes` are filled in
    uint32_t reserved12[13]{};
};
static_assert(sizeof(StereoModesAnswer) == 64 && offsetof(StereoModesAnswer, status) == 8);

/// The colour controls of the displays: the answer to `driver_request::kReadColors`.
struct DisplayColors {
    /// Index of each control in `controls`, and its number in `DisplayColorChange`.
    enum Kind : uint32_t { kBrightness, kContrast, kHue, kSaturation, kGamma };
    /// A control with its range and its present value, on the display's own scale.
    struct Control {
        float least = 0;
        float most = 0;
        float usual = 0;  ///< value that changes nothing
        uint32_t reserved12 = 0;
        float now = 0;
        uint32_t reserved20 = 0;
        uint32_t isSupported = 0;
        uint32_t reserved28[2]{};
    };

    uint32_t size = sizeof(DisplayColors) - 4;
    uint32_t reserved4[9]{};
    std::array<Control, 63> controls{};
    uint32_t reserved2308[8]{};
};
static_assert(sizeof(DisplayColors) == 2340 && offsetof(DisplayColors, controls) == 40 &&
              sizeof(DisplayColors::Control) == 36);

/// A new value for a control. Requests with `driver_request::kWriteColors` or `kWriteOverlayColors` contain
/// the number of changes, and then the changes.
struct DisplayColorChange {
    static constexpr size_t kCount = 32, kFirst = 52;  ///< offset of the first change

    uint32_t size = sizeof(DisplayColorChange);
    uint32_t kind = 0;  ///< a `DisplayColors::Kind`
    uint32_t reserved8 = 0;
    float value = 0;
    uint32_t reserved16[4]{};
};
static_assert(sizeof(DisplayColorChange) == 32 && offsetof(DisplayColorChange, value) == 12);

}  // namespace mmd
