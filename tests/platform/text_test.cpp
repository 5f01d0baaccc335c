#include "platform/text.h"

#include <gtest/gtest.h>

namespace mmd::platform::text_test {
namespace {

TEST(TextConversion, BetweenUtf8AndUtf16LosesNothing) {
    for (const std::string text : {"", "GPU", "\u00e9\u20ac", "\U0001F3A5 film"})
        EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
    EXPECT_EQ(ToUtf16("\U0001F3A5"), u"\U0001F3A5");  // a surrogate pair
}

TEST(TextConversion, ReplacesInvalidSequences) {
    // An overlong NUL, a character that is cut off, and half of a surrogate pair. In UTF-8, each invalid byte
    // becomes a replacement character.
    EXPECT_EQ(ToUtf16("a\xC0\x80z"), u"a\uFFFD\uFFFDz");
    EXPECT_EQ(ToUtf16("\xE2\x82"), u"\uFFFD\uFFFD");
    EXPECT_EQ(ToUtf8(std::u16string(1, char16_t{0xD800})), "\uFFFD");
}

}  // namespace
}  // namespace mmd::platform::text_test
