#include "platform/process.h"

namespace mmd::platform {

std::string_view FileNameOf(std::string_view path) { return path.substr(path.find_last_of("/\\") + 1); }

}  // namespace mmd::platform
