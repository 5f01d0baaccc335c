#include <algorithm>
#include <bit>
#include <string_view>

#include "addressing/family141_addressing.h"
#include "addressing/pattern_rules.h"
#include "addressing/swizzled_equation.h"

// Swizzle patterns of families 141 and 142: which coordinate bits are XORed for each bit of an element's
// offset in a block. They are named x0, y2 or z1, lowest offset bit first. Thin blocks hold one slice, thick
// ones several. Spread modes XOR further bits onto those that choose pipe and bank, parallel parts of memory.

namespace mmd {
namespace {

/// For elements of 1, 2, 4, 8 and 16 bytes, the order of the coordinate bits at the bottom of a block.
using Tiles = std::array<BitRow, 5>;

/// Reads the names of the coordinate bits. An empty string means that there are no such elements.
constexpr Tiles ParseTiles(const std::array<std::string_view, 5>& names) {
    Tiles tiles;
    for (uint32_t elementLog2 = 0; elementLog2 < tiles.size(); ++elementLog2) {
        if (!names[elementLog2].empty()) tiles[elementLog2] = ParseRow(names[elementLog2], elementLog2);
    }
    return tiles;
}

// The lowest 256 bytes of thin blocks, for each element size.
constexpr Tiles kDepthTiles = ParseTiles({"x0 y0 x1 y1 x2 y2 y3 x3", "x0 y0 x1 y1 x2 y2 x3",
                                          "x0 y0 x1 y1 y2 x2", "x0 y0 x1 y1 x2", "x0 y0 y1 x1"});
constexpr Tiles kStandardTiles = ParseTiles({"x0 x1 x2 x3 y0 y1 y2 y3", "x0 x1 x2 y0 y1 y2 x3",
                                             "x0 x1 y0 y1 y2 x2", "x0 y0 y1 x1 x2", "y0 y1 x0 x1"});
constexpr Tiles kDisplayTiles = ParseTiles({"x0 x1 x2 y1 y0 y2 x3 y3", "x0 x1 x2 y0 y1 y2 x3",
                                            "x0 x1 y0 x2 y1 y2", "x0 y0 x1 x2 y1", "x0 y0 x1 y1"});
constexpr Tiles kRotatedTiles = ParseTiles(
    {"y0 y1 y2 x1 x0 x2 x3 y3", "y0 y1 y2 x0 x1 x2 x3", "y0 y1 x0 y2 x1 x2", "y0 x0 y1 x1 x2", ""});

// The lowest KiB of thick blocks.
constexpr Tiles kThickDepthTiles =
    ParseTiles({"x0 y0 x1 y1 z0 z1 x2 z2 y2 x3", "x0 y0 x1 y1 z0 z1 z2 y2 x2", "x0 y0 x1 z0 y1 z1 y2 x2",
                "x0 y0 z0 x1 z1 y1 x2", "x0 y0 z0 z1 y1 x1"});
constexpr Tiles kThickStandardTiles =
    ParseTiles({"x0 x1 x2 x3 y0 y1 z0 z1 z2 y2", "x0 x1 x2 y0 y1 z0 z1 z2 y2", "x0 x1 y0 y1 z0 z1 y2 x2",
                "x0 y0 y1 z0 z1 x1 x2", "y0 y1 z0 z1 x0 x1"});

/// The order of the coordinate bits at the bottom of a block, which depends on the mode's type.
const Tiles& TilesFor(SwizzleType type, bool thick) {
    if (thick) return type == SwizzleType::Depth ? kThickDepthTiles : kThickStandardTiles;
    switch (type) {
        case SwizzleType::Depth: return kDepthTiles;
        case SwizzleType::Display: return kDisplayTiles;
        case SwizzleType::Render: return kRotatedTiles;
        default: return kStandardTiles;
    }
}

BitRow SampleBits(uint32_t count) {
    BitRow row;
    for (uint32_t bit = 0; bit < count; ++bit) row.Append(CoordBit(Axis::Sample, bit));
    return row;
}

}  // namespace

/// The order of coordinate bits in an offset, before any XOR. Above those of the tables, the axes alternate.
BitRow Family141Addressing::PlainSequence(SwizzleType type, bool thick, uint32_t elementLog2, uint32_t size) {
    BitRow row = TilesFor(type, thick)[elementLog2];
    if (row.size() != 0) ExtendRow(row, thick ? "zyx" : "yx", size);
    return row;
}

/// How many bits of an offset choose pipe and bank, from the pipe interleave to the end of the block.
/// `config_` has logarithms. The bits for engines count as the pipe's.
Family141Addressing::XorBits Family141Addressing::GetXorBits(uint32_t swizzleMode) const {
    if (!Mode(swizzleMode).spread) return {};
    const uint32_t room = BlockLog2(swizzleMode) - config_.interleave;
    const uint32_t pipe = std::min(room, config_.pipes + config_.engines);
    return {.pipe = pipe, .bank = std::min(room - pipe, config_.banks)};
}

/// Takes the plain order of coordinate bits, adds the sample's, and XORs higher ones onto pipe and bank bits.
Family141Addressing::Pattern Family141Addressing::BuildPattern(ResourceKind kind, uint32_t swizzleMode,
                                                               uint32_t elementLog2,
                                                               uint32_t fragmentsLog2) const {
    const SwizzleMode mode = Mode(swizzleMode);
    const bool thick = IsThick(kind, swizzleMode);
    const uint32_t size = BlockLog2(swizzleMode);
    const auto [pipe, bank] = GetXorBits(swizzleMode);
    const uint32_t pipeStart = config_.interleave, bankStart = pipeStart + pipe;
    // Each bit that chooses pipe or bank is XORed with one or two higher bits, all of them below bit `reach`.
    // That can lie beyond the block, unless the mode is spread within its blocks.
    const uint32_t partners = thick ? 2 : 1;
    const uint32_t reach =
        mode.IsSpreadByPosition()
            ? std::max({size, pipeStart + pipe + partners * pipe, bankStart + bank + partners * bank})
            : size;

    // Volumes in display order have the order of standard modes.
    const bool displayVolume = kind == ResourceKind::Volume && mode.type == SwizzleType::Display;
    Pattern pattern;
    BitRow& plain = pattern.plain;
    plain = PlainSequence(displayVolume ? SwizzleType::Standard : mode.type, thick, elementLog2, reach);
    if (plain.size() == 0) return pattern;

    // Depth has the samples of an element side by side. Other types have them at the top of the block,
    // instead of coordinate bits, or XORed onto these if the block's position helps to choose the pipe.
    const BitRow samples = SampleBits(fragmentsLog2);
    for (size_t i = 0; i < samples.size(); ++i) {
        if (mode.type == SwizzleType::Depth) {
            plain.Insert(elementLog2 + i, samples[i]);
        } else {
            uint64_t& set = plain[size - samples.size() + i];
            set = mode.IsSpreadByPosition() ? set ^ samples[i] : samples[i];
        }
    }

    BitRow& row = pattern.row;
    row = BitRow(std::span(plain).first(size));
    // XORs each of the `count` bits from `start` on with `partners` bits from above all of them, in reverse
    // order. For two bits from 8 on, these are 8^11 and 9^10, or in thick blocks 8^12^13 and 9^10^11.
    const auto xorHigherBits = [&](uint32_t start, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            for (uint32_t k = 0; k < partners; ++k) {
                const uint32_t partner = start + count + partners * (count - i) - 1 - k;
                if (partner < reach) row[start + i] ^= plain[partner];
            }
        }
    };
    xorHigherBits(pipeStart, pipe);
    xorHigherBits(bankStart, bank);
    // Slices begin on different pipes and banks.
    if (mode.IsSpreadByPosition() && !thick && fragmentsLog2 == 0) {
        for (uint32_t i = 0; i < pipe; ++i) row[pipeStart + i] ^= CoordBit(Axis::Z, pipe - 1 - i);
        for (uint32_t i = 0; i < bank; ++i) row[bankStart + i] ^= CoordBit(Axis::Z, pipe + bank - 1 - i);
    }
    return pattern;
}

BitRow Family141Addressing::FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                                           uint32_t fragments) const {
    const SwizzleMode mode = Mode(swizzleMode);
    const bool forPlanesOnly = mode.block == SwizzleMode::Block::Bytes256 || mode.type == SwizzleType::Render;
    if (mode.block <= SwizzleMode::Block::Linear || elementLog2 > 4 || fragments > 8) return {};
    if (kind == ResourceKind::Volume && forPlanesOnly) return {};
    return BuildPattern(kind, swizzleMode, elementLog2, kind == ResourceKind::Volume ? 0 : Log2(fragments))
        .row;
}

/// Turns a pattern into an equation: each address bit's plain coordinate bit, then up to two XORed onto it.
std::optional<AddressEquation> Family141Addressing::BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                                  uint32_t elementLog2) const {
    const bool depthOrder = Mode(swizzleMode).type == SwizzleType::Depth;
    // These have no equation, though ComputeSurfaceAddress can address them.
    if (kind == ResourceKind::Plane && elementLog2 == 4 && depthOrder) return std::nullopt;
    if (FindPatternRow(kind, swizzleMode, elementLog2, /*fragments=*/1).size() == 0) return std::nullopt;

    const bool thick = IsThick(kind, swizzleMode);
    const Pattern pattern = BuildPattern(kind, swizzleMode, elementLog2, /*fragmentsLog2=*/0);
    AddressEquation equation = StartEquation(pattern.row.size(), elementLog2);
    for (size_t bit = elementLog2; bit < pattern.row.size(); ++bit) {
        equation.addr[bit] = EquationTerm(pattern.plain[bit], elementLog2);
        // The bits that are XORed on follow, the highest first, then that of the slice.
        uint64_t rest = pattern.row[bit] ^ pattern.plain[bit];
        // Thick blocks XOR two bits onto one. `xor1` is the higher, or empty if the block ends below it.
        const bool halfPair = thick && std::has_single_bit(rest);
        const auto add = [&](uint64_t coordBit) {
            auto& terms = halfPair || equation.xor1[bit] ? equation.xor2 : equation.xor1;
            terms[bit] = EquationTerm(coordBit, elementLog2);
            rest ^= coordBit;
        };
        for (size_t above = pattern.plain.size(); above-- > 0;) {
            if (rest & pattern.plain[above]) add(pattern.plain[above]);
        }
        if (rest != 0) add(rest);
    }
    return equation;
}

}  // namespace mmd
