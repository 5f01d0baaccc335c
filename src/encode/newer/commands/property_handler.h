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

/// The commands of interfaces whose sessions have properties. Each interface has numbers of its own for them.
enum class PropertyCommand : uint8_t {
    GetVersion,
    Create,
    CreateWithCallback,
    SetState,
    GetProperty,
    SetProperty,
    GetRange,
    GetChoices,  ///< the values that a property can have
    HasProperty,
    Destroy,
    Unsupported,  ///< a number whose command always fails
    // Derived classes execute the following ones, which only some interfaces have.
    SetPreset,
    WriteVideoSet,
    WriteSequenceSet,
    WritePictureSet,
    Encode,
    PollOutput,
    SetUsability,  ///< the VUI
    SetDisplayMetadata,
    QueryEngine,
    DescribeOutput,
    Run,  ///< analyses a picture
};

/// A handler for encoder interfaces whose sessions have properties. It creates and destroys sessions, starts
/// and stops them, and reads and sets properties; derived classes execute the other commands.
class PropertyHandler : public InterfaceHandler {
public:
    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) final;

protected:
    /// A session, and what its handler keeps for it. The address of this object is the application's handle.
    struct Client {
        virtual ~Client() = default;
        virtual PropertySession& Session() = 0;
        /// Called when the session has stopped: the last output can't be read any more.
        virtual void ForgetOutput() {}

        /// The `PropertyStateChange::State` that the application has set, or an undefined value.
        uint32_t state = PropertyStateChange::kIdle;
    };
    /// What an application asks for when it creates a session.
    struct Request {
        uint16_t minor = 0, major = 0;      ///< version of the interface that the application expects
        int32_t instance = 0;               ///< which engine: `PropertySessionRequest::instance`
        std::function<void()> onPicture{};  ///< called whenever a picture is encoded; may be empty
    };

    /// `commands`: those with the numbers 1, 2 and so on. Property numbers from `propertyCount` on are
    /// refused.
    PropertyHandler(std::span<const PropertyCommand> commands, uint32_t version, uint64_t propertyCount)
        : commands_(commands), version_(version), propertyCount_(propertyCount) {}

    virtual bool AcceptsVersion(uint16_t major, uint16_t minor) const = 0;
    /// Creates a session. Null if the GPU doesn't have such an encoder.
    virtual std::unique_ptr<Client> Create(Request request) = 0;
    /// Executes a command that only some interfaces have.
    virtual ClientStatus Run(PropertyCommand number, Client& client, ClientRecord command) = 0;

    /// Returns the engine's load and its stream's handle. No session is needed for that.
    virtual ClientStatus QueryEngine(ClientRecord /*command*/) const { return ClientStatus::Failed; }

    /// Reads a property of the output that was polled last. Empty if the property isn't one of these.
    virtual std::optional<ClientStatus> GetOutput(Client&, uint32_t /*id*/, PropertyValue&) const {
        return {};
    }
    /// Whether a property belongs to an output, so that it can't be set.
    virtual bool IsOutput(uint32_t /*id*/) const { return false; }
    /// Whether `GetRange` writes the minimum to the application's first address. Most interfaces have the
    /// maximum there.
    virtual bool TellsMinimumFirst() const { return false; }

private:
    ClientStatus Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    ClientStatus CreateClient(ClientRecord command, bool hasNotice);
    ClientStatus SetState(Client& client, uint32_t state);
    ClientStatus RunOnProperty(PropertyCommand number, Client& client, ClientRecord command,
                               std::span<VideoSurface* const> surfaces);
    ClientStatus GetLimits(PropertyCommand number, const SessionProperties& properties, uint32_t id,
                           ClientRecord first, ClientRecord command) const;
    ClientStatus SetProperty(Client& client, uint32_t id, ClientRecord command,
                             std::span<VideoSurface* const> surfaces);

    const std::span<const PropertyCommand> commands_;
    const uint32_t version_;
    const uint64_t propertyCount_;
    std::vector<std::unique_ptr<Client>> clients_;
};

}  // namespace mmd
