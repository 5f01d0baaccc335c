#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "kernels/shader/user_data.h"
#include "programs/shaders/names.h"

namespace mmd {

/// The code of one stage (vertex, pixel or compute), and the registers that it needs while it runs.
struct ShaderStage {
    std::span<const uint32_t> code{};
    std::span<const RegisterValue> shaderRegisters{};
    std::span<const RegisterValue> contextRegisters{};
    std::span<const UserDataEntry> userData{};
};

/// The register that tells how many registers a vertex program may use.
inline constexpr uint32_t kVertexResourceWord = 0x2C4A;

/// The vector registers in which a vertex program expects one of its inputs.
struct FetchTarget {
    uint32_t firstRegister = 0;
    uint32_t components = 0;
};

/// How a pixel program exports its colours. Each target format needs other instructions, which the GPU copies
/// into the program before it draws. Offsets count dwords from the start of the code:
///
///     0           the program, with instructions for one format of each target, at `places`
///     variants    the instructions for all formats of the first target, then of the next one
///     formatWord  a dword with the formats that are in place, then a flag for the GPU's own use
struct ColorExports {
    static constexpr uint32_t kFormats = 10;  ///< formats that a target can ask for (`ExportFormat`)

    std::span<const uint32_t> places{};
    uint32_t length = 0;  ///< dwords of the instructions for one target and format
    uint32_t variants = 0;
    uint32_t formatWord = 0;
};

/// What tools learn about a program.
struct ProgramStatistics {
    uint32_t vectorInstructions = 0;
    uint32_t memoryInstructions = 0;
    uint32_t scalarInstructions = 0;
    uint32_t vectorRegisters = 0;
};

/// A GPU program that draws (a vertex and a pixel program) or computes.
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
    uint32_t localBytes = 0;                   ///< memory that each group of threads shares
    uint32_t scratchDwords = 0;                ///< memory that each thread has for itself
    std::span<const uint32_t> bindingSlots{};  ///< of resources, in the order in which passes bind them
};

/// Groups of GPUs with the same programs, each named after its first family or revision.
enum class ShaderTable : uint8_t { From110, From125, From130, From130c, From141, From143a, From143b };

/// The programs of each group, sorted by their number.
extern const std::array<std::span<const ShaderProgram>, 7> kShaderTables;

}  // namespace mmd
