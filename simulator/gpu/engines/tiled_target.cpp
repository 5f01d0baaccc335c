/*
 * Gives decoders a linear copy of a tiled buffer. The constructor fills the copy, the caller
 * decodes into it, and `Store` writes it back; both use `ForEachByte`, so they agree on the place
 * of each byte. The memory and the address function are only referred to and must outlive the
 * object.
 */
#include "simulator/gpu/engines/tiled_target.h"

namespace sim {
namespace {

/// Kind of tiling for which pitches are in dwords.
constexpr uint32_t kDwordTiles = 3;

}  // namespace

// Rows are rounded up to an even number, as chroma has half of them: 5 rows become 6, with 3 of
// chroma.
TiledTarget::TiledTarget(std::span<std::byte> memory, const PlaneFields& planes, const TilingFields& tiling,
                         uint32_t rows, const TileAddress& addressOf)
    : memory_(memory),
      planes_(planes),
      tiling_(tiling),
      pitch_(planes.lumaPitch * (tiling.mode == kDwordTiles ? 4 : 1)),
      rows_((rows + 1) / 2 * 2),
      addressOf_(addressOf),
      copy_(size_t{pitch_} * rows_ * 3 / 2) {
    ForEachByte([this](size_t at, size_t place) { copy_[at] = memory_[place]; });
}

bool TiledTarget::Store() const {
    return ForEachByte([this](size_t at, size_t place) { memory_[place] = copy_[at]; });
}

template <typename Visit>
bool TiledTarget::ForEachByte(Visit visit) const {
    bool isInside = true;
    // `at` runs on from luma into chroma, which puts chroma at `pitch_ * rows_`, as `CopyFields`
    // says.
    size_t at = 0;
    for (const bool isChroma : {false, true}) {
        const TiledPlane plane{tiling_.mode, isChroma ? tiling_.chroma : tiling_.luma, pitch_, isChroma};
        // In stacked targets, each field is stored separately.
        const uint32_t first = isChroma ? planes_.chromaOffset : planes_.lumaOffset;
        const uint32_t second = isChroma ? tiling_.otherChromaOffset : tiling_.otherLumaOffset;
        for (uint32_t y = 0; y < (isChroma ? rows_ / 2 : rows_); ++y) {
            // Odd rows belong to the second field: stacked row 5 is row 2 there.
            const uint32_t start = tiling_.isStacked && y % 2 != 0 ? second : first;
            const uint32_t row = tiling_.isStacked ? y / 2 : y;
            for (uint32_t x = 0; x < pitch_; ++x, ++at) {
                const uint64_t place = start + addressOf_(plane, x, row);
                if (place < memory_.size()) {
                    visit(at, place);
                } else {
                    isInside = false;
                }
            }
        }
    }
    return isInside;
}

}  // namespace sim
