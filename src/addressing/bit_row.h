#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

namespace mmd {

/// The coordinates that select one element of a surface.
enum class Axis : uint32_t { X, Y, Z, Sample };

/// One element of a surface, counted in elements, rows, slices and samples.
struct ElementCoord {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
    uint32_t sample = 0;

    bool operator==(const ElementCoord&) const = default;
};

// A set of coordinate bits is one 64-bit word with 16 bits for each axis: x lowest, then y, z and the sample.
// The same word holds the low 16 bits of an element's coordinates, so a set picks its bits out with an AND.

constexpr uint32_t kBitsPerAxis = 16;

constexpr uint32_t Log2(uint32_t value) { return std::bit_width(std::max(value, 1u)) - 1; }

/// The set that holds just this bit of this axis.
constexpr uint64_t CoordBit(Axis axis, uint32_t bit) {
    return uint64_t{1} << (kBitsPerAxis * static_cast<uint32_t>(axis) + bit);
}
/// Short names for rows that are written out.
namespace coord_bit {
constexpr uint64_t X(uint32_t bit) { return CoordBit(Axis::X, bit); }
constexpr uint64_t Y(uint32_t bit) { return CoordBit(Axis::Y, bit); }
}  // namespace coord_bit

/// The set of an axis' lowest `count` bits, at most 16.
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

/// How a tile or block scatters its elements over memory: for each address bit, lowest first, the set of
/// coordinate bits whose XOR gives it. The functions below take any sequence of such words, so a constant
/// table's row needs no copy.
class BitRow {
public:
    static constexpr size_t kCapacity = 64;

    constexpr BitRow() = default;
    constexpr explicit BitRow(std::span<const uint64_t> words) {
        for (const uint64_t word : words) Append(word);
    }
    constexpr BitRow(std::initializer_list<uint64_t> words)
        : BitRow(std::span(words.begin(), words.size())) {}

    /// Adds an address bit at the top. Bits beyond the capacity are lost.
    constexpr void Append(uint64_t word) { Insert(size_, word); }

    /// Adds an address bit at `position`, at most size(), and moves the bits from there up by one.
    constexpr void Insert(size_t position, uint64_t word) {
        if (size_ < kCapacity) ++size_;
        for (size_t i = size_; i-- > position + 1;) words_[i] = words_[i - 1];
        if (position < kCapacity) words_[position] = word;
    }

    constexpr size_t size() const { return size_; }
    constexpr const uint64_t* data() const { return words_.data(); }
    constexpr const uint64_t* begin() const { return data(); }
    constexpr const uint64_t* end() const { return data() + size_; }
    constexpr uint64_t operator[](size_t i) const { return words_[i]; }
    constexpr uint64_t& operator[](size_t i) { return words_[i]; }

private:
    std::array<uint64_t, kCapacity> words_{};
    size_t size_ = 0;
};

/// The address bits that the row gives an element (see PackCoord).
uint64_t EvaluateRow(std::span<const uint64_t> row, uint64_t coord);

/// How many independent address bits the coordinate bits in `free` reach. All elements that differ only in
/// those bits have addresses of their own exactly when this equals the number of bits in `free`.
uint32_t RowRank(std::span<const uint64_t> row, uint64_t free);

/// Finds the coordinate bits in `free` that lead to these address bits, where the others are as in `known`.
/// Returns all bits together, or nothing when no element has this address. A free bit that the row leaves
/// undecided is 0.
std::optional<uint64_t> SolveRow(std::span<const uint64_t> row, uint64_t address, uint64_t free,
                                 uint64_t known = 0);

/// Fills the table with what each value of one coordinate contributes to a row of at most 32 bits. XOR-ing
/// the entries of all axes gives the same address bits as EvaluateRow, at the price of one load for each.
void FillAxisTable(std::span<const uint64_t> row, Axis axis, std::span<uint32_t> table);

}  // namespace mmd
