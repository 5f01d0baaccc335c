#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

namespace mmd {

/// A record in the memory of the application that sent a command. It may lie at any address, aligned or not,
/// and holds pointers to further records. Empty for a null pointer.
class ClientRecord {
public:
    ClientRecord() = default;
    explicit ClientRecord(void* record) : bytes_(static_cast<std::byte*>(record)) {}

    explicit operator bool() const { return bytes_ != nullptr; }

    /// The value that lies `offset` bytes into the record.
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
    /// A field of the structure `Record`. Nothing else is accessed: older ones may be shorter.
    template <class Record, typename T>
    T Get(T Record::*field) const {
        return Get<T>(OffsetOf(field));
    }
    template <class Record, typename T>
    void Put(T Record::*field, const std::type_identity_t<T>& value) const {
        Put(OffsetOf(field), value);
    }
    /// The record that begins `offset` bytes into this one or after its start.
    ClientRecord At(size_t offset) const { return ClientRecord(bytes_ + offset); }
    /// The record that the pointer at `offset` points to.
    ClientRecord Follow(size_t offset) const { return ClientRecord(Get<void*>(offset)); }
    template <class Record, typename T>
    ClientRecord Follow(T* Record::*field) const {
        return Follow(OffsetOf(field));
    }

    void CopyTo(std::span<std::byte> out, size_t offset = 0) const {
        std::memcpy(out.data(), bytes_ + offset, out.size());
    }
    void CopyFrom(std::span<const std::byte> in, size_t offset = 0) const {
        std::memcpy(bytes_ + offset, in.data(), in.size());
    }

private:
    template <class Record, typename T>
    static size_t OffsetOf(T Record::*field) {
        static constexpr Record kAny{};
        return static_cast<size_t>(reinterpret_cast<const std::byte*>(&(kAny.*field)) -
                                   reinterpret_cast<const std::byte*>(&kAny));
    }

    std::byte* bytes_ = nullptr;
};

}  // namespace mmd
