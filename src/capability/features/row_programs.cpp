#include "capability/features/row_programs.h"

#include <algorithm>

#include "kernels/library/kernel_set.h"
#include "kernels/shader/shader_program.h"
#include "kernels/shader/shader_rules.h"

namespace mmd {
namespace {

bool HasShader(GpuVariant gpu, uint32_t index) {
    const auto& programs = kShaderTables[static_cast<size_t>(ShaderRules::Of(gpu).table)];
    return std::ranges::binary_search(programs, index, {}, &ShaderProgram::index);
}

bool HasKernel(GpuVariant gpu, KernelName name) {
    const auto& kernels = KernelSet::Of(gpu).kernels;
    return std::ranges::find(kernels, name, &KernelSet::Kernel::name) != kernels.end();
}

}  // namespace

bool HasProgramOf(VqRow row, GpuVariant gpu) {
    constexpr uint32_t kCorrectsChroma = 141, kDrawsLogo = 86;
    switch (row) {
        case VqRow::ChromaCorrector:
            return HasShader(gpu, kCorrectsChroma);
        case VqRow::CS2DispLogo:
            return HasShader(gpu, kDrawsLogo);
        case VqRow::DeintPullDown:
            return HasKernel(gpu, KernelName::CompareFields);
        default:
            return true;
    }
}

}  // namespace mmd
