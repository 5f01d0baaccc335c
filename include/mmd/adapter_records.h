#pragma once

#include <array>
#include <cstddef>
#include <cstring>
#include <string_view>

namespace mmd {

/// A record that belongs to the host. Most of its bytes are the host's own business, and not every field is
/// aligned, so fields are read and written by their offset.
template <size_t kSize>
struct HostRecord {
    std::array<std::byte, kSize> bytes{};

    template <typename T>
    T At(size_t offset) const {
        T value;
        std::memcpy(&value, bytes.data() + offset, sizeof(T));
        return value;
    }
    template <typename T>
    void Put(size_t offset, const T& value) {
        std::memcpy(bytes.data() + offset, &value, sizeof(T));
    }
    /// The text in a field of `capacity` bytes; a full field has no terminator.
    std::string_view TextAt(size_t offset, size_t capacity) const {
        const auto* text = reinterpret_cast<const char*>(bytes.data() + offset);
        return {text, strnlen(text, capacity)};
    }
};

// The two records in which a host describes a GPU. adapter_fields.h names what the library reads of them.

/// What the host says of a GPU when it opens an adapter: identifiers, registry path, switches.
struct HostAdapterRecordA : HostRecord<608> {};
/// The same GPU's units, engines, display pipes and clocks.
struct HostAdapterRecordB : HostRecord<14848> {};

static_assert(sizeof(HostAdapterRecordA) == 608 && sizeof(HostAdapterRecordB) == 14848);

}  // namespace mmd
