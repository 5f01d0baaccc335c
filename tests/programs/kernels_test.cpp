#include <bit>
#include <numeric>
#include <tuple>
#include <vector>

#include "support/raw_programs.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/compositor/compose_plan.h"
#include "videoproc/compositor/shader_compositor.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhance/surface_rect_copy.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_steps.h"
#include "videoproc/features/stabilize/border_detector.h"
#include "videoproc/features/stabilize/motion_refinement.h"
#include "videoproc/features/stabilize/stabilization_feature.h"
#include "videoproc/features/stabilize/stabilization_overlay.h"
#include "videoproc/frames/composition_session.h"
#include "videoproc/jobs/job_executor.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/polyphase_scaler.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/substream_blend.h"

// The offsets and values that kernels and shaders get, as numbers, because the programs of real GPUs depend
// on them.
//
// A kernel's constants in slot 0 describe the range in which it runs: the number of items in x, y and z at 0
// to 2, the number of dimensions at 3, and the offset of the first item at 24 to 26. Its arguments are in
// slot 1, four values for each. A compute shader's constants in slot 0 describe its dispatch, and its own are
// in slot 1. Shaders that draw have theirs in slot 0.

namespace mmd::sent_kernels_test {
namespace {

// Numbers of the GPU programs, which are the same on all GPUs: those of kernels, and those of shaders plus
// 1000.
constexpr uint32_t kCopyBufferRectKernel = 3, kOlderInterpolateKernel = 18, kOlderMergeMasksKernel = 20,
                   kFindDetailFurtherKernel = 24, kGammaKernel = 27, kCountZonesKernel = 49,
                   kDeintBobKernel = 52, kDeintEdgesKernel = 55, kAdjustLumaKernel = 56,
                   kAdjustYuy2Kernel = 58, kInterleaveViewsKernel = 59, kAnaglyphKernel = 60,
                   kSubstreamOnLumaKernel = 62, kSubstreamOnNv12ToRgbKernel = 65, kScaleHdrKernel = 66,
                   kComposeNv12PlainKernel = 80, kComposeNv12Nv12Kernel = 94, kRgbToNv12Kernel = 97,
                   kNv12ToNv12Kernel = 98, kMapTonesKernel = 105, kAnalyzeHistogramKernel = 106,
                   kComposeNv12LightKernel = 110, kRgbToNv12LightKernel = 133, kP010ToRgbKernel = 162;
constexpr uint32_t kApplyLumaCurveShader = 1017, kApplyRgbCurveToLumaShader = 1019,
                   kEnhanceDetailShader = 1024, kAdjustLumaShader = 1036, kAdjustChromaShader = 1037,
                   kVideoToRgbShader = 1039, kVideoToRgbCubicShader = 1040, kScalePlaneByWeightsShader = 1041,
                   kVideoWithOverlayShader = 1046, kPackColorCountsShader = 1056, kWarpLumaShader = 1076,
                   kMeasureRowsShader = 1082, kFindFlatBlocksShader = 1087, kCountLumasShader = 1106,
                   kFindNoiseLevelShader = 1129, kDenoiseBlocksShader = 1131, kStartPredictorsShader = 1133,
                   kPassPredictorsOnShader = 1134, kCountZonesShader = 1158, kScaleByTaps8822Shader = 1168,
                   kScaleByTaps88Shader = 1169, kScaleByTaps44Shader = 1171,
                   kScaleToRgbByTaps8822Shader = 1173, kScaleToRgbByTaps88Shader = 1174,
                   kScaleToRgbByTaps44Shader = 1176, kScaleToRgbByTaps22Shader = 1177,
                   kCopySinglesShader = 1190, kCountDeepZonesShader = 1199, kCompareBrightZonesShader = 1200,
                   kComposeVideosShader = 1208;

/// A GPU with pictures of 320 x 192 pixels, if no other size is given.
struct KernelBed : FeatureBed {
    using FeatureBed::FeatureBed;

    /// Calls `look` for each run of the kernel during `run`, and expects at least one.
    template <typename Run>
    void Watch(uint32_t kernel, const Run& run, const std::function<void(const RawProgram&)>& look) {
        size_t count = 0;
        const ProgramWatch watch(bed, [&](const RawProgram& program) {
            if (program.Number() != kernel) return;
            ++count;
            look(program);
        });
        run();
        device.MainWriter()->SubmitCommitted();
        EXPECT_NE(count, 0u) << kernel;
    }
};

/// The global offset of the range in which a kernel runs. Kernels get it twice, at 24 and at 36.
std::vector<uint32_t> OffsetOf(const RawProgram& program) {
    const std::vector<uint32_t> constants = program.Constants(0);
    EXPECT_GE(constants.size(), 64u);
    EXPECT_TRUE(std::equal(constants.begin() + 24, constants.begin() + 27, constants.begin() + 36));
    return {constants.begin() + 24, constants.begin() + 27};
}

TEST(KernelArguments, FrameInterpolationStartsAtDepthOne) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Target();
    const std::vector<VideoSurface*> all(10, picture.get());
    constexpr uint32_t kHalf = std::bit_cast<uint32_t>(0.5f);
    struct Case {
        uint32_t kernel, job;         // the job runs the kernel
        size_t surfaces;              // number of surfaces that the job needs
        std::vector<uint32_t> words;  // the job's arguments
    };
    // The arguments are any valid ones: blocks of 8 pixels, and frames halfway between two pictures.
    std::array cases{Case{kOlderMergeMasksKernel, 164, 7, {2, kHalf, 8}},
                     Case{kOlderInterpolateKernel, 166, 10, {1, 1, 0, 0, 8, kHalf}}};
    for (Case& c : cases)
        bed.Watch(
            c.kernel,
            [&] {
                const std::span surfaces = std::span(all).first(c.surfaces);
                EXPECT_EQ(ExecuteJob({bed.device, c.job, surfaces, c.words}), Status::Ok);
            },
            [](const RawProgram& program) {
                EXPECT_EQ(OffsetOf(program), (std::vector<uint32_t>{0, 0, 1}));  // x, y, z
            });
}

TEST(KernelArguments, EdgeDeinterlacingHasOneItemForFourPixels) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        KernelBed bed(chip);
        const OwnedSurface picture = bed.Target();
        const std::vector<VideoSurface*> all(6, picture.get());
        std::vector<uint32_t> isOdd{0};
        constexpr uint32_t kJob = 346;  // runs the kernel
        bed.Watch(
            kDeintEdgesKernel,
            [&] {
                EXPECT_EQ(ExecuteJob({bed.device, kJob, all, isOdd}), Status::Ok);
            },
            [&](const RawProgram& program) {
                const std::vector<uint32_t> constants = program.Constants(0);
                // 320 / 4 items in a row, for the 192 / 2 lines of a field.
                EXPECT_EQ(std::pair(constants.at(0), constants.at(1)), std::pair(80u, 96u)) << chip.family;
            });
    }
}

/// Pictures are divided into nine zones of whole 32-bit values. Remaining columns belong to no zone.
TEST(KernelArguments, ZoneHistogramGetsZonesOfWhole32BitValues) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Target(1366, 768),
                       counts = bed.Make(9216, 1, SurfaceFormat::X8);  // nine histograms
    std::vector<VideoSurface*> surfaces{picture.get(), counts.get()};
    std::vector<uint32_t> zones{3};  // in each direction
    constexpr uint32_t kJob = 341;   // runs the kernel
    bed.Watch(
        kCountZonesKernel,
        [&] {
            EXPECT_EQ(ExecuteJob({bed.device, kJob, surfaces, zones}), Status::Ok);
        },
        [](const RawProgram& program) {
            const std::vector<uint32_t> arguments = program.Constants(1);
            ASSERT_GE(arguments.size(), 20u);
            // The fourth and fifth argument: 1366 / 4 / 3 values wide, rounded down, and 768 / 3 rows high.
            EXPECT_EQ((std::array{arguments[12], arguments[16]}), (std::array{113u, 256u}));
        });
}

/// These kernels process single luma bytes and pairs of chroma bytes, whatever the format of the planes is.
TEST(KernelArguments, BobDeinterlacingHasOneItemForEachLumaByte) {
    KernelBed bed(sim::kChip143);
    // The last value is the number of items in a row of 320 pixels: YUY2 has two bytes for each pixel, and a
    // chroma plane of YV12 half as many samples, of which an item takes two.
    for (const auto& [format, plane, across] : {std::tuple{SurfaceFormat::NV12, 0u, 320u},
                                                {SurfaceFormat::YUY2, 0u, 640u},
                                                {SurfaceFormat::YV12, 1u, 80u}}) {
        const OwnedSurface film = bed.Make(320, 192, format), target = bed.Make(320, 192, format);
        const auto planeOf = [&](VideoSurface& surface, PlaneRole role) {
            return surface.GetPlane(role)->GetPlaneResource(plane);
        };
        const DeintPlanes planes{.present = planeOf(*film, PlaneRole::TopField),
                                 .missing = planeOf(*target, PlaneRole::BottomField),
                                 .own = planeOf(*target, PlaneRole::TopField)};
        const FieldArea area{WholeRect(*planes.present)};
        bed.Watch(
            kDeintBobKernel,
            [&] {
                EXPECT_EQ(RunDeintKernel(bed.device, DeintProgram::Bob, planes, area, /*isOdd=*/false),
                          Status::Ok);
            },
            [&](const RawProgram& program) { EXPECT_EQ(program.Constants(0).at(0), across); });
    }
}

TEST(KernelArguments, ContainTheNumberOfDimensions) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Target();
    const std::vector<VideoSurface*> all(6, film.get());
    std::vector<uint32_t> isOdd{0};
    constexpr uint32_t kEdgeJob = 346;
    const auto expect = [&](uint32_t kernel, uint32_t dimensions, const std::function<Status()>& run) {
        bed.Watch(
            kernel, [&] { EXPECT_EQ(run(), Status::Ok); },
            [&](const RawProgram& program) { EXPECT_EQ(program.Constants(0).at(3), dimensions) << kernel; });
    };
    expect(kCopyBufferRectKernel, 2, [&] { return CopyPlanesByKernel(*target, *film); });
    expect(kGammaKernel, 2,
           [&] { return CorrectGamma(*target, *film, CscMatrix(ColorConversion::Bt709ToRgb), 0.5f); });
    expect(kDeintEdgesKernel, 3, [&] { return ExecuteJob({bed.device, kEdgeJob, all, isOdd}); });
}

TEST(KernelArguments, GammaCorrectionGetsTheRgbToYuvMatrixByRows) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Target();
    bed.Watch(
        kGammaKernel,
        [&] {
            EXPECT_EQ(CorrectGamma(*picture, *picture, CscMatrix(ColorConversion::Bt709ToRgb), 0.5f),
                      Status::Ok);
        },
        [](const RawProgram& program) {
            // From RGB to Y, U and V of BT.709 in studio range, each with its offset.
            constexpr float kRows[] = {0.183f, 0.614f, 0.062f, 0.062f,  -0.101f, -0.338f,
                                       0.439f, 0.5f,   0.439f, -0.399f, -0.04f,  0.5f};
            const std::vector<uint32_t> rows = program.Constants(3);
            ASSERT_GE(rows.size(), std::size(kRows));
            for (size_t i = 0; i < std::size(kRows); ++i)
                EXPECT_NEAR(AsFloat(rows[i]), kRows[i], 0.002f) << i;
        });
}

TEST(KernelArguments, WideDetailFilterHasItsLowestWeightInTheCenter) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Target(), target = bed.Target();
    DetailEnhancer enhancer(bed.device);
    enhancer.Use({.hasWideFilter = true});
    bed.Watch(
        kFindDetailFurtherKernel,
        [&] {
            EXPECT_EQ(enhancer.Run({*target, *picture, WholeRect(*picture)}), Status::Ok);
        },
        [](const RawProgram& program) {
            const std::vector<uint32_t> filter = program.Constants(2);
            ASSERT_GE(filter.size(),
                      121u);  // 11 x 11 weights: 60 is the centre, 59 its neighbour, 0 a corner
            EXPECT_NEAR(AsFloat(filter[60]), -0.5f, 1e-5f);
            EXPECT_NEAR(AsFloat(filter[59]), 0.029438f, 1e-5f);
            EXPECT_NEAR(AsFloat(filter[0]), 0.00326f, 1e-5f);
        });
}

/// GPUs load only the declared number of user registers, and the tables of a kernel come after these.
TEST(KernelArguments, AreDeclaredAsUserRegisters) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141, sim::kChip146}) {
        // The setting makes older GPUs use kernels, too.
        KernelBed bed({.chip = chip, .settings = {{"EnableOCLShaders", "1"}}});
        const OwnedSurface picture = bed.Target(), target = bed.Target();
        bed.Watch(
            kAdjustLumaKernel,
            [&] {
                EXPECT_EQ(AdjustColors(*target, *picture, WholeRect(*target), WholeRect(*picture), {}),
                          Status::Ok);
            },
            [](const RawProgram& program) {
                constexpr uint32_t kResources1 = 0x2E12, kResources2 = 0x2E13;
                // The floating-point mode, without the register counts in the lowest ten bits.
                EXPECT_EQ(program.Register(kResources1) & ~0x3FFu, 0xC0000u);
                // The number of user registers, and flags for the numbers of group and item, which kernels
                // also get.
                EXPECT_EQ(program.Register(kResources2) >> 1 & 31, 10u);
                EXPECT_EQ(program.Register(kResources2) & 0x980, 0x980u);
            });
    }
}

/// Composes a video and another one above it with a luma key, whose dark parts are transparent, for a display
/// with a gamma curve. Calls `look` for the program that does it.
template <typename Look>
void ComposeKeyed(const sim::Chip& chip, uint32_t program, const Look& look) {
    // The settings switch on the gamma curve.
    KernelBed bed(
        {.chip = chip,
         .settings = {{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "50"}, {"CmMode_StaticGamma", "1"}}});
    const OwnedSurface film = bed.Target(64, 32), target = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    constexpr CompositionRect kAll{0, 0, 64, 32};
    CompositionStreams streams;
    std::array<VideoSurface*, CompositionStreams::kMost> surfaces{film.get(), film.get()};
    // Both layers show the same video in full.
    for (const uint32_t kind : {CompositionStream::kMainVideo, CompositionStream::kSecondVideo})
        streams.views[0][streams.count++] = {.kind = kind, .surface = 1, .source = kAll, .destination = kAll};
    CompositionStream& above = streams.views[0][1];
    above.flags = CompositionStream::kHasKey;
    above.keyLow = 16;  // of 255, as the upper end
    above.keyHigh = 80;
    CompositionSession session(bed.device);
    CompositionOpened opened;
    using enum CompositionResult;
    ASSERT_EQ(session.Open({.flags = CompositionOpening::kDrawsToHostSurfaces}, opened), Ok);
    ASSERT_EQ(session.SetOutput({.flags = CompositionOutput::kFirstView, .target = kAll}, target.get()), Ok);
    ASSERT_EQ(session.SetStreams(streams, 0, surfaces), Ok);
    bed.Watch(
        program, [&] { EXPECT_EQ(session.Blit({}), Ok); }, look);
}

/// What programs get for that: 16 / 255 and 80 / 255, and the exponent and the linear start of the gamma
/// curve.
constexpr float kLowKey = 0.0627451f, kHighKey = 0.3137255f, kPower = 2, kSlope = 0.018f;

TEST(KernelArguments, CompositionGetsLumaKeyAndGammaCurve) {
    ComposeKeyed(sim::kChip146, kComposeNv12Nv12Kernel, [](const RawProgram& program) {
        const std::vector<uint32_t> arguments = program.Constants(1);
        ASSERT_GE(arguments.size(), 68u);
        // Argument 12 says that there is a key, and 13 to 16 are the values below. Each argument takes four.
        EXPECT_EQ(arguments[48], 1u);
        const float expected[] = {kLowKey, kHighKey, kPower, kSlope};
        for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(AsFloat(arguments[52 + 4 * i]), expected[i], 1e-6f) << i;
    });
}

TEST(ShaderConstants, CompositionGetsLumaKeyAndGammaCurve) {
    ComposeKeyed(sim::kChip125, kComposeVideosShader, [](const RawProgram& program) {
        const std::vector<uint32_t> constants = program.Constants(0);
        ASSERT_GE(constants.size(), 40u);
        // The key is in register 2, the curve in register 9. Registers have four values.
        EXPECT_NEAR(AsFloat(constants[4 * 2 + 1]), kLowKey, 1e-6f);
        EXPECT_NEAR(AsFloat(constants[4 * 2 + 2]), kHighKey, 1e-6f);
        EXPECT_NEAR(AsFloat(constants[4 * 9 + 1]), kPower, 1e-6f);
        EXPECT_NEAR(AsFloat(constants[4 * 9 + 2]), kSlope, 1e-6f);
    });
}

TEST(ShaderConstants, ColorControlsReadFourBytesAtOnceUnlessTheyScale) {
    KernelBed bed(sim::kChip120);
    const OwnedSurface picture = bed.Target(), target = bed.Target();
    for (const uint32_t program : {kAdjustLumaShader, kAdjustChromaShader})
        for (const bool isScaled : {false, true}) {
            const SurfaceRect from{0, 0, isScaled ? 160.0f : 320.0f, 192};
            bed.Watch(
                program,
                [&] { EXPECT_EQ(AdjustColors(*target, *picture, WholeRect(*target), from, {}), Status::Ok); },
                [&](const RawProgram& sent) {
                    constexpr uint32_t kFormat = 0x3F << 20, kFourBytes = 10 << 20;  // in image descriptors
                    EXPECT_EQ((sent.Image(0).at(1) & kFormat) == kFourBytes, !isScaled) << program;
                });
        }
}

/// Calls `check` for the program that blends a small picture over a video, with the border colour `border`
/// around both.
template <typename Check>
void WatchBlending(KernelBed& bed, uint32_t program, uint32_t border, const Check& check) {
    const OwnedSurface film = bed.Target(), above = bed.Make(64, 32, SurfaceFormat::AYUV8888),
                       target = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    constexpr SurfaceRect kAll{0, 0, 320, 192}, kSmall{0, 0, 64, 32};
    bed.Watch(
        program,
        [&] {
            EXPECT_EQ(BlendToRgb(*target, kAll, {*film, kAll, kAll}, {*above, kSmall, kSmall}, border,
                                 CscMatrix(), 1),
                      Status::Ok);
        },
        check);
}

/// The shader gets the border colour although the video fills the whole target. Y and U / V come from two
/// samplers, whose descriptors refer to entries of a table of colours.
TEST(ShaderConstants, BlendingGetsBorderColorsAsFractionsOf256) {
    KernelBed bed(sim::kChip120);
    WatchBlending(bed, kVideoWithOverlayShader, /*border=*/0x108040, [](const RawProgram& program) {
        constexpr float kBorders[][2] = {{0.0625f, 0.0625f}, {0.5f, 0.25f}};  // 0x10, 0x80 and 0x40 of 256
        constexpr uint32_t kBorderColors = 0xA020;
        const uint64_t table = uint64_t{program.Register(kBorderColors)} << 8;
        for (const uint32_t unit : {0u, 1u}) {
            const std::vector<uint32_t> sampler = program.Sampler(unit);
            EXPECT_EQ(sampler.at(0) & 0x3F, 6u | 6u << 3);  // border colours in both directions
            const uint64_t border = table + 16 * (sampler.at(3) & 0xFFF);
            // An entry has four floats.
            const std::vector<uint32_t> color =
                program.Words(std::array{uint32_t(border), uint32_t(border >> 32), 16u});
            for (size_t i = 0; i < 2; ++i) EXPECT_EQ(AsFloat(color.at(i)), kBorders[unit][i]);
        }
    });
}

TEST(KernelArguments, BlendingGetsTheBorderColorWithVBeforeU) {
    KernelBed bed(sim::kChip143);
    // The library is given Y, U and V: 235, 16 and 240.
    WatchBlending(bed, kSubstreamOnNv12ToRgbKernel, /*border=*/0xEB10F0, [](const RawProgram& program) {
        const std::vector<uint32_t> arguments = program.Constants(1);
        constexpr float kCodes[] = {235, 240, 16};  // Y, V and U, from the argument at 156 on
        for (size_t i = 0; i < 3; ++i) EXPECT_FLOAT_EQ(AsFloat(arguments.at(156 + 4 * i)), kCodes[i] / 255);
    });
}

/// The program itself reduces the weight of the first pictures, so the library must not.
TEST(ShaderConstants, BlockDenoisingGetsTheSameWeightsForFirstPictures) {
    KernelBed bed(sim::kChip120);
    const OwnedSurface picture = bed.Target(), target = bed.Target();
    OwnedSurface vectors;
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 4096, 1, SurfaceFormat::XRGB8888, /*isProtected=*/false),
              Status::Ok);
    const BlockMotion motion{*vectors->MainPlane(), /*blocksAcross=*/20, *picture->MainPlane()};
    BlockDenoiser denoiser(bed.device);
    // The first three pictures of a video get the weights of full strength (1): 5, 4 and 5.
    for (int i = 0; i < 3; ++i)
        bed.Watch(
            kDenoiseBlocksShader,
            [&] { EXPECT_EQ(denoiser.Denoise(*target, *picture, FindBlockWeights(1), &motion), Status::Ok); },
            [](const RawProgram& program) {
                constexpr float kWeights[] = {5, 4, 5, 0.001f};  // in register 13; the last is always this
                const std::vector<uint32_t> constants = program.Constants(1);
                for (size_t k = 0; k < 4; ++k) EXPECT_EQ(AsFloat(constants.at(4 * 13 + k)), kWeights[k]);
            });
}

TEST(ShaderConstants, ContrastAlternatesItsDitherPatternBetweenPictures) {
    KernelBed bed(sim::kChip120);
    const OwnedSurface picture = bed.Target(), target = bed.Target();
    /// Three constants for each of three pictures: a size (width and height), and the pattern of the dither.
    using Dithers = std::vector<std::array<float, 3>>;
    // The pattern is 0 or 1 by turns, and 0 for the last picture, which has no dither. If contrast keeps the
    // hue, the size is that of the picture in 32-bit values, 320 / 4 x 192, and 0 with pattern 0; the
    // constants begin at 16. Else it is that of the shader's noise table, 16 x 16, and they begin at 0.
    for (const auto& [keepsHue, shader, first, expected] :
         {std::tuple{true, kApplyRgbCurveToLumaShader, 16u, Dithers{{0, 0, 0}, {80, 192, 1}, {0, 0, 0}}},
          {false, kApplyLumaCurveShader, 0u, Dithers{{16, 16, 0}, {16, 16, 1}, {16, 16, 0}}}}) {
        HistogramContrast contrast(bed.device);
        Dithers dithers;
        for (const bool hasDither : {true, true, false})
            bed.Watch(
                shader,
                [&, keepsHue = keepsHue] {
                    EXPECT_EQ(contrast.Process(
                                  *target, *picture, WholeRect(*picture),
                                  {.adjustsContrast = true, .keepsHue = keepsHue, .hasDither = hasDither}),
                              Status::Ok);
                },
                [&, first = first](const RawProgram& program) {
                    EXPECT_NE(program.Image(2).at(0), 0u);  // the noise table is bound even without dither
                    const std::vector<uint32_t> constants = program.Constants(0);
                    ASSERT_GE(constants.size(), first + 3);
                    dithers.push_back({AsFloat(constants[first]), AsFloat(constants[first + 1]),
                                       AsFloat(constants[first + 2])});
                });
        EXPECT_EQ(dithers, expected) << shader;
    }
}

/// The element format in an image descriptor of family 143. The codes for one element size follow each other.
uint32_t ElementOf(const std::vector<uint32_t>& image) { return image.at(1) >> 20 & 0x1FF; }

TEST(KernelArguments, ImageFormatsMatchTheComponentsThatKernelsRead) {
    KernelBed bed(sim::kChip143);
    const OwnedSurface film = bed.Target(), target = bed.Target(),
                       deep = bed.Make(320, 192, SurfaceFormat::P010),
                       screen = bed.Make(320, 192, SurfaceFormat::XRGB8888),
                       text = bed.Make(64, 32, SurfaceFormat::AYUV8888);
    const SurfaceRect all = WholeRect(*film);
    // Formats of elements: one or four 8-bit components, one or two 16-bit components. Luma has one
    // component, and chroma of P010 two.
    constexpr uint32_t kByte = 5, kFourBytes = 60, kWord = 11, kTwoWords = 27;
    bed.Watch(
        kP010ToRgbKernel, [&] { EXPECT_EQ(ConvertToRgb(*screen, *deep, all, all), Status::Ok); },
        [&](const RawProgram& program) {
            EXPECT_EQ(ElementOf(program.Image(0)), kWord);
            EXPECT_EQ(ElementOf(program.Image(1)), kTwoWords);
        });
    bed.Watch(
        kAdjustLumaKernel,
        [&] {
            EXPECT_EQ(AdjustLuma(*target->MainPlane(), *film->MainPlane(), all, all, {.brightness = 9}),
                      Status::Ok);
        },
        [&](const RawProgram& program) { EXPECT_EQ(ElementOf(program.Written(0)), kByte); });
    bed.Watch(
        kSubstreamOnLumaKernel,
        [&] { EXPECT_EQ(BlendSubstream(*target, *text, WholeRect(*text), WholeRect(*text)), Status::Ok); },
        [&](const RawProgram& program) {
            EXPECT_EQ(ElementOf(program.Image(0)), kByte);
            EXPECT_EQ(ElementOf(program.Image(1)), kFourBytes);
            EXPECT_EQ(ElementOf(program.Written(0)), kByte);
        });
}

/// These kernels write pixels of four bytes as whole numbers, whatever format the surface has.
TEST(KernelArguments, WrittenIntegersHaveEightBitFormats) {
    KernelBed bed(sim::kChip143);
    const OwnedSurface deep = bed.Make(320, 192, SurfaceFormat::P010);
    const std::vector<VideoSurface*> all(3, deep.get());
    std::vector<uint32_t> words(4);
    struct Case {
        uint32_t kernel, job;    // the job runs the kernel
        size_t surfaces, words;  // number of the job's surfaces and arguments
        uint32_t read;           // format of the picture that the kernel reads
    };
    constexpr uint32_t kAdjustYuy2Job = 38, kInterleaveViewsJob = 68, kAnaglyphJob = 69;
    constexpr uint32_t kFractions = 56, kWholeNumbers = 60;  // formats of four bytes
    for (const Case& c : {Case{kAdjustYuy2Kernel, kAdjustYuy2Job, 2, 4, kFractions},
                          {kInterleaveViewsKernel, kInterleaveViewsJob, 3, 1, kWholeNumbers},
                          {kAnaglyphKernel, kAnaglyphJob, 3, 0, kWholeNumbers}})
        bed.Watch(
            c.kernel,
            [&] {
                const std::span surfaces = std::span(all).first(c.surfaces);
                EXPECT_EQ(ExecuteJob({bed.device, c.job, surfaces, std::span(words).first(c.words)}),
                          Status::Ok);
            },
            [&](const RawProgram& program) {
                EXPECT_EQ(ElementOf(program.Image(0)), c.read) << c.kernel;
                EXPECT_EQ(ElementOf(program.Written(0)), kWholeNumbers) << c.kernel;
            });
}

/// The sum of additive layers may be brighter than white, which eight bits can't hold.
TEST(KernelArguments, AdditiveLayersAreWrittenAsHalfFloats) {
    KernelBed bed(sim::kChip143);
    const OwnedSurface text = bed.Make(64, 32, SurfaceFormat::ARGB8888),
                       target = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    // A black background, and a smaller graphics layer above it.
    const FrameLayer black{.destination = {0, 0, 64, 32}, .color = 0xFF000000},
        smaller{.kind = FrameLayer::Kind::Graphics,
                .surface = text.get(),
                .source = {0, 0, 64, 32},
                .destination = {0, 0, 40, 20}};
    constexpr uint32_t kFourBytes = 56, kFourHalfFloats = 71;
    bed.Watch(
        kComposeNv12LightKernel,
        [&] {
            EXPECT_EQ(FrameComposer(bed.device).Compose(std::array{black, smaller}, *target), Status::Ok);
        },
        [&](const RawProgram& program) {
            EXPECT_EQ(ElementOf(program.Image(0)), kFourBytes);
            EXPECT_EQ(ElementOf(program.Written(0)), kFourHalfFloats);
        });
}

/// Each thread copies four bytes.
TEST(ShaderConstants, PlaneCopiesWriteFourBytesWithEachThread) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Target();
    bed.Watch(
        kCopySinglesShader,
        [&] { EXPECT_EQ(CopyPlaneElements(*target->MainPlane(), *film->MainPlane()), Status::Ok); },
        [&](const RawProgram& program) {
            constexpr uint32_t kFourBytes = 10, kByte = 1;
            EXPECT_EQ(program.Written(0).at(1) >> 20 & 0x3F, kFourBytes);
            EXPECT_EQ(program.Image(0).at(1) >> 20 & 0x3F, kByte);
            // Groups of 16 x 4 threads: 320 / 4 / 16 in a row, and 192 / 4 rows of them.
            EXPECT_EQ(program.Groups(), (std::array{5u, 48u, 1u}));
        });
}

/// A histogram has a bin for each luma value. Its programs need whole numbers, and can't convert fractions.
TEST(ShaderConstants, ZoneHistogramsReadLumaAsIntegers) {
    KernelBed bed(sim::kChip141);
    const OwnedSurface film = bed.Target(), deep = bed.Make(320, 192, SurfaceFormat::P010);
    // Formats of elements and of numbers in image descriptors.
    constexpr uint32_t kFourBytes = 10, kFourWords = 12, kUnsignedIntegers = 4;
    for (const auto& [program, picture, element] : {std::tuple{kCountZonesShader, film.get(), kFourBytes},
                                                    {kCountDeepZonesShader, deep.get(), kFourWords}}) {
        SceneChangeDetector detector(bed.device);
        bed.Watch(
            program, [&] { EXPECT_EQ(detector.Measure(*picture, WholeRect(*picture)), Status::Ok); },
            [&](const RawProgram& sent) {
                EXPECT_EQ(sent.Image(0).at(1) >> 20 & 0x3F, element);
                EXPECT_EQ(sent.Image(0).at(1) >> 26 & 0xF, kUnsignedIntegers);
            });
    }
}

/// Each order of layers has a program, 204 to 227: six kinds of lowest layers (`kLowest`), each with up to
/// three graphics layers above. The program also gets a number for the order: it counts from 1 for RGB
/// targets and from 28 for YUV targets, with one exception.
TEST(ShaderConstants, CompositionGetsANumberForTheOrderOfLayers) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), plane = bed.Make(320, 192, SurfaceFormat::ARGB8888),
                       rgb = bed.Make(320, 192, SurfaceFormat::ARGB8888),
                       yuv = bed.Make(320, 192, SurfaceFormat::AYUV8888),
                       packed = bed.Make(320, 192, SurfaceFormat::YUY2);
    using enum FrameLayer::Kind;
    const std::vector<FrameLayer::Kind> kLowest[] = {{Video},        {Video, Video}, {Graphics, Video},
                                                     {Color, Video}, {Color},        {Graphics}};
    const auto layerOf = [&](FrameLayer::Kind kind) {
        return FrameLayer{.kind = kind,
                          .surface = kind == Video      ? film.get()
                                     : kind == Graphics ? plane.get()
                                                        : nullptr,
                          .source = {0, 0, 320, 192},
                          .destination = {0, 0, 320, 192},
                          .alpha = 128,
                          .color = 0xFF102030};
    };
    ShaderCompositor compositor(bed.device);
    std::vector<FrameLayer> layers;
    const auto expect = [&](VideoSurface& target, uint32_t program, uint32_t number) {
        bed.Watch(
            1000 + program,
            [&] {
                ComposePlan plan;
                EXPECT_EQ(compositor.Draw(plan.Make(layers, {.target = target}, compositor)), Status::Ok);
            },
            [&](const RawProgram& got) {
                const std::vector<uint32_t> words = got.Constants(0);
                EXPECT_EQ(AsFloat(words.at(36)), float(number));
                // Constants 40 to 59 are matrices, which are 0 except for the exception's (number 78).
                for (size_t i = 40; i < 60; ++i)
                    EXPECT_TRUE(words.at(i) == 0 || (number == 78 && i < 52)) << program << " " << i;
            });
    };
    // RGB targets get the variants without a gamma curve, which are 60 further on, as far as there are any.
    for (uint32_t mode = 204; mode < 228; ++mode) {
        layers.clear();
        std::ranges::transform(kLowest[(mode - 204) / 4], std::back_inserter(layers), layerOf);
        // Each lowest layer has four programs: without graphics layers above, and with one to three.
        layers.resize(layers.size() + (mode - 204) % 4, layerOf(Graphics));
        layers[0].replaces = true;
        expect(*rgb, mode < 220 ? mode + 60 : mode, mode - 203);  // numbers from 1 on
        // The exception: a single video on a YUV target has a program that takes a matrix.
        if (mode == 204)
            expect(*yuv, 281, 78);
        else
            expect(*yuv, mode, mode - 176);  // numbers from 28 on
    }
    // If the lowest video is packed, the programs with a gamma curve are used for everything.
    layers = {layerOf(Video)};
    layers[0].surface = packed.get();
    expect(*rgb, 204, 1);
}

/// The constants of a dispatch: the number of threads in x, y and z, the number of dimensions, the group size
/// in x, y and z, a 0, and the number of groups in x, y and z. There are as many threads as groups times
/// their size, unless a row's comment says otherwise: real programs expect exactly these numbers.
TEST(ShaderConstants, ContainThreadsGroupSizeAndNumberOfGroups) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeLowContrast(90, 150), target = bed.Target(),
                       low = bed.Make(200, 100, SurfaceFormat::NV12),
                       memory = bed.Make(4096, 1, SurfaceFormat::ARGB8888);
    const HwSurface &from = *film->MainPlane(), &to = *target->MainPlane(), &plane = *memory->MainPlane(),
                    &lowPlane = *low->MainPlane();
    const SurfaceRect all = WholeRect(*film);
    BlockView view(bed.device);
    DynamicContrast contrast(bed.device);
    Debander debander(bed.device);
    NoiseEstimator noise(bed.device);
    StabilizationFeature stabilizer(bed.device);
    // Each runs several programs, of which one is looked at below.
    const auto enhance = [&] { return contrast.Process(*target, *film, all, {}); };
    const auto smooth = [&] { return debander.Run(*target, *film, all, {.strength = 60}); };
    const auto steady = [&] {
        StabilizationFrameRecord record;
        return stabilizer.Process(*film, FeatureSettings(bed.device),
                                  {.method = StabilizerSettings::Method::Newer}, record, /*restarts=*/true);
    };
    ASSERT_EQ(enhance(), Status::Ok);
    ASSERT_EQ(smooth(), Status::Ok);
    ASSERT_EQ(noise.Measure(from), Status::Ok);
    constexpr uint32_t kShowBlocksShader = 1075, kMeasureColumnsShader = 1083, kFindDarkLinesShader = 1084,
                       kApplyBandsShader = 1123;
    struct Case {
        uint32_t program;
        std::function<Status()> run;
        std::vector<uint32_t> words;  // the first constants
    };
    const Case kCases[] = {
        {kPackColorCountsShader,
         [&] { return PackColorCounts(plane, plane, 1); },
         {768, 1, 1, 2, 256, 1, 1, 0, 3, 1, 1}},
        // This program expects no number of threads and groups.
        {kShowBlocksShader,
         [&] { return view.Draw(*target, from, from, {.across = 10, .blocks = 60}, {.mode = 1}); },
         {0, 0, 1, 2, 8, 32, 1, 0, 0, 0, 1}},
        // The remainders of rows and markers must not overwrite the following lists.
        {kMeasureRowsShader,
         [&] { return MeasureRows(bed.device, plane, lowPlane); },
         {8, 96, 1, 2, 8, 8, 1, 0, 1, 12, 1}},
        // 208 / 16 groups.
        {kMeasureColumnsShader,
         [&] { return MeasureColumns(bed.device, plane, lowPlane, 208); },
         {416, 1, 1, 1, 32, 1, 1, 0, 13, 1, 1}},
        // The program is told groups of 4 threads, though it runs 64 in each.
        {kFindDarkLinesShader,
         [&] { return MarkLines(bed.device, plane, from, 100, {}); },
         {24, 1, 1, 1, 4, 1, 1, 0, 6, 1, 1}},
        {kCountLumasShader, enhance, {96, 128, 1, 2, 32, 8, 1, 0, 3, 16, 1}},
        {kApplyBandsShader,
         [&] { return SuperResolution(bed.device).Enhance(*target, {}); },
         {15360, 1, 1, 2, 256, 1, 1, 0, 60, 1, 1}},
        {kFindNoiseLevelShader, [&] { return noise.Measure(from); }, {256, 1, 1, 1, 256, 1, 1, 0, 1, 1, 1}},
        // Blocks that are fully inside the smallest picture: two horizontally, one vertically.
        {kStartPredictorsShader, steady, {32, 4, 1, 2, 16, 4, 1, 0, 2, 1, 1}},
        {kPassPredictorsOnShader, steady, {32, 4, 1, 2, 16, 4, 1, 0, 2, 1, 1}},
        {kCopySinglesShader,
         [&] { return CopyPlaneElements(to, from); },
         {320, 192, 1, 2, 16, 4, 1, 0, 20, 48, 1}},
    };
    for (const auto& [program, run, words] : kCases)
        bed.Watch(
            program, [&] { EXPECT_EQ(run(), Status::Ok); },
            [&](const RawProgram& got) {
                std::vector<uint32_t> first = got.Constants(0);
                first.resize(words.size());
                EXPECT_EQ(first, words) << program;
            });
    // Constants 20 to 23 are numbers that most compiled programs read: 0, 0.5, 1 and 2. Some programs must
    // get 0 in place of all four.
    for (const auto& [program, run, last] : {std::tuple{kFindFlatBlocksShader, std::function(smooth), 0.0f},
                                             {kCountLumasShader, std::function(enhance), 2.0f}})
        bed.Watch(
            program, [&] { EXPECT_EQ(run(), Status::Ok); },
            [&](const RawProgram& got) { EXPECT_EQ(AsFloat(got.Constants(0).at(23)), last) << program; });
}

/// In the motion search for stabilisation, blocks start half a step inside the picture. In the search for the
/// motion of parts, they start at its corner.
TEST(ShaderConstants, StabilizationSearchesBlocksHalfAStepInsideThePicture) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeLowContrast(90, 150);
    const FeatureSettings features(bed.device);
    for (const bool findsParts : {false, true}) {
        StabilizerSettings settings{.method = StabilizerSettings::Method::Newer};
        if (findsParts) settings = ReadMotionFieldSettings(features);
        StabilizationFeature stabilizer(bed.device);
        StabilizationFrameRecord record;
        bed.Watch(
            kStartPredictorsShader,
            [&] {
                EXPECT_EQ(stabilizer.Process(*film, features, settings, record, /*restarts=*/true),
                          Status::Ok);
            },
            [&](const RawProgram& got) {
                // A record in the program's memory describes the search. Its fields, as indexes of 32-bit
                // values:
                const std::vector<uint32_t> level = got.Words(got.Written(13));
                constexpr size_t kAcross = 3, kDown = 4, kBlocks = 5, kStartsInside = 15;
                EXPECT_EQ(level.at(kStartsInside), findsParts ? 0u : 1u);
                EXPECT_EQ(level.at(kAcross) * level.at(kDown), level.at(kBlocks));
            });
    }
}

TEST(ShaderConstants, StabilizationFillsGapsByTheSamplersAddressMode) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Target();
    StabilizationFrameRecord record;
    for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
    constexpr uint32_t kMirror = 1, kEdge = 2, kBorder = 6;  // address modes of samplers
    using enum GapFilling;
    for (const auto& [filling, wanted] :
         {std::pair{Background, kBorder}, {Edge, kEdge}, {Mirror, kMirror}, {AlsoEdge, kEdge}}) {
        StabilizationOverlay overlay(bed.device);
        bed.Watch(
            kWarpLumaShader,
            [&] { EXPECT_EQ(overlay.Draw(*target, *film, record, {.filling = filling}), Status::Ok); },
            [&](const RawProgram& got) { EXPECT_EQ(got.Sampler(0).at(0) & 7, wanted) << int(filling); });
    }
}

/// Real programs give other constants another meaning, so these must be 0.
TEST(ShaderConstants, UnusedOnesAreZero) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Target(),
                       part = bed.Make(61, 41, SurfaceFormat::NV12);
    const SurfaceRect all = WholeRect(*film), half{0, 0, 160, 96};
    OwnedSurface weights;
    ASSERT_EQ(WriteCubicWeights(bed.device, weights), Status::Ok);
    const HwSurface &to = *target->MainPlane(), &from = *film->MainPlane();
    struct Case {
        uint32_t program;
        std::function<Status()> run;
        size_t first;   // index of the first of four unused constants
        bool isCorner;  // they are the vertex shader's
    };
    const Case kCases[] = {
        {kEnhanceDetailShader,
         [&] { return DrawDetail(bed.device, to, from, all, /*strength=*/1, /*isOldProgram=*/false); }, 12,
         false},
        {kScalePlaneByWeightsShader,
         [&] { return ScalePlane(to, from, all, half, {.fourTaps = true, .weights = weights.get()}); }, 16,
         true},
    };
    for (const auto& [program, run, first, isCorner] : kCases)
        bed.Watch(
            program, [&] { EXPECT_EQ(run(), Status::Ok); },
            [&](const RawProgram& got) {
                const std::vector<uint32_t> words = isCorner ? got.VertexConstants() : got.Constants(0);
                for (size_t i = first; i < first + 4; ++i) EXPECT_EQ(words.at(i), 0u) << program;
            });
    // Scales to the rectangle from 21, 11 to 61, 41.
    PolyphaseScaler scaler(bed.device);
    bed.Watch(
        kScaleByTaps44Shader,
        [&] {
            EXPECT_EQ(scaler.Scale(*part, *film, {21, 11, 61, 41}, all, ScalerFilter::Taps44), Status::Ok);
        },
        [](const RawProgram& got) {
            // After the 11 values that describe the dispatch come zeros. The destination rectangle is at 24:
            // left, top, width and height.
            const std::vector<uint32_t> dispatch = got.Constants(0), own = got.Constants(1);
            for (size_t i = 11; i < 20; ++i) EXPECT_EQ(dispatch.at(i), 0u) << i;
            EXPECT_EQ(std::vector(own.begin() + 24, own.begin() + 28),
                      (std::vector<uint32_t>{21, 11, 40, 30}));
        });
}

/// After the end of a table, its memory still has old contents, so the size in the descriptor must be exact.
TEST(ShaderConstants, ScalerTablesHaveTheirExactSize) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), half = bed.Target(160, 96),
                       screen = bed.Make(160, 96, SurfaceFormat::ARGB8888);
    // A table has a float for each tap at each position between two pixels: 8 taps at 32 positions, or 4 taps
    // at 128. With 8 taps, there are tables for each direction and perhaps for chroma; two taps need none.
    // Programs that convert to RGB have the colour matrix as their last table: 16 floats.
    using enum ScalerFilter;
    struct Case {
        uint32_t program;
        ScalerFilter filter;
        std::vector<uint32_t> bytes;  // sizes of its tables, which begin in slot 12
    };
    const Case kCases[] = {
        {kScaleByTaps8822Shader, Adaptive, {1024, 1024}},
        {kScaleByTaps88Shader, Taps88, {1024, 1024, 1024}},
        {kScaleByTaps44Shader, Taps44, {2048}},
        {kScaleToRgbByTaps8822Shader, Adaptive, {1024, 1024, 64}},
        {kScaleToRgbByTaps44Shader, Taps44, {2048, 64}},
        {kScaleToRgbByTaps88Shader, Taps88, {1024, 1024, 1024, 64}},
        {kScaleToRgbByTaps22Shader, Taps22, {64}},
    };
    PolyphaseScaler scaler(bed.device);
    const SurfaceRect to = WholeRect(*half), from = WholeRect(*film);
    for (const auto& [program, filter, bytes] : kCases)
        bed.Watch(
            program,
            [&, program = program, filter = filter] {
                // The programs with higher numbers convert to RGB, too.
                EXPECT_EQ(program < kScaleToRgbByTaps8822Shader
                              ? scaler.Scale(*half, *film, to, from, filter)
                              : scaler.ScaleToRgb(*screen, *film, to, from, filter, CscMatrix()),
                          Status::Ok);
            },
            [&, program = program, &bytes = bytes](const RawProgram& got) {
                for (uint32_t i = 0; i < bytes.size(); ++i)
                    EXPECT_EQ(got.Written(12 + i).at(2), bytes[i]) << program << ", table " << i;
            });
}

TEST(KernelArguments, NoiseReductionHasOneItemForFourPixels) {
    // Kernels: two that remove mosquito noise, and the denoiser's.
    constexpr uint32_t kDetect = 29, kRemove = 32, kDenoise = 152;
    for (const uint32_t kernel : {kDetect, kRemove, kDenoise}) {
        SCOPED_TRACE(kernel);
        KernelBed bed(kernel == kDenoise ? sim::kChip143 : sim::kChip130);
        const OwnedSurface film = bed.MakeLowContrast(90, 150), target = bed.Target();
        MosquitoNoiseReducer reducer(bed.device);
        reducer.Use(/*ringing=*/50, /*contours=*/50);  // percent
        Denoiser denoiser(bed.device);
        bed.Watch(
            kernel,
            [&] {
                // The denoiser needs a previous picture.
                for (int i = 0; i < 2 && kernel == kDenoise; ++i)
                    denoiser.DenoiseFrame(*film, {.isOn = true, .level = 0.64f});
                if (kernel != kDenoise) reducer.Run({*target, *film, WholeRect(*film)});
            },
            [&](const RawProgram& program) {
                EXPECT_EQ(program.Constants(0).at(0), 80u);  // items in a row of 320 pixels
                if (kernel != kDenoise) return;
                EXPECT_EQ(program.Constants(1).at(26), 320u);  // the width as an argument
            });
    }
}

TEST(KernelArguments, ToneMappingGetsAHistogramOfAllPixels) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Make(192, 96, SurfaceFormat::P010);
    HdrDynamicToneMapper mapper(bed.device);
    const VideoSurface* curve = nullptr;
    const auto sumOf = [](const RawProgram& program) {
        const std::vector<uint32_t> counts = program.Words(program.Written(12));
        EXPECT_GE(counts.size(), 9 * 256u);  // bins for nine zones
        return std::accumulate(counts.begin(), counts.end(), 0u);
    };
    // The first program starts with cleared counts, and the others find all pixels counted; also in a second
    // picture.
    for (int i = 0; i < 2; ++i)
        for (const auto& [program, pixels] : {std::pair{kCountDeepZonesShader, 0u},
                                              {kCompareBrightZonesShader, 192 * 96u},
                                              {kAnalyzeHistogramKernel, 192 * 96u}})
            bed.Watch(
                program, [&] { EXPECT_EQ(mapper.BuildAdaptiveCurve(*film, {}, curve), Status::Ok); },
                [&, program = program, pixels = pixels](const RawProgram& got) {
                    EXPECT_EQ(sumOf(got), pixels) << program;
                });
}

/// These kernels read weights and matrices from writable buffers, not from constants.
TEST(KernelArguments, HdrWeightsAndMatricesAreInWritableBuffers) {
    constexpr float kXyzToBt709[] = {3.24097f, -1.53738f, -0.49861f, 0, -0.96924f, 1.87597f, 0.04156f, 0};
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Make(64, 32, SurfaceFormat::P010),
                       light = bed.Make(64, 32, SurfaceFormat::R16G16B16A16F),
                       window = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    const SurfaceRect all = WholeRect(*film);
    HdrToRgbF16Converter converter(bed.device);
    bed.Watch(
        kScaleHdrKernel,
        [&] {
            EXPECT_EQ(converter.Run({.target = light.get(), .source = film.get(), .to = all, .from = all}),
                      Status::Ok);
        },
        [](const RawProgram& program) {
            const std::vector<uint32_t> weights = program.Words(program.Written(12)),
                                        rows = program.Words(program.Written(13));
            ASSERT_GE(weights.size(), 512u);  // four taps for each of 128 positions, whose sum is 1
            for (size_t i = 0; i < 512; i += 4)
                EXPECT_NEAR(AsFloat(weights[i]) + AsFloat(weights[i + 1]) + AsFloat(weights[i + 2]) +
                                AsFloat(weights[i + 3]),
                            1, 1e-3f);
            ASSERT_GE(rows.size(), 12u);
            // Each row of the matrix begins with the scale from studio to full range.
            for (const size_t row : {0u, 4u, 8u}) EXPECT_NEAR(AsFloat(rows[row]), 255.0f / 219, 0.01f);
        });
    HdrDynamicToneMapper mapper(bed.device);
    // Stream and display have the same colours and a peak of 200 nits, so no colours have to be changed.
    const HdrMetadata plain{PrimariesOf(Gamut::Bt709), {0, 200}};
    bed.Watch(
        kMapTonesKernel,
        [&] {
            EXPECT_EQ(mapper.RunToneMapping({.target = window.get(),
                                             .source = light.get(),
                                             .to = all,
                                             .from = all,
                                             .sourceColors = {PictureColors::Matrix::Bt2020},
                                             .targetColors = {PictureColors::Matrix::Bt709},
                                             .stream = plain,
                                             .display = plain}),
                      Status::Ok);
        },
        [&](const RawProgram& program) {
            const std::vector<uint32_t> fromXyz = program.Words(program.Written(12)),
                                        toTarget = program.Words(program.Written(13));
            ASSERT_GE(std::min(fromXyz.size(), toTarget.size()), 12u);
            for (size_t i = 0; i < std::size(kXyzToBt709); ++i) {
                EXPECT_NEAR(AsFloat(fromXyz[i]), kXyzToBt709[i], 1e-4f) << i;
                // The identity matrix, with four values in each row.
                EXPECT_NEAR(AsFloat(toTarget[i]), i % 5 == 0 ? 1 : 0, 1e-4f) << i;
            }
        });
}

/// Draws a video of 64 x 32 pixels over the whole target.
ComposeStep Whole(VideoSurface& film, VideoSurface& target) {
    return {.layers = {.videos = 1},
            .target = &target,
            .inputs = {{.surface = &film, .isVideo = true, .matrix = CscMatrix(ColorConversion::Bt709ToRgb)}},
            .skipsGamma = true,
            .regions = {{{0, 0, 64, 32}, {{0, 0, 64, 32}}}}};
}

/// This kernel gets the matrix back to YUV by rows, while others get its columns.
TEST(KernelArguments, Nv12ToNv12CompositionGetsTheRgbToYuvMatrixByRows) {
    KernelBed bed(sim::kChip146);
    const OwnedSurface film = bed.Target(64, 32), target = bed.Target(64, 32);
    const ComposeStep step = Whole(*film, *target);
    bed.Watch(
        kNv12ToNv12Kernel,
        [&] {
            EXPECT_EQ(MakeCompositor(bed.device, /*usesKernels=*/true)->Draw({&step, 1}), Status::Ok);
        },
        [](const RawProgram& program) {
            // For blue, green and red: how much each adds to Y, U and V of BT.709. The fourth values are
            // offsets.
            constexpr float kRows[] = {0.062f,  0.439f,   -0.04f, 0.000797f, 0.614f, -0.338f,
                                       -0.399f, -0.0013f, 0.183f, -0.101f,   0.439f, 0.000707f};
            const std::vector<uint32_t> arguments = program.Constants(1);
            ASSERT_GE(arguments.size(), 52 + std::size(kRows));
            for (size_t i = 0; i < std::size(kRows); ++i)
                EXPECT_NEAR(AsFloat(arguments[52 + i]), kRows[i], 1e-5f) << i;
        });
}

/// These kernels subtract the black and grey levels of the studio range themselves.
TEST(KernelArguments, TenBitSourcesAreFlaggedAndGetNoRangeOffsets) {
    KernelBed bed(sim::kChip143);
    const OwnedSurface film = bed.Make(64, 32, SurfaceFormat::P010),
                       target = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    ComposeStep step{.layers = {.videos = 1},
                     .target = target.get(),
                     .inputs = {{.surface = film.get(), .isVideo = true}},
                     .skipsGamma = true,
                     .regions = {{{0, 0, 64, 32}, {{0, 0, 64, 32}}}}};
    constexpr uint32_t kGrey = 502;  // the middle between 64 and 940
    // Fill the video with grey. Ten-bit samples lie at the upper end of 16 bits, the low byte first.
    for (const size_t plane : {0u, 1u})
        for (uint32_t y = 0; y < 32u >> plane; ++y) {
            const std::span<std::byte> row = bed.Row(*film, plane, y);
            const uint32_t code = (plane == 0 ? kGrey : 512) << 6;
            for (size_t x = 0; x < row.size(); ++x) row[x] = std::byte(x % 2 == 0 ? code : code >> 8);
        }
    using enum ColorConversion;
    // What is left of the offsets in the matrix, and the value of grey in the target. The kernel
    // subtracts the black level also from full-range video, so there the matrix has to add it again, 64 /
    // 1023, and grey is 502 / 1023 of white.
    for (const auto& [conversion, left, shown] : {std::tuple{Bt709ToRgb, 0.0f, 127.5f},
                                                  {Bt2020ToRgb, 0.0f, 127.5f},
                                                  {FullBt601ToRgb, 0.0625611f, 125.1f}}) {
        bed.Watch(
            kComposeNv12LightKernel,
            [&] {
                step.inputs[0].matrix = CscMatrix(conversion);
                EXPECT_EQ(MakeCompositor(bed.device, /*usesKernels=*/true)->Draw({&step, 1}), Status::Ok);
            },
            [&](const RawProgram& program) {
                const std::vector<uint32_t> arguments = program.Constants(1);
                ASSERT_GT(arguments.size(), 104u);
                // The rows for blue, green and red, each with an offset as its fourth value.
                for (const size_t row : {36u, 40u, 44u})
                    EXPECT_NEAR(AsFloat(arguments[row + 3]), left, left == 0 ? 0 : 1e-5f);
                EXPECT_EQ(arguments[104], 1u);  // the source has ten bits
                // The first row is blue, which contains no red chroma; then the same for linear light.
                EXPECT_EQ(arguments[36 + 2], 0u);
                EXPECT_EQ(arguments[44 + 1], 0u);
                // The matrix for linear light, from 80 on, only reverses the order of red, green and blue.
                constexpr float kRows[] = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 0};
                for (size_t i = 0; i < std::size(kRows); ++i)
                    EXPECT_EQ(AsFloat(arguments[80 + i]), kRows[i]) << i;
            });
        EXPECT_NEAR(bed.At(*target, 0, 0, 0), shown, 0.6f);
    }
}

/// A red ten-bit video. The matrix has its rows in the order of the target's components. Newer GPUs only have
/// kernels for a fixed order, and always get the row for red first.
TEST(KernelArguments, MatrixRowsFollowTheTargetsComponentOrder) {
    // the order in which the components of a pixel are bound
    constexpr uint32_t kRgba = 0xFAC, kBgra = 0xF2E;
    struct Case {
        const sim::Chip& chip;
        uint32_t kernel, kernelBack;  ///< to RGB, and from there to YUV
        SurfaceFormat format;
        uint32_t order, red, blue;         ///< arguments at which the rows begin
        uint32_t redByte, blueByte, full;  ///< bytes of a target's pixel, and the value of full red
    };
    using enum SurfaceFormat;
    // Full red as a half float is 1.0, whose high byte is 0x3C.
    for (const Case& c :
         {Case{sim::kChip143, kComposeNv12LightKernel, kRgbToNv12Kernel, ARGB8888, kRgba, 44, 36, 2, 0, 255},
          {sim::kChip143, kComposeNv12LightKernel, kRgbToNv12Kernel, ABGR8888, kBgra, 36, 44, 0, 2, 255},
          {sim::kChip143, kComposeNv12LightKernel, kRgbToNv12LightKernel, R16G16B16A16F, kRgba, 44, 36, 1, 5,
           0x3C},
          {sim::kChip146, kComposeNv12PlainKernel, kRgbToNv12Kernel, ARGB8888, kRgba, 36, 44, 2, 0, 255},
          {sim::kChip146, kComposeNv12PlainKernel, kRgbToNv12Kernel, R16G16B16A16F, kBgra, 36, 44, 1, 5,
           0x3C}}) {
        KernelBed bed(c.chip);
        const OwnedSurface film = bed.Make(64, 32, P010);
        // Fill the video with red: the upper bytes of its samples are 63 for luma, 102 for U and 240 for V.
        for (const size_t plane : {0u, 1u})
            for (uint32_t y = 0; y < 32u >> plane; ++y) {
                const std::span<std::byte> row = bed.Row(*film, plane, y);
                for (size_t x = 0; x < row.size(); ++x)
                    row[x] = x % 2 == 0 ? std::byte{0} : std::byte(plane == 0 ? 63 : x % 4 == 1 ? 102 : 240);
            }
        const OwnedSurface target = bed.Make(64, 32, c.format);
        const ComposeStep step = Whole(*film, *target);
        bed.Watch(
            c.kernel,
            [&] {
                EXPECT_EQ(MakeCompositor(bed.device, /*usesKernels=*/true)->Draw({&step, 1}), Status::Ok);
            },
            [&](const RawProgram& program) {
                EXPECT_EQ(program.Written(0).at(3) & 0xFFF, c.order);
                const std::vector<uint32_t> arguments = program.Constants(1);
                ASSERT_GT(arguments.size(), 48u);
                EXPECT_EQ(arguments[c.red + 1], 0u) << "red is made of no blue chroma";
                EXPECT_EQ(arguments[c.blue + 2], 0u);
            });
        EXPECT_NEAR(bed.At(*target, 0, c.redByte, 0), c.full, 3);
        // Without the highest bit, the sign of a half float: blue may be slightly negative.
        EXPECT_LT(bed.At(*target, 0, c.blueByte, 0) & 0x7F, int(c.full / 2)) << "no blue";

        // Back to YUV, the kernel must read the components in the same order.
        const OwnedSurface planes = bed.Make(64, 32, NV12);
        const ComposeStep back{.layers = {.graphicsAbove = 1},
                               .target = planes.get(),
                               .inputs = {{.surface = target.get()}},
                               .skipsGamma = true,
                               .regions = step.regions};
        bed.Watch(
            c.kernelBack,
            [&] {
                EXPECT_EQ(MakeCompositor(bed.device, /*usesKernels=*/true)->Draw({&back, 1}), Status::Ok);
            },
            [&](const RawProgram& program) { EXPECT_EQ(program.Image(0).at(3) & 0xFFF, c.order); });
        // The chroma of red again.
        EXPECT_NEAR(bed.At(*planes, 1, 0, 0), 102, 1);
        EXPECT_NEAR(bed.At(*planes, 1, 1, 0), 240, 1);
    }
}

/// Kernels for ten-bit targets add the levels of the studio range themselves, too.
TEST(KernelArguments, TenBitTargetsAreFlaggedAndGetNoRangeOffsets) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface plane = bed.Make(64, 32, SurfaceFormat::ARGB8888),
                       target = bed.Make(64, 32, SurfaceFormat::P010);
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*plane, 0, y), std::byte{255});
    const ComposeStep step{.layers = {.graphicsAbove = 1},
                           .target = target.get(),
                           .inputs = {{.surface = plane.get()}},
                           .skipsGamma = true,
                           .regions = {{{0, 0, 64, 32}, {{0, 0, 64, 32}}}}};
    bed.Watch(
        kRgbToNv12LightKernel,
        [&] {
            EXPECT_EQ(MakeCompositor(bed.device, /*usesKernels=*/true)->Draw({&step, 1}), Status::Ok);
        },
        [](const RawProgram& program) {
            const std::vector<uint32_t> arguments = program.Constants(1);
            ASSERT_GT(arguments.size(), 108u);
            for (const size_t row : {36u, 40u, 44u}) EXPECT_EQ(arguments[row + 3], 0u);  // the offsets
            EXPECT_EQ(arguments[108], 1u);  // the target has ten bits
        });
    constexpr int kWhite = 940;
    // A ten-bit sample, from its upper and its lower byte.
    EXPECT_NEAR(bed.At(*target, 0, 1, 0) << 2 | bed.At(*target, 0, 0, 0) >> 6, kWhite, 2);
}

/// RGB pictures with a matrix are drawn by the kernels for videos, which are the only ones with a matrix.
TEST(RgbToStudioRgbConversion, KeepsColorsOfTransparentPixels) {
    KernelBed bed(sim::kChip143);
    const OwnedSurface pixels = bed.Make(64, 32, SurfaceFormat::ARGB8888),
                       target = bed.Make(64, 32, SurfaceFormat::XRGB8888);
    ASSERT_EQ(FillSurface(*pixels, 0x00506070), Status::Ok);  // fully transparent
    const SurfaceRect all = WholeRect(*target);
    EXPECT_EQ(ApplyRgbMatrix(*target, *pixels, all, all, CscMatrix::ToStudioRgb().Rows()), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    // Blue and red, from 0 to 255 to 16 to 235.
    EXPECT_NEAR(bed.At(*target, 0, 0, 9), 16 + 0x70 * 219 / 255, 1);
    EXPECT_NEAR(bed.At(*target, 0, 2, 9), 16 + 0x50 * 219 / 255, 1);
}

/// With left-sited chroma, a simple draw reads chroma half a pixel further right. The offset comes after the
/// corners, as a fraction of the picture's width.
TEST(ShaderConstants, RgbConversionGetsTheOffsetOfLeftSitedChroma) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    constexpr SurfaceRect kAll{0, 0, 320, 192}, kPart{0, 0, 160, 96};
    for (const auto& [siting, offset] :
         {std::pair{ChromaSiting::Middle, 0.0f}, {ChromaSiting::Left, 0.5f / 160}}) {
        film->SetChromaSiting(siting);
        bed.Watch(
            kVideoToRgbShader, [&] { EXPECT_EQ(ConvertToRgb(*target, *film, kAll, kPart), Status::Ok); },
            [&, offset = offset](const RawProgram& got) {
                const std::vector<uint32_t> corners = got.VertexConstants();
                ASSERT_GE(corners.size(), 20u);
                EXPECT_EQ(std::bit_cast<float>(corners[16]), offset);
                EXPECT_EQ(corners[17], 0u);
            });
    }
}

/// Shaders that scale with a table of weights get no constant for the chroma siting.
TEST(ShaderConstants, ScalersWithWeightTablesIgnoreTheChromaSiting) {
    KernelBed bed(sim::kChip130);
    const OwnedSurface film = bed.Target(), target = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    constexpr SurfaceRect kAll{0, 0, 320, 192}, kPart{0, 0, 160, 96};
    OwnedSurface weights;
    ASSERT_EQ(WriteCubicWeights(bed.device, weights), Status::Ok);
    const CscMatrix matrix(ColorConversion::Bt709ToRgb);
    PolyphaseScaler scaler(bed.device);
    const BlitOptions options{.fourTaps = true, .weights = weights.get()};
    const std::pair<uint32_t, std::function<void()>> kCases[] = {
        {kVideoToRgbCubicShader,
         [&] { EXPECT_EQ(ConvertToRgb(*target, *film, kAll, kPart, options), Status::Ok); }},
        {kScaleToRgbByTaps44Shader, [&] {
             EXPECT_EQ(scaler.ScaleToRgb(*target, *film, kAll, kPart, ScalerFilter::Taps44, {matrix}),
                       Status::Ok);
         }}};
    for (const auto& [program, run] : kCases) {
        // All constants, first with centred chroma, then with left-sited chroma.
        std::vector<std::vector<uint32_t>> sent;
        for (const ChromaSiting siting : {ChromaSiting::Middle, ChromaSiting::Left}) {
            film->SetChromaSiting(siting);
            bed.Watch(program, run, [&](const RawProgram& got) {
                const auto keep = [&](std::vector<uint32_t> constants) {
                    constants.resize(64);  // what follows belongs to other programs
                    sent.push_back(constants);
                };
                keep(got.Constants(got.IsDraw() ? 0 : 1));
                if (got.IsDraw()) keep(got.VertexConstants());
            });
        }
        // The constants with left-sited chroma are those with centred chroma.
        const size_t half = sent.size() / 2;
        for (size_t i = 0; i < half; ++i) EXPECT_EQ(sent[i], sent[half + i]) << program;
    }
}

}  // namespace
}  // namespace mmd::sent_kernels_test
