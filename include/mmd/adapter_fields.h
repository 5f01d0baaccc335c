#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "mmd/adapter_records.h"

namespace mmd {

/// Where a record of the host holds a value.
template <class Record, typename T>
struct RecordField {
    size_t offset = 0;

    T In(const Record& record) const { return record.template At<T>(offset); }
    void Put(Record& record, const T& value) const { record.Put(offset, value); }
};
template <class Record, typename T, size_t kCount>
struct RecordField<Record, std::array<T, kCount>> {
    size_t offset = 0;

    std::array<T, kCount> In(const Record& record) const {
        return record.template At<std::array<T, kCount>>(offset);
    }
    void Put(Record& record, const std::array<T, kCount>& value) const { record.Put(offset, value); }
    constexpr RecordField<Record, T> operator[](size_t index) const { return {offset + index * sizeof(T)}; }
};
/// Where it holds a text. A full field has no terminator.
template <class Record>
struct RecordText {
    size_t offset = 0;
    size_t capacity = 0;

    std::string_view In(const Record& record) const { return record.TextAt(offset, capacity); }
    /// A text that is too long leaves the field as it is.
    void Put(Record& record, std::string_view text) const {
        if (text.size() >= capacity) return;
        std::memcpy(record.bytes.data() + offset, text.data(), text.size());
        record.bytes[offset + text.size()] = {};
    }
};

// What the library reads of the two records in which a host describes a GPU: `adapter_a::kFamily.Put(a,
// 130)`. All else may stay 0. Without the fields marked with * it opens no adapter, or one that can do
// nothing.

/// Identifiers, registry path, memory.
namespace adapter_a {
using Word = RecordField<HostAdapterRecordA, uint32_t>;

inline constexpr Word kDeviceIds{0x2C};         ///< PCI device id in the low half
inline constexpr Word kFamily{0x30};            ///< * 110, 120, 125, 130, 135, 141, 142, 143 or 146
inline constexpr Word kRevision{0x34};          ///< * each family has 1, but 120, which begins with 20
inline constexpr Word kSubsystemIds{0x38};      ///< vendor in the low half
inline constexpr Word kAddressingEngine{0x3C};  ///< 10, from family 141 on 13
inline constexpr Word kMemoryChannels{0x40};
inline constexpr Word kLinkClock{0x44};  ///< of the link to the processor, in 10 kHz
inline constexpr Word kLinkWidth{0x48};
inline constexpr Word kMemoryBytes{0x4C};  ///< counts where record B tells of less
inline constexpr Word kMemoryBits{0x58};   ///< width of the memory's bus
inline constexpr RecordField<HostAdapterRecordA, uint16_t> kEngineMHz{0x5C};
inline constexpr RecordField<HostAdapterRecordA, uint16_t> kMemoryMHz{0x5E};
inline constexpr Word kSharedMemoryClock{0x60};  ///< in 10 kHz, where the GPU shares the processor's memory
inline constexpr Word kSidePortClock{0x64};      ///< of memory beside the shared one
inline constexpr Word kProcessorCores{0xE0};
/// * The device's registry key, which begins with "\REGISTRY\MACHINE\". The settings are in its "DXVA".
inline constexpr RecordText<HostAdapterRecordA> kRegistryPath{0xE8, 256};
inline constexpr Word kPlatformFlags{0x1E8};
inline constexpr uint32_t kHasOwnProcessor = 1 << 16;  ///< GPU and processor are of one maker
inline constexpr Word kHostFlags{0x1F4};
inline constexpr uint32_t kClearsComputeState = 1 << 4;  ///< compute streams begin with cleared registers
inline constexpr uint32_t kHasSyncObjects = 1 << 7;
inline constexpr Word kRenderBackends{0x254};
inline constexpr Word kSidePortSize{0x25C};
}  // namespace adapter_a

/// The same GPU's units, engines, display pipes and clocks.
namespace adapter_b {
using Word = RecordField<HostAdapterRecordB, uint32_t>;
template <typename T, size_t kCount>
using List = RecordField<HostAdapterRecordB, std::array<T, kCount>>;

// Memory.
inline constexpr Word kMemoryFlags{0x208};
inline constexpr uint32_t kVisibleBitstreams = 1 << 0;  ///< bitstreams go where the processor sees them
inline constexpr uint32_t kKeepsMessages = 1 << 1;      ///< decoders' messages stay in the usual heap
inline constexpr uint32_t kForbidsEscapes = 1 << 2;     ///< nothing may go to the kernel-mode driver
inline constexpr RecordField<HostAdapterRecordB, uint64_t> kVisibleBytes{
    0xA14};  ///< that the processor can map
inline constexpr RecordField<HostAdapterRecordB, uint64_t> kHiddenBytes{0xA1C};
inline constexpr Word kHeapFlags{0xA4C};
inline constexpr uint32_t kHasThirdHeap = 1 << 2;
inline constexpr uint32_t kHasFourthHeap = 1 << 3;

// Engines, by the host's numbers. The library knows 0, 4, 8 and 19 for graphics and computing; 3, 28, 35 and
// 44 for decoding; 20, 29 and 38 for JPEG; 9, 10, 22, 23, 30 to 33, 36, 37 and 45 to 47 for encoding; 41 and
// 48 for both. Contexts are made for these numbers.
inline constexpr List<uint8_t, 64> kEngines{0x89C};                           ///< * 0 where a place is free
inline constexpr List<std::array<uint32_t, 2>, 64> kEngineInstances{0x318C};  ///< * 1, 1 for each of them
inline constexpr Word kEngineFlags{0x2E00};
inline constexpr uint32_t kMarksJobs = 1 << 1;  ///< Direct3D 11: the host marks the end of each job
inline constexpr uint32_t kHasJpegEngine = 1 << 6;
inline constexpr uint32_t kFollowsEncoders = 1 << 27;  ///< encoders' jobs have fences of their own
inline constexpr Word kEncodeEngines{0x364C};          ///< 1 where nothing is known
inline constexpr Word kEncodeEngineWord{0x3650};       ///< 0 there

// Clocks.
inline constexpr Word kTicksPerSecond{0xA24};  ///< of the GPU's clock
inline constexpr Word kHasClockTable{0x35D0};
/// Engine and memory clock of nine rising levels, each on mains and on battery. In MHz; in 10 kHz where
/// the family is 141 and the revision below 20.
inline constexpr List<std::array<uint32_t, 2>, 18> kClockTable{0xA50};

// Units. From family 141 on they have other places, and the old ones other meanings.
using UnitMasks = List<uint32_t, 4>;  ///< for two arrays of two shader engines: a bit for each unit
inline constexpr UnitMasks kUnits{0xCA8};
inline constexpr UnitMasks kUnits141{0xC20};
inline constexpr Word kUnitFlags{0xD2C};
inline constexpr uint32_t kHasNoTraceControl = 1 << 0;  ///< and on all families
inline constexpr uint32_t kCountsShaders = 1 << 1;      ///< the next two words are right
inline constexpr uint32_t kIndexesRegisters = 1 << 3;   ///< on all families
inline constexpr Word kShaderEngines{0xD48};
inline constexpr Word kShaderArrays{0xD50};  ///< of each engine
inline constexpr Word kUnitFlags141{0xC44};
inline constexpr uint32_t kCountsShaders141 = 1 << 0;
inline constexpr Word kShaderEngines141{0xC60};
inline constexpr Word kShaderArrays141{0xC68};

// Registers that the host has set up.
inline constexpr Word kFirstRasterState{0xC08};
inline constexpr Word kSecondRasterState{0xD14};             ///< from family 120 on
inline constexpr List<uint32_t, 32> kTileModes{0xC10};       ///< to family 135
inline constexpr List<uint32_t, 16> kMacroTileModes{0xCD4};  ///< families 120 to 135

// Displays.
inline constexpr Word kDisplayFormat{0x894};
inline constexpr Word kHasUnderlay{0x2E04};
inline constexpr Word kOverlayFlags{0x3030};
inline constexpr uint32_t kHasOverlays = 1 << 0;
inline constexpr uint32_t kStagesDecoding = 1 << 2;  ///< decoders' memory is for the host to move
inline constexpr Word kPipeCount{0x36EC};            ///< 4 at most; more, and no adapter is opened
/// Eight words for each pipe. The first tells its type, the next three are for encoder libraries.
inline constexpr List<std::array<uint32_t, 8>, 4> kPipes{0x366C};

// The computer.
inline constexpr Word kPciRevision{0xA40};
inline constexpr Word kPowerAndMemory{0x2E24};  ///< power limit in the highest two bits, memory figure below
inline constexpr Word kStreamLimit{0x3028};     ///< how many videos the host shows at once
inline constexpr Word kStreamLimitToo{0x302C};
inline constexpr Word kPlatformYear{0x30A8};     ///< of the driver's generation, such as 2019
inline constexpr Word kPlatformRelease{0x30AC};  ///< within the year
inline constexpr RecordText<HostAdapterRecordB> kDriverFolder{0x3128, 100};  ///< with its last separator
}  // namespace adapter_b

}  // namespace mmd
