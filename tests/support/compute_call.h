#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace mmd {

/// The argument block of a call to the compute runtime. Parameters are laid out as an application's compiler
/// does it, after the space for the answer.
class ComputeCall {
public:
    static constexpr uint32_t kBytes = 160;  ///< size of every block

    template <typename... Parameters>
    explicit ComputeCall(size_t answerBytes, Parameters... parameters) : next_(answerBytes) {
        (Put(parameters), ...);
    }

    /// Adds a parameter at the next address that fits its alignment.
    template <typename T>
    void Put(T value) {
        next_ = (next_ + alignof(T) - 1) & ~(alignof(T) - 1);
        std::memcpy(&bytes_[next_], &value, sizeof(T));
        next_ += sizeof(T);
    }
    template <typename T>
    T Answer() const {
        T value;
        std::memcpy(&value, bytes_.data(), sizeof(T));
        return value;
    }
    void* Block() { return bytes_.data(); }

private:
    std::array<std::byte, kBytes> bytes_{};
    size_t next_;
};

}  // namespace mmd
