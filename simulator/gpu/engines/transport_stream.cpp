/*
 * Builds the 188-byte packets for one picture at a time: two tables, a clock packet, then video
 * and sound in PES packets with times. Continuity counters and the number of sound blocks carry
 * over, so pictures have to be packed in order. `TakeSound` has to come before `Pack`, which works
 * out the times of the blocks from the count that `TakeSound` leaves.
 */
#include "simulator/gpu/engines/transport_stream.h"

#include <algorithm>
#include <initializer_list>

namespace sim {
namespace {

constexpr size_t kPacketBytes = 188, kHeaderBytes = 4, kPayloadBytes = kPacketBytes - kHeaderBytes;

void Append(ByteList& to, std::initializer_list<uint32_t> bytes) {
    for (const uint32_t byte : bytes) to.push_back(static_cast<std::byte>(byte));
}

/// A PES header with a presentation time. `size` 0: any length.
ByteList StartElement(uint32_t id, uint32_t size, uint32_t headerBytes, uint64_t time) {
    ByteList element;
    const auto ticks = static_cast<uint32_t>(time);
    Append(element, {0, 0, 1, id, size >> 8, size & 255, 0x80, 0x80, headerBytes});
    // The 33 bits of the time are split into groups of 3, 15 and 15, each followed by a 1 bit.
    // Only the first byte needs the bit that `ticks` has lost.
    Append(element, {0x21u | static_cast<uint32_t>(time >> 29 & 14), ticks >> 22 & 255,
                     (ticks >> 14 & 254) | 1, ticks >> 7 & 255, (ticks << 1 & 254) | 1});
    constexpr uint32_t kTimeBytes = 5;
    // `headerBytes` includes the time, so it must be at least 5; the rest is stuffing.
    element.resize(element.size() + headerBytes - kTimeBytes, std::byte{0xFF});
    return element;
}

/// Number of packets that the driver needs for its filler data: the first has a PES header, as pictures do.
uint32_t CountFilling(uint32_t bytes) {
    // The first packet loses 4 bytes to its own header, 9 to the PES header and 5 to the time,
    // which leaves 170. So 354 bytes need 2 packets, and 355 need 3.
    constexpr uint32_t kOfFirst = kPacketBytes - 13 - 5;
    if (bytes < kPacketBytes) return 0;
    return 1 + static_cast<uint32_t>((bytes - kOfFirst + kPayloadBytes - 1) / kPayloadBytes);
}

}  // namespace

uint64_t TransportStream::TimeOf(uint32_t picture) const {
    // Fractions are in units of 2^-32 ticks and multiplied before rounding, so errors don't add
    // up: with half a tick, picture 3 gets 1 extra tick.
    const uint64_t fractions = uint64_t{layout_.pictureTickFraction} * picture;
    return uint64_t{layout_.pictureTicks} * picture + (fractions >> 32);
}

std::vector<ByteList> TransportStream::TakeSound(uint32_t picture) {
    std::vector<ByteList> blocks;
    if (!HasSound() || layout_.soundTicks == 0) return blocks;
    // Takes the blocks that start before the next picture: with 450 ticks per block and 1500 per
    // picture, the first call returns blocks 0 to 3, the second 4 to 6.
    for (; uint64_t{soundBlocks_} * layout_.soundTicks < TimeOf(picture + 1); ++soundBlocks_) {
        blocks.push_back(ByteList(layout_.soundBytes, static_cast<std::byte>(soundBlocks_)));
    }
    return blocks;
}

void TransportStream::Add(ByteList& packets, uint32_t pid, ByteView payload) {
    for (bool isFirst = true; !payload.empty(); isFirst = false) {
        const size_t size = std::min(payload.size(), kPayloadBytes), missing = kPayloadBytes - size;
        uint32_t& counter = counters_[pid];
        Append(packets, {0x47, (isFirst ? 0x40u : 0u) | pid >> 8, pid & 255,
                         (missing != 0 ? 0x30u : 0x10u) | counter});
        counter = (counter + 1) % 16;
        // An adaptation field fills up a short payload. Its length byte doesn't count itself: 1
        // missing byte gives just a 0, while 5 give the length 4, flags and 3 stuffing bytes.
        if (missing != 0) Append(packets, {static_cast<uint32_t>(missing - 1)});
        if (missing > 1) Append(packets, {0});
        if (missing > 2) packets.resize(packets.size() + missing - 2, std::byte{0xFF});
        packets.insert(packets.end(), payload.begin(), payload.begin() + static_cast<ptrdiff_t>(size));
        payload = payload.subspan(size);
    }
}

void TransportStream::AddTables(ByteList& packets) {
    const ByteView tables = std::as_bytes(std::span(layout_.tables));
    for (size_t table = 0; table < 2; ++table) {
        const auto& [place, size] = layout_.places[table];
        const ByteView packet = tables.subspan(4 * size_t{place}, 4 * size_t{size});
        const size_t start = packets.size();
        packets.insert(packets.end(), packet.begin(), packet.end());
        packets.resize(start + kPacketBytes, std::byte{0xFF});
        uint32_t& counter = counters_[static_cast<uint32_t>(table)];
        // Needs the counter's four bits to be 0 in the driver's tables.
        packets[start + 3] |= static_cast<std::byte>(counter);
        counter = (counter + 1) % 16;
    }
}

void TransportStream::AddClock(ByteList& packets, uint64_t time) const {
    // The second table (PMT) contains the id of the packets with the clock (PCR).
    constexpr size_t kPlace = 13;
    const ByteView map = std::as_bytes(std::span(layout_.tables).subspan(layout_.places[1].place));
    // A packet without payload doesn't advance the continuity counter, so `counters_` isn't
    // touched.
    Append(packets, {0x47, std::to_integer<uint32_t>(map[kPlace]) & 31,
                     std::to_integer<uint32_t>(map[kPlace + 1]), 0x20, kPayloadBytes - 1, 0x10});
    const auto ticks = static_cast<uint32_t>(time >> 1);
    Append(packets, {ticks >> 24, ticks >> 16 & 255, ticks >> 8 & 255, ticks & 255,
                     static_cast<uint32_t>(time & 1) << 7 | 0x7E, 0});
    packets.resize(packets.size() + kPayloadBytes - 8, std::byte{0xFF});
}

ByteList TransportStream::Pack(uint32_t picture, ByteView video, std::span<const ByteList> sound,
                               uint32_t filling) {
    // Players need the data before the time at which they show it.
    constexpr uint64_t kDelay = 9000;
    const uint64_t time = TimeOf(picture);
    ByteList packets;
    AddTables(packets);
    AddClock(packets, time);
    if (!video.empty()) {
        constexpr uint32_t kTimeBytes = 5;
        ByteList element = StartElement(layout_.videoId, 0, kTimeBytes, time + kDelay);
        element.insert(element.end(), video.begin(), video.end());
        Add(packets, layout_.videoPid, element);
        uint32_t& counter = counters_[layout_.videoPid];
        // The driver's filler packets count under the video's id, so the next picture has to
        // continue after them.
        counter = (counter + CountFilling(filling)) % 16;
    }
    // `sound` must hold the blocks taken last: if 7 were taken and 3 are given, they are numbers 4
    // to 6.
    const auto first = soundBlocks_ - static_cast<uint32_t>(sound.size());
    for (size_t i = 0; i < sound.size(); ++i) {
        const uint64_t heard = uint64_t{first + i} * layout_.soundTicks + kDelay;
        ByteList element =
            StartElement(layout_.soundId, layout_.soundPacketBytes, layout_.soundHeaderBytes, heard);
        Append(element, {0xA0, 6, 0, 9});  // LPCM header: sample format
        element.insert(element.end(), sound[i].begin(), sound[i].end());
        Add(packets, layout_.soundPid, element);
    }
    return packets;
}

}  // namespace sim
