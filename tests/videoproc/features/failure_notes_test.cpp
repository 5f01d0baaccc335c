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

/// Switches on all logs, and records which source files of the library have logged something.
struct LoggingBed : FeatureBed {
    static constexpr size_t kLogs = 44;  ///< each has a digit for its level; F logs all
    explicit LoggingBed(const sim::Chip& chip = sim::kChip130)
        : FeatureBed({.chip = chip, .settings = {{"DebugLogLevels", std::string(kLogs, 'F')}}}) {
        bed.Machine().onEvent = [this](const platform::LogEvent& event) {
            // How an entry lies in the log; `file` is a hash of the source file's name.
            struct Entry {
                uint32_t marker, version, file, line;
            } entry;
            for (size_t at = 0; at + sizeof(entry) <= event.data.size(); at += sizeof(entry)) {
                std::memcpy(&entry, &event.data[at], sizeof(entry));
                files.insert(entry.file);
            }
        };
    }
    bool HasLogged(std::string_view file) {
        GetLogger()->Flush();
        return files.contains(SourceFileId(file));
    }

    std::set<uint32_t> files;  ///< hashes of the names of those that have logged
};

/// If memory is missing, the log must say so. For a feature's first allocation, it must name the feature, not
/// only its caller.
TEST(FailedAllocations, AreLoggedByTheFeatureThatNeededTheMemory) {
    struct Case {
        const char* file;  ///< that must log the failure of the feature's first allocation
        Status (*work)(LoggingBed& bed, VideoSurface& target, VideoSurface& picture);
    };
    const Case kCases[] = {
        {"src/videoproc/features/enhance/detail_enhancer.cpp",
         [](LoggingBed& bed, VideoSurface& target, VideoSurface& picture) {
             return DetailEnhancer(bed.device).Run({target, picture, WholeRect(picture)});
         }},
        {"src/videoproc/features/enhance/holistic/deblocker.cpp",
         [](LoggingBed& bed, VideoSurface&, VideoSurface& picture) {
             return Deblocker(bed.device).Analyze(picture, WholeRect(picture), {});
         }},
        {"src/videoproc/features/enhance/holistic/edge_noise_filter.cpp",
         [](LoggingBed& bed, VideoSurface&, VideoSurface& picture) {
             return EdgeNoiseRemover(bed.device)
                 .Estimate(picture, WholeRect(picture), {.removesNoise = true});
         }},
        {"src/videoproc/features/frc/motion_estimator.cpp",
         [](LoggingBed& bed, VideoSurface&, VideoSurface& picture) {
             return MotionEstimator(bed.device, MotionEstimator::kGlobalMotion, /*levels=*/5)
                 .PushFrame(picture);
         }},
    };
    for (const auto& [file, work] : kCases) {
        // The feature works if no allocation fails.
        LoggingBed bed;
        const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
        EXPECT_EQ(work(bed, *target, *picture), Status::Ok);
        // Fails one allocation after the other, until the feature needs no more.
        bool fails = true;
        for (int nth = 1; fails; ++nth) {
            SCOPED_TRACE(testing::Message() << file << ", allocation " << nth << " fails");
            bed.files.clear();
            bed.bed.faults.FailAllocation(nth);
            const Status status = work(bed, *target, *picture);
            // If the failure is still pending, the feature has already got all of its memory.
            for (int left = 0; left < nth; ++left) fails = fails && !bed.bed.faults.TakeAllocationFailure();
            EXPECT_EQ(status != Status::Ok, fails);
            // The first failure is logged by the feature's own file, later ones by any file.
            EXPECT_TRUE(bed.HasLogged(file) || nth != 1);
            EXPECT_EQ(bed.files.empty(), !fails);
        }
    }
}

/// GPUs of family 143 lack the denoiser's pixel shader.
TEST(MissingShaders, AreLoggedByTheDenoiser) {
    constexpr float kThreshold = 5;  // in 8-bit steps
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        LoggingBed bed(chip);
        const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
        const HwSurface& luma = *picture->MainPlane();
        const bool fails =
            DrawDenoised(bed.device, {*target->MainPlane(), luma, luma}, kThreshold) != Status::Ok;
        EXPECT_EQ(fails, chip.family == 143);
        EXPECT_EQ(bed.HasLogged("src/videoproc/features/enhance/denoiser.cpp"), fails);
    }
}

}  // namespace
}  // namespace mmd::failure_notes_test
