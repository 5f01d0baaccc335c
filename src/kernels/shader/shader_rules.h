#pragma once

#include "gpu/gpu_variant.h"
#include "gpu/packet_rules.h"
#include "kernels/shader/fetch_subroutine.h"
#include "kernels/shader/shader_program.h"

namespace mmd {

/// What tells the programs of one GPU from those of another.
struct ShaderRules {
    ShaderTable table{};
    InstructionSet instructions{};
    PacketSet packets{};
    bool gpuCopies = false;  ///< code lies where the CPU can't write

    static const ShaderRules& Of(GpuVariant gpu);
};

}  // namespace mmd
