#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "mmd/mpeg2_records.h"

namespace mmd {

/// A quantiser matrix of MPEG-2 or MPEG-4, in zig-zag order.
using MpegMatrix = std::array<uint8_t, 64>;

/// Intra and non-intra matrix; nothing for one not marked as new. In 4:2:0, chroma has none of its own.
using MpegMatrices = std::array<std::optional<MpegMatrix>, 2>;

/// Reads a `HostMpegMatrices`, which may end after the matrices for luma. Returns nothing if it is shorter.
inline std::optional<MpegMatrices> ReadMpegMatrices(std::span<const std::byte> data) {
    constexpr size_t kLeastBytes = offsetof(HostMpegMatrices, coefficients) + 2 * 64 * sizeof(uint16_t);
    if (data.size() < kLeastBytes) return {};
    std::array<std::byte, sizeof(HostMpegMatrices)> bytes{};
    std::ranges::copy(data.first(std::min(data.size(), bytes.size())), bytes.begin());
    const auto host = std::bit_cast<HostMpegMatrices>(bytes);
    MpegMatrices matrices;
    for (size_t i = 0; i < matrices.size(); ++i) {
        if (!host.isNew[i]) continue;
        std::ranges::transform(host.coefficients[i], matrices[i].emplace().begin(),
                               [](uint16_t coefficient) { return static_cast<uint8_t>(coefficient); });
    }
    return matrices;
}

}  // namespace mmd
