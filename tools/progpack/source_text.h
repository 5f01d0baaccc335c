#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace progpack {

/// Constant arrays of dwords for a source file. Equal ones are written once.
class WordArrays {
public:
    explicit WordArrays(std::string prefix) : prefix_(std::move(prefix)) {}

    /// The name of the array that holds the words.
    const std::string& NameOf(const std::vector<uint32_t>& words);
    /// The definitions of all arrays.
    const std::string& Text() const { return text_; }

private:
    const std::string prefix_;
    std::map<std::vector<uint32_t>, std::string> names_;
    std::string text_;
};

}  // namespace progpack
