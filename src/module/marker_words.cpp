#include "module/marker_words.h"

#include <algorithm>
#include <mutex>

namespace mmd {

/// Reuses a word that the host has set, or adds one.
MarkerWords::Word& MarkerWords::Take() {
    const std::scoped_lock lock(lock_);
    const auto free = std::ranges::find_if(
        entries_, [](const Entry& entry) { return !entry.isTaken && entry.word == kReached; });
    if (free == entries_.end()) return entries_.emplace_back().word;
    free->isTaken = true;
    return free->word;
}

void MarkerWords::GiveBack(Word& word) {
    const std::scoped_lock lock(lock_);
    std::ranges::find(entries_, &word, [](Entry& entry) { return &entry.word; })->isTaken = false;
}

}  // namespace mmd
