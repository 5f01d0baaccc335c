#include "kernels/shader/shader_rules.h"

#include <algorithm>
#include <iterator>

namespace mmd {
namespace {

/// The rules for a range of GPUs, from the one after the row before to `last`.
struct Row {
    GpuVariant last;
    ShaderRules rules;
};

/// Columns: last, table, instructions, packets, gpuCopies (as the CPU can't write code).
constexpr Row kRows[] = {
    {GpuVariant::Gpu110c, {ShaderTable::From110, InstructionSet::From110, PacketSet::From110, true}},
    {GpuVariant::Gpu120b, {ShaderTable::From110, InstructionSet::From110, PacketSet::From120, true}},
    {GpuVariant::Gpu125b, {ShaderTable::From125, InstructionSet::From110, PacketSet::From120, true}},
    {GpuVariant::Gpu130b, {ShaderTable::From130, InstructionSet::From130, PacketSet::From120, true}},
    {GpuVariant::Gpu130c, {ShaderTable::From130c, InstructionSet::From130, PacketSet::From120, false}},
    {GpuVariant::Gpu135b, {ShaderTable::From130, InstructionSet::From130, PacketSet::From120, true}},
    {GpuVariant::Gpu135c, {ShaderTable::From130, InstructionSet::From130, PacketSet::From120, false}},
    {GpuVariant::Gpu142b, {ShaderTable::From141, InstructionSet::From130, PacketSet::From141, false}},
    {GpuVariant::Gpu143a, {ShaderTable::From143a, InstructionSet::From143, PacketSet::From143, false}},
    {GpuVariant::Gpu146, {ShaderTable::From143b, InstructionSet::From143, PacketSet::From143, false}},
};
static_assert(std::rbegin(kRows)->last == GpuVariant::Newest, "the last row is also for the newest variant");

}  // namespace

const ShaderRules& ShaderRules::Of(GpuVariant gpu) {
    return std::ranges::lower_bound(kRows, gpu, {}, &Row::last)->rules;
}

}  // namespace mmd
