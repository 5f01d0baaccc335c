#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mmd {

/// Walks through a JSON text from outside, one token after the other. What isn't there as asked for answers
/// nothing, and the reader stays where it is.
class JsonReader {
public:
    enum class Type { None, String, Number, Object, Array, True, False, Null };

    /// The text must stay as long as the reader.
    explicit JsonReader(std::string_view text) : rest_(text) {}

    /// Of the value that comes next.
    Type PeekType();

    bool BeginObject();
    /// The next member of the object; its value must be read or skipped. Nothing at the object's end.
    std::optional<std::string> NextKey();
    bool EndObject();

    std::optional<std::string> ReadString();
    /// 0 when there is no number, or one beyond 32 bits.
    int32_t ReadInt();
    /// False when there is none, or a broken one.
    bool SkipValue();

private:
    enum class Place : uint8_t { End, Value, Array, Object };
    /// A text that nests deeper is no honest answer.
    static constexpr size_t kMostPlaces = 64;

    bool Push(Place place);
    void EndValue();
    void SkipSpace();
    /// In an array, steps over the comma before the next value.
    void PrepareValue();
    bool Expect(char letter);
    std::optional<std::string> ParseString();
    /// The characters of the number that comes next.
    std::string_view TakeNumber();
    bool SkipWord(std::string_view word);

    std::string_view rest_;
    std::vector<Place> places_{Place::End, Place::Value};  ///< the innermost is the last
    bool isFirst_ = true;                                  ///< of its object or array
};

}  // namespace mmd
