#pragma once

#include <string>
#include <string_view>

namespace mmd::platform {

/// Convert between the driver's texts, which are UTF-16, and the library's, which are UTF-8. Invalid
/// sequences become U+FFFD.
std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);

}  // namespace mmd::platform
