#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "module/engine_kinds.h"
#include "platform/sync.h"

namespace mmd {

struct HostAdapterRecordA;
struct HostAdapterRecordB;

inline constexpr size_t kDisplayPipeCount = 4;

/// A display pipe and the video engines beside it.
struct DisplayPipe {
    enum Engine : uint32_t { kDecoder = 1, kEncoder = 2, kJpegDecoder = 4 };

    uint32_t type = 0;
    std::array<uint32_t, 3> words{};
    uint32_t missing = 0;   ///< bits of Engine
    uint32_t encoders = 0;  ///< a bit for each encoder core
};

/// The host's numbers of the engines that serve the kinds which the library knows.
using HostEngines = std::array<uint32_t, kEngineKindCount>;

struct DisplayFormatTriple {
    uint32_t first = 0;   ///< 8 bits
    uint32_t second = 0;  ///< 5 bits
    uint32_t third = 0;   ///< 3 bits
};

/// The host's numbers of the engines that the GPU has, 0 where a place is free.
std::array<uint8_t, 64> ListedEngines(const HostAdapterRecordB& b);

/// What the library keeps of the host's two records, where `mmd/adapter_fields.h` explains most of it. Fields
/// with a number in place of a name mean something to the host alone, and nobody asks for them.
struct AdapterHwRecord {
    uint32_t deviceIds = 0;     ///< PCI device id in the low half
    uint32_t subsystemIds = 0;  ///< vendor in the low half
    uint32_t familyId = 0;
    uint32_t revisionId = 0;
    uint32_t pciRevision = 0;
    uint64_t memorySize = 0;   ///< bytes
    uint32_t memoryWidth = 0;  ///< bits
    uint32_t hwWord10 = 0;
    uint32_t linkClock = 0;  ///< of the processor link; clocks are in units of 10 kHz
    uint32_t linkWidth = 0;
    uint32_t sharedMemoryClock = 0;
    uint32_t memoryChannels = 0;
    uint32_t sidePortClock = 0;  ///< of memory beside the shared one
    uint32_t sidePortSize = 0;
    uint32_t addressingEngine = 0;
    uint32_t renderBackends = 0;
    uint32_t hwWord19 = 0;
    uint32_t hwWord20 = 0;
    uint32_t processorCores = 0;
    uint32_t activeUnitCount = 0;
    bool hasOwnProcessor = false;  ///< GPU and processor are of one maker
    std::array<std::array<uint32_t, 2>, 2> unitMasks{};
    uint32_t firstRasterState = 0;
    std::array<uint32_t, 4> secondUnitMasks{};
    uint32_t secondRasterState = 0;
    uint32_t clockFrequency = 0;  ///< ticks of the GPU clock in a second
    uint32_t hwWord35 = 0;
    bool clearsComputeState = false;
    std::array<uint32_t, 32> tileModes{};
    uint32_t tileModeCount = 0;
    std::array<uint32_t, 16> macroTileModes{};
    uint32_t macroTileModeCount = 0;
    uint32_t powerLimit = 0;
    uint32_t memoryFigure = 0;
    bool hasNoTraceControl = false;
    bool hwFlag357 = false;
    uint32_t shaderEngines = 0;
    uint32_t shaderArrays = 0;
    bool hasOverlays = false;
    bool underlaySupported = false;  ///< a setting may switch it on as well
    uint32_t streamLimit = 0;        ///< how many videos the host shows at once
    uint32_t streamLimitToo = 0;
    bool hasJpegEngine = false;
    bool marksJobs = false;
    uint32_t platformYear = 0;
    uint32_t platformRelease = 0;
    DisplayFormatTriple displayFormat{};
    HostEngines hostEngines{};
    std::array<bool, kEngineKindCount> enginePresent{};
    bool hasSyncObjects = false;
    bool hasSwizzleModes = false;  ///< the newer addressing, from family 141 on
    bool indexesRegisters = false;
    bool forbidsEscapes = false;
    bool keepsMessages = false;
    bool followsEncoders = false;
    int32_t decodeInstance = -1;  ///< of the dedicated decode engine; -1 without one
    bool hasClockTable = false;   ///< from the host
    uint32_t hwWord111 = 0;
    bool hasSharedCores = false;  ///< which both decode and encode
    bool hasVisibleBitstreams = false;
    uint32_t encodeEngines = 0;
    uint32_t encodeEngineWord = 0;
    bool hwFlag461 = false;
    bool stagesDecoding = false;
    bool hasThirdHeap = false;
    bool hasFourthHeap = false;
    uint32_t hostWordBC = 0;
    bool hostFlag1F6 = false;
    bool hostFlag3654 = false;
    uint32_t pipeCount = 0;  ///< above kDisplayPipeCount: the host's mistake, and no pipe is kept
    std::array<DisplayPipe, kDisplayPipeCount> pipes{};

    std::span<const uint32_t> TileModes() const { return {tileModes.data(), tileModeCount}; }
    std::span<const uint32_t> MacroTileModes() const { return {macroTileModes.data(), macroTileModeCount}; }
};

/// Which of the host's engines serves each kind of engine that the library knows. The whole process shares
/// the table. Every adapter that opens enters the engines that its host record lists; one of another GPU
/// begins anew.
class EngineIdTable {
public:
    /// Stands for an engine that the host doesn't report.
    static constexpr uint32_t kNoEngine = 49;

    /// Fills in what `b` says of the engines. Which kinds are present follows from the table as earlier
    /// adapters of the GPU left it.
    void TakeEngines(const HostAdapterRecordB& b, AdapterHwRecord& record);

private:
    static constexpr HostEngines kUsual{0,  kNoEngine, 4,  8,  9,  9,  9,  19, kNoEngine, 9,  9,  9,
                                        22, 22,        30, 30, 30, 33, 28, 29, 45,        45, 45, 0};
    using Pipes = std::array<DisplayPipe, kDisplayPipeCount>;

    /// What it means for the pipes, and for all engines, that the host lists one of such a type.
    void TakeEngine(uint8_t type, Pipes& pipes, AdapterHwRecord& record);

    platform::Mutex lock_;
    std::array<uint8_t, 64> list_{};  ///< the engines of the GPU that the table is for
    HostEngines hostEngines_ = kUsual;
};

AdapterHwRecord BuildHwRecord(const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                              EngineIdTable& engines);

}  // namespace mmd
