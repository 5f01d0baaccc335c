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

/// The numeric settings, each named like its value in the registry.
enum class Setting : uint32_t {
#define MMD_SETTING(identifier, id, name, fallback) identifier = id,
#include "services/setting_list.inc"
#undef MMD_SETTING
};

/// Settings with texts, named like their values as well. None has a default.
enum class TextSetting : uint32_t {
    LoggerDirectoryPath,        ///< a folder for logs and dumps, unless LoggerTempFolderUsage is 1
    ThreadTracingDumpPath,      ///< another one for thread traces
    ThreadTracingShaders,       ///< numbers of the work that is traced: `perf_events.h` names it
    ThreadTracingFilters,       ///< or of whole sections
    ThreadTracingPerfCounters,  ///< numbers of the counters that traces have
    ThreadTracingHostAddress,   ///< IPv4 of a tool that takes traces in place of files
    DebugLogLevels,             ///< pairs of digits that switch trace points on, as the README tells
    VQDebugLogLevels,           ///< the same for dumps: by category,
    WimDebugLogLevels,          ///< of decoders,
    VpDebugLogLevels,           ///< and of video processing; the encoder's are further down
    QorFWStatsDumpPath,         ///< a folder for what the first encode engine tells of its pictures
    url0,                       ///< the first web site with good films. GPUs of class 58 then steady films
    QorDebugLogLevels,
    WimDownsamplingRatio,  ///< what decoded pictures are made smaller by
};

/// How the kernel-mode driver names the type of a registry value. Texts are converted, other types pass as
/// they are.
enum class DriverValueType : uint32_t { Text = 1 };

/// An adapter's settings: the defaults, overlaid once with what the registry holds for the device. After that
/// they never change, so any thread may read them.
class Settings {
public:
    static constexpr uint32_t kIdCount = 465;
    static constexpr uint32_t kTextCount = 14;
    /// The value of an override that nobody set.
    static constexpr uint32_t kNotSet = 0xFFFFFFFF;

    Settings();

    /// Reads the device's own key and the list of web sites. False when the path names no device key or
    /// memory has run out; a key that does not exist is no error.
    bool Load(std::string_view deviceRegistryPath);

    uint32_t GetValue(Setting id) const {
        const auto index = static_cast<uint32_t>(id);
        if (index < kIdCount) [[likely]]
            return values_[index];
        TracePoint(TraceCategory::Settings);
        return kNotSet;
    }
    bool IsOn(Setting id) const { return GetValue(id) != 0; }
    /// The override if it was set, else the default.
    uint32_t GetValueOrDefault(Setting overrideId, Setting defaultId) const {
        const uint32_t value = GetValue(overrideId);
        return value != kNotSet ? value : GetValue(defaultId);
    }
    /// The text that the registry supplied, if it did.
    std::optional<std::string_view> GetText(TextSetting id) const { return texts_[static_cast<size_t>(id)]; }

    // For tools that let people name a setting.
    /// The first setting whose name begins `name`, whatever the case of its letters.
    static std::optional<Setting> FindIdByName(std::string_view name);
    static std::optional<std::string_view> GetNameById(Setting id);

    /// Reads a value of the driver's own registry key, or of a subkey, through the kernel-mode driver. A text
    /// is cut to what fits into `out` and terminated. False, and `out` is unchanged, when the driver refuses.
    static bool ReadDriverValue(DriverEscapes& driver, const char* valueName, std::span<std::byte> out,
                                const char* subkey = nullptr, DriverValueType type = DriverValueType::Text);
    /// For tools that change what the driver keeps.
    static bool WriteDriverValue(DriverEscapes& driver, const char* valueName, DriverValueType type,
                                 std::span<const std::byte> data, const char* subkey = nullptr);

private:
    bool ReadKeyValues(std::string_view path, std::string_view subkey);
    void Take(std::string_view name, std::string_view text);

    std::array<uint32_t, kIdCount> values_{};
    std::array<std::optional<std::string>, kTextCount> texts_;
};

}  // namespace mmd
