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

/// A display pipe, and the video engines that belong to it.
struct DisplayPipe {
    enum Engine : uint32_t { kDecoder = 1, kEncoder = 2, kJpegDecoder = 4 };

    uint32_t type = 0;                ///< the host's code; `ChipQuirks` looks for one kind
    std::array<uint32_t, 3> words{};  ///< only for the host and encoder libraries
    uint32_t missing = 0;             ///< bits of `Engine`: those that the pipe doesn't have
    uint32_t encoders = 0;            ///< a bit for each encoder core
};

/// The host's number of the engine that serves each `EngineKind`.
using HostEngines = std::array<uint32_t, kEngineKindCount>;

/// Three parts of a word of the host's about the displays' format. Nothing is known of their meaning.
struct DisplayFormatTriple {
    uint32_t first = 0;   ///< 8 bits
    uint32_t second = 0;  ///< 5 bits
    uint32_t third = 0;   ///< 3 bits
};

/// The host's numbers of the engines that the GPU has. Unused entries are 0.
std::array<uint8_t, 64> ListedEngines(const HostAdapterRecordB& b);

/// What the library has read from the host's two records about a GPU (`mmd/adapter_fields.h`).
struct AdapterHwRecord {
    uint32_t deviceIds = 0;     ///< PCI device id in the low half
    uint32_t subsystemIds = 0;  ///< vendor in the low half
    uint32_t familyId = 0;
    uint32_t revisionId = 0;
    uint32_t pciRevision = 0;
    uint64_t memorySize = 0;         ///< bytes
    uint32_t memoryWidth = 0;        ///< width of the memory bus, in bits
    uint32_t linkClock = 0;          ///< of the link to the processor; all clocks are in units of 10 kHz
    uint32_t linkWidth = 0;          ///< lanes of that link
    uint32_t sharedMemoryClock = 0;  ///< of memory that GPU and processor share
    uint32_t memoryChannels = 0;
    uint32_t sidePortClock = 0;  ///< of memory besides the shared one
    uint32_t sidePortSize = 0;
    uint32_t addressingEngine = 0;  ///< generation for the addressing library; 0 if the host doesn't say
    uint32_t renderBackends = 0;
    uint32_t processorCores = 0;
    uint32_t activeUnitCount = 0;  ///< shader units
    bool hasOwnProcessor = false;  ///< GPU and processor are from the same manufacturer
    /// A bit for each active shader unit, in two arrays of two shader engines.
    std::array<std::array<uint32_t, 2>, 2> unitMasks{};
    /// Register values that the host has set up; the GPU needs them again in each stream.
    uint32_t firstRasterState = 0;
    std::array<uint32_t, 4> secondUnitMasks{};  ///< as `unitMasks`; from family 141 on, the ones that count
    uint32_t secondRasterState = 0;
    uint32_t clockFrequency = 0;      ///< ticks of the GPU clock in a second
    bool clearsComputeState = false;  ///< compute streams begin with cleared registers
    /// Values of the GPU's tiling registers, for the addressing library.
    std::array<uint32_t, 32> tileModes{};
    uint32_t tileModeCount = 0;
    std::array<uint32_t, 16> macroTileModes{};
    uint32_t macroTileModeCount = 0;
    uint32_t powerLimit = 0;         ///< the host's code for the configured limit, from 0 to 3
    uint32_t memorySpeed = 0;        ///< how fast the memory is, in a unit that only the host knows
    bool hasNoTraceControl = false;  ///< one of the trace's registers doesn't exist
    uint32_t shaderEngines = 0;
    uint32_t shaderArrays = 0;  ///< of each shader engine
    bool hasOverlays = false;
    bool underlaySupported = false;  ///< a setting can switch it on, too
    uint32_t streamLimit = 0;        ///< how many videos the host shows at the same time
    uint32_t streamLimitToo = 0;     ///< as `streamLimit`, for another query of the host's
    bool hasJpegEngine = false;
    bool marksJobs = false;        ///< Direct3D 11: the host marks the end of each job
    uint32_t platformYear = 0;     ///< year of the driver's generation, such as 2019
    uint32_t platformRelease = 0;  ///< release within that year
    DisplayFormatTriple displayFormat{};
    HostEngines hostEngines{};
    std::array<bool, kEngineKindCount> enginePresent{};  ///< whether the GPU has the engine for a kind
    bool hasSyncObjects = false;
    bool hasSwizzleModes = false;        ///< the newer addressing, from family 141 on
    bool indexesRegisters = false;       ///< a certain register needs an index (`PacketWriter`)
    bool forbidsDriverRequests = false;  ///< nothing may be sent to the kernel-mode driver
    bool keepsMessages = false;          ///< decoders' messages stay in the usual heap
    bool hasEncoderFences = false;       ///< encoders' jobs have fences of their own
    int32_t decodeInstance = -1;         ///< 0 or 1: the decode engine that this device uses; -1 without one
    bool hasClockTable = false;          ///< the host has sent a table of clocks
    bool hasDecodeEncodeCores = false;   ///< the GPU has engines that both decode and encode
    bool hasVisibleBitstreams = false;   ///< decoders' input goes into memory that the CPU can access
    uint32_t encodeEngines = 0;          ///< how many there are; 1 if the host doesn't know
    uint32_t encodeEngineWord = 0;       ///< passed on to encoding applications
    bool stagesDecoding = false;         ///< decoders' memory is for the host to move
    bool hasThirdHostHeap = false;
    bool hasFourthHostHeap = false;
    uint32_t pipeCount = 0;  ///< more than `kDisplayPipeCount` is an error of the host's, and no pipe is kept
    std::array<DisplayPipe, kDisplayPipeCount> pipes{};

    // Only the host knows what these mean, and nothing uses them.
    uint32_t hwWord10 = 0, hwWord19 = 0, hwWord20 = 0, hwWord35 = 0, hwWord111 = 0, hostWordBC = 0;
    bool hwFlag357 = false, hwFlag461 = false, hostFlag1F6 = false, hostFlag3654 = false;

    std::span<const uint32_t> TileModes() const { return {tileModes.data(), tileModeCount}; }
    std::span<const uint32_t> MacroTileModes() const { return {macroTileModes.data(), macroTileModeCount}; }
};

/// Says which of the host's engines serves each kind of engine that the library distinguishes. All adapters
/// of the process share the table. Each one that is opened adds the engines that its host record lists; if
/// these are another GPU's, the table starts again.
class EngineIdTable {
public:
    /// The number of decode and JPEG engines until a host lists them. Other kinds have those of `kUsual`.
    static constexpr uint32_t kNoEngine = 49;

    /// Fills in what `b` says about engines. Which kinds are present is read from the table before this
    /// adapter's engines are added, so it depends on earlier adapters.
    void TakeEngines(const HostAdapterRecordB& b, AdapterHwRecord& record);

private:
    /// The engines as long as the host's list doesn't say otherwise, in the order of `EngineKind`. Number 0
    /// is that of graphics, which the last kind, an encoder, has as well.
    static constexpr HostEngines kUsual{
        0,         kNoEngine, 4,  8,   // Graphics, Decode, Unused2, Unused3
        9,         9,         9,  19,  // FirstEncode, FastFirstEncode, OldDisplayEncode, Unused7
        kNoEngine, 9,         9,  9,   // Jpeg, DisplayEncode, Encode10, Encode11
        22,        22,        30, 30,  // EncodingDecode, SecondEncodingDecode, NewEncode, SecondNewEncode
        30,        33,        28, 29,  // ThirdNewEncode, SimpleEncode, NewDecode, NewJpeg
        45,        45,        45, 0,   // Register, OtherNewEncode, SecondOtherNewEncode, ThirdOtherNewEncode
    };
    using Pipes = std::array<DisplayPipe, kDisplayPipeCount>;

    /// Adds an engine of the host's list, with the number `type`, to the table, the pipes and the record.
    void TakeEngine(uint8_t type, Pipes& pipes, AdapterHwRecord& record);

    platform::Mutex lock_;
    std::array<uint8_t, 64> list_{};  ///< of the GPU that the table is for
    HostEngines hostEngines_ = kUsual;
};

/// Reads everything from the host's two records.
AdapterHwRecord BuildHwRecord(const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                              EngineIdTable& engines);

}  // namespace mmd
