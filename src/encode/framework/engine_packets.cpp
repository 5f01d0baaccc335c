#include "encode/framework/engine_packets.h"

namespace mmd {

void EnginePackets::Clear() {
    words_.clear();
    addresses_.clear();
}

/// Appends a packet and returns its payload, which is all 0.
std::span<uint32_t> EnginePackets::Add(uint32_t type, size_t payloadWords) {
    constexpr size_t kHeaderWords = 2;  // size and type
    const size_t begin = words_.size();
    words_.resize(begin + kHeaderWords + payloadWords);
    words_[begin] = BytesFrom(begin);
    words_[begin + 1] = type;
    return std::span(words_).subspan(begin + kHeaderWords);
}

void EnginePackets::PutAddress(std::span<uint32_t> payload, size_t word, const HwSurface& plane,
                               uint32_t offset) {
    const auto dword = static_cast<uint32_t>(&payload[word] - words_.data());
    addresses_.push_back({.plane = &plane, .dword = dword, .offset = offset});
}

}  // namespace mmd
