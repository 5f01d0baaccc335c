#include "platform/text.h"

#include <cstddef>
#include <cstdint>

namespace mmd::platform {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

/// Removes the first character from UTF-8 text and returns it. Of an invalid sequence, it removes one byte,
/// and returns U+FFFD.
char32_t TakeCharacter(std::string_view& text) {
    const auto lead = static_cast<uint8_t>(text.front());
    // Bytes of the sequence; 0 if none begins with this byte.
    const size_t length = lead < 0x80   ? 1
                          : lead < 0xC2 ? 0
                          : lead < 0xE0 ? 2
                          : lead < 0xF0 ? 3
                          : lead < 0xF5 ? 4
                                        : 0;
    char32_t character = length <= 1 ? lead : lead & (0x7Fu >> length);
    bool valid = length != 0 && length <= text.size();
    for (size_t i = 1; valid && i < length; ++i) {
        const auto next = static_cast<uint8_t>(text[i]);
        valid = (next & 0xC0) == 0x80;
        character = character << 6 | (next & 0x3F);
    }
    // The smallest character of each length: a smaller one has a shorter sequence, and this one is invalid.
    constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    valid = valid && character >= kSmallest[length] && character <= 0x10FFFF &&
            !(character >= 0xD800 && character < 0xE000);
    text.remove_prefix(valid ? length : 1);
    return valid ? character : kReplacement;
}

/// Adds a character to UTF-8 text.
void Append(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    // The first byte begins with a one for each byte of the sequence, and then a zero.
    const int trailing = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    text += static_cast<char>((0xF00u >> (trailing + 1) & 0xFF) | character >> 6 * trailing);
    for (int i = trailing - 1; i >= 0; --i) text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

}  // namespace

/// Characters from U+10000 on become two units, a surrogate pair. (0xD7C0 is 0xD800 - 0x10000 / 0x400.)
std::u16string ToUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        if (character < 0x10000) {
            result += static_cast<char16_t>(character);
        } else {
            result += static_cast<char16_t>(0xD7C0 + (character >> 10));
            result += static_cast<char16_t>(0xDC00 + (character & 0x3FF));
        }
    }
    return result;
}

std::string ToUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t character = text[i];
        if (character >= 0xD800 && character < 0xE000) {
            const bool pair =
                character < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
            character = pair ? ((character - 0xD7C0) << 10 | (text[++i] & 0x3FF)) : kReplacement;
        }
        Append(result, character);
    }
    return result;
}

}  // namespace mmd::platform
