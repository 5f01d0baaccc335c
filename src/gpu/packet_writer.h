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

/// What a packet compares a word with its reference by.
enum class Comparison : uint32_t { Equal = 3, NotEqual = 4 };

enum class MemorySpace : uint32_t { Register = 0, Memory = 1 };

/// What the GPU writes once all work before is done.
enum class EndOfPipeData : uint32_t { None = 0, Word = 1, DoubleWord = 2, Clock = 3 };

struct EndOfPipeWrite {
    uint32_t event = 0;
    EndOfPipeData select = EndOfPipeData::None;
    uint32_t interruptSelect = 0;
    uint64_t data = 0;
    HostHandle allocation = 0;
    uint64_t address = 0;
};

/// Writes `data` when the polled word, under `mask`, compares with `reference` as asked.
struct ConditionalWrite {
    HostHandle allocation = 0;
    uint64_t pollAddress = 0;
    uint64_t writeAddress = 0;
    uint32_t mask = 0xFFFFFFFF;
    uint32_t data = 0;
    Comparison function = Comparison::NotEqual;
    MemorySpace writeSpace = MemorySpace::Memory;
    MemorySpace pollSpace = MemorySpace::Memory;
    uint32_t reference = 0;
};

struct WriteDataOptions {
    static constexpr uint32_t kMemory = 1;

    uint32_t destinationSelect = kMemory;
    bool oneAddress = false;  ///< all words go to the same address
    uint32_t engine = 0;
    bool confirm = true;  ///< what follows waits until the words have arrived
};

/// A copy or fill by the command processor. An address is that of memory, or a register's
/// number, which then stays the same for all words.
struct DmaCopy {
    static constexpr uint32_t kAddress = 0;
    static constexpr uint32_t kData = 2;
    static constexpr uint32_t kMaxBytes = 0x1FFFFF;

    HostHandle destination = 0;
    uint64_t destinationAddress = 0;
    MemorySpace destinationSpace = MemorySpace::Memory;
    uint32_t sourceSelect = kAddress;
    uint32_t destinationSelect = kAddress;
    uint32_t data = 0;  ///< fills the destination when the source is kData
    HostHandle source = 0;
    uint64_t sourceAddress = 0;
    MemorySpace sourceSpace = MemorySpace::Memory;
    uint32_t bytes = 0;
    bool synchronize = true;
    uint8_t engine = 0;
};

/// Where a copied word comes from or goes to.
struct CopyEnd {
    static constexpr CopyEnd FromRegister(uint32_t number) { return {0, number}; }
    static constexpr CopyEnd Immediate(uint32_t value) { return {5, value}; }
    static constexpr CopyEnd ToRegister(uint32_t number) { return {4, number}; }
    static constexpr CopyEnd Memory(const HwSurface& surface, uint32_t offset) {
        return {1, offset, &surface};
    }

    uint32_t select = 0;
    uint32_t value = 0;
    const HwSurface* surface = nullptr;
};

/// Writes the commands of a GPU's command processor and the register writes of its video engines. What a
/// packet looks like differs between GPUs; callers needn't know. A packet that doesn't fit is left out as a
/// whole.
class PacketWriter final : public CommandWriter {
public:
    PacketWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context);

    // Registers by number. Each kind lies in a space of its own. A range goes into neighbouring registers.
    void SetContextReg(uint32_t first, uint32_t value) { SetContextRegRange(first, {&value, 1}); }
    void SetContextRegRange(uint32_t first, std::span<const uint32_t> values);
    void SetConfigReg(uint32_t first, uint32_t value) { SetConfigRegRange(first, {&value, 1}); }
    void SetConfigRegRange(uint32_t first, std::span<const uint32_t> values);
    void SetShReg(uint32_t first, uint32_t value) { SetShRegRange(first, {&value, 1}); }
    void SetShRegRange(uint32_t first, std::span<const uint32_t> values);
    /// Two registers get the GPU address of the stream's allocation plus `offset`.
    void SetShRegOffset(uint32_t first, uint32_t offset, uint32_t index);
    /// Not on family 110.
    void SetUconfigReg(uint32_t first, uint32_t value) { SetUconfigRegRange(first, {&value, 1}); }
    void SetUconfigRegRange(uint32_t first, std::span<const uint32_t> values);

    // Draws and dispatches.
    void SetPrimitiveType(uint32_t type);
    /// What the sequence draws from now on changes only these components: four bits for each target.
    void LimitTargets(uint32_t mask);
    void WriteIndexType();
    void WriteNumInstances(uint32_t count);
    void WriteDrawIndexAuto(uint32_t count);
    /// Draws the vertices v, v + 1 and v + 2 for each number v.
    void DrawTriangles(std::span<const uint32_t> firstVertices);
    void SetComputeThreadCounts(uint16_t x, uint16_t y, uint16_t z);
    void SetComputeScratchSize(uint32_t count, uint32_t bytes);
    void WriteDispatchDirect(uint32_t x, uint32_t y, uint32_t z);

    // Order and caches.
    void WriteEventWrite(uint32_t event);
    void WriteEventWriteEop(const EndOfPipeWrite& write);
    /// The GPU's clock goes into the 64-bit slot `index` of the surface once all work before is done.
    void WriteTimestamp(VideoSurface& surface, uint32_t index);
    void WriteIdleSync();
    /// Size and base count units of 256 bytes.
    void WriteSurfaceSync(uint32_t size, uint32_t base, uint32_t control);
    void WriteFullCacheSync();
    void WritePfpSyncMe();
    /// Waits for memory at `offset` of the surface, or for the register `offset`.
    void WriteWaitRegMem(MemorySpace space, Comparison function, const HwSurface* surface, uint32_t offset,
                         uint32_t reference, uint32_t mask);
    /// The next `dwords` run only when the word at the address is not 0.
    void WriteCondExec(HostHandle allocation, uint64_t address, uint32_t dwords);

    // Data.
    void WriteNop();
    /// Data that the GPU steps over, to be read by their address: first the zeros, then the dwords.
    void WriteNopData(uint32_t zeros, std::span<const uint32_t> data);
    void WriteWriteData(HostHandle allocation, uint64_t address, std::span<const uint32_t> data,
                        const WriteDataOptions& options = {});
    void WriteCondWrite(const ConditionalWrite& write);
    void WriteCpDma(const DmaCopy& copy);
    void WriteCopyData(const CopyEnd& source, const CopyEnd& destination, bool twoWords = false,
                       bool confirm = true);

    // Video engines. Their streams hold register writes instead of packets.
    void WriteRegisterPair(uint16_t number, uint32_t value);
    void WriteRegisterRun(uint16_t first, std::span<const uint32_t> values);
    /// For an engine whose writes carry a condition and a type. Not on families up to 135.
    void WriteRawRegister(uint32_t number, uint32_t condition, uint32_t type, uint32_t value);
    /// The first register of the decode engine that the device uses, from family 141 on.
    uint32_t EngineBase() const;

    // A command of the decode engine, with the address that it is about.
    void WriteEngineData0(uint32_t addressLow);
    void WriteEngineData1(uint32_t addressHigh);
    void WriteEngineCommand(uint32_t command);
    /// Starts the engine on what the commands before told.
    void WriteEngineControl();
    /// Fills the stream; nothing on GPUs that need no filling.
    void WriteEngineClear();

    // Register work of engines that take packets; nothing on families up to 125.
    void WriteComputeRegister(uint32_t number, uint32_t value);
    void CopyImmediateToRegister(uint32_t number, uint32_t value);
    void WaitRegisterEqual(uint32_t number, uint32_t reference, uint32_t mask);
    /// Writes `data` when the register, under `mask`, differs from the reference.
    void WriteCondWriteRegister(uint32_t pollRegister, uint32_t pollHigh, uint32_t reference, uint32_t mask,
                                MemorySpace writeSpace, uint64_t writeAddress, uint32_t data);

private:
    /// The packets that set the first values of registers.
    struct StartState {
        std::vector<uint32_t> packets{};
        uint32_t targetMask = 0;
    };

    void WritePreamble() override;
    void WriteInitialState();
    void WriteState(std::span<const StateWrite> state);
    uint32_t StateValue(const StateWrite& write) const;
    uint32_t TargetMask() const;
    void WriteDmaPacket(const DmaCopy& copy);
    void WriteEngineRegister(uint16_t number, uint32_t value);

    const PacketRules& rules_;
    std::array<StartState, 2> startStates_;  ///< of sequences that draw, and of those that compute
};

}  // namespace mmd
