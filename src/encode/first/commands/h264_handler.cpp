#include "encode/first/commands/h264_handler.h"

#include <algorithm>
#include <new>
#include <utility>

#include "encode/first/commands/client_commands.h"
#include "mmd/h264_encoder_records.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

using Command = EncodeH264Command;

/// Byte offsets in `EncodeH264CommandRecord`.
constexpr size_t kStatus = 16, kInput = 24, kOutput = 32;

/// The `ParamGroup` that a command reads; 0 for other commands.
uint32_t GroupOfGetter(Command command) {
    constexpr std::pair<Command, uint32_t> kGetters[] = {
        {Command::GetPictureSettings, kPictureGroup},
        {Command::GetRateSettings, kRateGroup},
        {Command::GetSearchSettings, kSearchGroup},
        {Command::GetSecondSearchSettings, kSecondSearchGroup},
        {Command::GetUsability, kUsabilityGroup},
        {Command::GetBufferTiming, kBufferTimingGroup},
        {Command::GetPictureTiming, kPictureTimingGroup},
        {Command::GetRegions, kRegionGroup},
        {Command::GetSwitch, kSwitchGroup},
        {Command::GetLayerSettings, kLayerGroup},
        {Command::GetLayerRate, kAllRateGroups}};  // the input record says which layer's
    for (const auto& [getter, group] : kGetters)
        if (command == getter) return group;
    return 0;
}

/// Takes the surface of an item into `picture`. False for unknown kinds of items.
bool TakeSurface(uint32_t kind, VideoSurface* surface, PictureToEncode& picture) {
    switch (kind) {
        case EncodeH264Items::kInputSurface: picture.input = surface; return true;
        case EncodeH264Items::kReconstructed: picture.reconstructed = surface; return true;
        case EncodeH264Items::kFirstOfDirectPicture: picture.direct[0] = surface; return true;
        case EncodeH264Items::kSecondOfDirectPicture: picture.direct[1] = surface; return true;
        default: return false;
    }
}

}  // namespace

/// Finds an item in a block of tagged items. Empty if there is none with at least `bytes` of content.
ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag, size_t bytes) {
    // The block and each item begin with their size. The magic number or the tag follows.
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
    if (at != size) TraceFailure(TraceCategory::Encoders);
    return {};
}

/// Executes a command and writes its status. False if the interface has none with that number.
bool H264Handler::Execute(ClientRecord command, Surfaces surfaces) {
    ClientStatus status = ClientStatus::OutOfMemory;
    try {
        status = Run(command, command.Follow(kInput), command.Follow(kOutput), surfaces);
    } catch (const std::bad_alloc&) {
    }
    command.Put(kStatus, status);
    // `CreateSession` also returns that status for codecs that can't be used.
    return status != ClientStatus::UnknownCommand || command.Get<Command>(0) == Command::CreateSession;
}

/// Executes commands that need no session, and finds the session for the others.
ClientStatus H264Handler::Run(ClientRecord command, ClientRecord in, ClientRecord out, Surfaces surfaces) {
    const auto number = command.Get<Command>(0);
    const auto isBetween = [&](Command first, Command last) { return number >= first && number <= last; };
    if (!isBetween(Command::ExchangeVersions, Command::Query) &&
        !isBetween(Command::ExchangeDisplayVersions, Command::MergeDisplayFormat)) {
        return ClientStatus::UnknownCommand;
    }
    const bool creates = number == Command::CreateSession || number == Command::CreateDisplay;
    if (!in || (!out && !creates && number != Command::MergeDisplayFormat))
        return ClientStatus::InvalidArgument;
    switch (number) {
        case Command::ExchangeVersions:
        case Command::ExchangeDisplayVersions:
            return ExchangeVersions(number == Command::ExchangeDisplayVersions, in, out);
        case Command::CountCodecs:
        case Command::ListCodecs: return ListCodecs(number == Command::ListCodecs, in, out);
        case Command::DescribeCodec: return DescribeCodec(in, out);
        case Command::CreateSession: return CreateSession(command, in);
        case Command::Query: return Query(in, out);
        case Command::CreateDisplay: return CreateDisplay(command, in);
        case Command::DescribeDisplays: return DescribeDisplays(out);
        case Command::MergeDisplayFormat: return MergeDisplayFormat(in);
        default: break;
    }
    // The remaining commands need a session. Those that end one have its handle instead of an input record.
    const bool destroys = number == Command::DestroySession || number == Command::DestroyDisplay;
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

/// Executes a command of a session.
ClientStatus H264Handler::RunOnSession(EncodeH264Command number, Client& client, ClientRecord in,
                                       ClientRecord out, Surfaces surfaces) {
    if (const uint32_t group = GroupOfGetter(number)) return GetParams(group, client, in, out);
    SessionBase& session = *client.session;
    switch (number) {
        case Command::Control: {
            const uint32_t request = in.Get(kFirstField);
            if (request < 1 || request > 4) return ClientStatus::InvalidArgument;  // 2 and 3 do nothing
            return ClientStatusOf(session.Control(request));
        }
        case Command::StartDisplay: return ClientStatusOf(session.Control(SessionBase::kStart));
        case Command::ControlDisplay: return ClientStatusOf(session.Control(SessionBase::kControl));
        case Command::GetDisplaySettings: return GetDisplayParams(client, in, out);
        case Command::SetDisplaySettings: return SetDisplayParams(client, in);
        case Command::CountOutputs:
        case Command::CountDisplayOutputs:
            return CountOutputs(session, number == Command::CountOutputs && WaitsForOutputs(in), out);
        case Command::GetOutputs:
        case Command::GetDisplayOutputs:
            return GetOutputs(client, number == Command::GetDisplayOutputs, in, out);
        case Command::ReleaseOutputs:
        case Command::ReleaseDisplayOutputs:
            return ClientStatusOf(session.ReleaseOutputs(in.Get(kFirstField)));
        default: break;
    }
    // Displays have no such commands.
    if (!client.stream) return ClientStatus::Failed;
    if (number == Command::SetParameters) return SetParams(client, in);
    return number == Command::Encode ? Encode(client, in, out, surfaces) : ReInitialize(client, in);
}

/// Reads how a picture is to be encoded from an `EncodeH264Picture`.
ClientStatus H264Handler::ReadPicture(ClientRecord record, PictureToEncode& picture) const {
    const uint32_t flags = record.Get(&EncodeH264Picture::flags);
    // Whether a field is 1, and valid: that is, since `version` and with `flag` set.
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
    request.end.first = isSet(&EncodeH264Picture::ends, 4, EncodeH264Picture::kHasEnd);
    request.end.second = isSet(&EncodeH264Picture::endsToo, 4, EncodeH264Picture::kHasOtherEnd);
    if (isSet(&EncodeH264Picture::limitsReferences, 5, EncodeH264Picture::kHasLongTerm)) {
        request.longTermMask = static_cast<uint16_t>(record.Get(&EncodeH264Picture::allowedLongTerm));
    }
    if (isSet(&EncodeH264Picture::isKept, 5, EncodeH264Picture::kHasLongTerm)) {
        request.longTermIndex = record.Get(&EncodeH264Picture::keptAs);
    }
    // The record's flags for the use of references restrict how the engine works: see `EngineUse`.
    request.engineUse = {
        .onePipe = isSet(&EncodeH264Picture::firstReferenceUse, 6, EncodeH264Picture::kHasReferenceUse),
        .withoutOffloading =
            isSet(&EncodeH264Picture::secondReferenceUse, 6, EncodeH264Picture::kHasReferenceUse)};
    picture.mayKeepInput = isSet(&EncodeH264Picture::mayKeepInput, 10, EncodeH264Picture::kHasInputUse);
    request.direct = isSet(&EncodeH264Picture::isDirect, 12, EncodeH264Picture::kHasDirect);
    request.refresh = isSet(&EncodeH264Picture::refreshes, 0, EncodeH264Picture::kHasRefresh);
    return ClientStatus::Ok;
}

/// Reads the items of `Encode`: the picture, quantisers, and surfaces. These have no record, and take the
/// next of the `surfaces` that came with the command.
ClientStatus H264Handler::ReadItems(ClientRecord in, Surfaces surfaces, PictureToEncode& picture) const {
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
        } else if (type == 0 || type > 8 || taken == surfaces.size()) {  // kinds are 1 to 8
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
                if (!map || kind > 2) return ClientStatus::InvalidArgument;  // 0 is valid, but does nothing
                picture.maps.push_back({kind, {map, record.Get(&EncodeH264Map::bytes)}});
                break;
            }
            default: hasUnknownSurface |= !TakeSurface(type, surfaces[taken++], picture); break;
        }
    }
    if (taken != surfaces.size()) return ClientStatus::InvalidArgument;
    return hasPicture && !hasUnknownSurface ? ClientStatus::Ok : ClientStatus::Failed;
}

/// Encodes a picture, and returns its number to the application.
ClientStatus H264Handler::Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces) {
    PictureToEncode picture;
    if (const ClientStatus status = ReadItems(in, surfaces, picture); status != ClientStatus::Ok) {
        return status;
    }
    if (client.mayTurnToFields && picture.view != PlaneRole::Frame) {
        if (const Status status = client.stream->TurnToFields(); status != Status::Ok)
            return ClientStatusOf(status);
        client.mayTurnToFields = false;
    }
    picture.request.followsRefused =
        client.refusedField != PlaneRole::Frame && client.refusedField != picture.view;
    if (!picture.request.followsRefused) client.refusedField = picture.view;  // until it is taken
    uint32_t frameId = 0;
    const Status status = client.stream->Encode(picture, frameId);
    if (status == Status::Ok) client.refusedField = PlaneRole::Frame;
    if (status != Status::Ok && status != Status::Busy) TraceFailure(TraceCategory::Encoders);
    out.Put(kFirstField, frameId);
    return ClientStatusOf(status);
}

}  // namespace mmd::first
