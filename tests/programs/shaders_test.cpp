#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "support/raw_programs.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/stabilize/block_search.h"
#include "videoproc/features/stabilize/motion_refinement.h"
#include "videoproc/features/stabilize/search_levels.h"
#include "videoproc/jobs/job_executor.h"
#include "videoproc/scaling/substream_blend.h"

// The offsets and values that shaders get, as numbers, because the shaders of real GPUs depend on them.
// Pictures have 320 x 192 pixels.

namespace mmd::sent_shaders_test {
namespace {

// Numbers of the shaders, which are the same on all GPUs, and of the jobs that run them.
constexpr uint32_t kCountBlockLumas = 14, kJoinBlockCounts = 15, kSumBlockCounts = 16, kOverlayOnYuy2 = 27,
                   kCountColors = 55, kPackColorCounts = 56, kLearnSkin = 57, kFindSkinColors = 58,
                   kChangeColors = 59, kSearchLargeBlocks = 74, kMeasureRows = 82, kFindDarkLines = 84,
                   kSearchSmallBlocks = 85, kFindFlatBlocks = 87, kDrawSmoothAreas = 88,
                   kWeakenForDrawings = 89, kMeasureBlockEdges = 93, kCompareBlockEdges = 94,
                   kCopyBothPlanes = 95, kSmoothLeftEdges = 96, kSmoothUpperEdges = 97, kSpreadField = 98,
                   kYuy2ToNv12 = 104, kCountLumas = 106, kMapLumas = 107, kScaleChroma = 108,
                   kMakeLumaTable = 109, kTakeSamples = 112, kFindEdges = 115, kSpreadEdges = 116,
                   kFindTexture = 117, kAverageNoise = 119, kRefineToHalfPixels = 122, kApplyBands = 123,
                   kAddFineBand = 124, kAddMiddleBand = 125, kAddCoarseBand = 126, kCompareFrames = 127,
                   kCountBlockEdges = 130, kDenoiseBlocks = 131, kAverageBlocks = 132, kCountZones = 158,
                   kEnhanceDelayed = 198;

/// The memory and the constants that a shader got.
struct Sent {
    struct Memory {
        uint64_t address = 0;
        std::vector<uint32_t> words{};
    };

    Sent(const RawProgram& program, const std::vector<uint32_t>& slots)
        : threads(program.Threads()),
          sizes(program.IsDraw() ? std::vector<uint32_t>{} : program.Constants(0)),
          constants(program.Constants(program.IsDraw() ? 0 : 1)),
          corners(program.IsDraw() ? program.VertexConstants() : std::vector<uint32_t>{}) {
        for (const uint32_t slot : slots) {
            const std::vector<uint32_t> place = program.Written(slot);
            memories[slot] = {place.at(0) | uint64_t{place.at(1) & 0xFFFF} << 32, program.Words(place)};
        }
    }

    std::array<uint32_t, 3> threads;
    std::vector<uint32_t> sizes;      ///< begin with the number of threads in x, y and z
    std::vector<uint32_t> constants;  ///< four for each register
    std::vector<uint32_t> corners;    ///< those of a draw's vertex shader
    std::map<uint32_t, Memory> memories;
};

/// A GPU that records what shaders get.
struct ShaderBed : FeatureBed {
    using FeatureBed::FeatureBed;

    /// The last run of each shader during `run`. `slots` lists the memory slots of a shader whose contents
    /// from before the run are copied.
    template <typename Run>
    std::map<uint32_t, Sent> Watch(const Run& run,
                                   const std::map<uint32_t, std::vector<uint32_t>>& slots = {}) {
        std::map<uint32_t, Sent> all;
        const ProgramWatch watch(bed, [&](const RawProgram& program) {
            const uint32_t shader = program.Number() - 1000;
            const auto wanted = slots.find(shader);
            if (program.Number() >= 1000)
                all.insert_or_assign(
                    shader, Sent(program, wanted != slots.end() ? wanted->second : std::vector<uint32_t>{}));
        });
        run();
        device.MainWriter()->SubmitCommitted();
        return all;
    }
    /// Runs the job of a single shader.
    Status Run(uint32_t job, const std::vector<VideoSurface*>& surfaces, std::vector<uint32_t> words = {}) {
        return ExecuteJob({device, job, surfaces, words});
    }
};

constexpr uint32_t Real(float number) { return std::bit_cast<uint32_t>(number); }

/// A constant register of a shader, with the first of its values, or with those of the following registers,
/// too.
struct Register {
    uint32_t shader, index;
    std::vector<uint32_t> words;
};
/// Fails if one of the shaders wasn't run, or has other values in these registers.
void Expect(const std::map<uint32_t, Sent>& sent, const std::vector<Register>& registers) {
    for (const auto& [shader, index, words] : registers) {
        SCOPED_TRACE(testing::Message() << "shader " << shader << ", register " << index);
        const auto found = sent.find(shader);
        ASSERT_NE(found, sent.end());
        const std::vector<uint32_t>& constants = found->second.constants;
        ASSERT_GE(constants.size(), 4 * index + words.size());
        for (size_t i = 0; i < words.size(); ++i) EXPECT_EQ(constants[4 * index + i], words[i]) << i;
    }
}

TEST(ShaderConstants, DynamicContrastGetsPictureSizesAndClearedHistory) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    DynamicContrast contrast(bed.device);
    const auto show = [&] {
        EXPECT_EQ(contrast.Process(*target, *picture, WholeRect(*picture), {}), Status::Ok);
    };
    Expect(bed.Watch(show), {{kMakeLumaTable, 3, {320 * 192}}});  // though there is no histogram yet
    // Luma is counted and mapped four bytes at a time: 320 / 4 = 80.
    const std::map<uint32_t, Sent> sent = bed.Watch(show);
    Expect(sent, {{kCountLumas, 1, {80, 192, 1}},
                  {kCountLumas, 2, {Real(1.0f / 80), Real(1.0f / 192), Real(1)}},  // the size of a step
                  {kCountLumas, 3, {0}},  // the area begins at column 0
                  {kMapLumas, 2, {80, 192, 1}},
                  {kMapLumas, 4, {target->MainPlane()->pitch / 4}},  // the target's pitch in 32-bit values
                  {kMakeLumaTable, 3, {320 * 192}}});                // pixels in the histogram
    // Other programs need memory of this size, whatever it contains.
    const Sent spacious = bed.Watch(show, {{kMakeLumaTable, {12, 13, 14}}}).at(kMakeLumaTable);
    for (const uint32_t slot : {12u, 13u}) EXPECT_EQ(spacious.memories.at(slot).words.size(), 1024u) << slot;
    EXPECT_GE(spacious.memories.at(14).words.size(), 4u);
    // For another video, the history of the table is empty.
    contrast.Restart();
    const Sent first = bed.Watch(show, {{kMakeLumaTable, {15}}}).at(kMakeLumaTable);
    const std::vector<uint32_t>& history = first.memories.at(15).words;
    EXPECT_GE(history.size(), 2052u);  // as many values as the shader reads
    EXPECT_TRUE(std::ranges::all_of(history, [](uint32_t word) { return word == 0; }));
}

TEST(ShaderConstants, DeblockingGetsSizesOfPicturesAndBlocks) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    Deblocker deblocker(bed.device);
    const std::map<uint32_t, Sent> sent = bed.Watch(
        [&] {
            // The first analysis counts edges of blocks, to choose a strength. The second one is given it.
            EXPECT_EQ(deblocker.Analyze(*picture, WholeRect(*picture), {}), Status::Ok);
            EXPECT_EQ(deblocker.Analyze(*picture, WholeRect(*picture), 0.5f), Status::Ok);
            EXPECT_EQ(deblocker.Run(*target, *picture, WholeRect(*picture), /*mode=*/3), Status::Ok);
        },
        {{kCountBlockEdges, {12}}});
    // 40 x 24 blocks of 8 x 8 pixels; a strength of 0.5 is 50, and the mode is 3.
    const uint32_t pitch = picture->MainPlane()->pitch;
    Expect(sent, {{kMeasureBlockEdges, 5, {320}},         // width
                  {kMeasureBlockEdges, 6, {192}},         // height
                  {kMeasureBlockEdges, 7, {pitch}},       // pitch in bytes
                  {kMeasureBlockEdges, 10, {50}},         // strength
                  {kCompareBlockEdges, 4, {40}},          // blocks in a row
                  {kCompareBlockEdges, 5, {24}},          // rows of blocks
                  {kCopyBothPlanes, 6, {pitch}},          // pitch
                  {kSmoothLeftEdges, 4, {320}},           // width
                  {kSmoothUpperEdges, 9, {3}},            // mode
                  {kCountBlockEdges, 0, {80, 192, 1}}});  // size in 32-bit values
    EXPECT_GE(sent.at(kCountBlockEdges).memories.at(12).words.size(), 2 * 320 + 1u);
    // Rows of 326 pixels are processed up to a whole 32-bit value, 328 pixels, which are 82 values.
    const OwnedSurface wide = bed.MakeLowContrast(90, 150, 326, 192);
    const Sent counted =
        bed.Watch([&] { EXPECT_EQ(deblocker.Analyze(*wide, WholeRect(*wide), {}), Status::Ok); },
                  {{kCountBlockEdges, {12}}})
            .at(kCountBlockEdges);
    EXPECT_EQ(counted.constants.at(0), 82u);
    EXPECT_EQ(counted.sizes.at(0), 41u);
    EXPECT_GE(counted.memories.at(12).words.size(), 2 * 328 + 1u);
}

TEST(ShaderConstants, DebandingGetsPictureSizeAndStrength) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    Debander debander(bed.device);
    const std::map<uint32_t, Sent> sent = bed.Watch(
        [&] {
            // The shaders use what they found in earlier pictures.
            for (int i = 0; i < 3; ++i)
                EXPECT_EQ(debander.Run(*target, *picture, WholeRect(*picture), {.strength = 60, .mode = 2}),
                          Status::Ok);
        },
        {{kFindFlatBlocks, {13}}});
    Expect(sent, {{kFindFlatBlocks, 2, {320}},      // width
                  {kFindFlatBlocks, 3, {192}},      // height
                  {kDrawSmoothAreas, 5, {320}},     // width
                  {kDrawSmoothAreas, 6, {192}},     // height
                  {kDrawSmoothAreas, 15, {2}},      // mode
                  {kWeakenForDrawings, 1, {60}}});  // strength
    // The strength is adapted to the picture, up to the one that was requested.
    const uint32_t strength = sent.at(kFindFlatBlocks).memories.at(13).words.at(0);
    EXPECT_GT(strength, 0u);
    EXPECT_LE(strength, 60u);
}

TEST(ShaderConstants, EdgeNoiseRemovalGetsPictureSizeAndThresholds) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150, 320, 288), target = bed.Target(320, 288);
    EdgeNoiseRemover remover(bed.device);
    const EdgeNoiseSettings settings{.removesNoise = true, .findsLowDetail = true, .strength = 0.6f};
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(remover.Estimate(*picture, WholeRect(*picture), settings), Status::Ok);
            EXPECT_EQ(remover.Apply(*target, *picture, WholeRect(*picture)), Status::Ok);
        }
    });
    Expect(sent, {{kTakeSamples, 2, {320}},  // width
                  {kTakeSamples, 4, {256}},  // samples of a line
                  {kFindEdges, 7, {80}},     // columns of 32-bit values
                  {kFindEdges, 9, {288}},    // rows
                  {kSpreadEdges, 7, {1}},    // four levels of edges, which are always these
                  {kSpreadEdges, 8, {7}},
                  {kSpreadEdges, 9, {35}},
                  {kSpreadEdges, 10, {78}},
                  {kFindTexture, 6, {Real(7)}},      // smallest difference that counts as texture
                  {kFindTexture, 8, {8}},            // size of the compression's blocks
                  {kFindTexture, 11, {Real(0.3f)}},  // always this
                  {kAverageNoise, 7, {80}},          // columns of 32-bit values
                  {kAverageNoise, 8, {288}},         // rows
                  {kAverageNoise, 13, {32}}});       // where the curve begins in the table of weights
    // The averaging shader needs the threads of a whole picture, whatever part of it is shown: 80 in a row,
    // rounded up to whole groups, and 288 rows. Only the constant has the part's 96 rows.
    const Sent part = bed.Watch([&] {
                             EXPECT_EQ(remover.Apply(*target, *picture, {0, 0, 160, 96}), Status::Ok);
                         })
                          .at(kAverageNoise);
    EXPECT_EQ((std::array{part.sizes.at(0), part.sizes.at(1)}), (std::array{128u, 288u}));
    EXPECT_EQ(part.constants.at(4 * 8), 96u);
}

TEST(ShaderConstants, ColorEnhancementGetsPlaneSizesAndSkinStrength) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    ColorEnhancer enhancer(bed.device);
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture),
                                       {.sectors = MakeUniformSectors(1.2f), .skin = 0.5f}),
                      Status::Ok);
    });
    // Sizes of chroma and of luma, in 32-bit values.
    Expect(sent, {{kCountColors, 1, {80, 96, 1}},
                  {kCountColors, 3, {80, 192, 1}},
                  {kFindSkinColors, 4, {Real(0.5f)}},
                  {kChangeColors, 7, {80, 96, 1}},
                  {kChangeColors, 9, {80, 192, 1}}});
    for (const auto& [shader, index] :
         {std::pair{kPackColorCounts, 2u}, {kLearnSkin, 4u}, {kFindSkinColors, 2u}})
        EXPECT_LT(sent.at(shader).constants.at(4 * index), 0x10000u) << shader << " gets a whole number";
}

/// If the CPU learns, it evaluates the statistics of the previous picture, so that it never waits for the
/// GPU.
TEST(ShaderConstants, SkinDetectionUsesThePreviousPictureIfTheCpuLearns) {
    for (const bool learnsOnCpu : {false, true}) {
        SCOPED_TRACE(learnsOnCpu);
        ShaderBed bed(sim::kChip130);
        const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
        ColorEnhancer enhancer(bed.device);
        // Addresses of the statistics that each picture wrote, and of those by which its skin was found.
        std::array<uint64_t, 3> counted{}, used{};
        for (size_t i = 0; i < counted.size(); ++i) {
            const std::map<uint32_t, Sent> sent = bed.Watch(
                [&] {
                    EXPECT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture),
                                               {.skin = 0.5f, .learnsOnCpu = learnsOnCpu}),
                              Status::Ok);
                },
                {{kPackColorCounts, {13}}, {kFindSkinColors, {13}}});
            counted[i] = sent.at(kPackColorCounts).memories.at(13).address;
            used[i] = sent.at(kFindSkinColors).memories.at(13).address;
        }
        // Statistics alternate between buffers, so that the previous picture's are still there.
        EXPECT_NE(counted[1], counted[2]);
        EXPECT_EQ(used[2], counted[learnsOnCpu ? 1 : 2]);
    }
}

/// These shaders add to the memory's contents, so the library has to clear it for each picture.
TEST(ShaderConstants, HistogramsAreClearedForEachPicture) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    const SurfaceRect all = WholeRect(*picture);
    ColorEnhancer enhancer(bed.device);
    Debander onGpu(bed.device), onCpu(bed.device);
    SceneChangeDetector detector(bed.device);
    const std::pair<uint32_t, std::function<Status()>> counters[]{
        {kCountColors, [&] { return enhancer.Process(*target, *picture, all, {.skin = 0.5f}); }},
        {kCountLumas, [&] { return onGpu.Run(*target, *picture, all, {.strength = 50}); }},
        {kCountLumas, [&] { return onCpu.Run(*target, *picture, all, {.strength = 50, .usesCpu = true}); }},
        {kCountZones, [&] { return detector.Measure(*picture, all); }}};
    for (const auto& [shader, show] : counters)
        for (int i = 0; i < 4; ++i) {
            SCOPED_TRACE(testing::Message() << "shader " << shader << ", picture " << i);
            const std::map<uint32_t, Sent> sent =
                bed.Watch([&] { EXPECT_EQ(show(), Status::Ok); }, {{shader, {12}}});
            const std::vector<uint32_t>& counts = sent.at(shader).memories.at(12).words;
            EXPECT_GE(counts.size(), 256u);
            EXPECT_EQ(std::ranges::count(counts, 0u), std::ssize(counts));
        }
}

TEST(ShaderConstants, PictureComparisonsGetTheSizeOfTheirPictures) {
    ShaderBed bed(sim::kChip130);
    constexpr uint32_t kTopField = 0;
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), field = bed.MakeLowContrast(90, 150, 320, 96),
                       target = bed.Target(), motion = bed.Target(),
                       lines = bed.Make(1024, 1, SurfaceFormat::XRGB8888);
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        EXPECT_EQ(bed.Run(kMeasureRows, {lines.get(), picture.get()}), Status::Ok);
        EXPECT_EQ(bed.Run(kSpreadField, {target.get(), motion.get(), field.get()}, {kTopField}), Status::Ok);
        EXPECT_EQ(bed.Run(kCompareFrames, {picture.get(), target.get(), lines.get()}), Status::Ok);
    });
    // Sizes are in pixels, or for the field in 32-bit values. Their inverses are the distance from one to the
    // next.
    Expect(sent, {{kMeasureRows, 2, {Real(1.0f / 320), Real(1.0f / 192), Real(1)}},
                  {kSpreadField, 2, {80, 96, 1}},
                  {kSpreadField, 3, {Real(1.0f / 80), Real(1.0f / 96), Real(1)}},
                  {kCompareFrames, 0, {320, 192, 1}},
                  {kCompareFrames, 3, {Real(1.0f / 320), Real(1.0f / 192), Real(1)}}});
}

/// These shaders need threads for all columns and rows up to the end of the source rectangle. They skip the
/// pixels before it themselves.
TEST(ShaderConstants, ThreadsCoverThePictureUpToTheEndOfTheSourceRectangle) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    constexpr SurfaceRect kPart{131, 64, 257, 192};  // left, top, right, bottom
    DynamicContrast contrast(bed.device);
    CombinedEnhancer delayed(bed.device);
    ColorEnhancer enhancer(bed.device);
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        EXPECT_EQ(contrast.Process(*target, *picture, kPart, {}), Status::Ok);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(delayed.Process(*target, *picture, kPart, {.detailLevel = 0.5f}), Status::Ok);
        EXPECT_EQ(
            enhancer.Process(*target, *picture, kPart, {.sectors = MakeUniformSectors(1.2f), .skin = 0.5f}),
            Status::Ok);
    });
    // Up to column 257, with four columns for each thread, these are 65 threads in a row. There must be at
    // least the part's 128 rows for luma, and all 96 for chroma.
    for (const auto& [shader, rows] : {std::pair{kCountColors, 96u},
                                       {kChangeColors, 96u},
                                       {kCountLumas, 128u},
                                       {kMapLumas, 128u},
                                       {kScaleChroma, 96u},
                                       {kEnhanceDelayed, 128u}}) {
        SCOPED_TRACE(shader);
        ASSERT_TRUE(sent.contains(shader));
        EXPECT_GE(sent.at(shader).sizes.at(0), 65u);
        EXPECT_GE(sent.at(shader).sizes.at(1), rows);
    }
}

TEST(ShaderConstants, DeblockingClearsTheBlockEdgesOfEarlierAnalyses) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(10, 240), target = bed.Target();
    Deblocker deblocker(bed.device);
    const auto analyze = [&](const SurfaceRect& part) {
        return bed.Watch([&] { EXPECT_EQ(deblocker.Analyze(*picture, part, 0.5f), Status::Ok); },
                         {{kMeasureBlockEdges, {15, 16}}, {kCompareBlockEdges, {12}}});
    };
    const std::vector<uint32_t> found =
        analyze(WholeRect(*picture)).at(kCompareBlockEdges).memories.at(12).words;
    EXPECT_TRUE(std::ranges::any_of(found, [](uint32_t word) { return word != 0; }));
    // The next analysis, of a smaller part, must find no edges of the whole picture in its buffers.
    const Sent next = analyze({0, 0, 160, 96}).at(kMeasureBlockEdges);
    for (const uint32_t slot : {15u, 16u}) {
        const std::vector<uint32_t>& steps = next.memories.at(slot).words;
        // The part of 160 x 96 pixels has 20 x 12 blocks.
        ASSERT_GE(steps.size(), 20 * 12u);
        EXPECT_TRUE(std::all_of(steps.begin(), steps.begin() + 20 * 12, [](uint32_t word) {
            return word == 0;
        })) << slot;
    }
}

TEST(ShaderConstants, BlockDenoisingKeepsMeanValuesInOneBuffer) {
    ShaderBed bed(sim::kChip130);
    const std::array pictures{bed.MakeLowContrast(90, 150), bed.MakeLowContrast(92, 150),
                              bed.MakeLowContrast(94, 150)};
    const OwnedSurface target = bed.Target(), vectors = bed.Make(40 * 24 * 8, 1, SurfaceFormat::XRGB8888);
    const BlockMotion motion{*vectors->MainPlane(), /*blocksAcross=*/20, *pictures[0]->MainPlane()};
    BlockDenoiser denoiser(bed.device);
    std::optional<uint64_t> means;  // mean values, which stay at the same address
    for (const OwnedSurface& picture : pictures) {
        const std::map<uint32_t, Sent> sent = bed.Watch(
            [&] {
                EXPECT_EQ(denoiser.Denoise(*target, *picture, FindBlockWeights(0.5f), &motion), Status::Ok);
            },
            {{kDenoiseBlocks, {15, 16}}, {kAverageBlocks, {14, 15}}});
        // The first picture has no mean values before it.
        if (picture == pictures[0]) continue;
        // The first shader has mean values and sums in slots 15 and 16, the second one in 14 and 15.
        const std::map<uint32_t, Sent::Memory>&first = sent.at(kDenoiseBlocks).memories,
                                 &second = sent.at(kAverageBlocks).memories;
        EXPECT_EQ(first.at(15).address, second.at(14).address);
        EXPECT_EQ(first.at(16).address, second.at(15).address);
        EXPECT_EQ(first.at(15).address, means.value_or(first.at(15).address));
        means = first.at(15).address;
    }
}

/// The order of the memory slots: changed blocks, vectors, the new mean, and sums.
TEST(ShaderConstants, BlockAveragingGetsItsBuffersInOrder) {
    ShaderBed bed(sim::kChip130);
    std::array<OwnedSurface, 4> memory;
    std::vector<VideoSurface*> surfaces;
    for (OwnedSurface& surface : memory) {
        surface = bed.Make(64, 1, SurfaceFormat::XRGB8888);
        surfaces.push_back(surface.get());
    }
    const Sent sent = bed.Watch([&] { EXPECT_EQ(bed.Run(kAverageBlocks, surfaces, {4}), Status::Ok); },
                                {{kAverageBlocks, {12, 13, 14, 15}}})
                          .at(kAverageBlocks);
    for (uint32_t i = 0; i < memory.size(); ++i)
        EXPECT_EQ(sent.memories.at(12 + i).address, memory[i]->MainPlane()->GetGpuAddress()) << i;
}

TEST(ShaderConstants, SuperResolutionRunsAsFewThreadGroupsAsARowNeeds) {
    ShaderBed bed(sim::kChip130);
    // {width of the picture, threads in a row}: groups have 256 threads, which process four pixels each.
    const std::array<std::array<uint32_t, 2>, 3> cases{{{320, 256}, {1024, 256}, {1028, 512}}};
    for (const auto& [width, threads] : cases) {
        SCOPED_TRACE(width);
        const OwnedSurface picture = bed.MakeLowContrast(90, 150, width, 16);
        // Strength, factor and threshold of each band of detail.
        const SuperResolutionSettings settings{
            .bands = {{{0.5f, 0.25f, 12}, {1, 0.25f, 12}, {2, 0.25f, 12}}}};
        const std::map<uint32_t, Sent> sent = bed.Watch(
            [&] { EXPECT_EQ(SuperResolution(bed.device).Enhance(*picture, settings), Status::Ok); });
        // Each shader gets the picture's width and height, its row and its pitch in 32-bit values, and then
        // the settings of its band. The first one gets the range of luma instead, 16 to 235.
        const uint32_t pitch = picture->MainPlane()->pitch / 4;
        Expect(sent, {{kApplyBands, 2, {width, 16, width / 4, pitch, Real(16), Real(235), 0}},
                      {kAddFineBand, 5, {width, 16, width / 4, pitch, Real(0.5f), Real(0.25f), Real(12), 0}},
                      {kAddMiddleBand, 8, {width, 16, width / 4, pitch, Real(1), Real(0.25f), Real(12), 0}},
                      {kAddCoarseBand, 5, {width, 16, width / 4, pitch, Real(2), Real(0.25f), Real(12), 0}}});
        // The picture has 16 lines, of which groups of the fine band process two each.
        for (const auto& [shader, lines] :
             {std::pair{kAddFineBand, 8u}, {kAddMiddleBand, 16u}, {kAddCoarseBand, 16u}}) {
            EXPECT_EQ(sent.at(shader).sizes.at(0), threads) << shader;
            EXPECT_EQ(sent.at(shader).sizes.at(1), lines) << shader;
        }
    }
}

TEST(ShaderConstants, LumaHistogramGetsTheTexelDistancesOfEachPass) {
    ShaderBed bed(sim::kChip120);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150);
    const auto make = [&](size_t count, uint32_t width, uint32_t height) {
        std::vector<OwnedSurface> surfaces(count);
        for (OwnedSurface& surface : surfaces)
            surface = bed.Make(width, height, SurfaceFormat::X32B32G32R32F);
        return surfaces;
    };
    // Three passes count luma values: in blocks, in groups of blocks, and in the whole picture.
    const std::vector<OwnedSurface> blocks = make(2, 20, 24), groups = make(8, 5, 3), all = make(8, 2, 1);
    const auto run = [&](uint32_t job, const std::vector<OwnedSurface>& to,
                         const std::vector<OwnedSurface>& from) {
        std::vector<VideoSurface*> surfaces;
        for (const auto* const list : {&to, &from})
            for (const OwnedSurface& surface : *list) surfaces.push_back(surface.get());
        if (from.empty()) surfaces.push_back(picture.get());
        EXPECT_EQ(bed.Run(job, surfaces), Status::Ok) << job;
    };
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        run(kCountBlockLumas, blocks, {});
        run(kJoinBlockCounts, groups, blocks);
        run(kSumBlockCounts, all, groups);
    });
    // Register 0 is the size of two by two elements in texture coordinates. For the first pass, registers 1
    // to 16 have the value that adds 1 to each of 16 counts, and 17 to 32 those that add 16. Four counts
    // share a 32-bit value, a byte each: the fourth one gets 1 << 24.
    Expect(sent, {{kCountBlockLumas, 0, {Real(2.0f / 320), Real(2.0f / 192)}},
                  {kCountBlockLumas, 1, {1, 0, 0, 0}},
                  {kCountBlockLumas, 4, {16777216}},
                  {kCountBlockLumas, 6, {0, 256}},
                  {kCountBlockLumas, 17, {16}},
                  {kCountBlockLumas, 32, {0, 0, 0, 268435456}},
                  {kJoinBlockCounts, 0, {Real(2.0f / 80), Real(2.0f / 24)}},
                  {kSumBlockCounts, 0, {Real(2.0f / 20), Real(2.0f / 3)}}});
}

TEST(ShaderConstants, Yuy2ToNv12GetsPitchesAndPictureSize) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface packed = bed.Make(320, 192, SurfaceFormat::YUY2), target = bed.Target();
    const std::map<uint32_t, Sent> sent = bed.Watch(
        [&] {
            EXPECT_EQ(bed.Run(kYuy2ToNv12, {target.get(), packed.get()}), Status::Ok);
        },
        {{kYuy2ToNv12, {13}}});
    const uint32_t words = target->MainPlane()->pitch / 4;
    // The source's pitch; then the target's pitch, the offset of its chroma, and the size in pixels. Pitches
    // and offsets are in 32-bit values.
    Expect(sent, {{kYuy2ToNv12, 0, {packed->MainPlane()->pitch / 4, 0, 0, 0}},
                  {kYuy2ToNv12, 1, {words, 192 * words, 320, 192}}});
    EXPECT_EQ(sent.at(kYuy2ToNv12).threads, (std::array<uint32_t, 3>{4, 16, 1}));
    EXPECT_EQ(sent.at(kYuy2ToNv12).memories.at(13).words.size(), (192 + 96) * words);
}

TEST(ShaderConstants, OverlayOnYuy2GetsTheTargetSize) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface packed = bed.Make(320, 192, SurfaceFormat::YUY2),
                       over = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    constexpr SurfaceRect kAll{0, 0, 320, 192};
    const std::map<uint32_t, Sent> sent =
        bed.Watch([&] { EXPECT_EQ(BlendSubstream(*packed, *over, kAll, kAll), Status::Ok); });
    const std::vector<uint32_t>& corners = sent.at(kOverlayOnYuy2).corners;
    ASSERT_GE(corners.size(), 20u);
    // The target's size, and the width of a pixel.
    EXPECT_EQ(corners[16], Real(320));
    EXPECT_EQ(corners[17], Real(192));
    EXPECT_EQ(corners[18], Real(1.0f / 320));
}

/// These shaders have a fixed group size, whatever the constants say: the threads that share a block, or four
/// lines.
TEST(ShaderConstants, ShadersWithFixedThreadGroupsIgnoreTheStatedGroupSize) {
    ShaderBed bed(sim::kChip130);
    const auto make = [&](uint32_t words) { return bed.Make(words, 1, SurfaceFormat::XRGB8888); };
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), vectors = make(320 * 192),
                       predictors = make(4 * 40 * 24), marks = make(48), lines = make(384),
                       halves = bed.Make(320, 384, SurfaceFormat::X8);
    const HwSurface &luma = *picture->MainPlane(), &found = *vectors->MainPlane();
    // 40 x 24 blocks of 8 x 8 pixels.
    const programs::SearchLevel small =
        HalveLevels({.size = {320, 192}, .mode = programs::kBlocks8}).levels[0];
    const std::map<uint32_t, Sent> sent = bed.Watch([&] {
        const HwSurface& first = *predictors->MainPlane();
        EXPECT_EQ(SearchBlocks(bed.device, {found, luma, luma, first}, small, /*searchMode=*/0), Status::Ok);
        const HwSurface& half = *halves->MainPlane();
        EXPECT_EQ(MoveToHalfPixels(bed.device, {found, luma, luma, half, luma}, {40, 24}, small.groupSize,
                                   /*margin=*/0),
                  Status::Ok);
        // The number of limits, 4, and these: for the lines' luma and its variance.
        EXPECT_EQ(bed.Run(kFindDarkLines, {marks.get(), lines.get()}, {4, 35, 70, 16, 70}), Status::Ok);
    });
    struct Case {
        uint32_t shader;
        std::array<uint32_t, 3> threads;  ///< in a group
        std::vector<uint32_t> told;       ///< the group size that the constants say
    };
    for (const auto& [shader, threads, told] :
         {Case{kSearchSmallBlocks, {4, 16, 1}, {2, 8, 1}}, Case{kRefineToHalfPixels, {4, 16, 1}, {2, 8, 1}},
          Case{kFindDarkLines, {64, 1, 1}, {4, 1, 1}}}) {
        SCOPED_TRACE(shader);
        ASSERT_TRUE(sent.contains(shader));
        EXPECT_EQ(sent.at(shader).threads, threads);
        const std::vector<uint32_t>& sizes = sent.at(shader).sizes;
        ASSERT_GE(sizes.size(), 7u);
        EXPECT_EQ(std::vector(sizes.begin() + 4, sizes.begin() + 7), told);  // after threads and dimensions
    }
}

/// The shader writes to this memory, and would overrun a smaller one. For 320 x 192 pixels, the second of the
/// sizes in which motion is searched has 212 x 128 pixels, with 24 blocks, whose vectors take 8 values each.
TEST(ShaderConstants, MotionSearchGetsScratchMemoryForEachPixel) {
    ShaderBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150),
                       vectors = bed.Make(24 * 8, 1, SurfaceFormat::XRGB8888);
    const std::map<uint32_t, Sent> sent = bed.Watch(
        [&] {
            constexpr uint32_t kSecondSize = 1, kFromTheCorner = 0;  // the latter: where the first block is
            EXPECT_EQ(bed.Run(kSearchLargeBlocks, {vectors.get(), picture.get(), picture.get()},
                              {kSecondSize, kFromTheCorner}),
                      Status::Ok);
        },
        {{kSearchLargeBlocks, {13}}});
    EXPECT_GE(sent.at(kSearchLargeBlocks).memories.at(13).words.size(), 212 * 128 + 24 * 8u);
}

}  // namespace
}  // namespace mmd::sent_shaders_test
