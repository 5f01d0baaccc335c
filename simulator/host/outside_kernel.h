#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace sim {

/// A kernel of an application's on the simulated GPU, which runs C++ in place of machine code. It has no
/// samplers and no local memory, and doesn't learn the offset of its items.
struct OutsideKernel {
    enum class Kind : uint8_t { Number, Buffer, ReadImage, WriteImage };

    struct Argument {
        std::string name{};
        Kind kind = Kind::Buffer;
    };

    /// What the kernel finds in an argument's place.
    struct Value {
        uint32_t number = 0;            ///< 32 bits: a whole number, or those of a `float`
        std::span<std::byte> memory{};  ///< of a buffer or an image; sizes of buffers end with whole words
        uint32_t width = 0;             ///< of an image, in elements
        uint32_t height = 0;
        uint32_t pitch = 0;  ///< bytes from row to row
    };
    using Values = std::span<const Value>;
    using Items = std::array<uint32_t, 3>;

    std::string name{};
    std::vector<Argument> arguments{};
    /// Runs once for all items that the application has asked for.
    std::function<void(Values values, const Items& items)> run{};
};

/// Stands for the compiler of a real GPU: gives the simulated one the kernel, until the process ends, and
/// answers a container with it (mmd/compute_container.h).
__attribute__((visibility("default"))) std::vector<std::byte> Compile(OutsideKernel kernel);

}  // namespace sim
