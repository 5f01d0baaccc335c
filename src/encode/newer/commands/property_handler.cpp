#include "encode/newer/commands/property_handler.h"

#include <algorithm>
#include <array>
#include <new>

namespace mmd {
namespace {

/// Places in every command.
constexpr size_t kHandle = 8, kCommandStatus = 16;

}  // namespace

bool PropertyHandler::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const uint32_t number = command.Get(0);
    const bool isKnown = number >= 1 && number <= commands_.size();
    ClientStatus status = ClientStatus::Unknown;
    try {
        if (isKnown) status = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        status = ClientStatus::OutOfMemory;
    }
    command.Put(kCommandStatus, status);
    return isKnown;
}

ClientStatus PropertyHandler::Run(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const PropertyCommand number = commands_[command.Get(0) - 1];
    switch (number) {
        case PropertyCommand::GetVersion: {
            const ClientRecord out = command.Follow(kArguments);
            if (!out) return ClientStatus::InvalidArgument;
            out.Put(0, version_);
            return ClientStatus::Ok;
        }
        case PropertyCommand::Create:
        case PropertyCommand::CreateWithCallback:
            return CreateClient(command, number == PropertyCommand::CreateWithCallback);
        case PropertyCommand::QueryEngine:
            return QueryEngine(command);
        default:
            break;
    }
    const auto handle = command.Get<uint64_t>(kHandle);
    const auto found = std::ranges::find(
        clients_, handle, [](const auto& client) { return reinterpret_cast<uint64_t>(client.get()); });
    if (handle == 0 || found == clients_.end()) return ClientStatus::InvalidArgument;
    Client& client = **found;
    switch (number) {
        case PropertyCommand::Destroy:
            clients_.erase(found);
            return ClientStatus::Ok;
        case PropertyCommand::SetState:
            return SetState(client, command.Get(kArguments));
        case PropertyCommand::GetProperty:
        case PropertyCommand::SetProperty:
        case PropertyCommand::GetRange:
        case PropertyCommand::GetChoices:
        case PropertyCommand::HasProperty:
            return RunOnProperty(number, client, command, surfaces);
        case PropertyCommand::Unsupported:
            return ClientStatus::Failed;
        default:
            return Run(number, client, command);
    }
}

ClientStatus PropertyHandler::CreateClient(ClientRecord command, bool hasCallback) {
    const ClientRecord handle = command.Follow(hasCallback ? kThirdArgument : kSecondArgument);
    if (!handle) return ClientStatus::InvalidArgument;
    handle.Put(0, uint64_t{0});
    Request request{.minor = command.Get<uint16_t>(kArguments),
                    .major = command.Get<uint16_t>(kArguments + 2),
                    .mode = command.Get<int32_t>(kArguments + 4)};
    if (!AcceptsVersion(request.major, request.minor)) return ClientStatus::WrongVersion;
    if (const ClientRecord callback = hasCallback ? command.Follow(kSecondArgument) : ClientRecord()) {
        const auto function = callback.Get<void (*)(void*)>(8);
        if (function) request.onPicture = [function, context = callback.Get<void*>(0)] { function(context); };
    }
    std::unique_ptr<Client> client = Create(std::move(request));
    if (!client) return ClientStatus::Failed;
    clients_.push_back(std::move(client));
    handle.Put(0, reinterpret_cast<uint64_t>(clients_.back().get()));
    return ClientStatus::Ok;
}

ClientStatus PropertyHandler::SetState(Client& client, uint32_t state) {
    if (state == client.state) return ClientStatus::Ok;
    PropertySession& session = client.Session();
    if (state == Client::kIdle) {
        session.Stop();
        client.ForgetOutput();
    }
    if (state == Client::kHeld && client.state == Client::kIdle) return ClientStatus::NotAllowed;
    if (state == Client::kRunning && !session.IsRunning() && session.Start() != Status::Ok) {
        return ClientStatus::Failed;
    }
    client.state = state;
    return ClientStatus::Ok;
}

ClientStatus PropertyHandler::RunOnProperty(PropertyCommand number, Client& client, ClientRecord command,
                                            std::span<VideoSurface* const> surfaces) {
    SessionProperties& properties = client.Session().Properties();
    const uint32_t id = command.Get(kArguments);
    if (number == PropertyCommand::SetProperty) return SetProperty(client, id, command, surfaces);
    const ClientRecord first = command.Follow(kSecondArgument);
    if (!first) return ClientStatus::InvalidArgument;
    if (number == PropertyCommand::HasProperty) {
        first.Put(0, uint32_t{id < propertyCount_ && properties.Has(id)});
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
    const ClientRecord second = command.Follow(kThirdArgument);  // the records above end before
    if (!second) return ClientStatus::InvalidArgument;
    if (IsOutput(id)) return ClientStatus::NotAllowed;
    const bool fixed = command.Get(kArguments + 4) == 1;
    if (number == PropertyCommand::GetRange) {
        PropertyValue minimum, maximum;
        const ClientStatus status = properties.GetRange(id, fixed, minimum, maximum);
        if (status != ClientStatus::Ok) return status;
        first.Put(0, TellsMinimumFirst() ? minimum : maximum);
        second.Put(0, TellsMinimumFirst() ? maximum : minimum);
        return status;
    }
    std::array<PropertyValue, 16> choices;
    const auto room = std::min<uint32_t>(first.Get(0), choices.size());
    uint32_t count = 0;
    const ClientStatus status = properties.GetChoices(id, fixed, count, std::span(choices).first(room));
    if (status != ClientStatus::Ok) return status;
    count = std::min(count, room);
    for (uint32_t i = 0; i < count; ++i) second.Put(i * sizeof(PropertyValue), choices[i]);
    first.Put(0, count);
    return status;
}

ClientStatus PropertyHandler::SetProperty(Client& client, uint32_t id, ClientRecord command,
                                          std::span<VideoSurface* const> surfaces) {
    if (id >= propertyCount_) return ClientStatus::InvalidArgument;
    if (IsOutput(id)) return ClientStatus::NotAllowed;
    const auto value = command.Get<PropertyValue>(kSecondArgument);
    if (value.type != PropertyType::Handle) return client.Session().Properties().Set(id, value);
    // Without a surface the value is only a number of the application's.
    if (surfaces.empty() && value.value != 0) return ClientStatus::InvalidArgument;
    return client.Session().SetSurface(id, surfaces.empty() ? nullptr : surfaces.front());
}

}  // namespace mmd
