#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "kernels/shader/user_data.h"
#include "programs/shaders/names.h"

namespace mmd {

/// The code of one stage, and what its registers hold while it runs.
struct ShaderStage {
    std::span<const uint32_t> code{};
    std::span<const RegisterValue> shaderRegisters{};
    std::span<const RegisterValue> contextRegisters{};
    std::span<const UserDataEntry> userData{};
};

/// The register that grants a vertex program its own registers.
inline constexpr uint32_t kVertexResourceWord = 0x2C4A;

/// Vector registers in which a vertex program expects one of its inputs.
struct FetchTarget {
    uint32_t firstRegister = 0;
    uint32_t components = 0;
};

/// A pixel program exports each colour in the form that the bound target wants. Its code carries the
/// instructions for all forms behind its end, then a word with the forms that it exports now, and a flag. All
/// places count dwords from the start of the code.
struct ColorExports {
    static constexpr uint32_t kForms = 10;

    std::span<const uint32_t> places{};  ///< of each target's instructions
    uint32_t length = 0;                 ///< of the instructions for one target
    uint32_t variants = 0;               ///< those of the first target in all forms, then the next one's
    uint32_t formWord = 0;
};

struct ProgramStatistics {
    uint32_t vectorInstructions = 0;
    uint32_t memoryInstructions = 0;
    uint32_t scalarInstructions = 0;
    uint32_t vectorRegisters = 0;
};

/// A GPU program that draws or computes.
struct ShaderProgram {
    programs::Shader shader{};
    bool isCompute = false;
    ProgramStatistics statistics{};  ///< of the pixel or compute program

    ShaderStage vertex{};
    std::span<const FetchTarget> inputs{};  ///< of the vertex program
    ShaderStage pixel{};
    uint32_t interpolants = 0;  ///< the pixel program's inputs: the first outputs of the vertex program
    ColorExports exports{};

    ShaderStage compute{};
    uint32_t localBytes = 0;     ///< memory that a group of threads shares
    uint32_t scratchDwords = 0;  ///< memory of each thread
    std::span<const uint32_t> bindingSlots{};
};

/// GPUs that have the same programs, by the first family or revision of each.
enum class ShaderTable : uint8_t { From110, From125, From130, From130c, From141, From143a, From143b };

/// The programs of each table, by number.
extern const std::array<std::span<const ShaderProgram>, 7> kShaderTables;

}  // namespace mmd
