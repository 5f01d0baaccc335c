#pragma once

#include "gpu/gpu_variant.h"
#include "gpu/packet_rules.h"
#include "kernels/shader/fetch_subroutine.h"
#include "kernels/shader/shader_program.h"

namespace mmd {

/// In what the programs of a GPU, and the commands that run them, differ from those of others.
struct ShaderRules {
    ShaderTable table{};
    InstructionSet instructions{};
    PacketSet packets{};
    bool gpuCopies = false;  ///< the CPU can't write code to its place, so the GPU copies it

    static const ShaderRules& Of(GpuVariant gpu);
};

}  // namespace mmd
