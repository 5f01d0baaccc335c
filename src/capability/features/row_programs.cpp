#include "capability/features/row_programs.h"

#include <algorithm>

#include "kernels/library/kernel_set.h"
#include "kernels/shader/shader_program.h"
#include "kernels/shader/shader_rules.h"
#include "programs/kernels/kernel_name.h"

namespace mmd {
namespace {

using programs::Shader;

bool HasShader(GpuVariant gpu, Shader shader) {
    const auto& programs = kShaderTables[static_cast<size_t>(ShaderRules::Of(gpu).table)];
    return std::ranges::binary_search(programs, shader, {}, &ShaderProgram::shader);
}

}  // namespace

/// Whether the GPU has the shader or kernel for the feature of this row, a switch or slider of the panel.
bool HasProgramOf(VqRow row, GpuVariant gpu) {
    switch (row) {
        case VqRow::ChromaCorrector:
            return HasShader(gpu, Shader::CorrectChroma);
        case VqRow::CS2DispLogo:
            return HasShader(gpu, Shader::BlendLogo);
        case VqRow::DeintPullDown:
            return KernelSet::Of(gpu).Find(KernelName::CompareFields);
        default:
            return true;
    }
}

}  // namespace mmd
