#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "encode/framework/interface_handler.h"
#include "mmd/engine_job_records.h"
#include "services/status.h"

namespace mmd {

constexpr JobStatus JobStatusOf(Status status) {
    switch (status) {
        case Status::Ok:
            return JobStatus::Ok;
        case Status::Busy:
            return JobStatus::Busy;
        case Status::NotSupported:
            return JobStatus::InvalidArgument;
        default:
            return JobStatus::Failed;
    }
}

/// An interface through which applications open jobs of an engine and run them, one command after the other.
/// All of them begin with the same commands.
template <typename Job>
class JobHandler : public InterfaceHandler {
public:
    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) final {
        const auto number = command.Get<JobCommand>(0);
        const bool isKnown = number >= JobCommand::ExchangeVersions && number <= lastCommand_;
        JobStatus result = JobStatus::InvalidArgument;
        try {
            if (isKnown) result = Answer(number, command, surfaces);
        } catch (const std::bad_alloc&) {
            result = number == work_ ? JobStatus::OutOfMemory : JobStatus::Failed;
        }
        command.Put(&JobCommandRecord::status, result);
        return isKnown;
    }

protected:
    /// What most commands are about: a version, a job, a picture or an address.
    static constexpr size_t kData = offsetof(JobCommandRecord, data);

    /// `work` is the command that tells when memory runs out.
    JobHandler(JobCommand work, JobCommand lastCommand) : work_(work), lastCommand_(lastCommand) {}

    virtual JobStatus Open(ClientRecord command, std::unique_ptr<Job>& job) = 0;
    /// One of the interface's own commands.
    virtual JobStatus Run(JobCommand number, Job& job, ClientRecord command,
                          std::span<VideoSurface* const> surfaces) = 0;

private:
    JobStatus Answer(JobCommand number, ClientRecord command, std::span<VideoSurface* const> surfaces) {
        if (number == JobCommand::ExchangeVersions)
            return command.Get<uint16_t>(kData) == 0 ? JobStatus::Ok : JobStatus::WrongVersion;
        if (number == JobCommand::Open) {
            std::unique_ptr<Job> job;
            const JobStatus result = Open(command, job);
            if (result != JobStatus::Ok) return result;
            jobs_.push_back(std::move(job));
            command.Put(kData, HandleOf(jobs_.back()));
            return result;
        }
        const auto found = std::ranges::find(
            jobs_,
            command.Get(number == JobCommand::Close ? &JobCommandRecord::data : &JobCommandRecord::job),
            HandleOf);
        if (found == jobs_.end()) return JobStatus::InvalidArgument;
        if (number == JobCommand::Close) {
            jobs_.erase(found);
            return JobStatus::Ok;
        }
        return number == JobCommand::GetLimits ? GetLimits(command) : Run(number, **found, command, surfaces);
    }

    static JobStatus GetLimits(ClientRecord command) {
        constexpr std::array<uint32_t, 4> kLimits{0, 1920, 1080, 30};
        const ClientRecord out = command.Follow(kData);
        if (!out) return JobStatus::InvalidArgument;
        out.Put(0, kLimits);
        return JobStatus::Ok;
    }

    static uint64_t HandleOf(const std::unique_ptr<Job>& job) {
        return reinterpret_cast<uint64_t>(job.get());
    }

    const JobCommand work_, lastCommand_;
    std::vector<std::unique_ptr<Job>> jobs_;
};

}  // namespace mmd
