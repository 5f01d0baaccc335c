#pragma once

#include <cstring>
#include <span>
#include <vector>

#include "mmd/cap_table_file.h"

namespace sim {

/// Builds a capability table file (`mmd/cap_table_file.h`), which says which features GPUs of family 110 may
/// use. `index` assigns `records` to classes of GPUs.
inline std::vector<std::byte> UseCaseTable(std::vector<mmd::CapTableEntry> index,
                                           std::vector<mmd::CapabilityRecord> records) {
    const mmd::CapTableHeader header{.entryCount = static_cast<uint32_t>(index.size()),
                                     .recordCount = static_cast<uint32_t>(records.size())};
    const auto entryBytes = std::as_writable_bytes(std::span(index));
    const auto recordBytes = std::as_writable_bytes(std::span(records));
    mmd::CapTableKey key;
    key.Apply(entryBytes);
    key.Apply(recordBytes);
    std::vector<std::byte> file(sizeof header);
    std::memcpy(file.data(), &header, sizeof header);
    file.insert(file.end(), entryBytes.begin(), entryBytes.end());
    file.insert(file.end(), recordBytes.begin(), recordBytes.end());
    return file;
}

/// A record that allows all decoding, scaling and deinterlacing, also where kernels compose.
inline mmd::CapabilityRecord PlainUseCase() {
    mmd::CapabilityRecord record;
    record.mode.tableKind = 0;
    record.mode.engineClockMHz = 400;
    record.mode.displayFlags = 15;
    record.features.decode = record.features.decodeSecond = 0x3FFFFFFF;
    record.features.decodeType = 3;
    record.features.deinterlace = 8;
    record.features.pulldown = record.features.scaling = 1;
    record.features.maxResWidth = record.features.maxResHeight = 8192;
    return record;
}

}  // namespace sim
