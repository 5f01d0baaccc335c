#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "programs/list.h"

namespace programs {

// How kernels, the GPU programs for computing, are declared. tools/progpack writes each kernel into a
// container with the names and types of its arguments; the library launches it with values for these names;
// and the simulated GPU finds them in the same places.

enum class KernelName : uint32_t;

/// Types of values, with the numbers that containers have for them.
enum class ValueType : uint8_t { Int = 4, Uchar = 6, Uint = 8, Float = 10, Image = 19 };

/// What an argument is.
enum class ArgumentKind : uint8_t {
    Value,
    ReadImage,
    WriteImage,
    Buffer,     ///< memory that the kernel reads or writes
    Constants,  ///< memory that it only reads
    Local,      ///< memory that the threads of a group share; the launcher sets its size
};

/// An argument of a kernel. Containers have its name, so it never changes.
struct Argument {
    std::string_view name;
    ArgumentKind kind{};
    ValueType type{};
    uint8_t width = 1;  ///< number of values in a vector; for memory, in an element
};

// Short forms for the tables of kernels: a read or written image; values or vectors of 32-bit integers,
// floats and bytes; memory, with the type of its elements.
constexpr Argument Read(std::string_view name) { return {name, ArgumentKind::ReadImage, ValueType::Image}; }
constexpr Argument Write(std::string_view name) { return {name, ArgumentKind::WriteImage, ValueType::Image}; }
constexpr Argument I32(std::string_view name, uint8_t width = 1) {
    return {name, ArgumentKind::Value, ValueType::Int, width};
}
constexpr Argument U32(std::string_view name, uint8_t width = 1) {
    return {name, ArgumentKind::Value, ValueType::Uint, width};
}
constexpr Argument F32(std::string_view name, uint8_t width = 1) {
    return {name, ArgumentKind::Value, ValueType::Float, width};
}
constexpr Argument U8(std::string_view name, uint8_t width = 1) {
    return {name, ArgumentKind::Value, ValueType::Uchar, width};
}
constexpr Argument Buffer(std::string_view name, ValueType type = ValueType::Uint, uint8_t width = 1) {
    return {name, ArgumentKind::Buffer, type, width};
}
constexpr Argument Constants(std::string_view name, ValueType type = ValueType::Float, uint8_t width = 4) {
    return {name, ArgumentKind::Constants, type, width};
}
constexpr Argument Local(std::string_view name) { return {name, ArgumentKind::Local, ValueType::Uint}; }

/// Samplers that a kernel needs, with their numbers in containers. All clamp to the image's edge. `...Texel`
/// ones take coordinates in texels, the last one from 0 to 1.
enum class KernelSampler : uint8_t { NearestTexel = 20, LinearTexel = 36, Linear = 37 };

/// A kernel's declaration.
struct Kernel {
    using Name = KernelName;

    Name name{};
    List<Argument, 54> arguments{};
    List<KernelSampler, 3> samplers{};
    std::array<uint32_t, 3> groupSize{};  ///< threads of a group; 0: the launcher chooses
    uint32_t localBytes = 0;              ///< memory that a group shares, besides `Local` arguments
};

/// All arguments of a launch are in a block of memory of this size.
constexpr uint32_t kArgumentBlockBytes = 1024;

/// Where a launched kernel finds an argument.
struct ArgumentPlace {
    uint32_t offset = 0;  ///< bytes from the start of the argument block
    uint32_t bytes = 0;   ///< taken there
    uint32_t slot = 0;    ///< for images and memory: index in the table of their kind
};

constexpr uint32_t SizeOf(ValueType type) { return type == ValueType::Uchar ? 1 : 4; }

/// Bytes that an argument takes in the argument block: its value, or a description of an image or of memory.
constexpr uint32_t BytesInBlock(const Argument& argument) {
    switch (argument.kind) {
        case ArgumentKind::ReadImage:
        case ArgumentKind::WriteImage: return 32;
        case ArgumentKind::Buffer:
        case ArgumentKind::Constants: return 8;
        case ArgumentKind::Local: return 4;
        case ArgumentKind::Value: break;
    }
    // Vectors with more than four bytes are divided into groups of four, each of which takes 16 bytes.
    const bool isSpread = SizeOf(argument.type) < 4 && argument.width > 4;
    return isSpread ? argument.width / 4u * 16 : argument.width * SizeOf(argument.type);
}

/// Calls `visit(argument, place)` for each argument in order. This defines the layout: packer, library and
/// simulated GPU all use it.
template <typename Visit>
constexpr void ForEachArgument(const Kernel& kernel, Visit visit) {
    uint32_t offset = 0;
    uint32_t readImage = 0, writeImage = 0;
    uint32_t constants = 2;  // after the dispatch constants and the argument block
    uint32_t buffer = 12;    // after written images, with which buffers share a table
    for (const Argument& argument : kernel.arguments) {
        ArgumentPlace place{offset, BytesInBlock(argument)};
        switch (argument.kind) {
            case ArgumentKind::ReadImage: place.slot = readImage++; break;
            case ArgumentKind::WriteImage: place.slot = writeImage++; break;
            case ArgumentKind::Buffer: place.slot = buffer++; break;
            case ArgumentKind::Constants: place.slot = constants++; break;
            case ArgumentKind::Value:
            case ArgumentKind::Local: break;
        }
        visit(argument, place);
        offset += (place.bytes + 15) / 16 * 16;
    }
}

}  // namespace programs
