#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "simulator/gpu/shading/bindings.h"
#include "simulator/gpu/shading/dispatch.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// Takes what a shader reads and writes, by its unit, slot or register. What isn't bound is a fault, and the
/// program then doesn't run.
class ShaderArguments {
public:
    /// Images behind the last sampler use that; 0 for one sampler each.
    explicit ShaderArguments(const Bindings& bindings, uint32_t samplers = 0)
        : bindings_(bindings), samplers_(samplers) {}

    Texture Sampled(uint32_t unit) const;
    /// An image of which the program only loads elements.
    Texture Loaded(uint32_t unit) const;
    Texture Written(uint32_t slot) const;
    /// What a pass binds as a buffer, for reading or writing.
    Buffer Memory(uint32_t slot) const;
    /// A register of a block of constants. Those that nobody has written are 0.
    std::array<float, 4> Constant(uint32_t index, uint32_t block = 0) const;
    /// A compute shader's whole record. Registers that nobody has written are a fault.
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
