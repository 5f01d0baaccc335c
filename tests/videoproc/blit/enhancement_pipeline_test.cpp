#include "videoproc/features/enhancement_pipeline.h"

#include <string>

#include "gpu/surface_rect.h"
#include "videoproc/blit/playback_watch.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::enhancement_pipeline_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

/// A stage that fills the plane it writes. It logs its calls: its name for `Analyze`, the name in upper case
/// for `Run`, and '|' for `Restart`. The stage 'x' never has work.
class FillStage : public EnhancementStage {
public:
    FillStage(std::string& log, char name, EnhancedPlanes planes, uint8_t value)
        : log_(log), name_(name), planes_(planes), value_(value) {}

    bool Prepare(const EnhancementRequest& request) override {
        hasProcessedPicture = request.isRepeated;
        return name_ != 'x' && !isIdle;
    }
    Status Analyze(VideoSurface&, const SurfaceRect&) override {
        log_ += name_;
        return Status::Ok;
    }
    Status Run(const EnhancementStep& step) override {
        log_ += static_cast<char>(name_ - 'a' + 'A');
        area = step.area;
        return FillPlane(*FindPlane(step.to, planes_ == EnhancedPlanes::Chroma ? 1 : 0), step.area, value_);
    }
    void Restart() override { log_ += '|'; }
    void Follow(const PlaybackStep& playback) override {
        if (playback.isDiscontinuous) Restart();
    }
    EnhancedPlanes Writes() const override { return planes_; }

    SurfaceRect area{};
    bool isIdle = false;
    /// As the pipeline has told: the picture is that of the last blit, and the stage has worked on it before.
    bool hasProcessedPicture = false;

private:
    std::string& log_;
    const char name_;
    const EnhancedPlanes planes_;
    const uint8_t value_;
};

/// A picture, a target, and a pipeline that processes the picture for a blit to this target.
struct PipelineBed : PictureBed {
    explicit PipelineBed(const sim::Chip& chip) : PictureBed(chip) {
        blit.pictures = {{.surface = picture.get(), .source = WholeRect(*picture)}};
    }
    /// Follows the playback and runs the pipeline, as `VideoProcess` does.
    Status Show(EnhancementPipeline& shown) {
        VideoSurface* from = picture.get();
        blit.playback = playback.Follow(blit);
        return shown.Run(from, WholeRect(*from), blit, *target);
    }
    Status Run(EnhancementStages stages) {
        pipeline.emplace(device, std::move(stages));
        return pipeline->Run(result, {5, 8, 40, 20}, blit, *target);
    }

    OwnedSurface picture = MakeNv12(64, 48);
    OwnedSurface target = Make(64, 48, XRGB8888);
    VideoSurface* result = picture.get();
    BlitParams blit;
    PlaybackWatch playback;
    std::optional<EnhancementPipeline> pipeline;
};

TEST(EnhancementPipeline, RunsItsStagesInOrderAndCopiesUntouchedPlanes) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        PipelineBed bed(chip);
        std::string log;
        const auto make = [&](char name, EnhancedPlanes planes, uint8_t value) {
            return std::make_unique<FillStage>(log, name, planes, value);
        };
        EnhancementStages stages;
        stages.push_back(make('a', EnhancedPlanes::Luma, 20));
        stages.push_back(make('x', EnhancedPlanes::All, 99));
        stages.push_back(make('b', EnhancedPlanes::Luma, 30));
        const auto& last = static_cast<FillStage&>(*stages.back());
        ASSERT_EQ(bed.Run(std::move(stages)), Status::Ok);
        // 'x' has no work, so it restarts. Then the others analyse the picture, and run.
        EXPECT_EQ(log, "|abAB");
        EXPECT_NE(bed.result, bed.picture.get());
        EXPECT_EQ(bed.At(*bed.result, 0, 20, 10), 30);  // luma of the last stage
        EXPECT_EQ(bed.At(*bed.result, 1, 20, 5), bed.At(*bed.picture, 1, 20, 5));
        // Filters also read four pixels around the source rectangle, which is {5, 8, 40, 20}. The area is
        // extended to multiples of four.
        EXPECT_EQ(last.area, (SurfaceRect{0, 4, 44, 24}));
    }
}

/// The pictures' times jump forwards from 1 to 3 seconds, and back again.
TEST(EnhancementPipeline, RestartsItsStagesAfterSeeks) {
    constexpr int64_t kSecond = 10'000'000;  // in units of 100 ns
    PipelineBed bed(sim::kChip130);
    std::string log;
    EnhancementStages stages;
    stages.push_back(std::make_unique<FillStage>(log, 'a', EnhancedPlanes::All, 20));
    EnhancementPipeline pipeline(bed.device, std::move(stages));
    // Only steps of more than a second, and steps back, are seeks: the fourth and the last picture.
    for (const int64_t start : {int64_t{0}, kSecond / 2, kSecond, 3 * kSecond, 3 * kSecond, kSecond}) {
        bed.blit.pictures[0].start = start;
        EXPECT_EQ(bed.Show(pipeline), Status::Ok);
    }
    EXPECT_EQ(log, "aAaAaA|aAaA|aA");
}

/// If the user switches a feature off and on during a pause, the paused video must look the same again. So a
/// stage without work keeps its history then (no '|' in the log), and loses it when the next picture comes.
TEST(EnhancementPipeline, ResetsIdleStagesDuringPlaybackButNotDuringPauses) {
    PipelineBed bed(sim::kChip130);
    std::string log;
    EnhancementStages stages;
    stages.push_back(std::make_unique<FillStage>(log, 'a', EnhancedPlanes::All, 20));
    auto& stage = static_cast<FillStage&>(*stages.back());
    EnhancementPipeline pipeline(bed.device, std::move(stages));
    const auto show = [&](int64_t start, bool isIdle) {
        bed.blit.pictures[0].start = start;
        stage.isIdle = isIdle;
        EXPECT_EQ(bed.Show(pipeline), Status::Ok);
        return stage.hasProcessedPicture;
    };
    // `show` returns whether the stage has processed this picture before. Play two pictures.
    EXPECT_FALSE(show(0, /*isIdle=*/false));
    EXPECT_FALSE(show(1, /*isIdle=*/false));
    // During a pause, the second one is repeated. The feature is off in two of these frames, but the stage
    // had processed the picture before them.
    for (const bool isIdle : {true, true, false}) EXPECT_TRUE(show(1, isIdle));
    // The third picture comes while the feature is off. The stage first processes it in the last frame.
    for (const bool isIdle : {true, true, false}) EXPECT_FALSE(show(2, isIdle));
    EXPECT_EQ(log, "aAaAaA|aA");
}

/// Decoders reuse surfaces, and some paused players don't pass a new time after a seek.
TEST(EnhancementPipeline, TreatsARewrittenSurfaceAsANewPicture) {
    PipelineBed bed(sim::kChip130);
    std::string log;
    EnhancementStages stages;
    stages.push_back(std::make_unique<FillStage>(log, 'a', EnhancedPlanes::All, 20));
    const auto& stage = static_cast<FillStage&>(*stages.back());
    EnhancementPipeline pipeline(bed.device, std::move(stages));
    bed.blit.pictures[0].start = 4000;
    bed.blit.pictures[0].end = 4400;
    for (const bool isNew : {true, false, true, false}) {
        if (isNew) bed.picture->AnnounceUse(VideoSurface::kWriteUse);  // as decoders do
        EXPECT_EQ(bed.Show(pipeline), Status::Ok);
        EXPECT_EQ(stage.hasProcessedPicture, !isNew);
    }
}

/// Such pictures have been improved already.
TEST(EnhancementPipeline, SkipsPicturesThatAnEarlierBlitHasDrawn) {
    PipelineBed bed(sim::kChip130);
    RecordBlit(*bed.picture, {});
    std::string log;
    EnhancementStages stages;
    stages.push_back(std::make_unique<FillStage>(log, 'a', EnhancedPlanes::All, 20));
    EXPECT_EQ(bed.Run(std::move(stages)), Status::Ok);
    EXPECT_EQ(bed.result, bed.picture.get());
    EXPECT_EQ(log, "");
}

}  // namespace
}  // namespace mmd::enhancement_pipeline_test
