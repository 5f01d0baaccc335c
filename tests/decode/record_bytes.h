#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <gtest/gtest.h>
#include <span>

namespace mmd {

template <typename Record>
std::array<uint8_t, sizeof(Record)> OctetsOf(const Record& record) {
    return std::bit_cast<std::array<uint8_t, sizeof(Record)>>(record);
}

/// A byte of the application's record, and its effect on the engine's record.
struct RecordCase {
    const char* name;
    size_t hostByte;
    uint8_t hostValue;
    size_t byte;
    uint8_t value;
};

/// Checks each case with a record whose other bytes are 0.
template <typename HostRecord, typename Record>
void ExpectInPictureRecord(std::span<const RecordCase> cases) {
    for (const RecordCase& test : cases) {
        std::array<uint8_t, sizeof(HostRecord)> host{};
        host[test.hostByte] = test.hostValue;
        Record record;
        FillPictureRecord(std::bit_cast<HostRecord>(host), record);
        EXPECT_EQ(OctetsOf(record)[test.byte], test.value) << test.name;
    }
}

}  // namespace mmd
