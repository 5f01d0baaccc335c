#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/client_fields.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/settings/encode_queries.h"
#include "mmd/display_encoder_records.h"
#include "mmd/h264_encoder_settings.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;
constexpr uint8_t kAlwaysThere = ClientField::kAlways;

using Settings = EncodeDisplaySettings;
using Record = ParamRecord;
using enum EncodeH264PictureSettings::Refresh;

// How the application's settings of a display's stream correspond to `ParamRecord`. Columns: offset in its
// record, offset in `ParamRecord`, number of 32-bit values (1), bit of the flag that must be set (none),
// first interface version with the field (0), rule (unchanged).

constexpr ClientField kDisplayFields[] = {
    {offsetof(Settings, idrPeriod), offsetof(Record, picture.idrPeriod)},
    {offsetof(Settings, pictureWord19), offsetof(Record, picture.word19)},
    {offsetof(Settings, pictureWord0), offsetof(Record, picture.word0)},
    {offsetof(Settings, method), RateField(offsetof(engine::Rates, method)), 3},
    {offsetof(Settings, ratePeriod), RateField(offsetof(engine::Rates, period))},
    {offsetof(Settings, sound), offsetof(Record, sound), 1, 1, 4},
    {offsetof(Settings, bufferBits), RateField(offsetof(engine::Rates, bufferBits)), 1, 2, 5},
    {offsetof(Settings, fullness), RateField(offsetof(engine::Rates, fullness)), 1, 3, 5},
    {offsetof(Settings, rateWord16), RateField(offsetof(engine::Rates, word16)), 1, 4, 5},
    {offsetof(Settings, highestQp), RateField(offsetof(engine::Rates, highestQp)), 1, 5, 5},
    {offsetof(Settings, rateWord18), RateField(offsetof(engine::Rates, word18)), 1, 6, 5},
    {offsetof(Settings, refreshesOnce), offsetof(Record, picture.refreshesOnce), 1, 7, 5},
    {offsetof(Settings, macroblocksPerSlice), offsetof(Record, picture.macroblocksPerSlice), 1, 8, 5},
    {offsetof(Settings, keepsBitsPerPicture), RateField(offsetof(engine::Rates, keepsBitsPerPicture)), 1, 9,
     6},
    {offsetof(Settings, rateWord19), RateField(offsetof(engine::Rates, word19)), 1, 10, 6, Rule::Doubled},
    {offsetof(Settings, qpOfI), RateField(offsetof(engine::Rates, qps)), 1, 11, 6},
    {offsetof(Settings, qpOfP), RateField(offsetof(engine::Rates, qps) + 4), 1, 12, 6},
    {offsetof(Settings, search), offsetof(Record, search) + 4, 1, 13, 6},
    {offsetof(Settings, search) + 4, offsetof(Record, search) + 8, 1, 14, 6},
    {offsetof(Settings, tellsTiming), offsetof(Record, usability.timing_info_present_flag), 1, 15, 6}};
/// Further settings, which tools send in a record of their own. Only tools have names for its fields.
constexpr ClientField kMoreDisplayFields[] = {
    {4, offsetof(Record, picture.codesArithmetically)},
    {8, offsetof(Record, picture.word2)},
    {12, offsetof(Record, picture.word4), 2},
    {20, offsetof(Record, picture.iPeriod), 2},
    {28, offsetof(Record, picture.crop), 4},
    {48, offsetof(Record, picture.word16)},
    {56, RateField(offsetof(engine::Rates, rateNumerator)), 1, kAlwaysThere, 0, Rule::ReadOnly},
    {60, RateField(offsetof(engine::Rates, qps) + 8)},
    {64, RateField(offsetof(engine::Rates, rateDenominator)), 1, kAlwaysThere, 0, Rule::ReadOnly},
    {68, RateField(offsetof(engine::Rates, word11))},
    {72, RateField(offsetof(engine::Rates, keepsToBuffer))},
    {80, offsetof(Record, search)},
    {84, offsetof(Record, search) + 12, 17},
    {156, offsetof(Record, secondSearch), 4},
    {172, offsetof(Record, secondSearch) + 40, 2},
    {180, offsetof(Record, secondSearch) + 48, 1, kAlwaysThere, 0, Rule::Byte},
    {188, offsetof(Record, tools)}};
/// Offset of the kind of intra refresh in that record.
constexpr size_t kMoreRefresh = 44;

/// The record with further settings, if tools have added one to a command.
ClientRecord MoreFieldsOf(ClientRecord block) {
    constexpr uint32_t kTag = 2;
    const ClientRecord item = FindTaggedBlock(block, kTag, sizeof(uint64_t));
    return item ? item.Follow(0) : ClientRecord{};
}

}  // namespace

/// Creates a session that encodes what a display shows, from an `EncodeDisplayRequest`.
ClientStatus H264Handler::CreateDisplay(ClientRecord command, ClientRecord in) {
    command.Put(kCommandSession, uint64_t{0});
    using Request = EncodeDisplayRequest;
    const uint32_t flavour = in.Get(&Request::packetFlavour), kind = in.Get(&Request::kind);
    if (flavour > DisplayStream::kThird || kind < Request::kPackets || kind > Request::kSound) {
        return ClientStatus::Failed;
    }
    const auto optional = [&](uint32_t version, uint32_t flag, uint32_t Request::*field, uint32_t otherwise) {
        return version_ >= version && in.Get(&Request::flags) & flag ? in.Get(field) : otherwise;
    };
    const DisplaySession::Request request{
        .width = in.Get(&Request::width),
        .height = in.Get(&Request::height),
        .stream = {.flavour = static_cast<DisplayStream::Flavour>(flavour),
                   .kind = kind,
                   .profile = in.Get(&Request::profile),
                   .level = in.Get(&Request::level),
                   .rateNumerator = in.Get(&Request::rateNumerator),
                   .rateDenominator = in.Get(&Request::rateDenominator),
                   .protection = optional(3, Request::kHasProtection, &Request::protection, 0)},
        .streamWord = optional(4, Request::kHasStreamWord, &Request::streamWord, 0),
        .records = optional(6, Request::kHasRecords, &Request::records, 0),
        .pictureWord = optional(6, Request::kHasPictureWord, &Request::pictureWord, 1)};
    auto display = std::make_unique<DisplaySession>(device_, request);
    auto client = std::make_unique<Client>();
    client->display = display.get();
    client->session = std::move(display);
    return Begin(command, std::move(client));
}

/// Writes the present settings into the application's `EncodeDisplaySettings`.
ClientStatus H264Handler::GetDisplayParams(const Client& client, ClientRecord in, ClientRecord out) const {
    const ClientRecord record = out.Follow(kFirstField), more = MoreFieldsOf(in.Follow(kFirstField));
    if (!record) return ClientStatus::InvalidArgument;
    const EncodeParams& params = client.session->Params();
    const uint32_t flags = record.Get(kRecordFlags);
    WriteFields(params, kDisplayFields, record, version_, flags);
    if (version_ >= 4 && flags & Settings::kHasRefreshed) {
        const PictureParams& picture = params.picture;
        record.Put(&Settings::refreshed, picture.refresh != kNoRefresh ? picture.refreshed : 0);
    }
    if (!more) return ClientStatus::Ok;
    WriteFields(params, kMoreDisplayFields, more, version_, 0);
    more.Put(kMoreRefresh, params.picture.refresh);
    return ClientStatus::Ok;
}

/// Applies an `EncodeDisplaySettings`. All groups that it contains count as changed.
ClientStatus H264Handler::SetDisplayParams(Client& client, ClientRecord in) const {
    const ClientRecord record = in.Follow(kFirstField), more = MoreFieldsOf(in.Follow(kSecondField));
    if (!record) return ClientStatus::InvalidArgument;
    if (!client.display) return ClientStatus::Failed;
    DisplaySession& display = *client.display;
    EncodeParams params = display.Params();
    const DisplayStream& stream = display.Stream();
    uint32_t changed = kPictureGroup | kRateGroup;
    // These displays want Constrained Baseline: profile 66 with constraint_set1_flag.
    if (stream.flavour == DisplayStream::kSecond && stream.profile == 66) params.picture.constraintFlags = 64;
    if (stream.profile >= 77) params.picture.codesArithmetically = 1;  // Main profile and above have CABAC

    const uint32_t flags = record.Get(kRecordFlags);
    ReadFields(params, kDisplayFields, record, version_, flags);
    if (version_ >= 4) {
        const uint32_t refresh = flags & Settings::kHasRefreshed ? record.Get(&Settings::refreshed) : 0;
        if (refresh != 0) {
            params.picture.refreshed = refresh;
            params.picture.refresh = kFirstRefresh;
        }
        if (flags & Settings::kHasSound) changed |= kSoundGroup;
    }
    // From version 5 on, the third kind of display gets this variable rate, without buffer overflows.
    if (version_ >= 5 && stream.flavour == DisplayStream::kThird) {
        params.rates[0].method = engine::Rates::kOtherVariable;
        params.rates[0].keepsToBuffer = 1;
    }
    if (version_ >= 6) changed |= kSearchGroup | kUsabilityGroup;
    if (more) {
        ReadFields(params, kMoreDisplayFields, more, version_, 0);
        if (!ReadRefresh(params, more.Get(kMoreRefresh))) return ClientStatus::InvalidArgument;
        changed |= kSearchGroup | kSecondSearchGroup | kToolGroup;
    }
    params.changed = changed;
    return ClientStatusOf(display.SetParams(params));
}

ClientStatus H264Handler::DescribeDisplays(ClientRecord out) const {
    constexpr uint32_t kFirstWithKinds = 5;
    out.Put(kRecordFlags, 0u);
    const auto caps = QueryModeCaps(device_, EncodeMode::Display);
    if (!caps) return ClientStatus::Failed;
    if (version_ < kFirstWithKinds) return ClientStatus::Ok;
    out.Put(&EncodeDisplayAbilities::kindCount, static_cast<uint32_t>(caps->streamKinds.size()));
    out.CopyFrom(std::as_bytes(caps->streamKinds), offsetof(EncodeDisplayAbilities, kinds));
    return ClientStatus::Ok;
}

/// Writes the display's format into the lowest 20 bits of the application's value: three numbers of the
/// host's, in 12, 5 and 3 bits.
ClientStatus H264Handler::MergeDisplayFormat(ClientRecord in) const {
    const DisplayFormatTriple format = InfoOf(device_).Hardware().displayFormat;
    const uint32_t kept = in.Get(0) & 0xFFF00000;
    in.Put(0, kept | (format.first & 0xFFF) << 8 | (format.second & 31) << 3 | (format.third & 7));
    return ClientStatus::Ok;
}

}  // namespace mmd::first
