#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "mmd/adapter_records.h"

namespace mmd {

/// Offset of a field of type `T` in a record of the host's, with functions that read and write it there:
/// `adapter_a::kFamily.Put(a, 130)`.
template <class Record, typename T>
struct RecordField {
    size_t offset = 0;

    T In(const Record& record) const { return record.template At<T>(offset); }
    void Put(Record& record, const T& value) const { record.Put(offset, value); }
};
/// The same for a field that is an array, whose elements have fields of their own.
template <class Record, typename T, size_t kCount>
struct RecordField<Record, std::array<T, kCount>> {
    size_t offset = 0;

    std::array<T, kCount> In(const Record& record) const {
        return record.template At<std::array<T, kCount>>(offset);
    }
    void Put(Record& record, const std::array<T, kCount>& value) const { record.Put(offset, value); }
    constexpr RecordField<Record, T> operator[](size_t index) const { return {offset + index * sizeof(T)}; }
};
/// Offset and size of a string in a record of the host's. A string that fills its field has no terminator.
template <class Record>
struct RecordText {
    size_t offset = 0;    ///< bytes
    size_t capacity = 0;  ///< bytes, the terminator included

    std::string_view In(const Record& record) const { return record.TextAt(offset, capacity); }
    /// Writes `text` with a terminator. Leaves the field as it is if both don't fit.
    void Put(Record& record, std::string_view text) const {
        if (text.size() >= capacity) return;
        std::memcpy(record.bytes.data() + offset, text.data(), text.size());
        record.bytes[offset + text.size()] = {};
    }
};

// The fields that the library reads of the two records in which a host describes a GPU. All other bytes may
// stay 0. Fields marked with * are necessary: without them no adapter opens, or it opens and can do nothing.
// GPUs are distinguished by a family number and a revision within the family.

/// Fields of `HostAdapterRecordA`: identifiers, memory, registry path, and what the host supports.
namespace adapter_a {
using Word = RecordField<HostAdapterRecordA, uint32_t>;

inline constexpr Word kDeviceIds{0x2C};  ///< PCI device id, in the low half
inline constexpr Word kFamily{0x30};     ///< * GPU family: 110, 120, 125, 130, 135, 141, 142, 143 or 146
/// * Revision within the family. The library opens no adapter for others than these: 110: 0 to 69; 120: 20 to
/// 59; 125: 1 to 191; 130: all; 135: 1 to 64 and 97 to 254; 141: 0 to 49; 142: 1 to 130 and 145 to 254; 143:
/// 0 to 254; 146: 1 to 254.
inline constexpr Word kRevision{0x34};
inline constexpr Word kSubsystemIds{0x38};      ///< PCI subsystem vendor id, in the low half
inline constexpr Word kAddressingEngine{0x3C};  ///< generation of memory layouts: 10, from family 141 on 13
inline constexpr Word kMemoryChannels{0x40};    ///< number of memory channels
inline constexpr Word kLinkClock{0x44};         ///< clock of the bus between GPU and CPU, in 10 kHz
inline constexpr Word kLinkWidth{0x48};         ///< lanes of that bus
inline constexpr Word kMemoryBytes{0x4C};  ///< video memory; the larger of this and record B's sum counts
inline constexpr Word kMemoryBits{0x58};   ///< width of the memory bus, in bits
/// Clock of the shader units, where the kernel-mode driver reports none.
inline constexpr RecordField<HostAdapterRecordA, uint16_t> kEngineMHz{0x5C};
inline constexpr RecordField<HostAdapterRecordA, uint16_t> kMemoryMHz{0x5E};  ///< the same for the memory
/// Clock of system memory that the GPU uses as its own, in 10 kHz.
inline constexpr Word kSharedMemoryClock{0x60};
inline constexpr Word kSidePortClock{0x64};   ///< clock of memory that such a GPU has besides, in 10 kHz
inline constexpr Word kProcessorCores{0xE0};  ///< cores of the CPU
/// * Registry key of the device, which begins with "\REGISTRY\MACHINE\". The library's settings are in its
///   subkey "DXVA".
inline constexpr RecordText<HostAdapterRecordA> kRegistryPath{0xE8, 256};
inline constexpr Word kPlatformFlags{0x1E8};           ///< only `kHasOwnProcessor` is read
inline constexpr uint32_t kHasOwnProcessor = 1 << 16;  ///< GPU and CPU are from the same manufacturer
inline constexpr Word kHostFlags{0x1F4};               ///< bits: the next two
/// The host clears the compute registers before each command stream.
inline constexpr uint32_t kClearsComputeState = 1 << 4;
/// Direct3D 11: the host has synchronisation objects (`CreateSyncObject`).
inline constexpr uint32_t kHasSyncObjects = 1 << 7;
inline constexpr Word kRenderBackends{0x254};  ///< number of units that write pixels
inline constexpr Word kSidePortSize{0x25C};    ///< size of the memory that `kSidePortClock` is about
}  // namespace adapter_a

/// Fields of `HostAdapterRecordB`: the same GPU's memory, engines, clocks, shader units and displays.
namespace adapter_b {
using Word = RecordField<HostAdapterRecordB, uint32_t>;
template <typename T, size_t kCount>
using List = RecordField<HostAdapterRecordB, std::array<T, kCount>>;

// Memory.
inline constexpr Word kMemoryFlags{0x208};  ///< bits: the next three
/// Some GPUs: decoders' input lies in video memory that the CPU can access.
inline constexpr uint32_t kVisibleBitstreams = 1 << 0;
/// Decoders' messages may lie in system memory; else in video memory that the CPU can access.
inline constexpr uint32_t kKeepsMessages = 1 << 1;
/// The library sends nothing to the kernel-mode driver.
inline constexpr uint32_t kForbidsEscapes = 1 << 2;
/// Video memory that the CPU can access.
inline constexpr RecordField<HostAdapterRecordB, uint64_t> kVisibleBytes{0xA14};
/// The rest of the video memory.
inline constexpr RecordField<HostAdapterRecordB, uint64_t> kHiddenBytes{0xA1C};
inline constexpr Word kHeapFlags{0xA4C};  ///< bits: which of the host's heaps exist besides the first two
inline constexpr uint32_t kHasThirdHeap = 1 << 2;
inline constexpr uint32_t kHasFourthHeap = 1 << 3;

// Engines, by the host's numbers, with which contexts are made. The library uses 0, 4, 8 and 19 for graphics
// and compute; 3, 28, 35 and 44 decode; 20, 29 and 38 decode JPEG; 9, 10, 22, 23, 30 to 33, 36, 37 and 45 to
// 47 encode; 41 and 48 do both.
inline constexpr List<uint8_t, 64> kEngines{0x89C};  ///< * the GPU's engines; unused entries are 0
/// * 1, 1 for each engine in `kEngines`, at the same index.
inline constexpr List<std::array<uint32_t, 2>, 64> kEngineInstances{0x318C};
inline constexpr Word kEngineFlags{0x2E00};  ///< bits: the next three
/// Direct3D 11: the host reports the end of each decode job (`IsContextHealthy`).
inline constexpr uint32_t kMarksJobs = 1 << 1;
inline constexpr uint32_t kHasJpegEngine = 1 << 6;  ///< one of the engines decodes JPEG
/// The library counts the fences of encode engines itself.
inline constexpr uint32_t kFollowsEncoders = 1 << 27;
inline constexpr Word kEncodeEngines{0x364C};  ///< number of encode engines; 1 if the host doesn't know
/// Passed on to encoding applications; 0 if the host doesn't know.
inline constexpr Word kEncodeEngineWord{0x3650};

// Clocks.
inline constexpr Word kTicksPerSecond{0xA24};  ///< frequency of the GPU's time stamps, in Hz
inline constexpr Word kHasClockTable{0x35D0};  ///< 1: `kClockTable` is valid
/// Clocks of nine power levels, the lowest first. Each level has two entries of engine and memory clock: the
/// lowest clocks, and those to request. The first two entries are also taken for the present clocks, on mains
/// and on battery. In MHz; in 10 kHz for family 141 below revision 20.
inline constexpr List<std::array<uint32_t, 2>, 18> kClockTable{0xA50};

// Shader units. From family 141 on these fields are elsewhere (names with 141), and the older offsets mean
// something else.
/// Bits of the active units: of two shader arrays of the first shader engine, then of the second engine's.
using UnitMasks = List<uint32_t, 4>;
inline constexpr UnitMasks kUnits{0xCA8};
inline constexpr UnitMasks kUnits141{0xC20};
inline constexpr Word kUnitFlags{0xD2C};  ///< bits: the next three
/// The GPU lacks a register of thread traces; all families.
inline constexpr uint32_t kHasNoTraceControl = 1 << 0;
inline constexpr uint32_t kCountsShaders = 1 << 1;  ///< `kShaderEngines` and `kShaderArrays` are valid
/// One configuration register has to be written with an index; all families.
inline constexpr uint32_t kIndexesRegisters = 1 << 3;
inline constexpr Word kShaderEngines{0xD48};           ///< number of shader engines
inline constexpr Word kShaderArrays{0xD50};            ///< shader arrays in each engine
inline constexpr Word kUnitFlags141{0xC44};            ///< bits: the next one
inline constexpr uint32_t kCountsShaders141 = 1 << 0;  ///< as `kCountsShaders`
inline constexpr Word kShaderEngines141{0xC60};
inline constexpr Word kShaderArrays141{0xC68};

// Values of registers that the host has set up. The library writes the raster state again in each command
// stream, and computes memory layouts from the tile modes.
inline constexpr Word kFirstRasterState{0xC08};
inline constexpr Word kSecondRasterState{0xD14};             ///< from family 120 on
inline constexpr List<uint32_t, 32> kTileModes{0xC10};       ///< up to family 135
inline constexpr List<uint32_t, 16> kMacroTileModes{0xCD4};  ///< families 120 to 135

// Displays.
inline constexpr Word kDisplayFormat{0x894};      ///< passed on to the encoder for displays
inline constexpr Word kHasUnderlay{0x2E04};       ///< 1: displays have a plane below the desktop
inline constexpr Word kOverlayFlags{0x3030};      ///< bits: the next two
inline constexpr uint32_t kHasOverlays = 1 << 0;  ///< displays have a plane for video above the desktop
/// Some GPUs of family 142: decoders' buffers lie in cached system memory.
inline constexpr uint32_t kStagesDecoding = 1 << 2;
inline constexpr Word kPipeCount{0x36EC};  ///< number of display pipes; with more than 4, no adapter opens
/// Eight values for each display pipe: its type, three that only encoder libraries of applications
/// understand, and four that aren't read.
inline constexpr List<std::array<uint32_t, 8>, 4> kPipes{0x366C};

// The computer and its driver.
inline constexpr Word kPciRevision{0xA40};  ///< PCI revision id of the GPU
/// Configured power limit (bits 30 and 31), and a figure for the memory's speed.
inline constexpr Word kPowerAndMemory{0x2E24};
/// Videos that the host shows at the same time; only logged if too few.
inline constexpr Word kStreamLimit{0x3028};
inline constexpr Word kStreamLimitToo{0x302C};   ///< the same, for a second query of the library's
inline constexpr Word kPlatformYear{0x30A8};     ///< year of the driver's generation, such as 2019
inline constexpr Word kPlatformRelease{0x30AC};  ///< release within that year
/// Folder of the driver's files, with its last separator.
inline constexpr RecordText<HostAdapterRecordB> kDriverFolder{0x3128, 100};
}  // namespace adapter_b

}  // namespace mmd
