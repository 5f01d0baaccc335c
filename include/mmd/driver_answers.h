#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// Records of the escapes and driver requests whose codes are in driver_codes.h: what the library sends to the
// kernel-mode driver, and what the driver answers, about the GPU, its engines, clocks and displays. Clocks
// are in units of 10 kHz where nothing else is said. `size` and `sizeAgain` hold the bytes that the driver
// expects; reserved fields hold what it expects there. A record that is the only one for its code is both
// question and answer.

namespace mmd {

inline constexpr uint32_t kClockUnitsPerMHz = 100;  ///< units of 10 kHz in a MHz

/// Question of `driver_escape::kUsage`.
struct UsageRequest {
    uint32_t reserved0 = 5;
    uint32_t reserved4[19]{};
};
static_assert(sizeof(UsageRequest) == 80);

/// Answer to `driver_escape::kUsage`: how many overlays and decoders the computer uses.
struct UsageAnswer {
    uint32_t size = 416;
    uint32_t reserved4[2]{};
    uint32_t overlays = 0;
    uint32_t decodeContexts = 0;
    uint32_t reserved20[100]{};
};
static_assert(sizeof(UsageAnswer) == 420 && offsetof(UsageAnswer, overlays) == 12 &&
              offsetof(UsageAnswer, decodeContexts) == 16);

/// For `driver_escape::kSwitchableGraphics`: whether the computer has another GPU that may take over.
struct SwitchableGraphics {
    uint32_t size = 68;
    uint32_t reserved4 = 64;
    uint32_t hasOtherGpu = 0;  ///< 1: it may take over
    uint32_t reserved12[14]{};
};
static_assert(sizeof(SwitchableGraphics) == 68 && offsetof(SwitchableGraphics, hasOtherGpu) == 8);

/// For `driver_escape::kRegister`: the register that is read.
struct RegisterQuestion {
    uint32_t size = 8;
    uint32_t number = 0;
};
/// For `driver_escape::kRegister`: its value.
struct RegisterAnswer {
    uint32_t size = 8;
    uint32_t value = 0;
};

/// For `driver_escape::kSurfaceLayout`: how an NV12 or P010 surface lies in memory, and whether a display's
/// plane may show it. No present device sends it.
struct SurfaceLayoutNotice {
    uint32_t size = 128;
    uint32_t reserved4 = 2;
    uint32_t allocation = 0;    ///< number of the surface's memory
    uint32_t streamLimitA = 0;  ///< how many videos can be shown at the same time; 0: no limit
    uint32_t streamLimitB = 0;  ///< the same, by another of the driver's rules
    uint32_t state = 0;
    uint32_t tiling = 0;  ///< memory layout, by the GPU's number
    std::array<uint32_t, 2> layoutWords{};
    uint32_t reserved36 = 0;
    /// The luma plane, or the chroma plane.
    struct Plane {
        uint32_t offset = 0;
        uint32_t pitch = 0;  ///< elements from row to row
    };
    std::array<Plane, 2> planes{};
    uint32_t reserved56[19]{};
};
static_assert(sizeof(SurfaceLayoutNotice) == 132 && offsetof(SurfaceLayoutNotice, tiling) == 24 &&
              offsetof(SurfaceLayoutNotice, planes) == 40);

struct SurfaceLayoutAnswer {
    uint32_t size = 128;
    uint32_t reserved4[32]{};
};
static_assert(sizeof(SurfaceLayoutAnswer) == 132);

/// Answer to `driver_escape::kOpenFence`, and question of `kCloseFence`: the number of a fence.
struct FenceRecord {
    uint32_t size = 64;
    uint32_t fence = 0;
    uint32_t reserved8[14]{};
};
static_assert(sizeof(FenceRecord) == 64);

/// For `driver_escape::kEngineWords`: sets or reads the two values that the driver keeps for an engine.
struct EngineWordsRequest {
    enum Operation : uint32_t { kSetBoth = 0, kSetFirst = 1, kRead = 2 };

    uint32_t size = 64;
    std::array<uint32_t, 2> words{};
    uint32_t engine = 0;  ///< the host's number; only `kRead` needs it
    uint32_t operation = kSetBoth;
    uint32_t reserved20[11]{};
};
static_assert(sizeof(EngineWordsRequest) == 64 && offsetof(EngineWordsRequest, operation) == 16);

/// Answer to `driver_escape::kEngineWords` with `kRead`.
struct EngineWordsAnswer {
    std::array<uint32_t, 2> words{64};  ///< the values; in the question, the first one holds the size
    uint32_t reserved8[14]{};
};
static_assert(sizeof(EngineWordsAnswer) == 64);

/// For `driver_escape::kEngineReport`: what the driver reports about the decode engines. Only its caller
/// knows what the values mean.
struct EngineReportRecord {
    uint32_t size = 64;
    uint32_t sizeAgain = 0;  ///< only set in the question
    std::array<uint32_t, 8> values{};
    uint32_t reserved40[4]{};
    uint32_t flag = 0;  ///< only bit 0 is used
    uint32_t reserved60[2]{};
};
static_assert(sizeof(EngineReportRecord) == 68 && offsetof(EngineReportRecord, values) == 8 &&
              offsetof(EngineReportRecord, flag) == 56);

/// For `driver_escape::kSendJobValues`: values that an application sends through
/// `MessageJobCommand::SendValues`.
struct JobValuesNotice {
    uint32_t size = 32;
    Packed<uint64_t> first{};
    uint32_t second = 0;
    uint32_t third = 0;
    uint32_t reserved20[4]{};
};
static_assert(sizeof(JobValuesNotice) == 36 && offsetof(JobValuesNotice, second) == 12);

/// For `driver_escape::kAskForJobValue`: the application's question, and the driver's answer.
struct JobValueRecord {
    uint32_t size = 32;
    Packed<uint64_t> value{};
    uint32_t reserved12[6]{};
};
static_assert(sizeof(JobValueRecord) == 36);

/// For `driver_escape::kFullScreen`.
struct FullScreenNotice {
    uint32_t size = 16;
    uint32_t reserved4 = 0;
    uint32_t isOn = 0;  ///< 1: an application begins to fill the screen; 0: it stops
    uint32_t reserved12 = 0;
};
static_assert(sizeof(FullScreenNotice) == 16);

/// Question of `driver_escape::kDisplay`.
struct DisplayRequest {
    uint32_t size = 32;
    uint32_t display = 0;  ///< number of the display, from 0 to 5
    uint32_t reserved8[6]{};
};
static_assert(sizeof(DisplayRequest) == 32);

/// Answer to `driver_escape::kDisplay`.
struct DisplayAnswer {
    uint32_t size = 96;
    uint32_t isConnected = 0;
    uint32_t width = 0;  ///< pixels
    uint32_t height = 0;
    uint32_t quarterTurns = 0;  ///< rotation in units of 90 degrees
    uint32_t format = 0;        ///< Direct3D 9 format number; 0: unknown
    uint32_t reserved24[18]{};
};
static_assert(sizeof(DisplayAnswer) == 96 && offsetof(DisplayAnswer, width) == 8 &&
              offsetof(DisplayAnswer, quarterTurns) == 16 && offsetof(DisplayAnswer, format) == 20);

/// Question of `driver_escape::kDisplayValues`.
struct DisplayValuesRequest {
    uint32_t isStereo = 0;  ///< 1: the display shows stereo pictures
    uint32_t reserved4[15]{};
};
static_assert(sizeof(DisplayValuesRequest) == 64);

/// Answer to `driver_escape::kDisplayValues`, which the library passes on to encoding applications.
struct DisplayValuesAnswer {
    std::array<uint32_t, 3> values{};
    uint32_t reserved12[32]{};
};
static_assert(sizeof(DisplayValuesAnswer) == 140);

/// Parameters of `driver_request::kReadValue` and `kWriteValue`: a value in the driver's registry key. All
/// addresses are in the caller's memory.
struct RegistryValueRequest {
    uint32_t type = 0;        ///< 1: a UTF-16 string; others: bytes
    Packed<uint64_t> name{};  ///< 8-bit string
    uint32_t size = 0;        ///< bytes at `data`
    uint32_t reserved40 = 0;
    Packed<uint64_t> data{};     ///< the value, which `kReadValue` fills in
    Packed<uint64_t> subkey{};   ///< 8-bit string; 0: the driver's key itself
    uint32_t root = 0x80000002;  ///< the registry's key for the whole computer
    uint32_t reserved64[9]{};
};
static_assert(sizeof(RegistryValueRequest) == 76 && offsetof(RegistryValueRequest, name) == 4 &&
              offsetof(RegistryValueRequest, data) == 20 && offsetof(RegistryValueRequest, root) == 36);

/// Answer to both; nothing in it is read.
struct RegistryValueAnswer {
    uint32_t size = 80;
    uint32_t reserved4[20]{};
};
static_assert(sizeof(RegistryValueAnswer) == 84);

/// For `driver_request::kDecodePermission`: whether the driver forbids decoders.
struct DecodePermissionAnswer {
    static constexpr uint32_t kForbidden = 3;

    uint32_t size = 32;
    uint32_t reserved4 = 0;
    uint32_t isValid = 0;    ///< bit 0: `forbidden` is valid
    uint32_t forbidden = 0;  ///< decoding is forbidden if it has both bits of `kForbidden`
    uint32_t reserved16[5]{};
};
static_assert(sizeof(DecodePermissionAnswer) == 36 && offsetof(DecodePermissionAnswer, forbidden) == 12);

/// For `driver_request::kPowerManaged`.
struct PowerManagedAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t isManaged = 0;  ///< 1: the driver manages power, and accepts requests for clocks
    uint32_t reserved12[6]{};
};
static_assert(sizeof(PowerManagedAnswer) == 36);

/// For `driver_request::kDisplayScaling`: which of two kinds of scaling the display has.
struct DisplayScalingAnswer {
    enum Modes : uint32_t { kFirst = 1, kSecond = 2 };

    uint32_t size = 88;
    uint32_t sizeAgain = 88;
    uint32_t reserved8[9]{};
    uint32_t checkWord = 0;  ///< passed on to the library's callers, without a known meaning
    uint32_t reserved48 = 0;
    uint32_t modes = 0;  ///< bits of `Modes`
    uint32_t reserved56[9]{};
};
static_assert(sizeof(DisplayScalingAnswer) == 92 && offsetof(DisplayScalingAnswer, checkWord) == 44 &&
              offsetof(DisplayScalingAnswer, modes) == 52);

/// For `driver_request::kFirmwareAndMemory`. Strings that fill their fields have no terminator.
struct FirmwareAndMemoryAnswer {
    static constexpr uint32_t kHasMemoryType = 1 << 5;  ///< in `valid`: `memoryType` is filled in

    uint32_t size = 192;
    uint32_t reserved4 = 0;
    uint32_t valid = 0;
    uint32_t reserved12 = 0;
    std::array<char, 24> version{};  ///< of the GPU's firmware, as the next two
    std::array<char, 64> partNumber{};
    std::array<char, 24> date{};
    uint32_t reserved128[5]{};
    std::array<char, 48> memoryType{};  ///< such as "GDDR5"
};
static_assert(sizeof(FirmwareAndMemoryAnswer) == 196 && offsetof(FirmwareAndMemoryAnswer, version) == 16 &&
              offsetof(FirmwareAndMemoryAnswer, partNumber) == 40 &&
              offsetof(FirmwareAndMemoryAnswer, date) == 104 &&
              offsetof(FirmwareAndMemoryAnswer, memoryType) == 148);

/// For `driver_request::kClocks`: present clocks of shader units and memory.
struct ClocksAnswer {
    uint32_t size = 20;
    uint32_t sizeAgain = 20;
    uint32_t reserved8 = 0;
    uint32_t engine = 0;
    uint32_t reserved16 = 0;
    uint32_t memory = 0;
};
static_assert(sizeof(ClocksAnswer) == 24 && offsetof(ClocksAnswer, engine) == 12 &&
              offsetof(ClocksAnswer, memory) == 20);

/// For `driver_request::kNominalClocks`: clocks of shader units and memory that the GPU is made for.
struct NominalClocksAnswer {
    uint32_t size = 28;
    uint32_t sizeAgain = 28;
    uint32_t reserved8 = 0;
    uint32_t engine = 0;
    uint32_t reserved16 = 0;
    uint32_t memory = 0;
    uint32_t reserved24[2]{};
};
static_assert(sizeof(NominalClocksAnswer) == 32 && offsetof(NominalClocksAnswer, engine) == 12 &&
              offsetof(NominalClocksAnswer, memory) == 20);

/// For `driver_request::kClockPair`: present clocks of shader units and memory.
struct ClockPairAnswer {
    uint32_t size = 36;
    uint32_t sizeAgain = 36;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved16[6]{};
};
static_assert(sizeof(ClockPairAnswer) == 40 && offsetof(ClockPairAnswer, engine) == 8 &&
              offsetof(ClockPairAnswer, memory) == 12);

/// For `driver_request::kReportedClocks`: present clocks, if the driver knows them.
struct ReportedClocksAnswer {
    enum Valid : uint32_t { kEngine = 1, kMemory = 2 };

    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t valid = 0;  ///< bits of `Valid`: which clocks are filled in
    uint32_t reserved12 = 0;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved24[3]{};
};
static_assert(sizeof(ReportedClocksAnswer) == 36 && offsetof(ReportedClocksAnswer, valid) == 8 &&
              offsetof(ReportedClocksAnswer, engine) == 16 && offsetof(ReportedClocksAnswer, memory) == 20);

/// For `driver_request::kLevelClocks`: the clocks of a power level.
struct LevelClocksAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t lowestEngine = 0;  ///< lowest clock of the shader units in this level
    uint32_t engine = 0;        ///< their highest clock
    uint32_t lowestMemory = 0;
    uint32_t memory = 0;
    uint32_t video = 0;   ///< of the engine that processes video
    uint32_t decode = 0;  ///< of the engine that decodes
    uint32_t reserved32 = 0;
};
static_assert(sizeof(LevelClocksAnswer) == 36 && offsetof(LevelClocksAnswer, engine) == 12 &&
              offsetof(LevelClocksAnswer, memory) == 20 && offsetof(LevelClocksAnswer, decode) == 28);

/// For `driver_request::kSensors`: present clocks of shader units and memory, in MHz.
struct SensorsAnswer {
    uint32_t size = 16;
    uint32_t reserved4[4]{};
    uint32_t engine = 0;
    uint32_t reserved24[9]{};
    uint32_t memory = 0;
    uint32_t reserved64[177]{};
};
static_assert(sizeof(SensorsAnswer) == 772 && offsetof(SensorsAnswer, engine) == 20 &&
              offsetof(SensorsAnswer, memory) == 60);

}  // namespace mmd
