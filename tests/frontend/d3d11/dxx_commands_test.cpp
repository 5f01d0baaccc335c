/*
 * Checks how the Direct3D 11 entry points answer for channels that aren't video decoders. Each
 * test opens a simulated host and creates a channel with `CreateDecoder`, where the profile
 * chooses the kind of device. The ticket it fills in goes along with the later calls, up to
 * `DestroyDecoder`. Commands are passed as a function number with pointers to input, output and
 * resources, so errors can show in two places: in the result of the call, or in the memory that
 * the command points to.
 */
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
// The HRESULT values S_OK, E_FAIL, E_UNEXPECTED and E_INVALIDARG, as unsigned numbers.
constexpr uint32_t kOk = 0, kFailed = 0x80004005, kUnexpected = 0x8000FFFF, kInvalidArgument = 0x80070057;

/// Applications run kernels of their own on video surfaces. A slice is chosen by `plane` in the request.
TEST(Direct3D11ComputeDevice, CreatesAnImageOfEachTextureArraySlice) {
    constexpr uint32_t kCreateImageOfSurface = 0x3E80003, kSlices = 3;
    constexpr int32_t kInvalidD3d11Resource = -1007;
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle texture = device.CreateSurface({.width = 64, .height = 32, .count = kSlices});
    const Ticket* const place = device.PlaceOf(texture.resource);
    // This is the library's own object for the texture, needed below to compare slices by
    // identity.
    auto* const surface = FindAt<DxxVideoSurface>(place);
    ASSERT_TRUE(surface);

    Ticket channel = Ticket::None;
    const DxxDecoderArguments arguments{.description = {.profile = private_device::kCompute}, .config = {}};
    ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
    ComputeStatus status{1};  // not yet a result
    ComputeSurfaceImage request{.context = device.Library()->Get<KernelLibrary>()->GetContext(),
                                .status = &status};
    // The command holds addresses, not copies: changing `request.plane` later is enough to ask for
    // another slice. `resources` is a list of pointers to tickets, here with the single entry
    // `place`.
    DxxDecoderExtension command{.function = kCreateImageOfSurface,
                                .output = &request,
                                .outputSize = sizeof(request),
                                .resourceCount = 1,
                                .resources = &place};
    for (uint32_t slice = 0; slice < kSlices; ++slice) {
        request.plane = slice;
        EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
        EXPECT_EQ(status, ComputeStatus::Success);
        // The reference lives for one round of the loop, so the test holds no image when the
        // channel is destroyed.
        const auto image =
            compute::Ref<compute::MemObject>::Adopt(static_cast<compute::MemObject*>(request.image));
        ASSERT_TRUE(image);
        // Addresses are compared, so an image of slice 0 would fail for slices 1 and 2, even with
        // equal contents.
        EXPECT_EQ(&image->Surface(), surface->Slice(slice));
    }
    // Valid slices are 0 to 2, so 3 is the first one beyond the end. The call itself still
    // succeeds, and only the status, which was Success after the loop, tells of the error.
    request.plane = kSlices;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    EXPECT_EQ(static_cast<int32_t>(status), kInvalidD3d11Resource) << "no such slice";
    // `resourceCount` is still 1. Unlike a wrong slice, this is refused by the result of the call.
    command.resources = nullptr;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kFailed)
        << "one resource is announced, but none is passed";
    device.Call(&Table::DestroyDecoder, &channel);
}

TEST(Direct3D11ShaderTestDevice, FillsLumaAndReturnsTheYuvToRgbMatrix) {
    constexpr uint32_t kFillLumaJob = 45;
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 64, .height = 32});
    const Ticket* const place = device.PlaceOf(picture.resource);
    Ticket channel = Ticket::None;
    const DxxDecoderArguments arguments{.description = {.profile = private_device::kShaderTests},
                                        .config = {}};
    ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
    // The input lies in read-only memory, so that the test crashes if the library writes to it.
    static constexpr uint32_t kLuma = 77;
    DxxDecoderExtension command{.function = kFillLumaJob,
                                .input = &kLuma,
                                .inputSize = sizeof(kLuma),
                                .resourceCount = 1,
                                .resources = &place};
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    // Row 31 and column 63 are the bottom right corner of the 64 x 32 picture, so a fill that
    // stops early is noticed.
    EXPECT_EQ(device.View(picture).Row(0, 31)[63], std::byte{kLuma}) << "the last luma sample";
    command.inputSize = 2;
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kFailed)
        << "the input is shorter than its 32-bit value";

    // A job that converts NV12 to RGB writes the conversion's matrix to the output that the tool passes.
    constexpr uint32_t kConvertToRgbJob = 61;
    const sim::SurfaceHandle rgb =
        device.CreateSurface({.width = 64, .height = 32, .format = sim::kXrgb8888});
    // The order matters: the RGB target comes first, then the picture that was filled above.
    const std::array places{device.PlaceOf(rgb.resource), place};
    static constexpr std::array<float, 12> kGamma{1};  // the job's input
    // It starts with zeros, so the factor expected below can't be left over from the test itself.
    std::array<float, 12> matrix{};
    // Assigning the whole record also replaces the input size of 2 from the refused call.
    command = {.function = kConvertToRgbJob,
               .input = kGamma.data(),
               .inputSize = sizeof(kGamma),
               .output = matrix.data(),
               .outputSize = sizeof(matrix),
               .resourceCount = 2,
               .resources = places.data()};
    EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, &command), kOk);
    // 255 / 219 is about 1.1644, which differs from the rounded constant by less than the
    // tolerance of 0.001.
    constexpr float kStudioToFullRange = 1.164f;  // 255 / (235 - 16), the factor of luma
    EXPECT_NEAR(matrix[0], kStudioToFullRange, 0.001f);
    device.Call(&Table::DestroyDecoder, &channel);
}

/// Applications create the devices for compute kernels, encoders and shader tests like decoders, with
/// profiles of their own. Their decode calls do nothing; whether these succeed depends on the profile.
TEST(Direct3D11ComputeAndTestDevices, ReturnFixedResultsForDecodeCalls) {
    // columns: profile, result of the decode calls, result of an extension call without a command
    for (const auto& [profile, answer, toNoCommand] :
         {std::tuple(private_device::kCompute, kOk, kInvalidArgument),
          {private_device::kEncoderLibraries, kOk, kUnexpected},
          {private_device::kShaderTests, kFailed, kFailed}}) {
        // A new test bed for each profile keeps the channels of earlier rounds out of the results.
        sim::Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        Ticket channel = Ticket::None;
        const DxxDecoderArguments arguments{.description = {.profile = profile}, .config = {}};
        ASSERT_EQ(device.Call(&Table::CreateDecoder, &arguments, &channel), kOk);
        const DxxFrameArguments frame{};
        EXPECT_EQ(device.Call(&Table::DecoderBeginFrame, &channel, &frame), answer);
        EXPECT_EQ(device.Call(&Table::DecoderEndFrame, &channel), answer);
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers, &channel, 0u, nullptr), answer);
        // These two variants are refused for all three profiles, even where the plain
        // `SubmitDecoderBuffers` succeeds.
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers56, &channel, 0u, nullptr), kFailed);
        EXPECT_EQ(device.Call(&Table::SubmitDecoderBuffers64, &channel, 0u, nullptr), kFailed);
        EXPECT_EQ(device.Call(&Table::DecoderExtension, &channel, nullptr), toNoCommand);
        device.Call(&Table::DestroyDecoder, &channel);
        // For compute and encoder profiles, the same call returned `kOk` before, so the failure
        // shows that the ticket no longer leads to the channel. Shader tests give `kFailed` in
        // both cases.
        EXPECT_EQ(device.Call(&Table::DecoderEndFrame, &channel), kFailed) << "after DestroyDecoder";
    }
}

}  // namespace
}  // namespace mmd::dxx_commands_test
