#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "gpu/command_writer.h"
#include "mmd/host_handle.h"

namespace mmd {

class HwSurface;
class VideoSurface;
struct PacketRules;
struct StateWrite;

/// How a packet compares a value with its reference.
enum class Comparison : uint32_t { Equal = 3, NotEqual = 4 };

enum class MemorySpace : uint32_t { Register = 0, Memory = 1 };

/// What the GPU writes to memory once all earlier work is done.
enum class EndOfPipeData : uint32_t { None = 0, Word = 1, DoubleWord = 2, Clock = 3 };

/// A write, and perhaps an interrupt, after all earlier work.
struct EndOfPipeWrite {
    uint32_t event = 0;  ///< event number, such as `kTimestampEvent`
    EndOfPipeData select = EndOfPipeData::None;
    uint32_t interruptSelect = 0;  ///< 0: no interrupt
    uint64_t data = 0;             ///< if `select` is `Word` or `DoubleWord`
    HostHandle allocation = 0;
    uint64_t address = 0;  ///< where to write
};

/// Writes `data` to `writeAddress` if the value at `pollAddress`, under `mask`, passes the comparison
/// `function` with `reference`.
struct ConditionalWrite {
    HostHandle allocation = 0;  ///< the memory of both addresses
    uint64_t pollAddress = 0;   ///< a register's number if `pollSpace` says so
    uint64_t writeAddress = 0;  ///< a register's number if `writeSpace` says so
    uint32_t mask = 0xFFFFFFFF;
    uint32_t data = 0;
    Comparison function = Comparison::NotEqual;
    MemorySpace writeSpace = MemorySpace::Memory;
    MemorySpace pollSpace = MemorySpace::Memory;
    uint32_t reference = 0;
};

/// Where and how `WriteWriteData` writes.
struct WriteDataOptions {
    static constexpr uint32_t kMemory = 1;

    uint32_t destinationSelect = kMemory;  ///< the GPU's code for where the data go
    bool oneAddress = false;               ///< all dwords go to the same address
    uint32_t engine = 0;                   ///< the GPU's code for the part of it that writes
    bool confirm = true;                   ///< later commands wait until the data have arrived
};

/// A copy or fill by the command processor. An address is in memory, or the number of a register, which then
/// is used for all dwords.
struct DmaCopy {
    static constexpr uint32_t kAddress = 0;  ///< the GPU's code for the memory or register at an address
    static constexpr uint32_t kData = 2;     ///< its code for the value `data`, as a source
    static constexpr uint32_t kMaxBytes = 0x1FFFFF;  ///< in one packet; `WriteCpDma` splits longer copies

    HostHandle destination = 0;
    uint64_t destinationAddress = 0;
    MemorySpace destinationSpace = MemorySpace::Memory;
    uint32_t sourceSelect = kAddress;  ///< `kAddress` copies, `kData` fills
    uint32_t destinationSelect = kAddress;
    uint32_t data = 0;  ///< fills the destination if `sourceSelect` is `kData`
    HostHandle source = 0;
    uint64_t sourceAddress = 0;
    MemorySpace sourceSpace = MemorySpace::Memory;
    uint32_t bytes = 0;
    bool synchronize = true;  ///< later commands wait until it's done
    uint8_t engine = 0;       ///< the GPU's code for the part of it that copies
};

/// The source or the destination of a copied dword.
struct CopyEnd {
    /// The GPU's codes. A register has one code as a source, and another one as a destination.
    enum Kind : uint32_t { kSourceRegister = 0, kMemory = 1, kDestinationRegister = 4, kImmediate = 5 };

    static constexpr CopyEnd FromRegister(uint32_t number) { return {kSourceRegister, number}; }
    static constexpr CopyEnd Immediate(uint32_t value) { return {kImmediate, value}; }
    static constexpr CopyEnd ToRegister(uint32_t number) { return {kDestinationRegister, number}; }
    static constexpr CopyEnd Memory(const HwSurface& surface, uint32_t offset) {
        return {kMemory, offset, &surface};
    }

    uint32_t kind = kSourceRegister;     ///< one of `Kind`
    uint32_t value = 0;                  ///< the dword itself, a register's number, or an offset in `surface`
    const HwSurface* surface = nullptr;  ///< null unless it's in memory
};

/// Writes the commands of the GPU's command processor, and the register writes of its video engines. Packets
/// differ between GPUs, but callers don't have to care. A packet that doesn't fit into the stream is left out
/// as a whole.
class PacketWriter final : public CommandWriter {
public:
    PacketWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context);

    // Set registers of the GPU by their numbers. There are four kinds, which have separate packets and ranges
    // of numbers: context registers (state of draws), config, shader (`Sh`) and user config registers. The
    // `Range` functions write successive registers, from `first` on.
    void SetContextReg(uint32_t first, uint32_t value) { SetContextRegRange(first, {&value, 1}); }
    void SetContextRegRange(uint32_t first, std::span<const uint32_t> values);
    void SetConfigReg(uint32_t first, uint32_t value) { SetConfigRegRange(first, {&value, 1}); }
    void SetConfigRegRange(uint32_t first, std::span<const uint32_t> values);
    void SetShReg(uint32_t first, uint32_t value) { SetShRegRange(first, {&value, 1}); }
    void SetShRegRange(uint32_t first, std::span<const uint32_t> values);
    /// Sets two registers to the address `offset` bytes into the stream's memory. Callers pass 0 for `index`.
    void SetShRegOffset(uint32_t first, uint32_t offset, uint32_t index);
    /// Family 110 has no such registers; there, this is only logged.
    void SetUconfigReg(uint32_t first, uint32_t value) { SetUconfigRegRange(first, {&value, 1}); }
    void SetUconfigRegRange(uint32_t first, std::span<const uint32_t> values);

    // Draws and dispatches.
    /// Says what the next draws make of their vertices: triangles, rectangles or others, by the GPU's code.
    void SetPrimitiveType(uint32_t type);
    /// From now on, the sequence's draws only change these colour components: four bits for each target.
    void LimitTargets(uint32_t mask);
    /// Declares indices to have 32 bits.
    void WriteIndexType();
    void WriteNumInstances(uint32_t count);
    /// Draws `count` vertices, numbered from 0.
    void WriteDrawIndexAuto(uint32_t count);
    /// Draws triangles, each of three successive vertices.
    void DrawTriangles(std::span<const uint32_t> firstVertices);
    void SetComputeThreadCounts(uint16_t x, uint16_t y, uint16_t z);
    /// Sets how much scratch memory compute programs get: for so many waves (groups of threads) at a time,
    /// and for each of them so many dwords, in steps of 256.
    void SetComputeScratchSize(uint32_t waves, uint32_t dwordsPerWave);
    /// Runs a compute program in x * y * z groups of threads.
    void WriteDispatchDirect(uint32_t x, uint32_t y, uint32_t z);

    // Order and caches.
    /// Signals an event to the GPU's units, by its number.
    void WriteEventWrite(uint32_t event);
    void WriteEventWriteEop(const EndOfPipeWrite& write);
    /// Has the GPU write its clock to the 64-bit entry `index` of the surface, once all earlier work is done.
    void WriteTimestamp(VideoSurface& surface, uint32_t index);
    /// Waits until all earlier work is done, and flushes the caches.
    void WriteIdleSync();
    /// Makes caches coherent for a range of memory, in units of 256 bytes. `control` says which caches.
    void WriteSurfaceSync(uint32_t size, uint32_t base, uint32_t control);
    void WriteFullCacheSync();
    /// Keeps the command processor from reading ahead until all earlier commands have run.
    void WritePfpSyncMe();
    /// Waits until the value at `offset` of the surface, or that of the register with the number `offset`,
    /// passes the comparison with `reference` under `mask`.
    void WriteWaitRegMem(MemorySpace space, Comparison function, const HwSurface* surface, uint32_t offset,
                         uint32_t reference, uint32_t mask);
    /// Skips the next `dwords` if the value at the address is 0.
    void WriteCondExec(HostHandle allocation, uint64_t address, uint32_t dwords);

    // Data.
    /// Writes a packet that does nothing. It can carry a reference to an allocation.
    void WriteNop();
    /// Writes data that the GPU skips: zeros, and then `data`. Later commands can address them.
    void WriteNopData(uint32_t zeros, std::span<const uint32_t> data);
    /// Writes `data` to memory.
    void WriteWriteData(HostHandle allocation, uint64_t address, std::span<const uint32_t> data,
                        const WriteDataOptions& options = {});
    void WriteCondWrite(const ConditionalWrite& write);
    void WriteCpDma(const DmaCopy& copy);
    void WriteCopyData(const CopyEnd& source, const CopyEnd& destination, bool twoDwords = false,
                       bool confirm = true);

    // Decode and newer JPEG engines. They take no packets, but pairs of a register's number and value.
    void WriteRegisterPair(uint16_t number, uint32_t value);
    /// Writes `values` to successive registers.
    void WriteRegisterRun(uint16_t first, std::span<const uint32_t> values);
    /// For engines whose writes have a condition and a type (0 writes, 3 waits). Does nothing on families up
    /// to 135.
    void WriteRawRegister(uint32_t number, uint32_t condition, uint32_t type, uint32_t value);
    /// Number of the first register of the device's decode engine, from family 141 on.
    uint32_t EngineBase() const;

    // A command of the decode engine takes three writes: both halves of an address, then what lies there.
    void WriteEngineData0(uint32_t addressLow);
    void WriteEngineData1(uint32_t addressHigh);
    void WriteEngineCommand(uint32_t command);
    /// Starts the engine with what the commands before told it.
    void WriteEngineControl();
    /// Pads the stream with a write that does nothing, on GPUs that have a register for that.
    void WriteEngineClear();

    // Write packets for the registers of engines other than graphics, such as the JPEG engine. Families up to
    // 125 don't have such packets, and these functions do nothing there.
    void WriteComputeRegister(uint32_t number, uint32_t value);
    void CopyImmediateToRegister(uint32_t number, uint32_t value);
    void WaitRegisterEqual(uint32_t number, uint32_t reference, uint32_t mask);
    /// Writes `data` if the register differs from `reference` under `mask`.
    void WriteCondWriteRegister(uint32_t pollRegister, uint32_t pollHigh, uint32_t reference, uint32_t mask,
                                MemorySpace writeSpace, uint64_t writeAddress, uint32_t data);

private:
    /// The packets that set a stream's initial state, and the target mask that they contain.
    struct StartState {
        std::vector<uint32_t> packets{};
        uint32_t targetMask = 0;
    };

    void WritePreamble() override;
    void WriteInitialState();
    void WriteState(std::span<const StateWrite> state);
    uint32_t StateValue(const StateWrite& write) const;
    /// All colour components, or none while a developer measures the time without them.
    uint32_t TargetMask() const;
    void WriteDmaPacket(const DmaCopy& copy);
    void WriteEngineRegister(uint16_t number, uint32_t value);

    const PacketRules& rules_;
    /// [0] of streams that draw, [1] of those that only compute; empty until first needed.
    std::array<StartState, 2> startStates_;
};

}  // namespace mmd
