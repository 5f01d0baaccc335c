#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mmd {

class DriverEscapes;

/// The numeric settings, each named like its value in the registry.
enum class Setting : uint32_t {
#define MMD_SETTING(identifier, id, name, fallback) identifier = id,
#include "services/setting_list.inc"
#undef MMD_SETTING
};

enum class TextSetting : uint32_t {
    LoggerDirectoryPath,
    ThreadTracingDumpPath,
    ThreadTracingShaders,
    ThreadTracingFilters,
    ThreadTracingPerfCounters,
    ThreadTracingHostAddress,
    DebugLogLevels,
    VQDebugLogLevels,
    WimDebugLogLevels,
    VpDebugLogLevels,
    QorFWStatsDumpPath,
    url0,
    QorDebugLogLevels,
    WimDownsamplingRatio,
};

/// An adapter's settings: the defaults, overlaid once with what the registry holds for the device. After that
/// they never change, so any thread may read them.
class Settings {
public:
    static constexpr uint32_t kIdCount = 465;
    static constexpr uint32_t kTextCount = 14;
    /// The value of an override that nobody set.
    static constexpr uint32_t kNotSet = 0xFFFFFFFF;

    Settings();

    /// Reads the device's own key and the list of web sites. False when the path names no device key; a key
    /// that does not exist is no error.
    bool Load(std::string_view deviceRegistryPath);

    uint32_t GetValue(Setting id) const { return values_[static_cast<uint32_t>(id)]; }
    bool IsOn(Setting id) const { return GetValue(id) != 0; }
    /// The override if it was set, else the default.
    uint32_t GetValueOrDefault(Setting overrideId, Setting defaultId) const;
    /// The text that the registry supplied, if it did.
    std::optional<std::string_view> GetText(TextSetting id) const;

    /// The first setting whose name begins `name`, whatever the case of its letters.
    static std::optional<Setting> FindIdByName(std::string_view name);
    static std::optional<std::string_view> GetNameById(Setting id);

    /// One text of the driver's own registry key, or of a subkey, as the kernel-mode driver reports it.
    static std::optional<std::string> ReadDriverText(DriverEscapes& driver, const std::string& name,
                                                     const std::string& subkey = {});

private:
    std::array<uint32_t, kIdCount> values_{};
    std::array<std::optional<std::string>, kTextCount> texts_;
};

}  // namespace mmd
