#pragma once

#include <memory>
#include <vector>

#include "encode/framework/interface_handler.h"

namespace mmd {

class DxxDevice;

/// `EncoderInterface::Messages`: jobs of an engine that takes messages (mmd/engine_job_records.h).
/// Applications open jobs, run each repeatedly with three numbers and three surfaces, and close them. What
/// the engine does with these is between it and the application.
class MessageJobHandler final : public InterfaceHandler {
public:
    explicit MessageJobHandler(DxxDevice& device);
    ~MessageJobHandler() override;

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    class Job;
    using Jobs = std::vector<std::unique_ptr<Job>>;

    ClientStatus Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    ClientStatus SendValues(ClientRecord command);   // to the kernel-mode driver
    ClientStatus AskForValue(ClientRecord command);  // asks the kernel-mode driver
    ClientStatus OpenJob(ClientRecord command);
    ClientStatus CloseJob(ClientRecord command);
    ClientStatus RunJob(ClientRecord command, std::span<VideoSurface* const> surfaces);
    /// The job with that handle, which is its address.
    Jobs::iterator Find(uint64_t handle);

    DxxDevice& device_;
    Jobs jobs_;
};

}  // namespace mmd
