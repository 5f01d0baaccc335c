/*
 * Keeps a task's parameters back to back in one array, at offsets summed from the packet table at
 * compile time; writing a slot also marks it as present.
 */
#include "encode/first/settings/task_blocks.h"

#include <algorithm>

namespace mmd::first {
namespace {

/// Where a parameter is: its index in `kBlockPackets`, and its offset in `TaskBlocks::data_`.
struct BlockPlace {
    uint8_t index = 0;
    uint16_t offset = 0;
};

// Slots without a packet, such as 8, keep index 0 and offset 0, which are the session's, so
// callers must not pass them.
constexpr std::array<BlockPlace, kSlotCount> kBlockPlaces = [] {
    std::array<BlockPlace, kSlotCount> places{};
    uint16_t offset = 0;
    for (uint8_t i = 0; i < kBlockPackets.size(); ++i) {
        places[kBlockPackets[i].slot] = {i, offset};
        offset = static_cast<uint16_t>(offset + kBlockPackets[i].bytes);
    }
    return places;
}();

}  // namespace

const BlockPacket& TaskBlocks::PacketOf(uint8_t slot) { return kBlockPackets[kBlockPlaces[slot].index]; }

void TaskBlocks::Set(uint8_t slot, std::span<const std::byte> data) {
    const auto place = std::span(data_).subspan(kBlockPlaces[slot].offset, PacketOf(slot).bytes);
    const auto end = std::ranges::copy(data.first(std::min(data.size(), place.size())), place.begin()).out;
    // `Clear` leaves the old bytes in place, so a shorter record would otherwise end in them.
    std::fill(end, place.end(), std::byte{0});
    present_.set(slot);
}

std::span<const std::byte> TaskBlocks::Get(uint8_t slot) const {
    return std::span(data_).subspan(kBlockPlaces[slot].offset, PacketOf(slot).bytes);
}

}  // namespace mmd::first
