// Writes the packets of all GPU variants. `PacketRules` says which forms a variant has. In a packet, dword 0
// is the header; the array of each function has the dwords from 1 on. `{allocation, field, 3, 4}` after it
// says that dwords 3 and 4 have the two halves of an address, which the host may have to change.

#include "gpu/packet_writer.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <initializer_list>
#include <utility>

#include "gpu/binding_table.h"
#include "gpu/border_color_table.h"
#include "gpu/hw_surface.h"
#include "gpu/packet_names.h"
#include "gpu/packet_rules.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kPollInterval = 10;       // in the GPU's own units
constexpr uint32_t kAllMemory = 0xFFFFFFFF;  // for a cache flush without a range
// Bits of a register's number in packets for other engines: `EngineRegisterForm::NumberOnly`, `InAddress`.
constexpr uint32_t kNumberBits = 0x3FFFF, kOldNumberBits = 0xFFFF;

uint32_t Low(uint64_t address) { return static_cast<uint32_t>(address); }
uint32_t High(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
/// For packets that have other fields in the upper half of the dword.
uint32_t High16(uint64_t address) { return High(address) & 0xFFFF; }

/// Logs the caller's place unless the condition holds.
void TraceUnless(bool condition, const std::source_location& place = std::source_location::current()) {
    if (!condition) TraceFailure(TraceCategory::Commands, place);
}

bool IsAligned(uint64_t address) { return address % sizeof(uint32_t) == 0; }

/// An address in a packet, about which the host is told (`Relocation`). `low` and `high` are the indices of
/// the dwords with its two halves. As dword 0 is the header, a `low` of 0 stands for no address.
struct PacketAddress {
    HostHandle allocation = 0;
    AddressField field{};  ///< the host's codes for the field
    uint32_t low = 0;
    uint32_t high = 0;
    uint32_t lastValue = 0;  ///< the host expects 1 for the destination of `WriteCopyData`, else 0
};

/// Whether there can be a packet of this length. Longer ones aren't written at all, not even in parts.
bool IsPacket(size_t dwords) {
    TraceUnless(dwords <= kMaxPacketDwords);
    return dwords <= kMaxPacketDwords;
}

/// Writes a packet's header and returns the place after it, or null if the packet can't be written.
inline uint32_t* BeginPacket(CommandWriter& writer, Opcode opcode, size_t length, bool compute = false) {
    uint32_t* const place = IsPacket(length) ? writer.Reserve(length) : nullptr;
    if (!place) return nullptr;
    *place = PacketHeader(opcode, length, compute);
    return place + 1;
}

/// Writes a whole packet: its header and `words`.
template <size_t kWords>
void WritePacket(CommandWriter& writer, Opcode opcode, const uint32_t (&words)[kWords],
                 bool compute = false) {
    uint32_t* const place = BeginPacket(writer, opcode, 1 + kWords, compute);
    if (place) std::ranges::copy(words, place);
}

/// Writes a whole packet with addresses, about which it tells the host, and with `data` after `words`.
template <size_t kWords>
void WritePacket(CommandWriter& writer, Opcode opcode, const uint32_t (&words)[kWords],
                 std::initializer_list<PacketAddress> addresses, std::span<const uint32_t> data = {}) {
    const size_t length = 1 + kWords + data.size();
    if (!IsPacket(length) || !writer.EnsureRoom(length)) return;
    for (const PacketAddress& address : addresses) {
        if (address.low == 0) continue;
        writer.Context().AddAllocation({.allocation = address.allocation,
                                        .lowValue = words[address.low - 1],
                                        .lowKind = address.field.low,
                                        .lowDword = address.low,
                                        .highValue = words[address.high - 1],
                                        .highKind = address.field.high,
                                        .highDword = address.high,
                                        .lastValue = address.lastValue});
    }
    uint32_t* const place = BeginPacket(writer, opcode, length);
    if (place) std::ranges::copy(data, std::ranges::copy(words, place).out);
}

/// Writes a packet that sets successive registers. Some registers need an `index` besides their number; what
/// it selects isn't known. A wrong number is logged, but written.
void WriteRegisters(CommandWriter& writer, const RegisterSpace& space, uint32_t first,
                    std::span<const uint32_t> values, uint32_t index = 0) {
    TraceUnless(space.Holds(first) && !values.empty());
    if (values.empty()) return;
    const bool compute = space.opcode == Opcode::SetShReg && writer.IsComputeStream();
    uint32_t* place = BeginPacket(writer, space.opcode, 2 + values.size(), compute);
    if (!place) return;
    *place++ = ((first - space.first) & 0xFFFF) | index << 28;
    *place = values[0];  // mostly the only one, so it's written without a loop
    if (values.size() > 1) std::ranges::copy(values.subspan(1), place + 1);
}

/// Returns the index that the packet of an event has besides the event's number. The GPU expects these.
uint32_t EventIndex(uint32_t event) {
    constexpr std::array<uint8_t, 64> kIndices = {
        7, 3, 3, 3, 5, 0, 0, 4, 0, 7, 0, 0, 0, 0, 7, 4,  // events 0 to 15
        4, 0, 0, 7, 5, 1, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0,  // events 16 to 31
        3, 0, 0, 0, 0, 7, 0, 0, 5, 0, 0, 5, 0, 5, 0, 6,  // events 32 to 47
        6, 0, 0, 0, 0, 0, 0, 0, 7, 7, 7, 7, 7, 7, 7, 7,  // events 48 to 63
    };
    return kIndices[event & 63];
}

constexpr uint32_t kCacheFlushEvent = 7;

}  // namespace

PacketWriter::PacketWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context)
    : CommandWriter(device, std::move(context)), rules_(PacketRules::Of(VariantOf(device))) {
    if (Kind() == EngineKind::Graphics) bindings_ = std::make_unique<BindingTable>(*this);
}

// Registers.

/// Sets successive context registers. From family 120 on, three of them need an index; the host says whether
/// the first raster state is one of these.
void PacketWriter::SetContextRegRange(uint32_t first, std::span<const uint32_t> values) {
    uint32_t index = 0;
    if (rules_.packets >= PacketSet::From120) {
        if (first == reg::kPrimitiveSetupA120) index = 1;
        if (first == reg::kPrimitiveSetupB120) index = 2;
        if (first == reg::kFirstRasterState && InfoOf(device_).Hardware().indexesRegisters) index = 3;
    }
    WriteRegisters(*this, kContextSpace, first, values, index);
}

void PacketWriter::SetConfigRegRange(uint32_t first, std::span<const uint32_t> values) {
    WriteRegisters(*this, kConfigSpace, first, values);
}

void PacketWriter::SetShRegRange(uint32_t first, std::span<const uint32_t> values) {
    // Up to family 142, there is no register with the last number. It is logged like other wrong numbers.
    TraceUnless(first != kShaderSpace.last || rules_.packets >= PacketSet::From143);
    WriteRegisters(*this, kShaderSpace, first, values);
}

/// Has the GPU set two registers to an address in the stream: that of the stream's allocation plus `offset`.
void PacketWriter::SetShRegOffset(uint32_t first, uint32_t offset, uint32_t index) {
    TraceUnless(kShaderSpace.Holds(first) && first != kShaderSpace.last);
    WritePacket(*this, Opcode::SetShRegOffset,
                {(first - kShaderSpace.first) & 0xFFFF, offset & 0x3FFFFF, index << 16}, IsComputeStream());
}

/// Sets successive user config registers, which family 110 doesn't have. Two of them need an index.
void PacketWriter::SetUconfigRegRange(uint32_t first, std::span<const uint32_t> values) {
    if (rules_.packets == PacketSet::From110) return TraceFailure(TraceCategory::Commands);
    uint32_t index = 0;
    if (first == reg::kPrimitiveType) index = 1;
    if (first == reg::kPrimitiveSetup141 && rules_.packets == PacketSet::From141) index = 4;
    WriteRegisters(*this, kUserConfigSpace, first, values, index);
}

/// Sets registers to their initial values, each with the packet for its kind of register.
void PacketWriter::WriteState(std::span<const StateWrite> state) {
    constexpr uint32_t kIndex = 3u << 28;  // all registers of the kind `ShaderIndexed` have the index 3
    for (const StateWrite& write : state) {
        const uint32_t value = StateValue(write);
        const auto values = write.value == StateWrite::Value::Fixed
                                ? std::span(write.values).first(write.count)
                                : std::span(&value, 1);
        switch (write.kind) {
            case StateWrite::Kind::Context: SetContextRegRange(write.first, values); break;
            case StateWrite::Kind::Shader: SetShRegRange(write.first, values); break;
            case StateWrite::Kind::ShaderIndexed:
                WritePacket(*this, Opcode::SetShRegIndex, {(write.first - kShaderSpace.first) | kIndex},
                            /*addresses=*/{}, values);
                break;
            case StateWrite::Kind::UserConfig: SetUconfigRegRange(write.first, values); break;
            case StateWrite::Kind::Instances: WriteNumInstances(values[0]); break;
        }
    }
}

/// Returns the initial value of a register. For some registers, it depends on the adapter or the device.
uint32_t PacketWriter::StateValue(const StateWrite& write) const {
    constexpr uint32_t kWavesPerUnit = 40;  // groups of threads that a shader unit can run at once
    const AdapterInfo& info = InfoOf(device_);
    switch (write.value) {
        case StateWrite::Value::Fixed: break;
        case StateWrite::Value::FirstRasterState: return info.Hardware().firstRasterState;
        case StateWrite::Value::SecondRasterState: return info.Hardware().secondRasterState;
        case StateWrite::Value::TargetMask: return TargetMask();
        case StateWrite::Value::WaveLimit: {
            int units = 0;
            for (const auto& arrays : info.Hardware().unitMasks)
                for (const uint32_t activeUnits : arrays) units += std::popcount(activeUnits & 0xFFFF);
            return (units * kWavesPerUnit - 1) & 0xFFF;  // the register has 12 bits, for the number less one
        }
    }
    return write.values[0];
}

uint32_t PacketWriter::TargetMask() const {
    constexpr uint32_t kDrawNothing = 4;  // a bit of the BltProfiling setting
    return device_.GetBlitTestSettings().profiling & kDrawNothing ? 0 : 0xFFFFFFFF;
}

// The beginning of a graphics stream.

/// Writes what each graphics stream begins with, so that nothing of earlier streams has an effect on it.
void PacketWriter::WritePreamble() {
    constexpr uint32_t kLoadRegisters = 1u << 31, kSaveRegisters = 1u << 31;
    WritePacket(*this, Opcode::ContextControl, {kLoadRegisters, kSaveRegisters});
    WriteIdleSync();
    if (!IsComputeStream()) WritePacket(*this, Opcode::ClearState, {0});  // context registers are for draws
    WriteInitialState();
    if (BorderColorTable* const borderColors = device_.GetBorderColors()) borderColors->BindTable(*this);
    WriteFullCacheSync();
}

/// Sets all registers to their initial values. The first stream that draws and the first that only computes
/// make the packets for that, and later streams copy these packets. They are made anew if the target mask has
/// changed, which only happens when a developer changes a setting.
void PacketWriter::WriteInitialState() {
    constexpr size_t kLongestPacket = 18;  // dwords: that for 16 registers, the last one for compute streams
    StartState& state = startStates_[IsComputeStream() ? 1 : 0];
    const uint32_t mask = TargetMask();
    if (!state.packets.empty() && state.targetMask == mask) return WriteDwords(state.packets);
    const size_t start = Context().Written();
    if (IsComputeStream()) {
        WriteState(rules_.computeState);
        if (InfoOf(device_).Hardware().clearsComputeState) {
            SetShReg(0x2E14, 0);
            SetShRegRange(reg::kComputeUserData, std::array<uint32_t, 16>{});
        }
    } else {
        WriteState(rules_.graphicsState);
    }
    if (!Context().HasRoomFor(kLongestPacket)) return;  // some packets may be missing, so don't copy them
    const std::span<const uint32_t> packets = Context().WrittenBehind(start);
    state = {{packets.begin(), packets.end()}, mask};
}

// Draws and dispatches.

/// Says what the next draws make of their vertices: triangles, rectangles or others, by the GPU's code.
void PacketWriter::SetPrimitiveType(uint32_t type) {
    if (rules_.packets == PacketSet::From110) return SetConfigReg(reg::kOldPrimitiveType, type & 63);
    WriteState(rules_.primitiveState);
    SetUconfigReg(reg::kPrimitiveType, type & 63);
}

void PacketWriter::LimitTargets(uint32_t mask) { SetContextReg(reg::kTargetMask, TargetMask() & mask); }

void PacketWriter::WriteIndexType() {
    constexpr uint32_t k32Bits = 1;
    WritePacket(*this, Opcode::IndexType, {k32Bits});
}

void PacketWriter::WriteNumInstances(uint32_t count) { WritePacket(*this, Opcode::NumInstances, {count}); }

void PacketWriter::WriteDrawIndexAuto(uint32_t count) {
    constexpr uint32_t kCountIndices = 2;
    WritePacket(*this, Opcode::DrawIndexAuto, {count, kCountIndices});
}

/// Puts a list of indices into the stream, three for each triangle, and draws with it. The list is the
/// content of a NOP, so that the command processor skips it.
void PacketWriter::DrawTriangles(std::span<const uint32_t> firstVertices) {
    constexpr size_t kDrawDwords = 6;
    const size_t indices = 3 * firstVertices.size(), list = 1 + indices;
    if (firstVertices.empty() || !IsPacket(list) || !EnsureRoom(list + kDrawDwords)) return;
    const GpuJobContext& context = Context();
    const uint64_t address = context.StreamAddress() + context.NextOffset() + sizeof(uint32_t);
    uint32_t* place = BeginPacket(*this, Opcode::Nop, list);
    for (const uint32_t vertex : firstVertices)
        place = std::ranges::copy(std::array{vertex, vertex + 1, vertex + 2}, place).out;

    const auto count = static_cast<uint32_t>(indices);
    WritePacket(*this, Opcode::DrawIndex2, {count, Low(address), High16(address), count, 0});
}

void PacketWriter::SetComputeThreadCounts(uint16_t x, uint16_t y, uint16_t z) {
    SetShReg(reg::kComputeThreads, x);
    SetShReg(reg::kComputeThreads + 1, y);
    SetShReg(reg::kComputeThreads + 2, z);
}

void PacketWriter::SetComputeScratchSize(uint32_t waves, uint32_t dwordsPerWave) {
    constexpr uint32_t kUnit = 256;  // dwords
    SetShReg(reg::kComputeScratch, (waves & 0xFFF) | (dwordsPerWave / kUnit & 0x1FFF) << 12);
}

void PacketWriter::WriteDispatchDirect(uint32_t x, uint32_t y, uint32_t z) {
    constexpr uint32_t kEnabled = 1;
    WritePacket(*this, Opcode::DispatchDirect, {x, y, z, kEnabled}, /*compute=*/true);
}

// Order and caches.

void PacketWriter::WriteEventWrite(uint32_t event) {
    WritePacket(*this, Opcode::EventWrite, {(event & 63) | EventIndex(event) << 8});
}

/// Writes a value or the GPU's clock to memory after all earlier work. Newer GPUs have another packet for it.
void PacketWriter::WriteEventWriteEop(const EndOfPipeWrite& write) {
    constexpr uint32_t kEndOfPipeIndex = 5 << 8;  // the group of events at the end of all work
    TraceUnless(IsAligned(write.address));
    const uint32_t event = (write.event & 63) | kEndOfPipeIndex;
    const uint32_t select = static_cast<uint32_t>(write.select) << 29;
    if (rules_.packets >= PacketSet::From141) {
        WritePacket(*this, Opcode::ReleaseMem,
                    {event, (write.interruptSelect & 7) << 24 | select, Low(write.address),
                     High(write.address), Low(write.data), High(write.data), 0},
                    {{write.allocation, field::kEndOfPipe, 3, 4}});
    } else {
        WritePacket(
            *this, Opcode::EventWriteEop,
            {event, Low(write.address), High16(write.address) | (write.interruptSelect & 3) << 24 | select,
             Low(write.data), High(write.data)},
            {{write.allocation, field::kEndOfPipe, 2, 3}});
    }
}

/// Has the GPU write its clock to an entry of the surface, after all earlier work.
void PacketWriter::WriteTimestamp(VideoSurface& surface, uint32_t index) {
    const HwSurface* const plane = surface.MainPlane();
    if (!plane) return TraceFailure(TraceCategory::Commands);  // a stacked decode target
    WriteEventWriteEop({.event = kTimestampEvent,
                        .select = EndOfPipeData::Clock,
                        .allocation = plane->allocation,
                        .address = plane->GetGpuAddress() + index * sizeof(uint64_t)});
}

/// Waits until all earlier work is done, and flushes the caches. Family 110 has a register for that.
void PacketWriter::WriteIdleSync() {
    constexpr uint32_t kWaitAndFlush = 0x8000;
    if (rules_.packets == PacketSet::From110) return SetConfigReg(reg::kIdleSync, kWaitAndFlush);
    WriteEventWrite(kCacheFlushEvent);
    WriteFullCacheSync();
}

/// Makes the caches in `control` coherent for a range in units of 256 bytes. From family 141 on, GPUs have
/// another packet for it. On families 120 to 135, compute streams need a flush event before the packet.
void PacketWriter::WriteSurfaceSync(uint32_t size, uint32_t base, uint32_t control) {
    constexpr uint32_t kAlwaysSet = 0x80000000;  // the GPU expects this bit
    if (rules_.packets == PacketSet::From120 && IsComputeStream()) WriteEventWrite(kCacheFlushEvent);
    WriteRelocation({.lowKind = field::kCacheSync});  // tells the host that a cache packet follows
    control |= kAlwaysSet;
    switch (rules_.packets) {
        case PacketSet::From110:
        case PacketSet::From120:
            return WritePacket(*this, Opcode::SurfaceSync, {control, size, base, kPollInterval});
        case PacketSet::From141:
            return WritePacket(*this, Opcode::AcquireMem, {control, size, 0, base, 0, kPollInterval});
        case PacketSet::From143:
            return WritePacket(*this, Opcode::AcquireMem, {control, size, 0, base, 0, kPollInterval, 0});
    }
}

void PacketWriter::WriteFullCacheSync() { WriteSurfaceSync(kAllMemory, 0, rules_.flushControl); }

void PacketWriter::WritePfpSyncMe() { WritePacket(*this, Opcode::PfpSyncMe, {0}); }

/// Waits until a value in memory or a register passes the comparison with `reference`.
void PacketWriter::WriteWaitRegMem(MemorySpace space, Comparison function, const HwSurface* surface,
                                   uint32_t offset, uint32_t reference, uint32_t mask) {
    constexpr uint32_t kWaitInterval = 1000;  // between two reads, in the GPU's own units
    const uint32_t control = static_cast<uint32_t>(function) | static_cast<uint32_t>(space) << 4;
    if (space == MemorySpace::Register)  // this packet has four times the register's number
        return WritePacket(*this, Opcode::WaitRegMem,
                           {control, offset << 2, 0, reference, mask, kWaitInterval});
    const uint64_t address = surface->GetGpuAddress() + offset;
    TraceUnless(IsAligned(address));
    WritePacket(*this, Opcode::WaitRegMem,
                {control, Low(address), High16(address), reference, mask, kWaitInterval},
                {{surface->allocation, field::kWait, 2, 3}});
}

/// Skips the next `dwords` if the value at the address is 0. From family 120 on, the packet has a further
/// dword. An address whose low half is 0 was probably forgotten. It is logged, but the packet is written.
void PacketWriter::WriteCondExec(HostHandle allocation, uint64_t address, uint32_t dwords) {
    TraceUnless(Low(address) != 0);
    const uint32_t low = Low(address) & ~3u, high = High16(address), skipped = dwords & 0x3FFF;
    const PacketAddress condition{allocation, field::kCondition, 1, 2};
    if (rules_.packets == PacketSet::From110)
        WritePacket(*this, Opcode::CondExec, {low, high, skipped}, {condition});
    else
        WritePacket(*this, Opcode::CondExec, {low, high, 0, skipped}, {condition});
}

// Data.

void PacketWriter::WriteNop() { WritePacket(*this, Opcode::Nop, {0}); }

void PacketWriter::WriteNopData(uint32_t zeros, std::span<const uint32_t> data) {
    uint32_t* const place = BeginPacket(*this, Opcode::Nop, size_t{1} + zeros + data.size());
    if (place) std::copy(data.begin(), data.end(), std::fill_n(place, zeros, 0));
}

void PacketWriter::WriteWriteData(HostHandle allocation, uint64_t address, std::span<const uint32_t> data,
                                  const WriteDataOptions& options) {
    const uint32_t control = (options.destinationSelect & 15) << 8 | uint32_t{options.oneAddress} << 16 |
                             uint32_t{options.confirm} << 20 | options.engine << 30;
    WritePacket(*this, Opcode::WriteData, {control, Low(address), High(address)},
                {{allocation, field::kWriteData, 2, 3}}, data);
}

/// Writes a value if another one, in memory or a register, passes the comparison with a reference. An address
/// whose low half is 0 was probably forgotten. It is logged, but the packet is written.
void PacketWriter::WriteCondWrite(const ConditionalWrite& write) {
    TraceUnless(Low(write.pollAddress) != 0 && Low(write.writeAddress) != 0);
    const bool polls = write.pollSpace == MemorySpace::Memory;
    const bool writes = write.writeSpace == MemorySpace::Memory;
    const uint32_t control =
        static_cast<uint32_t>(write.function) | uint32_t{polls} << 4 | uint32_t{writes} << 8;
    WritePacket(*this, Opcode::CondWrite,
                {control, Low(write.pollAddress) & ~3u, High16(write.pollAddress), write.reference,
                 write.mask, Low(write.writeAddress) & ~3u, High(write.writeAddress) & 0xFF, write.data},
                {polls ? PacketAddress{write.allocation, field::kCondition, 2, 3} : PacketAddress{},
                 writes ? PacketAddress{write.allocation, field::kCondition, 6, 7} : PacketAddress{}});
}

/// Copies or fills memory or registers, in several parts if there are more than `kMaxBytes`.
void PacketWriter::WriteCpDma(const DmaCopy& copy) {
    constexpr uint32_t kPiece = 0x1FFF00;  // the largest multiple of 256 bytes that one packet can copy
    DmaCopy piece = copy;
    while (piece.bytes > DmaCopy::kMaxBytes) {
        const uint32_t left = piece.bytes - kPiece;
        piece.bytes = kPiece;
        WriteDmaPacket(piece);
        piece.bytes = left;
        if (piece.sourceSpace == MemorySpace::Memory) piece.sourceAddress += kPiece;
        if (piece.destinationSpace == MemorySpace::Memory) piece.destinationAddress += kPiece;
    }
    WriteDmaPacket(piece);
}

/// Copies or fills at most `kMaxBytes`. Later GPUs have another packet than family 110, with the same fields
/// in another order. Arguments that make no sense are logged, but the packet is written.
void PacketWriter::WriteDmaPacket(const DmaCopy& copy) {
    constexpr uint32_t kNoDestination = 1;  // the GPU has no destination with this code
    // Two bits each: the address is the number of a register, and it stays the same for all dwords.
    constexpr uint32_t kSourceRegister = 1 << 26 | 1 << 28, kDestinationRegister = 1 << 27 | 1 << 29;
    const bool fromAddress = copy.sourceSelect == DmaCopy::kAddress;
    const bool fromMemory = fromAddress && copy.sourceSpace == MemorySpace::Memory;
    const bool toMemory = copy.destinationSpace == MemorySpace::Memory;
    TraceUnless(fromAddress || copy.sourceSelect == DmaCopy::kData);
    TraceUnless(copy.destinationSelect != kNoDestination);
    TraceUnless(!fromMemory || copy.source != 0);
    TraceUnless(!toMemory || copy.destination != 0);

    const uint32_t command = copy.bytes | (fromAddress && !fromMemory ? kSourceRegister : 0) |
                             (toMemory ? 0 : kDestinationRegister);
    const uint32_t selects =
        (copy.destinationSelect & 3) << 20 | (copy.sourceSelect & 3) << 29 | uint32_t{copy.synchronize} << 31;
    const uint64_t from = fromAddress ? copy.sourceAddress : copy.data, to = copy.destinationAddress;
    if (rules_.packets == PacketSet::From110) {
        const uint32_t high = fromMemory ? High16(from) : 0;
        WritePacket(
            *this, Opcode::CpDma,
            {Low(from), high | selects | uint32_t{copy.engine} << 27, Low(to), High(to), command},
            {fromMemory ? PacketAddress{copy.source, field::kDmaSource, 1, 2} : PacketAddress{},
             toMemory ? PacketAddress{copy.destination, field::kDmaDestination, 3, 4} : PacketAddress{}});
    } else {
        WritePacket(
            *this, Opcode::DmaData,
            {(copy.engine & 1u) | selects, Low(from), High(from), Low(to), High(to), command},
            {fromMemory ? PacketAddress{copy.source, field::kDmaSource, 2, 3} : PacketAddress{},
             toMemory ? PacketAddress{copy.destination, field::kDmaDestination, 4, 5} : PacketAddress{}});
    }
}

/// Copies one dword, or two if `twoDwords` is set, between memory and registers.
void PacketWriter::WriteCopyData(const CopyEnd& source, const CopyEnd& destination, bool twoDwords,
                                 bool confirm) {
    constexpr uint32_t kMemoryToo = 5;  // a second code for memory, which only destinations have
    const bool fromMemory = source.kind == CopyEnd::kMemory;
    const bool toMemory = destination.kind == CopyEnd::kMemory || destination.kind == kMemoryToo;
    const uint64_t from = source.value + (fromMemory ? source.surface->GetGpuAddress() : 0);
    const uint64_t to = destination.value + (toMemory ? destination.surface->GetGpuAddress() : 0);
    WritePacket(
        *this, Opcode::CopyData,
        {(source.kind & 15) | (destination.kind & 15) << 8 | uint32_t{twoDwords} << 16 |
             uint32_t{confirm} << 20,
         Low(from), High(from), Low(to), High(to)},
        {fromMemory ? PacketAddress{source.surface->allocation, field::kCopyData, 2, 3} : PacketAddress{},
         toMemory ? PacketAddress{destination.surface->allocation, field::kCopyData, 4, 5, /*lastValue=*/1}
                  : PacketAddress{}});
}

// Video engines.

void PacketWriter::WriteRegisterPair(uint16_t number, uint32_t value) { WriteDwords({number, value}); }

/// Writes to successive registers of a video engine.
void PacketWriter::WriteRegisterRun(uint16_t first, std::span<const uint32_t> values) {
    const size_t length = 1 + values.size();
    uint32_t* const place = !values.empty() && IsPacket(length) ? Reserve(length) : nullptr;
    if (!place) return;
    *place = static_cast<uint32_t>(values.size() - 1) << 16 | first;
    std::ranges::copy(values, place + 1);
}

void PacketWriter::WriteRawRegister(uint32_t number, uint32_t condition, uint32_t type, uint32_t value) {
    if (rules_.packets < PacketSet::From141) return;
    WriteDwords({(number & 0x3FFFF) | (condition & 15) << 24 | type << 28, value});
}

uint32_t PacketWriter::EngineBase() const {
    const bool isSecond = rules_.hasTwoDecodeEngines && InfoOf(device_).Hardware().decodeInstance == 1;
    return isSecond ? PacketRules::kSecondEngineBase : PacketRules::kEngineBase;
}

/// Sets a register of the device's decode engine. `number` is that of the first engine's register.
void PacketWriter::WriteEngineRegister(uint16_t number, uint32_t value) {
    WriteRegisterPair(static_cast<uint16_t>(number + EngineBase() - PacketRules::kEngineBase), value);
}

void PacketWriter::WriteEngineData0(uint32_t low) { WriteEngineRegister(rules_.decodeEngine.data0, low); }
void PacketWriter::WriteEngineData1(uint32_t high) { WriteEngineRegister(rules_.decodeEngine.data1, high); }

void PacketWriter::WriteEngineCommand(uint32_t command) {
    // The command takes 30 bits, from bit 1 on.
    WriteEngineRegister(rules_.decodeEngine.command, (command & 0x3FFFFFFF) << 1);
}

void PacketWriter::WriteEngineControl() {
    WriteEngineRegister(rules_.decodeEngine.control, rules_.decodeEngine.start);
}

void PacketWriter::WriteEngineClear() {
    if (rules_.decodeEngine.padding != 0) WriteEngineRegister(rules_.decodeEngine.padding, 0);
}

// Packets for other engines, which are marked like those of compute programs. `EngineRegisterForm` says how a
// GPU has a register's number in them.

/// Sets a register of an engine that takes packets.
void PacketWriter::WriteComputeRegister(uint32_t number, uint32_t value) {
    constexpr uint32_t kOneAddress = 1 << 16;  // as `WriteDataOptions::oneAddress`
    if (rules_.engineRegisterForm == EngineRegisterForm::InAddress)
        WritePacket(*this, Opcode::WriteData, {kOneAddress, number, 0, value}, /*compute=*/true);
    if (rules_.engineRegisterForm == EngineRegisterForm::NumberOnly)
        WritePacket(*this, Opcode::WriteData, {kOneAddress, number & kNumberBits, value}, /*compute=*/true);
}

/// Sets a register to one half of an address. This packet is for values that the host has to find and change.
void PacketWriter::CopyImmediateToRegister(uint32_t number, uint32_t value) {
    constexpr uint32_t kConfirm = 1 << 20;  // later commands wait until the register is set
    constexpr uint32_t kControl = CopyEnd::kImmediate | kConfirm;
    if (rules_.engineRegisterForm == EngineRegisterForm::InAddress)
        WritePacket(*this, Opcode::CopyData,
                    {kControl | CopyEnd::kDestinationRegister << 8, value, 0, number, 0}, /*compute=*/true);
    if (rules_.engineRegisterForm == EngineRegisterForm::NumberOnly)  // its code for registers is 0
        WritePacket(*this, Opcode::CopyData, {kControl, value, 0, number & kNumberBits, 0}, /*compute=*/true);
}

/// Waits until a register of the engine has the value `reference`, under `mask`.
void PacketWriter::WaitRegisterEqual(uint32_t number, uint32_t reference, uint32_t mask) {
    constexpr uint32_t kWaitInterval = 4;  // between two reads, in the GPU's own units
    if (rules_.engineRegisterForm == EngineRegisterForm::None) return;
    number &= rules_.engineRegisterForm == EngineRegisterForm::NumberOnly ? kNumberBits : kOldNumberBits;
    WritePacket(*this, Opcode::WaitRegMem,
                {static_cast<uint32_t>(Comparison::Equal), number, 0, reference, mask, kWaitInterval},
                /*compute=*/true);
}

/// Writes `data` to memory or a register if another register differs from `reference` under `mask`. What
/// `pollHigh` selects isn't known, and `InAddress` packets always have 0 for it.
void PacketWriter::WriteCondWriteRegister(uint32_t pollRegister, uint32_t pollHigh, uint32_t reference,
                                          uint32_t mask, MemorySpace writeSpace, uint64_t writeAddress,
                                          uint32_t data) {
    if (rules_.engineRegisterForm == EngineRegisterForm::None) return;
    const bool writesMemory = writeSpace == MemorySpace::Memory;
    const uint32_t control = static_cast<uint32_t>(Comparison::NotEqual) | uint32_t{writesMemory} << 8;
    uint32_t low = Low(writeAddress), high = High(writeAddress);
    if (rules_.engineRegisterForm == EngineRegisterForm::NumberOnly) {
        if (writesMemory) low >>= 2;  // this form has an address in memory in dwords
    } else {
        pollRegister &= kOldNumberBits;
        pollHigh = 0;
        low &= writesMemory ? ~3u : kOldNumberBits;
        high = writesMemory ? high & 0xFF : 0;  // addresses have 40 bits
    }
    WritePacket(*this, Opcode::CondWrite, {control, pollRegister, pollHigh, reference, mask, low, high, data},
                /*compute=*/true);
}

}  // namespace mmd
