#include "addressing/bit_row.h"

#include <bit>

namespace mmd {
namespace {

/// Solves linear equations over XOR. Each has a pivot, a bit in no other equation, that gives the solution.
class XorSystem {
public:
    /// Adds the equation "the XOR of the bits in `unknowns` is `value`". False if it contradicts the others.
    bool Add(uint64_t unknowns, bool value) {
        for (size_t i = 0; i < count_; ++i) {
            // Replace the pivots that are known already.
            if (unknowns & equations_[i].pivot) {
                unknowns ^= equations_[i].unknowns;
                value ^= equations_[i].value;
            }
        }
        // Nothing left: it followed from the others, or contradicts them.
        if (!unknowns) return !value;
        // The lowest unknown bit becomes the pivot, and leaves the other equations.
        const Equation added{.unknowns = unknowns, .pivot = unknowns & -unknowns, .value = value};
        for (size_t i = 0; i < count_; ++i) {
            if (equations_[i].unknowns & added.pivot) {
                equations_[i].unknowns ^= added.unknowns;
                equations_[i].value ^= added.value;
            }
        }
        equations_[count_++] = added;
        return true;
    }

    uint32_t Rank() const { return static_cast<uint32_t>(count_); }

    /// The solution in which each bit that the equations leave open is 0.
    uint64_t Solution() const {
        uint64_t bits = 0;
        for (size_t i = 0; i < count_; ++i) bits |= equations_[i].value ? equations_[i].pivot : 0;
        return bits;
    }

private:
    struct Equation {
        uint64_t unknowns = 0;
        uint64_t pivot = 0;
        bool value = false;
    };

    std::array<Equation, 64> equations_;  // one for each unknown bit at most
    size_t count_ = 0;
};

bool Parity(uint64_t bits) { return std::popcount(bits) & 1; }

}  // namespace

uint64_t EvaluateRow(std::span<const uint64_t> row, uint64_t coord) {
    uint64_t address = 0;
    for (size_t i = 0; i < row.size(); ++i) address |= uint64_t{Parity(row[i] & coord)} << i;
    return address;
}

uint32_t RowRank(std::span<const uint64_t> row, uint64_t free) {
    XorSystem system;
    for (const uint64_t set : row) system.Add(set & free, /*value=*/false);
    return system.Rank();
}

std::optional<uint64_t> SolveRow(std::span<const uint64_t> row, uint64_t address, uint64_t free,
                                 uint64_t known) {
    known &= ~free;
    XorSystem system;
    for (size_t i = 0; i < row.size(); ++i) {
        const bool addressBit = address >> i & 1;
        if (!system.Add(row[i] & free, addressBit ^ Parity(row[i] & known))) return std::nullopt;
    }
    return system.Solution() | known;
}

void FillAxisTable(std::span<const uint64_t> row, Axis axis, std::span<uint32_t> table) {
    if (table.empty()) return;
    std::array<uint32_t, kBitsPerAxis> contribution{};
    for (uint32_t bit = 0; bit < kBitsPerAxis; ++bit) {
        contribution[bit] = static_cast<uint32_t>(EvaluateRow(row, CoordBit(axis, bit)));
    }
    table[0] = 0;
    for (size_t i = 1; i < table.size(); ++i) {
        // The entry without its lowest bit is there already.
        const size_t lowestBit = std::countr_zero(i);
        table[i] = table[i & (i - 1)] ^ (lowestBit < kBitsPerAxis ? contribution[lowestBit] : 0);
    }
}

}  // namespace mmd
