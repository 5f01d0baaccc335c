#pragma once

#include <memory>
#include <vector>

#include "encode/external/external_encode_session.h"
#include "encode/framework/interface_handler.h"
#include "mmd/external_encoder_records.h"

namespace mmd {

/// Executes the commands of `EncoderInterface::External`: applications drive the engines by their own encoder
/// library, which prepares the engine's commands. The handler submits them and calls back when they are done.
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
    /// Their addresses are the application's handles.
    std::vector<std::unique_ptr<ExternalEncodeSession>> sessions_;
};

}  // namespace mmd
