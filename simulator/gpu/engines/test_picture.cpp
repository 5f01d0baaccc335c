/*
 * Draws and reads back a picture that carries its own data as black and white cells, and computes
 * CRC-32. `Draw` and `Read` must agree on the grid, which follows from the width alone, and on the
 * order of bits: codec, feedback number, checksum, highest bit first.
 */
#include "simulator/gpu/engines/test_picture.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint8_t kBlack = 16, kWhite = 235, kNeutral = 128;

}  // namespace

void TestPicture::Draw(const DecodeTarget& target) const {
    const uint32_t width = target.Width(), height = target.Height();
    if (width == 0 || height == 0) return;
    std::vector<uint8_t> luma(size_t{width} * height);
    // A ramp from 64 to at most 159, between the two colours of the cells.
    for (size_t i = 0; i < luma.size(); ++i) luma[i] = static_cast<uint8_t>(64 + 96 * (i % width) / width);
    const uint32_t columns = width / kCell;
    // A picture narrower than a cell gets none, and cells below the bottom edge are cut off.
    for (uint32_t cell = 0; columns > 0 && cell < kCells; ++cell) {
        const uint64_t low = uint64_t{feedbackNumber} << 32 | checksum;
        const bool set = cell < 8 ? codec >> (7 - cell) & 1 : low >> (kCells - 1 - cell) & 1;
        const uint32_t x = cell % columns * kCell, top = cell / columns * kCell;
        for (uint32_t y = top; y < std::min(top + kCell, height); ++y) {
            std::fill_n(luma.begin() + static_cast<ptrdiff_t>(size_t{width} * y + x), kCell,
                        set ? kWhite : kBlack);
        }
    }
    const std::vector<uint8_t> chroma(width, kNeutral);
    // A pitch of 0 makes every row of both chroma planes reuse this one row.
    const PlanarPicture::Plane flat{chroma.data(), 0, (width + 1) / 2, (height + 1) / 2};
    target.Store({{{{luma.data(), width, width, height}, flat, flat}}, 8});
}

TestPicture TestPicture::Read(ByteView luma, size_t pitch, uint32_t width) {
    // At least one column, to avoid dividing by zero.
    const uint32_t columns = std::max(width / kCell, 1u);
    uint64_t first = 0, rest = 0;
    for (uint32_t cell = 0; cell < kCells; ++cell) {
        // Samples the middle of the cell, away from edges that lossy coding blurs.
        const size_t y = cell / columns * kCell + kCell / 2, x = cell % columns * kCell + kCell / 2;
        const uint64_t set = ReadU8(luma, y * pitch + x) > kNeutral;
        (cell < 8 ? first : rest) = (cell < 8 ? first : rest) << 1 | set;
    }
    return {static_cast<uint8_t>(first), static_cast<uint32_t>(rest >> 32), static_cast<uint32_t>(rest)};
}

// The common reflected CRC-32, as in zlib: "123456789" gives 0xCBF43926, and no bytes give 0.
uint32_t Crc32(ByteView bytes) {
    static constexpr auto kTable = [] {
        std::array<uint32_t, 256> table{};
        for (uint32_t i = 0; i < 256; ++i) {
            table[i] = i;
            for (int bit = 0; bit < 8; ++bit) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
        }
        return table;
    }();
    uint32_t crc = UINT32_MAX;
    for (std::byte b : bytes) crc = crc >> 8 ^ kTable[(crc ^ std::to_integer<uint32_t>(b)) & 255];
    return ~crc;
}

}  // namespace sim
