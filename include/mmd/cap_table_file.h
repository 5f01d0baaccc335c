#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "mmd/capability_record.h"

namespace mmd {

/// The start of the capability table file, "oxqumd6a.cap" in the system's folder. After it come the index, a
/// `CapTableEntry` for each capability class, and the records; both are scrambled with `CapTableKey`.
struct CapTableHeader {
    static constexpr uint32_t kMagic = 0x02010F01;

    uint32_t unused0 = 0;
    uint32_t magic = kMagic;
    uint32_t entrySize = 16;                         ///< bytes of a `CapTableEntry`
    uint32_t recordSize = sizeof(CapabilityRecord);  ///< bytes of a record
    uint32_t entryCount = 0;
    uint32_t recordCount = 0;
    uint32_t unused24[2] = {};
};
static_assert(sizeof(CapTableHeader) == 32);

/// Which records belong to a capability class.
struct CapTableEntry {
    uint32_t capabilityClass = 0;
    uint32_t first = 0;  ///< index of the first record
    uint32_t unused8 = 0;
    uint32_t last = 0;  ///< index of the last record
};
static_assert(sizeof(CapTableEntry) == 16);

/// Scrambles index and records, and restores them: each 32-bit value is XORed with a key, which then grows.
/// The same object is applied to the index first and to the records after it.
class CapTableKey {
public:
    void Apply(std::span<std::byte> data) {
        for (size_t at = 0; at + sizeof key_ <= data.size(); at += sizeof key_) {
            uint32_t word;
            std::memcpy(&word, &data[at], sizeof word);
            word ^= key_;
            std::memcpy(&data[at], &word, sizeof word);
            key_ += kStep;
        }
    }

private:
    static constexpr uint32_t kSeed = 0x5C3A91E7, kStep = 0x9E3779B9;

    uint32_t key_ = kSeed;
};

}  // namespace mmd
