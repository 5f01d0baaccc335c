/*
 * Runs the compute kernels of a motion search on the CPU. Pictures are halved into a pyramid;
 * Search matches blocks on a level with the vectors predicted for it, FilterVectors removes
 * outliers, and RefineVectors splits the blocks into quarters. CountVectors and FindModel derive
 * the motion of most of the picture from a histogram, and StartModel scales such a model for
 * SearchWithModel. The kernels share state only through the buffers in their arguments, and check
 * that these are valid before they write.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/vectors.h"
#include "simulator/gpu/shading/dispatch.h"

// Hierarchical motion estimation: block matching from small pictures to large ones. Vectors are in half
// pixels of their level.

namespace sim {
namespace {

constexpr int32_t kBlock = 16;

/// Downscales 2:1; each pixel is the mean of four.
void ScalePyramid(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows source = PictureAt(a, "inImage");
    const uint32_t pitch = a["outputPitch"];
    const ByteRows target = MemoryAt(a, "outImage", 4 * pitch);
    if (!a.AreValid()) return;
    // One thread writes four pixels of a row, so the global size is multiplied by 4 here, but not
    // for the height.
    const uint32_t width = std::min(dispatch.block.globalSize[0] * 4, target.Width());
    // Rounds up for a source with an odd height: 135 lines give 68.
    const uint32_t height =
        std::min({dispatch.block.globalSize[1], target.Height(), (source.Height() + 1) / 2});
    // A row writes only its own line of the target, so bands can be processed independently.
    ForEachBand(height, width, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = first; y < last; ++y)
            for (uint32_t x = 0; x < width; ++x)
                target[y][x] = uint8_t((source.At(2 * x, 2 * y) + source.At(2 * x + 1, 2 * y) +
                                        source.At(2 * x, 2 * y + 1) + source.At(2 * x + 1, 2 * y + 1) + 2) /
                                       4);
    });
}

/// Sum of absolute differences at a half-pixel position; `by` is in half pixels.
uint32_t HalfDifferenceOf(const ByteRows& first, const ByteRows& second, int32_t left, int32_t top,
                          const Vector& by) {
    // The shift rounds down also for negative numbers, which the fraction needs: -3 becomes -2
    // whole pixels and one half, thus -1.5. A division would give -1 and the wrong position.
    const int32_t x0 = by.x >> 1, y0 = by.y >> 1, fx = by.x & 1, fy = by.y & 1;
    uint32_t sum = 0;
    for (int32_t y = top; y < top + kBlock; ++y)
        for (int32_t x = left; x < left + kBlock; ++x) {
            // One formula serves all cases. Without a fraction the same pixel is read four times;
            // with only a horizontal one, 10 and 13 give (10 + 13 + 10 + 13 + 2) / 4 = 12.
            const int value = (second.At(x + x0, y + y0) + second.At(x + x0 + fx, y + y0) +
                               second.At(x + x0, y + y0 + fy) + second.At(x + x0 + fx, y + y0 + fy) + 2) /
                              4;
            sum += uint32_t(std::abs(first.At(x, y) - value));
        }
    return sum;
}

// On the coarsest level there are no predictions to start from, so the search is wider there.
// `knowsHistory` must be false if the previous vectors are of no use, as after a cut.
struct SearchOptions {
    bool isCoarsest = false;
    bool findsHalves = true;
    bool knowsHistory = false;
};

/// Finds the best match of a block, starting at some probable vectors. Vectors far from the prediction must
/// match clearly better.
class BlockSearch {
public:
    BlockSearch(const ByteRows& first, const ByteRows& second, int32_t left, int32_t top,
                const Vector& predictor)
        : first_(first), second_(second), left_(left), top_(top), predictor_(predictor) {}

    // Takes a vector only if its cost is really lower; of equal ones, the one that was tried first
    // stays, so the order of calls matters.
    void Try(const Vector& vector) {
        const uint32_t penalty = 12 * uint32_t(DistanceOf(vector, predictor_));
        // This also keeps the subtraction below from wrapping around. With a cost of 500 and a
        // distance of 10, the penalty is 120, and the blocks must differ by less than 380.
        if (penalty >= cost_) return;
        const uint32_t difference =
            DifferenceOf(first_, second_, left_, top_, kBlock, vector, cost_ - penalty);
        if (difference + penalty >= cost_) return;
        cost_ = difference + penalty;
        difference_ = difference;
        best_ = vector;
    }
    void TryAround(int32_t distance) {
        // Try can change `best_`, so the centre is copied; otherwise the window would move during
        // the search. A distance of 2 tries 24 vectors, and 8 tries 288.
        const Vector centre = best_;
        for (int32_t y = -distance; y <= distance; ++y)
            for (int32_t x = -distance; x <= distance; ++x)
                if (x != 0 || y != 0) Try({int16_t(centre.x + x), int16_t(centre.y + y)});
    }
    /// Returns the vector in half pixels.
    Vector Finish(bool findsHalves) {
        // Try works in whole pixels, so this comes after all calls of it. Half pixels of this
        // level are whole pixels of the next larger one, whose search can use them unchanged as
        // predictions.
        Vector best = best_ * 2;
        if (!findsHalves) return best;
        // The eight positions surround the best whole pixel, even after one of them has become the
        // best.
        const Vector centre = best;
        for (int32_t y = -1; y <= 1; ++y)
            for (int32_t x = -1; x <= 1; ++x) {
                if (x == 0 && y == 0) continue;
                const Vector half{int16_t(centre.x + x), int16_t(centre.y + y)};
                // Interpolation reduces noise, so a small improvement doesn't count.
                const uint32_t difference = HalfDifferenceOf(first_, second_, left_, top_, half) + 64;
                // With a difference of 1000 for whole pixels, a half position must reach 935 or
                // less. Its 64 stay in `difference_`, so half positions compete with each other on
                // equal terms. The penalty for distance doesn't count here.
                if (difference >= difference_) continue;
                difference_ = difference;
                best = half;
            }
        return best;
    }
    uint32_t Difference() const { return difference_; }

private:
    // The pictures are only referenced and must outlive the search.
    const ByteRows &first_, &second_;
    const int32_t left_, top_;
    const Vector predictor_;
    Vector best_{};
    // The maximum lets the first vector win whatever its difference is.
    uint32_t cost_ = UINT32_MAX, difference_ = UINT32_MAX;
};

/// Searches all blocks of a level. `model`: the motion of most of the picture, in pixels of this level.
void Search(const Dispatch& dispatch, const ByteRows& first, const ByteRows& second,
            const BlockField<Vector>& field, const BlockField<Vector>& history,
            const BlockField<uint32_t>& info, const Vector& model, const SearchOptions& options) {
    // Copy the predictions, since blocks mustn't read results of this run.
    std::vector<Vector> predicted(size_t(field.Width()) * size_t(field.Height()));
    // On the coarsest level the field's old content has no meaning, so zero vectors take its
    // place.
    for (int32_t y = 0; y < field.Height(); ++y)
        for (int32_t x = 0; x < field.Width(); ++x)
            predicted[size_t(y) * size_t(field.Width()) + size_t(x)] =
                options.isCoarsest ? Vector{} : field(x, y);
    // Blocks at the edge have no outer neighbours; clamping gives them the nearest block's vector.
    const auto predictedAt = [&](int32_t x, int32_t y) {
        return predicted[size_t(std::clamp(y, 0, field.Height() - 1)) * size_t(field.Width()) +
                         size_t(std::clamp(x, 0, field.Width() - 1))];
    };
    // A block takes 4 threads across and 16 down, and offset and size are divided accordingly. A
    // dispatch with an offset thus handles only its part of the field.
    const auto left = int32_t(dispatch.offset[0] / 4), top = int32_t(dispatch.offset[1] / kBlock);
    const int32_t right = std::min(left + int32_t(dispatch.block.globalSize[0] / 4), field.Width());
    const int32_t bottom = std::min(top + int32_t(dispatch.block.globalSize[1] / kBlock), field.Height());
    // Negative sizes would become huge when they are converted to unsigned below.
    if (bottom <= top || right <= left) return;
    ForEachBand(
        uint32_t(bottom - top) * 16, uint32_t(right - left) * 1024, [&](uint32_t begin, uint32_t end) {
            // Bands are counted in 16ths of a row of blocks. The beginning is rounded down and the
            // end up, so a band includes all rows that it touches: 8 to 40 are rows 0 to 2.
            for (uint32_t row = begin / 16; row < (end + 15) / 16 && row < uint32_t(bottom - top); ++row)
                for (int32_t x = left; x < right; ++x) {
                    const int32_t y = top + int32_t(row);
                    BlockSearch search(first, second, x * kBlock, y * kBlock, predictedAt(x, y));
                    // The prediction comes first, so it wins against later vectors of equal cost.
                    search.Try(predictedAt(x, y));
                    // No motion and the model's motion are tried explicitly, because a wrong
                    // prediction could be too far away from them for the small window.
                    search.Try({});
                    search.Try(model);
                    // The neighbours' predictions help at the edges of moving objects, where a
                    // block may belong to the object next to it.
                    if (!options.isCoarsest)
                        for (int32_t v = -1; v <= 1; ++v)
                            for (int32_t u = -1; u <= 1; ++u) search.Try(predictedAt(x + u, y + v));
                    // History is in half pixels of this level, while Try expects whole ones: 6
                    // becomes 3.
                    if (options.knowsHistory) search.Try(history(x, y) / 2);
                    // Runs after all candidates, since it searches around the best of them.
                    search.TryAround(options.isCoarsest ? 8 : 2);
                    // Neighbours read `predicted` and not the field, so the result doesn't depend
                    // on the order of blocks.
                    field(x, y) = search.Finish(options.findsHalves);
                    info(x, y) = search.Difference();
                }
        });
}

bool IsCut(const Buffer& buffer) { return FirstOf<float>(buffer) >= 0.5f; }

template <typename T>
BlockField<T> FieldOf(const Arguments& a, std::string_view name, std::string_view suffix = "") {
    // Puts the argument's name together: "Width" with the suffix "16" is looked up as
    // "vectorsFieldWidth16". The temporary string lives until the lookup is finished.
    const auto number = [&](std::string_view part) {
        return int32_t(a[std::string_view(std::string("vectorsField").append(part).append(suffix))]);
    };
    return {Buffer(a[name]), number("Width"), number("Height"), number("Pitch")};
}

void SearchAlone(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows first = PictureAt(a, "firstImageY"), second = PictureAt(a, "secondImageY");
    const auto field = FieldOf<Vector>(a, "inOutMotionVectors");
    const auto info = FieldOf<uint32_t>(a, "inOutMotionVectorsAddInfo");
    // The field also stands in for the history, which isn't read since `knowsHistory` is false by
    // default.
    if (a.AreValid()) Search(dispatch, first, second, field, field, info, {}, {.isCoarsest = true});
}

void SearchWithHistory(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows first = PictureAt(a, "firstImageY"), second = PictureAt(a, "secondImageY");
    const auto field = FieldOf<Vector>(a, "inOutMotionVectors");
    const auto history = FieldOf<Vector>(a, "inOutMotionVectorsHist");
    const auto info = FieldOf<uint32_t>(a, "inOutMotionVectorsAddInfo");
    const int32_t coarserWidth = a["vectorsFieldFromTopWidth"];
    const bool isCut = IsCut(a["pSceneChangeBuffer"]);
    // A level is the coarsest if the field above it is said to be as wide as its own. After a cut,
    // vectors of the previous picture say nothing about this one.
    if (a.AreValid())
        Search(dispatch, first, second, field, history, info, {},
               {.isCoarsest = coarserWidth == field.Width(), .knowsHistory = !isCut});
}

void SearchWithModel(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows first = PictureAt(a, "firstImageY"), second = PictureAt(a, "secondImageY");
    const auto field = FieldOf<Vector>(a, "inOutMotionVectors");
    const auto history = FieldOf<Vector>(a, "inOutMotionVectorsHist");
    const auto info = FieldOf<uint32_t>(a, "inOutMotionVectorsAddInfo");
    const auto moved = FirstOf<std::array<float, 2>>(a["globalCoeffs"]);
    const bool isCut = IsCut(a["pSceneChangeBuffer"]);
    const int32_t findsHalves = a["isHalfPelOutput"], hasPredictor = a["useInitialPredictor"];
    if (!a.AreValid()) return;
    // The model is rounded to whole pixels, the unit of Try. Without an initial predictor the
    // level is searched as the coarsest one.
    Search(dispatch, first, second, field, history, info,
           {int16_t(std::lround(moved[0])), int16_t(std::lround(moved[1]))},
           {.isCoarsest = hasPredictor == 0, .findsHalves = findsHalves != 0, .knowsHistory = !isCut});
}

/// Vector median: of nine neighbours, the one that is closest to the others.
void FilterVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const auto in = FieldOf<Vector>(a, "inMotionVectors"), out = FieldOf<Vector>(a, "outMotionVectors");
    const auto inInfo = FieldOf<uint32_t>(a, "inVectorsAddInfo"),
               outInfo = FieldOf<uint32_t>(a, "outVectorsAddInfo");
    if (!a.AreValid()) return;
    for (int32_t y = 0; y < in.Height(); ++y)
        for (int32_t x = 0; x < in.Width(); ++x) {
            std::array<Vector, 9> near;
            // Index 4 is the block itself, so its own vector is among the nine.
            for (int32_t i = 0; i < 9; ++i) near[size_t(i)] = in(x + i % 3 - 1, y + i / 3 - 1);
            const auto farness = [&](const Vector& vector) {
                int sum = 0;
                for (const Vector& other : near) sum += DistanceOf(vector, other);
                return sum;
            };
            // Keep the block's own vector unless another one is better.
            Vector best = in(x, y);
            // If eight equal vectors surround one at distance d, its sum is 8 * d and theirs is d,
            // so it is replaced. With equal sums the block's own vector stays.
            int least = farness(best);
            for (const Vector& vector : near)
                if (const int sum = farness(vector); sum < least) {
                    least = sum;
                    best = vector;
                }
            // Results go to another field, so later blocks still compare the unfiltered vectors.
            out(x, y) = best;
            outInfo(x, y) = inInfo(x, y);
        }
}

/// Splits each block into quarters, which take the best vector of their neighbourhood, or the block's own.
void RefineVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    // OlderRefineOnce only takes the vector of the quarter's own block; the other kernels also try
    // three neighbours. Whether there is a gain decides the names of the arguments as well.
    const bool isAdvanced = dispatch.kernel->name != KernelName::OlderRefineOnce,
               hasGain = a.Has("inputVectorsGain");
    const ByteRows first = PictureAt(a, "firstImage"), second = PictureAt(a, "secondImage");
    // The input has a vector for each block of 16 pixels, the output one for each quarter of 8, so
    // the two have separate sizes and pitches.
    const auto in = FieldOf<Vector>(a, hasGain ? "pInMotionVectors" : "inMotionVectors", "16");
    const auto out = FieldOf<Vector>(a, hasGain ? "pOutMotionVectors" : "outMotionVectors");
    const auto outInfo = FieldOf<uint32_t>(a, hasGain ? "pOutVectorsAddInfo" : "outVectorsAddInfo");
    const int32_t gain = hasGain ? int32_t(a["inputVectorsGain"]) : 1;
    if (!a.AreValid()) return;
    // Here a thread handles one quarter, so offset and size need no division.
    const auto left = int32_t(dispatch.offset[0]), top = int32_t(dispatch.offset[1]);
    const int32_t right = std::min(left + int32_t(dispatch.block.globalSize[0]), out.Width());
    const int32_t bottom = std::min(top + int32_t(dispatch.block.globalSize[1]), out.Height());
    if (right <= left || bottom <= top) return;
    constexpr int32_t kQuarter = kBlock / 2;
    ForEachBand(uint32_t(bottom - top), uint32_t(right - left) * 256, [&](uint32_t begin, uint32_t end) {
        for (int32_t y = top + int32_t(begin); y < top + int32_t(end); ++y)
            for (int32_t x = left; x < right; ++x) {
                // Picks the neighbours on the side where the quarter lies. Quarter x = 5 is the
                // right half of block 2, so u = 1 selects block 3; x = 4 would select block 1.
                const int32_t u = x % 2 == 0 ? -1 : 1, v = y % 2 == 0 ? -1 : 1;
                const std::array near{in(x / 2, y / 2), in(x / 2 + u, y / 2), in(x / 2, y / 2 + v),
                                      in(x / 2 + u, y / 2 + v)};
                Vector best = near[0];
                uint32_t least = UINT32_MAX;
                // The block's own vector comes first and stays if a neighbour's is only equally
                // good.
                for (const Vector& vector : std::span(near).first(isAdvanced ? near.size() : 1)) {
                    // With a gain of 1 the vectors are in half pixels and are halved for the
                    // comparison. With another gain they are used as whole pixels, and the result
                    // is multiplied at the end.
                    const Vector pixels = gain == 1 ? vector / 2 : vector;
                    const uint32_t difference =
                        DifferenceOf(first, second, x * kQuarter, y * kQuarter, kQuarter, pixels, least);
                    if (difference >= least) continue;
                    least = difference;
                    best = vector;
                }
                out(x, y) = best * gain;
                // The stored difference belongs to the chosen vector and covers only the quarter's
                // 8 x 8 pixels.
                outInfo(x, y) = least;
            }
    });
}

/// Scales the previous picture's global motion to the smallest level of the next one.
void StartModel(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const Buffer model = a["globalCoeffs"];
    const bool isCut = IsCut(a["pSceneChangeBuffer"]);
    const int32_t levels = a["level"];
    std::array<float, 3> values{};
    if (!a.AreValid() || model.memory.size() < sizeof(values)) return;
    std::memcpy(values.data(), model.memory.data(), sizeof(values));
    // Each level halves the motion, so five levels divide by 16, and 32 pixels become 2. After a
    // cut the model starts from zero.
    for (float& value : values) value = isCut ? 0 : std::ldexp(value, 1 - levels);
    std::memcpy(model.memory.data(), values.data(), sizeof(values));
}

/// Adds to the histogram of vectors. It isn't cleared here, since groups of threads run in any order.
void CountVectors(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const auto vectors = FieldOf<Vector>(a, "pInMotionVectors");
    const std::span counts = WordsOf(a["pHistogram"]), sum = WordsOf(a["pSumWeightsGlobalBuf"]);
    const int32_t across = a["maxHorzVector"], down = a["maxVertVector"], pitch = a["histogramPitch"];
    // Rows for vertical motion from -down to down are needed, which makes 2 * down + 1. The pitch
    // counts words, not bytes.
    if (!a.AreValid() || counts.size() < size_t(pitch) * size_t(2 * down + 1) || sum.empty()) return;
    // Old counts would be mixed into this picture's model, so they are reported; counting
    // continues nevertheless.
    if (sum[0] != 0 || std::ranges::any_of(counts, [](uint32_t count) { return count != 0; }))
        dispatch.work.Report(FaultKind::BadArgument, uint32_t(dispatch.kernel->name),
                             "the histogram holds old counts");
    for (int32_t y = 0; y < vectors.Height(); ++y)
        for (int32_t x = 0; x < vectors.Width(); ++x) {
            const Vector vector = vectors(x, y);
            // Vectors that are too long for the histogram are counted here too, so the model's
            // share refers to all blocks.
            ++sum[0];
            if (std::abs(vector.x) > across || std::abs(vector.y) > down) continue;
            // The shift makes negative vectors valid indexes. For (-3, 2) with 8 across, 4 down
            // and a pitch of 17, the index is 6 * 17 + 5 = 107.
            ++counts[size_t(vector.y + down) * size_t(pitch) + size_t(vector.x + across)];
        }
}

/// The global motion: that of most blocks.
void FindModel(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const std::span counts = WordsOf(a["pHistogram"]), sum = WordsOf(a["pSumWeight"]);
    const Buffer model = a["pTrCoeffs"];
    const int32_t width = a["histogramWidth"], height = a["histogramHeight"], pitch = a["histogramPitch"],
                  across = a["maxHorzVector"], down = a["maxVertVector"];
    std::array<float, 3> best{};
    if (!a.AreValid() || counts.size() < size_t(pitch) * size_t(height) || sum.empty() ||
        model.memory.size() < sizeof(best))
        return;
    // With an empty histogram no sum exceeds 0, and the model stays zero.
    uint32_t most = 0;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            // Adds up 3 x 3 neighbouring vectors, fewer at the edges, since noise spreads one
            // motion over several entries.
            uint32_t all = 0;
            float right = 0, below = 0;
            for (int32_t v = std::max(y - 1, 0); v <= std::min(y + 1, height - 1); ++v)
                for (int32_t u = std::max(x - 1, 0); u <= std::min(x + 1, width - 1); ++u) {
                    const uint32_t count = counts[size_t(v) * size_t(pitch) + size_t(u)];
                    all += count;
                    // Weighting by the counts gives fractions of a step: 30 blocks with 2 and 10
                    // with 3 yield 90 / 40 = 2.25.
                    right += float(count) * float(u - across);
                    below += float(count) * float(v - down);
                }
            // Of equal sums the first one stays. This also keeps `all` above 0 for the divisions
            // that follow.
            if (all <= most) continue;
            most = all;
            // The third value is the share of blocks that support this motion; the maximum
            // prevents a division by zero.
            best = {right / float(all), below / float(all), float(all) / float(std::max(sum[0], 1u))};
        }
    std::memcpy(model.memory.data(), best.data(), sizeof(best));
}

// Older and newer kernels share functions where possible. Most differences come from their
// arguments, but RefineVectors also looks at the kernel's name, so a new entry for it needs a
// check there.
constexpr ComputeProgram kMotionPrograms[] = {
    {KernelName::HalvePicture, ScalePyramid},        {KernelName::OlderSearchAlone, SearchAlone},
    {KernelName::OlderSearch, SearchWithHistory},    {KernelName::OlderFilterVectors, FilterVectors},
    {KernelName::OlderRefineOnce, RefineVectors},    {KernelName::OlderRefineVectors, RefineVectors},
    {KernelName::NewerSearchAlone, SearchAlone},     {KernelName::NewerSearch, SearchWithModel},
    {KernelName::NewerFilterVectors, FilterVectors}, {KernelName::NewerRefineOnce, RefineVectors},
    {KernelName::NewerRefineVectors, RefineVectors}, {KernelName::FindMotionModel, FindModel},
    {KernelName::StartMotionModel, StartModel},      {KernelName::CountVectors, CountVectors},
};

}  // namespace

const std::span<const ComputeProgram> kMotionKernels = kMotionPrograms;

}  // namespace sim
