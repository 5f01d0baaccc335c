#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <span>

#include "programs/engines/first_encoder/multiplex.h"
#include "programs/engines/first_encoder/packets.h"
#include "programs/engines/first_encoder/settings.h"
#include "services/bytes.h"

namespace mmd::first {

/// The parameters that a task can have, by number. Missing numbers are those of surfaces, which are members
/// of `Task`, and of parameters that no session sends. `kBlockPackets` has the packet of each.
enum TaskSlot : uint8_t {
    kSessionSlot = 0,
    kShortSessionSlot = 1,  ///< instead of `kSessionSlot`; no session sends it
    kLayerKindSlot = 2,     ///< `StreamLayers`: two words and the mode
    kStreamSlot = 3,        ///< for wireless displays
    kScratchSlot = 6,       ///< where the engine's own areas are in the reference buffer
    kPictureSlot = 7,
    kDisplayPictureSlot = 9,
    kReconstructedSlot = 14,
    kDirectReferenceSlot = 15,
    kMultiplexSlot = 24,  ///< transport stream for a wireless display
    kPictureGroupSlot = 25,
    kLayerGroupSlot = 26,
    kDisplayGroupSlot = 27,
    kRateControlSlot = 28,  ///< the first of eight: two for each temporal layer
    kSearchSlot = 36,
    kSecondSearchSlot = 37,
    kToolSlot = 38,       ///< a value that only tools send
    kUsabilitySlot = 39,  ///< video usability information (VUI)
    kBufferTimingSlot = 40,
    kPictureTimingSlot = 41,
    kRegionSlot = 42,
    kSwitchSlot = 43,       ///< two values that the library passes on
    kRefreshSlot = 44,      ///< columns of macroblocks that an intra refresh codes in the picture
    kSessionWordSlot = 45,  ///< comes with the session's start
    kExtraWordSlot = 46,    ///< comes with settings
    kSlotCount = 47
};

namespace engine = programs::first_encoder;

/// A parameter with the packet that carries it, and its size.
struct BlockPacket {
    uint8_t slot;
    uint32_t type;
    uint16_t bytes;
};

/// All parameters. No session sends those without a name: only type and size of their packets are known.
inline constexpr std::array<BlockPacket, 35> kBlockPackets{{
    {kSessionSlot, engine::kSession, sizeof(engine::Session)},
    {kShortSessionSlot, engine::kShortSession, 12},
    {kLayerKindSlot, engine::kLayerKind, 12},
    {kStreamSlot, engine::kStreamKind, sizeof(engine::StreamKind)},
    {4, 0x1000006, 16},
    {5, 0x1000007, 20},
    {kScratchSlot, engine::kScratch, 64},
    {kPictureSlot, engine::kPicture, sizeof(engine::Picture)},
    {kDisplayPictureSlot, engine::kDisplayPicture, sizeof(engine::Picture)},
    {10, 0x3000006, 152},
    {kReconstructedSlot, engine::kReconstructed, sizeof(engine::Reconstructed)},
    {kDirectReferenceSlot, engine::kDirectReference, sizeof(engine::DirectReference)},
    {kMultiplexSlot, engine::kMultiplex, sizeof(engine::Multiplex)},
    {kPictureGroupSlot, engine::kPictureSettings, sizeof(engine::PictureSettings)},
    {kLayerGroupSlot, engine::kLayers, sizeof(engine::LayerSettings)},
    {kDisplayGroupSlot, engine::kDisplaySettings, sizeof(engine::DisplaySettings)},
    {kRateControlSlot, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 1, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 2, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 3, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 4, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 5, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 6, engine::kRates, sizeof(engine::Rates)},
    {kRateControlSlot + 7, engine::kRates, sizeof(engine::Rates)},
    {kSearchSlot, engine::kSearch, sizeof(engine::Search)},
    {kSecondSearchSlot, engine::kSecondSearch, sizeof(engine::SecondSearch)},
    {kToolSlot, engine::kTools, 4},
    {kUsabilitySlot, engine::kUsability, sizeof(engine::Usability)},
    {kBufferTimingSlot, engine::kBufferTiming, sizeof(engine::BufferTiming)},
    {kPictureTimingSlot, engine::kPictureTiming, sizeof(engine::PictureTiming)},
    {kRegionSlot, engine::kRegion, sizeof(engine::Regions)},
    {kSwitchSlot, engine::kSwitches, 8},
    {kRefreshSlot, engine::kBand, sizeof(engine::Band)},
    {kSessionWordSlot, engine::kSessionWord, 4},
    {kExtraWordSlot, engine::kExtraWord, 4},
}};

/// The parameters of a task, as copies of the bytes that go into its packets.
class TaskBlocks {
public:
    void Clear() { present_.reset(); }
    /// Copies as many bytes as the parameter has. Those that `data` lacks become 0.
    void Set(uint8_t slot, std::span<const std::byte> data);
    template <typename T>
    void Set(uint8_t slot, const T& data) {
        Set(slot, std::as_bytes(std::span(&data, 1)));
    }
    bool Has(uint8_t slot) const { return present_[slot]; }
    /// The bytes of the parameter. They are only valid if `Has(slot)`.
    std::span<const std::byte> Get(uint8_t slot) const;
    /// The parameter as a record of the engine's.
    template <typename T>
    T Get(uint8_t slot) const {
        return At<T>(Get(slot), 0);
    }

    static const BlockPacket& PacketOf(uint8_t slot);

private:
    /// Size of all parameters together.
    static constexpr size_t kBytes = [] {
        size_t bytes = 0;
        for (const BlockPacket& packet : kBlockPackets) bytes += packet.bytes;
        return bytes;
    }();

    std::bitset<kSlotCount> present_;
    std::array<std::byte, kBytes> data_;
};

}  // namespace mmd::first
