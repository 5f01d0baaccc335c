#pragma once

#include <initializer_list>
#include <span>
#include <vector>

#include "videoproc/jobs/job_executor.h"

namespace mmd {

/// Submits jobs to the library, as tools do.
template <typename Bed>
struct JobBed : Bed {
    using Bed::Bed;

    Status Run(uint32_t job, std::initializer_list<VideoSurface*> surfaces,
               std::vector<uint32_t> words = {}) {
        return ExecuteJob({this->device, job, std::span(surfaces.begin(), surfaces.size()), words});
    }
};

}  // namespace mmd
