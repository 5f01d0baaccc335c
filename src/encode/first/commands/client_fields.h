#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/first/settings/encode_params.h"

namespace mmd::first {

/// A run of words that an application's record and a session's have in common.
struct ClientField {
    static constexpr uint8_t kAlways = 0xFF;

    enum class Rule : uint8_t {
        Plain,
        Flag,    ///< 1 stays, all else becomes 0
        Switch,  ///< 2 stays, all else becomes 1
        Byte,
        Bits22,  ///< bits above these belong to whoever has the record
        Bits17,
        Doubled,  ///< 1 stands for 2, all else for 0
        ReadOnly,
    };

    uint16_t client, record;
    uint8_t words = 1;
    uint8_t flag = kAlways;  ///< bit of the record's flags that says that the application knows the field
    uint8_t version = 0;     ///< from which on there is such a field
    Rule rule = Rule::Plain;
};

/// A field of the first rates in the session's record.
constexpr uint16_t RateField(size_t offset) {
    return static_cast<uint16_t>(offsetof(ParamRecord, rates) + offset);
}

/// The same fields, `shift` bytes further in the session's record. Those without their flag stay as they are.
void ReadFields(ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                uint32_t version, uint32_t flags, size_t shift = 0);
void WriteFields(const ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                 uint32_t version, uint32_t flags, size_t shift = 0);

/// False when there is no such way of refreshing pictures bit by bit.
bool ReadRefresh(ParamRecord& params, uint32_t refresh);

}  // namespace mmd::first
