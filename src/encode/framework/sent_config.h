#pragma once

#include <cstdint>

namespace mmd {

/// Tracks which parts of a session's configuration an engine has got and which are due with the next
/// submission. Each has a bit, which its encoder defines. Changes only reach the engine after `MarkDue`.
class SentConfig {
public:
    /// The parts in `unneeded` aren't sent until the application changes them: the engine's own values hold.
    explicit SentConfig(uint32_t unneeded = 0) : sent_(unneeded), unneeded_(unneeded) {}

    uint32_t Due() const { return ~sent_; }

    void MarkSent(uint32_t parts) { sent_ |= parts; }
    /// The application has changed settings in these parts.
    void MarkDue(uint32_t parts) {
        sent_ &= ~parts;
        unneeded_ &= ~parts;
    }
    /// Something else, such as a preset, stands for these parts until they change.
    void MarkReplaced(uint32_t parts) {
        sent_ |= parts;
        unneeded_ |= parts;
    }
    /// The engine may not have got what was sent, or will forget the session.
    void MarkAllDue() { sent_ = unneeded_; }

private:
    uint32_t sent_;
    uint32_t unneeded_;  ///< parts that needn't be sent, even after a loss
};

}  // namespace mmd
