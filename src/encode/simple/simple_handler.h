/*
 * Connects client commands to encoder objects: `Open` makes an encoder, and `Run` passes it the
 * commands that follow.
 */
#pragma once

#include "encode/framework/job_handler.h"
#include "encode/simple/simple_encoder.h"

namespace mmd {

/// Executes the commands of `EncoderInterface::Simple`, whose jobs are `SimpleEncoder`s.
class SimpleHandler final : public JobHandler<SimpleEncoder> {
public:
    explicit SimpleHandler(GpuDevice& device);

private:
    JobStatus Open(ClientRecord command, std::unique_ptr<SimpleEncoder>& encoder) override;
    JobStatus Run(JobCommand number, SimpleEncoder& encoder, ClientRecord command,
                  std::span<VideoSurface* const> surfaces) override;

    // Handed to each new encoder, so it must outlive this handler.
    GpuDevice& device_;
};

}  // namespace mmd
