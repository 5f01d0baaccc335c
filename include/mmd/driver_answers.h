#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// What the kernel-mode driver tells of the GPU, its clocks and its displays when the codes of
// `driver_codes.h` ask for it. Clocks are in units of 10 kHz.

namespace mmd {

/// For `driver_escape::kUsage`.
struct UsageRequest {
    uint32_t reserved0 = 5;
    uint32_t reserved4[19]{};
};
static_assert(sizeof(UsageRequest) == 80);

struct UsageAnswer {
    uint32_t size = 416;
    uint32_t reserved4[2]{};
    uint32_t overlays = 0;
    uint32_t decodeContexts = 0;
    uint32_t reserved20[100]{};
};
static_assert(sizeof(UsageAnswer) == 420 && offsetof(UsageAnswer, overlays) == 12 &&
              offsetof(UsageAnswer, decodeContexts) == 16);

/// For `driver_escape::kSwitchableGraphics`, and its answer.
struct SwitchableGraphics {
    uint32_t size = 68;
    uint32_t reserved4 = 64;
    uint32_t hasOtherGpu = 0;  ///< 1: it may take over
    uint32_t reserved12[14]{};
};
static_assert(sizeof(SwitchableGraphics) == 68 && offsetof(SwitchableGraphics, hasOtherGpu) == 8);

/// For `driver_escape::kDisplay`.
struct DisplayRequest {
    uint32_t size = 32;
    uint32_t display = 0;
    uint32_t reserved8[6]{};
};
static_assert(sizeof(DisplayRequest) == 32);

struct DisplayAnswer {
    uint32_t size = 96;
    uint32_t isConnected = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t quarterTurns = 0;
    uint32_t format = 0;  ///< 0: nobody knows
    uint32_t reserved24[18]{};
};
static_assert(sizeof(DisplayAnswer) == 96 && offsetof(DisplayAnswer, width) == 8 &&
              offsetof(DisplayAnswer, quarterTurns) == 16 && offsetof(DisplayAnswer, format) == 20);

/// For `driver_escape::kDisplayValues`.
struct DisplayValuesRequest {
    uint32_t isStereo = 0;
    uint32_t reserved4[15]{};
};
static_assert(sizeof(DisplayValuesRequest) == 64);

struct DisplayValuesAnswer {
    std::array<uint32_t, 3> values{};
    uint32_t reserved12[32]{};
};
static_assert(sizeof(DisplayValuesAnswer) == 140);

/// For `driver_request::kPowerManaged`.
struct PowerManagedAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t isManaged = 0;
    uint32_t reserved12[6]{};
};
static_assert(sizeof(PowerManagedAnswer) == 36);

/// For `driver_request::kDisplayScaling`.
struct DisplayScalingAnswer {
    enum Modes : uint32_t { kFirst = 1, kSecond = 2 };

    uint32_t size = 88;
    uint32_t sizeAgain = 88;
    uint32_t reserved8[9]{};
    uint32_t checkWord = 0;
    uint32_t reserved48 = 0;
    uint32_t modes = 0;  ///< bits of `Modes`
    uint32_t reserved56[9]{};
};
static_assert(sizeof(DisplayScalingAnswer) == 92 && offsetof(DisplayScalingAnswer, checkWord) == 44 &&
              offsetof(DisplayScalingAnswer, modes) == 52);

/// For `driver_request::kFirmwareAndMemory`. Texts that fill their fields have no end.
struct FirmwareAndMemoryAnswer {
    static constexpr uint32_t kHasMemoryType = 1 << 5;

    uint32_t size = 192;
    uint32_t sizeAgain = 192;
    uint32_t valid = 0;
    uint32_t reserved12 = 0;
    std::array<char, 24> version{};
    std::array<char, 64> partNumber{};
    std::array<char, 24> date{};
    uint32_t reserved128[5]{};
    std::array<char, 48> memoryType{};
};
static_assert(sizeof(FirmwareAndMemoryAnswer) == 196 && offsetof(FirmwareAndMemoryAnswer, version) == 16 &&
              offsetof(FirmwareAndMemoryAnswer, partNumber) == 40 &&
              offsetof(FirmwareAndMemoryAnswer, date) == 104 &&
              offsetof(FirmwareAndMemoryAnswer, memoryType) == 148);

/// For `driver_request::kClocks`.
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

/// For `driver_request::kNominalClocks`.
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

/// For `driver_request::kClockPair`.
struct ClockPairAnswer {
    uint32_t size = 36;
    uint32_t sizeAgain = 36;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved16[6]{};
};
static_assert(sizeof(ClockPairAnswer) == 40 && offsetof(ClockPairAnswer, engine) == 8 &&
              offsetof(ClockPairAnswer, memory) == 12);

/// For `driver_request::kReportedClocks`.
struct ReportedClocksAnswer {
    enum Valid : uint32_t { kEngine = 1, kMemory = 2 };

    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t valid = 0;  ///< bits of `Valid`
    uint32_t reserved12 = 0;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved24[3]{};
};
static_assert(sizeof(ReportedClocksAnswer) == 36 && offsetof(ReportedClocksAnswer, valid) == 8 &&
              offsetof(ReportedClocksAnswer, engine) == 16 && offsetof(ReportedClocksAnswer, memory) == 20);

/// For `driver_request::kLevelClocks`.
struct LevelClocksAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t lowestEngine = 0;
    uint32_t engine = 0;
    uint32_t lowestMemory = 0;
    uint32_t memory = 0;
    uint32_t video = 0;
    uint32_t decode = 0;
    uint32_t reserved32 = 0;
};
static_assert(sizeof(LevelClocksAnswer) == 36 && offsetof(LevelClocksAnswer, engine) == 12 &&
              offsetof(LevelClocksAnswer, memory) == 20 && offsetof(LevelClocksAnswer, decode) == 28);

/// For `driver_request::kSensors`. Here clocks are in MHz.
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
