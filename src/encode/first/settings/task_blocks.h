#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd::first {

/// Parameters of a task, by the numbers that stand for them. The gaps are surfaces and what only other kinds
/// of sessions have.
enum TaskSlot : uint8_t {
    kSessionSlot = 0,
    kShortSessionSlot = 1,
    kLayerKindSlot = 2,
    kStreamSlot = 3,
    kScratchSlot = 6,
    kPictureSlot = 7,
    kDisplayPictureSlot = 9,
    kReconstructedSlot = 14,
    kMultiplexSlot = 24,
    kPictureGroupSlot = 25,
    kLayerGroupSlot = 26,
    kDisplayGroupSlot = 27,
    kRateControlSlot = 28,  ///< the first of eight
    kMotionSlot = 36,
    kSecondMotionSlot = 37,
    kToolSlot = 38,
    kVuiSlot = 39,
    kHrdSlot = 40,
    kTimingSlot = 41,
    kRegionSlot = 42,
    kLastGroupSlot = 43,
    kRefreshSlot = 44,
    kSessionWordSlot = 45,
    kExtraWordSlot = 46,
};

/// The packet that carries a parameter, and the parameter's size.
struct BlockPacket {
    uint8_t slot;
    uint32_t type;
    uint16_t bytes;
};

inline constexpr std::array<BlockPacket, 34> kBlockPackets{{
    {kSessionSlot, 0x1000001, 56},
    {kShortSessionSlot, 0x1000004, 12},
    {kLayerKindSlot, 0x1000002, 12},
    {kStreamSlot, 0x1000003, 24},
    {4, 0x1000006, 16},
    {5, 0x1000007, 20},
    {kScratchSlot, 0x5000002, 64},
    {kPictureSlot, 0x3000001, 384},
    {kDisplayPictureSlot, 0x3000003, 384},
    {10, 0x3000006, 152},
    {kReconstructedSlot, 0x5000006, 20},
    {kMultiplexSlot, 0x1000005, 556},
    {kPictureGroupSlot, 0x4000002, 108},
    {kLayerGroupSlot, 0x4000004, 44},
    {kDisplayGroupSlot, 0x4000003, 8},
    {kRateControlSlot, 0x4000005, 104},
    {kRateControlSlot + 1, 0x4000005, 104},
    {kRateControlSlot + 2, 0x4000005, 104},
    {kRateControlSlot + 3, 0x4000005, 104},
    {kRateControlSlot + 4, 0x4000005, 104},
    {kRateControlSlot + 5, 0x4000005, 104},
    {kRateControlSlot + 6, 0x4000005, 104},
    {kRateControlSlot + 7, 0x4000005, 104},
    {kMotionSlot, 0x4000007, 96},
    {kSecondMotionSlot, 0x4000008, 68},
    {kToolSlot, 0x4000001, 4},
    {kVuiSlot, 0x4000009, 536},
    {kHrdSlot, 0x400000A, 268},
    {kTimingSlot, 0x400000B, 64},
    {kRegionSlot, 0x400000C, 72},
    {kLastGroupSlot, 0x400000D, 8},
    {kRefreshSlot, 0x500000E, 12},
    {kSessionWordSlot, 0x500000F, 4},
    {kExtraWordSlot, 0x5000010, 4},
}};

/// The parameters that a task has, each with a copy of its bytes.
class TaskBlocks {
public:
    void Clear() { present_.reset(); }
    /// As many bytes as the parameter has; what `data` lacks is 0.
    void Set(uint8_t slot, std::span<const std::byte> data);
    template <typename T>
    void Set(uint8_t slot, const T& data) {
        Set(slot, std::as_bytes(std::span(&data, 1)));
    }
    bool Has(uint8_t slot) const { return present_[slot]; }
    std::span<const std::byte> Get(uint8_t slot) const;

    static const BlockPacket& PacketOf(uint8_t slot);

private:
    static constexpr size_t kSlots = 47;
    static constexpr size_t kBytes = [] {
        size_t bytes = 0;
        for (const BlockPacket& packet : kBlockPackets) bytes += packet.bytes;
        return bytes;
    }();

    std::bitset<kSlots> present_;
    std::array<std::byte, kBytes> data_;
};

}  // namespace mmd::first
