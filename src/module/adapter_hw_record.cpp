#include "module/adapter_hw_record.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <span>
#include <utility>

#include "services/trace.h"

namespace mmd {
namespace {

constexpr size_t kEngineList = 0x89C;
constexpr size_t kEngineInstances = 0x318C;
constexpr size_t kPipes = 0x366C;
constexpr size_t kPipeCount = 0x36EC;

/// What a type in the host's engine list says.
struct EngineType {
    static constexpr uint8_t kNoKind = 0xFF;

    uint8_t type;
    uint8_t pipe;
    uint32_t engines;   ///< bits of DisplayPipe::Engine
    uint32_t encoders;  ///< bits for the pipe
    uint8_t kind = kNoKind;
};

constexpr EngineType kEngineTypes[] = {
    {3, 0, DisplayPipe::kDecoder, 0, 1},
    {35, 1, DisplayPipe::kDecoder, 0, 1},
    {28, 0, DisplayPipe::kDecoder, 0},
    {44, 1, DisplayPipe::kDecoder, 0},
    {20, 0, DisplayPipe::kJpegDecoder, 0, 8},
    {38, 1, DisplayPipe::kJpegDecoder, 0, 8},
    {29, 0, DisplayPipe::kJpegDecoder, 0},
    {22, 0, 0, 1, 12},
    {36, 0, 0, 1, 12},
    {23, 0, 0, 2, 13},
    {37, 1, 0, 2, 13},
    {10, 0, 0, 2, 5},
    {30, 0, DisplayPipe::kEncoder, 1},
    {31, 0, DisplayPipe::kEncoder, 2, 15},
    {32, 0, DisplayPipe::kEncoder, 4, 16},
    {45, 1, DisplayPipe::kEncoder, 1},
    {46, 1, DisplayPipe::kEncoder, 2, 22},
    {47, 1, DisplayPipe::kEncoder, 4, 23},
    {41, 0, DisplayPipe::kDecoder | DisplayPipe::kEncoder, 0, 18},
    {48, 1, DisplayPipe::kDecoder | DisplayPipe::kEncoder, 0, 18},
};

uint32_t CountUnits(std::span<const uint32_t> masks) {
    uint32_t count = 0;
    for (uint32_t mask : masks) count += static_cast<uint32_t>(std::popcount(mask));
    return count;
}

/// The fields whose places, or whose very presence, depend on the family.
void ReadFamilyFields(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    const uint32_t family = record.familyId;
    const auto word = [&b](size_t offset) { return b.At<uint32_t>(offset); };

    if (family < 110) {
        const bool hasUnits = family == 90 || family == 91 || family == 95 || family == 100 || family == 105;
        if (hasUnits) record.activeUnitCount = CountUnits(std::array{word(0xC28), word(0xC2C)});
        return;
    }

    const auto masks = b.At<std::array<uint32_t, 4>>(0xCA8);
    record.unitMasks = {{{masks[0], masks[1]}, {masks[2], masks[3]}}};
    record.hwWord28 = word(0xC08);
    record.tileModes = b.At<std::array<uint32_t, 32>>(0xC10);
    record.tileModeCount = static_cast<uint32_t>(record.tileModes.size());
    record.hwFlag356 = word(0xD2C) & 1;
    record.hwFlag430 = word(0xD2C) >> 3 & 1;
    if (family >= 120) {
        record.hwWord33 = word(0xD14);
        record.macroTileModes = b.At<std::array<uint32_t, 16>>(0xCD4);
        record.macroTileModeCount = static_cast<uint32_t>(record.macroTileModes.size());
    }

    if (family <= 140) {
        record.activeUnitCount = CountUnits(masks);
        if (family >= 120) record.secondUnitMasks = masks;
        record.hwWord35 = word(0xD28);
        record.hwFlag357 = word(0xD2C) >> 2 & 1;
        if (word(0xD2C) & 2) {
            record.shaderEngines = word(0xD48);
            record.shaderArrays = word(0xD50);
        }
    } else {
        record.secondUnitMasks = b.At<std::array<uint32_t, 4>>(0xC20);
        record.activeUnitCount = CountUnits(record.secondUnitMasks);
        record.hwWord35 = word(0xC40);
        record.hwFlag357 = word(0xC44) >> 1 & 1;
        if (word(0xC44) & 1) {
            record.shaderEngines = word(0xC60);
            record.shaderArrays = word(0xC68);
        }
        record.hwWord111 = word(0xC44) >> 6 & 7;
        record.hasSwizzleModes = true;
    }
}

void ReadRecordA(const HostAdapterRecordA& a, AdapterHwRecord& record) {
    const auto word = [&a](size_t offset) { return a.At<uint32_t>(offset); };
    record.deviceIds = word(0x2C);
    record.familyId = word(0x30);
    record.revisionId = word(0x34);
    record.subsystemIds = word(0x38);
    record.memoryWidth = word(0x58);
    record.hwWord10 = word(0x1FC);
    record.linkClock = word(0x44);
    record.linkWidth = word(0x48);
    record.sharedMemoryClock = word(0x60);
    record.memoryChannels = word(0x40);
    record.sidePortClock = word(0x64);
    record.sidePortSize = word(0x25C);
    record.addressingEngine = word(0x3C);
    record.renderBackends = word(0x254);
    record.hwWord19 = word(0x208);
    record.hwWord20 = word(0x204);
    record.processorCores = word(0xE0);
    record.hasOwnProcessor = word(0x1E8) >> 16 & 1;
    record.hwFlag144 = word(0x1F4) >> 4 & 1;
    record.hwFlag428 = word(0x1F4) >> 7 & 1;
    record.hostWordBC = word(0xBC);
    record.hostFlag1F6 = a.At<uint8_t>(0x1F6) & 1;
}

void ReadRecordB(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    const auto word = [&b](size_t offset) { return b.At<uint32_t>(offset); };
    const auto bit = [&b](size_t offset, int number) { return (b.At<uint32_t>(offset) >> number & 1) != 0; };
    record.pciRevision = word(0xA40);
    record.memorySize = b.At<uint64_t>(0xA14) + b.At<uint64_t>(0xA1C);
    record.clockFrequency = word(0xA24);
    record.powerLimit = word(0x2E24) >> 30;
    record.memoryFigure = word(0x2E24) & 0x3FFFFFFF;
    record.hasOverlays = bit(0x3030, 0);
    record.hwFlag461 = bit(0x3030, 1);
    record.hwFlag462 = bit(0x3030, 2);
    record.underlaySupported = word(0x2E04) != 0;
    record.hwWord93 = word(0x3028);
    record.hwWord94 = word(0x302C);
    record.hwFlag381 = bit(0x2E00, 1);
    record.hasJpegEngine = bit(0x2E00, 6);
    record.hwFlag433 = bit(0x2E00, 27);
    record.platformGeneration = word(0x30A8);
    record.hwWord97 = word(0x30AC);
    record.displayFormat = {word(0x894) & 0xFF, word(0x894) >> 8 & 0x1F, word(0x894) >> 13 & 7};
    record.hwFlag449 = bit(0x208, 0);
    record.hwFlag432 = bit(0x208, 1);
    record.forbidsEscapes = bit(0x208, 2);
    record.hasClockTable = word(0x35D0) != 0;
    record.hwWord114 = word(0x364C);
    record.hwWord115 = word(0x3650);
    record.hwFlag468 = bit(0xA4C, 2);
    record.hwFlag469 = bit(0xA4C, 3);
    record.hostFlag3654 = bit(0x3654, 0);
    record.pipeCount = word(kPipeCount);
}

}  // namespace

std::array<uint8_t, 64> ListedEngines(const HostAdapterRecordB& b) {
    return b.At<std::array<uint8_t, 64>>(kEngineList);
}

void EngineIdTable::TakeEngines(const HostAdapterRecordB& b, AdapterHwRecord& record) {
    const auto list = ListedEngines(b);
    const std::scoped_lock lock(lock_);
    if (std::exchange(list_, list) != list) hostEngines_ = kUsual;

    for (size_t kind = 0; kind < kEngineKindCount; ++kind) {
        if (hostEngines_[kind] >= kNoEngine) TracePoint(TraceCategory::Arguments);
        const auto place = std::ranges::find(list, hostEngines_[kind]);
        if (place == list.end()) continue;
        const size_t instance = kEngineInstances + 8 * static_cast<size_t>(place - list.begin());
        record.enginePresent[kind] = b.At<uint32_t>(instance) != 0 && b.At<uint32_t>(instance + 4) != 0;
    }

    std::array<DisplayPipe, kDisplayPipeCount> pipes;
    for (DisplayPipe& pipe : pipes) {
        pipe.missing = DisplayPipe::kDecoder | DisplayPipe::kEncoder | DisplayPipe::kJpegDecoder;
    }
    int decodeEngines = 0;
    for (const uint8_t type : list) {
        const auto* row = std::ranges::find(kEngineTypes, type, &EngineType::type);
        if (row == std::end(kEngineTypes)) continue;
        DisplayPipe& pipe = pipes[row->pipe];
        pipe.missing &= ~row->engines;
        pipe.encoders |= row->encoders;
        if (row->kind != EngineType::kNoKind) hostEngines_[row->kind] = type;
        switch (type) {
            case 3:
            case 35:
                record.decodeInstance = row->pipe;
                ++decodeEngines;
                break;
            case 36:
                // The second encoder also takes the place that the first one held for both.
                if (hostEngines_[13] == 22) {
                    hostEngines_[13] = type;
                    pipes[1].encoders |= 1;
                }
                break;
            case 41:
            case 48:
                record.hasSharedCores = true;
                pipe.encoders = 8;
                hostEngines_[14] = 61;
                hostEngines_[15] = 62;
                hostEngines_[16] = 63;
                break;
            default:
                break;
        }
    }

    record.hostEngines = hostEngines_;

    if (decodeEngines == 1) TracePoint(TraceCategory::Arguments);

    if (record.pipeCount > kDisplayPipeCount) return;
    for (size_t i = 0; i < record.pipeCount; ++i) {
        const auto words = b.At<std::array<uint32_t, 4>>(kPipes + 32 * i);
        pipes[i].type = words[0];
        pipes[i].words = {words[1], words[2], words[3]};
        record.pipes[i] = pipes[i];
    }
}

AdapterHwRecord BuildHwRecord(const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                              EngineIdTable& engines) {
    AdapterHwRecord record;
    ReadRecordA(a, record);
    ReadRecordB(b, record);
    record.memorySize = std::max<uint64_t>(record.memorySize, a.At<uint32_t>(0x4C));
    ReadFamilyFields(b, record);
    engines.TakeEngines(b, record);
    return record;
}

}  // namespace mmd
