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
#include "services/status.h"

namespace mmd {

enum class JobResult : uint32_t {
    Done = 0,
    Failed = 0x80000001,
    Refused = 0x80000003,
    Busy = 0x80000005,
    OutOfMemory = 0x80000009,
    OtherVersion = 0x8000000A,
};
constexpr JobResult JobResultOf(Status status) {
    switch (status) {
        case Status::Ok:
            return JobResult::Done;
        case Status::Busy:
            return JobResult::Busy;
        case Status::NotSupported:
            return JobResult::Refused;
        default:
            return JobResult::Failed;
    }
}

/// An interface through which applications open jobs of an engine and run them, one command after the other.
/// All of them begin with the same commands.
template <typename Job>
class JobHandler : public InterfaceHandler {
public:
    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) final {
        const uint32_t number = command.Get(0);
        const bool isKnown = number >= kExchangeVersions && number <= lastCommand_;
        JobResult result = JobResult::Refused;
        try {
            if (isKnown) result = Answer(number, command, surfaces);
        } catch (const std::bad_alloc&) {
            result = number == work_ ? JobResult::OutOfMemory : JobResult::Failed;
        }
        command.Put(kResult, result);
        return isKnown;
    }

protected:
    enum Command : uint32_t { kExchangeVersions = 100, kOpen, kClose, kGetLimits, kFirstOwn };
    /// Places in the commands.
    static constexpr size_t kJob = 8, kResult = 16, kData = 24;

    /// `work` is the command that tells when memory runs out.
    JobHandler(uint32_t work, uint32_t lastCommand) : work_(work), lastCommand_(lastCommand) {}

    virtual JobResult Open(ClientRecord command, std::unique_ptr<Job>& job) = 0;
    /// One of the interface's own commands.
    virtual JobResult Run(uint32_t number, Job& job, ClientRecord command,
                          std::span<VideoSurface* const> surfaces) = 0;

private:
    JobResult Answer(uint32_t number, ClientRecord command, std::span<VideoSurface* const> surfaces) {
        if (number == kExchangeVersions)
            return command.Get<uint16_t>(kData) == 0 ? JobResult::Done : JobResult::OtherVersion;
        if (number == kOpen) {
            std::unique_ptr<Job> job;
            const JobResult result = Open(command, job);
            if (result != JobResult::Done) return result;
            jobs_.push_back(std::move(job));
            command.Put(kData, HandleOf(jobs_.back()));
            return result;
        }
        const auto found =
            std::ranges::find(jobs_, command.Get<uint64_t>(number == kClose ? kData : kJob), HandleOf);
        if (found == jobs_.end()) return JobResult::Refused;
        if (number == kClose) {
            jobs_.erase(found);
            return JobResult::Done;
        }
        return number == kGetLimits ? GetLimits(command) : Run(number, **found, command, surfaces);
    }

    static JobResult GetLimits(ClientRecord command) {
        constexpr std::array<uint32_t, 4> kLimits{0, 1920, 1080, 30};
        const ClientRecord out = command.Follow(kData);
        if (!out) return JobResult::Refused;
        out.Put(0, kLimits);
        return JobResult::Done;
    }

    static uint64_t HandleOf(const std::unique_ptr<Job>& job) {
        return reinterpret_cast<uint64_t>(job.get());
    }

    const uint32_t work_, lastCommand_;
    std::vector<std::unique_ptr<Job>> jobs_;
};

}  // namespace mmd
