#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mmd {

/// Writes a JSON text without white space, one value or key after the other. Commas and colons are added
/// automatically. What isn't possible at the present place is left out.
class JsonWriter {
public:
    JsonWriter() { Reset(); }

    /// Starts a new text, and reuses the memory of the last one.
    void Reset();
    const std::string& Text() const { return text_; }

    void BeginObject() { Begin(Place::Object, '{'); }
    void BeginArray() { Begin(Place::Array, '['); }
    /// Ends the innermost object or array.
    void End();
    /// Writes the key of an object's next member. Its value has to follow.
    void WriteKey(std::string_view key);

    /// Writes a string. Characters outside of ASCII are left out, and control characters without a short
    /// escape.
    void WriteString(std::string_view value);
    void WriteInt(int32_t value);
    /// Writes up to 17 digits, which identify the number. Infinity and NaN become 0.
    void WriteDouble(double value);
    void WriteBool(bool value);

private:
    /// What comes next at a level of nesting: the end of the text, a value, or more of an array or object.
    enum class Place : uint8_t { End, Value, Array, Object };

    /// Writes the comma before a value if necessary. Returns false if there can't be a value here.
    bool PrepareValue();
    void Begin(Place place, char bracket);
    void EndValue();
    void WriteQuoted(std::string_view text);

    std::string text_;
    std::vector<Place> places_;  ///< levels of nesting; the innermost is the last
    bool isFirst_ = true;        ///< nothing of the innermost object or array was written yet
};

}  // namespace mmd
