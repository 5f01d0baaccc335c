#include "encode/newer/commands/codec_handler.h"

#include <algorithm>

#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// Sets a part of the VUI, or removes it if `values` is null. The application's record has the first `bytes`
/// of a `T`. Refuses values that the standard doesn't define, as some players would show nothing.
template <typename T>
ClientStatus SetUsabilityPart(std::optional<T>& part, ClientRecord values, size_t bytes = sizeof(T)) {
    std::optional<T> wanted;
    if (values) {
        values.CopyTo(std::as_writable_bytes(std::span(&wanted.emplace(), 1)).first(bytes));
        if constexpr (requires { VideoUsability::IsKnown(*wanted); }) {
            if (!VideoUsability::IsKnown(*wanted)) return ClientStatus::InvalidArgument;
        }
    }
    part = wanted;
    return ClientStatus::Ok;
}

}  // namespace

/// Creates a session on the engine that the application asks for by its number. Null if the GPU has none.
std::unique_ptr<PropertyHandler::Client> CodecHandler::Create(Request request) {
    if (request.instance < 0 || static_cast<size_t>(request.instance) >= interface_.instances.size())
        return TraceRefusal(TraceCategory::Encoders, nullptr);
    auto client = std::make_unique<EncodeClient>();
    client->session = interface_.create(device_, interface_.instances[static_cast<size_t>(request.instance)]);
    if (!client->session || client->session->Open(std::move(request.onPicture)) != Status::Ok)
        return TraceRefusal(TraceCategory::Encoders, nullptr);
    return client;
}

/// Executes a command that only encoders have.
ClientStatus CodecHandler::Run(PropertyCommand number, Client& client, ClientRecord command) {
    auto& encoder = static_cast<EncodeClient&>(client);
    switch (number) {
        case PropertyCommand::SetPreset:
            if (client.state != PropertyStateChange::kIdle) return ClientStatus::NotAllowed;
            return encoder.session->SetPreset(command.Get(&PropertyPreset::preset));
        case PropertyCommand::WriteVideoSet: return WriteSet(encoder, HeaderUnit::VideoSet, command);
        case PropertyCommand::WriteSequenceSet: return WriteSet(encoder, HeaderUnit::SequenceSet, command);
        case PropertyCommand::WritePictureSet: return WriteSet(encoder, HeaderUnit::PictureSet, command);
        case PropertyCommand::Encode: return Encode(encoder, command);
        case PropertyCommand::PollOutput: return PollOutput(encoder);
        case PropertyCommand::SetUsability: return SetUsability(encoder, command);
        case PropertyCommand::SetDisplayMetadata: return SetDisplayMetadata(encoder, command);
        default: return ClientStatus::Failed;
    }
}

/// Whether the property belongs to an output, so that applications can't set it or ask for its limits. For
/// the output properties that are always there they get the status `Unknown` then, not `NotAllowed`.
bool CodecHandler::IsOutput(uint32_t id) const {
    const auto found = std::ranges::find(interface_.outputs, id, &OutputProperty::id);
    return found != interface_.outputs.end() && !found->isAlwaysThere;
}

/// Reads an output property. Empty if the number isn't one.
std::optional<ClientStatus> CodecHandler::GetOutput(Client& client, uint32_t id, PropertyValue& value) const {
    const auto found = std::ranges::find(interface_.outputs, id, &OutputProperty::id);
    if (found == interface_.outputs.end()) return {};
    const auto& encoder = static_cast<EncodeClient&>(client);
    if (!encoder.hasOutput && !found->isAlwaysThere) return ClientStatus::NothingYet;
    value = {.type = PropertyType::Flag, .value = 0};  // what applications get before the first output
    if (encoder.output) value = {.type = found->type, .value = found->value(*encoder.output)};
    return ClientStatus::Ok;
}

/// Writes a parameter set into the application's buffer, and its size. Without a buffer, only the size.
ClientStatus CodecHandler::WriteSet(EncodeClient& client, HeaderUnit unit, ClientRecord command) const {
    const ClientRecord out = command.Follow(&PropertyHeader::unit),
                       size = command.Follow(&PropertyHeader::size);
    if (!size) return ClientStatus::InvalidArgument;
    const std::optional<NalUnit> set = client.session->ParameterSet(unit);
    if (!set) return ClientStatus::Failed;
    const std::span bytes = set->Bytes();
    if (out && size.Get(0) < bytes.size()) return ClientStatus::Failed;
    size.Put(0, static_cast<uint32_t>(bytes.size()));
    if (out) out.CopyFrom(bytes);
    return ClientStatus::Ok;
}

/// Encodes the next picture, and returns its number.
ClientStatus CodecHandler::Encode(EncodeClient& client, ClientRecord command) const {
    const ClientRecord out = command.Follow(&PropertyEncode::number);
    if (!out) return ClientStatus::InvalidArgument;
    if (client.state != PropertyStateChange::kRunning) return ClientStatus::NotAllowed;
    uint32_t number = 0;
    const Status status = client.session->Encode(number);
    if (number != 0) out.Put(0, number);
    return ClientStatusOf(status);
}

/// Gets the next output, which the application then reads through the output properties.
ClientStatus CodecHandler::PollOutput(EncodeClient& client) const {
    EncodeOutput output;
    switch (client.session->Poll(output)) {
        case TaskProgress::Output:
            client.output = output;
            client.hasOutput = true;
            return ClientStatus::Ok;
        case TaskProgress::Failed: return ClientStatus::Failed;
        default: return ClientStatus::NothingYet;
    }
}

/// Sets a part of the VUI, or removes it from the stream if the application passes no values.
ClientStatus CodecHandler::SetUsability(EncodeClient& client, ClientRecord command) const {
    using enum PropertyUsability::Part;
    uint32_t part = command.Get(&PropertyUsability::part);
    // H.264 has no default display window, so the timing has the number that the window has for HEVC.
    if (!interface_.codesHevc && part >= kH264Timing) part += kTiming - kH264Timing;
    if (part > kTiming) return ClientStatus::InvalidArgument;
    if (client.session->IsRunning()) return ClientStatus::Failed;
    const ClientRecord values = command.Follow(&PropertyUsability::values);
    VideoUsability& usability = client.session->Usability();
    switch (part) {
        case kAspectRatio: return SetUsabilityPart(usability.aspectRatio, values);
        case kOverscan: return SetUsabilityPart(usability.overscan, values);
        case kSignal: return SetUsabilityPart(usability.signal, values);
        case kChromaLocation: return SetUsabilityPart(usability.chromaLocation, values);
        case kWindow: return SetUsabilityPart(usability.displayWindow, values);
        default: {  // `kTiming`, which ends before `ticksMinus1` for H.264
            const size_t bytes =
                interface_.codesHevc ? sizeof(EncodeTiming) : offsetof(EncodeTiming, ticksMinus1);
            return SetUsabilityPart(usability.timing, values, bytes);
        }
    }
}

/// Sets HDR metadata. If the application passes no values, the last ones stay.
ClientStatus CodecHandler::SetDisplayMetadata(EncodeClient& client, ClientRecord command) const {
    const uint32_t kind = command.Get(&PropertyDisplayMetadata::kind);
    const uint32_t onlyAtEntries = command.Get(&PropertyDisplayMetadata::onlyAtEntries);
    if (kind > PropertyDisplayMetadata::kContentLight || onlyAtEntries > 1)
        return ClientStatus::InvalidArgument;
    const ClientRecord values = command.Follow(&PropertyDisplayMetadata::values);
    return values ? client.session->SetDisplayMetadata(kind, values, onlyAtEntries != 0) : ClientStatus::Ok;
}

/// Returns the load and the stream's handle that the kernel-mode driver keeps for the engine.
ClientStatus CodecHandler::QueryEngine(ClientRecord command) const {
    const ClientRecord out = command.Follow(&PropertyQuestion::answer);
    if (!out) return ClientStatus::InvalidArgument;
    const auto& config = device_.Get<EncodeConfig>();
    // Without a newer encode engine, the decode engine encodes HEVC (`EngineOf`), and `FirstEncode` H.264.
    const EngineKind engine =
        config.HasEngine() || interface_.codesHevc ? *config.EngineOf(0) : EngineKind::FirstEncode;
    std::array<uint32_t, 2> words{};
    if (const GpuJobContext* const context = device_.GetContext(engine))
        context->QueryEngineWords(words[0], words[1]);
    out.Put(0, words);
    return ClientStatus::Ok;
}

}  // namespace mmd
