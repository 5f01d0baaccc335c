#include "capability/model/cap_table_file.h"

#include <algorithm>

#include "platform/files.h"
#include "services/bytes.h"

namespace mmd {
namespace {

struct RecordRange {
    uint64_t first = 0;
    uint64_t count = 0;
};

/// Finds the records of a class in the file's index. `total` is the number of all records.
RecordRange FindRecords(std::span<const CapTableEntry> index, uint32_t capabilityClass, uint32_t total) {
    if (capabilityClass == kAnyCapabilityClass) return {0, total};
    const auto entry = std::ranges::find(index, capabilityClass, &CapTableEntry::capabilityClass);
    if (entry == index.end() || entry->first > entry->last || entry->last >= total) return {};
    return {entry->first, uint64_t{entry->last} - entry->first + 1};
}

}  // namespace

/// A file has a header, an index with an entry for each class, and records. The last two are scrambled.
std::vector<CapabilityRecord> ParseCapTable(std::span<const std::byte> file, uint32_t capabilityClass,
                                            uint32_t subvendorId) {
    CapTableHeader header;
    if (!ReadRecord(file, header) || header.magic != CapTableHeader::kMagic ||
        header.entrySize != sizeof(CapTableEntry) || header.recordSize != sizeof(CapabilityRecord)) {
        return {};
    }
    const uint64_t indexSize = uint64_t{header.entryCount} * sizeof(CapTableEntry);
    const uint64_t recordsSize = uint64_t{header.recordCount} * sizeof(CapabilityRecord);
    if (file.size() - sizeof header < indexSize + recordsSize) return {};

    std::vector<CapTableEntry> index(header.entryCount);
    std::vector<CapabilityRecord> all(header.recordCount);
    std::ranges::copy(file.subspan(sizeof header, indexSize),
                      std::as_writable_bytes(std::span(index)).begin());
    std::ranges::copy(file.subspan(sizeof header + indexSize, recordsSize),
                      std::as_writable_bytes(std::span(all)).begin());
    CapTableKey key;
    key.Apply(std::as_writable_bytes(std::span(index)));
    key.Apply(std::as_writable_bytes(std::span(all)));

    const RecordRange range = FindRecords(index, capabilityClass, header.recordCount);
    std::vector<CapabilityRecord> records;
    std::ranges::copy_if(std::span(all).subspan(range.first, range.count), std::back_inserter(records),
                         [subvendorId](const CapabilityRecord& record) {
                             const uint32_t wanted = record.mode.subvendorId;
                             return wanted == kCapabilityAny || wanted == subvendorId;
                         });
    return records;
}

/// Reads the use cases of a capability class from the table file in the system's folder.
std::vector<CapabilityRecord> ReadCapTable(uint32_t capabilityClass, uint32_t subvendorId) {
    constexpr uint64_t kLargestFile = 64 << 20;
    auto file = platform::File::Open(platform::PathOf(platform::Place::System) + "oxqumd6a.cap",
                                     platform::Mode::Read);
    const uint64_t size = file ? file->Size() : 0;
    if (size == 0 || size > kLargestFile) return {};
    std::vector<std::byte> bytes(size);
    if (file->Read(bytes) != size) return {};
    return ParseCapTable(bytes, capabilityClass, subvendorId);
}

}  // namespace mmd
