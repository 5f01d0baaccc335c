#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "simulator/gpu/engines/message_view.h"

namespace sim {

/// One plane of a tiled target, as the engine is told of it.
struct TiledPlane {
    uint32_t mode = 0;    ///< which kind of tiles
    uint32_t tiling = 0;  ///< their sizes and order, packed
    uint32_t pitch = 0;   ///< bytes
    bool isChroma = false;
};

/// Where byte `x` of row `y` lies, counted from the plane's start. The simulator knows no tiles: whoever
/// wants them brings this.
using TileAddress = std::function<uint64_t(const TiledPlane& plane, uint32_t x, uint32_t y)>;

/// A decode target in tiles, and a plain copy of it that pictures can be written into.
class TiledTarget {
public:
    TiledTarget(std::span<std::byte> memory, const PlaneFields& planes, const TilingFields& tiling,
                uint32_t rows, const TileAddress& addressOf);

    std::span<std::byte> Copy() { return copy_; }
    PlaneFields CopyFields() const { return {pitch_, pitch_ / 2, 0, pitch_ * rows_}; }
    /// Brings the copy into the tiles. False when some of them lie outside of the target.
    bool Store() const;

private:
    /// Calls `visit` with each byte of the copy and its place in the tiles.
    template <typename Visit>
    bool ForEachByte(Visit visit) const;

    const std::span<std::byte> memory_;
    const PlaneFields planes_;
    const TilingFields tiling_;
    const uint32_t pitch_;
    const uint32_t rows_;
    const TileAddress& addressOf_;
    std::vector<std::byte> copy_;
};

}  // namespace sim
