#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mmd {

/// Reads a JSON text from outside, one value or key after the other. If the next thing isn't what was asked
/// for, the functions return nothing or false, and the reader stays where it is.
class JsonReader {
public:
    enum class Type { None, String, Number, Object, Array, True, False, Null };

    /// `text` must stay valid as long as the reader.
    explicit JsonReader(std::string_view text) : rest_(text) {}

    /// The type of the next value. `None` if no value comes next.
    Type PeekType();

    bool BeginObject();
    /// Returns the next key of the object, or nothing at its end. The value has to be read or skipped before
    /// the next call.
    std::optional<std::string> NextKey();
    bool EndObject();

    std::optional<std::string> ReadString();
    /// Returns 0 if the next value isn't a number, or needs more than 32 bits.
    int32_t ReadInt();
    /// Skips the next value with all that it contains. Returns false if there is none, or if it's invalid.
    bool SkipValue();

private:
    /// What the reader expects at a level of nesting: the end of the text, a value, or more of an array or
    /// object.
    enum class Place : uint8_t { End, Value, Array, Object };
    /// The deepest nesting. A valid answer needs less.
    static constexpr size_t kMostPlaces = 64;

    bool Push(Place place);
    /// Leaves the level of a value that was read.
    void EndValue();
    void SkipSpace();
    void PrepareValue();  ///< skips white space and, in an array, the comma before the next value
    /// Skips `letter`, and white space around it. Returns false if something else comes next.
    bool Expect(char letter);
    std::optional<std::string> ParseString();
    std::string_view TakeNumber();
    bool SkipWord(std::string_view word);

    std::string_view rest_;                                ///< the text that wasn't read yet
    std::vector<Place> places_{Place::End, Place::Value};  ///< levels of nesting, innermost last
    bool isFirst_ = true;  ///< nothing of the innermost object or array was read yet
};

}  // namespace mmd
