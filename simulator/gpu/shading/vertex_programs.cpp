#include "simulator/gpu/shading/vertex_programs.h"

#include <bit>
#include <cstring>

#include "programs/shaders/shader.h"
#include "simulator/gpu/shading/bindings.h"
#include "simulator/gpu/shading/fetch_code.h"

namespace sim {
namespace {

using Record = std::array<float, 4>;

/// The program's constants, in groups of four floats; 0 after the last one.
class Constants {
public:
    explicit Constants(const Buffer& buffer) : buffer_(buffer) {}

    Record operator[](size_t index) const {
        Record record{};
        const size_t start = index * sizeof(record);
        if (start + sizeof(record) <= buffer_.memory.size())
            std::memcpy(record.data(), &buffer_.memory[start], sizeof(record));
        return record;
    }

private:
    const Buffer buffer_;
};

/// Constant i contains the position of corner i and its texture coordinates.
Vertex Quad(const Constants& constants, uint32_t corner) {
    const Record own = constants[corner], extra = constants[4];
    return {own[0], own[1], {{{own[2], own[3], extra[0], extra[1]}, extra}}};
}

/// The same, and the program also passes on the position relative to the size of the target.
Vertex PlacedQuad(const Constants& constants, uint32_t corner) {
    const Record own = constants[corner], size = constants[4];
    return {own[0], own[1], {{{own[2], own[3], own[0] / size[0], own[1] / size[1]}, size}}};
}

/// Constants 0 and 1 contain the positions of the corners, and the next ones the texture coordinates of each
/// corner in two textures.
Vertex SixCorners(const Constants& constants, uint32_t corner) {
    const Record positions = constants[corner / 2];
    const size_t half = corner % 2 * 2;
    return {positions[half], positions[half + 1], {constants[2 + corner]}};
}

/// Everything is in the vertex itself: its position, and texture coordinates for seven layers.
Vertex Layers(const VectorRegisters& inputs) {
    const auto input = [&](uint32_t index, uint32_t component) {
        return std::bit_cast<float>(inputs[4 * (index + 1) + component]);
    };
    Vertex vertex{input(0, 0), input(0, 1)};
    for (uint32_t layer = 0; layer < 7; ++layer)
        for (uint32_t i = 0; i < 2; ++i) vertex.outputs[layer / 2][layer % 2 * 2 + i] = input(layer + 1, i);
    return vertex;
}

}  // namespace

std::optional<Vertex> RunVertexProgram(const Work& work, const RegisterFile& registers,
                                       const ProgramCode& program, uint32_t vertex) {
    using programs::VertexProgram;
    if (program.stage != programs::Stage::Vertex || !program.fetchRegister) {
        work.Report(FaultKind::UnknownProgram, program.number, "no vertex program");
        return std::nullopt;
    }
    const auto inputs = RunFetchCode(work, registers, *program.fetchRegister, vertex);
    if (!inputs) return std::nullopt;
    if (program.number == uint32_t(VertexProgram::Layers)) return Layers(*inputs);

    constexpr uint32_t kVertexLimits = 0x2C4B;
    const auto buffer =
        Bindings(work, registers, kVertexUserData, registers[kVertexLimits], program.userData).FindBuffer(0);
    if (!buffer) return std::nullopt;
    const Constants constants(*buffer);
    const auto corner = uint32_t(std::bit_cast<float>((*inputs)[4]));
    switch (VertexProgram(program.number)) {
        case VertexProgram::Quad: return Quad(constants, corner);
        case VertexProgram::PlacedQuad: return PlacedQuad(constants, corner);
        case VertexProgram::SixCorners: return SixCorners(constants, corner);
        default:
            work.Report(FaultKind::UnknownProgram, program.number, "no such vertex program");
            return std::nullopt;
    }
}

}  // namespace sim
