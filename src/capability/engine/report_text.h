#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace mmd {

/// Writes a state report for developers' tools: named values in named groups, as "group{number:1;text:abc;}".
class ReportText {
public:
    /// A number that follows the name, where a report has several of the same.
    using Index = std::optional<size_t>;

    void Open(std::string_view name, Index index = {}) { Name(name, index) += '{'; }
    void Close() { text_ += '}'; }
    void Add(std::string_view name, uint64_t value, Index index = {}) {
        Name(name, index) += ':' + std::to_string(value) + ';';
    }
    void Add(std::initializer_list<std::pair<std::string_view, uint64_t>> values) {
        for (const auto& [name, value] : values) Add(name, value);
    }
    /// Only strings with a colon are quoted.
    void Add(std::string_view name, std::string_view text) {
        const char* const quote = text.find(':') != text.npos ? "\"" : "";
        Name(name, {}).append(":").append(quote).append(text).append(quote) += ';';
    }

    const std::string& Text() const { return text_; }

private:
    std::string& Name(std::string_view name, Index index) {
        text_ += name;
        return index ? text_ += std::to_string(*index) : text_;
    }

    std::string text_;
};

}  // namespace mmd
