#include "decode/status_history.h"

#include <algorithm>
#include <cstring>

namespace mmd {

void PictureStatus::Add(const PictureReport& report) {
    const auto blocks = static_cast<uint16_t>(report.affectedBlocks);
    std::byte* const end = entry.data() + bytes;
    end[-4] = static_cast<std::byte>(report.status);
    end[-3] = {};
    std::memcpy(end - sizeof blocks, &blocks, sizeof blocks);
}

void StatusHistory::Push(const PictureStatus& status) {
    if (lines_.empty()) lines_.resize(kLines * status.bytes);
    std::ranges::copy(status.Entry(), &lines_[next_ * status.bytes]);
    next_ = (next_ + 1) % kLines;
    count_ = std::min(count_ + 1, kLines);
}

void StatusHistory::Take(std::span<std::byte> out) {
    const size_t line = lines_.size() / kLines;
    for (; count_ > 0 && out.size() >= line; --count_) {
        next_ = (next_ + kLines - 1) % kLines;
        std::ranges::copy(std::span(lines_).subspan(next_ * line, line), out.begin());
        out = out.subspan(line);
    }
    std::ranges::fill(out, std::byte{});
}

}  // namespace mmd
