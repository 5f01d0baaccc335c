#pragma once

#include <cstdint>
#include <span>

#include "addressing/addressing.h"
#include "addressing/bit_row.h"
#include "addressing/swizzled_mode.h"

// Swizzle patterns in the form that callers of the library read. There x counts bytes, so the lowest x bits
// are those of the byte inside an element of 2^elementLog2 bytes.

namespace mmd {

/// An equation that has only the terms of the byte inside the element.
AddressEquation StartEquation(size_t numBits, uint32_t elementLog2);

/// The term for one coordinate bit, or none.
uint8_t EquationTerm(uint64_t coordBit, uint32_t elementLog2);

/// Turns a pattern row into an equation. The first term of an address bit is the bit of the block that it
/// stands for, the others are those XORed onto it.
AddressEquation MakeEquation(std::span<const uint64_t> row, uint32_t elementLog2, BlockBits block);

/// The offset inside the block.
uint32_t EvaluateEquation(const AddressEquation& equation, uint32_t xBytes, uint32_t y, uint32_t z);

}  // namespace mmd
