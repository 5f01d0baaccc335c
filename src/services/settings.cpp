#include "services/settings.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "platform/settings_store.h"
#include "platform/text.h"
#include "services/driver_escapes.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

/// A row of setting_list.inc.
struct SettingRow {
    Setting id;
    std::string_view name;
    int32_t fallback;
};

/// All numeric settings, in the order in which names are searched.
constexpr SettingRow kSettings[] = {
#define MMD_SETTING(identifier, id, name, fallback) {Setting::identifier, name, fallback},
#include "services/setting_list.inc"
#undef MMD_SETTING
};

/// Whether each setting has a place of its own among the values. Comparing each row with all others would
/// take the compiler seconds.
constexpr bool HaveOwnPlaces() {
    std::array<bool, Settings::kIdCount> isTaken{};
    for (const SettingRow& row : kSettings) {
        const auto index = static_cast<uint32_t>(row.id);
        if (index >= isTaken.size() || isTaken[index]) return false;
        isTaken[index] = true;
    }
    return true;
}
static_assert(HaveOwnPlaces(),
              "A setting has no place of its own: raise Settings::kIdCount, or give it another number");

/// Names of the text settings in the registry, in the order of `TextSetting`. `url0` is a web site.
constexpr std::array<std::string_view, Settings::kTextCount> kTextNames = {
    "LoggerDirectoryPath",       "ThreadTracingDumpPath",    "ThreadTracingShaders", "ThreadTracingFilters",
    "ThreadTracingPerfCounters", "ThreadTracingHostAddress", "DebugLogLevels",       "VQDebugLogLevels",
    "WimDebugLogLevels",         "VpDebugLogLevels",         "QorFWStatsDumpPath",   "url0",
    "QorDebugLogLevels",         "WimDownsamplingRatio",
};

char ToLower(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter; }

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, ToLower, ToLower);
}

bool StartsWithIgnoringCase(std::string_view text, std::string_view start) {
    return EqualsIgnoringCase(text.substr(0, start.size()), start);
}

/// Reads a number as C does: by its prefix, it's decimal, hexadecimal or octal, and anything after the digits
/// is ignored. Returns 0 without digits, and the largest number if it's too large.
uint32_t ParseNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    int base = 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        text.remove_prefix(2);
        base = 16;
    } else if (text.starts_with('0')) {
        base = 8;
    }
    uint32_t value = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value, base);
    if (result.ec == std::errc::result_out_of_range) return 0xFFFFFFFF;
    return negative ? 0 - value : value;
}

constexpr size_t kBufferSize = 256;     // for the name and for the data of a value
constexpr size_t kLongestBinary = 254;  // without a terminator of two bytes

/// The size that the registry reports, which includes the terminator of a text.
size_t SizeOf(const platform::StoredValue& value) {
    const bool isText =
        value.type == platform::ValueType::Text || value.type == platform::ValueType::ExpandableText;
    return value.data.size() + (isText ? 1 : 0);
}

/// Converts a value to text. Returns nothing for types and sizes that no setting has.
std::optional<std::string> TextOf(const platform::StoredValue& value) {
    std::string text;
    switch (value.type) {
        case platform::ValueType::Text:
        case platform::ValueType::ExpandableText:
            if (SizeOf(value) >= kBufferSize) return std::nullopt;
            text.assign(reinterpret_cast<const char*>(value.data.data()), value.data.size());
            break;
        case platform::ValueType::Binary: {  // a text in UTF-16
            if (value.data.size() > kLongestBinary) return std::nullopt;
            std::u16string wide((value.data.size() + 1) / 2, u'\0');
            std::memcpy(wide.data(), value.data.data(), value.data.size());
            text = platform::ToUtf8(wide);
            break;
        }
        case platform::ValueType::Number: return std::nullopt;
    }
    text.resize(std::min(text.find('\0'), text.size()));
    return text;
}

/// Has the kernel-mode driver read a registry value into `data`, or write it from there.
bool RequestDriverValue(DriverEscapes& driver, uint32_t command, const char* valueName, DriverValueType type,
                        const void* data, size_t size, const char* subkey) {
    const RegistryValueRequest request{.type = static_cast<uint32_t>(type),
                                       .name = reinterpret_cast<uint64_t>(valueName),
                                       .size = static_cast<uint32_t>(size),
                                       .data = reinterpret_cast<uint64_t>(data),
                                       .subkey = reinterpret_cast<uint64_t>(subkey)};
    return Ask<RegistryValueAnswer>(driver, RequestWith(command, request)).has_value();
}

}  // namespace

Settings::Settings() {
    for (const SettingRow& row : kSettings) {
        values_[static_cast<uint32_t>(row.id)] = static_cast<uint32_t>(row.fallback);
    }
}

/// Reads the device's key, and the key with the web sites whose videos are worth improving (`url0`).
bool Settings::Load(std::string_view deviceRegistryPath) {
    platform::RefreshKeys();
    return ReadKeyValues(deviceRegistryPath, "\\DXVA") &&
           ReadKeyValues("\\REGISTRY\\MACHINE\\SOFTWARE\\Vyr\\Crispane\\WebSites", /*subkey=*/{});
}

/// Takes over the values of a registry key that are settings.
bool Settings::ReadKeyValues(std::string_view path, std::string_view subkey) {
    constexpr size_t kLongestKey = 255;
    // The kernel has its own name for the root of the machine's keys, which is left out.
    size_t start = path.find("SYSTEM");
    if (start == std::string_view::npos) start = path.find("SOFTWARE");
    if (start == std::string_view::npos) return false;

    const std::string key = std::string(path.substr(start)).append(subkey);
    // A longer key is only logged. It's read all the same, and the system says whether it exists.
    if (key.size() > kLongestKey) TraceFailure(TraceCategory::Settings);
    const auto values = platform::ReadKey(key);
    if (!values) return false;
    for (const platform::StoredValue& value : *values) {
        // A value that is too large for the buffers hides all values after it. Registries may rely on that.
        if (value.name.size() >= kBufferSize || SizeOf(value) > kBufferSize) break;
        if (const auto text = TextOf(value)) Take(value.name, *text);
    }
    return true;
}

/// Sets the setting with this name, if there is one. Letter case doesn't matter. Text settings also match
/// longer names, such as "url01" for url0: users' registries may rely on it.
void Settings::Take(std::string_view name, std::string_view text) {
    const auto row = std::ranges::find_if(
        kSettings, [name](const SettingRow& candidate) { return EqualsIgnoringCase(candidate.name, name); });
    if (row != std::end(kSettings)) values_[static_cast<uint32_t>(row->id)] = ParseNumber(text);
    for (size_t i = 0; i < kTextNames.size(); ++i) {
        if (StartsWithIgnoringCase(name, kTextNames[i])) texts_[i] = text;
    }
}

/// A longer `name` also matches, while `Take` wants the whole name of a numeric setting.
std::optional<Setting> Settings::FindIdByName(std::string_view name) {
    const auto row = std::ranges::find_if(kSettings, [name](const SettingRow& candidate) {
        return StartsWithIgnoringCase(name, candidate.name);
    });
    return row != std::end(kSettings) ? std::optional(row->id) : std::nullopt;
}

std::optional<std::string_view> Settings::GetNameById(Setting id) {
    const auto row = std::ranges::find(kSettings, id, &SettingRow::id);
    return row != std::end(kSettings) ? std::optional(row->name) : std::nullopt;
}

/// The driver has texts in UTF-16.
bool Settings::ReadDriverValue(DriverEscapes& driver, const char* valueName, std::span<std::byte> out,
                               const char* subkey, DriverValueType type) {
    if (type != DriverValueType::Text) {
        return RequestDriverValue(driver, driver_request::kReadValue, valueName, type, out.data(), out.size(),
                                  subkey);
    }

    std::array<char16_t, 256> wide{};
    constexpr size_t kCapacity = sizeof(wide) - sizeof(char16_t);
    if (!RequestDriverValue(driver, driver_request::kReadValue, valueName, type, wide.data(), kCapacity,
                            subkey)) {
        return false;
    }
    const std::string text = platform::ToUtf8({wide.begin(), std::ranges::find(wide, u'\0')});
    if (out.empty()) return true;
    const size_t length = std::min(text.size(), out.size() - 1);
    std::memcpy(out.data(), text.data(), length);
    out[length] = std::byte{0};
    return true;
}

bool Settings::WriteDriverValue(DriverEscapes& driver, const char* valueName, DriverValueType type,
                                std::span<const std::byte> data, const char* subkey) {
    return RequestDriverValue(driver, driver_request::kWriteValue, valueName, type, data.data(), data.size(),
                              subkey);
}

}  // namespace mmd
