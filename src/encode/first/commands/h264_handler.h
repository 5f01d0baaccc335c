#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "encode/first/displays/display_session.h"
#include "encode/first/session.h"
#include "encode/framework/interface_handler.h"
#include "mmd/h264_encoder_records.h"

namespace mmd::first {

/// The interface through which applications encode H.264 on the first encode engine: it executes their
/// commands (`EncodeH264Command`). Each command has an input record `in` and an output record `out`, which
/// can be missing. Which of their fields count depends on the interface version of the application.
class H264Handler final : public InterfaceHandler {
public:
    explicit H264Handler(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    /// A session with what only the interface knows of it. Its address is the application's handle.
    struct Client {
        std::unique_ptr<SessionBase> session;
        // The same session by its class; the other pointer is null.
        Session* stream = nullptr;          ///< of the application's pictures
        DisplaySession* display = nullptr;  ///< of what a display shows
        /// The application hasn't said whether pictures are frames or fields. The first picture tells.
        bool mayTurnToFields = false;
        /// The field that was refused last, until a picture is taken. `Frame`: there is none.
        PlaneRole refusedField = PlaneRole::Frame;
        /// The session has temporal layers, but is described by `EncodeH264Stream`, as before version 4.
        bool hasOldLayers = false;
    };
    using Surfaces = std::span<VideoSurface* const>;

    ClientStatus Run(ClientRecord command, ClientRecord in, ClientRecord out, Surfaces surfaces);
    ClientStatus RunOnSession(EncodeH264Command number, Client& client, ClientRecord in, ClientRecord out,
                              Surfaces surfaces);

    // What the device has.
    ClientStatus ExchangeVersions(bool isDisplay, ClientRecord in, ClientRecord out);
    ClientStatus ListCodecs(bool lists, ClientRecord in, ClientRecord out) const;
    ClientStatus DescribeCodec(ClientRecord in, ClientRecord out) const;
    ClientStatus Query(ClientRecord in, ClientRecord out) const;

    // Sessions and their parameters.
    ClientStatus CreateSession(ClientRecord command, ClientRecord in);
    ClientStatus Begin(ClientRecord command, std::unique_ptr<Client> client);
    ClientStatus ReadFullStream(ClientRecord params, Client& client, StreamRequest& request) const;
    ClientStatus ReadLayerStream(ClientRecord params, StreamRequest& request) const;
    ClientStatus GetParams(uint32_t group, const Client& client, ClientRecord in, ClientRecord out) const;
    ClientStatus SetParams(Client& client, ClientRecord in);
    ClientStatus ReInitialize(Client& client, ClientRecord in);

    // What displays show.
    ClientStatus CreateDisplay(ClientRecord command, ClientRecord in);
    ClientStatus GetDisplayParams(const Client& client, ClientRecord in, ClientRecord out) const;
    ClientStatus SetDisplayParams(Client& client, ClientRecord in) const;
    ClientStatus DescribeDisplays(ClientRecord out) const;
    ClientStatus MergeDisplayFormat(ClientRecord in) const;

    // Pictures.
    ClientStatus Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces);
    ClientStatus ReadItems(ClientRecord in, Surfaces surfaces, PictureToEncode& picture) const;
    ClientStatus ReadPicture(ClientRecord record, PictureToEncode& picture) const;

    // Outputs.
    ClientStatus CountOutputs(SessionBase& session, bool waits, ClientRecord out) const;
    ClientStatus GetOutputs(Client& client, bool describesDisplays, ClientRecord in, ClientRecord out);
    ClientStatus DescribeOutput(const Output& output, const Session* stream, ClientRecord record) const;
    ClientStatus DescribeDisplayOutput(const Output& output, ClientRecord record) const;
    bool WaitsForOutputs(ClientRecord in) const;
    void CopyFeedback(ClientRecord in);

    GpuDevice& device_;
    uint32_t version_ = 0;  ///< interface version that the application speaks; 0: it hasn't said
    /// Key for the next value of a report that tools read (`CopyFeedback`). They know how it changes.
    uint32_t outputKey_ = 0x3C6EF372;
    std::vector<std::unique_ptr<Client>> clients_;
    std::vector<Output> outputs_;  ///< of the present command; kept to save allocations
};

}  // namespace mmd::first
