#include <algorithm>
#include <gtest/gtest.h>
#include <string>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "kernels/shader/compute_scratch.h"
#include "kernels/shader/draw_bed.h"
#include "kernels/shader/vertex_layout.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::draw_test {
namespace {

/// Whether all elements of the plane have this value.
bool IsFilled(DrawBed& bed, const VideoSurface& surface, size_t plane, const std::vector<uint8_t>& element) {
    const std::vector<uint8_t> pixels = bed.Pixels(surface, plane, surface.GetHeight());
    for (size_t i = 0; i < pixels.size(); ++i)
        if (pixels[i] != element[i % element.size()]) return false;
    return !pixels.empty();
}

// Colours for the shader (red, green, blue, alpha), and the bytes of such a pixel (blue first).
constexpr std::array<float, 4> kOrange{1, 0.5f, 0, 1}, kCyan{0, 1, 1, 0};
const std::vector<uint8_t> kOrangePixel{255, 128, 0, 255}, kCyanPixel{0, 255, 255, 0};

/// Formats take colours in different forms, for which the code of the shader is patched.
TEST(ShaderDraw, FillsRgbAndNv12TargetsWithAColor) {
    for (const sim::Chip& chip : kShaderChips) {
        SCOPED_TRACE(NameOf(chip));
        DrawBed bed(chip);
        const OwnedSurface rgb = bed.Make(72, 20, SurfaceFormat::ARGB8888);
        const OwnedSurface nv12 = bed.Make(72, 20, SurfaceFormat::NV12);
        if (!bed.shaders.HasProgram(Shader::Fill)) {  // the newest GPUs have no pixel shaders
            EXPECT_EQ(bed.Fill(*rgb->MainPlane(), HwFormat::R8G8B8A8, {}), Status::Failed);
            continue;
        }
        EXPECT_EQ(bed.Fill(*rgb->MainPlane(), HwFormat::R8G8B8A8, kOrange), Status::Ok);
        EXPECT_EQ(bed.Fill(*nv12->MainPlane(), HwFormat::R8, {0.25f, 0, 0, 0}), Status::Ok);
        bed.Submit();
        EXPECT_TRUE(IsFilled(bed, *rgb, /*plane=*/0, kOrangePixel));
        EXPECT_TRUE(IsFilled(bed, *nv12, /*plane=*/0, {64})) << "luma is a quarter of 255";

        // The second fill of a format finds the code patched already. Black comes first, then cyan over it.
        EXPECT_EQ(bed.Fill(*rgb->MainPlane(), HwFormat::R8G8B8A8, {}), Status::Ok);
        EXPECT_EQ(bed.Fill(*rgb->MainPlane(), HwFormat::R8G8B8A8, kCyan), Status::Ok);
        bed.Submit();
        EXPECT_TRUE(IsFilled(bed, *rgb, /*plane=*/0, kCyanPixel));
    }
}

/// The code of both shaders is loaded for the first time. The second one mustn't replace the first one before
/// that has run.
TEST(ShaderDraw, RunsTwoNewShadersInOneSubmission) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141}) {
        for (const bool oneScope : {false, true}) {
            SCOPED_TRACE(NameOf(chip));
            DrawBed bed(chip);
            const OwnedSurface first = bed.Make(32, 8, SurfaceFormat::ARGB8888);
            const OwnedSurface second = bed.Make(32, 8, SurfaceFormat::ARGB8888);
            if (oneScope) {
                const CommandScope scope(bed.device);
                EXPECT_EQ(bed.FillInScope(*scope, *first->MainPlane(), HwFormat::R8G8B8A8, kOrange),
                          Status::Ok);
                EXPECT_EQ(bed.CopyInScope(*scope, *first->MainPlane(), *second->MainPlane()), Status::Ok);
            } else {
                EXPECT_EQ(bed.Fill(*first->MainPlane(), HwFormat::R8G8B8A8, kOrange), Status::Ok);
                EXPECT_EQ(bed.Copy(*first->MainPlane(), *second->MainPlane()), Status::Ok);
            }
            bed.Submit();
            EXPECT_TRUE(IsFilled(bed, *second, /*plane=*/0, kOrangePixel));
        }
    }
}

TEST(ShaderDraw, DrawsTheNextPictureAfterAFailedHostCall) {
    using enum sim::Callback;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        for (const sim::Callback callback :
             {CreateResource, LockAllocation, AcquireCommandBuffer, AddAllocationRefEx2}) {
            for (const int after : {0, 1, 2, 3, 9}) {
                SCOPED_TRACE(NameOf(chip) + ", " + sim::NameOf(callback) + " fails after " +
                             std::to_string(after) + " calls");
                // The target is filled with two colours by turns. One call to the host fails meanwhile.
                DrawBed bed(chip);
                const OwnedSurface target = bed.Make(32, 8, SurfaceFormat::ARGB8888);
                bed.bed.faults.Fail(callback, /*times=*/1, after);
                int failures = 0;
                for (int tries = 0; tries < 4; ++tries) {
                    const bool isOrange = tries % 2 == 0;
                    bed.Fill(*target->MainPlane(), HwFormat::R8G8B8A8, isOrange ? kOrange : kCyan);
                    bed.Submit();
                    const bool isFilled =
                        IsFilled(bed, *target, /*plane=*/0, isOrange ? kOrangePixel : kCyanPixel);
                    failures += !isFilled;
                }
                EXPECT_LE(failures, 1) << "only the draw with the failed call may be wrong";
            }
        }
    }
}

/// A colour, and its first byte in memory.
constexpr uint32_t kPixel = 0x01020304;
constexpr std::byte kFirstByte{4};

/// If the host defers commands, the GPU copies the code of new programs later. The next draws must wait for
/// that.
TEST(ShaderDraw, DrawsWithNewShadersWhileTheHostDefersCommands) {
    sim::Testbed bed({.chip = sim::kChip110});
    sim::Dx11Device& dx11 = bed.OpenDx11();
    OwnedSurface first, second;
    for (OwnedSurface* const surface : {&first, &second})
        ASSERT_EQ(CreateSurface(*dx11.Library(), *surface, 32, 8, SurfaceFormat::ARGB8888,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
    const SurfaceRect all{0, 0, 32, 8};
    const auto fill = [&] { return FillPlane(*first->MainPlane(), all, kPixel); };
    const auto copy = [&] { return ScalePlane(*second->MainPlane(), *first->MainPlane(), all, all); };
    // The host defers the fill. The copy, which needs another new shader, must still come after it.
    EXPECT_EQ(fill(), Status::Ok);
    bed.faults.Fail(sim::Callback::DxxReleaseCommandBuffer, /*times=*/2);
    dx11.Library()->MainWriter()->SubmitCommitted();
    EXPECT_EQ(copy(), Status::Ok);
    dx11.Library()->MainWriter()->SubmitCommitted();
    const auto& shown = static_cast<const DxxVideoSurface&>(*second);
    EXPECT_EQ(dx11.View({shown.Resource(), 0}).Row(/*plane=*/0, /*row=*/7)[31 * 4], kFirstByte)
        << "the last pixel";
}

/// If a draw needs a new block of memory for its constants, it first submits the commands before it. If the
/// host drops these, the code of the shader may not have been loaded.
TEST(ShaderDraw, ReloadsShaderCodeThatWasLostWithDroppedCommands) {
    sim::Testbed bed({.chip = sim::kChip110});
    sim::Dx11Device& dx11 = bed.OpenDx11();
    OwnedSurface surface;
    ASSERT_EQ(CreateSurface(*dx11.Library(), surface, 32, 8, SurfaceFormat::ARGB8888,
                            {.heapType = HeapType::Visible}),
              Status::Ok);
    bed.faults.Fail(sim::Callback::DxxReleaseCommandBuffer, /*times=*/2);
    constexpr int kUntilBlocksAreFull = 100;  // draws
    for (int i = 0; i < kUntilBlocksAreFull; ++i) FillPlane(*surface->MainPlane(), {0, 0, 32, 8}, kPixel);
    dx11.Library()->MainWriter()->SubmitCommitted();
    const auto& shown = static_cast<const DxxVideoSurface&>(*surface);
    EXPECT_EQ(dx11.View({shown.Resource(), 0}).Row(/*plane=*/0, /*row=*/7)[31 * 4], kFirstByte)
        << "the last pixel";
}

TEST(ShaderDraw, LoadsNewShadersWhileTheGpuIsBusy) {
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip142}) {
        SCOPED_TRACE(NameOf(chip));
        DrawBed bed(chip);
        const OwnedSurface rgb = bed.Make(32, 8, SurfaceFormat::ARGB8888);
        const OwnedSurface copy = bed.Make(32, 8, SurfaceFormat::ARGB8888);
        const OwnedSurface nv12 = bed.Make(32, 8, SurfaceFormat::NV12);
        // While the GPU is stopped, two fills are submitted repeatedly, and then a copy, each with a new
        // shader.
        bed.bed.gpu.Hold();
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(bed.Fill(*nv12->MainPlane(), HwFormat::R8, {0.25f, 0, 0, 0}), Status::Ok);
            EXPECT_EQ(bed.Fill(*rgb->MainPlane(), HwFormat::R8G8B8A8, kOrange), Status::Ok);
            bed.Submit();
        }
        EXPECT_EQ(bed.Copy(*rgb->MainPlane(), *copy->MainPlane()), Status::Ok);
        bed.Submit();
        bed.bed.gpu.Release();
        EXPECT_TRUE(IsFilled(bed, *copy, /*plane=*/0, kOrangePixel));
        EXPECT_TRUE(IsFilled(bed, *nv12, /*plane=*/0, {64}));
    }
}

TEST(ShaderDraw, FailsInsteadOfWaitingForeverForAHungGpu) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(NameOf(chip));
        DrawBed bed(chip);
        const OwnedSurface target = bed.Make(32, 8, SurfaceFormat::ARGB8888);
        const OwnedSurface copy = bed.Make(32, 8, SurfaceFormat::ARGB8888);
        bed.bed.gpu.Hold();
        EXPECT_EQ(bed.Fill(*target->MainPlane(), HwFormat::R8G8B8A8, kOrange), Status::Ok);
        bed.Submit();
        bed.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/1000);  // the host gives up waiting
        for (int tries = 0; tries < 3; ++tries) {
            EXPECT_NE(bed.Copy(*target->MainPlane(), *copy->MainPlane()), Status::Ok);
            bed.Submit();
        }
    }
}

TEST(ShaderDraw, WritesToEightRenderTargetsAtOnce) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip125}) {
        SCOPED_TRACE(NameOf(chip));
        DrawBed bed(chip);
        std::vector<OwnedSurface> sources, targets;
        // Eight surfaces with four 32-bit counts in each pixel. The shader adds up 4 by 4 pixels of each.
        for (uint32_t i = 0; i < 8; ++i) {
            sources.push_back(bed.Make(8, 8, SurfaceFormat::X32B32G32R32F));
            targets.push_back(bed.Make(2, 2, SurfaceFormat::X32B32G32R32F));
            for (uint32_t row = 0; row < 8; ++row) {
                const auto bytes = bed.Row(*sources[i], 0, row);
                for (uint32_t k = 0; k < 32; ++k) {
                    const uint32_t count = 100 * i + k % 4;
                    std::memcpy(&bytes[4 * k], &count, 4);
                }
            }
        }
        {
            const CommandScope scope(bed.device);
            ASSERT_EQ(bed.shaders.BindShader(*scope, Shader::SumBlockCounts), Status::Ok);
            for (uint32_t i = 0; i < 8; ++i)
                sources[i]->MainPlane()->BindTexture(
                    scope->Bindings(), i, {.format = HwFormat::R32, .numberClass = NumberClass::Integer});
            const auto corners = QuadVertices(
                {.position = {0, 0, 2, 2}, .texture = {0, 0, 8, 8}, .textureWidth = 8, .textureHeight = 8});
            const ConstantRegister unused{};
            ASSERT_EQ(scope->WriteConstantData({&unused, 1}, corners), Status::Ok);
            for (uint32_t i = 0; i < 8; ++i)
                targets[i]->MainPlane()->BindRenderTarget(*scope, i, HwFormat::R32G32B32A32,
                                                          NumberKind::UnsignedInteger);
            EXPECT_EQ(bed.shaders.DrawQuad(*scope), Status::Ok);
        }
        bed.Submit();
        for (uint32_t i = 0; i < 8; ++i) {
            // The second row of the target has two pixels of four sums. Component `k` of surface `i` is 100 *
            // i + k in all 16 pixels of each sum.
            std::array<uint32_t, 8> counts;
            std::memcpy(counts.data(), bed.Row(*targets[i], /*plane=*/0, /*row=*/1).data(), sizeof(counts));
            const uint32_t sum = 16 * 100 * i;
            EXPECT_EQ(counts, (std::array<uint32_t, 8>{sum, sum + 16, sum + 32, sum + 48, sum, sum + 16,
                                                       sum + 32, sum + 48}));
        }
    }
}

TEST(ShaderDispatch, RunsComputeShadersOnGpusThatHaveThem) {
    for (const sim::Chip& chip : kShaderChips) {
        SCOPED_TRACE(NameOf(chip));
        DrawBed bed(chip);
        const bool exists = chip.family >= 130 && chip.family <= 142;  // the GPU has compute shaders
        ASSERT_EQ(bed.shaders.HasProgram(Shader::CopyElements), exists);
        if (!exists) continue;
        const OwnedSurface source = bed.Make(64, 8, SurfaceFormat::ARGB8888);
        const OwnedSurface target = bed.Make(64, 8, SurfaceFormat::ARGB8888);
        constexpr std::byte kCopied{77};
        std::ranges::fill(bed.Row(*source, 0, 7), kCopied);
        {
            const CommandScope scope(bed.device);
            ASSERT_EQ(bed.shaders.BindShader(*scope, Shader::CopyElements), Status::Ok);
            source->MainPlane()->BindTexture(scope->Bindings(), 0, {.format = HwFormat::R8G8B8A8});
            target->MainPlane()->BindImage(scope->Bindings(), 0,
                                           {.format = HwFormat::R8G8B8A8, .access = ImageAccess::Write});
            // The constants begin with how many threads run: 64 by 8 by 1, in two dimensions. Constant 5
            // makes them as long as the shader expects.
            const ConstantRegister size[] = {{0, {64, 8, 1, 2}}, {5, {}}};
            ASSERT_EQ(scope->WriteConstantData(size), Status::Ok);
            EXPECT_EQ(bed.shaders.Dispatch(*scope, /*groups=*/{4, 2, 1}, /*threads=*/{16, 4}), Status::Ok);
        }
        bed.Submit();
        // The last byte of the last row is copied, and the row above stays empty, as in the source.
        EXPECT_EQ(bed.Row(*target, 0, 7)[255], kCopied);
        EXPECT_EQ(bed.Row(*target, 0, 6)[255], std::byte{0});
    }
}

TEST(ShaderDispatch, AllocatesScratchMemoryForEachThread) {
    DrawBed bed(sim::kChip130);
    bed.bed.onProblem = [](const std::string&) {};  // the simulated GPU can't run this program
    {
        const CommandScope scope(bed.device);
        ASSERT_EQ(bed.shaders.BindShader(*scope, Shader::DrawSmoothChroma), Status::Ok);
        const ConstantRegister size{};
        ASSERT_EQ(scope->WriteConstantData({&size, 1}), Status::Ok);
        EXPECT_EQ(bed.shaders.Dispatch(*scope, /*groups=*/{1, 1, 1}, /*threads=*/{16, 4}), Status::Ok);
    }
    bed.Submit();
    // Finds the last command that sets the register with the size of the scratch memory.
    const std::vector<uint32_t>& sent = bed.bed.journal.submissions.back().dwords;
    constexpr uint32_t kSetRegister = 0xC0017602, kScratchSize = 0x218;
    const uint32_t set[] = {kSetRegister, kScratchSize};
    const auto command = std::ranges::find_end(sent, set);
    ASSERT_EQ(command.size(), 2u);
    // In bits 12 and up: dwords for each wavefront of 64 threads, in units of 256. In the lower bits:
    // wavefronts.
    constexpr uint32_t kDwordsForEachThread = 160;  // that the shader DrawSmoothChroma needs
    EXPECT_EQ(command.end()[0] >> 12, kDwordsForEachThread * 64 / 256);
    EXPECT_GT(command.end()[0] & 0xFFF, 0u);

    // More than the register can hold isn't supported. The second number would be 0 after multiplication with
    // the 64 threads of a wavefront, in 32 bits.
    for (const uint32_t tooMuch : {0x8000u, 0x4000000u})
        EXPECT_EQ(bed.device.Get<ComputeScratch>()->Bind(tooMuch), Status::NotSupported);
}

TEST(ShaderDraw, FailsWithoutAShaderForTheGpu) {
    DrawBed bed(sim::kChip146);  // has no pixel shaders
    const CommandScope scope(bed.device);
    EXPECT_EQ(bed.shaders.BindShader(*scope, Shader::Fill), Status::Failed);
    constexpr Shader kUnknown{9999};
    EXPECT_EQ(bed.shaders.BindShader(*scope, kUnknown), Status::Failed);
    EXPECT_EQ(bed.shaders.GetProgramInfo(Shader::Fill), nullptr);
    EXPECT_EQ(bed.shaders.DrawQuad(*scope), Status::Failed);
    EXPECT_EQ(bed.shaders.Dispatch(*scope, /*groups=*/{1, 1, 1}, /*threads=*/{8, 8}), Status::Failed);
    // A compute shader can be bound, but not drawn with.
    EXPECT_EQ(bed.shaders.BindShader(*scope, Shader::ScaleByTaps22), Status::Ok);
    EXPECT_EQ(bed.shaders.DrawQuad(*scope), Status::Failed);
}

}  // namespace
}  // namespace mmd::draw_test
