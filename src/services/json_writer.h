#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mmd {

/// Writes JSON without white space, one token after the other; commas and colons come by themselves. A token
/// that has no place where it is asked for is left out.
class JsonWriter {
public:
    JsonWriter() { Reset(); }

    /// Begins a new text, in the memory of the last one.
    void Reset();
    const std::string& Text() const { return text_; }

    void BeginObject() { Begin(Place::Object, '{'); }
    void BeginArray() { Begin(Place::Array, '['); }
    /// Ends the innermost object or array.
    void End();
    /// The next member of an object. Its value follows.
    void WriteKey(std::string_view key);

    /// Keeps the printable characters of ASCII and what has a short escape.
    void WriteString(std::string_view value);
    void WriteInt(int32_t value);
    /// 17 digits at most; 0 for what JSON can't say.
    void WriteDouble(double value);
    void WriteBool(bool value);

private:
    enum class Place : uint8_t { End, Value, Array, Object };

    /// False when no value can stand here.
    bool PrepareValue();
    void Begin(Place place, char bracket);
    void EndValue();
    void WriteQuoted(std::string_view text);

    std::string text_;
    std::vector<Place> places_;  ///< the innermost is the last
    bool isFirst_ = true;        ///< of its object or array
};

}  // namespace mmd
