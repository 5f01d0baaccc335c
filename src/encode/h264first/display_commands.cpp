#include <algorithm>
#include <array>

#include "encode/h264first/client_commands.h"
#include "encode/h264first/client_fields.h"
#include "encode/h264first/encode_queries.h"
#include "encode/h264first/h264_extension.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

using Rule = ClientField::Rule;
constexpr uint8_t kAlwaysThere = ClientField::kAlways;

enum DisplayCommand : uint32_t {
    kGetDisplayParams = 52,
    kSetDisplayParams = 53,
    kRequestIdr = 54,
    kSendControl = 55,
    kCountDisplayOutputs = 56,
    kGetDisplayOutputs = 57,
    kReleaseDisplayOutputs = 58,
};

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
    const ClientRecord item = FindTaggedBlock(block, kTag);
    return item ? item.Follow(0) : ClientRecord{};
}

void GetDisplayParams(const EncodeParams& params, ClientRecord record, ClientRecord more, uint32_t version) {
    const uint32_t flags = record.Get(kRecordFlags);
    WriteFields(params, kDisplayFields, record, version, flags);
    if (version >= 4 && flags & kRefreshFlag) {
        record.Put(kRefreshField, params.Get(kRefreshModeParam) != 0 ? params.Get(kRefreshParam) : 0);
    }
    if (!more) return;
    WriteFields(params, kMoreDisplayFields, more, version, 0);
    more.Put(kMoreRefreshMode, ClientRefreshMode(params));
}

ClientStatus SetDisplayParams(QorTsSession& display, ClientRecord record, ClientRecord more,
                              uint32_t version) {
    EncodeParams params = display.Params();
    const DisplayStream& stream = display.GetRequest().stream;
    uint32_t changed = (params.Changed() & ~kAllGroups) | kPictureGroup | kRateGroup;
    if (stream.flavour == DisplayStream::kSecond && stream.profile == 66) params.Set(kAlignmentParam, 64);
    if (stream.profile >= 77) params.Set(kEntropyParam, 1);

    const uint32_t flags = record.Get(kRecordFlags);
    ReadFields(params, kDisplayFields, record, version, flags);
    if (version >= 4) {
        const uint32_t refresh = flags & kRefreshFlag ? record.Get(kRefreshField) : 0;
        if (refresh != 0) {
            params.Set(kRefreshParam, refresh);
            params.Set(kRefreshModeParam, 1);
        }
        if (flags & kAudioFlag) changed |= kAudioGroup;
    }
    if (version >= 5 && stream.flavour == DisplayStream::kThird) {
        constexpr uint32_t kLimited = 6;
        params.Set(EncodeParams::RateBlock(0) + kMethodRate, kLimited);
        params.Set(EncodeParams::RateBlock(0) + kHrdRate, 1);
    }
    if (version >= 6) changed |= kMotionGroup | kVuiGroup;
    if (more) {
        ReadFields(params, kMoreDisplayFields, more, version, 0);
        if (!ReadRefreshMode(params, more.Get(kMoreRefreshMode))) return ClientStatus::InvalidArgument;
        changed |= kMotionGroup | kSecondMotionGroup | kToolGroup;
    }
    params.SetChanged(changed);
    return ClientStatusOf(display.SetParams(params));
}

}  // namespace

ClientStatus QorH264Extension::CreateDisplay(ClientRecord command, ClientRecord in) {
    constexpr size_t kHandle = 8;
    command.Put(kHandle, uint64_t{0});
    const uint32_t flavour = in.Get(12), kind = in.Get(44), flags = in.Get(kRecordFlags);
    if (flavour > DisplayStream::kThird || kind < 1 || kind > 6) return ClientStatus::Failed;
    const auto optional = [&](uint32_t version, uint32_t bit, size_t offset, uint32_t otherwise) {
        return version_ >= version && flags >> bit & 1 ? in.Get(offset) : otherwise;
    };
    const QorTsSession::Request request{.width = in.Get(16),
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
    auto display = std::make_unique<QorTsSession>(device_, request);
    if (const Status status = display->Init(); status != Status::Ok) return ClientStatusOf(status);
    command.Put(kHandle, display.get());
    displays_.push_back(std::move(display));
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::RunOnDisplay(uint32_t number, QorTsSession& display, ClientRecord in,
                                            ClientRecord out) {
    out.Put(kRecordFlags, 0u);
    switch (number) {
        case kGetDisplayParams: {
            const ClientRecord record = out.Follow(kFirstField);
            if (!record) return ClientStatus::InvalidArgument;
            GetDisplayParams(display.Params(), record, MoreFieldsOf(in.Follow(kFirstField)), version_);
            return ClientStatus::Ok;
        }
        case kSetDisplayParams: {
            const ClientRecord record = in.Follow(kFirstField);
            if (!record) return ClientStatus::InvalidArgument;
            return SetDisplayParams(display, record, MoreFieldsOf(in.Follow(kSecondField)), version_);
        }
        case kRequestIdr:
            return ClientStatusOf(display.RequestIdr());
        case kSendControl:
            return ClientStatusOf(display.SendControl());
        case kCountDisplayOutputs: {
            size_t count = 0;
            const Status status = display.QueryOutputs(count, {});
            out.Put(kFirstField, static_cast<uint32_t>(status == Status::Ok ? count : 0));
            return ClientStatusOf(status);
        }
        case kGetDisplayOutputs:
            return GetDisplayOutputs(display, in, out);
        case kReleaseDisplayOutputs:
            display.ReleaseOutputs(in.Get(kFirstField));
            return ClientStatus::Ok;
        default:
            return ClientStatus::InvalidArgument;
    }
}

ClientStatus QorH264Extension::GetDisplayOutputs(QorTsSession& display, ClientRecord in, ClientRecord out) {
    const ClientRecord records = out.Follow(kSecondField);
    if (!records) return ClientStatus::InvalidArgument;
    out.Put(kFirstField, 0u);
    constexpr size_t kMost = 1024;  // the engine never has as many
    std::vector<DisplayOutput> outputs(std::min<size_t>(in.Get(kFirstField), kMost));
    size_t count = 0;
    const Status status = outputs.empty() ? Status::Ok : display.QueryOutputs(count, outputs);
    if (status != Status::Ok) return ClientStatusOf(status);
    outputs.resize(count);
    feedback_.clear();
    for (size_t i = 0; i < count; ++i) {
        constexpr size_t kRecordBytes = 80;
        const ClientStatus described = DescribeDisplayOutput(outputs[i], records.At(kRecordBytes * i));
        if (described != ClientStatus::Ok) return described;
        feedback_.push_back(outputs[i].feedback);
    }
    out.Put(kFirstField, static_cast<uint32_t>(count));
    CopyFeedback(in);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeDisplayOutput(const DisplayOutput& output, ClientRecord record) const {
    const uint32_t wanted = record.Get(kRecordFlags);
    record.Put(8, output.frameId);
    record.Put(12, 1u);
    record.Put(16, output.type);
    record.Put(24, output.data.data());
    record.Put(32, static_cast<uint32_t>(output.data.size()));
    record.Put(40, output.word);
    uint32_t flags = 0;
    record.Put(kRecordFlags, flags);
    // Four records of their own, each with its place, its size and the version that brought it.
    struct Detail {
        uint32_t version;
        size_t leastBytes;
    };
    constexpr std::array<Detail, 4> kDetails{{{3, 16}, {4, 16}, {4, 0}, {4, 0}}};
    for (uint32_t i = 0; i < kDetails.size(); ++i) {
        if (!(wanted >> i & 1) || version_ < kDetails[i].version) continue;
        const ClientRecord detail = record.Follow(48 + 8 * i);
        if (!detail || detail.Get(0) < kDetails[i].leastBytes) return ClientStatus::InvalidArgument;
        const auto& statistics = output.statistics;
        switch (i) {
            case 0: {
                constexpr std::array<uint32_t, 6> kTypes{0, 0, 1, 2, 0, 3};
                if (output.pictureType != 0) detail.Put(8, kTypes[output.pictureType]);
                detail.Put(12, output.flags);
                break;
            }
            case 1:
                detail.Put(8, std::array{statistics[0], output.statisticsFlags});
                break;
            case 2:
                detail.Put(8, std::array{statistics[1], statistics[2], statistics[3], statistics[4]});
                break;
            default:
                detail.Put(
                    8, std::array{statistics[5], statistics[6], statistics[7], statistics[8], statistics[9]});
                break;
        }
        if (i < 2) flags |= 1u << i;
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeDisplays(ClientRecord out) const {
    constexpr size_t kStreamCodes = 240;
    constexpr uint32_t kFirstWithCodes = 5;
    out.Put(kRecordFlags, 0u);
    const auto caps = QueryModeCaps(device_, EncodeMode::Display);
    if (!caps) return ClientStatus::Failed;
    if (version_ < kFirstWithCodes) return ClientStatus::Ok;
    for (uint32_t i = 0; i <= At<uint32_t>(*caps, kStreamCodes); ++i) {
        out.Put(kFirstField + 4 * i, At<uint32_t>(*caps, kStreamCodes + 4 * i));
    }
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::MergeDisplayFormat(ClientRecord in) const {
    const DisplayFormatTriple format = device_.Adapter().Info().GetValueTriple();
    const uint32_t kept = in.Get(0) & 0xFFF00000;
    in.Put(0, kept | (format.first & 0xFFF) << 8 | (format.second & 31) << 3 | (format.third & 7));
    return ClientStatus::Ok;
}

}  // namespace mmd
