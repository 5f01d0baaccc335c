#include "simulator/gpu/shading/shader_arguments.h"

#include <algorithm>

namespace sim {

Texture ShaderArguments::Sampled(uint32_t unit) const {
    const auto image = bindings_.FindImage(unit);
    // With two samplers, unit 5 gets sampler 1; with 0, it gets sampler 5.
    const auto sampler = bindings_.FindSampler(samplers_ != 0 ? std::min(unit, samplers_ - 1) : unit);
    if (image && sampler) return Texture(*image, *sampler);
    Refuse();
    return Texture({});
}

Texture ShaderArguments::Loaded(uint32_t unit) const {
    const auto image = bindings_.FindImage(unit);
    if (!image) Refuse();
    return Texture(image.value_or(Image{}));
}

Texture ShaderArguments::Written(uint32_t slot) const {
    const auto image = bindings_.FindWritableImage(slot);
    if (!image) Refuse();
    return Texture(image.value_or(Image{}));
}

Buffer ShaderArguments::Memory(uint32_t slot) const {
    const auto buffer = bindings_.FindWritableBuffer(slot);
    if (!buffer) Refuse();
    return buffer.value_or(Buffer{});
}

std::array<float, 4> ShaderArguments::Constant(uint32_t index, uint32_t block) const {
    std::array<float, 4> value{};
    const auto buffer = bindings_.FindBuffer(block);
    if (!buffer) Refuse();
    const size_t start = index * sizeof(value);
    // Register 2 takes bytes 32 to 47, so the block needs 48. A register past the end stays zero
    // and, unlike an unbound block, doesn't refuse the program.
    if (buffer && start + sizeof(value) <= buffer->memory.size())
        std::memcpy(value.data(), &buffer->memory[start], sizeof(value));
    return value;
}

void ShaderArguments::CopyRecord(uint32_t block, std::span<std::byte> record) const {
    const auto buffer = bindings_.FindBuffer(block);
    if (buffer && buffer->memory.size() >= record.size()) {
        std::ranges::copy(buffer->memory.first(record.size()), record.begin());
        return;
    }
    // Only a bound block that is too short gets this report; both cases leave the record as it
    // was.
    if (buffer)
        bindings_.GetWork().Report(FaultKind::OutOfBounds, buffer->address, "a shader needs ", record.size(),
                                   " bytes of constants");
    Refuse();
}

}  // namespace sim
