#include "encode/first/commands/h264_handler.h"

#include <algorithm>
#include <new>

#include "encode/first/commands/client_commands.h"
#include "mmd/h264_encoder_records.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

enum Command : uint32_t {
    kExchangeVersions = static_cast<uint32_t>(EncodeH264Command::ExchangeVersions),
    kCountCodecs = 2,
    kListCodecs = 3,
    kDescribeCodec = 4,
    kCreateSession = static_cast<uint32_t>(EncodeH264Command::CreateSession),
    kDestroySession = static_cast<uint32_t>(EncodeH264Command::DestroySession),
    kControl = 7,
    kSetParams = static_cast<uint32_t>(EncodeH264Command::SetParameters),
    kEncode = static_cast<uint32_t>(EncodeH264Command::Encode),
    kCountOutputs = static_cast<uint32_t>(EncodeH264Command::CountOutputs),
    kGetOutputs = static_cast<uint32_t>(EncodeH264Command::GetOutputs),
    kReleaseOutputs = static_cast<uint32_t>(EncodeH264Command::ReleaseOutputs),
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

bool H264Handler::Execute(ClientRecord command, Surfaces surfaces) {
    ClientStatus status = ClientStatus::OutOfMemory;
    try {
        status = Run(command, command.Follow(kInput), command.Follow(kOutput), surfaces);
    } catch (const std::bad_alloc&) {
    }
    command.Put(kStatus, status);
    return status != ClientStatus::UnknownCommand || command.Get(0) == kCreateSession;
}

ClientStatus H264Handler::Run(ClientRecord command, ClientRecord in, ClientRecord out, Surfaces surfaces) {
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

ClientStatus H264Handler::RunOnSession(uint32_t number, Client& client, ClientRecord in, ClientRecord out,
                                       Surfaces surfaces) {
    if (const uint32_t group = GroupOfGetter(number)) return GetParams(group, client, in, out);
    SessionBase& session = *client.session;
    switch (number) {
        case kControl: {
            const uint32_t request = in.Get(kFirstField);
            if (request < 1 || request > 4) return ClientStatus::InvalidArgument;
            return ClientStatusOf(session.Control(request));
        }
        case kStartDisplay:
            return ClientStatusOf(session.Control(SessionBase::kStart));
        case kControlDisplay:
            return ClientStatusOf(session.Control(SessionBase::kControl));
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

ClientStatus H264Handler::ReadPicture(ClientRecord record, Session::Picture& picture) const {
    const uint32_t flags = record.Get(&EncodeH264Picture::flags);
    const auto isSet = [&](uint32_t EncodeH264Picture::*field, uint32_t version = 0, uint32_t flag = 0) {
        return (flag == 0 || (version_ >= version && flags & flag)) && record.Get(field) == 1;
    };
    const uint32_t structure = record.Get(&EncodeH264Picture::structure),
                   type = record.Get(&EncodeH264Picture::type);
    constexpr std::array kTypes{PictureType::Automatic, PictureType::Disposable, PictureType::Idr,
                                PictureType::I,         PictureType::P,          PictureType::B};
    if (structure < EncodeH264Picture::kFrame || structure > EncodeH264Picture::kBottomField ||
        type >= kTypes.size()) {
        return ClientStatus::InvalidArgument;
    }
    picture.view = static_cast<PlaneRole>(structure - EncodeH264Picture::kFrame);
    PictureRequest& request = picture.request;
    request.type = kTypes[type];
    request.insertsHeaders = isSet(&EncodeH264Picture::insertsHeaders);
    request.insertsMoreHeaders =
        isSet(&EncodeH264Picture::insertsFurtherHeaders, 4, EncodeH264Picture::kHasFurtherHeaders);
    request.option = isSet(&EncodeH264Picture::option, 4, EncodeH264Picture::kHasOption);
    request.endFlagA = isSet(&EncodeH264Picture::ends, 4, EncodeH264Picture::kHasEnd);
    request.endFlagB = isSet(&EncodeH264Picture::endsToo, 4, EncodeH264Picture::kHasOtherEnd);
    if (isSet(&EncodeH264Picture::limitsReferences, 5, EncodeH264Picture::kHasLongTerm)) {
        request.longTermMask = static_cast<uint16_t>(record.Get(&EncodeH264Picture::allowedLongTerm));
    }
    if (isSet(&EncodeH264Picture::isKept, 5, EncodeH264Picture::kHasLongTerm)) {
        request.longTermIndex = record.Get(&EncodeH264Picture::keptAs);
    }
    request.referenceUse = {
        isSet(&EncodeH264Picture::firstReferenceUse, 6, EncodeH264Picture::kHasReferenceUse),
        isSet(&EncodeH264Picture::secondReferenceUse, 6, EncodeH264Picture::kHasReferenceUse), false};
    picture.mayKeepInput = isSet(&EncodeH264Picture::mayKeepInput, 10, EncodeH264Picture::kHasInputUse);
    request.direct = isSet(&EncodeH264Picture::isDirect, 12, EncodeH264Picture::kHasDirect);
    request.refresh = isSet(&EncodeH264Picture::refreshes, 0, EncodeH264Picture::kHasRefresh);
    return ClientStatus::Ok;
}

ClientStatus H264Handler::ReadItems(ClientRecord in, Surfaces surfaces, Session::Picture& picture) const {
    const ClientRecord items = in.Follow(&EncodeH264Items::items);
    const uint32_t count = in.Get(&EncodeH264Items::count);
    if (!items && count != 0) return ClientStatus::InvalidArgument;
    size_t taken = 0;
    bool hasPicture = false, hasUnknownSurface = false;
    for (size_t i = 0; i < count; ++i) {
        const ClientRecord item = items.At(i * sizeof(EncodeH264Items::Item));
        const uint32_t type = item.Get(&EncodeH264Items::Item::kind);
        const ClientRecord record = item.Follow(&EncodeH264Items::Item::record);
        if (type == EncodeH264Items::kPicture || type == EncodeH264Items::kMap) {
            if (!record) return ClientStatus::InvalidArgument;
        } else if (type == 0 || type > 8 || taken == surfaces.size()) {
            return ClientStatus::InvalidArgument;
        }
        switch (type) {
            case EncodeH264Items::kPicture:
                if (ReadPicture(record, picture) != ClientStatus::Ok) return ClientStatus::InvalidArgument;
                hasPicture = true;
                break;
            case EncodeH264Items::kMap: {
                const auto* const map = static_cast<const std::byte*>(record.Get(&EncodeH264Map::values));
                const uint32_t kind = record.Get(&EncodeH264Map::kind);
                if (!map || kind > 2) return ClientStatus::InvalidArgument;
                picture.maps.push_back({kind, {map, record.Get(&EncodeH264Map::bytes)}});
                break;
            }
            case EncodeH264Items::kInputSurface:
                picture.input = surfaces[taken++];
                break;
            case EncodeH264Items::kReconstructed:
                picture.reconstructed = surfaces[taken++];
                break;
            case EncodeH264Items::kFirstOfDirectPicture:
            case EncodeH264Items::kSecondOfDirectPicture:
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

ClientStatus H264Handler::Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces) {
    Session::Picture picture;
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

}  // namespace mmd::first
