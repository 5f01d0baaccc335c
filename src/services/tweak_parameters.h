#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

namespace mmd {

namespace platform {
class SharedBlock;
}
class Settings;

/// Tuning values that developers change with a tool while the library runs. The tool writes them to memory
/// that it shares with all adapters whose settings allow that. Reading takes a lock between processes, so do
/// it once for an operation and not for each pixel.
class TweakParameters {
public:
    /// Opens the shared memory. If the settings don't allow that, or if it fails, all values are their
    /// fallbacks.
    explicit TweakParameters(const Settings& settings);
    ~TweakParameters();

    // Return the value with this name, or `fallback` if the tool hasn't set it. Without the tool they must be
    // fast, as features ask for dozens of values in each picture.
    float GetFloat(std::string_view name, float fallback) const {
        return block_ ? Find(name).value_or(fallback) : fallback;
    }
    bool GetBool(std::string_view name, bool fallback) const {
        return block_ ? Find(name).value_or(fallback ? 1.0f : 0.0f) > 0 : fallback;
    }
    uint32_t GetUInt(std::string_view name, uint32_t fallback) const {
        return block_ ? FindUInt(name, fallback) : fallback;
    }
    int64_t GetInt64(std::string_view name, uint32_t fallback) const {
        return block_ ? FindInt64(name, fallback) : fallback;
    }

private:
    std::optional<float> Find(std::string_view name) const;
    uint32_t FindUInt(std::string_view name, uint32_t fallback) const;
    int64_t FindInt64(std::string_view name, uint32_t fallback) const;

    std::unique_ptr<platform::SharedBlock> block_;  ///< null without the tool
};

}  // namespace mmd
