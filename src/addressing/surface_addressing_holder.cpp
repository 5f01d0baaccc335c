#include "addressing/surface_addressing_holder.h"

#include <algorithm>

#include "addressing/tile_mode_addressing.h"

namespace mmd {
namespace {

/// The same format or tile mode in the codes of the rest of the system and of the addressing library.
struct CodePair {
    uint32_t system = 0;
    uint32_t library = 0;
};

/// HwFormat, and the library's format (element_format.cpp has their sizes).
constexpr CodePair kFormatCodes[] = {{1, 1},   {7, 7},   {8, 8},   {10, 10}, {13, 13}, {14, 14},
                                     {25, 25}, {26, 26}, {50, 6},  {48, 15}, {51, 16}, {32, 32},
                                     {34, 34}, {35, 35}, {41, 41}, {42, 42}};
constexpr uint32_t kByteFormat = 1;  // 8 bits; for formats that the table lacks

/// The host's tile modes, and the library's (TileMode). Those that the table lacks become linear.
constexpr CodePair kTileModes[] = {{0, 1},  {2, 2},   {6, 3},   {7, 4},   {8, 5},   {9, 6},   {10, 7}, {3, 8},
                                   {11, 9}, {12, 10}, {13, 11}, {14, 12}, {15, 13}, {16, 14}, {17, 15}};

/// The library's code for `system`, or `fallback` if the table lacks it.
uint32_t ToLibrary(std::span<const CodePair> table, uint32_t system, uint32_t fallback) {
    const auto pair = std::ranges::find(table, system, &CodePair::system);
    return pair == table.end() ? fallback : pair->library;
}

/// The system's code for `library`, or 0 if the table lacks it.
uint32_t ToSystem(std::span<const CodePair> table, uint32_t library) {
    const auto pair = std::ranges::find(table, library, &CodePair::library);
    return pair == table.end() ? 0 : pair->system;
}

/// Writes `value` into the `count` bits of `word` that begin at bit `first`.
void SetBits(uint32_t& word, uint32_t first, uint32_t count, uint32_t value) {
    const uint32_t mask = ((1u << count) - 1) << first;
    word = (word & ~mask) | (value << first & mask);
}

}  // namespace

/// Translates the request into the library's codes, has it lay the surface out, and translates the answer.
bool SurfaceAddressingHolder::ComputeLayout(uint32_t width, uint32_t height, uint32_t systemFormat,
                                            uint32_t systemTileMode, bool display, bool displayMinPitch,
                                            SurfaceLayoutOutput& layout, uint32_t& descriptorWord,
                                            uint32_t& usedTileMode) const {
    const auto* engine = dynamic_cast<const TileModeAddressing*>(library_.get());
    if (!engine) return false;
    const SurfaceLayoutInput input{
        .tileMode = static_cast<TileMode>(ToLibrary(kTileModes, systemTileMode, 0)),
        .format = ToLibrary(kFormatCodes, systemFormat, kByteFormat),
        .numSamples = 1,
        .width = width,
        .height = height,
        .numSlices = 1,
        .flags = {.display = display, .displayMinPitch = displayMinPitch},
    };
    if (ComputeSurfaceLayout(*library_, input, layout) != AddressingStatus::Success) return false;
    usedTileMode = ToSystem(kTileModes, static_cast<uint32_t>(layout.tileMode));

    TileInfo codes;
    const AddressingStatus status = engine->TileInfoToRegisterFields(layout.tileInfo, codes);
    if (status == AddressingStatus::NotSupported) return true;  // engine 6 has no tile parameters
    if (status != AddressingStatus::Success) return false;
    // The descriptor's fields, by their first bit and length.
    SetBits(descriptorWord, 0, 3, codes.banks);
    SetBits(descriptorWord, 3, 3, codes.bankWidth);
    SetBits(descriptorWord, 6, 3, codes.bankHeight);
    SetBits(descriptorWord, 9, 3, codes.macroAspect);
    SetBits(descriptorWord, 12, 4, codes.tileSplitBytes);
    SetBits(descriptorWord, 20, 5, codes.pipeConfig);
    if (layout.tileIndex != kNoIndex) SetBits(descriptorWord, 25, 3, static_cast<uint32_t>(layout.tileType));
    return true;
}

}  // namespace mmd
