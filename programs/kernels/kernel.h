#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "programs/list.h"

namespace programs {

enum class KernelName : uint32_t;

/// The codes by which containers name the type of a value.
enum class ValueType : uint8_t { Int = 4, Uchar = 6, Uint = 8, Float = 10, Image = 19 };

enum class ArgumentKind : uint8_t {
    Value,
    ReadImage,
    WriteImage,
    Buffer,     ///< memory that the kernel reads or writes by offset
    Constants,  ///< memory that it only reads
    Local,      ///< memory that the threads of a group share; the launcher chooses its size
};

struct Argument {
    std::string_view name;
    ArgumentKind kind{};
    ValueType type{};
    uint8_t width = 1;  ///< values in a vector; for memory, how many make one element
};

// The arguments of a kernel, by what its launcher passes.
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

/// Samplers that a kernel brings along. All of them clamp to the edge; some count texels in place of parts of
/// the image, which the program alone knows.
enum class KernelSampler : uint8_t { NearestTexel = 20, LinearTexel = 36, Linear = 37 };

/// A compute program, as its launcher and the GPU see it.
struct Kernel {
    using Name = KernelName;

    Name name{};
    List<Argument, 54> arguments{};
    List<KernelSampler, 3> samplers{};
    std::array<uint32_t, 3> groupSize{};  ///< 0: the launcher may choose
    uint32_t localBytes = 0;              ///< beside that of `Local` arguments
};

constexpr uint32_t kArgumentBlockBytes = 1024;

/// Where a dispatch finds an argument.
struct ArgumentPlace {
    uint32_t offset = 0;  ///< in the argument block
    uint32_t bytes = 0;   ///< taken there
    uint32_t slot = 0;    ///< of images and memory, in the table of their kind
};

constexpr uint32_t SizeOf(ValueType type) { return type == ValueType::Uchar ? 1 : 4; }

constexpr uint32_t BytesInBlock(const Argument& argument) {
    switch (argument.kind) {
        case ArgumentKind::ReadImage:
        case ArgumentKind::WriteImage:
            return 32;
        case ArgumentKind::Buffer:
        case ArgumentKind::Constants:
            return 8;
        case ArgumentKind::Local:
            return 4;
        case ArgumentKind::Value:
            break;
    }
    // Long vectors of small values lie in groups of four, each with 16 bytes of its own.
    const bool isSpread = SizeOf(argument.type) < 4 && argument.width > 4;
    return isSpread ? argument.width / 4u * 16 : argument.width * SizeOf(argument.type);
}

/// Calls `visit(argument, place)` for each argument in order. Everybody learns the layout from here.
template <typename Visit>
constexpr void ForEachArgument(const Kernel& kernel, Visit visit) {
    uint32_t offset = 0;
    uint32_t readImage = 0, writeImage = 0;
    uint32_t constants = 2;  // behind the dispatch constants and the argument block
    uint32_t buffer = 12;    // behind all written images, whose table they share
    for (const Argument& argument : kernel.arguments) {
        ArgumentPlace place{offset, BytesInBlock(argument)};
        switch (argument.kind) {
            case ArgumentKind::ReadImage:
                place.slot = readImage++;
                break;
            case ArgumentKind::WriteImage:
                place.slot = writeImage++;
                break;
            case ArgumentKind::Buffer:
                place.slot = buffer++;
                break;
            case ArgumentKind::Constants:
                place.slot = constants++;
                break;
            case ArgumentKind::Value:
            case ArgumentKind::Local:
                break;
        }
        visit(argument, place);
        offset += (place.bytes + 15) / 16 * 16;
    }
}

}  // namespace programs
