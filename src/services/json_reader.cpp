// The reader keeps a stack of places, one for each level of nesting. A value's place is there until the value
// was read.

#include "services/json_reader.h"

#include <algorithm>
#include <charconv>

#include "services/trace.h"

namespace mmd {
namespace {

bool IsSpace(char letter) { return letter == ' ' || (letter >= '\t' && letter <= '\r'); }

/// Returns the character for which a letter after a backslash stands. Unicode escapes aren't decoded: only
/// their backslash is dropped, and text such as "u0041" remains.
char Unescape(char letter) {
    constexpr std::string_view kNames = "bfnrt", kLetters = "\b\f\n\r\t";
    const size_t name = kNames.find(letter);
    return name != kNames.npos ? kLetters[name] : letter;
}

}  // namespace

/// Adds a level of nesting. Returns false if there are too many.
bool JsonReader::Push(Place place) {
    if (places_.size() == kMostPlaces) return false;
    places_.push_back(place);
    return true;
}

void JsonReader::EndValue() {
    places_.pop_back();
    isFirst_ = false;
}

void JsonReader::SkipSpace() {
    rest_.remove_prefix(std::ranges::find_if_not(rest_, IsSpace) - rest_.begin());
}

bool JsonReader::Expect(char letter) {
    SkipSpace();
    if (!rest_.starts_with(letter)) return false;
    rest_.remove_prefix(1);
    SkipSpace();
    return true;
}

/// In an array, a value begins wherever its end doesn't come next.
void JsonReader::PrepareValue() {
    SkipSpace();
    if (places_.back() != Place::Array) return;
    if (rest_.empty()) return TraceFailure(TraceCategory::Json);
    if (!rest_.starts_with(']') && (isFirst_ || Expect(','))) Push(Place::Value);
}

/// Recognises the type by the value's first character.
JsonReader::Type JsonReader::PeekType() {
    PrepareValue();
    if (places_.back() != Place::Value) return Type::None;
    if (rest_.empty()) {
        TraceFailure(TraceCategory::Json);
        return Type::None;
    }
    switch (rest_.front()) {
        case '"': return Type::String;
        case '[': return Type::Array;
        case '{': return Type::Object;
        case 't': return Type::True;
        case 'f': return Type::False;
        case 'n': return Type::Null;
        default:
            return rest_.front() == '-' || (rest_.front() >= '0' && rest_.front() <= '9') ? Type::Number
                                                                                          : Type::None;
    }
}

bool JsonReader::BeginObject() {
    PrepareValue();
    if (places_.back() != Place::Value || !Expect('{')) return false;
    places_.back() = Place::Object;
    isFirst_ = true;
    return true;
}

/// Reads the comma before the key, the key, and the colon after it.
std::optional<std::string> JsonReader::NextKey() {
    SkipSpace();
    if (places_.back() != Place::Object || rest_.empty()) {
        TraceFailure(TraceCategory::Json);
        return {};
    }
    if (rest_.starts_with('}') || (!isFirst_ && !Expect(','))) return {};
    auto key = ParseString();
    if (!key || !Expect(':') || !Push(Place::Value)) return {};
    return key;
}

bool JsonReader::EndObject() {
    if (places_.back() != Place::Object || !Expect('}')) return false;
    EndValue();
    return true;
}

/// Reads a string. Returns nothing if there is none, or if it has no end.
std::optional<std::string> JsonReader::ParseString() {
    SkipSpace();
    if (!rest_.starts_with('"')) return {};
    std::string text;
    for (size_t at = 1; at < rest_.size(); ++at) {
        if (rest_[at] == '"') {
            rest_.remove_prefix(at + 1);
            return text;
        }
        const bool isEscape = rest_[at] == '\\' && at + 1 < rest_.size();
        text += isEscape ? Unescape(rest_[++at]) : rest_[at];
    }
    return {};
}

std::optional<std::string> JsonReader::ReadString() {
    PrepareValue();
    if (places_.back() != Place::Value) return {};
    auto text = ParseString();
    if (text) EndValue();
    return text;
}

/// Returns the characters from here on that can be part of a number.
std::string_view JsonReader::TakeNumber() {
    const size_t length = std::min(rest_.find_first_not_of("+-.0123456789Ee"), rest_.size());
    const std::string_view number = rest_.substr(0, length);
    rest_.remove_prefix(length);
    if (length != 0) EndValue();
    return number;
}

int32_t JsonReader::ReadInt() {
    if (PeekType() != Type::Number) return 0;
    const std::string_view number = TakeNumber();
    int32_t value = 0;
    std::from_chars(number.data(), number.data() + number.size(), value);
    return value;
}

bool JsonReader::SkipWord(std::string_view word) {
    if (!rest_.starts_with(word)) {
        TraceFailure(TraceCategory::Json);
        return false;
    }
    rest_.remove_prefix(word.size());
    EndValue();
    return true;
}

/// Arrays and objects are skipped with all that they contain.
bool JsonReader::SkipValue() {
    switch (PeekType()) {
        case Type::None: break;
        case Type::String: return ReadString().has_value();
        case Type::Number: TakeNumber(); return true;
        case Type::Object:
            BeginObject();
            while (NextKey()) {
                if (!SkipValue()) return false;
            }
            return EndObject();  // false if `NextKey` has ended early, at an error
        case Type::Array:
            Expect('[');
            places_.back() = Place::Array;
            isFirst_ = true;
            while (PeekType() != Type::None) {
                if (!SkipValue()) return false;
            }
            if (places_.back() != Place::Array || !Expect(']')) return false;
            EndValue();
            return true;
        case Type::True: return SkipWord("true");
        case Type::False: return SkipWord("false");
        case Type::Null: return SkipWord("null");
    }
    return false;
}

}  // namespace mmd
