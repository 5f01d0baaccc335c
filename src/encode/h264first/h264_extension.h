#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "encode/framework/encode_extension.h"
#include "encode/h264first/qor_session.h"

namespace mmd {

/// The interface through which applications encode H.264 on the first encode engine. Each command has an
/// input and an output record; which of their fields count depends on the version that the application
/// speaks.
class QorH264Extension final : public EncodeExtension {
public:
    explicit QorH264Extension(MmdDeviceBase& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    /// A session, which its application calls by its address.
    struct Client {
        std::unique_ptr<QorSession> session;
        /// The application hasn't said whether it will send fields: its first picture tells.
        bool mayTurnToFields = false;
    };
    using Surfaces = std::span<VideoSurface* const>;

    ClientStatus Run(ClientRecord command, ClientRecord in, ClientRecord out, Surfaces surfaces);
    ClientStatus RunOnSession(uint32_t number, Client& client, ClientRecord in, ClientRecord out,
                              Surfaces surfaces);

    ClientStatus ExchangeVersions(ClientRecord in, ClientRecord out);
    ClientStatus ListCodecs(uint32_t number, ClientRecord in, ClientRecord out);
    ClientStatus DescribeCodec(ClientRecord in, ClientRecord out);
    ClientStatus CreateSession(ClientRecord command, ClientRecord in);
    ClientStatus GetParams(uint32_t group, const Client& client, ClientRecord out);
    ClientStatus SetParams(Client& client, ClientRecord in);
    ClientStatus ReInitialize(Client& client, ClientRecord in);
    ClientStatus Encode(Client& client, ClientRecord in, ClientRecord out, Surfaces surfaces);
    ClientStatus ReadPicture(ClientRecord record, QorSession::Picture& picture) const;
    ClientStatus TurnToFields(Client& client);
    ClientStatus GetOutputs(Client& client, ClientRecord in, ClientRecord out);
    ClientStatus DescribeOutput(const QorOutput& output, bool keepsLongTerm, ClientRecord record) const;
    void CopyFeedback(ClientRecord in, std::span<const QorOutput> outputs);

    MmdDeviceBase& device_;
    uint32_t version_ = 0;
    uint32_t outputKey_ = 0x3C6EF372;  ///< of copies for applications, which know how it goes on
    std::vector<std::unique_ptr<Client>> clients_;
};

}  // namespace mmd
