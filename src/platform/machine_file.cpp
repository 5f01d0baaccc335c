#include "platform/machine_file.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <map>
#include <span>
#include <unordered_map>

#include "platform/text.h"

namespace mmd::platform {

namespace {

/// Removes white space at both ends.
std::string_view Trimmed(std::string_view text) {
    constexpr std::string_view kBlank = " \t\r";
    const size_t first = text.find_first_not_of(kBlank);
    return first == text.npos ? std::string_view{}
                              : text.substr(first, text.find_last_not_of(kBlank) + 1 - first);
}

/// Reads a number at the beginning of `text`, and removes it there. Returns false if there is none.
template <class Number>
bool Take(std::string_view& text, Number& number, int base = 10) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return error == std::errc{};
}

/// Removes `separator` from the beginning of `text`. Returns false if something else is there.
bool Take(std::string_view& text, char separator) {
    if (!text.starts_with(separator)) return false;
    text.remove_prefix(1);
    return true;
}

bool IsSame(std::string_view a, std::string_view b) {
    const IgnoringCase isBefore;
    return !isBefore(a, b) && !isBefore(b, a);
}

/// Reads a description line by line.
class MachineReader {
public:
    /// Reads a line. Returns false if it's invalid.
    bool ReadLine(std::string_view line);

    Machine machine;

private:
    bool ReadProperty(std::string_view name, std::string_view value);
    bool ReadDisplay(std::string_view text);
    bool ReadValue(std::string_view name, std::string_view value);

    std::string section_;
    /// Index of each value in its key, by section and name, as files may have thousands of values.
    std::map<std::string, std::unordered_map<std::string, size_t>, IgnoringCase> valueIndices_;
    bool isMachine_ = false;    ///< the section is [machine], not a registry key
    bool ownDisplays_ = false;  ///< a display was read, which replaces the default one
};

/// A line is empty, a comment, the beginning of a section, or a value.
bool MachineReader::ReadLine(std::string_view line) {
    line = Trimmed(line);
    if (line.empty() || line.front() == '#' || line.front() == ';') return true;
    if (line.front() == '[') {
        section_ = line.substr(1, line.find(']') - 1);
        if (!line.ends_with(']')) return false;
        isMachine_ = IsSame(section_, "machine");
        if (!isMachine_) machine.keys[section_];
        return true;
    }
    const size_t sign = line.find('=');
    if (sign == line.npos || section_.empty()) return false;
    const std::string_view name = Trimmed(line.substr(0, sign));
    const std::string_view value = Trimmed(line.substr(sign + 1));
    return isMachine_ ? ReadProperty(name, value) : ReadValue(name, value);
}

/// Reads a line of [machine].
bool MachineReader::ReadProperty(std::string_view name, std::string_view value) {
    if (name == "system directory") {
        machine.systemDirectory = value;
        return true;
    }
    if (name == "version") {
        SystemVersion version;
        if (!Take(value, version.major) || !Take(value, '.') || !Take(value, version.minor)) return false;
        if (Take(value, '.') && !Take(value, version.servicePack)) return false;
        machine.system = version;
        return value.empty();
    }
    if (name == "composition") {
        machine.composition = value == "on";
        return value == "on" || value == "off";
    }
    if (name == "power") {
        // "line" or "battery", and perhaps how full the battery is: "battery 40".
        const std::string_view source = value.substr(0, value.find(' '));
        std::string_view percent = Trimmed(value.substr(source.size()));
        if (source != "line" && source != "battery") return false;
        machine.power = {.acLine = source == "line"};
        return percent.empty() || (Take(percent, machine.power.batteryPercent) && percent.empty());
    }
    return name == "display" && ReadDisplay(value);
}

/// Reads a display: width x height x bits per pixel @ refresh rate, and "i" if it's interlaced. Each line
/// adds one.
bool MachineReader::ReadDisplay(std::string_view text) {
    DisplayMode mode;
    if (!Take(text, mode.width) || !Take(text, 'x') || !Take(text, mode.height) || !Take(text, 'x') ||
        !Take(text, mode.bitsPerPixel) || !Take(text, '@') || !Take(text, mode.refresh)) {
        return false;
    }
    mode.interlaced = Take(text, 'i');
    if (!text.empty()) return false;
    if (!std::exchange(ownDisplays_, true)) machine.displays.clear();
    const auto number = static_cast<uint32_t>(machine.displays.size());
    machine.displays.push_back({.name = "\\\\.\\DISPLAY" + std::to_string(number + 1),
                                .attached = true,
                                .source = number,
                                .current = mode,
                                .modes = {mode}});
    return true;
}

/// Reads a value of a registry key: binary data after "utf16:" or "hex:", a number after "number:", or text.
bool MachineReader::ReadValue(std::string_view name, std::string_view value) {
    // Adds the value to the key, or replaces an earlier one with the same name.
    const auto store = [&](ValueType type, const auto& content) {
        const auto bytes = std::as_bytes(std::span(content));
        std::vector<StoredValue>& values = machine.keys[section_];
        const auto [index, isNew] = valueIndices_[section_].try_emplace(std::string(name), values.size());
        if (isNew) values.emplace_back();
        values[index->second] = {
            .name = std::string(name), .type = type, .data = {bytes.begin(), bytes.end()}};
        return true;
    };
    const auto takePrefix = [&](std::string_view prefix) {
        const bool found = value.starts_with(prefix);
        if (found) value.remove_prefix(prefix.size());
        return found;
    };

    if (takePrefix("utf16:")) return store(ValueType::Binary, ToUtf16(value));
    if (takePrefix("hex:")) {
        std::vector<uint8_t> data;
        while (!(value = Trimmed(value)).empty()) {
            std::string_view digits = value.substr(0, 2);  // of the next byte
            if (!Take(digits, data.emplace_back(), 16) || !digits.empty()) return false;
            value.remove_prefix(std::min<size_t>(value.size(), 2));
        }
        return store(ValueType::Binary, data);
    }
    if (takePrefix("number:")) {
        std::array<uint32_t, 1> number{};
        const int base = takePrefix("0x") ? 16 : 10;
        return Take(value, number[0], base) && value.empty() && store(ValueType::Number, number);
    }
    return store(ValueType::Text, value);
}

}  // namespace

/// Reports each invalid line to the debugger, and ignores it.
Machine ParseMachine(std::string_view text) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    constexpr size_t kMostNamed = 80;
    if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
    MachineReader reader;
    for (uint32_t number = 1; !text.empty(); ++number) {
        const std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        if (!reader.ReadLine(line)) {
            DebugOutput("Machine file, line " + std::to_string(number) +
                        " makes no sense: " + std::string(line.substr(0, kMostNamed)) + "\n");
        }
    }
    return std::move(reader.machine);
}

}  // namespace mmd::platform
