#include "encode/first/engine/stream_filling.h"

#include <algorithm>
#include <array>
#include <cstring>

// Transport packets have 188 bytes: a header of 4 with sync byte 0x47, PID and continuity counter, and a
// payload, before which there can be an adaptation field.

namespace mmd::first {
namespace {

constexpr size_t kPacketBytes = 188, kHeaderBytes = 4, kPayloadBytes = kPacketBytes - kHeaderBytes;
constexpr std::byte kFilling{0xFF};
constexpr std::byte kUnitEnd{0x80};  // rbsp_trailing_bits, with which the filler NAL unit ends
constexpr std::array<uint8_t, 5> kFillerUnit{0, 0, 0, 1, 0x0C};  // start code and type of that unit
/// Byte 1 of video packets, with the PID's high bits: usually, and where a PES packet begins.
constexpr std::byte kPidByte{0x10}, kStartByte{0x50};

/// Appends transport packets with filling to those of a picture, which keep the bit rate constant.
class StuffingWriter {
public:
    StuffingWriter(std::span<const std::byte> packets, uint32_t pid)
        : given_(packets), pid_(pid), packets_(packets.begin(), packets.end()) {
        // Continue the counter of the last packet, as receivers take a gap for a loss.
        for (size_t at = packets.size(); at >= kPacketBytes; at -= kPacketBytes) {
            const auto packet = packets.subspan(at - kPacketBytes);
            if (!IsOwn(packet, /*isFirst=*/false) && !IsOwn(packet, /*isFirst=*/true)) continue;
            counter_ = static_cast<uint32_t>(packet[3]) & 15;
            break;
        }
    }

    /// Adds a packet with the picture's PES header, after which a filler NAL unit begins. Returns the bytes
    /// of filling that it contains; 0 if there is no such header.
    uint32_t AddWithHeader();
    /// Adds a packet of filling. If it needs less than a payload, it is the last one: `size` bytes of it are
    /// an adaptation field.
    void Add(uint32_t size) {
        const std::span<std::byte> packet = AddPacket(size < kPayloadBytes);
        if (size == kPayloadBytes) return;
        packet[kHeaderBytes] = static_cast<std::byte>(size - 1);
        if (size > 1) packet[kHeaderBytes + 1] = std::byte{0};  // flags, which an empty field doesn't have
    }
    /// Ends the NAL unit with the last packet, and returns all packets.
    std::vector<std::byte> Take() {
        packets_.back() = kUnitEnd;
        return std::move(packets_);
    }

private:
    /// Whether a packet has this stream's PID. `isFirst`: and a PES packet begins in it.
    bool IsOwn(std::span<const std::byte> packet, bool isFirst) const {
        return packet[1] == (isFirst ? kStartByte : kPidByte) && packet[2] == static_cast<std::byte>(pid_);
    }
    /// Appends a packet with header and filling. `hasAdaptation`: an adaptation field comes first.
    std::span<std::byte> AddPacket(bool hasAdaptation) {
        packets_.resize(packets_.size() + kPacketBytes, kFilling);
        const auto packet = std::span(packets_).last(kPacketBytes);
        ++counter_;
        packet[0] = std::byte{0x47};
        packet[1] = kPidByte;
        packet[2] = static_cast<std::byte>(pid_);
        constexpr uint32_t kPayload = 0x10, kAdaptation = 0x20;  // what the packet has after the header
        packet[3] = static_cast<std::byte>((hasAdaptation ? kAdaptation : 0) | kPayload | (counter_ & 15));
        return packet;
    }

    const std::span<const std::byte> given_;
    const uint32_t pid_;
    std::vector<std::byte> packets_;
    uint32_t counter_ = 0;
};

uint32_t StuffingWriter::AddWithHeader() {
    size_t first = 0;
    while (first + kPacketBytes <= given_.size() &&
           !(given_[first] == std::byte{0x47} && IsOwn(given_.subspan(first), true))) {
        first += kPacketBytes;
    }
    if (first + kPacketBytes > given_.size()) return 0;
    // Find the PES header: start code, stream_id 0xE0, and in its ninth byte the length of the rest.
    constexpr std::array kStart{std::byte{0}, std::byte{0}, std::byte{1}, std::byte{0xE0}};
    const auto payload = given_.subspan(first + kHeaderBytes);
    const auto header = std::ranges::search(payload, kStart);
    const auto offset = static_cast<size_t>(header.begin() - payload.begin());
    constexpr size_t kFixedBytes = 9;
    if (header.empty() || payload.size() - offset < kFixedBytes) return 0;
    const size_t size = kFixedBytes + static_cast<size_t>(payload[offset + kFixedBytes - 1]);
    if (payload.size() - offset < size || size + kFillerUnit.size() > kPayloadBytes) return 0;

    const std::span<std::byte> packet = AddPacket(false);
    packet[1] = kStartByte;
    std::ranges::copy(payload.subspan(offset, size), packet.begin() + kHeaderBytes);
    std::memcpy(&packet[kHeaderBytes + size], kFillerUnit.data(), kFillerUnit.size());
    return static_cast<uint32_t>(kPayloadBytes - size);
}

}  // namespace

/// Turns the last `size` bytes of `data` into a filler data NAL unit, which keeps the bit rate constant.
void WriteFiller(std::span<std::byte> data, uint32_t size) {
    constexpr uint32_t kSmallest = 17;  // the engine means no filling by less
    if (size < kSmallest || size > data.size()) return;
    const auto filler = data.last(size);
    std::memcpy(filler.data(), kFillerUnit.data(), kFillerUnit.size());
    std::ranges::fill(filler.subspan(kFillerUnit.size()), kFilling);
    filler.back() = kUnitEnd;
}

/// Returns the packets with further ones that contain `size` bytes of filling; none if that is too little.
std::vector<std::byte> AppendStuffing(std::span<const std::byte> packets, uint32_t size, uint32_t pid) {
    if (size < kPacketBytes) return {};
    StuffingWriter writer(packets, pid);
    size -= writer.AddWithHeader();
    for (; size >= kPayloadBytes; size -= kPayloadBytes) writer.Add(kPayloadBytes);
    if (size != 0) writer.Add(size);
    return writer.Take();
}

}  // namespace mmd::first
