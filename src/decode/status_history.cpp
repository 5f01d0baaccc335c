#include "decode/status_history.h"

#include <algorithm>
#include <cstring>

namespace mmd {

/// All codecs' records end with a byte for the status, a reserved byte, and two for the number of bad blocks.
void PictureStatus::Add(const PictureReport& report) {
    const auto blocks = static_cast<uint16_t>(report.affectedBlocks);
    std::byte* const end = entry.data() + bytes;
    end[-4] = static_cast<std::byte>(report.status);
    end[-3] = {};
    std::memcpy(end - sizeof blocks, &blocks, sizeof blocks);
}

void StatusHistory::Push(const PictureStatus& status) {
    if (entries_.empty()) entries_.resize(kEntries * status.bytes);
    std::ranges::copy(status.Entry(), &entries_[next_ * status.bytes]);
    next_ = (next_ + 1) % kEntries;
    count_ = std::min(count_ + 1, kEntries);
}

void StatusHistory::Take(std::span<std::byte> out) {
    const size_t entryBytes = entries_.size() / kEntries;
    for (; count_ > 0 && out.size() >= entryBytes; --count_) {
        next_ = (next_ + kEntries - 1) % kEntries;
        std::ranges::copy(std::span(entries_).subspan(next_ * entryBytes, entryBytes), out.begin());
        out = out.subspan(entryBytes);
    }
    std::ranges::fill(out, std::byte{});
}

}  // namespace mmd
