#pragma once

#include <memory>
#include <vector>

#include "encode/external/external_encode_session.h"
#include "encode/framework/interface_handler.h"

namespace mmd {

/// Lets an application that brings an encoder library of its own drive the encode engines. The library
/// prepares the engine's commands; this passes them on and tells when they are done.
class ExternalHandler final : public InterfaceHandler {
public:
    explicit ExternalHandler(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    enum class Answer : uint32_t;

    static Answer AnswerOf(Status status);
    Answer Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    Answer RunOnSession(uint32_t number, ClientRecord command, std::span<VideoSurface* const> surfaces);
    Answer ReportEngines(ClientRecord report) const;
    Answer CreateSession(ClientRecord command);
    Answer LoadLibrary(ClientRecord handle) const;
    Answer QueryEngine(ClientRecord command) const;

    GpuDevice& device_;
    std::vector<std::unique_ptr<ExternalEncodeSession>> sessions_;  ///< the application's handles name them
};

}  // namespace mmd
