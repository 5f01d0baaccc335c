#include "encode/first/commands/h264_extension.h"

#include <algorithm>
#include <new>

#include "encode/first/commands/client_commands.h"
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
    kQuery = 25,
    kLastCommand = 25,
    kFirstDisplayCommand = 49,
    kCreateDisplay = 50,
    kDestroyDisplay = 51,
    kGetDisplayParams = 52,
    kSetDisplayParams = 53,
    kStartDisplay = 54,
    kControlDisplay = 55,
    kCountDisplayOutputs = 56,
    kGetDisplayOutputs = 57,
    kReleaseDisplayOutputs = 58,
    kDescribeDisplays = 59,
    kMergeDisplayFormat = 60,
};

/// Places in a command.
constexpr size_t kStatus = 16, kInput = 24, kOutput = 32;

/// The command that reads a group of parameters; no group for other commands.
uint32_t GroupOfGetter(uint32_t command) {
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
        case 23:
            return kLayerGroup;
        case 24:
            return kAllRateGroups;  // the record tells which
        default:
            return 0;
    }
}

}  // namespace

ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag, size_t bytes) {
    constexpr uint32_t kMagic = 0xD7BC85E9, kHeader = 8;
    if (!block || block.Get(4) != kMagic) return {};
    const uint32_t size = block.Get(0);
    uint32_t at = kHeader;
    while (at <= size && size - at >= kHeader) {
        const uint32_t itemSize = block.Get(at);
        if (itemSize < kHeader || itemSize > size - at) break;
        if (block.Get(at + 4) == tag) {
            if (itemSize - kHeader >= bytes) return block.At(at + kHeader);
            break;
        }
        at += itemSize;
    }
    if (at != size) TracePoint(TraceCategory::Encoders);
    return {};
}

bool QorH264Extension::Execute(ClientRecord command, Surfaces surfaces) {
    ClientStatus status = ClientStatus::OutOfMemory;
    try {
        status = Run(command, command.Follow(kInput), command.Follow(kOutput), surfaces);
    } catch (const std::bad_alloc&) {
    }
    command.Put(kStatus, status);
    return status != ClientStatus::UnknownCommand || command.Get(0) == kCreateSession;
}

ClientStatus QorH264Extension::Run(ClientRecord command, ClientRecord in, ClientRecord out,
                                   Surfaces surfaces) {
    const uint32_t number = command.Get(0);
    const bool isDisplayCommand = number >= kFirstDisplayCommand && number <= kMergeDisplayFormat;
    if (number == 0 || (number > kLastCommand && !isDisplayCommand)) return ClientStatus::UnknownCommand;
    const bool creates = number == kCreateSession || number == kCreateDisplay;
    if (!in || (!out && !creates && number != kMergeDisplayFormat)) return ClientStatus::InvalidArgument;
    switch (number) {
        case kExchangeVersions:
        case kFirstDisplayCommand:
            return ExchangeVersions(number == kFirstDisplayCommand, in, out);
        case kCountCodecs:
        case kListCodecs:
            return ListCodecs(number == kListCodecs, in, out);
        case kDescribeCodec:
            return DescribeCodec(in, out);
        case kCreateSession:
            return CreateSession(command, in);
        case kQuery:
            return Query(in, out);
        case kCreateDisplay:
            return CreateDisplay(command, in);
        case kDescribeDisplays:
            return DescribeDisplays(out);
        case kMergeDisplayFormat:
            return MergeDisplayFormat(in);
        default:
            break;
    }
    // Here the input record's place holds the session itself.
    const bool destroys = number == kDestroySession || number == kDestroyDisplay;
    const auto handle = command.Get<uint64_t>(destroys ? kInput : kCommandSession);
    const auto client = std::ranges::find(clients_, handle, [](const std::unique_ptr<Client>& other) {
        return reinterpret_cast<uint64_t>(other.get());
    });
    if (client == clients_.end()) return ClientStatus::InvalidArgument;
    out.Put(kRecordFlags, 0u);
    if (!destroys) return RunOnSession(number, **client, in, out, surfaces);
    clients_.erase(client);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::RunOnSession(uint32_t number, Client& client, ClientRecord in,
                                            ClientRecord out, Surfaces surfaces) {
    if (const uint32_t group = GroupOfGetter(number)) return GetParams(group, client, in, out);
    QorSessionBase& session = *client.session;
    switch (number) {
        case kControl: {
            const uint32_t request = in.Get(kFirstField);
            if (request < 1 || request > 4) return ClientStatus::InvalidArgument;
            return ClientStatusOf(session.Control(request));
        }
        case kStartDisplay:
            return ClientStatusOf(session.Control(QorSessionBase::kStart));
        case kControlDisplay:
            return ClientStatusOf(session.Control(QorSessionBase::kControl));
        case kGetDisplayParams:
            return GetDisplayParams(client, in, out);
        case kSetDisplayParams:
            return SetDisplayParams(client, in);
        case kCountOutputs:
        case kCountDisplayOutputs:
            return CountOutputs(session, number == kCountOutputs && WaitsForOutputs(in), out);
        case kGetOutputs:
        case kGetDisplayOutputs:
            return GetOutputs(client, number == kGetDisplayOutputs, in, out);
        case kReleaseOutputs:
        case kReleaseDisplayOutputs:
            return ClientStatusOf(session.ReleaseOutputs(in.Get(kFirstField)));
        default:
            break;
    }
    // What displays don't have.
    if (!client.stream) return ClientStatus::Failed;
    if (number == kSetParams) return SetParams(client, in);
    return number == kEncode ? Encode(client, in, out, surfaces) : ReInitialize(client, in);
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

ClientStatus QorH264Extension::ReadItems(ClientRecord in, Surfaces surfaces,
                                         QorSession::Picture& picture) const {
    enum Item : uint32_t {
        kPicture = 1,
        kInputSurface = 2,
        kReconstructed = 5,
        kMap = 6,
        kFirstOfDirectPicture = 7,
        kSecondOfDirectPicture = 8
    };
    const ClientRecord items = in.Follow(kSecondField);
    const uint32_t count = in.Get(kFirstField);
    if (!items && count != 0) return ClientStatus::InvalidArgument;
    size_t taken = 0;
    bool hasPicture = false, hasUnknownSurface = false;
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
                const uint32_t kind = record.Get(12);
                if (!map || kind > 2) return ClientStatus::InvalidArgument;
                picture.maps.push_back({kind, {map, record.Get(8)}});
                break;
            }
            case kInputSurface:
                picture.input = surfaces[taken++];
                break;
            case kReconstructed:
                picture.reconstructed = surfaces[taken++];
                break;
            case kFirstOfDirectPicture:
            case kSecondOfDirectPicture:
                picture.hasDirectSurfaces = true;
                ++taken;
                break;
            default:
                hasUnknownSurface = true;
                ++taken;
                break;
        }
    }
    if (taken != surfaces.size()) return ClientStatus::InvalidArgument;
    return hasPicture && !hasUnknownSurface ? ClientStatus::Ok : ClientStatus::Failed;
}

ClientStatus QorH264Extension::Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces) {
    QorSession::Picture picture;
    if (const ClientStatus status = ReadItems(in, surfaces, picture); status != ClientStatus::Ok) {
        return status;
    }
    if (client.mayTurnToFields && picture.view != PlaneRole::Frame) {
        if (const Status status = client.stream->TurnToFields(); status != Status::Ok)
            return ClientStatusOf(status);
        client.mayTurnToFields = false;
    }
    uint32_t frameId = 0;
    const Status status = client.stream->Encode(picture, frameId);
    out.Put(kFirstField, frameId);
    return ClientStatusOf(status);
}

}  // namespace mmd
