#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/views/format.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Where a channel that a program reads comes from: a component of the element, or a constant.
enum class Channel : uint8_t { Zero = 0, One = 1, X = 4, Y = 5, Z = 6, W = 7 };

/// A two-dimensional plane in GPU memory that a program reads or writes.
struct Image {
    std::span<std::byte> memory{};  // all rows, from the first element on
    uint64_t address = 0;
    uint32_t width = 0;   // elements
    uint32_t height = 0;  // rows
    uint32_t pitch = 0;   // bytes from one row to the next
    // Elements in the last row, if the memory ends inside it.
    std::optional<uint32_t> lastWidth{};
    Format format{};
    std::array<Channel, 4> channels{};
};

/// Reads an image descriptor of eight dwords. Returns nothing, with a fault, if it is invalid.
std::optional<Image> ReadImage(const Work& work, std::span<const uint32_t, 8> descriptor);

constexpr uint32_t kTargets = 8;

/// Reads the registers of a colour target. They only have an upper limit for the height; the target ends with
/// its allocation.
std::optional<Image> ReadTarget(const Work& work, const RegisterFile& registers, uint32_t index);
bool IsTargetBound(const RegisterFile& registers, uint32_t index);

}  // namespace sim
