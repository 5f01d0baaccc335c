#pragma once

#include <array>
#include <cstddef>
#include <cstring>
#include <string_view>

namespace mmd {

/// A record of the host's, as `kSize` bytes. Most of them matter to the host only, and not every field is
/// aligned, so fields are read and written by their offset in bytes.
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
    /// The string at `offset`. It ends with the first 0, or after `capacity` bytes if there is none.
    std::string_view TextAt(size_t offset, size_t capacity) const {
        const auto* text = reinterpret_cast<const char*>(bytes.data() + offset);
        return {text, strnlen(text, capacity)};
    }
};

// The two records in which a host describes a GPU when it opens an adapter (Direct3D 9) or makes a device
// (Direct3D 11). adapter_fields.h lists the fields that the library reads.

/// The GPU's identifiers and memory, the device's registry path, and what the host supports.
struct HostAdapterRecordA : HostRecord<608> {};
/// The same GPU's shader units, engines, display pipes and clocks.
struct HostAdapterRecordB : HostRecord<14848> {};

static_assert(sizeof(HostAdapterRecordA) == 608 && sizeof(HostAdapterRecordB) == 14848);

}  // namespace mmd
