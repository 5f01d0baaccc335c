#include "shader_code.h"

#include <algorithm>

#include "resource_words.h"

namespace progpack {
namespace {

using programs::Code;
using programs::ComputeShader;
using programs::DrawnShader;
using programs::UserData;
using programs::VertexProgram;

constexpr uint32_t kForms = 10;  // export formats of a render target
constexpr uint32_t kHalfFloats = 4, kFullFloats = 9;

uint32_t CountUserRegisters(const std::vector<UserEntry>& entries) {
    uint32_t count = 0;
    for (const UserEntry& entry : entries) count = std::max(count, entry.firstRegister + entry.registers);
    return count;
}

void BeginCode(StageCode& stage, programs::Stage kind, uint32_t number) {
    stage.code.push_back(Word(Code::Program, uint32_t(kind)));
    stage.code.push_back(number);
    for (const UserEntry& entry : stage.userData)
        stage.code.push_back(
            programs::UserDataRange{entry.kind, uint8_t(entry.firstRegister), uint8_t(entry.slot)}.ToWord());
}

/// Descriptors are put directly into the user registers as long as they fit. Otherwise the images' move into
/// a table in memory, and if that isn't enough, the samplers' too.
std::vector<UserEntry> PixelUserData(const DrawnShader& shader, uint32_t registers) {
    constexpr uint32_t kFirst = 4, kImage = 8, kOther = 4;
    const uint32_t room = registers - kFirst, constants = shader.constants ? kOther : 0;
    const uint32_t samplers = kOther * shader.samplers;
    const bool imagesFit = kImage * shader.images + samplers + constants <= room;
    const bool samplersFit = samplers + constants <= room;
    std::vector<UserEntry> entries;
    uint32_t next = kFirst;
    const auto add = [&](UserData kind, uint32_t slot, uint32_t size) {
        entries.push_back({kind, slot, next, size});
        next += size;
    };
    if (!imagesFit) entries.push_back({UserData::ResourceTable, 0, 2, 2});
    for (uint32_t i = 0; imagesFit && i < shader.images; ++i) add(UserData::Resource, i, kImage);
    for (uint32_t i = 0; samplersFit && i < shader.samplers; ++i) add(UserData::Sampler, i, kOther);
    if (shader.constants) add(UserData::Buffer, 0, kOther);
    if (!samplersFit) add(UserData::SamplerTable, 0, 2);
    return entries;
}

/// The instructions that output the colour of a render target in one of the export formats.
std::vector<uint32_t> ExportCode(uint32_t target, uint32_t form, uint32_t dwords) {
    std::vector<uint32_t> code(dwords, Word(Code::Nop));
    if (form == 0 && target != 0) return code;
    const uint32_t operands = target << 8 | form;
    if (form >= 4 && form <= 8) code[0] = code[1] = Word(Code::Pack, operands);
    const uint32_t isLast = target == 0 ? 1 : 0;
    code[dwords - 2] = Word(Code::Export, isLast << 16 | operands);
    code[dwords - 1] = 0;
    return code;
}

std::vector<UserEntry> ComputeUserData(const ComputeShader& shader) {
    using enum UserData;
    const uint32_t written = shader.slots.empty() ? 12 : shader.slots[0];
    switch (shader.layout) {
        case programs::ComputeLayout::C1:
            return {{WritableResourceTable, 0, 2, 2}, {Buffer, 0, 4, 4}, {Buffer, 1, 8, 4}};
        case programs::ComputeLayout::C2:
            return {{ResourceTable, 0, 2, 2},
                    {Sampler, 0, 4, 4},
                    {WritableResourceTable, 0, 8, 2},
                    {BufferTable, 0, 10, 2}};
        case programs::ComputeLayout::C3:
            return {{ResourceTable, 0, 2, 2},
                    {Sampler, 0, 4, 4},
                    {WritableResource, written, 8, 4},
                    {BufferTable, 0, 12, 2}};
        case programs::ComputeLayout::C4:
            return {{ResourceTable, 0, 2, 2},
                    {Buffer, 0, 4, 4},
                    {Buffer, 1, 8, 4},
                    {SamplerTable, 0, 12, 2},
                    {WritableResourceTable, 0, 14, 2}};
        case programs::ComputeLayout::C5:
            return {{ResourceTable, 0, 2, 2},
                    {Sampler, 0, 4, 4},
                    {Buffer, 0, 8, 4},
                    {WritableResourceTable, 0, 12, 2}};
        case programs::ComputeLayout::C6: return {{WritableResourceTable, 0, 2, 2}, {Buffer, 1, 4, 4}};
        case programs::ComputeLayout::C7:
            return {{ScratchTable, 0, 0, 2},
                    {ResourceTable, 0, 2, 2},
                    {Sampler, 0, 4, 4},
                    {WritableResourceTable, 0, 8, 2},
                    {BufferTable, 0, 10, 2}};
    }
    return {};
}

}  // namespace

std::vector<Input> InputsOf(VertexProgram program) {
    if (program != VertexProgram::Layers) return {{4, 1}};  // the vertex number
    std::vector<Input> inputs{{4, 4}};  // the position, then texture coordinates in each layer
    for (uint32_t i = 1; i < 8; ++i) inputs.push_back({4 * (i + 1), 2});
    return inputs;
}

StageCode PackVertexProgram(const DrawnShader& shader) {
    const bool hasLayers = shader.vertex == VertexProgram::Layers;
    const uint32_t outputs = hasLayers ? 4 : std::max<uint32_t>(shader.inputs, 1);
    const uint32_t inputs = uint32_t(InputsOf(shader.vertex).size());
    StageCode stage;
    stage.userData = {{UserData::FetchSubroutine, 0, 0, 2}, {UserData::VertexBufferTable, 0, 2, 2}};
    if (!hasLayers) stage.userData.push_back({UserData::Buffer, 0, 8, 4});
    stage.code = {Word(Code::CallFetch, 0)};
    BeginCode(stage, programs::Stage::Vertex, uint32_t(shader.vertex));
    stage.code.push_back(Word(Code::End));
    const uint32_t userRegisters = hasLayers ? 6 : CountUserRegisters(stage.userData);
    stage.shaderRegisters = {{0x2C4A, ResourceWord(4 * (inputs + 1))},
                             {0x2C4B, UserRegisterWord(userRegisters)}};
    stage.contextRegisters = {{0xA1B1, 2 * (outputs - 1)}, {0xA1C3, 4}};
    return stage;
}

StageCode PackPixelProgram(const DrawnShader& shader, const ShaderGpu& gpu, Exports& exports,
                           Statistics& statistics) {
    const uint32_t targets = shader.targets, dwords = gpu.exportDwords;
    const uint32_t samples = std::max(shader.samples, shader.images);
    const programs::Shader code = shader.codeOf != programs::Shader::None ? shader.codeOf : shader.shader;
    StageCode stage;
    stage.userData = PixelUserData(shader, gpu.userRegisters);
    BeginCode(stage, programs::Stage::Pixel, CodeNumberOf(code));
    for (uint32_t i = 0; i < samples; ++i)
        stage.code.push_back(Word(Code::Sample, i % shader.images << 8 | 4));

    // Shaders with eight targets are never patched, so they start with the format of full precision.
    const uint32_t stored = targets == 8 ? kFullFloats : kHalfFloats;
    exports.places.resize(targets);
    for (uint32_t target = targets; target-- > 0;) {
        exports.places[target] = uint32_t(stage.code.size());
        const auto site = ExportCode(target, stored, dwords);
        stage.code.insert(stage.code.end(), site.begin(), site.end());
    }
    stage.code.push_back(Word(Code::End));

    exports.variants = uint32_t(stage.code.size());
    uint32_t forms = 0;
    for (uint32_t target = 0; target < targets; ++target) {
        forms |= stored << 4 * target;
        for (uint32_t form = 0; form < kForms; ++form) {
            const auto variant = ExportCode(target, form, dwords);
            stage.code.insert(stage.code.end(), variant.begin(), variant.end());
        }
    }
    exports.formWord = PlaceFormWord(uint32_t(stage.code.size()));
    stage.code.resize(exports.formWord + 2);
    stage.code[exports.formWord] = forms;

    const uint32_t vectorRegisters = 4 * (uint32_t{shader.inputs} + shader.images + 1);
    statistics = {stored == kHalfFloats ? 2 * targets : 0, samples + targets,
                  uint32_t(stage.userData.size()) + 1, vectorRegisters};
    stage.shaderRegisters = {{0x2C0A, ResourceWord(vectorRegisters)},
                             {0x2C0B, UserRegisterWord(CountUserRegisters(stage.userData))}};
    stage.contextRegisters = {{0xA1B4, uint32_t(shader.place)},
                              {0xA1B3, uint32_t(shader.place)},
                              {0xA1B6, shader.inputs},
                              {0xA08F, targets == 8 ? ~0u : (1u << 4 * targets) - 1},
                              {0xA203, 0x10},
                              {0xA1C4, 0},
                              {0xA1B8, 0}};
    return stage;
}

StageCode PackComputeProgram(const ComputeShader& shader, Statistics& statistics) {
    StageCode stage;
    stage.userData = ComputeUserData(shader);
    BeginCode(stage, programs::Stage::Compute, CodeNumberOf(shader.shader));
    if (shader.localBytes != 0 && !shader.passSetsLocalBytes)
        stage.code.push_back(Word(Code::SharedMemory, shader.localBytes));
    stage.code.push_back(Word(Code::End));
    const uint32_t vectorRegisters = 4 * (uint32_t(shader.slots.size()) + 1);
    statistics = {0, 0, uint32_t(stage.userData.size()) + 1, vectorRegisters};
    stage.shaderRegisters = {
        {0x2E12, ResourceWord(vectorRegisters)},
        {0x2E13, ComputeLimitWord(CountUserRegisters(stage.userData)) | (shader.scratchDwords != 0 ? 1u : 0)},
        {0x2E07, shader.threadsAcross},
        {0x2E08, shader.threadsDown},
        {0x2E09, 1}};
    return stage;
}

}  // namespace progpack
