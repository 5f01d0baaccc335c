#include "simulator/host/journal.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace sim {

void Journal::Note(HostCall call) {
    const std::scoped_lock lock(lock_);
    calls.push_back(std::move(call));
}

void Journal::Note(EscapeCall escape) {
    const std::scoped_lock lock(lock_);
    escapes.push_back(std::move(escape));
}

void Journal::Misuse(std::string what) {
    const std::scoped_lock lock(lock_);
    misuses.push_back(std::move(what));
}

const EscapeCall* Journal::Last(uint32_t codeOrCommand) const {
    for (const EscapeCall& escape : escapes | std::views::reverse) {
        if (escape.code == codeOrCommand || escape.command == codeOrCommand) return &escape;
    }
    return nullptr;
}

}  // namespace sim
