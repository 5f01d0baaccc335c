#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/interface_handler.h"
#include "encode/newer/property_session.h"

namespace mmd {

/// What applications can ask of an interface whose sessions have properties. The interfaces number that
/// differently.
enum class PropertyCommand : uint8_t {
    GetVersion,
    Create,
    CreateWithCallback,
    SetState,
    GetProperty,
    SetProperty,
    GetRange,
    GetChoices,
    HasProperty,
    Destroy,
    Unsupported,
    // Of single interfaces.
    SetPreset,
    WriteVideoSet,
    WriteSequenceSet,
    WritePictureSet,
    Encode,
    PollOutput,
    SetUsability,
    SetDisplayMetadata,
    QueryEngine,
    DescribeOutput,
    Run,
};

/// An interface whose sessions have properties: what all of them have in common.
class PropertyHandler : public InterfaceHandler {
public:
    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) final;

protected:
    /// A session as its application sees it.
    struct Client {
        virtual ~Client() = default;
        virtual PropertySession& Session() = 0;
        /// The session has stopped.
        virtual void ForgetOutput() {}

        /// As the application has set it, also to other values.
        uint32_t state = PropertyStateChange::kIdle;
    };
    /// What comes with the wish for a session.
    struct Request {
        uint16_t minor = 0, major = 0;
        int32_t instance = 0;
        std::function<void()> onPicture{};
    };

    PropertyHandler(std::span<const PropertyCommand> commands, uint32_t version, uint64_t propertyCount)
        : commands_(commands), version_(version), propertyCount_(propertyCount) {}

    virtual bool AcceptsVersion(uint16_t major, uint16_t minor) const = 0;
    /// Null when the GPU can't do it.
    virtual std::unique_ptr<Client> Create(Request request) = 0;
    /// Commands of the single interface.
    virtual ClientStatus Run(PropertyCommand number, Client& client, ClientRecord command) = 0;

    /// Two words about the engine, for which no session is needed.
    virtual ClientStatus QueryEngine(ClientRecord /*command*/) const { return ClientStatus::Failed; }

    /// Properties that tell about the last output; empty for others.
    virtual std::optional<ClientStatus> GetOutput(Client&, uint32_t /*id*/, PropertyValue&) const {
        return {};
    }
    virtual bool IsOutput(uint32_t /*id*/) const { return false; }
    /// The order in which the ends of a range are told.
    virtual bool TellsMinimumFirst() const { return false; }

private:
    ClientStatus Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    ClientStatus CreateClient(ClientRecord command, bool hasNotice);
    ClientStatus SetState(Client& client, uint32_t state);
    ClientStatus RunOnProperty(PropertyCommand number, Client& client, ClientRecord command,
                               std::span<VideoSurface* const> surfaces);
    ClientStatus SetProperty(Client& client, uint32_t id, ClientRecord command,
                             std::span<VideoSurface* const> surfaces);

    const std::span<const PropertyCommand> commands_;  ///< from number 1 on
    const uint32_t version_;
    const uint64_t propertyCount_;
    std::vector<std::unique_ptr<Client>> clients_;
};

}  // namespace mmd
