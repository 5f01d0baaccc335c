#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace mmd {

/// A record in the memory of the application that called. It may lie at any address, and names further
/// records by theirs.
class ClientRecord {
public:
    ClientRecord() = default;
    explicit ClientRecord(void* record) : bytes_(static_cast<std::byte*>(record)) {}

    explicit operator bool() const { return bytes_ != nullptr; }

    template <typename T = uint32_t>
    T Get(size_t offset) const {
        T value;
        std::memcpy(&value, bytes_ + offset, sizeof value);
        return value;
    }
    template <typename T>
    void Put(size_t offset, const T& value) const {
        std::memcpy(bytes_ + offset, &value, sizeof value);
    }
    /// What lies within this one, or behind it.
    ClientRecord At(size_t offset) const { return ClientRecord(bytes_ + offset); }
    /// The record whose address lies at `offset`.
    ClientRecord Follow(size_t offset) const { return ClientRecord(Get<void*>(offset)); }

    void CopyTo(std::span<std::byte> out, size_t offset = 0) const {
        std::memcpy(out.data(), bytes_ + offset, out.size());
    }
    void CopyFrom(std::span<const std::byte> in, size_t offset = 0) const {
        std::memcpy(bytes_ + offset, in.data(), in.size());
    }

private:
    std::byte* bytes_ = nullptr;
};

}  // namespace mmd
