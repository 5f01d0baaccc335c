#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace sim {

/// A compute kernel of an application outside this build. The simulated GPU runs C++ functions instead of
/// machine code. Such kernels have no samplers, no local memory, and no offset of their work items.
struct OutsideKernel {
    enum class Kind : uint8_t { Number, Buffer, ReadImage, WriteImage };

    struct Argument {
        std::string name{};
        Kind kind = Kind::Buffer;
    };

    /// An argument as the kernel gets it.
    struct Value {
        uint32_t number = 0;            ///< an integer, or the bits of a `float`
        std::span<std::byte> memory{};  ///< of a buffer or an image; the size of a buffer is a multiple of 4
        uint32_t width = 0;             ///< of an image, in elements
        uint32_t height = 0;
        uint32_t pitch = 0;  ///< bytes from one row to the next
    };
    using Values = std::span<const Value>;
    using Items = std::array<uint32_t, 3>;  ///< number of work items in each dimension

    std::string name{};
    std::vector<Argument> arguments{};
    /// Called once for all work items of a launch.
    std::function<void(Values values, const Items& items)> run{};
};

/// Stands for a real GPU's compiler: registers the kernel with the simulated GPU until the process ends, and
/// returns the container from which applications create it (`mmd/compute_container.h`).
__attribute__((visibility("default"))) std::vector<std::byte> Compile(OutsideKernel kernel);

}  // namespace sim
