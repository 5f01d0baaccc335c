#include "addressing/bit_row.h"

#include <bit>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace mmd::bit_row_test {
namespace {

// A row has one entry for each bit of an element's address: the coordinate bits that are XORed for it.

constexpr uint64_t X(uint32_t bit) { return CoordBit(Axis::X, bit); }
constexpr uint64_t Y(uint32_t bit) { return CoordBit(Axis::Y, bit); }

/// An 8 x 8 block of 2-byte elements. Its upper address bits depend on each other, and on x bits outside the
/// block.
const BitRow kRow(std::vector<uint64_t>{0, X(0), Y(0), X(1) ^ Y(1), X(2) ^ Y(2) ^ X(3), Y(1) ^ X(4), Y(2)});

TEST(AddressBitRow, ConvertsCoordinatesToAddressesAndBack) {
    const uint64_t block = LowCoordBits(Axis::X, 3) | LowCoordBits(Axis::Y, 3);
    ASSERT_EQ(RowRank(kRow, block), 6u);
    for (uint32_t y = 0; y < 8; ++y) {
        for (uint32_t x = 0; x < 32; ++x) {
            const uint64_t coord = PackCoord({.x = x, .y = y});
            EXPECT_EQ(SolveRow(kRow, EvaluateRow(kRow, coord), block, coord & ~block), coord);
        }
    }
    EXPECT_EQ(SolveRow(kRow, 1, block), std::nullopt) << "no element starts at an odd byte";
}

TEST(AddressBitRow, HasALowerRankIfElementsShareAnAddress) {
    const BitRow colliding(std::vector<uint64_t>{X(0) ^ Y(0), X(1), X(0) ^ X(1) ^ Y(0)});
    EXPECT_EQ(RowRank(colliding, X(0) | X(1) | Y(0)), 2u);
    EXPECT_EQ(RowRank(colliding, X(0) | X(1)), 2u);
}

TEST(AddressBitRow, FindsTheCoordinatesOfAddressesForRandomFullRankRows) {
    std::mt19937_64 random(7);
    int solved = 0;
    for (int round = 0; round < 500; ++round) {
        BitRow row;
        for (int i = 0; i < 24; ++i) row.Append(random());
        const uint64_t free = random() & random() & random();  // the unknown coordinate bits, about 8
        if (RowRank(row, free) != static_cast<uint32_t>(std::popcount(free))) continue;
        const uint64_t coord = random();
        EXPECT_EQ(SolveRow(row, EvaluateRow(row, coord), free, coord), coord);
        ++solved;
    }
    EXPECT_GT(solved, 400);  // else too little was tested
}

TEST(AddressBitRow, XorOfTheTablesForXAndYIsTheAddress) {
    std::vector<uint32_t> xs(100), ys(70);
    FillAxisTable(kRow, Axis::X, xs);
    FillAxisTable(kRow, Axis::Y, ys);
    for (uint32_t y = 0; y < ys.size(); ++y) {
        for (uint32_t x = 0; x < xs.size(); ++x) {
            ASSERT_EQ(xs[x] ^ ys[y], EvaluateRow(kRow, PackCoord({.x = x, .y = y})));
        }
    }
}

TEST(AddressBitRow, InsertShiftsHigherBitsUp) {
    BitRow row(std::vector<uint64_t>{1, 2, 3});
    row.Insert(/*at=*/1, 9);
    row.Insert(/*at=*/4, 8);
    EXPECT_EQ(std::vector<uint64_t>(row.begin(), row.end()), (std::vector<uint64_t>{1, 9, 2, 3, 8}));
}

}  // namespace
}  // namespace mmd::bit_row_test
