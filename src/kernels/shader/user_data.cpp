/*
 * Turns one user-data entry of a program into register writes for its stage. The entry's kind is
 * first checked against the stage, then its register number is made absolute, and the kind selects
 * the call on the writer's binding table that does the writing. Nothing is kept between calls, so
 * what is bound at the time of the call counts. The check for the command buffer's address is
 * separate, and callers make it before they write.
 */
#include "kernels/shader/user_data.h"

#include "gpu/binding_table.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "services/trace.h"

namespace mmd {
namespace {

uint32_t FirstUserRegister(ProgramStage stage) {
    switch (stage) {
        case ProgramStage::Vertex: return reg::kVertexUserData;
        case ProgramStage::Pixel: return reg::kPixelUserData;
        case ProgramStage::Compute: break;
    }
    return reg::kComputeUserData;
}

/// Whether a stage's programs have this kind of user data.
bool HasKind(ProgramStage stage, UserDataKind kind) {
    using enum UserDataKind;
    // Kinds can come straight from a kernel's container, so a number without an enumerator is
    // possible. It matches no case and ends in false, as `FetchAddress` does.
    switch (kind) {
        case Buffer:
        case BufferTable:
        case ScratchTable: return true;
        case Resource:
        case Sampler:
        case ResourceTable:
        case SamplerTable: return stage != ProgramStage::Vertex;
        case VertexBuffer:
        case VertexBufferTable: return stage == ProgramStage::Vertex;
        case WritableResource:
        case WritableResourceTable: return stage == ProgramStage::Compute;
        case FetchAddress: break;  // `WriteDrawState` writes it, and doesn't ask for it here
    }
    return false;
}

}  // namespace

/// Writes the descriptor that `entry` asks for, or the address of a table of descriptors. Kinds that the
/// stage doesn't have are logged and left out.
void WriteUserData(PacketWriter& writer, ProgramStage stage, const UserDataEntry& entry) {
    using enum UserDataKind;
    if (!HasKind(stage, entry.kind)) return TraceFailure(TraceCategory::Bindings);
    const BindingTable& table = writer.Bindings();
    // Entries count from their stage's first register: 2 in a pixel program becomes
    // `kPixelUserData` + 2.
    const uint32_t first = FirstUserRegister(stage) + entry.firstRegister;
    const uint32_t count = entry.registers, slot = entry.slot;
    const bool isVertex = stage == ProgramStage::Vertex, isCompute = stage == ProgramStage::Compute;
    switch (entry.kind) {
        case Resource: return table.WriteResource(first, count, slot);
        case Sampler: return table.WriteSampler(first, count, slot);
        case Buffer:
            // Pixel and compute programs share one call, and only `first` tells them apart.
            return isVertex ? table.WriteVertexStageBuffer(first, count, slot)
                            : table.WriteBuffer(first, count, slot);
        case VertexBuffer: return table.WriteVertexBuffer(first, count, slot);
        case WritableResource: return table.WriteWritableResource(first, count, slot);
        // Tables hold all entries of their kind, so `slot` plays no part from here on.
        case ResourceTable: return table.WriteResourceTable(first, count);
        case SamplerTable: return table.WriteSamplerTable(first, count);
        case BufferTable:
            return isVertex ? table.WriteVertexStageBufferTable(first, count)
                            : table.WriteBufferTable(first, count);
        case VertexBufferTable: return table.WriteVertexBufferTable(first, count);
        case WritableResourceTable: return table.WriteWritableResourceTable(first, count);
        case ScratchTable:
            if (isCompute) return table.WriteComputeBufferTable(first, count);
            return writer.SetShRegRange(first, std::array<uint32_t, 2>{});  // an address of 0: no table
        case FetchAddress: break;                                           // left out above
    }
}

// An address of 0 stands for unknown. `WriteDrawState` asks before its first packet, so a failure
// leaves no half-written state.
bool KnowsCommandBuffer(const PacketWriter& writer) {
    if (writer.Context().StreamAddress() != 0) return true;
    TraceFailure(TraceCategory::Commands);
    return false;
}

}  // namespace mmd
