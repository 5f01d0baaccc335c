#include "services/json_writer.h"

#include <array>
#include <charconv>
#include <cmath>

namespace mmd {

void JsonWriter::Reset() {
    text_.clear();
    places_.assign({Place::End, Place::Value});  // one value, and after it the end of the text
    isFirst_ = true;
}

/// In an array, each value gets its own level. If no value may stand here, callers write nothing.
bool JsonWriter::PrepareValue() {
    if (places_.back() == Place::Array) {
        if (!isFirst_) text_ += ',';
        places_.push_back(Place::Value);
    }
    return places_.back() == Place::Value;
}

/// Begins an object or an array.
void JsonWriter::Begin(Place place, char bracket) {
    if (!PrepareValue()) return;
    places_.back() = place;
    isFirst_ = true;
    text_ += bracket;
}

void JsonWriter::EndValue() {
    places_.pop_back();
    isFirst_ = false;
}

void JsonWriter::End() {
    const Place place = places_.back();
    if (place != Place::Object && place != Place::Array) return;
    text_ += place == Place::Object ? '}' : ']';
    EndValue();
}

void JsonWriter::WriteKey(std::string_view key) {
    if (places_.back() != Place::Object) return;
    if (!isFirst_) text_ += ',';
    WriteQuoted(key);
    text_ += ':';
    places_.push_back(Place::Value);
}

void JsonWriter::WriteString(std::string_view value) {
    if (!PrepareValue()) return;
    WriteQuoted(value);
    EndValue();
}

void JsonWriter::WriteInt(int32_t value) {
    if (!PrepareValue()) return;
    std::array<char, 16> digits;
    text_.append(digits.data(), std::to_chars(digits.begin(), digits.end(), value).ptr);
    EndValue();
}

void JsonWriter::WriteDouble(double value) {
    if (!PrepareValue()) return;
    constexpr int kDigits = 17;  // tell any two numbers apart
    std::array<char, 32> digits;
    if (!std::isfinite(value)) value = 0;
    const auto [end, error] =
        std::to_chars(digits.begin(), digits.end(), value, std::chars_format::general, kDigits);
    text_.append(digits.data(), end);
    EndValue();
}

void JsonWriter::WriteBool(bool value) {
    if (!PrepareValue()) return;
    text_ += value ? "true" : "false";
    EndValue();
}

/// Writes a string in quotes, with backslashes where they are needed. Leaves out other control characters,
/// and those outside of ASCII.
void JsonWriter::WriteQuoted(std::string_view text) {
    constexpr std::string_view kEscaped = "\b\t\n\f\r\"/\\", kNames = "btnfr\"/\\";
    text_ += '"';
    for (const char letter : text) {
        if (const size_t escape = kEscaped.find(letter); escape != kEscaped.npos) {
            text_ += '\\';
            text_ += kNames[escape];
        } else if (letter >= ' ' && static_cast<unsigned char>(letter) < 0x80) {
            text_ += letter;
        }
    }
    text_ += '"';
}

}  // namespace mmd
