
#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/client_fields.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/settings/encode_queries.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

using Rule = ClientField::Rule;
constexpr uint8_t kAlwaysThere = ClientField::kAlways;

/// What applications decide about a display's stream, and what else they may want to.
constexpr ClientField kDisplayFields[] = {{8, 28},
                                          {12, 80},
                                          {16, 4},
                                          {20, 200, 3},
                                          {32, 216},
                                          {40, 2132, 1, 1, 4},
                                          {44, 232, 1, 2, 5},
                                          {48, 240, 1, 3, 5},
                                          {52, 264, 1, 4, 5},
                                          {56, 268, 1, 5, 5},
                                          {60, 272, 1, 6, 5},
                                          {64, 16, 1, 7, 5},
                                          {68, 56, 1, 8, 5},
                                          {72, 292, 1, 9, 6},
                                          {76, 276, 1, 10, 6, Rule::Doubled},
                                          {80, 220, 1, 11, 6},
                                          {84, 224, 1, 12, 6},
                                          {88, 1036, 1, 13, 6},
                                          {92, 1040, 1, 14, 6},
                                          {96, 1248, 1, 15, 6}};
constexpr ClientField kMoreDisplayFields[] = {{4, 8},
                                              {8, 12},
                                              {12, 20, 2},
                                              {20, 32, 2},
                                              {28, 40, 4},
                                              {48, 68},
                                              {56, 212, 1, kAlwaysThere, 0, Rule::ReadOnly},
                                              {60, 228},
                                              {64, 236, 1, kAlwaysThere, 0, Rule::ReadOnly},
                                              {68, 244},
                                              {72, 280},
                                              {80, 1032},
                                              {84, 1044, 17},
                                              {156, 1128, 4},
                                              {172, 1168, 2},
                                              {180, 1176, 1, kAlwaysThere, 0, Rule::Byte},
                                              {188, 1180}};
constexpr uint32_t kRefreshFlag = 1, kAudioFlag = 2;
constexpr size_t kRefreshField = 36, kMoreRefreshMode = 44;

/// The record with more fields, if the application has one.
ClientRecord MoreFieldsOf(ClientRecord block) {
    constexpr uint32_t kTag = 2;
    const ClientRecord item = FindTaggedBlock(block, kTag, sizeof(uint64_t));
    return item ? item.Follow(0) : ClientRecord{};
}

}  // namespace

ClientStatus H264Handler::CreateDisplay(ClientRecord command, ClientRecord in) {
    command.Put(kCommandSession, uint64_t{0});
    const uint32_t flavour = in.Get(12), kind = in.Get(44), flags = in.Get(kRecordFlags);
    if (flavour > DisplayStream::kThird || kind < 1 || kind > 6) return ClientStatus::Failed;
    const auto optional = [&](uint32_t version, uint32_t bit, size_t offset, uint32_t otherwise) {
        return version_ >= version && flags >> bit & 1 ? in.Get(offset) : otherwise;
    };
    const DisplaySession::Request request{.width = in.Get(16),
                                          .height = in.Get(20),
                                          .stream = {.flavour = static_cast<DisplayStream::Flavour>(flavour),
                                                     .kind = kind,
                                                     .profile = in.Get(24),
                                                     .level = in.Get(28),
                                                     .rateNumerator = in.Get(32),
                                                     .rateDenominator = in.Get(36),
                                                     .protection = optional(3, 0, 56, 0)},
                                          .streamWord = optional(4, 2, 60, 0),
                                          .records = optional(6, 3, 64, 0),
                                          .pictureWord = optional(6, 4, 68, 1)};
    auto display = std::make_unique<DisplaySession>(device_, request);
    auto client = std::make_unique<Client>();
    client->display = display.get();
    client->session = std::move(display);
    return Begin(command, std::move(client));
}

ClientStatus H264Handler::GetDisplayParams(const Client& client, ClientRecord in, ClientRecord out) const {
    const ClientRecord record = out.Follow(kFirstField), more = MoreFieldsOf(in.Follow(kFirstField));
    if (!record) return ClientStatus::InvalidArgument;
    const EncodeParams& params = client.session->Params();
    const uint32_t flags = record.Get(kRecordFlags);
    WriteFields(params, kDisplayFields, record, version_, flags);
    if (version_ >= 4 && flags & kRefreshFlag) {
        record.Put(kRefreshField, params.Get(kRefreshModeParam) != 0 ? params.Get(kRefreshParam) : 0);
    }
    if (!more) return ClientStatus::Ok;
    WriteFields(params, kMoreDisplayFields, more, version_, 0);
    more.Put(kMoreRefreshMode, ClientRefreshMode(params));
    return ClientStatus::Ok;
}

ClientStatus H264Handler::SetDisplayParams(Client& client, ClientRecord in) const {
    const ClientRecord record = in.Follow(kFirstField), more = MoreFieldsOf(in.Follow(kSecondField));
    if (!record) return ClientStatus::InvalidArgument;
    if (!client.display) return ClientStatus::Failed;
    DisplaySession& display = *client.display;
    EncodeParams params = display.Params();
    const DisplayStream& stream = display.Stream();
    uint32_t changed = kPictureGroup | kRateGroup;
    if (stream.flavour == DisplayStream::kSecond && stream.profile == 66) params.Set(kAlignmentParam, 64);
    if (stream.profile >= 77) params.Set(kEntropyParam, 1);

    const uint32_t flags = record.Get(kRecordFlags);
    ReadFields(params, kDisplayFields, record, version_, flags);
    if (version_ >= 4) {
        const uint32_t refresh = flags & kRefreshFlag ? record.Get(kRefreshField) : 0;
        if (refresh != 0) {
            params.Set(kRefreshParam, refresh);
            params.Set(kRefreshModeParam, 1);
        }
        if (flags & kAudioFlag) changed |= kAudioGroup;
    }
    if (version_ >= 5 && stream.flavour == DisplayStream::kThird) {
        constexpr uint32_t kLimited = 6;
        params.Set(EncodeParams::RateBlock(0) + kMethodRate, kLimited);
        params.Set(EncodeParams::RateBlock(0) + kHrdRate, 1);
    }
    if (version_ >= 6) changed |= kMotionGroup | kVuiGroup;
    if (more) {
        ReadFields(params, kMoreDisplayFields, more, version_, 0);
        if (!ReadRefreshMode(params, more.Get(kMoreRefreshMode))) return ClientStatus::InvalidArgument;
        changed |= kMotionGroup | kSecondMotionGroup | kToolGroup;
    }
    params.SetChanged(changed);
    return ClientStatusOf(display.SetParams(params));
}

ClientStatus H264Handler::DescribeDisplays(ClientRecord out) const {
    constexpr uint32_t kFirstWithKinds = 5;
    out.Put(kRecordFlags, 0u);
    const auto caps = QueryModeCaps(device_, EncodeMode::Display);
    if (!caps) return ClientStatus::Failed;
    if (version_ < kFirstWithKinds) return ClientStatus::Ok;
    for (uint32_t i = 0; i <= At<uint32_t>(*caps, kStreamKindsCaps); ++i) {
        out.Put(kFirstField + 4 * i, At<uint32_t>(*caps, kStreamKindsCaps + 4 * i));
    }
    return ClientStatus::Ok;
}

ClientStatus H264Handler::MergeDisplayFormat(ClientRecord in) const {
    const DisplayFormatTriple format = device_.Adapter().Info().Hardware().displayFormat;
    const uint32_t kept = in.Get(0) & 0xFFF00000;
    in.Put(0, kept | (format.first & 0xFFF) << 8 | (format.second & 31) << 3 | (format.third & 7));
    return ClientStatus::Ok;
}

}  // namespace mmd::first
