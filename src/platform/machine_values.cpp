#include <algorithm>
#include <span>
#include <utility>

#include "platform/machine.h"

// Only the description itself. The simulated host for other programs links this file, and not the functions
// that answer from descriptions.

namespace mmd::platform {

Machine::Machine() = default;
Machine::Machine(const Machine&) = default;
Machine::Machine(Machine&&) noexcept = default;
Machine& Machine::operator=(const Machine&) = default;
Machine& Machine::operator=(Machine&&) noexcept = default;
Machine::~Machine() = default;

bool IgnoringCase::operator()(std::string_view a, std::string_view b) const {
    const auto small = [](char letter) {
        return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
    };
    return std::ranges::lexicographical_compare(a, b, {}, small, small);
}

void Machine::SetValue(std::string_view key, StoredValue value) {
    std::vector<StoredValue>& values = keys[std::string(key)];
    const auto place = std::ranges::find(values, value.name, &StoredValue::name);
    if (place == values.end()) {
        values.push_back(std::move(value));
    } else {
        *place = std::move(value);
    }
}

void Machine::SetText(std::string_view key, std::string_view name, std::string_view value) {
    const auto bytes = std::as_bytes(std::span(value));
    SetValue(key, {.name = std::string(name), .type = ValueType::Text, .data = {bytes.begin(), bytes.end()}});
}

}  // namespace mmd::platform
