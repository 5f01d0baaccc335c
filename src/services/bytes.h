#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace mmd {

/// Divides, and rounds the result up.
constexpr uint64_t DivideUp(uint64_t value, uint64_t by) { return (value + by - 1) / by; }
/// Rounds `value` up to a multiple of `step`.
constexpr uint64_t AlignUp(uint64_t value, uint64_t step) { return DivideUp(value, step) * step; }

/// Reads a value at `offset`, which may be unaligned. The caller has to make sure that it lies within
/// `bytes`.
template <typename T>
T At(std::span<const std::byte> bytes, size_t offset) {
    T value;
    std::memcpy(&value, bytes.subspan(offset, sizeof value).data(), sizeof value);
    return value;
}
/// Writes a value at `offset`, with the same conditions.
template <typename T>
void Put(std::span<std::byte> bytes, size_t offset, const T& value) {
    std::memcpy(bytes.subspan(offset, sizeof value).data(), &value, sizeof value);
}

/// The bytes of a record, to be filled by a function.
template <typename T>
std::span<std::byte> WritableBytes(T& record) {
    return std::as_writable_bytes(std::span(&record, 1));
}

/// Reads a record from the beginning of `bytes`. If they are too short, returns false and leaves `record` as
/// it is.
template <typename T>
bool ReadRecord(std::span<const std::byte> bytes, T& record) {
    if (bytes.size() < sizeof record) return false;
    std::memcpy(&record, bytes.data(), sizeof record);
    return true;
}

}  // namespace mmd
