#pragma once

#include <array>
#include <cstddef>
#include <initializer_list>

namespace mmd {

/// A list of at most `kMost` items, stored in the object itself. Adding more throws an exception.
template <typename T, size_t kMost>
class FixedList {
public:
    constexpr FixedList() = default;
    constexpr FixedList(std::initializer_list<T> items) {
        for (const T& item : items) push_back(item);
    }
    constexpr void push_back(const T& item) { emplace_back() = item; }
    /// Adds an item, for the caller to set.
    constexpr T& emplace_back() {
        T& item = items_.at(count_);
        ++count_;
        return item;
    }

    constexpr const T* begin() const { return items_.data(); }
    constexpr const T* end() const { return begin() + count_; }
    constexpr T* begin() { return items_.data(); }
    constexpr T* end() { return begin() + count_; }
    constexpr size_t size() const { return count_; }
    constexpr bool empty() const { return count_ == 0; }
    constexpr const T& operator[](size_t index) const { return items_[index]; }
    constexpr T& operator[](size_t index) { return items_[index]; }
    constexpr const T& back() const { return items_[count_ - 1]; }

private:
    std::array<T, kMost> items_{};
    size_t count_ = 0;
};

}  // namespace mmd
