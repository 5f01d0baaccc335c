#pragma once

#include <memory>
#include <vector>

#include "encode/external/external_encode_session.h"
#include "encode/framework/interface_handler.h"
#include "mmd/external_encoder_records.h"

namespace mmd {

/// Lets an application that brings an encoder library of its own drive the encode engines. The library
/// prepares the engine's commands; this passes them on and tells when they are done.
class ExternalHandler final : public InterfaceHandler {
public:
    explicit ExternalHandler(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    static ExternalStatus AnswerOf(Status status);
    ExternalStatus Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    ExternalStatus RunOnSession(ExternalCommand number, ClientRecord command,
                                std::span<VideoSurface* const> surfaces);
    ExternalStatus ReportEngines(ClientRecord report) const;
    ExternalStatus CreateSession(ClientRecord command);
    ExternalStatus LoadLibrary(ClientRecord handle) const;
    ExternalStatus QueryEngine(ClientRecord command) const;

    GpuDevice& device_;
    std::vector<std::unique_ptr<ExternalEncodeSession>> sessions_;  ///< the application's handles name them
};

}  // namespace mmd
