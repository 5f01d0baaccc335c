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

}  // namespace

/// Writes the descriptor that `entry` asks for, or the address of a table of descriptors. Kinds that the
/// stage doesn't have are logged and left out.
void WriteUserData(PacketWriter& writer, ProgramStage stage, const UserDataEntry& entry) {
    const BindingTable& table = writer.Bindings();
    const uint32_t first = FirstUserRegister(stage) + entry.firstRegister;
    const uint32_t count = entry.registers, slot = entry.slot;
    const bool isVertex = stage == ProgramStage::Vertex, isCompute = stage == ProgramStage::Compute;
    switch (entry.kind) {
        case UserDataKind::Resource:
            if (!isVertex) return table.WriteResource(first, count, slot);
            break;
        case UserDataKind::Sampler:
            if (!isVertex) return table.WriteSampler(first, count, slot);
            break;
        case UserDataKind::Buffer:
            return isVertex ? table.WriteVertexStageBuffer(first, count, slot)
                            : table.WriteBuffer(first, count, slot);
        case UserDataKind::VertexBuffer:
            if (isVertex) return table.WriteVertexBuffer(first, count, slot);
            break;
        case UserDataKind::WritableResource:
            if (isCompute) return table.WriteWritableResource(first, count, slot);
            break;
        case UserDataKind::ResourceTable:
            if (!isVertex) return table.WriteResourceTable(first, count);
            break;
        case UserDataKind::SamplerTable:
            if (!isVertex) return table.WriteSamplerTable(first, count);
            break;
        case UserDataKind::BufferTable:
            return isVertex ? table.WriteVertexStageBufferTable(first, count)
                            : table.WriteBufferTable(first, count);
        case UserDataKind::VertexBufferTable:
            if (isVertex) return table.WriteVertexBufferTable(first, count);
            break;
        case UserDataKind::WritableResourceTable:
            if (isCompute) return table.WriteWritableResourceTable(first, count);
            break;
        case UserDataKind::ScratchTable:
            if (isCompute) return table.WriteComputeBufferTable(first, count);
            return writer.SetShRegRange(first, std::array<uint32_t, 2>{});  // an address of 0: no table
        case UserDataKind::FetchAddress:  // `WriteDrawState` writes it, and doesn't ask for it here
            break;
    }
    TraceFailure(TraceCategory::Bindings);
}

bool KnowsCommandBuffer(const PacketWriter& writer) {
    if (writer.Context().StreamAddress() != 0) return true;
    TraceFailure(TraceCategory::Commands);
    return false;
}

}  // namespace mmd
