#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "simulator/gpu/engines/message_view.h"

namespace sim {

/// A plane of a tiled target, as the message describes it.
struct TiledPlane {
    uint32_t mode = 0;    ///< kind of tiling
    uint32_t tiling = 0;  ///< sizes and order of the tiles, packed
    uint32_t pitch = 0;   ///< bytes
    bool isChroma = false;
};

/// Returns the offset of byte `x` of row `y` from the plane's start. The simulator has no tiling of its own:
/// tests that want it provide this function.
using TileAddress = std::function<uint64_t(const TiledPlane& plane, uint32_t x, uint32_t y)>;

/// A tiled decode target with a linear copy, into which pictures are decoded.
class TiledTarget {
public:
    TiledTarget(std::span<std::byte> memory, const PlaneFields& planes, const TilingFields& tiling,
                uint32_t rows, const TileAddress& addressOf);

    std::span<std::byte> Copy() { return copy_; }
    PlaneFields CopyFields() const { return {pitch_, pitch_ / 2, 0, pitch_ * rows_}; }
    /// Copies the linear copy to the tiled target. Returns false if parts of it would be outside the buffer.
    bool Store() const;

private:
    /// Calls `visit` with each byte of the copy and the corresponding byte of the tiled target.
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
