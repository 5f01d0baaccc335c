#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "addressing/addressing.h"
#include "addressing/swizzled_addressing.h"

namespace mmd {

// The hardware's numbers of swizzle modes, which say how a surface's elements are scattered in memory. A name
// has the size of the blocks, and the order of elements in a block: Z is for depth, S standard, D for
// displays, and R rotated or for render targets. With X or T, blocks are also spread over the GPU's pipes and
// memory banks.
constexpr uint32_t kModeLinear = 0;
constexpr uint32_t kMode256S = 1;
constexpr uint32_t kMode256D = 2;
constexpr uint32_t kMode256R = 3;
constexpr uint32_t kMode4kZ = 4;
constexpr uint32_t kMode4kS = 5;
constexpr uint32_t kMode4kD = 6;
constexpr uint32_t kMode64kZ = 8;
constexpr uint32_t kMode64kS = 9;
constexpr uint32_t kMode64kD = 10;
constexpr uint32_t kModeVarS = 13;  ///< blocks of a size that the driver chooses
constexpr uint32_t kMode64kST = 17;
constexpr uint32_t kMode64kDT = 18;
constexpr uint32_t kMode4kSX = 21;
constexpr uint32_t kMode4kDX = 22;
constexpr uint32_t kMode64kZX = 24;
constexpr uint32_t kMode64kSX = 25;
constexpr uint32_t kMode64kDX = 26;
constexpr uint32_t kMode64kRX = 27;

/// A GPU with swizzle modes. All fields of `config` are base-2 logarithms, as in the GPU's register.
struct SwizzledGpu {
    uint32_t family = 143;
    uint32_t revision = 200;
    SwizzleConfig config{.pipes = 3, .interleave = 8, .banks = 2, .engines = 1, .backendsPerEngine = 1};
    uint32_t varBlockLog2 = 0;
};

/// The GPU as text, for messages of failed tests.
std::string Describe(const SwizzledGpu& gpu);

SurfaceAddressingCreateInput CreateInput(const SwizzledGpu& gpu);

/// The row as text: "x3^y3^z0" for an address bit that is the XOR of three coordinate bits, "0" for an unused
/// one.
std::string RowText(std::span<const uint64_t> row);

/// Creates the addressing library for this GPU. Fails the test if that isn't possible.
std::unique_ptr<SwizzledAddressing> CreateSwizzled(const SwizzledGpu& gpu);

}  // namespace mmd
