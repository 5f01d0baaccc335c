#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace progpack {

/// Writes the container format of GPU programs. It consists of nested chunks: a tag of four letters, the size
/// in bytes, and the contents, padded to whole dwords.
class ChunkWriter {
public:
    /// Writes a chunk that contains the chunks that `fill` writes.
    template <typename Fill>
    void Group(std::string_view tag, Fill fill) {
        const size_t size = Begin(tag, 0);
        fill();
        words_[size] = uint32_t(4 * (words_.size() - size - 1));
    }
    void Number(std::string_view tag, uint32_t value) { Words(tag, {&value, 1}); }
    void Words(std::string_view tag, std::span<const uint32_t> values) {
        Begin(tag, uint32_t(values.size_bytes()));
        words_.insert(words_.end(), values.begin(), values.end());
    }
    /// Writes a zero-terminated string.
    void Text(std::string_view tag, std::string_view text) {
        Begin(tag, uint32_t(text.size() + 1));
        const size_t first = words_.size();
        words_.resize(first + text.size() / 4 + 1);
        for (size_t i = 0; i < text.size(); ++i)
            words_[first + i / 4] |= uint32_t(uint8_t(text[i])) << i % 4 * 8;
    }

    const std::vector<uint32_t>& GetWords() const { return words_; }

private:
    /// Writes a chunk's header and returns the index of its size field.
    size_t Begin(std::string_view tag, uint32_t bytes) {
        uint32_t name = 0;
        for (size_t i = 0; i < 4; ++i) name |= uint32_t(uint8_t(tag[i])) << i * 8;
        words_.push_back(name);
        words_.push_back(bytes);
        return words_.size() - 1;
    }

    std::vector<uint32_t> words_;
};

}  // namespace progpack
