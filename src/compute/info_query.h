#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

#include "compute/object.h"

namespace mmd::compute {

/// An application's question about an object, and where it wants the answer.
struct InfoQuery {
    uint32_t parameter = 0;       ///< OpenCL's number of the question
    uint64_t size = 0;            ///< of the memory at `value`
    void* value = nullptr;        ///< null if only the size is wanted
    uint64_t* sizeOut = nullptr;  ///< gets the size of the answer; may be null

    /// Fails if the answer doesn't fit, and writes nothing then.
    CallStatus AnswerBytes(std::span<const std::byte> answer) const {
        if (value && size < answer.size()) return CallStatus::InvalidValue;
        if (value && !answer.empty()) std::memcpy(value, answer.data(), answer.size());
        if (sizeOut) *sizeOut = answer.size();
        return CallStatus::Success;
    }
    template <typename T>
    CallStatus Answer(const T& answer) const {
        static_assert(std::is_trivially_copyable_v<T>);
        return AnswerBytes(std::as_bytes(std::span(&answer, 1)));
    }
};

}  // namespace mmd::compute
