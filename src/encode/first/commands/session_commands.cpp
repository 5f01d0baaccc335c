#include <algorithm>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/playback_session.h"
#include "encode/first/settings/config.h"
#include "mmd/h264_encoder_settings.h"
#include "module/device_base.h"
#include "services/traced.h"

namespace mmd::first {
namespace {

/// The `ParamGroup`s of `EncodeH264Items::Settings`, from 1 on.
constexpr uint32_t kGroupsOfItems[] = {
    kPictureGroup,       kRateGroup,   kSearchGroup, kSecondSearchGroup, kUsabilityGroup, kBufferTimingGroup,
    kPictureTimingGroup, kRegionGroup, kSwitchGroup, kLayerGroup,        kAllRateGroups,  kExtraGroup};

/// Reads fields of a record that are only valid with a flag set, and since an interface version: `version` is
/// the first one that has the field.
class OptionalFields {
public:
    OptionalFields(ClientRecord record, uint32_t version) : record_(record), version_(version) {}

    bool Has(uint32_t version, uint32_t flag) const {
        return version_ >= version && record_.Get(kRecordFlags) & flag;
    }
    /// The field, or `otherwise` if it isn't valid.
    template <class Record>
    uint32_t Get(uint32_t version, uint32_t flag, uint32_t Record::*field, uint32_t otherwise = 0) const {
        return Has(version, flag) ? record_.Get(field) : otherwise;
    }

private:
    const ClientRecord record_;
    const uint32_t version_;
};

/// Reads the fields that the records of new and of changed streams, with and without layers, have in common.
/// `Stream`: the type of `record`, such as `EncodeH264Stream`.
template <class Stream>
void ReadStream(ClientRecord record, const OptionalFields& fields, StreamRequest& request) {
    request.width = record.Get(&Stream::width);
    request.height = record.Get(&Stream::height);
    request.profile = record.Get(&Stream::profile);
    request.level = record.Get(&Stream::level);
    request.rateNumerator = record.Get(&Stream::rateNumerator);
    request.rateDenominator = record.Get(&Stream::rateDenominator);
    request.usage = record.Get(&Stream::usage);
    request.references = fields.Get(5, Stream::kHasReferences, &Stream::references);
    request.keepsLongTerm = fields.Get(5, Stream::kHasLongTerm, &Stream::keepsLongTerm) == 1;
    request.longTermCount =
        request.keepsLongTerm ? fields.Get(5, Stream::kHasLongTerm, &Stream::longTermCount) : 0;
}

/// Reads what records of streams with temporal layers also have: `layerMode`, at `offset`, and two words.
StreamLayers ReadLayers(ClientRecord record, size_t offset, uint32_t count) {
    const uint32_t mode = record.Get(offset);
    return {.mode = mode <= 3 ? mode : 0,  // there are no others
            .words = {record.Get(offset + 4), record.Get(offset + 8)},
            .count = count};
}

/// The layers of a session that an `EncodeH264Stream` describes, as before version 4. The engine gets profile
/// and level as `words`.
StreamLayers OldLayersOf(const StreamRequest& request) { return {.words = {request.profile, request.level}}; }

}  // namespace

/// Reads the stream of a new session from an `EncodeH264Stream`.
ClientStatus H264Handler::ReadFullStream(ClientRecord params, Client& client, StreamRequest& request) const {
    if (!params) return ClientStatus::InvalidArgument;
    const OptionalFields fields(params, version_);
    ReadStream<EncodeH264Stream>(params, fields, request);
    request.lowLatency = params.Get(&EncodeH264Stream::latency) == 2;  // 2: low
    client.mayTurnToFields = !fields.Has(3, EncodeH264Stream::kHasFields);
    request.field = fields.Get(3, EncodeH264Stream::kHasFields, &EncodeH264Stream::codesFields) == 1;
    if (params.Get(&EncodeH264Stream::hasOldLayers) != 0) {
        if (version_ >= kFirstWithLayers) return ClientStatus::InvalidArgument;
        client.hasOldLayers = true;
        request.layers = OldLayersOf(request);
        return ClientStatus::Ok;
    }
    request.singleInstance =
        fields.Get(6, EncodeH264Stream::kHasInstances, &EncodeH264Stream::isSingleInstance) == 1;
    request.isWireless = params.Get(&EncodeH264Stream::isWireless) == 1;
    if (fields.Has(9, EncodeH264Stream::kHasAuxiliary)) {
        // Only the engine knows what these do. Modes other than 1, 2 and 4 become 0, without `first`.
        const auto [first, second, mode, percent] = params.Get(&EncodeH264Stream::auxiliary);
        const bool isKnown = mode == 1 || mode == 2 || mode == 4;
        request.auxiliary = {static_cast<uint8_t>(isKnown ? mode : 0), isKnown && first != 0, second != 0,
                             static_cast<uint8_t>(std::min(percent, 100u))};
    }
    request.auxiliaryWord =
        fields.Get(17, EncodeH264Stream::kHasAuxiliaryWord, &EncodeH264Stream::auxiliaryWord);
    return ClientStatus::Ok;
}

/// Reads the stream of a new session from an `EncodeH264LayerStream`.
ClientStatus H264Handler::ReadLayerStream(ClientRecord params, StreamRequest& request) const {
    if (!params || version_ < kFirstWithLayers) return ClientStatus::InvalidArgument;
    const OptionalFields fields(params, version_);
    ReadStream<EncodeH264LayerStream>(params, fields, request);
    request.lowLatency = params.Get(&EncodeH264LayerStream::latency) == 2;  // 2: low
    request.field = params.Get(&EncodeH264LayerStream::codesFields) == 1;
    request.layers =
        ReadLayers(params, offsetof(EncodeH264LayerStream, layerMode),
                   fields.Get(5, EncodeH264LayerStream::kHasLayers, &EncodeH264LayerStream::layers, 4));
    return ClientStatus::Ok;
}

/// Creates a session that encodes the application's pictures, from an `EncodeH264SessionRequest`. If settings
/// want recorded packets to be played, each session does that.
ClientStatus H264Handler::CreateSession(ClientRecord command, ClientRecord in) {
    command.Put(kCommandSession, uint64_t{0});
    std::function<void()> onPicture;
    constexpr uint32_t kFirstWithCallback = 13;
    if (version_ >= kFirstWithCallback && in.Get(kRecordFlags) & EncodeH264SessionRequest::kHasNotice) {
        const ClientRecord callback = in.Follow(&EncodeH264SessionRequest::notice);
        if (!callback) return ClientStatus::InvalidArgument;
        using Notice = EncodeH264SessionRequest::Notice;
        const auto function = callback.Get(&Notice::function);
        if (function) onPicture = [function, context = callback.Get(&Notice::context)] { function(context); };
    }
    const auto codec = in.Get<EncodeH264Codec>(kFirstField);
    const ClientRecord params = in.Follow(kSecondField);
    const bool plays = device_.Get<Config>().playsRecordings;
    auto client = std::make_unique<Client>();
    StreamRequest request;
    ClientStatus status = ClientStatus::Ok;
    switch (codec) {
        case EncodeH264Codec::Plain:
            if (!plays) status = ReadFullStream(params, *client, request);
            break;
        case EncodeH264Codec::WithLayers:
            status = plays ? ClientStatus::InvalidArgument : ReadLayerStream(params, request);
            break;
        case EncodeH264Codec::Entropy:  // can be described, but not used
            return TraceRefusal(TraceCategory::Encoders, ClientStatus::UnknownCommand);
        default: return TraceRefusal(TraceCategory::Encoders, ClientStatus::Failed);
    }
    if (status != ClientStatus::Ok) return TraceRefusal(TraceCategory::Encoders, status);
    std::unique_ptr<Session> session;
    if (plays) {
        session = std::make_unique<PlaybackSession>(device_, std::move(onPicture));
    } else {
        session = std::make_unique<Session>(device_, request, std::move(onPicture));
    }
    client->stream = session.get();
    client->session = std::move(session);
    return Begin(command, std::move(client));
}

/// Starts the session, and writes its handle into the command.
ClientStatus H264Handler::Begin(ClientRecord command, std::unique_ptr<Client> client) {
    if (const Status status = client->session->Init(); status != Status::Ok)
        return TraceRefusal(TraceCategory::Encoders, ClientStatusOf(status));
    command.Put(kCommandSession, client.get());
    clients_.push_back(std::move(client));
    return ClientStatus::Ok;
}

/// Gives the session another stream, from an `EncodeH264Change`. It must have the same codec.
ClientStatus H264Handler::ReInitialize(Client& client, ClientRecord in) {
    const ClientRecord params = in.Follow(kSecondField);
    if (!params) return ClientStatus::InvalidArgument;
    const OptionalFields fields(params, version_);
    StreamRequest request = client.stream->GetRequest();
    switch (in.Get<EncodeH264Codec>(kFirstField)) {
        case EncodeH264Codec::Plain:
            if (version_ >= kFirstWithLayers) {
                if (client.hasOldLayers) {  // a newer version was chosen after the session's creation
                    TraceFailure(TraceCategory::Encoders);
                } else if (params.Get(&EncodeH264StreamChange::hasOldLayers) != 0) {
                    return ClientStatus::InvalidArgument;
                }
            }
            if (client.hasOldLayers) {
                // Version 0: such records have none of the optional fields.
                ReadStream<EncodeH264StreamChange>(params, OptionalFields(params, 0), request);
                request.field = params.Get(&EncodeH264StreamChange::codesFields) == 1;
                request.layers = OldLayersOf(request);
                break;
            }
            if (client.stream->HasLayers()) return ClientStatus::Failed;
            ReadStream<EncodeH264StreamChange>(params, fields, request);
            request.field = params.Get(&EncodeH264StreamChange::codesFields) == 1;
            request.singleInstance = fields.Get(6, EncodeH264StreamChange::kHasInstances,
                                                &EncodeH264StreamChange::isSingleInstance) == 1;
            break;
        case EncodeH264Codec::WithLayers: {
            using Change = EncodeH264LayerStreamChange;
            if (version_ < kFirstWithLayers) return ClientStatus::InvalidArgument;
            if (!client.stream->HasLayers()) return ClientStatus::Failed;
            ReadStream<Change>(params, fields, request);
            request.field = params.Get(&Change::codesFields) == 1;
            request.layers = ReadLayers(params, offsetof(Change, layerMode),
                                        fields.Get(5, Change::kHasLayers, &Change::layers, 4));
            break;
        }
        case EncodeH264Codec::Entropy: return ClientStatus::Failed;
        default: return ClientStatus::InvalidArgument;
    }
    const Status status = client.stream->ReInitialize(request);
    if (status != Status::Ok) TraceFailure(TraceCategory::Encoders);
    return ClientStatusOf(status);
}

/// Writes a group of parameters into the application's record. `kAllRateGroups`: the layer that `in` names.
ClientStatus H264Handler::GetParams(uint32_t group, const Client& client, ClientRecord in,
                                    ClientRecord out) const {
    if (client.display && (group == kPictureGroup || group == kLayerGroup)) return ClientStatus::Failed;
    const ClientRecord record = out.Follow(kFirstField);
    if (!record) return ClientStatus::InvalidArgument;
    uint32_t version = version_;
    if (group == kAllRateGroups) {
        using Name = EncodeH264LayerName;
        const uint32_t layer = in.Get(&Name::layer), quality = in.Get(&Name::quality);
        if (!client.session->HasLayer(layer, quality)) return ClientStatus::InvalidArgument;
        group = uint32_t{kRateGroup} << (2 * layer + quality);  // each temporal layer has two groups
        version = std::max(version, kFirstWithLayers);  // applications that know layers know these fields
    }
    client.session->Params().WriteClient(group, record, version, client.session->Macroblocks());
    return ClientStatus::Ok;
}

/// Applies a list of changed groups, all or none.
ClientStatus H264Handler::SetParams(Client& client, ClientRecord in) {
    const ClientRecord items = in.Follow(kSecondField);
    if (!items) return ClientStatus::InvalidArgument;
    EncodeParams params = client.stream->Params();
    for (size_t i = 0; i < in.Get(kFirstField); ++i) {
        const ClientRecord item = items.At(i * sizeof(EncodeH264Items::Item));
        const uint32_t type = item.Get(&EncodeH264Items::Item::kind);
        if (type == 0 || type > std::size(kGroupsOfItems)) continue;  // unknown ones are ignored
        ClientRecord record = item.Follow(&EncodeH264Items::Item::record);
        if (!record) return ClientStatus::InvalidArgument;
        uint32_t group = kGroupsOfItems[type - 1];
        if (group == kLayerGroup || group == kAllRateGroups) {
            if (version_ < kFirstWithLayers || !client.stream->HasLayers()) {
                return ClientStatus::InvalidArgument;
            }
        }
        if (group == kAllRateGroups) {
            using Rate = EncodeH264LayerRate;
            const uint32_t layer = record.Get(&Rate::layer), quality = record.Get(&Rate::quality);
            record = record.Follow(&Rate::settings);
            if (!record || !client.stream->HasLayer(layer, quality)) return ClientStatus::InvalidArgument;
            group = uint32_t{kRateGroup} << (2 * layer + quality);
        }
        if (!params.ReadClient(group, record, version_)) return ClientStatus::InvalidArgument;
    }
    // A value for the engine that only tools send.
    constexpr uint32_t kToolItem = 3;
    constexpr size_t kToolValue = 4;  // after the record's size
    const ClientRecord further = in.Follow(&EncodeH264Items::further);
    if (const ClientRecord item = FindTaggedBlock(further, kToolItem, sizeof(uint64_t))) {
        if (const ClientRecord record = item.Follow(0)) {
            params.tools = record.Get(kToolValue);
            params.changed |= kToolGroup;
        }
    }
    if (params.changed == 0) return ClientStatus::Ok;
    return ClientStatusOf(client.stream->SetParams(params));
}

}  // namespace mmd::first
