#include "videoproc/features/frc/motion_estimator.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "gpu/blit_module.h"
#include "gpu/instruments/perf_scope.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

// Each level searches blocks of 16 pixels, beginning at the vectors of the smaller level. Its own vectors are
// then refined for the next larger level. At the full size, that gives the result, for blocks of 8 pixels.

namespace mmd {
namespace {

constexpr uint32_t kSearchBlock = 16;  ///< pixels to each side of a block that is searched
constexpr uint32_t kItemsPerRow = 4;   ///< work items for each of its rows, with four pixels each

/// Adds a picture as an image with four pixels in an element.
void AddLuma(KernelLaunch& launch, const HwSurface& picture) {
    launch.Image(picture, compute::ChannelOrder::R, compute::ChannelType::UnsignedInt32);
}

VectorPlanes PlanesOf(const MotionField& field) {
    return {*field.vectors->MainPlane(), *field.differences->MainPlane()};
}

/// The size of a vector field, in vectors.
struct FieldSize {
    uint32_t width, height, pitch;

    explicit FieldSize(const HwSurface& vectors)
        : width(vectors.GetWidthInFormat(HwFormat::R32)),
          height(vectors.height),
          pitch(vectors.GetPitchInFormat(HwFormat::R32)) {}
};

/// The blocks that cover `area` (null: all blocks) and `margin` pixels left of and above it.
struct BlockRange {
    uint32_t left = 0, top = 0, right, bottom;

    BlockRange(const FieldSize& field, const SurfaceRect* area, uint32_t block, uint32_t margin)
        : right(field.width), bottom(field.height) {
        if (!area) return;
        const auto whole = [](float value) { return static_cast<uint32_t>(std::max(value, 0.0f)); };
        const auto before = [&](float value) {
            return whole(value) > margin ? (whole(value) - margin) / block : 0;
        };
        left = before(area->left);
        top = before(area->top);
        right = std::min<uint64_t>(right, DivideUp(whole(area->right), block));
        bottom = std::min<uint64_t>(bottom, DivideUp(whole(area->bottom), block));
    }
    bool IsEmpty() const { return right <= left || bottom <= top; }
};

}  // namespace

Status HalvePicture(GpuDevice& device, const HwSurface& target, const HwSurface& source) {
    constexpr uint32_t kGroup = 16;
    KernelLaunch launch(device, KernelName::HalvePicture);
    AddLuma(launch, source);
    const uint32_t width = target.GetWidthInFormat(HwFormat::R32);
    return launch.Buffer(target)
        .Set(target.GetPitchInFormat(HwFormat::R32))
        .Run({AlignUp(width, kGroup), AlignUp(target.height, kGroup)}, {kGroup, kGroup});
}

/// Finds for each block of `first` where it lies in `second`, without any prediction.
Status SearchBlocks(GpuDevice& device, const HwSurface& first, const HwSurface& second,
                    const VectorPlanes& field) {
    const FieldSize size(field.vectors);
    KernelLaunch launch(device, KernelName::OlderSearchAlone);
    AddLuma(launch, first);
    AddLuma(launch, second);
    return launch.Buffer(field.vectors)
        .Buffer(field.differences)
        .Set(size.width, size.height, size.pitch)
        .Run({size.width * kItemsPerRow, size.height * kSearchBlock}, {kItemsPerRow, kSearchBlock});
}

/// Searches from vectors of the coarser level, of the last picture, and of the other direction (`reverse`).
Status SearchWithHistory(GpuDevice& device, const InformedSearch& search) {
    constexpr uint32_t kMargin = kSearchBlock - 1;  // to the left and above
    const FieldSize size(search.field.vectors), coarser(search.coarser);
    const BlockRange range(size, search.area, kSearchBlock, kMargin);
    if (range.IsEmpty()) return Status::Ok;
    KernelLaunch launch(device, KernelName::OlderSearch);
    AddLuma(launch, search.first);
    AddLuma(launch, search.second);
    return launch.Buffer(search.field.vectors)
        .Buffer(search.reverse)
        .Buffer(search.coarser)
        .Buffer(search.last)
        .Buffer(search.lastReverse)
        .Buffer(search.field.differences)
        .Set(coarser.width, coarser.height, coarser.pitch, size.width, size.height, size.pitch,
             uint32_t{search.leadsToNewer})
        .Buffer(search.sceneChange)
        .Run({(range.right - range.left) * kItemsPerRow, (range.bottom - range.top) * kSearchBlock},
             {kItemsPerRow, kSearchBlock}, {range.left * kItemsPerRow, range.top * kSearchBlock});
}

/// Searches from vectors of the coarser level, of the last picture, and of most blocks (`model`).
Status SearchWithModel(GpuDevice& device, const ModelSearch& search) {
    const FieldSize size(search.field.vectors);
    KernelLaunch launch(device, KernelName::NewerSearch);
    AddLuma(launch, search.first);
    AddLuma(launch, search.second);
    return launch.Buffer(search.field.vectors)
        .Buffer(search.model)
        .Buffer(search.last)
        .Buffer(search.field.differences)
        .Set(size.width, size.height, size.pitch, int32_t{search.leadsToNewer})
        .Buffer(search.sceneChange)
        .Set(int32_t{search.findsHalves}, int32_t{search.hasVectors})
        .Run({size.width * kItemsPerRow, size.height * kSearchBlock, 1}, {kItemsPerRow, kSearchBlock, 1});
}

/// Gives each block the median of the vectors around it, to remove single wrong ones.
Status FilterVectors(GpuDevice& device, KernelName kernel, const VectorPlanes& target,
                     const VectorPlanes& source) {
    const FieldSize size(source.vectors);
    return KernelLaunch(device, kernel)
        .Buffer(source.vectors)
        .Buffer(source.differences)
        .Buffer(target.vectors)
        .Buffer(target.differences)
        .Set(size.width, size.height, size.pitch)
        // The older kernel runs in two dimensions, for which the third size is 0.
        .Run({AlignUp(size.width, 16), AlignUp(size.height, 4),
              kernel == KernelName::OlderFilterVectors ? 0u : 1u},
             {16, 4, 1});
}

/// Divides each block in four, which take the best vector of the blocks around them.
Status RefineVectors(GpuDevice& device, KernelName kernel, const VectorRefinement& refinement) {
    // Each new vector has a work item in each of four layers.
    constexpr uint32_t kGroup = 8, kLayers = 4;  // `OlderRefineOnce` has a group for each layer
    const VectorPlanes &from = refinement.from, &to = refinement.to;
    const FieldSize coarse(from.vectors), fine(to.vectors);
    KernelLaunch launch(device, kernel);
    AddLuma(launch, refinement.first);
    AddLuma(launch, refinement.second);
    launch.Buffer(from.vectors)
        .Buffer(from.differences)
        .Buffer(to.vectors)
        .Buffer(to.differences)
        .Set(fine.width, fine.height, fine.pitch, coarse.width, coarse.height, coarse.pitch);
    if (refinement.gain) launch.Set(*refinement.gain);
    const BlockRange range(fine, refinement.area, kVectorBlock, /*margin=*/0);
    if (range.IsEmpty()) return Status::Ok;
    return launch.Run(
        {AlignUp(range.right - range.left, kGroup), AlignUp(range.bottom - range.top, kGroup), kLayers},
        {kGroup, kGroup, kernel == KernelName::OlderRefineOnce ? 1 : kLayers}, {range.left, range.top, 0});
}

Status ClearCounts(GpuDevice& device, const HwSurface& counts) {
    constexpr uint32_t kGroup = 64, kPatternWords = 1;
    constexpr std::array kZero{0.0f};
    const uint32_t count = counts.GetSizeBytes() / sizeof(uint32_t);
    return KernelLaunch(device, KernelName::FillBufferWords)
        .Buffer(counts)
        .Data(kZero)
        .Set(/*offset=*/0u, kPatternWords, count)
        .Run({AlignUp(count, kGroup), 1, 1}, {kGroup, 1, 1});
}

/// Counts how often each vector occurs, so that `FindMotionModel` can find the motion of most blocks.
Status CountVectors(GpuDevice& device, const HwSurface& vectors, const VectorCounts& counts) {
    const FieldSize size(vectors);
    return KernelLaunch(device, KernelName::CountVectors)
        .Buffer(vectors)
        .Buffer(counts.histogram, counts.histogramStart)
        .Buffer(counts.sum, counts.sumStart)
        .Set(counts.mostAcross, counts.mostDown, counts.pitch, size.width, size.height, size.pitch)
        .Run({AlignUp(size.width, 16), AlignUp(size.height, 8), 1}, {16, 8, 1});
}

/// Writes the vector that most blocks have into `model`. `completion` and `zeros` are the kernel's own.
Status FindMotionModel(GpuDevice& device, const HwSurface& model, const VectorCounts& counts,
                       const HwSurface& zeros, const HwSurface& completion) {
    constexpr uint32_t kGroup = 16;
    const uint32_t width = 2 * counts.mostAcross + 1, height = 2 * counts.mostDown + 1;
    // The kernel expects one work item more for every 16 cells of the histogram.
    const auto items = [](uint32_t side) { return AlignUp(side + side / kGroup, kGroup); };
    return KernelLaunch(device, KernelName::FindMotionModel)
        .Buffer(counts.histogram, counts.histogramStart)
        .Buffer(completion)
        .Buffer(zeros)
        .Buffer(model)
        .Buffer(counts.sum, counts.sumStart)
        .Set(width, height, counts.pitch, counts.mostAcross, counts.mostDown)
        .Run({items(width), items(height), 1}, {kGroup, kGroup, 1});
}

/// Scales the last picture's `model` to the smallest of `levels` sizes, or clears it after a scene change.
Status StartMotionModel(GpuDevice& device, const HwSurface& model, const HwSurface& sceneChange,
                        uint32_t levels) {
    return KernelLaunch(device, KernelName::StartMotionModel)
        .Buffer(model)
        .Buffer(sceneChange)
        .Set(levels)
        .Run(/*size=*/{1, 1, 1}, /*group=*/{1, 1, 1});
}

// How the older rate converter searches, and how the newer one does.
constinit const MotionEstimator::Kernels MotionEstimator::kPlain{
    KernelName::OlderFilterVectors, KernelName::OlderRefineVectors, /*hasModel=*/false},
    MotionEstimator::kGlobalMotion{KernelName::NewerFilterVectors, KernelName::NewerRefineVectors,
                                   /*hasModel=*/true};

/// Makes the vector fields of all levels. Each has half as many blocks across and down as the one before.
Status MotionEstimator::MakeFields(Fields& fields) {
    const auto blocks = [](uint32_t pixels) { return ((pixels + 7) / 8 + 1) & ~1u; };  // an even number
    uint32_t width = blocks(width_), height = blocks(height_);
    Status status = Status::Ok;
    for (size_t i = 0; i <= levels_ && status == Status::Ok; ++i) {
        status = EnsureSurfaces(device_,
                                {{fields[i].vectors, width, height, SurfaceFormat::XRGB8888},
                                 {fields[i].differences, width, height, SurfaceFormat::XRGB8888}},
                                WorkspaceRequest(isProtected_));
        width = (width / 2 + 1) & ~1u;
        height = (height / 2 + 1) & ~1u;
    }
    return status;
}

/// Makes the surfaces for a picture's smaller sizes. They only have luma, as chroma isn't searched.
Status MotionEstimator::MakePyramid(Pyramid& pyramid) {
    uint32_t width = width_, height = height_;
    Status status = Status::Ok;
    for (size_t level = 1; level < levels_ && status == Status::Ok; ++level) {
        width = AlignUp((width + 1) / 2, 4);
        height = (height + 1) / 2;
        status = EnsureSurface(device_, pyramid.smaller[level], width, height, SurfaceFormat::X8,
                               WorkspaceRequest(isProtected_));
    }
    return status;
}

/// Makes all surfaces for pictures like this one, unless they fit.
Status MotionEstimator::Prepare(const VideoSurface& picture) {
    constexpr uint32_t kSmallWidth = 720;
    // The faster search searches the four smallest levels. Small pictures have only four, so that these
    // include the full size. Others have a fifth level.
    if (kernels_.hasModel && searchedLevels_ == kFastLevels)
        levels_ = picture.GetWidth() < kSmallWidth ? kFastLevels : kMostLevels;
    if (width_ == picture.GetWidth() && height_ == picture.GetHeight() &&
        isProtected_ == picture.IsProtected() && builtLevels_ == levels_)
        return Status::Ok;
    builtLevels_ = frames_ = 0;
    pending_.reset();
    width_ = picture.GetWidth();
    height_ = picture.GetHeight();
    isProtected_ = picture.IsProtected();
    constexpr SurfaceFormat kWords = SurfaceFormat::XRGB8888;
    constexpr uint32_t kValues = 4;  // of 32 bits, in surfaces that hold a few numbers for kernels
    Status status = EnsureSurface(device_, newScene_, kValues, 1, kWords,
                                  PictureRequest(isProtected_, HeapType::Staging));
    // `newScene_` is like `SceneChangeDetector`'s result for a new scene: a float 1, then an integer 1.
    if (status == Status::Ok) status = FillSurface(*newScene_, 1);
    if (status == Status::Ok)
        status = FillSurfaceRect(*newScene_, {0, 0, 1, 1}, std::bit_cast<uint32_t>(1.0f));
    for (Pyramid& pyramid : pyramids_)
        if (status == Status::Ok) status = MakePyramid(pyramid);
    for (auto& direction : fields_)
        for (Fields& fields : direction)
            if (status == Status::Ok) status = MakeFields(fields);
    if (status == Status::Ok) status = MakeFields(filtered_);
    if (kernels_.hasModel && status == Status::Ok)
        status = EnsureSurfaces(device_,
                                {{models_[0], kValues, 1, kWords},
                                 {models_[1], kValues, 1, kWords},
                                 {completion_, kValues, 1, kWords},
                                 {zeros_, 256, 1, kWords}},
                                PictureRequest(isProtected_));
    if (status == Status::Ok) builtLevels_ = levels_;
    return status;
}

/// Takes the next picture, and halves it for each coarser level.
Status MotionEstimator::PushFrame(VideoSurface& picture) {
    if (!FindPlane(picture, 0)) return Status::Failed;
    const Status status = Prepare(picture);
    if (status != Status::Ok) return status;
    newest_ = 1 - newest_;
    Pyramid& pyramid = pyramids_[newest_];
    pyramid.picture = &picture;
    ++frames_;
    for (size_t level = 1; level < levels_; ++level) {
        const Status scaled =
            HalvePicture(device_, *pyramid.At(level)->MainPlane(), *pyramid.At(level - 1)->MainPlane());
        if (scaled != Status::Ok) return scaled;
    }
    return Status::Ok;
}

VideoSurface* MotionEstimator::NewestLevel(size_t level) const {
    return frames_ == 0 || level >= levels_ ? nullptr : pyramids_[newest_].At(level);
}

void MotionEstimator::SearchAllLevels(bool on) {
    searchedLevels_ = on ? kMostLevels : kFastLevels;
    findsHalves_ = on;
    if (on) levels_ = kMostLevels;  // `Prepare` may have chosen fewer for a small video
}

/// Returns the measure of the scene change that search kernels get. The first five pictures count as new
/// scenes, as no reliable vectors exist yet from which theirs could be predicted.
const HwSurface& MotionEstimator::SceneChangeForSearch(const HwSurface& sceneChange) const {
    constexpr uint32_t kFirstPictures = 5;
    return frames_ > kFirstPictures ? sceneChange : *newScene_->MainPlane();
}

/// Searches all levels in one direction, from the coarsest to the finest. Only for kernels with a model.
Status MotionEstimator::Estimate(Direction direction, const HwSurface& sceneChange) {
    const PerfScope section(device_, perf_section::kEstimateMotion);
    if (frames_ < 2) return Status::Ok;
    const HwSurface& searchChange = SceneChangeForSearch(sceneChange);
    Status status = PrepareCounts();
    if (status == Status::Ok)
        status = StartMotionModel(device_, *models_[direction]->MainPlane(), searchChange, searchedLevels_);
    for (size_t level = levels_; level-- > 0 && status == Status::Ok;)
        status = SearchLevel(direction, level, searchChange, Part::All);
    return status;
}

/// Searches all levels but the full size, in both directions. If `beginsFinest`, also searches the blocks of
/// the full size in one direction. Before the second picture, there is nothing to search.
Status MotionEstimator::SearchCoarseLevels(const HwSurface& sceneChange, const SurfaceRect& area,
                                           bool beginsFinest) {
    pending_.reset();
    if (frames_ >= 2) {
        const HwSurface& searchChange = SceneChangeForSearch(sceneChange);
        // The coarsest level begins at its own vectors (see `Search`), so make these zero.
        for (auto& direction : fields_) {
            const Status status = ClearOnGpu(*direction[newest_][levels_].vectors);
            if (status != Status::Ok) return status;
        }
        for (size_t level = levels_; level-- > 1;)
            for (const Direction direction : {kToOlder, kToNewer}) {
                const Status status = SearchLevel(direction, level, searchChange, Part::All);
                if (status != Status::Ok) return status;
            }
    }
    pending_ = Pending{&sceneChange, area, beginsFinest};  // `SearchLevel` reads the area from it
    if (frames_ < 2 || !beginsFinest) return Status::Ok;
    const Status status = SearchLevel(kToOlder, 0, SceneChangeForSearch(sceneChange), Part::OnlySearch);
    if (status != Status::Ok) pending_.reset();
    return status;
}

/// Searches the full size, or what `SearchCoarseLevels` has left of it.
Status MotionEstimator::SearchFinestLevel() {
    if (!pending_) return Status::Failed;
    const Pending pending = *pending_;
    Status status = Status::Ok;
    if (frames_ >= 2) {
        const HwSurface& searchChange = SceneChangeForSearch(*pending.sceneChange);
        status =
            SearchLevel(kToOlder, 0, searchChange, pending.hasBegunFinest ? Part::AfterSearch : Part::All);
        if (status == Status::Ok) status = SearchLevel(kToNewer, 0, searchChange, Part::All);
    }
    pending_.reset();
    return status;
}

/// Returns both pictures in this level's size; null if missing. Vectors lead from the first to the second.
std::array<VideoSurface*, 2> MotionEstimator::PicturesFor(Direction direction, size_t level) const {
    const size_t first = direction == kToOlder ? newest_ : 1 - newest_;
    return {pyramids_[first].At(level), pyramids_[1 - first].At(level)};
}

/// Searches the blocks of a level, filters the vectors, and refines them for the next larger level. Levels
/// that aren't searched only refine the vectors of the smaller level.
Status MotionEstimator::SearchLevel(Direction direction, size_t level, const HwSurface& sceneChange,
                                    Part part) {
    MotionField &field = fields_[direction][newest_][level + 1],  // of this level's blocks
        &refined = fields_[direction][newest_][level];
    const auto [first, second] = PicturesFor(direction, level);
    if (!first || !second) return Status::Failed;
    const bool isSearched = IsSearched(level);
    if (isSearched) {
        if (part != Part::AfterSearch) {
            Status status = Status::Ok;
            if (kernels_.hasModel && !IsCoarsest(level)) status = FindModel(direction, level, field);
            if (status == Status::Ok) status = Search(direction, level, sceneChange);
            if (status != Status::Ok || part == Part::OnlySearch) return status;
        }
        const Status status = FilterMedian(field, filtered_[level + 1]);
        if (status != Status::Ok) return status;
    }
    const SurfaceRect* const area = level == 0 && pending_ ? &pending_->area : nullptr;
    // Without a search, these still are the smaller level's vectors, whose half pixels are whole ones here.
    const uint32_t gain = isSearched ? 1 : 2;
    return RefineVectors(device_, kernels_.refine,
                         {.first = *first->MainPlane(),
                          .second = *second->MainPlane(),
                          .from = PlanesOf(field),
                          .to = PlanesOf(refined),
                          .gain = kernels_.hasModel ? std::optional(gain) : std::nullopt,
                          .area = area});
}

/// Runs the search kernel for a level. `before` has the last picture's vectors, to predict the new ones.
Status MotionEstimator::Search(Direction direction, size_t level, const HwSurface& sceneChange) {
    const auto [first, second] = PicturesFor(direction, level);
    const Fields &fields = fields_[direction][newest_], &before = fields_[direction][1 - newest_];
    const MotionField& field = fields[level + 1];
    // The coarsest level has no smaller one to begin at, and gets its own vectors instead, which are zero.
    const MotionField& coarser = IsCoarsest(level) ? field : fields[level + 2];
    if (kernels_.hasModel)
        return SearchWithModel(device_, {.first = *first->MainPlane(),
                                         .second = *second->MainPlane(),
                                         .field = PlanesOf(field),
                                         .model = *models_[direction]->MainPlane(),
                                         .last = *before[level + 1].vectors->MainPlane(),
                                         .leadsToNewer = direction == kToNewer,
                                         .sceneChange = sceneChange,
                                         .findsHalves = findsHalves_,
                                         .hasVectors = !IsCoarsest(level)});
    const auto& reverse = fields_[direction == kToOlder ? kToNewer : kToOlder];
    return SearchWithHistory(device_, {.first = *first->MainPlane(),
                                       .second = *second->MainPlane(),
                                       .field = PlanesOf(field),
                                       .reverse = *reverse[newest_][level + 1].vectors->MainPlane(),
                                       .coarser = *coarser.vectors->MainPlane(),
                                       .last = *before[level + 1].vectors->MainPlane(),
                                       .lastReverse = *reverse[1 - newest_][level + 1].vectors->MainPlane(),
                                       .leadsToNewer = direction == kToNewer,
                                       .sceneChange = sceneChange,
                                       .area = level == 0 && pending_ ? &pending_->area : nullptr});
}

/// Replaces each vector of a field by the median around it. Writes to `scratch`, and then exchanges both.
Status MotionEstimator::FilterMedian(MotionField& field, MotionField& scratch) {
    const Status status = FilterVectors(device_, kernels_.median, PlanesOf(scratch), PlanesOf(field));
    // After a failure, `scratch` holds vectors of an earlier picture.
    if (status == Status::Ok) std::swap(field, scratch);
    return status;
}

/// The bytes of a level's histogram, with the sum of its counts before it.
uint32_t MotionEstimator::CountBytes(size_t level) const {
    const uint32_t side = 2 * LongestVector(level) + 1;
    return kSumBytes + AlignUp(side * side * sizeof(uint32_t), kSumBytes);
}

/// Clears the histograms of all levels at once. The coarsest level has none, as no vectors come before it.
Status MotionEstimator::PrepareCounts() {
    uint32_t bytes = 0;
    for (size_t level = 0; level + 1 < levels_; ++level)
        if (IsSearched(level)) bytes += CountBytes(level);
    countsUsed_ = 0;
    const Status status = EnsureSurface(device_, counts_, bytes / sizeof(uint32_t), 1,
                                        SurfaceFormat::XRGB8888, WorkspaceRequest(isProtected_));
    return status == Status::Ok ? ClearCounts(device_, *counts_->MainPlane()) : status;
}

/// Finds the motion of most blocks in `field`, with which the search of `level` begins.
Status MotionEstimator::FindModel(Direction direction, size_t level, const MotionField& field) {
    const uint32_t most = LongestVector(level), side = 2 * most + 1;
    const HwSurface& memory = *counts_->MainPlane();
    // The sum lies before the histogram, in the same memory: the last two values are where they begin.
    const VectorCounts counts{memory, memory, most, most, side, countsUsed_ + kSumBytes, countsUsed_};
    countsUsed_ += CountBytes(level);
    Status status = CountVectors(device_, *field.vectors->MainPlane(), counts);
    if (status != Status::Ok) return status;
    return FindMotionModel(device_, *models_[direction]->MainPlane(), counts, *zeros_->MainPlane(),
                           *completion_->MainPlane());
}

}  // namespace mmd
