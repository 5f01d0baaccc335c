#pragma once

#include <utility>

namespace mmd::platform {

/// Returns the result of `work`, or an empty one if it throws because memory or another resource has run out.
/// Functions of this folder never throw.
template <class Work>
auto OrNothing(Work&& work) noexcept -> decltype(work()) {
    try {
        return std::forward<Work>(work)();
    } catch (...) {
        return decltype(work())();
    }
}

}  // namespace mmd::platform
