#include <cstring>
#include <gtest/gtest.h>
#include <set>

#include "services/logger.h"
#include "services/trace.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/frc/motion_estimator.h"

namespace mmd::failure_notes_test {
namespace {

/// Records which source files of the library have logged something.
struct NotedBed : FeatureBed {
    explicit NotedBed(const sim::Chip& chip = sim::kChip130)
        : FeatureBed({.chip = chip, .settings = {{"DebugLogLevels", std::string(44, 'F')}}}) {
        bed.Machine().onEvent = [this](const platform::LogEvent& event) {
            struct Entry {
                uint32_t marker, version, file, line;
            } entry;
            for (size_t at = 0; at + sizeof(entry) <= event.data.size(); at += sizeof(entry)) {
                std::memcpy(&entry, &event.data[at], sizeof(entry));
                files.insert(entry.file);
            }
        };
    }
    bool HasNoted(std::string_view file) {
        GetLogger()->Flush();
        return files.contains(SourceFileId(file));
    }

    std::set<uint32_t> files;
};

/// If memory is missing, the log must say so. For a feature's first allocation, it must name the feature, not
/// only its caller.
TEST(FeatureFailures, AreNotedWhereTheyHappen) {
    struct Case {
        const char* file;
        Status (*work)(NotedBed& bed, VideoSurface& target, VideoSurface& picture);
    };
    const Case kCases[] = {
        {"src/videoproc/features/enhance/detail_enhancer.cpp",
         [](NotedBed& bed, VideoSurface& target, VideoSurface& picture) {
             return DetailEnhancer(bed.device).Run({target, picture, WholeRect(picture)});
         }},
        {"src/videoproc/features/enhance/holistic/deblocker.cpp",
         [](NotedBed& bed, VideoSurface&, VideoSurface& picture) {
             return Deblocker(bed.device).Analyze(picture, WholeRect(picture), {});
         }},
        {"src/videoproc/features/enhance/holistic/edge_noise_filter.cpp",
         [](NotedBed& bed, VideoSurface&, VideoSurface& picture) {
             return EdgeNoiseRemover(bed.device)
                 .Estimate(picture, WholeRect(picture), {.removesNoise = true});
         }},
        {"src/videoproc/features/frc/motion_estimator.cpp",
         [](NotedBed& bed, VideoSurface&, VideoSurface& picture) {
             return MotionEstimator(bed.device, MotionEstimator::kGlobalMotion, 5).PushFrame(picture);
         }},
    };
    for (const auto& [file, work] : kCases) {
        NotedBed bed;
        const OwnedSurface picture = bed.Dull(90, 150), target = bed.Target();
        EXPECT_EQ(work(bed, *target, *picture), Status::Ok);
        bool fails = true;
        for (int nth = 1; fails; ++nth) {
            SCOPED_TRACE(testing::Message() << file << ", memory " << nth);
            bed.files.clear();
            bed.bed.faults.FailAllocation(nth);
            const Status status = work(bed, *target, *picture);
            // If the failure is still pending, the feature has already got all of its memory.
            for (int left = 0; left < nth; ++left) fails = fails && !bed.bed.faults.TakeAllocationFailure();
            EXPECT_EQ(status != Status::Ok, fails);
            EXPECT_TRUE(bed.HasNoted(file) || nth != 1);
            EXPECT_EQ(bed.files.empty(), !fails);
        }
    }
}

/// The newest GPUs have no program for these features.
TEST(FeatureFailures, AreNotedWhereFeaturesDraw) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        NotedBed bed(chip);
        const OwnedSurface picture = bed.Dull(90, 150), target = bed.Target();
        const HwSurface& luma = *picture->MainPlane();
        const bool fails = DrawDenoised(bed.device, {*target->MainPlane(), luma, luma}, 5) != Status::Ok;
        EXPECT_EQ(fails, chip.family == 143);
        EXPECT_EQ(bed.HasNoted("src/videoproc/features/enhance/denoiser.cpp"), fails);
    }
}

}  // namespace
}  // namespace mmd::failure_notes_test
