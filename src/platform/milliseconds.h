#pragma once

#include <chrono>

namespace mmd::platform {

using ms = std::chrono::milliseconds;

}  // namespace mmd::platform
