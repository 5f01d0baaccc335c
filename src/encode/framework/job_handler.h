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
#include "services/traced.h"

namespace mmd {

/// The status that the application gets for a result of the library.
constexpr JobStatus JobStatusOf(Status status) {
    switch (status) {
        case Status::Ok: return JobStatus::Ok;
        case Status::Busy: return JobStatus::Busy;
        case Status::NotSupported: return JobStatus::InvalidArgument;
        default: return JobStatus::Failed;
    }
}

/// A handler for interfaces through which applications open jobs on an engine and run them, one command after
/// another. It executes the first commands, which these interfaces share (`ExchangeVersions` to `GetLimits`),
/// and passes the others to the derived class. An application gets a `Job`'s address as its handle.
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
    /// Offset of the field that holds a command's argument: a version, a job, a picture or an address.
    static constexpr size_t kData = offsetof(JobCommandRecord, data);

    /// `work`: the command that has the engine work. Only that one reports `OutOfMemory`; the others report
    /// `Failed` then. `lastCommand`: the highest number that the interface knows.
    JobHandler(JobCommand work, JobCommand lastCommand) : work_(work), lastCommand_(lastCommand) {}

    /// Creates the job that the application's `command` asks for.
    virtual JobStatus Open(ClientRecord command, std::unique_ptr<Job>& job) = 0;
    /// Executes one of the interface's own commands.
    virtual JobStatus Run(JobCommand number, Job& job, ClientRecord command,
                          std::span<VideoSurface* const> surfaces) = 0;

private:
    /// Executes a known command and returns its status.
    JobStatus Answer(JobCommand number, ClientRecord command, std::span<VideoSurface* const> surfaces) {
        if (number == JobCommand::ExchangeVersions)
            // The low half of the version is the minor one, which has to be 0.
            return command.Get<uint16_t>(kData) == 0 ? JobStatus::Ok : JobStatus::WrongVersion;
        if (number == JobCommand::Open) {
            std::unique_ptr<Job> job;
            const JobStatus result = Open(command, job);
            if (result != JobStatus::Ok) return TraceRefusal(TraceCategory::Encoders, result);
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

    /// Writes a `JobLimits` with the largest picture and highest frame rate to the command's address.
    static JobStatus GetLimits(ClientRecord command) {
        constexpr std::array<uint32_t, 4> kLimits{0, 1920, 1080, 30};  // reserved, width, height, pictures/s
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
