#pragma once

#include "encode/framework/encode_stream.h"
#include "encode/framework/job_handler.h"

namespace mmd {

class DxxDevice;

/// `EncoderInterface::Registers`: jobs of an engine that is programmed register by register
/// (mmd/engine_job_records.h). Applications reach it like an encoder, and pass 18 numbers for registers and
/// 11 surfaces. Each job is done when its command returns. Only applications know what it computes.
class RegisterJobHandler final : public JobHandler<EncodeStream> {
public:
    explicit RegisterJobHandler(DxxDevice& device);

private:
    JobStatus Open(ClientRecord command, std::unique_ptr<EncodeStream>& stream) override;
    JobStatus Run(JobCommand number, EncodeStream& stream, ClientRecord command,
                  std::span<VideoSurface* const> surfaces) override;

    DxxDevice& device_;
};

}  // namespace mmd
