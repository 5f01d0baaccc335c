#include "kernels/shader/compute_program.h"

#include <algorithm>

#include "gpu/binding_table.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "kernels/shader/compute_scratch.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {
namespace {

// Registers of the GPU's compute stage.
constexpr uint32_t kProgramAddress = 0x2E0C;  // divided by 256, in two registers
constexpr uint32_t kResources = 0x2E12;
constexpr uint32_t kLimits = 0x2E13;
constexpr uint32_t kUserAccumulator = 0x2E28;  // from family 143 on

// The field of kLimits with the memory that a group of threads shares.
constexpr uint32_t kLocalShift = 15, kLocalMask = 0x1FF;

/// The bytes that this field counts.
uint32_t LocalUnit(const GpuDevice& device) { return VariantOf(device) <= GpuVariant::Gpu110c ? 256 : 512; }

Status Upload(GpuDevice& device, std::span<const std::byte> code, OwnedSurface& uploaded) {
    OwnedSurface surface;
    Status status = CreateSurface(device, surface, static_cast<uint32_t>(code.size()), 1, SurfaceFormat::X8,
                                  {.heapType = HeapType::Upload, .cpuUse = CpuUse::Writes});
    if (status != Status::Ok) return status;
    SurfaceLock lock(*surface);
    if (lock.Result() != Status::Ok) return lock.Result();
    std::ranges::copy(code, lock.Bytes().first(code.size()).begin());
    status = lock.Unlock();
    if (status == Status::Ok) uploaded = std::move(surface);
    return status;
}

void WriteRegisters(PacketWriter& writer, const ComputeState& state) {
    // The register's field for shared memory depends on the dispatch, so the program's own value is replaced.
    const uint32_t local = DivideUp(state.localBytes, LocalUnit(writer.Device()));
    for (const RegisterValue& entry : state.registers) {
        const uint32_t value = entry.number == kLimits
                                   ? (entry.value & ~(kLocalMask << kLocalShift)) | local << kLocalShift
                                   : entry.value;
        writer.SetShReg(entry.number, value);
    }
    // A program may leave this register out. Clear it then, or it keeps the value of the program before.
    const bool isNewer = VariantOf(writer.Device()) >= GpuVariant::Gpu143a;
    if (isNewer &&
        std::ranges::find(state.registers, kUserAccumulator, &RegisterValue::number) == state.registers.end())
        writer.SetShReg(kUserAccumulator, 0);
}

}  // namespace

uint32_t MostLocalBytes(const GpuDevice& device) { return kLocalMask * LocalUnit(device); }

/// Writes the program's address, its registers, and where it finds what it reads and writes. Fails if the
/// commands don't fit, or if an image was too large to be bound.
Status WriteComputeState(PacketWriter& writer, const ComputeState& state) {
    constexpr uint32_t kPacketHead = 2;  // dwords before the address: header and register number
    GpuDevice& device = writer.Device();
    if (state.localBytes > MostLocalBytes(device)) return Status::NotSupported;

    const uint64_t place = state.address >> 8;
    const std::array<uint32_t, 2> address{static_cast<uint32_t>(place), static_cast<uint32_t>(place >> 32)};
    // The stream's address has to be known, as programs find tables of what is bound there.
    if (!writer.EnsureRoom(kPacketHead + address.size()) || !KnowsCommandBuffer(writer) ||
        writer.Bindings().IsRefused())
        return Status::Failed;
    writer.WriteRelocation({.allocation = state.allocation,
                            .lowValue = address[0],
                            .lowKind = field::kComputeProgram,
                            .lowDword = kPacketHead});
    writer.SetShRegRange(kProgramAddress, address);

    if (state.scratchDwords == 0) {
        writer.SetComputeScratchSize(0, 0);
    } else if (const Status status = device.Get<ComputeScratch>()->Bind(state.scratchDwords);
               status != Status::Ok) {
        return status;
    }
    WriteRegisters(writer, state);
    for (const UserDataEntry& entry : state.userData) WriteUserData(writer, ProgramStage::Compute, entry);
    return Status::Ok;
}

Status RunComputeProgram(PacketWriter& writer, const ComputeProgramCode& program, OwnedSurface& uploaded,
                         const DispatchSize& size) {
    if (!uploaded) {
        const Status status = Upload(writer.Device(), program.code, uploaded);
        if (status != Status::Ok) return status;
    }
    // The registers whose values stand in the container, in its order.
    constexpr uint32_t kNumbers[] = {kResources, kLimits, reg::kComputeThreads, reg::kComputeThreads + 1,
                                     reg::kComputeThreads + 2};
    std::array<RegisterValue, std::size(kNumbers)> registers;
    for (size_t i = 0; i < registers.size(); ++i) registers[i] = {kNumbers[i], program.registers[i]};
    const HwSurface& plane = *uploaded->MainPlane();
    const Status status = WriteComputeState(writer, {.allocation = plane.allocation,
                                                     .address = plane.GetGpuAddress(),
                                                     .registers = registers,
                                                     .userData = program.userData,
                                                     .localBytes = size.localBytes,
                                                     .scratchDwords = program.scratchDwords});
    if (status != Status::Ok) return status;
    const auto& [x, y, z] = size.threads;
    writer.SetComputeThreadCounts(static_cast<uint16_t>(x), static_cast<uint16_t>(y),
                                  static_cast<uint16_t>(z));
    writer.SetPrimitiveType(1);  // points; dispatches need a type, too
    writer.WriteDispatchDirect(size.groups[0], size.groups[1], size.groups[2]);
    // There is no buffer if the host has refused one, or memory that the commands reference.
    return writer.Context().HasRoomFor(0) ? Status::Ok : Status::Failed;
}

}  // namespace mmd
