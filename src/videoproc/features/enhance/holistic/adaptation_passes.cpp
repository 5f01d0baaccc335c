/*
 * Prepares and dispatches compute shaders that reduce blocking, banding and mosquito noise, and
 * that sample a picture's spectrum. A typical function fills a constant record, lists its buffers
 * in the order the shader expects, works out the thread groups and hands all this to RunOn, which
 * adds the fixed facts from kRows. Results pass from one shader to the next in surfaces that the
 * caller owns, so the caller must keep the order: maps are written first, then refined, then used
 * to draw. Nothing is remembered here between calls. Pitches and positions are in bytes, words or
 * map values depending on the record, so units change at nearly every call.
 */
#include "videoproc/features/enhance/holistic/adaptation_passes.h"

#include <algorithm>
#include <complex>
#include <initializer_list>
#include <numbers>
#include <span>
#include <vector>

#include "gpu/pass_tags.h"
#include "gpu/surface_lock.h"
#include "programs/shaders/adaptation_records.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"

// Each function runs one compute shader. `kRows` tells how, and its record in
// `programs/shaders/adaptation_records.h` what the constants mean.

namespace mmd {
namespace {

/// How a shader is run.
struct AdaptationRow {
    // The key for RowOf. Each shader has just one row, since the search stops at the first match.
    Shader shader;
    uint32_t tag;                     ///< the kind of pass, for tools
    std::array<uint16_t, 2> threads;  ///< of a group, across and down
    // In the order of the memory list given to RunOn. Unused places stay 0. A shader with more
    // than five buffers needs a longer array, because RunOn steps through it without a check.
    std::array<uint8_t, 5> elements;  ///< the bytes of an element in each of its buffers
    // Ignored for shaders that run without an image. FindFlatChroma and DrawSmoothChroma do read
    // one, and rely on this default.
    PassImage image = ComputePass::kWords;
};
// A texel holds 16 bytes, so one read gives 16 pixels of luma in a row.
constexpr PassImage kWordsInFours = IntegerImage(HwFormat::R32G32B32A32);
// A texel holds four bytes, which is why CountBlockEdges passes its right limit divided by 4.
constexpr PassImage kBytesInABorder = IntegerImage(HwFormat::R8G8B8A8, /*hasBorder=*/true);
// Shader, kind of pass, threads of a group, bytes of an element in each buffer, and format of the image.
constexpr AdaptationRow kRows[] = {
    {Shader::CopyRows, 0, {1, 1}, {16}, kWordsInFours},
    {Shader::FindFlatBlocks, pass_tag::kFalseContours, {16, 16}, {4, 4}, kWordsInFours},
    {Shader::DrawSmoothAreas, pass_tag::kFalseContours, {16, 4}, {4, 4, 4, 1}, kWordsInFours},
    {Shader::WeakenForDrawings, pass_tag::kFalseContours, {256, 1}, {4, 4, 4}},
    {Shader::SmoothFlatBlocks, pass_tag::kFalseContours, {16, 16}, {4, 4}},
    {Shader::FindFlatChroma, pass_tag::kFalseContours, {16, 16}, {4}},
    {Shader::DrawSmoothChroma, pass_tag::kFalseContours, {16, 4}, {4, 4, 1}},
    {Shader::MeasureBlockEdges, pass_tag::kSmoothBlocks, {8, 8}, {4, 4, 4, 4, 4}},
    {Shader::CompareBlockEdges, pass_tag::kSmoothBlocks, {8, 8}, {4, 4, 4, 4}},
    {Shader::CopyBothPlanes, pass_tag::kSmoothBlocks, {8, 8}, {4, 4, 4, 4}},
    {Shader::SmoothLeftEdges, pass_tag::kSmoothBlocks, {8, 8}, {4, 4, 4, 4}},
    {Shader::SmoothUpperEdges, pass_tag::kSmoothBlocks, {8, 8}, {4, 4, 4, 4}},
    {Shader::TakeSamples, pass_tag::kFilmNoise, {16, 16}, {4, 1}},
    {Shader::FindSpectra, pass_tag::kFilmNoise, {64, 1}, {1, 1, 1}},
    {Shader::FindMeanPower, pass_tag::kFilmNoise, {1, 128}, {1, 1}},
    {Shader::FindEdges, pass_tag::kEdgeNoise, {64, 4}, {4, 1, 1}},
    {Shader::SpreadEdges, pass_tag::kEdgeNoise, {16, 16}, {1, 1}},
    {Shader::FindTexture, pass_tag::kEdgeNoise, {64, 4}, {1, 1, 1}},
    {Shader::FindNoisyPixels, pass_tag::kEdgeNoise, {64, 4}, {1, 1, 1, 1, 1}},
    {Shader::AverageNoise, pass_tag::kEdgeNoise, {64, 4}, {4, 4, 4, 4}},
    {Shader::CountBlockEdges, pass_tag::kNoiseLevel, {1, 256}, {4}, kBytesInABorder},
};
// The shader must have a row in kRows: the result of the search is dereferenced as it is. A new
// shader therefore needs its row before a function here may run it.
constexpr const AdaptationRow& RowOf(Shader shader) {
    return *std::ranges::find(kRows, shader, &AdaptationRow::shader);
}

/// A buffer that a shader reads or, with `isWritten`, writes.
struct Memory {
    // Must not be null for the first buffer of a list, as RunOn finds the device through its
    // owner.
    const HwSurface* plane;
    // False by default, so that a bare {&luma} in a list means a buffer that is only read.
    bool isWritten = false;
};

/// Runs a shader by its row. `record`: constants; `memory`: buffers in its order; `image`: null without one.
template <typename Record>
Status RunOn(Shader shader, const Record& record, std::initializer_list<Memory> memory,
             const std::array<uint32_t, 2>& groups, const HwSurface* image = nullptr,
             const std::source_location& place = std::source_location::current()) {
    const AdaptationRow& row = RowOf(shader);
    // The device comes from the first buffer, so the list can't be empty, and all surfaces have to
    // belong to that device.
    ComputePass pass(memory.begin()->plane->owner->Surface().Device(), shader, row.tag);
    pass.Constants(record).ReportsSizesOnly();  // they expect zeros for other facts about the dispatch
    // Counts rows of threads, not of groups. WeakenForDrawings has 1 group of 1 row and reports
    // one dimension; FindMeanPower also has 1 group down, but of 128 rows, and reports two.
    if (groups[1] * row.threads[1] == 1) pass.ReportsOneDimension();  // as for any single row of threads
    if (image) pass.Image(*image, row.image);
    // Moves on by one for each buffer below, as only the chosen branch of the conditional is
    // evaluated. Swapping two buffers in a list without swapping their sizes in kRows would bind
    // them with the wrong element size.
    const uint8_t* elementBytes = row.elements.data();
    for (const auto& [plane, isWritten] : memory)
        isWritten ? pass.Writes(*plane, *elementBytes++) : pass.Reads(*plane, *elementBytes++);
    // The default argument of place is evaluated where RunOn is called, so it names the function
    // in this file that started the pass, not RunOn itself.
    return pass.Run(groups, row.threads, /*layers=*/1, place);
}

/// The groups that cover an area, of which each thread does `perThread`.
std::array<uint32_t, 2> GroupsFor(Shader shader, uint32_t width, uint32_t height,
                                  const std::array<uint32_t, 2>& perThread = {1, 1}) {
    // A group covers its threads times perThread. DrawSmoothAreas has 16 by 4 threads of 4 by 4
    // pixels, so 64 by 16 pixels a group, and a picture of 1920 by 1080 takes 30 by 68 groups.
    return CountGroups({width, height}, RowOf(shader).threads, perThread);
}
/// Groups of 64 by 4 threads that overlap: each writes `words` words of four pixels in a row, but reads more.
std::array<uint32_t, 2> OverlappingGroups(uint32_t width, uint32_t height, uint32_t words) {
    // The step between groups is words, not 64, and that makes them overlap across. A width of
    // 1920 is 480 words: with 62 words a group this takes 8 groups, the last one partly idle. Down
    // there is no overlap: 1080 lines take 270 groups of 4.
    return {static_cast<uint32_t>(DivideUp(DivideUp(width, 4), words)),
            static_cast<uint32_t>(DivideUp(height, 4))};
}

constexpr uint32_t kBlock = 8;  // pixels of a coded block, across and down

/// The factors of a radix-4 Fourier transform of 256 samples.
std::vector<std::complex<float>> SpectrumFactors() {
    // Appends the stages one after another: 3, 12, 48 and 192 factors, 255 in all, so the stage of
    // a given length begins at index length / 4 - 1. Part 0 is left out because its factor is 1
    // for every k. For length 16, k = 1 and part = 2 the angle is -2 pi * 2 / 16, or -pi / 4. The
    // shader reads them by position, so the order of the loops matters.
    std::vector<std::complex<float>> factors;
    for (const int length : {4, 16, 64, 256})
        for (int k = 0; k < length / 4; ++k)
            for (int part = 1; part < 4; ++part)
                factors.push_back(
                    std::polar(1.0f, -2 * std::numbers::pi_v<float> * static_cast<float>(part * k) /
                                         static_cast<float>(length)));
    return factors;
}

}  // namespace

/// Copies the edges of a part, outside of its whole groups of 4 by 4 pixels: other shaders leave them out.
Status CopyRim(const HwSurface& target, const HwSurface& source, const PlanePart& part) {
    // A part from column 2 to 1918 has an inner part from 4 to 1916, which leaves two columns on
    // each side. The side bands have the full height and the other two the full width, so corners
    // are copied twice, with the same pixels.
    const PlanePart inner = WholeFours(part);
    // Left, right, above and below the inner part.
    const PlanePart bands[] = {{part.left, part.top, inner.left, part.bottom},
                               {inner.right, part.top, part.right, part.bottom},
                               {part.left, part.top, part.right, inner.top},
                               {part.left, inner.bottom, part.right, part.bottom}};
    Status status = Status::Ok;
    for (const PlanePart& band : bands) {
        // A side that is already a multiple of four gives an empty band, which is skipped. After a
        // failure the remaining bands are skipped too, so the first error is the one returned.
        if (band.left >= band.right || band.top >= band.bottom || status != Status::Ok) continue;
        const SurfaceRect rect{static_cast<float>(band.left), static_cast<float>(band.top),
                               static_cast<float>(band.right), static_cast<float>(band.bottom)};
        // Source and target rectangles are the same, so this copies pixels one to one and in
        // place, without scaling.
        status = ScalePlane(target, source, rect, rect);
    }
    return status;
}

/// Copies a plane into linear memory, for the CPU to read.
Status CopyRows(const HwSurface& target, const HwSurface& source) {
    constexpr uint32_t kElement = 16;  // bytes that each thread copies; `pitch` counts such elements
    // Its right edge is in bytes, so a plane 1920 bytes wide needs 120 threads a row. Groups of
    // this shader have a single thread, which is why the counts of elements and rows serve
    // directly as the counts of groups below.
    const PlanePart part = WholePlanePart(source, target);
    return RunOn(Shader::CopyRows,
                 records::CopyRows{.picture = {source.GetWidthInFormat(HwFormat::R8), source.height},
                                   .pitch = WordsOf(BytePitch(target), kElement)},
                 {{&target, true}}, {WordsOf(part.right, kElement), part.bottom}, &source);
}

Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, uint32_t right, uint32_t bottom) {
    // One column of groups serves one column of blocks, with a thread for each line: 1920 by 1080
    // pixels take 240 by 5 groups. The maximum keeps at least one group across when the area is
    // narrower than a block.
    return RunOn(Shader::CountBlockEdges, records::CountBlockEdges{{right / 4, bottom}}, {{&count, true}},
                 GroupsFor(Shader::CountBlockEdges, std::max(right, kBlock) / kBlock, bottom), &luma);
}

Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const PlanePart& part,
                      uint32_t strength) {
    // Only whole blocks count: a width of 1918 gives 239 blocks, and the last 6 columns get no
    // values in the maps.
    const uint32_t across = part.Width() / kBlock, down = part.Height() / kBlock;
    // Serves both passes, as each gives a thread to a block and both have groups of 8 by 8
    // threads. If one row of kRows changes, this can't be shared any more.
    const std::array<uint32_t, 2> groups = GroupsFor(Shader::MeasureBlockEdges, across, down);
    const Status status = RunOn(Shader::MeasureBlockEdges,
                                records::MeasureBlockEdges{.width = part.Width(),
                                                           .height = part.Height(),
                                                           .pitch = BytePitch(luma),
                                                           .left = part.left,
                                                           .top = part.top,
                                                           .strength = strength},
                                {{&luma},
                                 {maps.strengths[0], true},
                                 {maps.strengths[1], true},
                                 {maps.steps[0], true},
                                 {maps.steps[1], true}},
                                groups);
    // The second pass reads the steps that the first one wrote, so after a failure it would work
    // on old or unset maps.
    if (status != Status::Ok) return status;
    return RunOn(Shader::CompareBlockEdges, records::CompareBlockEdges{.across = across, .down = down},
                 {{maps.steps[0]}, {maps.steps[1]}, {maps.artefacts[0], true}, {maps.artefacts[1], true}},
                 groups);
}

/// Copies luma and chroma of a part, up to the end of the last word of four pixels.
Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source, const PlanePart& part) {
    // The width reaches from the left edge to the end of the last word: with left 8 and right 1918
    // it is 4 * 480 - 8 = 1912. Only the pitches of luma are passed, and the shader uses them for
    // chroma too.
    return RunOn(Shader::CopyBothPlanes,
                 records::CopyBothPlanes{.width = 4 * WordsOf(part.right) - part.left,
                                         .height = part.Height(),
                                         .sourcePitch = BytePitch(source.luma),
                                         .targetPitch = BytePitch(target.luma),
                                         .left = part.left,
                                         .top = part.top},
                 {{&source.luma}, {&target.luma, true}, {&source.chroma}, {&target.chroma, true}},
                 GroupsFor(Shader::CopyBothPlanes, part.Width(), part.Height(), /*perThread=*/{4, 1}));
}

Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& strengths,
                        const PlanePart& part, bool areUpper, uint32_t mode) {
    // Needs the strengths and artefacts that FindBlockEdges made for the same part and the same
    // kind of edge: index 0 of each pair for left edges, 1 for upper ones. Groups are counted with
    // the row of SmoothLeftEdges in both cases, which holds as long as both shaders have equal
    // groups.
    return RunOn(areUpper ? Shader::SmoothUpperEdges : Shader::SmoothLeftEdges,
                 records::SmoothBlockEdges{.width = part.Width(),
                                           .height = part.Height(),
                                           .pitch = BytePitch(picture.luma),
                                           .left = part.left,
                                           .top = part.top,
                                           .mode = mode},
                 {{&picture.luma, true}, {&picture.chroma, true}, {&strengths}, {&artefacts}},
                 GroupsFor(Shader::SmoothLeftEdges, part.Width() / kBlock, part.Height() / kBlock));
}

/// Measures the mean and the range of 4 by 4 pixels. A thread group does 224 by 56 pixels.
Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength) {
    // The last two values are the right and bottom edges, which for a whole plane are its width
    // and height.
    const auto [left, top, width, height] = WholePlanePart(luma);
    // Groups down come in fours, each four covering 224 lines: 1080 lines give 5 * 4 = 20 groups,
    // and 100 lines still give 4. The map pitch goes from 32-bit values to bytes: a width of 1920
    // gives 512 values, or 2048 bytes.
    return RunOn(
        Shader::FindFlatBlocks,
        records::FindFlatBlocks{.width = width, .height = height, .mapPitch = 4 * FlatMapPitch(width)},
        {{&map, true}, {&strength}}, {(width + 223) / 224, (height + 223) / 224 * 4}, &luma);
}

/// Smooths the means of blocks with banding. A thread group does 56 by 13 blocks.
Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const FlatMapSize& size) {
    const auto& [across, down, pitch] = size;
    // Sizes are in blocks, not pixels. Luma of 1920 by 1080 has 480 by 270 blocks, which take 9 by
    // 21 groups. The pitch must be the one FindFlatBlocks used, or rows of the map are read from
    // the wrong place.
    return RunOn(Shader::SmoothFlatBlocks,
                 records::SmoothFlatBlocks{.across = across, .down = down, .mapPitch = 4 * pitch},
                 {{&map}, {&smoothMap, true}}, {(across + 55) / 56, (down + 12) / 13});
}

Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const PlanePart& part,
                       uint32_t mapPitch, uint32_t mode) {
    // Groups are counted for the whole plane even if the part is smaller; the part only reaches
    // the shader as limits. Its left and right are in words of four pixels but its top and bottom
    // in lines, so a left edge that isn't a multiple of four would be moved by the division.
    const PlanePart whole = WholePlanePart(luma);
    return RunOn(Shader::DrawSmoothAreas,
                 records::DrawSmoothAreas{.mapPitch = 4 * mapPitch,
                                          .width = whole.right,
                                          .height = whole.bottom,
                                          .pitch = BytePitch(target),
                                          .left = part.left / 4,
                                          .right = part.right / 4,
                                          .top = part.top,
                                          .bottom = part.bottom,
                                          .mode = mode},
                 {{&map}, {&noise}, {&strength}, {&target, true}},
                 GroupsFor(Shader::DrawSmoothAreas, whole.right, whole.bottom, /*perThread=*/{4, 4}), &luma);
}

/// Measures the mean and the range of 4 by 4 samples of U and V.
Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma) {
    // The width is in bytes, two for each pair of U and V. A thread does 16 bytes by 4 lines,
    // which is two blocks of 4 by 4 samples. As a block has two values in the map, the pitch works
    // out as for luma: 1920 bytes make 480 values.
    const auto [left, top, width, height] = WholePlanePart(chroma);
    return RunOn(
        Shader::FindFlatChroma,
        records::FindFlatBlocks{.width = width, .height = height, .mapPitch = 4 * FlatMapPitch(width)},
        {{&map, true}}, GroupsFor(Shader::FindFlatChroma, width, height, /*perThread=*/{16, 4}), &chroma);
}

Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, uint32_t strength) {
    const auto [left, top, width, height] = WholePlanePart(chroma);
    // Shares the record of luma, but fills it differently: strength goes in as a constant, where
    // luma takes it from a buffer, and left and top are not set, as the whole plane is drawn.
    return RunOn(Shader::DrawSmoothChroma,
                 records::DrawSmoothAreas{.mapPitch = 4 * mapPitch,
                                          .width = width,
                                          .height = height,
                                          .strength = strength,
                                          .pitch = BytePitch(target),
                                          .right = width / 2,  // counts pairs of U and V
                                          .bottom = height},
                 {{&map}, {&noise}, {&target, true}},
                 GroupsFor(Shader::DrawSmoothChroma, width, height, /*perThread=*/{8, 4}), &chroma);
}

Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         uint32_t wanted) {
    // A single group does all the work. The result stays in a surface that FindFlatBlocks and
    // DrawSmoothAreas read, so this has to run before them, and the CPU needn't wait for the
    // value. The history must survive from picture to picture.
    return RunOn(Shader::WeakenForDrawings, records::WeakenForDrawings{.strength = wanted},
                 {{&counts}, {&strength, true}, {&history, true}}, {1, 1});
}

Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const EdgeMapSize& size, const std::array<int32_t, 3>& thresholds) {
    // The record has unsigned members; the cast keeps the bits of a negative threshold.
    const auto threshold = [&](size_t i) { return static_cast<uint32_t>(thresholds[i]); };
    // A width of 1918 gives 480 columns of words, with 2 pixels missing in the last one. Maps have
    // a byte for each pixel, so their pitches in bytes are divided by 4 to count words.
    return RunOn(Shader::FindEdges,
                 records::FindEdges{.thirdThreshold = threshold(2),
                                    .firstThreshold = threshold(0),
                                    .secondThreshold = threshold(1),
                                    .columns = WordsOf(size.width),
                                    .missing = 4 * WordsOf(size.width) - size.width,
                                    .rows = size.height,
                                    .pitch = WordPitch(luma),
                                    .mapPitch = size.pitch / 4,
                                    .halfPitch = size.halfPitch / 4},
                 {{&luma}, {&edges, true}, {&halfEdges, true}},
                 OverlappingGroups(size.width, size.height, /*words=*/62));
}

/// Widens strong edges to where compression leaves noise around them.
Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const EdgeMapSize& size) {
    // A thread does a word of four map bytes. For 1918 by 1080 pixels the half width is 960, which
    // makes 240 columns, and there are 540 rows. Both maps have half the size and so share a
    // pitch.
    const uint32_t columns = size.HalfWidth() / 4, rows = (size.height + 1) / 2;
    return RunOn(
        Shader::SpreadEdges,
        records::SpreadEdges{
            .columns = columns, .rows = rows, .pitch = size.halfPitch / 4, .targetPitch = size.halfPitch / 4},
        {{&halfEdges}, {&spread, true}}, GroupsFor(Shader::SpreadEdges, columns, rows));
}

Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const EdgeMapSize& size) {
    // Columns are words, while the groups below are counted in pixels: a group does 512 by 32 of
    // them, so 1920 by 1080 takes 4 by 34 groups.
    const uint32_t columns = WordsOf(size.width);
    return RunOn(
        Shader::FindTexture,
        records::FindTexture{
            .columns = columns, .rows = size.height, .edgeColumns = columns, .mapPitch = size.pitch / 4},
        {{&edges}, {&texture, true}, {&statistics, true}},
        GroupsFor(Shader::FindTexture, size.width, size.height, /*perThread=*/{8, 8}));
}

Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const EdgeMapSize& size,
                       int32_t threshold) {
    // Three of the maps have a byte for each pixel and share this pitch in words; spread is the
    // one of half the size. The pass also writes statistics, which FindTexture writes too, so
    // FindTexture must come first.
    const uint32_t pitch = size.pitch / 4;
    return RunOn(Shader::FindNoisyPixels,
                 records::FindNoisyPixels{.columns = WordsOf(size.width),
                                          .rows = size.height,
                                          .edgePitch = pitch,
                                          .halfPitch = size.halfPitch / 4,
                                          .texturePitch = pitch,
                                          .threshold = static_cast<uint32_t>(threshold),
                                          .pitch = pitch},
                 {{&edges}, {&spread}, {&noisy, true}, {&texture}, {&statistics, true}},
                 OverlappingGroups(size.width, size.height, /*words=*/60));
}

Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    const HwSurface& weights, const PlanePart& part, const NoiseAverage& average) {
    // Turns the first pixel of the part into an offset in words: with a pitch of 2048, top 8 and
    // left 16 it is 16400 / 4 = 4100. It serves the map as well, since that has a byte for each
    // pixel like luma. The left edge must be a multiple of four to give an exact word.
    const auto offset = [&](uint32_t pitch) { return WordsOf(pitch * part.top + part.left); };
    const uint32_t sourcePitch = BytePitch(source), targetPitch = BytePitch(target);
    const PlanePart whole = WholePlanePart(source);
    return RunOn(
        Shader::AverageNoise,
        records::AverageNoise{.sourceOffset = offset(sourcePitch),
                              .mapOffset = offset(average.mapPitch),
                              .targetOffset = offset(targetPitch),
                              .columns = WordsOf(part.Width()),
                              .rows = part.Height(),
                              .sourcePitch = WordsOf(sourcePitch),
                              .mapPitch = average.mapPitch / 4,
                              .targetPitch = WordsOf(targetPitch),
                              .gain = average.gain,
                              .curves = average.isSecond ? 48u : 32u,  // where they begin in `weights`
                              .mode = average.mode,
                              .left = part.left / 4,
                              .top = part.top},
        {{&source}, {&noisy}, {&weights}, {&target, true}}, OverlappingGroups(whole.right, whole.bottom, 62));
}

/// Writes the factors into `factors`, once, as they never change.
Status EnsureSpectrumFactors(GpuDevice& device, OwnedSurface& factors) {
    // An existing surface counts as filled, so the device and contents are not checked again.
    if (factors) return Status::Ok;
    const std::vector<std::complex<float>> values = SpectrumFactors();
    const std::span<const std::byte> bytes = std::as_bytes(std::span(values));
    // The 255 factors of 8 bytes each make a single row of 2040 bytes.
    Status status = CreateSurface(device, factors, static_cast<uint32_t>(bytes.size()), 1, SurfaceFormat::X8,
                                  kWrittenByCpu);
    if (status != Status::Ok) return status;
    status = WriteBytes(*factors, bytes);
    // Without this, the next call would find a surface, take it as filled, and the transform would
    // run with unset factors.
    if (status != Status::Ok) factors.reset();
    return status;
}

/// Takes 256 pixels of each of 128 lines.
Status TakeSpectrumSamples(const HwSurface& samples, const HwSurface& luma, uint32_t right, uint32_t bottom) {
    // The groups are fixed, whatever the size of the picture, as the number of samples is. The
    // right and bottom edges only tell the shader where it may sample.
    return RunOn(Shader::TakeSamples,
                 records::TakeSamples{.pitch = WordPitch(luma), .width = right, .height = bottom},
                 {{&luma}, {&samples, true}}, {4, 16});
}

/// Makes the spectrum of each line of samples.
Status FindSpectra(const HwSurface& spectra, const HwSurface& samples, const HwSurface& factors) {
    // These two shaders have constants, but don't read them.
    return RunOn(Shader::FindSpectra, programs::Unread<1>(), {{&samples}, {&spectra, true}, {&factors}},
                 {128, 1});
}

Status FindMeanPower(const HwSurface& power, const HwSurface& spectra) {
    // Comes last, after TakeSpectrumSamples and FindSpectra, whose output it reads.
    return RunOn(Shader::FindMeanPower, programs::Unread<1>(), {{&spectra}, {&power, true}}, {128, 1});
}

}  // namespace mmd
