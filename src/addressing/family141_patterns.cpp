#include <algorithm>
#include <bit>
#include <string_view>

#include "addressing/family141_addressing.h"
#include "addressing/pattern_rules.h"
#include "addressing/swizzled_equation.h"

namespace mmd {
namespace {

using Tiles = std::array<BitRow, 5>;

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

const Tiles& TilesFor(SwizzleType type, bool thick) {
    if (thick) return type == SwizzleType::Depth ? kThickDepthTiles : kThickStandardTiles;
    switch (type) {
        case SwizzleType::Depth:
            return kDepthTiles;
        case SwizzleType::Display:
            return kDisplayTiles;
        case SwizzleType::Render:
            return kRotatedTiles;
        default:
            return kStandardTiles;
    }
}

BitRow SampleBits(uint32_t count) {
    BitRow row;
    for (uint32_t bit = 0; bit < count; ++bit) row.Append(CoordBit(Axis::Sample, bit));
    return row;
}

}  // namespace

BitRow Family141Addressing::PlainSequence(SwizzleType type, bool thick, uint32_t elementLog2, uint32_t size) {
    BitRow row = TilesFor(type, thick)[elementLog2];
    if (row.size() != 0) ExtendRow(row, thick ? "zyx" : "yx", size);
    return row;
}

Family141Addressing::XorBits Family141Addressing::GetXorBits(uint32_t swizzleMode) const {
    if (!Mode(swizzleMode).spread) return {};
    const uint32_t room = BlockLog2(swizzleMode) - config_.interleave;
    const uint32_t pipe = std::min(room, config_.pipes + config_.engines);
    return {.pipe = pipe, .bank = std::min(room - pipe, config_.banks)};
}

Family141Addressing::Pattern Family141Addressing::BuildPattern(ResourceKind kind, uint32_t swizzleMode,
                                                               uint32_t elementLog2,
                                                               uint32_t fragmentsLog2) const {
    const SwizzleMode mode = Mode(swizzleMode);
    const bool thick = IsThick(kind, swizzleMode);
    const uint32_t size = BlockLog2(swizzleMode);
    const auto [pipe, bank] = GetXorBits(swizzleMode);
    const uint32_t pipeStart = config_.interleave, bankStart = pipeStart + pipe;
    // Each pipe or bank bit takes in this many bits from above all of them.
    const uint32_t partners = thick ? 2 : 1;
    const uint32_t reach =
        mode.IsSpreadByPosition()
            ? std::max({size, pipeStart + pipe + partners * pipe, bankStart + bank + partners * bank})
            : size;

    // Volumes in display order have the tiles of standard order.
    const bool displayVolume = kind == ResourceKind::Volume && mode.type == SwizzleType::Display;
    Pattern pattern;
    BitRow& plain = pattern.plain;
    plain = PlainSequence(displayVolume ? SwizzleType::Standard : mode.type, thick, elementLog2, reach);
    if (plain.size() == 0) return pattern;

    const BitRow samples = SampleBits(fragmentsLog2);
    for (size_t i = 0; i < samples.size(); ++i) {
        if (mode.type == SwizzleType::Depth) {
            plain.Insert(elementLog2 + i, samples[i]);
        } else {
            uint64_t& word = plain[size - samples.size() + i];
            word = mode.IsSpreadByPosition() ? word ^ samples[i] : samples[i];
        }
    }

    BitRow& row = pattern.row;
    row = BitRow(std::span(plain).first(size));
    const auto takeIn = [&](uint32_t start, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            for (uint32_t k = 0; k < partners; ++k) {
                const uint32_t partner = start + count + partners * (count - i) - 1 - k;
                if (partner < reach) row[start + i] ^= plain[partner];
            }
        }
    };
    takeIn(pipeStart, pipe);
    takeIn(bankStart, bank);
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

std::optional<AddressEquation> Family141Addressing::BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                                  uint32_t elementLog2) const {
    const bool depthOrder = Mode(swizzleMode).type == SwizzleType::Depth;
    if (kind == ResourceKind::Plane && elementLog2 == 4 && depthOrder) return std::nullopt;
    if (FindPatternRow(kind, swizzleMode, elementLog2, 1).size() == 0) return std::nullopt;

    const bool thick = IsThick(kind, swizzleMode);
    const Pattern pattern = BuildPattern(kind, swizzleMode, elementLog2, 0);
    AddressEquation equation = StartEquation(pattern.row.size(), elementLog2);
    for (size_t bit = elementLog2; bit < pattern.row.size(); ++bit) {
        equation.addr[bit] = EquationTerm(pattern.plain[bit], elementLog2);
        // What was taken in follows, from the highest address bit down, then the slice.
        uint64_t rest = pattern.row[bit] ^ pattern.plain[bit];
        // Thick blocks take in pairs. The upper bit's place stays empty where only the lower is in the block.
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
