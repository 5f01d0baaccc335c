/*
 * Encodes H.264 through a channel whose commands carry separate input and output records. Opening
 * exchanges versions and then creates the session, whose id `Send` keeps and puts into later
 * commands. `Encode` turns a request into a list of items plus a parallel list of surfaces.
 * Finished data comes back through `Take`, which copies it and then releases the encoder's
 * outputs; `Collect` appends one such batch to a stream.
 */
#include "simulator/player/video_encoder.h"

#include <array>
#include <utility>

#include "mmd/h264_encoder_records.h"

namespace sim {

using mmd::EncodeH264Command;

namespace {

constexpr auto kInterface = static_cast<uint32_t>(mmd::EncoderInterface::FirstH264);

}  // namespace

VideoEncoder::VideoEncoder(Dx9Device& device, const Properties& properties) : channel_(device, kInterface) {
    Open(properties);
}

VideoEncoder::VideoEncoder(Dx11Device& device, const Properties& properties) : channel_(device, kInterface) {
    Open(properties);
}

void VideoEncoder::Open(const Properties& properties) {
    // The versions must be exchanged first; if that fails, no session is requested.
    mmd::EncodeH264Number version{.value = mmd::EncodeH264Number::kVersion}, answer;
    if (Send(EncodeH264Command::ExchangeVersions, &version, &answer) != 0) return;

    using Stream = mmd::EncodeH264Stream;
    using LayerStream = mmd::EncodeH264LayerStream;
    Stream stream{.flags = Stream::kHasReferences | Stream::kHasLongTerm,
                  .width = properties.width,
                  .height = properties.height,
                  .profile = properties.profile,
                  .level = properties.level,
                  .latency = properties.hasLowLatency ? 2u : 0u,
                  .references = properties.references,
                  .keepsLongTerm = properties.longTerm != 0,
                  .longTermCount = properties.longTerm,
                  .isWireless = properties.isWireless};
    LayerStream layers{
        .flags = LayerStream::kHasReferences | LayerStream::kHasLayers | LayerStream::kHasLongTerm,
        .width = properties.width,
        .height = properties.height,
        .profile = properties.profile,
        .level = properties.level,
        .latency = properties.hasLowLatency ? 2u : 0u,
        .references = properties.references,
        .layers = properties.layers,
        .keepsLongTerm = properties.longTerm != 0,
        .longTermCount = properties.longTerm};
    using SessionRequest = mmd::EncodeH264SessionRequest;
    // The request holds addresses of these local records, which therefore have to live until
    // `Send` returns.
    SessionRequest::Notice notice{.context = properties.context, .function = properties.onPicture};
    // The notice's address is always passed, but the flag is set only if there is a function to
    // call.
    SessionRequest session{.flags = properties.onPicture ? SessionRequest::kHasNotice : 0u,
                           .stream = &stream,
                           .notice = &notice};
    // Codec and stream record change together, since the layered codec takes the record of the
    // other type. A layer count of 0 selects the plain one.
    if (properties.layers != 0) {
        session.codec = mmd::EncodeH264Codec::WithLayers;
        session.stream = &layers;
    }
    result_ = Send(EncodeH264Command::CreateSession, &session, nullptr);
}

uint32_t VideoEncoder::Command(uint32_t number, ApplicationRecord* in, ApplicationRecord* out,
                               std::span<const SurfaceHandle> surfaces) {
    // Either record may be null, which passes a null address on.
    return Send(static_cast<EncodeH264Command>(number), in ? in->Address() : nullptr,
                out ? out->Address() : nullptr, surfaces);
}

uint32_t VideoEncoder::Send(EncodeH264Command number, void* in, void* out,
                            std::span<const SurfaceHandle> surfaces) {
    mmd::EncodeH264CommandRecord command{
        .command = {.number = static_cast<uint32_t>(number), .session = session_},
        .input = in,
        .output = out};
    const uint32_t result = channel_.Send(&command, surfaces);
    // A failure of the channel comes first and leaves `session_` as it was. Otherwise the
    // encoder's own status is returned, so 0 means that both succeeded.
    if (result != 0) return result;
    // Only creation returns a new session id. It is taken before the status is looked at, so a
    // caller judges success by the status.
    if (number == EncodeH264Command::CreateSession) session_ = command.command.session;
    return static_cast<uint32_t>(command.command.status);
}

// Sends a list with a single item. The list holds just the record's address, which is enough
// because the call finishes before `record` goes away.
uint32_t VideoEncoder::SetParameters(ParameterItem item, ApplicationRecord record) {
    mmd::EncodeH264Items::Item items{.kind = item, .record = record.Address()};
    mmd::EncodeH264Items in{.count = 1, .items = &items};
    mmd::EncodeH264Number out;
    return Send(EncodeH264Command::SetParameters, &in, &out);
}

// The item list starts with the picture record, followed by an item for each surface present and
// then the map. With an input, a reconstructed surface and a map, that makes 4 items but 2
// surfaces.
uint32_t VideoEncoder::Encode(SurfaceHandle picture, const Request& request, uint32_t* frameId) {
    using Items = mmd::EncodeH264Items;
    Picture record{.flags = Picture::kHasLongTerm | Picture::kHasFurtherHeaders | Picture::kHasEnd |
                            Picture::kHasInputUse | Picture::kHasDirect | Picture::kHasRefresh,
                   .insertsHeaders = request.insertsHeaders,
                   .structure = static_cast<uint32_t>(request.part),
                   .type = static_cast<uint32_t>(request.type),
                   .insertsFurtherHeaders = request.insertsHeaders,
                   .ends = request.ends,
                   .limitsReferences = request.useOnly.has_value(),
                   .allowedLongTerm = request.useOnly.value_or(0),
                   .isKept = request.keepAs.has_value(),
                   .keptAs = request.keepAs.value_or(0),
                   .mayKeepInput = 1,
                   .isDirect = request.direct[0].resource != 0,
                   .refreshes = request.refreshes};
    mmd::EncodeH264Map map{.bytes = static_cast<uint32_t>(request.map.size()), .values = request.map.data()};
    std::vector<Items::Item> items{{.kind = Items::kPicture, .record = &record}};
    std::vector<SurfaceHandle> surfaces;
    for (const auto& [kind, surface] :
         {std::pair{Items::kInputSurface, picture}, std::pair{Items::kReconstructed, request.reconstructed},
          std::pair{Items::kFirstOfDirectPicture, request.direct[0]},
          std::pair{Items::kSecondOfDirectPicture, request.direct[1]}}) {
        // An absent surface gets neither item nor handle. Both lists must grow together, because
        // surface items carry no record and match the handles only by order.
        if (surface.resource == 0) continue;
        items.push_back({.kind = kind});
        surfaces.push_back(surface);
    }
    if (!request.map.empty()) items.push_back({.kind = Items::kMap, .record = &map});
    // `items` must be complete here: adding to it later could move its storage and leave this
    // pointer dangling.
    Items in{.count = static_cast<uint32_t>(items.size()), .items = items.data()};
    mmd::EncodeH264Number out;
    const uint32_t status = Send(EncodeH264Command::Encode, &in, &out, surfaces);
    // Written whatever the status is, so the number is meaningful only if the status is 0.
    if (frameId) *frameId = out.value;
    return status;
}

// Passes no picture, only a record with `ends` set.
uint32_t VideoEncoder::Finish() { return Encode({}, {.ends = true}); }

// Returns at most 16 outputs per call, so more may remain for the next. An error of the query
// gives an empty list.
std::vector<VideoEncoder::Output> VideoEncoder::Take() {
    using Record = mmd::EncodeH264Output;
    std::array<Record::Picture, 16> pictures;
    std::array<Record, pictures.size()> records;
    for (size_t i = 0; i < records.size(); ++i) {
        // Each record needs its own picture record to write to, from which the type is read below.
        records[i].flags = Record::kWantsPicture;
        records[i].picture = &pictures[i];
    }
    mmd::EncodeH264Number room{.value = static_cast<uint32_t>(records.size())};
    mmd::EncodeH264Items out{.items = records.data()};
    std::vector<Output> outputs;
    if (Send(EncodeH264Command::GetOutputs, &room, &out) != 0) return outputs;
    for (uint32_t i = 0; i < out.count; ++i) {
        const Record& record = records[i];
        Output& output = outputs.emplace_back(Output{record.number, record.status, pictures[i].type, {}});
        // Only a ready output has data to copy. Others are still returned, with their status and
        // no bytes.
        if (record.status == Record::kReady) output.data.assign(record.data, record.data + record.bytes);
    }
    // Releasing starts after the copies are made, because `record.data` points to memory that the
    // encoder provides.
    for (const Output& output : outputs) {
        // An output that comes later isn't released, so that a following call can still fetch it.
        // Failed ones are released like ready ones.
        if (output.status == Record::kLater) continue;
        mmd::EncodeH264Number release{.value = output.frameId}, answer;
        Send(EncodeH264Command::ReleaseOutputs, &release, &answer);
    }
    return outputs;
}

void VideoEncoder::Collect(ByteList& stream) {
    // Takes a single batch. Outputs that aren't ready have empty data and add nothing to the
    // stream.
    for (const Output& output : Take()) stream.insert(stream.end(), output.data.begin(), output.data.end());
}

}  // namespace sim
