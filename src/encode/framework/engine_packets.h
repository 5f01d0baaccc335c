#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "encode/framework/encode_submitter.h"

namespace mmd {

/// Collects packets (size in bytes, type, payload; in 32-bit words) for an engine, and their GPU addresses.
class EnginePackets {
public:
    void Clear();
    /// Appends a packet and returns its payload, which is all 0. The span is valid until the next `Add`.
    std::span<uint32_t> Add(uint32_t type, size_t payloadWords);
    /// Has the submitter write an address, `offset` bytes into `plane`, into the payload from `word` on.
    void PutAddress(std::span<uint32_t> payload, size_t word, const HwSurface& plane, uint32_t offset = 0);

    std::span<uint32_t> Words() { return words_; }
    std::span<const PacketAddress> Addresses() const { return addresses_; }
    /// Bytes from a word of `Words()` to the end.
    uint32_t BytesFrom(size_t word) const {
        return static_cast<uint32_t>((words_.size() - word) * sizeof(uint32_t));
    }

private:
    std::vector<uint32_t> words_;
    std::vector<PacketAddress> addresses_;
};

}  // namespace mmd
