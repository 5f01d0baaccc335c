#include "encode/first/commands/client_fields.h"

#include <algorithm>
#include <iterator>

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;

constexpr uint32_t kClientRefreshModes[] = {0, 6, 7};

constexpr uint32_t KeepHighBits(uint32_t value, uint32_t old, uint32_t bits) {
    const uint32_t mask = (1u << bits) - 1;
    return (value & mask) | (old & ~mask);
}

bool IsIn(const ClientField& field, uint32_t version, uint32_t flags) {
    return version >= field.version && (field.flag == ClientField::kAlways || flags >> field.flag & 1);
}

/// What becomes of an application's value where `old` is now.
uint32_t Received(Rule rule, uint32_t value, uint32_t old) {
    switch (rule) {
        case Rule::Flag:
            return value == 1;
        case Rule::Switch:
            return value == 2 ? 2 : 1;
        case Rule::Byte:
            return value & 0xFF;
        case Rule::Bits22:
            return KeepHighBits(value, old, 22);
        case Rule::Bits17:
            return KeepHighBits(value, old, 17);
        case Rule::Doubled:
            return value == 1 ? 2 : 0;
        case Rule::ReadOnly:
            return old;
        case Rule::Plain:
            break;
    }
    return value;
}

}  // namespace

void ReadFields(EncodeParams& params, std::span<const ClientField> fields, const ClientRecord& record,
                uint32_t version, uint32_t flags, size_t shift) {
    for (const ClientField& field : fields) {
        if (!IsIn(field, version, flags)) continue;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t from = field.client + 4 * i, to = field.record + shift + 4 * i;
            const uint32_t value = field.rule == Rule::Byte ? record.Get<uint8_t>(from) : record.Get(from);
            params.Set(to, Received(field.rule, value, params.Get(to)));
        }
    }
}

void WriteFields(const EncodeParams& params, std::span<const ClientField> fields, const ClientRecord& record,
                 uint32_t version, uint32_t flags, size_t shift) {
    for (const ClientField& field : fields) {
        if (!IsIn(field, version, flags)) continue;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t to = field.client + 4 * i;
            const uint32_t value = params.Get(field.record + shift + 4 * i);
            switch (field.rule) {
                case Rule::Byte:
                    record.Put(to, static_cast<uint8_t>(value));
                    break;
                case Rule::Bits22:
                case Rule::Bits17:
                    record.Put(to, Received(field.rule, value, record.Get(to)));
                    break;
                case Rule::Switch:
                    record.Put(to, value > 2 ? 0 : value);
                    break;
                case Rule::Doubled:
                    record.Put(to, uint32_t{value != 0});
                    break;
                default:
                    record.Put(to, value);
                    break;
            }
        }
    }
}

bool ReadRefreshMode(EncodeParams& params, uint32_t mode) {
    const auto* const known = std::ranges::find(kClientRefreshModes, mode);
    if (known == std::end(kClientRefreshModes)) return false;
    params.Set(kRefreshModeParam, static_cast<uint32_t>(known - kClientRefreshModes));
    return true;
}

uint32_t ClientRefreshMode(const EncodeParams& params) {
    return kClientRefreshModes[std::min(params.Get(kRefreshModeParam), 2u)];
}

}  // namespace mmd::first
