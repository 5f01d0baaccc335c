#include "encode/first/commands/client_fields.h"

#include "mmd/h264_encoder_settings.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;

/// Combines the bits of `value` in `mask`, which are the field, with the others of `old`.
constexpr uint32_t Merge(uint32_t value, uint32_t old, uint32_t mask) {
    return (value & mask) | (old & ~mask);
}

/// Whether a record of that version with these flags has the field.
bool IsIn(const ClientField& field, uint32_t version, uint32_t flags) {
    return version >= field.version && (field.flag == ClientField::kAlways || flags >> field.flag & 1);
}

/// The value for `ParamRecord` if the application has sent `value`, and `old` was there.
uint32_t Received(Rule rule, uint32_t value, uint32_t old) {
    switch (rule) {
        case Rule::Flag: return value == 1;
        case Rule::Switch: return value == 2 ? 2 : 1;  // only the engine knows what they stand for
        case Rule::Byte: return value & 0xFF;
        case Rule::Clock: return Merge(value, old, engine::PictureTiming::kClock);
        case Rule::Time: return Merge(value, old, engine::PictureTiming::kTime);
        case Rule::Doubled: return value == 1 ? 2 : 0;  // the engine's value for "on" is 2
        case Rule::ReadOnly: return old;
        case Rule::Plain: break;
    }
    return value;
}

}  // namespace

void ReadFields(ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                uint32_t version, uint32_t flags, size_t shift) {
    const std::span<std::byte> own = std::as_writable_bytes(std::span(&params, 1));
    for (const ClientField& field : fields) {
        if (!IsIn(field, version, flags)) continue;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t from = field.client + 4 * i, to = field.record + shift + 4 * i;
            const uint32_t value = field.rule == Rule::Byte ? record.Get<uint8_t>(from) : record.Get(from);
            Put(own, to, Received(field.rule, value, At<uint32_t>(own, to)));
        }
    }
}

void WriteFields(const ParamRecord& params, std::span<const ClientField> fields, const ClientRecord& record,
                 uint32_t version, uint32_t flags, size_t shift) {
    const std::span<const std::byte> own = std::as_bytes(std::span(&params, 1));
    for (const ClientField& field : fields) {
        if (!IsIn(field, version, flags)) continue;
        for (size_t i = 0; i < field.words; ++i) {
            const size_t to = field.client + 4 * i;
            const auto value = At<uint32_t>(own, field.record + shift + 4 * i);
            // Reverse what `Received` does.
            switch (field.rule) {
                case Rule::Byte: record.Put(to, static_cast<uint8_t>(value)); break;
                case Rule::Clock:
                case Rule::Time: record.Put(to, Received(field.rule, value, record.Get(to))); break;
                case Rule::Switch: record.Put(to, value > 2 ? 0 : value); break;
                case Rule::Doubled: record.Put(to, uint32_t{value != 0}); break;
                default: record.Put(to, value); break;
            }
        }
    }
}

bool ReadRefresh(ParamRecord& params, uint32_t refresh) {
    using Pictures = EncodeH264PictureSettings;
    if (refresh != Pictures::kNoRefresh && refresh != Pictures::kFirstRefresh &&
        refresh != Pictures::kSecondRefresh) {
        return false;
    }
    params.picture.refresh = refresh;
    return true;
}

}  // namespace mmd::first
