#pragma once

#include <cstddef>
#include <cstdint>

// What the library asks the kernel-mode driver, besides what other headers here have records for. The host
// only forwards it (`HostEscape`); most is optional, and the library goes on without an answer.

namespace mmd {

/// Codes of escapes.
namespace driver_escape {
inline constexpr uint32_t kRequest = 0x03000000;        ///< carries one of the requests below
inline constexpr uint32_t kUsage = 0x01000B03;          ///< overlays in use, decode contexts
inline constexpr uint32_t kDecodeLevel = 0x01001603;    ///< a decoder begins or ends to need a level of power
inline constexpr uint32_t kDisplay = 0x01002203;        ///< size and turn of a display
inline constexpr uint32_t kSurfaceLayout = 0x01003703;  ///< how a surface lies in memory
inline constexpr uint32_t kRegister = 0x03000301;       ///< reads a register of the GPU
inline constexpr uint32_t kSwitchableGraphics = 0x03003D03;  ///< whether another GPU may take over
inline constexpr uint32_t kOpenFence = 0x03004D03;
inline constexpr uint32_t kCloseFence = 0x03004E03;
inline constexpr uint32_t kEngineReport = 0x03004F03;   ///< eight values of the decode engines, and a flag
inline constexpr uint32_t kSendJobValues = 0x03005603;  ///< for the jobs of an engine
inline constexpr uint32_t kAskForJobValue = 0x03005703;
inline constexpr uint32_t kEngineWords = 0x0300AC03;  ///< two words that the library leaves for itself
inline constexpr uint32_t kJobTag = 0x05000603;       ///< names a job for tools
inline constexpr uint32_t kHideOverlay = 0x06000E03;
inline constexpr uint32_t kOverlayAbilities = 0x06001103;
inline constexpr uint32_t kFullScreen = 0x06001203;     ///< an application fills the screen, or does no more
inline constexpr uint32_t kFlipsDone = 0x06001303;      ///< how many flips of an overlay are over
inline constexpr uint32_t kDisplayValues = 0x08000103;  ///< three of them, which the host alone knows
}  // namespace driver_escape

/// What the block of each driver request begins with; requests without parameters end before the last word.
struct DriverRequestFrame {
    static constexpr size_t kShort = 20;

    uint32_t bytes = 0;  ///< of all that follows
    uint32_t headBytes = 16;
    uint32_t command = 0;
    uint32_t reserved12[2]{};
    uint32_t parameterBytes = 0;  ///< this word included, items of a list behind the parameters not
};
static_assert(sizeof(DriverRequestFrame) == 24 &&
              offsetof(DriverRequestFrame, parameterBytes) == DriverRequestFrame::kShort);

/// Commands of driver requests.
namespace driver_request {
inline constexpr size_t kParameters = sizeof(DriverRequestFrame);  ///< where they begin in the block

inline constexpr uint32_t kPowerManaged = 0x0022000F;  ///< whether power is managed at all
inline constexpr uint32_t kDisplayScaling = 0x00400105;
inline constexpr uint32_t kReadValue = 0x0040010D;  ///< of the driver's registry key
inline constexpr uint32_t kWriteValue = 0x00400116;
inline constexpr uint32_t kFirmwareAndMemory = 0x00400132;  ///< versions, and the type of the memory
inline constexpr uint32_t kReportedClocks = 0x0040013F;     ///< those of this moment that are valid
inline constexpr uint32_t kDecodePermission = 0x00400144;
inline constexpr uint32_t kEngineClocks = 0x00400160;  ///< asks for clocks of an engine
inline constexpr uint32_t kReadColors =
    0x00A00004;  ///< of displays: how they are adjusted, and within which limits
inline constexpr uint32_t kWriteColors = 0x00A00005;
inline constexpr uint32_t kWriteOverlayColors = 0x00A00008;
inline constexpr uint32_t kPowerSupport = 0x00C00001;  ///< which requests for power the driver takes
inline constexpr uint32_t kClocks = 0x00C00003;        ///< those of this moment
inline constexpr uint32_t kNominalClocks = 0x00C0001F;
inline constexpr uint32_t kLevelClocks = 0x00C00028;  ///< clocks of a level of power
inline constexpr uint32_t kPowerState = 0x00C00033;   ///< asks for one
inline constexpr uint32_t kCountClockLevels = 0x00C00035;
inline constexpr uint32_t kClockLevels = 0x00C00036;
inline constexpr uint32_t kClockPair = 0x00C0003F;          ///< those of this moment, too
inline constexpr uint32_t kSustainableClocks = 0x00C00066;  ///< what the GPU keeps up for long
inline constexpr uint32_t kSensors = 0x00C0009B;            ///< clocks in MHz, where `kClocks` is refused
}  // namespace driver_request

/// Commands about the memory that the driver shares with an engine which codes what a display shows. Their
/// blocks have the frame of driver requests, too, but an escape of their own.
namespace encode_buffer {
inline constexpr uint32_t kEscape = 0x02000000;
inline constexpr uint32_t kShare = 0x00150050;  ///< two words: none, and the allocation
inline constexpr uint32_t kEnd = 0x00150051;
inline constexpr uint32_t kAskForSize = 0x00150052;
}  // namespace encode_buffer

/// What the driver wants of it.
struct EncodeBufferAnswer {
    uint32_t frameBytes = 16;
    uint32_t reserved4 = 0;
    uint32_t bytes = 0;
    uint32_t reserved12[2]{};
};
static_assert(sizeof(EncodeBufferAnswer) == 20 && offsetof(EncodeBufferAnswer, bytes) == 8);

}  // namespace mmd
