#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

// GPUs find an element's address by XORing bits of its coordinates. This file has the arithmetic for that.
//
// A set of coordinate bits is a 64-bit value with 16 bits for each axis: x lowest, then y, z and the sample.
// PackCoord packs an element's coordinates in the same way, so an AND picks a set's bits out of them.

namespace mmd {

/// The coordinates that select one element of a surface. Z is the slice.
enum class Axis : uint32_t { X, Y, Z, Sample };

/// The position of an element, or a size: columns, rows, slices and samples.
struct ElementCoord {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
    uint32_t sample = 0;

    bool operator==(const ElementCoord&) const = default;
};

constexpr uint32_t kBitsPerAxis = 16;

/// The base-2 logarithm, rounded down; 0 for 0.
constexpr uint32_t Log2(uint32_t value) { return std::bit_width(std::max(value, 1u)) - 1; }

/// The set that holds just bit `bit` of `axis`.
constexpr uint64_t CoordBit(Axis axis, uint32_t bit) {
    return uint64_t{1} << (kBitsPerAxis * static_cast<uint32_t>(axis) + bit);
}
/// CoordBit with short names, for equations that are written out: `X(3) ^ Y(3)`.
namespace coord_bit {
constexpr uint64_t X(uint32_t bit) { return CoordBit(Axis::X, bit); }
constexpr uint64_t Y(uint32_t bit) { return CoordBit(Axis::Y, bit); }
}  // namespace coord_bit

/// The set of the lowest `count` bits of `axis`, at most 16.
constexpr uint64_t LowCoordBits(Axis axis, uint32_t count) {
    return ((uint64_t{1} << count) - 1) << (kBitsPerAxis * static_cast<uint32_t>(axis));
}

constexpr uint64_t PackCoord(const ElementCoord& coord) {
    return uint64_t{coord.x & 0xFFFF} | uint64_t{coord.y & 0xFFFF} << 16 | uint64_t{coord.z & 0xFFFF} << 32 |
           uint64_t{coord.sample & 0xFFFF} << 48;
}

constexpr ElementCoord UnpackCoord(uint64_t packed) {
    const auto lane = [packed](uint32_t shift) { return static_cast<uint32_t>(packed >> shift) & 0xFFFF; };
    return {.x = lane(0), .y = lane(16), .z = lane(32), .sample = lane(48)};
}

/// How a tile or block scatters its elements: for each address bit, lowest first, the set of coordinate bits
/// whose XOR gives it. The functions below take any sequence of sets, so constant tables need no copy.
class BitRow {
public:
    static constexpr size_t kCapacity = 64;

    constexpr BitRow() = default;
    constexpr explicit BitRow(std::span<const uint64_t> sets) {
        for (const uint64_t set : sets) Append(set);
    }
    constexpr BitRow(std::initializer_list<uint64_t> sets) : BitRow(std::span(sets.begin(), sets.size())) {}

    /// Adds an address bit above the others. Bits past the capacity are lost.
    constexpr void Append(uint64_t set) { Insert(size_, set); }

    /// Adds an address bit at index `position`, at most size(), and moves the bits from there on up by one.
    constexpr void Insert(size_t position, uint64_t set) {
        if (size_ < kCapacity) ++size_;
        for (size_t i = size_; i-- > position + 1;) sets_[i] = sets_[i - 1];
        if (position < kCapacity) sets_[position] = set;
    }

    constexpr size_t size() const { return size_; }
    constexpr const uint64_t* data() const { return sets_.data(); }
    constexpr const uint64_t* begin() const { return data(); }
    constexpr const uint64_t* end() const { return data() + size_; }
    constexpr uint64_t operator[](size_t i) const { return sets_[i]; }
    constexpr uint64_t& operator[](size_t i) { return sets_[i]; }

private:
    std::array<uint64_t, kCapacity> sets_{};
    size_t size_ = 0;
};

/// The address that the row gives an element. `coord` comes from PackCoord.
uint64_t EvaluateRow(std::span<const uint64_t> row, uint64_t coord);

/// The number of independent address bits that the coordinate bits in `free` feed. All elements that differ
/// only in those bits have different addresses exactly if this is the number of bits in `free`.
uint32_t RowRank(std::span<const uint64_t> row, uint64_t free);

/// Inverts EvaluateRow: finds the coordinate bits in `free` that lead to `address`, the others as in `known`.
/// Returns the packed coordinate, or nothing if no element has it. Free bits that don't matter are 0.
std::optional<uint64_t> SolveRow(std::span<const uint64_t> row, uint64_t address, uint64_t free,
                                 uint64_t known = 0);

/// Fills the table of one axis. An XOR of one entry for each axis replaces EvaluateRow, at one load each.
void FillAxisTable(std::span<const uint64_t> row, Axis axis, std::span<uint32_t> table);

}  // namespace mmd
