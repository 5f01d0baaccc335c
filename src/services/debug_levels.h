#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "platform/sync.h"
#include "services/log_levels.h"

namespace mmd {

class Settings;

/// The levels by which decoders, encoders and video processing decide about optional dumps and traces. They
/// come from the adapters' settings and fall back to the defaults with the last adapter.
class DebugLevels {
public:
    /// An adapter's use of the levels, given back when it goes.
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

    /// Takes over the levels that the settings name; the others stay as an earlier adapter set them.
    [[nodiscard]] Use Apply(const Settings& settings);

    LogLevelTable Levels() const;

private:
    void Release();

    mutable platform::Mutex lock_;
    LogLevelTable levels_;
    uint32_t users_ = 0;
};

/// The levels of the attached library; the defaults while there is none.
LogLevelTable GetGlobalLogLevels();
/// Whether one of the levels in `mask` is switched on for a kind of decode dump or of video processing.
bool IsWimLogLevelEnabled(size_t index, uint8_t mask);
bool IsVpLogLevelEnabled(size_t index, uint8_t mask);

}  // namespace mmd
