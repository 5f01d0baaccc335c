#include <gtest/gtest.h>
#include <tuple>

#include "compute/mem_object.h"
#include "decode/codecs/codec_profiles.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "kernels/library/kernel_library.h"
#include "mmd/compute_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/testbed.h"

namespace mmd::dxx_commands_test {
namespace {

using Table = DxxFunctionTable;
constexpr uint32_t kOk = 0, kFailed = 0x80004005, kUnexpected = 0x8000FFFF, kInvalidArgument = 0x80070057;

/// An application uses slices of a texture array in the compute runtime.
TEST(DxxCommands, MakeImagesOfSlices) {
    constexpr uint32_t kMakeImage = 0x3E80003, kSlices = 3;
    constexpr int32_t kNotOneResource = -1007;
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle texture = device.CreateSurface({.width = 64, .height = 32, .count = kSlices});
    const Ticket* const place = device.PlaceOf(texture.resource);
    auto* const surface = FindAt<DxxVideoSurface>(place);
    ASSERT_TRUE(surface);

    Ticket channel = Ticket::None;
    const DxxDecoderArguments arguments{.description = {.profile = private_device::kCompute}, .config = {}};
    ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
    ComputeStatus status{1};
    ComputeSurfaceImage request{.context = device.Library()->Get<KernelLibrary>()->GetContext(),
                                .status = &status};
    DxxDecoderExtension command{.function = kMakeImage,
                                .output = &request,
                                .outputSize = sizeof(request),
                                .resourceCount = 1,
                                .resources = &place};
    for (uint32_t slice = 0; slice < kSlices; ++slice) {
        request.plane = slice;
        EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
        EXPECT_EQ(status, ComputeStatus::Success);
        const auto image =
            compute::Ref<compute::MemObject>::Adopt(static_cast<compute::MemObject*>(request.image));
        ASSERT_TRUE(image);
        EXPECT_EQ(&image->Surface(), surface->Slice(slice));
    }
    request.plane = kSlices;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    EXPECT_EQ(static_cast<int32_t>(status), kNotOneResource) << "no such slice";
    command.resources = nullptr;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kFailed);
    device.Call(&Table::DestroyDecoder, &channel);
}

TEST(DxxCommands, RunJobs) {
    constexpr uint32_t kFillLuma = 45;
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 64, .height = 32});
    const Ticket* const place = device.PlaceOf(picture.resource);
    Ticket channel = Ticket::None;
    const DxxDecoderArguments arguments{.description = {.profile = private_device::kShaderTests},
                                        .config = {}};
    ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
    // in read-only memory, as the library must not write to it
    static constexpr uint32_t kValue = 77;
    DxxDecoderExtension command{.function = kFillLuma,
                                .input = &kValue,
                                .inputSize = sizeof(kValue),
                                .resourceCount = 1,
                                .resources = &place};
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    EXPECT_EQ(device.View(picture).Row(0, 31)[63], std::byte{kValue});
    command.inputSize = 2;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kFailed);

    // The library writes the conversion's matrix to the address that the tool passes.
    const sim::SurfaceHandle rgb =
        device.CreateSurface({.width = 64, .height = 32, .format = sim::kXrgb8888});
    const std::array places{device.PlaceOf(rgb.resource), place};
    static constexpr std::array<float, 12> kGamma{1};
    std::array<float, 12> matrix{};
    command = {.function = 61,
               .input = kGamma.data(),
               .inputSize = sizeof(kGamma),
               .output = matrix.data(),
               .outputSize = sizeof(matrix),
               .resourceCount = 2,
               .resources = places.data()};
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    EXPECT_NEAR(matrix[0], 1.164f, 0.001f);
    device.Call(&Table::DestroyDecoder, &channel);
}

/// Such a device is created and destroyed like a decoder, but decodes nothing, even where a call succeeds.
TEST(DxxCommands, HaveNoPictures) {
    for (const auto& [profile, answer, toNothing] :
         {std::tuple(private_device::kCompute, kOk, kInvalidArgument),
          {private_device::kEncoderLibraries, kOk, kUnexpected},
          {private_device::kShaderTests, kFailed, kFailed}}) {
        sim::Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        Ticket channel = Ticket::None;
        const DxxDecoderArguments arguments{.description = {.profile = profile}, .config = {}};
        ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
        const DxxFrameArguments frame{};
        EXPECT_EQ(device.Call(&Table::DecoderBeginFrame, &channel, &frame), answer);
        EXPECT_EQ(device.Call(&Table::DecoderEndFrame, &channel), answer);
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers, &channel, 0u, nullptr), answer);
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers56, &channel, 0u, nullptr), kFailed);
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers64, &channel, 0u, nullptr), kFailed);
        EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, nullptr), toNothing);
        device.Call(&Table::DestroyDecoder, &channel);
        EXPECT_EQ(device.Call(&Table::DecoderEndFrame, &channel), kFailed) << "it is gone";
    }
}

}  // namespace
}  // namespace mmd::dxx_commands_test
