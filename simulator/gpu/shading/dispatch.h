#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "programs/dispatch_block.h"
#include "programs/kernels/kernel.h"
#include "simulator/gpu/shading/bindings.h"
#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"
#include "simulator/gpu/work.h"

namespace sim {

/// A launch of a compute program.
struct Dispatch {
    const Work& work;
    const Bindings& bindings;
    programs::DispatchBlock block{};
    std::array<uint32_t, 3> offset{};           // position of the first work item
    const programs::Kernel* kernel = nullptr;   // null for a compute shader
    std::span<const std::byte> arguments = {};  // memory with a kernel's arguments
};

/// A kernel's arguments by their names. If the kernel's declaration has no argument of this name and type,
/// that is a fault, and the program doesn't run.
class Arguments {
public:
    class Argument;

    explicit Arguments(const Dispatch& dispatch) : dispatch_(dispatch) {}

    Argument operator[](std::string_view name) const;
    /// An image that is read through one of the kernel's samplers.
    Texture Sampled(std::string_view name, uint32_t sampler = 0) const;
    /// Whether the kernel has this argument: similar kernels share a program here, and some lack arguments of
    /// others.
    bool Has(std::string_view name) const;
    programs::Kernel::Name Kernel() const { return dispatch_.kernel->name; }
    /// Number of work items in each dimension.
    const std::array<uint32_t, 3>& Items() const { return dispatch_.block.globalSize; }
    bool AreValid() const { return areValid_; }

private:
    struct Found {
        programs::Argument row;
        programs::ArgumentPlace place;
    };

    std::optional<Found> Find(std::string_view name) const;
    Texture GetTexture(std::string_view name, const std::optional<Sampler>& sampler = {}) const;
    Buffer GetBuffer(std::string_view name) const;
    void GetValue(std::string_view name, programs::ValueType type, uint32_t width,
                  std::span<std::byte> value) const;
    void Refuse(std::string_view name, std::string_view reason) const;

    const Dispatch& dispatch_;
    mutable bool areValid_ = true;
};

/// Converts itself to the type that the program needs, such as `Texture` or `float`.
class Arguments::Argument {
public:
    Argument(const Arguments& arguments, std::string_view name) : arguments_(arguments), name_(name) {}

    operator Texture() const { return arguments_.GetTexture(name_); }
    operator Buffer() const { return arguments_.GetBuffer(name_); }
    operator float() const { return std::array<float, 1>(*this)[0]; }
    operator uint32_t() const { return std::array<uint32_t, 1>(*this)[0]; }
    operator int32_t() const { return std::array<int32_t, 1>(*this)[0]; }
    template <typename T, size_t kWidth>
    operator std::array<T, kWidth>() const {
        std::array<T, kWidth> value{};
        arguments_.GetValue(name_, TypeOf(T{}), kWidth, std::as_writable_bytes(std::span(value)));
        return value;
    }

private:
    static constexpr programs::ValueType TypeOf(float) { return programs::ValueType::Float; }
    static constexpr programs::ValueType TypeOf(uint32_t) { return programs::ValueType::Uint; }
    static constexpr programs::ValueType TypeOf(int32_t) { return programs::ValueType::Int; }
    static constexpr programs::ValueType TypeOf(uint8_t) { return programs::ValueType::Uchar; }

    const Arguments& arguments_;
    const std::string_view name_;
};

/// Whether large pictures are computed on several cores. Tests switch it off, since they run in parallel
/// themselves.
inline bool useManyCores = true;

/// Calls `run(first, last)` for groups of rows on several cores, or once for all rows if there is little to
/// do.
void ForEachBand(uint32_t rows, uint32_t columns, const std::function<void(uint32_t, uint32_t)>& run);

/// Calls the program for all items of the dispatch, in spans.
template <typename Program>
void RunSpans(const Dispatch& dispatch, const Program& program) {
    const auto& [width, height, depth] = dispatch.block.globalSize;
    ForEachBand(height, width, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = first; y < last; ++y)
            for (uint32_t x = 0; x < width; x += kSpan)
                program(Span{dispatch.offset[0] + x, dispatch.offset[1] + y, std::min(kSpan, width - x)});
    });
}

/// The function of a kernel that is such a program: a class that is made from `Arguments` and called for
/// spans.
template <typename Program>
void RunKernel(const Dispatch& dispatch) {
    const Arguments arguments(dispatch);
    const Program program(arguments);
    if (arguments.AreValid()) RunSpans(dispatch, program);
}

/// Runs the compute program that the registers name, for so many groups.
void RunDispatch(const Work& work, const RegisterFile& registers, std::array<uint32_t, 3> groups);

}  // namespace sim
