#pragma once

#include <utility>

namespace mmd::platform {

/// Nothing throws out of this layer. What `work` answers, or an empty answer when memory or another resource
/// has run out.
template <class Work>
auto OrNothing(Work&& work) noexcept -> decltype(work()) {
    try {
        return std::forward<Work>(work)();
    } catch (...) {
        return decltype(work())();
    }
}

}  // namespace mmd::platform
