#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "encode/framework/encode_submitter.h"

namespace mmd {

/// Packets for an encode engine, each with its size in bytes and its type in front, and the addresses in
/// them.
class EnginePackets {
public:
    void Clear();
    /// The payload of a new packet, all 0, until the next one comes.
    std::span<uint32_t> Add(uint32_t type, size_t payloadWords);
    /// The payload names memory at `word`.
    void PutAddress(std::span<uint32_t> payload, size_t word, const HwSurface& plane, uint32_t offset = 0);

    std::span<uint32_t> Words() { return words_; }
    std::span<const PacketAddress> Addresses() const { return addresses_; }
    /// What all packets from that word on take.
    uint32_t BytesFrom(size_t word) const {
        return static_cast<uint32_t>((words_.size() - word) * sizeof(uint32_t));
    }

private:
    std::vector<uint32_t> words_;
    std::vector<PacketAddress> addresses_;
};

}  // namespace mmd
