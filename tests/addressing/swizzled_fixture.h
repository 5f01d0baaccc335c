#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "addressing/addressing.h"
#include "addressing/swizzled_addressing.h"

namespace mmd {

struct SwizzledGpu {
    uint32_t family = 143;
    uint32_t revision = 200;
    SwizzleConfig config{.pipes = 3, .interleave = 8, .banks = 2, .engines = 1, .backendsPerEngine = 1};
    uint32_t varBlockLog2 = 0;
};

std::string Describe(const SwizzledGpu& gpu);

SurfaceAddressingCreateInput CreateInput(const SwizzledGpu& gpu);

/// The row as text: "x3^y3^z0" for an address bit that is the XOR of three coordinate bits, "0" for an unused
/// one.
std::string RowText(std::span<const uint64_t> row);

std::unique_ptr<SwizzledAddressing> CreateSwizzled(const SwizzledGpu& gpu);

}  // namespace mmd
