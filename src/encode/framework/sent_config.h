#pragma once

#include <cstdint>

namespace mmd {

/// What an engine has of a session's settings, and what it has yet to hear. Each part of them has a bit.
/// Where an encoder seems to ignore a setting, its part isn't due although it should be.
class SentConfig {
public:
    /// Of the parts in `right` the engine's own values are right until they change.
    explicit SentConfig(uint32_t right = 0) : sent_(right), right_(right) {}

    uint32_t Due() const { return ~sent_; }

    void OnSent(uint32_t parts) { sent_ |= parts; }
    /// The session has other values than the engine.
    void OnChange(uint32_t parts) {
        sent_ &= ~parts;
        right_ &= ~parts;
    }
    /// Something else takes the place of these parts.
    void OnReplace(uint32_t parts) {
        sent_ |= parts;
        right_ |= parts;
    }
    /// The engine may not have got what was sent, or forgets the session.
    void OnLoss() { sent_ = right_; }

private:
    uint32_t sent_;
    uint32_t right_;  ///< parts that needn't be sent, whatever the engine has lost
};

}  // namespace mmd
