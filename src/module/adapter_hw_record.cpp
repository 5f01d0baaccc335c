#include "module/adapter_hw_record.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <optional>
#include <span>
#include <utility>

#include "mmd/adapter_fields.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The host's numbers for engines that need special treatment. "Cores" both decode and encode.
enum HostEngine : uint8_t {
    kDecoder = 3,
    kSecondDecoder = 35,
    kEncoder = 22,
    kSecondEncoder = 36,
    kCores = 41,
    kSecondCores = 48
};

/// What the library learns from an engine in the host's list.
struct EngineType {
    uint8_t type;                      ///< the host's number
    uint8_t pipe;                      ///< the display pipe that the engine belongs to
    uint32_t engines;                  ///< bits of `DisplayPipe::Engine`
    uint32_t encoders;                 ///< the pipe's encoders: a bit for each
    std::optional<EngineKind> kind{};  ///< the kind that the engine serves, if any
};

/// The engines in the host's list that mean something to the library. Columns as in `EngineType`: number,
/// pipe, engines, encoders, kind. `DisplayPipe::kEncoder` stands for newer encoders only: `ChipQuirks` looks
/// for one that can encode what a pipe shows. Rows without a kind only say what a pipe has: `EngineIdTable`
/// has these engines from the start, except for 44, which serves no kind.
constexpr EngineType kEngineTypes[] = {
    {kDecoder, 0, DisplayPipe::kDecoder, 0, EngineKind::Decode},
    {kSecondDecoder, 1, DisplayPipe::kDecoder, 0, EngineKind::Decode},
    {28, 0, DisplayPipe::kDecoder, 0},  // newer decoders
    {44, 1, DisplayPipe::kDecoder, 0},
    {20, 0, DisplayPipe::kJpegDecoder, 0, EngineKind::Jpeg},
    {38, 1, DisplayPipe::kJpegDecoder, 0, EngineKind::Jpeg},
    {29, 0, DisplayPipe::kJpegDecoder, 0},  // a newer JPEG decoder
    {kEncoder, 0, 0, 1, EngineKind::EncodingDecode},
    {kSecondEncoder, 0, 0, 1, EngineKind::EncodingDecode},  // `TakeEngine` may add it to pipe 1
    {23, 0, 0, 2, EngineKind::SecondEncodingDecode},
    {37, 1, 0, 2, EngineKind::SecondEncodingDecode},
    {10, 0, 0, 2, EngineKind::FastFirstEncode},  // the oldest encoder, for urgent pictures
    {30, 0, DisplayPipe::kEncoder, 1},           // newer encoders: three on each pipe
    {31, 0, DisplayPipe::kEncoder, 2, EngineKind::SecondNewEncode},
    {32, 0, DisplayPipe::kEncoder, 4, EngineKind::ThirdNewEncode},
    {45, 1, DisplayPipe::kEncoder, 1},
    {46, 1, DisplayPipe::kEncoder, 2, EngineKind::SecondOtherNewEncode},
    {47, 1, DisplayPipe::kEncoder, 4, EngineKind::ThirdOtherNewEncode},
    {kCores, 0, DisplayPipe::kDecoder | DisplayPipe::kEncoder, 0, EngineKind::NewDecode},
    {kSecondCores, 1, DisplayPipe::kDecoder | DisplayPipe::kEncoder, 0, EngineKind::NewDecode},
};

/// Counts the bits of all masks.
uint32_t CountUnits(std::span<const uint32_t> masks) {
    uint32_t count = 0;
    for (uint32_t mask : masks) count += static_cast<uint32_t>(std::popcount(mask));
    return count;
}

// Fields with a number as their name are only kept (`AdapterHwRecord`). Hexadecimal numbers are offsets.

/// Reads the fields of record B that only some GPU families have, or that some have elsewhere in the record.
void ReadFamilyFields(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    using namespace adapter_b;
    const uint32_t family = record.familyId;
    const auto word = [&b](size_t offset) { return b.At<uint32_t>(offset); };

    if (family < 110) {
        // No adapter opens for these families. Of their records, only some have masks of the active units.
        const bool hasUnits = family == 90 || family == 91 || family == 95 || family == 100 || family == 105;
        if (hasUnits) record.activeUnitCount = CountUnits(std::array{word(0xC28), word(0xC2C)});
        return;
    }

    const auto masks = kUnits.In(b);
    record.unitMasks = {{{masks[0], masks[1]}, {masks[2], masks[3]}}};
    record.firstRasterState = kFirstRasterState.In(b);
    record.tileModes = kTileModes.In(b);
    record.tileModeCount = static_cast<uint32_t>(record.tileModes.size());
    record.hasNoTraceControl = (kUnitFlags.In(b) & kHasNoTraceControl) != 0;
    record.indexesRegisters = (kUnitFlags.In(b) & kIndexesRegisters) != 0;
    if (family >= 120) {
        record.secondRasterState = kSecondRasterState.In(b);
        record.macroTileModes = kMacroTileModes.In(b);
        record.macroTileModeCount = static_cast<uint32_t>(record.macroTileModes.size());
    }

    if (family <= 140) {
        record.activeUnitCount = CountUnits(masks);
        if (family >= 120) record.secondUnitMasks = masks;
        record.hwWord35 = word(0xD28);
        record.hwFlag357 = kUnitFlags.In(b) >> 2 & 1;
        if (kUnitFlags.In(b) & kCountsShaders) {
            record.shaderEngines = kShaderEngines.In(b);
            record.shaderArrays = kShaderArrays.In(b);
        }
    } else {
        record.secondUnitMasks = kUnits141.In(b);
        record.activeUnitCount = CountUnits(record.secondUnitMasks);
        record.hwWord35 = word(0xC40);
        record.hwFlag357 = kUnitFlags141.In(b) >> 1 & 1;
        if (kUnitFlags141.In(b) & kCountsShaders141) {
            record.shaderEngines = kShaderEngines141.In(b);
            record.shaderArrays = kShaderArrays141.In(b);
        }
        record.hwWord111 = kUnitFlags141.In(b) >> 6 & 7;
        record.hasSwizzleModes = true;
    }
}

/// Reads the first record: identifiers and memory.
void ReadRecordA(const HostAdapterRecordA& a, AdapterHwRecord& record) {
    using namespace adapter_a;
    const auto word = [&a](size_t offset) { return a.At<uint32_t>(offset); };
    record.deviceIds = kDeviceIds.In(a);
    record.familyId = kFamily.In(a);
    record.revisionId = kRevision.In(a);
    record.subsystemIds = kSubsystemIds.In(a);
    record.memoryWidth = kMemoryBits.In(a);
    record.hwWord10 = word(0x1FC);
    record.linkClock = kLinkClock.In(a);
    record.linkWidth = kLinkWidth.In(a);
    record.sharedMemoryClock = kSharedMemoryClock.In(a);
    record.memoryChannels = kMemoryChannels.In(a);
    record.sidePortClock = kSidePortClock.In(a);
    record.sidePortSize = kSidePortSize.In(a);
    record.addressingEngine = kAddressingEngine.In(a);
    record.renderBackends = kRenderBackends.In(a);
    record.hwWord19 = word(0x208);
    record.hwWord20 = word(0x204);
    record.processorCores = kProcessorCores.In(a);
    record.hasOwnProcessor = (kPlatformFlags.In(a) & kHasOwnProcessor) != 0;
    record.clearsComputeState = (kHostFlags.In(a) & kClearsComputeState) != 0;
    record.hasSyncObjects = (kHostFlags.In(a) & kHasSyncObjects) != 0;
    record.hostWordBC = word(0xBC);
    record.hostFlag1F6 = a.At<uint8_t>(0x1F6) & 1;
}

/// Reads the second record: clocks, engines, displays, driver.
void ReadRecordB(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    using namespace adapter_b;
    const auto bit = [&b](size_t offset, int number) { return (b.At<uint32_t>(offset) >> number & 1) != 0; };
    record.pciRevision = kPciRevision.In(b);
    record.memorySize = kVisibleBytes.In(b) + kHiddenBytes.In(b);
    record.clockFrequency = kTicksPerSecond.In(b);
    record.powerLimit = kPowerAndMemory.In(b) >> 30;
    record.memorySpeed = kPowerAndMemory.In(b) & 0x3FFFFFFF;
    record.hasOverlays = (kOverlayFlags.In(b) & kHasOverlays) != 0;
    record.hwFlag461 = bit(0x3030, 1);
    record.stagesDecoding = (kOverlayFlags.In(b) & kStagesDecoding) != 0;
    record.underlaySupported = kHasUnderlay.In(b) != 0;
    record.streamLimit = kStreamLimit.In(b);
    record.streamLimitToo = kStreamLimitToo.In(b);
    record.marksJobs = (kEngineFlags.In(b) & kMarksJobs) != 0;
    record.hasJpegEngine = (kEngineFlags.In(b) & kHasJpegEngine) != 0;
    record.hasEncoderFences = (kEngineFlags.In(b) & kFollowsEncoders) != 0;
    record.platformYear = kPlatformYear.In(b);
    record.platformRelease = kPlatformRelease.In(b);
    record.displayFormat = {kDisplayFormat.In(b) & 0xFF, kDisplayFormat.In(b) >> 8 & 0x1F,
                            kDisplayFormat.In(b) >> 13 & 7};
    record.hasVisibleBitstreams = (kMemoryFlags.In(b) & kVisibleBitstreams) != 0;
    record.keepsMessages = (kMemoryFlags.In(b) & kKeepsMessages) != 0;
    record.forbidsDriverRequests = (kMemoryFlags.In(b) & kForbidsEscapes) != 0;
    record.hasClockTable = kHasClockTable.In(b) != 0;
    record.encodeEngines = kEncodeEngines.In(b);
    record.encodeEngineWord = kEncodeEngineWord.In(b);
    record.hasThirdHostHeap = (kHeapFlags.In(b) & kHasThirdHeap) != 0;
    record.hasFourthHostHeap = (kHeapFlags.In(b) & kHasFourthHeap) != 0;
    record.hostFlag3654 = bit(0x3654, 0);
    record.pipeCount = kPipeCount.In(b);
}

}  // namespace

std::array<uint8_t, 64> ListedEngines(const HostAdapterRecordB& b) { return adapter_b::kEngines.In(b); }

/// Finds out which engines there are. The kinds that are present follow from the table as earlier adapters
/// have left it; only then the table learns this list. So `Decode` and `Jpeg` are never present for the
/// first adapter, but nothing asks for these.
void EngineIdTable::TakeEngines(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    const auto list = ListedEngines(b);
    const std::scoped_lock lock(lock_);
    if (std::exchange(list_, list) != list) hostEngines_ = kUsual;

    for (size_t kind = 0; kind < kEngineKindCount; ++kind) {
        if (hostEngines_[kind] >= kNoEngine) TraceFailure(TraceCategory::Arguments);
        const auto place = std::ranges::find(list, hostEngines_[kind]);
        if (place == list.end()) continue;
        const auto instance = adapter_b::kEngineInstances[static_cast<size_t>(place - list.begin())].In(b);
        record.enginePresent[kind] = instance[0] != 0 && instance[1] != 0;  // 1, 1 for a usable engine
    }

    Pipes pipes;
    for (DisplayPipe& pipe : pipes) {
        pipe.missing = DisplayPipe::kDecoder | DisplayPipe::kEncoder | DisplayPipe::kJpegDecoder;
    }
    for (const uint8_t type : list) TakeEngine(type, pipes, record);
    record.hostEngines = hostEngines_;

    if (record.pipeCount > kDisplayPipeCount) return;
    for (size_t i = 0; i < record.pipeCount; ++i) {
        const auto words = adapter_b::kPipes[i].In(b);
        pipes[i].type = words[0];
        pipes[i].words = {words[1], words[2], words[3]};
        record.pipes[i] = pipes[i];
    }
}

/// Notes which kind an engine serves, and which pipe it belongs to.
void EngineIdTable::TakeEngine(uint8_t type, Pipes& pipes, AdapterHwRecord& record) {
    const auto* row = std::ranges::find(kEngineTypes, type, &EngineType::type);
    if (row == std::end(kEngineTypes)) return;
    DisplayPipe& pipe = pipes[row->pipe];
    pipe.missing &= ~row->engines;
    pipe.encoders |= row->encoders;
    if (row->kind) hostEngines_[static_cast<size_t>(*row->kind)] = type;

    if (type == kDecoder || type == kSecondDecoder) record.decodeInstance = row->pipe;
    // The second encoder takes over `SecondEncodingDecode` if the first one has served both kinds so far.
    uint32_t& secondEncoder = hostEngines_[static_cast<size_t>(EngineKind::SecondEncodingDecode)];
    if (type == kSecondEncoder && secondEncoder == kEncoder) {
        secondEncoder = type;
        pipes[1].encoders |= 1;
    }
    if (type == kCores || type == kSecondCores) {
        record.hasDecodeEncodeCores = true;
        pipe.encoders = 8;  // a bit of their own, for the encoder libraries of applications
        constexpr std::array kEncodersOfCores{61u, 62u, 63u};  // the host's numbers for them
        std::ranges::copy(kEncodersOfCores,
                          hostEngines_.begin() + static_cast<size_t>(EngineKind::NewEncode));
    }
}

AdapterHwRecord BuildHwRecord(const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                              EngineIdTable& engines) {
    AdapterHwRecord record;
    ReadRecordA(a, record);
    ReadRecordB(b, record);
    record.memorySize = std::max<uint64_t>(record.memorySize, adapter_a::kMemoryBytes.In(a));
    ReadFamilyFields(b, record);
    engines.TakeEngines(b, record);
    return record;
}

}  // namespace mmd
