#include "addressing/swizzled_equation.h"

#include <bit>

// Swizzle patterns and address equations both say which coordinate bits are XORed to give each offset bit in
// a block: patterns by a set, equations by up to three terms, the first of which belongs to this bit alone.

namespace mmd {
namespace {

constexpr uint64_t kSliceBits = LowCoordBits(Axis::Z, kBitsPerAxis);

uint64_t LowestBit(uint64_t bits) { return bits & -bits; }

}  // namespace

AddressEquation StartEquation(size_t numBits, uint32_t elementLog2) {
    AddressEquation equation{.numBits = static_cast<uint32_t>(numBits)};
    for (uint32_t bit = 0; bit < elementLog2; ++bit) equation.addr[bit] = MakeAddressTerm(Axis::X, bit);
    return equation;
}

uint8_t EquationTerm(uint64_t coordBit, uint32_t elementLog2) {
    if (coordBit == 0) return 0;
    const uint32_t position = std::countr_zero(coordBit);
    const auto axis = static_cast<Axis>(position / kBitsPerAxis);
    return MakeAddressTerm(axis, position % kBitsPerAxis + (axis == Axis::X ? elementLog2 : 0));
}

/// Turns a pattern's row into an equation. For that, finds the coordinate bit that is each address bit's own:
/// first where there is just one that can be it, then by elimination.
AddressEquation MakeEquation(std::span<const uint64_t> row, uint32_t elementLog2, BlockBits block) {
    AddressEquation equation = StartEquation(row.size(), elementLog2);
    // Adds each bit of `coordBits` as a further term. Two are enough: patterns XOR three bits at most.
    const auto addFurther = [&](size_t bit, uint64_t coordBits) {
        for (; coordBits != 0; coordBits &= coordBits - 1) {
            uint8_t& term = equation.xor1[bit] ? equation.xor2[bit] : equation.xor1[bit];
            term = EquationTerm(LowestBit(coordBits), elementLog2);
        }
    };

    // A coordinate bit that stands alone, or is the only one of the block, is the address bit's own. For
    // others, `candidates` has the bits among which the own one still has to be found.
    uint64_t candidates[AddressEquation::kMaxBits] = {};
    uint64_t taken = 0;  // coordinate bits that have their address bit
    for (size_t bit = elementLog2; bit < row.size(); ++bit) {
        if (std::has_single_bit(row[bit])) {
            equation.addr[bit] = EquationTerm(row[bit], elementLog2);
            taken |= row[bit];
            continue;
        }
        candidates[bit] = row[bit] & block.CoordBits();
        uint64_t outside = row[bit] & ~block.CoordBits();
        if (block.z == 0) {  // the slices of a plane keep to the last term
            equation.xor2[bit] = EquationTerm(outside & kSliceBits, elementLog2);
            outside &= ~kSliceBits;
        }
        addFurther(bit, outside);
    }

    // Remove candidates that are another bit's own, until one is left: x4^y5 gets x4 once y5 is taken.
    for (size_t pass = 0; pass < row.size(); ++pass) {
        for (size_t bit = elementLog2; bit < row.size(); ++bit) {
            if (candidates[bit] == 0) continue;
            if (!std::has_single_bit(candidates[bit])) {
                addFurther(bit, candidates[bit] & taken);
                candidates[bit] &= ~taken;
            }
            if (!std::has_single_bit(candidates[bit])) continue;
            equation.addr[bit] = EquationTerm(candidates[bit], elementLog2);
            taken |= candidates[bit];
            candidates[bit] = 0;
        }
    }
    return equation;
}

/// Each term has its axis in bits 1 and 2, and the coordinate bit's number above them (MakeAddressTerm).
uint32_t EvaluateEquation(const AddressEquation& equation, uint32_t xBytes, uint32_t y, uint32_t z) {
    const uint32_t coords[] = {xBytes, y, z};
    const auto value = [&coords](uint8_t term) {
        return term ? coords[term >> 1 & 3] >> (term >> 3) & 1 : 0;
    };
    uint32_t offset = 0;
    for (uint32_t bit = 0; bit < equation.numBits; ++bit) {
        offset |= (value(equation.addr[bit]) ^ value(equation.xor1[bit]) ^ value(equation.xor2[bit])) << bit;
    }
    return offset;
}

}  // namespace mmd
