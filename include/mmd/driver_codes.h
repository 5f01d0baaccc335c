#pragma once

#include <cstddef>
#include <cstdint>

// Codes of the messages that the library sends to the kernel-mode driver, besides those whose records have a
// `kCode` of their own. A Direct3D host only forwards them (`HostEscape`). Most are optional: without an
// answer the library uses what it knows otherwise.

namespace mmd {

/// Codes of escapes. driver_answers.h has their records.
namespace driver_escape {
inline constexpr uint32_t kRequest = 0x03000000;  ///< carries a driver request: one of the commands below
inline constexpr uint32_t kUsage = 0x01000B03;    ///< number of overlays and decoders in use
/// A decoder begins or stops to need a certain power level.
inline constexpr uint32_t kDecodeLevel = 0x01001603;
inline constexpr uint32_t kDisplay = 0x01002203;             ///< size and rotation of a display
inline constexpr uint32_t kSurfaceLayout = 0x01003703;       ///< reports how a surface lies in memory
inline constexpr uint32_t kRegister = 0x03000301;            ///< reads a register of the GPU
inline constexpr uint32_t kSwitchableGraphics = 0x03003D03;  ///< whether another GPU may take over
inline constexpr uint32_t kOpenFence = 0x03004D03;           ///< gets a fence for the jobs of an engine
inline constexpr uint32_t kCloseFence = 0x03004E03;
inline constexpr uint32_t kEngineReport = 0x03004F03;  ///< eight values of the decode engines, and a flag
/// Values of an application for an engine's jobs (`MessageJobCommand`).
inline constexpr uint32_t kSendJobValues = 0x03005603;
inline constexpr uint32_t kAskForJobValue = 0x03005703;  ///< asks for such a value
/// Two values that the driver keeps for an engine: its workload and a fence. Only the library uses them.
inline constexpr uint32_t kEngineWords = 0x0300AC03;
inline constexpr uint32_t kJobTag = 0x05000603;            ///< labels a job in the driver's log
inline constexpr uint32_t kHideOverlay = 0x06000E03;       ///< hides a plane that the driver shows
inline constexpr uint32_t kOverlayAbilities = 0x06001103;  ///< `OverlayAbilitiesRecord`
inline constexpr uint32_t kFullScreen = 0x06001203;  ///< an application begins or stops to fill the screen
inline constexpr uint32_t kFlipsDone = 0x06001303;   ///< `OverlayFlipsQuestion`
/// Three values of the display, whose meaning only the host knows.
inline constexpr uint32_t kDisplayValues = 0x08000103;
}  // namespace driver_escape

/// The start of each driver request's block. Requests without parameters end before the last field.
struct DriverRequestFrame {
    static constexpr size_t kShort = 20;  ///< bytes of a request without parameters

    uint32_t bytes = 0;       ///< bytes of the block after this field
    uint32_t headBytes = 16;  ///< bytes of the frame between this field and the parameters
    uint32_t command = 0;     ///< one of `driver_request`
    uint32_t reserved12[2]{};
    /// Bytes from this field on, without the items of a list after the parameters.
    uint32_t parameterBytes = 0;
};
static_assert(sizeof(DriverRequestFrame) == 24 &&
              offsetof(DriverRequestFrame, parameterBytes) == DriverRequestFrame::kShort);

/// Commands of driver requests. Records are in driver_answers.h, power_records.h and display_records.h.
namespace driver_request {
/// Offset of the parameters in the block, in bytes.
inline constexpr size_t kParameters = sizeof(DriverRequestFrame);

inline constexpr uint32_t kPowerManaged = 0x0022000F;       ///< whether the driver manages power at all
inline constexpr uint32_t kDisplayScaling = 0x00400105;     ///< which kinds of scaling a display has
inline constexpr uint32_t kReadValue = 0x0040010D;          ///< reads a value of the driver's registry key
inline constexpr uint32_t kWriteValue = 0x00400116;         ///< writes one
inline constexpr uint32_t kFirmwareAndMemory = 0x00400132;  ///< firmware version, and type of the memory
inline constexpr uint32_t kReportedClocks = 0x0040013F;     ///< present clocks, and which of them are valid
inline constexpr uint32_t kDecodePermission = 0x00400144;   ///< whether decoding is forbidden
inline constexpr uint32_t kEngineClocks = 0x00400160;       ///< requests clocks for an engine
/// Colour controls of displays, with their ranges.
inline constexpr uint32_t kReadColors = 0x00A00004;
inline constexpr uint32_t kWriteColors = 0x00A00005;         ///< changes them
inline constexpr uint32_t kWriteOverlayColors = 0x00A00008;  ///< changes them for overlays
inline constexpr uint32_t kPowerSupport = 0x00C00001;        ///< which power requests the driver accepts
inline constexpr uint32_t kClocks = 0x00C00003;              ///< present clocks
inline constexpr uint32_t kNominalClocks = 0x00C0001F;       ///< clocks that the GPU is made for
inline constexpr uint32_t kLevelClocks = 0x00C00028;         ///< clocks of a power level
/// Requests clocks for a context or a group of engines.
inline constexpr uint32_t kPowerState = 0x00C00033;
inline constexpr uint32_t kCountClockLevels = 0x00C00035;   ///< number of `kClockLevels`
inline constexpr uint32_t kClockLevels = 0x00C00036;        ///< clocks of each level
inline constexpr uint32_t kClockPair = 0x00C0003F;          ///< present clocks, in another record
inline constexpr uint32_t kSustainableClocks = 0x00C00066;  ///< clocks that the GPU can sustain
/// Present clocks in MHz, for drivers that refuse `kClocks`.
inline constexpr uint32_t kSensors = 0x00C0009B;
}  // namespace driver_request

/// Commands for the memory that the driver shares with the engine which encodes what a display shows. Their
/// blocks begin like driver requests, but have an escape code of their own.
namespace encode_buffer {
inline constexpr uint32_t kEscape = 0x02000000;
inline constexpr uint32_t kShare = 0x00150050;       ///< parameters: 0, and the number of the allocation
inline constexpr uint32_t kEnd = 0x00150051;         ///< the memory isn't shared any more
inline constexpr uint32_t kAskForSize = 0x00150052;  ///< `EncodeBufferAnswer`
}  // namespace encode_buffer

/// The answer to `encode_buffer::kAskForSize`.
struct EncodeBufferAnswer {
    uint32_t frameBytes = 16;
    uint32_t reserved4 = 0;
    uint32_t bytes = 0;  ///< bytes of memory that the driver wants
    uint32_t reserved12[2]{};
};
static_assert(sizeof(EncodeBufferAnswer) == 20 && offsetof(EncodeBufferAnswer, bytes) == 8);

}  // namespace mmd
