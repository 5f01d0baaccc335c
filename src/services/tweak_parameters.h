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

/// Tuning values that a tool of the developers may change while the library runs. The tool writes them into
/// memory that it shares with every adapter whose settings allow it. Reading takes a lock between processes:
/// do it once for an operation, not for each pixel.
class TweakParameters {
public:
    /// Without permission or without the shared memory, every value is its fallback.
    explicit TweakParameters(const Settings& settings);
    ~TweakParameters();

    // The value of that name, or `fallback` when the tool set none. Users have no such tool, and features ask
    // for dozens of values in each picture.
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

    std::unique_ptr<platform::SharedBlock> block_;
};

}  // namespace mmd
