// Writes the packets of all GPU variants. `PacketRules` says which forms a variant has. In a packet, dword 0
// is the header; the array of each function has the dwords from 1 on. `{allocation, field, 3, 4}` after it
// says that dwords 3 and 4 have the two halves of an address, which the host may have to change.

#include "gpu/packet_writer.h"

#include <algorithm>
#include <array>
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

uint32_t Low(uint64_t address) { return static_cast<uint32_t>(address); }
uint32_t High(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
/// For packets that have other fields in the upper half of the dword.
uint32_t High16(uint64_t address) { return High(address) & 0xFFFF; }

/// Logs the caller's place unless the condition holds.
void TraceUnless(bool condition, const std::source_location& place = std::source_location::current()) {
    if (!condition) TracePoint(TraceCategory::Commands, place);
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

/// Returns the index that the packet of an event has besides the event's number. The GPU expects these; what
/// an index selects isn't known.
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
        if (first == 0xA2AA) index = 1;
        if (first == 0xA2D6) index = 2;
        if (first == 0xA0D4 && InfoOf(device_).Hardware().indexesRegisters) index = 3;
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
    if (rules_.packets == PacketSet::From110) return TracePoint(TraceCategory::Commands);
    uint32_t index = 0;
    if (first == reg::kPrimitiveType) index = 1;
    if (first == 0xC258 && rules_.packets == PacketSet::From141) index = 4;
    WriteRegisters(*this, kUserConfigSpace, first, values, index);
}

/// Sets registers to their initial values, each with the packet for its kind of register.
void PacketWriter::WriteState(std::span<const StateWrite> state) {
    for (const StateWrite& write : state) {
        const uint32_t value = StateValue(write);
        const auto values = write.value == StateWrite::Value::Fixed
                                ? std::span(write.values).first(write.count)
                                : std::span(&value, 1);
        switch (write.kind) {
            case StateWrite::Kind::Context:
                SetContextRegRange(write.first, values);
                break;
            case StateWrite::Kind::Shader:
                SetShRegRange(write.first, values);
                break;
            case StateWrite::Kind::ShaderIndexed:
                WritePacket(*this, Opcode::SetShRegIndex, {(write.first - kShaderSpace.first) | 3u << 28},
                            /*addresses=*/{}, values);
                break;
            case StateWrite::Kind::UserConfig:
                SetUconfigRegRange(write.first, values);
                break;
            case StateWrite::Kind::Instances:
                WriteNumInstances(values[0]);
                break;
        }
    }
}

/// Returns the initial value of a register. For some registers, it depends on the adapter or the device.
uint32_t PacketWriter::StateValue(const StateWrite& write) const {
    constexpr uint32_t kWavesOfUnit = 40;  // that a shader unit can run at once
    const AdapterInfo& info = InfoOf(device_);
    switch (write.value) {
        case StateWrite::Value::Fixed:
            break;
        case StateWrite::Value::FirstRasterState:
            return info.Hardware().firstRasterState;
        case StateWrite::Value::SecondRasterState:
            return info.Hardware().secondRasterState;
        case StateWrite::Value::TargetMask:
            return TargetMask();
        case StateWrite::Value::WaveLimit: {
            int units = 0;
            for (const auto& [i, j] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}})
                units += std::popcount(info.Hardware().unitMasks[i][j] & 0xFFFF);
            return (units * kWavesOfUnit - 1) & 0xFFF;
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
    WritePacket(*this, Opcode::ContextControl, {0x80000000, 0x80000000});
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
            SetShReg(0x2E14, 0);  // what this register does isn't known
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

void PacketWriter::SetComputeScratchSize(uint32_t count, uint32_t bytes) {
    SetShReg(reg::kComputeScratch, (count & 0xFFF) | (bytes & 0x1FFF00) << 4);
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
    if (!plane) return TracePoint(TraceCategory::Commands);  // a stacked decode target
    WriteEventWriteEop({.event = kTimestampEvent,
                        .select = EndOfPipeData::Clock,
                        .allocation = plane->allocation,
                        .address = plane->GetGpuAddress() + index * sizeof(uint64_t)});
}

/// Waits until all earlier work is done, and flushes the caches. Family 110 has a register for that.
void PacketWriter::WriteIdleSync() {
    if (rules_.packets == PacketSet::From110) return SetConfigReg(reg::kIdleSync, 0x8000);
    WriteEventWrite(kCacheFlushEvent);
    WriteFullCacheSync();
}

/// Makes caches coherent for a range of memory. From family 141 on, GPUs have another packet for it. On
/// families 120 to 135, compute streams need a flush event before the packet.
void PacketWriter::WriteSurfaceSync(uint32_t size, uint32_t base, uint32_t control) {
    constexpr uint32_t kAlwaysSet = 0x80000000;  // the GPU expects this bit; what it does isn't known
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
    // The address is the number of a register, and doesn't advance.
    constexpr uint32_t kSourceRegister = 1 << 28 | 1 << 26, kDestinationRegister = 1 << 29 | 1 << 27;
    const bool fromAddress = copy.sourceSelect == DmaCopy::kAddress;
    const bool fromMemory = fromAddress && copy.sourceSpace == MemorySpace::Memory;
    const bool toMemory = copy.destinationSpace == MemorySpace::Memory;
    TraceUnless(fromAddress || copy.sourceSelect == DmaCopy::kData);
    TraceUnless(copy.destinationSelect != 1);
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

/// Copies one dword, or two if `twoWords` is set, between memory and registers. The `select` of an end is the
/// GPU's code for its kind: 1 is memory and, in destinations, so is 5.
void PacketWriter::WriteCopyData(const CopyEnd& source, const CopyEnd& destination, bool twoWords,
                                 bool confirm) {
    const bool fromMemory = source.select == 1, toMemory = destination.select == 1 || destination.select == 5;
    const uint64_t from = source.value + (fromMemory ? source.surface->GetGpuAddress() : 0);
    const uint64_t to = destination.value + (toMemory ? destination.surface->GetGpuAddress() : 0);
    WritePacket(
        *this, Opcode::CopyData,
        {(source.select & 15) | (destination.select & 15) << 8 | uint32_t{twoWords} << 16 |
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
    const bool isSecond = rules_.twoEngines && InfoOf(device_).Hardware().decodeInstance == 1;
    return isSecond ? PacketRules::kSecondEngineBase : PacketRules::kEngineBase;
}

/// Sets a register of the device's decode engine. `number` is that of the first engine's register.
void PacketWriter::WriteEngineRegister(uint16_t number, uint32_t value) {
    WriteRegisterPair(static_cast<uint16_t>(number + EngineBase() - PacketRules::kEngineBase), value);
}

void PacketWriter::WriteEngineData0(uint32_t addressLow) {
    WriteEngineRegister(rules_.engine.data0, addressLow);
}

void PacketWriter::WriteEngineData1(uint32_t addressHigh) {
    WriteEngineRegister(rules_.engine.data1, addressHigh);
}

/// Bit 0 of the register isn't part of the command.
void PacketWriter::WriteEngineCommand(uint32_t command) {
    WriteEngineRegister(rules_.engine.command, (command & 0x3FFFFFFF) * 2);
}

void PacketWriter::WriteEngineControl() { WriteEngineRegister(rules_.engine.control, rules_.engine.start); }

void PacketWriter::WriteEngineClear() {
    if (rules_.engine.clear != 0) WriteEngineRegister(rules_.engine.clear, 0);
}

// Packets for engines other than graphics are marked as those of compute programs. `QueueForm::InAddress` has
// a register's number in a 64-bit address, `Alone` in a single dword.

/// Sets a register of an engine that takes packets.
void PacketWriter::WriteComputeRegister(uint32_t number, uint32_t value) {
    constexpr uint32_t kOneAddress = 1 << 16;
    if (rules_.queue == QueueForm::InAddress)
        WritePacket(*this, Opcode::WriteData, {kOneAddress, number, 0, value}, /*compute=*/true);
    if (rules_.queue == QueueForm::Alone)
        WritePacket(*this, Opcode::WriteData, {kOneAddress, number & 0x3FFFF, value}, /*compute=*/true);
}

/// Sets a register to one half of an address. This packet is for values that the host has to find and change.
void PacketWriter::CopyImmediateToRegister(uint32_t number, uint32_t value) {
    if (rules_.queue == QueueForm::InAddress)
        WritePacket(*this, Opcode::CopyData, {0x100405, value, 0, number, 0}, /*compute=*/true);
    if (rules_.queue == QueueForm::Alone)
        WritePacket(*this, Opcode::CopyData, {0x100005, value, 0, number & 0x3FFFF, 0}, /*compute=*/true);
}

/// Waits until a register of the engine has the value `reference`, under `mask`.
void PacketWriter::WaitRegisterEqual(uint32_t number, uint32_t reference, uint32_t mask) {
    constexpr uint32_t kWaitInterval = 4;
    if (rules_.queue == QueueForm::None) return;
    number &= rules_.queue == QueueForm::Alone ? 0x3FFFF : 0xFFFF;
    WritePacket(*this, Opcode::WaitRegMem,
                {static_cast<uint32_t>(Comparison::Equal), number, 0, reference, mask, kWaitInterval},
                /*compute=*/true);
}

/// Writes `data` to memory or a register if another register differs from `reference` under `mask`. What
/// `pollHigh` selects isn't known, and `InAddress` packets always have 0 for it.
void PacketWriter::WriteCondWriteRegister(uint32_t pollRegister, uint32_t pollHigh, uint32_t reference,
                                          uint32_t mask, MemorySpace writeSpace, uint64_t writeAddress,
                                          uint32_t data) {
    if (rules_.queue == QueueForm::None) return;
    const uint32_t control = static_cast<uint32_t>(Comparison::NotEqual) | static_cast<uint32_t>(writeSpace)
                                                                               << 8;
    const bool writesMemory = writeSpace == MemorySpace::Memory;
    uint32_t low = Low(writeAddress), high = High(writeAddress);
    if (rules_.queue == QueueForm::Alone) {
        if (writesMemory) low >>= 2;
    } else {
        pollRegister &= 0xFFFF;
        pollHigh = 0;
        low &= writesMemory ? ~3u : 0xFFFF;
        high = writesMemory ? high & 0xFF : 0;
    }
    WritePacket(*this, Opcode::CondWrite, {control, pollRegister, pollHigh, reference, mask, low, high, data},
                /*compute=*/true);
}

}  // namespace mmd
