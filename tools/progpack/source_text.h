#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace progpack {

/// Collects constant arrays of dwords for a generated source file. Arrays with the same contents are written
/// once.
class WordArrays {
public:
    explicit WordArrays(std::string prefix) : prefix_(std::move(prefix)) {}

    /// Returns the name of the array with these contents; adds it if it is new.
    const std::string& NameOf(const std::vector<uint32_t>& words);
    /// The definitions of all arrays.
    const std::string& Text() const { return text_; }

private:
    const std::string prefix_;
    std::map<std::vector<uint32_t>, std::string> names_;
    std::string text_;
};

}  // namespace progpack
