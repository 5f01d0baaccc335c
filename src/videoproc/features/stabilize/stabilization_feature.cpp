#include "videoproc/features/stabilize/stabilization_feature.h"

#include <algorithm>
#include <utility>

#include "capability/control_panel.h"
#include "gpu/counts_lock.h"
#include "gpu/instruments/perf_scope.h"
#include "module/device_services.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilize/block_search.h"
#include "videoproc/passes/plane_blit.h"

// The search goes from a small picture to larger ones: what a block has found in one is where its blocks
// begin in the next. The CPU then finds the camera's path from the vectors of the finest level.

namespace mmd {
namespace {

using Method = StabilizerSettings::Method;
using programs::SearchLevel;

Status ScaleWholePlane(const HwSurface& to, const HwSurface& from) {
    return ScalePlane(to, from, WholeRect(to), WholeRect(from));
}

/// Reads the size of the smallest picture that is searched, in blocks, for `LevelSettings::smallest`.
std::array<uint32_t, 2> ReadSmallestSize(const FeatureSettings& features) {
    constexpr uint32_t kMost = 15;
    return {std::min(features.TweakOr("ShakeBlockWidth", 1u), kMost),
            std::min(features.TweakOr("ShakeBlockHeight", 1u), kMost)};
}

/// Reads how blocks are searched, for the method that `settings` has.
void ReadSearch(const FeatureSettings& features, StabilizerSettings& settings) {
    LevelSettings& levels = settings.levels;
    const bool findsParts = settings.method == Method::Field;
    const uint32_t defaultMode = findsParts ? programs::kBlocks16 : programs::kBlocks32;
    if (settings.method != Method::Older) levels.mode = features.TweakOr("ShakeBlocks", defaultMode);
    if (levels.mode > programs::kAlsoBlocks8) levels.mode = defaultMode;
    levels.smallest = ReadSmallestSize(features);
    // For `DoubleLevels`: unless the mode is that for 32 pixels, the six smallest levels get blocks of 16
    // pixels, and only larger levels keep 32.
    levels.smallBlocks = features.TweakOr("ShakeSmallBlocks", levels.mode == programs::kBlocks32 ? 0 : 0x3Fu);
    levels.coarsest = features.TweakOr("ShakeCoarsest", findsParts ? 1 : levels.coarsest);
    if (const uint32_t finest = features.TweakOr("ShakeFinest", UINT32_MAX); finest < SearchLevels::kMost)
        levels.finest = static_cast<int32_t>(finest);
    levels.parameter = features.TweakOr("ShakeParameter", findsParts ? 2u : 1u);
    settings.searchMode = features.TweakOr("ShakeSearch", settings.searchMode);
    settings.filtersVectors = features.TweakOr("ShakeFilter", false);
    settings.predictsOnGpu = settings.method != Method::Older && features.TweakOr("ShakePredictsOnGpu", true);
    settings.predictor = settings.method == Method::Older                  ? PredictorSource::Model
                         : features.TweakOr("ShakeResamples", true)        ? PredictorSource::Blocks
                         : features.TweakOr("ShakeFollowsModel", false)    ? PredictorSource::Model
                         : features.TweakOr("ShakeFollowsMeasured", false) ? PredictorSource::MovedBlocks
                                                                           : PredictorSource::Frequent;
    settings.nearness = features.TweakOr("ShakeFrequentNearness", settings.nearness);
    settings.view = {features.TweakOr("ShakeShowsBlocks", false),
                     /*mode=*/features.TweakOr("ShakeBlockView", 2u), features.TweakOr("ShakeDoubtful", 25u),
                     features.TweakOr("ShakeLost", 40u)};
}

}  // namespace

/// Reads whether and how the camera's path is found, also if videos are only watched for shaking.
StabilizerSettings ReadStabilizerSettings(const FeatureSettings& features) {
    StabilizerSettings settings;
    settings.reportsShake = features.TweakOr("ShakeWatches", features.WatchesForShake());
    if (!features.HasShaders(
            {Shader::SearchLargeBlocks, Shader::MeasureRows, Shader::MeasureColumns, Shader::FindDarkLines}))
        return settings;
    if (features.TweakOr("ShakeOlder", features.IsOn(VqFeature::CameraShake, ShakeModes::kOlder)))
        settings.method = Method::Older;
    else if (features.TweakOr("ShakeNewer", features.IsOn(VqFeature::CameraShake, ShakeModes::kNewer)) ||
             settings.reportsShake)
        settings.method = Method::Newer;
    if (settings.method == Method::None) return settings;
    ReadSearch(features, settings);
    settings.findsPath = settings.method == Method::Older || features.TweakOr("ShakePath", true);
    settings.path =
        ReadPathSettings(features, settings.method == Method::Older ? PathSettings::Kind::SeparateParts
                                                                    : PathSettings::Kind::SharedMotion);
    settings.path.reportsShake = settings.path.reportsShake || settings.reportsShake;
    // The CPU reads vectors one frame late, when the GPU is done with them, so that it needn't wait.
    settings.readsWithNextFrame =
        settings.method == Method::Newer && features.TweakOr("ShakeReadsLate", true);
    settings.measuresBorders = features.TweakOr("ShakeBorders", true);
    settings.measuresChange = features.TweakOr("ShakeChange", true);
    return settings;
}

/// Reads how to search the motion of blocks for other features, without the camera's path.
StabilizerSettings ReadMotionFieldSettings(const FeatureSettings& features) {
    StabilizerSettings settings;
    if (!features.HasShaders({Shader::SearchSmallBlocks, Shader::MakeHalfPixels, Shader::MakeDiagonalPixels,
                              Shader::RefineToHalfPixels, Shader::StartPredictors, Shader::PassPredictorsOn}))
        return settings;
    settings.method = Method::Field;
    settings.findsPath = false;
    ReadSearch(features, settings);
    settings.readsWithNextFrame = false;
    const uint32_t view = features.TweakOr("ShakeHalfView", 0u);  // 4 and more aren't views, and show none
    settings.refinement = {.isOn = features.TweakOr("ShakeRefines", true),
                           .makesHalves = features.TweakOr("ShakeMakesHalves", true),
                           .makesDiagonal = features.TweakOr("ShakeMakesDiagonal", true),
                           .movesVectors = features.TweakOr("ShakeMovesVectors", true),
                           .margin = features.TweakOr("ShakeHalfMargin", 32u),
                           .view = static_cast<RefinementSettings::View>(std::min(view, 4u))};
    return settings;
}

/// Makes the levels and their surfaces, unless they fit these settings.
Status StabilizationFeature::Prepare(const LevelSettings& settings, const StabilizerSettings& wanted,
                                     bool isProtected) {
    if (built_ == settings && method_ == wanted.method) return Status::Ok;
    built_ = {};
    method_ = wanted.method;
    stages_ = {};
    levels_ = method_ == Method::Field ? HalveLevels(settings) : DoubleLevels(settings);
    // The largest level that `BorderDetector` takes.
    borderLevel_.reset();
    for (size_t i = levels_.coarsest + 1; i-- > levels_.finest;)
        if (levels_[i].width <= BorderDetector::kMostWidth &&
            levels_[i].height <= BorderDetector::kMostHeight)
            borderLevel_ = i;
    // Also makes larger pictures than are searched, from which the others are scaled down step by step. In
    // full size (level 0), that is the caller's picture, so level 0 only needs surfaces if it is searched.
    for (size_t i = levels_.coarsest + 1; i-- > std::min<size_t>(levels_.finest, 1);) {
        const uint32_t width = levels_[i].width, height = levels_[i].height;
        const Status status =
            EnsureSurfaces(device_, {{stages_[i].picture, width, height}, {stages_[i].before, width, height}},
                           WorkspaceRequest(isProtected));
        if (status != Status::Ok) return status;
    }
    for (size_t i = levels_.finest; i <= levels_.coarsest; ++i) {
        Stage& stage = stages_[i];
        const size_t blocks = levels_[i].blocks;
        // The CPU only reads the vectors of large blocks, for the camera's path.
        const HeapType vectorHeap =
            levels_[i].mode == programs::kBlocks32 ? HeapType::Upload : HeapType::Dynamic;
        Status status = EnsureSharedValues<SearchLevel>(device_, stage.parameters, blocks, kWrittenByCpu);
        if (status == Status::Ok)
            status = EnsureSharedValues<programs::BlockPredictor>(device_, stage.predictors, blocks,
                                                                  CountsRequest(isProtected));
        for (OwnedSurface& vectors : stage.vectors)
            if (status == Status::Ok)
                status = EnsureSharedValues(device_, vectors, CountVectorWords(levels_[i]),
                                            CountsRequest(isProtected, vectorHeap));
        // The coarsest level isn't centred, but shaders are told that it is.
        SearchLevel told = levels_[i];
        told.isCentred = method_ == Method::Field ? 0 : 1;
        if (status == Status::Ok)
            status =
                WriteBytes(*stage.parameters, std::as_bytes(std::span(&told, 1)), VideoSurface::kWriteOnly);
        if (status != Status::Ok) return status;
    }
    built_ = settings;
    return Status::Ok;
}

/// Downscales the picture for each level.
Status StabilizationFeature::MakeSmaller(const HwSurface& luma) {
    Status status = Status::Ok;
    for (size_t i = 1; i <= levels_.coarsest && status == Status::Ok; ++i)
        status = ScaleWholePlane(PictureOf(i, luma), PictureOf(i - 1, luma));
    return status;
}

/// Reads the vectors of a level, for which it may have to wait.
Status StabilizationFeature::ReadVectors(VideoSurface& memory, size_t index,
                                         PooledVector<programs::BlockVector>& vectors) const {
    vectors.resize(levels_[index].blocks);
    return ReadCounts(memory, std::as_writable_bytes(std::span(vectors)));
}

/// Computes where the searches of a level begin, from the vectors of the next smaller one.
Status StabilizationFeature::PredictByCpu(size_t index, const StabilizerSettings& settings) {
    PredictorInput input;  // stays empty for the coarsest level, which expects no motion
    PooledVector<BlockMatch> blocks;
    if (index != levels_.coarsest) {
        const SearchLevel& smaller = levels_[index + 1];
        PooledVector<programs::BlockVector> vectors;
        const Status status = ReadVectors(VectorsOf(index + 1), index + 1, vectors);
        if (status != Status::Ok) return status;
        blocks = MatchBlocks(vectors, smaller, settings.path.matches);
        input = {.source = settings.predictor, .smaller = &smaller, .nearness = settings.nearness};
        if (settings.predictor == PredictorSource::Model)
            input.model = FitSingleModel(blocks, static_cast<float>(smaller.width));
        input.blocks = blocks;
    }
    const PooledVector<programs::BlockPredictor> predictors = PredictBlocks(levels_[index], input);
    return WriteBytes(*stages_[index].predictors, std::as_bytes(std::span(predictors)),
                      VideoSurface::kWriteOnly);
}

/// Prepares where the searches of a level begin.
Status StabilizationFeature::Predict(size_t index, const StabilizerSettings& settings) {
    if (!settings.predictsOnGpu) return PredictByCpu(index, settings);
    const Stage& stage = stages_[index];
    const HwSurface &predictors = *stage.predictors->MainPlane(),
                    &parameters = *stage.parameters->MainPlane();
    const BlockGrid grid{.blocks = {levels_[index].across, levels_[index].down}, .reported = levels_.grid};
    if (index == levels_.coarsest) return StartPredictors(device_, predictors, parameters, grid);
    return PassPredictorsOn(device_, predictors, parameters,
                            {*VectorsOf(index + 1).MainPlane(), *stages_[index + 1].parameters->MainPlane()},
                            grid);
}

/// Searches the blocks of all levels, from the smallest picture to the largest.
Status StabilizationFeature::Search(const HwSurface& luma, const StabilizerSettings& settings,
                                    bool restarts) {
    const bool isOlder = settings.method == Method::Older;
    for (size_t i = levels_.coarsest + 1; i-- > levels_.finest;) {
        const PerfScope section(device_,
                                isOlder ? perf_section::kSearchBlocksByOlder : perf_section::kSearchBlocks);
        Stage& stage = stages_[i];
        Status status = Predict(i, settings);
        if (status != Status::Ok) return status;
        // The first picture is compared with itself, so that nothing has moved.
        const HwSurface& now = PictureOf(i, luma);
        const HwSurface& before = stage.hasBefore && !restarts ? *stage.before->MainPlane() : now;
        VideoSurface& vectors = VectorsOf(i);
        status = SearchBlocks(device_, {*vectors.MainPlane(), now, before, *stage.predictors->MainPlane()},
                              levels_[i], settings.searchMode);
        if (status == Status::Ok && settings.filtersVectors)
            status = SmoothVectors(vectors, scratch_, levels_[i].across, levels_[i].down);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Keeps each level's picture as `Stage::before`. That of the full size is the caller's, so it is copied.
Status StabilizationFeature::KeepPictures(const HwSurface& luma) {
    Status status = Status::Ok;
    for (size_t i = levels_.finest; i <= levels_.coarsest && status == Status::Ok; ++i) {
        Stage& stage = stages_[i];
        std::swap(stage.picture, stage.before);
        if (i == 0) status = ScaleWholePlane(*stage.before->MainPlane(), luma);
        stage.hasBefore = status == Status::Ok;
    }
    return status;
}

/// Detects black bars, and estimates the camera's path from the finest level's vectors. With bars, the older
/// method fades stabilisation out; the newer one, once they have lasted, stabilises what is between them.
Status StabilizationFeature::FindPath(const FeatureSettings& features, const StabilizerSettings& settings,
                                      const HwSurface& luma, StabilizationFrameRecord& record,
                                      bool restarts) {
    const bool keepsBars = settings.method == Method::Newer;
    SearchedFrame frame{.vectors = {},
                        .level = levels_[levels_.finest],
                        .width = static_cast<float>(luma.GetWidthInFormat(HwFormat::R8)),
                        .restarts = restarts};
    record.hasBorder = false;
    record.topBorder = record.leftBorder = 0;
    if (borderLevel_) {
        const Status status = borders_.Detect(PictureOf(*borderLevel_, luma), features, keepsBars);
        if (status != Status::Ok) return status;
        if (settings.measuresBorders) {
            frame.hasBorder = borders_.HasBars();
            record.hasBorder = keepsBars && frame.hasBorder;
        }
        if (record.hasBorder) {
            const SearchLevel& level = levels_[*borderLevel_];
            record.topBorder = level.scale[1] * static_cast<float>(borders_.GetActiveArea().top);
            record.leftBorder = level.scale[0] * static_cast<float>(borders_.GetActiveArea().left);
        }
        if (settings.measuresChange) frame.change = borders_.Change();
    }
    const PerfScope section(device_, perf_section::kCameraPath);
    // If vectors are read late, the path ends with the frame before, and output is delayed by one more frame.
    PathSettings path = settings.path;
    record.lag = settings.readsWithNextFrame ? 1 : 0;
    path.delay = std::min(path.delay, StabilizationFrameRecord::kFrames - 1 - record.lag);
    if (settings.readsWithNextFrame) turn_ = 1 - turn_;
    PooledVector<programs::BlockVector> vectors;
    const Status status = ReadVectors(VectorsOf(levels_.finest), levels_.finest, vectors);
    if (status != Status::Ok) return status;
    frame.vectors = vectors;
    {
        std::optional<PerfScope> smoothing;
        if (keepsBars) smoothing.emplace(device_, perf_section::kSmoothPath);
        estimator_.Estimate(frame, path, record);
    }
    record.isValid = true;
    return Status::Ok;
}

/// Searches the picture, refines its vectors, and finds the path. After a failure, the next one restarts.
Status StabilizationFeature::Process(VideoSurface& picture, const FeatureSettings& features,
                                     const StabilizerSettings& settings, StabilizationFrameRecord& record,
                                     bool restarts) {
    const PerfScope section(device_, settings.method == Method::Older ? perf_section::kStabilizeByOlder
                                                                      : perf_section::kStabilizeByNewer);
    const HwSurface* const luma = FindPlane(picture, 0);
    const uint32_t block = BlockSizeOf(settings.levels.mode);  // smaller pictures have no room for one
    record.isValid = record.isJudged = false;
    if (settings.method == Method::None || !IsNv12Layout(picture.GetFormat()) || !luma ||
        picture.GetWidth() < block || picture.GetHeight() < block) {
        isActive_ = false;
        return Status::Ok;
    }
    LevelSettings levels = settings.levels;
    levels.size = {picture.GetWidth(), picture.GetHeight()};
    // A path can't continue after pictures for which it wasn't followed.
    const bool isPathNew = !std::exchange(foundPath_, settings.findsPath) && settings.findsPath;
    restarts = restarts || !isActive_ || built_ != levels || method_ != settings.method || isPathNew;
    isActive_ = true;
    Status status = Prepare(levels, settings, picture.IsProtected());
    if (status == Status::Ok) status = MakeSmaller(*luma);
    if (status == Status::Ok) status = Search(*luma, settings, restarts);
    const VideoSurface* const vectors = status == Status::Ok ? &VectorsOf(levels_.finest) : nullptr;
    const SearchLevel& finest = levels_[levels_.finest];
    const bool refines = settings.refinement.isOn && levels_.finest == 0 && stages_[0].hasBefore && !restarts;
    if (status == Status::Ok && refines)
        status = refinement_.Run(*vectors->MainPlane(), *luma, *stages_[0].before->MainPlane(), finest,
                                 settings.refinement);
    if (status == Status::Ok && settings.findsPath)
        status = FindPath(features, settings, *luma, record, restarts);
    if (status == Status::Ok) status = KeepPictures(*luma);
    if (status == Status::Ok && refines) status = refinement_.ShowIn(*luma, settings.refinement.view);
    if (status == Status::Ok && settings.view.isOn)
        status = view_.Draw(picture, *stages_[levels_.finest].before->MainPlane(), *vectors->MainPlane(),
                            finest, settings.view);
    if (status != Status::Ok) isActive_ = false;
    if (record.isJudged && settings.reportsShake) PanelOf(device_).SetShakeStatus(device_, record.isShaking);
    return status;
}

std::optional<BlockMotion> StabilizationFeature::Motion() const {
    if (!isActive_) return {};
    const size_t finest = levels_.finest;
    // `KeepPictures` has swapped the pictures, so `Stage::picture` is the one before.
    return BlockMotion{*VectorsOf(finest).MainPlane(), levels_[finest].across,
                       *stages_[finest].picture->MainPlane()};
}

namespace {

/// The level in whose size the pictures are compared.
SearchLevel FindComparedLevel(GpuDevice& device, const PictureComparison& comparison) {
    LevelSettings settings{.size = {comparison.now.GetWidth(), comparison.now.GetHeight()},
                           .smallest = ReadSmallestSize(FeatureSettings(device))};
    settings.mode = comparison.findsParts ? programs::kBlocks16 : programs::kBlocks32;
    settings.coarsest = static_cast<uint32_t>(comparison.level);
    settings.finest = static_cast<int32_t>(comparison.level);
    const SearchLevels levels = comparison.findsParts ? HalveLevels(settings) : DoubleLevels(settings);
    SearchLevel level = levels[levels.coarsest];
    // `DoubleLevels` has added a column and a row that reach the edges, as this is its coarsest level.
    if (comparison.leavesEdges && !comparison.findsParts) {
        level.blocks = --level.across * --level.down;
        level.isCentred = 1;
    }
    return level;
}

}  // namespace

/// Searches one level, for applications' commands and for tools.
Status ComparePictures(GpuDevice& device, const PictureComparison& comparison) {
    const HwSurface *now = FindPlane(comparison.now, 0), *before = FindPlane(comparison.before, 0);
    if (!now || !before) return Status::Failed;
    const SearchLevel level = FindComparedLevel(device, comparison);
    std::array<OwnedSurface, 2> smaller;
    OwnedSurface predictors, own;  // `own`: for the shader's output if the caller's memory is too small
    Status status = Status::Ok;
    PooledVector<programs::BlockVector> found(level.blocks);
    const std::span bytes = std::as_writable_bytes(std::span(found));
    const HwSurface* vectors = comparison.vectors.MainPlane();
    if (vectors->GetSizeBytes() < bytes.size()) return Status::Failed;
    if (vectors->GetSizeBytes() < CountVectorWords(level) * sizeof(uint32_t)) {
        status = EnsureSharedValues(device, own, CountVectorWords(level), kReadByCpu);
        if (status == Status::Ok) vectors = own->MainPlane();
    }
    if (level.index != 0)
        for (size_t i = 0; i < smaller.size() && status == Status::Ok; ++i) {
            const HwSurface*& picture = i == 0 ? now : before;
            status = EnsureSurface(device, smaller[i], level.width, level.height, SurfaceFormat::X8,
                                   WorkspaceRequest(picture->IsProtected()));
            if (status == Status::Ok) status = ScaleWholePlane(*smaller[i]->MainPlane(), *picture);
            if (status == Status::Ok) picture = smaller[i]->MainPlane();
        }
    const PooledVector<programs::BlockPredictor> places = PredictBlocks(level, {});  // no motion
    if (status == Status::Ok)
        status =
            EnsureSharedValues<programs::BlockPredictor>(device, predictors, places.size(), kWrittenByCpu);
    if (status == Status::Ok)
        status = WriteBytes(*predictors, std::as_bytes(std::span(places)), VideoSurface::kWriteOnly);
    if (status != Status::Ok) return status;
    const PerfScope section(
        device, comparison.findsParts ? perf_section::kSearchBlocks : perf_section::kSearchBlocksByOlder);
    status =
        SearchBlocks(device, {*vectors, *now, *before, *predictors->MainPlane()}, level, /*searchMode=*/0);
    if (status == Status::Ok && own) status = ReadCounts(*own, bytes);
    return status == Status::Ok && own ? WriteBytes(comparison.vectors, bytes, VideoSurface::kWriteOnly)
                                       : status;
}

}  // namespace mmd
