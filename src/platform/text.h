#pragma once

#include <string>
#include <string_view>

namespace mmd::platform {

/// Conversions between the driver's UTF-16 texts and the library's own, which are UTF-8. Units that form no
/// character become U+FFFD.
std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);

}  // namespace mmd::platform
