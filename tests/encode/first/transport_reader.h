#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace mmd::encode_test {

/// The CRC of a section; 0 if its check sum is included and correct.
inline uint32_t SumOfSection(std::span<const std::byte> bytes) {
    uint32_t sum = 0xFFFFFFFF;
    for (const std::byte byte : bytes) {
        sum ^= static_cast<uint32_t>(byte) << 24;
        for (int bit = 0; bit < 8; ++bit) sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
    }
    return sum;
}

/// A receiver of MPEG transport streams, which finds the elementary streams by the tables, and records all
/// errors.
class TransportReader {
public:
    struct Part {
        uint32_t type = 0;
        sim::ByteList data;
        std::vector<uint64_t> times;  // presentation times, in ticks of 1/90,000 s
    };

    void Take(std::span<const std::byte> packets) {
        constexpr size_t kPacketBytes = 188;
        if (packets.size() % kPacketBytes != 0) faults.push_back("half a packet");
        for (; packets.size() >= kPacketBytes; packets = packets.subspan(kPacketBytes)) {
            TakePacket(packets.first(kPacketBytes));
        }
    }

    std::map<uint32_t, Part> parts;  // by PID
    std::vector<std::string> faults;

private:
    static uint32_t At(std::span<const std::byte> bytes, size_t place) {
        return place < bytes.size() ? std::to_integer<uint32_t>(bytes[place]) : 0;
    }
    /// A number of 13 bits, such as a PID. Lengths have 12, of which the highest bits are 0.
    static uint32_t NumberAt(std::span<const std::byte> bytes, size_t place) {
        return (At(bytes, place) & 31) << 8 | At(bytes, place + 1);
    }

    /// Reads the header of four bytes and the adaptation field, and passes the payload on by its PID.
    void TakePacket(std::span<const std::byte> packet) {
        constexpr uint32_t kSync = 0x47, kError = 0x80, kUnitStart = 0x40;  // sync_byte, and flags after it
        constexpr uint32_t kHasPayload = 1, kHasAdaptation = 2;             // adaptation_field_control
        constexpr uint32_t kHasClock = 0x10, kClockBytes = 7;  // PCR_flag, and flags with the PCR
        const uint32_t pid = NumberAt(packet, 1), control = At(packet, 3) >> 4, counter = At(packet, 3) & 15;
        const bool begins = (At(packet, 1) & kUnitStart) != 0;
        if (At(packet, 0) != kSync || (At(packet, 1) & kError) != 0) faults.push_back("no packet");
        size_t start = 4;
        if (control & kHasAdaptation) {
            start += 1 + At(packet, 4);
            if (At(packet, 4) >= kClockBytes && At(packet, 5) & kHasClock)
                TakeClock(pid, packet.subspan(6, 6));
        }
        if (!(control & kHasPayload)) return;
        if (start >= packet.size()) return faults.push_back("a packet without data");
        const auto last = counters_.find(pid);
        if (last != counters_.end() && counter != (last->second + 1) % 16)
            faults.push_back("a packet is missing");
        counters_[pid] = counter;
        const std::span<const std::byte> payload = packet.subspan(start);
        if (pid == 0 || pid == map_) return TakeTable(pid, payload);
        const auto part = parts.find(pid);
        if (part == parts.end()) return faults.push_back("no table tells of the packet");
        TakeData(part->second, payload, begins);
    }

    /// The program clock reference (PCR): 33 bits in 1/90,000 s. It must be in the stream that the PMT names.
    void TakeClock(uint32_t pid, std::span<const std::byte> bytes) {
        if (pid != clockPid_) faults.push_back("the clock is elsewhere");
        uint64_t time = 0;
        for (size_t i = 0; i < 5; ++i) time = time << 8 | At(bytes, i);
        time >>= 7;
        if (clock_ && time <= *clock_) faults.push_back("the clock goes back");
        clock_ = time;
    }

    /// Reads a section. The program association table (PID 0) has the PID of the program map table, and that
    /// lists the type and PID of each elementary stream.
    void TakeTable(uint32_t pid, std::span<const std::byte> payload) {
        const std::span<const std::byte> section = payload.subspan(1 + At(payload, 0));
        const size_t size = 3 + (NumberAt(section, 1) & 0xFFF);
        if (size > section.size() || SumOfSection(section.first(size)) != 0)
            return faults.push_back("a wrong table");
        // Both tables have a header of eight bytes.
        if (pid == 0) {
            map_ = NumberAt(section, 10);  // PID of the first program, after its number
            return;
        }
        clockPid_ = NumberAt(section, 8);
        // Streams follow after the program's descriptors. Each has its type, PID and the length of its own
        // descriptors in five bytes, and then these. The table ends with a checksum of four bytes.
        for (size_t at = 12 + NumberAt(section, 10) % 4096; at + 9 <= size;
             at += 5 + NumberAt(section, at + 3) % 4096) {
            parts[NumberAt(section, at + 1)].type = At(section, at);
        }
    }

    /// Collects the payload of an elementary stream. A picture or block of audio begins with a PES header,
    /// whose presentation time (PTS) has 33 bits in five bytes.
    void TakeData(Part& part, std::span<const std::byte> payload, bool begins) {
        if (begins) {
            const bool isHeader = At(payload, 0) == 0 && At(payload, 1) == 0 && At(payload, 2) == 1;
            if (!isHeader || payload.size() < 14 || !(At(payload, 7) & 0x80))
                return faults.push_back("no header");
            const uint64_t time = uint64_t{At(payload, 9) >> 1 & 7} << 30 | At(payload, 10) << 22 |
                                  (At(payload, 11) >> 1) << 15 | At(payload, 12) << 7 | At(payload, 13) >> 1;
            if (!clock_ || time < *clock_) faults.push_back("data come too late");
            if (part.times.empty() || part.times.back() != time) part.times.push_back(time);
            payload = payload.subspan(9 + At(payload, 8));
        }
        part.data.insert(part.data.end(), payload.begin(), payload.end());
    }

    std::map<uint32_t, uint32_t> counters_;
    uint32_t map_ = UINT32_MAX, clockPid_ = UINT32_MAX;
    std::optional<uint64_t> clock_;
};

}  // namespace mmd::encode_test
