#pragma once

#include <cstdint>
#include <span>

#include "addressing/addressing.h"
#include "addressing/swizzled_mode.h"

// Callers read engine 13's swizzle patterns as equations: which coordinate bits are XORed to give each offset
// bit in a block. There, x counts bytes, so its lowest bits lie inside an element of 2^elementLog2 bytes.

namespace mmd {

/// An equation of `numBits` address bits, of which only those inside an element are filled in.
AddressEquation StartEquation(size_t numBits, uint32_t elementLog2);

/// The term for a coordinate bit; 0 gives none. Equations count x in bytes, not in elements.
uint8_t EquationTerm(uint64_t coordBit, uint32_t elementLog2);

/// Turns a pattern into an equation. The first term of each address bit is the coordinate bit of the block
/// that belongs to it alone; the others are those XORed onto it.
AddressEquation MakeEquation(std::span<const uint64_t> row, uint32_t elementLog2, BlockBits block);

/// The offset of a byte inside its block.
uint32_t EvaluateEquation(const AddressEquation& equation, uint32_t xBytes, uint32_t y, uint32_t z);

}  // namespace mmd
