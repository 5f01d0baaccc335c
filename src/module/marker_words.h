#pragma once

#include <atomic>
#include <cstdint>
#include <deque>

#include "platform/sync.h"

namespace mmd {

/// Words that the host sets to 1 once an engine has got to a marker in its commands. That may happen after
/// the engine's context was destroyed, so the words never move, and exist as long as the library is attached.
class MarkerWords {
public:
    using Word = std::atomic<uint32_t>;
    static constexpr uint32_t kReached = 1;

    /// Returns a word for the caller alone. It's 1 at first.
    Word& Take();
    /// Releases a word. It's reused only once the host has set it.
    void GiveBack(Word& word);

private:
    struct Entry {
        Word word = kReached;
        bool isTaken = true;
    };
    platform::Mutex lock_;  ///< guards everything below, but not the words
    std::deque<Entry> entries_;
};

}  // namespace mmd
