#pragma once

#include <span>

#include "videoproc/jobs/job_executor.h"

namespace mmd {

// Jobs are single steps of video processing for developers' tools. Each `..._jobs.cpp` has a table of them.
extern const std::span<const JobRow> kBlitJobs;
extern const std::span<const JobRow> kColorJobs;
extern const std::span<const JobRow> kHdrJobs;
extern const std::span<const JobRow> kDeinterlacingJobs;
extern const std::span<const JobRow> kContrastJobs;
extern const std::span<const JobRow> kRestorationJobs;
extern const std::span<const JobRow> kMotionJobs;
extern const std::span<const JobRow> kColorEnhancementJobs;
extern const std::span<const JobRow> kAdaptationJobs;
extern const std::span<const JobRow> kFrameRateJobs;

inline constexpr const std::span<const JobRow>* kJobLists[] = {
    &kAdaptationJobs,    &kColorEnhancementJobs, &kBlitJobs,        &kColorJobs,  &kHdrJobs,
    &kDeinterlacingJobs, &kContrastJobs,         &kRestorationJobs, &kMotionJobs, &kFrameRateJobs,
};

}  // namespace mmd
