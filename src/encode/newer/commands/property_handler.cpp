#include "encode/newer/commands/property_handler.h"

#include <algorithm>
#include <array>
#include <new>

#include "services/traced.h"

namespace mmd {

/// Executes the command in the application's record. False if the interface has no command of that number.
bool PropertyHandler::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const uint32_t number = command.Get(&EncodeCommand::number);
    const bool isKnown = number >= 1 && number <= commands_.size();
    ClientStatus status = ClientStatus::Unknown;
    try {
        if (isKnown) status = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        status = ClientStatus::OutOfMemory;
    }
    command.Put(&EncodeCommand::status, status);
    return isKnown;
}

/// Executes a known command. The first ones don't need a session, the others find theirs by its handle.
ClientStatus PropertyHandler::Run(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const PropertyCommand number = commands_[command.Get(&EncodeCommand::number) - 1];
    switch (number) {
        case PropertyCommand::GetVersion: {
            const ClientRecord out = command.Follow(&PropertyQuestion::answer);
            if (!out) return ClientStatus::InvalidArgument;
            out.Put(0, version_);
            return ClientStatus::Ok;
        }
        case PropertyCommand::Create:
        case PropertyCommand::CreateWithCallback:
            return CreateClient(command, number == PropertyCommand::CreateWithCallback);
        case PropertyCommand::QueryEngine: return QueryEngine(command);
        default: break;
    }
    const auto handle = command.Get(&EncodeCommand::session);
    const auto found = std::ranges::find(
        clients_, handle, [](const auto& client) { return reinterpret_cast<uint64_t>(client.get()); });
    if (handle == 0 || found == clients_.end()) return ClientStatus::InvalidArgument;
    Client& client = **found;
    switch (number) {
        case PropertyCommand::Destroy: clients_.erase(found); return ClientStatus::Ok;
        case PropertyCommand::SetState: return SetState(client, command.Get(&PropertyStateChange::state));
        case PropertyCommand::GetProperty:
        case PropertyCommand::SetProperty:
        case PropertyCommand::GetRange:
        case PropertyCommand::GetChoices:
        case PropertyCommand::HasProperty: return RunOnProperty(number, client, command, surfaces);
        case PropertyCommand::Unsupported: return ClientStatus::Failed;
        default: return Run(number, client, command);
    }
}

/// Creates a session and writes its handle to the application's address. `hasNotice`: the record is a
/// `PropertyNoticedRequest`, with a callback for encoded pictures, not a `PropertySessionRequest`.
ClientStatus PropertyHandler::CreateClient(ClientRecord command, bool hasNotice) {
    const ClientRecord handle = hasNotice ? command.Follow(&PropertyNoticedRequest::session)
                                          : command.Follow(&PropertySessionRequest::session);
    if (!handle) return ClientStatus::InvalidArgument;
    handle.Put(0, uint64_t{0});  // stays if this fails: there is no session
    // Both records have these two fields at the same offsets.
    const uint32_t version = command.Get(&PropertySessionRequest::version);
    Request request{.minor = static_cast<uint16_t>(version),
                    .major = static_cast<uint16_t>(version >> 16),
                    .instance = command.Get(&PropertySessionRequest::instance)};
    if (!AcceptsVersion(request.major, request.minor))
        return TraceRefusal(TraceCategory::Encoders, ClientStatus::WrongVersion);
    if (const ClientRecord notice =
            hasNotice ? command.Follow(&PropertyNoticedRequest::notice) : ClientRecord()) {
        const auto [context, function] = notice.Get<PropertyNotice>(0);
        if (function) request.onPicture = [function, context] { function(context); };
    }
    std::unique_ptr<Client> client = Create(std::move(request));
    if (!client) return ClientStatus::Failed;
    clients_.push_back(std::move(client));
    handle.Put(0, reinterpret_cast<uint64_t>(clients_.back().get()));
    return ClientStatus::Ok;
}

/// Starts, pauses or stops the session. A paused one (`kHeld`) accepts no pictures, but keeps the engine.
ClientStatus PropertyHandler::SetState(Client& client, uint32_t state) {
    if (state == client.state) return ClientStatus::Ok;
    PropertySession& session = client.Session();
    if (state == PropertyStateChange::kIdle) {
        session.Stop();
        client.ForgetOutput();
    }
    if (state == PropertyStateChange::kHeld && client.state == PropertyStateChange::kIdle)
        return ClientStatus::NotAllowed;
    if (state == PropertyStateChange::kRunning && !session.IsRunning() && session.Start() != Status::Ok) {
        return TraceRefusal(TraceCategory::Encoders, ClientStatus::Failed);
    }
    client.state = state;
    return ClientStatus::Ok;
}

/// Executes a command about a single property: sets or reads it, or returns its limits or whether it exists.
ClientStatus PropertyHandler::RunOnProperty(PropertyCommand number, Client& client, ClientRecord command,
                                            std::span<VideoSurface* const> surfaces) {
    SessionProperties& properties = client.Session().Properties();
    const uint32_t id = command.Get(&PropertyRead::property);  // at the same offset in all these commands
    if (number == PropertyCommand::SetProperty) return SetProperty(client, id, command, surfaces);
    const ClientRecord first = command.Follow(&PropertyRead::value);
    if (!first) return ClientStatus::InvalidArgument;
    if (number == PropertyCommand::HasProperty) {
        first.Put(0, uint32_t{id < propertyCount_ && properties.Has(id)});  // 1 or 0
        return ClientStatus::Ok;
    }
    if (id >= propertyCount_) return ClientStatus::InvalidArgument;
    if (number == PropertyCommand::GetProperty) {
        PropertyValue value;
        const std::optional<ClientStatus> output = GetOutput(client, id, value);
        const ClientStatus status = output ? *output : properties.Get(id, value);
        if (status == ClientStatus::Ok) first.Put(0, value);
        return status;
    }
    return GetLimits(number, properties, id, first, command);
}

/// Writes the range or the choices of a property to `first` and to the second address of such commands.
ClientStatus PropertyHandler::GetLimits(PropertyCommand number, const SessionProperties& properties,
                                        uint32_t id, ClientRecord first, ClientRecord command) const {
    const ClientRecord second = command.Follow(&PropertyLimits::second);
    if (!second) return ClientStatus::InvalidArgument;
    if (IsOutput(id)) return ClientStatus::NotAllowed;
    const bool ignoresOthers = command.Get(&PropertyLimits::isAlone) == 1;
    if (number == PropertyCommand::GetRange) {
        PropertyValue minimum, maximum;
        const ClientStatus status = properties.GetRange(id, ignoresOthers, minimum, maximum);
        if (status != ClientStatus::Ok) return status;
        first.Put(0, TellsMinimumFirst() ? minimum : maximum);
        second.Put(0, TellsMinimumFirst() ? maximum : minimum);
        return status;
    }
    // `GetChoices`: the first address has the space in the application's array, and receives the count.
    std::array<PropertyValue, 16> choices;
    const auto space = std::min<uint32_t>(first.Get(0), choices.size());
    uint32_t count = 0;
    const ClientStatus status =
        properties.GetChoices(id, ignoresOthers, count, std::span(choices).first(space));
    if (status != ClientStatus::Ok) return status;
    count = std::min(count, space);
    for (uint32_t i = 0; i < count; ++i) second.Put(i * sizeof(PropertyValue), choices[i]);
    first.Put(0, count);
    return status;
}

/// Sets a property. If it is for a surface, that comes with the command (`surfaces`), not in the value.
ClientStatus PropertyHandler::SetProperty(Client& client, uint32_t id, ClientRecord command,
                                          std::span<VideoSurface* const> surfaces) {
    if (id >= propertyCount_) return ClientStatus::InvalidArgument;
    if (IsOutput(id)) return ClientStatus::NotAllowed;
    const auto value = command.Get(&PropertyWrite::value);
    if (value.type != PropertyType::Handle) return client.Session().Properties().Set(id, value);
    // Without a surface, the value has to be 0, which clears the property.
    if (surfaces.empty() && value.value != 0) return ClientStatus::InvalidArgument;
    return client.Session().SetSurface(id, surfaces.empty() ? nullptr : surfaces.front());
}

}  // namespace mmd
