#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "simulator/gpu/shading/bindings.h"
#include "simulator/gpu/shading/dispatch.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// What a shader reads and writes, by the number of its unit, slot or register. If something isn't bound,
/// that is a fault, and the program doesn't run.
class ShaderArguments {
public:
    /// `samplers`: number of samplers; images after the last one use the last one. 0: each image has its own.
    explicit ShaderArguments(const Bindings& bindings, uint32_t samplers = 0)
        : bindings_(bindings), samplers_(samplers) {}

    Texture Sampled(uint32_t unit) const;
    /// An image that is read without a sampler.
    Texture Loaded(uint32_t unit) const;
    Texture Written(uint32_t slot) const;
    /// A buffer that is read or written.
    Buffer Memory(uint32_t slot) const;
    /// A constant register of a block; 0 if it was never written.
    std::array<float, 4> Constant(uint32_t index, uint32_t block = 0) const;
    /// All constants of a compute shader as a structure. It is a fault if some are missing.
    template <typename T>
    T Record(uint32_t block = 1) const {
        T record{};
        CopyRecord(block, std::as_writable_bytes(std::span(&record, 1)));
        return record;
    }
    bool AreValid() const { return areValid_; }

protected:
    void Refuse() const { areValid_ = false; }

private:
    void CopyRecord(uint32_t block, std::span<std::byte> record) const;

    const Bindings& bindings_;
    const uint32_t samplers_;
    mutable bool areValid_ = true;
};

/// The function of a compute shader: a class that is made from `ShaderArguments` and called for spans.
template <typename Program>
void RunShader(const Dispatch& dispatch) {
    const ShaderArguments arguments(dispatch.bindings);
    const Program program(arguments);
    if (arguments.AreValid()) RunSpans(dispatch, program);
}

}  // namespace sim
