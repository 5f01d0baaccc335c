#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "services/status.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

/// Four words for the place `index` of a program's constants.
struct ConstantRegister {
    uint32_t index = 0;
    std::array<uint32_t, 4> value{};
};
static_assert(sizeof(ConstantRegister) == 20);

/// How many places a block needs for these constants.
uint32_t CountConstantRegisters(std::span<const ConstantRegister> constants);
/// Puts each constant at its place; the last one of a place stays.
void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants);

}  // namespace mmd
