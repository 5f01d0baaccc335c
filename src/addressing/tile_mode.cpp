#include "addressing/tile_mode.h"

#include <iterator>

namespace mmd {
namespace {

using enum TileModeTraits::Kind;

constexpr TileModeTraits kTraits[] = {
    {.kind = Linear, .thickness = 1},
    {.kind = Linear, .thickness = 1},
    {.kind = Micro, .thickness = 1},
    {.kind = Micro, .thickness = 4},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 4},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 4, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .rotates = true},
    {.kind = Macro, .thickness = 4, .rotates = true},
    {.kind = Macro, .thickness = 1, .rotates = true, .bankSwapped = true},
    {.kind = Macro, .thickness = 4, .rotates = true, .bankSwapped = true},
    {.kind = Macro, .thickness = 8},
    {.kind = Macro, .thickness = 8, .rotates = true},
    {.kind = Other, .thickness = 1},
    {.kind = Macro, .thickness = 1, .prt = true},
    {.kind = Macro, .thickness = 1, .prt = true},
    {.kind = Macro, .thickness = 1, .rotates = true, .prt = true},
    {.kind = Macro, .thickness = 4, .prt = true},
    {.kind = Macro, .thickness = 4, .prt = true},
    {.kind = Macro, .thickness = 4, .rotates = true, .prt = true},
};

}  // namespace

TileModeTraits GetTileModeTraits(TileMode mode) {
    const auto index = static_cast<uint32_t>(mode);
    return index < std::size(kTraits) ? kTraits[index] : TileModeTraits{};
}

}  // namespace mmd
