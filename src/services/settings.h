#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "services/trace.h"

namespace mmd {

class DriverEscapes;

/// The numeric settings. Each has the name of its value in the registry.
enum class Setting : uint32_t {
#define MMD_SETTING(identifier, id, name, fallback) identifier = id,
#include "services/setting_list.inc"
#undef MMD_SETTING
};

/// The settings that are texts, also with their names in the registry. They have no defaults. Prefixes: `VQ`
/// and `Vp` for video processing, `Wim` for decoders, `Qor` for encoders. Those with `LogLevels` have two
/// hexadecimal digits for each kind of message or dump; each bit switches on one level (log_levels.h).
enum class TextSetting : uint32_t {
    LoggerDirectoryPath,        ///< folder for logs and dumps, unless LoggerTempFolderUsage is 1
    ThreadTracingDumpPath,      ///< another folder for thread traces
    ThreadTracingShaders,       ///< events that are traced, by their numbers (perf_events.h)
    ThreadTracingFilters,       ///< or sections that are traced, by their numbers (perf_sections.h)
    ThreadTracingPerfCounters,  ///< GPU counters that traces contain, by their numbers
    ThreadTracingHostAddress,   ///< IPv4 address of a tool that gets the traces instead of files
    DebugLogLevels,             ///< for each group of trace points
    VQDebugLogLevels,           ///< for trace categories 0 to 22, but no trace point depends on it
    WimDebugLogLevels,          ///< for dumps of decoders
    VpDebugLogLevels,           ///< for dumps and traces of video processing
    QorFWStatsDumpPath,         ///< folder for the first encode engine's statistics
    /// The first web site whose videos are worth improving. Only whether there is one counts: `AppDetector`
    /// asks for that, and some GPUs of class 58, a group in `ClassRules`, then stabilise videos.
    url0,
    QorDebugLogLevels,     ///< for dumps of encoders, but none depends on it
    WimDownsamplingRatio,  ///< divides width and height of decoded pictures, such as "1.5"
};

/// The type of a value in the kernel-mode driver's registry key. Texts are converted; other types are passed
/// as they are.
enum class DriverValueType : uint32_t { Text = 1 };

/// An adapter's settings: the defaults, replaced by those values that the registry has for the device. They
/// never change after `Load`, so any thread may read them.
class Settings {
public:
    static constexpr uint32_t kIdCount = 465;  ///< all numbers of settings are lower
    static constexpr uint32_t kTextCount = 14;
    /// The value of an override that isn't set.
    static constexpr uint32_t kNotSet = 0xFFFFFFFF;

    Settings();

    /// Reads the device's registry key and the list of web sites. A key that doesn't exist is no error.
    /// Returns false if the path isn't a device's key, or without memory.
    bool Load(std::string_view deviceRegistryPath);

    uint32_t GetValue(Setting id) const {
        const auto index = static_cast<uint32_t>(id);
        if (index < kIdCount) [[likely]]
            return values_[index];
        TraceFailure(TraceCategory::Settings);
        return kNotSet;
    }
    bool IsOn(Setting id) const { return GetValue(id) != 0; }
    /// Returns the override if it's set, or else the default.
    uint32_t GetValueOrDefault(Setting overrideId, Setting defaultId) const {
        const uint32_t value = GetValue(overrideId);
        return value != kNotSet ? value : GetValue(defaultId);
    }
    /// Returns a text if the registry has it.
    std::optional<std::string_view> GetText(TextSetting id) const { return texts_[static_cast<size_t>(id)]; }

    // For tools in which users enter the name of a setting.

    /// Finds the first setting whose whole name is the beginning of `name`, so "DenoiseAuto" finds Denoise.
    /// Letter case doesn't matter.
    static std::optional<Setting> FindIdByName(std::string_view name);
    static std::optional<std::string_view> GetNameById(Setting id);

    /// Reads a value from the driver's registry key, or from its `subkey`, through the kernel-mode driver. A
    /// text is cut so that it fits into `out` with a terminator. Returns false if the driver refuses; `out`
    /// then is unchanged.
    static bool ReadDriverValue(DriverEscapes& driver, const char* valueName, std::span<std::byte> out,
                                const char* subkey = nullptr, DriverValueType type = DriverValueType::Text);
    /// Writes a value into the driver's registry key. Only tools do this.
    static bool WriteDriverValue(DriverEscapes& driver, const char* valueName, DriverValueType type,
                                 std::span<const std::byte> data, const char* subkey = nullptr);

private:
    bool ReadKeyValues(std::string_view path, std::string_view subkey);
    void Take(std::string_view name, std::string_view text);

    std::array<uint32_t, kIdCount> values_{};
    std::array<std::optional<std::string>, kTextCount> texts_;
};

}  // namespace mmd
