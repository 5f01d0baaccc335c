#pragma once

#include <atomic>
#include <cstdint>
#include <deque>

#include "platform/sync.h"

namespace mmd {

/// Words that hosts set to 1 once an engine has come to a marker. That may happen after the engine's context
/// is gone, so the words stay where they are for as long as the library is attached.
class MarkerWords {
public:
    using Word = std::atomic<uint32_t>;
    static constexpr uint32_t kReached = 1;

    /// A word that nobody else has, already set.
    Word& Take();
    /// Somebody else gets the word, but not before it is set.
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
