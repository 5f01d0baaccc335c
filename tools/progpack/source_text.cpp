#include "source_text.h"

#include <charconv>

namespace progpack {

const std::string& WordArrays::NameOf(const std::vector<uint32_t>& words) {
    const auto [entry, isNew] = names_.try_emplace(words);
    if (!isNew) return entry->second;
    entry->second = prefix_;
    entry->second += std::to_string(names_.size());
    text_.append("constexpr uint32_t ").append(entry->second).append("[] = {");
    char number[16];
    for (size_t i = 0; i < words.size(); ++i) {
        if (i % 16 == 0) text_ += '\n';
        const auto end = std::to_chars(number, number + sizeof(number), words[i]).ptr;
        text_.append(number, end).append("u,");
    }
    text_ += "};\n";
    return entry->second;
}

}  // namespace progpack
