#pragma once

#include <array>
#include <cstddef>
#include <initializer_list>

namespace programs {

/// A short list inside a constant row.
template <typename T, size_t kMost>
/// A list of up to `kMost` items for constant tables, whose rows can't allocate memory.
class List {
public:
    constexpr List() = default;
    constexpr List(std::initializer_list<T> items) {
        for (const T& item : items) items_.at(count_++) = item;
    }

    constexpr void Add(const T& item) { items_.at(count_++) = item; }

    constexpr const T* begin() const { return items_.data(); }
    constexpr const T* end() const { return begin() + count_; }
    constexpr size_t size() const { return count_; }
    constexpr bool empty() const { return count_ == 0; }
    constexpr const T& operator[](size_t index) const { return items_[index]; }

private:
    std::array<T, kMost> items_{};
    size_t count_ = 0;
};

}  // namespace programs
