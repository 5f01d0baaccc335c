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

    /// The value of that name, or `fallback` when the tool set none.
    float GetFloat(std::string_view name, float fallback) const;
    bool GetBool(std::string_view name, bool fallback) const;
    uint32_t GetUInt(std::string_view name, uint32_t fallback) const;
    int64_t GetInt64(std::string_view name, uint32_t fallback) const;

private:
    std::optional<float> Find(std::string_view name) const;

    std::unique_ptr<platform::SharedBlock> block_;
};

}  // namespace mmd
