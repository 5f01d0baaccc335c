#include "encode/h264first/h264_extension.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <optional>

#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

enum Command : uint32_t {
    kExchangeVersions = 1,
    kCountCodecs = 2,
    kListCodecs = 3,
    kDescribeCodec = 4,
    kCreateSession = 5,
    kDestroySession = 6,
    kControl = 7,
    kSetParams = 12,
    kEncode = 13,
    kCountOutputs = 14,
    kGetOutputs = 15,
    kReleaseOutputs = 16,
    kReInitialize = 17,
};

/// Places in every command, and in every record that it names.
constexpr size_t kSession = 8, kStatus = 16, kInput = 24, kOutput = 32;
constexpr size_t kRecordFlags = 4, kFirstField = 8, kSecondField = 16;

constexpr uint32_t kFullCodec = 1;
constexpr uint32_t kFullMode = 1u << static_cast<uint32_t>(EncodeMode::Full);

ClientStatus ClientStatusOf(Status status) {
    if (status == Status::Ok) return ClientStatus::Ok;
    return status == Status::Busy ? ClientStatus::Busy : ClientStatus::Failed;
}

/// The group of parameters that a command reads, by the command's number.
std::optional<uint32_t> GroupOfGetter(uint32_t command) {
    switch (command) {
        case 8:
            return kPictureGroup;
        case 9:
            return kRateGroup;
        case 10:
            return kMotionGroup;
        case 11:
            return kSecondMotionGroup;
        case 18:
            return kVuiGroup;
        case 19:
            return kHrdGroup;
        case 20:
            return kTimingGroup;
        case 21:
            return kRegionGroup;
        case 22:
            return kLastGroup;
        default:
            return {};
    }
}

/// The same by the type of an item that changes parameters; 0 for those that are skipped.
constexpr std::array<uint32_t, 13> kGroupsOfItems{
    0,           kPictureGroup, kRateGroup,   kMotionGroup, kSecondMotionGroup,
    kVuiGroup,   kHrdGroup,     kTimingGroup, kRegionGroup, kLastGroup,
    kLayerGroup, kLayerGroup,   kExtraGroup};

/// Optional parts of a record come as tagged items in a block of their own.
ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag) {
    constexpr uint32_t kMagic = 0xD7BC85E9, kHeader = 8;
    if (!block || block.Get(4) != kMagic) return {};
    const uint32_t size = block.Get(0);
    uint32_t at = kHeader;
    while (at <= size && size - at >= kHeader) {
        const uint32_t itemSize = block.Get(at);
        if (itemSize < kHeader || itemSize > size - at) break;
        if (block.Get(at + 4) == tag) return block.At(at + kHeader);
        at += itemSize;
    }
    if (at != size) TracePoint(TraceCategory::Encoders);
    return {};
}

}  // namespace

bool QorH264Extension::Execute(ClientRecord command, Surfaces surfaces) {
    ClientStatus status = ClientStatus::OutOfMemory;
    try {
        status = Run(command, command.Follow(kInput), command.Follow(kOutput), surfaces);
    } catch (const std::bad_alloc&) {
    }
    command.Put(kStatus, status);
    return status != ClientStatus::UnknownCommand;
}

ClientStatus QorH264Extension::Run(ClientRecord command, ClientRecord in, ClientRecord out,
                                   Surfaces surfaces) {
    const uint32_t number = command.Get(0);
    if (number == 0 || number > 23) return ClientStatus::UnknownCommand;
    if (!in || (!out && number != kCreateSession)) return ClientStatus::InvalidArgument;
    switch (number) {
        case kExchangeVersions:
            return ExchangeVersions(in, out);
        case kCountCodecs:
        case kListCodecs:
            return ListCodecs(number, in, out);
        case kDescribeCodec:
            return DescribeCodec(in, out);
        case kCreateSession:
            return CreateSession(command, in);
        default:
            break;
    }
    // Here the input record's place holds the session itself.
    const auto handle =
        number == kDestroySession ? command.Get<uint64_t>(kInput) : command.Get<uint64_t>(kSession);
    const auto client = std::ranges::find(
        clients_, handle, [](const auto& other) { return reinterpret_cast<uint64_t>(other.get()); });
    if (client == clients_.end()) return ClientStatus::InvalidArgument;
    if (number == kDestroySession) {
        clients_.erase(client);
        return ClientStatus::Ok;
    }
    return RunOnSession(number, **client, in, out, surfaces);
}

ClientStatus QorH264Extension::RunOnSession(uint32_t number, Client& client, ClientRecord in,
                                            ClientRecord out, Surfaces surfaces) {
    if (const auto group = GroupOfGetter(number)) return GetParams(*group, client, out);
    out.Put(kRecordFlags, 0u);
    QorSession& session = *client.session;
    constexpr uint32_t kFirstWithWaiting = 9;
    const bool waits = version_ >= kFirstWithWaiting && in.Get(kRecordFlags) & 1;
    switch (number) {
        case kControl: {
            const uint32_t request = in.Get(kFirstField);
            if (request < 1 || request > 4) return ClientStatus::InvalidArgument;
            return request == 1 ? ClientStatusOf(session.ReportLoad()) : ClientStatus::Ok;
        }
        case kSetParams:
            return SetParams(client, in);
        case kEncode:
            return Encode(client, in, out, surfaces);
        case kCountOutputs: {
            size_t count = 0;
            const Status status = session.QueryOutputs(count, {}, waits);
            out.Put(kFirstField, static_cast<uint32_t>(status == Status::Ok ? count : 0));
            return ClientStatusOf(status);
        }
        case kGetOutputs:
            return GetOutputs(client, in, out);
        case kReleaseOutputs:
            return ClientStatusOf(session.ReleaseOutputs(in.Get(kFirstField)));
        case kReInitialize:
            return ReInitialize(client, in);
        default:
            return ClientStatus::InvalidArgument;
    }
}

ClientStatus QorH264Extension::ExchangeVersions(ClientRecord in, ClientRecord out) {
    constexpr uint32_t kOwnVersion = 0x120003, kOldest = 2, kNewest = 18;
    const uint32_t wanted = in.Get(kFirstField), major = wanted >> 16, minor = wanted & 0xFFFF;
    if (major < kOldest) return ClientStatus::UnsupportedVersion;
    out.Put(kRecordFlags, 0u);
    out.Put(kFirstField, kOwnVersion);
    if (minor != 0 && wanted != kOwnVersion) return ClientStatus::UnsupportedVersion;
    version_ = minor != 0 ? kNewest + 1 : std::min(major, kNewest);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::ListCodecs(uint32_t number, ClientRecord in, ClientRecord out) {
    const uint32_t count = QorSession::QueryCaps(device_, kFullMode).has_value();
    out.Put(kRecordFlags, 0u);
    if (number == kListCodecs) {
        const ClientRecord list = out.Follow(kSecondField);
        if (!list) return ClientStatus::InvalidArgument;
        if (count > in.Get(kFirstField)) return ClientStatus::ArrayTooSmall;
        if (count != 0) list.Put(0, kFullCodec);
    }
    out.Put(kFirstField, count);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeCodec(ClientRecord in, ClientRecord out) {
    out.Put(kRecordFlags, 0u);
    const ClientRecord record = out.Follow(kFirstField);
    if (!record || in.Get(kFirstField) != kFullCodec) return ClientStatus::InvalidArgument;
    const auto caps = QorSession::QueryCaps(device_, kFullMode);
    if (!caps) return ClientStatus::Failed;
    const auto word = [&](size_t offset) { return At<uint32_t>(*caps, offset); };
    const auto flag = [&](size_t offset) { return uint32_t{(*caps)[offset] != std::byte{0}}; };
    for (size_t i = 0; i < 5; ++i) record.Put(8 + 4 * i, word(4 * i));

    // Lists with their lengths: how pictures may be made up, profiles, levels, ways of rate control.
    constexpr std::array<std::pair<size_t, size_t>, 4> kLists{{{28, 20}, {72, 64}, {332, 100}, {592, 172}}};
    for (const auto& [to, from] : kLists) {
        record.Put(to, word(from));
        for (uint32_t i = 1; i <= word(from); ++i) record.Put(to + 4 * i, word(from + 4 * i));
    }
    constexpr std::array<uint32_t, 5> kStructures{0, 1, 3, 4, 2};
    for (uint32_t i = 1; i <= word(20); ++i) {
        const uint32_t structure = word(20 + 4 * i);
        record.Put(28 + 4 * i, structure < kStructures.size() ? kStructures[structure] : 0);
    }
    record.Put(660, 1 + flag(169));

    // What later versions have asked for.
    struct Later {
        uint32_t version;
        size_t to;
        std::array<uint32_t, 2> values;
        size_t count;
    };
    const std::array<Later, 7> later{{{4, 664, {flag(168)}, 1},
                                      {5, 668, {word(240), word(244)}, 2},
                                      {6, 676, {flag(272)}, 1},
                                      {8, 680, {flag(273)}, 1},
                                      {9, 684, {flag(274), flag(275)}, 2},
                                      {15, 692, {flag(276)}, 1},
                                      {16, 696, {flag(277)}, 1}}};
    uint32_t flags = 0;
    for (size_t i = 0; i < later.size(); ++i) {
        if (version_ < later[i].version) continue;
        flags |= 1u << i;
        for (size_t k = 0; k < later[i].count; ++k) record.Put(later[i].to + 4 * k, later[i].values[k]);
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::CreateSession(ClientRecord command, ClientRecord in) {
    command.Put(kSession, uint64_t{0});
    constexpr uint32_t kEntropyCodec = 2, kFirstWithCallback = 13;
    const uint32_t codec = in.Get(kFirstField);
    std::function<void()> onPicture;
    if (version_ >= kFirstWithCallback && in.Get(kRecordFlags) & 1) {
        const ClientRecord callback = in.Follow(32);
        if (!callback) return ClientStatus::InvalidArgument;
        const auto function = callback.Get<void (*)(void*)>(16);
        if (function) onPicture = [function, context = callback.Get<void*>(8)] { function(context); };
    }
    if (codec == kEntropyCodec) return ClientStatus::UnknownCommand;
    if (codec != kFullCodec) return ClientStatus::Failed;
    const ClientRecord params = in.Follow(kSecondField);
    if (!params || params.Get(36) != 0) return ClientStatus::InvalidArgument;

    const uint32_t flags = params.Get(kRecordFlags);
    const auto has = [&](uint32_t version, uint32_t bit) { return version_ >= version && flags >> bit & 1; };
    QorSession::Request request{.width = params.Get(8),
                                .height = params.Get(12),
                                .profile = params.Get(16),
                                .level = params.Get(20),
                                .rateNumerator = params.Get(28),
                                .rateDenominator = params.Get(32),
                                .usage = params.Get(40),
                                .lowLatency = params.Get(44) == 2};
    const bool saysFields = has(3, 0);
    if (saysFields) request.field = params.Get(48) == 1;
    if (has(5, 1)) request.references = params.Get(52);
    if (has(5, 2) && params.Get(56) == 1) {
        request.keepsLongTerm = true;
        request.longTermCount = params.Get(60);
    }
    if (has(6, 3)) request.singleInstance = params.Get(64) == 1;
    if (has(9, 5)) {
        const uint32_t mode = params.Get(80);
        const bool isKnown = mode == 1 || mode == 2 || mode == 4;
        request.auxiliary = {static_cast<uint8_t>(isKnown ? mode : 0), isKnown && params.Get(72) != 0,
                             params.Get(76) != 0, static_cast<uint8_t>(std::min(params.Get(84), 100u))};
    }
    if (has(17, 6)) request.auxiliaryWord = params.Get(88);

    auto client = std::make_unique<Client>();
    client->session = std::make_unique<QorSession>(device_, request, std::move(onPicture));
    client->mayTurnToFields = !saysFields;
    if (const Status status = client->session->Init(); status != Status::Ok) return ClientStatusOf(status);
    command.Put(kSession, client.get());
    clients_.push_back(std::move(client));
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::GetParams(uint32_t group, const Client& client, ClientRecord out) {
    out.Put(kRecordFlags, 0u);
    const ClientRecord record = out.Follow(kFirstField);
    if (!record) return ClientStatus::InvalidArgument;
    client.session->Params().WriteClient(group, record, version_, client.session->Macroblocks());
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::SetParams(Client& client, ClientRecord in) {
    const ClientRecord items = in.Follow(kSecondField);
    if (!items) return ClientStatus::InvalidArgument;
    EncodeParams params = client.session->Params();
    params.SetChanged(params.Changed() & ~kAllGroups);
    for (size_t i = 0; i < in.Get(kFirstField); ++i) {
        constexpr size_t kItemBytes = 16;
        const uint32_t type = items.Get(i * kItemBytes);
        if (type == 0 || type >= kGroupsOfItems.size()) continue;
        const ClientRecord record = items.Follow(i * kItemBytes + 8);
        const uint32_t group = kGroupsOfItems[type];
        // Layers are for sessions that have them.
        if (!record || group == kLayerGroup || !params.ReadClient(group, record, version_)) {
            return ClientStatus::InvalidArgument;
        }
    }
    constexpr uint32_t kToolItem = 3;
    if (const ClientRecord item = FindTaggedBlock(in.Follow(24), kToolItem)) {
        if (const ClientRecord record = item.Follow(0)) {
            params.Set(kToolParam, record.Get(4));
            params.SetChanged(params.Changed() | kToolGroup);
        }
    }
    if (params.Changed() == 0) return ClientStatus::Ok;
    return ClientStatusOf(client.session->SetParams(params));
}

ClientStatus QorH264Extension::ReInitialize(Client& client, ClientRecord in) {
    const ClientRecord params = in.Follow(kSecondField);
    constexpr uint32_t kEntropyCodec = 2, kFirstWithoutLayers = 4;
    if (!params) return ClientStatus::InvalidArgument;
    const uint32_t codec = in.Get(kFirstField);
    if (codec == kEntropyCodec) return ClientStatus::Failed;
    if (codec != kFullCodec || (version_ >= kFirstWithoutLayers && params.Get(32) != 0)) {
        return ClientStatus::InvalidArgument;
    }
    const uint32_t flags = params.Get(kRecordFlags);
    const auto has = [&](uint32_t version, uint32_t bit) { return version_ >= version && flags >> bit & 1; };
    QorSession::Request request = client.session->GetRequest();
    request.width = params.Get(8);
    request.height = params.Get(12);
    request.profile = params.Get(16);
    request.level = params.Get(20);
    request.rateNumerator = params.Get(24);
    request.rateDenominator = params.Get(28);
    request.usage = params.Get(36);
    request.field = params.Get(40) == 1;
    request.references = has(5, 0) ? params.Get(44) : 0;
    request.keepsLongTerm = has(5, 1) && params.Get(48) == 1;
    request.longTermCount = request.keepsLongTerm ? params.Get(52) : 0;
    request.singleInstance = has(6, 2) && params.Get(56) == 1;
    return ClientStatusOf(client.session->ReInitialize(request));
}

ClientStatus QorH264Extension::ReadPicture(ClientRecord record, QorSession::Picture& picture) const {
    const uint32_t flags = record.Get(kRecordFlags);
    const auto isSet = [&](size_t offset, uint32_t version = 0, uint32_t bit = 32) {
        return (bit == 32 || (version_ >= version && flags >> bit & 1)) && record.Get(offset) == 1;
    };
    const uint32_t structure = record.Get(12), type = record.Get(16);
    constexpr std::array kTypes{PictureType::Automatic, PictureType::Disposable, PictureType::Idr,
                                PictureType::I,         PictureType::P,          PictureType::B};
    if (structure < 1 || structure > 3 || type >= kTypes.size()) return ClientStatus::InvalidArgument;
    picture.view = static_cast<PlaneRole>(structure - 1);
    PictureRequest& request = picture.request;
    request.type = kTypes[type];
    request.insertsHeaders = isSet(8);
    request.insertsMoreHeaders = isSet(20, 4, 0);
    request.option = isSet(24, 4, 1);
    request.endFlagA = isSet(28, 4, 2);
    request.endFlagB = isSet(32, 4, 3);
    if (isSet(36, 5, 4)) request.longTermMask = record.Get<uint16_t>(40);
    if (isSet(44, 5, 4)) request.longTermIndex = record.Get(48);
    request.referenceUse = {isSet(52, 6, 5), isSet(56, 6, 5), false};
    picture.mayKeepInput = isSet(60, 10, 6);
    request.direct = isSet(64, 12, 7);
    request.refresh = isSet(68, 0, 8);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces) {
    enum Item : uint32_t { kPicture = 1, kInputSurface = 2, kReconstructed = 5, kMap = 6 };
    const ClientRecord items = in.Follow(kSecondField);
    const uint32_t count = in.Get(kFirstField);
    if (!items && count != 0) return ClientStatus::InvalidArgument;
    QorSession::Picture picture;
    size_t taken = 0;
    bool hasPicture = false;
    for (size_t i = 0; i < count; ++i) {
        const uint32_t type = items.Get(16 * i);
        const ClientRecord record = items.Follow(16 * i + 8);
        if (type == kPicture || type == kMap) {
            if (!record) return ClientStatus::InvalidArgument;
        } else if (type == 0 || type > 8 || taken == surfaces.size()) {
            return ClientStatus::InvalidArgument;
        }
        switch (type) {
            case kPicture:
                if (ReadPicture(record, picture) != ClientStatus::Ok) return ClientStatus::InvalidArgument;
                hasPicture = true;
                break;
            case kMap: {
                const auto* const map = record.Get<const std::byte*>(16);
                picture.mapKind = record.Get(12);
                if (!map || picture.mapKind > 2) return ClientStatus::InvalidArgument;
                picture.map = {map, record.Get(8)};
                break;
            }
            case kInputSurface:
                picture.input = surfaces[taken++];
                break;
            case kReconstructed:
                picture.reconstructed = surfaces[taken++];
                break;
            default:
                return ClientStatus::Failed;  // surfaces that this engine has no use for
        }
    }
    if (taken != surfaces.size()) return ClientStatus::InvalidArgument;
    if (!hasPicture) return ClientStatus::Failed;
    if (client.mayTurnToFields && picture.view != PlaneRole::Frame) {
        if (const ClientStatus status = TurnToFields(client); status != ClientStatus::Ok) return status;
    }
    uint32_t frameId = 0;
    const Status status = client.session->Encode(picture, frameId);
    out.Put(kFirstField, frameId);
    return ClientStatusOf(status);
}

ClientStatus QorH264Extension::TurnToFields(Client& client) {
    EncodeParams params = client.session->Params();
    QorSession::Request request = client.session->GetRequest();
    request.field = true;
    request.keepsLongTerm = false;
    Status status = client.session->ReInitialize(request);
    if (status == Status::Ok) {
        params.SetChanged(client.session->Params().Changed());
        status = client.session->SetParams(params);
    }
    if (status == Status::Ok) client.mayTurnToFields = false;
    return ClientStatusOf(status);
}

ClientStatus QorH264Extension::GetOutputs(Client& client, ClientRecord in, ClientRecord out) {
    ClientRecord record = out.Follow(kSecondField);
    if (!record) return ClientStatus::InvalidArgument;
    // There are never more than the engine has records.
    constexpr size_t kMost = 1024;
    std::vector<QorOutput> outputs(std::min<size_t>(in.Get(kFirstField), kMost));
    constexpr uint32_t kFirstWithWaiting = 9;
    size_t count = 0;
    const bool waits = version_ >= kFirstWithWaiting && in.Get(kRecordFlags) & 1;
    Status status = outputs.empty() ? Status::Ok : client.session->QueryOutputs(count, outputs, waits);
    out.Put(kFirstField, 0u);
    if (status != Status::Ok) return ClientStatusOf(status);
    outputs.resize(count);
    for (const QorOutput& output : outputs) {
        const ClientStatus described =
            DescribeOutput(output, client.session->GetRequest().keepsLongTerm, record);
        if (described != ClientStatus::Ok) return described;
        record = record.At(record.Get(0));
    }
    out.Put(kFirstField, static_cast<uint32_t>(count));
    CopyFeedback(in, outputs);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeOutput(const QorOutput& output, bool keepsLongTerm,
                                              ClientRecord record) const {
    const uint32_t wanted = record.Get(kRecordFlags);
    const bool isReady = output.status == QorOutput::kDone || output.status >= QorOutput::kFirstClass;
    uint32_t flags = 0;
    record.Put(kRecordFlags, flags);
    record.Put(8, output.frameId);
    record.Put(12, isReady ? 1u : output.status == QorOutput::kNotExecuted ? 3u : 2u);
    if (!isReady) return ClientStatus::Ok;
    record.Put(16, output.data.data());
    record.Put(24, static_cast<uint32_t>(output.data.size()));
    if (version_ >= 3) {
        record.Put(28, output.statistics);
        flags |= 1;
    }
    if (version_ >= 4 && wanted & 2) {
        flags |= 2;
        const ClientRecord picture = record.Follow(40);
        const size_t needed = version_ >= 5 && keepsLongTerm ? 24 : 16;
        if (!picture || picture.Get(0) < needed) return ClientStatus::InvalidArgument;
        picture.Put(8, output.pictureType - 1);
        uint32_t pictureFlags = (picture.Get(12) & 8) | output.flags;
        if (needed == 24) {
            pictureFlags = output.flags | uint32_t{output.longTermMask.has_value()} << 3;
            if (output.longTermMask) picture.Put(16, *output.longTermMask);
            picture.Put(20, uint32_t{output.longTermIndex});
            picture.Put(kRecordFlags, picture.Get(kRecordFlags) | 1);
        }
        picture.Put(12, pictureFlags);
    }
    if (version_ >= 8 && wanted & 4) {
        flags |= 4;
        const ClientRecord region = record.Follow(48);
        if (!region || region.Get(0) < 24) return ClientStatus::InvalidArgument;
        region.Put(8, output.secondRegion.data());
        region.Put(16, static_cast<uint32_t>(output.secondRegion.size()));
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

/// For tools that know the key: the engine's own records, each word changed by it.
void QorH264Extension::CopyFeedback(ClientRecord in, std::span<const QorOutput> outputs) {
    constexpr uint32_t kCopyItem = 1, kKeyStep = 0x9E3779B9;
    const ClientRecord item = FindTaggedBlock(in.Follow(kSecondField), kCopyItem);
    if (!item) return;
    item.Put(0, 0u);
    const ClientRecord to = item.Follow(16);
    if (item.Get(4) != in.Get(kFirstField) || outputs.empty() || outputs[0].feedback.empty() || !to) return;
    size_t at = 0;
    for (const QorOutput& output : outputs) {
        for (size_t i = 0; i + 4 <= output.feedback.size(); i += 4, at += 4) {
            to.Put(at, mmd::At<uint32_t>(output.feedback, i) ^ outputKey_);
            outputKey_ += kKeyStep;
        }
    }
    item.Put(8, static_cast<uint32_t>(outputs.size()));
    item.Put(0, 1u);
}

}  // namespace mmd
