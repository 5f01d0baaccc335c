#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/first/settings/encode_params.h"

namespace mmd::first {

/// A run of 32-bit values that an application's record and `ParamRecord` have in common. Tables of these
/// describe whole records, for reading and for writing.
struct ClientField {
    static constexpr uint8_t kAlways = 0xFF;

    /// How a value is changed on its way to `ParamRecord`. On its way back, that is reversed.
    enum class Rule : uint8_t {
        Plain,     ///< stays
        Flag,      ///< 1 stays, all else becomes 0
        Switch,    ///< 2 stays, all else becomes 1
        Byte,      ///< is a byte in the application's record
        Clock,     ///< only the bits of `PictureTiming::kClock` are the field; the others stay as they are
        Time,      ///< the same with `PictureTiming::kTime`
        Doubled,   ///< 1 becomes 2, all else 0
        ReadOnly,  ///< applications can read it, but not change it
    };

    uint16_t client, record;  ///< byte offsets in the application's record and in `ParamRecord`
    uint8_t words = 1;        ///< number of values
    uint8_t flag = kAlways;   ///< bit in the record's flags that must be set for the field to be valid
    uint8_t version = 0;      ///< first interface version with the field
    Rule rule = Rule::Plain;
};

/// Offset in `ParamRecord` of a field of `engine::Rates`, in the first block.
constexpr uint16_t RateField(size_t offset) {
    return static_cast<uint16_t>(offsetof(ParamRecord, rates) + offset);
}

/// Copies fields from the application's `record` to `params`, or back, as far as its `version` and `flags`
/// allow. `shift`: bytes that are added to offsets in `params`, for a later block of rate control.
void ReadFields(ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                uint32_t version, uint32_t flags, size_t shift = 0);
void WriteFields(const ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                 uint32_t version, uint32_t flags, size_t shift = 0);

/// Sets the kind of intra refresh, an `EncodeH264PictureSettings::Refresh`. False if it is none.
bool ReadRefresh(ParamRecord& params, uint32_t refresh);

}  // namespace mmd::first
