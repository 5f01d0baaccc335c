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

/// A byte of the application's picture parameters, and a byte that the engine's record has because of it.
struct RecordCase {
    const char* name;   ///< the syntax element
    size_t hostByte;    ///< offset in the application's parameters
    uint8_t hostValue;  ///< value there
    size_t byte;        ///< offset in the engine's record
    uint8_t value;      ///< expected value there
};

/// Converts parameters for each case, of which only `hostByte` isn't 0. Fails if `byte` of the engine's
/// record has another value than expected.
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
