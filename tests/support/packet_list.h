#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "simulator/host/journal.h"

namespace mmd {

/// The payloads of all packets that an engine received, in order, by packet type; addresses are set to 0.
using PacketList = std::map<uint32_t, std::vector<std::vector<uint32_t>>>;

/// The packets of these submissions, from `first` on.
inline PacketList PacketsOf(const std::vector<sim::SentWork>& submissions, size_t first = 0) {
    PacketList packets;
    for (const sim::SentWork& work : std::span(submissions).subspan(first)) {
        if (work.engine != sim::Engine::Packets) continue;
        std::vector<uint32_t> words = work.dwords;
        for (const sim::Relocation& address : work.references) {
            if (address.high.kind == 0) continue;  // not an address
            words.at(address.low.dword) = words.at(address.high.dword) = 0;
        }
        // A packet begins with its size in bytes and its type.
        for (size_t at = 0; at + 1 < words.size() && words[at] >= 8;) {
            const size_t end = std::min(at + words[at] / 4, words.size());
            packets[words[at + 1]].emplace_back(&words[at] + 2, &words[0] + end);
            at = end;
        }
    }
    return packets;
}

}  // namespace mmd
