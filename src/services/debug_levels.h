#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "platform/sync.h"
#include "services/log_levels.h"

namespace mmd {

class Settings;

/// The levels that switch on dumps and traces of decoders, encoders and video processing. They come from the
/// adapters' settings, and return to the defaults when the last adapter is closed.
class DebugLevels {
public:
    /// An adapter's share in the levels, until it is closed.
    class Use {
    public:
        Use() = default;
        Use(Use&& other) noexcept : levels_(std::exchange(other.levels_, nullptr)) {}
        Use& operator=(Use&& other) noexcept {
            std::swap(levels_, other.levels_);
            return *this;
        }
        ~Use() {
            if (levels_) levels_->Release();
        }

    private:
        friend DebugLevels;
        explicit Use(DebugLevels* levels) : levels_(levels) {}

        DebugLevels* levels_ = nullptr;
    };

    DebugLevels();
    ~DebugLevels();
    DebugLevels(const DebugLevels&) = delete;
    DebugLevels& operator=(const DebugLevels&) = delete;

    /// Takes over the levels that the settings contain. The others remain as an earlier adapter has set them.
    [[nodiscard]] Use Apply(const Settings& settings);

    LogLevelTable Levels() const;

private:
    void Release();

    mutable platform::Mutex lock_;
    LogLevelTable levels_;
    uint32_t users_ = 0;
};

/// The levels of the attached library, or the defaults if there is none.
LogLevelTable GetGlobalLogLevels();
/// Whether one of the levels in `mask` is switched on for a kind of dump: of decoders ("Wim"), or of video
/// processing ("Vp").
bool IsWimLogLevelEnabled(size_t index, uint8_t mask);
bool IsVpLogLevelEnabled(size_t index, uint8_t mask);

}  // namespace mmd
