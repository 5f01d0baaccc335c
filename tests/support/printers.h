#pragma once

#include <array>
#include <ostream>

#include "services/status.h"

namespace mmd {

/// Names a status in the messages of failed tests, which all have this from the precompiled header.
inline void PrintTo(Status status, std::ostream* out) {
    constexpr std::array kNames{"Failed", "Ok",           "Busy",      "3",       "OutOfMemory",
                                "5",      "NotSupported", "NoAdapter", "Adjusted"};
    const auto number = static_cast<uint32_t>(status);
    number < kNames.size() ? *out << kNames[number] : *out << number;
}

}  // namespace mmd
